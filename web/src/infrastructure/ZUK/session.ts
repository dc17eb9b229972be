import type { HttpAnswer } from '../../platform';
import { text } from '../formats/xmlReader';
import { logger } from '../logging';
import { guard } from '../operation';
import type { ServiceError } from '../outcome';
import { keepSecret } from '../secrets';
import { Undertaking } from '../undertaking';
import { unhurried } from '../unhurried';
import { newAccount } from './account';
import { Hub, type Notice } from './hub';
import { SOAPProxy, type SoapCallback, type SoapDocument, serviceError } from './SOAPProxy';
import type { ZUKApiFwk } from './ZUKApiFwk';

/** Never logged in; logged out; lost, so that a login is due; or live under an id. */
type SessionState = 'none' | 'stopped' | 'due' | { readonly id: string };

/** Goes on after a login, with an empty record or with what went wrong. */
export type AfterLogin = (error: Partial<ServiceError>) => void;

interface Login {
  readonly waiting: AfterLogin[];
  send(): void;
}

export const GIVEN_UP: ServiceError = { resultCode: SOAPProxy.CANCELED, comment: 'The login has been given up' };

/** Milliseconds for which a logout is waited for: the next login may find the server at its other address. */
const LONGEST_LOGOUT = 10_000;

/** The session with the web services, and the account that it belongs to. */
export class Session extends Undertaking {
  readonly logCategory = logger.Category.zukCore;
  readonly logName = 'ZUKCore';
  readonly hub = new Hub();
  account = newAccount();
  /** The services are being looked for. A login would cancel the search, and doesn't know yet where to go. */
  isFindingServices = false;
  readonly #framework: () => ZUKApiFwk;
  #state: SessionState = 'none';
  /** The login under way. */
  #login: Login | undefined;
  /** Waits for the end of the logout under way. */
  #afterLogout: (() => void) | undefined;

  constructor(framework: () => ZUKApiFwk) {
    super();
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

  /** A search for the services, a login or a logout begins: what was begun before counts no more. */
  override begin(): void {
    const afterLogout = this.#afterLogout;
    this.#afterLogout = undefined;
    // The callback comes first, since what it begins counts no more either.
    if (afterLogout) guard(this, 'stop', afterLogout)();
    this.#outdate();
  }

  #outdate(): void {
    super.begin();
    this.isFindingServices = false;
  }

  /**
   * Cancels what was asked before, a login under way included, then runs the step. Whoever hears that his request is
   * cancelled may begin something else at once: the step then doesn't run.
   */
  restart(state: 'none' | 'stopped' | 'due', step: () => void): void {
    const goOn = this.whileCurrent(step);
    this.#change(state);
    goOn();
  }

  /** Logs in with what the account holds. An earlier login under way is given up. */
  logIn(handle: SoapCallback, keepAlive: boolean, ...waiting: AfterLogin[]): void {
    /** How often the login has been sent. The first success counts, or the last failure. */
    let count = 0;
    const send = () => {
      const number = ++count;
      const answered: SoapCallback = (document, status, detail) => {
        const isToCome = number < count && status !== SOAPProxy.OK;
        if (this.#login !== login || isToCome) return;
        this.#login = undefined;
        handle(document, status, detail);
        this.#goOn(waiting, status === SOAPProxy.OK ? {} : errorOf(document, status, detail));
      };
      const { username = '', pwd, kerberosSessionId } = this.account;
      if (kerberosSessionId) this.#framework().openFrameworkSession(kerberosSessionId, answered, keepAlive);
      else this.#framework().login(username, pwd ?? '', answered, keepAlive);
    };
    // All requests wait for the login, also where an unhurried one has caused it.
    const login: Login = { waiting, send: () => unhurried(send, false) };
    const former = this.#login;
    this.#login = login;
    this.#goOn(former?.waiting, GIVEN_UP);
    if (!this.account.kerberosSessionId) {
      this.hub.send('ZUK.login_in_progress', { code: 'LOGIN_IN_PROGRESS', comment: 'ZUK connection started.' });
    }
    // Whoever has heard "ZUK.login_in_progress" may have logged out.
    if (this.#login === login) login.send();
  }

  /** Sends the login under way once more, since it may have gone into a network that the phone has left. */
  repeatLogin(): void {
    this.#login?.send();
  }

  /** Waits for the login under way. False when there is none. */
  joinLogin(afterLogin: AfterLogin): boolean {
    this.#login?.waiting.push(afterLogin);
    return this.#login !== undefined;
  }

  /** "ZUK.logout" tells of the end, and brings the callback. When something else begins before, only the callback comes. */
  logOut(callback?: () => void): void {
    this.#afterLogout = callback;
    const end = guard(this, 'ZUKStop', this.#end);
    if (typeof this.#state !== 'object') {
      end();
      return;
    }
    const answered = this.whileCurrent((document: SoapDocument | undefined, status: string) => {
      logger.debug(this.logCategory, `Logout result ... ${status}`);
      end(status === SOAPProxy.OK ? undefined : { code: status, comment: text('comment')(document) });
    });
    this.#framework().logout(answered);
    // Nothing more is asked in the session's name, but what has been asked goes on.
    this.#change('stopped', false);
    setTimeout(() => answered(undefined, 'timeout'), LONGEST_LOGOUT);
  }

  #end(error?: Notice): void {
    this.#outdate();
    this.restart('stopped', () => {
      logger.debug(this.logCategory, 'ZUKStop  sessionId is reset to null => clean is OK ; no more reconnection');
      const cb = this.#afterLogout;
      this.#afterLogout = undefined;
      this.hub.send('ZUK.logout', { ...error, cb });
    });
  }

  /** Gives a login under way up, and mostly cancels what was asked in the former session's name. */
  #change(state: SessionState, cancels = true): void {
    const login = this.#login;
    const former = this.sid;
    this.#login = undefined;
    // The state changes first: whoever hears that his request is cancelled may log in or out at once.
    this.#keep(state);
    if (cancels) {
      logger.debug(this.logCategory, `setUSER_INFOS : cancel the requests that were made for the session ${former}`);
      SOAPProxy.clearAll();
    }
    this.#goOn(login?.waiting, GIVEN_UP);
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
