/*
 * Drives a contact list against a simulated session server and compares the events it tells and
 * the indexes it keeps. In the first group of tests the list sends commands and the server's
 * answers come back as messages; the later ones mostly push such messages by hand. `follow` makes
 * a list and points `heard` at its events, and `told` lets time pass and then empties `heard`, so
 * what a test expects is what came since the last look. Time is fake, and nothing arrives until a
 * test lets it run.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { serveBuddies } from '../../../../../dev/server/services/buddies';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import type { PipeMessages } from '../../server';
import { CStorage, CStorageSerialize } from '../../storage';
import { CGroup, CUser, CUserList, type UserListOptions } from '.';

const BO = 'bo@example.com';

let session: Session['session'];
let server: Session['server'];
let list: CUserList;
/**
 * Belongs to the list that was followed last: `follow` puts a new array here, and earlier lists go
 * on writing into their own.
 */
let heard: unknown[][];

beforeEach(async () => {
  const started = await startSession();
  ({ session, server } = started);
  serveBuddies({ session, people: started.company.people });
  // The list has to exist before the login, or it would miss the messages that the login brings.
  list = follow({ isFromServer: true });
  server.logIn();
  wait(1);
  // Emptied in place, because the list's listeners hold this very array. A new one assigned here
  // would stay empty for good.
  heard.length = 0;
});
afterEach(() => vi.useRealTimers());

/** Makes a list whose events are heard, by name and what tells them apart. */
function follow(options: UserListOptions): CUserList {
  const made = new CUserList(server, options);
  const own: unknown[][] = [];
  heard = own;
  for (const event of made.eventNames() as 'onError'[]) {
    made.subscribe(undefined, event, (...args: unknown[]) => {
      // Left-out arguments vanish, so later ones move up: a change dispatched as user, undefined,
      // details is noted as user, details.
      const told = args.filter((arg) => arg !== undefined);
      // Users and groups are noted by id or name as they are at that moment, so a later change of
      // the record doesn't alter what was heard.
      own.push([
        event,
        ...told.map((arg) => (arg instanceof CUser ? arg.userid : arg instanceof CGroup ? arg.name : arg)),
      ]);
      return true;
    });
  }
  return made;
}

/** What was told since the last look. */
function told(): unknown[][] {
  // Events come with a delay, so a second has to pass before looking. The splice keeps the array
  // that the listeners write to.
  wait(1);
  return heard.splice(0);
}

/**
 * Gives whatever is still unread, not just the effect of this message. A call whose result is
 * ignored throws these events away.
 */
function push<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): unknown[][] {
  session.push(name, ...args);
  return told();
}

const changed = (userid: string, updateType: string, isFavourite = true) => [
  'onUserChange',
  userid,
  { updateType, isFavourite },
];
const names = (event: string) => (entry: unknown[]) => entry[0] === event;

describe('with a server that keeps the contacts', () => {
  test('a colleague comes, changes, moves and goes', () => {
    list.addUsers([{ userid: BO, alias: '', type: 'user' }]);
    // The "localStorage" change comes even when nothing is stored of the contact, since
    // `mergeStoredDetails` announces him in either case.
    expect(told()).toEqual([
      ['onUserAdd', BO, '~'],
      changed(BO, 'localStorage'),
      changed(BO, 'buddy'),
      changed(BO, 'presence'),
      changed(BO, 'buddyData'),
    ]);
    const bo = list.getUser('BO@Example.com') as CUser;
    expect(bo).toMatchObject({
      type: 'contact',
      displayName: 'Bo Ek',
      lastName: 'Ek',
      avatar: 'https://uc.example.com/photos/bo',
    });
    expect([list.users[BO], list.usersByLoginName['bo'], list.usersByOfficePhone['5001']]).toEqual([bo, bo, bo]);

    list.addGroups([new CGroup('Work')]);
    // The same person is added again under a second group: his record stays the same one, and he
    // is told of as added once more, for "Work".
    list.addUsers([{ userid: BO, alias: 'Bo; B', type: 'user' }], [new CGroup('Work')]);
    expect(told().slice(0, 3)).toEqual([
      ['onGroupAdd', 'Work'],
      ['onUserAdd', BO, 'Work'],
      changed(BO, 'localStorage'),
    ]);
    expect([bo.alias, bo.groups]).toEqual(['Bo, B', { '~': true, Work: true }]);
    list.modifyGroup(list.groups['Work'] as CGroup, 'Job');
    expect(told()).toEqual([['onGroupChange', 'Job', 'Work']]);
    list.deleteUsers([bo], [list.groups['Job']]);
    // The order within the array matters: `told` lets the server's answer arrive before
    // `bo.groups` is read. He is still in "~", so no deletion is told.
    expect([told(), bo.groups]).toEqual([[], { '~': true }]);
    // The filter is put into the record without a command of its own. It must then travel with the
    // next change of the contact, as the fields below show.
    bo.presence.filters.loadFromObj({ _user: 'hide' });
    list.modifyUser(Object.assign(bo, { alias: 'Bobby' }), true);
    told();
    const change = { buddyid: BO, alias: 'Bobby', type: 'contact', mode: 'basic,rich_presence', _user: 'hide' };
    expect(session.commands.at(-1)?.fields).toMatchObject(change);
    list.deleteUsers([bo], [undefined]);
    expect(told().at(-1)).toEqual(['onUserDelete', BO, '~']);
    expect([list.users, list.usersByLoginName, list.usersByOfficePhone]).toEqual([{}, {}, {}]);
    list.deleteGroups([list.groups['Job'] as CGroup]);
    expect(told()).toEqual([['onGroupDelete', 'Job']]);
  });

  test('speed dials and external contacts are found by their numbers', () => {
    list.addUsers([
      { userid: '+4930', alias: 'Taxi', type: 'phone' },
      { userid: 'x@y.org', alias: 'Xe [tel:77]', type: 'external' },
      { userid: 'z@y.org', alias: 'Ze [tel:78', type: 'external' },
      { userid: 'elsewhere', type: 'user', source: 'zuk' },
    ]);
    expect(told().filter(names('onUserAdd'))).toHaveLength(3);
    expect(Object.keys(list.usersByOfficePhone).sort()).toEqual(['+4930', '77']);
    expect(list.getUser('x@y.org')?.extractPhoneAndAliasOfExternalUser()).toEqual({ alias: 'Xe', phone: '77' });
    push('UpdateBuddy', 'x@y.org', '', 'Xe [tel:79]');
    expect(Object.keys(list.usersByOfficePhone).sort()).toEqual(['+4930', '79']);
    push('UpdateBuddy', 'z@y.org', '', 'Ze [tel:80]');
    expect(list.usersByOfficePhone['80']?.userid).toBe('z@y.org');
    list.deleteUserLocal({ userid: 'z@y.org' });
    // Other files may enter a contact under further numbers, which all go with him.
    const taxi = list.getUser('+4930') as CUser;
    list.usersByOfficePhone['99'] = taxi;
    list.deleteUsers([taxi]);
    told();
    expect(Object.keys(list.usersByOfficePhone)).toEqual(['79']);
  });

  test('a contact who wants the user in his list comes with all that is known of him', () => {
    list.addUsers([{ userid: BO, alias: '', type: 'user' }]);
    told();
    const requests: (CUser | undefined)[] = [];
    // `heard` keeps ids alone, so the requesters' records are gathered separately to see that
    // their login names are already filled in.
    list.subscribe(undefined, 'onNewBuddyRequest', (requester) => requests.push(requester));
    // The request comes last, after the server has told who he is. Bo is a contact already and
    // nothing about him is new, so the messages are passed on as `onNonBuddyChange`.
    expect(push('NewBuddyRequest', BO, 'contact')).toEqual([
      ['onNonBuddyChange', { userid: BO, nickname: '', updateType: 'UpdateBuddy', presence: { simple: '1|online' } }],
      ['onNonBuddyChange', { userid: BO, updateType: 'UpdatePresence', avatar: 'https://uc.example.com/photos/bo' }],
      ['onNewBuddyRequest', BO, { isFavourite: true }],
    ]);
    expect(push('NewBuddyRequest', 'cy@example.com', 'contact').at(-1)).toEqual([
      'onNewBuddyRequest',
      'cy@example.com',
      { isFavourite: false },
    ]);
    expect(requests.map((requester) => requester?.loginName)).toEqual(['bo', 'cy']);
    // An external person's request isn't held back: it is told within the second that `push`
    // waits, and without details.
    expect(push('NewBuddyRequest', 'x@y.org', 'external')).toEqual([['onNewBuddyRequest', 'x@y.org']]);
    list.acceptOrBlockUser('x@y.org', true, false, 'external');
    told();
    expect(session.commands.at(-1)?.fields).toMatchObject({
      buddyid: 'x@y.org',
      group: '~',
      add: 'false',
      visibility: 'block',
    });
  });

  test('refusals are told, and only those about contacts', () => {
    list.addUsers([{ userid: 'al@example.com', type: 'user' }]);
    list.requestPresenceByUserId('nobody@example.com');
    server.send(undefined, undefined, 'add_group', { group: 'x' });
    session.push('HandleError', 'user_unknown', 'control_call');
    // `toMatchObject` lets the details have more members, but the arrays must be equally long. An
    // `onError` for the group or the call would therefore fail here.
    expect(told().filter(names('onError'))).toMatchObject([
      ['onError', 'cant_add_self', { source: 'add_buddy' }],
      ['onError', 'user_unknown', { source: 'get_buddy_presence', user: 'nobody@example.com' }],
    ]);
  });

  test('another user starts with nobody, and nobody is told', () => {
    list.addUsers([{ userid: BO, alias: '', type: 'user' }]);
    list.requestPresenceByUserId('cy@example.com');
    told();
    // Taken before the user changes: the expectation below holds only if the list empties these
    // same objects, which others may hold too, rather than replacing them.
    const { groups, users, usersByLoginName, usersByOfficePhone, tempUsers } = list;
    session.answer('get_buddy_presence', '');
    push('NewBuddyRequest', 'dee@example.com', 'contact');
    server.user.replace();
    // Longer than the 5 s that a request is held back, so dee's request would show up in `heard`
    // if its timer had outlived the user.
    wait(10);
    expect([heard, groups, users, usersByLoginName, usersByOfficePhone, tempUsers]).toEqual([[], {}, {}, {}, {}, {}]);
  });
});

test('an unchanged contact and a stranger are told of all the same', () => {
  push('AddBuddy', 'Bo@uc', 'Bo', 'none', 'contact');
  const nonBuddy = (userid: string, nickname = 'Bo') => [
    'onNonBuddyChange',
    { userid, nickname, updateType: 'UpdateBuddy', presence: { simple: '1|busy' } },
  ];
  // The simple presence goes from empty to "1|busy", which is a change. The same message once more
  // changes nothing and is passed on as news of a non-buddy.
  expect(push('UpdateBuddy', 'bo@uc', '1|busy', 'Bo', '')).toEqual([changed('bo@uc', 'buddy')]);
  expect(push('UpdateBuddy', 'bo@uc', '1|busy', 'Bo', '')).toEqual([nonBuddy('bo@uc')]);
  expect(push('UpdateBuddy', 'bo@uc', '', 'Bo', '')).toEqual([changed('bo@uc', 'buddy')]);
  expect(push('UpdateBuddy', 'x@uc', '1|busy', 'Bo')).toEqual([nonBuddy('x@uc')]);
  // The signed-in user's own address, in another spelling: nothing is told of him.
  expect(push('UpdateBuddy', 'AL@example.com', '1|busy', 'Al')).toEqual([]);
  session.answer('get_buddy_presence', '');
  list.requestPresence(new CUser('x@uc'));
  // Asking for somebody's presence makes a temporary user of him, so he is told of as changed, but
  // not as a favourite.
  expect(push('UpdateBuddy', 'x@uc', '', '')).toEqual([changed('x@uc', 'buddy', false)]);
  // The second event carries the alias as the server sent it, while the temporary user's record
  // gets it decoded.
  expect(push('UpdateBuddy', 'X@uc', '1|busy', 'a&amp;b')).toEqual([
    changed('X@uc', 'buddy', false),
    nonBuddy('X@uc', 'a&amp;b'),
  ]);
  expect(list.getTempUser('x@uc')).toMatchObject({ alias: 'a&b', displayName: 'a&b' });
  expect(push('UpdatePresence', 'y@uc', '_user=busy', '_avatar=/a.png')).toEqual([
    ['onNonBuddyChange', { userid: 'y@uc', updateType: 'UpdatePresence', avatar: '/a.png' }],
  ]);
  expect(push('UpdateBuddyData', 'y@uc', 'wuz', 'name=Y')).toEqual([]);
  expect(push('AddPresenceFilters', 'BO@uc', '_user=hide')).toEqual([['onPresenceFiltersChange', 'bo@uc']]);
  // An id in another spelling is the same person, and an empty group name means no group.
  expect(push('DeleteBuddy', 'BO@UC', '')).toEqual([['onUserDelete', 'bo@uc', 'none']]);
  expect(list.users).toEqual({});
});

test('buddy data changes where a contact is found, and nobody else', () => {
  for (const id of ['a', 'b']) push('AddBuddy', `${id}@uc`, '', '~', 'contact');
  push('UpdateBuddyData', 'a@uc', 'wuz', 'loginName=a', 'officePhone=1', 'firstName=A&amp;A', 'name=X');
  // Both contacts claim the number 1, and the later one gets the entry. The directory's names
  // count here because b's own fields are still empty.
  push('UpdateBuddyData', 'b@uc', 'ldap', 'LOGIN=b', 'TELEPHONENUMBER=1', 'SN=Y', 'GIVENNAME=B');
  const found = () =>
    [list.usersByLoginName, list.usersByOfficePhone].map((index) =>
      Object.entries(index).map(([key, { userid }]) => key + userid),
    );
  expect(found()).toEqual([['aa@uc', 'bb@uc'], ['1b@uc']]);
  // Contact a gives up the number 1, but that entry is b's by now, so it must survive a's move to
  // 2.
  expect(push('UpdateBuddyData', 'a@uc', 'wuz', 'loginName=c', 'officePhone=2')).toEqual([
    changed('a@uc', 'buddyData'),
  ]);
  expect(found()).toEqual([
    ['bb@uc', 'ca@uc'],
    ['1b@uc', '2a@uc'],
  ]);
  expect([list.getUser('a@uc'), list.getUser('b@uc')]).toMatchObject([
    { displayName: 'A&A X', firstName: 'A&A', lastName: 'X' },
    { displayName: 'B Y', lastName: 'Y', loginName: 'b', officePhone: '1' },
  ]);
  // `name` sets the last name to "true", made a text again from the value true. SN comes after it
  // and fills only an empty field, so Z doesn't get there.
  push('UpdateBuddyData', 'b@uc', 'wuz', 'SN=Z', 'name=true');
  expect(list.getUser('b@uc')?.lastName).toBe('true');
});

test.each([
  ['a number', '0891', 'Lab', 'speed_dial'],
  ['somebody of another company', 'ann@x.org', 'Ann [tel:0891]', 'external'],
])('%s stays found when the server names no office phone, and a colleague does not', (_who, userid, alias, type) => {
  push('AddBuddy', userid, alias, '~', type);
  push('AddBuddy', 'cy@example.com', 'Cy', '~', 'contact');
  push('UpdateBuddyData', 'cy@example.com', 'zuk', 'officePhone=5002');
  // An empty office phone wipes the field. `completeOfficePhone` then finds 0891 again in the
  // speed dial's id or the external alias, but has nothing for a colleague, so 5002 is gone.
  for (const id of [userid, 'cy@example.com']) push('UpdateBuddyData', id, 'zuk', 'officePhone=', 'firstName=A');
  expect(Object.keys(list.usersByOfficePhone)).toEqual(['0891']);
  expect(list.getUser(userid)?.officePhone).toBe('0891');
});

test('a request is held back for 5 s at most, and a second one no longer', () => {
  // With an empty answer the server tells nothing by itself, so the three messages that would end
  // the wait early never come together.
  session.answer('get_buddy_presence', '');
  push('NewBuddyRequest', 'x@uc', 'contact');
  wait(2);
  expect(push('UpdateBuddy', 'x@uc', '', 'X')).toEqual([]);
  push('NewBuddyRequest', 'x@uc', 'contact');
  // By now 1 + 2 + 1 + 1 s have passed since the first request, whose 5 s end during this look. If
  // the second one had begun anew, nothing would be heard yet.
  expect(told()).toEqual([['onNewBuddyRequest', 'x@uc', { isFavourite: false }]]);
  wait(10);
  expect(told()).toEqual([]);
});

test('a group without a name is one of several', () => {
  const file = (group: string) => push('AddBuddy', BO, 'Bo', group, 'contact');
  file('~');
  file('');
  push('Initialize');
  push('AddGroup', '~');
  file('~');
  // Since `Initialize` the server has named just "~", so the end of the login drops the membership
  // in the nameless group. No deletion is told, as he remains in "~".
  expect([push('LoginSucceeded'), list.getUser(BO)?.groups]).toEqual([[], { '~': true }]);
  file('');
  // Here the empty name means the group that he is really in, so he leaves that one alone. Without
  // a group, as in the last line, he goes altogether and is told of once.
  expect([push('DeleteBuddy', BO, ''), list.getUser(BO)?.groups]).toEqual([[], { '~': true }]);
  file('');
  expect(push('DeleteBuddy', BO)).toEqual([['onUserDelete', BO, '']]);
});

test('names of all kinds stay names', () => {
  // Every plain object inherits some of these names, so an index that looked beyond its own keys
  // would find a user or group who was never added.
  for (const name of ['constructor', '__proto__', 'dispatch']) {
    push('AddGroup', name);
    push('AddBuddy', name, name, name, 'speed_dial');
    push('UpdateBuddyData', name, 'wuz', `loginName=${name}`, `${name}=x`, 'copy=x');
    expect(list.getUser(name)).toMatchObject({ userid: name, displayName: name, groups: { [name]: true } });
    expect([list.usersByLoginName[name], list.usersByOfficePhone[name]]).toEqual([
      list.getUser(name),
      list.getUser(name),
    ]);
  }
  push('AddBuddy', 'guest@uc.temp', '', '~', 'contact');
  expect(list.getUser('guest@uc.temp')?.displayName).toBe('guest');
  expect(Object.keys(list.users)).toHaveLength(4);
  // `Object.keys` gives a fixed list beforehand, so deleting users during the loop skips nobody.
  for (const id of Object.keys(list.users)) push('DeleteBuddy', id);
  expect([Object.keys(list.users), Object.keys(list.usersByLoginName)]).toEqual([[], []]);
});

test('a copy has the texts and the presence, but neither groups nor legs', () => {
  const original = new CUser('x@y.org', undefined, 'external');
  original.setAliasOfExternalUser('Xe', '77');
  // The copy takes over texts, so `jobTitle` comes along. `particId` is a text too and is left out
  // by name; groups and legs are objects and start empty.
  Object.assign(original, { particId: 'p1', groups: { '~': true }, legTypes: { im: '1' }, jobTitle: 'Boss' });
  original.updateData(['firstName=X']);
  original.updatePresence(['_user=busy']);
  const copy = original.copy();
  expect(copy).toMatchObject({ alias: 'Xe [tel:77]', email: 'x@y.org', jobTitle: 'Boss', zukData: { firstName: 'X' } });
  expect([copy.presence.getPresence('_user'), copy.particId, copy.groups, copy.legTypes]).toEqual([
    'busy',
    undefined,
    {},
    {},
  ]);
  expect(copy.uniqueId).not.toBe(original.uniqueId);
  expect(copy.presence).not.toBe(original.presence);
});

test("a conversation's members follow their presence, and enter by nobody's word but its own", () => {
  // The filter turns away whomever the server's messages would bring in. `addUserLocal` isn't
  // subject to it, and those already inside still get their updates.
  const members = follow({ filter: () => false });
  expect(members.addUserLocal(new CUser(BO, 'Bo'))).toBe(true);
  expect([members.addUserLocal(new CUser('BO@example.com')), members.updateDisplayName(BO)]).toEqual([false, true]);
  push('AddBuddy', 'cy@example.com', '', '~', 'contact');
  expect(push('UpdateBuddy', BO, '1|busy', 'Bo')).toEqual([changed(BO, 'buddy')]);
  expect(Object.keys(members.users)).toEqual([BO]);
  members.unsubscribeAll();
  expect(push('UpdateBuddy', BO, '1|free', 'Bo')).toEqual([]);
  expect([members.deleteUserLocal({ userid: BO }), members.deleteUserLocal({ userid: BO })]).toEqual([true, false]);
});

test('what a front end has kept counts until the server has sent its list', async () => {
  const cache = new CStorageSerialize(new CStorage(), 'cache_');
  const first = follow({ isFromServer: true, cache });
  for (const group of ['~', 'Work', 'Old']) push('AddGroup', group);
  for (const id of [BO, 'cy@example.com']) push('AddBuddy', id, id, '~', 'contact');
  push('AddBuddy', BO, 'Bo', 'Work', 'contact');
  first.unsubscribeAll();

  const second = follow({ isFromServer: true, cache });
  const onDone = vi.fn();
  // The list from `beforeEach` was given no cache, hence false. For the other, true says merely
  // that restoring has begun.
  expect([list.restoreFromCache(), second.restoreFromCache(onDone, true)]).toEqual([false, true]);
  // The cache answers through promises, which the asynchronous way of advancing the fake time lets
  // run.
  await vi.advanceTimersByTimeAsync(1);
  // Groups come before the users who are in them. The three additions are Bo in "~", Bo in "Work"
  // and cy in "~".
  expect(told().map(([event]) => event)).toEqual([
    ...['onGroupAdd', 'onGroupAdd', 'onGroupAdd'],
    ...['onUserAdd', 'onUserAdd', 'onUserAdd'],
  ]);
  expect(onDone).toHaveBeenCalledTimes(1);
  const bo = second.getUser(BO) as CUser;
  expect(bo).toBeInstanceOf(CUser);
  bo.presence.setFilters({ _user: true }, server);
  wait(1);
  expect(session.commands.at(-1)?.fields).toMatchObject({ buddyid: BO, _user: 'show' });
  expect(bo.presence.getPresence('_user')).toBeUndefined();

  // The server's list now lacks "Old", cy and Bo's place in "Work". These stay until
  // `LoginSucceeded` marks its end, and Bo's lost group is dropped without an event.
  for (const group of ['~', 'Work']) push('AddGroup', group);
  push('AddBuddy', BO, 'Bo', '~', 'contact');
  expect(push('LoginSucceeded')).toEqual([
    ['onUserDelete', 'cy@example.com', '~'],
    ['onGroupDelete', 'Old'],
  ]);
  expect([Object.keys(second.groups), second.users]).toEqual([['~', 'Work'], { [BO]: bo }]);
  expect([bo.groups, push('LoginSucceeded')]).toEqual([{ '~': true }, []]);

  const late = follow({ isFromServer: true, cache });
  // Restoring begins, but the server's messages are pushed before the time is advanced for the
  // cache. In the end just what the server has sent may remain.
  late.restoreFromCache();
  push('AddGroup', '~');
  push('AddBuddy', BO, 'Bo', '~', 'contact');
  await vi.advanceTimersByTimeAsync(1);
  push('LoginSucceeded');
  expect([Object.keys(late.groups), Object.keys(late.users)]).toEqual([['~'], [BO]]);

  // The user changes while the cache is still being read, and the former user's contacts must not
  // enter the emptied list afterwards.
  second.restoreFromCache();
  server.user.replace();
  await vi.advanceTimersByTimeAsync(1);
  expect([second.groups, second.users]).toEqual([{}, {}]);
});
