import type { HttpAnswer } from '../../platform';
import { logger } from '../logging';
import { guard } from '../operation';
import type { ServiceError } from '../outcome';
import { keepSecret } from '../secrets';
import { newAccount } from './account';
import { Hub } from './hub';
import { SOAPProxy, type SoapCallback, type SoapDocument, serviceError } from './SOAPProxy';
import type { ZUKApiFwk } from './ZUKApiFwk';

/** Never logged in; logged out; lost, so that a login is due; or live under an id. */
export type SessionState = 'none' | 'stopped' | 'due' | { readonly id: string };

/** Goes on after a login, with an empty record or with what went wrong. */
export type AfterLogin = (error: Partial<ServiceError>) => void;

export const GIVEN_UP: ServiceError = { resultCode: SOAPProxy.CANCELED, comment: 'The login has been given up' };

/** The session with the web services, and the account that it belongs to. */
export class Session {
  readonly logCategory = logger.Category.zukCore;
  readonly logName = 'ZUKCore';
  readonly hub = new Hub();
  account = newAccount();
  /** The services are being looked for. A login would cancel the search, and doesn't know yet where to go. */
  isFindingServices = false;
  readonly #framework: () => ZUKApiFwk;
  #state: SessionState = 'none';
  /** Those who wait for the login under way; none while there is no login. */
  #waiting: AfterLogin[] | undefined;
  #start = 0;

  constructor(framework: () => ZUKApiFwk) {
    this.#framework = framework;
  }

  get state(): SessionState {
    return this.#state;
  }

  /** The session as callers know it: nothing without one, 0 while a login is due. */
  get sid(): string | 0 | undefined {
    return outward(this.#state);
  }

  set(state: SessionState): void {
    if (outward(state) === this.sid) this.#keep(state);
    else this.#change(state);
  }

  /** A new start, or the end: what was asked before counts no more, a login under way included. */
  restart(state: 'none' | 'stopped' | 'due'): void {
    this.outdate();
    this.isFindingServices = false;
    this.#change(state);
  }

  /** The session is being logged out: nothing more is asked in its name, but what has been asked goes on. */
  leave(): void {
    this.#change('stopped', false);
  }

  /** From now on the steps made by `current` do nothing. */
  outdate(): void {
    this.#start++;
  }

  /** The step, for as long as no new start and no end has come. */
  current<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    const start = this.#start;
    return (...args) => {
      if (start === this.#start) step(...args);
    };
  }

  /** Logs in with what the account holds. An earlier login under way is given up. */
  logIn(handle: SoapCallback, keepAlive: boolean, ...waiting: AfterLogin[]): void {
    const former = this.#waiting;
    this.#waiting = waiting;
    this.#goOn(former, GIVEN_UP);
    const answered: SoapCallback = (document, status, detail) => {
      if (this.#waiting !== waiting) return;
      this.#waiting = undefined;
      handle(document, status, detail);
      this.#goOn(waiting, status === SOAPProxy.OK ? {} : errorOf(document, status, detail));
    };
    const { username = '', pwd, kerberosSessionId } = this.account;
    if (!kerberosSessionId) {
      this.hub.send('ZUK.login_in_progress', { code: 'LOGIN_IN_PROGRESS', comment: 'ZUK connection started.' });
    }
    // Whoever has heard of it may have logged out.
    if (this.#waiting !== waiting) return;
    if (kerberosSessionId) this.#framework().openFrameworkSession(kerberosSessionId, answered, keepAlive);
    else this.#framework().login(username, pwd ?? '', answered, keepAlive);
  }

  /** Waits for the login under way. False when there is none. */
  joinLogin(afterLogin: AfterLogin): boolean {
    this.#waiting?.push(afterLogin);
    return this.#waiting !== undefined;
  }

  /** Gives a login under way up, and mostly cancels what was asked in the former session's name. */
  #change(state: SessionState, cancels = true): void {
    const waiting = this.#waiting;
    const former = this.sid;
    this.#waiting = undefined;
    // Those who hear that their request is cancelled may log out at once, or log in.
    this.#keep(state);
    if (cancels) {
      logger.debug(this.logCategory, `setUSER_INFOS : cancel the requests that were made for the session ${former}`);
      SOAPProxy.clearAll();
    }
    this.#goOn(waiting, GIVEN_UP);
  }

  #keep(state: SessionState): void {
    const sid = outward(state);
    keepSecret(sid);
    this.#state = state;
    this.account.sid = sid;
    logger.debug(this.logCategory, `set USER_INFOS.sid : ${sid}`);
  }

  #goOn(waiting: AfterLogin[] | undefined, error: Partial<ServiceError>): void {
    for (const afterLogin of waiting ?? []) guard(this, 'afterLogin', afterLogin)(error);
  }
}

function outward(state: SessionState): string | 0 | undefined {
  if (typeof state === 'object') return state.id;
  return state === 'due' ? 0 : undefined;
}

function errorOf(document: SoapDocument | undefined, status: string, detail: HttpAnswer | string): ServiceError {
  if (document) return serviceError(document);
  return { resultCode: status, comment: typeof detail === 'string' ? detail : detail.statusText };
}
