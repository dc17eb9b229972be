/*
 * Plays a softphone and a company against the communication manager and checks what the host is
 * told, which commands the softphone gets and which session records stay. Most tests start through
 * `startPhone` or `startSpeaking`, then begin, change and end sessions by hand or let `plugIn` tie
 * them to the company's calls. Reading the host's events or the softphone's commands also empties
 * them, so many bare calls of `told()`, `names()` or `commands()` only discard what came before
 * the step under test. Waits matter as well: they let delayed commands and server news arrive, and
 * where one is left out, two notices are meant to cross.
 */
import { expect, test } from 'vitest';
import { startCalling } from '../../../../../dev/testing/calling';
import { type StartOptions, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { place, pyxCompany } from '../../../../../dev/testing/routing';
import { type Content, plugIn, startWithSoftphone } from '../../../../../dev/testing/softphone';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';

const BO = 'bo@example.com';

async function startPhone(options: StartOptions = {}) {
  const phone = await startWithSoftphone('communicationManager', options);
  const manager = phone.root.communicationManager as CCommunicationManager;
  /** What the host has heard since the last look, by the events' short names. */
  const told = () => phone.events().map(([name, info]) => [name.replace('onComMg_', ''), info] as const);
  // Shares its queue with `told`: whichever of the two is called first takes the events away from
  // the other.
  const names = () => told().map(([name]) => name);
  /** Changes a session's legs, where the softphone's own number stands for its device. */
  const change = async (id: string, media: string, more: { [name: string]: Content } = {}) => {
    // `followRequest` compares the removed leg's device with this number. With another device the
    // removal would not count as the user's own, and the video request would stay 'inprogress'.
    const deviceId = phone.root.startedManager('localSipManager')?.localDeviceNumber as string;
    // In `more` only the presence of `removed` and `added` counts, not their text. The first
    // reports a video leg taken away, the second a video leg that rings, which is how the other
    // party's offer looks.
    phone.softphone.play('onCallModified', {
      callRef: id,
      callData: { state: 'ACTIVE' },
      modifiedLeg: { deviceId, media, state: 'ACTIVE' },
      ...(more['removed'] && { removedLeg: { deviceId, media: 'VIDEO' } }),
      ...(more['added'] && { addedLeg: { deviceId, media: 'VIDEO', state: 'RINGING_INCOMING' } }),
    });
    // Outlasts both delays of the video code, 700 ms before unmuting and 800 ms before adding, so
    // the delayed command has been given when `change` returns.
    await seconds(1);
  };
  told();
  return { ...phone, manager, told, names, change };
}

/** The user speaks with Bo on his phone, in the session "sip1". */
async function startSpeaking() {
  const phone = await startPhone();
  const { softphone, company, manager, told } = phone;
  // From here on the company's calls for al reach the softphone as sessions, the first of them
  // named "sip1". Tests without this step begin their sessions themselves and choose the ids.
  plugIn(softphone, company, 'al');
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  company.calls.act('al', 'answer');
  await seconds(1);
  const call = Object.values(manager.conversationContexts)[0];
  // Stops at the preparation if it fails, instead of at some later expectation, and narrows `call`
  // so that the tests get it without `undefined`.
  if (call?.audioFsm.current !== 'Conversation') throw new Error('The call has not been answered');
  told();
  softphone.commands();
  return { ...phone, call };
}

test('the phone alone carries a call that the server does not know', async () => {
  const { softphone, told, names, manager } = await startPhone();
  const sipSessionId = 's1';
  // Asks for the number ahead of the call and gives the answer a second to come, so that the
  // invitation can already carry Bo's userid.
  manager.getUserCompleteInfo('5001');
  await seconds(1);
  told();
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5001', participant: { displayName: 'Robert' } });
  const callerInfo = expect.objectContaining({ userid: BO, nickname: 'Robert', isAnonymous: false });
  expect(told()).toEqual([
    [
      'audioMediaInvitation',
      {
        callId: '',
        callerInfo,
        capabilities: expect.objectContaining({ ableToAnswer: true, ableToDivert_to_Device: false }),
        participants: [],
        sipSessionId,
      },
    ],
  ]);
  // The name that the caller gives himself is shown in this invitation, but it doesn't overwrite
  // what is known of a colleague.
  expect(manager.getUserCompleteInfo(BO)?.nickname).not.toBe('Robert');
  softphone.change('s1', 'ACTIVE');
  const mediasStatus = { audio: true, video: false, im: false, presentation: false };
  const opened = {
    callState: 'Conversation',
    remotePartyInfo: expect.objectContaining({ userid: BO }),
    deviceUsed: '65000',
    localSipUsed: true,
    sipSessionId,
  };
  // The order is checked too: the invitation closes, both participants are added, the user himself
  // among them, and then come the three events with which `showServerlessCall` ends for a
  // softphone session.
  expect(told()).toEqual([
    ['closeInvitation', { callId: '', sipSessionId }],
    ['addParticipant', { sipSessionId, newParticipantInfo: expect.objectContaining({ userid: 'al@example.com' }) }],
    ['addParticipant', { sipSessionId, newParticipantInfo: expect.objectContaining({ userid: BO }) }],
    ['sipSessionConnected', { mediasStatus, sipSessionId }],
    ['callMediaOpened', opened],
    ['updateMedia', { sipSessionId, mediasStatus, localSipUsed: true }],
  ]);
  // Hold and resume together give a single round of the connection events. No participant is added
  // again, because the host has both already.
  softphone.change('s1', 'HELD');
  softphone.change('s1', 'ACTIVE');
  expect(names()).toEqual(['sipSessionConnected', 'callMediaOpened', 'updateMedia']);
  softphone.end('s1');
  expect(told()).toEqual([
    ['closeInvitation', { callId: '', sipSessionId }],
    ['closeSipSession', { sipSessionId }],
    ['closeCommunication', { nbParticipantsLess: 0, sipSessionId }],
  ]);
  expect(manager.sipContextsStorage).toEqual({});
  // The record went with the first end, so a repeated end finds nothing and must stay silent.
  softphone.end('s1');
  expect(told()).toEqual([]);
  softphone.begin({ id: 's2', state: 'RINGING_INCOMING', party: '', participant: { anonymous: 'true' } });
  expect(told()).toMatchObject([['audioMediaInvitation', { callerInfo: { isAnonymous: true }, sipSessionId: 's2' }]]);
});

// `known` is a name stored before the call, `expected` the one stored after it. A caller's name is
// kept only where there is none yet: "Zoe" stays for an unknown number, but not over "Zoe Ix",
// "Ann" or "Bo Ek". "+49891234567" is just 0891234567 with its leading 0 replaced by +49, so it is
// no name, and neither is that of an anonymous caller.
test.each<[who: string, party: string, displayName: string, known?: string, expected?: string, more?: Content]>([
  ['a stranger', '0891234567', 'Zoe', undefined, 'Zoe'],
  ['a stranger without more than his number', '0891234567', '+49891234567'],
  ['somebody who hides', '0891234567', 'Anonymous', undefined, undefined, { anonymous: 'true' }],
  ['whoever has a name', '0891234567', 'Zoe', 'Zoe Ix', 'Zoe Ix'],
  ['whoever the address book names', '0897654321', 'Zoe', undefined, 'Ann'],
  ['a colleague', '5001', 'Robert', undefined, 'Bo Ek'],
])('%s gives a name where his number is known', async (_who, party, displayName, nickname, expected, more = {}) => {
  const { softphone, told, manager, root, host } = await startPhone();
  const { participantManager } = root;
  // The contacts have to be in place before the number is first asked for, as that is when its
  // name is looked up.
  host.contacts = [{ rawId: '1', name: { givenName: 'Ann' }, phoneNumbers: [{ type: 'home', value: '0897654321' }] }];
  manager.getUserCompleteInfo(party);
  await seconds(1);
  if (nickname) participantManager.updateParticipant({ phoneNumber: party, nickname }, 'phoneNumber');
  await seconds(1);
  told();
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party, participant: { displayName, ...(more as object) } });
  // The invitation shows the caller's own words in all rows, also where another name stays stored.
  expect(told()).toMatchObject([['audioMediaInvitation', { callerInfo: { nickname: displayName } }]]);
  const known = participantManager.serializeParticipant(manager.getUserCompleteInfo(party));
  expect(known && participantManager.getNickname(known)).toBe(expected);
});

test('a call from his own number is offered once the server has had time to tell why it rings', async () => {
  const { softphone, names } = await startPhone();
  const ring = (id: string) => softphone.begin({ id, state: 'RINGING_INCOMING', party: '5000' });
  // The first session ends while it is still held back, so it must not be offered later. The one
  // invitation expected at the end, between 2.9 and 3.1 seconds after the second ring, belongs to
  // "s2".
  ring('s1');
  softphone.end('s1');
  ring('s2');
  names();
  await seconds(2.9);
  expect(names()).toEqual([]);
  await seconds(0.2);
  expect(names()).toEqual(['audioMediaInvitation']);
});

// Without a third entry the host must hear nothing. The cause and the text both decide: ABANDONED
// is told with "603 Decline" but not with a bare "603", and NORMAL is not told even with "486". A
// bare "901" gets a readable text added, while a reason that has its own text passes unchanged.
test.each<[cause: string, reason: string, told?: string]>([
  ['ABANDONED', '901', '901 DNS_REQUEST_FAILURE'],
  ['ABANDONED', 'SIP 901 ...', 'SIP 901 ...'],
  ['ABANDONED', '603 Decline', '603 Decline'],
  ['ABANDONED', '603'],
  ['BUSY', '486 Busy Here', '486 Busy Here'],
  ['BUSY', '600'],
  ['INVALID_NUMBER', '404', '404'],
  ['NORMAL', '486'],
])('a call that ends with %s %s', async (cause, reason, expected) => {
  const { softphone, told } = await startPhone();
  // This session was never begun, so the failure has to be told without any record of it.
  softphone.end('s1', cause, reason);
  const failure = ['dialingFailure', { sipSessionId: 's1', cause, reason: expected }];
  expect(told()).toEqual(expected ? [failure] : []);
});

test('the softphone says what it can not do', async () => {
  const { root, softphone, told } = await startPhone();
  // The code travels in `comment`, and `reference` names either a request or a session. The helper
  // returns what the host heard of this one notice.
  const notice = (comment: string, reference: string, service = '', state = 'failed') => {
    const reason = `<reason severity="1" value="v" comment="${comment}" reference="${reference}" service="${service}"/>`;
    const xml = `<infos><origin value="service" state="${state}"/>${reason}</infos>`;
    root.nativeInterface.dispatch('onNativeInterface_TamsaInfosEvent', [xml]);
    return told();
  };
  // No session exists for a call that fails this early, so a number is made up as its id, and the
  // host is told of the dialing before it is told of the failure.
  const sipSessionId = expect.any(Number);
  const dialing = { requestId: 'r1', sipSessionId };
  expect(notice('905', 'r1')).toEqual([
    ['sipDialingInProgress', dialing],
    ['dialingFailure', { ...dialing, cause: 'NO_SOUND_CARD', reason: '905' }],
  ]);
  // Without a reference a 905 belongs to no request and is dropped, whereas a 917 is told all the
  // same, just without a `requestId`.
  expect(notice('905', '')).toEqual([]);
  expect(notice('917', '')).toEqual([
    ['sipDialingInProgress', { sipSessionId }],
    ['dialingFailure', { sipSessionId, cause: 'MAX_LINES_NUMBER_REACHED', reason: '917' }],
  ]);
  const noCamera = { sipSessionId: 's1', cause: 'CAMERA_NOT_AVAILABLE', reason: '908' };
  expect(notice('908', 's1')).toEqual([['dialingFailure', noCamera]]);
  const failed = { requestId: 's1', sipSessionId: 's1', cause: 'SERVICE_FAILED', reason: 'take' };
  expect(notice('1', 's1', 'take')).toEqual([['dialingFailure', failed]]);
  // Once "s1" is an active session, a failed service in it no longer means that dialing has
  // failed.
  softphone.begin({ id: 's1', state: 'ACTIVE', party: '5001' });
  told();
  expect(notice('1', 's1', 'take')).toEqual([]);
  expect(notice('1', 's1', 'other')).toEqual([]);
});

test('the phone is called for a call of the exchange, and follows it', async () => {
  const { softphone, company, root, manager, told, names } = await startPhone();
  const sip = root.startedManager('localSipManager');
  plugIn(softphone, company, 'al');
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  const invitations = told().filter(([name]) => name.endsWith('Invitation'));
  const invited = ['audioMediaInvitation', { callId: 'conv-1', sipSessionId: 'sip1' }];
  expect(invitations).toMatchObject([invited]);
  // What changes while it rings may come without the UUID.
  softphone.change('sip1', 'RINGING_INCOMING');
  // The call must still be found as "conv-1". Taken for a call that the server doesn't know, it
  // would be offered with an empty `callId`.
  expect(told().filter(([name]) => name.endsWith('Invitation'))).toMatchObject([invited]);
  sip?.AcceptCall('sip1');
  await seconds(1);
  expect(told()).toContainEqual(['sipSessionConnected', expect.objectContaining({ callId: 'conv-1' })]);
  sip?.HoldCall('sip1');
  await seconds(1);
  // The hold shows in two places, the session's record and the server call's context, and the two
  // have to agree.
  expect([manager.getSipContext('sip1')?.state, manager.getConversationContext('conv-1')?.MDWCallState]).toEqual([
    'SIP_held',
    'Hold',
  ]);
  sip?.ResumeCall('sip1');
  await seconds(1);
  expect(manager.getConversationContext('conv-1')?.MDWCallState).toBe('Conversation');
  company.calls.act('bo', 'dropMe');
  await seconds(3);
  expect(names()).toContain('closeCommunication');
  expect([manager.sipContextsStorage, manager.conversationContexts]).toEqual([{}, {}]);
});

test('a call that the user has given up before the softphone began is ended when it begins', async () => {
  const { softphone, manager, names } = await startPhone();
  // At this moment only the request id exists. The mark waits under "r1" until a session with that
  // request begins.
  manager.markAsClosing('r1');
  softphone.begin({ id: 's1', state: 'DIALING', party: '5001', requestId: 'r1' });
  await seconds(0.2);
  expect(softphone.commands()).toEqual([['HangupCall', 's1']]);
  await seconds(0.3);
  // Reading the commands has emptied them, so this is a second `HangupCall`, given between 0.2 and
  // 0.5 seconds after the start. Afterwards the mark, the record and any news to the host must be
  // gone.
  expect(softphone.commands()).toEqual([['HangupCall', 's1']]);
  expect([names(), manager.isClosing('r1'), manager.sipContextsStorage]).toEqual([[], false, {}]);
});

test('a call comes over to the phone, but nobody else can open the microphone', async () => {
  const { softphone, company, manager, names } = await startPhone();
  const tags = { APP_TAG_OPERATION: 'switchDevice' };
  // The tag alone isn't enough: from 4711 the call merely rings. It is accepted without asking
  // only when it comes from the user's own number while he has a call elsewhere, as with "s2"
  // below.
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '4711', tags });
  expect([softphone.commands(), names()]).toEqual([[], ['audioMediaInvitation']]);
  softphone.end('s1');
  plugIn(softphone, company, 'al');
  company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5001' });
  await seconds(1);
  company.calls.act('bo', 'answer');
  await seconds(1);
  softphone.commands();
  // The softphone tells of the switch, and then of the call.
  softphone.begin({ id: 's2', state: 'RINGING_INCOMING', party: '5000', tags });
  softphone.change('s2', 'ACTIVE');
  expect([softphone.commands(), manager.sipContextsStorage]).toEqual([[['AcceptCall', 's2']], {}]);
  // The server may have told of the call before, and nobody marks the switch.
  const { callUUID = '', callRef } = company.conversations.all.get('conv-1') ?? {};
  // There is no tag this time. The UUID, which the server call "conv-1" has too, shows that it is
  // the user's own call.
  softphone.begin({ id: 's3', state: 'RINGING_INCOMING', party: '5000', callUUID });
  await seconds(1);
  expect(softphone.commands()).toEqual([['AcceptCall', 's3']]);
  softphone.end('s3');
  company.calls.act('al', 'switchDevice', { callRef, deviceId: 'desk1', otherDeviceId: '65000' });
  await seconds(1);
  expect(softphone.commands()).toEqual([['AcceptCall', 'sip1']]);
  expect(manager.getConversationContext('conv-1')?.SIPSessionId).toBe('sip1');
});

test.each([['hold'], ['hold', 'retrieve']])(
  'a call stays over when the softphone tells late: %s %s',
  async (...asked) => {
    const { company, call } = await startSpeaking();
    const { conversations, calls } = company;
    // Messages between the two keep the conversation going after its audio has ended, so a late
    // notice still finds a context that it could wrongly wake.
    conversations.change(() => {
      const messages = { type: 'im', creator: BO, state: 'ACTIVE' } as const;
      for (const userid of [BO, 'al@example.com'])
        conversations.addLeg(conversations.begin(BO, call.id), { ...messages, userid });
    });
    // The wait stands before each action and not after the last one. Bo therefore drops out at
    // once, and the softphone's notice of the hold or resume can arrive after the end.
    for (const action of asked) {
      await seconds(1);
      calls.act('al', action);
    }
    calls.act('bo', 'dropMe');
    await seconds(1);
    expect(call.MDWCallState).toBe('Idle');
  },
);

test('a call that he holds stays on hold until it is over, however late the server tells of both', async () => {
  const { talkTo, delayNews, softphone, company, events } = await startCalling();
  await talkTo('bo');
  delayNews(2);
  events();
  softphone.onCommand('HoldCall', 'sip1');
  await seconds(1);
  company.calls.act('bo', 'dropMe');
  await seconds(5);
  // Events without a `callState` are left out, and the set ignores repetition. What counts is that
  // 'Conversation' never appears between the hold and the end, although the server's news is late.
  const states = events().flatMap(([, info]) => (info as { callState?: string }).callState ?? []);
  expect(new Set(states)).toEqual(new Set(['Hold', 'Idle']));
});

test('a call that is hung up during a break stays over when the softphone tells late', async () => {
  const { company, call, manager, names, root } = await startSpeaking();
  // With its handler emptied the company also answers nothing after the cut, so the server can't
  // hear of the hang-up.
  company.handle = () => {};
  company.session.pipe?.cut();
  await seconds(1);
  names();
  // Hold, resume and hang-up follow without a pause, so the softphone's notices may come after the
  // release. They must not bring the call back: one `closeCommunication` is all that the host
  // hears.
  root.startedManager('localSipManager')?.HoldCall('sip1');
  root.startedManager('localSipManager')?.ResumeCall('sip1');
  manager.releaseCall(call.id);
  await seconds(1);
  expect(names()).toEqual(['closeCommunication']);
});

test('a session takes the place of another one', async () => {
  const { softphone, told, call, manager, company } = await startSpeaking();
  // The tag names the session that is replaced. The call's link moves to "s2" at once, without a
  // new invitation, and the end of "sip1" must then leave the call alone.
  const tags = { APP_TAG_PREVIOUSCALLREF: 'sip1' };
  softphone.begin({ id: 's2', state: 'RINGING_INCOMING', party: '5001', media: 'AUDIOVIDEO', tags });
  expect(told()).toEqual([['sipCallIdLinkage', { callId: call.id, sipSessionId: 's2' }]]);
  softphone.end('sip1', '', 'CallToReplace');
  softphone.change('s2', 'ACTIVE', { media: 'AUDIOVIDEO' });
  expect(softphone.commands()).toEqual([['SendVideoCallHandles', 's2']]);
  expect([Object.keys(manager.sipContextsStorage), call.mediasStatus.video]).toEqual([['s2'], true]);
  // Another session comes for the same call, and doesn't name the former one: that one is ended.
  softphone.onCommand = () => {};
  const callUUID = company.conversations.all.get(call.id)?.callUUID;
  softphone.begin({ id: 's3', state: 'RINGING_INCOMING', party: '5001', callUUID });
  await seconds(1);
  expect(softphone.commands()).toEqual([
    ['HangupCall', 's2'],
    ['AcceptCall', 's3'],
  ]);
  expect([Object.keys(manager.sipContextsStorage), call.SIPSessionId]).toEqual([['s3'], 's3']);
});

test.each([false, true])('the host forgets a call of the phone alone whose session is replaced', async (endsFirst) => {
  const { softphone, told } = await startPhone();
  softphone.begin({ id: 's1', state: 'ACTIVE', party: '5001' });
  told();
  const steps = [
    () => softphone.end('s1', '', 'CallToReplace'),
    () => {
      const tags = { APP_TAG_PREVIOUSCALLREF: 's1' };
      softphone.begin({ id: 's2', state: 'RINGING_INCOMING', party: '5002', tags });
    },
  ];
  // The old session's end and the new one's start can come in either order. Both ways the host
  // must hear of exactly one closing, and nothing of "s2".
  if (!endsFirst) steps.reverse();
  for (const step of steps) step();
  expect(told()).toEqual([['closeCommunication', { nbParticipantsLess: 0, sipSessionId: 's1' }]]);
});

test('the user adds video, and the other party or the bridge refuses', async () => {
  const { softphone, told, names, call, change } = await startSpeaking();
  const error = expect.objectContaining({ comment: 'VIDEO_ESCALATION_FAILED', requestId: 'r1' });
  // Both handles must be truthy, or `addVideo` doesn't consider the request due.
  const handles = { localVideoHandle: 1, remoteVideoHandle: 2 };
  for (const isBridge of [false, true]) {
    // A call with messages counts as one on a conference bridge in `refuseVideo`.
    call.mediasStatus.im = isBridge;
    // Set anew in each round, since a refusal clears both `videoRequested` and `requestId`.
    Object.assign(call, { ...handles, videoRequested: 'requested', requestId: 'r1' });
    await change('sip1', 'AUDIO');
    expect([softphone.commands(), call.videoRequested]).toEqual([[['AddVideoCall', 'sip1', 1, 2]], 'inprogress']);
    // A bridge first takes away the user's leg in order to offer its own. That first removal only
    // sets `firstVideoLegRemoved`; the second one, below, is the refusal. A callee's first removal
    // is a refusal already.
    if (isBridge) {
      told();
      await change('sip1', 'AUDIO', { removed: 'yes' });
      expect(names()).not.toContain('ErrorOccurred');
    }
    await change('sip1', 'AUDIO', { removed: 'yes' });
    expect(told()).toContainEqual(['ErrorOccurred', error]);
    expect(call.videoRequested).toBeUndefined();
  }
});

test('the other party offers video', async () => {
  const { softphone, told, call, change } = await startSpeaking();
  await change('sip1', 'AUDIO', { added: 'yes' });
  expect(call.videoRequested).toBe('askedFromDistant');
  // Set by hand to make the offer look like a bridge's. `endRequest` unmutes only if this flag
  // stands together with 'askedFromDistant'.
  call.firstVideoLegRemoved = true;
  told();
  await change('sip1', 'AUDIOVIDEO');
  expect(softphone.commands()).toEqual([['UnMuteVideoCall', 'sip1']]);
  expect(told()).toContainEqual(['sipSessionConnected', expect.objectContaining({ callId: call.id })]);
  const mute = (muted: string) => {
    const legs = { leg: { deviceId: 'd', media: 'VIDEO', state: 'ACTIVE', muted } };
    softphone.play('onLegModified', { loginName: 'softphone', callRef: 'sip1', ...legs });
    return told();
  };
  const status = { callId: call.id, statusInformation: { videoMuted: true } };
  // The second notice changes nothing, so the host isn't told again.
  expect([mute('true'), mute('true')]).toMatchObject([[['participantStatus', status]], []]);
});

test('a video call that gets no video says so once', async () => {
  const { softphone, told, manager, company } = await startPhone();
  plugIn(softphone, company, 'al');
  // The wish for video is stored under the request id before there is a call. The call is then
  // made with audio only under the same "r1", so the wish can't be met.
  manager.preConversationContexts['r1'] = { videoRequested: 'askedByUI' };
  manager.root.startedManager('localSipManager')?.MakeAudioCall('sip:5001@uc.example.com', 'r1');
  await seconds(1);
  company.calls.act('bo', 'answer');
  await seconds(1);
  // A further notice of the active session must not repeat the error.
  softphone.change('sip1', 'ACTIVE');
  const errors = told().flatMap(([name, info]) => (name === 'ErrorOccurred' ? [info] : []));
  expect(errors).toMatchObject([
    { labelKey: 'VIDEO_MEDIA_NOT_ESTABLISHED', requestId: 'r1', sipSessionId: 'sip1', calledApi: 'createVideoCall()' },
  ]);
  expect(manager.preConversationContexts).toEqual({});
});

test('no notice of a session stays that the host could not know for a part of a server call', async () => {
  const { softphone, told, manager } = await startPhone();
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5001' });
  manager.library.conversations.add('c1');
  // The link comes after the host was offered the session with an empty `callId`. The invitation
  // must be closed under those same ids, as the host knows no others.
  Object.assign(manager.getSipContext('s1') ?? {}, { QadSessionId: 'c1' });
  told();
  softphone.end('s1');
  expect(told()).toEqual([['closeInvitation', { callId: '', sipSessionId: 's1' }]]);
});

test('a session without an id breaks nothing', async () => {
  const { softphone, told, manager } = await startPhone();
  // `openRecord` throws on an empty id before it stores anything. The host gets that as an error
  // event, and no record is left behind.
  softphone.begin({ id: '', state: 'RINGING_INCOMING', party: '5001' });
  const middleWareInfo = { comment: expect.stringContaining(' : event incoming ') };
  expect([told(), manager.sipContextsStorage]).toMatchObject([[['ErrorOccurred', { middleWareInfo }]], {}]);
});

test('a PYX user joins a conference with video, though his leg is not told', async () => {
  const { softphone, told, manager } = await startPhone({ company: pyxCompany() });
  manager.library.conversations.add('c1');
  const call = manager.getConversationContext('c1') as CConversationContext;
  // The call is started in the state machine directly and the server sends no legs for it, so the
  // session has to lead to the call by its tag "c1".
  call.audioFsm.ev_makeCall([{ user: { phoneNumber: '5800' }, type: ['audio'] }]);
  Object.assign(call, { joinConferenceRequested: true, joinConfWithVideoCapabilityForPyxUser: true });
  const tags = { APP_TAG_QAD_CALL: 'c1' };
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: 'sip:5800@uc.example.com', tags });
  softphone.change('s1', 'ACTIVE');
  expect([softphone.commands(), call.SIPSessionId]).toEqual([[['AcceptCall', 's1']], 's1']);
  const capabilities = expect.objectContaining({ ableToAddVideo: true, ableToSendDTMF: true });
  expect(told()).toContainEqual(['localParticipantCapabilities', { callId: 'c1', capabilities }]);
  await seconds(1);
  // Reached through the session alone.
  expect(call.audioFsm.current).toBe('Conversation');
});

test('at the computer a session may stand behind a call of the desk phone', async () => {
  const company = pyxCompany();
  company.routing.of('al').presentation = { destination: [place('PC', '5099', true)] };
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
  const { root, events } = await startSignedIn('communicationManager', { company, frontEnd });
  const manager = root.communicationManager as CCommunicationManager;
  manager.library.conversations.add('c1');
  const call = manager.getConversationContext('c1') as CConversationContext;
  // The call is linked to a made-up session, and the softphone's own one, "s1", stands behind it.
  // The events below name only "s1", so the call must be found through `realSIPSessionId`.
  call.SIPSessionId = 'SIP_MdwSession_1';
  call.pyxCorrelation.realSIPSessionId = 's1';
  events();
  // No played softphone is used here: the notices go straight to the local SIP manager.
  const tell = (signal_data: string) => {
    const infos = { sessionId: 's1', signal_data, media_type: '1', user_data: 'sip:5001@uc.example.com' };
    root.startedManager('localSipManager')?.dispatch('onLocalSipMgr_SIPAudioVideo', [infos]);
    return events();
  };
  const [invitation] = tell('incoming');
  expect(invitation).toMatchObject(['onComMg_audioMediaInvitation', { callId: '', sipSessionId: 's1' }]);
  expect(invitation?.[1]).not.toHaveProperty('callerInfo');
  // The host is told of the desk phone's call only.
  call.audioFsm.current = 'Conversation';
  // Closing the invitation is all that may be told. A `callMediaOpened` for "s1" would show the
  // host a second call beside the desk phone's.
  expect(tell('connected').map(([name]) => name)).toEqual(['onComMg_closeInvitation']);
  expect(tell('disconnected').at(-1)).toMatchObject(['onComMg_updateMedia', { callId: 'c1', localSipUsed: false }]);
  // The end of the hidden session clears both the made-up link and the real id behind it.
  expect([call.SIPSessionId, call.pyxCorrelation]).toEqual([undefined, {}]);
});
