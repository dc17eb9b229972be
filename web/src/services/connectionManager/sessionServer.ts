import type { Value } from '../../infrastructure/server/messages';
import { randomIntFromInterval } from '../../infrastructure/utils';
import type { Account } from '../../infrastructure/ZUK/account';
import type { ConnectSuccess } from '../connectionEvents';
import { CCOMMONError } from '../errorsHandler';
import type { Connection } from './connection';
import { isBusy, isLive } from './states';

/** Relogins after sign-in failures that the server doesn't explain. */
const MAX_LOGIN_RETRY = 40;
const RELOGIN_DELAY = 4;
/** The web services alone say nothing of when everything has been loaded. */
const SUCCESS_DELAY = 20_000;
const TEMPORARY_BREAKS: readonly unknown[] = ['attempting_reconnect', 'eventPipe_Manualy_Stopped', 'server_restart'];

/** The session-server channel: signs in with the web services' session, and says when the user is connected. */
export class SessionChannel {
  readonly #connection: Connection;
  readonly #stopWebServices: () => void;
  #isSigningIn = false;
  #success: ReturnType<typeof setTimeout> | undefined;

  constructor(connection: Connection, stopWebServices: () => void) {
    this.#connection = connection;
    this.#stopWebServices = stopWebServices;
  }

  subscribe(): void {
    const { manager, library } = this.#connection;
    const { loginManager, jebEvents } = library;
    const handle = this.#connection.handler.bind(this.#connection);
    const onLogin = handle('onQadLoginSuccess', (isReconnect: boolean) => this.#onLogin(isReconnect), 'login');
    const onLoginError = handle('onQadLoginError', this.#onLoginError.bind(this), 'login');
    const onLogout = handle('onQadLogout', this.#onLogout.bind(this), 'logout');
    const onLoginInProgress = handle('onQadLoginInProgress', () => {
      this.#connection.root.systemManager.dispatch('onSystemMgr_initApplication', [{ key: 'LOGIN_IN_PROGRESS' }]);
    });
    const onAccountChanged = handle('onFrameworkAccountInfoChanged', ({ USER_INFOS }: { USER_INFOS: Account }) =>
      library.localUser.setZukUserInfo(USER_INFOS),
    );
    manager.idQadLogin = loginManager.subscribe(manager, 'onLogin', onLogin);
    manager.idQadLoginError = loginManager.subscribe(manager, 'onLoginError', onLoginError);
    manager.idQadLogout = loginManager.subscribe(manager, 'onLogout', onLogout);
    manager.idQadLoginInProgress = loginManager.subscribe(manager, 'onLoginInProgress', onLoginInProgress);
    manager.idFrameworkAccountInfoChanged = jebEvents.subscribe(
      manager,
      'jebEvents_onFrameworkAccountInfoChanged',
      onAccountChanged,
    );
  }

  unsubscribe(): void {
    const { manager, library } = this.#connection;
    const subscriptions = [
      ['idQadLoginError', 'onLoginError'],
      ['idQadLogout', 'onLogout'],
      ['idQadLogin', 'onLogin'],
      ['idQadLoginInProgress', 'onLoginInProgress'],
    ] as const;
    for (const [id, event] of subscriptions) {
      if (isSet(manager[id])) library.loginManager.unsubscribe(event, manager[id]);
      manager[id] = -1;
    }
    const id = manager.idFrameworkAccountInfoChanged;
    if (isSet(id)) library.jebEvents.unsubscribe('jebEvents_onFrameworkAccountInfoChanged', id);
    manager.idFrameworkAccountInfoChanged = -1;
  }

  /** The web services are logged in: the session server follows, where it is in use. */
  loginToQad(): void {
    const { manager, root, library, mode } = this.#connection;
    root.participantManager.assumeAllUsersWithCompanyMobileHaveGotTheirDialableCompanyMobileFilled();
    if (!mode.qad) {
      this.#connectWithoutServer();
      return;
    }
    switch (manager.qadConnectionState) {
      case 'loggedin':
        this.#onLogin(false);
        break;
      case 'reconnecting':
        this.#setToken();
        break;
      default: {
        const located = library.zukProtocol.getQadUrl();
        const known = library.server.getNetworkDomain();
        if (located && !located.includes(hostPart(known))) {
          library.server.setNetworkDomain(located, manager.loginParams.publicInfo);
        }
        this.#setToken();
        this.signIn();
      }
    }
  }

  signIn(username?: string, password?: string, isReconnect?: boolean): void {
    this.#isSigningIn = true;
    this.#connection.library.server.logIn(username, password, undefined, undefined, isReconnect);
  }

  /** Signs out, of a sign-in under way too: it would succeed after the logout. */
  logoutIfLive(): void {
    if (this.#isSigningIn || isLive(this.#connection.manager.qadConnectionState)) this.logout();
  }

  logout(): void {
    this.#isSigningIn = false;
    this.#connection.library.server.logOut();
  }

  /** Nobody hears of a success that a login or logout has overtaken. */
  cancelSuccess(): void {
    clearTimeout(this.#success);
  }

  /** Ends the pipe of whoever was signed in, before somebody else signs in. */
  endOldPipe(isKnownToHost: boolean): void {
    const { manager, library } = this.#connection;
    const isOpen = this.#isSigningIn || isLive(manager.qadConnectionState);
    this.#isSigningIn = false;
    if (isKnownToHost) manager.qadConnectionState = 'loggedout';
    if (!isOpen) return;
    library.server.breakAndDoNotRepairEventPipe();
    manager.qadConnectionState = 'loggedout';
    manager.isLoggedInQad = false;
  }

  #setToken(): void {
    const { server, zukProtocol } = this.#connection.library;
    server.setAuthToken(`KVUCSSO=${zukProtocol.getSessionID()}`);
  }

  #connectWithoutServer(): void {
    const { root, library, domainType } = this.#connection;
    library.localUser.setZukUserInfo(library.zukProtocol.getZUKUserInfos());
    const success: ConnectSuccess = {
      useridZuk: library.zukProtocol.getUserLoginName(),
      isReconnect: false,
      ignoreReloadData: false,
      domainType,
    };
    root.participantManager.restoreLocalParticipant('requestId');
    library.buddies.restoreFavouritesLocalStorage();
    this.cancelSuccess();
    this.#success = setTimeout(() => this.#connection.send('onConnectionMgr_ConnectSuccess', success), SUCCESS_DELAY);
  }

  #onLogin(isQadReconnected: boolean): void {
    const { manager, root, library, mode, domainType, qadReloginTimer } = this.#connection;
    const useridQad = root.participantManager.localParticipant.participant?.userid;
    const isReconnect = manager.m_isReconnect.isReconnection;
    this.#isSigningIn = false;
    this.#connection.logout.forget();
    this.#connection.qadRetries = 0;
    qadReloginTimer._clearTimeout('signed in');
    manager.isLoggedInQad = true;
    manager.qadConnectionState = 'loggedin';
    manager.setLanguage();
    if (mode.qad && !mode.zuk) {
      const success = { useridZuk: useridQad, useridQad, isReconnect, ignoreReloadData: false, domainType };
      this.#connection.send('onConnectionMgr_ConnectSuccess', success);
      return;
    }
    const zuk = library.zukProtocol;
    if (manager.zukConnectionState !== 'loggedin') {
      zuk.doKeepAliveZUK();
      return;
    }
    library.localUser.setZukUserInfo(zuk.getZUKUserInfos());
    // The web services' session may have died while the pipe was away: nobody starts to load before it is known to live.
    const onKeepAlive = this.#connection.handler('onKeepAlive', (error?: { resultCode?: string; comment?: string }) => {
      if (error?.resultCode) {
        const failure = CCOMMONError.getNewInstance(error.resultCode, error.comment);
        const text = `FAILED to test rapidly the ZUK connection ! error : ${JSON.stringify(error)}`;
        failure.setMiddleWareComment(text);
        this.#connection.note(failure);
        manager.zukConnectionState = 'reconnecting';
        zuk.resetSessionId();
        zuk.doKeepAliveZUK();
        return;
      }
      this.#connection.send('onConnectionMgr_ConnectSuccess', {
        useridZuk: zuk.getUserLoginName(),
        useridQad,
        isReconnect: manager.m_isReconnect.isReconnection,
        ignoreReloadData: isQadReconnected,
        domainType: this.#connection.domainType,
      });
    });
    zuk.doKeepAliveZUK(this.#connection.whileCurrent(onKeepAlive));
  }

  #onLoginError(reason?: Value, errorcode?: Value): void {
    const { manager, mode, qadRetries, qadReloginTimer } = this.#connection;
    const state = manager.qadConnectionState;
    this.#isSigningIn = false;
    const isRetryable =
      state !== 'disconnected' && (reason === 'timeout' || !reason || errorcode === 'no_login_cookie');
    if (!isRetryable) {
      const error = { source: 'QAD', code: asText(errorcode), comment: asText(reason) };
      this.#connection.send('onConnectionMgr_ConnectError', error);
      manager.isLoggedInQad = false;
    } else if (!reason && !errorcode) {
      if (qadRetries < MAX_LOGIN_RETRY) this.#retryUnexplained();
      else this.#giveUp();
    } else if (mode.qad && !mode.zuk) {
      manager.isLoggedInQad = false;
      manager.qadConnectionState = 'disconnected';
      this.signIn(manager.loginParams.username, manager.loginParams.password);
    } else {
      const isReconnect = state !== 'loggedout';
      manager.isLoggedInQad = false;
      if (isReconnect) manager.qadConnectionState = 'reconnecting';
      qadReloginTimer._setTimeout(() => this.signIn(undefined, undefined, isReconnect), RELOGIN_DELAY);
    }
  }

  #retryUnexplained(): void {
    this.#connection.send('onConnectionMgr_Disconnect', {
      cause: 'QAD',
      code: 'QAD_CAN_NOT_SIGIN',
      comment: 'The QAD return an undefined error',
    });
    const relogin = () => {
      this.#connection.qadRetries++;
      this.signIn(undefined, undefined, true);
    };
    this.#connection.qadReloginTimer._setTimeout(relogin, randomIntFromInterval(30, 50));
  }

  #giveUp(): void {
    const { manager, mode } = this.#connection;
    if (mode.zuk && (isBusy(manager.zukConnectionState) || manager.isSurvivabilityMode)) this.#stopWebServices();
    this.#connection.send('onConnectionMgr_ConnectError', {
      source: 'QAD',
      code: 'QAD_CAN_NOT_SIGIN',
      comment: 'The QAD return an undefined error, so relogin can not be performed!',
    });
    manager.isLoggedInQad = false;
    if (isLive(manager.qadConnectionState)) this.logout();
  }

  #onLogout(reason?: string, errcode?: Value): void {
    const { manager, logout } = this.#connection;
    const state = manager.qadConnectionState;
    const error = asText(errcode);
    if (TEMPORARY_BREAKS.includes(reason)) {
      if (!isLive(state)) return;
      manager.qadConnectionState = 'reconnecting';
      this.#setToken();
      if (state !== 'loggedin') return;
      manager.isLoggedInQad = false;
      const event = { cause: 'QAD_BREAKDOWN', code: reason, comment: error };
      this.#connection.send('onConnectionMgr_Disconnect', event);
      return;
    }
    this.#isSigningIn = false;
    manager.isLoggedInQad = false;
    manager.qadConnectionState = 'loggedout';
    const unwanted = `${error ? `${error}. ` : ''}UnWanted logout received from server.`;
    const comment = reason === 'logout' ? error : unwanted;
    logout.ended({ cause: 'LOGOUT', code: reason, comment }, manager.zukConnectionState === 'loggedout');
  }
}

/** The address from its "://" on, without a port. */
function hostPart(url: string): string {
  const start = url.indexOf('://');
  if (start < 0) return url;
  const end = url.indexOf(':', start + 3);
  return url.slice(start, end < 0 ? undefined : end);
}

function isSet(id: number | undefined): boolean {
  return id !== undefined && id !== -1;
}

function asText(value: Value | undefined): string | undefined {
  return value === undefined || value === null || value === '' ? undefined : String(value);
}
