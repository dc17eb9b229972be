/*
 * Checks that a client's contacts and lookups still agree with the server after additions,
 * deletions and breaks in the connection. The tests start one or two signed-in clients on one
 * company, act through one of them, and read the outcome from the other or after a new session.
 * The `seconds` waits are part of the order of steps: they let requests and notices arrive before
 * the next step or expectation relies on them.
 */
import { expect, test, vi } from 'vitest';
import { CGroup, type CUser } from '../web/src/infrastructure/model/contacts';
import type { CNativeInterface } from '../web/src/services/nativeInterface';
import { logIn, seconds, startSignedIn } from './testing/middleware';

const AL = 'al@example.com';
const BO = 'bo@example.com';

test('colleagues add each other, see each other, and stay contacts over a break', async () => {
  const al = await startSignedIn();
  const bo = await startSignedIn({ company: al.company, login: 'bo' });
  const [his, hers] = [al, bo].map(({ root }) => root.participantManager.library);
  const requests: (CUser | undefined)[] = [];
  hers?.buddies.subscribe(undefined, 'onNewBuddyRequest', (user) => requests.push(user));
  const added: (string | undefined)[] = [];
  // Collects over the whole test, so the later `[BO]` also shows that coming back after the break
  // does not announce a known contact a second time.
  his?.buddies.subscribe(undefined, 'onUserAdd', ({ userid }) => added.push(userid));

  his?.buddies.addUsers([{ userid: BO, alias: '', type: 'user' }]);
  await seconds(1);
  expect(requests).toMatchObject([{ userid: AL, loginName: 'al', officePhone: '5000' }]);
  const contact = his?.buddies.getUser(BO);
  // He was added without a group, which puts him in `~`.
  expect(contact).toMatchObject({ displayName: 'Bo Ek', loginName: 'bo', groups: { '~': true } });

  // The value is what follows the second colon and may hold colons itself: `_user_note:none:at
  // 10:30` arrives as `at 10:30`.
  hers?.server.send(undefined, undefined, 'set_presence', { presence: ['_user:any:busy', '_user_note:none:at 10:30'] });
  await seconds(1);
  expect(contact?.presence).toMatchObject({ simple: '1|busy', presence: { _user: 'busy', _user_note: 'at 10:30' } });

  // Ends the connection without a logout, so the client has to come back by itself within the
  // sixty seconds.
  al.company.session.pipesOf('al')[0]?.end();
  await seconds(60);
  expect([al.root.connectManager.isQadConnected(), added]).toEqual([true, [BO]]);
  // `toBe` demands the same object, so whoever holds a contact from before the break still holds
  // the current one.
  expect(his?.buddies.getUser(BO)).toBe(contact);
  his?.buddies.deleteUsers([contact as CUser]);
  await seconds(1);
  expect(Object.keys(his?.buddies.users ?? {})).toEqual([]);
});

test('what was asked as the network went can be asked again in the next session', async () => {
  const { root, company } = await startSignedIn();
  const { participantManager } = root;
  const numbering = root.nativeInterface as CNativeInterface;
  const dialable = vi.fn();
  const ask = () => {
    numbering.makeDialable('+4930', dialable);
    return participantManager.party('5001')?.type;
  };
  company.reachable = false;
  ask();
  await seconds(1);
  company.reachable = true;
  root.connectManager.logout();
  await seconds(1);
  await logIn(root);
  // Asks anew what got no answer while the company was unreachable. If those requests still
  // counted as pending, nothing would come back; the `ask()` in the expectation then reads `USER`,
  // and `+4930` has become `0004930`.
  ask();
  await seconds(1);
  expect([ask(), dialable.mock.lastCall?.[1]]).toEqual(['USER', '0004930']);
});

test('whoever is removed at another phone during a break is no contact afterwards', async () => {
  const { root, company } = await startSignedIn();
  const { root: other } = await startSignedIn({ company });
  const [here, there] = [root, other].map(({ participantManager }) => participantManager.library.buddies);
  const team = new CGroup('Team');
  here?.addUsers([{ userid: BO, type: 'user' }]);
  // BO is now in `~` and in Team, while the number below is in Team alone, so deleting Team must
  // not cost BO his place.
  here?.addUsers([{ userid: BO, type: 'user' }], [team]);
  here?.addUsers([{ userid: '+4930', type: 'phone' }], [team]);
  await seconds(1);
  root.connectManager.logout();
  there?.deleteGroups([team]);
  there?.deleteUsers([there.getUser('+4930') as CUser]);
  there?.addUsers([{ userid: 'cy@example.com', type: 'user' }]);
  await seconds(1);
  const deleted = vi.fn();
  // Subscribed after the logout, so it records only what the sign-in finds gone.
  here?.subscribe(undefined, 'onUserDelete', ({ userid }) => deleted(userid));
  await logIn(root);
  expect([Object.keys(here?.users ?? {}), Object.keys(here?.groups ?? {})]).toEqual([[BO, 'cy@example.com'], ['~']]);
  expect(deleted.mock.calls).toEqual([['+4930']]);
});

test('whose only group is deleted at another phone is no contact after the next sign-in, and can be added again', async () => {
  const { root, company } = await startSignedIn();
  const { root: other } = await startSignedIn({ company });
  const { participantManager: people } = root;
  const { buddies } = people.library;
  const [team, rest] = [new CGroup('Team'), new CGroup('Rest')];
  buddies.addUsers([{ userid: BO, type: 'user' }], [team]);
  buddies.addUsers([{ userid: 'cy@example.com', type: 'user' }], [rest]);
  await seconds(1);
  other.participantManager.library.buddies.deleteGroups([team, rest]);
  await seconds(1);
  company.session.pipesOf('al')[0]?.end();
  // Only cy is added back while the first phone is cut off, so that phone must end up with cy and
  // without BO.
  other.participantManager.library.buddies.addUsers([{ userid: 'cy@example.com', type: 'user' }]);
  await seconds(60);
  expect(Object.keys(buddies.users)).toEqual(['cy@example.com']);
  people.createFavourite({ type: 'USER', userid: BO });
  await seconds(1);
  expect(people.getFavourite(BO)?.isFavourite).toBe(true);
});
