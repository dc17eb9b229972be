/*
 * Runs a signed-in PYX user against a simulated company server and checks how his calls move to
 * his computer's softphone and back to the desk phone. Each test calls `start`, issues a route
 * change inside `told`, and compares the events that the host then hears, in order. A move needs
 * two steps: the request, then `register`, which plays the softphone's successful registration;
 * until then the routes stay as they are. The count of softphone stops is checked beside the
 * events, since a stop at the wrong moment would cut off calls without any event telling so.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../../../../dev/server/webServices';
import { logIn } from '../../../../dev/testing/middleware';
import { place, pyxCompany, startRouting } from '../../../../dev/testing/routing';

const FRONT_END = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
const DEVICE = '5099';

/** A PYX user at his computer, whose host remembers how often the softphone was stopped. */
async function start(company = pyxCompany()) {
  const phone = await startRouting({
    company,
    frontEnd: { ...FRONT_END, managersToStart: [...FRONT_END.managersToStart] },
  });
  const { root, routing, routeTo, host } = phone;
  let stops = 0;
  host.register('nativeApplication', { stopLocalStackSip: () => void stops++ });
  return {
    ...phone,
    // Reading the count also resets it, so each check covers only what happened since the last
    // one. A bare `stops()` discards earlier stops.
    stops: () => {
      const count = stops;
      stops = 0;
      return count;
    },
    // Returns a function, so that `told` can run the change itself and catch its events from the
    // start.
    goTo: (type: string, requestId: string, dualRing?: boolean) => () =>
      routing.setRoutes(routeTo(type), undefined, undefined, requestId, undefined, dualRing),
    register: () => void root.nativeInterface.dispatch('onNativeInterface_SIPRegisterChange', ['connect', 'success']),
  };
}

/**
 * The same label stands for a move that timed out, was replaced by a newer one, or was given up
 * for another phone.
 */
const FAILED = 'ERROR_GOING_TO_NOMADIC_MODE';

test('calls come to the computer once its softphone has registered, and go back', async () => {
  const { told, goTo, register, stops, root, company, routing } = await start();
  expect(await told(goTo('PC', 'r1'))).toEqual([]);
  expect(root.localSipManager).toMatchObject({ localDeviceNumber: DEVICE });
  // A state that the server pushes meanwhile doesn't end the move.
  const forward = { destination: [place('VOICEMAIL', '', true)] };
  expect(await told(() => routing.setRoutes(undefined, forward, undefined, 'f1'))).toHaveLength(3);
  // Refused because r1 is still pending with equal parameters. A request that differs, if only in
  // dual ring, would take r1 over instead.
  expect(await told(goTo('PC', 'r2'))).toEqual(['ErrorOccurred r2 GOING_TO_NOMADIC_MODE_IN_PROGRESS']);
  expect(await told(register)).toEqual([
    'onMakeDialableSuccess',
    'SetRoutesSuccess r1',
    'StateChanged r1 PC,VOICEMAIL',
  ]);
  expect([company.requests.at(-1)?.query, stops(), root.isApplicationWithStackSip()]).toEqual([
    'sipNomadic=true',
    0,
    true,
  ]);
  // Sixty seconds outlast both the 15-second confirmation and the 25-second request limit, so
  // silence shows that the new state has ended the move and its timers.
  expect(await told(() => {}, 60)).toEqual([]);

  expect(await told(() => routing.pleaseStopNomadic_sipMode())).toEqual([
    'onMakeDialableSuccess',
    'SetRoutesSuccess QOR_MDW_RoutingManager_SetBusinessRoute#',
    'StateChanged QOR_MDW_RoutingManager_SetBusinessRoute# OFFICE,VOICEMAIL',
  ]);
  expect(stops()).toBe(1);
  // His calls no longer ring at the computer, so there is nothing to give back and no request goes
  // out.
  expect(await told(() => routing.pleaseStopNomadic_sipMode())).toEqual([]);

  // He sees a conference there, and is called at his desk.
  root.startedManager('localSipManager')?.retreiveDMForVideoSipDeviceForJoinConf_PYX_User('VIDEO_5000');
  expect(await told(() => company.routing.act('al', 'setRoutes'))).toHaveLength(1);
  expect(stops()).toBe(0);
});

test('a forward that he changes meanwhile stays, whether his calls come to the computer or go back', async () => {
  const { told, register, company, routing, routeTo } = await start();
  const forward = (isOn: boolean) => ({ destination: [place('VOICEMAIL', '', isOn)] });
  const isForwarded = () => company.routing.of('al').forward.destination.some(({ selected }) => selected);
  routing.setRoutes(routeTo('PC'), forward(true), undefined, 'r1');
  await told(() => routing.setRoutes(undefined, forward(false), undefined, 'r2'));
  // r1 asked for the voicemail forward, but r2 has switched it off since. The late change of r1
  // must leave its forward out, or VOICEMAIL would appear here.
  expect((await told(register)).at(-1)).toBe('StateChanged r1 PC');

  const push = company.session.pushTo.bind(company.session);
  // With news two seconds late, r3 still awaits its state when the calls go back. The forward
  // known at that moment is the old one, switched off, and sending it along would undo r3.
  company.session.pushTo = (...news) => void setTimeout(() => push(...news), 2000);
  await told(() => routing.setRoutes(undefined, forward(true), undefined, 'r3'));
  await told(() => routing.pleaseStopNomadic_sipMode(), 5);
  expect([isForwarded(), routing.isDeskPhoneRoutingModeSelected()]).toEqual([true, true]);
});

test('his computer rings on where he has changed the forward since, and only the reading tells so', async () => {
  const { told, register, company, routing, routeTo, stops } = await start();
  const forward = (isOn: boolean) => ({ destination: [place('VOICEMAIL', '', isOn)] });
  routing.setRoutes(routeTo('PC'), forward(true), undefined, 'r1');
  await told(() => routing.setRoutes(undefined, forward(false), undefined, 'r2'));
  // Without pushed news nothing confirms the move, so the 15-second timer has to ask the server
  // for the state.
  company.session.pushTo = () => {};
  await told(register);
  stops();
  // r1 asked for a forward that r2 has removed since. Were it compared with the state read here,
  // the move would count as failed and the softphone would be stopped; only the presentation route
  // may decide.
  expect([await told(() => {}, 20), stops()]).toEqual([['StateChanged r1 PC'], 0]);
});

test('a logout gives the calls back to the desk phone first, if the server lets it', async () => {
  const { told, goTo, register, root, follow, company } = await start();
  follow('connectManager', 'onConnectionMgr_Disconnect');
  const move = async () => {
    await told(goTo('PC', 'r1'));
    await told(register);
  };
  const logOut = () => told(() => root.connectManager.logout());
  await move();
  expect(await logOut()).toEqual([
    'onMakeDialableSuccess',
    'SetRoutesSuccess QOR_MDW_RoutingManager_SetBusinessRoute#',
    'StateChanged QOR_MDW_RoutingManager_SetBusinessRoute# OFFICE',
    'onConnectionMgr_Disconnect',
  ]);
  await logIn(root);
  expect((await told(() => {})).at(-1)).toBe('StateChanged QOR_MDW_RoutingManager_onReConnection_#_State OFFICE');
  await move();
  // The calls are at the computer by now, so only the request that gives them back is refused. The
  // logout must still go through.
  company.web.rest('POST', '/1.0/routing', () => new Refusal('ERROR_SERVICE'));
  expect((await logOut()).slice(1)).toEqual([
    'SetRoutesError QOR_MDW_RoutingManager_SetBusinessRoute# ERROR_SERVICE',
    'ErrorOccurred QOR_MDW_RoutingManager_SetBusinessRoute# ROUTING_SERVICE',
    'onConnectionMgr_Disconnect',
  ]);
});

test('an activation that fails stops the softphone, and a newer one takes the older one over', async () => {
  const { told, goTo, register, stops } = await start();
  expect(await told(goTo('PC', 'r1'), 14)).toEqual([]);
  // The softphone has 15 seconds to register: nothing is told after 14, and the failure comes
  // within the next 2.
  expect(await told(() => {}, 2)).toEqual([`ErrorOccurred r1 ${FAILED}`]);
  expect(stops()).toBe(1);

  await told(goTo('PC', 'r2'), 10);
  // Dual ring makes r3 differ from r2, so it replaces r2 rather than being refused. The softphone
  // keeps running for r3, and r2's own 15-second limit, which passes during these 10 seconds, must
  // not stop it.
  expect(await told(goTo('PC', 'r3', true), 10)).toEqual([`ErrorOccurred r2 ${FAILED}`]);
  expect(stops()).toBe(0);
  expect(await told(register)).toEqual(['onMakeDialableSuccess', 'SetRoutesSuccess r3', 'StateChanged r3 PC,MOBILE']);
  await told(goTo('OFFICE', 'r4', false));

  // The user thinks better of it.
  await told(goTo('PC', 'r5'));
  expect((await told(goTo('HOME', 'r6')))[0]).toEqual(`ErrorOccurred r5 ${FAILED}`);
  stops();
  // A registration that comes after the move was given up must change no routes.
  expect([await told(register, 60), stops()]).toEqual([[], 0]);
});

test('routes that the server refuses may be in force all the same', async () => {
  const { told, goTo, register, stops, company, readState, routing } = await start();
  let changes = false;
  company.web.rest('POST', '/1.0/routing', () => {
    const { presentation } = company.routing.of('al');
    // Once `changes` is set, the server puts the routes in force and still answers with a refusal.
    for (const place of presentation.destination) if (changes) place.selected = ['PC', 'MOBILE'].includes(place.type);
    return new Refusal('ERROR_SERVICE');
  });
  await told(goTo('PC', 'r1'));
  expect(await told(register)).toEqual([
    'onMakeDialableSuccess',
    'StateChanged r1 OFFICE',
    'SetRoutesError r1 ERROR_SERVICE',
    'ErrorOccurred r1 ROUTING_SERVICE',
  ]);
  expect(stops()).toBeGreaterThan(0);
  // The refusal stops the softphone but doesn't end the move. The confirmation timer still runs
  // out, reads the state a second time and reports the failure.
  expect(await told(() => {}, 15)).toEqual(['StateChanged r1 OFFICE', `ErrorOccurred r1 ${FAILED}`]);
  // The host gives the route back with the numbers in the form that it knows.
  const [route] = (await readState()).presentationRoute ?? [];
  for (const place of route?.destination ?? []) place.selected = place.type === 'PC';
  stops();
  changes = true;
  await told(() => routing.setRoutes(route, undefined, undefined, 'r2', undefined, true));
  // The state read after the refusal matches r2, so the refusal is not told to the host and the
  // softphone stays on.
  expect(await told(register, 60)).toEqual(['onMakeDialableSuccess', 'StateChanged r2 PC,MOBILE']);
  expect(stops()).toBe(0);
});

test.each([
  [0, 'OFFICE,MOBILE,VOICEMAIL'],
  [500, 'OFFICE,MOBILE,VOICEMAIL'],
  [6000, 'OFFICE,MOBILE,VOICEMAIL'],
  [6000, 'MOBILE,HOME,VOICEMAIL', 'HOME'],
])(
  "calls that ring at a computer's former softphone go back to the desk once it is known, %i ms after the sign-in: %s",
  async (delay, places, chosen = '') => {
    const company = pyxCompany();
    // Holds back the answer that tells what his computer is. Until it comes, the state read at the
    // sign-in is kept, and the return to the desk waits.
    company.delayRequests(delay / 1000, ({ path }) => path.endsWith('personalComputerMode'));
    for (const destination of company.routing.of('al').presentation.destination) {
      destination.selected = ['PC', 'MOBILE'].includes(destination.type);
    }
    const { first, told, routing, routeTo } = await start(company);
    const forward = { destination: [place('VOICEMAIL', '', true)] };
    const change = () => routing.setRoutes(chosen ? routeTo(chosen, 'MOBILE') : undefined, forward, undefined, 'r1');
    const then = await told(change, 5);
    const returns = [...first, ...then].filter((line) => line.startsWith('SetRoutesSuccess QOR_MDW_setRoutes_Going'));
    // Choosing HOME before the answer arrives leaves no calls at the computer, so no return is
    // sent that would override his choice. Otherwise exactly one is sent, during the sign-in or
    // after it.
    expect(returns).toHaveLength(chosen ? 0 : 1);
    // VOICEMAIL in every case shows that the return doesn't undo the forward set in r1.
    expect(then.at(-1)).toMatch(new RegExp(`^StateChanged .* ${places}$`));
  },
);
