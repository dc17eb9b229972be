/*
 * Holds where each user's calls ring, are forwarded and overflow to, with his profiles, and lets
 * SOAP and REST act on the same state. Both services turn a request into one common form and hand
 * it to "act", which looks the action up by name, changes the user's record and returns a profile,
 * a refusal or nothing. Actions that change something then push the whole new state or profile
 * list to the user's session, if there is one. The remaining functions merge routes and write them
 * in the field names of JSON or XML.
 */
import { list, text, textOf } from '../../../web/src/infrastructure/formats/xmlReader';
import {
  el,
  encodeXml,
  given,
  type SOAPObject,
  type XmlContent,
} from '../../../web/src/infrastructure/formats/xmlWriter';
import {
  type Destination,
  destinationsOf,
  jsonRouting,
  type Profile,
  type ProfileSummary,
  type Route,
  type RoutingState,
  soapRouting,
  type UserInformation,
} from '../../../web/src/infrastructure/records/routing';
import { ranksAbove } from '../../../web/src/infrastructure/ZUK/versions';
import type { SessionServer } from '../sessionServer';
import { Refusal, type RestQuestion, type WebServices } from '../webServices';

/** What a user asks for, over either service. */
interface Asked extends Partial<RoutingState> {
  /**
   * REST gives the one id from the path, SOAP as many as the body lists. Only deleteProfiles looks
   * beyond the first.
   */
  readonly profileIds?: readonly string[];
  readonly profileName?: string;
  /**
   * Handed back in the pushed state, so that a client can match the event with its request.
   */
  readonly requestId?: string;
  /**
   * Read only when a profile is applied, for its places of type OTHER.
   */
  readonly otherNumber?: string;
}

/** Where a user's calls ring and go on to now, and the profiles that he keeps. A test may change it as it likes. */
interface UserRouting {
  presentation: Route;
  forward: Route;
  /**
   * Undefined once the overflow is cancelled.
   */
  overflow?: Route;
  currentDeviceId: string;
  profiles: Profile[];
  /** The id of the profile in force. */
  applied?: string;
}

/**
 * The names are both SOAP actions and keys of the table in the class. One without an entry there
 * would be answered with nothing instead of a refusal.
 */
const ACTIONS = `setRoutes setOverflowRoutes cancelOverflowRoutes getProfile createProfile setProfile deleteProfiles
  deleteAllProfiles applyProfileRoutes`.split(/\s+/);

/**
 * The first profile counts too, so a user who starts with one can create four more.
 */
const MOST_PROFILES = 5;
const OFFERED = ['presentationRoute', 'forwardRoute', 'overflowRoute', 'currentDevice', 'manageProfile'];
const CAPABILITIES = {
  ...Object.fromEntries(OFFERED.map((name) => [name, true])),
  applyProfileRoutes: false,
  maxProfiles: MOST_PROFILES,
};

/** Where each user's calls go: at first they ring at his desk. He hears of each change, whoever makes it. */
export class Routing {
  /** How the users' computers take calls, and the number of the device that they are lent for that. */
  readonly computer = { mode: 'NOMADIC_SIP', number: '5099' };
  readonly #services: WebServices;
  readonly #session: SessionServer | undefined;
  readonly #users = new Map<string, UserRouting>();

  constructor(services: WebServices, session?: SessionServer) {
    this.#services = services;
    this.#session = session;
  }

  /**
   * The first record is stored before it is returned, because actions and tests change it in
   * place.
   */
  of(login: string): UserRouting {
    const routing = this.#users.get(login) ?? this.#firstOf(login);
    this.#users.set(login, routing);
    return routing;
  }

  #firstOf(login: string): UserRouting {
    // An unknown login still gets a routing, with an empty device id and number.
    const { devices = [], officePhone: number = '' } = this.#services.people.get(login) ?? {};
    const currentDeviceId = devices[0]?.id ?? '';
    const desk = { type: 'OFFICE', deviceId: currentDeviceId, number, acceptable: true, selected: true };
    const colleague = { type: 'USER', information: { login: 'bo', name: "O'Ek", firstName: 'Bo' } };
    const presentation = { destination: [desk] };
    const forward = { forwardType: 'IMMEDIATE', destination: [colleague] };
    const routes = { presentationRoute: [presentation], forwardRoute: [forward] };
    // It has no "removable" right, so neither way of deleting takes it away.
    const profiles = [{ id: '1', name: 'Office & <more>', defaultp: true, updatable: true, ...routes }];
    const overflow = { overflowType: 'BUSY', destination: [{ type: 'VOICEMAIL' }] };
    return { presentation, forward, overflow, currentDeviceId, profiles, applied: '1' };
  }

  /** Does what a user wants, on whatever device he wants it. */
  act(login: string, action: string, asked: Asked = {}): Profile | Refusal | undefined {
    try {
      // An action that is not in the table gives undefined, just like one that succeeds without a
      // profile to return.
      return this.#actions[action]?.(this.of(login), asked, login);
    } catch (refusal) {
      // Actions throw refusals to stop halfway, and callers get them as values. Other errors are
      // real failures and go on.
      if (refusal instanceof Refusal) return refusal;
      throw refusal;
    }
  }

  stateOf(login: string): RoutingState {
    const { presentation, forward, overflow, currentDeviceId, profiles, applied } = this.of(login);
    // Only summaries go into the state; the routes of a profile are read with the profile itself.
    const activableProfile = profiles.map(({ id, name, defaultp }) => ({ id, name, defaultp }));
    return {
      appliedProfile: activableProfile.find(({ id }) => id === applied),
      activableProfile,
      currentDeviceId,
      presentationRoute: [presentation],
      forwardRoute: [forward],
      overflowRoute: overflow && [overflow],
    };
  }

  readonly #actions: Readonly<
    Record<string, (routing: UserRouting, asked: Asked, login: string) => Profile | undefined>
  > = {
    setRoutes: (routing, asked, login) => {
      // Checked before anything is assigned, so a refused request leaves the routing as it was.
      this.#check(asked, login);
      routing.presentation = chosen(routing.presentation, asked.presentationRoute?.[0]);
      routing.forward = chosen(routing.forward, asked.forwardRoute?.[0]);
      // An empty id, like a missing one, keeps the present device.
      routing.currentDeviceId = asked.currentDeviceId || routing.currentDeviceId;
      // Routes that are set by hand belong to no profile, so the state then names none as applied.
      routing.applied = undefined;
      return this.#tellState(login, asked.requestId);
    },
    setOverflowRoutes: (routing, { overflowRoute = [], requestId }, login) => {
      if (!destinationsOf(overflowRoute[0]).length) throw refusal('INVALID_OVERFLOW_ROUTE');
      // Replaced whole, unlike the presentation and forward routes, which are merged with the
      // places already known.
      [routing.overflow] = overflowRoute;
      return this.#tellState(login, requestId);
    },
    cancelOverflowRoutes: (routing, { requestId }, login) => {
      routing.overflow = undefined;
      return this.#tellState(login, requestId);
    },
    getProfile: (routing, { profileIds }) => profileOf(routing, profileIds?.[0]),
    createProfile: (routing, asked, login) => {
      const { profiles } = routing;
      this.#check(asked, login);
      if (profiles.length >= MOST_PROFILES) throw refusal('MAX_PROFILE_REACHED');
      if (profiles.some(({ name }) => name === asked.profileName)) throw refusal('DUPLICATE_PROFILE_NAME');
      const rights = { activable: true, removable: true, renameable: true, updatable: true };
      // One above the highest id: with 1, 2 and 4 the next is 5, so the gap is not filled.
      const id = String(Math.max(0, ...profiles.map((profile) => Number(profile.id))) + 1);
      const profile = { id, name: asked.profileName, defaultp: false, ...rights, ...routesOf(routing, asked) };
      profiles.push(profile);
      return this.#tellProfiles(login, profile);
    },
    setProfile: (routing, asked, login) => {
      this.#check(asked, login);
      const profile = profileOf(routing, asked.profileIds?.[0]);
      // Object.assign skips an empty or missing name, and "filled" drops an undefined forward
      // route or device, so those keep their old values. The presentation route is written each
      // time, from the one in force if none is asked for.
      Object.assign(profile, asked.profileName && { name: asked.profileName }, filled(routesOf(routing, asked)));
      return this.#tellProfiles(login, profile);
    },
    deleteProfiles: (routing, { profileIds = [] }, login) => {
      // All ids are looked up and all rights checked before the list changes: one unknown or fixed
      // profile means that none is deleted.
      const profiles = profileIds.map((id) => profileOf(routing, id));
      if (profiles.some(({ removable }) => !removable)) throw refusal('PROFILE_NOT_REMOVABLE');
      routing.profiles = routing.profiles.filter((profile) => !profiles.includes(profile));
      this.#tellProfiles(login);
      return undefined;
    },
    deleteAllProfiles: (routing, _asked, login) => {
      routing.profiles = routing.profiles.filter(({ removable }) => !removable);
      this.#tellProfiles(login);
      return undefined;
    },
    applyProfileRoutes: (routing, { profileIds, requestId, otherNumber }, login) => {
      const profile = profileOf(routing, profileIds?.[0]);
      routing.presentation = chosen(routing.presentation, profile.presentationRoute[0]);
      // A profile without a forward route leaves the present one in force.
      routing.forward = chosen(routing.forward, profile.forwardRoute?.[0]);
      for (const place of routing.presentation.destination) {
        // The merge above made new place objects, so the number goes into the route in force and
        // not into the profile.
        if (place.type === 'OTHER' && otherNumber) place.number = otherNumber;
      }
      routing.applied = profile.id;
      return this.#tellState(login, requestId);
    },
  };

  #check({ profileName = '', presentationRoute, currentDeviceId }: Asked, login: string): void {
    // A page that somebody tries may send anything.
    if (typeof profileName !== 'string') throw refusal('BAD_PARAMETER_VALUE');
    // Having no places passes, since it means that the route stays. Places of which none is
    // selected would leave the calls nowhere to ring, and are refused.
    const places = destinationsOf(presentationRoute?.[0]);
    if (places.length && !places.some(({ selected }) => selected)) throw refusal('INVALID_PRESENTATION_ROUTE');
    const devices = this.#services.people.get(login)?.devices ?? [];
    const isOwn = !currentDeviceId || devices.some(({ id }) => id === currentDeviceId);
    if (!isOwn) throw refusal('INVALID_CURRENT_DEVICE');
  }

  /**
   * Must come after the change, as it reads the state anew. Its undefined result serves as the
   * action's own answer.
   */
  #tellState(login: string, requestId?: string): undefined {
    const state = this.stateOf(login);
    this.#push(login, 'RoutingStateChanged', { requestId, routingState: stateJson(state) }, [
      given('requestId', requestId),
      el('routingState', stateXml(state)),
    ]);
  }

  /**
   * Sends the full list, not just the changed profile, so it has to run after the list is updated.
   * The profile is passed through for the caller to return.
   */
  #tellProfiles<P extends Profile | undefined>(login: string, profile?: P): P | undefined {
    const { profiles } = this.of(login);
    const xml = profiles.map((one) => el('profile', profileXml(one)));
    this.#push(login, 'RoutingProfilesChanged', { profiles: profiles.map(profileJson) }, xml);
    return profile;
  }

  /** Newer servers push JSON, older ones XML. */
  #push(login: string, change: string, json: object, xml: (SOAPObject | undefined)[]): void {
    // The question is whether 8.1 ranks above the server's version, so this first branch is the
    // older one. The event names differ in their first letter too: "on" for XML, "On" for JSON.
    if (ranksAbove('8.1', this.#services.api)) {
      this.#session?.pushEvent(login, 'routingManagement', `on${change}`, xml);
    } else this.#session?.pushTo(login, 'JebEvent', '', JSON.stringify({ eventName: `On${change}`, ...json }));
  }
}

/**
 * The cause stands both in the message and as a value of its own.
 */
function refusal(cause: string): Refusal {
  return new Refusal('ERROR_INVALID_OPERATION', `The routing service refuses : ${cause}`, 400, cause);
}

/**
 * A missing id matches no profile and is refused with 404, like an unknown one.
 */
function profileOf({ profiles }: UserRouting, wanted: string | undefined): Profile {
  const profile = profiles.find(({ id }) => id === wanted);
  if (!profile) throw new Refusal('ERROR_UNKNOWN_PROFILE', `There is no profile ${wanted}`, 404);
  return profile;
}

/** The route with its places as before. Those that are wanted are selected, and take over the wanted numbers. */
function chosen(route: Route, wanted: Route | undefined): Route {
  // Without wanted places the same object comes back, not a copy, so a profile may share its route
  // with the one in force.
  if (!wanted?.destination.length) return route;
  // Empty texts go first; otherwise an empty number would wipe out the known one in the merge
  // below.
  const places = wanted.destination.map((place) => filled(place));
  const isNew = ({ type }: Destination) => !route.destination.some((known) => known.type === type);
  const known = route.destination.map((place) => {
    // Places match by type alone, and later spreads win. If OFFICE with 5001 is selected and
    // MOBILE is wanted as selected, OFFICE keeps 5001 but loses its selection. Should OFFICE be
    // wanted with an empty number, it keeps 5001 as well.
    return { ...place, selected: false, ...places.find(({ type }) => type === place.type) };
  });
  // Known places keep their order and new types follow. Fields of the wanted route itself, such as
  // forwardType, replace the old ones.
  return { ...route, ...filled(wanted), destination: [...known, ...places.filter(isNew)] };
}

/** What a profile is to hold: the presentation route in force, unless another is asked for. */
function routesOf({ presentation, forward }: UserRouting, asked: Asked): Omit<Profile, 'id'> {
  // With no forward route asked for, the profile holds none, rather than a copy of the one in
  // force.
  const [toForward] = asked.forwardRoute ?? [];
  return {
    presentationRoute: [chosen(presentation, asked.presentationRoute?.[0])],
    forwardRoute: toForward && [chosen(forward, toForward)],
    currentDeviceId: asked.currentDeviceId,
  };
}

/** The record without its empty texts, which XML has for what is missing. */
function filled<T extends object>(record: T): T {
  // Only the top level is filtered, and false and 0 stay: "selected: false" must survive the
  // merge.
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== '' && value !== undefined)) as T;
}

// The routing as the services write it

type Routes = Partial<Pick<RoutingState, 'presentationRoute' | 'forwardRoute' | 'overflowRoute' | 'currentDeviceId'>>;

/**
 * JSON has its own names: login becomes loginName, name becomes lastName, and routes and
 * destinations are plural. Absent routes stay undefined, which JSON.stringify leaves out.
 */
function routesJson({ presentationRoute, forwardRoute, overflowRoute, currentDeviceId }: Routes): object {
  const person = ({ login: loginName, name: lastName, ...rest }: UserInformation) => ({ loginName, lastName, ...rest });
  const place = ({ information, ...rest }: Destination) => ({
    ...rest,
    information: information && person(information),
  });
  const route = ({ destination, ...rest }: Route) => ({ ...rest, destinations: destination.map(place) });
  return {
    currentDeviceId,
    presentationRoutes: presentationRoute?.map(route),
    forwardRoutes: forwardRoute?.map(route),
    overflowRoutes: overflowRoute?.map(route),
  };
}

const summaryJson = ({ defaultp: defaultProfile, ...rest }: ProfileSummary) => ({ ...rest, defaultProfile });

/**
 * What is left of the profile after its routes are taken out is the summary with its rights.
 */
function profileJson({ presentationRoute, forwardRoute, currentDeviceId, ...profile }: Profile): object {
  return { ...summaryJson(profile), ...routesJson({ presentationRoute, forwardRoute, currentDeviceId }) };
}

function stateJson({ appliedProfile, activableProfile, ...routes }: RoutingState): object {
  const activableProfiles = activableProfile.map(summaryJson);
  return { appliedProfile: appliedProfile && summaryJson(appliedProfile), activableProfiles, ...routesJson(routes) };
}

/** The older service escapes names twice. */
function routesXml({ presentationRoute = [], forwardRoute = [], overflowRoute = [], currentDeviceId }: Routes) {
  // The name is escaped here before "el" gets it, so an ampersand arrives there as &amp; already.
  const place = ({ information, ...rest }: Destination) =>
    el('destination', [
      ...Object.entries(rest).map(([name, value]) => el(name, value)),
      information && el('information', { ...information, name: encodeXml(information.name) }),
    ]);
  // Of the route's own fields only overflowType is written; a forwardType does not appear in the
  // XML.
  const route = (name: string) => (one: Route) =>
    el(name, [given('overflowType', one.overflowType), ...one.destination.map(place)]);
  return [
    given('currentDeviceId', currentDeviceId),
    ...presentationRoute.map(route('presentationRoute')),
    ...forwardRoute.map(route('forwardRoute')),
    ...overflowRoute.map(route('overflowRoute')),
  ];
}

/**
 * The record's defaultp is called "default" here, and the rights follow under their own names.
 */
const summaryXml = ({ id, name, defaultp, ...rights }: ProfileSummary) =>
  Object.entries({ id, name: encodeXml(name), default: defaultp, ...rights }).map(([member, value]) =>
    el(member, value),
  );

function profileXml({ presentationRoute, forwardRoute, currentDeviceId, ...profile }: Profile) {
  return [...summaryXml(profile), ...routesXml({ presentationRoute, forwardRoute, currentDeviceId })];
}

function stateXml({ appliedProfile, activableProfile, ...routes }: RoutingState) {
  return [
    appliedProfile && el('appliedProfile', summaryXml(appliedProfile)),
    ...activableProfile.map((profile) => el('activableProfile', summaryXml(profile))),
    ...routesXml(routes),
  ];
}

/** The routing over SOAP and REST. */
export function serveRouting(services: WebServices, routing = new Routing(services)): void {
  const soap = (action: string, answer: (login: string) => XmlContent) =>
    services.soap('ZukRoutingManagement', action, ({ login }) => answer(login));
  soap('getRoutingState', (login) => stateXml(routing.stateOf(login)));
  soap('getProfiles', (login) => routing.of(login).profiles.map((profile) => el('profile', profileXml(profile))));
  soap('getCapabilities', () => CAPABILITIES);
  for (const action of ACTIONS) {
    services.soap('ZukRoutingManagement', action, ({ login, body }) => {
      // These two are read apart from the routes and spread after them, so their values win.
      const texts = Object.fromEntries(['profileName', 'requestId'].map((name) => [name, text(name)(body)]));
      const asked = { ...soapRouting.state(body), ...texts, profileIds: list('profileId', textOf)(body) };
      const answer = routing.act(login, action, asked);
      // A refusal or an empty result goes on as it is; only a profile needs to be written as XML.
      return answer instanceof Refusal || !answer ? answer : profileXml(answer);
    });
  }

  const rest = (method: string, path: string, answer: (login: string, id: string) => unknown) =>
    services.rest(method, `/1.0/routing${path}`, ({ login, id }: RestQuestion) => answer(login, id));
  const restAction = (method: string, path: string, action: string) =>
    services.rest(method, `/1.0/routing${path}`, ({ login, id, json, request }: RestQuestion) => {
      // A requestId in the body wins over the one in the query.
      const texts = {
        requestId: new URLSearchParams(request.query).get('requestId') ?? undefined,
        ...(json as object),
      };
      // The id from the path is spread last, so a body cannot name another profile.
      const answer = routing.act(login, action, { ...texts, ...jsonRouting.state(json ?? {}), profileIds: [id] });
      // Null stands for success without content, as most changes only push their result.
      return answer instanceof Refusal ? answer : answer ? profileJson(answer) : null;
    });
  rest('GET', '', () => CAPABILITIES);
  rest('GET', '/state', (login) => stateJson(routing.stateOf(login)));
  rest('GET', '/profiles', (login) => ({ profiles: routing.of(login).profiles.map(profileJson) }));
  rest('GET', '/personalComputerMode', () => ({ mode: routing.computer.mode }));
  rest('POST', '/sipNomadicNumber', () => ({ number: routing.computer.number }));
  restAction('POST', '', 'setRoutes');
  restAction('POST', '/overflowroute', 'setOverflowRoutes');
  restAction('DELETE', '/overflowroute', 'cancelOverflowRoutes');
  // The same method means different things by path: PUT creates a profile here, but with an id it
  // applies one, while POST with an id changes it.
  restAction('PUT', '/profiles', 'createProfile');
  restAction('DELETE', '/profiles', 'deleteAllProfiles');
  restAction('GET', '/profiles/*', 'getProfile');
  restAction('POST', '/profiles/*', 'setProfile');
  restAction('PUT', '/profiles/*', 'applyProfileRoutes');
  restAction('DELETE', '/profiles/*', 'deleteProfiles');
}
