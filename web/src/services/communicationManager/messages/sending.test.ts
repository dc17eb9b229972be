/*
 * Checks whom a message reaches at once, later or never, and what the host hears of it, with one
 * or more users signed in to a company from the dev folder. startWriting() puts "al" into a
 * communication and gives back add(), which brings in others, and write(), which sends a message
 * and collects the outcome. hideCy() controls what is learnt of one user's presence, so that
 * messages to him have to wait. Time matters: a presence request waits 7 or 2 seconds, so the
 * durations decide which deliveries a result contains.
 */
import { expect, test } from 'vitest';
import type { Company } from '../../../../../dev/server/company';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'];
/**
 * deliver() announces this once per delivery that has news, not once per sendIM() call: those
 * known at once share one report, and whoever was asked about gets his own later.
 */
const REPORT = 'onComMg_IMSendingStatusOfListParticipants';

/** Whoever asks for the presence of "cy" gets this one, or no answer. */
function hideCy({ session }: Company, presence?: string): void {
  // Fetched before the handler below takes its place, because everybody but "cy" still needs the
  // former answer.
  const tell = session.answerOf('get_buddy_presence');
  session.answer('get_buddy_presence', (command, reply) => {
    if (command.fields['buddyid'] !== CY) {
      tell(command, reply);
      return;
    }
    // The request itself succeeds either way. Without a presence no news follows it, and the
    // message waits until its time runs out.
    reply.send(200);
    if (presence) session.pushTo(command.login, 'UpdateBuddy', CY, presence, 'Cy', '');
  });
}

/** "al" in the communication "c1" of the company, into which others come. */
async function startWriting(...types: string[]) {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events } = phone;
  const { conversations, session } = company;
  const manager = root.communicationManager as CCommunicationManager;
  const conversation = conversations.begin(AL, 'c1');
  const add = async (userid: string, type: string) => {
    const leg = { type, userid, creator: AL, state: 'ACTIVE', isLeader: userid === AL } as const;
    conversations.change(() => conversations.addLeg(conversation, leg));
    // Whoever answers a call of the user's is brought into his messages.
    await seconds(2);
  };
  // One after the other, since each add() waits two seconds for the leg to take effect.
  for (const type of types) await add(AL, type);
  /** What goes to the session server, and what the host hears of it: whom the message reaches now, later and never. */
  const write = async (message: string, { onlyOnline = false, requestId = 'm', duration = 1 } = {}) => {
    events();
    // Empties the list in place, so that the result holds only what goes out during this call.
    // That may include older messages whose waiting ends now.
    session.commands.length = 0;
    const answer = manager.sendIM({ sessionId: 'c1', message, onlyOnline }, requestId);
    await seconds(duration);
    const sent = session.commands.flatMap(({ action, fields }) => {
      const { recips, privs = '', deferred, message } = fields;
      return action === 'send_im' ? `${deferred === '1' ? 'later ' : ''}${recips} ${privs} ${message}`.trim() : [];
    });
    const told = events().flatMap(([name, info]) => {
      const { listKVUserOnline, listKVUserOffline, listNonKVUser } = info as Record<string, string[]>;
      return name === REPORT ? [[listKVUserOnline, listKVUserOffline, listNonKVUser]] : [];
    });
    return { answer, sent, told };
  };
  return { ...phone, manager, add, write };
}

test('a message goes at once to who is there, and waits for who is away', async () => {
  const { company, root, events } = await startSignedIn('communicationManager');
  const manager = root.communicationManager as CCommunicationManager;
  const bo = await startSignedIn('communicationManager', { company, login: 'bo' });
  hideCy(company, '1|offline');
  manager.openIMSessionMultipleUsers([BO, CY], undefined, 'r1');
  const [sessionId = ''] = Object.keys(manager.conversationContexts);
  const write = (message: string) => manager.sendIM({ sessionId, message });
  // The context still has its created event to send, so #checked() refuses the message.
  expect(write('Too early')).toBe(false);
  await seconds(1);
  const created = ['onComMg_IMSessionCreated', { callId: sessionId, requestId: 'r1' }];
  expect(events()).toContainEqual(created);
  expect(write('Hello')).toBe(true);
  await seconds(1);
  const shown = (phone: typeof bo) => phone.events().filter(([name]) => name === 'onComMg_IM');
  // Two deliveries carry this message, one for BO and one for CY, but both use the same record, so
  // the host is shown it once.
  const hello = [['onComMg_IM', { callId: sessionId, imDatas: { message: 'Hello' } }]];
  const heard = events();
  expect(heard.filter(([name]) => name === 'onComMg_IM')).toMatchObject(hello);
  expect(shown(bo)).toMatchObject(hello);
  const report = { callId: sessionId, requestId: expect.stringMatching(/^QOR_ComMgr_sendIM_\d{13}$/) };
  const reports = [
    [REPORT, { ...report, listKVUserOnline: [BO], listParticipantOnline: { [BO]: { login: 'bo' } } }],
    [REPORT, { ...report, listKVUserOffline: [CY], listParticipantOffline: { [CY]: { login: 'cy' } } }],
  ];
  expect(heard.filter(([name]) => name === REPORT)).toMatchObject(reports);
  // CY was only invited, so giveUp() removes him from the conversation once his message is
  // deferred.
  expect(heard).toContainEqual(['onComMg_removeParticipant', expect.objectContaining({ callId: sessionId })]);

  const cy = await startSignedIn('communicationManager', { company, login: 'cy' });
  const [waited] = cy.events().filter(([name]) => name === 'onComMg_offlineImAdded');
  expect(waited).toMatchObject(['onComMg_offlineImAdded', { imDatas: { message: 'Hello', callid: sessionId } }]);
});

test('whoever stays in the call and out of reach is told of once', async () => {
  const { add, write, company, root } = await startWriting('im');
  company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  // As a favourite CY has a known presence, so reachOf() answers "offline" at once instead of
  // "unknown".
  root.participantManager.createFavourite({ userid: CY, type: 'USER' }, 'r1');
  await seconds(3);
  const presence = async (state: string) => {
    company.session.pushTo('al', 'UpdateBuddy', CY, `1|${state}`, 'Cy', '');
    await seconds(1);
  };
  await presence('offline');
  await add(BO, 'im');
  for (const userid of [CY, '0301234567', 'g1@meet.temp', 'fred@x.org']) await add(userid, 'audio');
  const online = [BO, 'g1@meet.temp'];
  // BO has a message leg and so gets "leader"; the guest has only an audio leg and gets
  // "participant".
  const now = (text: string) => `${online.join(';')} leader;participant ${text}`;
  expect(await write('One')).toEqual({
    answer: true,
    sent: [now('One'), `later ${CY}  One`],
    told: [[online, [CY], ['0301234567', 'fred@x.org']]],
  });
  // The first message left its marks on CY and on the two unreachable ones, so deliver() passes
  // over all three.
  expect(await write('Two')).toEqual({ answer: true, sent: [now('Two')], told: [[online, undefined, undefined]] });
  await presence('online');
  expect((await write('Three')).told).toMatchObject([[expect.arrayContaining([CY]), undefined, undefined]]);
  await presence('offline');
  // Sending "Three" to CY at once cleared his mark, so he is reported again. The other two were
  // never reached and stay marked.
  expect((await write('Four')).told).toEqual([[online, [CY], undefined]]);
});

test('a message waits for the news whether somebody is there, but not for long', async () => {
  const { add, write, company, manager } = await startWriting('im');
  hideCy(company);
  await add(CY, 'audio');
  // Not awaited, so that both messages are filed at nearly the same moment. sendIM() answers true
  // as soon as somebody is being asked about, though nothing has gone out.
  const first = write('One', { duration: 0 });
  const second = write('Two', { duration: 6 });
  expect([await first, await second]).toEqual(Array(2).fill({ answer: true, sent: [], told: [] }));
  // Six of the seven seconds are over, so "One" runs out a second into this call. #end() then
  // takes all that waits for CY: "One" is deferred, "Two" finds him marked, and this empty message
  // is skipped because he isn't known to be online.
  expect(await write('', { onlyOnline: true, duration: 2 })).toMatchObject({
    // Whoever is away gets one message: the second one isn't sent.
    sent: [`later ${CY}  One`],
    told: [[undefined, [CY], undefined]],
  });

  const status = manager.getConversationContext('c1')?.participantsStatus[CY];
  Object.assign(status ?? {}, { imOfflineSentOnce: false });
  await write('Three', { duration: 0 });
  company.session.pushTo('al', 'UpdateBuddy', CY, '1|online', 'Cy', '');
  // One answer sends both.
  const now = (text: string) => `${CY} participant ${text}`;
  // Eight seconds outlast the wait of seven, so a request left unfinished would show up as a
  // repeated message.
  expect((await write('Four', { duration: 8 })).sent).toEqual([now('Three'), now('Four')]);
});

test('what waits for somebody goes out just before what reaches him at once', async () => {
  const { add, write, company } = await startWriting('im');
  hideCy(company);
  await add(BO, 'im');
  await add(CY, 'audio');
  const now = (userids: string, text: string) => `${userids} ${userids.replace(/[^;]+/g, 'leader')} ${text}`;
  for (const text of ['One', 'Two']) expect((await write(text, { duration: 0.1 })).sent).toEqual([now(BO, text)]);
  await add(CY, 'im');
  // CY's new message leg makes him "online" without asking. sendIM() therefore first calls #end()
  // for him, which sends "One" and "Two" to him alone, and then delivers "Three" to both.
  expect(await write('Three', { duration: 10 })).toEqual({
    answer: true,
    sent: [now(CY, 'One'), now(CY, 'Two'), now(`${BO};${CY}`, 'Three')],
    told: [
      [[CY], undefined, undefined],
      [[CY], undefined, undefined],
      [[BO, CY], undefined, undefined],
    ],
  });
});

test('a message ends with its communication', async () => {
  const { add, write, company } = await startWriting('im');
  hideCy(company);
  await add(CY, 'audio');
  const sent = write('One', { duration: 10 });
  company.session.pushTo('al', 'ConversationEnded', 'c1');
  await seconds(1);
  // CY joins under the same id while "One" still waits. #end() compares the context object and not
  // just its id, so the message doesn't pass to a later communication.
  await add(CY, 'audio');
  expect((await sent).sent).toEqual([]);
});

test('whoever answers a call of the user comes into his messages', async () => {
  const { add, company, events } = await startWriting('im', 'audio');
  await add(BO, 'im');
  const cy = await startSignedIn('communicationManager', { company, login: 'cy' });
  const conversation = company.conversations.begin(AL, 'c1');
  company.conversations.change(() => company.calls.invite(conversation, CY, AL));
  await seconds(1);
  company.session.commands.length = 0;
  events();
  company.calls.act('cy', 'answer');
  await seconds(0.9);
  expect(company.session.count('send_im')).toBe(0);
  await seconds(0.5);
  const sent = company.session.commands.filter(({ action }) => action === 'send_im');
  // BO, already in the messages, gets an empty message at once, hence the look at the last one.
  // That one is for CY, and sendNow() adds BO as somebody present, with "participant" because he
  // isn't the leader.
  expect(sent.at(-1)?.fields).toMatchObject({ message: '', recips: `${CY};${BO}`, privs: 'participant;participant' });
  expect(cy.events()).toContainEqual(['onComMg_updateMedia', expect.objectContaining({ callId: 'c1' })]);
  expect((cy.root.communicationManager as CCommunicationManager).getConversationContext('c1')?.mediasStatus.im).toBe(
    true,
  );
});

test('a message that can not be sent is refused', async () => {
  const { manager, events, root } = await startWriting('im');
  const refused = (sessionId: string, message: string) => {
    events();
    expect(manager.sendIM({ sessionId, message }, 'r')).toBe(false);
    return events().map(([name, error]) => [name, (error as { labelKey: string }).labelKey]);
  };
  const error = (labelKey: string) => [['onComMg_ErrorOccurred', labelKey]];
  // Nobody else is in "c1": sendIM() only logs this and answers false, without an error.
  expect(refused('c1', 'Hello')).toEqual([]);
  expect(refused('c1', 'x'.repeat(2001))).toEqual(error('GLOBAL_PARAMETER_ERROR'));
  expect(refused('c7', 'Hello')).toEqual(error('GLOBAL_PARAMETER_ERROR'));
  root.connectManager.logout();
  await seconds(5);
  // The connection is checked before the length and the id, so this error comes first.
  expect(refused('c1', 'Hello')).toEqual(error('NO_QAD_CONNECTION'));
});

test('others see that the user types', async () => {
  const { add, manager, company, events } = await startWriting('im');
  const bo = await startSignedIn('communicationManager', { company, login: 'bo' });
  await add(BO, 'im');
  bo.events();
  for (const isTyping of [true, false]) manager.setUserIsTyping({ callId: 'c1', isTyping });
  await seconds(1);
  const typing = (isTyping: boolean) => ['onComMg_onUserTypingIM', { callId: 'c1', isTyping }];
  expect(bo.events()).toMatchObject([typing(true), typing(false)]);
  events();
  // The method itself doesn't use the request id, but the errors still carry it.
  for (const callId of ['', 'c7']) manager.setUserIsTyping({ callId, isTyping: true }, 'r');
  const error = (labelKey: string) => ['onComMg_ErrorOccurred', { labelKey, requestId: 'r' }];
  expect(events()).toMatchObject([error('MISSING_CALLID_PARAMETER'), error('WRONG_CALLID_PARAMETER')]);
});

test('a web page leaves it to the server who is there', async () => {
  const { add, write, root } = await startWriting('im');
  await add(CY, 'audio');
  Object.assign(root, { applicationType: 'ui_web' });
  // The message is sent without sorting recipients, so there is no answer, no privilege and no
  // report.
  expect(await write('Hello')).toEqual({ answer: undefined, sent: [`${CY}  Hello`], told: [] });
});
