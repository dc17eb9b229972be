/*
 * Runs the messaging manager as a signed-in phone against a simulated company, and checks which
 * events the host hears, with what data and in what order. A test prepares mailboxes, acts on the
 * server or on the manager, lets time pass with `seconds`, and compares what `hear` hands back.
 * The expected lists count on `hear` giving just what came since the call before, so a bare `await
 * hear(al)` clears away the events of signing in or of preparations. Several tests hold answers
 * back or cut the connection, so that lists, counts and pushed messages cross. The last test needs
 * no phone and checks how `outsideUrl` rewrites an address.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import { Refusal } from '../../../../dev/server/webServices';
import { logIn, type SignedIn, type StartOptions, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CMessagingManager } from '.';
import { outsideUrl } from './urls';

/**
 * The data is optional because some events come bare: `loadComplete` has none where the voicemail
 * can't load messages.
 */
type Told = [name: string, data?: Record<string, unknown>];

const start = (options: StartOptions = {}) => startSignedIn('messagingManager', options);

/** What the host hears after the step. Times are left out, and of a sender only what names him stays. */
async function hear(phone: SignedIn, step?: (manager: CMessagingManager) => unknown): Promise<Told[]> {
  // What the step returns isn't awaited. The second that follows has to be long enough for the
  // server's answers, so tests with slower answers or a reconnection wait longer by themselves.
  step?.(phone.root.messagingManager as CMessagingManager);
  await seconds(1);
  return phone.events().map(([event, data]) => {
    const name = event.replace('onMessagingMgr_', '');
    if (!data) return [name];
    const { requestId, sender, ...rest } = data as { requestId?: string; sender?: Record<string, string> };
    // Generated ids end in a time that differs with each run, so it is cut off:
    // `QOR_MDW_acknowledgeAllMessages_123` becomes `QOR_MDW_acknowledgeAllMessages`. An id with
    // INTERNAL in it becomes `LOAD`, the mark of the list loaded after a connection. Ids such as
    // `r1` pass unchanged.
    const id = requestId?.replace(/_\d+$/, '').replace(/.*INTERNAL.*/, 'LOAD');
    // The number goes before the user id. A sender with neither becomes an empty text, while an
    // event without a sender, such as a deletion, gets no `sender` key at all.
    const about = { ...rest, ...(sender && { sender: sender['phoneNumber'] ?? sender['userid'] ?? '' }) };
    return [name, { ...about, ...(id && { requestId: id }) }];
  });
}

const NO_LIST = { resultCode: 'NO_CAPACITY_TO_LOAD_MSG', comment: 'No capacity to load voice messages' };
/**
 * Counts that come with a list are texts, as the server answers them. A count that the server
 * pushes is a number, so `'0'` and `0` in the expectations tell the two sources apart.
 */
const counters = { requestId: 'LOAD', totalVoice: '0', newVoice: '0' };
const COUNTED: Told = ['messagesNumber', counters];
const LOADED: Told = ['loadComplete', counters];

/** Whoever signs in, by the kind of his voicemail, and what he hears where the server keeps no rights and where it does. */
const system = (type: string, loadMessages: boolean, notification: boolean): Told => {
  // The empty type stands for a user without voicemail: `number` and `type` are then left out
  // instead of being expected as empty texts.
  const capabilities = { loadMessages, notification };
  return ['systemInformation', { requestId: 'LOAD', ...(type && { number: `5${type}`, type }), capabilities }];
};
/**
 * The key is `voicemail` here but `voiceMail` in `kept`. The two servers' events differ in this,
 * and `toEqual` compares keys exactly, so the spellings must not be made alike.
 */
const right = (type: string): Told => ['rights', { authorized: true, voicemail: `5${type}` }];
/**
 * Without `authorized` the event names just the number. That is how the newer server's rights
 * begin for three of the types, before a second event adds `authorized: true`.
 */
const kept = (type: string, authorized?: boolean): Told => {
  return ['rights', { ...(authorized !== undefined && { authorized }), voiceMail: `5${type}` }];
};
/**
 * The order within each list matters, as it is compared whole. `VM_LOCAL_STORAGE` has
 * `notification` false with the older server and true with the newer one, while `EXTERNAL` has it
 * false with both.
 */
const USERS: [type: string, older: Told[], newer: Told[]][] = [
  [
    'VM_UM',
    [system('VM_UM', true, true), right('VM_UM'), COUNTED, LOADED],
    [kept('VM_UM'), kept('VM_UM', true), system('VM_UM', true, true), COUNTED, LOADED],
  ],
  [
    'EXTERNAL',
    [system('EXTERNAL', true, false), right('EXTERNAL'), COUNTED, LOADED],
    [kept('EXTERNAL'), kept('EXTERNAL', true), system('EXTERNAL', true, false), COUNTED, LOADED],
  ],
  [
    'VM_LOCAL_STORAGE',
    [system('VM_LOCAL_STORAGE', true, false), right('VM_LOCAL_STORAGE'), COUNTED, LOADED],
    [kept('VM_LOCAL_STORAGE'), system('VM_LOCAL_STORAGE', true, true), kept('VM_LOCAL_STORAGE', true), COUNTED, LOADED],
  ],
  [
    'VM_7120',
    [right('VM_7120'), ['loadComplete'], system('VM_7120', false, false)],
    [kept('VM_7120'), ['loadComplete'], system('VM_7120', false, false), kept('VM_7120', true)],
  ],
  [
    '',
    [['rights', { authorized: false, error: NO_LIST }], ['loadComplete'], system('', false, false)],
    [['loadComplete'], system('', false, false), ['rights', { authorized: false }]],
  ],
];

// The number is the position in a row of `USERS`: 1 picks `older`, 2 picks `newer`. `as const`
// keeps it a literal, so that `user[expected]` has the type `Told[]` and not also that of the text
// at position 0.
test.each([
  ['7.2', 1],
  ['8.1', 2],
] as const)('each user hears of his own voicemail, and of his right to it, from a server %s', async (api, expected) => {
  const company = new Company({ api });
  for (const [type] of USERS) company.people.hire(`u${type}`, { voiceMailType: type, voiceMail: type && `5${type}` });
  const phone = await start({ company, login: `u${USERS[0]?.[0]}` });
  for (const [index, user] of USERS.entries()) {
    // The first user has been signed in by `start`. The others follow on the same phone, so
    // anything that the manager kept from the user before would show up as a wrong or additional
    // event.
    if (index) {
      phone.root.connectManager.logout();
      await seconds(1);
      await logIn(phone.root, `u${user[0]}`);
    }
    expect(await hear(phone), user[0]).toEqual(user[expected]);
  }
});

test('what a caller has said is there at once, and gone on every phone when it is deleted on one', async () => {
  const al = await start();
  const { company } = al;
  const other = await start({ company });
  const bo = await start({ company, login: 'bo' });
  for (const phone of [al, other, bo]) await hear(phone);

  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(20);
  company.calls.act('bo', 'overflowToVoiceMail');
  await seconds(7);
  company.calls.act('bo', 'dropMe');
  const message = { id: 'm0', type: 'VOICE', from: '5001', sender: '5001', length: '7', unRead: true, callable: true };
  // `Date.now()` is read before `hear` lets its second pass, so the message has to bear the moment
  // when the caller hung up. Its length of `'7'` is the seven seconds between the overflow and
  // `dropMe`.
  const told = [
    ['newMessage', { ...message, msSinceFirstOf1970: Date.now() }],
    ['messagesNumber', { newVoice: 1 }],
  ];
  expect(await hear(al)).toMatchObject(told);
  expect(await hear(other)).toMatchObject(told);

  expect(await hear(al, (manager) => manager.acknowledgeAllMessages())).toMatchObject([
    ['updateMessage', { ...message, unRead: false }],
    ['messagesNumber', { newVoice: 0 }],
    ['RequestSuccess', { requestId: 'QOR_MDW_acknowledgeAllMessages', apiName: 'acknowledgeAllMessages' }],
  ]);
  // The deletion bears no request id, even on the phone that asked with `r1`: it is told by the
  // server's own event, which both phones get alike, and not by the answer.
  const gone = [
    ['deleteMessage', { messageId: 'm0' }],
    ['messagesNumber', { newVoice: 0 }],
  ];
  expect(await hear(al, (manager) => manager.deleteMessage('m0', 'r1'))).toEqual(gone);
  // The first two events are the `updateMessage` and the count that followed when the other phone
  // marked the message as read. `RequestSuccess` went to the asking phone alone.
  expect((await hear(other)).slice(2)).toEqual(gone);
  expect(await hear(bo)).toEqual([]);
});

test('after a break the host hears what is different', async () => {
  const company = new Company();
  // Both messages are there before the phone signs in, so they are told by the first list and not
  // by a push.
  const [read, deleted] = [1, 2].map((day) => company.voicemail.leave('al', { date: `2026-03-0${day}T08:00:00Z` }));
  const al = await start({ company });
  expect((await hear(al)).slice(-4)).toMatchObject([
    ['messagesNumber', { totalVoice: '2', newVoice: '2' }],
    ['newMessage', { id: read, requestId: 'LOAD', msSinceFirstOf1970: Date.UTC(2026, 2, 1, 8) }],
    ['newMessage', { id: deleted }],
    ['loadComplete', { totalVoice: '2' }],
  ]);
  // While the server can't be reached, one message is read, one deleted and one added, and no
  // event tells of it. The list loaded after the reconnection has to bring all three. `#compare`
  // goes through the listed messages first and looks for missing ones afterwards, which puts the
  // deletion behind the update and the new message.
  company.reachable = false;
  await seconds(5);
  company.voicemail.markAllAsRead('al');
  company.voicemail.delete('al', [deleted as string]);
  const left = company.voicemail.leave('al', { from: '' });
  company.reachable = true;
  await seconds(60);
  expect((await hear(al)).slice(-4)).toMatchObject([
    ['updateMessage', { id: read, unRead: false }],
    ['newMessage', { id: left, sender: 'anonymous' }],
    ['deleteMessage', { messageId: deleted, requestId: 'LOAD' }],
    ['loadComplete', {}],
  ]);
});

test.each([
  ['when there are none any more', undefined, true],
  ['unless a count is missing', { totalVoice: '0' }, false],
  ['unless the counts are refused', new Refusal('ERROR_BUSY'), false],
])('the only message, deleted elsewhere during a break, goes %s', async (_when, counts, isGone) => {
  // An empty list removes known messages only if both counts are `'0'`. With `newVoice` missing,
  // or with an error instead of counts, the message stays known, yet `loadComplete` ends the
  // loading in all three cases.
  const al = await start();
  const { voicemail, web, session } = al.company;
  const messageId = voicemail.leave('al');
  await hear(al);
  session.pipe?.cut();
  voicemail.delete('al', [messageId]);
  if (counts) web.soap('ZukMessaging', 'loadMessages', counts);
  await seconds(10);
  const told = await hear(al);
  expect(told.at(-1)?.[0]).toBe('loadComplete');
  expect(told.filter(([name]) => name === 'deleteMessage')).toEqual(
    isGone ? [['deleteMessage', { messageId, requestId: 'LOAD' }]] : [],
  );
});

test('a message stays that comes when the server has just counted none', async () => {
  const al = await start();
  const { company } = al;
  await hear(al);
  company.delayAnswers(2, ({ body }) => body.includes('loadMessages'));
  company.session.pipe?.cut();
  // The message has to arrive after the list was asked for and before the delayed count of none is
  // in. Its push is then later than the question, so `#compare` doesn't delete it although the
  // empty list lacks it.
  await seconds(7);
  company.voicemail.leave('al');
  await seconds(2);
  const told = await hear(al);
  const names = ['systemInformation', 'newMessage', 'messagesNumber', 'messagesNumber', 'loadComplete'];
  expect(told.map(([name]) => name)).toEqual(names);
  // The first count is the pushed number 1. The two texts come from the list's answer, where the
  // server's `'0'` has been replaced by the newer pushed count.
  expect(told.slice(2).map(([, data]) => data?.['newVoice'])).toEqual([1, '1', '1']);
});

test('where the voicemail tells only how many messages are new, the list is loaded with each count', async () => {
  const company = new Company();
  company.people.hire('al', { voiceMailType: 'EXTERNAL' });
  const al = await start({ company });
  await hear(al);
  const count = (voice: string) => () => {
    const event = `<onEventSummaryUpdated><eventSummary><voiceMessagesNb>${voice}</voiceMessagesNb></eventSummary></onEventSummaryUpdated>`;
    company.session.pushTo('al', 'JebEvent', '', `<jebEvent><eventSummary>${event}</eventSummary></jebEvent>`);
  };
  // An empty count must not pass for zero, which `Number('')` would make of it: neither a count is
  // announced nor a list loaded.
  expect(await hear(al, count(''))).toEqual([]);
  const requestId = 'QOR_MDW_eventHandler_jebEvents_onEventSummaryUpdated';
  expect(await hear(al, count('0'))).toEqual([
    ['messagesNumber', { newVoice: 0 }],
    ['refreshComplete', { requestId, totalVoice: '0', newVoice: '0' }],
  ]);
  // That the last message has gone is told by the answer to its deletion only.
  const messageId = company.voicemail.leave('al');
  expect((await hear(al)).map(([name]) => name)).toEqual(['messagesNumber', 'newMessage', 'refreshComplete']);
  const deleted = await hear(al, (manager) => manager.deleteMessage(messageId, 'r1'));
  expect(deleted.filter(([name]) => name === 'deleteMessage')).toEqual([
    ['deleteMessage', { messageId, requestId: 'r1' }],
  ]);
  // Outside the loading after a connection, a refused list ends with the error alone.
  // `toMatchObject` checks the length of an array, so a `refreshComplete` after it would fail the
  // test.
  company.web.soap('ZukMessaging', 'loadMessages', new Refusal('ERROR_BUSY'));
  const failure = { resultCode: 'ERROR_BUSY', webServiceOperation: 'getAllVoiceMsg', requestId: 'r1' };
  expect(await hear(al, (manager) => manager.refreshVoiceMessages('r1'))).toMatchObject([['ErrorOccurred', failure]]);
});

test('where the voicemail tells only how many messages are new, each one that is deleted goes', async () => {
  const company = new Company();
  company.people.hire('al', { voiceMailType: 'EXTERNAL' });
  const { voicemail } = company;
  const leave = () => voicemail.leave('al');
  const both = [leave(), leave()];
  const al = await start({ company });
  const manager = al.root.messagingManager as CMessagingManager;
  // New messages are kept beside deletions, so that a late list bringing a deleted message back
  // would be seen. Events without a `messageId` leave a gap of two spaces, as in
  // `deleteAllMessages  r2`, and generated request ids are cut off.
  const deletions = async (step: () => unknown) =>
    (await hear(al, step)).flatMap(([name, { messageId = '', requestId } = {}]) =>
      /newMessage|delete/.test(name) ? `${name} ${messageId} ${requestId}`.replace(/ QOR.*/, '') : [],
    );
  await hear(al);
  // The answer to this question still names the messages, and comes after they have gone.
  company.delayAnswers(0.3, ({ body }) => body.includes('getMessages'));
  manager.refreshVoiceMessages('r1');
  await seconds(0.2);
  const gone = both.map((id) => `deleteMessage ${id} r2`);
  expect(await deletions(() => manager.deleteAllMessages('r2'))).toEqual([...gone, 'deleteAllMessages  r2']);
  expect(manager.voiceMessages.size).toBe(0);

  // Nobody asks the manager to delete this one. It learns of it from the list that it loads with
  // the new count: the list is empty and both counts are `'0'`, so `#compare` runs with no
  // messages and deletes what is known.
  const last = leave();
  await hear(al);
  // At his desk phone.
  expect(await deletions(() => voicemail.delete('al', [last]))).toEqual([`deleteMessage ${last}`]);
  expect(manager.voiceMessages.size).toBe(0);
});

test('what the server tells while a list is on its way stays as it is told', async () => {
  const al = await start();
  const { company } = al;
  const { voicemail } = company;
  const [deleted, kept] = [voicemail.leave('al'), voicemail.leave('al')];
  await hear(al);
  // With every answer held back, the changes made after 0.3 seconds fall between the question and
  // `refreshComplete`. Their pushes are later than the question, so the list neither brings the
  // deleted message back nor tells the added one twice.
  company.delayAnswers(0.2);
  (al.root.messagingManager as CMessagingManager).refreshVoiceMessages('r1');
  await seconds(0.3);
  voicemail.markAllAsRead('al');
  voicemail.delete('al', [deleted]);
  const added = voicemail.leave('al');
  const told = (await hear(al)).filter(([name]) => name !== 'messagesNumber');
  expect(told.map(([name, data]) => [name, data?.['id'] ?? data?.['messageId']])).toEqual([
    ['updateMessage', deleted],
    ['updateMessage', kept],
    ['deleteMessage', deleted],
    ['newMessage', added],
    ['refreshComplete', undefined],
  ]);
});

test('a list that comes late takes nothing back that a newer one has told', async () => {
  const al = await start();
  const { company } = al;
  const id = company.voicemail.leave('al');
  // This is the server's own mailbox. Writing to it directly adds a message without any push, so
  // the manager can learn of it from a list alone.
  const box = company.voicemail.of('al') as Map<string, object>;
  await hear(al);
  const delayNoMore = company.delayAnswers(0.2);
  const manager = al.root.messagingManager as CMessagingManager;
  manager.refreshVoiceMessages('r1');
  await seconds(0.3);
  delayNoMore();
  // The server pushes nothing about this message.
  box.set('m1', { ...box.get(id) });
  // The second list is answered first and brings `m1`. The first one was asked for before it and
  // lacks `m1`, for which no push is recorded, so comparing it would delete the message.
  // `#compare` drops it because its question is older than `#latest`, but its completion is still
  // told.
  expect(
    (await hear(al, () => manager.refreshVoiceMessages('r2'))).map(([name, data]) => [name, data?.['requestId']]),
  ).toEqual([
    ['newMessage', 'r2'],
    ['refreshComplete', 'r2'],
    ['refreshComplete', 'r1'],
  ]);
});

test('a message waits until it is known whose login it bears, and goes with whoever has sent it', async () => {
  const al = await start();
  const { voicemail } = al.company;
  await hear(al);
  const leave = (from: string) => voicemail.leave('al', { from });
  const messages = async (step: () => unknown) =>
    (await hear(al, step)).flatMap(([name, data]) => {
      const { sender = '', id = data?.['messageId'], unRead } = data ?? {};
      return name === 'messagesNumber' ? [] : [`${name} ${id} ${sender}${unRead === false ? ' read' : ''}`];
    });
  const senders = ['cy@localdomain', 'gone@localdomain', 'bo@example.com', 'who?'];
  // `m2` and `m3` are told at once, since an outside address and an unreadable sender need no
  // search. `m0` and `m1` have just a login and wait for the answer of `getParticipant`, so they
  // come later although they were left earlier.
  expect(await messages(() => senders.forEach(leave))).toEqual([
    'newMessage m2 bo@example.com',
    'newMessage m3 who?',
    'newMessage m0 5002',
    'newMessage m1 gone',
  ]);
  // `m5` is deleted while it waits for its sender, so the host hears of its deletion but never of
  // a new message. `m4` is marked as read while waiting: the newer state replaces the waiting one,
  // and it is told once, already read.
  const leaveTwo = () => {
    leave('dee@localdomain');
    voicemail.delete('al', ['m0', 'm1', 'm2', leave('eve@localdomain')]);
    voicemail.markAllAsRead('al');
  };
  expect(await messages(leaveTwo)).toEqual([
    'deleteMessage m0 ',
    'deleteMessage m1 ',
    'deleteMessage m2 ',
    'deleteMessage m5 ',
    'updateMessage m3 who? read',
    'newMessage m4 dee read',
  ]);

  const { participantManager } = al.root;
  const replace = (participant: object, requestId?: string) => () =>
    participantManager.dispatch('onParticipantMgr_participantKeysChanged', [{ participant, requestId }]);
  const { userid } = participantManager.party('5001') ?? {};
  expect(await messages(replace({ phoneNumber: '5001', oldPhoneNumber: 'who?', userid }))).toEqual([
    'deleteMessage m3 ',
    'newMessage m3 5001 read',
  ]);
  expect(await messages(replace({ phoneNumber: '7', userid: 'new', oldUserid: 'dee' }))).toEqual([
    'deleteMessage m4 ',
    'newMessage m4 7 read',
  ]);
  // `m3` bears 5001 by now, so it would be deleted and told anew if a change from a number to the
  // same number counted.
  expect(await messages(replace({ phoneNumber: '5001', oldPhoneNumber: '5001' }))).toEqual([]);
});

test('messages are heard, recorded and deleted on request', async () => {
  const company = new Company();
  const [id] = [company.voicemail.leave('al'), company.voicemail.leave('al')];
  const al = await start({ company });
  await hear(al);
  const { root } = al;
  const session = { position: '0', mediaSessionState: 'PLAYING', availableCommands: { pauseInvocable: true } };
  const urls = [`https://uc.example.com/mailbox/${id}`];
  // `playMessage` names no device, so the request carries this one. `playMessageWithParams` brings
  // its own, `7`, and sends that instead.
  root.participantManager.localParticipant.dialFrom = 'desk1';
  /** What the server was asked, and what the host hears. */
  const commands: [step: (manager: CMessagingManager) => void, asked: string, ...told: Told[]][] = [
    [(manager) => manager.getMessageUrl(id, 'r'), id, ['urlResponse', { messageId: id, urls }]],
    [(manager) => manager.playMessage(id, 'r'), `${id} desk1`, ['playResponse', { messageId: id, positionPlay: '0' }]],
    [
      (manager) => manager.playMessageWithParams({ messageId: id, targetedDevice: '7', offset: 5 }, 'r'),
      `${id} 5 7`,
      ['playResponse', { messageId: id, positionPlay: '0' }],
    ],
    [(manager) => manager.pauseMessage('r'), '', ['pauseResponse', { positionPause: '0' }]],
    [(manager) => manager.stopMessage('r'), '', ['stopResponse', { stopResponse: session }]],
    [(manager) => manager.hangupMessage('r'), '', ['hangupResponse', { hangupResponse: session }]],
    [(manager) => manager.recordMessage({ phoneNumber: '7' }, 'r'), '7', ['recordResponse', session]],
    [
      (manager) => manager.getNewRecordedVoiceMessage('r'),
      '',
      ['newRecordedVoiceMessage', { urls: ['https://uc.example.com/draft'] }],
    ],
    [(manager) => manager.deleteAllMessages('r'), 'm0 m1', ['deleteAllMessages', {}]],
  ];
  // The steps share one mailbox, so `deleteAllMessages` has to stay last: the steps before it need
  // the message `id`.
  for (const [step, asked, ...told] of commands) {
    company.requests.length = 0;
    // Pushed events, such as the deletions and counts that follow `deleteAllMessages`, bear no
    // request id and are left out here.
    const heard = (await hear(al, step)).filter(([, data]) => data?.['requestId']);
    const [request] = company.requests;
    // Collects the texts between the tags of the first request and drops the first two, which
    // aren't part of what `asked` lists. A step that sends no values gives an empty text.
    const texts = request?.body.match(/(?<=>)[^<>]+(?=<)/g)?.slice(2);
    expect([texts?.join(' ') ?? '', heard]).toMatchObject([
      asked,
      told.map(([name, data]) => [name, { ...data, requestId: 'r' }]),
    ]);
  }
});

test('what goes wrong is told with the messages that it is about', async () => {
  const al = await start();
  const { web, session, voicemail } = al.company;
  await hear(al);
  const failed = (details: object): Told => ['ErrorOccurred', { requestId: 'r', ...details }];
  expect(await hear(al, (manager) => manager.deleteMessage(undefined, 'r'))).toMatchObject([
    failed({ labelKey: 'GLOBAL_PARAMETER_ERROR', calledApi: 'deleteMessage' }),
  ]);
  expect(await hear(al, (manager) => manager.deleteAllMessages('r'))).toEqual([
    ['deleteAllMessages', { requestId: 'r' }],
  ]);
  const error = { resultCode: 'ERROR_UNKNOWN_MESSAGE', comment: 'There is no message m7' };
  // A failed `getMessageUrl` is told twice: as a general error, and as a `urlResponse` that holds
  // the error in place of the addresses. A failed `play` below gives the general error alone.
  expect(await hear(al, (manager) => manager.getMessageUrl('m7', 'r'))).toMatchObject([
    failed({ ...error, calledApi: 'getMessageUrl', calledApiParameters: { messageId: 'm7' } }),
    ['urlResponse', { messageId: 'm7', error }],
  ]);
  expect(await hear(al, (manager) => manager.playMessageWithParams({ messageId: 'm7' }, 'r'))).toMatchObject([
    failed({ ...error, calledApi: 'playMessage', webServiceOperation: 'play' }),
  ]);

  // An older server tells of no message that has gone.
  session.pushTo('al', 'SetSystemPreferences', 'jeb_version=7');
  const messageId = voicemail.leave('al');
  await hear(al);
  // Here the deletion does bear the request id `r`, because it is told on the strength of the
  // answer, with no event from the server.
  expect((await hear(al, (manager) => manager.deleteMessage(messageId, 'r'))).at(-1)).toEqual([
    'deleteMessage',
    { messageId, requestId: 'r' },
  ]);
  // The refusal holds for both requests below. The message left next is `m1`, as `m0` was used by
  // the deleted one, and since its deletion fails it is still known when `deleteAllMessages` lists
  // its ids.
  web.soap('ZukMessaging', 'deleteMessages', new Refusal('ERROR_BUSY'));
  voicemail.leave('al');
  await hear(al);
  expect(await hear(al, (manager) => manager.deleteMessage('m1', 'r'))).toMatchObject([
    failed({ resultCode: 'ERROR_BUSY', calledApi: 'deleteMessages', messageId: 'm1' }),
  ]);
  expect(await hear(al, (manager) => manager.deleteAllMessages('r'))).toMatchObject([
    failed({ resultCode: 'ERROR_BUSY', calledApi: 'deleteAllMessages', messageIds: ['m1'] }),
  ]);
});

// Ports keep an address from being rewritten only if both sides name one and they differ, as 1 and
// 8443 do. In the first row just the server is replaced, not the `in` at the end of the path. In
// the last row inside and outside are equal and the address stays letter for letter, with the
// `:443` that a pass through `URL` would drop.
test.each([
  ['a port that only the message has', 'https://in:443/a/in', 'https://in', 'https://out/a/in'],
  ['a port that only the web services have', 'https://in/a', 'https://in:8443', 'https://out/a'],
  ['the same port', 'https://in:8443/a', 'https://in:8443', 'https://out/a'],
  ['another port', 'https://in:1/a', 'https://in:8443', 'https://in:1/a'],
  ['another server', 'https://else:1/a', 'https://in', 'https://else:1/a'],
  ['a port, where one address serves all', 'https://in:443/a', 'https://in', 'https://in:443/a', 'https://in'],
])('from outside a message is found at an address with %s', (_what, url, inside, expected, outside = 'https://out') => {
  expect(outsideUrl(url, { inside, outside, domain: 'in' })).toBe(expected);
});
