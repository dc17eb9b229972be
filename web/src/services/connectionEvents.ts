import type { Value } from '../infrastructure/server';
import type { ErrorPayload } from './errorsHandler';

export interface ConnectSuccess {
  useridZuk?: string;
  useridQad?: string;
  /** False at the first success of the run only. */
  isReconnect: boolean;
  /** What was loaded still holds: the managers keep it. */
  ignoreReloadData: boolean;
  domainType: 'PUBLIC' | 'PRIVATE';
}

/** What the session server gives of a reason may be a number. */
export interface Disconnect {
  cause: string;
  code?: string;
  comment?: Value;
}

export interface ConnectError {
  source: string;
  code?: Value;
  comment?: Value;
  serverURL?: string;
}

/** Where the servers say that one of their services lives. */
export interface LocatedService {
  url: string;
  serviceName: string;
  protocol: string;
  hostname: string;
  port: string;
}

/** What the connection manager announces to every other manager and to the host. */
export interface ConnectionEvents {
  onConnectionMgr_ConnectSuccess: [ConnectSuccess];
  onConnectionMgr_Disconnect: [Disconnect];
  onConnectionMgr_ConnectError: [ConnectError];
  onConnectionMgr_ServersInfosLoaded: [{ servers_tab: LocatedService[] }];
  onConnectionMgr_ServerReachable: [];
  onConnectionMgr_ServerUnreachable: [];
  onConnectionMgr_ErrorOccurred: [ErrorPayload | Disconnect];
  onConnectionMgr_GetMiddlewareVersionSuccess: [{ version: string }];
  onConnectionMgr_MessageUiTest: [{ text: string }];
  onConnectionMgr_QORWebInstanceAlreadyExists: [];
}
