/*
 * Turns routing records into plain ones ready for JSON, by composing small readers that each fetch
 * one member. One destination reader serves the presentation, forward and overflow routes, and the
 * three route readers are shared where needed by the two serializers at the end. Flags are read so
 * that false survives, while texts read with `filled` are left out when empty.
 */
import { each, filled, inside, type JsonReader, jsonRecord, member } from '../../infrastructure/formats/jsonReader';
import type {
  Destination,
  Profile,
  ProfileSummary,
  PyxRouting,
  Route,
  RoutingState,
  UserInformation,
} from '../../infrastructure/records/routing';

/*
 * Routing states and profiles as the host and the other managers get them, member by member in this order. A route
 * without destinations isn't told, and neither is a missing or empty list of routes.
 */

type Told<T extends { presentationRoute: Route[] }> = Omit<T, 'presentationRoute'> & { presentationRoute?: Route[] };
/**
 * The presentation routes are required in the record but optional here, because an empty list is
 * left out.
 */
export type ProfileJson = Told<Profile>;
export type RoutingStateJson = Told<RoutingState>;

const destination = each(
  'destination',
  jsonRecord<Destination>({
    type: member('type'),
    deviceId: filled('deviceId'),
    number: filled('number'),
    acceptable: member('acceptable'),
    selected: member('selected'),
    dialableNumber: filled('dialableNumber'),
    information: inside(
      'information',
      jsonRecord<UserInformation>({
        phoneNumber: filled('phoneNumber'),
        login: filled('login'),
        name: filled('name'),
        firstName: filled('firstName'),
        email: filled('email'),
      }),
    ),
  }),
);

/**
 * A missing list and an empty one both give false.
 */
const hasEntries = (list: string, source: unknown) => !!member<unknown[] | undefined>(list)(source)?.length;

/**
 * Builds a reader for a list of routes, with a check at two levels. An empty list gives undefined,
 * so the member disappears; a list whose routes all lack destinations still passes the outer check
 * and gives [].
 */
function routes(list: string, read: JsonReader<Route | undefined>): JsonReader<Route[] | undefined> {
  const readAll = each(list, (route) => (hasEntries('destination', route) ? read(route) : undefined));
  return (source) => (hasEntries(list, source) ? readAll(source) : undefined);
}

const presentationRoute = routes('presentationRoute', jsonRecord<Route>({ destination }));
const forwardRoute = routes('forwardRoute', jsonRecord<Route>({ destination, forwardType: filled('forwardType') }));
const overflowRoute = routes(
  'overflowRoute',
  jsonRecord<Route>({
    // An overflow route always gets a type: an empty or missing one is told as BUSY_NO_ANSWER,
    // while a filled one is kept.
    overflowType: (route) => filled<string>('overflowType')(route) ?? 'BUSY_NO_ANSWER',
    destination,
  }),
);

const summary = jsonRecord<ProfileSummary>({ id: member('id'), name: member('name'), defaultp: member('defaultp') });

/**
 * Shared by profiles and states, and spread in last, so these three members end both records. A
 * dual ring that is off is told as false, not left out.
 */
const pyxRouting = {
  dualRingManageable: member<PyxRouting['dualRingManageable']>('dualRingManageable'),
  dualRing: member<PyxRouting['dualRing']>('dualRing'),
  callFromMobile: member<PyxRouting['callFromMobile']>('callFromMobile'),
};

/**
 * The order of these entries is the order in the JSON, so moving one changes what the host gets.
 */
export const serializeRoutingProfile = jsonRecord<ProfileJson>({
  id: member('id'),
  name: filled('name'),
  defaultp: member('defaultp'),
  activable: member('activable'),
  removable: member('removable'),
  renameable: member('renameable'),
  updatable: member('updatable'),
  presentationRoute,
  forwardRoute,
  currentDeviceId: filled('currentDeviceId'),
  ...pyxRouting,
});

/**
 * Members without an entry here, such as advancedRoute, don't reach the result. The applied and
 * activable profiles are cut down to id, name and defaultp.
 */
export const serializeRoutingState = jsonRecord<RoutingStateJson>({
  appliedProfile: inside('appliedProfile', summary),
  activableProfile: each('activableProfile', summary),
  currentDeviceId: filled('currentDeviceId'),
  presentationRoute,
  forwardRoute,
  overflowRoute,
  ...pyxRouting,
});
