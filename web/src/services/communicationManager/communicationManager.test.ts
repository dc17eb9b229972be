/*
 * Drives a signed-in communication manager with the events a server would push, and checks what
 * the host is told. Most tests start from one helper, which adds the conversation "c1" and empties
 * the event list, so that a later look shows only what the test itself has caused. Reading the
 * events takes them away; many tests therefore read once just to drop what the preparation has
 * brought, then act, wait and read again. Two further tests run whole calls or a change of user,
 * since their subject is what remains after an end.
 */
import { expect, test, vi } from 'vitest';
import { startCalling } from '../../../../dev/testing/calling';
import { logIn, type SignedIn, type StartOptions, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import { CDocument } from '../../infrastructure/model/documents';
import type { CCommunicationManager } from '.';

/**
 * The signed-in user in the tests that begin with the helper below. Legs, owners and creators
 * carry this id, while pushes are addressed to the login "al".
 */
const AL = 'al@example.com';
const BO = 'bo@example.com';

/** The phone of a user with one conversation, "c1", and what the host has heard since the last look, briefly. */
async function startTalking(options: StartOptions = {}) {
  const phone = await startSignedIn('communicationManager', options);
  const manager = phone.root.communicationManager as CCommunicationManager;
  const conversation = manager.library.conversations.add('c1');
  await seconds(1);
  const push: SignedIn['company']['session']['push'] = (name, ...args) => {
    phone.company.session.pushTo('al', name, ...args);
  };
  // Pairs such as "owner=..." change the call itself. The closing UpdateCallEnd completes the
  // batch, and the wait lets its effects reach the host before the test looks.
  const update = async (...pairs: string[]) => {
    push('UpdateCall', 'c1', ...pairs);
    push('UpdateCallEnd', 'c1');
    await seconds(1);
  };
  // The participant id is derived from the leg id: leg "1" belongs to "p1". Sending the same leg
  // id again changes that leg instead of adding one, as when a participant drops out.
  const leg = async (id: string, type: string, ...pairs: string[]) => {
    push('UpdateCall', 'c1');
    push('UpdateCallLeg', 'c1', `p${id}`, id, type, ...pairs);
    push('UpdateCallEnd', 'c1');
    await seconds(1);
  };
  // Takes away what the start has caused, so that the first look in a test begins empty. A test
  // that cares about the start itself finds it in "first".
  const first = phone.events();
  return {
    ...phone,
    first,
    manager,
    conversation,
    // A function, not a value: the context goes when the conversation ends, and a new one under
    // the same id has another context.
    context: () => manager.getConversationContext('c1'),
    push,
    update,
    leg,
  };
}

test('documents are shown as they change, and why one could not be', async () => {
  const { push, events, manager, conversation, context, company } = await startTalking();
  // Only status, code and original name vary. The id stays "d1", so each call reports on the same
  // document.
  const add = (status: string, code: string, original = '') =>
    push('AddDocument', 'c1', 'document', 'set', 'docs', 'd1', 'Plan B.pdf', 3, status, code, original);
  add('ready', '0', 'Plan B.pdf');
  add('error', '12');
  add('error', '');
  push('DeleteDocument', 'c1', 'd1');
  await seconds(1);
  // The path is made of directory "set", id "d1" and the name. Its slashes become %2F and the
  // space %20, since the whole path is the value of one query parameter.
  const path = '/cgi-bin/buddies_download?path=set%2Fd1%2FPlan%20B.pdf&name=Plan%20B.pdf';
  expect(events()).toMatchObject([
    [
      'onComMg_documentUpdated',
      {
        callId: 'c1',
        document: { id: 'd1', pages: 3, downloadable: true, currentDocDownloadUrl: expect.stringContaining(path) },
      },
    ],
    ['onComMg_documentUpdated', { document: { status: 'error', errorCode: '12' } }],
    ['onComMg_ErrorOccurred', { callId: 'c1', labelKey: 'DOCUMENT_PASSWORD_PROTECTED' }],
    ['onComMg_documentUpdated', {}],
    ['onComMg_documentDeleted', { callId: 'c1', document: { id: 'd1' } }],
  ]);
  // The three reports and the deletion have led to no more than one request for the list in all.
  expect(company.session.count('get_document_list')).toBe(1);

  // After each break the server tells of the failed document again. The next conversion may fail, too.
  for (const status of ['error', 'error', 'converting', 'error']) add(status, '12');
  push('DeleteDocument', 'c1', 'd1');
  add('error', '12');
  await seconds(1);
  // The first error after the deletion is told and its repetition isn't. Converting makes the next
  // error count again, and so does the second deletion: three in all, though "error" came four
  // times.
  expect(events().filter(([name]) => name === 'onComMg_ErrorOccurred')).toHaveLength(3);

  // Nothing of a conversation stays after its end, and another one may bear the same id.
  const first = context();
  push('ConversationEnded', 'c1');
  await seconds(1);
  events();
  // The test still holds the ended conversation's documents. Dispatching on them directly shows
  // that no listener is left that would tell the host.
  conversation.documents.dispatch('onDocumentUpdate', [new CDocument('set')]);
  expect(events()).toEqual([]);
  expect([manager.conversationContexts, manager.library.conversations.conversations]).toEqual([{}, {}]);
  manager.library.conversations.add('c1');
  expect(context()).not.toBe(first);
});

test.each<[code: number | string, state: 'Idle' | 'Conversation' | 'WaitMakeCallRinging', ...expected: unknown[]]>([
  [1001, 'Idle'],
  [1001, 'Conversation', ['onComMg_ErrorOccurred', { labelKey: 'GLOBAL_QAD_ERROR', resultCode: 1001, callId: 'c1' }]],
  ['1016', 'Idle', ['onComMg_ErrorOccurred', { labelKey: 'MAX_LEG_NUMBER_REACHED' }]],
  ['1007', 'WaitMakeCallRinging', ['onComMg_dialingFailure', { callid: 'c1', cause: 'MEETING_OUT_OF_DATE' }]],
  [1007, 'Idle', ['onComMg_ErrorOccurred', { middleWareInfo: { className: 'CConversationContext' } }]],
])('the server reports error %s of a call in %s', async (code, state, ...expected) => {
  const { push, events, manager, context } = await startTalking();
  const { audioFsm } = context() as NonNullable<ReturnType<typeof context>>;
  // Sets the state without an event, so no entry action runs and the host hears nothing of the
  // preparation.
  audioFsm.current = state;
  push('HandleError', code, 'control_call', 'callid=c1');
  await seconds(0.1);
  const told = events();
  // Where nothing is expected, one event is still cut out, so that the empty list matches only if
  // the host has heard nothing. A cut of length 0 would match whatever came.
  expect(told.slice(0, expected.length || 1)).toMatchObject(expected);
  if (state === 'WaitMakeCallRinging') expect(audioFsm.current).toBe('Idle');
  // A reported error ends neither the conversation nor its context, not even where the dialing has
  // failed.
  expect(manager.getConversationContext('c1')).toBeDefined();
});

test('a leg that the server has forgotten goes, unless the phone carries it', async () => {
  const { push, conversation, leg } = await startTalking();
  await leg('1', 'audio', `userid=${BO}`, 'statustype=answered', 'statuscode=203');
  await leg('2', 'im', `userid=${BO}`, 'statustype=answered', 'statuscode=203');
  // Both legs are named, in either order, and then none. The audio leg must outlast all three
  // reports, while the messages leg has to go.
  for (const list of ['1;2', '2;1', '']) push('HandleError', 481, 'control_call', 'callid=c1', `leglist=${list}`);
  await seconds(1);
  expect(Object.keys(conversation.call.legs)).toEqual(['1']);
});

// Each row gives the call's pairs, the pairs of the user's audio leg, and the answer. The
// exchange's state decides first: RINGING_INCOMING gives false although he has created the leg.
// Then comes the leg's creator, unless he has clicked himself in. An empty creator leaves the
// decision to the call's owner.
test.each([
  ['the exchange says so', ['jeb.callData.state=RINGING_OUTGOING'], [], true],
  ['he is called, whoever has set his leg up', ['jeb.callData.state=RINGING_INCOMING'], [`creator=${AL}`], false],
  ['nobody has set his leg up, and the call is his', [`owner=${AL}`], ['creator='], true],
  ['he has called', [], [`creator=${AL}`], true],
  ['he has clicked himself in', [], [`creator=${AL}`, 'join_method=click_in'], false],
  ['somebody else has called', [`owner=${AL}`], [`creator=${BO}`], false],
  ['he has no audio yet', [`owner=${AL}`], undefined, undefined],
])('whether the user has placed a call: %s', async (_name, call, leg, expected) => {
  const { context, update, leg: change } = await startTalking();
  // An empty list still makes a leg, as in the first row. Only undefined leaves the user without
  // audio, and then the answer is undefined, too.
  if (leg) await change('1', 'audio', `userid=${AL}`, 'statustype=pending', 'statuscode=2', ...leg);
  await update(...call);
  expect(context()?.isLocalUserTheCaller()).toBe(expected);
});

test('typing is shown, but not in a communication that the user is closing', async () => {
  const { push, events, manager } = await startTalking();
  push('IMIsTyping', 'c1', 'bo', 1, BO);
  push('IMIsTyping', 'c1', 'bo', 0, BO);
  // Without a user id there is nobody to show, so this one brings no event.
  push('IMIsTyping', 'c1', 'bo', 1);
  await seconds(1);
  manager.markAsClosing('c1');
  push('IMIsTyping', 'c1', 'bo', 1, BO);
  await seconds(1);
  expect(events().map(([, info]) => info)).toMatchObject([
    { isTyping: true, participant: { userid: BO } },
    { isTyping: false },
  ]);
  // The first call finds the record and deletes it, so the second finds none.
  expect([manager.endClosing('c1'), manager.endClosing('c1')]).toEqual([true, false]);
});

test('the host gets all messages of a communication', async () => {
  const { push, events, manager } = await startTalking();
  push('AddIM', 'c1', '', BO, 'Bo Ek', AL, 'Hello', false, 1, 'text/plain');
  push('AddIM', 'c1', '', BO, 'Bo Ek', AL, '', false, 2, 'text/plain');
  await seconds(1);
  events();
  manager.getAllIMs('c1');
  // There is no conversation "c2": the host gets no answer for it, not even an empty list.
  manager.getAllIMs('c2');
  const time = expect.any(Number);
  const senderParticipant = expect.objectContaining({ userid: BO });
  expect(events()).toMatchObject([
    [
      'onComMg_AllIMs',
      {
        callId: 'c1',
        allImDatas: [
          { message: 'Hello', msSinceFirstOf1970: time, senderParticipant },
          { message: '', msSinceFirstOf1970: time },
        ],
      },
    ],
  ]);
});

test.each([
  ['', [[], ['closeCommunication'], {}]],
  ['Hello', [[AL, BO], ['closeCommunication', 'newCommunication'], {}]],
])(
  'whoever opens messages as the call ends, and writes "%s" there, is not alone in them',
  async (message, expected) => {
    const { manager, company, root, talkTo, events } = await startCalling();
    await startSignedIn({ company, login: 'bo' });
    const callId = await talkTo('bo');
    Object.assign(root.participantManager.party(BO) ?? {}, { basicPresence: 'online' });
    events();
    manager.openIMSessionMultipleUsers([BO], callId, 'r1');
    // The empty text stands for a user who opens the messages and writes nothing.
    if (message) manager.sendIM({ sessionId: callId, message });
    company.calls.act('bo', 'dropMe');
    await seconds(3);
    // A conversation that is gone counts as one with nobody in it.
    const present = company.conversations.all.get(callId)?.of('im') ?? [];
    // Keeps the names of the events that open or close a communication. The set below drops
    // repetitions but keeps the order of first appearance, so "close" before "new" means that the
    // communication has come back.
    const shown = events().flatMap(([name, info]) =>
      /(new|close)Communication/.test(name) && Object(info).callId ? name.replace('onComMg_', '') : [],
    );
    expect([present.map(({ userid }) => userid), [...new Set(shown)], manager.postConversationContexts]).toEqual(
      expected,
    );
  },
);

test('whoever opens messages as the call ends stays in them where somebody else is', async () => {
  const { manager, push, leg, context } = await startTalking();
  await leg('1', 'audio', `userid=${AL}`);
  await leg('2', 'im', `userid=${BO}`);
  manager.openIMSessionMultipleUsers([BO], 'c1', 'r1');
  // The conversation ends and begins anew under the same id. No UpdateCallEnd follows the other
  // user's leg here: the helper sends it after the user's own leg, so both belong to one batch.
  push('ConversationEnded', 'c1');
  push('UpdateCall', 'c1');
  push('UpdateCallLeg', 'c1', 'p2', '2', 'im', `userid=${BO}`);
  await leg('3', 'im', `userid=${AL}`, `creator=${AL}`);
  expect(context()?.event_onComMg_newCommunication_AlreadySent).toBe(true);
});

test('only those who may give orders are obeyed', async () => {
  const { push, conversation, host, leg, update } = await startTalking();
  await update(`owner=${AL}`);
  const order = async (sender: string, action: string, callId: unknown = 'c1') => {
    // Only log lines written from here on count, so an earlier refusal can't be taken for this
    // one.
    const before = host.log.length;
    push('ClientMessage', sender, 'Somebody', '1', JSON.stringify({ header: 'INTERNAL_MDW', action, callId }));
    await seconds(1);
    return host.log.slice(before).some((text) => text.includes("can't order"));
  };
  const orders = ['dropParticipant', 'closeIMSession', 'ownerIsRequestedToBeBack'];
  for (const action of orders) expect(await order('eve@example.com', action), action).toBe(true);
  expect(conversation.ownerWantsToBeBackWithIMMedia).toBeFalsy();
  // Sharing an application lets him drop participants, but not close the messages. That the call's
  // owner may do.
  await leg('1', 'appshare', `userid=${BO}`, 'statustype=answered');
  expect(await order(BO, 'dropParticipant')).toBe(false);
  expect(await order(BO, 'closeIMSession')).toBe(true);
  expect(await order(AL, 'closeIMSession')).toBe(false);
  expect(await order(BO, 'ownerIsRequestedToBeBack')).toBe(false);
  expect(conversation.ownerWantsToBeBackWithIMMedia).toBe(true);
  // Other managers have orders of their own.
  for (const action of ['toString', 'meetingChanged'])
    expect(await order('eve@example.com', action), action).toBe(false);
  // The call id is no string here. False says only that no refusal was logged.
  expect(await order('eve@example.com', 'dropParticipant', { id: 'c1' })).toBe(false);
});

test('who leads a call', async () => {
  const { manager, leg, update } = await startTalking();
  await leg('1', 'audio', `userid=${BO}`, 'isleader=true', 'statustype=answered');
  await leg('2', 'audio', 'userid=4711', 'statustype=answered');
  // As long as the call has no known owner, even somebody without a leg counts as a leader.
  expect(manager.isParticipantALeader('c1', { userid: 'cy@example.com' })).toBe(true);
  await update('owner=eve@example.com');
  // With an owner known, the leader's leg decides. Its user id matches whatever the case of its
  // letters; a participant without that mark, a mere number and an empty participant don't lead.
  const leaders = [{ userid: 'Bo@example.com' }, { userid: '4711' }, { phoneNumber: '5999' }, {}].map((participant) =>
    manager.isParticipantALeader('c1', participant),
  );
  expect([leaders, manager.isParticipantALeader('c2', { userid: BO })]).toEqual([[true, false, false, false], false]);
});

test('another user finds nothing of the first one, and the host hears nothing of it', async () => {
  const { manager, root, events, context, company } = await startTalking();
  const old = context();
  // Leaves traces of the first user, among them a record for a call that never comes. They must be
  // gone once the other user is in.
  manager.markAsClosing('c2');
  manager.gsmContext = undefined;
  manager.callUUIDMap['r'] = 'u';
  root.connectManager.logout();
  await seconds(5);
  events();
  await logIn(root, 'bo');
  const { conversationContexts, postConversationContexts, callUUIDMap } = manager;
  expect([conversationContexts, postConversationContexts, callUUIDMap]).toEqual([{}, {}, {}]);
  expect(events().filter(([name]) => name !== 'onComMg_offlineImCount')).toEqual([]);
  // The old context looks its conversation up by id each time, so undefined shows that the library
  // no longer has "c1".
  expect([manager.me.login, manager.me.userId, old?.conversation]).toEqual([BO, BO, undefined]);
  expect(company.session.pipesOf('bo')).toHaveLength(1);
});

test('a web page hears of a communication before anybody is in it, unless it is being closed', async () => {
  const frontEnd = { zukAccess: 'ui_web_mw', managersToStart: [] };
  const { first, events, manager, context } = await startTalking({ frontEnd });
  expect(first).toContainEqual(['onComMg_newCommunication', { callId: 'c1' }]);
  // The record has to be there before the conversation is added, since that is what would tell a
  // web page of it.
  manager.markAsClosing('c2');
  manager.library.conversations.add('c2');
  expect(events()).toEqual([]);
  expect(context()?.event_onComMg_newCommunication_AlreadySent).toBe(true);
});

test('an older server keeps no history of the messages that go on without their owner', async () => {
  const { events, manager, context, leg } = await startTalking();
  vi.spyOn(manager.library.zukProtocol, 'isVersionIsSuperiorOrEqualsToVersion8').mockReturnValue(false);
  // The position in the list serves as the leg id: the user has leg "0", the others "1" and "2".
  for (const [id, userid] of [AL, BO, 'cy@example.com'].entries()) {
    await leg(`${id}`, 'im', `userid=${userid}`, 'statustype=answered');
  }
  Object.assign(context()?.communicationInformations ?? {}, { owner: AL });
  events();
  // The user leaves while two others stay. The history item's id joins his leg id and the call id,
  // "0.c1", and its participants still include him.
  await leg('0', 'im', `userid=${AL}`, 'statustype=dropped');
  const participants = `${AL};${BO};cy@example.com`;
  expect(events()).toContainEqual([
    'onComMg_fakeHistoryItemAdded',
    expect.objectContaining({ id: '0.c1', replayId: 'c1.rep', participants, features: 'im', no_server_ref: true }),
  ]);
});
