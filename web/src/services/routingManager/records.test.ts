/*
 * Checks the routing logic that needs no running manager: how states and profiles are serialized,
 * when a wanted route counts as different from the known one, and how a presentation route is made
 * fit for the server. The comparisons build a fresh KnownRouting for each row, so no row depends
 * on another. Most routes are written as short texts, which a helper turns into records.
 */
import { expect, test } from 'vitest';
import type { Profile, Route, RoutingState } from '../../infrastructure/records/routing';
import { KnownRouting } from './knownRouting';
import { serializeRoutingProfile, serializeRoutingState } from './records';
import { updatePresentationRouteForPYX, updatePresentationRouteIfSelectedForwardRoute } from './routes';

// The key order is part of what is checked, since JSON.stringify writes keys in the order in which
// they were set. The members of the state below stand in another order on purpose of the
// comparison.
test('the host gets the members in their order, those that are set or those that say something', () => {
  // The empty deviceId has to vanish from the result, while both flags stay although they are
  // false.
  const destination = [
    { type: 'HOME', deviceId: '', number: '7', selected: false, acceptable: false, information: {} },
  ];
  const forwardRoute = [{ forwardType: 'BUSY', destination }];
  const state: RoutingState = {
    advancedRoute: ['x'],
    dualRing: false,
    overflowRoute: [{ overflowType: '', destination }],
    forwardRoute,
    presentationRoute: [{ destination: [] }],
    activableProfile: [{ id: '1', defaultp: false }],
  };
  const HOME = '{"type":"HOME","number":"7","acceptable":false,"selected":false,"information":{}}';
  // The presentation list has one route without destinations, so the list itself is told but comes
  // out as []. The empty overflowType becomes BUSY_NO_ANSWER, and advancedRoute has no reader, so
  // it is dropped.
  expect(JSON.stringify(serializeRoutingState(state))).toBe(
    `{"activableProfile":[{"id":"1","defaultp":false}],"presentationRoute":[],"forwardRoute":[{"destination":[${HOME}],"forwardType":"BUSY"}],"overflowRoute":[{"overflowType":"BUSY_NO_ANSWER","destination":[${HOME}]}],"dualRing":false}`,
  );
  // Here the list of presentation routes is itself empty, so the member is left out altogether
  // instead of being told as []. The empty name goes as well, while updatable stays as false.
  const profile: Profile = { updatable: false, currentDeviceId: 'd', name: '', id: '1', presentationRoute: [] };
  expect(JSON.stringify(serializeRoutingProfile(profile))).toBe('{"id":"1","updatable":false,"currentDeviceId":"d"}');
});

/** "HOME 7" is selected, "-HOME 7" isn't. */
function route(text: string, forwardType?: string): Route {
  // "OFFICE, -MOBILE 7" gives OFFICE, selected and with an undefined number, and MOBILE with
  // number 7, not selected. The separator is a comma and one space.
  const destination = text.split(', ').map((place) => {
    const [type = '', number] = place.replace('-', '').split(' ');
    return { type, number, selected: !place.startsWith('-') };
  });
  return { destination, forwardType };
}

// Only selected places count, and an OFFICE number doesn't: "OFFICE 1, -PC" equals "OFFICE 2,
// -HOME 7". A HOME number does count. Without a dual ring argument a change of MOBILE alone isn't
// new; with true, the mobile must already ring, and at the same number if one is given.
test.each<[given: string | undefined, current: string | undefined, dualRing: boolean | undefined, isNew: boolean]>([
  ['OFFICE', undefined, undefined, true],
  [undefined, 'OFFICE', undefined, false],
  ['OFFICE 1, -PC', 'OFFICE 2, -HOME 7', undefined, false],
  ['PC', 'OFFICE', undefined, true],
  ['-OFFICE, PC', 'OFFICE, PC', undefined, true],
  ['HOME 7', 'HOME 8', undefined, true],
  ['OTHER 7', '-OFFICE, OTHER 7', undefined, false],
  ['OFFICE, MOBILE', 'OFFICE, -MOBILE', undefined, false],
  ['OFFICE, -MOBILE 7', 'OFFICE, -MOBILE 7', true, true],
  ['OFFICE, MOBILE 7', 'OFFICE, MOBILE 7', true, false],
  ['OFFICE, MOBILE 8', 'OFFICE, MOBILE 7', true, true],
  ['OFFICE', 'OFFICE, MOBILE 7', true, false],
  ['OFFICE', 'OFFICE', true, true],
  ['OFFICE', 'OFFICE, MOBILE 7', false, true],
])('calls to %s in place of %s, dual ring %s: new is %s', (given, current, dualRing, isNew) => {
  const known = new KnownRouting();
  known.isDualRingManageable = true;
  // An undefined current text stands for no known route, which differs from a route without
  // selected places.
  known.currentState = { presentationRoute: current === undefined ? undefined : route(current) };
  const wanted = given === undefined ? undefined : route(given);
  expect(known.compareCurrentPresentationRoute(wanted, dualRing)).toBe(isNew);
});

// The forward type counts, so VOICEMAIL at once replaces VOICEMAIL on BUSY. Destinations are
// compared by number across types: NUMBER 7 equals USER 7, but not USER 8. Deselecting a forward
// in force is new, whereas two routes with nothing selected are equal.
test.each<[given: Route | undefined, current: Route | undefined, isNew: boolean]>([
  [route('VOICEMAIL'), undefined, true],
  [undefined, route('VOICEMAIL'), false],
  [route('VOICEMAIL'), route('VOICEMAIL', 'BUSY'), true],
  [route('-VOICEMAIL, -NUMBER'), route('-VOICEMAIL'), false],
  [route('-VOICEMAIL'), route('VOICEMAIL'), true],
  [route('NUMBER 7'), route('-NUMBER, USER 7'), false],
  [route('NUMBER 7'), route('USER 8'), true],
  [route('-NUMBER 7'), route('USER 7'), true],
])('a forward to %j in place of %j: new is %s', (given, current, isNew) => {
  const known = new KnownRouting();
  known.currentState = { forwardRoute: current };
  expect(known.compareCurrentForwardRoute(given)).toBe(isNew);
});

// With a selected forward, a presentation route that rings nowhere is left out. Without one the
// same object comes back, which toBe checks by identity.
test('a route is fit for the server', () => {
  const nowhere = route('-OFFICE');
  expect(updatePresentationRouteIfSelectedForwardRoute(nowhere, route('NUMBER 7'))).toBeUndefined();
  expect(updatePresentationRouteIfSelectedForwardRoute(nowhere, {} as Route)).toBe(nowhere);
  // A selected PC drops OFFICE and HOME. Both PC entries end up selected, even "-PC 4", while
  // MOBILE stays with its own flag.
  const computer = updatePresentationRouteForPYX(route('OFFICE, PC 1, -MOBILE 2, HOME 3, -PC 4'));
  expect(computer?.destination.map(({ type, selected }) => [type, selected])).toEqual([
    ['PC', true],
    ['MOBILE', false],
    ['PC', true],
  ]);
  expect(updatePresentationRouteForPYX(nowhere)).toBe(nowhere);
});
