/*
 * Tries out how a PYX user's choice of phones turns into the state that the host hears, with a
 * simulated company in the server's place. A test starts the routing on such a company, asks for
 * changes under request ids and compares short texts of the events that follow. `told` runs one
 * action, lets time pass and returns those texts, so the order of the calls matters. Held
 * conversions, late news and broken lines make requests overlap on purpose. The desk-sharing tests
 * have a common start that also plays the desk and the mini user agent.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { logIn, seconds } from '../../../../dev/testing/middleware';
import { place, pyxCompany, startRouting } from '../../../../dev/testing/routing';
import { el } from '../../infrastructure/formats/xmlWriter';
import type { MiniUserAgent, NumberAnswer } from '../hostServices';
import type { ProfileJson } from './records';

const PROFILES = 'BUSINESS,HOME,OTHER';

test('a PYX user chooses which of his phones ring together and which one calls', async () => {
  const company = pyxCompany();
  const { routing, told, routeTo, root, first } = await startRouting({ company });
  const { localParticipant } = root.participantManager;
  const id = 'QOR_MDW_RoutingManager_onFirstConnection_#';
  expect(first).toEqual([`ProfilesChanged ${id}_Profiles ${PROFILES}`, `StateChanged ${id}_State OFFICE`]);
  // What a request that changes nothing brings: the profiles and the state once more under its id,
  // without "onMakeDialableSuccess" or "SetRoutesSuccess".
  const refresh = (requestId: string, places: string) => [
    `ProfilesChanged ${requestId} ${PROFILES}`,
    `StateChanged ${requestId} ${places}`,
  ];
  // Returns a function, so that `told` can run the request itself and catch its events. A choice
  // left undefined stays as it was: r4 doesn't mention `dualRing`, and the mobile goes on ringing.
  const set = (types: string[], requestId: string, callFromMobile?: boolean, dualRing?: boolean) => () =>
    routing.setRoutes(routeTo(...types), undefined, undefined, requestId, callFromMobile, dualRing);
  // Nothing new for the server
  expect(await told(set(['OFFICE'], 'r1'))).toEqual(refresh('r1', 'OFFICE'));
  expect(await told(set(['OFFICE'], 'r2', true))).toEqual(refresh('r2', 'OFFICE'));
  // He has asked to call from his mobile, but it doesn't ring with the others yet, so calls still
  // start from the desk. Once r3 has added the mobile, the same wish in r4 makes it 7000.
  expect(localParticipant.dialFrom).toBe('5000');
  expect(await told(set(['OFFICE'], 'r3', undefined, true))).toEqual([
    'onMakeDialableSuccess',
    'SetRoutesSuccess r3',
    'StateChanged r3 OFFICE,MOBILE',
  ]);
  expect(await told(set(['OFFICE'], 'r4', true))).toEqual(refresh('r4', 'OFFICE,MOBILE'));
  expect(localParticipant.dialFrom).toBe('7000');
  // The server tells that the mobile doesn't ring any more.
  company.routing.act('al', 'setRoutes', { presentationRoute: [routeTo('OFFICE')] });
  await seconds(1);
  // Takes the third destination, the mobile, out of the server's record. No news of it goes out,
  // so the state has to be read again before the next request can miss the mobile.
  company.routing.of('al').presentation.destination.splice(2, 1);
  await told(() => routing.getRoutingState());
  const noMobile = ['ErrorOccurred r5 MISSING_PRESENTATION_ROUTE_MOBILE'];
  expect(await told(set(['OFFICE'], 'r5', undefined, true))).toEqual(noMobile);
  expect(await told(set(['PC'], 'r6'))).toEqual(['ErrorOccurred r6 ERROR_GOING_TO_NOMADIC_MODE']);
  // He thinks better of it before the server has answered.
  set(['HOME'], 'r7')();
  // Nobody waited for r7, so its events may stand before those of r8. Just the last one counts:
  // the later wish must win.
  expect((await told(set(['OFFICE'], 'r8'))).at(-1)).toBe('StateChanged r8 OFFICE');
});

test('a PYX user keeps the phone that he has chosen while he chooses whether his mobile rings too', async () => {
  const company = pyxCompany();
  const { routing, told, routeTo, root } = await startRouting({ company });
  const held: (() => void)[] = [];
  const convert = (number: string, answer: NumberAnswer) => {
    // A number of one digit stands for a slow conversion: its answer waits in `held` until the
    // test pops it, and "1" then becomes "001". Longer numbers are answered at once, so the other
    // requests aren't delayed.
    if (number.length === 1) held.push(() => answer('success', `00${number}`));
    else answer('success', number);
  };
  const makeCanonical = (number: string, _prefix: boolean, answer: NumberAnswer) => convert(number, answer);
  Object.assign(root.nativeInterface, { numberingInterface: { makeDialable: convert, makeCanonical } });
  const type = (number: string) => {
    const typed = routeTo('OTHER');
    // The number goes into the destination of type OTHER, since that type makes `makeDialable`
    // treat it as typed by the user and ask the host to convert it.
    for (const place of typed.destination) if (place.type === 'OTHER') place.number = number;
    return typed;
  };
  // Gives no route at all, just the wish for the mobile, so the phone that rings besides it has to
  // come from what is known or under way.
  const ringTogether = (requestId: string, dualRing: boolean) =>
    routing.setRoutes(undefined, undefined, undefined, requestId, undefined, dualRing);
  // The number isn't converted yet.
  routing.setRoutes(type('1'), undefined, undefined, 'r1');
  expect(await told(() => ringTogether('r2', true))).toContain('StateChanged r2 OFFICE,MOBILE');
  // r1 was asked before r2, but goes on after it. It must bring its typed phone and still keep the
  // mobile that r2 has added meanwhile.
  expect(await told(() => held.pop()?.())).toContain('StateChanged r1 MOBILE,OTHER');
  // He thinks better of the mobile, and the server has told a state in between.
  await told(() => routing.setRoutes(routeTo('OFFICE'), undefined, undefined, 'r1', undefined, false));
  // This time the held request itself wants the mobile, and r2 takes that back while the
  // conversion is pending. The newer choice wins, so r1 ends with OTHER alone.
  routing.setRoutes(type('2'), undefined, undefined, 'r1', undefined, true);
  await told(() => company.routing.act('al', 'setRoutes'));
  await told(() => ringTogether('r2', false));
  expect(await told(() => held.pop()?.())).toContain('StateChanged r1 OTHER');
  // The server has been asked for another phone, and hasn't told it yet.
  const push = company.session.pushTo.bind(company.session);
  // News from the server now takes two seconds, while requests are still answered at once. That
  // opens a gap in which a change is accepted but its state is unheard.
  company.session.pushTo = (...news) => void setTimeout(() => push(...news), 2000);
  routing.setRoutes(routeTo('HOME'), undefined, undefined, 'r3', undefined, false);
  await seconds(1);
  // One second after r3 the last state heard still has OTHER. Building r4 on that would lose HOME,
  // so the phone asked for last has to be taken. The longer wait lets both late states come in.
  expect((await told(() => ringTogether('r4', true), 5)).at(-1)).toBe('StateChanged r4 MOBILE,HOME');
});

test('a PYX user lets his mobile ring too with a forward, wherever his calls ring by then', async () => {
  const company = pyxCompany();
  const { routing, told, routeTo, root } = await startRouting({ company });
  const held: (() => void)[] = [];
  // Only "1" is held back. Other numbers lose their plus sign, which shows in a request whether a
  // number has been through the conversion: "+7000" would become "7000".
  const makeDialable = (number: string, answer: NumberAnswer) => {
    if (number === '1') held.push(() => answer('success', '001'));
    else answer('success', number.replace('+', ''));
  };
  Object.assign(root.nativeInterface, { numberingInterface: { makeDialable } });
  const forward = (type: string, number?: string) => ({ destination: [place(type, number, true)] });
  await told(() => routing.setRoutes(undefined, forward('VOICEMAIL'), undefined, 'r1', undefined, true));
  // Without any request the empty text would make `JSON.parse` throw, so the test can't pass by
  // accident.
  const { presentationRoutes } = JSON.parse(company.requests.at(-1)?.body ?? '');
  // The server gets the numbers in the form that the host knows, but for the one that the user has typed.
  const numbers = presentationRoutes[0].destinations.map(({ number }: { number: string }) => number);
  expect(numbers).toEqual(['5000', '5099', '+7000', '+030', '040']);

  await told(() => routing.setRoutes(routeTo('OFFICE'), undefined, undefined, 'r2', undefined, false));
  // For a PYX user a forward's typed number is looked for in a destination of type NUMBER, so "1"
  // is held and r3 waits while the presentation changes below.
  routing.setRoutes(undefined, forward('NUMBER', '1'), undefined, 'r3', undefined, true);
  await told(() => company.routing.act('al', 'setRoutes', { presentationRoute: [routeTo('HOME')] }));
  // The mobile joins HOME, where his calls ring by the time the number is converted, and not
  // OFFICE, where they rang when he asked.
  expect((await told(() => held.pop()?.())).at(-1)).toBe('StateChanged r3 MOBILE,HOME,NUMBER');
});

test('what a PYX user chooses for his mobile outlasts the state of his change before', async () => {
  const company = pyxCompany();
  const { routing, routeTo, root, events } = await startRouting({ company });
  const push = company.session.pushTo.bind(company.session);
  company.session.pushTo = (...news) => void setTimeout(() => push(...news), 2000);
  /** Whether his mobile rings too, and whether he calls from it, in each state that the host has heard. */
  const choices = () =>
    events().flatMap(([, data]) => {
      // `Object` turns missing data into an empty object, so the destructuring can't throw. Events
      // without a routing state give an empty list, which `flatMap` drops.
      const { routingState } = Object(data);
      return routingState ? `${routingState.dualRing} ${routingState.callFromMobile}` : [];
    });
  routing.setRoutes(routeTo('HOME'), undefined, undefined, 'r1');
  await seconds(1);
  routing.setRoutes(undefined, undefined, undefined, 'r2', true, true);
  await seconds(1.5);
  // r1 was asked at 0 s and r2 at 1 s, and news takes 2 s. At 2.5 s the state of r1 has come and
  // that of r2 hasn't, so the old choices are still told.
  expect(choices()).toEqual(['false false']);
  routing.setRoutes(routeTo('OFFICE'), undefined, undefined, 'r3');
  await seconds(3);
  // The first state belongs to r2, the second to r3. r3 names no choices and was sent before the
  // state of r2 came, yet it must not fall back to the "false false" heard last.
  expect(choices()).toEqual(['true true', 'true true']);
  expect(root.participantManager.localParticipant.dialFrom).toBe('7000');
  // What he changes on another device counts at once.
  company.routing.act('al', 'setRoutes', { presentationRoute: [routeTo('OFFICE')] });
  routing.setRoutes(routeTo('HOME'), undefined, undefined, 'r4');
  await seconds(3);
  // r4 leaves before the news from the other device has arrived, so it still asks for the mobile
  // to ring. Calling from the mobile has ended with that news and doesn't come back with r4.
  expect(choices()).toEqual(['false false', 'true false']);
});

test('a PYX user is at his desk again, though he hears nothing of the change before', async () => {
  const company = pyxCompany();
  const { routing, routeTo, told } = await startRouting({ company });
  const push = company.session.pushTo.bind(company.session);
  company.session.pushTo = (...news) => void setTimeout(() => push(...news), 2000);
  // Loses the answers to routing requests that carry the id r1, and no others, so that r2 gets
  // through.
  company.loseAnswers(({ path, body }) => path.endsWith('/routing') && body.includes('"r1"'));
  expect(await told(() => routing.setRoutes(routeTo('HOME'), undefined, undefined, 'r1'))).toContain(
    'SetRoutesError r1 UNSENT',
  );
  // OFFICE is the last state that the host has heard, so r2 looks like nothing new. It must reach
  // the server all the same, since the change to HOME may have been carried out there.
  expect((await told(() => routing.setRoutes(routeTo('OFFICE'), undefined, undefined, 'r2'), 5)).at(-1)).toBe(
    'StateChanged r2 OFFICE',
  );
});

test('a PYX user has profiles for the numbers that he has set himself, and one for each place', async () => {
  const company = pyxCompany();
  const numbers = { HOME_NUMBER: '+030', COLLEAGUE_NUMBER: '+040', PRIVATE_MOBILE_NUMBER: '+050' };
  const attributes = Object.entries(numbers).map(([name, value]) => el('attribute', { name, value }));
  // Has to stand before the start, so that the numbers are there when the routing first asks for
  // the profile.
  company.web.soap('ZukUserProfile', 'getProfile', attributes);
  const { routing, told, routeTo, events, readState } = await startRouting({ company });
  const applied = async (...places: string[]) => {
    await told(() => company.routing.act('al', 'setRoutes', { presentationRoute: [routeTo(...places)] }));
    return (await readState()).appliedProfile;
  };
  expect(await applied('HOME')).toEqual({ id: '2', name: 'HOME' });
  // The number of the OTHER destination is the colleague's, so the user's own profile is told
  // rather than the general "3 OTHER". Such a profile also carries `defaultp`.
  expect(await applied('OTHER')).toEqual({ id: '4', name: 'COLLEAGUE', defaultp: false });
  expect(await applied('OFFICE', 'MOBILE')).toEqual({ id: '0', name: 'BUSINESS' });
  // The server may name a profile that isn't among the activable ones, whose ids are 0, 2, 3, 4
  // and 5. The state then still tells the profile that fits the places, BUSINESS.
  company.routing.of('al').applied = '1';
  const { appliedProfile, activableProfile } = await readState();
  expect(appliedProfile).toEqual({ id: '0', name: 'BUSINESS' });
  const inShort = ({ id, name }: { id: string; name?: string }) => `${id} ${name}`;
  const places = ['0 BUSINESS', '2 HOME', '3 OTHER'];
  expect(activableProfile.map(inShort)).toEqual([...places, '4 COLLEAGUE', '5 PERSONALMOBILE']);
  // An id isn't a position: as there is no profile 1, the one with id 5 stands at index 4.
  // HOME_NUMBER adds no entry of its own, because HOME is a place already.
  expect([routing.getOtherProfileId(), routing.getProfileIndexById('5')]).toEqual(['3', 4]);

  routing.getRoutingProfiles();
  await seconds(1);
  const [[, { profiles }]] = events() as [[string, { profiles: ProfileJson[] }]];
  expect(profiles.map(inShort)).toEqual([...places, '4 COLLEAGUE', '5 PERSONALMOBILE']);
  // Index 4 is PERSONALMOBILE. Its number must stand both in the destination and in its
  // `information`.
  const [own] = profiles[4]?.presentationRoute ?? [];
  expect(own?.destination.at(-1)).toMatchObject({
    number: '+050',
    selected: true,
    information: { phoneNumber: '+050' },
  });
});

test('what a PYX user has chosen outlasts a restart, and nobody else gets it', async () => {
  const company = pyxCompany();
  const folder = await mkdtemp(join(tmpdir(), 'routing-'));
  // Registered right after the folder is made, so it is removed even when an expectation fails.
  onTestFinished(() => rm(folder, { recursive: true }));
  const choicesOf = async ({ readState }: Pick<Awaited<ReturnType<typeof startRouting>>, 'readState'>) => {
    const { dualRing, callFromMobile } = await readState();
    return [dualRing, callFromMobile];
  };
  const phone = await startRouting({ company, folder });
  expect(await choicesOf(phone)).toEqual([false, false]);
  phone.routing.setRoutes(phone.routeTo('OFFICE'), undefined, undefined, 'r1', true, true);
  await seconds(1);
  // A second start with the same folder plays the restart: the choices can't come from the memory
  // of the first one.
  const restarted = await startRouting({ company, folder });
  expect(await choicesOf(restarted)).toEqual([true, true]);

  company.people.hire('bo', { userType: 'PYX' });
  // "bo" comes first, on the same folder, and must find nothing of al's choices. Then al signs in
  // again, which shows that bo's session hasn't overwritten them.
  for (const [login, choices] of [['bo', [false, false]] as const, ['al', [true, true]] as const]) {
    restarted.root.connectManager.logout();
    await seconds(3);
    await logIn(restarted.root, login);
    expect(await choicesOf(restarted)).toEqual(choices);
  }
});

// The second column just completes the test's title. The third tells whether the softphone has to
// be stopped.
test.each([
  ['NOMADIC_SIP', 'is stopped while his computer takes no calls', true],
  ['SIP', 'stays on', false],
])("in the mode %s a PYX user's softphone %s", async (mode, _what, isStopped) => {
  const company = pyxCompany();
  company.routing.computer.mode = mode;
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
  const { told, host } = await startRouting({ company, frontEnd });
  const stopLocalStackSip = vi.fn();
  host.register('nativeApplication', { stopLocalStackSip });
  expect(await told(() => company.routing.act('al', 'setRoutes'))).toHaveLength(1);
  expect(stopLocalStackSip).toHaveBeenCalledTimes(isStopped ? 1 : 0);
});

/** A desk-sharing user who sits at no desk, with a host that remembers what it is asked. */
async function startDeskSharing() {
  const company = pyxCompany('PYX_FLEXOFFICE');
  // Returns a function, to be called at once or handed to `told`. The desk is put out of service
  // before the start, so the user signs in without one.
  const putDesk = (state: 'IN_SERVICE' | 'OUT_OF_SERVICE') => () => void company.deviceStates.set('al', '5000', state);
  putDesk('OUT_OF_SERVICE')();
  const phone = await startRouting({ company });
  const commands: string[] = [];
  phone.host.register('nativeApplication', {
    startMiniUA: ({ deviceId, deviceType }: MiniUserAgent, id: string) =>
      commands.push(`start ${id} ${deviceId} ${deviceType}`),
    stopMiniUA: (id: string) => commands.push(`stop ${id}`),
  });
  // Plays the native side's news about the mini user agent. Without a request id the event carries
  // no data, and the tests rely on that difference: an error counts only with the id of the
  // waiting change.
  const miniUA = (outcome: 'started' | 'stopped' | 'error', requestId?: string) => () =>
    void phone.root.nativeInterface.dispatch(`onNativeInterface_miniUA_${outcome}`, [
      requestId ? { requestId } : undefined,
    ]);
  // `splice(0)` empties the list as it reads it, so each call returns what has been asked since
  // the call before. A bare `commands()` in a test throws away what doesn't matter there.
  return { ...phone, commands: () => commands.splice(0), putDesk, miniUA };
}

const CHANGED = ['onMakeDialableSuccess', 'SetRoutesSuccess r1', 'StateChanged r1 HOME'];

test('a desk-sharing user takes another phone once the mini user agent runs and stands in for his desk', async () => {
  const { routing, told, routeTo, company, commands, putDesk, miniUA } = await startDeskSharing();
  const goHome = (requestId: string) => () => routing.setRoutes(routeTo('HOME'), undefined, undefined, requestId);
  // The agent's start and the desk's state may come in either order. The change must go on after
  // the second of them, whichever that is.
  for (const steps of [
    [miniUA('started', 'r1'), putDesk('IN_SERVICE')],
    [putDesk('IN_SERVICE'), miniUA('started')],
  ]) {
    expect(await told(goHome('r1'))).toEqual([]);
    expect(commands()).toEqual(['start r1 5000 KDX4410']);
    // A second change to the same phone is refused while the first one waits, and leaves the first
    // untouched.
    expect(await told(goHome('r2'))).toEqual(['ErrorOccurred r2 DESKSHARING_NOMADIC_IN_PROGRESS']);
    expect(await told(steps[0] as () => void)).toEqual([]);
    // A state that the server pushes meanwhile doesn't end the change.
    expect(await told(() => company.routing.act('al', 'setRoutes'))).toHaveLength(1);
    expect(await told(steps[1] as () => void)).toEqual(CHANGED);
    expect([commands(), routing.getMiniUAState()]).toEqual([[], 'STARTED']);
    // Back to a desk
    expect(await told(() => routing.setRoutes(routeTo('OFFICE'), undefined, undefined, 'r3'))).toHaveLength(3);
    const stop = 'stop QOR_MDW_RoutingManager_NomadicDesksharing_stop_r3';
    expect(commands()).toEqual([stop, stop]);
    // `slice(5)` cuts "stop " off, which leaves the id under which the agent was told to stop.
    expect(await told(miniUA('stopped', stop.slice(5)))).toEqual([]);
    expect(await told(goHome('r4'))).toEqual(['ErrorOccurred r4 ERROR_DESKSHARING_NOMADIC_WHEN_LOGGED_ON_PHONESET']);
    // The desk was in service until now, which is why r4 was refused. The next round needs it out
    // of service again.
    await told(putDesk('OUT_OF_SERVICE'));
  }
  // He thinks of another phone meanwhile.
  goHome('r5')();
  routing.setRoutes(routeTo('OTHER'), undefined, undefined, 'r6');
  miniUA('started')();
  expect((await told(putDesk('IN_SERVICE'))).at(-1)).toBe('StateChanged r6 OTHER');
  commands();
  // A waiting change times out after about 60 seconds. Silence for 61 shows that neither r5 nor r6
  // has left a timer running.
  expect([await told(() => {}, 61), commands()]).toEqual([[], []]);
});

test('a desk-sharing user goes home although the line breaks for a moment', async () => {
  const { routing, told, routeTo, company, putDesk, miniUA } = await startDeskSharing();
  // The line breaks between the two things that the change waits for. In one round the desk's
  // state changes unheard, in the other the agent starts while nothing can be sent.
  for (const [before, during] of [
    [miniUA('started'), putDesk('IN_SERVICE')],
    [putDesk('IN_SERVICE'), miniUA('started')],
  ] as const) {
    routing.setRoutes(routeTo('HOME'), undefined, undefined, 'r1');
    await told(before);
    company.reachable = false;
    expect(await told(during)).toEqual([]);
    company.reachable = true;
    // The host asks for nothing again: r1 has to finish by itself once the server can be reached.
    expect((await told(() => {}, 40)).at(-1)).toBe('StateChanged r1 HOME');
    await told(() => routing.setRoutes(routeTo('OFFICE'), undefined, undefined, 'r2'));
    miniUA('stopped')();
    await told(putDesk('OUT_OF_SERVICE'));
  }
});

test('a change that waits for the mini user agent ends with its reason', async () => {
  const { routing, told, routeTo, commands, putDesk, miniUA, company } = await startDeskSharing();
  const goHome = (requestId: string) => () => routing.setRoutes(routeTo('HOME'), undefined, undefined, requestId);
  const timeout = 'stop QOR_MDW_RoutingManager_NomadicDesksharing_timeout_';
  goHome('r1')();
  expect(await told(() => {}, 59)).toEqual([]);
  // 59 seconds have passed in silence and these two cross the limit of a minute.
  expect(await told(() => {}, 2)).toEqual(['ErrorOccurred r1 GLOBAL_TIMEOUT_ERROR']);
  goHome('r2')();
  expect(await told(miniUA('error'))).toEqual([]);
  expect(await told(miniUA('error', 'r2'))).toEqual(['ErrorOccurred r2 ERROR_DESKSHARING_NOMADIC_NATIVE_INTERFACE']);
  goHome('r3')();
  // Unlike an error, a stop ends the waiting change even without a request id, as the agent is
  // gone for whichever request wanted it.
  expect(await told(miniUA('stopped'))).toEqual(['ErrorOccurred r3 ERROR_DESKSHARING_NOMADIC_WITH_MINIUA_STOPPED']);
  const start = (id: string) => `start ${id} 5000 KDX4410`;
  // After the time-out and after the error the agent is told to stop, both times under a "timeout"
  // id. For r3 no stop follows, since the agent has already stopped.
  expect(commands()).toEqual([start('r1'), `${timeout}r1`, start('r2'), `${timeout}r2`, start('r3')]);
  // The user thinks better of it.
  goHome('r4')();
  const stay = () => routing.setRoutes(routeTo('OFFICE'), undefined, undefined, 'r5');
  expect((await told(stay))[0]).toBe('ErrorOccurred r4 ERROR_DESKSHARING_NOMADIC_WITH_MINIUA_STOPPED');
  const stop = 'stop QOR_MDW_RoutingManager_NomadicDesksharing_stop_r5';
  // The mini user agent is told to stop at once, and once more when the server tells the new state.
  expect(commands()).toEqual([start('r4'), stop, stop]);

  // The server takes the change back.
  goHome('r6')();
  miniUA('started')();
  // The server now accepts the change but doesn't carry it out, so r6 stays open until the refusal
  // below arrives.
  company.web.rest('POST', '/1.0/routing', {});
  await told(putDesk('IN_SERVICE'));
  commands();
  const refusal = { eventName: 'OnRoutingManagementFailed', requestId: 'r6', resultCode: 'ERROR_SERVICE' };
  await told(() => company.session.pushTo('al', 'JebEvent', '', JSON.stringify(refusal)));
  expect(commands()).toEqual(['stop QOR_MDW_RoutingManager_NomadicDesksharing_stop_r6']);
});

test('a mini user agent that has stopped is started again only while the user needs it', async () => {
  const { routing, told, routeTo, commands, putDesk, miniUA, company } = await startDeskSharing();
  routing.setRoutes(routeTo('HOME'), undefined, undefined, 'r1');
  miniUA('started')();
  expect(await told(putDesk('IN_SERVICE'))).toEqual(CHANGED);
  const stop = async () => {
    miniUA('stopped')();
    miniUA('stopped')();
    // The agent reports its stop twice, which must not lead to two restarts. The restart is due
    // after about 120 seconds: 119 bring nothing, and the two that a test adds afterwards bring
    // it.
    expect(await told(putDesk('OUT_OF_SERVICE'), 119)).toEqual([]);
    commands();
  };
  // The restart has no request of the host behind it, so its id ends in a number that varies.
  const restarted = [expect.stringMatching(/^start QOR_MDW_RoutingManager_NomadicDesksharing_restart_\d+ 5000/)];
  const goOn = async () => {
    expect(commands()).toEqual(restarted);
    miniUA('started')();
    await told(putDesk('IN_SERVICE'));
  };
  await stop();
  expect(await told(() => {}, 2)).toEqual([]);
  await goOn();

  // Meanwhile another of his devices runs a mini user agent.
  await stop();
  // The desk is in service although the own agent is stopped, so something else stands in for it.
  // The restart falls due in these two seconds and must be dropped.
  expect(await told(putDesk('IN_SERVICE'), 2)).toEqual([]);
  expect(commands()).toEqual([]);

  const reconnect = async (during = () => {}) => {
    await stop();
    company.reachable = false;
    // 119 and 10 seconds go past the 120, so the restart falls due while the line is broken.
    // Whether it is still needed can be told only from the state read after the reconnection.
    expect(await told(() => {}, 10)).toEqual([]);
    during();
    company.reachable = true;
    expect(await told(() => {}, 40)).toHaveLength(2);
  };
  await reconnect(putDesk('IN_SERVICE'));
  expect(commands()).toEqual([]);
  await reconnect();
  await goOn();

  // He tries another phone just then, in vain.
  await stop();
  routing.setRoutes(routeTo('OTHER'), undefined, undefined, 'r2');
  expect(await told(() => {}, 2)).toEqual([]);
  commands();
  expect(await told(miniUA('error', 'r2'))).toHaveLength(1);
  // r2 was using the agent when the restart fell due, so that had to wait. The first command
  // belongs to the end of r2, and the restart follows at once.
  expect(commands().slice(1)).toEqual(restarted);
});

test('a desk set is out of service once the server tells so', async () => {
  const { routing, told, commands, putDesk, company, miniUA, routeTo } = await startDeskSharing();
  const putOut = (deviceId: string, requestId?: string) => () => routing.putOutOfService({ deviceId }, requestId);
  // The desk is out of service already, so the request succeeds at once, under an id made up for
  // it.
  expect(await told(putOut('5000'))).toEqual(['RequestSuccess QOR_MDW_putOutOfService_#']);
  await told(putDesk('IN_SERVICE'));
  expect(await told(putOut('5000', 'r1'))).toEqual(['RequestSuccess r1']);
  expect(await told(putOut('', 'r2'))).toEqual(['ErrorOccurred r2 MISSING_IDENTIFIER_PARAMETER']);
  expect(await told(putOut('1', 'r3'))).toEqual(['ErrorOccurred r3 ERROR_PUTOUTOFSERVICE_PHONESET']);
  // Only the main device's state is told.
  putOut('7000', 'r4')();
  // While r4 waits for a state that never comes, the same device can't be asked for again. r4 then
  // ends by its own time-out, far sooner than a change of routes.
  expect(await told(putOut('7000', 'r5'))).toEqual(['ErrorOccurred r5 PUTOUTOFSERVICE_IN_PROGRESS']);
  expect(await told(() => {}, 10)).toEqual(['ErrorOccurred r4 GLOBAL_TIMEOUT_ERROR']);

  // The device is put out of service for a change of routes that waits for that.
  routing.setRoutes(routeTo('HOME'), undefined, undefined, 'r6');
  // The id ends in that of the waiting change, which links the two requests. For such a request
  // nothing is told when the desk is already out of service, unlike above.
  const linked = 'QOR_MDW_RoutingManager_NomadicDesksharing_putOutOfService_r6';
  commands();
  expect(await told(putOut('5000', linked))).toEqual([]);
  expect(commands()).toEqual(['start r6 5000 KDX4410']);
  // From here on the server answers the request without putting the desk out of service, so the
  // states set by hand decide the outcome.
  company.web.soap('ZukTelephony', 'putOutOfService');
  putOut('5000', linked)();
  expect(await told(putDesk('IN_SERVICE'))).toEqual([`ErrorOccurred ${linked} ERROR_PUTOUTOFSERVICE_DEVICE`]);
  // The agent runs and the desk is in service, but the linked request has failed, so r6 ends with
  // a time-out instead of going through.
  expect(await told(miniUA('started'), 10)).toEqual(['ErrorOccurred r6 GLOBAL_TIMEOUT_ERROR']);

  // The connection breaks just then.
  expect(await told(putOut('5000', 'r8'))).toEqual([]);
  company.reachable = false;
  await told(putDesk('OUT_OF_SERVICE'));
  company.reachable = true;
  expect((await told(() => {}, 8))[0]).toBe('RequestSuccess r8');
  await told(putDesk('IN_SERVICE'));

  // Hired again with the plain user type, al no longer shares desks, and putting a desk out of
  // service is refused.
  company.people.hire('al', { userType: 'PYX' });
  const { routing: other, told: heard } = await startRouting({ company });
  const refused = ['ErrorOccurred r7 LOGGED_USER_NOT_PYX_USER'];
  expect(await heard(() => other.putOutOfService({ deviceId: '5000' }, 'r7'))).toEqual(refused);
});

test('a lost answer has a desk set put out of service again only while the server tells nothing of it', async () => {
  const { told, routing, putDesk, company } = await startDeskSharing();
  const handle = company.handle.bind(company);
  let isDone = true;
  let requests = 0;
  company.handle = (request, reply) => {
    // Other requests pass without being counted, because `||` stops at the first condition. The
    // first "putOutOfService" finds 0 and goes on to be spoilt; the second finds 1 and is handled
    // normally.
    if (request.headers['soapaction'] !== 'putOutOfService' || requests++) handle(request, reply);
    else if (isDone) handle(request, { ...reply, send: reply.cut });
    else reply.cut();
  };
  await told(putDesk('IN_SERVICE'));
  expect(await told(() => routing.putOutOfService({ deviceId: '5000' }, 'r1'))).toEqual(['RequestSuccess r1']);
  // He signs in at another desk.
  await told(putDesk('IN_SERVICE'), 10);
  // The state had confirmed the first request, so it must not be sent again: a repeat would throw
  // him out of the desk where he has just signed in.
  expect([requests, company.people.get('al')?.devices[0]?.state]).toEqual([1, 'IN_SERVICE']);

  [isDone, requests] = [false, 0];
  expect(await told(() => routing.putOutOfService({ deviceId: '5000' }, 'r2'), 8)).toEqual(['RequestSuccess r2']);
  // Nothing was done and no state came, so the request has to be repeated: the first was cut, the
  // second worked.
  expect(requests).toBe(2);
});
