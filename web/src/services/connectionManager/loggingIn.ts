import { logger } from '../../infrastructure/logging';
import type { PublicInfo } from '../../infrastructure/network';
import { operation } from '../../infrastructure/operation';
import { keepSecret, maskData } from '../../infrastructure/secrets';
import { getParam, getUrlVars, setParam } from '../config';
import { ManagerPart } from '../managerParts';
import type { CQORConnectMgr } from '.';
import { isBusy, isLive, type ZukConnectionState } from './channelStates';
import { LOGGED_IN } from './connection';
import { deleteAllCookies, deleteBrowserCookies } from './cookies';

/** A login, from what the user gives to the sign-in on the first channel. The channels go on from there. */
export class LoggingIn extends ManagerPart<CQORConnectMgr> {
  readonly #connection = this.manager.connection;

  @operation({ names: ['userName', 'password', 'isEncoded', 'publicInfo', 'server'], called: true })
  login(userName: string, password: string, isEncoded?: boolean, publicInfo?: PublicInfo, server?: string): void {
    const username = userName.trim();
    const { library, root, traits, logout, zuk } = this.#connection;
    if (!traits.refusesLogin && !logout.settle()) return;
    if (traits.refusesLogin || isBusy(zuk.state)) {
      this.#connection.noteComment(LOGGED_IN);
      return;
    }
    if (!this.#beginLogin()) return;
    if (traits.erasesCookies === 'browser') deleteBrowserCookies(server || getUrlVars()['domain']);
    const announce = () => {
      root.systemManager.dispatch('onSystemMgr_initApplication', [{ key: 'LOGIN_IN_PROGRESS' }]);
    };
    if (!this.#connection.runUndisturbed(announce)) return;
    if (logger.getSessionId() !== username) logger.setSessionId(username);
    library.enableLibLogging('logger', false);
    this.#connection.lastLogin.take({ server: this.#serverOf(server), username });
    this.#connection.kerberosName = undefined;
    this.#setServer(server, publicInfo);
    logger.info(this.logCategory, `login of ${username} : ${JSON.stringify(maskData(publicInfo))} ${server}`);
    const plain = isEncoded ? decodeURIComponent(password) : password;
    if (publicInfo?.password && isEncoded) {
      Object.assign(publicInfo, { password: decodeURIComponent(publicInfo.password) });
    }
    const domain = library.zukProtocol.getUrlParamDomain();
    this.manager.loginParams = { server: domain, username, password: plain, publicInfo };
    this.getServers(domain, publicInfo, false);
  }

  @operation({ names: ['kerberosName', 'fwSessionId', 'publicInfo', 'server'], called: true })
  loginWithSessionID(kerberosName: string, fwSessionId: string, publicInfo?: PublicInfo, server?: string): void {
    keepSecret(fwSessionId);
    const { library, traits, logout, zuk, qad } = this.#connection;
    if (traits.erasesCookies === 'page') deleteAllCookies();
    library.enableLibLogging('logger', false);
    const access = JSON.stringify(maskData(publicInfo));
    logger.info(this.logCategory, `single sign-on of ${kerberosName} : ${access} ${server}`);
    if (!logout.settle()) return;
    if ((traits.refusesLogin || isBusy(zuk.state)) && isLive(qad.state)) {
      this.#connection.noteComment(LOGGED_IN);
      return;
    }
    if (!this.#beginLogin()) return;
    this.#connection.lastLogin.take({ server: this.#serverOf(server), kerberosName });
    this.#connection.kerberosName = kerberosName;
    this.#setServer(server, publicInfo);
    const domain = library.zukProtocol.getUrlParamDomain();
    this.manager.loginParams = { server: domain, kerberosSessionId: fwSessionId };
    this.getServers(domain, publicInfo, false);
  }

  @operation({ names: ['kerberosName', 'fwSessionId'], report: 'record', called: true })
  loginKerberos(kerberosName: string, fwSessionId: string): void {
    this.loginWithSessionID(kerberosName, fwSessionId);
  }

  /** Finds the servers. Whatever session there is ends first. */
  @operation({ names: ['server', 'publicInfo', 'isReconnect'], called: true })
  getServers(server?: string, publicInfo?: PublicInfo, isReconnect?: boolean): void {
    const { zuk, qad, logout, webServices, sessionServer } = this.#connection;
    const { startLoginProcess, networkTimer, qadReloginTimer } = this.#connection;
    const states = `${zuk.state} ${qad.state} ${startLoginProcess.toISOString()}`;
    const access = JSON.stringify(maskData(publicInfo));
    logger.info(this.logCategory, `locators of ${server} : ${access} ${isReconnect} ${states}`);
    if (!logout.settle()) return;
    webServices.subscribe();
    this.#connection.begin();
    const isRestart = zuk.enter('reconnecting');
    const find = this.#connection.whileCurrent(() => {
      // The former session's end has left the channel logged out.
      if (isRestart) zuk.begin('reconnecting');
      webServices.findServers(server, publicInfo, isReconnect);
    });
    if (!isRestart) {
      find();
      return;
    }
    networkTimer._clearTimeout('the connection starts anew');
    qadReloginTimer._clearTimeout('the connection starts anew');
    this.#connection.qadRetries = 0;
    if (!this.#connection.runUndisturbed(() => this.#keepSignOn())) return;
    webServices.stop(
      this.#connection.whileCurrent(() => {
        sessionServer.endOldPipe();
        find();
      }),
    );
  }

  /** The session that a single sign-on stands on can't be had again: the stop that follows doesn't log it out. */
  #keepSignOn(): void {
    const { zukProtocol } = this.manager.library;
    const { kerberosSessionId } = this.manager.loginParams;
    if (kerberosSessionId && kerberosSessionId === zukProtocol.getSessionID()) zukProtocol.resetSessionId();
  }

  /** The host goes on with the login, once its user has accepted the servers' certificates. */
  @operation({ called: true })
  login_After_GetServers(): void {
    if (this.#refusesToContinue('login_After_GetServers')) return;
    this.#connection.startLoginProcess = new Date();
    logger.info(this.logCategory, `connection mode : ${JSON.stringify(this.#connection.mode)}`);
    this.manager.isSurvivabilityMode = false;
    const { username } = this.manager.loginParams;
    this.#connection.nameTables(this.manager.library.zukProtocol.getUrlParamDomain(), username);
    this.#startOnStoredData(username, true);
  }

  /** `login_After_GetServers` for a single sign-on, whose user may be known from an earlier one. */
  @operation({ name: 'loginWithSessionID', report: 'record', called: true })
  loginWithSessionID_After_GetServers(): void {
    if (this.#refusesToContinue('loginWithSessionID_After_GetServers')) return;
    this.manager.isSurvivabilityMode = false;
    const { tables, kerberosName } = this.#connection;
    tables.nameKerberos(this.manager.loginParams.server);
    const goOn = this.#connection.whileCurrent((username?: string) => {
      if (username) {
        this.manager.loginParams.username = username;
        this.#connection.lastLogin.learn(username);
        this.#connection.nameTables(this.manager.loginParams.server, username);
      }
      this.#startOnStoredData(this.manager.loginParams.username, !!this.manager.loginParams.username);
    });
    tables.readKerberos(kerberosName, this.#connection.handler('loginWithSessionID', goOn, 'loginWithSessionID'));
  }

  /** False when the host has begun something else as it heard of the old pipe's end. */
  #beginLogin(): boolean {
    this.#connection.dropPlans();
    if (!this.#connection.runUndisturbed(() => this.#connection.sessionServer.endOldPipe())) return false;
    this.#connection.endGuestMode();
    return true;
  }

  #serverOf(login: string | undefined): string | undefined {
    return login || this.manager.library.zukProtocol.getUrlParamDomain();
  }

  /** Without a server the one in use stays. The gate's credentials are this login's own. */
  #setServer(server: string | undefined, publicInfo: PublicInfo | undefined): void {
    const { library } = this.manager;
    const url = server ? `https://${server}` : library.server.getNetworkDomain();
    library.server.setNetworkDomain(url, publicInfo);
    if (!server) return;
    setParam('serverUrl', url);
    library.zukProtocol.setUrlParamDomain(server);
  }

  #refusesToContinue(name: string): boolean {
    const { traits, logout, zuk } = this.#connection;
    const { state } = zuk;
    const isExpected = state === 'locatorsreceived' || state === 'locatorsreceivedreconnecting';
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
    const { tables, traits, root } = this.#connection;
    const { participantManager } = root;
    if (getParam('purgeStorage')) {
      tables.purge(username);
      this.#connection.signIn();
    } else if (isKnown) {
      const restore = () => {
        if (traits.testsLogin) participantManager.purgeLocalStorage(username);
        const goOn = this.#connection.whileCurrent(() => this.#connection.signIn());
        participantManager.restoreLocalInformation(goOn, this.manager.loginParams);
      };
      this.#connection.handler('login', restore, 'login')();
    } else this.#connection.signIn();
  }
}
