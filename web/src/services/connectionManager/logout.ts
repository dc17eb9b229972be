import { guard, operation } from '../../infrastructure/operation';
import { setParam } from '../config';
import type { Disconnect } from '../connectionEvents';
import { ManagerPart } from '../managerParts';
import type { CRoutingManager } from '../routingManager';
import type { CQORConnectMgr } from '.';
import type { Connection } from './connection';

/** Milliseconds. */
const LONGEST_WAIT = 10_000;
const LONGEST_ROUTING_ANSWER = 10_000;

const LOGGED_OUT: Disconnect = { cause: 'LOGOUT', code: 'logout', comment: 'QOR user log out' };
const TIMED_OUT: Disconnect = { cause: 'LOGOUT', code: 'timeout', comment: 'Force logout on timeout' };

/**
 * The end of both sessions, as the user wants it. The host hears of it exactly once, whichever channel answers first, and
 * if none does.
 */
export class Logout {
  readonly #connection: Connection;
  #state: 'none' | 'asked' | 'told' = 'none';
  #watchdog: ReturnType<typeof setTimeout> | undefined;
  /** Begins a logout that still waits for the phone to be given back. */
  beginNow: (() => void) | undefined;

  constructor(connection: Connection) {
    this.#connection = connection;
  }

  /** The user has logged out, and nobody has logged in since. */
  get wasAsked(): boolean {
    return this.#state !== 'none';
  }

  /** Nobody is signed in again, unless he says anew who he is. */
  begin(): void {
    guard(this.#connection.manager, 'logout', () => this.#endSessions(), { report: 'event' })();
  }

  #endSessions(): void {
    const { manager, root, webServices, sessionServer } = this.#connection;
    clearTimeout(this.#watchdog);
    this.#state = 'asked';
    // A channel that is out of reach doesn't tell of its end.
    this.#watchdog = setTimeout(() => this.ended(false, TIMED_OUT), LONGEST_WAIT);
    delete manager.loginParams.password;
    delete manager.loginParams.kerberosSessionId;
    setParam('loginParams', { ...manager.loginParams });
    // A configuration that came now would start the softphone again.
    root.startedManager('localSipManager')?.fetch.begin();
    const stop = () => {
      if (webServices.isInUse) webServices.stop();
    };
    // Whoever logs in as he hears of the first channel's end has ended the other one.
    if (this.#connection.runUndisturbed(stop)) sessionServer.logoutIfLive();
  }

  /** A channel's session has ended, by itself or as asked. When the other one had ended before, the host has heard of that. */
  ended(otherEndedBefore: boolean, event = LOGGED_OUT): void {
    clearTimeout(this.#watchdog);
    if (this.#state === 'told' || (this.#state === 'none' && otherEndedBefore)) return;
    if (this.#state === 'asked') this.#state = 'told';
    this.#tell(event);
  }

  /**
   * A new login begins: the old logout is over for the host, and nobody waits until the servers have confirmed it. False
   * when the host has begun something else as it heard of that.
   */
  settle(): boolean {
    this.beginNow?.();
    if (!this.wasAsked) return true;
    const { sessionServer, zuk } = this.#connection;
    return this.#connection.runUndisturbed(() => {
      sessionServer.endOldPipe();
      zuk.begin('loggedout');
      const isTold = this.#state !== 'asked';
      clearTimeout(this.#watchdog);
      this.#state = 'none';
      // Whoever hears that the user is logged out may log out again.
      if (!isTold) this.#tell(LOGGED_OUT);
    });
  }

  #tell(event: Disconnect): void {
    this.#connection.send('onConnectionMgr_Disconnect', event);
  }
}

/** The host's logout: the phone is left as the user has found it. */
export class LoggingOut extends ManagerPart<CQORConnectMgr> {
  readonly #connection = this.manager.connection;

  @operation()
  logout(): void {
    const { root, traits, logout } = this.#connection;
    if (logout.beginNow) return;
    this.#connection.dropPlans();
    const communications = root.startedManager('communicationManager');
    communications?.releaseAllLocalSipCommunicationsAndPresentations();
    const routing = root.startedManager('routingManager');
    if (traits.movesPhone && communications && routing) {
      if (root.participantManager.localParticipant.isPyxDesksharingUser()) {
        root.startedManager('nativeInterface')?.stopMiniUA('QOR_MDW_CnxMgr_EndLogout');
      }
      if (communications.isNomadic_sipModeCurrentlyUsed()) {
        this.#givePhoneBack(routing);
        return;
      }
    }
    logout.begin();
  }

  /** The logout goes on with the routing manager's answer, or without one after a while. */
  #givePhoneBack(routing: CRoutingManager): void {
    const events = ['onRoutingMgr_SetRoutesSuccess', 'onRoutingMgr_SetRoutesError'] as const;
    const { logout } = this.#connection;
    const finish = () => {
      logout.beginNow = undefined;
      clearTimeout(timer);
      events.forEach((event, index) => {
        routing.unsubscribe(event, ids[index]);
      });
      this.#connection.dropPlans();
      logout.begin();
      return true;
    };
    const timer = setTimeout(finish, LONGEST_ROUTING_ANSWER);
    const ids = events.map((event) => routing.subscribe(this.manager, event, finish));
    logout.beginNow = finish;
    routing.pleaseStopNomadic_sipMode();
  }
}
