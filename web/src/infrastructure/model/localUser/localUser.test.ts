/*
 * Drives the user object against a simulated session server and simulated web services, and checks
 * which events it raises and what it then holds. Before a test the user signs in and listeners
 * begin to collect events in `heard`. A step then runs, a wait lets the answers arrive, and what
 * was collected is taken out and compared. Later steps of a test build on the record and the
 * avatars that earlier ones left, so their order matters. The last test starts the whole signed-in
 * middleware instead.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { servePersonal } from '../../../../../dev/server/services/personal';
import { GATE } from '../../../../../dev/server/webServices';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { CJebEventsDispatcher } from '../../jebEvents';
import type { CCoreLibrary } from '../../library';
import type { PipeMessages } from '../../server';
import { newAccount } from '../../ZUK/account';
import { CLocalUser } from '.';

const AL = 'al@example.com';

let company: Session['company'];
let session: Session['session'];
let server: Session['server'];
let jebEvents: CJebEventsDispatcher;
let al: CLocalUser;
let heard: unknown[][] = [];

// The listeners are added after the sign-in and its wait, so the `onChange` that begins the
// session is not among the events that a test compares.
beforeEach(async () => {
  ({ company, session, server } = await startSession());
  servePersonal({ session, people: company.people });
  jebEvents = new CJebEventsDispatcher(server, {});
  al = new CLocalUser(server, jebEvents);
  server.logIn();
  wait(1);
  heard = [];
  al.subscribe(undefined, 'onChange', () => heard.push(['onChange']));
  for (const event of ['onAvatarAdd', 'onAvatarDelete'] as const) {
    al.subscribe(undefined, event, ({ id, url }) => heard.push([event, id, url]));
  }
  // Depending on the error, its parameters name the picture as `avatar` or as `avatars`; whichever
  // is there gets recorded.
  al.subscribe(undefined, 'onError', (id, { avatar, avatars }) => heard.push(['onError', id, avatar ?? avatars]));
});
afterEach(() => vi.useRealTimers());

/** What is heard of a step and of the answers to it. */
function events(step: () => void): unknown[][] {
  // `splice(0)` hands over what was collected and empties the same array, so the next call doesn't
  // see this step's events again.
  step();
  wait(1);
  return heard.splice(0);
}

/**
 * Counts the `onChange` alone. Other events of the message are taken out of `heard` as well and
 * are lost, so the tests of pushed avatars call `events` directly.
 */
function push<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): number {
  return events(() => session.push(name, ...args)).filter(([event]) => event === 'onChange').length;
}

test('the session server tells of the user in each session, and of nobody else', () => {
  // The record listens to messages about its own user id. These two name somebody else or a
  // directory first, so they change nothing and raise nothing.
  const others = [
    push('UpdateBuddy', 'bo@example.com', 'online', 'Bo', ''),
    push('SetUserDataExternal', 'ldap', 'firstName=Bo'),
  ];
  expect([others, al.userInfo.userid, al.userInfo.alias]).toEqual([[0, 0], AL, undefined]);

  // A message raises one `onChange` however many pairs it carries, hence 1 for the last one with
  // its three pairs.
  const own = [
    push('UpdateBuddy', AL, '1|online', 'Ally', 'x'),
    push('UpdatePresence', AL, '_avatar=<status>/a.png</status>', '_calendar=<status>{"busy":1}</status>'),
    push('UpdateBuddyData', AL, 'zuk', 'loginName=al', 'name=Smith &amp; Wesson', 'userType=PYX'),
  ];
  expect([own, al.type]).toEqual([[1, 1, 1], 'PYX']);
  expect(al.userInfo).toMatchObject({ displayName: 'Ally', avatar: '/a.png', loginName: 'al' });
  expect(al.userInfo).toMatchObject({
    lastName: 'Smith & Wesson',
    presence: { simple: '1|online', calendar: { busy: 1 } },
  });
  // The kind of user is copied to `al.type` and doesn't become a field of the record.
  expect(al.userInfo).not.toHaveProperty('userType');
  // `LOGIN` is a directory's own name for the login. It is not translated, so `loginName` stays
  // "al", while `timezone` goes into the field of that name.
  for (const pair of ['LOGIN=smith', 'timezone=GMT']) push('UpdateBuddyData', AL, 'ldap', pair);
  expect(al.userInfo).toMatchObject({ loginName: 'al', timezone: 'GMT' });
  // The picture's address is also understood without the `<status>` element around it.
  expect(push('UpdatePresence', AL, '_avatar=b.png')).toBe(1);
  expect(al.userInfo.avatar).toBe('b.png');
  // Another program's data is taken as it is, with its character references.
  expect(push('SetUserDataExternal', AL, 'name=A &amp; B', 'dispatch=x', 'groups=x')).toBe(1);
  // `groups` is not among the names that another program may set, so the record keeps its empty
  // object instead of taking "x".
  expect(al.userInfo).toMatchObject({ name: 'A &amp; B', lastName: 'Smith & Wesson', groups: {} });

  // The alias follows `screen_name`. A preference message that leaves it unchanged raises no
  // `onChange`.
  expect([push('SetUserPreferences', 'screen_name=Big Al'), push('SetUserPreferences', 'away_timeout=1')]).toEqual([
    1, 0,
  ]);
  expect(al.userInfo).toMatchObject({ alias: 'Big Al', displayName: 'Big Al' });

  // A new session with another id replaces the record and ends the listening for the old one: Al's
  // message now counts 0 and Bo's 1.
  expect(push('Initialize', '11.1.2b003', 'bo@example.com')).toBe(1);
  expect([push('UpdateBuddy', AL, 'offline'), push('UpdateBuddy', 'bo@example.com', 'busy')]).toEqual([0, 1]);
  expect(al.userInfo).toMatchObject({ userid: 'bo@example.com', loginName: '', presence: { simple: 'busy' } });
});

test('the account of the web services fills the user, and of the session server’s record what stands there', () => {
  push('UpdateBuddyData', AL, 'zuk', 'loginName=al', 'firstName=Al');
  const device = (id: string, label: string) => ({ id, label, type: 'DESKPHONE', subType: '' });
  // Two devices share the id "d1", to show below which of them a state is given to.
  const account = {
    ...newAccount(),
    firstName: 'Albert',
    lastName: 'Bundy',
    mainDevice: 'd1',
    userType: 'PYX',
    clirMode: 'ON',
    devicesList: [device('d1', 'first'), device('d1', 'second')],
  };
  al.setZukUserInfo(account);
  expect(al).toMatchObject({ firstName: 'Albert', lastName: 'Bundy', mainDevice: 'd1', type: 'PYX', clirMode: 'ON' });
  // The record takes over fields that it already holds filled. "Al" gives way to "Albert", but its
  // last name was empty and stays so, although the account says "Bundy".
  expect(al.userInfo).toMatchObject({ firstName: 'Albert', lastName: '', loginName: 'al' });
  // A pushed account without `clirMode` doesn't clear the known one.
  al.setZukUserInfo({ ...account, clirMode: undefined, lastName: '' });
  // The last name is copied even when empty, unlike `clirMode`, which is taken over when the
  // account gives one.
  expect(al).toMatchObject({ lastName: '', clirMode: 'ON' });

  const state = (loginName: string, deviceId: string) => () =>
    void jebEvents.dispatch('onDeviceStateModified', [{ loginName, deviceId, state: 'IN_SERVICE' }]);
  // Login and device must both match: the first call has another user's login, the second an
  // unknown device, and the third fits.
  expect([state('bo', 'd1'), state('al', 'd2'), state('al', 'd1')].map(events)).toEqual([[], [], [['onChange']]]);
  // With a duplicate id the last device gets the state.
  expect(al.devices.map((known) => known.state)).toEqual([undefined, 'IN_SERVICE']);
});

const photo = 'https://uc.example.com/photos/al';

test('the avatars are listed, added, chosen and deleted on the server', () => {
  const onList = vi.fn();
  expect(events(() => al.updateAvatarList(onList))).toEqual([['onAvatarAdd', 'photo', photo]]);
  expect(onList).toHaveBeenCalledWith([{ id: 'photo', url: photo }]);
  // The picture's id is known by now, so listing it again announces nothing.
  expect(events(() => al.updateAvatarList())).toEqual([]);

  // With 0 from `Math.random` each letter has the code 97 + 0, an "a", which makes the 20-letter
  // name predictable.
  const random = vi.spyOn(Math, 'random').mockReturnValue(0);
  const name = `${'a'.repeat(20)}.png`;
  expect(events(() => al.uploadAvatar('data:image/png;base64,AAAA', true))).toEqual([
    ['onAvatarAdd', name, `/avatars/${name}`],
    ['onChange'],
  ]);
  random.mockRestore();
  expect(al.userInfo.avatar).toBe(`/avatars/${name}`);
  const link = 'https://example.org/x/me.gif';
  expect(events(() => al.uploadAvatar(link))).toEqual([['onAvatarAdd', 'me.gif', link]]);
  // The name is cut after the last slash or backslash, and the quotation mark in it must survive
  // the form's header.
  expect(events(() => al.uploadAvatar(new File(['x'], 'C:\\m"e.jpg')))).toEqual([
    ['onAvatarAdd', 'm"e.jpg', '/avatars/m"e.jpg'],
  ]);
  expect(al.avatars.map(({ id }) => id)).toEqual(['photo', name, 'me.gif', 'm"e.jpg']);

  expect(events(() => al.setAvatar('photo'))).toEqual([['onChange']]);
  expect(events(() => al.setAvatar('other'))).toEqual([['onError', 1907, 'other']]);
  // An unknown id among the three doesn't keep the other two from being deleted. Their events come
  // in the order of the request, not of the list.
  expect(events(() => al.deleteAvatar([{ id: 'me.gif' }, { id: 'photo' }, { id: 'x' }]))).toEqual([
    ['onAvatarDelete', 'me.gif', link],
    ['onAvatarDelete', 'photo', photo],
    ['onError', 1911, 'x'],
  ]);
  expect(al.avatars.map(({ id }) => id)).toEqual([name, 'm"e.jpg']);
});

test('a list that the server didn’t tell deletes nothing', () => {
  // Called without arguments it makes the server answer with no text at all; called with an empty
  // string, with a list that holds no avatar.
  const answer = (...avatars: string[]) => {
    session.answer(
      'bix',
      avatars.length ? `<r><avatars base_url="/usr/local/apache/htdocs/a">${avatars.join('')}</avatars></r>` : '',
    );
    return events(() => al.updateAvatarList());
  };
  // A has no link, so its address is the base and the id, less the server's folder: "/a" and "/A".
  // C's own link wins over the base.
  expect(answer('<avatar id="A"/>', '<avatar id="C" link="/c"/>')).toEqual([
    ['onAvatarAdd', 'A', '/a/A'],
    ['onAvatarAdd', 'C', '/c'],
  ]);
  // The visible list is emptied, but the index by id remains. That is why A isn't announced as new
  // further down, and why C's deletion still is.
  expect([answer(''), al.avatars, Object.keys(al.avatarIds)]).toEqual([[], [], ['A', 'C']]);
  expect([answer(), al.avatars, Object.keys(al.avatarIds)]).toEqual([[], [], ['A', 'C']]);
  expect(answer('<avatar id="A"/>', '<avatar id="B"/>')).toEqual([
    ['onAvatarAdd', 'B', '/a/B'],
    ['onAvatarDelete', 'C', '/c'],
  ]);
  // A failed upload leaves the list as it was, with A and B.
  company.reachable = false;
  expect([events(() => al.uploadAvatar('x.png')), al.avatars.length]).toEqual([[], 2]);
});

test('pushed avatars need an address, unless the user is a guest', () => {
  push('SetAvatarBase', '');
  expect(events(() => session.push('AddAvatar', 'a', ''))).toEqual([]);
  // The id's ending makes the new user a guest. With neither link nor base, his address becomes
  // "/" and the id.
  push('Initialize', '11.1.2b003', 'Zoe@conf.temp');
  expect(events(() => session.push('AddAvatar', 'a', ''))).toEqual([['onAvatarAdd', 'a', '/a']]);
  push('SetAvatarBase', '/base');
  events(() => session.push('AddAvatar', 'b', ''));
  // A known id is dropped from the list before it is added again, so "a" moves behind "b" and
  // isn't there twice.
  events(() => session.push('AddAvatar', 'a', '/new'));
  expect(al.avatars).toEqual([
    { id: 'b', url: '/base/b' },
    { id: 'a', url: '/new' },
  ]);
  expect(events(() => session.push('DeleteAvatar', 'a'))).toEqual([['onAvatarDelete', 'a', '/new']]);
  expect([events(() => session.push('DeleteAvatar', 'x')), al.avatars.length]).toEqual([[], 1]);
});

test('a guest’s picture goes out with his conference, with the gate’s credentials', () => {
  server.setNetworkDomain('https://gate.example.com', GATE);
  server.setRemoteWorker(true);
  al.uploadAvatarForAnonymous(new File(['x'], 'me.png'), 'zoe@conf.temp', 'c1', AL);
  wait(1);
  const { request } = session.commands.at(-1) ?? {};
  expect(request?.headers['authorization']).toMatch(/^Basic /);
  // The guest's id goes out as `owner`, and the owner's id as `proxyUser`.
  for (const text of ['name="callid"\r\n\r\nc1', 'name="proxyUser"\r\n\r\nal@', 'filename="me.png"']) {
    expect(request?.body).toContain(text);
  }
});

test('another user inherits nothing, late answers neither', () => {
  push('UpdateBuddyData', AL, 'zuk', 'loginName=al');
  al.setZukUserInfo({ ...newAccount(), firstName: 'Al', devicesList: [{ id: 'd', type: '', label: '', subType: '' }] });
  events(() => al.updateAvatarList());
  // This request is still open when the user is replaced. Its answer comes during the wait and
  // must not fill the emptied avatars again.
  al.updateAvatarList();
  server.user.replace();
  wait(1);
  expect(al).toMatchObject({ firstName: '', devices: [], avatars: [], avatarIds: {}, type: 'UNKNOWN' });
  expect([al.userInfo.userid, push('UpdateBuddy', AL, 'online'), heard]).toEqual([undefined, 0, []]);
});

test('whoever signs in is known by both servers, and tells the company of his presence', async () => {
  const { root } = await startSignedIn();
  const { localUser } = root.getProtectedObject('core') as CCoreLibrary;
  expect(localUser).toMatchObject({
    firstName: 'Al',
    mainDevice: 'desk1',
    userInfo: { userid: AL, loginName: 'al', avatar: photo, presence: { simple: '1|online' } },
    phones: { regPhoneId: '1' },
  });
  localUser.setPresence({ _user: 'busy' });
  // The note goes out separately and must leave the state just sent in place. Its colon has to
  // come back unharmed.
  localUser.setPresence({ _user_note: 'in: a meeting' });
  await seconds(1);
  const { presence } = localUser.userInfo;
  expect([presence.simple, presence.getPresence('_user_note')]).toEqual(['1|busy', 'in: a meeting']);
});
