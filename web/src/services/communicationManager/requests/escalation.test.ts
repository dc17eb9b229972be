import { expect, test } from 'vitest';
import { startCalling } from '../../../../../dev/testing/calling';
import { seconds } from '../../../../../dev/testing/middleware';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'] as const;

/** "al" writes with others, in the conversation "c1" that he has begun. */
async function startWriting(...others: string[]) {
  const phone = await startCalling();
  const { company, manager } = phone;
  const write = (id: string, owner: string, ...users: string[]) =>
    company.conversations.change(() => {
      const messages = company.conversations.begin(owner, id);
      for (const userid of users) {
        const isLeader = userid === owner;
        company.conversations.addLeg(messages, { type: 'im', userid, creator: owner, state: 'ACTIVE', isLeader });
      }
    });
  write('c1', AL, AL, ...others);
  await seconds(1);
  return { ...phone, write, audio: () => manager.getConversationContext('c1')?.audioFsm.current };
}

test('messages become a call of two, with video if that is wished', async () => {
  const { manager, told, company, audio } = await startWriting(BO);
  const called = `server add ${AL};${BO} leader;leader audio 65000;`;
  expect(await told(() => manager.addAudioMedia({ callId: 'c1' }, 'r1'))).toEqual([
    'softphone AcceptCall sip1',
    called,
  ]);
  company.calls.act('bo', 'answer');
  await seconds(1);
  expect(audio()).toBe('Conversation');
  expect(await told(() => manager.addAudioMedia({ callId: 'c1' }, 'r1'))).toEqual([]);
  const windows = { localVideoHandle: 'own', remoteVideoHandle: 'other' };
  const show = (session: object) => told(() => manager.videoEscalation({ ...session, ...windows }, 'r2'));
  expect(await show({ callId: 'c1' })).toEqual(['softphone AddVideoCall sip1 own other']);
  expect(manager.getConversationContext('c1')).toMatchObject({ requestId: 'r2', videoRequested: 'inprogress' });
  expect(await show({ callId: 'c1', sipSessionId: 'sip7' })).toEqual(['softphone AddVideoCall sip7 own other']);
  expect(await show({ sipSessionId: 'sip1' })).toEqual(['softphone AddVideoCall sip1 own other']);
  expect(await show({ sipSessionId: 'sip8' })).toEqual([]);
  company.calls.act('al', 'dropMe');
  await seconds(1);
  const both = () => manager.addAudioVideoMedia({ callId: 'c1', ...windows }, 'r3');
  expect(await told(both, 2)).toEqual(['softphone AcceptCall sip2', 'softphone AddVideoCall sip2 own other', called]);
});

test.each([false, true])(
  'nobody is told that he calls himself when the softphone rings first; given up: %s',
  async (isGivenUp) => {
    const { manager, company, events, audio } = await startWriting(BO);
    for (const pipe of company.session.pipesOf('al')) {
      const write = pipe.write.bind(pipe);
      pipe.write = (text) => void setTimeout(write, 700, text);
    }
    events();
    manager.addAudioMedia({ callId: 'c1' }, 'r1');
    if (isGivenUp) manager.releaseCall('c1');
    await seconds(3);
    company.calls.act('bo', 'answer');
    await seconds(1);
    expect(events().filter(([name]) => name === 'onComMg_audioMediaInvitation')).toEqual([]);
    expect(audio()).toBe(isGivenUp ? 'Idle' : 'Conversation');
  },
);

test.each([
  ['his softphone answers for him', 'AcceptCall', 'Conversation'],
  ['it ends the call that he has hung up', 'HangupCall', 'Idle'],
  ['it rings on if he has not asked for the call', undefined, 'OutGoingRinging'],
])('he adds audio to messages, and the other phone rings before his own: %s', async (_name, command, state) => {
  const { manager, company, softphone, audio } = await startWriting(BO);
  const begin = softphone.begin.bind(softphone);
  softphone.begin = (session) => void setTimeout(begin, 500, session);
  manager.addAudioMedia({ callId: 'c1' }, 'r1');
  await seconds(0.2);
  company.conversations.change(() => {
    Object.assign(company.conversations.all.get('c1')?.legOf(BO, 'audio') ?? {}, { deviceId: 'mobile2' });
  });
  await seconds(0.1);
  expect(audio()).toBe('OutGoingRinging');
  company.delayRequests(5);
  if (command === 'HangupCall') manager.releaseCall('c1');
  if (!command) manager.needConversationContext('c1').addAudioRequested = false;
  await seconds(0.5);
  expect(softphone.commands()[0]?.[0]).toBe(command);
  company.calls.act('bo', 'answer');
  await seconds(1);
  expect(audio()).toBe(state);
});

test.each([
  ['he is answered for', true, 'Conversation'],
  ['he is not if he has not asked for the call', false, 'OutGoingRinging'],
])('he adds audio, and only the other leg tells in which session: %s', async (_name, isAsked, state) => {
  const { manager, company, audio } = await startWriting(BO);
  for (const pipe of company.session.pipesOf('al')) {
    const { write } = pipe;
    pipe.write = (text) => {
      const isOwn = String(text).includes(`"audio","userid=${AL}"`);
      const told = isOwn ? `${String(text).replace(/wuz_callid=[^"]*/, '')}Server.UpdateCallEnd("c1");\n` : text;
      setTimeout(write, 700, told);
    };
  }
  manager.addAudioMedia({ callId: 'c1' }, 'r1');
  manager.needConversationContext('c1').addAudioRequested = isAsked;
  await seconds(2);
  expect(audio()).toBe(state);
});

test('a call that the user has given up is over for the host when he opens the messages again', async () => {
  const { manager, told, company, events, audio } = await startWriting(BO);
  company.session.answer('control_call', '');
  await told(() => manager.addAudioMedia({ callId: 'c1' }, 'r1'));
  manager.releaseCall('c1');
  events();
  manager.openIMSessionMultipleUsers([], 'c1', 'r2');
  const states = events().flatMap(([, info]) => (info as { callState?: string }).callState ?? []);
  expect([states, audio()]).toEqual([['Idle'], 'Idle']);
  expect(manager.getConversationContext('c1')?.mediasStatus).toMatchObject({ audio: false, im: true });
});

test('whoever has hung up before the server has called him can have himself called at a number at once', async () => {
  const { manager, company, audio } = await startWriting(BO);
  company.session.pushTo('al', 'AddIM', 'c1', '', BO, 'Bo', AL, 'Hello', false, 'm1');
  const control = company.session.answerOf('control_call');
  company.session.answer('control_call', '');
  manager.addAudioMedia({ callId: 'c1' }, 'r1');
  await seconds(1);
  manager.releaseCall('c1');
  company.session.answer('control_call', control);
  manager.addAudioMedia({ callId: 'c1', numberToCall: '030' }, 'r2');
  await seconds(2);
  expect(company.conversations.all.get('c1')?.of('audio')).toHaveLength(1);
  expect(audio()).not.toBe('Idle');
});

test('the server calls whom it is told at a number, as its rules want it', async () => {
  const { manager, told, company, talkTo, root } = await startWriting(BO, CY);
  const add = (numberToCall: string, LANisUsed?: boolean) =>
    told(() => manager.addAudioVideoMedia({ callId: 'c1', numberToCall, LANisUsed }, 'r1'));
  const own = (more: string) => [`server add ${AL} participant ${more}`];
  expect(await add('030', false)).toEqual(own('audio|video 030 false'));
  company.calls.act('al', 'dropMe');
  company.session.pushTo('al', 'InitPhoneParams', '00', '0', '49', '^0', '+49');
  await seconds(1);
  expect(await add('030')).toEqual(own('audio|video +4930'));
  company.calls.act('al', 'dropMe');
  await seconds(1);
  const refused = ['ErrorOccurred r1 QAD_PHONES_RULES_RETURN_NULL'];
  expect([await add('7'), await add('7AAAC')]).toEqual([refused, own('audio|video 7AAAC')]);

  const call = { callId: await talkTo('bo'), LANisUsed: true };
  const show = (numberToCall?: string) => told(() => manager.videoEscalationForWebRTC({ ...call, numberToCall }, 'r1'));
  expect([await show('030'), await show('7')]).toEqual([own('video +4930 true'), refused]);
  expect(await show()).toEqual(['ErrorOccurred r1 GLOBAL_PARAMETER_ERROR']);
  const invite = (numberToCall?: string) =>
    told(() => manager.addParticipantAudioFromAnonymousUser({ ...call, numberToCall }, 'r1'));
  expect(await invite('030')).toEqual(['server add +4930 participant audio +4930']);
  expect([await invite('7AAAC'), await invite()]).toEqual([refused, ['ErrorOccurred r1 MISSING_NUMBER_PARAMETER']]);

  const isAccepted = (numberToCheck?: string) => manager.checkNumberWithQADRules({ numberToCheck }, 'r1');
  expect([isAccepted('030'), isAccepted('7'), isAccepted()]).toEqual([true, false, false]);

  const talk = manager.library.conversations.getConversation(call.callId);
  if (!talk) throw new Error('The call is over');
  root.participantManager.party(CY);
  await seconds(1);
  const find = (entry: object, media = 'mt_audio') => told(() => manager._openMediaIn3PCC(talk, entry, '', media));
  expect(await find({ userid: CY })).toEqual([`server add ${CY} leader audio`]);
  expect(await find({ phoneNumbers: ['0301234567'] })).toEqual(['server add 0301234567 leader audio 0301234567']);
  expect([await find({ userid: CY }, 'mt_video'), await find({})]).toEqual([[], []]);
});

test('what is in the way is told', async () => {
  const { manager, told, write, events, talkTo, company, root } = await startWriting(BO, CY);
  write('c2', BO, AL, BO);
  await seconds(1);
  const add = (callId?: string) => told(() => manager.addAudioMedia({ callId }, 'r1'));
  expect(await add()).toEqual(['ErrorOccurred r1 MISSING_CALLID_PARAMETER']);
  expect(await add('c7')).toEqual(['ErrorOccurred r1 WRONG_CALLID_PARAMETER']);
  expect(await add('c2')).toEqual(['dialingFailure r1 ONLY_IM_SESSION_CREATOR_CAN_ADD_AUDIOVIDEO_MEDIA']);

  // The messages went on after the call.
  manager.addAudioMedia({ callId: 'c1' }, 'r1');
  const states = events().flatMap(([name, info]) => {
    const { callState, cause } = info as Record<string, string>;
    return callState ?? cause ?? (name === 'onComMg_closeCommunication' ? 'closed' : []);
  });
  const tooMany = 'NOT_ALLOWED_TO_ESCALADE_AUDIO_FROM_IM_FOR_MORE_THAN_2_PERSONS';
  expect(states).toEqual(['Dialing', tooMany, 'Idle']);
  expect(await told(() => {})).toEqual([]);

  company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  root.participantManager.createFavourite({ userid: 'fred@x.org', type: 'FEDERATED_USER' }, 'r2');
  await seconds(3);
  write('c3', AL, AL, 'fred@x.org');
  await seconds(1);
  expect(await add('c3')).toEqual(['ErrorOccurred r1 ACTION_FORBIDDEN_WITH_FEDERATED_USER']);

  const leg = manager.myAudio(await talkTo('cy'));
  Object.assign(leg ?? {}, { wuz_type: ' SERVICE' });
  expect(await add('c1')).toEqual(['dialingFailure r1 OPERATION_IMPOSSIBLE_WITH_A_SERVICE']);
  const show = () => manager.videoEscalationForWebRTC({ callId: 'c1', numberToCall: '030' }, 'r1');
  expect(await told(show)).toEqual(['ErrorOccurred r1 GLOBAL_PARAMETER_ERROR']);
});
