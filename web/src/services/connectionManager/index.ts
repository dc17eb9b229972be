import { deepCopy } from '../../infrastructure/data';
import { frontEnd } from '../../infrastructure/frontEnds';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { GuestParameters, PublicInfo } from '../../infrastructure/network';
import { continued, guard, operation } from '../../infrastructure/operation';
import { keepSecret, maskAddress, maskData } from '../../infrastructure/secrets';
import { platform } from '../../platform';
import { type ConnectionMode, getParam, getUrlVars, setParam } from '../config';
import { EVENTS } from '../connectionEvents';
import { CBADParameterError, type CErrorInterface, CQADError, CZUKError } from '../errorsHandler';
import { CManager } from '../manager';
import type { CQOR } from '../qor';
import type { CRoutingManager } from '../routingManager';
import { Connection } from './connection';
import { deleteAllCookies, deleteBrowserCookies, getDomainOfCookies } from './cookies';
import type { Who } from './lastLogin';
import { SessionChannel } from './sessionServer';
import {
  isBusy,
  isLive,
  isLoggingInAgain,
  type QadConnectionState,
  QadConnectionStateType,
  type ZukConnectionState,
  ZukConnectionStateType,
} from './states';
import { WebServiceChannel } from './webServices';

/** The parameters of the current login. They stay in memory, so that the user is signed in again after a break. */
export interface LoginParameters {
  server?: string;
  username?: string;
  password?: string;
  publicInfo?: PublicInfo;
  /** The framework session of a single sign-on. */
  kerberosSessionId?: string;
}

const VERSION = '2.2.011.009';
const LOGGED_IN = 'Can not login when already logged in!';
/** Seconds. */
const NETWORK_CHECK_DELAY = 6;
/** Milliseconds. */
const LONGEST_ROUTING_ANSWER = 10_000;

const CONNECTION_TYPES: Readonly<Record<string, string>> = {
  unknown: 'Unknown',
  ethernet: 'Ethernet',
  wifi: 'WiFi',
  '2g': '2G',
  '3g': '3G',
  '4g': '4G',
  cellular: 'Cell generic',
  none: 'No network connection',
};

/** Logs the user in to the web services and the session server, keeps him connected, and tells every other manager. */
export class CQORConnectMgr extends CManager<typeof EVENTS> {
  readonly middlewareVersion = VERSION;
  readonly QadConnectionStateType = QadConnectionStateType;
  readonly ZukConnectionStateType = ZukConnectionStateType;
  /** The web services can't be reached: the managers work on stored data. */
  isSurvivabilityMode = false;
  loginParams: LoginParameters = {};
  idZukLogin: number | undefined = -1;
  idZukLocatorsLoaded: number | undefined = -1;
  idZukLoginInProgress: number | undefined = -1;
  idZukLoginError: number | undefined = -1;
  idZukServiceUnavailableError: number | undefined = -1;
  idZukDisconnect: number | undefined = -1;
  idZukLogout: number | undefined = -1;
  idQadLogin: number | undefined = -1;
  idQadLoginError: number | undefined = -1;
  idQadLogout: number | undefined = -1;
  declare idZukRestLocatorsLoadFailed: number | undefined;
  declare idQadLoginInProgress: number | undefined;
  declare idFrameworkAccountInfoChanged: number | undefined;
  readonly #connection: Connection;
  readonly #webServices: WebServiceChannel;
  readonly #sessionServer: SessionChannel;
  /** Ends a logout that still waits for the phone to be given back. */
  #finishLogout: (() => void) | undefined;
  /** The host has switched the keep-alive off, and nobody has logged in or out since. */
  #isKeepAliveOff = false;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'connectManager', EVENTS);
    this.#connection = new Connection(this, root, library, frontEnd(root.applicationType));
    this.#webServices = new WebServiceChannel(this.#connection, () => this.#sessionServer.loginToQad());
    this.#sessionServer = new SessionChannel(this.#connection, () => this.#webServices.stop());
    logger.info(this.logCategory, `Starting of connectionManager, version ${VERSION}`);
    const { address } = platform().page;
    logger.info(this.logCategory, maskAddress(address));
  }

  protected start(): void {
    const { mode, getServersTimer, qadReloginTimer, networkTimer } = this.#connection;
    logger.info(this.logCategory, `connection mode : ${JSON.stringify(mode)}`);
    for (const timer of [getServersTimer, qadReloginTimer, networkTimer]) timer.setLogger(logger, this.logCategory);
    if (mode.zuk && !this.#subscribeEventsZUK()) return;
    if (mode.qad) this.#subscribeEventsQAD();
    if (this.#connection.traits.watchesNetwork) platform().page.onNetworkChange(() => this.checkNetworkConnection());
    this.subscribe(this, 'onConnectionMgr_ConnectSuccess', this.#onConnectSuccess);
    this.reportReady(true);
  }

  /** A channel that isn't in use at the start is listened to once it is. */
  readonly #subscribeEventsZUK = guard(
    this,
    'subscribeEventsZUK',
    (): boolean => {
      return this.idZukLocatorsLoaded !== -1 || this.#webServices.subscribe();
    },
    { report: 'record', answer: false },
  );

  readonly #subscribeEventsQAD = guard(
    this,
    'subscribeEventsQAD',
    (): void => {
      if (this.idQadLogin === -1) this.#sessionServer.subscribe();
    },
    { report: 'record' },
  );

  protected override forgetUser(): void {
    this.loginParams = {};
    setParam('loginParams', {});
    this.#connection.kerberosName = undefined;
    this.isSurvivabilityMode = false;
  }

  readonly #onConnectSuccess = guard(
    this,
    'onConnectionMgr_ConnectSuccess',
    (): boolean => {
      this.#connection.isReconnection = true;
      logger.info(this.logCategory, `connected, middleware version ${VERSION}`);
      return true;
    },
    { answer: false, report: 'event' },
  );

  get zukConnectionState(): ZukConnectionState {
    return this.#connection.zuk.state;
  }
  get qadConnectionState(): QadConnectionState {
    return this.#connection.qad.state;
  }
  get isLoggedInQad(): boolean {
    return this.#sessionServer.isLoggedIn;
  }

  // Logging in

  @operation({ names: ['userName', 'password', 'isEncoded', 'publicInfo', 'server'], called: true })
  login(userName: string, password: string, isEncoded?: boolean, publicInfo?: PublicInfo, server?: string): void {
    const username = userName.trim();
    const { traits } = this.#connection;
    if (!traits.refusesLogin && !this.#settleLogout()) return;
    if (traits.refusesLogin || isBusy(this.zukConnectionState)) {
      this.#connection.noteComment(LOGGED_IN);
      return;
    }
    if (!this.#beginLogin()) return;
    if (traits.erasesCookies === 'browser') deleteBrowserCookies(server || getUrlVars()['domain']);
    const announce = () => {
      this.root.systemManager.dispatch('onSystemMgr_initApplication', [{ key: 'LOGIN_IN_PROGRESS' }]);
    };
    if (!this.#connection.isUndisturbed(announce)) return;
    if (logger.getSessionId() !== username) logger.setSessionId(username);
    this.library.enableLibLogging('logger', false);
    this.#connection.lastLogin.take({ server: this.#serverOf(server), username });
    this.#connection.kerberosName = undefined;
    this.#setServer(server, publicInfo);
    logger.info(this.logCategory, `login of ${username} : ${JSON.stringify(maskData(publicInfo))} ${server}`);
    const plain = isEncoded ? decodeURIComponent(password) : password;
    if (publicInfo?.password && isEncoded) {
      Object.assign(publicInfo, { password: decodeURIComponent(publicInfo.password) });
    }
    const domain = this.library.zukProtocol.getUrlParamDomain();
    this.loginParams = { server: domain, username, password: plain, publicInfo };
    this.getServers(domain, publicInfo, false);
  }

  @operation({ names: ['kerberosName', 'fwSessionId', 'publicInfo', 'server'], called: true })
  loginWithSessionID(kerberosName: string, fwSessionId: string, publicInfo?: PublicInfo, server?: string): void {
    keepSecret(fwSessionId);
    const { traits } = this.#connection;
    if (traits.erasesCookies === 'page') deleteAllCookies();
    this.library.enableLibLogging('logger', false);
    const access = JSON.stringify(maskData(publicInfo));
    logger.info(this.logCategory, `single sign-on of ${kerberosName} : ${access} ${server}`);
    if (!this.#settleLogout()) return;
    if ((traits.refusesLogin || isBusy(this.zukConnectionState)) && isLive(this.qadConnectionState)) {
      this.#connection.noteComment(LOGGED_IN);
      return;
    }
    if (!this.#beginLogin()) return;
    this.#connection.lastLogin.take({ server: this.#serverOf(server), kerberosName });
    this.#connection.kerberosName = kerberosName;
    this.#setServer(server, publicInfo);
    const domain = this.library.zukProtocol.getUrlParamDomain();
    this.loginParams = { server: domain, kerberosSessionId: fwSessionId };
    this.getServers(domain, publicInfo, false);
  }

  @operation({ names: ['kerberosName', 'fwSessionId'], report: 'record', called: true })
  loginKerberos(kerberosName: string, fwSessionId: string): void {
    this.loginWithSessionID(kerberosName, fwSessionId);
  }

  /** Finds the servers. Whatever session there is ends first. */
  @operation({ names: ['server', 'publicInfo', 'isReconnect'], called: true })
  getServers(server?: string, publicInfo?: PublicInfo, isReconnect?: boolean): void {
    const { zuk, qad, startLoginProcess, networkTimer, qadReloginTimer } = this.#connection;
    const states = `${zuk.state} ${qad.state} ${startLoginProcess.toISOString()}`;
    const access = JSON.stringify(maskData(publicInfo));
    logger.info(this.logCategory, `locators of ${server} : ${access} ${isReconnect} ${states}`);
    if (!this.#settleLogout()) return;
    this.#subscribeEventsZUK();
    this.#connection.begin();
    const isRestart = zuk.enter('reconnecting');
    const find = this.#connection.whileCurrent(() => {
      // The stop has ended the channel.
      if (isRestart) zuk.begin('reconnecting');
      this.#webServices.findServers(server, publicInfo, isReconnect);
    });
    if (!isRestart) {
      find();
      return;
    }
    networkTimer._clearTimeout('the connection starts anew');
    qadReloginTimer._clearTimeout('the connection starts anew');
    this.#connection.qadRetries = 0;
    this.#webServices.stop(
      this.#connection.whileCurrent(() => {
        this.#sessionServer.endOldPipe();
        find();
      }),
    );
  }

  /** The host goes on with the login, once its user has accepted the servers' certificates. */
  @operation({ called: true })
  login_After_GetServers(): void {
    if (this.#refusesToContinue('login_After_GetServers')) return;
    this.#connection.startLoginProcess = new Date();
    logger.info(this.logCategory, `connection mode : ${JSON.stringify(this.#connection.mode)}`);
    this.isSurvivabilityMode = false;
    const { username } = this.loginParams;
    this.#connection.nameTables(this.library.zukProtocol.getUrlParamDomain(), username);
    this.#startOnStoredData(username, true);
  }

  /** The same after a single sign-on, whose user may be known from an earlier one. */
  @operation({ name: 'loginWithSessionID', report: 'record', called: true })
  loginWithSessionID_After_GetServers(): void {
    if (this.#refusesToContinue('loginWithSessionID_After_GetServers')) return;
    this.isSurvivabilityMode = false;
    const { tables, kerberosName } = this.#connection;
    tables.nameKerberos(this.loginParams.server);
    const goOn = this.#connection.whileCurrent((username?: string) => {
      if (username) {
        this.loginParams.username = username;
        this.#connection.lastLogin.learn(username);
        this.#connection.nameTables(this.loginParams.server, username);
      }
      this.#startOnStoredData(this.loginParams.username, !!this.loginParams.username);
    });
    tables.readKerberos(kerberosName, this.#connection.handler('loginWithSessionID', goOn, 'loginWithSessionID'));
  }

  /** A guest joins one conference, on the session server alone. */
  @operation({ names: ['nickname', 'confParams'], report: 'record', called: true })
  joinConfUsingAccessCode(nickname: string, confParams: GuestParameters): void {
    deleteAllCookies();
    const domain = getDomainOfCookies();
    if (domain) deleteAllCookies(domain);
    this.library.enableLibLogging('logger', false);
    logger.info(this.logCategory, `${nickname} joins a conference : ${JSON.stringify(maskData(confParams))}`);
    const isAnybodyThere = this.#webServices.isInUse || isLive(this.qadConnectionState);
    const isToLogOut = isAnybodyThere && !this.#connection.logout.wasAsked;
    const steps = [
      () => this.setConnectionMode({ zuk: false, qad: true }),
      () => {
        if (isToLogOut) this.#endLogout();
      },
    ];
    if (!steps.every((step) => this.#connection.isUndisturbed(step)) || !this.#settleLogout()) return;
    this.#dropPlans();
    this.#takeGuest();
    const join = () => this.#sessionServer.signIn(nickname, undefined, false, confParams);
    if (!confParams.phone) {
      join();
      return;
    }
    const { rules } = this.library.localUser.phones;
    const joinByPhone = this.#connection.whileCurrent(() => {
      confParams.phone = rules.apply(confParams.phone as string);
      join();
    });
    rules.load(this.#connection.handler('joinConfUsingAccessCode', joinByPhone, 'joinConfUsingAccessCode'));
  }

  /** He comes the way that the phone is on: through the gate, where it is outside the company. */
  #takeGuest(): void {
    const { server } = this.library;
    const [isOutside, gate] = [server.getRemoteWorker(), server.getpublicInfo()];
    this.#connection.lastLogin.take({});
    server.setNetworkDomain(server.getNetworkDomain(), gate);
    server.setRemoteWorker(isOutside);
  }

  /** Starts on stored data only: those of the user whose tables were named last, unless somebody else is there. */
  @operation('requestId')
  loginSipOnly(requestId?: string): void {
    const { lastLogin, tables } = this.#connection;
    const restore = (owner: Who) => {
      if (!lastLogin.is(owner) && this.#isAnybodySignedIn()) {
        this.#connection.noteComment(LOGGED_IN);
        return;
      }
      if (lastLogin.take(owner)) this.#sessionServer.endOldPipe();
      // Whoever was here meanwhile may have had none.
      tables.nameAgain();
      this.root.participantManager.restoreLocalParticipant(requestId);
      this.library.buddies.restoreFavouritesLocalStorage();
      this.root.startedManager('localSipManager')?.loadDeviceManagementFromLocalStorage();
    };
    tables.findOwner(this.#connection.whileCurrent(continued(this, restore)));
  }

  /** Somebody who is being signed in counts too, but nobody whom no server has heard of. */
  #isAnybodySignedIn(): boolean {
    if (this.#connection.logout.wasAsked) return false;
    return (this.#webServices.isInUse && !this.isSurvivabilityMode) || this.#sessionServer.isInUse;
  }

  /** The login name that the user's stored rows bear, also after a start without a server. */
  getStoredLogin(): string | undefined {
    const { loginName, username } = this.#connection.tables.owner;
    return this.library.zukProtocol.getUserLoginName() || loginName || username;
  }

  /**
   * Whoever logs in after a logout needn't wait until the old session's end has been confirmed. False when the host has
   * begun something else as it heard of the logout.
   */
  #settleLogout(): boolean {
    const { logout } = this.#connection;
    this.#finishLogout?.();
    if (!logout.wasAsked) return true;
    return this.#connection.isUndisturbed(() => {
      this.#sessionServer.endOldPipe();
      this.#connection.zuk.begin('loggedout');
      logout.settle();
    });
  }

  /** False when the host has begun something else as it heard of the old pipe's end. */
  #beginLogin(): boolean {
    this.#dropPlans();
    return this.#connection.isUndisturbed(() => this.#sessionServer.endOldPipe());
  }

  /** Nothing that was planned or asked for an earlier login goes on. */
  #dropPlans(): void {
    const { getServersTimer, qadReloginTimer, networkTimer } = this.#connection;
    this.#connection.begin();
    this.#isKeepAliveOff = false;
    for (const timer of [getServersTimer, qadReloginTimer, networkTimer]) timer._clearTimeout('login or logout');
    this.#sessionServer.cancelSuccess();
  }

  #serverOf(login: string | undefined): string | undefined {
    return login || this.library.zukProtocol.getUrlParamDomain();
  }

  #setServer(server: string | undefined, publicInfo: PublicInfo | undefined): void {
    if (!server) return;
    const url = `https://${server}`;
    setParam('serverUrl', url);
    this.library.server.setNetworkDomain(url, publicInfo);
    this.library.zukProtocol.setUrlParamDomain(server);
  }

  #refusesToContinue(name: string): boolean {
    const state = this.zukConnectionState;
    const isExpected = state === 'locatorsreceived' || state === 'locatorsreceivedreconnecting';
    const { traits, logout } = this.#connection;
    if (isExpected && !traits.refusesLogin && !logout.wasAsked) return false;
    const reasons: Partial<Record<ZukConnectionState, string>> = {
      disconnected: `UI Should not call ${name} when middleware is disconnected,and did not received locators !`,
      loggedin: `UI Should not call ${name} when allready loggedin !`,
    };
    const other = `UI Should not call ${name} when in current ZUK Connection state ! ${state}`;
    this.#connection.noteComment(reasons[state] ?? other);
    return true;
  }

  /** Purges what is stored of the user, or restores it, then logs in. */
  #startOnStoredData(username: string | undefined, isKnown: boolean): void {
    const { tables, traits } = this.#connection;
    const { participantManager } = this.root;
    if (getParam('purgeStorage')) {
      tables.purge(username);
      this.#startChannel();
    } else if (isKnown) {
      const restore = () => {
        if (traits.testsLogin) participantManager.purgeLocalStorage(username);
        const goOn = this.#connection.whileCurrent(() => this.#startChannel());
        participantManager.restoreLocalInformation(goOn, this.loginParams);
      };
      this.#connection.handler('login', restore, 'login')();
    } else this.#startChannel();
  }

  /** Whoever has logged out says who he is before he is signed in again. */
  #isAnybodyToLogIn(): boolean {
    const isKnown = 'password' in this.loginParams || 'kerberosSessionId' in this.loginParams;
    if (!isKnown) this.#connection.noteComment('Nobody has logged in');
    return isKnown;
  }

  #forgetCredentials(): void {
    delete this.loginParams.password;
    delete this.loginParams.kerberosSessionId;
    setParam('loginParams', { ...this.loginParams });
  }

  #startChannel(): void {
    const start = () => {
      if (!this.#isAnybodyToLogIn()) {
        this.#connection.zuk.begin('loggedout');
        return;
      }
      const { server = '', username = '', password = '', publicInfo, kerberosSessionId } = this.loginParams;
      const { mode } = this.#connection;
      setParam('loginParams', { ...this.loginParams });
      if (!mode.zuk && mode.qad) this.#sessionServer.signIn(username, password);
      else if (kerberosSessionId) this.library.zukProtocol.startKerberos(server, kerberosSessionId);
      else this.library.zukProtocol.start(server, username, password, publicInfo);
    };
    this.#connection.handler('login', start, 'login')();
  }

  // Logging out

  @operation()
  logout(): void {
    if (this.#finishLogout) return;
    this.#dropPlans();
    const communications = this.root.startedManager('communicationManager');
    communications?.releaseAllLocalSipCommunicationsAndPresentations();
    const routing = this.root.startedManager('routingManager');
    if (this.#connection.traits.movesPhone && communications && routing) {
      if (this.root.participantManager.localParticipant.isPyxDesksharingUser()) {
        this.root.startedManager('nativeInterface')?.stopMiniUA('QOR_MDW_CnxMgr_EndLogout');
      }
      if (communications.isNomadic_sipModeCurrentlyUsed()) {
        this.#givePhoneBack(routing);
        return;
      }
    }
    this.#endLogout();
  }

  /** The logout goes on with the routing manager's answer, or without one after a while. */
  #givePhoneBack(routing: CRoutingManager): void {
    const events = ['onRoutingMgr_SetRoutesSuccess', 'onRoutingMgr_SetRoutesError'] as const;
    const finish = () => {
      this.#finishLogout = undefined;
      clearTimeout(timer);
      events.forEach((event, index) => {
        routing.unsubscribe(event, ids[index]);
      });
      this.#dropPlans();
      this.#endLogout();
      return true;
    };
    const timer = setTimeout(finish, LONGEST_ROUTING_ANSWER);
    const ids = events.map((event) => routing.subscribe(this, event, finish));
    this.#finishLogout = finish;
    routing.pleaseStopNomadic_sipMode();
  }

  readonly #endLogout = guard(
    this,
    'logout',
    (): void => {
      this.#connection.logout.ask();
      this.#forgetCredentials();
      // A configuration that came now would start the softphone again.
      this.root.startedManager('localSipManager')?.fetch.begin();
      const stop = () => {
        if (this.#webServices.isInUse) this.#webServices.stop();
      };
      // Whoever logs in as he hears of the first channel's end has ended the other one.
      if (this.#connection.isUndisturbed(stop)) this.#sessionServer.logoutIfLive();
    },
    { report: 'event' },
  );

  // Which channels are in use

  getConnectionMode(): ConnectionMode {
    return deepCopy(this.#connection.mode);
  }

  /** Switches each channel on or off. A key that is missing counts as false. */
  @operation({ names: ['mode', 'requestId'], report: 'record' })
  setConnectionMode(mode?: Partial<ConnectionMode>, requestId?: string): void {
    if (!mode) return;
    const { zuk, qad } = this.#connection.mode;
    const wanted: Partial<ConnectionMode> = Object.fromEntries(
      (['zuk', 'qad'] as const).filter((key) => typeof mode[key] === 'boolean').map((key) => [key, mode[key]]),
    );
    logger.info(this.logCategory, `connection mode : ${JSON.stringify(wanted)}`);
    setParam('connectionMode', wanted);
    if (qad && !wanted.qad) this.#switchSessionServerOff(requestId);
    if (!qad && wanted.qad) this.#switchSessionServerOn(requestId);
    if (zuk && !wanted.zuk) this.#switchWebServicesOff(mode, requestId);
    if (!zuk && wanted.zuk) this.#switchWebServicesOn(mode, requestId);
  }

  enableQadConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, qad: true });
  }
  disableQadConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, qad: false });
  }
  enableZukConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, zuk: true });
  }
  disableZukConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, zuk: false });
  }

  #switchSessionServerOff(requestId?: string): void {
    if (this.qadConnectionState === 'disconnected') {
      const comment = 'Already disconnected from Qad Event Pipe, just set the connectionMode.qad to false';
      this.#reportWithComment(CQADError.getNewInstance(), comment, requestId);
      return;
    }
    this.#sessionServer.suspend();
    const event = { cause: 'QAD_STOP', code: 'stop', comment: 'Force stop Qad EventPipe' };
    this.#connection.send('onConnectionMgr_Disconnect', event);
  }

  #switchSessionServerOn(requestId?: string): void {
    this.#subscribeEventsQAD();
    if (this.qadConnectionState === 'disconnected') {
      const comment = 'Already disconnected from Qad Event Pipe do not repair the connection';
      this.#reportWithComment(CQADError.getNewInstance(), comment, requestId);
    } else this.#sessionServer.resume();
  }

  #switchWebServicesOff(mode: object, requestId?: string): void {
    if (this.zukConnectionState === 'loggedin') {
      // Who switches them on again needn't wait for the session's end.
      this.#connection.zuk.begin('loggedout');
      this.#webServices.stop();
      return;
    }
    const comment = 'CZUKError : already logout from Zuk, just set connectionMode.zuk to false!';
    if (this.#connection.traits.startsWithBothChannels) logger.info(this.logCategory, comment);
    else this.#reportChannel('ZUK_ALREADY_LOGOUT', comment, mode, requestId);
  }

  #switchWebServicesOn(mode: object, requestId?: string): void {
    if (this.zukConnectionState === 'loggedin') {
      const comment = 'CZUKError : already loggedin Zuk, just set connectionMode.zuk to true!';
      this.#reportChannel('ZUK_ALREADY_LOGGEDIN', comment, mode, requestId);
      return;
    }
    if (!this.#isAnybodyToLogIn() || !this.#settleLogout()) return;
    this.#subscribeEventsZUK();
    const { loginParams } = this;
    const { server, username } = loginParams;
    const { lastLogin, kerberosName } = this.#connection;
    if (lastLogin.take({ server, username, kerberosName })) {
      this.loginParams = loginParams;
      this.#sessionServer.endOldPipe();
    }
    this.#connection.zuk.begin('loggedin');
    this.#startChannel();
  }

  #reportChannel(resultCode: string, comment: string, mode: object, requestId?: string): void {
    const error = CZUKError.getNewInstance(resultCode, comment, 'Zuk', 'Zuk');
    error.setCalledApiParameters({ mode, requestId });
    this.#report(error, requestId);
  }

  #reportWithComment(error: CErrorInterface, comment: string, requestId?: string): void {
    error.setMiddleWareComment(comment);
    this.#report(error, requestId);
  }

  #report(error: CErrorInterface, requestId?: string): void {
    this.geterrorEventHandler()?.dispatchError(error, requestId, this);
  }

  // Keeping the connection

  @operation({ report: 'record' })
  enableKeepAlive(): void {
    // A session that was lost meanwhile waits for this.
    if (!this.#isKeepAliveOff && this.#refusesKeepAlive('enable')) return;
    this.#isKeepAliveOff = false;
    this.#sessionServer.resume();
    this.library.zukProtocol.restoreAndDoKeepAlive();
  }

  @operation({ report: 'record' })
  disableKeepAlive(): void {
    if (this.#refusesKeepAlive('disable')) return;
    this.#isKeepAliveOff = true;
    this.#sessionServer.suspend();
    this.library.zukProtocol.breakAndDoNotRestartKeepAlive();
  }

  /** Tries both channels, some time after the phone's network has changed. */
  @operation({ report: 'record' })
  checkNetworkConnection(): void {
    const { networkTimer } = this.#connection;
    if (this.#isNothingLoggedIn() || isLoggingInAgain(this.zukConnectionState)) {
      logger.info(this.logCategory, `no network check while ${this.zukConnectionState}`);
      return;
    }
    if (networkTimer.get_timeoutId() !== undefined) {
      logger.info(this.logCategory, 'a network check is running already');
      return;
    }
    const check = () => {
      if (isLoggingInAgain(this.zukConnectionState)) return;
      this.library.zukProtocol.doKeepAliveZUK();
      this.library.server.doKeepAliveQAD(() => logger.info(this.logCategory, 'the session server has been tried'));
    };
    networkTimer._setTimeout(this.#connection.handler('checkNetworkConnection', check), NETWORK_CHECK_DELAY);
  }

  #refusesKeepAlive(action: 'enable' | 'disable'): boolean {
    const isRelogging = isLoggingInAgain(this.zukConnectionState);
    if (!this.#isNothingLoggedIn() && !isRelogging) return false;
    const comment = `${isRelogging ? 'Reconnecting' : 'Not connected'}, can not ${action} keepAlive`;
    this.#reportWithComment(CBADParameterError.getNewInstance(), comment);
    return true;
  }

  #isNothingLoggedIn(): boolean {
    const isWithoutWebServices = this.zukConnectionState === 'loggedout' || this.zukConnectionState === 'disconnected';
    return isWithoutWebServices && this.qadConnectionState === 'disconnected' && !this.isSurvivabilityMode;
  }

  // What others ask

  /** The live record: a change that the caller makes is seen here. */
  getLoginParams(): LoginParameters {
    return this.loginParams;
  }

  getstartLoginProcessDate(): Date {
    return this.#connection.startLoginProcess;
  }

  getMiddlewareVersion(): void {
    this.#connection.send('onConnectionMgr_GetMiddlewareVersionSuccess', { version: VERSION });
  }

  /** True while the server is reached through its public address. */
  @operation({ answer: false })
  isRemoteWorker(): boolean {
    return this.library.zukProtocol.isRemoteWorker();
  }

  @operation('type')
  getZukUrl(type?: string): string | undefined {
    return this.library.zukProtocol.getZukUrl(type);
  }

  @operation('type')
  getQadUrl(type?: string): string | undefined {
    return this.library.zukProtocol.getQadUrl(type);
  }

  isQadConnected(): boolean {
    logger.info(this.logCategory, `session server : ${this.qadConnectionState} ${this.isLoggedInQad}`);
    return this.isLoggedInQad;
  }

  @operation({ report: 'record' })
  getNativeMobileConnection(): string | undefined {
    return CONNECTION_TYPES[platform().page.connectionType()];
  }

  // What is stored of the user

  purgeLocalStorageTables(username: string | undefined): void {
    this.#connection.tables.purge(username);
  }

  @operation({ report: 'record' })
  purgeLocalStorageKerberos(): void {
    this.#connection.tables.purgeKerberos();
  }
}
