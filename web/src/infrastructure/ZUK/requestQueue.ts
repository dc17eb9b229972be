import { type HttpAnswer, type HttpCall, type HttpRequest, platform } from '../../platform';
import { messageOf } from '../operation';
import { elapsedSince, timerObj } from '../timers';
import { isUnhurried, unhurried } from '../unhurried';
import { XAB } from './XAB';

/** How a request failed. */
export interface WebFailure {
  /** The HTTP status; 0 when there was none. */
  readonly status: number | 'CANCELED';
  readonly statusText: string;
  /** "error" for an HTTP error status or no answer, else "timeout", "abort", "parsererror" or "clearAllInProgress". */
  readonly textStatus: string;
  readonly errorThrown: string;
  readonly responseText?: string;
}

/** One HTTP request and what becomes of its answer. The two handlers don't throw. */
export interface WebRequest<T = unknown> {
  readonly http: HttpRequest;
  /** Nothing but its own time-out cancels the request. Once it is slow it holds no slot. */
  readonly lasting?: boolean;
  /** Gives what is sent when the request is repeated, or nothing when it mustn't be. Unless given, the same is sent again. */
  readonly repeated?: () => HttpRequest | undefined;
  /** Reads the body of a successful answer. When it throws, the request has failed. */
  read(answer: HttpAnswer): T;
  onSuccess(value: T, answer: HttpAnswer): void;
  onFailure(failure: WebFailure): void;
}

/** What differs between the queues of the two transports. */
interface QueuePolicy {
  /** Leads each log line. */
  readonly prefix: string;
  /** A request that failed is sent once more so many seconds later, and its caller hears of the second failure only. */
  readonly retryAfter?: number;
  readonly cancelledStatus: 0 | 'CANCELED';
}

interface Queued {
  /** For the log only: after 200 requests the ids begin anew. */
  readonly id: number;
  /** Grows from each request to the next. */
  readonly order: number;
  readonly request: WebRequest;
  readonly service: string | undefined;
  readonly isRetry: boolean;
  /** Nobody waits for its answer. */
  readonly isUnhurried: boolean;
  startTime: number;
  /** The request waits longer than usual for its answer. */
  isSlow: boolean;
  answered: boolean;
  call?: HttpCall;
  timer?: timerObj;
}

const MAX_REQUEST_PENDING = 3;
/** Requests for which nobody waits leave one slot free. */
const MAX_UNHURRIED = MAX_REQUEST_PENDING - 1;
const MAX_DELAY = 5;
const LAST_ID = 200;

/** The service that an address belongs to: a version may stand before its name. All other addresses count as one. */
const SERVICE = /\/api\/(?:services|rest)\/(?:[\d.]+\/)?([^/?]+)/;

/** Sends a request past every queue. `completed` runs after its handler, with "success" or the word for the failure. */
export function exchange<T>(request: WebRequest<T>, completed?: (word: string) => void): HttpCall {
  return platform().http.send(request.http, (answer) => completed?.(deliver(request, answer)));
}

function deliver<T>(request: WebRequest<T>, answer: HttpAnswer): string {
  const { status, statusText, text: responseText, failure } = answer;
  const fail = (textStatus: string, errorThrown: string) => {
    request.onFailure({ status, statusText, textStatus, errorThrown, responseText });
    return textStatus;
  };
  if (status < 200 || status >= 300) return fail(failure ?? 'error', statusText);
  let value: T;
  try {
    value = request.read(answer);
  } catch (error) {
    return fail('parsererror', messageOf(error));
  }
  request.onSuccess(value, answer);
  return 'success';
}

/**
 * Lets three requests of a transport run at once, aborts those that get no answer, and can drop all. While slow ones hold all
 * three slots, one request to another service runs beside them.
 */
export class CWebRequestQueue {
  readonly #policy: QueuePolicy;
  /** The requests that haven't left yet: those whose answers somebody waits for, and the others. Both in their order. */
  #hurried: Queued[] = [];
  #unhurried: Queued[] = [];
  /** The requests on their way. Each holds a slot, but for slow lasting ones. */
  readonly #running = new Set<Queued>();
  /** The failed requests that wait to be sent again. */
  readonly #retries = new Map<Queued, timerObj>();
  #count = 0;
  #timeout = 80;
  #clearing = false;

  constructor(policy: QueuePolicy) {
    this.#policy = policy;
  }

  /** How many seconds a request that is marked as slow is still waited for. */
  setREQ_TIMEOUT(seconds: number): void {
    this.#timeout = seconds;
  }

  send<T>(request: WebRequest<T>): void {
    if (this.#clearing && !request.lasting) {
      this.#log(`send refused while the queue is cleared : ${request.http.url}`);
      request.onFailure(failureOf('clearAllInProgress'));
    } else this.#enqueue(request as WebRequest, isUnhurried());
  }

  /** Cancels what waits, what runs and what is to be sent again. Lasting requests stay. */
  clearAll(): void {
    if (this.#clearing) return;
    this.#clearing = true;
    this.#log('clearAll');
    try {
      const waiting = [...this.#hurried, ...this.#unhurried].sort((a, b) => a.order - b.order);
      const cancelled = [...waiting, ...this.#running].filter(({ request, answered }) => !request.lasting && !answered);
      this.#hurried = this.#hurried.filter(({ request }) => request.lasting);
      this.#unhurried = this.#unhurried.filter(({ request }) => request.lasting);
      for (const queued of [...cancelled, ...this.#retries.keys()]) this.#cancel(queued);
      for (const timer of this.#retries.values()) timer._clearTimeout('clearAll');
      this.#retries.clear();
    } finally {
      this.#clearing = false;
    }
    this.#startNext();
  }

  #enqueue(request: WebRequest, isUnhurried: boolean, isRetry = false): void {
    const order = this.#count++;
    const id = (order % LAST_ID) + 1;
    const { method, url, body = '' } = request.http;
    this.#log(`send [id : ${id}] ${method} ${url} ${body}`);
    const service = SERVICE.exec(url)?.[1];
    const queued = { id, order, request, service, isRetry, isUnhurried, startTime: 0, isSlow: false, answered: false };
    (isUnhurried ? this.#unhurried : this.#hurried).push(queued);
    this.#startNext();
  }

  #startNext(): void {
    while (!this.#clearing) {
      const queued = this.#takeNext();
      if (!queued) return;
      this.#start(queued);
    }
  }

  #takeNext(): Queued | undefined {
    // A logout that hangs holds nobody up: the next login goes to the same service.
    const running = [...this.#running].filter(({ request, isSlow }) => !(request.lasting && isSlow));
    if (running.length < MAX_REQUEST_PENDING) {
      const unhurried = running.filter(({ isUnhurried }) => isUnhurried);
      return this.#hurried.shift() ?? (unhurried.length < MAX_UNHURRIED ? this.#unhurried.shift() : undefined);
    }
    if (running.length > MAX_REQUEST_PENDING || !running.every(({ isSlow }) => isSlow)) return undefined;
    const isElsewhere = (queued: Queued) => running.every(({ service }) => service !== queued.service);
    const other = this.#hurried.findIndex(isElsewhere);
    return other < 0 ? undefined : this.#hurried.splice(other, 1)[0];
  }

  #start(queued: Queued): void {
    this.#running.add(queued);
    queued.startTime = Date.now();
    this.#log(`request [id : ${queued.id}] leaves`);
    const { request } = queued;
    const heard: WebRequest = {
      ...request,
      onSuccess(value, answer) {
        queued.answered = true;
        unhurried(() => request.onSuccess(value, answer), queued.isUnhurried);
      },
      onFailure: (failure) => {
        queued.answered = true;
        unhurried(() => this.#fail(queued, failure), queued.isUnhurried);
      },
    };
    queued.call = exchange(heard, () => this.#release(queued));
    // A synchronous request has been answered by now.
    if (this.#running.has(queued)) this.#watch(queued);
  }

  #watch(queued: Queued): void {
    const name = `[id : ${queued.id}]`;
    queued.timer = this.#timer(`ajaxTimerObj req ${name}`);
    queued.timer._setTimeout(() => {
      const timeout = this.#timeout;
      this.#log(`request ${name} takes longer than ${MAX_DELAY}s, wait ${timeout}s before deleting it`);
      queued.timer = this.#timer(`deleteTimerObj req ${name}`);
      queued.timer._setTimeout(() => {
        this.#log(`request ${name} timed out at ${timeout}s, abort it`);
        queued.call?.abort();
        this.#fail(queued, failureOf('abort'));
        this.#release(queued);
      }, timeout);
      queued.isSlow = true;
      this.#startNext();
    }, MAX_DELAY);
  }

  #cancel(queued: Queued): void {
    queued.call?.abort();
    queued.request.onFailure(failureOf('clearAllInProgress', this.#policy.cancelledStatus));
    this.#release(queued);
  }

  #fail(queued: Queued, failure: WebFailure): void {
    const { id, request, isRetry, isUnhurried } = queued;
    const { retryAfter } = this.#policy;
    this.#log(`request [id : ${id}] failed : ${request.http.url}`);
    const repeated = () => (request.repeated ? request.repeated() : request.http);
    if (!retryAfter || isRetry || !repeated()) {
      request.onFailure(failure);
      return;
    }
    const timer = this.#timer(`m_retryTimeoutObj req [id : ${id}]`);
    if (!request.lasting) this.#retries.set(queued, timer);
    timer._setTimeout(() => {
      this.#retries.delete(queued);
      const again = repeated();
      if (again) {
        const http = { ...again, url: `${again.url}?_retry=1` };
        this.#enqueue({ ...request, http }, isUnhurried, true);
      } else unhurried(() => request.onFailure(failure), isUnhurried);
    }, retryAfter);
  }

  /** Gives the slot back, once. */
  #release(queued: Queued): void {
    if (!this.#running.delete(queued)) return;
    queued.timer?._clearTimeout('completed');
    this.#log(`request [id : ${queued.id}] completed after ${elapsedSince(queued.startTime)}s`);
    this.#startNext();
  }

  #timer(name: string): timerObj {
    return new timerObj(name, this.#policy.prefix, XAB.log);
  }

  #log(line: string): void {
    XAB.log(`${this.#policy.prefix}::${line}`);
  }
}

function failureOf(word: string, status: WebFailure['status'] = 0): WebFailure {
  return { status, statusText: word, textStatus: word, errorThrown: word };
}
