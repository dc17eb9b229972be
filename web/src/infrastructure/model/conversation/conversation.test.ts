/*
 * Drives a conversation manager through a test session that plays the server, and checks the
 * members, events, commands and histories that come of it. A test pushes server messages or sets
 * an answer, lets `wait(1)` deliver them, and then compares what the listeners put into `heard` or
 * what the session collected in `commands`. Both lists are shared by all the steps of a test, so
 * they have to be emptied before the part that counts. The signed-in user is "al@uc" throughout,
 * which decides who counts as leader, presenter or sender.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { CUser, CUserList } from '../contacts';
import { CConversation, CConversationManager } from '.';

let session: Session['session'];
let server: Session['server'];
let manager: CConversationManager;
let contacts: CUserList;
let heard: unknown[][];
let isNewServer: boolean;

beforeEach(async () => {
  ({ session, server } = await startSession());
  // Has to come before `logIn`, as the greeting names the signed-in user. The results for "al@uc"
  // further down rest on this name.
  session.greeting.splice(1, 1, 'Server.Initialize("11.1.2b003","al@uc");\n');
  isNewServer = true;
  contacts = new CUserList(server, { isFromServer: true });
  // The function reads `isNewServer` whenever it is called, so a test can switch to an older
  // server halfway without building another manager.
  manager = new CConversationManager(server, contacts, { isVersionIsSuperiorOrEqualsToVersion8: () => isNewServer });
  heard = [];
  manager.subscribe(undefined, 'onNewConversation', (conversation) => {
    // The owner is noted at the moment of the announcement. It is still '' then, even if the same
    // message brings an owner, which shows that listeners are told before the call is filled.
    heard.push(['new', conversation.id, conversation.call.owner]);
    for (const event of ['onMemberAdd', 'onMemberDelete'] as const) {
      conversation.subscribe(undefined, event, ({ userid }) => heard.push([event, userid]));
    }
    conversation.subscribe(undefined, 'onEndConversation', ({ id }) => heard.push(['end', id]));
    return true;
  });
  manager.subscribe(undefined, 'onError', (...args) => heard.push(['error', ...args]));
  server.logIn();
  wait(1);
  // Drops what the login has sent, so that tests can compare the whole list of commands.
  session.commands.length = 0;
});
afterEach(() => vi.useRealTimers());

type Leg = [userid: string, id: string, type: string, ...pairs: string[]];

/** What the server sends for one change of the call "c1". */
function update(pairs: string[], ...legs: Leg[]): unknown[][] {
  // Empties the array in place and later returns this same array. What happens after the update is
  // therefore added to a result that a test already holds.
  heard.length = 0;
  session.push('UpdateCall', 'c1', ...pairs);
  for (const [userid, id, type, ...more] of legs) {
    // All legs of one user get the same participant id, as `p-bo@uc` for both legs of "bo@uc".
    // Removing a member relies on this id to find all his legs.
    session.push('UpdateCallLeg', 'c1', `p-${userid}`, id, type, `userid=${userid}`, ...more);
  }
  session.push('UpdateCallEnd', 'c1');
  wait(1);
  return heard;
}
/**
 * Looked up anew on each call, because a removed conversation is replaced by another object under
 * the same id. Before the first update there is none, despite the cast.
 */
const conversation = () => manager.getConversation('c1') as CConversation;
const member = (userid: string) => conversation().members.getUser(userid);

test('the message that makes a conversation fills it too, and its members come and go with their legs', () => {
  session.push('AddBuddy', 'bo@uc', 'Bo', '~', 'contact');
  wait(1);
  expect(
    update(
      ['owner=bo@uc', 'subject=Lunch'],
      ['bo@uc', '1', 'audio', 'displayname=Bobby', 'avatar=/bo.png'],
      ['bo@uc', '2', 'im'],
      ['5002', '3', 'audio', 'displayname=5002'],
      ['x', '4', 'hidden'],
      ['rec', '5', 'recording'],
    ),
  ).toEqual([
    ['new', 'c1', ''],
    ['onMemberAdd', 'bo@uc'],
    ['onMemberAdd', '5002'],
  ]);
  // Found in spite of the capitals. The name "Bobby" comes from the leg and goes to the member's
  // copy only, so the contact below is still "Bo" and has no legs.
  const bo = member('BO@uc') as CUser;
  expect(bo).toMatchObject({ alias: 'Bobby', displayName: 'Bobby', avatar: '/bo.png', particId: 'p-bo@uc' });
  expect(contacts.getUser('bo@uc')).toMatchObject({ alias: 'Bo', legTypes: {} });
  // A display name that equals the user id says nothing new, so no alias is set.
  expect(member('5002')).toMatchObject({ source: 'qad', alias: undefined });
  expect(Object.values(conversation().pendingIMMembers)).toEqual([member('5002')]);
  // The count is the two others, "bo@uc" and "5002", plus one for the signed-in user, who is
  // counted even without a leg here. Hidden and recording legs make no members.
  expect([conversation().call.confRecordingOnGoing, conversation().getNumberOfMembers()]).toEqual([true, 3]);
  expect(Object.keys(conversation().features)).toEqual(['phone', 'im', 'rec']);

  // Another recording has begun when the first one goes.
  update([], ['rec', '7', 'recording'], ['rec', '5', 'recording', 'statustype=dropped']);
  // Leg 5 is dropped but leg 7 remains. The flag is worked out from all legs of the call, not from
  // the one that has just changed.
  expect(conversation().call.confRecordingOnGoing).toBe(true);
  expect(
    update([], ['bo@uc', '2', 'im', 'statustype=dropped'], ['rec', '7', 'recording', 'statustype=dropped']),
  ).toEqual([]);
  expect(conversation().call.confRecordingOnGoing).toBe(false);
  // Bo's leg for messages went with the update before. A live leg makes his leg types be looked at
  // again, which puts him beside "5002" among those without one.
  update([], ['bo@uc', '1', 'audio', 'isactive=true']);
  expect(Object.keys(conversation().pendingIMMembers)).toHaveLength(2);
  // Bo is back after a break, and has a new leg already when the old one goes.
  expect(update([], ['bo@uc', '6', 'audio'], ['bo@uc', '1', 'audio', 'statustype=dropped'])).toEqual([]);
  // Leg 6 took the place of leg 1 under `audio` before the drop was handled. Nothing of his was
  // left to forget, so he neither left nor joined again.
  expect(bo.legTypes).toEqual({ audio: '6' });
  expect(update([], ['bo@uc', '6', 'audio', 'statustype=dropped'])).toEqual([['onMemberDelete', 'bo@uc']]);
  // `membersHistory` keeps those who have left, since the participants of a history entry are
  // taken from it.
  expect([member('bo@uc'), conversation().membersHistory]).toEqual([undefined, { 'bo@uc': 1, 5002: 1 }]);
  // The call of "5002" was transferred.
  expect(update([], ['cy@uc', '3', 'audio'])).toEqual([
    ['onMemberAdd', 'cy@uc'],
    ['onMemberDelete', '5002'],
  ]);
  // Other capitals in the user id mean the same member, so leg 3 has not changed hands and nobody
  // comes or goes.
  expect(update([], ['CY@uc', '3', 'audio'])).toEqual([]);

  session.push('ConversationEnded', 'c1');
  wait(1);
  expect(heard).toEqual([['end', 'c1']]);
  // The end of a conversation is only announced; the manager keeps it until `remove`. Removing it
  // twice must do no harm.
  manager.remove('c1');
  manager.remove('c1');
  const { call } = manager.add('c2');
  // With the old "c1" gone, the update makes a new one. The entry for "c2" is missing because
  // `update` empties `heard` first, and the owner "x" must not reach the call of "c2".
  expect(update(['owner=x'])).toEqual([['new', 'c1', '']]);
  expect([call.owner, manager.getCall('c1')?.owner]).toEqual(['', 'x']);
});

test('those who leave at once leave in the order in which it is told', () => {
  // The members join in the order al, bo, cy, "5002". They leave below in the order cy, bo, al, as
  // their dropped legs are listed; "5002" comes last because no leg in that update names him any
  // more.
  update([], ['al@uc', '1', 'im'], ['bo@uc', '2', 'im'], ['cy@uc', '3', 'im'], ['5002', '4', 'audio']);
  const dropped = (userid: string, id: string): Leg => [userid, id, 'im', 'statustype=dropped'];
  // The call of "5002" is transferred.
  expect(
    update([], ['di@uc', '4', 'audio'], dropped('cy@uc', '3'), dropped('bo@uc', '2'), dropped('al@uc', '1')),
  ).toEqual([
    ['onMemberAdd', 'di@uc'],
    ['onMemberDelete', 'cy@uc'],
    ['onMemberDelete', 'bo@uc'],
    ['onMemberDelete', 'al@uc'],
    ['onMemberDelete', '5002'],
  ]);
});

test('members are added here first, and removed here as long as they have no leg', () => {
  const chat = manager.add();
  expect(chat.id).toMatch(/^[\w-]{22}$/);
  // Adding a known id gives back the existing conversation instead of a second one.
  expect(manager.add(chat.id)).toBe(chat);
  const bo = new CUser('bo@uc', 'Bo');
  // The member is a copy, found by user id and not by object. That is why the second call with
  // "BO@uc" changes nothing and why `removeMember(bo)` works with the original.
  chat.addMember(bo);
  chat.addMember(new CUser('BO@uc'));
  expect(chat.members.getUser('bo@uc')).not.toBe(bo);
  expect([chat.pendingMembers, chat.pendingIMMembers].map((marks) => Object.values(marks).length)).toEqual([1, 1]);
  expect([chat.removeMember(bo), chat.removeMember(bo)]).toEqual([true, false]);
  // Ends the conversation only because its call has no legs. The same call on "c1" below does
  // nothing, as legs exist there.
  chat.closePendingConversation();
  const { id } = chat;
  expect(heard).toEqual([
    ['new', id, ''],
    ['onMemberAdd', 'bo@uc'],
    ['onMemberDelete', 'bo@uc'],
    ['end', id],
  ]);

  update(['owner=bo@uc'], ['bo@uc', '1', 'audio'], ['bo@uc', '2', 'im'], ['al@uc', '3', 'audio']);
  conversation().closePendingConversation();
  // The items are evaluated from left to right, so the length is read after both refusals. It is
  // still 3: one new conversation and two members.
  expect([conversation().removeMember(bo), conversation().setPrivs(bo, 'leader'), heard.length]).toEqual([
    false,
    false,
    3,
  ]);
  // True means that the request went out, not that Bo has left. He remains a member until the
  // server reports his legs as dropped.
  expect(conversation().removeMember(bo, true)).toBe(true);
  update([], ['al@uc', '3', 'audio', 'isleader=true']);
  expect(conversation().setPrivs([bo, new CUser('cy@uc')], 'leader')).toBe(true);
  wait(1);
  // The match includes the length of the list, so the refused attempts above must have sent
  // nothing. The second command also shows that privileges can be set for "cy@uc", who is no
  // member.
  expect(session.commands.map(({ fields }) => fields)).toMatchObject([
    { action: 'control_call', request: 'drop', leglist: '1;2' },
    { action: 'conversation_set_privs', callid: 'c1', buddyid: 'bo@uc;cy@uc', privs: 'leader' },
  ]);
});

// Without an owner, as the owner, without a leg or with an `appshare` leg, the user leads whatever
// else holds. Otherwise the leader mark of his leg decides, except that for an `appshare_viewer`
// the mark of his `im` leg counts. So the viewer's own mark in the seventh row gives false.
test.each<[boolean, string, ...Leg[]]>([
  [true, ''],
  [true, 'AL@uc', ['al@uc', '1', 'audio']],
  [true, 'bo@uc'],
  [false, 'bo@uc', ['al@uc', '1', 'audio']],
  [true, 'bo@uc', ['al@uc', '1', 'audio', 'isleader=true'], ['al@uc', '2', 'im']],
  [true, 'bo@uc', ['al@uc', '1', 'appshare']],
  [false, 'bo@uc', ['al@uc', '1', 'appshare_viewer', 'isleader=true']],
  [true, 'bo@uc', ['al@uc', '1', 'appshare_viewer'], ['al@uc', '2', 'im', 'isleader=true']],
])('whether the user leads: %s, when %s owns the call and he has the legs %s %s', (isLeader, owner, ...legs) => {
  update([`owner=${owner}`], ...legs);
  // Both agree because no controller is set here: the right to present then falls back to who
  // leads.
  expect([conversation().amILeader(), conversation().docs.amIPresenter]).toEqual([isLeader, isLeader]);
});

test('whoever controls the presentation is told of once', () => {
  update(['owner=bo@uc'], ['al@uc', '1', 'im', 'isleader=true']);
  const { docs, prefs } = conversation();
  const changes: unknown[][] = [];
  // Subscribed after the first update, so the presenter worked out from the legs is not among the
  // changes.
  docs.subscribe(undefined, 'onPresenterChanged', (...args) => changes.push(args));
  for (const pair of [
    'presentation_controller=cy@uc',
    'x=1',
    'presentation_controller=al@uc',
    'presentation_controller=',
  ]) {
    session.push('SetConversationPreferences', 'c1', pair);
    // News about another conversation must not be heard here, or the list of changes would grow.
    session.push('SetConversationPreferences', 'c2', 'presentation_controller=al@uc');
  }
  wait(1);
  expect(prefs.presentation_controller).toBe('');
  // The pair "x=1" leaves the controller alone and gives no event. An emptied controller gives the
  // right back to the leader, so the last entry is true again, and it is told although the answer
  // itself stays true.
  expect(changes).toEqual([
    [false, 'cy@uc'],
    [true, 'al@uc'],
    [true, ''],
  ]);
});

test('each error reaches the conversation that it is about, or the manager', () => {
  const { call, IMs } = manager.add('c1');
  call.subscribe(undefined, 'onError', (id) => heard.push(['call', id]));
  IMs.subscribe(undefined, 'onError', (id) => heard.push(['im', id]));
  // Removes the announcement of "c1" that `manager.add` caused.
  heard.length = 0;
  session.push('HandleError', 1006, 'control_call', 'callid=c1');
  session.push('HandleError', 1006, 'control_call', 'callid=c9');
  session.push('AddIMError', 'c1', 'participant_busy', 'bo@uc');
  session.push('HandleError', 'modify_history_failed', 'modify_history');
  session.push('HandleError', 'user_unavailable', 'send_im ');
  session.push('HandleError', 'user_unavailable', 'get_buddy_presence');
  session.push('HandleError', 'user_unknown', 'control_call');
  session.push('HandleError', 'user_unknown', 'send_im');
  wait(1);
  // Eight messages leave six entries: of the two with `user_unavailable` and the two with
  // `user_unknown`, one each gets through. An error about the unknown call "c9" goes to the
  // manager.
  expect(heard.map(([kind, id]) => `${kind} ${id}`)).toEqual([
    'call 1006',
    'error 1006',
    'im participant_busy',
    'error modify_history_failed',
    'error user_unavailable',
    'error user_unknown',
  ]);
});

describe('the history', () => {
  const load = () => {
    const answers: unknown[][] = [];
    manager.loadHistory((...answer) => answers.push(answer));
    wait(1);
    return answers;
  };
  const serve = (history: string, status = 200) =>
    session.answer('display', ({ fields }, reply) => {
      // Only a request for the history list as JSON gets the text; other `display` requests get an
      // empty answer with the same status.
      reply.send(status, fields['display'] === 'history' && fields['output'] === 'json' ? history : '');
    });

  test('is read from what the server writes, or left as it was', () => {
    // Undefined means that no history has been loaded yet. After loading, the answer is true or
    // false.
    expect([manager.hasHistory('c1'), manager.getHistoryByCallid('c1')]).toEqual([undefined, undefined]);
    serve(
      `{entries:[{id:'1',callid:'c1.7',startUtc:5,endUtc:,subject:'endUtc:, "x"'},{id:'2',callid:"c1",endUtc:},{'endUtc': ,id:3}]}`,
    );
    // The text is no strict JSON: keys are bare, quotes are mixed and values may be missing. A
    // missing `endUtc` becomes 0, while the same characters inside a subject stay as they are. The
    // call id "c1.7" is cut to "c1".
    expect(load()).toMatchObject([
      [
        [
          { id: '1', callid: 'c1', startUtc: 5, endUtc: 0, subject: 'endUtc:, "x"' },
          { id: '2', callid: 'c1', endUtc: 0 },
          { id: 3, endUtc: 0 },
        ],
        manager.SUCCESS,
      ],
    ]);
    expect([manager.hasHistory('c1'), manager.hasHistory('c2')]).toEqual([true, false]);
    // Two entries now have the call id "c1", and the later one in the list is found.
    expect(manager.getHistoryByCallid('c1')?.id).toBe('2');
    const { history } = manager;
    serve('{entries:[');
    expect(load()).toEqual([[history, manager.HISTORY_INVALID_DATA]]);
    serve('', 500);
    expect(load()).toEqual([[history, manager.HISTORY_INVALID_DATA]]);
    serve('');
    // An empty answer with a good status is a valid, empty history, unlike the cut-off text and
    // the status 500 before, which keep the old entries.
    expect(load()).toEqual([[[], manager.SUCCESS]]);
    manager.modifyHistory('hide', { ids: '1;2' });
    wait(1);
    expect(session.commands.at(-1)?.fields).toMatchObject({ method: 'hide', ids: '1;2', start: '', end: '' });
  });

  test('of an older server gets an entry here when a conversation ends', () => {
    const added = vi.fn(() => true);
    manager.subscribe(undefined, 'onHistoryAdded', added);
    update(['subject=Lunch'], ['bo@uc', '1', 'audio'], ['cy@uc', '2', 'im']);
    session.push('ConversationEnded', 'c1');
    wait(1);
    expect(added).not.toHaveBeenCalled();
    // The conversation is still with the manager after its first end, so a second message can end
    // it again, this time as an older server would.
    isNewServer = false;
    session.push('ConversationEnded', 'c1');
    wait(1);
    const entry = {
      no_server_ref: true,
      id: '0.c1',
      replayId: expect.stringMatching(/^c1\.0\.\d+/),
      callid: 'c1',
      startUtc: conversation().start_utc / 1000,
      endUtc: expect.any(Number),
      subject: 'Lunch',
      participants: 'bo@uc;cy@uc',
      features: 'phone;im',
    };
    expect(added.mock.calls).toEqual([[entry]]);
    expect(manager.history).toEqual([entry]);
  });

  test('of a conversation is one text after another, which may lead back', () => {
    // A line at the margin starts a record, and tabbed lines are its fields. The message at 104
    // repeats the one at 100 and is left out, but uses up the number 2; the one at 109 is kept.
    // The record `constructor` must be passed over, though every plain object has a property of
    // that name.
    const texts: Record<string, string> = {
      r1: `AddMessage
\tfrom:al@uc
\tto:bo@uc
\tmessage:Hi: you
\ttime:100
AddMessage
\tfrom:al@uc
\tmessage:Hi: you
\ttime:104
AddMessage
\tfrom:al@uc
\tmessage:Hi: you
\ttime:109
AddMessage
\tfrom:bo@uc
\tmessage:Hi: you
\ttime:109
AddFile
\tdocs_id:s1
\tid:d1
\tname:Plan.ppt
\ttype:document
\tpages:3
\tfrom:bo@uc
\ttime:110
constructor
\t__proto__:x
Begin
\tcontinuous_chat:1
\trss_id:r
SetNextReplayID
\tid:r2`,
      r2: 'PresentationAction\n\tname:Plan.ppt\n\taction:start\nAddBye\n\tfrom:bo@uc\n\ttime:111\nSetNextReplayID\n\tid:r1',
    };
    session.answer('display', ({ fields }, reply) => reply.send(200, texts[fields['callid'] ?? '']));
    const read = (id: string, withDetails?: boolean) => {
      const old = new CConversation(server, id, undefined, true);
      const done = vi.fn();
      old.loadHistory(done, withDetails);
      wait(1);
      // One callback for the whole chain. "r2" names "r1" again, and reading stops there because
      // that id has been read already.
      expect(done).toHaveBeenCalledTimes(1);
      return { old, messages: done.mock.calls[0]?.[0] };
    };
    // No text exists for "r9", which gives undefined rather than an empty list.
    expect(read('r9').messages).toBeUndefined();
    const { old, messages } = read('r1');
    expect(messages).toMatchObject([
      { id: 'hist1', from: 'al@uc', to: 'bo@uc', message: 'Hi: you', out: true, time: new Date(100_000) },
      { id: 'hist3', out: true },
      { id: 'hist4', from: 'bo@uc', out: false },
    ]);
    // A new message isn't added to an old conversation.
    session.push('AddIM', 'r1', '', 'bo@uc', 'Bo', '', 'New');
    wait(1);
    expect([messages.length, old.prefs.continuous_chat, old.prefs.rss_id, old.docs.docs]).toEqual([3, 1, 'r', {}]);
    const detailed = read('r1', true);
    expect(detailed.messages.slice(3)).toMatchObject([
      { id: 'hist5', type: 'document', from: 'bo@uc', data: { doc: { name: 'Plan.ppt', pages: 3 }, deleted: 0 } },
      { id: 'hist6', type: 'docAction', data: { doc: undefined, action: 'start' } },
      { id: 'hist7', type: 'exit', from: 'bo@uc' },
    ]);
    expect(Object.keys(detailed.old.docs.docs)).toEqual(['d1']);
  });

  test('keeps all lines of a message, whatever they look like', () => {
    // The lines imitate the format: "from:cy@uc" looks like a field and "constructor" like a
    // record. They must stay in the message and not change its sender, whereas the "to" that
    // follows them is still read as a field.
    const lines = ['Plan:', '', '\t9:00 Talk', '\tfrom:cy@uc', 'constructor', 'Bye'];
    session.answer(
      'display',
      `AddMessage\n\tfrom:bo@uc\n\tmessage:${lines.join('\n')}\n\tto:al@uc\n\ttime:100\nAddBye\n\tfrom:bo@uc`,
    );
    const done = vi.fn();
    new CConversation(server, 'r1', undefined, true).loadHistory(done);
    wait(1);
    const message = lines.join('\n');
    expect(done.mock.calls[0]?.[0]).toMatchObject([{ from: 'bo@uc', to: 'al@uc', message, time: new Date(100_000) }]);
  });

  test('of a running call is found by its replay id', () => {
    const done = vi.fn();
    for (const answer of ['', 'oops', "{replayId:'r1'}"]) {
      session.answer('display', answer);
      manager.getReplayId('c1', done);
      wait(1);
    }
    // The empty and the unreadable answer don't reach the callback at all.
    expect(done.mock.calls).toEqual([[{ replayId: 'r1' }]]);
    const { display, request, callid } = session.commands.at(-1)?.fields ?? {};
    expect([display, request, callid]).toEqual(['history', 'get_replay_id', 'c1']);
  });
});

test('another user finds no conversation and no history', () => {
  const { call } = manager.add('c1');
  session.answer('display', '{entries:[{id:1}]}');
  manager.loadHistory(() => {});
  wait(1);
  heard.length = 0;
  server.user.replace();
  session.push('UpdateCall', 'c1', 'owner=bo@uc');
  wait(1);
  // `call` belongs to the conversation of the former user. The update for "c1" makes a new
  // conversation and must leave this old object alone, so its owner stays ''.
  expect([manager.history, manager.hasHistory('c1'), call.owner]).toEqual([[], undefined, '']);
  expect(heard).toEqual([['new', 'c1', '']]);
});
