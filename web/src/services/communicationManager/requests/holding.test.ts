/*
 * Holds, takes back and alternates calls, and checks whether the softphone or the exchange gets
 * the command. A call on the softphone goes by its session, one on a desk phone by device and call
 * reference. The later tests reach rarer states by changing the manager's records in place: a leg
 * without a device, a service on the line, a phone of another type. The last one loses the
 * exchange's answers, so that requests are repeated.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { startCalling } from '../../../../../dev/testing/calling';

test('a call is put aside and taken back where it runs', async () => {
  const { manager, talkTo, told, softphone } = await startCalling();
  // The second call puts the first one on hold, so the test starts with one held call on the
  // softphone and one active call at the desk.
  const [onPhone, onDesk] = [await talkTo('bo'), await talkTo('cy', 'desk1')];
  const callRef = manager.getMyWuzAudioCallRef(onDesk);
  const audio = () => [onPhone, onDesk].map((id) => manager.getConversationContext(id)?.audioFsm.current);
  expect(audio()).toEqual(['OnHold', 'Conversation']);
  expect(await told(() => manager.holdCall({ callId: onDesk }))).toEqual([`exchange hold desk1 ${callRef}`]);
  expect(await told(() => manager.retrieveCall({ callId: onPhone }))).toEqual(['softphone ResumeCall sip1']);
  expect(audio()).toEqual(['Conversation', 'OnHold']);
  expect(await told(() => manager.alternateCall({ callId: onDesk }))).toEqual([`exchange alternate desk1 ${callRef}`]);
  expect(audio()).toEqual(['OnHold', 'Conversation']);
  // The softphone gets `ResumeCall` for alternating as well as for taking back. The exchange has a
  // request of its own for each.
  expect(await told(() => manager.alternateCall({ callId: onPhone }))).toEqual(['softphone ResumeCall sip1']);
  expect(await told(() => manager.holdCall({ callId: onPhone }))).toEqual(['softphone HoldCall sip1']);

  // A session that the host only knows by its id, and one that the softphone doesn't have.
  softphone.onCommand = () => {};
  expect(await told(() => manager.holdCall({ sipSessionId: 'sip7' }))).toEqual(['softphone HoldCall sip7']);
  // With either value the call has no usable session on the softphone, so the hold has to go to
  // the exchange.
  for (const SIPSessionId of ['NotYetDefined', 'SIP_MdwSession_1']) {
    Object.assign(manager.getConversationContext(onDesk) ?? {}, { SIPSessionId });
    expect(await told(() => manager.holdCall({ callId: onDesk }))).toContain(`exchange hold desk1 ${callRef}`);
  }
});

test('the exchange says where the user speaks when nothing else does', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const callId = await talkTo('bo', 'desk1');
  const leg = manager.myAudio(callId);
  const callRef = leg?.wuz_call_ref;
  // Changes the very leg that the manager reads, so its next lookup finds no device.
  const forget = () => Object.assign(leg ?? {}, { device_id: undefined });
  forget();
  // Taking back and alternating don't ask the exchange for the device. They end without a command
  // and without an error for the host.
  expect(await told(() => manager.retrieveCall({ callId }, 'r'))).toEqual([]);
  expect(await told(() => manager.alternateCall({ callId }, 'r'))).toEqual([]);
  // The answer supplies desk1, which is written into the leg before the hold is tried again. That
  // is why the device has to be forgotten once more below.
  expect(await told(() => manager.holdCall({ callId }, 'r'))).toEqual([
    'exchange getTelephonicState',
    `exchange hold desk1 ${callRef}`,
  ]);
  forget();
  // The call is on hold by now, so the exchange's state yields no active device for it, and the
  // hold fails instead of asking again.
  const failed = ['exchange getTelephonicState', 'ErrorOccurred r HOLD_ACTION_FAILED'];
  expect(await told(() => manager.holdCall({ callId }, 'r'))).toEqual(failed);
  company.web.soap('ZukTelephony', 'getTelephonicState', () => new Refusal('ERROR_SERVICE', 'No'));
  expect(await told(() => manager.holdCall({ callId }, 'r'))).toEqual(failed);
});

test('what is in the way of a call on its device is told, and what the exchange refuses', async () => {
  const { manager, talkTo, told, root } = await startCalling();
  const [one, other] = [await talkTo('bo', 'desk1'), await talkTo('cy', 'desk1')];
  const call = { callId: other };
  // Keeps the last word of each line, which for an error is its label.
  const refused = async (step: () => void) => (await told(step)).map((text) => text.split(' ').at(-1));
  expect(await refused(() => manager.holdCall({}))).toEqual(['MISSING_CALLID_PARAMETER']);

  const legs = Object.values(manager.library.conversations.getCall(one)?.legs ?? {});
  const capabilities = manager.needConversationContext(one).localParticipantCapabilities;
  Object.assign(legs[0] ?? {}, { wuz_type: ' SERVICE' });
  expect(await refused(() => manager.holdCall({ callId: one }))).toEqual(['OPERATION_IMPOSSIBLE_WITH_A_SERVICE']);
  // The service is on the line of the first call, but both calls are on desk1, so it stands in the
  // way of the second one too.
  expect(await refused(() => manager.retrieveCall(call))).toEqual(['OPERATION_IMPOSSIBLE_WITH_A_SERVICE']);
  capabilities.ableToRetrieve = false;
  const held = 'ACTION_FORBIDDEN_ALREADY_HOLD_CALL_ON_CURRENT_DEVICE';
  // The leg is still a service's here: the held call is the reason that gets told when both apply.
  expect(await refused(() => manager.retrieveCall(call))).toEqual([held]);
  capabilities.ableToRetrieve = true;
  Object.assign(legs[0] ?? {}, { wuz_type: ' USER' });

  // He speaks: there is nothing to take back.
  expect(await refused(() => manager.retrieveCall(call))).toContain('RETRIEVE_ACTION_FAILED');
  // This type is one of those on which calls are held by hand. Hold and retrieve end silently
  // there, while alternating still sends its one request.
  Object.assign(root.participantManager.localParticipant.getDataOfThisDevice('desk1') ?? {}, { subType: 'KDX4410' });
  expect(await refused(() => manager.retrieveCall(call))).toEqual([]);
  expect(await refused(() => manager.holdCall(call))).toEqual([]);
  expect(await refused(() => manager.alternateCall(call))).toHaveLength(1);
});

test('what the exchange has done is no failure when its answer gets lost and it refuses to do it again', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const heldCallId = await talkTo('dee', 'desk1');
  const call = { callId: await talkTo('bo', 'desk1') };
  // Requests without `_retry=1` are carried out, but their answers get lost. The repeated request
  // is answered, and by then the action has been done already.
  company.loseAnswers(({ path, query }) => path.includes('ZukTelephony') && query !== '_retry=1');
  // Takes the second word, so "exchange hold desk1 …" becomes "hold". An error told to the host
  // would add a third entry to the lists below.
  const actions = async (step: () => void) => (await told(step, 7)).map((text) => text.split(' ')[1]);
  expect(await actions(() => manager.holdCall(call))).toEqual(['hold', 'hold']);
  expect(await actions(() => manager.retrieveCall(call))).toEqual(['retrieve', 'retrieve']);
  expect(await actions(() => manager.mergeCall({ heldCallId, activeCallId: call.callId }))).toEqual(['merge', 'merge']);
  const transferTo = { target: 'NUMBER_TO_CALL', numberToCall: '5002' } as const;
  expect(await actions(() => manager.blindTransfer({ ...call, transferTo }))).toEqual([
    'blindTransfer',
    'blindTransfer',
  ]);
});
