import type { HttpAnswer, XmlNode } from '../../platform';
import { outline, text } from '../formats/xmlReader';
import { decodeXml, el, encodeXml, type SOAPObject } from '../formats/xmlWriter';
import { frontEnd } from '../frontEnds';
import { logger } from '../logging';
import type { PublicInfo } from '../network';
import { guard, operation } from '../operation';
import type { ServiceError } from '../outcome';
import { keepPassword, keepSecret } from '../secrets';
import { SignedInUser } from '../signedInUser';
import { asHurried } from '../unhurried';
import {
  type Account,
  type AskedStates,
  type Device,
  isPyxAccount,
  newAccount,
  readAccount,
  readDeviceStates,
  UPDATED,
} from './account';
import { Addresses } from './addresses';
import { ClientRegistry } from './clients';
import { Discovery, type PyxServers, type ServerInfo } from './discovery';
import { HTTPProxy } from './HTTPProxy';
import type { Hub } from './hub';
import { type HostTimer, KeepAlive, type KeepAliveDone, PASSWORD_TO_CHANGE, SESSION_TIMER } from './keepAlive';
import { Reachability } from './reachability';
import { SOAPProxy, type SoapDocument } from './SOAPProxy';
import { Session } from './session';
import { ranksAbove } from './versions';

/** Milliseconds until the account is asked for again. */
const ACCOUNT_DELAY = 20_000;

/**
 * The session with the server's web services: finds them, logs in, holds the session open and replaces a lost one. It
 * also holds the client of each service, and announces on its hub what happens.
 */
export class ZUKCore extends ClientRegistry {
  readonly logCategory = logger.Category.zukCore;
  readonly E_READY = 'ZUK.ready';
  readonly E_LOCATORS_LOADED = 'ZUK.locators_loaded';
  readonly E_LOGIN_IN_PROGRESS = 'ZUK.login_in_progress';
  readonly E_LOGIN_ERROR = 'ZUK.login_error';
  readonly E_LOGIN_PWD_TO_CHANGE = 'ZUK.login_pwd_change';
  readonly E_SERVICE_UNAVAILABLE = 'ZUK.service_unavailable';
  readonly E_DISCONNECT = 'ZUK.disconnect';
  readonly E_LOGOUT = 'ZUK.logout';
  readonly E_REST_LOCATORS_LOAD_FAILED = 'ZUK.rest_locators_load_failed';
  /** The signed-in user. Answers that serve only him come through `user.whileCurrent`. */
  readonly user: SignedInUser;
  readonly #session = new Session(() => this.getApiFwk());
  readonly #addresses = new Addresses();
  readonly #reachability: Reachability;
  readonly #keepAlive: KeepAlive;
  readonly #discovery: Discovery;
  /** One entry for each question for the devices' states that may still be answered, the latest one last. */
  readonly #askedStates: AskedStates[] = [];

  constructor(applicationType?: string, user = new SignedInUser()) {
    super();
    this.rebuildClients();
    this.user = user;
    user.onReplaced(this, () => this.#forgetUser());
    const { keepAlivePeriod } = frontEnd(applicationType);
    const framework = () => this.getApiFwk();
    const askAccount = () => this.#askAccount();
    this.#reachability = new Reachability(this.#session, this.#addresses, keepAlivePeriod);
    this.#keepAlive = new KeepAlive(this.#session, this.#reachability, framework, askAccount, keepAlivePeriod);
    this.#discovery = new Discovery(this, this.#session, this.#addresses, this.#keepAlive, this.#reachability);
    const hub = this.getHub();
    for (const topic of [
      this.E_READY,
      this.E_LOCATORS_LOADED,
      this.E_LOGIN_IN_PROGRESS,
      this.E_LOGIN_ERROR,
      this.E_LOGIN_PWD_TO_CHANGE,
      this.E_SERVICE_UNAVAILABLE,
      this.E_DISCONNECT,
      this.E_LOGOUT,
      this.E_REST_LOCATORS_LOAD_FAILED,
    ] as const) {
      hub.add(topic);
    }
    for (const client of this.allClients()) client.addEvents?.(hub);
    SOAPProxy.coreFrameworkSuccessHandler = () => this.#keepAlive.onAnswer();
    SOAPProxy.coreFrameworkErrorHandler = (...error) => this.#keepAlive.onError(...error);
    const credentials = () => this.#addresses.get_PUBLIC_ADDRESS_INFOS();
    SOAPProxy.coreget_PUBLIC_ADDRESS_INFOS = credentials;
    HTTPProxy.coreget_PUBLIC_ADDRESS_INFOS = credentials;
    HTTPProxy.coreIsOwnAddress = (url) => this.#addresses.isOwn(url);
  }

  // Logging in and out

  /** Logs in, after discovery: with name and password, or on a session that a single sign-on has opened. */
  @operation()
  start(
    privateInfo: { server?: string; username?: string; password?: string } | undefined,
    _publicInfo?: PublicInfo,
    kerberosInfo?: { fwSessionId: string },
  ): void {
    this.#keepAlive.allow();
    if (!privateInfo) {
      logger.error(this.logCategory, 'ERROR in ZUKCore::start : No login (privateInfo) info');
      return;
    }
    const { account } = this.#session;
    account.username = privateInfo.username || account.username;
    account.pwd = privateInfo.password || account.pwd;
    account.kerberosSessionId = kerberosInfo?.fwSessionId;
    keepPassword(account.pwd);
    keepSecret(account.kerberosSessionId);
    this.startLogin();
  }

  @operation()
  startLogin(): void {
    this.#session.begin();
    this.#keepAlive.allow();
    this.#session.logIn(guard(this, 'onLoginResult', this.#onLoginResult), false);
  }

  #onLoginResult(document: SoapDocument | undefined, status: string, detail: HttpAnswer | string): void {
    const { kerberosSessionId } = this.#session.account;
    this.#debug(`Login result${kerberosSessionId ? ' Kerberos' : ''} ... ${status}`);
    const toChange = status === PASSWORD_TO_CHANGE;
    if (toChange && this.#session.state === 'due') {
      // The password has expired while he was signed in.
      this.#keepAlive.onKeepAliveResult(document, status);
      return;
    }
    if (status !== SOAPProxy.OK && !toChange) {
      this.#discovery.processServicesError('FWK_SERVICE_LOGIN', document, detail);
      return;
    }
    const id = (!toChange && kerberosSessionId) || text('fwSessionId')(document);
    this.#session.set(id ? { id } : 'due');
    if (toChange) {
      this.getHub().send('ZUK.login_pwd_change', { code: 'You have to change the default password' });
      return;
    }
    if (this.#addresses.isRemoteWorker) this.#addresses.public.request = 'PublicAddressAccountInfo';
    this.#askAccount();
    this.getFep().initStatics();
    const holdOpen = this.#session.whileCurrent(() => void this.#keepAlive.doKeepAlive());
    this.getApiFwk().setSessionTimerValue(id, SESSION_TIMER, holdOpen);
  }

  #askAccount(): void {
    const answered = guard(this, 'onFwkInfosResult', this.#onFwkInfosResult);
    this.getApiFwk().getFwkInfos(this.#session.whileCurrent(answered));
  }

  #onFwkInfosResult(document: SoapDocument | undefined, status: string): void {
    this.#debug(`FrameworkAccountInfo result ... ${status}`);
    if (status !== SOAPProxy.OK) {
      logger.info(this.logCategory, `!!! CATCH ERROR in ZUKCore::onFwkInfosResult : ${status}`);
      // Without the account the login isn't complete, and the host hears nothing. A new session asks for the account by itself.
      const { state } = this.#session;
      const askAgain = () => this.#session.state === state && this.#askAccount();
      if (typeof state === 'object') setTimeout(this.#session.whileCurrent(askAgain), ACCOUNT_DELAY);
      return;
    }
    const { account } = this.#session;
    readAccount(account, document);
    this.#debug(`FrameworkAccountInfo USER_INFOS: ${logger.stringifyJSON({ ...account, pwd: undefined })}`);
    this.refreshDevicesState();
    this.#keepAlive.arm();
    this.getHub().send('ZUK.ready');
  }

  @operation()
  refreshDevicesState(callback?: () => void): void {
    const { account, sid } = this.#session;
    const asked: AskedStates = new Map(this.getDevices().map(({ id, state }) => [id, state]));
    this.#askedStates.push(asked);
    const answered = guard(this, 'onGetDevicesStateResult', (document: SoapDocument | undefined, status: string) => {
      const place = this.#askedStates.indexOf(asked);
      if (status !== SOAPProxy.OK) this.#debug(`ZUKCore::onGetDevicesStateResult error: ${status}`);
      else if (place >= 0) {
        // What still comes for earlier questions is older than this answer.
        this.#askedStates.splice(0, place + 1);
        for (const id of readDeviceStates(this.#session.account, document, asked, this.#askedStates)) {
          const where = 'ZUKCore::onGetDevicesStateResult';
          logger.warn(this.logCategory, `${where} : no state is defined for device=${id}`);
        }
        this.#debug(`devicesList : ${JSON.stringify(this.getDevices())}`);
      }
      callback?.();
    });
    this.getTelephony().getDevicesState(sid || '', account.username ?? '', answered);
  }

  /** The gate of every web-service operation: replaces a lost session before the step runs. */
  @operation()
  callZukMethod(calleeName: string, cb?: (error?: Partial<ServiceError>) => void): void {
    const text = '!!! CATCH ERROR in ZUKCore::callZukMethod() : ';
    const step = cb && this.user.whileCurrent(asHurried(guard(this, 'callZukMethod', cb, { text })));
    this.#keepAlive.expireSession();
    const { state } = this.#session;
    if (state === 'due') {
      this.#debug(`calleeName : ${calleeName}, Session id = 0, login calling ..`);
      this.#keepAlive.relogin((error) => step?.(error));
    } else if (typeof state !== 'object') {
      this.#debug(`calleeName : ${calleeName}, never connected to the web services : the session is ${state}`);
      step?.();
    } else if (step) step();
    else logger.error(this.logCategory, `calleeName : ${calleeName}, there is no callback to call`);
  }

  /** Logs out. The callback travels with "ZUK.logout". */
  @operation()
  stop(callback?: () => void): void {
    this.#debug('Stop called, will quit...');
    this.#session.begin();
    this.#keepAlive.breakAndDoNotRestartKeepAlive();
    this.#reachability.stopReachabilityTest();
    this.#debug('Stop REST connection.');
    HTTPProxy.clearAll();
    for (const client of this.allClients()) client.stop?.();
    this.#session.logOut(callback);
  }

  /** The session's id, or 0 when the next operation is to log in again. */
  @operation()
  setUSER_INFOS(sid: string | 0): void {
    this.#session.set(sid ? { id: sid } : 'due');
  }

  /** Takes over what the server has changed of the account. */
  @operation()
  update_USER_INFOS(record: Partial<Account>, cb?: () => void): void {
    const { account } = this.#session;
    Object.assign(account, Object.fromEntries(UPDATED.map((name) => [name, record[name]])));
    account.devicesList ??= [];
    cb?.();
  }

  /** Once the server has taken the new password, the next login uses it. */
  @operation()
  changePassword(newPassword: string): void {
    const { account } = this.#session;
    keepPassword(newPassword);
    this.getApiFwk().changePassword(account.pwd ?? '', newPassword, (_document, status) => {
      this.#debug(`changePassword result ... ${status}`);
      if (status === SOAPProxy.OK) account.pwd = newPassword;
    });
  }

  // Finding the services

  startLocators(serverDomain?: string, publicInfo?: PublicInfo, isReconnect?: boolean): void {
    this.#discovery.startLocators(serverDomain, publicInfo, isReconnect);
  }
  getRESTLocators(onResultSuccess?: () => void): void {
    this.#discovery.rest.getRESTLocators(onResultSuccess);
  }
  getServicesLocationsforDeviceManagement(cb: (urls?: { publicUrl: string; privateUrl: string }) => void): void {
    this.#discovery.getServicesLocationsforDeviceManagement(cb);
  }
  getServicesLocationsPyx(): void {
    this.#discovery.getServicesLocationsPyx();
  }
  getLastApiVersion(): string {
    return this.#discovery.apiVersion;
  }
  getKVserverInfo(): ServerInfo | undefined {
    return this.#discovery.serverInfo;
  }
  getPYXserverInfo(): PyxServers {
    return this.#discovery.pyxServers;
  }

  isVersionIsSuperiorOrEqualsToVersion(versionRef: string): boolean {
    return !ranksAbove(versionRef, this.getLastApiVersion());
  }
  isVersionIsSuperiorOrEqualsToVersion8(): boolean {
    return this.isVersionIsSuperiorOrEqualsToVersion('8');
  }
  isVersionIsSuperiorOrEqualsToVersion8_02(): boolean {
    return this.isVersionIsSuperiorOrEqualsToVersion('8.0.2');
  }
  isVersionIsSuperiorOrEqualsToVersion8_1(): boolean {
    return this.isVersionIsSuperiorOrEqualsToVersion('8.1');
  }
  /** Whether the server's product is at least of that major version. False while the product isn't known. */
  isKVserverVersionSuperiorOrEqualToVersion(majorVersion: string | number): boolean {
    const major = this.getKVserverInfo()?.productVersion.majorVersion;
    return !!major && Number(major) >= Number(majorVersion);
  }

  // The servers' addresses

  isRemoteWorker(): boolean {
    return this.#addresses.isRemoteWorker;
  }
  isSameServer(one: string, other: string): boolean {
    return this.#addresses.areOne(one, other);
  }
  getPublicDomain(): string {
    return this.#addresses.public.server;
  }
  getQadUrlPrivate(): string | undefined {
    return this.#addresses.sessionServer.privateURL;
  }
  getQadUrlPublic(): string | undefined {
    return this.#addresses.sessionServer.publicURL;
  }
  getZukUrlPrivate(): string | undefined {
    return this.#addresses.webServices.privateURL;
  }
  getZukUrlPublic(): string | undefined {
    return this.#addresses.webServices.publicURL;
  }
  getZukUrl(): string {
    return this.#addresses.serverURL;
  }

  // Holding the session open

  setNativeInterface(hostTimer: HostTimer): void {
    this.#keepAlive.setNativeInterface(hostTimer);
  }
  doKeepAliveNow(callback?: KeepAliveDone): false | undefined {
    return this.#keepAlive.doKeepAlive(callback);
  }
  onNetworkChange(): void {
    this.#keepAlive.onNetworkChange();
  }
  breakAndDoNotRestartKeepAlive(): void {
    this.#keepAlive.breakAndDoNotRestartKeepAlive();
  }
  restoreAndDoKeepAlive(): void {
    this.#keepAlive.restoreAndDoKeepAlive();
  }

  // The account

  getZUKUserInfos(): Account {
    return this.#session.account;
  }
  getUser(): string | undefined {
    return this.#session.account.username;
  }
  /** Nothing without a session, 0 while a login is due. */
  getSID(): string | 0 | undefined {
    return this.#session.sid;
  }
  getDevice(): string {
    return this.#session.account.mainDevice;
  }
  getDevices(): Device[] {
    return this.#session.account.devicesList;
  }
  getDisplayName(): string {
    return this.#session.account.displayName;
  }
  getFirstName(): string {
    return this.#session.account.firstName;
  }
  getLastName(): string {
    return this.#session.account.lastName;
  }
  getLanguage(): string {
    return this.#session.account.lang;
  }
  getColleaguePhone(): string {
    return this.#session.account.colleaguePhone;
  }
  getVoiceMailPhoneNumber(): string {
    return this.#session.account.voiceMail;
  }
  getVoiceMailType(): string {
    return this.#session.account.voiceMailType;
  }
  isPyxUser(): boolean {
    return isPyxAccount(this.#session.account);
  }

  /** Somebody else signs in. The session stays until his login replaces it. */
  #forgetUser(): void {
    this.#session.account = newAccount();
    this.#addresses.forgetGate();
    this.#discovery.forgetUser();
    for (const client of this.allClients()) client.forgetUser?.();
  }

  // What the clients share

  getHub(): Hub {
    return this.#session.hub;
  }

  /** The beginning of a request's body: the session and, where the service wants him, the user. */
  getABodyRequest(ns: string | undefined, action: string, includeLoginName = false): SOAPObject {
    const body = el(action, [
      el('fwSessionId', this.getSID()),
      includeLoginName ? el('loginName', this.getUser()) : undefined,
    ]);
    body.ns = ns;
    return body;
  }

  encodeXml(text: string | null | undefined): string {
    return encodeXml(text);
  }
  decodeXml(text: string | null | undefined): string {
    return decodeXml(text);
  }
  /** An answer as a log line shows it. */
  getXmlChilds(node: XmlNode): string {
    return outline(node);
  }

  /** Calls a number from the main device. */
  @operation()
  makeCall(number: string): void {
    this.getNumbering().makeDialable(number, (status, dialable) => {
      if (status === SOAPProxy.OK && dialable) this.getTelephony().makeCall(dialable);
      else logger.warn(this.logCategory, `ERROR_WRONG_NUMBER : ${number}`);
    });
  }

  /** How many leading characters two texts share, case ignored. */
  matchingStringFirstChars(one: string, other: string): number {
    const [left, right] = [[...one.toLowerCase()], [...other.toLowerCase()]];
    const end = left.findIndex((character, index) => character !== right[index]);
    return end < 0 ? left.length : end;
  }

  #debug(line: string): void {
    logger.debug(this.logCategory, line);
  }
}
