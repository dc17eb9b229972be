/*
 * Keeps one record of event counts and refreshes it from the server on request. `updateCounters`
 * asks, copies a good answer into the record, runs the caller's callback and then sends the record
 * under the topic that `addEvents` has registered. A failed request is logged and leaves the
 * counts as they were.
 */
import { clear } from '../data';
import { type EventSummary, readEventSummary } from '../records/eventSummary';
import type { Hub } from './hub';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

declare module './hub' {
  interface Topics {
    'ZUKEventSummary.counters_up': EventSummary;
  }
}

const NOTHING: EventSummary = { calls: 0, vm: 0, callbackRequests: 0 };

/** Counts what waits for the user. Listeners always get the same record, brought up to date. */
export class ZUKEventSummary extends SoapClient {
  readonly E_COUNTERS_UP = 'ZUKEventSummary.counters_up';
  /**
   * A copy, because answers are written into this record and would otherwise change the zeros in
   * `NOTHING`.
   */
  readonly #summary: EventSummary = { ...NOTHING };

  constructor() {
    super({
      name: 'ZukEventSummary',
      namespace: '/ruv/ns/2009/10/01/zuk/eventSummaryServiceSchema',
      loginName: true,
    });
  }

  addEvents(hub: Hub): void {
    hub.add(this.E_COUNTERS_UP);
  }

  forgetUser(): void {
    clear(this.#summary);
    // Filled in place, so that whoever holds the record sees the zeros without an event.
    Object.assign(this.#summary, NOTHING);
  }

  getCounters(): EventSummary {
    return this.#summary;
  }

  /** The callback runs when there is an answer, before the listeners get it. */
  updateCounters(answered?: () => void): void {
    this.call('getEventSummary', undefined, readEventSummary, (outcome, status) => {
      if (outcome.ok) {
        Object.assign(this.#summary, outcome.value);
        answered?.();
        this.core?.getHub().send(this.E_COUNTERS_UP, this.#summary);
        return;
      }
      const error = { code: status, comment: outcome.error.comment };
      XAB.log(`ZukEventSummary / getEventSummary: Response error: ${JSON.stringify(error)}`);
    });
  }
}
