import { deepCopy } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import {
  type Destination,
  destinationsOf,
  type Profile,
  type ProfileSummary,
  type PyxRouting,
  type Route,
  type RoutingState,
} from '../../infrastructure/records/routing';
import { ManagerPart } from '../managerParts';
import type { CRoutingManager } from '.';
import type { KnownRouting } from './knownRouting';
import {
  firstOf,
  isSelected,
  presentationRouteOnBusiness,
  presentationRouteOnPersonalComputer,
  selectedOf,
} from './routes';

/*
 * For each place the server may have a profile in which nothing else rings, and one in which the mobile rings too. The host
 * knows one profile for both, under the place's own name, and the flag for dual ring.
 */
const ONLY = '_ONLY';
const AND_MOBILE = '_AND_MOBILE';

const COMPUTER = 'PERSONAL_COMPUTER';
/** The id of the computer's profile when the server has told of none. */
const COMPUTER_ID = '3';

/** Showing the routing of users whose phone is on a PYX call server as the host knows it. */
export class PyxAdaptation extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;

  constructor(manager: CRoutingManager, known: KnownRouting) {
    super(manager);
    this.#known = known;
  }

  /** Remembers a new state, and turns its record into what the host is told. */
  @operation('routingState', 'requestId')
  updateRoutingStateForPYX(state: Partial<RoutingState>, requestId = ''): void {
    const known = this.#known;
    const isChosenAnew = known.isMobileChosenSince(requestId);
    known.coming.delete(requestId);
    const [presentationRoute, forwardRoute] = [state.presentationRoute?.[0], state.forwardRoute?.[0]];
    known.currentState = { presentationRoute, forwardRoute, currentDeviceId: state.currentDeviceId };
    this.#logMode(presentationRoute);
    Object.assign(state, this.#choices);
    if (known.isDualRingManageable) {
      state.dualRing = selectedOf(presentationRoute, 'MOBILE').length > 0;
      state.callFromMobile &&= state.dualRing;
      if (!isChosenAnew) {
        known.isDualRingSet = state.dualRing;
        known.isCallFromMobileSet = !!state.callFromMobile;
      }
    }
    const profiles = (state.activableProfile ?? []).filter(({ name }) => name && !name.includes(AND_MOBILE));
    for (const profile of profiles) profile.name = placeOf(profile);
    state.activableProfile = profiles;
    known.runningProfiles = profiles;
    const home = state.appliedProfile ? undefined : this.#appliedHome(profiles, presentationRoute);
    const other = home ? undefined : selectedOf(presentationRoute, 'OTHER').find(({ number }) => number);
    const own = this.#addOwnProfiles(profiles, other?.number);
    state.appliedProfile = own ?? home ?? shownProfile(state.appliedProfile, profiles, presentationRoute);
  }

  /** Turns the server's profiles into the host's list. A failure returns nothing. */
  @operation('receivedRoutingProfiles')
  updateRoutingProfilesForPYX(received: Profile[]): Profile[] {
    const isNomadic = this.#known.personalComputerMode === 'NOMADIC_SIP';
    const profiles = received.filter(
      ({ name = '', activable }) =>
        !name.includes(AND_MOBILE) && (activable || (isNomadic && name === COMPUTER + ONLY)),
    );
    for (const profile of profiles) Object.assign(profile, { name: placeOf(profile), activable: true });
    const other = profiles.find(({ name, presentationRoute: [route] }) => name === 'OTHER' && firstOf(route, 'OTHER'));
    const route = other?.presentationRoute[0];
    for (const [index, { name, number }] of route ? this.#ownNumbers.entries() : []) {
      profiles.push({
        id: String(received.length + index),
        name,
        defaultp: false,
        activable: true,
        removable: false,
        renameable: false,
        updatable: false,
        currentDeviceId: other?.currentDeviceId,
        presentationRoute: [presentationRouteFromOther(route as Route, number)],
        forwardRoute: other?.forwardRoute,
      });
    }
    for (const profile of profiles) Object.assign(profile, this.#choices);
    return profiles;
  }

  #appliedHome(profiles: ProfileSummary[], route: Route | undefined): ProfileSummary | undefined {
    const { home_number } = this.manager.root.participantManager.localParticipant;
    const isAtHome = home_number && selectedOf(route, 'HOME').some(({ number }) => number === home_number);
    return isAtHome ? profiles.find(({ name }) => name === 'HOME') : undefined;
  }

  /** Adds a profile for each of the user's own numbers, which the server doesn't know. Returns the one at which calls ring. */
  #addOwnProfiles(profiles: ProfileSummary[], other: string | undefined): ProfileSummary | undefined {
    const hasProfile = (wanted: string) => profiles.some(({ name }) => name === wanted);
    let nextId = 1 + Math.max(0, ...profiles.map(({ id }) => Number.parseInt(id, 10) || 0));
    let applied: ProfileSummary | undefined;
    for (const { name, number } of hasProfile('OTHER') ? this.#ownNumbers : []) {
      const own = { id: String(nextId++), name, defaultp: false };
      profiles.push(own);
      if (number === other) applied = own;
    }
    const isNomadic = this.#known.personalComputerMode === 'NOMADIC_SIP';
    if (isNomadic && !hasProfile(COMPUTER)) profiles.push({ id: COMPUTER_ID, name: COMPUTER, defaultp: false });
    return applied;
  }

  get #ownNumbers(): { name: string; number: string }[] {
    const { colleague_number, private_mobile_number } = this.manager.root.participantManager.localParticipant;
    return [
      { name: 'COLLEAGUE', number: colleague_number ?? '' },
      { name: 'PERSONALMOBILE', number: private_mobile_number ?? '' },
    ].filter(({ number }) => number);
  }

  get #choices(): PyxRouting {
    const { isDualRingManageable, isDualRingSet, isCallFromMobileSet } = this.#known;
    return { dualRingManageable: isDualRingManageable, dualRing: isDualRingSet, callFromMobile: isCallFromMobileSet };
  }

  #logMode(route: Route | undefined): void {
    const type = destinationsOf(route).find(isSelected)?.type;
    const { personalComputerMode: mode } = this.#known;
    if (type !== 'PC') logger.info(this.logCategory, `Calls ring at ${type ?? 'no place'}`);
    else if (mode === 'NONE') logger.warn(this.logCategory, "Calls ring at a computer that isn't known");
    else logger.info(this.logCategory, `Calls ring at the computer, whose mode is ${mode}`);
  }
}

/** The place that a profile is for. */
function placeOf({ name = '' }: ProfileSummary): string {
  return name.replace(/_(AND_MOBILE|ONLY).*/, '');
}

/** The applied profile as the host knows it; when the server names none, that of the place where calls ring. */
function shownProfile(
  applied: ProfileSummary | undefined,
  profiles: ProfileSummary[],
  route: Route | undefined,
): ProfileSummary | undefined {
  const elsewhere = presentationRouteOnPersonalComputer(route) ? COMPUTER : 'OTHER';
  const place = applied ? placeOf(applied) : presentationRouteOnBusiness(route) ? 'BUSINESS' : elsewhere;
  return place === applied?.name ? applied : (profiles.find(({ name }) => name === place) ?? applied);
}

/** A copy of the "OTHER" profile's route that leads to one of the user's own numbers. */
function presentationRouteFromOther(route: Route, number: string): Route {
  const copy = deepCopy(route);
  const information = { phoneNumber: number, login: '', name: '', firstName: '', email: '' };
  const chosen = { number, dialableNumber: number, selected: true, acceptable: true, information };
  Object.assign(firstOf(copy, 'OTHER') as Destination, chosen);
  return copy;
}
