import { present } from '../../infrastructure/data';
import type { FrontEnd } from '../../infrastructure/frontEnds';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { maskData } from '../../infrastructure/secrets';
import { timerObj } from '../../infrastructure/timers';
import { Undertaking } from '../../infrastructure/undertaking';
import { type ConnectionMode, getParam, setParam } from '../config';
import type { ConnectionEvents } from '../connectionEvents';
import { CCOMMONError, type CErrorInterface } from '../errorsHandler';
import type { CQOR } from '../qor';
import type { CQORConnectMgr } from '.';
import { Channel, QAD_NEXT, type QadConnectionState, ZUK_NEXT, type ZukConnectionState } from './channelStates';
import { LastLogin } from './lastLogin';
import { Logout } from './logout';
import { SessionChannel } from './sessionServer';
import { UserTables } from './tables';
import { WebServiceChannel } from './webServices';

export const LOGGED_IN = 'Can not login when already logged in!';

type Payload<K extends keyof ConnectionEvents> = ConnectionEvents[K];

/**
 * What the parts of the connection manager share: the channels to the web services and to the session server, and what
 * is known of the user's login. A login, a logout, another search for the servers or a new session ends what was
 * under way.
 */
export class Connection extends Undertaking {
  readonly getServersTimer = new timerObj('getServersTimoutId');
  readonly qadReloginTimer = new timerObj('qadReloginTimoutId');
  readonly networkTimer = new timerObj('checkNetworkConnectionTimeoutId');
  readonly manager: CQORConnectMgr;
  readonly root: CQOR;
  readonly library: CCoreLibrary;
  readonly traits: FrontEnd;
  readonly tables: UserTables;
  readonly lastLogin: LastLogin;
  readonly webServices = new WebServiceChannel(this);
  readonly sessionServer = new SessionChannel(this);
  readonly logout = new Logout(this);
  readonly zuk = new Channel<ZukConnectionState>('disconnected', ZUK_NEXT);
  readonly qad = new Channel<QadConnectionState>('disconnected', QAD_NEXT);
  /** The Kerberos user of a single sign-on. */
  kerberosName: string | undefined;
  startLoginProcess = new Date();
  /** The user has been connected before in this run. */
  isReconnection = false;
  /** The host has switched the keep-alive off, and nobody has logged in or out since. */
  isKeepAliveOff = false;
  qadRetries = 0;
  /** The mode that a guest needs, and the one from before the first guest. */
  #guest: { readonly mode: ConnectionMode; readonly before: ConnectionMode } | undefined;
  readonly #untold: (() => void)[] = [];

  constructor(manager: CQORConnectMgr) {
    super();
    const { root, library } = manager;
    this.manager = manager;
    this.root = root;
    this.library = library;
    this.traits = root.traits;
    this.tables = new UserTables(root, library);
    this.lastLogin = new LastLogin(library);
  }

  get mode(): ConnectionMode {
    return getParam('connectionMode');
  }

  /** Leaves only the session server in use, until somebody logs in or the host sets a mode itself. */
  beginGuestMode(): void {
    const before = this.#guest?.mode === this.mode ? this.#guest.before : this.mode;
    this.manager.setConnectionMode({ zuk: false, qad: true });
    this.#guest = { mode: this.mode, before };
  }

  endGuestMode(): void {
    if (this.#guest?.mode === this.mode) setParam('connectionMode', this.#guest.before);
  }

  get domainType(): 'PUBLIC' | 'PRIVATE' {
    return this.manager.isRemoteWorker() ? 'PUBLIC' : 'PRIVATE';
  }

  /** Finds the servers again after a while. A later restart takes the place of a pending one. */
  restartLocators(seconds = 4): void {
    this.getServersTimer._setTimeout(() => {
      const { server, publicInfo } = this.manager.loginParams;
      this.manager.getServers(server, publicInfo, true);
    }, seconds);
  }

  /** Nothing that was planned or asked for an earlier login goes on. */
  dropPlans(): void {
    this.begin();
    this.isKeepAliveOff = false;
    for (const timer of [this.getServersTimer, this.qadReloginTimer, this.networkTimer]) {
      timer._clearTimeout('login or logout');
    }
    this.sessionServer.beginAnew();
  }

  /** False after a logout: the password is forgotten, and nobody is signed in until the host calls a login. */
  isAnybodyToLogIn(): boolean {
    const { loginParams } = this.manager;
    const isKnown = 'password' in loginParams || 'kerberosSessionId' in loginParams;
    if (!isKnown) this.noteComment('Nobody has logged in');
    return isKnown;
  }

  /** Signs the user in, on the channel that comes first. */
  signIn(): void {
    const start = () => {
      if (!this.isAnybodyToLogIn()) {
        this.zuk.begin('loggedout');
        return;
      }
      const { loginParams } = this.manager;
      const { server = '', username = '', password = '', publicInfo, kerberosSessionId } = loginParams;
      const { mode, library } = this;
      setParam('loginParams', { ...loginParams });
      if (!mode.zuk && mode.qad) this.sessionServer.signIn(username, password);
      else if (kerberosSessionId) library.zukProtocol.startKerberos(server, kerberosSessionId);
      else library.zukProtocol.start(server, username, password, publicInfo);
    };
    this.handler('login', start, 'login')();
  }

  /** Names the user's tables. A failure there keeps nobody from logging in. */
  nameTables(server: string | undefined, username: string | undefined): void {
    this.handler('login', () => this.tables.name(server, username), 'login')();
  }

  /** Writes the user's language into the log. */
  setLanguage(): void {
    const account = this.library.zukProtocol.getZUKUserInfos()?.lang?.slice(0, 2);
    const language = getParam('lang') || account || (this.traits.defaultLanguage ?? '');
    logger.info(logger.Category.connectMgr, `language : ${language}`);
  }

  /** Sends an event with its one record, without undefined members. Secrets are masked: a comment may quote a session's id. */
  send<K extends keyof ConnectionEvents>(event: K, ...payload: Payload<K>): void {
    const args = payload.map((record) => maskData(present(record as object)));
    const tell = () => {
      logger.info(logger.Category.connectMgr, `ConnectionMgr_EVENT:: ${event} : ${JSON.stringify(args)}`);
      this.manager.dispatch(event, args as unknown as Payload<K>);
    };
    // What an event makes its hearers do is told after it, so that all hear everything in the same order.
    if (this.#untold.push(tell) > 1) return;
    for (let next = this.#untold[0]; next; next = this.#untold[0]) {
      next();
      this.#untold.shift();
    }
  }

  /** Logs an error as a record; nothing goes to the host. */
  note(error: CErrorInterface): void {
    this.manager.geterrorEventHandler()?.displayError(error, undefined, this.manager);
  }

  noteComment(comment: string): void {
    this.note(CCOMMONError.getNewInstance(undefined, comment));
  }

  /** A step that the channels call. Its failures are only logged, under the operation that it serves. */
  handler<A extends unknown[]>(name: string, step: (...args: A) => void, called?: string): (...args: A) => true {
    return this.manager.handler(name, step, { called });
  }
}
