/*
 * Checks when the host is shown that somebody calls, what the notice holds and when it is
 * withdrawn. One group of tests lets a call ring through startRinging, sets the state by hand and
 * asks for notices with openCallToastNotification. Another group uses startCalling, where a
 * simulated softphone rings too and the news from the server can be delayed, to see that late news
 * brings no notice back. Reading the events also removes them, so many tests read once just to
 * forget what came before the step that matters. The waits are chosen against the delays and can't
 * be changed on their own.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import type { Conversation } from '../../../../../dev/server/conversations';
import { startCalling } from '../../../../../dev/testing/calling';
import { type StartOptions, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { pyxSoftphoneCompany } from '../../../../../dev/testing/routing';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import type { Invitation } from '../events';
import { CLocalSIPConversationContext } from '../records';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'] as const;

/** "bo" calls "al", and the host has heard nothing of it yet. */
async function startRinging({ company = new Company(), ...options }: StartOptions = {}) {
  const phone = await startSignedIn('communicationManager', { ...options, company });
  const { root, events } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  const context = Object.values(manager.conversationContexts)[0] as CConversationContext;
  // No notice is given for a call in the state Conversation, so the ringing state is set by hand
  // for the tests that ask for one.
  context.audioFsm.current = 'IncomingRing';
  events();
  /** Changes the call at the exchange. */
  const change = async (step: (conversation: Conversation) => void) => {
    company.conversations.change(() => step(company.conversations.all.get(context.id) as Conversation));
    await seconds(1);
    // Throws away what the change itself caused, so that the next look shows just what the test
    // asks for afterwards.
    events();
  };
  /** The notices since the last look. */
  const notices = () =>
    events().flatMap(([name, info]) =>
      /Invitation$/.test(name) ? [[name.slice(8), info as Invitation] as const] : [],
    );
  return { ...phone, manager, context, company, change, notices };
}

test('the host is shown who calls, and what the user can do', async () => {
  const { manager, context, notices, events, change, company } = await startRinging();
  const { id: callId } = context;
  manager.openCallToastNotification(callId, BO);
  const heard = events();
  // The arrays must match in length too, so this also checks that nothing else was told, and that
  // the invitation comes before the media.
  expect(heard).toMatchObject([
    [
      'onComMg_audioMediaInvitation',
      { callId, callerInfo: { userid: BO }, participants: [], capabilities: { ableToAnswerUsingIM: true } },
    ],
    ['onComMg_updateMedia', { callId, mediasStatus: { audio: true, video: false }, localSipUsed: false }],
  ]);
  // For a caller who shows his name the property is left out, not set to false.
  expect(heard[0]?.[1]).not.toHaveProperty('callerInfo.isAnonymous');

  // Somebody else is in the call, the caller hides his name, and another number was called first.
  await change((conversation) => {
    company.calls.invite(conversation, CY, BO);
    Object.assign(conversation.pairs, { 'jeb.cause': 'FORWARDED', 'jeb.callData.initialCalled': '5002' });
    // The private mark on bo's own audio leg makes him anonymous in the notice, yet his userid is
    // still passed on.
    const leg = conversation.legOf(BO, 'audio');
    Object.assign(leg ?? {}, { pairs: { private: 'true' } });
  });
  manager.sipContextsStorage['sip1'] = new CLocalSIPConversationContext('sip1', 'u1', 'SIP_incoming');
  // Video in the linked softphone session turns the notice into a videoMediaInvitation. The link
  // is the SIPSessionId set below, which must equal the key in the storage.
  manager.sipContextsStorage['sip1'].videoActivated = true;
  context.SIPSessionId = 'sip1';
  manager.openCallToastNotification(callId, BO);
  expect(notices()).toMatchObject([
    [
      'videoMediaInvitation',
      {
        callerInfo: { userid: BO, isAnonymous: true },
        participants: [{ userid: CY }],
        capabilities: { ableToAnswerUsingIM: false },
        cause: 'FORWARDED',
        initialCalled: { userid: CY },
        sipSessionId: 'sip1',
      },
    ],
  ]);

  context.audioFsm.current = 'Conversation';
  manager.openCallToastNotification(callId, BO);
  expect(notices()).toEqual([]);
});

test('a notice waits until it is known who calls, but not for long', async () => {
  const { manager, context, notices, company } = await startRinging();
  manager.openCallToastNotification(context.id, CY);
  // Nothing is shown at once, because cy's profile has yet to be fetched.
  expect(notices()).toEqual([]);
  await seconds(2);
  expect(notices()).toMatchObject([['audioMediaInvitation', { callerInfo: { userid: CY, type: 'USER' } }]]);

  company.delayRequests(3);
  const [dee, eve] = ['dee', 'eve'].map((login) => company.people.hire(login).email);
  manager.openCallToastNotification(context.id, dee);
  // The wait for a name ends between 0.9 and 1.1 seconds. The answer takes 3, so dee is shown as
  // PENDING.
  await seconds(0.9);
  expect(notices()).toEqual([]);
  await seconds(0.2);
  expect(notices()).toMatchObject([['audioMediaInvitation', { callerInfo: { userid: dee, type: 'PENDING' } }]]);
  // The profile arrives in this time, but it doesn't bring a second notice for the same call.
  await seconds(5);
  expect(notices()).toEqual([]);

  manager.openCallToastNotification(context.id, eve);
  // The call is taken while the notice still waits for eve's name, so the state must be looked at
  // again when the wait ends.
  context.audioFsm.current = 'Conversation';
  await seconds(5);
  expect(notices()).toEqual([]);
  context.audioFsm.current = 'IncomingRing';
  // Without a userid there is nobody to ask about, so the notice comes at once as ANONYMOUS.
  manager.openCallToastNotification(context.id, undefined);
  expect(notices()).toMatchObject([['audioMediaInvitation', { callerInfo: { type: 'ANONYMOUS' } }]]);
});

test.each<[deed: string, phone: string, ...commands: ('AcceptCall' | 'HoldCall')[]]>([
  ['answered', 'his phone', 'AcceptCall'],
  ['answered and put on hold', 'his phone', 'AcceptCall', 'HoldCall'],
  ['answered', 'a PYX phone', 'AcceptCall'],
  ['answered and put on hold', 'a PYX phone', 'AcceptCall', 'HoldCall'],
])(
  'a call that he has %s on %s rings no second time when the server tells late of it',
  async (_deed, which, ...commands) => {
    const company = which === 'a PYX phone' ? pyxSoftphoneCompany() : new Company();
    const { manager, delayNews, softphone, events } = await startCalling({ company });
    // He answers from here what rings on his other phones, too.
    manager.setRemoteCallControlMode(true);
    delayNews(2);
    company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
    // The server's news takes 2 seconds. The commands run from 1.3 to 1.5 seconds, so the
    // softphone has taken the call before the news of it arrives.
    await seconds(1.3);
    events();
    for (const command of commands) {
      softphone.onCommand(command, 'sip1');
      await seconds(0.1);
    }
    await seconds(5);
    // The prefix onComMg_ has eight characters, so onComMg_audioMediaInvitation becomes
    // audioMediaInvitation.
    const names = events().map(([name]) => name.slice(8));
    // The linkage shows that the host did hear of the call in this time. Without it, the missing
    // invitation could simply mean that no news had come.
    expect([names.includes('audioMediaInvitation'), names.includes('sipCallIdLinkage')]).toEqual([false, true]);
  },
);

test.each([
  ['rejects', false],
  ['misses', false],
  ['rejects', true],
  ['misses', true],
])('a caller whom he %s before it is known who calls rings no more; remote control: %s', async (deed, isRemote) => {
  const { manager, company, delayNews, softphone, events } = await startCalling();
  manager.setRemoteCallControlMode(isRemote);
  company.delayRequests(5, ({ body }) => body.includes('getContactProfile'));
  delayNews(0.5);
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  // The news comes after 0.5 seconds and a notice waits about 1 second for the name, until about
  // 1.5. At 1.4 the call is therefore known and its notice still pending.
  await seconds(1.4);
  events();
  if (deed === 'rejects') softphone.onCommand('RejectCall', 'sip1');
  else company.calls.act('bo', 'dropMe');
  // Long enough for both the end of the wait and the delayed profile, either of which could bring
  // the notice up.
  await seconds(5);
  expect(events().map(([name]) => name)).not.toContain('onComMg_audioMediaInvitation');
});

test.each(['declineCall', 'releaseCall'] as const)(
  'whoever rejects two callers with %s sees neither again, however late the server tells of it',
  async (reject) => {
    const { manager, callFrom, delayNews, events } = await startCalling();
    const calls = [await callFrom('bo'), await callFrom('cy')];
    // Set after both calls have come in, so that what is late is the news of the rejections.
    delayNews(2);
    events();
    for (const callId of calls) {
      manager[reject](callId);
      // One second is less than the delay of 2, so the second call is rejected while the news of
      // the first rejection is still on its way.
      await seconds(1);
    }
    await seconds(5);
    expect(events().map(([name]) => name)).not.toContain('onComMg_audioMediaInvitation');
  },
);

test('a call that rings in another session of the softphone, since the first one is lost, is shown again', async () => {
  const { manager, callFrom, company, softphone, events } = await startCalling();
  manager.setRemoteCallControlMode(true);
  // The server call's callUUID is kept, since the new session must carry the same one to be
  // recognised as this call.
  const { callUUID } = company.conversations.all.get(await callFrom('bo')) ?? {};
  softphone.end('sip1');
  events();
  softphone.begin({ id: 'sip2', state: 'RINGING_INCOMING', party: '5001', callUUID });
  // No time passes after the session begins, so the notice has to come directly from the
  // softphone's event and not from the server's news.
  expect(events()).toContainEqual(['onComMg_audioMediaInvitation', expect.objectContaining({ sipSessionId: 'sip2' })]);
});

test('under remote call control the host only hears of new ways to take the call', async () => {
  const { manager, context, notices, change, root } = await startRinging();
  manager.isRCCActivated = true;
  const open = (isForced?: boolean) => {
    manager.openCallToastNotification(context.id, BO, isForced);
    return notices().map(([, { capabilities }]) => capabilities);
  };
  // The second request brings nothing because the capabilities are the same as before. Forcing
  // shows them again all the same.
  expect([open().length, open().length, open(true).length]).toEqual([1, 0, 1]);

  const { localParticipant } = root.participantManager;
  const device = { label: '', subType: '', state: 'IN_SERVICE' };
  localParticipant.devices = [
    { ...device, id: 'desk1', type: 'DESKPHONE' },
    { ...device, id: 'mobile', type: 'MOBILE' },
    { ...device, id: 'soft', type: 'SOFTPHONE', state: 'OUT_OF_SERVICE' },
  ];
  localParticipant.colleague_number = '5002';
  // Marks diverting to a device as told already, so the notice expected below can't come from this
  // flag turning true.
  context.previousCapabilitiesIntoMediaInvitation.ableToDivert_to_Device = true;
  await change(({ pairs }) => {
    pairs['jeb.cause'] = 'REDIRECTED';
  });
  // Of the three devices just the mobile is listed: soft is out of service, and desk1 is left out
  // as well. The colleague's number counts as a place of its own.
  const places = [
    { id: 'mobile', type: 'MOBILE', subType: '' },
    { id: '5002', type: 'COLLEAGUE' },
  ];
  expect(open()).toMatchObject([{ ableToDivert_to_Device: true, devicesInService: places }]);
  localParticipant.colleague_number = undefined;
  // Losing a place is no new way to take the call, so the host isn't told.
  expect(open()).toEqual([]);
});

test('a PYX server may name the called user as the caller', async () => {
  const company = new Company();
  company.people.hire('al', { userType: 'PYX' });
  const { manager, context, notices } = await startRinging({ company });
  manager.openCallToastNotification(context.id, AL);
  // The notice names bo although al's own userid was passed in, and bo isn't repeated among the
  // participants.
  expect(notices()).toMatchObject([['audioMediaInvitation', { callerInfo: { userid: BO }, participants: [] }]]);
});

test('a notice is withdrawn, unless the user is closing the communication anyway', async () => {
  const { manager, context, notices } = await startRinging();
  const { id: callId } = context;
  context.gsmId = 7;
  // The gsmId isn't passed here; the 7 in the notice comes from the context found by the call's
  // id.
  manager.closeCallToastNotification(callId);
  manager.closeCallToastNotification('', 'sip1');
  manager.closeCallToastNotification('', '', 8);
  manager.markAsClosing(callId);
  // Brings no fourth notice, since the communication is marked as closing by now.
  manager.closeCallToastNotification(callId);
  expect(notices().map(([, info]) => info)).toEqual([
    { callId, sipSessionId: '', gsmId: 7 },
    { callId: '', sipSessionId: 'sip1' },
    { callId: '', sipSessionId: '', gsmId: 8 },
  ]);
});

test('the notice of a meeting goes when he reads on there, and hangs up as the connection breaks', async () => {
  const company = new Company();
  const { id } = company.conferences.add({ owner: BO, roster: AL });
  const { root, manager, events } = await startCalling({ company });
  company.conversations.change(() => {
    const meeting = company.conversations.begin(BO, id);
    company.calls.open(meeting);
    company.calls.invite(meeting, AL, BO);
  });
  await seconds(1);
  root.startedManager('meetingManager')?.joinMeeting({ callId: id });
  // The connection breaks before the release is asked for, so the server can't hear of it until it
  // is reachable again.
  company.reachable = false;
  manager.releaseCall(id);
  await seconds(5);
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  await seconds(30);
  const notices = events().flatMap(([name]) => (/Invitation$/.test(name) ? name.slice(8) : []));
  // Sets leave out repetitions: both kinds of notice must occur and no other kind may, however
  // often each is given.
  expect(new Set(notices)).toEqual(new Set(['audioMediaInvitation', 'closeInvitation']));
});

test('a session of the softphone that outlives its server call is a call of its own', async () => {
  const { manager, events, host } = await startRinging();
  const { sipContextsStorage } = manager;
  const end = (id: string) => {
    manager.noMoreRccContext_isSipSessionStillOpened(id);
    return events();
  };
  for (const id of ['s1', 's2', 's3']) {
    sipContextsStorage[id] = new CLocalSIPConversationContext(id, 'u1', 'SIP_Connected');
  }
  Object.assign(sipContextsStorage['s2'] ?? {}, { physicalSessionHiddenToUI: true });
  // Neither an unknown session nor one hidden from the user interface is announced as a call.
  expect([end('s0'), end('s2')]).toEqual([[], []]);
  expect(end('s1')).toMatchObject([
    ['onComMg_addParticipant', { sipSessionId: 's1', newParticipantInfo: { userid: AL } }],
    ['onComMg_sipSessionConnected', { sipSessionId: 's1' }],
    ['onComMg_callMediaOpened', { sipSessionId: 's1', callState: 'Conversation', remotePartyInfo: { userid: AL } }],
    ['onComMg_updateMedia', { sipSessionId: 's1', localSipUsed: true }],
  ]);
  // The session remembers that the host has been told of its connection.
  expect(sipContextsStorage['s1']?.connectedEventsAlreadySent).toBe(true);
  // The host knows of no such session any more.
  host.register('nativeApplication', { isSipCallIdValid: () => ({ result: false }) });
  expect(end('s3')).toEqual([]);
  await seconds(1);
  // The session that the host calls invalid is removed within a second. The other two stay, the
  // hidden one included, and asking for s0 has created no entry.
  expect([events(), Object.keys(sipContextsStorage)]).toEqual([[], ['s1', 's2']]);
});
