import { destinationsOf } from '../../infrastructure/records/routing';
import { ManagerPart } from '../managerParts';
import type { CRoutingManager } from '.';
import type { KnownRouting } from './knownRouting';
import {
  isPresentationRouteOnNomadicGsm,
  isSelected,
  presentationRouteOnBusiness,
  presentationRouteOnPersonalComputer,
} from './routes';

/** Answers other managers' questions about the user's routing, which is known of PYX users only. */
export class Queries extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;

  constructor(manager: CRoutingManager, known: KnownRouting) {
    super(manager);
    this.#known = known;
  }

  override forgetUser(): void {
    this.#known.forget();
  }

  getPersonalComputerMode(): string {
    return this.#known.personalComputerMode;
  }

  isComputerRoutingModeSelected(): boolean {
    return presentationRouteOnPersonalComputer(this.#known.currentState.presentationRoute);
  }

  isDeskPhoneRoutingModeSelected(): boolean {
    return presentationRouteOnBusiness(this.#known.currentState.presentationRoute);
  }

  isNomadicGsmRoutingModeSelected(): boolean {
    return isPresentationRouteOnNomadicGsm(this.#known.currentState.presentationRoute);
  }

  /** True when every call is forwarded at once, without ringing at the user's phones. */
  isImmediateForwardActivated(): boolean {
    const { forwardRoute } = this.#known.currentState;
    return !!forwardRoute && !forwardRoute.forwardType && destinationsOf(forwardRoute).some(isSelected);
  }

  /** The id of the profile "OTHER", whose number the user names when he applies it. */
  getOtherProfileId(): string {
    return this.#known.runningProfiles.find(({ name }) => name === 'OTHER')?.id ?? '-1';
  }

  getProfileIndexById(profileId: string): number {
    return this.#known.runningProfiles.findIndex(({ id }) => String(id) === profileId);
  }
}
