/*
 * Drives a signed-in communication manager through changes on the development server, and compares
 * what the host then hears with what an update of the call has to yield. Each test takes its own
 * setup from `start`: `change` alters the server's conversation and waits for the update, `add`
 * puts a leg into it in the same way, and `heard` reads the events. Reading uses events up,
 * whatever their kind, so the order of the looks matters as much as that of the changes.
 */
import { expect, test, vi } from 'vitest';
import type { Conversation, Leg } from '../../../../dev/server/conversations';
import { type StartOptions, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';
import { CLocalSIPConversationContext } from './records';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'] as const;

/** "al" owns the conversation "c1", in which "bo" and "cy" are expected. */
async function start(options: StartOptions = {}) {
  const phone = await startSignedIn('communicationManager', options);
  const { company, root, events } = phone;
  const { conversations } = company;
  const manager = root.communicationManager as CCommunicationManager;
  manager.library.conversations.add('c1');
  const context = manager.getConversationContext('c1') as CConversationContext;
  for (const userid of [AL, BO, CY]) {
    const participant = manager.getUserCompleteInfo(userid);
    if (participant) context.addNewParticipantStatus(participant);
  }
  await seconds(1);
  // The tests count on `begin` handing back the same "c1" each time, as legs from one step must
  // still be there in the next.
  const change = async (step: (conversation: Conversation) => void) => {
    conversations.change(() => step(conversations.begin(AL, 'c1')));
    await seconds(1);
  };
  // `more` is spread last and so overrides the creator and the state "ACTIVE". The leg returned is
  // the server's own object: alter it inside `change`, or no update follows.
  const add = async (userid: string, type: string, more: Partial<Leg> = {}) => {
    let leg: Leg | undefined;
    await change((conversation) => {
      leg = conversations.addLeg(conversation, { type, userid, creator: AL, state: 'ACTIVE', ...more });
    });
    return leg as Leg;
  };
  /** What the host has heard of one kind since the last look. */
  const heard = (kind: string) =>
    events().flatMap(([name, info]) => (name === `onComMg_${kind}` ? [info as Record<string, unknown>] : []));
  // Matches no event, and serves only to use up those of the setup, so that a test starts with
  // none.
  heard('');
  return { ...phone, manager, context, change, add, heard };
}

test('the host hears of a communication as it changes', async () => {
  const { context, change, add, heard, manager } = await start();
  const told = () => heard('communicationInformations');
  const rename = (subject: string, ...more: Leg[]) =>
    change(({ pairs }) => {
      pairs['subject'] = subject;
      for (const leg of more) leg.isRecording = true;
    });
  const leg = await add(AL, 'audio');
  told();
  // Without this flag `takeInformations` returns before it notes anything, so "Lunch" is neither
  // told nor remembered.
  context.event_onComMg_newCommunication_AlreadySent = false;
  await rename('Lunch');
  expect(told()).toEqual([]);
  context.event_onComMg_newCommunication_AlreadySent = true;
  await rename('Dinner');
  const dinner = { callId: 'c1', owner: AL, subject: 'Dinner', recording: false, meetingRecordingOnGoing: false };
  expect(told()).toEqual([{ ...dinner, communicationOwner: expect.objectContaining({ userid: AL }) }]);
  // A further leg changes none of the compared fields, and they have been told already, hence no
  // second event.
  await add(BO, 'audio');
  expect(told()).toEqual([]);
  // A recording is told with an event of its own.
  await rename('Supper', leg);
  // The subject is told first, still with the old `recording`. The check for recordings runs later
  // in the same update and tells the call again with true.
  expect(told()).toMatchObject([
    { subject: 'Supper', recording: false },
    { subject: 'Supper', recording: true },
  ]);
  manager.markAsClosing('c1');
  await rename('Breakfast');
  // The new subject is stored even while the user is closing the communication; just the telling
  // is held back.
  expect([told(), context.communicationInformations.subject]).toEqual([[], 'Breakfast']);
});

test('the messages open and close with the leg of the user, whoever has shared something there', async () => {
  const { context, change, add, heard, root } = await start();
  const sharing = {
    isThereAPublishingIntoThisCommunication: vi.fn(),
    stopSharingIfIAmIAPublisherInThisCommunication: vi.fn(),
    checkIfViewerLegActiveOnLocalDevice: vi.fn(() => true),
  };
  // Taken before the spy is set, and bound to `root`: the mock passes the other slots on to it,
  // and would call itself if it looked the method up later.
  const startedManager = root.startedManager.bind(root);
  vi.spyOn(root, 'startedManager').mockImplementation((slot) =>
    slot === 'sharingManager' ? (sharing as never) : (startedManager(slot) as never),
  );
  const told = () => heard('updateMedia').map(({ mediasStatus }) => mediasStatus as Record<string, boolean>);
  const old = await add(AL, 'im', { state: 'RINGING_INCOMING' });
  expect(told()).toMatchObject([{ im: true }]);
  expect(sharing.isThereAPublishingIntoThisCommunication).toHaveBeenCalledWith('c1');
  // Nothing in the test sets this state. The leg came in pending, so the update made the manager
  // join the messages.
  expect(old.state).toBe('ACTIVE');

  const viewer = await add(AL, 'appshare_viewer');
  expect(told()).toMatchObject([{ im: true, sharing: true }]);
  // He is back after a break, and the server lets his old leg go.
  const leg = await add(AL, 'im');
  await change(() => {
    old.state = 'GONE';
  });
  // `im` is read from whichever leg the user has now, not from the one that went. The new leg
  // keeps it true, so there is no news to tell.
  expect([told(), context.mediasStatus.im]).toEqual([[], true]);

  // The messages wait for the application that he still looks at.
  context.IMLegToReleaseWhenThisViewerLegIsReleased = viewer.id;
  await add(BO, 'im');
  await change(() => {
    viewer.state = 'GONE';
  });
  // With the awaited viewer leg gone and no other one left, `closeMessages` resets the mark to -1
  // and drops the user's message leg.
  expect([leg.state, context.IMLegToReleaseWhenThisViewerLegIsReleased]).toEqual(['GONE', -1]);
  // Two updates: the first ends the sharing, and the drop that it caused brings the second, which
  // ends the messages.
  expect(told()).toMatchObject([{ sharing: false }, { im: false }]);
});

test('the host hears how everybody takes part', async () => {
  const { context, change, add, heard } = await start();
  const told = () =>
    heard('participantStatus').map(({ participant, statusInformation }) => [
      (participant as { userid: string }).userid,
      statusInformation,
    ]);
  const own = await add(AL, 'audio');
  const bo = await add(BO, 'audio', { state: 'RINGING_INCOMING' });
  const shown = {
    audioMuted: false,
    leader: true,
    onHold: false,
    imLeg: false,
    audioLeg: true,
    appshareLeg: false,
    appshareViewerLeg: false,
    isAudioAnswered: true,
    isAudioDroppedOnError: false,
    audioDroppedWithErrorCode: '0',
  };
  // `sipMuted` and `videoMuted` are expected for the user himself only; `toEqual` would fail if
  // the other party had them with a value.
  expect(told()).toEqual([
    [AL, { ...shown, leader: false, sipMuted: false, videoMuted: false }],
    [BO, { ...shown, leader: false, isAudioAnswered: false }],
  ]);
  await change(() => {
    Object.assign(own, { isMuted: true, isLeader: true });
    Object.assign(bo, { state: 'HELD', isHolding: true });
  });
  expect(told()).toMatchObject([
    [AL, { audioMuted: true, leader: true }],
    [BO, { onHold: true, isAudioAnswered: true }],
  ]);
  // He has taken the call on another phone of his, under its number.
  const other = await add('5001', 'audio');
  await change(() => {
    bo.state = 'GONE';
  });
  // The leg under "5001" now stands for him: `audioLeg` stays true, and `onHold` falls back to
  // false because that leg isn't held.
  expect(told()).toMatchObject([[BO, { onHold: false, audioLeg: true }]]);
  await change(() => {
    Object.assign(other, { state: 'GONE', error: '486' });
  });
  await add(BO, 'im', { isLeader: true });
  // The error of the dropped leg lasts until his next leg: "486" is told first, then the message
  // leg sets the code back to "0".
  expect(told()).toMatchObject([
    [BO, { audioLeg: false, isAudioDroppedOnError: true, audioDroppedWithErrorCode: '486' }],
    [BO, { imLeg: true, leader: true, creator: AL, isAudioDroppedOnError: false, audioDroppedWithErrorCode: '0' }],
  ]);
  expect(context.participantsStatus[BO]).toMatchObject({ imPresence: 'online', imAddressUsed: BO });
  expect([context.serializeParticipantStatus('eve@example.com'), context.serializeParticipantStatus('')]).toEqual([
    {},
    {},
  ]);
});

test('whoever is still being looked for has a status as soon as he can', async () => {
  const { company, context, manager, add, heard } = await start();
  const { email: userid } = company.people.hire('dee', { email: 'Dee@Example.com' });
  await add(AL, 'audio');
  heard('');
  const outside = '0301234567';
  const [colleague, stranger] = [userid, outside].map((id) => {
    const participant = manager.getUserCompleteInfo(id);
    return participant && context.addNewParticipantStatus(participant);
  });
  // The colleague is found at once and has a status without audio; the outside number gets none
  // yet.
  expect([colleague?.audioLeg, stranger]).toEqual([false, undefined]);
  // Who the stranger is becomes known later.
  await add(outside, 'audio');
  await add(userid, 'audio');
  // The type has a leading blank on purpose: the host must still hear "SERVICE". `isactive` comes
  // as text and is told as `speaker`.
  await add('5999', 'audio', { pairs: { wuz_type: ' SERVICE', isactive: 'true' } });
  expect(heard('participantStatus')).toMatchObject([
    { participant: { phoneNumber: outside, type: 'UNKNOWN' }, statusInformation: { audioLeg: true } },
    { participant: { userid, type: 'USER' }, statusInformation: { audioLeg: true } },
    { participant: { userid: '5999', type: 'SERVICE' }, statusInformation: { audioLeg: true, speaker: true } },
  ]);
});

test('the bridge calls the user for the audio of his own conference', async () => {
  const { context, manager, root, heard } = await start();
  // Set on the client's own call and not through `change`, so no update from the server takes part
  // in this test.
  const call = context.conversation?.call;
  Object.assign(call ?? {}, { owner: AL, bix_conference: true });
  root.systemManager.systemParameters.invitationPhones = [{ phone: '5900' }] as never;
  const session = new CLocalSIPConversationContext('sip1', 'u1', 'SIP_incoming');
  manager.sipContextsStorage['sip1'] = session;
  Object.assign(context, { SIPSessionId: 'sip1' });
  context.mediasStatus.audio = true;
  const inAudio = () => context.serializeParticipantStatus(AL)?.audioLeg;
  expect(inAudio()).toBe(false);
  session.sipRemotePartyNumber = '5900';
  // The number now matches an invitation phone, so the serialized status shows audio, while the
  // stored one stays false.
  expect([inAudio(), context.participantsStatus[AL]?.audioLeg]).toEqual([true, false]);
  expect(heard('audioMediaInvitation')).toMatchObject([
    { callId: 'c1', sipSessionId: 'sip1', callerInfo: { phoneNumber: '5900', isAnonymous: false }, participants: [] },
  ]);
  session.state = 'SIP_Connected';
  expect([inAudio(), heard('audioMediaInvitation')]).toEqual([true, []]);
});

test('a failure in one step hides nothing of the others', async () => {
  const { context, add, events } = await start();
  // Makes `noteDevice` throw as it writes the state of "desk1", which ends the guarded step
  // `takeUpdate` early. The later steps must run all the same.
  Object.freeze(context.mapOfDevicesStates);
  await add(AL, 'audio', { deviceId: 'desk1' });
  // Read once for both checks, since a second look would find the events used up.
  const names = events().map(([name]) => name);
  expect(names).toContain('onComMg_ErrorOccurred');
  expect(names).toContain('onComMg_participantStatus');
});
