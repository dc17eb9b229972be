import { el } from '../formats/xmlWriter';
import { logger } from '../logging';
import { operation } from '../operation';
import type { ServiceError } from '../outcome';
import { asHurried } from '../unhurried';
import { below, PAGE } from './addresses';
import { HTTPProxy, NO_SESSION, type OnRestError, type OnRestSuccess } from './HTTPProxy';
import { SOAPProxy, SOAPRequest, type SoapCallback } from './SOAPProxy';
import { SoapClient } from './soapClient';

type RestCallback = (error?: Partial<ServiceError>) => void;

const SESSIONS = '/api/rest/1.0/sessions';

/** The framework service: signs in and out, holds the session open, and opens the REST session that goes with it. */
export class ZUKApiFwk extends SoapClient {
  /** Tells the server which of its clients logs in. The facade chooses it before it builds the core. */
  static applicationName = 'QOR_PC_WINDOWS';

  override readonly logCategory = logger.Category.zukCore;
  /** The requests that wait for the REST session under way; none while there is none under way. */
  #waiting: (() => void)[] | undefined;

  constructor() {
    super({
      name: 'ZukApiFramework',
      namespace: (version) =>
        `/ruv/ns/${version === '7.1' ? '2011/12/01' : '2009/10/01'}/zuk/apiframeworkServiceSchema`,
      answersAnybody: true,
    });
  }

  /** Everything else that waits or runs is cancelled: it was made for an earlier session. */
  @operation()
  login(loginName: string, password: string, cb?: SoapCallback, keepAlive?: boolean): void {
    this.#log('login called, Abort every running or waiting Ajax requests in SOAPProxy AjaxQueue');
    SOAPProxy.clearAll();
    const body = el('loginRequest', { loginName, password, applicationName: ZUKApiFwk.applicationName });
    body.ns = this.namespace;
    SOAPProxy.sendRequest(this.url, new SOAPRequest('login', body), cb, { keepAlive });
  }

  /** Signs in on a session that exists already. */
  @operation()
  openFrameworkSession(fwSessionId: string, cb: SoapCallback, keepAlive?: boolean): void {
    if (!this.core) {
      logger.error(
        this.logCategory,
        '!!! ERROR in ZUKApiFwk::openFrameworkSession : Problem to build the request to open a Framework Session for a Framework User using the Framework Session Identifier',
      );
      cb(
        undefined,
        SOAPProxy.FAILURE,
        'Error in Middleware in building the request to open a Framework Session of ZUK Web services',
      );
      return;
    }
    const { applicationName } = ZUKApiFwk;
    this.send('openFrameworkSession', { fwSessionId, applicationName }, cb, { keepAlive });
  }

  getFwkInfos(cb?: SoapCallback): void {
    this.send('getFrameworkAccountInfo', undefined, cb);
  }

  setSessionTimerValue(fwSessionId: string, seconds: number, cb?: SoapCallback): void {
    this.send('setSessionTimerValue', { fwSessionId, value: String(seconds) }, cb);
  }

  restartSessionTimer(fwSessionId: string, cb?: SoapCallback, keepAlive?: boolean): void {
    this.send('restartSessionTimer', { fwSessionId }, cb, { keepAlive });
  }

  /** The request reaches the server even when somebody logs in meanwhile. */
  logout(cb?: SoapCallback): void {
    this.send('logout', undefined, cb, { lasting: true });
  }

  logoutSync(): void {
    this.send('logout', undefined, undefined, { synchronous: true });
  }

  changePassword(oldPassword: string, newPassword: string, cb?: SoapCallback): void {
    this.send('changePassword', { oldPassword, newPassword }, cb);
  }

  /** Ties a REST session to the web-service session, after deleting the one before. */
  @operation()
  openRestSession(doNotDeletePreviousSession: boolean, callback?: RestCallback): void {
    HTTPProxy.clearAll();
    this.#waiting = [];
    const fail = ({ resultCode, comment }: Partial<ServiceError>) => {
      this.#sendWaiting();
      const error = { resultCode, comment };
      logger.error(this.logCategory, `ZUKApiFwk::openRestSession() : ${JSON.stringify(error)}`);
      if (callback) callback(error);
      else logger.warn(this.logCategory, 'ZUKApiFwk::openRestSessionError() : no callback define');
    };
    const hello = (place: string) => {
      this.#log(`openRestSession() ${place} : ${this.core?.getSID()}`);
      HTTPProxy.sendRESTRequest(
        this.#address(`/UnifiedLogin/hello?VopUserId=${encodeURIComponent(this.core?.getSID() ?? '')}`),
        'GET',
        () => {
          this.#log('openRestSessionSuccess()');
          this.#sendWaiting();
          if (callback) callback();
          else logger.warn(this.logCategory, 'ZUKApiFwk::openRestSessionSuccess() : no callback define');
        },
        ({ mdwError }) => fail(mdwError),
      );
    };
    if (doNotDeletePreviousSession) {
      hello(': sessionId');
      return;
    }
    this.deleteRestSessionOnServer((error) => {
      if (error) fail(error);
      else hello('after deleteRestSessionOnServer, new sessionId');
    });
  }

  /** Sends a request of a REST service: at once, or when the REST session that is being opened is there. */
  sendInRestSession(send: () => void): void {
    if (this.#waiting) this.#waiting.push(asHurried(send));
    else send();
  }

  /** Opens the REST session again if the server has ended it. Somebody who only lacks a right keeps his. */
  @operation()
  renewRestSession(): void {
    const renew: OnRestError = ({ webError }) => {
      // Another request may have found the session ended before, and has it opened again.
      const isEnded = webError.xhr.status === NO_SESSION && !this.#waiting;
      if (isEnded) this.openRestSession(true, () => {});
    };
    this.sendInRestSession(() => this.getRestSessionLocator(undefined, renew));
  }

  #sendWaiting(): void {
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const send of waiting) send();
  }

  @operation()
  deleteRestSessionOnServer(callback?: RestCallback): void {
    this.#log(`deleteRestSessionOnServer() : core sessionId : ${this.core?.getSID()}`);
    HTTPProxy.sendRESTRequest(
      this.#address(SESSIONS),
      'DELETE',
      () => {
        this.#log('deleteRestSessionOnServer() : done');
        callback?.();
      },
      ({ mdwError: { resultCode, comment } }) => callback?.({ resultCode, comment }),
    );
  }

  /** Asks which REST services there are. */
  @operation()
  getRestSessionLocator(onSuccess?: OnRestSuccess, onError?: OnRestError): void {
    this.#log(`getRestSessionLocator() : core sessionId : ${this.core?.getSID()}`);
    HTTPProxy.sendRESTRequest(this.#address(SESSIONS), 'GET', onSuccess, onError);
  }

  #address(path: string): string {
    return below(this.core?.getZukUrl() ?? PAGE, path);
  }

  #log(line: string): void {
    logger.info(this.logCategory, `ZUKApiFwk::${line}`);
  }
}
