/*
 * Tests how the calls that the server tells of and the sessions of the softphone find each other,
 * whichever of the two comes first. The first tests build calls and session records by hand and
 * ask the manager directly, matching by UUID and then, for PYX users, by device state and number.
 * The later ones play whole scenes with a simulated company and softphone, in which news is late,
 * lost or cut off. They judge by the session that a call holds in the end, or by the session to
 * which a mute command goes.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import { startCalling } from '../../../../../dev/testing/calling';
import { type StartOptions, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { place, pyxCompany, pyxSoftphoneCompany } from '../../../../../dev/testing/routing';
import { startWithSoftphone } from '../../../../../dev/testing/softphone';
import { clear } from '../../../infrastructure/data';
import type { SipInfos } from '../../localSipManager';
import type { ManagerSlot } from '../../managers';
import type { CCommunicationManager } from '..';
import type { ParticipantStatus } from '../host/participantStatus';
import { CLocalSIPConversationContext } from '../records';

const [AL, BO] = ['al@example.com', 'bo@example.com'];

/** A phone whose server calls and softphone sessions a test makes as it likes. */
async function startCorrelating(options: StartOptions = {}) {
  const phone = await startWithSoftphone('communicationManager', options);
  const manager = phone.root.communicationManager as CCommunicationManager;
  // Sends a call as the server does: the call, one audio leg for each user, then the end of the
  // update. A leg's id is the call's id, a hyphen and the user's id, by which the logout test
  // finds the leg of "bo".
  const push = (id: string, call: string[], legs: Record<string, string[]>) => {
    phone.company.session.pushTo('al', 'UpdateCall', id, ...call);
    for (const [userid, pairs] of Object.entries(legs)) {
      const usual = [`userid=${userid}`, 'statustype=answered', 'statuscode=203'];
      phone.company.session.pushTo(
        'al',
        'UpdateCallLeg',
        id,
        `p-${userid}`,
        `${id}-${userid}`,
        'audio',
        ...usual,
        ...pairs,
      );
    }
    phone.company.session.pushTo('al', 'UpdateCallEnd', id);
  };
  /** Gives the context of a call in which "al" speaks with "bo". The pairs are of the leg of "al". */
  const call = async (id: string, pairs: string[], state = 'ACTIVE', ofBo: string[] = []) => {
    push(id, [`jeb.callData.state=${state}`], { [AL]: pairs, [BO]: ofBo });
    await seconds(0.1);
    const context = manager.getConversationContext(id);
    if (!context) throw new Error(`There is no call ${id}`);
    // The update may already have moved the audio or linked a session. Both are reset, and the
    // events so far are dropped, so that a test sees only what it causes itself.
    context.audioFsm.current = 'Idle';
    context.SIPSessionId = undefined;
    phone.events();
    return context;
  };
  // The record goes straight into the storage, without any event of the softphone, so nothing is
  // linked until a test asks for it.
  const session = (id: string, uuid: string, more: Partial<CLocalSIPConversationContext> = {}) => {
    const record = Object.assign(new CLocalSIPConversationContext(id, uuid, 'SIP_ringing'), more);
    manager.sipContextsStorage[id] = record;
    return record;
  };
  return { ...phone, manager, call, session };
}

test('a call and its session know the same UUID', async () => {
  const { manager, call, session } = await startCorrelating();
  // The UUID stands in the leg of "al" for the first call, in the leg of "bo" for the second and
  // nowhere for the third.
  const [one, two, three] = [
    await call('c1', ['wuz_callid=u1']),
    await call('c2', [], 'ACTIVE', ['wuz_callid=u2']),
    await call('c3', []),
  ];
  // The UUID goes before the call's id: "u1" with "c3" gives the first call. An empty UUID leaves
  // the choice to the id, and an unknown one without an id finds nothing.
  const found = (callUUID?: string, qadCallId?: string) =>
    manager.getAssociatedConvContextByCallUUID({ callUUID, qadCallId });
  expect([found('u1', 'c3'), found('u2'), found('', 'c3'), found('u7'), found()]).toEqual([
    one,
    two,
    three,
    undefined,
    undefined,
  ]);

  // This record has the same UUID and is stored first, but as a zombie it must be passed over for
  // "s1".
  session('s0', 'u1', { zombiStatus: true });
  const record = session('s1', 'u1');
  expect(['c1', 'c2', 'c3', 'c7'].map((id) => manager.associateConvContextWithSipContext(id))).toEqual([
    's1',
    undefined,
    undefined,
    undefined,
  ]);
  expect([one.SIPSessionId, record.QadSessionId]).toEqual(['s1', 'c1']);
  // An id of this form is answered as it stands, although no record is stored under it.
  two.SIPSessionId = 'SIP_MdwSession_7';
  expect(manager.associateConvContextWithSipContext('c2')).toBe('SIP_MdwSession_7');
});

test.each([
  [
    'a transfer ends the held call',
    ' TRANSFERRED ',
    [['onComMg_closeCommunication', { callId: 'c1', nbParticipantsLess: 2 }]],
  ],
  [
    'the held call stays, without the session',
    '',
    [['onComMg_sipCallIdLinkage', { callId: 'c1', sipSessionId: '-1' }]],
  ],
])('a session goes from a call on hold to another: %s', async (_name, cause, expected) => {
  const { manager, call, session, events } = await startCorrelating();
  const held = await call('c1', ['wuz_callid=u1'], 'HELD');
  // With a cause, the second call has the UUID "u2", and what leads to the session of "u1" is its
  // former reference "r1", through the map filled below. Without a cause it carries "u1" itself.
  // The blanks around the cause must not keep it from being recognized.
  await call('c2', [`wuz_callid=${cause ? 'u2' : 'u1'}`, `wuz_cause=${cause}`, 'wuz_prev_call_ref=r1']);
  session('s1', 'u1', { QadSessionId: 'c1' });
  // The held call starts as the owner of the session, with the link already told to the host. In
  // the second row the host therefore has to hear "-1" for it.
  Object.assign(held, { SIPSessionId: 's1', sipCallIdLinkageAlreadySent: true });
  held.audioFsm.current = 'OnHold';
  manager.callUUIDMap['r1'] = 'u1';
  expect(manager.associateConvContextWithSipContext('c2')).toBe('s1');
  expect(held.SIPSessionId).toBeUndefined();
  // Other kinds of events don't matter here, but a second one of the expected kind would fail the
  // test.
  expect(events().filter(([name]) => expected.some(([other]) => other === name))).toEqual(expected);
});

test.each([false, true])('the server goes on with a call under another id, with messages: %s', async (hasMessages) => {
  const { manager, call, session } = await startCorrelating();
  const [former, context] = [await call('c1', ['wuz_callid=u1']), await call('c2', ['wuz_callid=u1'])];
  session('s1', 'u1', { QadSessionId: 'c1', state: 'SIP_Connected' });
  // The new call was left idle by the helper, so the conversation that it shows at the end can
  // only have come over from the former one.
  former.audioFsm.current = 'Conversation';
  former.mediasStatus.im = hasMessages;
  expect(manager.associateConvContextWithSipContext('c2')).toBe('s1');
  expect(context.audioFsm.current).toBe('Conversation');
  // The former call goes, unless messages still need it. Then it stays, but without the user's
  // audio leg.
  expect(manager.getConversationContext('c1')).toBe(hasMessages ? former : undefined);
  expect(former.conversation?.call.getMyLeg('audio')).toBeUndefined();
});

test('a call can be answered where the softphone has a line for it', async () => {
  const { manager, session } = await startCorrelating();
  session('s1', 'u1', { sipCapabilities: { answer: true } });
  session('s2', 'u2', { sipCapabilities: { answer: false } });
  // The first three have no softphone line to ask about and are allowed. "s1" and "s2" follow
  // their own capability, and "s3", which has an id but no record, is refused.
  const sessions = [undefined, 'NotYetDefined', 'SIP_MdwSession_7', 's1', 's2', 's3'];
  const answers = sessions.map((id) => manager.isAnswerAudioAllowedInCaseOfMultilinesDevice(id));
  expect(answers).toEqual([true, true, true, true, false, false]);
});

test('a logout ends the sessions of the softphone, and what nobody else can present', async () => {
  const { manager, call, session, softphone, root } = await startCorrelating();
  const [alone, shared] = [await call('c1', []), await call('c2', [])];
  for (const { mediasStatus } of [alone, shared]) mediasStatus.presentation = true;
  const { conversation } = shared;
  // The leg of "bo" becomes one for messages with the lead, so the presentation in "c2" can go on
  // without this user. "c1" has nobody like that.
  Object.assign(conversation?.call.legs['c2-bo@example.com'] ?? {}, { type: 'im', isleader: true });
  const stopPresentation = vi.fn();
  // Kept before the spy takes its place, so that the other managers still come from the real
  // method, called on its own root.
  const { startedManager } = root;
  vi.spyOn(root, 'startedManager').mockImplementation(((slot: ManagerSlot) =>
    slot === 'presentationManager' ? { stopPresentation } : startedManager.call(root, slot)) as typeof startedManager);
  session('s1', 'u1');
  manager.releaseAllLocalSipCommunicationsAndPresentations();
  expect(softphone.commands()).toEqual([['HangupCall', 's1']]);
  // Only the presentation of "c1" is stopped, under a request id that the phone makes up itself.
  expect(stopPresentation.mock.calls).toEqual([[{ callId: 'c1' }, expect.stringMatching(/^INTERNAL_REQUEST_\d+$/)]]);
});

// Users of a PYX call server

/** The phone of a user of a PYX call server, whose main device "5000" is of this type. */
async function startPyx(type: 'DESKPHONE' | 'SOFTPHONE') {
  const company = new Company();
  // The one device is both the main device and the number under which the simulated server rings
  // the user.
  const devices = [{ type, id: '5000', label: 'Main', subType: type === 'SOFTPHONE' ? 'SIP_Extension' : 'KDX4410' }];
  company.people.hire('al', { userType: 'PYX', devices });
  const phone = await startCorrelating({ company });
  const { manager, call } = phone;
  return {
    ...phone,
    /** A call in which the main device is in this state. */
    callOn: async (id: string, state: string) => {
      const context = await call(id, []);
      // Only the main device's state is left in the map, whatever the update has put there. Called
      // again with the same id, this changes the state and unlinks the call once more.
      clear(context.mapOfDevicesStates);
      context.mapOfDevicesStates['5000'] = state;
      return context;
    },
    // Answers the call's id, or undefined where no call fits, so the expectations can be read as
    // names.
    find: (sessionId: string, signal_data: string, more: Partial<SipInfos> = {}) =>
      manager.getAssociatedConvContextUsingSipInfoJustReceived_PYX_specific({ sessionId, signal_data, ...more })?.id,
  };
}

test('the softphone as main device carries the call that is in the same state', async () => {
  const { manager, callOn, session, find } = await startPyx('SOFTPHONE');
  const link = (id: string) => manager.associateConvContextWithSipContext(id);
  // The UUIDs are empty, so a match has to rest on the state and on the number of the other side.
  const sessions = {
    dialing: session('dialing', '', { state: 'SIP_dialingInProgress' }),
    ringing: session('ringing', ''),
    stranger: session('stranger', '', { state: 'SIP_incoming', sipRemotePartyNumber: '5002' }),
    bo: session('bo', '', { state: 'SIP_incoming', sipRemotePartyNumber: '5001' }),
  };
  const incoming = await callOn('in', 'RINGING_INCOMING');
  // Makes "bo" a participant of the incoming call. His number 5001 then fits the session "bo",
  // while 5002 fits nobody in it.
  incoming.participantsStatus[BO] = {} as ParticipantStatus;
  await callOn('out', 'RINGING_OUTGOING');
  await callOn('gone', 'RELEASING');
  expect([find('ringing', 'ringing'), find('bo', 'incoming', { user_data: 'sip:5001@uc.example.com' })]).toEqual([
    'out',
    'in',
  ]);
  expect(find('stranger', 'incoming', { user_data: 'sip:5002@uc.example.com' })).toBeUndefined();
  // The incoming call gets the session with the number of "bo", and the outgoing one gets
  // "dialing", also when asked again. A call that is being released gets none.
  expect([link('in'), link('out'), link('gone'), link('out')]).toEqual(['bo', 'dialing', undefined, 'dialing']);
  // Once linked, the session leads to its call even with a signal that doesn't fit the call's
  // state.
  expect([sessions.bo.QadSessionId, find('bo', 'HELD')]).toEqual(['in', 'in']);

  // A session in which he has called somebody can't carry the call that came in.
  await callOn('in', 'ACTIVE');
  // The call that came in is on the list of those which this session can't carry. When both are
  // connected below, their states would fit, yet neither search may join them.
  for (const { pyx_correlation: known } of [sessions.ringing]) expect(known.excludeList).toEqual({ in: true });
  sessions.ringing.state = 'SIP_Connected';
  expect([find('ringing', 'connected'), link('in')]).toEqual([undefined, undefined]);
  delete manager.sipContextsStorage['stranger'];
  // A call that he has hung up takes no session, though the server hasn't heard of it.
  const left = await callOn('left', 'ACTIVE');
  // The mark alone keeps this call from the connected session. The next call, equally active but
  // without the mark, gets that session at once.
  left.hangUpUsingTamsa = 'HangUpMustBeDone';
  expect([find('ringing', 'connected'), link('left')]).toEqual([undefined, undefined]);
  const next = await callOn('next', 'ACTIVE');
  expect([find('ringing', 'connected'), link('next'), next.SIPSessionId]).toEqual(['next', 'ringing', 'ringing']);
  // A held call looks for a held session, so the connected one is no candidate.
  session('kept', '', { state: 'SIP_held' });
  await callOn('held', 'HELD');
  expect(link('held')).toBe('kept');
});

test('a call finds its session once its caller is known', async () => {
  const company = pyxSoftphoneCompany();
  const { onEvent, callFrom, manager } = await startCalling({ company });
  // The profile of the caller comes 1.5 seconds late. The phone rings before that with an empty
  // call id, and a second invitation names the call when the caller is known.
  company.delayRequests(1.5, ({ body }) => body.includes('getContactProfile'));
  const notices: unknown[] = [];
  onEvent(({ name, data }) => name === 'onComMg_audioMediaInvitation' && notices.push(data[0]));
  for (const caller of ['bo', '0301234567']) {
    await callFrom(caller);
    // Taking the notices out of the list makes each check see only those that came since the one
    // before.
    expect(notices.splice(0)).toMatchObject([{ callId: '' }]);
    await seconds(1);
    expect(notices.splice(0)).toMatchObject([{ callId: expect.stringContaining('conv-') }]);
  }
  // While nobody can say who calls, nobody is asked all the time.
  const ask = vi.spyOn(manager.library.zukProtocol, 'asyncRetrieveContactProfile');
  // Each question is answered after 10 milliseconds without a profile. Asking again at every
  // answer would make up to 500 questions in the 5 seconds; fewer than 5 are allowed.
  ask.mockImplementation((_value, _type, answered) => void setTimeout(() => answered?.(), 10));
  await callFrom('cy');
  await seconds(5);
  expect(ask.mock.calls.length).toBeLessThan(5);
});

test.each([
  'bo hangs up, cy calls',
  'al hangs up, cy calls',
  'bo hangs up, al hangs up, cy calls',
  'cy calls, al hangs up',
  'cy calls, bo hangs up, al hangs up',
])('a call goes on that follows one whose end the server could not tell: %s', async (steps) => {
  const { talkTo, manager, company, root } = await startCalling({ company: pyxSoftphoneCompany() });
  const former = await talkTo('bo');
  const { handle } = company;
  // The server no longer handles what the phone sends, and the cut connection keeps it from
  // telling anything. Calls can still change on its side.
  company.handle = () => {};
  company.session.pipe?.cut();
  await seconds(1);
  for (const step of steps.split(', ')) {
    // "al" hangs up through the phone, so the server doesn't hear of it. The others act at the
    // server directly, where their steps take effect at once.
    if (step.startsWith('al')) manager.releaseCall(former);
    else if (step.startsWith('bo')) company.calls.act('bo', 'dropMe');
    else company.calls.act('cy', 'makeCall', { deviceId: 'desk3', callee: '5000' });
    await seconds(1);
  }
  // The session is named without a call id, because the phone can't have heard from the server of
  // the call from "cy".
  manager.answerCall(undefined, 'sip2');
  await seconds(1);
  company.handle = handle;
  // Has the phone look at its connection now. The long wait after it lets everything settle that
  // could still end the wrong call.
  root.connectManager.checkNetworkConnection();
  await seconds(200);
  // The call must live on at the server as well as in the phone, where it is the only one and
  // holds the second session.
  expect(company.calls.callsOf('cy')).toMatchObject([{ leg: { state: 'ACTIVE' } }]);
  expect(Object.values(manager.conversationContexts)).toMatchObject([
    { SIPSessionId: 'sip2', MDWCallState: 'Conversation' },
  ]);
});

test.each([
  ['another', 'cy answers, bo transfers, back'],
  ['the same', 'cy answers, bo transfers, back'],
  ['the same', 'bo transfers, back, cy answers'],
])('whoever is transferred during a break talks on in %s session: %s', async (which, steps) => {
  const company = pyxSoftphoneCompany();
  const { talkTo, manager, softphone, asked } = await startCalling({ company });
  await talkTo('bo');
  asked();
  // The break has two parts: the connection is cut, and the server can't be reached again before
  // the step "back".
  company.session.pipe?.cut();
  company.reachable = false;
  // With this the simulated softphone doesn't act out the transfer, so the first session lives on.
  // Otherwise the transfer brings another one.
  if (which === 'the same') softphone.play = () => {};
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
  await seconds(1);
  for (const step of steps.split(', ')) {
    if (step === 'back') company.reachable = true;
    else company.calls.act(step.slice(0, 2), step === 'cy answers' ? 'answer' : 'transfer');
    await seconds(60);
  }
  // Only one mute command may go out, and it must name the session that is still stored. A call
  // linked to the old session would send it elsewhere.
  const [session] = Object.keys(manager.sipContextsStorage);
  manager.muteCall(Object.keys(manager.conversationContexts)[0], true);
  expect(asked().filter((text) => text.startsWith('softphone'))).toEqual([`softphone Mute ${session} true true`]);
});

test('whoever is transferred into a call that is told before the end of his own talks on in the same session', async () => {
  const company = pyxSoftphoneCompany();
  const { talkTo, manager, softphone } = await startCalling({ company });
  const act = (login: string, action: string, args = {}) => {
    company.calls.act(login, action, args);
    return seconds(0.5);
  };
  // This call is made first and so becomes "conv-1". It is the one into which "al" is transferred,
  // and the phone knows only his own call until then.
  await act('cy', 'makeCall', { deviceId: 'desk3', callee: '5001' });
  await act('bo', 'answer');
  await talkTo('bo');
  // From here on the softphone stays as it is, so "sip1" has to pass from the call that ends to
  // the one that goes on.
  softphone.play = () => {};
  await act('bo', 'retrieve');
  await act('bo', 'transfer');
  expect(Object.values(manager.conversationContexts)).toMatchObject([{ id: 'conv-1', SIPSessionId: 'sip1' }]);
});

test('a call in which he talks, and whose session is lost, takes none that he begins for another call', async () => {
  const { callOn, softphone, manager } = await startPyx('SOFTPHONE');
  const former = await callOn('former', 'ACTIVE');
  former.audioFsm.current = 'Conversation';
  // The session begins with dialing and is then connected like the call. The states alone would
  // fit, but a call in which he already talks can't be one that he only now dials.
  softphone.begin({ id: 'next', state: 'DIALING', party: '5002' });
  softphone.change('next', 'ACTIVE');
  expect(manager.associateConvContextWithSipContext('former')).toBeUndefined();
});

test('a call in which he talks takes the session that rings while the server has it ring on the softphone', async () => {
  const { callOn, softphone, manager } = await startPyx('SOFTPHONE');
  const context = await callOn('c1', 'RINGING_INCOMING');
  // The audio is already in conversation while the main device still rings. The session begins to
  // ring in just this moment, which ties it to the call.
  context.audioFsm.current = 'Conversation';
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '7000' });
  softphone.change('s1', 'ACTIVE');
  // The server's state follows only after the session is connected. The link must still be found,
  // although nothing rings any more.
  context.mapOfDevicesStates['5000'] = 'ACTIVE';
  expect(manager.associateConvContextWithSipContext('c1')).toBe('s1');
});

test('a call that he joins finds its session, though the server connects him before the softphone rings', async () => {
  const { callOn, softphone } = await startPyx('SOFTPHONE');
  const context = await callOn('c1', 'ACTIVE');
  context.audioFsm.current = 'Conversation';
  // The call is waiting for a session whose id isn't known yet. Nothing asks for the link here;
  // the events of the softphone alone must bring it about.
  context.SIPSessionId = 'NotYetDefined';
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5000' });
  softphone.change('s1', 'ACTIVE');
  expect(context.SIPSessionId).toBe('s1');
});

test('of two callers who are not known the one whom he answers has the session that is connected', async () => {
  const company = pyxSoftphoneCompany();
  const { callFrom, manager, softphone } = await startCalling({ company, plug: () => {} });
  const callId = await callFrom('bo');
  // The numbers 0999 and 0998 belong to neither caller, so they can't tell the sessions apart.
  // What remains is that one call and one session are connected.
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '0999' });
  await callFrom('cy');
  softphone.begin({ id: 's2', state: 'RINGING_INCOMING', party: '0998' });
  company.calls.act('al', 'answer', { callRef: company.conversations.all.get(callId)?.callRef });
  await seconds(0.1);
  softphone.change('s1', 'ACTIVE');
  await seconds(0.1);
  expect(manager.getConversationContext(callId)?.SIPSessionId).toBe('s1');
});

test.each([
  ['takes', 'he talks'],
  ['dials', 'he talks'],
  ['dials', 'the other phone rings'],
])(
  'whoever %s a second call before the server tells of the first, in which %s, has each in its own session',
  async (deed, state) => {
    const { company, delayNews, manager, softphone } = await startCalling({ company: pyxSoftphoneCompany() });
    const { calls, people } = company;
    // All news comes 2 seconds late. The second call starts after 0.5 and 1.45 seconds, at 1.95,
    // so its session appears at almost the same time as the first news of the first call.
    delayNews(2);
    for (const [login, session] of Object.entries({ bo: 'sip1', cy: 'sip2' })) {
      const { devices, officePhone } = people.hire(login);
      if (deed === 'dials') manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: officePhone });
      else calls.act(login, 'makeCall', { deviceId: devices[0]?.id, callee: '5000' });
      await seconds(0.5);
      if (deed === 'takes') softphone.onCommand('AcceptCall', session);
      else if (state === 'he talks') calls.act(login, 'answer');
      // The server tells that he dials the first one just before the second one's phone rings.
      await seconds(1.45);
    }
    await seconds(6);
    const sessions = Object.values(manager.conversationContexts).map(({ SIPSessionId }) => SIPSessionId);
    // The order counts too: each call must hold the session that began with it, not merely a
    // different one from its neighbour.
    expect(sessions).toEqual(['sip1', 'sip2']);
  },
);

test.each(['is busy', 'the server never tells of'])(
  'whoever dials while the session of a call still lives that %s has the new call in its own session',
  async (why) => {
    const { company, manager, softphone } = await startCalling({ company: pyxSoftphoneCompany() });
    const { pipe } = company.session;
    const write = vi.spyOn(pipe as NonNullable<typeof pipe>, 'write');
    // What the server writes is dropped, so the phone has a session for the first call but never
    // hears of the call itself.
    if (why !== 'is busy') write.mockImplementation(() => {});
    manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5001' });
    await seconds(1);
    // The busy tone plays on.
    softphone.end = () => {};
    company.calls.act('bo', 'dropMe');
    await seconds(1);
    // The server can be heard again before the second call starts, so only the first one stays
    // unknown.
    write.mockRestore();
    manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5002' });
    await seconds(1);
    // The first session still lives and is the older one, yet the new call must not take it. No
    // context of the first call may be left either.
    expect(Object.values(manager.conversationContexts)).toMatchObject([{ SIPSessionId: 'sip2' }]);
  },
);

test.each([
  ['answers', 'AcceptCall', ['sip1 Conversation', 'sip2 Idle']],
  ['rejects', 'RejectCall', ['sip2 Idle']],
] as const)(
  'whoever %s the first of two calls from the same caller still sees the second one ring, however late the server tells of both',
  async (_deed, command, expected) => {
    const company = pyxSoftphoneCompany();
    const { manager, delayNews, softphone, events } = await startCalling({ company });
    delayNews(2);
    // At 1 second both calls already ring on the softphone, started at 0 and 0.5, but the server's
    // news of them comes from 2 seconds on. He thus acts on a session whose call isn't known yet.
    setTimeout(() => softphone.onCommand(command, 'sip1'), 1000);
    for (let calls = 0; calls < 2; calls++) {
      company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
      await seconds(0.5);
    }
    await seconds(8);
    const contexts = Object.values(manager.conversationContexts);
    expect(contexts.map(({ SIPSessionId, MDWCallState }) => `${SIPSessionId} ${MDWCallState}`)).toEqual(expected);
    // The second call is the last context in both rows, since rejecting the first one removes its
    // context.
    const second = contexts.at(-1)?.id;
    // The wrapping lets events without data pass through the filter, where reading a property of
    // undefined would throw.
    const notices = events().filter(([name, info]) => /Invitation$/.test(name) && Object(info).callId === second);
    expect(notices).toMatchObject([['onComMg_audioMediaInvitation', { sipSessionId: 'sip2' }]]);
  },
);

// "marked" is a session whose events say that a call moves. When he moves it with a key of his mobile, they don't.
test.each([
  'server tells, marked ringing, connected',
  'marked ringing, connected, server tells',
  'marked ringing, connected, marked ringing, connected, server tells',
  'marked ringing, connected, server tells, marked ringing, connected',
  'marked ringing, connected, server tells, ended, marked ringing, connected',
  'ringing, server tells, connected',
  'ringing, connected, server tells',
])('whoever takes his call from his mobile to the app can mute himself there: %s', async (steps) => {
  const company = pyxSoftphoneCompany();
  const { talkTo, manager, softphone, asked } = await startCalling({ company, plug: () => {} });
  // The call begins on the mobile with the number 7000, so at first the softphone has no session
  // for it.
  const callId = await talkTo('bo', '7000');
  let session = '';
  for (const step of steps.split(', ')) {
    if (step === 'server tells') company.calls.act('al', 'switchDevice', { deviceId: '7000', otherDeviceId: '5000' });
    else if (step === 'connected') softphone.change(session, 'ACTIVE');
    else if (step === 'ended') softphone.end(session);
    else {
      // Each ringing gets a longer id, "s" and then "ss". The test can therefore tell a second
      // attempt from the first, and expects the last one to count.
      session += 's';
      const tags = step === 'marked ringing' ? { APP_TAG_OPERATION: 'switchDevice' } : undefined;
      softphone.begin({ id: session, state: 'RINGING_INCOMING', party: '5001', tags });
    }
    await seconds(0.2);
  }
  asked();
  manager.muteCall(callId, true);
  // The mute must reach the latest session. With two attempts that is "ss", and the record of "s"
  // has to be gone by then.
  expect(asked()).toEqual([`softphone Mute ${session} true true`]);
  expect(Object.keys(manager.sipContextsStorage)).toEqual([session]);
});

test('whoever takes another call to the app, and the server is slow, keeps the session of the one that he has there', async () => {
  const company = pyxSoftphoneCompany();
  const { talkTo, manager, softphone } = await startCalling({ company, plug: () => {} });
  const { calls, conversations, session } = company;
  const act = (action: string, callId: string, args = {}) => {
    calls.act('al', action, { callRef: conversations.all.get(callId)?.callRef, ...args });
    return seconds(0.2);
  };
  const move = async (callId: string, id: string) => {
    // The session comes to the softphone and is connected before the server is told of the move,
    // so the phone has to place it from its mark alone.
    softphone.begin({ id, state: 'RINGING_INCOMING', party: '5000', tags: { APP_TAG_OPERATION: 'switchDevice' } });
    softphone.change(id, 'ACTIVE');
    await act('switchDevice', callId, { deviceId: '7000', otherDeviceId: '5000' });
  };
  const first = await talkTo('bo', '7000');
  await move(first, 's1');
  const other = await talkTo('cy', '7000');
  await act('retrieve', first);
  const { pipe } = session;
  const late: unknown[] = [];
  // Keeps what the server writes instead of sending it. The pushed length turned into a boolean is
  // true, which tells the writer that all went well.
  const write = vi.spyOn(pipe as NonNullable<typeof pipe>, 'write').mockImplementation((text) => !!late.push(text));
  await act('retrieve', other);
  // The phone still believes that he talks in the first call, as the news that he has retrieved
  // the other one is being held back. The new session must not replace "s1" there.
  await move(other, 's2');
  write.mockRestore();
  // The texts are sent on in their old order, because each update builds on the ones before it.
  for (const text of late) pipe?.write(String(text));
  await seconds(1);
  expect([first, other].map((id) => manager.getConversationContext(id)?.SIPSessionId)).toEqual(['s1', 's2']);
});

test('of two calls on his mobile neither takes the session of the one that comes to the app during a break', async () => {
  const company = pyxSoftphoneCompany();
  const { talkTo, manager, softphone } = await startCalling({ company, plug: () => {} });
  // Both calls are on the mobile, so either could be the one that moves. The mark says that a call
  // comes over, but not which one.
  const calls = [await talkTo('bo', '7000'), await talkTo('cy', '7000')];
  company.reachable = false;
  company.session.pipe?.cut();
  await seconds(1);
  const tags = { APP_TAG_OPERATION: 'switchDevice' };
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5000', tags });
  softphone.change('s1', 'ACTIVE');
  // Looked at while the break still lasts: without a word from the server, no link is better than
  // a guess.
  expect(calls.map((id) => manager.getConversationContext(id)?.SIPSessionId)).toEqual([undefined, undefined]);
});

test('a call on the desk phone hides the session that carries it', async () => {
  const { manager, callOn, session, find } = await startPyx('DESKPHONE');
  const record = session('s1', '', { state: 'SIP_incoming' });
  const context = await callOn('c1', '');
  context.audioFsm.current = 'IncomingRing';
  const look = vi.fn();
  // Replaced by a spy, so that the test sees when the audio is told of the state and the call
  // doesn't move on by itself.
  context.generateEventForAudioFSM = look;
  const { call } = context.conversation ?? {};
  Object.assign(call ?? {}, { 'jeb.callData.state': 'RINGING_INCOMING', 'jeb.callData.initialCalled': '5000' });
  // The signal "inprogress" changes nothing. Only "incoming" puts the call's ringing state under
  // the main device, and even then the session isn't given to the call.
  expect([find('s1', 'inprogress'), context.mapOfDevicesStates]).toEqual([undefined, { 5000: '' }]);
  expect([find('s1', 'incoming'), context.mapOfDevicesStates]).toEqual([undefined, { 5000: 'RINGING_INCOMING' }]);
  expect([record.pyx_correlation.doNotOpenToastInSipOnly, look.mock.calls]).toEqual([true, []]);
  // The audio hears of it only after the search has returned, hence the short wait between the two
  // looks at the spy.
  await seconds(0.01);
  expect(look.mock.calls).toEqual([[call, Object.values(call?.legs ?? {})]]);

  const id = manager.associateConvContextWithSipContext('c1');
  // The call gets a made-up id, and the same one when asked again. The real id is kept aside in
  // the call's correlation, and the record stands at -1 instead of at a call.
  expect(id).toMatch(/^SIP_MdwSession_\d+$/);
  expect(manager.associateConvContextWithSipContext('c1')).toBe(id);
  expect([context.pyxCorrelation, record.QadSessionId]).toEqual([{ realSIPSessionId: 's1' }, -1]);
});

test.each(['DESKPHONE', 'SOFTPHONE'] as const)(
  'a conference with video calls the phone itself, beside a %s',
  async (type) => {
    const { manager, callOn, session, find } = await startPyx(type);
    const [named, first] = [await callOn('c2', 'ACTIVE'), await callOn('c1', 'ACTIVE')];
    // Both calls could be the conference, so something else has to decide between them: the call's
    // id or a session that one of them already has.
    for (const context of [named, first]) context.joinConfWithVideoCapabilityForPyxUser = true;
    // The other side's number is the user's own, 5000.
    const record = session('s1', '', { state: 'SIP_incoming', sipRemotePartyNumber: '5000' });
    expect(find('s1', 'incoming', { qadCallId: 'c1' })).toBe('c1');
    // The session is linked to the call at once. It is hidden from the host only beside a desk
    // phone; with the softphone as main device it stays visible.
    expect([first.SIPSessionId, record.physicalSessionHiddenToUI]).toEqual(['s1', type === 'DESKPHONE']);
    if (type === 'SOFTPHONE') return;
    // Lets the record be matched anew. Without a call id the search now finds "c2", as "c1"
    // already holds the session.
    record.QadSessionId = -1;
    expect(find('s1', 'incoming', { user_data: 'sip:5000@uc.example.com' })).toBe('c2');
    named.SIPSessionId = undefined;
    named.audioFsm.current = 'WaitMakeCallRinging';
    // The search also works from the side of the call while its audio waits for the ringing, and
    // it links the record in return.
    expect([manager.associateConvContextWithSipContext('c2'), record.QadSessionId]).toEqual(['s1', 'c2']);
  },
);

// At the computer

test('the computer takes the calls of a PYX user, who has moved them there', async () => {
  const company = pyxCompany();
  // The calls are directed to the computer, which together with the desk phone as main device
  // makes the nomadic mode.
  company.routing.of('al').presentation = { destination: [place('PC', '5099', true)] };
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
  const { root, host, events } = await startSignedIn('communicationManager', { company, frontEnd });
  const manager = root.communicationManager as CCommunicationManager;
  const { conversations } = manager.library;
  conversations.add('c1');
  const states = manager.getConversationContext('c1')?.mapOfDevicesStates ?? {};
  const isNomadic = (id?: string) => manager.isNomadic_sipModeCurrentlyUsed(id);
  expect([isNomadic(), isNomadic('c1'), isNomadic('c7'), manager.isQUIBEL_ModeCurrentlyUsed()]).toEqual([
    true,
    false,
    false,
    false,
  ]);
  // With a call id the mode also needs a state of the main device in that call. That is why "c1"
  // counted as no before this line, and "c7" has no context at all.
  states['5000'] = 'ACTIVE';
  expect(isNomadic('c1')).toBe(true);
  states['5000'] = 'RELEASING';
  expect(isNomadic('c1')).toBe(false);

  // The computer's host knows which sessions there still are.
  const shown = { SipOnlyMode: true, connectedEventsAlreadySent: true };
  // One record that the host will vouch for, one that was never shown and one that was shown but
  // is gone.
  for (const [id, more] of Object.entries({ live: shown, hidden: {}, shown })) {
    const record = new CLocalSIPConversationContext(id, id, 'SIP_Connected');
    manager.sipContextsStorage[id] = Object.assign(record, more);
  }
  // Nobody can be asked yet, so this first pass must close nothing. If it did, the closing
  // expected at the end would already have been dropped with the earlier events.
  manager.makeAuditOfMapOfSipContexts();
  host.register('nativeApplication', { isSipCallIdValid: (id: string) => ({ result: id === 'live' }) });
  events();
  manager.makeAuditOfMapOfSipContexts();
  // The host vouches for "live" alone. The hidden record is kept and marked as a zombie, while the
  // shown one is removed and its closing told to the host.
  const { live, hidden, ...others } = manager.sipContextsStorage;
  expect([live?.zombiStatus, hidden?.zombiStatus, others]).toEqual([false, true, {}]);
  expect(events()).toEqual([['onComMg_closeCommunication', { nbParticipantsLess: 0, sipSessionId: 'shown' }]]);
});
