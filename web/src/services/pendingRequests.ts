import { deepCopy, equals } from '../infrastructure/data';
import { logger } from '../infrastructure/logging';
import { guard } from '../infrastructure/operation';
import { CTimeOutError } from './errorsHandler';
import type { AnyManager } from './managerParts';

/** An operation that waits for an event of the server. */
export interface PendingRequest {
  readonly requestId: string;
  readonly apiName: string;
  /** The operation's arguments. Records among them may be changed until the request ends. */
  readonly apiParams: object;
  /** What else is needed when the request ends. */
  readonly addInfos?: object;
}

interface Wait<R> {
  readonly request: R;
  /** A copy of the arguments, as they were when the operation was called. */
  readonly asked: object;
  readonly watchdog: ReturnType<typeof setTimeout>;
}

type Named<R extends PendingRequest, N> = Extract<R, { readonly apiName: N }>;

/** Milliseconds that a request waits, unless it says otherwise. */
const USUAL_DELAY = 10_000;

/**
 * A manager's requests that wait for their end: `new PendingRequests<Creation | Deletion>(this)`. Each ends once, by its
 * answer or by its time-out, which is reported unless something better can be done.
 */
export class PendingRequests<R extends PendingRequest = PendingRequest> {
  readonly #manager: AnyManager;
  /** The waiting requests by their id, in the order in which they were filed. */
  readonly #waits = new Map<string, Wait<R>>();

  constructor(manager: AnyManager) {
    this.#manager = manager;
  }

  /**
   * Lets a request wait; a delay of 0 means the usual one. One with the same id stops waiting. `expired` runs at the time-out,
   * in place of the error event.
   */
  file(request: R, delay = 0, expired: (request: R) => void = (late) => this.#report(late)): void {
    const { requestId, apiName, apiParams } = request;
    const wait = delay || USUAL_DELAY;
    this.complete(requestId);
    const expire = () => {
      this.#waits.delete(requestId);
      expired(request);
    };
    const watchdog = setTimeout(guard(this.#manager, apiName, expire, { report: 'event' }), wait);
    this.#waits.set(requestId, { request, asked: deepCopy(apiParams), watchdog });
    const line = `pendingApiRequests: Set timeout to ${wait / 1000}s for API ${apiName} called with requestId ${requestId}`;
    logger.debug(this.#manager.logCategory, line);
  }

  get(requestId: string): R | undefined {
    return this.#waits.get(requestId)?.request;
  }

  /** The requests of this operation, in the order in which they were filed. */
  all<N extends R['apiName']>(apiName: N): Named<R, N>[] {
    const requests = Array.from(this.#waits.values(), ({ request }) => request);
    return requests.filter((request): request is Named<R, N> => request.apiName === apiName);
  }

  /** The first request of this operation that passes the test. */
  find<N extends R['apiName']>(apiName: N, test: (request: Named<R, N>) => boolean): Named<R, N> | undefined {
    return this.all(apiName).find(test);
  }

  /** The first request of this operation that was made with the same arguments. */
  findEqual<N extends R['apiName']>(apiName: N, apiParams: Named<R, N>['apiParams']): Named<R, N> | undefined {
    return this.find(apiName, ({ requestId }) => equals(this.#waits.get(requestId)?.asked, apiParams));
  }

  /** Ends a request and returns it; undefined when it has ended already. */
  complete(requestId: string | undefined): R | undefined {
    const wait = this.#waits.get(requestId ?? '');
    if (!wait) return undefined;
    clearTimeout(wait.watchdog);
    this.#waits.delete(wait.request.requestId);
    return wait.request;
  }

  /** Ends all requests without telling anybody. */
  forget(): void {
    for (const requestId of [...this.#waits.keys()]) this.complete(requestId);
  }

  #report({ requestId, apiName, apiParams }: R): void {
    const error = CTimeOutError.getNewInstance();
    error.setCalledApi(apiName);
    error.setCalledApiParameters(apiParams);
    this.#manager.report(error, { comment: `Timeout on called API ${apiName}`, requestId });
  }
}
