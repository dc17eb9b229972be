import { continued } from '../../infrastructure/operation';
import {
  type Destination,
  destinationsOf,
  type Profile,
  type Route,
  type RoutingState,
} from '../../infrastructure/records/routing';
import { ManagerPart } from '../managerParts';
import { askCanonical } from '../numbers';
import type { CRoutingManager } from '.';
import { serializeRoutingProfile, serializeRoutingState } from './records';

/** For each list of routes, the kinds of destination whose number the host shows: these are converted. */
const SHOWN = { presentationRoute: ['MOBILE', 'HOME', 'OTHER'], forwardRoute: ['USER'], overflowRoute: ['OTHER'] };

/** What the host is told once all its numbers have been converted; `left` counts those that haven't. */
interface Announcement {
  left: number;
  readonly tell: () => void;
}

/** Telling the host of the user's routing, with its numbers in canonical form. */
export class Announcing extends ManagerPart<CRoutingManager> {
  /** By event, what waits for its numbers, in the order in which the server has told it. Nothing overtakes an earlier one. */
  readonly #waiting = new Map<string, Announcement[]>();

  override forgetUser(): void {
    this.#waiting.clear();
  }

  /** `goOn` follows once the state is the current one and everybody has heard of it. */
  announceRoutingState(state: Partial<RoutingState>, requestId?: string, goOn: () => void = () => {}): void {
    const { presentationRoute, forwardRoute, overflowRoute } = state;
    if (!presentationRoute && !forwardRoute && !overflowRoute) return;
    const event = 'onRoutingMgr_StateChanged';
    this.#convert(event, numbersOf(state), () => {
      if (this.manager.isPyxUser) this.#takeOver(state, requestId);
      const routingState = serializeRoutingState(state);
      if (routingState) this.manager.announce(event, [{ routingState, ...(requestId && { requestId }) }]);
      goOn();
    });
  }

  announceRoutingProfiles(received: Profile[], requestId?: string): void {
    if (!received.length) return;
    const event = 'onRoutingMgr_ProfilesChanged';
    this.#convert(event, received.flatMap(numbersOf), () => {
      const adapted = this.manager.isPyxUser ? this.manager.updateRoutingProfilesForPYX(received) : received;
      const profiles = (adapted ?? received).flatMap((profile) => serializeRoutingProfile(profile) ?? []);
      this.manager.announce(event, [{ profiles, ...(requestId && { requestId }) }]);
    });
  }

  announceRoutingProfile(profile: Profile, requestId?: string): void {
    const event = 'onRoutingMgr_GetRoutingProfile';
    this.#convert(event, numbersOf(profile), () => {
      const told = serializeRoutingProfile(profile);
      if (told) this.manager.announce(event, [{ profiles: [told], requestId }]);
    });
  }

  announceSavedProfile(
    event: 'onRoutingMgr_CreateRoutingProfile' | 'onRoutingMgr_SetRoutingProfile',
    saved: Profile | undefined,
    requestId?: string,
  ): void {
    this.#convert(event, numbersOf(saved ?? {}), () => {
      this.manager.announce(event, [{ requestId, profile: serializeRoutingProfile(saved) ?? {} }]);
    });
  }

  /** Follows a PYX user's new state before it is announced. */
  #takeOver(state: Partial<RoutingState>, requestId: string | undefined): void {
    const { manager } = this;
    manager.endStateWait();
    manager.updateRoutingStateForPYX(state, requestId);
    manager.stopSipAndMiniUAForNonNomadic(requestId);
    manager.confirmNomadicMode();
  }

  /** Runs `tell` once the numbers are converted: at once when there are none, and nothing of the same event waits. */
  #convert(event: string, destinations: Destination[], tell: () => void): void {
    const announcement = { left: destinations.length, tell: continued(this, tell) };
    const waiting = this.#waiting.get(event) ?? [];
    this.#waiting.set(event, waiting);
    waiting.push(announcement);
    for (const destination of destinations) {
      this.#makeCanonical(destination, () => {
        announcement.left--;
        this.#tellFinished(event);
      });
    }
    this.#tellFinished(event);
  }

  #tellFinished(event: string): void {
    while (this.#waiting.get(event)?.[0]?.left === 0) this.#waiting.get(event)?.shift()?.tell();
  }

  /** A number that can't be converted stays as the server has given it. */
  #makeCanonical(destination: Destination, done: () => void): void {
    const { number = '', information } = destination;
    askCanonical(this.manager, number, true, (canonical) => {
      if (canonical) {
        destination.dialableNumber = number;
        destination.number = canonical;
        if (information?.phoneNumber) information.phoneNumber = canonical;
      }
      done();
    });
  }
}

/** The destinations whose numbers are converted: the first of each kind, in the first route of each list. */
function numbersOf(routing: Partial<Record<keyof typeof SHOWN, Route[]>>): Destination[] {
  return Object.entries(SHOWN).flatMap(([list, types]) => {
    const destinations = destinationsOf(routing[list as keyof typeof SHOWN]?.[0]).filter(({ number }) => number);
    return types.flatMap((wanted) => destinations.find(({ type }) => type === wanted) ?? []);
  });
}
