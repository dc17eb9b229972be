import type { GuestParameters } from '../../infrastructure/network';
import type { ServiceError } from '../../infrastructure/outcome';
import type { Value } from '../../infrastructure/server';
import { randomIntFromInterval } from '../../infrastructure/utils';
import type { Account } from '../../infrastructure/ZUK/account';
import type { ConnectSuccess } from '../connectionEvents';
import { CCOMMONError } from '../errorsHandler';
import { isBusy, isLive } from './channelStates';
import type { Connection } from './connection';

/** Relogins after sign-in failures that the server doesn't explain. */
const MAX_LOGIN_RETRY = 40;
/** Seconds. */
const RELOGIN_DELAY = 4;
/** Milliseconds: the web services alone say nothing of when everything has been loaded. */
const SUCCESS_DELAY = 20_000;
const TEMPORARY_BREAKS: readonly unknown[] = ['attempting_reconnect', 'eventPipe_Manualy_Stopped', 'server_restart'];

/** The session-server channel: signs in with the web services' session, and says when the user is connected. */
export class SessionChannel {
  readonly #connection: Connection;
  /**
   * How the last sign-in stands. One under way may still succeed after it has been reported as too slow. After one that the
   * server has refused there is no pipe to repair.
   */
  #lastSignIn: 'over' | 'under way' | 'refused' = 'over';
  /** The server may still have to hear of a sign-out. */
  #isSigningOut = false;
  #isGuest = false;
  /** How often in a row the server has refused the web services' sessions. */
  #refusals = 0;
  /** The last sign-in came with a session that the web services had just opened. */
  #isSessionNew = false;
  /** What the server has said of the user since he logged in: nothing yet, or whether he was in and has been refused since. */
  #standing: 'new' | 'in' | 'refused' = 'new';
  /** The web services have let him in, and refused the keep-alive of that session. */
  #isUnkept = false;
  /** The managers have been told to load since the last fresh sign-in. */
  #hasLoaded = false;
  #success: ReturnType<typeof setTimeout> | undefined;

  constructor(connection: Connection) {
    this.#connection = connection;
  }

  /** A sign-in that is refused or repeated leaves the channel's state as it is. */
  get isLoggedIn(): boolean {
    return this.#connection.qad.state === 'loggedin' && this.#lastSignIn === 'over';
  }

  /** A sign-in under way counts too. */
  get isInUse(): boolean {
    return this.#lastSignIn === 'under way' || isLive(this.#connection.qad.state);
  }

  /** A channel that isn't in use at the start is listened to once it is. */
  subscribe(): void {
    if (this.#connection.manager.idQadLogin !== -1) return;
    this.#connection.handler('subscribeEventsQAD', () => this.#listen())();
  }

  #listen(): void {
    const { manager, library } = this.#connection;
    const { loginManager, jebEvents } = library;
    const handle = this.#connection.handler.bind(this.#connection);
    const onLogin = handle('onQadLoginSuccess', (isReconnect: boolean) => this.#onLogin(isReconnect), 'login');
    const onLoginError = handle('onQadLoginError', this.#onLoginError.bind(this), 'login');
    const onLogout = handle('onQadLogout', this.#onLogout.bind(this), 'logout');
    const onLoginInProgress = handle('onQadLoginInProgress', () => {
      // The server has refused the user, who is tried again and again: the host isn't told how these sign-ins end.
      if (this.#standing === 'refused') return;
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

  /** The web services are logged in: the session server follows, where it is in use. */
  loginToQad(): void {
    const { manager, qad, root, library, mode } = this.#connection;
    root.participantManager.assumeAllUsersWithCompanyMobileHaveGotTheirDialableCompanyMobileFilled();
    if (!mode.qad) {
      this.#connectWithoutServer();
      return;
    }
    switch (this.#lastSignIn === 'refused' ? 'loggedout' : qad.state) {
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
        this.signIn();
        this.#isSessionNew = true;
      }
    }
  }

  /** Signs in: with the web services' session, with a password, or as a conference's guest. */
  signIn(username?: string, password?: string, isReconnect = false, conference?: GuestParameters): void {
    this.#connection.qadReloginTimer._clearTimeout('a sign-in begins');
    this.#isGuest = conference !== undefined;
    // The session of an earlier login signs nobody in.
    this.#setToken();
    this.#lastSignIn = 'under way';
    this.#isSessionNew = false;
    this.#hasLoaded &&= isReconnect;
    this.#connection.library.server.logIn(username, password, conference, undefined, isReconnect);
  }

  /** Closes the pipe until `resume`. A planned sign-in would open it again. */
  suspend(): void {
    this.#connection.qadReloginTimer._clearTimeout('suspended');
    this.#connection.library.server.breakAndDoNotRepairEventPipe();
  }

  /** Opens the pipe again, for the user who is signed in now and for nobody before him. */
  resume(): void {
    const { zuk, mode, logout, library } = this.#connection;
    if (!mode.qad || logout.wasAsked) return;
    if (this.isInUse) library.server.restoreAndRepairEventPipe();
    else if (zuk.state === 'loggedin') this.loginToQad();
  }

  /** Signs out, of a sign-in under way too: it would succeed after the logout. */
  logoutIfLive(): void {
    if (this.isInUse) this.logout();
    else this.suspend();
  }

  logout(): void {
    this.#forgetSignIn();
    this.#isSigningOut = true;
    this.#connection.library.server.logOut();
  }

  /** A login or logout begins. Nobody hears of a success that it has overtaken. */
  beginAnew(): void {
    clearTimeout(this.#success);
    this.#standing = 'new';
    this.#refusals = 0;
    this.#isUnkept = false;
  }

  /** Ends the pipe of whoever was signed in, before somebody else signs in. */
  endOldPipe(): void {
    const wasInUse = this.isInUse || this.#isSigningOut;
    this.#forgetSignIn();
    // Without this the server object would repair a pipe that the server has ended.
    this.suspend();
    if (wasInUse) this.#connection.qad.begin('loggedout');
  }

  /** Nobody waits for a sign-in under way any more. */
  #forgetSignIn(): void {
    if (this.#lastSignIn === 'under way') this.#lastSignIn = 'over';
  }

  /** A single sign-on has a session from the start, and a guest has none. */
  #setToken(): void {
    const { manager, library } = this.#connection;
    const known = library.zukProtocol.getSessionID() || manager.loginParams.kerberosSessionId;
    const id = (!this.#isGuest && known) || null;
    library.server.setAuthToken(`KVUCSSO=${id}`);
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
    clearTimeout(this.#success);
    this.#success = setTimeout(() => {
      // After a break the next login leads here again.
      if (this.#connection.zuk.state === 'loggedin') {
        this.#connection.send('onConnectionMgr_ConnectSuccess', success);
      }
    }, SUCCESS_DELAY);
  }

  #onLogin(isQadReconnected: boolean): void {
    const { root, library, mode, domainType, zuk, qad, qadReloginTimer, logout } = this.#connection;
    const { zukProtocol } = library;
    // The user has logged out before the server let him in.
    if (logout.wasAsked) return;
    const useridQad = root.participantManager.localParticipant.participant?.userid;
    if (!this.#isGuest) {
      this.#connection.lastLogin.learn(useridQad);
      this.#standing = 'in';
    }
    this.#lastSignIn = 'over';
    this.#refusals = 0;
    this.#connection.qadRetries = 0;
    qadReloginTimer._clearTimeout('signed in');
    qad.enter('loggedin');
    this.#connection.setLanguage();
    if (mode.qad && !mode.zuk) {
      const isReconnect = this.#connection.isReconnection;
      const success = { useridZuk: useridQad, useridQad, isReconnect, ignoreReloadData: false, domainType };
      this.#connection.send('onConnectionMgr_ConnectSuccess', success);
      return;
    }
    if (zuk.state !== 'loggedin') {
      zukProtocol.doKeepAliveZUK();
      return;
    }
    library.localUser.setZukUserInfo(zukProtocol.getZUKUserInfos());
    // The web services' session may have died while the pipe was away: nobody starts to load before it is known to live.
    const onKeepAlive = this.#connection.handler('onKeepAlive', (error?: Partial<ServiceError>) => {
      if (error) {
        const failure = CCOMMONError.getNewInstance(error.resultCode, error.comment);
        const text = `FAILED to test rapidly the ZUK connection ! error : ${JSON.stringify(error)}`;
        failure.setMiddleWareComment(text);
        this.#connection.note(failure);
        zuk.enter('reconnecting');
        zukProtocol.resetSessionId();
        // A new session may fail in the same way. The next regular keep-alive brings another.
        if (!this.#isUnkept) zukProtocol.doKeepAliveZUK();
        this.#isUnkept = true;
        return;
      }
      this.#isUnkept = false;
      // The pipe has broken meanwhile: its repair leads here again.
      if (qad.state !== 'loggedin') return;
      const ignoreReloadData = isQadReconnected && this.#hasLoaded;
      this.#hasLoaded = true;
      this.#connection.send('onConnectionMgr_ConnectSuccess', {
        useridZuk: zukProtocol.getUserLoginName(),
        useridQad,
        isReconnect: this.#connection.isReconnection,
        ignoreReloadData,
        domainType: this.#connection.domainType,
      });
    });
    zukProtocol.doKeepAliveZUK(this.#connection.whileCurrent(onKeepAlive));
  }

  #onLoginError(reason?: Value, errorcode?: Value): void {
    const { manager, qad, mode, qadRetries, qadReloginTimer, logout } = this.#connection;
    // Nobody is to be signed in any more.
    if (logout.wasAsked) return;
    // A sign-in that has only taken too long may still succeed.
    if (reason !== 'timeout' || this.#lastSignIn !== 'under way') this.#lastSignIn = 'refused';
    // Once he has been refused for a reason, he is tried without a limit.
    const isUnexplained = !reason && this.#standing !== 'refused';
    const isRetryable =
      qad.state !== 'disconnected' &&
      !this.#isGuest &&
      (reason === 'timeout' || isUnexplained || errorcode === 'no_login_cookie');
    if (!isRetryable) {
      const isNews = this.#standing !== 'refused';
      if (this.#standing !== 'new') this.#retryRefused();
      const error = { source: 'QAD', code: given(errorcode), comment: given(reason) };
      if (isNews) this.#connection.send('onConnectionMgr_ConnectError', error);
    } else if (!reason && !errorcode) {
      if (qadRetries < MAX_LOGIN_RETRY) this.#retryUnexplained();
      else this.#giveUp();
    } else if (mode.qad && !mode.zuk) {
      qad.enter('disconnected');
      this.signIn(manager.loginParams.username, manager.loginParams.password);
    } else if (errorcode === 'no_login_cookie') {
      // The session with the web services, which signs him in, may be over. They would notice in two minutes. Where a new one
      // is refused at once, too, asking would only bring the next one.
      if (this.#refusals === 0 || !this.#isSessionNew) this.#connection.library.zukProtocol.doKeepAliveZUK();
      this.#tryAgain(delayAfter(this.#refusals++));
    } else {
      const isReconnect = qad.enter('reconnecting');
      qadReloginTimer._setTimeout(() => this.signIn(undefined, undefined, isReconnect), RELOGIN_DELAY);
    }
  }

  /** A part of the server may be down: whoever was in is tried until he is in again, with the web services' session only. */
  #retryRefused(): void {
    this.#standing = 'refused';
    this.#tryAgain(reloginDelay());
  }

  /** Signs him in after so many seconds with the web services' session. Without one he waits for the next, which signs him in. */
  #tryAgain(seconds: number): void {
    const { zuk, qad, qadReloginTimer } = this.#connection;
    const isReconnect = qad.enter('reconnecting');
    const relogin = () => {
      if (zuk.state === 'loggedin') this.signIn(undefined, undefined, isReconnect);
    };
    qadReloginTimer._setTimeout(relogin, seconds);
  }

  #retryUnexplained(): void {
    const relogin = () => {
      this.#connection.qadRetries++;
      this.signIn(undefined, undefined, true);
    };
    this.#connection.qadReloginTimer._setTimeout(relogin, reloginDelay());
    this.#connection.send('onConnectionMgr_Disconnect', {
      cause: 'QAD',
      code: 'QAD_CAN_NOT_SIGIN',
      comment: 'The QAD return an undefined error',
    });
  }

  #giveUp(): void {
    const { manager, webServices, zuk, qad, mode } = this.#connection;
    if (mode.zuk && (isBusy(zuk.state) || manager.isSurvivabilityMode)) webServices.stop();
    this.#connection.send('onConnectionMgr_ConnectError', {
      source: 'QAD',
      code: 'QAD_CAN_NOT_SIGIN',
      comment: 'The QAD return an undefined error, so relogin can not be performed!',
    });
    if (isLive(qad.state)) this.logout();
  }

  #onLogout(reason?: string, errcode?: Value): void {
    const { zuk, qad, mode, logout } = this.#connection;
    const { state } = qad;
    const error = given(errcode);
    if (TEMPORARY_BREAKS.includes(reason)) {
      if (this.#lastSignIn === 'refused' || logout.wasAsked || !qad.enter('reconnecting')) return;
      this.#setToken();
      if (state !== 'loggedin') return;
      const event = { cause: 'QAD_BREAKDOWN', code: reason, comment: error };
      this.#connection.send('onConnectionMgr_Disconnect', event);
      return;
    }
    this.#forgetSignIn();
    this.#isSigningOut = false;
    // The server ends each session that it refuses him. The host has heard of the first one's end.
    if (this.#standing === 'refused' && state === 'loggedout') return;
    qad.begin('loggedout');
    const unwanted = `${error === undefined ? '' : `${error}. `}UnWanted logout received from server.`;
    const comment = reason === 'logout' ? error : unwanted;
    logout.ended(mode.zuk && zuk.state === 'loggedout', { cause: 'LOGOUT', code: reason, comment });
  }
}

/** Seconds. A server that comes back isn't asked by everybody at once. */
function reloginDelay(): number {
  return randomIntFromInterval(30, 50);
}

/** Seconds until something is tried again that has failed so many times before. */
export function delayAfter(failures: number): number {
  return failures < 3 ? RELOGIN_DELAY * 2 ** failures : reloginDelay();
}

/** The address from its "://" on, without a port. */
function hostPart(url: string): string {
  const start = url.indexOf('://');
  if (start < 0) return url;
  const end = url.indexOf(':', start + 3);
  return url.slice(start, end < 0 ? undefined : end);
}

/** Where there is no reason or code the pipe brings null or an empty text. */
function given(value: Value | null | undefined): Value | undefined {
  return value === null || value === '' ? undefined : value;
}
