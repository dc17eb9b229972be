import { platform } from '../../platform';
import { frontEnd } from '../frontEnds';
import { logger } from '../logging';
import type { PublicInfo } from '../network';
import { operation } from '../operation';
import type { ServiceError } from '../outcome';
import { SignedInUser } from '../signedInUser';
import { browser } from '../utils';
import type { Topics } from '../ZUK/hub';
import type { KeepAliveDone } from '../ZUK/keepAlive';
import { ZUKApiFwk } from '../ZUK/ZUKApiFwk';
import { ZUKCore } from '../ZUK/ZUKCore';

/** The server's names for some kinds of app. Any other one logs in under its own name. */
const APPLICATIONS = new Map([
  ['QOR_TABLET', 'ZOBO_TABLET'],
  ['QOR_TABLET_ANDROID', 'ZOBO_TABLET'],
  ['QOR_MOBILE_ANDROID', 'QOR_PHONE_IOS'],
  ['ZOBOSIP', 'QOR_PC_WINDOWS'],
]);

export interface FacadeOptions {
  /** The front end's application type. */
  readonly ui_type?: string;
  readonly user?: SignedInUser;
}

/**
 * What every operation of the web services' facade stands on: the session, the gate that replaces a lost one first,
 * the login and the addresses.
 */
export class Frame {
  readonly logCategory = logger.Category.zukProtocol;
  readonly logName = 'CZUKProtocol';
  /** The subscriptions of the latest listeners of the directory search. */
  index_searchUpdated: number | undefined = -1;
  index_searchCompleted: number | undefined = -1;
  readonly #ui_type: string | undefined;
  readonly #user: SignedInUser;
  #zukCore: ZUKCore | undefined;
  #zukDomain: string | undefined;
  /** The last login has found no server. Until the next start or login operations are refused at once. */
  #isSurvivabilityMode = false;
  #usernameCurrent: string | undefined;
  #passwordCurrent: string | undefined;

  constructor({ ui_type, user = new SignedInUser() }: FacadeOptions = {}) {
    this.#ui_type = ui_type;
    this.#user = user;
    user.onReplaced(this, () => this.#forgetLogin());
  }

  @operation({ text: "ERROR in CZUKProtocol::createZukCore : ZUK core isn't created ! " })
  createZukCore(): void {
    this.#info('createZukCore():: Create ZUK core is called !');
    this.#readStartPage();
    const device = `URL: param device_name: ZUKPROTOCOL_APPLI_NAME=${ZUKApiFwk.applicationName}`;
    this.#info(`${device} - param domain: zukDomain=${this.#zukDomain}`);
    this.#zukCore = new ZUKCore(this.#ui_type, this.#user);
  }

  #readStartPage(): void {
    const { applicationName, startPage } = frontEnd(this.#ui_type);
    const { device_name, domain } = startPage === 'ignored' ? {} : browser.getUrlParams();
    const name = applicationName ?? (device_name && (APPLICATIONS.get(device_name) ?? device_name));
    if (name) ZUKApiFwk.applicationName = name;
    if (startPage === 'from the server') this.#zukDomain = new URL(platform().page.address).host;
    else if (domain) this.#zukDomain = domain;
  }

  getCore(): ZUKCore | undefined {
    return this.#zukCore;
  }

  // Passing operations on only with a session

  /** Whether there is a session. If it was lost, a login is begun that replaces it. */
  isZukConnected(calleeName?: string): boolean {
    const sid = this.#zukCore?.getSID();
    if (sid) return true;
    const caller = calleeName ? ` and is called by ${calleeName}` : '';
    logger.error(this.logCategory, `!!! ZUK ${this.#zukCore ? "isn't connected" : "core isn't created"}${caller}`);
    if (sid === 0) {
      this.#debug('doKeepAlive is launched (in order to reconnect to ZUK) ');
      this.doKeepAliveZUK();
    }
    return false;
  }

  /** Runs the step at once, or after the login that is due. It gets an empty record, or the reason why there is no session. */
  callZukMethod(calleeName: string, step?: (error?: Partial<ServiceError>) => void): void {
    if (!step) {
      logger.error(this.logCategory, 'zukProtocol.callZukMethod no callback defined, can not call it ! ');
    } else if (this.#zukCore) this.#zukCore.callZukMethod(calleeName, step);
    else step();
  }

  // Logging in and out

  startLocators(serverDomain?: string, publicInfo?: PublicInfo, isReconnect?: boolean): void {
    this.#info('Reset ZUKProtocol private members : survivability mode');
    this.#isSurvivabilityMode = false;
    this.#coreFor('startLocators')?.startLocators(serverDomain, publicInfo, isReconnect);
  }

  startLogin(): void {
    this.#coreFor('startLogin')?.startLogin();
  }

  start(server: string, username: string, password: string, publicInfo?: PublicInfo): void {
    this.#info('Start ZUK core');
    const core = this.#coreFor('start');
    if (!core) return;
    this.#usernameCurrent = username;
    this.#passwordCurrent = password;
    core.start({ server, username, password }, publicInfo);
  }

  /** Logs in on a session that a single sign-on has opened. */
  @operation({ text: '!!! CATCH ERROR in CZUKProtocol::startKerberos() : ' })
  startKerberos(server: string, fwSessionId: string): void {
    this.#info('Start ZUK core in Kerberos context');
    this.#forgetLogin();
    this.#coreFor('startKerberos')?.start({ server }, undefined, { fwSessionId });
  }

  stop(callback?: () => void): void {
    this.#info('Stop ZUK core');
    const core = this.#coreFor('stop');
    if (!core) return;
    this.#forgetLogin();
    core.stop(callback);
  }

  #forgetLogin(): void {
    this.#usernameCurrent = undefined;
    this.#passwordCurrent = undefined;
  }

  /** Tells of each login, with name and password. */
  listenLoginSuccess(
    owner: unknown,
    callback: (username: string | undefined, password: string | undefined, data: Topics['ZUK.ready']) => void,
  ): number | undefined {
    return this.#zukCore?.getHub().listen('ZUK.ready', (data) => {
      this.#isSurvivabilityMode = false;
      callback.call(owner, this.#usernameCurrent, this.#passwordCurrent, data);
    });
  }

  listenLoginError(owner: unknown, callback: (data: Topics['ZUK.login_error']) => void): number | undefined {
    return this.#zukCore?.getHub().listen('ZUK.login_error', (data) => {
      this.#isSurvivabilityMode = data?.code === 'SERVER_FAILURE_UNREACHABLE';
      callback.call(owner, data);
    });
  }

  // Holding the session open

  doKeepAliveZUK(callback?: KeepAliveDone): void {
    if (this.#zukCore && !this.#isSurvivabilityMode) {
      this.#info('CZUKProtocol::doKeepAliveZUK - doKeepAliveNow calling in zukCore');
      this.#zukCore.doKeepAliveNow(callback);
      return;
    }
    const reason = 'zukCore not initialized or isSurvivabilityMode is running';
    this.#info(`CZUKProtocol::doKeepAliveZUK - ${reason} : ${this.#isSurvivabilityMode}`);
  }

  /** Comes before the keep-alive that tries the new network. */
  onNetworkChange(): void {
    this.#zukCore?.onNetworkChange();
  }

  breakAndDoNotRestartKeepAlive(): void {
    this.#holdSession('breakAndDoNotRestartKeepAlive');
  }

  restoreAndDoKeepAlive(): void {
    this.#holdSession('restoreAndDoKeepAlive');
  }

  #holdSession(name: 'breakAndDoNotRestartKeepAlive' | 'restoreAndDoKeepAlive'): void {
    if (!this.#zukCore) return;
    this.#debug(`CZUKProtocol::${name} - ${name} calling in zukCore`);
    this.#zukCore[name]();
  }

  // The server

  /** The session server's address: inside the company or outside, as asked for, or else the one in use. */
  @operation()
  getQadUrl(type?: string): string | undefined {
    const core = this.#zukCore;
    const isPublic = type === 'public' || (type !== 'private' && core?.isRemoteWorker());
    return isPublic ? core?.getQadUrlPublic() : core?.getQadUrlPrivate();
  }

  getZukUrl(type?: string): string | undefined {
    return type === 'public' ? this.#zukCore?.getZukUrlPublic() : this.#zukCore?.getZukUrlPrivate();
  }

  getDomain(): string | undefined {
    return this.#zukCore?.isRemoteWorker() ? this.#zukCore.getPublicDomain() : this.#zukDomain;
  }

  getUrlParamDomain(): string | undefined {
    return this.#zukDomain;
  }

  setUrlParamDomain(domain: string): void {
    this.#zukDomain = domain;
  }

  /** Whether two host names are the same server's, which has one inside the company and another one outside. */
  isSameServer(one: string, other: string): boolean {
    return this.#zukCore?.isSameServer(one, other) ?? one === other;
  }

  isRemoteWorker(): boolean {
    return this.#zukCore?.isRemoteWorker() ?? false;
  }

  @operation({ answer: false })
  isPyxUser(): boolean {
    return this.#zukCore?.isPyxUser() ?? false;
  }

  @operation({ answer: false })
  isKVserverVersionSuperiorOrEqualToVersion(majorVersion: string | number): boolean {
    return this.#zukCore?.isKVserverVersionSuperiorOrEqualToVersion(majorVersion) ?? false;
  }

  #coreFor(name: string): ZUKCore | undefined {
    if (!this.#zukCore) logger.error(this.logCategory, `ERROR in CZUKProtocol::${name} : No ZUK core!`);
    return this.#zukCore;
  }

  #debug(line: string): void {
    logger.debug(this.logCategory, line);
  }

  #info(line: string): void {
    logger.info(this.logCategory, line);
  }
}
