import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CRoutingManager } from '../routingManager';
import type { CQORConnectMgr } from '.';

/** Milliseconds. */
const LONGEST_ROUTING_ANSWER = 10_000;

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
