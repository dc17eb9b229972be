import { event } from '../infrastructure/events';
import type { Value } from '../infrastructure/server';
import type { ErrorPayload } from './errorsHandler';

export interface ConnectSuccess {
  /** The user's login, such as "al". */
  useridZuk?: string;
  /** His user id, such as "al@example.com". */
  useridQad?: string;
  /** False at the first success since the start of the middleware. Where only the web services are in use it stays false. */
  isReconnect: boolean;
  /** What was loaded before the break still holds: the managers keep it, and don't tell it again. */
  ignoreReloadData: boolean;
  /** "PUBLIC" when the user comes through the gate. */
  domainType: 'PUBLIC' | 'PRIVATE';
}

export interface Disconnect {
  /**
   * "LOGOUT": the user has logged out, the server has ended his session, or the middleware begins anew after a break.
   * "ZUK_BREAKDOWN", "QAD_BREAKDOWN" or "QAD": a break, after which he is signed in again by himself. "QAD_STOP": the host has
   * switched the session server off.
   */
  cause: string;
  /**
   * With "LOGOUT" it is "logout" when he has logged out or the middleware begins anew, "timeout" when the servers haven't
   * confirmed a logout within ten seconds, and else the reason for which the server has ended his session. With the other causes
   * it is for the log only.
   */
  code?: string;
  /** For the log only. */
  comment?: Value;
}

interface ConnectError {
  /** Who has refused the user: "ZUK" or "ZUK REST" for the web services, "QAD" for the session server. */
  source: string;
  /**
   * - "ERROR_AUTHENTICATION_FAILED": the user's name or password is wrong.
   * - "SERVER_FAILURE_PUBLIC_LOCATOR_SERVICE_TAGS": the gate's name or password is wrong.
   * - "SERVER_FAILURE_UNREACHABLE": nobody answers, or the web view doesn't let the page ask other origins.
   * - "logout": the web view refuses the server's cookies, or the server's REST services are down.
   *
   * With any other code the servers don't sign the user in, mostly because a part of them is down.
   */
  code?: Value;
  /** For the log only. From the session server it is the reason, which may stand there without a code. */
  comment?: Value;
  serverURL?: string;
}

/** Where the servers say that one of their services lives. */
export interface LocatedService {
  url: string;
  serviceName: string;
  /** With its colon: "https:". */
  protocol: string;
  hostname: string;
  /** Empty for the protocol's usual port. */
  port: string;
}

/** What the connection manager announces to every other manager and to the host. */
export const EVENTS = {
  /**
   * The user is connected: after a login, after each break, and when a lost session has been replaced. Once the managers have
   * loaded what they need, `onSystemMgr_initApplication` brings the key "APPLICATION_READY".
   */
  onConnectionMgr_ConnectSuccess: event<[ConnectSuccess]>(),
  /**
   * The user isn't connected any more. After a break the host shows him as offline, and waits for
   * `onConnectionMgr_ConnectSuccess`. With the cause "LOGOUT" it shows its login. If it hasn't called `logout` he may still be
   * signed in again by himself: it leaves his calls alone, and calls `logout` only when somebody logs in anew.
   */
  onConnectionMgr_Disconnect: event<[Disconnect]>(),
  /**
   * A sign-in has failed. At a login that is its end: the host says what is wrong, and calls `logout` before the next `login`.
   * After a break the middleware goes on trying, but for the codes "ERROR_AUTHENTICATION_FAILED", "ERROR_BAD_PARAMETER_VALUE"
   * and "QAD_CAN_NOT_SIGIN": these end the session, and `onConnectionMgr_Disconnect` tells "LOGOUT".
   */
  onConnectionMgr_ConnectError: event<[ConnectError]>(),
  /**
   * The company's servers have been found: at each login, and when they are looked for again after a break. The sign-in goes on
   * only when the host calls `login_After_GetServers`, once its user trusts the servers' certificates; after
   * `loginWithSessionID` it is `loginWithSessionID_After_GetServers`.
   */
  onConnectionMgr_ServersInfosLoaded: event<[{ servers_tab: LocatedService[] }]>(),
  /** The server answers again after `onConnectionMgr_ServerUnreachable`: a login that has failed can be tried once more. */
  onConnectionMgr_ServerReachable: event(),
  /**
   * No address of the company answers, and the managers work on stored data. At a login `onConnectionMgr_ConnectError` follows.
   * After a break the middleware goes on looking, and this event comes after each search in vain.
   */
  onConnectionMgr_ServerUnreachable: event(),
  /**
   * An operation of this manager has failed. Or, with the cause "ZUK_ERROR_SERVICE_UNAVAILABLE", one of the web services is
   * down: the user stays connected.
   */
  onConnectionMgr_ErrorOccurred: event<[ErrorPayload | Disconnect]>(),
  /** Answers `getMiddlewareVersion`. */
  onConnectionMgr_GetMiddlewareVersionSuccess: event<[{ version: string }]>(),
  /** For the front end "ui_test" only. */
  onConnectionMgr_MessageUiTest: event<[{ text: string }]>(),
  /** Never comes. */
  onConnectionMgr_QORWebInstanceAlreadyExists: event(),
};

export type ConnectionEvents = typeof EVENTS;
