import { event } from '../infrastructure/events';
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

interface ConnectError {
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
export const EVENTS = {
  onConnectionMgr_ConnectSuccess: event<[ConnectSuccess]>(),
  onConnectionMgr_Disconnect: event<[Disconnect]>(),
  onConnectionMgr_ConnectError: event<[ConnectError]>(),
  onConnectionMgr_ServersInfosLoaded: event<[{ servers_tab: LocatedService[] }]>(),
  onConnectionMgr_ServerReachable: event(),
  onConnectionMgr_ServerUnreachable: event(),
  onConnectionMgr_ErrorOccurred: event<[ErrorPayload | Disconnect]>(),
  onConnectionMgr_GetMiddlewareVersionSuccess: event<[{ version: string }]>(),
  onConnectionMgr_MessageUiTest: event<[{ text: string }]>(),
  onConnectionMgr_QORWebInstanceAlreadyExists: event(),
};

export type ConnectionEvents = typeof EVENTS;
