/*
 * Sends the web-service requests that ask for a call back, list such requests and delete them.
 * Every public request ends in #ask, which logs the answer and passes it to a reader; those that
 * change something go through #change first, since they expect no data back. Results arrive
 * through callbacks, which may be left out.
 */
import { nothing } from '../formats/reader';
import { list, outline, record, text, type XmlReader } from '../formats/xmlReader';
import type { XmlContent } from '../formats/xmlWriter';
import { type Done, errorFirst, type Finished, type ServiceError } from '../outcome';
import type { Hub } from './hub';
import type { SoapDocument } from './SOAPProxy';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

declare module './hub' {
  interface Topics {
    'ZUKCallBackRequest.calls_updated': undefined;
  }
}

/** Somebody who asks to be called back. */
export type CallBackRequest = ReturnType<typeof readRequest>;

/**
 * Also the source of the CallBackRequest type, so a field added here appears in the type as well.
 */
const readRequest = record({
  /** "ON_FREE_SET", "ON_NO_ANSWER" or "ON_BUSY". */
  type: text('type'),
  phoneNumber: text('phoneNumber'),
  login: text('login'),
  name: text('name'),
  firstName: text('firstName'),
});

/** Asks others to call back, and keeps the requests of those who ask the user. */
export class ZUKCallBackRequest extends SoapClient {
  readonly E_UPDATED = 'ZUKCallBackRequest.calls_updated';

  constructor() {
    super({
      name: 'ZukCallBackRequest',
      // The namespace depends on the version: 7.1 uses the telephony schema, and any other value
      // the one for callback requests.
      namespace: (version) =>
        version === '7.1' ? '/ruv/ns/2011/12/01/zuk/telephonyServiceSchema' : '/ruv/ns/2010/04/13/zuk/cbrequest',
      loginName: true,
      ending: '',
      // Sent twice, it would delete requests that have come meanwhile.
      once: ['deleteAllCallBackRequests'],
    });
  }

  addEvents(hub: Hub): void {
    hub.add(this.E_UPDATED);
  }

  /**
   * The callback gets one object with either the error or the array, never both.
   */
  getCallBackRequests(
    cb?: (result: { error?: ServiceError; callbackRequestsArray?: CallBackRequest[] }) => void,
  ): void {
    this.#ask('getCallBackRequests', undefined, list('cbr', readRequest), (outcome) =>
      cb?.(outcome.ok ? { callbackRequestsArray: outcome.value } : { error: outcome.error }),
    );
  }

  requestForCallBack(calleeNumber: string, cb?: Finished): void {
    this.#change('requestForCallBack', { callee: calleeNumber }, cb);
  }

  /**
   * A request is named by the requester's number together with its type, not by an identifier.
   */
  deleteCallBackRequest(requesterPhoneNumber: string, cbrType: string, cb?: Finished): void {
    this.#change('deleteCallBackRequest', { requesterPhoneNumber, cbrType }, cb);
  }

  deleteAllCallBackRequests(cb?: Finished): void {
    this.#change('deleteAllCallBackRequests', undefined, cb);
  }

  #change(action: string, content: XmlContent, cb?: Finished): void {
    this.#ask(action, content, nothing, errorFirst(cb));
  }

  #ask<T>(action: string, content: XmlContent, read: XmlReader<T>, done: Done<T>): void {
    // The outline is passed as a function, so its text is not built here but when the log calls
    // for it. A missing answer is not logged, yet the reader still runs and decides what undefined
    // means.
    const readLogged = (answer: SoapDocument | undefined) => {
      if (answer) XAB.log(() => outline(answer));
      return read(answer);
    };
    this.call(action, content, readLogged, done);
  }
}
