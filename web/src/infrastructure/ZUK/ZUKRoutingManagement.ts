/*
 * Builds the SOAP requests that read and change a user's routes and routing profiles, and hands
 * the answers to callbacks. An operation that sends something puts together its content, in which
 * undefined entries stand for elements left out, and passes it with a reader to one private method
 * that logs and sends it. Routes go through the helpers at the end, from route to destinations to
 * the person meant. No routes are kept here; the keys given as changes tell the base class which
 * requests touch the same thing.
 */
import { nothing } from '../formats/reader';
import { flag, list, record, text, type XmlReader } from '../formats/xmlReader';
import { el, given, type SOAPObject } from '../formats/xmlWriter';
import { type Answered, type Done, errorFirst, type Finished, resultFirst, type ServiceError } from '../outcome';
import {
  type CapabilitiesCallback,
  type Destination,
  destinationsOf,
  handOverCapabilities,
  type Profile,
  type Route,
  type RoutingCapabilities,
  type RoutingState,
  soapRouting,
  type UserInformation,
} from '../records/routing';
import { type ActionOptions, SoapClient } from './soapClient';
import { XAB } from './XAB';

/**
 * maxProfiles stays a text, while the others are read as flags.
 */
const readCapabilities = record<RoutingCapabilities>({
  presentationRoute: flag('presentationRoute'),
  forwardRoute: flag('forwardRoute'),
  overflowRoute: flag('overflowRoute'),
  currentDevice: flag('currentDevice'),
  manageProfile: flag('manageProfile'),
  applyProfileRoutes: flag('applyProfileRoutes'),
  maxProfiles: text('maxProfiles'),
});

/** Reads and changes where the user's calls go, on the servers that offer it over SOAP. */
export class ZUKRoutingManagement extends SoapClient {
  /**
   * Setting and cancelling the overflow routes share one key, since each replaces what the other
   * did. Applying a profile names the same three keys that setRoutes takes from its elements, so
   * the two count as touching the same things.
   */
  constructor() {
    super({
      name: 'ZukRoutingManagement',
      namespace: '/ruv/ns/2011/10/03/zuk/routingManagementServiceSchema',
      loginName: true,
      errorTexts: ['cause', 'destinationType'],
      // Sent twice, these would make a second profile, or delete those made meanwhile.
      once: ['createProfile', 'deleteAllProfiles'],
      changes: {
        applyProfileRoutes: { currentDeviceId: true, presentationRoute: true, forwardRoute: true },
        setOverflowRoutes: 'overflow routes',
        cancelOverflowRoutes: 'overflow routes',
      },
    });
  }

  /**
   * A failure gives an empty list first and the error second, so a host that only looks at the
   * list can still go through it. The request id is taken but not sent.
   */
  getProfiles(cb?: (profiles: Profile[], error?: ServiceError) => void, _requestId?: string): void {
    this.#ask('getProfiles', [], list('profile', soapRouting.profile), (outcome) =>
      outcome.ok ? cb?.(outcome.value) : cb?.([], outcome.error),
    );
  }

  getProfile(profileId: string, cb?: Answered<Profile>): void {
    this.#ask(
      'getProfile',
      [el('profileId', profileId)],
      soapRouting.profile,
      resultFirst(cb),
      ` of profile ${profileId}`,
    );
  }

  createProfile(
    name: string | undefined,
    presentationRoute: Route | undefined,
    forwardRoute: Route | undefined,
    outDeviceId: string | undefined,
    cb?: Answered<Profile>,
  ): void {
    const content = [el('profileName', name), ...deviceAndRoutes(outDeviceId, presentationRoute, forwardRoute)];
    this.#ask('createProfile', content, soapRouting.profile, resultFirst(cb), ` name ${name}`);
  }

  setProfile(
    id: string,
    name: string | undefined,
    presentationRoute: Route | undefined,
    forwardRoute: Route | undefined,
    outDeviceId: string | undefined,
    cb?: Answered<Profile>,
  ): void {
    // A name that is undefined or empty is left out by `given`, so the request doesn't carry one.
    const content = [
      el('profileId', id),
      given('profileName', name),
      ...deviceAndRoutes(outDeviceId, presentationRoute, forwardRoute),
    ];
    // The key holds the id, so that changes to profiles 1 and 2 don't count as changes to the same
    // thing.
    const options = { changes: `routing profile ${id}` };
    this.#ask('setProfile', content, soapRouting.profile, resultFirst(cb), ` of profile ${id}`, options);
  }

  deleteProfiles(profileIds: readonly string[], cb?: Finished): void {
    // Each id gets an element of its own; an empty list still makes a request, one without ids.
    const content = profileIds.map((id) => el('profileId', id));
    this.#ask('deleteProfiles', content, nothing, errorFirst(cb));
  }

  deleteAllProfiles(cb?: Finished, _requestId?: string): void {
    this.#ask('deleteAllProfiles', [], nothing, errorFirst(cb));
  }

  /** Makes the profile's routes the ones in force. */
  applyProfileRoutes(profileId: string, requestId: string | undefined, cb?: Finished): void {
    const content = [el('profileId', profileId), given('requestId', requestId)];
    this.#ask('applyProfileRoutes', content, nothing, errorFirst(cb), ` of profile ${profileId}`);
  }

  getRoutingState(cb?: Answered<RoutingState>, _requestId?: string): void {
    this.#ask('getRoutingState', [], soapRouting.state, resultFirst(cb));
  }

  setRoutes(
    presentationRoute: Route | undefined,
    forwardRoute: Route | undefined,
    currentDeviceId: string | undefined,
    requestId: string | undefined,
    cb?: Finished,
  ): void {
    const changed = deviceAndRoutes(currentDeviceId, presentationRoute, forwardRoute);
    // Only what is really sent counts as changed. With a forward route alone, deviceAndRoutes
    // gives two undefined entries and one element, and this becomes { forwardRoute: element }, so
    // the device and the presentation route stay out of it.
    const changes = Object.fromEntries(changed.flatMap((element) => (element ? [[element.name, element]] : [])));
    this.#ask('setRoutes', [...changed, given('requestId', requestId)], nothing, errorFirst(cb), '', { changes });
  }

  setOverflowRoutes(overflowRoute: Route | undefined, requestId: string | undefined, cb?: Finished): void {
    // A route without destinations leaves at most the request id in the request.
    const content = [routeToSend('overflowRoute', overflowRoute), given('requestId', requestId)];
    this.#ask('setOverflowRoutes', content, nothing, errorFirst(cb));
  }

  cancelOverflowRoutes(requestId: string | undefined, cb?: Finished): void {
    this.#ask('cancelOverflowRoutes', [given('requestId', requestId)], nothing, errorFirst(cb));
  }

  getCapabilities(cb?: CapabilitiesCallback): void {
    this.#ask('getCapabilities', [], readCapabilities, handOverCapabilities(cb));
  }

  /** Gives nothing, as the next operation does: only newer servers can tell, over REST. */
  getPersonalComputerMode(cb?: Answered<string>): void {
    // Called at once, before this method returns, and with neither a result nor an error.
    cb?.();
  }

  getSipNomadicNumber(cb?: Answered<string>): void {
    cb?.();
  }

  #ask<T>(
    action: string,
    content: (SOAPObject | undefined)[],
    read: XmlReader<T>,
    done: Done<T>,
    about = '',
    options?: ActionOptions,
  ): void {
    // The text in `about` goes to the log only; the request doesn't carry it.
    XAB.log(`${action} of user ${this.core?.getUser()}${about}`);
    this.call(action, content, read, done, options);
  }
}

function deviceAndRoutes(deviceId?: string, presentationRoute?: Route, forwardRoute?: Route) {
  return [
    given('currentDeviceId', deviceId),
    routeToSend('presentationRoute', presentationRoute),
    routeToSend('forwardRoute', forwardRoute),
  ];
}

/** A route without destinations isn't sent. */
function routeToSend(name: string, route: Route | undefined): SOAPObject | undefined {
  // No route at all ends as an empty list too, and so is treated the same way.
  const destinations = route ? destinationsOf(route).map(destinationToSend) : [];
  return destinations.length ? el(name, [given('overflowType', route?.overflowType), ...destinations]) : undefined;
}

function destinationToSend({ type, deviceId, number, acceptable, selected, information }: Destination): SOAPObject {
  return el('destination', [
    el('type', type),
    given('deviceId', deviceId),
    given('number', number),
    flagToSend('acceptable', acceptable),
    flagToSend('selected', selected),
    // A person is named where no number says who is meant.
    information && !number ? personToSend(information) : undefined,
  ]);
}

/**
 * Takes just these five fields, in this order, and skips those that are undefined or empty.
 */
function personToSend(person: UserInformation): SOAPObject {
  const names = ['phoneNumber', 'login', 'name', 'firstName', 'email'] as const;
  const texts = names.map((name) => given(name, person[name]));
  return el('information', texts);
}

/** Hosts give flags as texts too. */
function flagToSend(name: string, flag: boolean | string | undefined): SOAPObject | undefined {
  // true and 'true' are sent as true, 'false' and '0' as false; false, undefined and '' send no
  // element. The comparison is needed because the text 'false' isn't empty and so counts as true.
  return flag ? el(name, flag !== 'false' && flag !== '0') : undefined;
}
