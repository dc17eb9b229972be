import { type HttpAnswer, type HttpCall, platform, type XmlDocument } from '../../platform';
import { basicAuthorization } from '../authorization';
import { guard } from '../operation';
import { maskText } from '../secrets';
import { elapsedSince } from '../timers';
import { isUnhurried } from '../unhurried';
import type { PublicInfo } from './forms';

/** Aborted is what has had no answer in its time, or is cleared away. */
export type Reason = 'onreadystatechange' | 'error' | 'abort' | 'clearAllInProgress';
/** Gets the answer of a request. After a failure it gets an empty text, false and the reason. */
type Completion<A> = (answer: A | '', success: boolean, reason: Reason) => void;

interface Request {
  readonly id: number;
  readonly callback: (answer: string, success: boolean, reason: Reason) => void;
  readonly url: string;
  readonly params: string | FormData;
  /** How many seconds it may run on once it was set aside. */
  readonly timeout: number;
  readonly isUnhurried: boolean;
  /** The kind of its question; none when the request may change something. */
  readonly question: string | undefined;
  started: number;
  call?: HttpCall;
  /** While the request holds the queue its set-aside timer, then its abort timer. */
  timer?: ReturnType<typeof setTimeout>;
}

/** Seconds after which a request no longer holds up the others. */
const MAX_DELAY = 5;
const REQ_TIMEOUT = 120;
const CLIENT_TIMEOUT = 200_000;
/**
 * Each question without an answer holds one of the six connections that a browser opens to a server, and so does each form.
 * The event pipe and a command need the others.
 */
const MOST_UNANSWERED = 4;
/** The last place is for a question. */
const MOST_FORMS = MOST_UNANSWERED - 1;
/** The rank of a question that can't be sent before another one is answered. */
const MUST_WAIT = Number.POSITIVE_INFINITY;

const REFUSALS: Record<number, string> = {
  401: 'authorization is missing',
  404: 'page not found',
  407: 'proxy authentication is missing',
};

/**
 * Sends commands one at a time, in order; those that nobody waits for let the others past. A slow one is set aside: it runs
 * on beside the next ones and is aborted when its time is up. While a question is set aside, those that ask for the same let
 * the others past, too, and wait while too many are unanswered. Every request that was taken is settled once.
 */
export class CAjaxQueue {
  readonly #log: (text: string) => void;
  readonly #onSettled: () => void;
  #waiting: Request[] = [];
  #pending: Request | undefined;
  readonly #setAside = new Set<Request>();
  #formsUnderWay = 0;
  #lastId = 0;
  #clearing = false;
  #publicInfo: PublicInfo | undefined;
  #isRemoteWorker = false;

  /** `onSettled`: a form that had to wait may leave now. */
  constructor(log: (text: string) => void = () => {}, onSettled: () => void = () => {}) {
    this.#log = (text) => log(maskText(text));
    this.#onSettled = onSettled;
  }

  setpublicInfo(info: PublicInfo | undefined): void {
    this.#publicInfo = info;
  }
  getpublicInfo(): PublicInfo | undefined {
    return this.#publicInfo;
  }
  setRemoteWorker(flag: boolean): void {
    this.#isRemoteWorker = flag;
  }
  getRemoteWorker(): boolean {
    return this.#isRemoteWorker;
  }

  /** What every request to the session server carries, the pipe and the probe too. */
  sessionHeaders(): Record<string, string> {
    const info = this.#isRemoteWorker && this.#publicInfo;
    return info ? { Authorization: basicAuthorization(info.username, info.password) } : {};
  }

  send(callback: Completion<string>, url: string, params?: string | FormData, type?: 'text', timeout?: number): void;
  send(callback: Completion<XmlDocument>, url: string, params: string | FormData, type: 'xml', timeout?: number): void;
  send(
    callback: Completion<string> | Completion<XmlDocument>,
    url: string,
    params: string | FormData = '',
    type: 'text' | 'xml' = 'text',
    timeout?: number,
  ): void {
    const deliver = callback as Completion<string | XmlDocument>;
    const step = guard(this, 'send_callback', (answer: string, success: boolean, reason: Reason) =>
      deliver(success && type === 'xml' ? platform().parseXml(answer).document : answer, success, reason),
    );
    if (this.#clearing) {
      this.#log(`CAjaxQueue::send : cancelled while the queue is cleared : ${url} ${bodyText(params)}`);
      step('', false, 'clearAllInProgress');
      return;
    }
    if (!url) return;
    this.#waiting.push({
      id: ++this.#lastId,
      callback: step,
      url: `${url}?_nocachex=${Math.floor(Math.random() * 2147483647)}`,
      params,
      timeout: timeout || REQ_TIMEOUT,
      isUnhurried: isUnhurried(),
      question: questionIn(url, params),
      started: 0,
    });
    this.#next();
  }

  /** Counts a form that leaves beside the queue. False when it has to wait. */
  beginForm(): boolean {
    const isFull = this.#unanswered.length + this.#formsUnderWay >= MOST_UNANSWERED;
    if (isFull || this.#formsUnderWay >= MOST_FORMS) return false;
    this.#formsUnderWay++;
    return true;
  }

  endForm(): void {
    this.#formsUnderWay--;
    this.#onSettled();
    this.#next();
  }

  /** Ends every request. What their callbacks send meanwhile is refused. */
  clearAll(): void {
    if (this.#clearing) return;
    this.#clearing = true;
    guard(this, 'clearAll', () => {
      this.#log('CAjaxQueue::clearAll');
      if (this.#pending) this.#abort(this.#pending, 'the queue is cleared');
      for (const request of this.#waiting.splice(0)) {
        this.#log(`CAjaxQueue::clearAll : cancelled ${describe(request)}`);
        request.callback('', false, 'clearAllInProgress');
      }
      for (const request of [...this.#setAside]) this.#abort(request, 'the queue is cleared');
    })();
    this.#clearing = false;
  }

  #next(): void {
    if (this.#pending || this.#clearing) return;
    const request = this.#takeNext();
    if (!request) return;
    this.#log(`CAjaxQueue : send ${describe(request)}`);
    this.#pending = request;
    request.started = Date.now();
    request.timer = setTimeout(() => this.#putAside(request), MAX_DELAY * 1000);
    const { url, params } = request;
    request.call = platform().http.send(
      {
        method: 'POST',
        url,
        headers: {
          Method: 'POST',
          'Cache-Control': 'no-cache',
          ...(typeof params === 'string' && { 'Content-Type': 'application/x-www-form-urlencoded' }),
          ...this.sessionHeaders(),
        },
        body: params,
        cookies: true,
        timeout: CLIENT_TIMEOUT,
      },
      (answer) => this.#complete(request, answer),
    );
  }

  /** The kinds of the questions that are under way. */
  get #unanswered(): string[] {
    return [...this.#setAside, this.#pending].flatMap((request) => request?.question ?? []);
  }

  /** The first one of the lowest rank. */
  #takeNext(): Request | undefined {
    const unanswered = this.#unanswered;
    let next: Request | undefined;
    let lowest = MUST_WAIT;
    for (const request of this.#waiting) {
      const rank = rankOf(request, unanswered, this.#formsUnderWay);
      if (rank < lowest) [next, lowest] = [request, rank];
    }
    if (next) this.#waiting.splice(this.#waiting.indexOf(next), 1);
    return next;
  }

  #complete(request: Request, { status, statusText, text }: HttpAnswer): void {
    const success = (status >= 200 && status < 300) || status === 304;
    this.#log(`CAjaxQueue : request ${request.id} ${success ? 'succeeded' : 'failed'} : ${status} ${statusText}`);
    if (typeof request.params === 'string' && /^action=signin(&|$)/.test(request.params)) {
      this.#log(`CAjaxQueue : the names of the cookies held : ${cookieNames()}`);
    }
    const refusal = REFUSALS[status];
    if (refusal) this.#log(`CAjaxQueue : request ${request.id} : ${refusal}`);
    this.#settle(request, success ? text : '', success, success ? 'onreadystatechange' : 'error');
  }

  #putAside(request: Request): void {
    this.#log(
      `CAjaxQueue : more than ${MAX_DELAY}s for ${describe(request)}, it will be deleted after ${request.timeout}s`,
    );
    this.#pending = undefined;
    this.#setAside.add(request);
    request.timer = setTimeout(() => this.#abort(request, 'timed out'), request.timeout * 1000);
    this.#next();
  }

  #abort(request: Request, why: string): void {
    if (this.#pending !== request && !this.#setAside.has(request)) return;
    this.#log(`CAjaxQueue : abort, ${why} : ${describe(request)}`);
    request.call?.abort();
    this.#settle(request, '', false, 'abort');
  }

  #settle(request: Request, text: string, success: boolean, reason: Reason): void {
    clearTimeout(request.timer);
    if (this.#pending === request) this.#pending = undefined;
    this.#setAside.delete(request);
    this.#log(`CAjaxQueue : request ${request.id} took ${elapsedSince(request.started)}s`);
    request.callback(text, success, reason);
    this.#onSettled();
    this.#next();
  }
}

/** A question of a kind that is unanswered ranks behind all else, and what nobody waits for behind what somebody does. */
function rankOf({ question, isUnhurried }: Request, unanswered: readonly string[], formsUnderWay: number): number {
  const isRepeated = question !== undefined && unanswered.includes(question);
  // The last place is for a question of another kind.
  const most = isRepeated ? MOST_UNANSWERED - 1 : MOST_UNANSWERED;
  if (question !== undefined && unanswered.length + formsUnderWay >= most) return MUST_WAIT;
  return (isRepeated ? 2 : 0) + (isUnhurried ? 1 : 0);
}

/** The conferencing interface has one address for all questions. */
function questionIn(url: string, params: string | FormData): string | undefined {
  if (url.endsWith('/cgi-bin/bix')) return 'bix';
  return /^action=((?:get|search)_\w+|display&display=history\b)/.exec(bodyText(params))?.[1];
}

function describe({ id, url, params }: Request): string {
  return `request ${id} : ${url} ${bodyText(params)}`;
}

function bodyText(params: string | FormData): string {
  return typeof params === 'string' ? params : '(multipart form)';
}

function cookieNames(): string {
  return platform()
    .page.cookie.split(';')
    .map((cookie) => cookie.split('=', 1)[0]?.trim())
    .join(' ');
}
