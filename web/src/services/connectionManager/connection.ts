import { present } from '../../infrastructure/data';
import type { FrontEnd } from '../../infrastructure/frontEnds';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { maskData } from '../../infrastructure/secrets';
import { timerObj } from '../../infrastructure/timers';
import { Undertaking } from '../../infrastructure/undertaking';
import type { Topics } from '../../infrastructure/ZUK/hub';
import { platform } from '../../platform';
import { type ConnectionMode, getParam } from '../config';
import type { ConnectionEvents, LocatedService } from '../connectionEvents';
import { CCOMMONError, type CErrorInterface } from '../errorsHandler';
import type { CQOR } from '../qor';
import type { CQORConnectMgr } from '.';
import { LastLogin } from './lastLogin';
import { LogoutReport } from './logout';
import { Channel, QAD_NEXT, type QadConnectionState, ZUK_NEXT, type ZukConnectionState } from './states';
import { UserTables } from './tables';

type Payload<K extends keyof ConnectionEvents> = ConnectionEvents[K];

/**
 * What the parts of the connection manager share. A login, a logout, another search for the servers or a new session
 * begins something else.
 */
export class Connection extends Undertaking {
  readonly getServersTimer = new timerObj('getServersTimoutId');
  readonly qadReloginTimer = new timerObj('qadReloginTimoutId');
  readonly networkTimer = new timerObj('checkNetworkConnectionTimeoutId');
  readonly tables: UserTables;
  readonly lastLogin: LastLogin;
  readonly logout: LogoutReport;
  readonly zuk = new Channel<ZukConnectionState>('disconnected', ZUK_NEXT);
  readonly qad = new Channel<QadConnectionState>('disconnected', QAD_NEXT);
  /** The Kerberos user of a single sign-on. */
  kerberosName: string | undefined;
  startLoginProcess = new Date();
  /** The user has been connected before in this run. */
  isReconnection = false;
  qadRetries = 0;
  readonly #untold: (() => void)[] = [];

  constructor(
    readonly manager: CQORConnectMgr,
    readonly root: CQOR,
    readonly library: CCoreLibrary,
    readonly traits: FrontEnd,
  ) {
    super();
    this.tables = new UserTables(root, library);
    this.lastLogin = new LastLogin(library);
    this.logout = new LogoutReport((event) => this.send('onConnectionMgr_Disconnect', event));
  }

  get mode(): ConnectionMode {
    return getParam('connectionMode');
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

  /** Names the user's tables. A failure there keeps nobody from logging in. */
  nameTables(server: string | undefined, username: string | undefined): void {
    this.handler('login', () => this.tables.name(server, username), 'login')();
  }

  /** Chooses the user's language. Nothing depends on it yet. */
  setLanguage(): void {
    const account = this.library.zukProtocol.getZUKUserInfos()?.lang?.slice(0, 2);
    const language = getParam('lang') || account || (this.traits.defaultLanguage ?? '');
    logger.info(logger.Category.connectMgr, `language : ${language}`);
  }

  /** Sends an event with its one record, from which keys without a value are left out. Comments may quote a session's id. */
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

type Location = Topics['ZUK.locators_loaded']['final_urlsTab'][number];

/** A located service as the host is told of it. */
export function serverInfo({ final_url: url, serviceName }: Location): LocatedService {
  const { protocol = '', hostname = '', port = '' } = parse(url);
  return { url, serviceName, protocol, hostname, port: port === '0' ? '' : port };
}

/** A service may lie below the page's own address, or have none from where the user is. */
function parse(url: string): Partial<URL> {
  try {
    return url ? new URL(url, platform().page.address) : {};
  } catch {
    return {};
  }
}
