/*
 * Checks how a contact list and its stored table of favourites complete, rewrite and clear each
 * other. Each test starts on a fresh session, with a list that has already logged in; server
 * messages are pushed through the session, and rows are written through the list. What subscribers
 * hear gathers in `heard`, which `told` empties, while `stored` reads the table itself. Both first
 * let the clock run on, so a test that needs work to be still under way must act before it calls
 * either.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { line } from '../../../../../dev/server/sessionServer';
import { type Session, startSession } from '../../../../../dev/testing/session';
import { CStorage, type Rows } from '../../storage';
import { CUserList, type FavouriteRecord } from '.';

/**
 * Must match what the list makes of the host and user name given to it in `beforeEach`; otherwise
 * `stored` would look in another table than the list writes to.
 */
const TABLE = 'QOR_Contacts_FavouritesTable_uc.example.com_al';
const BO = 'bo@uc';

let session: Session['session'];
let host: Session['host'];
let store: CStorage;
let server: Session['server'];
let list: CUserList;
let heard: unknown[];

beforeEach(async () => {
  const started = await startSession();
  ({ session, server, host } = started);
  store = new CStorage();
  list = new CUserList(server, { isFromServer: true, store });
  list.setStorageTableNameOfFavourites('uc.example.com', 'al');
  heard = [];
  list.subscribe(undefined, 'onUserAdd', ({ userid }, group) => heard.push([userid, group?.name]));
  list.subscribe(undefined, 'onUserChange', ({ userid }, _nothing, { updateType, isFavourite }) =>
    heard.push([userid, updateType, isFavourite]),
  );
  server.logIn();
  await settle();
});
// `settle` moves a fake clock, so the real one has to be put back after each test.
afterEach(() => vi.useRealTimers());

const settle = () => vi.advanceTimersByTimeAsync(100);

async function stored(): Promise<Record<string, unknown>> {
  let rows: Rows = {};
  store.getAll(TABLE, (found) => {
    rows = found;
  });
  await settle();
  return Object.fromEntries(Object.values(rows).map(({ id, data }) => [id, data]));
}

/**
 * Taking the entries out means that a second call in the same test returns just what was heard
 * since the first.
 */
async function told(): Promise<unknown[]> {
  await settle();
  return heard.splice(0);
}

/**
 * `dialableNumber` also shows whether a row was rewritten: the rewritten rows expected below no
 * longer have it.
 */
const record = (details: Partial<FavouriteRecord> = {}): FavouriteRecord & Record<string, unknown> => ({
  userid: BO,
  email: 'Bo@uc',
  type: 'contact',
  dialableNumber: '0005',
  ...details,
});

// In the second case the row says Bo and the server Bob: the contact becomes Bob, keeps the stored
// phone number 5, and the row is rewritten with Bob. In the last one the types differ, yet the row
// stays as it was.
test.each([
  // What is stored, what the server says, what the contact then has, and what the row then holds where it was rewritten.
  ['a gap is filled', { jobTitle: 'Boss' }, '', { jobTitle: 'Boss', officePhone: '' }, undefined],
  [
    'the server counts',
    { nickname: 'Bo', phoneNumber: '5' },
    'Bob',
    { alias: 'Bob', officePhone: '5' },
    { nickname: 'Bob', phoneNumber: '5' },
  ],
  ['an id in capitals', { userid: 'BO@uc', imgSrc: '/a' }, '', { avatar: '/a' }, { imgSrc: '/a' }],
  ['another type', { type: 'external' }, '', { type: 'contact' }, undefined],
] as const)(
  'stored details and the server complete each other: %s',
  async (_case, details, alias, contact, rewritten) => {
    const before = record(details);
    list.storeFavouritesLocalStorage(before);
    session.push('AddBuddy', 'Bo@uc', alias, '~', 'contact');
    expect(await told()).toEqual([
      ['Bo@uc', undefined],
      ['Bo@uc', 'localStorage', true],
    ]);
    expect(list.getUser(BO)).toMatchObject(contact);
    expect(await stored()).toEqual({
      [BO]: rewritten ? { userid: BO, email: 'Bo@uc', type: 'contact', ...rewritten } : before,
    });
  },
);

test('a contact without a row is told of all the same, unless he has gone again', async () => {
  session.push('AddBuddy', '5005', 'Lab', '~', 'speed_dial');
  // Both lines go out in one write, so that the contact has gone again before his row has been
  // looked up.
  session.pipe?.write(line('AddBuddy', BO, '', '~', 'contact') + line('DeleteBuddy', BO));
  expect(await told()).toEqual([
    ['5005', undefined],
    ['5005', 'localStorage', true],
    [BO, undefined],
  ]);
});

test('what is stored of a contact later reaches him', async () => {
  session.push('AddBuddy', 'Bo@uc', 'Bo', '~', 'contact');
  await told();
  list.storeFavouritesLocalStorage(record({ userid: 'Bo@uc', lastName: 'Ek', nickname: '' }), true);
  // Four calls lead to one notice: the repeated id, the unknown one and the empty one add none.
  // The empty nickname in the row leaves the alias alone.
  for (const id of [BO, BO, 'x@uc', '']) list.updateUserWithFavouritesLocalStorage(id);
  expect([await told(), list.getUser(BO)]).toMatchObject([
    [['Bo@uc', 'localStorage', true]],
    { lastName: 'Ek', alias: 'Bo' },
  ]);
});

test('without a session server the list comes from the table', async () => {
  session.push('AddBuddy', BO, 'Bo', '~', 'contact');
  await told();
  const [bo] = Object.values(list.users);
  for (const details of [
    { phoneNumber: '7' },
    { userid: '5005', type: 'speed_dial', nickname: 'Lab' },
    { userid: 'x@y.org', type: 'external', nickname: 'Xe [tel:77]', collaborationId: 'x' },
  ]) {
    list.storeFavouritesLocalStorage(record(details));
  }
  list.restoreFavouritesLocalStorage();
  const both = (id: string) => [
    [id, '~'],
    [id, 'localStorage', true],
  ];
  // The notices follow the order of the ids, not the order in which the rows were stored.
  expect(await told()).toEqual(['5005', BO, 'x@y.org'].flatMap(both));
  expect(list.getUser(BO)).toBe(bo);
  // Number-like keys are listed in ascending order, hence 77, taken from the nickname, before
  // 5005.
  expect(Object.keys(list.usersByOfficePhone)).toEqual(['77', '5005']);
  expect(list.getUser('5005')).toMatchObject({ displayName: 'Lab', officePhone: '5005', groups: { '~': true } });
});

test('the details of those who are no contacts any more go', async () => {
  list.removeUnknownFavouriteFromFavouritesLocalStorage();
  await settle();
  expect(host.log.at(-1)).toContain('The favourite local storage is empty.');
  session.push('AddBuddy', 'Bo@uc', '', '~', 'contact');
  for (const userid of ['Bo@uc', 'cy@uc', 'dee@uc']) list.storeFavouritesLocalStorage(record({ userid }));
  list.removeFavouritesLocalStorage({ userid: 'Dee@uc' });
  // Without a user the call removes nothing: the rows of the other two are still there.
  list.removeFavouritesLocalStorage();
  expect(Object.keys(await stored())).toEqual([BO, 'cy@uc']);
  list.removeUnknownFavouriteFromFavouritesLocalStorage();
  await settle();
  expect(Object.keys(await stored())).toEqual([BO]);
  list.purgeFavouritesLocalStorage();
  expect(await stored()).toEqual({});
});

test('nothing that was read for the last user reaches the next one', async () => {
  list.storeFavouritesLocalStorage(record());
  list.restoreFavouritesLocalStorage();
  list.removeUnknownFavouriteFromFavouritesLocalStorage();
  // Must come before any waiting, while both reads are still unanswered. The row then survives
  // although the list has no such contact.
  server.user.replace();
  expect([await told(), list.users, Object.keys(await stored())]).toEqual([[], {}, [BO]]);
});
