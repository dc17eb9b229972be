/*
 * Turns each routing operation into one REST request, or one per profile when several are deleted.
 * A method makes the path and, where needed, the body, and hands them to `call` with a reader for
 * the answer, a wrapper around the callback and the names for the log. Operations that read a
 * result wrap the callback with `resultFirst`, while those that only change something mostly use
 * `errorFirst`. The functions at the end bring routes into the shape that is sent. The class keeps
 * no state, and the user's name serves only the log lines.
 */
import { each, type JsonReader, member } from '../formats/jsonReader';
import { nothing } from '../formats/reader';
import { operations } from '../operation';
import { type Answered, errorFirst, type Finished, resultFirst } from '../outcome';
import {
  type CapabilitiesCallback,
  type Destination,
  destinationsOf,
  handOverCapabilities,
  jsonRouting,
  type Profile,
  type Route,
  type RoutingState,
} from '../records/routing';
import { address, RestClient, type RestLog, shown } from './restClient';

/** Reads and changes where the user's calls go, on the servers that offer it over REST. */
@operations
export class ZUKRestRouting extends RestClient {
  getProfile(profileId: string, callback?: Answered<Profile>): void {
    const log = shown('onProfile', `getProfile By Rest of user ${this.#user} of profile ${profileId}`);
    // `needed` turns an answer without a profile into a failure, so a successful result holds one.
    this.call('GET', address`/profiles/${profileId}`, needed(jsonRouting.profile), resultFirst(callback), { log });
  }

  getProfiles(callback?: Answered<Profile[]>): void {
    const log = shown('onRoutingProfiles', `getProfiles by Rest of user ${this.#user}`);
    this.call('GET', '/profiles', each('profiles', jsonRouting.profile), resultFirst(callback), { log });
  }

  createProfile(
    name: string,
    presentationRoute: Route | undefined,
    forwardRoute: Route | undefined,
    currentDeviceId: string | undefined,
    callback?: Answered<Profile>,
  ): void {
    const log = shown('onCreateProfile', `createProfile By Rest name ${name} of user ${this.#user}`);
    const body = { profileName: name, ...routesToSend(presentationRoute, forwardRoute), currentDeviceId };
    // The reader isn't wrapped in `needed` as in `getProfile`, so an answer without a profile
    // isn't made a failure here.
    this.call('PUT', '/profiles?details=true', jsonRouting.profile, resultFirst(callback), { body, log });
  }

  setProfile(
    profileId: string,
    name: string | undefined,
    presentationRoute: Route | undefined,
    forwardRoute: Route | undefined,
    currentDeviceId: string | undefined,
    callback?: Answered<Profile>,
  ): void {
    const log = shown('onSetProfile', `setProfile By Rest id ${profileId} of user ${this.#user}`);
    // A route that isn't given still goes out, as an empty list: with only a forward route the
    // body holds `presentationRoutes: []`. So leaving a route out is not the same as not
    // mentioning it to the server.
    const body = { profileName: name, ...routesToSend(presentationRoute, forwardRoute), currentDeviceId };
    const path = address`/profiles/${profileId}?details=true`;
    this.call('POST', path, jsonRouting.profile, resultFirst(callback), { body, log });
  }

  /** Calls back once for each profile. */
  deleteProfiles(profileIds: readonly string[], callback?: Finished): void {
    const log = told('onDeleteProfiles', `deleteProfiles By Rest of user ${this.#user}`);
    // All addresses are made before the first request leaves: one that can't be made stops them all.
    for (const [index, path] of profileIds.map((id) => address`/profiles/${id}`).entries()) {
      // Only the first request carries the log line; for two ids the second gets an empty
      // `request` list but keeps the names for success and failure. With no ids the loop doesn't
      // run, so nothing is sent and the callback never comes.
      this.call('DELETE', path, nothing, errorFirst(callback), { log: index ? { ...log, request: [] } : log });
    }
  }

  deleteAllProfiles(callback?: Finished): void {
    const log = told('onDeleteAllProfiles', `deleteAllProfiles By Rest of user ${this.#user}`);
    // A single request covers all profiles, so the callback isn't repeated per profile as in
    // `deleteProfiles`.
    this.call('DELETE', '/profiles', nothing, errorFirst(callback), { log });
  }

  /** Makes the profile's routes the ones in force. */
  applyProfileRoutes(
    profileId: string,
    requestId: string | undefined,
    callback?: Finished,
    otherNumber?: string,
  ): void {
    const request = [`applyProfileRoutes By Rest of user ${this.#user} of profile ${profileId}`];
    // An empty `otherNumber` becomes undefined, which JSON leaves out, so the server doesn't see
    // an empty number.
    this.call('PUT', address`/profiles/${profileId}`, nothing, errorFirst(callback), {
      body: { requestId, otherNumber: otherNumber || undefined },
      log: { request, failure: 'onApplyProfileErrorCb' },
    });
  }

  getRoutingState(callback?: Answered<RoutingState>): void {
    const log = shown('onRoutingState', `getRoutingState By Rest of user ${this.#user}`);
    this.call('GET', '/state', needed(jsonRouting.state), resultFirst(callback), { log });
  }

  setRoutes(
    presentationRoute: Route | undefined,
    forwardRoute: Route | undefined,
    currentDeviceId: string | undefined,
    requestId: string | undefined,
    callback?: Finished,
    nomadicMode?: boolean,
  ): void {
    // Only a literal true adds the query. False and undefined both post to the bare address, so
    // the server can't tell them apart.
    this.call('POST', nomadicMode === true ? '?sipNomadic=true' : '', nothing, errorFirst(callback), {
      body: { ...routesToSend(presentationRoute, forwardRoute), currentDeviceId, requestId },
      log: { request: [`setRoutes By Rest of user ${this.#user}`], failure: 'onSetRoutesErrorCb' },
    });
  }

  setOverflowRoutes(overflowRoute: Route, requestId: string | undefined, callback?: Finished): void {
    const log = told('onSetOverflowRoutes', `setOverflowRoutes By Rest of user ${this.#user}`);
    const { overflowType } = overflowRoute;
    // Destinations of type 'UNKNOWN' are kept here, whereas `setRoutes` filters them out through
    // `known`.
    const body = { overflowRoutes: [{ overflowType, destinations: some(destinationsOf(overflowRoute)) }], requestId };
    this.call('POST', '/overflowroute', nothing, errorFirst(callback), { body, log });
  }

  cancelOverflowRoutes(requestId: string | undefined, callback?: Finished): void {
    const log = told('onCancelOverflowRoutes', `cancelOverflowRoutes By Rest of user ${this.#user}`);
    // This DELETE has no body, so the request id travels in the query. An empty id counts as none
    // and leaves the plain path.
    const path = requestId ? address`/overflowroute?requestId=${requestId}` : '/overflowroute';
    this.call('DELETE', path, nothing, errorFirst(callback), { log });
  }

  getCapabilities(callback?: CapabilitiesCallback): void {
    const request = [`getCapabilities by Rest of user ${this.#user}`];
    const log = {
      request,
      success: 'onGetCapabilitiesResult',
      answer: 'capabilities',
      failure: 'onGetCapabilitiesErrorCb',
    };
    // An answer of null or undefined becomes an empty object, so an empty answer is handed over as
    // capabilities with nothing in them.
    this.call('GET', '', (data) => data ?? {}, handOverCapabilities(callback), { log });
  }

  /** Whether the user's calls may ring at a softphone: "NOMADIC_SIP" says yes. */
  getPersonalComputerMode(callback?: Answered<string>): void {
    const log = told('onGetPersonalComputerMode', `getPersonalComputerMode By Rest of user ${this.#user}`);
    this.call('GET', '/personalComputerMode', member<string>('mode'), resultFirst(callback), { log });
  }

  /** The number of the device whose settings the softphone takes. */
  getSipNomadicNumber(callback?: Answered<string>): void {
    const request = [`getSipNomadicNumber By Rest of user ${this.#user}`];
    // Written out because these names end in 'Cb' alone, while `told` would make 'SuccessCb' of
    // the first.
    const log = { request, success: 'onGetSipNomadicNumberCb', failure: 'onGetSipNomadicNumberErrorCb' };
    // A POST although it only reads; it sends no body.
    this.call('POST', '/sipNomadicNumber', member<string>('number'), resultFirst(callback), { log });
  }

  /**
   * Undefined while there is no core; the requests still go out, since the name appears only in
   * the log.
   */
  get #user(): string | undefined {
    return this.core?.getUser();
  }
}

/** An answer without the record is a failure: whoever asks can't go on without it. */
function needed<T>(read: JsonReader<T | undefined>): JsonReader<T> {
  // The check is for any falsy value, so this suits readers of objects or lists, not those for
  // which 0 or '' is a valid result.
  return (data) => {
    const found = read(data);
    if (!found) throw new Error('The answer is empty');
    return found;
  };
}

/**
 * Derives both names from one: 'onDeleteProfiles' gives 'onDeleteProfilesSuccessCb' and
 * 'onDeleteProfilesErrorCb'.
 */
function told(name: string, request: string): RestLog {
  return { request: [request], success: `${name}SuccessCb`, failure: `${name}ErrorCb` };
}

/** The service takes lists, of which callers fill one place. */
function routesToSend(presentationRoute: Route | undefined, forwardRoute: Route | undefined) {
  // A missing route gives an empty list, but a route without usable destinations still fills its
  // place. A forward route with no type and a single 'UNKNOWN' destination goes out as
  // `forwardRoutes: [{}]`, since JSON drops undefined members.
  return {
    presentationRoutes: presentationRoute ? [{ destinations: known(presentationRoute) }] : [],
    forwardRoutes: forwardRoute
      ? [{ forwardType: forwardRoute.forwardType || undefined, destinations: known(forwardRoute) }]
      : [],
  };
}

/** The destinations but the unknown ones; nothing when none is left. */
function known(route: Route): Destination[] | undefined {
  // Filtering comes before `some`, so a route that holds nothing but unknown destinations ends as
  // undefined, not as an empty list.
  return some(destinationsOf(route).filter(({ type }) => type !== 'UNKNOWN'));
}

/**
 * JSON leaves out a member that is undefined but would send an empty list as `[]`.
 */
function some(destinations: Destination[]): Destination[] | undefined {
  return destinations.length ? destinations : undefined;
}
