/*
 * Drives a real `CCall` through a test session: pushed server messages change the call, and the
 * tests look at its fields, its announcements and the commands it sends. Each test starts with a
 * fresh, logged-in session, and `update` plays one complete server change. Calls within a test
 * build on each other, because legs and capabilities from earlier updates stay in the call.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { CCall, type CCallLeg } from '.';

let session: Session['session'];
let call: CCall;
let updates: string[][];

beforeEach(async () => {
  const { server, ...rest } = await startSession();
  session = rest.session;
  call = new CCall('c1', server);
  updates = [];
  // Keeps just the leg ids of each announcement, so an empty inner list means that the call was
  // announced with no changed leg.
  call.subscribe(undefined, 'onCallUpdate', (_call, legs) => updates.push(legs.map(({ id }) => id)));
  server.logIn();
  wait(1);
  // Drops whatever logging in has sent, so that a test sees only its own commands.
  session.commands.length = 0;
});
afterEach(() => vi.useRealTimers());

type Leg = [particId: string, id: string | number, type: string, ...pairs: string[]];

/** What the server sends for one change; gives what was announced. */
function update(pairs: string[], ...legs: Leg[]): string[][] {
  // The array is emptied in place and handed out again, so a result must be checked before the
  // next `update`.
  updates.length = 0;
  session.push('UpdateCall', 'c1', ...pairs);
  for (const leg of legs) session.push('UpdateCallLeg', 'c1', ...leg);
  // Only this message makes the call announce what the earlier ones have changed.
  session.push('UpdateCallEnd', 'c1');
  wait(1);
  return updates;
}

test('a change is announced once, with the legs that changed', () => {
  const leg: Leg = ['p1', 1, 'audio', 'userid=bo@uc', 'statustype=pending'];
  expect(update([])).toEqual([]);
  // Pairs named like the call's own members don't replace them: `legCount` becomes 1 by counting
  // the new leg, not 7.
  expect(update(['owner=al', 'id=x', 'legs=x', 'legCount=7', 'jeb.callData.state=a'], leg)).toEqual([['1']]);
  expect(call).toMatchObject({ id: 'c1', owner: 'al', legCount: 1, 'jeb.callData.state': 'a' });
  expect(update(['owner=al'], leg)).toEqual([]);
  // The leg repeats its old values, so only the call counts as changed and the list of legs is
  // empty.
  expect(update(['owner=bo'], leg)).toEqual([[]]);
  // A leg that comes and goes in one message is seen once.
  expect(update([], ['p2', 2, 'im', 'statustype=dropped'], ['p1', 1, 'audio', 'statustype=x,dropped'])).toEqual([
    ['2', '1'],
  ]);
  // Participants keep an empty entry after their last leg has gone.
  expect([call.legCount, call.members]).toEqual([0, { p1: [], p2: [] }]);
  // The call listens only to messages about its own id, so a leg of "c2" isn't counted.
  session.push('UpdateCallLeg', 'c2', 'p1', 1, 'audio');
  wait(1);
  expect(call.legCount).toBe(0);
});

test('a leg without a user id belongs to its participant', () => {
  update([], ['bo@uc', 1, 'audio', 'restrictions=no_video,no_mute', 'statustype=mute,hold']);
  const leg = call.legs['1'] as CCallLeg;
  expect(leg.userid).toBe('bo@uc');
  expect(['mute', 'video', 'hold', 'wuz_hold'].map((op) => leg.operationAllowed(op))).toEqual([
    false,
    false,
    true,
    false,
  ]);
  expect([leg.isMuted(), leg.isOnHold(), leg.isAnswered(), leg.isPending(), leg.isDisconnected()]).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
  // Any message about the leg resets this mark, even one without pairs that changes nothing else.
  leg.isTaggedAsLivingCaseOfDisconnection = true;
  update([], ['bo@uc', 1, 'audio']);
  expect(leg.isTaggedAsLivingCaseOfDisconnection).toBe(false);
});

test("the user's own leg is the one that lives, also when he comes back before the old one goes", () => {
  const own = 'userid=AL@example.com';
  update(
    [],
    ['p1', 1, 'audio', own],
    ['p1', 2, 'im', own],
    ['p2', 3, 'appshare_viewer', 'userid=bo'],
    ['p1', 4, 'appshare_viewer', own],
  );
  const ids = (...types: (string | undefined)[]) => types.map((type) => call.getMyLeg(type)?.id);
  expect(ids(undefined, 'audio', 'im', 'appshare_viewer', 'video')).toEqual(['1', '1', '2', '4', undefined]);
  // Leg 5 takes over as the user's audio leg before leg 1 goes, so dropping leg 1 mustn't clear
  // the entry.
  update([], ['p9', 5, 'audio', own], ['p1', 1, 'audio', 'statustype=dropped']);
  expect(ids('audio')).toEqual(['5']);
  // Leg 6 replaces leg 5 and drops at once; the remaining live audio leg, 5, takes its place
  // again.
  update([], ['p9', 6, 'audio', own], ['p9', 6, 'audio', 'statustype=dropped']);
  expect(ids('audio')).toEqual(['5']);
  // With no audio leg left the type is forgotten, and the first remaining type is "im" with leg 2.
  update([], ['p9', 5, 'audio', 'statustype=dropped']);
  expect(ids('audio', undefined)).toEqual([undefined, '2']);
});

test('what the user can do is kept by halves', () => {
  const capabilities = (source: string | undefined, named: string, id = 1) => {
    const userid = `userid=${id === 1 ? 'al' : 'bo'}@example.com`;
    update([], ['p1', id, 'audio', userid, `wuz_capabilities=${named}`, `wuz_sourcecapabilities=${source ?? 'null'}`]);
    return call.legs[id]?.zuk_dynCapabilities;
  };
  expect(capabilities(undefined, 'merge;hold')).toBe('merge;hold');
  expect(capabilities('call', 'merge')).toBe('merge');
  expect(capabilities('call;leg', 'hold;retrieve;redirectToVoiceMail')).toBe('hold;retrieve;redirectToVoiceMail');
  expect(call.legs['1']).toMatchObject({
    callCapabilities: 'redirect;redirectToVoiceMail;',
    deviceCapabilities: 'hold;retrieve;',
  });
  // Source "leg" replaces only the device half: "hold;retrieve;" gives way to "drop", while the
  // call half stays in front.
  expect(capabilities('leg', 'drop')).toBe('redirect;redirectToVoiceMail;drop');
  expect(capabilities('call', 'merge;reject')).toBe('merge;reject;drop');
  expect(capabilities(undefined, 'x')).toBe('merge;reject;drop');
  expect(capabilities('strange', 'y')).toBe('merge;reject;drop');
  expect(call.getMyLeg('audio')?.operationAllowed('wuz_drop')).toBe(true);
  // Leg 2 belongs to somebody else, so its capabilities are taken as named, without halves.
  expect(capabilities('leg', 'z', 2)).toBe('z');
  expect(capabilities('call;leg', 'null')).toBe('');
});

test('people are added, and operations go to their legs', () => {
  update(['owner=al', 'delegate=true'], ['p1', 1, 'audio'], ['p1', 2, 'im'], ['p2', 3, 'audio']);
  // Takes the commands out as it reads them, so each call gives only those sent since the last.
  const sent = () => {
    wait(1);
    return session.commands.splice(0).map(({ request }) => decodeURIComponent(request.body));
  };
  call.makeCall([
    {
      user: { userid: 'bo@uc', alias: 'Bo; B' },
      leader: true,
      type: ['audio', 'im'],
      enable_webrtc_compatibility: false,
    },
    { user: { userid: 'cy@uc', alias: 'Cy' }, phone: '5001', tag: 't' },
  ]);
  // Lists are joined by ";" in the order of the recipients, with an empty place where one has no
  // value. That is why the ";" within an alias turns into a comma.
  const added = 'action=control_call&request=add&callid=c1&owner=al&buddyid=bo@uc;cy@uc&privs=leader;participant';
  const how = 'type=audio|im&leg_tag=;t&welcome_message=default&override_phone=;5001&enable_webrtc_compatibility=false';
  expect(sent()).toEqual([`${added}&alias=Bo, B;Cy&${how}&display=none`]);
  // Neither sends anything: "hold" needs legs, and the unknown participant "p9" yields none to
  // drop.
  expect([call.modifyLeg('hold', []), call.removeMember(['p9']), sent()]).toEqual([false, false, []]);
  updates.length = 0;
  expect([call.modifyLeg('switch_device', ['1'], 'desk'), call.removeMember(['p1', 'p2'])]).toEqual([true, true]);
  expect(call.modifyCall('lecture_mode_on')).toBe(true);
  const body = (op: string, legs: string, target = '') =>
    `action=control_call&request=${op}&callid=c1&leglist=${legs}&owner=al&is_delegate=true&subject=&target=${target}&display=none`;
  expect(sent()).toEqual([body('switch_device', '1', 'desk'), body('drop', '1;2;3'), body('lecture_mode_on', '')]);
  // The lecture is announced before any answer from the server; the other two commands announce
  // nothing.
  expect([call.lecture_mode, updates]).toEqual([true, [[]]]);
});
