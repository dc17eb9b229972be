import { type HttpAnswer, type HttpCall, platform } from '../../platform';
import { guard } from '../operation';
import { browser } from '../utils';
import { encodeValue } from './forms';
import { CAjaxQueue, type Reason } from './queue';
import type { Session } from './session';
import type { CNetDebug } from './statistics';

/** "zuk": the layer's own commands; "qor": the server object's; "bix": those of the conferencing interface. */
export type Channel = 'zuk' | 'qor' | 'bix';
export type Answer = (text: string, success: boolean) => void;

/** Seconds. */
const FORM_TIMEOUT = 1800;

/** Sends commands to the session server, one at a time, and forms with files beside them. */
export class Commands {
  /** The server's address. */
  domain = firstDomain();
  /** Signs a user in without his password. */
  authToken: string | undefined;
  readonly queue: CAjaxQueue;
  #waitingForms: (() => void)[] = [];
  readonly #session: Session;
  readonly #onFailure: () => void;
  readonly #statistics: CNetDebug | undefined;

  constructor(session: Session, onFailure: () => void, statistics?: CNetDebug) {
    this.#session = session;
    this.#onFailure = onFailure;
    this.#statistics = statistics;
    const log = (text: string) => session.log(text);
    this.queue = new CAjaxQueue(log, () => this.#sendNextForm());
  }

  send(
    callback: ((text: string, success: boolean, reason: Reason) => void) | undefined,
    api: Channel,
    action: string,
    params: string | FormData = '',
    timeout?: number,
  ): void {
    const url = `${this.domain}${api === 'bix' ? `/cgi-bin/${action}` : '/zuk'}`;
    const body = api === 'bix' || typeof params !== 'string' ? params : `action=${action}${params && `&${params}`}`;
    this.#session.log(`CNetwork::send() ${api} ${action} to ${url} ${typeof body === 'string' ? body : ''}`);
    this.#statistics?.action(api);
    this.queue.send(
      (text, success, reason) => {
        this.#statistics?.actionCompleted(api, text.length);
        if (!success) {
          this.#session.log(`CNetwork::send() ${api} ${action} failed : ${reason}`);
          if (reason !== 'abort') this.#onFailure();
        }
        const refused = api === 'zuk' && isRefusal(text);
        callback?.(refused ? '' : text, success && !refused, reason);
      },
      url,
      body,
      'text',
      timeout,
    );
  }

  /** Asks whether the server is there, beside the queue: that is cleared by each attempt of a repair. */
  probe(callback: (isThere: boolean) => void, seconds: number): HttpCall {
    const url = `${this.domain}/zuk`;
    this.#session.log(`CNetwork::probe() ${url}`);
    const headers = { 'Content-Type': 'application/x-www-form-urlencoded', ...this.queue.sessionHeaders() };
    const body = 'action=display&display=none';
    return platform().http.send(
      { method: 'POST', url, headers, body, cookies: true, timeout: seconds * 1000 },
      guard(this.#session, 'probe_callback', ({ status, statusText, text }: HttpAnswer) => {
        this.#session.log(`CNetwork::probe() answer : ${status} ${statusText}`);
        callback(status >= 200 && status < 300 && !isRefusal(text));
      }),
    );
  }

  /** The address at which a host signs in that runs the pipe itself. */
  signInAddress(): string {
    const noCache = Math.floor(Math.random() * 2147483647);
    const token = encodeValue(this.authToken ?? '');
    return `${this.domain}/zuk?_nocachex=${noCache}&action=signin&external_auth_cookie=${token}`;
  }

  /** Where a form with a file goes. */
  formAddress(action: string): string {
    const { protocol, host } = new URL(platform().page.address);
    return `${this.domain || firstDomain() || `${protocol}//${host}`}/cgi-bin/${action}`;
  }

  /** Sends a form beside the queue, which a big file would hold up. */
  sendForm(callback: Answer, action: string, form: FormData): void {
    this.#waitingForms.push(() => this.#sendForm(callback, action, form));
    this.#sendNextForm();
  }

  /** Forms that are on their way already go on. */
  dropWaitingForms(): void {
    this.#waitingForms = [];
  }

  #sendNextForm(): void {
    if (this.#waitingForms.length && this.queue.beginForm()) this.#waitingForms.shift()?.();
  }

  #sendForm(callback: Answer, action: string, form: FormData): void {
    const url = this.formAddress(action);
    this.#session.log(`CNetwork::sendForm() to ${url}`);
    const headers = this.queue.sessionHeaders();
    platform().http.send(
      { method: 'POST', url, headers, body: form, cookies: true, timeout: FORM_TIMEOUT * 1000 },
      guard(this.#session, 'sendForm_callback', ({ status, statusText, text }: HttpAnswer) => {
        this.queue.endForm();
        const success = status >= 200 && status < 300;
        if (!success) this.#session.log(`CNetwork::sendForm() to ${url} has failed : ${status} ${statusText}`);
        callback(success ? text : '', success);
      }),
    );
  }
}

/** The session server refuses with an HTTP status that tells of success. */
function isRefusal(text: string): boolean {
  return text.startsWith('SIP/2.0 400 Bad SIP');
}

/** The server that the start page names, until the connection manager knows better. */
function firstDomain(): string {
  const { domain } = browser.getUrlParams();
  return domain ? `https://${domain}` : '';
}
