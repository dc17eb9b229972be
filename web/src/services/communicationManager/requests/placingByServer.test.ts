/*
 * Checks calls that the exchange or the session server places for the user, from his desk phone
 * instead of the softphone. The tests follow a request from the manager to the simulated company
 * and back to the host, by way of two independent channels: the answer of the web service and the
 * call events of the session server. Much of the code deals with these disagreeing, when an answer
 * is lost, refused or late, or when the user gives up in between. `startDialling` prepares the
 * phone, `told` returns the lines of one step, and `states` returns the events since it was last
 * called.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { startCalling } from '../../../../../dev/testing/calling';
import { seconds } from '../../../../../dev/testing/middleware';

const BO = { target: 'NUMBER_TO_CALL', numberToCall: '5001' };
const CY = { target: 'NUMBER_TO_CALL', numberToCall: '5002' };

/** "al" places his calls from his desk phone. `states` gives what the host has heard of them since the last look. */
async function startDialling() {
  const phone = await startCalling();
  phone.manager.setDialFromMode(true);
  phone.root.participantManager.localParticipant.dialFrom = 'desk1';
  const states: string[] = [];
  // Two kinds of events are noted in one list, so their order can be tested: the state of the
  // call, and the request id with the device that dials.
  phone.onEvent(({ name, data }) => {
    const { callState, requestId, dialingDevice } = data[0] as Readonly<Record<string, string>>;
    if (/MediaOpened|MediaState/.test(name)) states.push(String(callState));
    if (name.includes('3Pcc')) states.push(`${requestId} from ${dialingDevice}`);
  });
  // `splice(0)` hands out the noted states and empties the list, so a later look doesn't see them
  // again.
  return { ...phone, states: () => states.splice(0) };
}

test('the exchange calls from the device that the user has chosen', async () => {
  const { manager, told, states, company, root } = await startDialling();
  const call = (requestId: string) => told(() => manager.createAudioCall(CY, requestId));
  expect(await call('r1')).toEqual(['exchange makeCall desk1 5002']);
  company.calls.act('cy', 'answer');
  await seconds(1);
  expect(states()).toEqual(['r1 from desk1', 'DialingDone', 'Calling', 'Conversation']);

  const [callId = ''] = Object.keys(manager.conversationContexts);
  // The exchange knows the call by its audio reference, not by the conversation's id, so the
  // expected line is built from the former.
  const asked = `exchange addParticipant ${manager.getMyWuzAudioCallRef(callId)} 5001`;
  const add = () => told(() => manager.addOneAudioParticipantMore(BO, callId, 'r2'));
  expect(await add()).toEqual([asked]);
  expect(company.calls.callsOf('bo')).toMatchObject([{ leg: { state: 'RINGING_INCOMING' } }]);
  company.web.soap('ZukTelephony', 'addParticipant', () => new Refusal('ERROR_SERVICE', 'No'));
  const failed = ['ErrorOccurred r2 GLOBAL_ZUK_ERROR', 'dialingFailure r2 ADD_PARTICIPANT_FAILURE'];
  expect(await add()).toEqual([asked, ...failed]);

  const { localParticipant } = root.participantManager;
  // With this subtype the desk phone, which is still in the first call, counts as occupied. The
  // check comes before the exchange is asked, hence no `makeCall` in the expected lines.
  Object.assign(localParticipant.getDataOfThisDevice('desk1') ?? {}, { subType: 'KDX4410' });
  expect(await call('r3')).toEqual(['dialingFailure r3 DEVICE_USED_ALREADY_IN_CONVERSATION']);
  // Another device isn't held up by the call on the desk phone: the exchange is asked, and the
  // failure comes from there.
  localParticipant.dialFrom = 'MOBILE';
  expect(await call('r3')).toEqual([
    'exchange makeCall MOBILE 5002',
    'dialingFailure r3 GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL',
    'ErrorOccurred r3 GLOBAL_ZUK_ERROR',
  ]);
});

test('an answer that gets lost is a failure only where the exchange calls nobody', async () => {
  const { manager, told, company } = await startDialling();
  const call = () => told(() => manager.createAudioCall(CY, 'r1'), 11);
  const asked = 'exchange makeCall desk1 5002';
  const failed = ['dialingFailure r1 GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL', 'ErrorOccurred r1 GLOBAL_ZUK_ERROR'];
  const services = '/api/services/ZukTelephony';
  // Here the connection is cut before the company handles the request, so no call begins and the
  // failure is real. `loseAnswers` further down lets the request be carried out and loses just the
  // reply.
  const loseRequests = company.route(services, (_request, reply) => reply.cut());
  expect(await call()).toEqual([asked, ...failed]);
  loseRequests();

  company.loseAnswers(({ path }) => path.startsWith(services));
  expect(await call()).toEqual([asked]);
  company.calls.act('cy', 'answer');
  const [callId = ''] = Object.keys(manager.conversationContexts);
  const add = () => manager.addOneAudioParticipantMore(BO, callId, 'r2');
  expect(await told(add, 11)).toEqual([expect.stringContaining('exchange addParticipant')]);
  // Shows that the exchange did ring the colleague, so the silence towards the host is right.
  expect(company.calls.callsOf('bo')).toHaveLength(1);
  // The call is over when its failure would be told.
  company.calls.act('al', 'dropMe');
  await seconds(1);
  // The call begins and is rejected after two seconds, long before the eleven are over. That it
  // existed has to be remembered: looking for a running call at the end would find none and tell a
  // failure.
  setTimeout(() => company.calls.act('cy', 'reject'), 2000);
  expect(await call()).toEqual([asked]);
  expect(company.calls.callsOf('al')).toEqual([]);

  // While the session server can't be reached, nobody could tell of the call.
  company.session.pipe?.cut();
  // One second is enough here, unlike the eleven above: without the session server there is no
  // point in waiting for news of a call.
  expect(await told(() => manager.createAudioCall(CY, 'r1'), 1)).toEqual([asked, ...failed]);
});

test('a refusal is a failure at once, though the call has begun', async () => {
  const { manager, told, company } = await startDialling();
  // The stub starts the call itself and then refuses, so both signs contradict each other. An
  // explicit refusal counts more than the call, whereas a lost answer would leave the decision to
  // the call.
  company.web.soap('ZukTelephony', 'makeCall', () => {
    company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5002' });
    return new Refusal('ERROR_SERVICE', 'No');
  });
  expect(await told(() => manager.createAudioCall(CY, 'r1'))).toContain('ErrorOccurred r1 GLOBAL_ZUK_ERROR');
});

test('the session server calls numbers into a conference', async () => {
  const { manager, told, company, root } = await startDialling();
  company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5002' });
  await seconds(1);
  const [callId = ''] = Object.keys(manager.conversationContexts);
  // Turns the running call into a conference. From then on the session server is asked to add
  // people, and the expected lines begin with `server add` in place of `exchange addParticipant`.
  Object.assign(manager.library.conversations.getCall(callId) ?? {}, { bix_conference: true });
  const outside = { target: 'NUMBER_TO_CALL', numberToCall: '030 123456' };
  expect([
    ...(await told(() => manager.addOneAudioParticipantMore(BO, callId, 'r1'))),
    ...(await told(() => manager.addOneVideoParticipantMore(outside, callId, 'r1'))),
  ]).toEqual(['server add 5001 participant audio 5001', 'server add +030123456 participant audio +030123456']);
  // The number as it was dialled stays findable under its canonical form: `+030123456` leads to
  // `030123456`.
  expect(root.participantManager.additionalNumbers).toMatchObject({ '+030123456': '030123456' });
  // Somebody else gets the desk phone of the one who was called.
  company.people.hire('bo', { officePhone: '4001' });
  // `5001` was the colleague's number when it was added above. A lookup by number must now yield
  // its new owner and not the person remembered from that call.
  company.people.hire('eve', { officePhone: '5001' });
  root.participantManager.party('eve@example.com');
  await seconds(1);
  expect(root.participantManager.party('5001')?.login).toBe('eve');
});

// The answer and the call events are matched by request id `q1`, by reference `call:7` or by both.
// The rows leave out one or the other, and the last one lets the events arrive before the call is
// even asked for.
test.each([
  ['the answer', { requestId: 'q1', callRef: '' }],
  ['the answer', { requestId: 'q1', callRef: 'call:7' }],
  ['the answer', { requestId: '', callRef: 'call:7' }],
  ['the call', { requestId: 'q1', callRef: 'call:7' }],
])('the host hears once that a call is dialled: %s comes first, %o', async (first, names) => {
  const { manager, states, company } = await startDialling();
  company.web.soap('ZukTelephony', 'makeCall', names);
  const leg = (userid: string, ...pairs: string[]) =>
    company.session.pushTo('al', 'UpdateCallLeg', 'c1', userid, `l-${userid}`, 'audio', `userid=${userid}`, ...pairs);
  const rings = ['statustype=ringing', 'statuscode=2', 'wuz_capabilities=drop'];
  const steps = [
    () => manager.createAudioCall(CY, 'r1'),
    () => {
      // The events carry both names: `q1` with the call and `call:7` with the user's own leg. The
      // other party's leg follows in an update of its own.
      company.session.pushTo('al', 'UpdateCall', 'c1', 'jeb.callData.state=DIALING', 'jeb.requestId=q1');
      leg('al@example.com', ...rings, 'creator=al@example.com', 'wuz_call_ref=call:7', 'wuz_drop=true');
      company.session.pushTo('al', 'UpdateCallEnd', 'c1');
      leg('cy@example.com', ...rings);
      company.session.pushTo('al', 'UpdateCallEnd', 'c1');
    },
  ];
  if (first === 'the call') steps.reverse();
  for (const step of steps) {
    step();
    await seconds(1);
  }
  // The line with the device is left out because just the states are counted. A call matched
  // twice, or not recognised as the same one, would show up as a repeated state.
  expect(states().filter((state) => state !== 'r1 from desk1')).toEqual(['Dialing', 'DialingDone']);
});

test('a call that the user has given up is ended when the exchange answers', async () => {
  const { manager, told, states, company } = await startDialling();
  // There is no call id yet, so the call is given up by its request id `r1`; `r2` belongs to the
  // release itself. Polling each millisecond hits the moment when the request is out and its
  // answer isn't back.
  const giveUp = () => {
    manager.createAudioCall(CY, 'r1');
    // He hangs up as soon as the exchange is asked.
    const timer = setInterval(() => {
      if (!company.requests.at(-1)?.body.includes('makeCallRequest')) return;
      clearInterval(timer);
      manager.releaseCall(undefined, undefined, 'r2', 'r1');
    }, 1);
  };
  const [placed, ...drops] = await told(giveUp, 3);
  // After the single `makeCall` come the six lines of the attempts to end the call. The host isn't
  // told of the dialling device, as the call was given up before.
  expect([placed, drops.length]).toEqual(['exchange makeCall desk1 5002', 6]);
  expect(states()).not.toContain('r1 from desk1');
  expect(company.calls.callsOf('al')).toEqual([]);

  // The host hasn't heard yet that the exchange has taken the call on.
  await told(() => manager.createAudioCall(CY, 'r1'), 0.3);
  // Proves that the call already exists at the exchange after 0.3 seconds, so the release that
  // follows has something to end. Afterwards no context of it may be left either.
  expect(company.calls.callsOf('cy')).toHaveLength(1);
  await told(() => manager.releaseCall(undefined, undefined, 'r2', 'r1'));
  expect([company.calls.callsOf('cy'), manager.postConversationContexts]).toEqual([[], {}]);

  // The host knows the call's reference, and the session server hasn't told of the call yet.
  company.web.soap('ZukTelephony', 'makeCall', { requestId: '', callRef: 'call:7' });
  await told(() => manager.createAudioCall(CY, 'r3'));
  // The stub began no real call, so `call:7` is known from the answer alone. The drop is sent to
  // the exchange by that reference, six times within the three seconds.
  expect(await told(() => manager.releaseCall('call:7'), 3)).toEqual(Array(6).fill('exchange dropMe call:7'));
});
