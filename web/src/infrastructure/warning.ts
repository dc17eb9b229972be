/*
 * Passes the server's `HandleInfo` messages on as typed events: the id picks the event from a
 * table, and the trailing pairs become its parameters.
 */
import { type ErrorParams, readPairs, singleMapper } from './error';
import { CEventDispatcher } from './events';
import type { CQORServer, Value } from './server';

export interface WarningEvents {
  onCallWarning: [id: Value, params: ErrorParams];
  onGeneralWarning: [id: Value, params: ErrorParams];
}

const EVENT_OF = new Map<Value, keyof WarningEvents>([['pending_awaiting_second_leg', 'onCallWarning']]);

/** Turns the session server's warnings into typed events. */
export class CWarning extends CEventDispatcher<WarningEvents> {
  constructor(server: CQORServer) {
    super(['onCallWarning', 'onGeneralWarning']);
    server.subscribe(this, 'HandleInfo', (id, _callid, ...pairs) => {
      const event = EVENT_OF.get(id);
      // An id that the table lacks raises no event, yet the handler still returns true.
      if (event) this.dispatch(event, [id, readPairs(pairs)]);
      return true;
    });
  }
}

export const getWarningHandler = singleMapper(CWarning);
