import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { PublicInfo } from '../../infrastructure/network';
import { operation } from '../../infrastructure/operation';
import { maskAddress } from '../../infrastructure/secrets';
import { platform } from '../../platform';
import { setParam } from '../config';
import { EVENTS } from '../connectionEvents';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { CQOR } from '../qor';
import {
  type QadConnectionState,
  QadConnectionStateType,
  type ZukConnectionState,
  ZukConnectionStateType,
} from './channelStates';
import { ChannelsInUse } from './channelsInUse';
import { Connection } from './connection';
import { JoiningAsGuest } from './guest';
import { KeepingConnected } from './keepingConnected';
import { LoggingIn } from './loggingIn';
import { LoggingOut } from './logout';
import { StoredUser } from './storedUser';

/** The parameters of the current login. They stay in memory, so that the user is signed in again after a break. */
interface LoginParameters {
  server?: string;
  username?: string;
  password?: string;
  publicInfo?: PublicInfo;
  /** The framework session of a single sign-on. */
  kerberosSessionId?: string;
}

const VERSION = '2.2.011.009';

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

/*
 *   loggingIn ──> connection.webServices ──> connection.sessionServer ──> "onConnectionMgr_ConnectSuccess"
 *   guest ────────────────────────────────────┘
 *
 * `connection.ts` is what the parts share: the two channels with their states, the login and its logout.
 */
const parts = (manager: CQORConnectMgr) => {
  manager.connection = new Connection(manager);
  return [
    new LoggingIn(manager),
    new JoiningAsGuest(manager),
    new StoredUser(manager),
    new LoggingOut(manager),
    new ChannelsInUse(manager),
    new KeepingConnected(manager),
  ] as const;
};

/** Logs the user in to the web services and the session server, keeps him connected, and tells every other manager. */
export class CQORConnectMgr extends withParts(CManager<typeof EVENTS>, parts) {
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
  /** What the parts share. It is there before the fields above. */
  declare connection: Connection;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'connectManager', EVENTS);
    logger.info(this.logCategory, `Starting of connectionManager, version ${VERSION}`);
    const { address } = platform().page;
    logger.info(this.logCategory, maskAddress(address));
  }

  protected start(): void {
    const { mode, traits, webServices, sessionServer } = this.connection;
    const { getServersTimer, qadReloginTimer, networkTimer } = this.connection;
    logger.info(this.logCategory, `connection mode : ${JSON.stringify(mode)}`);
    for (const timer of [getServersTimer, qadReloginTimer, networkTimer]) timer.setLogger(logger, this.logCategory);
    if (mode.zuk && !webServices.subscribe()) return;
    if (mode.qad) sessionServer.subscribe();
    if (traits.watchesNetwork) platform().page.onNetworkChange(() => this.checkNetworkConnection());
    this.hear(this, 'onConnectionMgr_ConnectSuccess', () => {
      this.connection.isReconnection = true;
      logger.info(this.logCategory, `connected, middleware version ${VERSION}`);
    });
    this.reportReady(true);
  }

  protected override forgetUser(): void {
    this.loginParams = {};
    setParam('loginParams', {});
    this.connection.kerberosName = undefined;
    this.isSurvivabilityMode = false;
  }

  get zukConnectionState(): ZukConnectionState {
    return this.connection.zuk.state;
  }
  get qadConnectionState(): QadConnectionState {
    return this.connection.qad.state;
  }
  get isLoggedInQad(): boolean {
    return this.connection.sessionServer.isLoggedIn;
  }

  // What others ask

  /** The live record: a change that the caller makes is seen here. */
  getLoginParams(): LoginParameters {
    return this.loginParams;
  }

  getstartLoginProcessDate(): Date {
    return this.connection.startLoginProcess;
  }

  getMiddlewareVersion(): void {
    this.connection.send('onConnectionMgr_GetMiddlewareVersionSuccess', { version: VERSION });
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
}
