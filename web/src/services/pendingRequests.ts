import { deepCopy, equals } from '../infrastructure/data';
import { logger } from '../infrastructure/logging';
import { guard } from '../infrastructure/operation';
import { CTimeOutError } from './errorsHandler';
import type { AnyManager } from './managerParts';

/** An operation that waits for an event of the server. */
export interface PendingRequest {
  readonly requestId: string;
  readonly apiName: string;
  /** What it was called with. The records in there may change until it ends. */
  readonly apiParams: object;
  /** What else its end needs. */
  readonly addInfos?: object;
}

interface Wait<R> {
  readonly request: R;
  /** What it was called with, as it was then. */
  readonly asked: object;
  readonly watchdog: ReturnType<typeof setTimeout>;
}

type Named<R extends PendingRequest, N> = Extract<R, { readonly apiName: N }>;

/** Milliseconds. */
const USUAL_DELAY = 10_000;

/**
 * A manager's requests that wait for their end: `new PendingRequests<Creation | Deletion>(this)`. Each ends once, by its
 * answer or by its time-out, which is reported unless something better can be done.
 */
export class PendingRequests<R extends PendingRequest = PendingRequest> {
  readonly #manager: AnyManager;
  /** By request id, in the order in which they were filed. */
  readonly #waits = new Map<string, Wait<R>>();

  constructor(manager: AnyManager) {
    this.#manager = manager;
  }

  /** An earlier request of the same id waits no longer. `expired` takes the place of the error event. */
  file(request: R, delay = USUAL_DELAY, expired: (request: R) => void = (late) => this.#report(late)): void {
    const { requestId, apiName, apiParams } = request;
    this.complete(requestId);
    const expire = () => {
      this.#waits.delete(requestId);
      expired(request);
    };
    const watchdog = setTimeout(guard(this.#manager, apiName, expire, { report: 'event' }), delay);
    this.#waits.set(requestId, { request, asked: deepCopy(apiParams), watchdog });
    const line = `pendingApiRequests: Set timeout to ${delay / 1000}s for API ${apiName} called with requestId ${requestId}`;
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

  /** Ends a request, and gives it to whoever ends it. One that has ended already gives nothing. */
  complete(requestId: string | undefined): R | undefined {
    const wait = this.#waits.get(requestId ?? '');
    if (!wait) return undefined;
    clearTimeout(wait.watchdog);
    this.#waits.delete(wait.request.requestId);
    return wait.request;
  }

  /** Nobody hears of them any more. */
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
