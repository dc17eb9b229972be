import type { HttpAnswer } from '../../platform';
import { text } from '../formats/xmlReader';
import { logger } from '../logging';
import { operation } from '../operation';
import { BAD_SESSION, isSessionUnknown, type ServiceError } from '../outcome';
import { timerObj } from '../timers';
import type { Reachability } from './reachability';
import { SOAPProxy, type SOAPRequest, type SoapCallback, type SoapDocument, serviceError } from './SOAPProxy';
import { type AfterLogin, GIVEN_UP, type Session } from './session';
import type { ZUKApiFwk } from './ZUKApiFwk';

/** The host's own timer, which also runs while the page sleeps. At every expiry the host asks for a keep-alive. */
export interface HostTimer {
  startdoKeepAliveZUKTimer(seconds: number): void;
  stopdoKeepAliveZUKTimer(): void;
}

export type KeepAliveDone = (error?: Partial<ServiceError>) => void;

/** Seconds after which the server ends an idle session. */
export const SESSION_TIMER = 1800;
const LONGEST_BREAK = 20 * 60;
const RECONNECTED_TIMEOUT = 150_000;
const REFUSED = 'ERROR_AUTHENTICATION_FAILED';
export const PASSWORD_TO_CHANGE = 'SUCCESS_PWD_TO_CHANGE';
const KEEP_ALIVE = 'restartSessionTimer';
/** While so many keep-alives wait for their answers another one would learn no more. */
const MOST_WAITING = 2;

/** Holds the session with the web services open, and replaces a lost one. */
export class KeepAlive {
  readonly logCategory = logger.Category.zukCore;
  readonly logName = 'ZUKCore';
  readonly #session: Session;
  readonly #reachability: Reachability;
  readonly #framework: () => ZUKApiFwk;
  readonly #askAccount: () => void;
  readonly #period: number;
  readonly #reducedPeriod: number;
  /** So many keep-alives in a row may stay without an answer. */
  readonly #mostBroken: number;
  readonly #timer = new timerObj('KA_TIMER');
  #hostTimer: HostTimer | undefined;
  #allowed = true;
  #broken = 0;
  /** When the web services have last answered anything. */
  #lastAnswer = Date.now();
  /** The keep-alives without an answer yet. */
  readonly #waiting = new Set<SoapCallback>();
  /** The session has been replaced because a service refused it. That service may refuse each session. */
  #hasRenewed = false;

  constructor(
    session: Session,
    reachability: Reachability,
    framework: () => ZUKApiFwk,
    askAccount: () => void,
    period: number,
  ) {
    this.#session = session;
    this.#reachability = reachability;
    this.#framework = framework;
    this.#askAccount = askAccount;
    this.#period = period;
    this.#reducedPeriod = period / 5;
    this.#mostBroken = LONGEST_BREAK / this.#reducedPeriod;
    this.#timer.setLogger(logger, this.logCategory);
  }

  setNativeInterface(hostTimer: HostTimer): void {
    this.#hostTimer = hostTimer;
  }

  /** Something new begins, in which keep-alives are allowed. */
  allow(): void {
    this.#allowed = true;
    this.#endWaiting();
  }

  breakAndDoNotRestartKeepAlive(): void {
    this.#debug('breakAndDoNotRestartKeepAlive() : set keepAliveAllowed = false;');
    this.#allowed = false;
    this.#endWaiting();
    if (this.#hostTimer) this.#hostTimer.stopdoKeepAliveZUKTimer();
    else this.#timer._clearInterval('breakAndDoNotRestartKeepAlive');
  }

  /** The phone has changed its network: what was sent before has gone into the former one, and holds nothing up. */
  onNetworkChange(): void {
    this.#waiting.clear();
    this.#reachability.forgetSilence();
    // The address to which a login goes may stay silent in the new network.
    const endSilence = this.#reachability.watchSilence();
    if (this.#session.joinLogin(endSilence)) this.#session.repeatLogin();
    else endSilence();
  }

  #endWaiting(): void {
    this.#waiting.clear();
    this.#reachability.endSilence();
  }

  restoreAndDoKeepAlive(): void {
    this.#debug(`restoreAndDoKeepAlive() : doKeepAlive timer value : ${this.#period} seconds`);
    this.#allowed = true;
    this.doKeepAlive();
  }

  /** Starts a new period: the usual one, or the shorter one after a failure. */
  arm(succeeded = true): void {
    // While keep-alives are forbidden a period would only wake the phone.
    if (!this.#allowed) return;
    const period = succeeded ? this.#period : this.#reducedPeriod;
    const name = succeeded ? 'normal value : ' : 'reduced value ZUK_KEEPALIVE_TIMEOUT_REDUCED : ';
    this.#debug(`doKeepAlive() : setInterval doKeepAlive to ${name}${period} seconds`);
    if (this.#hostTimer) {
      this.#hostTimer.stopdoKeepAliveZUKTimer();
      this.#hostTimer.startdoKeepAliveZUKTimer(period);
    } else this.#timer._setInterval(() => this.doKeepAlive(), period);
  }

  /** Tells the server that the session is still in use, or logs in again when it is lost. False when it isn't allowed. */
  @operation()
  doKeepAlive(callback?: KeepAliveDone): false | undefined {
    if (!this.#allowed) {
      this.#debug('ZUKCore::doKeepAlive() : keepAliveAllowed is false, so do not update the ZUK Session.');
      return false;
    }
    this.expireSession();
    const { state } = this.#session;
    const isLive = typeof state === 'object';
    if (isLive && !callback && this.#waiting.size >= MOST_WAITING) {
      this.#debug('ZUKCore::doKeepAlive() : earlier ones still wait for their answers');
      return undefined;
    }
    const endSilence = this.#reachability.watchSilence();
    const finish = (error: Partial<ServiceError> | undefined) => {
      endSilence();
      this.arm(!error);
      callback?.(error);
    };
    const afterLogin: AfterLogin = (error) => {
      if (error === GIVEN_UP) {
        endSilence();
        callback?.(error);
      } else finish(typeof this.#session.state === 'object' ? undefined : error);
    };
    if (this.#session.joinLogin(afterLogin)) return undefined;
    if (state === 'due') {
      this.#debug('ZUKCore::doKeepAlive() : Session id = 0, login calling ..');
      this.relogin(afterLogin, true);
    } else if (!isLive) {
      this.#debug(`ZUKCore::doKeepAlive() : the session is ${state}, stop the keep-alive`);
      this.breakAndDoNotRestartKeepAlive();
    } else {
      this.#info(`ZUKCore::doKeepAlive() in order to maintain the Active ZUK session ; Session Id=${state.id}`);
      const answered: SoapCallback = (document, status) => {
        this.#waiting.delete(answered);
        // Another answer may have told that the session is lost. Only a login tells more then.
        const isAlive = this.#session.state !== 'due' && this.onKeepAliveResult(document, status);
        finish(isAlive ? undefined : serviceError(document));
      };
      this.#waiting.add(answered);
      this.#framework().restartSessionTimer(state.id, this.#session.whileCurrent(answered), true);
    }
    return undefined;
  }

  /**
   * Counts the session as lost when nothing has been answered for as long as the server keeps an idle one. That happens in a
   * pocket: a phone that sleeps stops the page's timers, and no keep-alive goes out.
   */
  expireSession(): void {
    const isOver = typeof this.#session.state === 'object' && Date.now() - this.#lastAnswer > SESSION_TIMER * 1000;
    if (isOver) this.#session.set('due');
  }

  /** Replaces a lost session. There is one login at a time: who comes meanwhile waits for it. */
  relogin(afterLogin: AfterLogin, keepAlive = false): void {
    if (this.#session.joinLogin(afterLogin)) return;
    if (this.#session.isFindingServices) {
      afterLogin(GIVEN_UP);
      return;
    }
    const handle = (document: SoapDocument | undefined, status: string) => this.onKeepAliveResult(document, status);
    this.#session.logIn(handle, keepAlive, afterLogin);
  }

  /** Takes the answer to a keep-alive or to a login that replaces a lost session; tells whether the session is alive. */
  @operation({ answer: false })
  onKeepAliveResult(document: SoapDocument | undefined, status: string): boolean {
    const { state } = this.#session;
    if (status !== SOAPProxy.OK) {
      this.#debug(`ERROR onKeepAliveResult: ${status} with sessionId=${this.#session.sid}`);
      if (state !== 'none' && state !== 'stopped') this.#onFailedKeepAlive(document, status);
      return false;
    }
    if (state !== 'due') {
      this.#info(`onKeepAliveResult : ZUK session id is already known, nothing to do, sessionId=${this.#session.sid}`);
      return true;
    }
    this.#debug('Try reconnect with onKeepAliveResult ...');
    const id = this.#session.account.kerberosSessionId || text('fwSessionId')(document);
    if (!id) {
      logger.error(this.logCategory, `onKeepAliveResult : decodage problem on doc sessionId=${id}`);
      return false;
    }
    this.#session.set({ id });
    this.#info(`onKeepAliveResult : re-connection is done with sessionId=${id}`);
    SOAPProxy.setAjaxRequestsTimeout(RECONNECTED_TIMEOUT);
    this.arm();
    // The former session may have been lost before the account was read. Without the account the login isn't complete.
    if (this.#session.account.loginName === undefined) this.#askAccount();
    else this.#session.hub.send('ZUK.ready', { code: 'RECONNECT', comment: 'ZUK reconnection after link breakdown' });
    return true;
  }

  #onFailedKeepAlive(document: SoapDocument | undefined, status: string): void {
    const { state, account } = this.#session;
    const error = serviceError(document);
    const isUnknown = isSessionUnknown(error);
    // The session that a single sign-on stands on can't be had again.
    const isSignOnOver = isUnknown && state === 'due' && !!account.kerberosSessionId;
    if (isUnknown && !isSignOnOver) {
      this.#info(
        'ZUK SessionId is expired => SessionId reset to 0. Error will be processed by coreFrameworkErrorHandler',
      );
    } else if (status === REFUSED || status === PASSWORD_TO_CHANGE || isSignOnOver) {
      this.#closeSession(text('fwSessionId')(document));
      this.#session.set('none');
      this.#session.hub.send('ZUK.login_error', {
        code: REFUSED,
        comment: `${REFUSED} - Login name / password rejected by login module`,
      });
    } else if (document?.status === undefined && error.resultCode) {
      this.#info('The server has refused the keep-alive, so it is there.');
    } else {
      this.#info('Try to connect to available server.');
      // Where a login has got lost there is no session to keep.
      const mayBeLost = typeof state === 'object' && document?.status === 0;
      this.#reachability.connectToAvailableServer(this.#broken > this.#mostBroken - 1, mayBeLost);
    }
  }

  /** The server opens a session even for somebody who has to change his password first. */
  #closeSession(id: string): void {
    if (!id) return;
    this.#session.set({ id });
    this.#framework().logout();
  }

  /** Any answer proves that the server is there. */
  onAnswer(): void {
    this.#broken = 0;
    this.#reachability.onAnswer();
    this.#lastAnswer = Date.now();
  }

  /** What the transport reports after a request's own callback. */
  @operation()
  onError(code: string, errorText: string, answer: HttpAnswer | undefined, request: SOAPRequest): void {
    this.#debug(`Houston we have a problem: ${code}${errorText && ` - ${errorText}`}`);
    const { hub, state, sid } = this.#session;
    // The loss of a session is announced once, and a late answer may speak of a former session.
    const isLost = typeof state === 'object' && request.isOfSession(state.id);
    if (isLost && isSessionUnknown({ resultCode: code, comment: errorText })) {
      if (request.action !== KEEP_ALIVE) {
        if (this.#hasRenewed && this.#allowed) {
          // Perhaps only that service refuses it. If this keep-alive is refused too, which `onError` hears, the session is lost.
          this.#framework().restartSessionTimer(state.id, undefined, true);
          return;
        }
        this.#hasRenewed = true;
      }
      logger.warn(this.logCategory, `The session is no longer known : ${sid}`);
      this.#session.set('due');
      hub.send('ZUK.login_error', { code: BAD_SESSION, comment: `Bad sessionId: ${errorText}` });
    }
    if (code === 'ERROR_BROKEN_CONNECTION' && state !== 'stopped') {
      if (this.#broken > this.#mostBroken) {
        this.#info(`The connection is broken : ${this.#broken} keep-alives without an answer, sessionId=${sid}`);
        this.#session.set('due');
        hub.send('ZUK.disconnect', { code: 'KEEPALIVE_ERROR', comment: `Broken connection with sessionId: ${sid}` });
      } else this.#debug(`${this.#broken} keep-alives without an answer, up to ${this.#mostBroken} are tolerated`);
      this.#broken++;
    }
    if (code === 'ERROR_SERVICE_UNAVAILABLE') {
      const request = answer ? `, KV FULL response (to identify failed request with SOAP Tags) : ${answer.text}` : '';
      hub.send('ZUK.service_unavailable', { code, comment: errorText + request });
    }
  }

  #debug(line: string): void {
    logger.debug(this.logCategory, line);
  }

  #info(line: string): void {
    logger.info(this.logCategory, line);
  }
}
