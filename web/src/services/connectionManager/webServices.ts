/*
 * Carries the web-service channel from the search for servers to a finished login, and answers
 * what breaks it on the way. The facade reports its progress through registered listeners:
 * locators bring a login, and a login brings the bookkeeping of the user's tables and, where
 * wanted, a REST session. Only after that is the channel set to logged in and the session server's
 * login started. Failures go through a table of reactions or the REST retry, and which one applies
 * depends on whether the channel had been connected before. The state in the shared connection is
 * therefore read before it is changed.
 */
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { PublicInfo } from '../../infrastructure/network';
import { guard } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import type { Notice, Topics } from '../../infrastructure/ZUK/hub';
import { CZUKError } from '../errorsHandler';
import { isBusy, wasConnected } from './channelStates';
import type { Connection } from './connection';
import { serverInfo } from './serverInfo';
import { delayAfter } from './sessionServer';

/**
 * Told to the host at the first of several REST breaks in a row; #onRestBreak keeps the later ones
 * quiet.
 */
const HELLO_FAILED = {
  cause: 'ZUK_BREAKDOWN',
  code: 'ERROR_HELLO_COOKIE_NOT_SET',
  comment: 'But mdw has been already connected once so ignore the error, and lets re login to reconnect.',
};

/**
 * What a login error brings, once the web services had been connected and at a first login. What is planned comes before
 * what is told: whoever hears of it may log out at once.
 */
interface LoginErrorRule {
  /**
   * Taken when wasConnected holds, so also for an error during a reconnect. The reactions run from
   * left to right.
   */
  readonly afterBreak: readonly Reaction[];
  /**
   * Taken in the states disconnected, locatorsreceived and loggedout. No rule plans a restart
   * here, so a failed first login isn't repeated from this table.
   */
  readonly atFirst: readonly Reaction[];
}

/**
 * Each word is one case of the switch in #react. That switch has no default, so a new word without
 * a case would silently do nothing.
 */
type Reaction =
  /** The whole logout of a user. */
  | 'logout'
  | 'loggedout'
  | 'reconnecting'
  /** The other managers work on stored data from now on. */
  | 'survive'
  | 'unreachable'
  | 'reachable'
  | 'sessionLost'
  | 'keepAlive'
  | 'restart'
  | 'messageToTests'
  | 'report';

/**
 * After a break the host gets no error from this rule, only a new attempt.
 */
const RETRIED: LoginErrorRule = { afterBreak: ['reconnecting', 'restart'], atFirst: ['report'] };
const SERVICE_DOWN: LoginErrorRule = { afterBreak: ['reconnecting', 'restart', 'messageToTests'], atFirst: ['report'] };
/**
 * The fallback for a code that LOGIN_ERRORS doesn't hold, a missing code included. Unlike RETRIED
 * it also reports after a break, while the restart is already planned.
 */
const OTHER: LoginErrorRule = { afterBreak: ['reconnecting', 'restart', 'report'], atFirst: ['report'] };

/**
 * The key is the error's code. For example, ERROR_AUTHENTICATION_FAILED while reconnecting runs
 * logout, loggedout and report, but at a first login only loggedout and report. SERVER_REACHABLE
 * at a first login sends just its own message and no connect error.
 */
const LOGIN_ERRORS = new Map<string | undefined, LoginErrorRule>([
  ['ERROR_AUTHENTICATION_FAILED', { afterBreak: ['logout', 'loggedout', 'report'], atFirst: ['loggedout', 'report'] }],
  [
    'SERVER_FAILURE_UNREACHABLE',
    {
      afterBreak: ['survive', 'reconnecting', 'restart', 'unreachable'],
      atFirst: ['survive', 'unreachable', 'report'],
    },
  ],
  ['SERVER_REACHABLE', { afterBreak: ['reconnecting', 'restart', 'reachable'], atFirst: ['reachable'] }],
  [
    'ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER',
    { afterBreak: ['reconnecting', 'keepAlive', 'sessionLost'], atFirst: ['report'] },
  ],
  ['ERROR_SERVICE_UNAVAILABLE', SERVICE_DOWN],
  ['ERROR_SERVICE', SERVICE_DOWN],
  ['ERROR_UNEXPECTED', SERVICE_DOWN],
  ['SERVER_FAILURE_FWK_SERVICE_LOGIN', SERVICE_DOWN],
  ['SERVER_FAILURE_REMOTE_LOCATOR_SERVICE_TAGS', SERVICE_DOWN],
  ['ERROR_BAD_PARAMETER_VALUE', { afterBreak: ['logout', 'loggedout', 'report'], atFirst: ['report'] }],
  ['CANCELED', RETRIED],
  ['UNSENT', RETRIED],
]);

type LoginError = Topics['ZUK.login_error'];
type Facade = CCoreLibrary['zukProtocol'];
/**
 * Derived from the rows of LISTENERS, so a row added there without a handler in #listen doesn't
 * compile.
 */
type Listener = (typeof LISTENERS)[number][0];

/** The facade's listeners in the order of their registration, with the manager's field for each and the words for a refusal. */
const LISTENERS = [
  ['listenLocatorsLoadedSuccess', 'idZukLocatorsLoaded', 'Problem listen ZUK LocatorsLoaded success'],
  ['listenloginInProgress', 'idZukLoginInProgress', 'Problem listen ZUK loginInProgress success'],
  ['listenLoginSuccess', 'idZukLogin', 'Problem listen ZUK login success'],
  ['listenLoginError', 'idZukLoginError', 'Problem listen ZUK login error'],
  ['listenServiceUnavailableError', 'idZukServiceUnavailableError', 'Problem listen ZUK "Service Unavailable" error'],
  ['listenDisconnect', 'idZukDisconnect', 'Problem listen ZUK disconnect'],
  ['listenRestLocatorsLoadFailed', 'idZukRestLocatorsLoadFailed', 'Problem retrieving ZUK REST locators'],
  ['listenLogout', 'idZukLogout', 'Problem listen ZUK logout'],
] as const;

/** The web-service channel: from the locators to a login with its REST session, and what breaks it. */
export class WebServiceChannel {
  readonly #connection: Connection;
  /**
   * True from findServers until the locators arrive, a login error comes or the channel is
   * stopped. The state alone doesn't yet show that a search is running.
   */
  #isFinding = false;
  /** How often in a row there was no REST session for somebody who had been logged in. The host hears of the first time. */
  #restBreaks = 0;
  /** What is done at the end of each stopped session, by the callback that "ZUK.logout" brings. */
  readonly #ends = new WeakMap<() => void, () => void>();

  constructor(connection: Connection) {
    this.#connection = connection;
  }

  /** A channel that isn't in use at the start is listened to once it is. False when that fails. */
  subscribe(): boolean {
    const { manager } = this.#connection;
    // The field of the first row in LISTENERS tells whether the listeners were registered: -1
    // means not yet. Any other value answers true without registering them a second time.
    const listen = guard(manager, 'subscribeEventsZUK', () => this.#listen(), { report: 'record', answer: false });
    return manager.idZukLocatorsLoaded !== -1 || listen();
  }

  /** False when the facade refuses a listener; the later ones are then left out. */
  #listen(): boolean {
    const { manager, library } = this.#connection;
    // Bound, because it is called below as a plain function.
    const handle = this.#connection.handler.bind(this.#connection);
    const steps: { [L in Listener]: Parameters<Facade[L]>[1] } = {
      listenLocatorsLoadedSuccess: handle(
        'onZukLocatorsLoadedSuccess',
        this.#onLocatorsLoaded.bind(this),
        'getServers',
      ),
      listenloginInProgress: handle('onZukloginInProgress', () => {
        // #onLoginSuccess measures the duration of the login from here.
        this.#connection.startLoginProcess = new Date();
      }),
      listenLoginSuccess: handle('onZukLoginSuccess', this.#onLoginSuccess.bind(this), 'login'),
      listenLoginError: handle('onZukLoginError', this.#onLoginError.bind(this), 'login'),
      listenServiceUnavailableError: handle('onZukServiceUnavailableError', ({ code, comment }) => {
        const cause = 'ZUK_ERROR_SERVICE_UNAVAILABLE';
        this.#connection.send('onConnectionMgr_ErrorOccurred', { cause, code, comment });
      }),
      listenDisconnect: handle('onZukDisconnect', this.#onDisconnect.bind(this)),
      listenRestLocatorsLoadFailed: handle('onZukRestLocatorsLoadFailed', this.#onRestLocatorsLoadFailed.bind(this)),
      listenLogout: handle('onZukLogout', this.#onLogout.bind(this), 'logout'),
    };
    for (const [listen, id, comment] of LISTENERS) {
      // The cast is needed because the listener's name is a union here, and TypeScript can't match
      // a handler to its own method inside the loop.
      const index = library.zukProtocol[listen](manager, steps[listen] as never);
      // Compared with undefined and not by truth, since an index of 0 is a valid registration.
      if (index === undefined) {
        const code = `PROBLEM_ZUK_CORE_${listen}`;
        this.#connection.send('onConnectionMgr_ConnectError', { source: 'ZUK', code, comment });
        return false;
      }
      manager[id] = index;
    }
    return true;
  }

  findServers(server?: string, publicInfo?: PublicInfo, isReconnect?: boolean): void {
    // Set before the call, so that an answer that comes at once can clear it again.
    this.#isFinding = true;
    this.#connection.library.zukProtocol.startLocators(server, publicInfo, isReconnect);
  }

  /** Stops the channel; "ZUK.logout" tells when it has ended. Once something has begun anew, that is no news any more. */
  stop(onEnd = () => log('the web services have been stopped')): void {
    this.#isFinding = false;
    // The callback is the key under which #onLogout finds this stop again, so the entry must exist
    // before the facade is told to stop. The default callback is a new function at each call and
    // gives each stop its own entry; the same function passed twice would replace the earlier
    // entry.
    this.#ends.set(
      onEnd,
      this.#connection.whileCurrent(() => this.#tellEnd()),
    );
    this.#connection.library.zukProtocol.stop(onEnd);
  }

  /** A login under way counts too. */
  get isInUse(): boolean {
    const { zuk, manager } = this.#connection;
    // Work on stored data counts as use too. A caller that wants only real logins has to exclude
    // that mode itself, as StoredUser does.
    return isBusy(zuk.state) || this.#isFinding || manager.isSurvivabilityMode;
  }

  #onLocatorsLoaded(result?: Topics['ZUK.locators_loaded']): void {
    const { manager, traits, zuk } = this.#connection;
    this.#isFinding = false;
    if (!result) logger.warn(manager.logCategory, 'no result of the locators');
    // A missing result becomes an empty list, and the login still goes on.
    const servers_tab = (result?.final_urlsTab ?? []).map(serverInfo);
    // The reconnecting variant is tried first, so that a later error still counts as a break. If
    // neither state can be entered, the result is dropped: no servers are told and no login
    // starts.
    if (!zuk.enter('locatorsreceivedreconnecting') && !zuk.enter('locatorsreceived')) return;
    this.#connection.send('onConnectionMgr_ServersInfosLoaded', { servers_tab });
    // The servers have been told by now, but the login isn't started from here.
    if (traits.asksForCertificates) return;
    if (manager.loginParams.kerberosSessionId) manager.loginWithSessionID_After_GetServers();
    else manager.login_After_GetServers();
  }

  /**
   * Handles the user's name and tables first, then either finishes at once or opens the REST
   * session, whose answer leads to #finishLogin or #onRestSessionFailed.
   */
  #onLoginSuccess(username?: string, password?: string): void {
    const { manager, library, traits, kerberosName, tables } = this.#connection;
    const zuk = library.zukProtocol;
    this.#connection.begin();
    log(`logged in after ${Date.now() - this.#connection.startLoginProcess.getTime()} ms`);
    const loginName = zuk.getUserLoginName();
    this.#connection.lastLogin.learn(loginName);
    // No name and no password but a Kerberos name means a single sign-on. The pair is stored so
    // that readKerberos can give the login name before the server does.
    if (!username && !password && kerberosName && loginName) {
      tables.storeKerberos(kerberosName, loginName, (comment) => this.#connection.noteComment(comment));
      if (manager.loginParams.username !== loginName) {
        // Nobody could say before whose tables these are.
        manager.loginParams.username = loginName;
        this.#connection.nameTables(manager.loginParams.server, loginName);
      }
    }
    // Has to follow the naming of the tables, because UserTables.name replaces the owner with one
    // that has no loginName. The stored row is what findOwner reads in a later run.
    if (loginName) tables.keepOwner(loginName);
    this.#connection.setLanguage();
    library.server.setRemoteWorker(manager.isRemoteWorker());
    if (zuk.isPyxUser()) zuk.initPyxInfo();

    const isKnown = !!zuk.getCore()?.getZukUrl() && !!zuk.getSessionID();
    // 'always' opens a session even without URL or session id, 'never' refuses it even with both,
    // and any other value needs both. With a URL but an empty session id, 'always' gives true and
    // such other value false.
    const wanted = traits.restSession === 'always' || (traits.restSession !== 'never' && isKnown);
    if (!zuk.isVersionIsSuperiorOrEqualsToVersion8() || !wanted) {
      logger.warn(manager.logCategory, 'no REST session : the web-service URL or the session id is missing');
      this.#finishLogin();
      return;
    }
    // One callback for both ways to the end, with or without REST locators. It is bound to the
    // current login, as the answers may come after something else has begun.
    const finish = this.#connection.whileCurrent(() => this.#finishLogin());
    const onAnswer = this.#connection.handler(
      'openRestSession',
      (error?: Partial<ServiceError>) => {
        if (error) this.#onRestSessionFailed(error);
        else if (traits.withoutRestServices) finish();
        else zuk.getRESTLocators(finish);
      },
      'login',
    );
    zuk.openRestSession(!!manager.loginParams.kerberosSessionId, this.#connection.whileCurrent(onAnswer));
  }

  /**
   * The count starts again at 0, so the next break is told to the host once more. The session
   * server is logged in to only if the state could be entered.
   */
  #finishLogin(): void {
    this.#restBreaks = 0;
    if (this.#connection.zuk.enter('loggedin')) this.#connection.sessionServer.loginToQad();
  }

  #onRestSessionFailed({ resultCode, comment }: Partial<ServiceError>): void {
    const error = CZUKError.getNewInstance(resultCode, comment, 'REST', 'hello');
    error.setMiddleWareComment('ERROR in CnxMgr::onZukLoginSuccess::openRestSession() : HTTP Service error');
    this.#connection.note(error);
    // Entering this state tells a break from a failed first login: the first is retried, the
    // second is reported and left to the host.
    if (this.#connection.zuk.enter('reconnecting')) this.#onRestBreak();
    else {
      this.#connection.send('onConnectionMgr_ConnectError', { source: 'ZUK REST', code: resultCode, comment });
    }
  }

  #onRestBreak(): void {
    // The count is passed before it is raised. The first break waits delayAfter(0) and is told;
    // the second waits delayAfter(1) and is not. The restart is planned before the host hears,
    // since the host may log out at once.
    this.#connection.restartLocators(delayAfter(this.#restBreaks));
    if (this.#restBreaks++ === 0) this.#connection.send('onConnectionMgr_Disconnect', HELLO_FAILED);
  }

  #onRestLocatorsLoadFailed(): void {
    // This front end connects without REST services: only the history has looked for them.
    if (this.#connection.traits.withoutRestServices) return;
    if (this.#connection.zuk.enter('reconnecting')) {
      this.#onRestBreak();
      return;
    }
    // At a first login there is nothing to return to, so the channel is stopped before the error
    // is told.
    this.stop();
    const comment =
      "retrive of REST locator failed then it logout the Zuk even if ZUK state was in disconnected (in fact the ZUK's login could be in progress and not yet seen as loggedin)";
    this.#connection.send('onConnectionMgr_ConnectError', { source: 'ZUK', code: 'logout', comment });
  }

  #onLoginError(error: LoginError): void {
    const { manager, zuk } = this.#connection;
    this.#isFinding = false;
    // Cleared for each error; only a rule with 'survive' sets it again, so the mode lasts no
    // longer than the server stays unreachable.
    manager.isSurvivabilityMode = false;
    const rule = LOGIN_ERRORS.get(error.code) ?? OTHER;
    // Chosen once before the loop, because the reactions themselves change the state.
    const reactions = wasConnected(zuk.state) ? rule.afterBreak : rule.atFirst;
    for (const reaction of reactions) this.#react(reaction, error);
  }

  #react(reaction: Reaction, { code, comment, serverURL }: LoginError): void {
    const { manager, library, traits, zuk } = this.#connection;
    switch (reaction) {
      case 'logout':
        manager.logout();
        break;
      case 'loggedout':
        zuk.begin('loggedout');
        break;
      case 'reconnecting':
        zuk.enter('reconnecting');
        break;
      case 'survive':
        manager.isSurvivabilityMode = true;
        break;
      case 'unreachable':
        this.#connection.send('onConnectionMgr_ServerUnreachable');
        break;
      case 'reachable':
        this.#connection.send('onConnectionMgr_ServerReachable');
        break;
      case 'sessionLost':
        this.#connection.send('onConnectionMgr_Disconnect', {
          cause: 'ZUK_BREAKDOWN',
          code,
          comment: 'But mdw has been already connected once so ignore the error, and lets doKeepAlive to reconnect.',
        });
        break;
      case 'keepAlive':
        // After a login that failed the session counts as one that never was.
        library.zukProtocol.resetSessionId();
        library.zukProtocol.doKeepAliveZUK();
        break;
      case 'restart':
        this.#connection.restartLocators();
        break;
      case 'messageToTests':
        if (traits.testsLogin) this.#connection.send('onConnectionMgr_MessageUiTest', { text: 'LOGIN_STARTED' });
        break;
      case 'report':
        this.#connection.send('onConnectionMgr_ConnectError', { source: 'ZUK', code, comment, serverURL });
    }
  }

  #onDisconnect({ code, comment }: Notice): void {
    const { library, zuk, qad } = this.#connection;
    // Here the host gets no disconnect message, and the state of the session server's channel is
    // reset along with its event pipe.
    if (code === 'KEEPALIVE_ERROR_PRIVATE_SERVER_AND_PUBLIC_SERVER_REACHABLE') {
      // The user has moved to the other address of the server: everything starts again there.
      library.server.setAuthToken('KVUCSSO=null');
      this.#connection.restartLocators(0.2);
      library.server.breakAndDoNotRepairEventPipe();
      qad.begin('loggedout');
      return;
    }
    // A break in another state is either known already or belongs to a login under way, so the
    // host hears of it once. No restart is planned in this branch.
    if (zuk.state !== 'loggedin') return;
    zuk.enter('reconnecting');
    this.#connection.send('onConnectionMgr_Disconnect', { cause: 'ZUK_BREAKDOWN', code, comment });
  }

  #onLogout({ cb }: Topics['ZUK.logout']): void {
    // A callback given to stop leads to the end kept for it, which does nothing once something new
    // has begun. A logout without a known callback is told directly. The callback itself runs
    // last, when the state has been settled.
    const tell = cb && this.#ends.get(cb);
    if (tell) tell();
    else this.#tellEnd();
    cb?.();
  }

  #tellEnd(): void {
    const { zuk, qad, logout } = this.#connection;
    zuk.begin('loggedout');
    // The argument says whether the session server's channel has ended too, since a logout covers
    // both.
    logout.ended(qad.state === 'loggedout');
  }
}

function log(text: string): void {
  logger.info(logger.Category.connectMgr, text);
}
