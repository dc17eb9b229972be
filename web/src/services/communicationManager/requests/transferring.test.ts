/*
 * Checks the two ways in which the user gets out of a call while the other party stays connected:
 * joining the parties of two calls, and handing one call on to a destination. The tests run in a
 * simulated company and compare the whole list of requests and events, so an unexpected extra one
 * fails them too. Much of what they pin down is who gets the request, the softphone or the
 * exchange, and which failures are told before either is asked. Steps within a test share the same
 * calls, so their order matters.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { startAtComputer, startCalling } from '../../../../../dev/testing/calling';
import { startSignedIn } from '../../../../../dev/testing/middleware';
import { place, pyxCompany } from '../../../../../dev/testing/routing';
import type { RemoteParty } from './placingParties';

/** "bo" is on hold, and the user speaks with "cy". */
async function startPair(given?: Parameters<typeof startCalling>[0], deviceId?: string) {
  const phone = await startCalling(given);
  const { company, manager, talkTo } = phone;
  // The properties are evaluated in this order: "bo" is called first and gets session sip1, then
  // "cy" gets sip2. Swapped, the held and the active call would change places.
  const pair = { heldCallId: await talkTo('bo', deviceId), activeCallId: await talkTo('cy', deviceId) };
  const [held, active] = [pair.heldCallId, pair.activeCallId].map((id) => manager.getMyWuzAudioCallRef(id));
  // One entry for each call of that user, with the first names of the others in it: `['Cy']` is a
  // single call with Cy, `[]` no call at all.
  const partnersOf = (login: string) =>
    company.calls.callsOf(login).map(({ participants }) => participants.map(({ firstName }) => firstName).join());
  return { ...phone, pair, held, active, partnersOf };
}

test('the other parties of two calls are connected with each other', async () => {
  const { manager, pair, told, partnersOf } = await startPair();
  expect(await told(() => manager.transferCall({}, 'r'))).toEqual(['ErrorOccurred r MISSING_CALLID_PARAMETER']);
  // A call id for one side and a session id for the other don't make a pair. Nothing is asked, and
  // no failure is told either.
  expect(await told(() => manager.transferCall({ activeCallId: 'c1', heldSipSessionId: 's1' }))).toEqual([]);
  const sessions = { activeSipSessionId: 's2', heldSipSessionId: 's1' };
  expect(await told(() => manager.transferCall(sessions))).toEqual(['softphone TransferCall s2 s1']);
  // Named by their calls, the two are translated into the softphone's sessions, the active one
  // first.
  expect(await told(() => manager.transferCall(pair))).toEqual(['softphone TransferCall sip2 sip1']);
  expect([partnersOf('al'), partnersOf('bo')]).toEqual([[], ['Cy']]);
});

test('the exchange transfers what the softphone does not carry, or not alone', async () => {
  const { manager, pair, held, active, told, partnersOf, talkTo } = await startPair();
  // Messages in the held call are enough to take the transfer from the softphone to the exchange,
  // though both sessions are the softphone's.
  manager.needConversationContext(pair.heldCallId).mediasStatus.im = true;
  expect(await told(() => manager.transferCall(pair, 'r'))).toEqual([`exchange transfer ${active} ${held}`]);
  expect([partnersOf('al'), partnersOf('bo')]).toEqual([[], ['Cy']]);

  // The held call is unknown and so has no reference. The request goes out with the active one
  // alone, and the exchange's failure is passed on.
  const again = { heldCallId: 'c7', activeCallId: await talkTo('bo', 'desk1') };
  const callRef = manager.getMyWuzAudioCallRef(again.activeCallId);
  expect(await told(() => manager.transferCall(again, 'r'))).toEqual([
    `exchange transfer ${callRef}`,
    'ErrorOccurred r TRANSFER_ACTION_FAILED',
  ]);
  // A conference is turned down before the exchange is asked, so no request is in the list.
  Object.assign(manager.library.conversations.getCall(again.activeCallId) ?? {}, { bix_conference: true });
  expect(await told(() => manager.transferCall(again, 'r'))).toEqual([
    'dialingFailure r TRANSFER_WITH_CONFERENCE_FORBIDDEN',
  ]);
});

test('the messages of the held call go on with whoever has come into it', async () => {
  const { manager, pair, told, company } = await startPair();
  await startSignedIn('communicationManager', { company, login: 'bo' });
  manager.needConversationContext(pair.heldCallId).mediasStatus.im = true;
  // This fixed answer replaces the simulated transfer: it is accepted, but the calls stay as they
  // are.
  company.web.soap('ZukTelephony', 'transfer', {});
  const written = async (duration: number) => {
    await told(() => {}, duration);
    return company.session.commands.filter(({ action }) => action === 'send_im');
  };
  manager.transferCall(pair);
  // The message is sent neither at once nor by 1.1, but by 1.4, the sum of both waits.
  expect(await written(1.1)).toEqual([]);
  expect(await written(0.3)).toMatchObject([{ fields: { callid: pair.heldCallId, message: '', recips: BO } }]);
});

/**
 * The test above may use this constant, because its body runs only after the whole module has been
 * evaluated.
 */
const BO = 'bo@example.com';
/** A user of another company. */
const FRED = 'fred@x.org';
const numbered = (numberToCall?: string): RemoteParty => ({ target: 'NUMBER_TO_CALL', numberToCall });
const party = (participant?: RemoteParty['participant']): RemoteParty => ({ target: 'PART_MAIN_PHONE', participant });

test('a call is handed on to a number', async () => {
  const { manager, talkTo, told, company, root } = await startCalling();
  const { participantManager } = root;
  participantManager.party(BO);
  participantManager.storeLocalInformation(
    participantManager.newParticipant('s', { phoneNumber: '+1 (555) 010-9912', type: 'SPEED_DIAL' }),
  );
  participantManager.storeLocalInformation(
    participantManager.newParticipant('f', { userid: FRED, phoneNumber: '+33 (1) 23-45', type: 'FEDERATED_USER' }),
  );
  // This contact's id is itself what gets dialled: `#7*1` reaches the exchange unchanged.
  manager.library.buddies.addUsers([{ userid: '#7*1', alias: 'Door', type: 'phone' }]);
  root.systemManager.systemParameters.invitationPhones = [{ phone: '5990', label: '' }] as never;
  const callId = await talkTo('cy');
  const callRef = manager.getMyWuzAudioCallRef(callId);
  // Accepted but not carried out, so the same call can be handed on again for each destination
  // below.
  company.web.soap('ZukTelephony', 'blindTransfer', {});
  const to = (transferTo?: RemoteParty) => told(() => manager.blindTransfer({ callId, transferTo }, 'r'));
  // Each destination with the number that the exchange must get. A leading plus becomes 000 and
  // the punctuation goes: +33 (1) 23-45 turns into 0003312345. For "bo" the number known for his
  // id, 5001, wins over the 7 given with it.
  const numbers: [RemoteParty | undefined, string][] = [
    [numbered('5001'), '5001'],
    [numbered('+49 30 1234567'), '00049301234567'],
    [party({ userid: BO, phoneNumber: '7' }), '5001'],
    [party({ phoneNumber: '+1 (555) 010-9912' }), '00015550109912'],
    [party({ userid: FRED }), '0003312345'],
    [party({ userid: '#7*1' }), '#7*1'],
  ];
  for (const [destination, number] of numbers) {
    expect(await to(destination)).toEqual([`exchange blindTransfer ${callRef} ${number}`]);
  }
  // These fail before the exchange is asked to transfer, so the dialling failure is the only
  // entry. 5990 is refused because it was entered as an invitation phone above.
  const failures: [RemoteParty | undefined, string][] = [
    [{}, 'CALLEE_NUMBER_NOT_DEFINED'],
    [numbered(), 'CALLEE_NUMBER_NOT_DEFINED'],
    [numbered('5990'), 'TARGET_NUMBER_IS_BRIDGE_NUMBER'],
    [numbered('nobody'), 'INVALID_NUMBER'],
    [party(), 'CALLEE_NUMBER_NOT_DEFINED'],
    [party({ userid: 'x@example.com' }), 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL'],
  ];
  for (const [destination, cause] of failures) expect(await to(destination)).toEqual([`dialingFailure r ${cause}`]);
  // No destination at all is passed over silently, unlike an empty one, which is told as a
  // failure.
  expect(await to()).toEqual([]);
  // The numbering service now answers without a number, which counts as an invalid one.
  company.web.soap('ZukNumbering', 'makeDialablePhoneNumber', {});
  expect(await to(numbered('03012345'))).toEqual(['dialingFailure r INVALID_NUMBER']);

  company.web.soap('ZukTelephony', 'blindTransfer', () => new Refusal('ERROR_SERVICE', 'No'));
  // A refused transfer is told twice, as an error and as a dialling failure. The first entry is
  // left out of the comparison.
  expect((await to(numbered('5001'))).slice(1)).toEqual([
    'ErrorOccurred r BLINDTRANSFER_ACTION_FAILED',
    'dialingFailure r INVALID_NUMBER',
  ]);
  const hand = (call: object) => told(() => manager.blindTransfer({ transferTo: numbered('5001'), ...call }, 'r'));
  expect(await hand({ callId: 'c7' })).toEqual([]);
  expect(await hand({})).toEqual(['ErrorOccurred r MISSING_CALLID_PARAMETER']);
  // A session named without a call goes straight to the softphone.
  expect(await hand({ sipSessionId: 'sip1' })).toEqual(['softphone ReferToAudio sip1 5001']);
});

test('a call is handed on to a colleague once somebody has said what his number is', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const callId = await talkTo('cy');
  const callRef = manager.getMyWuzAudioCallRef(callId);
  company.web.soap('ZukTelephony', 'blindTransfer', {});
  // Only profile requests are held back; the transfer itself is answered without delay.
  const delay = (time: number) => company.delayRequests(time, ({ body }) => body.includes('getContactProfile'));
  delay(5);
  const hand = (participant: RemoteParty['participant'], time: number) =>
    told(() => manager.blindTransfer({ callId, transferTo: party(participant) }, 'r'), time);
  // The profile takes 5, so nothing has been sent at 4.9. The further wait of 1 takes in the
  // answer and the transfer.
  expect(await hand({ userid: BO }, 4.9)).toEqual([]);
  expect(await told(() => {}, 1)).toEqual([`exchange blindTransfer ${callRef} 5001`]);
  // A given number needn't be looked up.
  expect(await hand({ phoneNumber: '5003' }, 1)).toEqual([`exchange blindTransfer ${callRef} 5003`]);
  // The profile would take 60, but the failure is told between 19.9 and 20.9: the wait for a
  // number is limited.
  delay(60);
  expect(await hand({ userid: 'dee@example.com' }, 19.9)).toEqual([]);
  expect(await told(() => {}, 1)).toEqual(['dialingFailure r CALLEE_NUMBER_NOT_DEFINED']);
});

test('a PYX user hands no call on to a device of his that can not take it', async () => {
  const { manager, talkTo, told, company } = await startCalling({ company: pyxCompany() });
  const [desk, mobile] = ['5000', '7000'];
  const callId = await talkTo('bo', desk);
  // This second call keeps the mobile busy, which is why the first call can't be handed on to it.
  await talkTo('cy', mobile);
  const to = (number: string) => told(() => manager.blindTransfer({ callId, transferTo: numbered(number) }, 'r'));
  const refused = (reason: string) => [`dialingFailure r SWITCH_DEVICE_FOR_CT_USER_NOT_ACCEPTABLE_DUE_TO_${reason}`];
  expect(await to(mobile)).toEqual(refused('MOBILE_ALREADY_BUSY'));
  // With the user's calls forwarded at once, his desk phone can't take the call either, and again
  // nothing reaches the exchange.
  const forwardRoute = { destination: [place('VOICEMAIL', '', true)] };
  await told(() => company.routing.act('al', 'setRoutes', { forwardRoute: [forwardRoute] }));
  expect(await to(desk)).toEqual(refused('IMMEDIATE_FORWARD'));
});

test("the softphone hands on the calls of the user's computer", async () => {
  const { manager, talkTo, told } = await startAtComputer();
  const call = { callId: await talkTo('bo'), transferTo: numbered('5002') };
  const context = manager.needConversationContext(call.callId);
  // As long as the session's id is only this placeholder, the softphone can't be told which
  // session to hand on. Nothing is asked, the exchange doesn't step in, and no failure is told.
  context.SIPSessionId = 'NotYetDefined';
  expect(await told(() => manager.blindTransfer(call, 'r'))).toEqual([]);
  context.SIPSessionId = 'sip1';
  expect(await told(() => manager.blindTransfer(call, 'r'))).toEqual(['softphone ReferToAudio sip1 5002']);
});
