/*
 * Listens to the session server's HandleInfo messages and passes on those whose id stands in a
 * table. The id picks the typed event, and the pairs after the call id become the fields of its
 * params.
 */
import { CEventDispatcher, event } from '../events';
import type { CQORServer, Value } from '../server';
import { readPairs } from '../settings';
import { type ErrorParams, singleMapper } from './serverErrors';

const EVENTS = {
  onCallWarning: event<[id: Value, params: ErrorParams]>(),
  onGeneralWarning: event<[id: Value, params: ErrorParams]>(),
};

type WarningEvents = typeof EVENTS;

/**
 * An id that is missing here is dropped without an event.
 */
const EVENT_OF = new Map<Value, keyof WarningEvents>([['pending_awaiting_second_leg', 'onCallWarning']]);

/** Turns the session server's warnings into typed events. */
export class CWarning extends CEventDispatcher<WarningEvents> {
  constructor(server: CQORServer) {
    super(EVENTS);
    server.subscribe(this, 'HandleInfo', (id, _callid, ...pairs) => {
      const event = EVENT_OF.get(id);
      if (event) this.dispatch(event, [id, Object.fromEntries(readPairs(pairs))]);
      return true;
    });
  }
}

export const getWarningHandler = singleMapper(CWarning);
