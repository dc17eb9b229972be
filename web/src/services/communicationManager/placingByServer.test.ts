/*
 * Tests calls that the exchange or the session server places for the user, from a device he has
 * chosen. `startDialling` signs "al" in and collects the requests to the exchange and some host
 * events in one trace. Its `told` runs a step, waits, and returns the trace while emptying it.
 * Each expectation therefore sees only what has happened since the `told` before it, and the order
 * of steps matters.
 */
import { expect, test } from 'vitest';
import { type StartOptions, seconds } from '../../../../dev/middlewareTesting';
import { Refusal } from '../../../../dev/server/webServices';
import { startWithSoftphone } from '../../../../dev/softphone';
import type { CCommunicationManager } from '.';

const BO = { target: 'NUMBER_TO_CALL', numberToCall: '5001' };
const CY = { target: 'NUMBER_TO_CALL', numberToCall: '5002' };

/** "al" places his calls from his desk phone "desk1". What the exchange is asked, and some events, make a trace. */
async function startDialling(options: StartOptions = {}) {
  const phone = await startWithSoftphone('communicationManager', options);
  const { company, root, onEvent } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  manager.setDialFromMode(true);
  root.participantManager.localParticipant.dialFrom = 'desk1';
  const trace: string[] = [];
  const { handle } = company;
  // The simulated exchange's own handler still runs afterwards, with `company` as its `this`.
  // Requests are only noted on their way.
  company.handle = (request, reply) => {
    // The operation is the element name in front of `Request`, and only where the telephony
    // namespace follows: `<makeCallRequest xmlns=…telephony` gives `makeCall`. Other requests
    // don't match, leave `operation` undefined and aren't noted.
    const [, operation] = /<(\w+)Request xmlns[^>]*telephony/.exec(request.body) ?? [];
    // Takes the text between the opening tag and the next `<`. A missing element gives undefined,
    // which the filter drops, so `<callee>5002</callee>` alone makes the entry `makeCall 5002`.
    const values = ['callRef', 'callee', 'autoAnswer'].map((name) => request.body.split(`<${name}>`)[1]?.split('<')[0]);
    if (operation) trace.push([operation, ...values].filter((text) => text).join(' '));
    handle.call(company, request, reply);
  };
  const shown = new Set(['callState', 'requestId', 'dialingDevice', 'callid', 'cause', 'labelKey']);
  onEvent(({ name, data: [info] }) => {
    if (!/3Pcc|MediaState|MediaOpened|dialingFailure|ErrorOccurred/.test(name)) return;
    // The values follow the order of the members in the event's object, not that of the set.
    // Members that aren't listed become empty arrays, which `flatMap` removes.
    const values = Object.entries(info as object).flatMap(([member, value]) => (shown.has(member) ? value : []));
    trace.push([name.replace('onComMg_', ''), ...values].join(' '));
  });
  const told = async (step: () => void, duration = 3) => {
    step();
    await seconds(duration);
    // Both listeners push into this very array, so it has to be emptied in place and not replaced.
    return trace.splice(0);
  };
  // Drops what the sign-in has left in the trace.
  await told(() => {});
  return { ...phone, manager, told };
}

test('the exchange calls from the device that the user has chosen', async () => {
  const { manager, told, company, root } = await startDialling();
  const first = await told(() => manager.createAudioCall(CY, 'r1'));
  expect(first.slice(0, 2)).toEqual(['makeCall 5002', '3PccDialingInProgress r1 desk1']);
  company.calls.act('cy', 'answer');
  expect(await told(() => {})).toEqual(['updateCallMediaState Conversation']);

  const [callId = ''] = Object.keys(manager.conversationContexts);
  const callRef = manager.getMyWuzAudioCallRef(callId);
  const add = () => manager.addOneAudioParticipantMore(BO, callId, 'r2');
  expect(await told(add)).toContain(`addParticipant ${callRef} 5001`);
  expect(company.calls.callsOf('bo')).toMatchObject([{ leg: { state: 'RINGING_INCOMING' } }]);
  // From here on the exchange refuses. The host hears of it in two events that both bear `r2`;
  // only the second one names the call and the step that failed.
  company.web.soap('ZukTelephony', 'addParticipant', () => new Refusal('ERROR_SERVICE', 'No'));
  expect(await told(add)).toEqual([
    `addParticipant ${callRef} 5001`,
    'ErrorOccurred GLOBAL_ZUK_ERROR r2',
    `dialingFailure r2 ${callId} ADD_PARTICIPANT_FAILURE`,
  ]);

  // The call with "cy" still goes on at "desk1". With this subtype a second call from there is
  // turned down before the exchange is asked: no `makeCall` shows up in the trace.
  Object.assign(root.participantManager.localParticipant.devices?.[0] ?? {}, { subType: 'KDX4410' });
  const again = () => manager.createAudioCall(CY, 'r3');
  expect(await told(again)).toEqual(['dialingFailure r3 DEVICE_USED_ALREADY_IN_CONVERSATION']);
  // From this device the request does go out, and the failure is told only after it.
  root.participantManager.localParticipant.dialFrom = 'MOBILE';
  expect(await told(again)).toEqual([
    'makeCall 5002',
    'dialingFailure r3 GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL',
    'ErrorOccurred GLOBAL_ZUK_ERROR r3',
  ]);
});

test('the session server calls numbers into a conference', async () => {
  const { manager, told, company, root } = await startDialling();
  company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5002' });
  await seconds(1);
  const [callId = ''] = Object.keys(manager.conversationContexts);
  // As a conference the call gets its new participants through `control_call` of the session
  // server, no longer through `addParticipant` of the exchange.
  Object.assign(manager.library.conversations.getCall(callId) ?? {}, { bix_conference: true });
  const called: string[] = [];
  company.session.answer('control_call', ({ fields }, reply) => {
    called.push([fields.buddyid, fields.privs, fields.type, fields.override_phone].join());
    reply.send(200);
  });
  await told(() => manager.addOneAudioParticipantMore(BO, callId, 'r1'));
  const outside = { target: 'NUMBER_TO_CALL', numberToCall: '030 123456' };
  await told(() => manager.addOneVideoParticipantMore(outside, callId, 'r1'));
  // The number is normalised before it is sent: `030 123456` becomes `+030123456`, which serves
  // both as id and as number to call. Asking for video still gives an audio leg.
  expect(called).toEqual(['5001,participant,audio,5001', '+030123456,participant,audio,+030123456']);
  expect(root.participantManager.additionalNumbers).toMatchObject({ '+030123456': '030123456' });
});

// The answer to `makeCall` and the call itself may come in either order, and the answer may lack
// the request id or the call reference. Either `q1` or `call:7` has to be enough to bring the two
// together, or the host would see the call open twice.
test.each([
  ['the answer', { requestId: 'q1', callRef: '' }],
  ['the answer', { requestId: 'q1', callRef: 'call:7' }],
  ['the answer', { requestId: '', callRef: 'call:7' }],
  ['the call', { requestId: 'q1', callRef: 'call:7' }],
])('the host hears once that a call is dialled: %s comes first, %o', async (first, names) => {
  const { manager, told, company } = await startDialling();
  company.web.soap('ZukTelephony', 'makeCall', names);
  const leg = (userid: string, ...pairs: string[]) =>
    company.session.pushTo('al', 'UpdateCallLeg', 'c1', userid, `l-${userid}`, 'audio', `userid=${userid}`, ...pairs);
  const rings = ['statustype=ringing', 'statuscode=2', 'wuz_capabilities=drop'];
  const steps = [
    () => manager.createAudioCall(CY, 'r1'),
    () => {
      // The call bears the request id, and the user's own leg the call reference. The leg of "cy"
      // comes only in a second update, after the first has been completed.
      company.session.pushTo('al', 'UpdateCall', 'c1', 'jeb.callData.state=DIALING', 'jeb.requestId=q1');
      leg('al@example.com', ...rings, 'creator=al@example.com', 'wuz_call_ref=call:7', 'wuz_drop=true');
      company.session.pushTo('al', 'UpdateCallEnd', 'c1');
      leg('cy@example.com', ...rings);
      company.session.pushTo('al', 'UpdateCallEnd', 'c1');
    },
  ];
  // Reversed, the server tells of the call three seconds before the host asks for it.
  if (first === 'the call') steps.reverse();
  const heard = [];
  for (const step of steps) heard.push(...(await told(step)));
  const opened = ['callMediaOpened Dialing', 'updateCallMediaState DialingDone'];
  expect(heard.filter((line) => line.includes('Media'))).toEqual(opened);
});

test('a call that the user has given up is ended when the exchange answers', async () => {
  const { manager, told, company, root } = await startDialling();
  const giveUp = () => {
    manager.createAudioCall(CY, 'r1');
    manager.releaseCall(undefined, undefined, 'r2', 'r1');
  };
  // Placing and releasing happen in one go, before the exchange can have answered. The host can
  // name the call only by its request id `r1`, and the `dropMe` requests follow once the exchange
  // has taken the call on.
  const [placed, ...drops] = await told(giveUp);
  expect([placed, drops.filter((line) => line.startsWith('dropMe')).length]).toEqual(['makeCall 5002', 6]);
  expect(drops.join()).not.toContain('3Pcc');
  expect([company.calls.callsOf('al'), manager.conversationContexts, root.communicationManager]).toMatchObject([
    [],
    {},
    { postConversationContexts: {} },
  ]);

  // The host hasn't heard yet that the exchange has taken it on.
  await told(() => manager.createAudioCall(CY, 'r1'), 0.3);
  expect(company.calls.callsOf('cy')).toHaveLength(1);
  await told(() => manager.releaseCall(undefined, undefined, 'r2', 'r1'));
  expect([company.calls.callsOf('cy'), manager.postConversationContexts]).toEqual([[], {}]);

  // The host knows its reference, and the server hasn't told of it yet.
  company.web.soap('ZukTelephony', 'makeCall', { requestId: '', callRef: 'call:7' });
  await told(() => manager.createAudioCall(CY, 'r3'));
  expect(await told(() => manager.releaseCall('call:7'))).toEqual(Array(6).fill('dropMe call:7'));
});
