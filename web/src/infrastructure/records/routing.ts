import { isRecord } from '../data';
import { each, filled, inside, jsonRecord, member } from '../formats/jsonReader';
import { unlessEmpty } from '../formats/reader';
import * as unprefixed from '../formats/xmlReader';
import { asWritten, record, type XmlReader } from '../formats/xmlReader';
import { decodeXml } from '../formats/xmlWriter';
import type { Done, ServiceError } from '../outcome';

/**
 * Where the user's calls ring and where they go next. The records that come from XML have all members but those said to
 * be missing there; the ones from JSON have what the server gives.
 */
export interface RoutingState extends PyxRouting {
  appliedProfile?: ProfileSummary;
  activableProfile: ProfileSummary[];
  currentDeviceId?: string;
  presentationRoute: Route[];
  forwardRoute?: Route[];
  overflowRoute?: Route[];
  /** The descriptions of the advanced routes. */
  advancedRoute?: string[];
}

/** What the server doesn't tell of users whose phone is on a PYX call server: the routing manager adds it. */
export interface PyxRouting {
  /** The user may choose whether his mobile rings too. */
  dualRingManageable?: boolean;
  dualRing?: boolean;
  callFromMobile?: boolean;
}

export interface ProfileSummary {
  id: string;
  name?: string;
  /** This profile is the user's default one. */
  defaultp?: boolean;
}

/** Routes kept under a name, to be applied later. */
export interface Profile extends ProfileSummary, PyxRouting {
  activable?: boolean;
  removable?: boolean;
  renameable?: boolean;
  updatable?: boolean;
  /** The device that the profile makes the current one. */
  currentDeviceId?: string;
  presentationRoute: Route[];
  forwardRoute?: Route[];
}

export interface Route {
  destination: Destination[];
  /** When a forward route applies. Missing in XML. */
  forwardType?: string;
  /** When an overflow route applies. */
  overflowType?: string;
}

export interface Destination {
  type: string;
  deviceId?: string;
  number?: string;
  acceptable?: boolean;
  selected?: boolean;
  /** The number as the server gave it, once `number` holds its canonical form. */
  dialableNumber?: string;
  /** The person whose number it is. */
  information?: UserInformation;
}

export interface UserInformation {
  phoneNumber?: string;
  login?: string;
  name?: string;
  firstName?: string;
  email?: string;
}

/** What the server offers the user. */
export interface RoutingCapabilities {
  presentationRoute?: boolean;
  forwardRoute?: boolean;
  overflowRoute?: boolean;
  currentDevice?: boolean;
  manageProfile?: boolean;
  applyProfileRoutes?: boolean;
  /** How many profiles the user may have. A text in XML. */
  maxProfiles?: number | string;
}

export type CapabilitiesCallback = (
  presentationRoute?: boolean,
  forwardRoute?: boolean,
  overflowRoute?: boolean,
  currentDevice?: boolean,
  manageProfile?: boolean,
  applyProfileRoutes?: boolean,
  maxProfiles?: number | string,
  error?: ServiceError,
) => void;

export function handOverCapabilities(callback?: CapabilitiesCallback): Done<RoutingCapabilities> {
  return (outcome) => {
    const offered = outcome.ok ? outcome.value : {};
    callback?.(
      offered.presentationRoute,
      offered.forwardRoute,
      offered.overflowRoute,
      offered.currentDevice,
      offered.manageProfile,
      offered.applyProfileRoutes,
      offered.maxProfiles,
      outcome.ok ? undefined : outcome.error,
    );
  };
}

/** The destinations that a caller's route really has. */
export function destinationsOf(route: Route | undefined): Destination[] {
  return route?.destination?.filter(isRecord) ?? [];
}

function xmlReaders({ text, flag, first, list, optional }: typeof asWritten, decode = (name: string) => name) {
  const named =
    (read: XmlReader<string>): XmlReader<string> =>
    (scope) =>
      decode(read(scope));
  const destination = record<Destination>({
    type: text('type'),
    deviceId: text('deviceId'),
    number: text('number'),
    acceptable: flag('acceptable'),
    selected: flag('selected'),
    information: optional(
      'information',
      record<UserInformation>({
        phoneNumber: text('phoneNumber'),
        login: text('login'),
        name: named(text('name')),
        firstName: text('firstName'),
        email: text('email'),
      }),
    ),
  });
  const destinations = list('destination', destination);
  const route = record<Route>({ destination: destinations });
  const summary = record<ProfileSummary>({ id: text('id'), name: named(text('name')), defaultp: flag('default') });
  const routes = {
    currentDeviceId: text('currentDeviceId'),
    presentationRoute: list('presentationRoute', route),
    forwardRoute: list('forwardRoute', route),
  };
  return {
    profile: record<Profile>({
      id: text('id'),
      // The people inside the routes have names too.
      name: named(first('name')),
      defaultp: flag('default'),
      activable: flag('activable'),
      removable: flag('removable'),
      renameable: flag('renameable'),
      updatable: flag('updatable'),
      ...routes,
    }),
    state: record<RoutingState>({
      appliedProfile: optional('appliedProfile', summary),
      activableProfile: list('activableProfile', summary),
      ...routes,
      overflowRoute: list(
        'overflowRoute',
        record<Route>({ overflowType: text('overflowType'), destination: destinations }),
      ),
      advancedRoute: list('advancedRoute', text('description')),
    }),
  };
}

/** The readers of a profile and of a routing state in the web service's answers. Their names are escaped twice. */
export const soapRouting = xmlReaders(unprefixed, decodeXml);
/** The readers of a profile and of a routing state in pushed events that come as XML. */
export const pushedRouting = xmlReaders(asWritten);

const destinations = each(
  'destinations',
  jsonRecord<Destination>({
    type: member('type'),
    deviceId: filled('deviceId'),
    number: filled('number'),
    acceptable: member('acceptable'),
    selected: member('selected'),
    information: inside(
      'information',
      jsonRecord<UserInformation>({
        phoneNumber: filled('phoneNumber'),
        login: filled('loginName'),
        name: filled('lastName'),
        firstName: filled('firstName'),
        email: filled('email'),
      }),
    ),
  }),
);
const summary = jsonRecord<ProfileSummary>({
  id: member('id'),
  name: member('name'),
  defaultp: member('defaultProfile'),
});
const routes = {
  currentDeviceId: filled<string>('currentDeviceId'),
  presentationRoute: each('presentationRoutes', jsonRecord<Route>({ destination: destinations })),
  forwardRoute: unlessEmpty(
    each('forwardRoutes', jsonRecord<Route>({ forwardType: filled('forwardType'), destination: destinations })),
  ),
};

/** The readers of a profile and of a routing state in JSON, in answers and in pushed events. */
export const jsonRouting = {
  profile: jsonRecord<Profile>({
    id: member('id'),
    name: filled('name'),
    defaultp: member('defaultProfile'),
    activable: member('activable'),
    removable: member('removable'),
    renameable: member('renameable'),
    updatable: member('updatable'),
    ...routes,
  }),
  state: jsonRecord<RoutingState>({
    appliedProfile: inside('appliedProfile', summary),
    activableProfile: each('activableProfiles', summary),
    ...routes,
    overflowRoute: unlessEmpty(
      each('overflowRoutes', jsonRecord<Route>({ overflowType: member('overflowType'), destination: destinations })),
    ),
    advancedRoute: unlessEmpty(each('advancedRoutes', member<string | undefined>('description'))),
  }),
};
