import { beforeEach, expect, test } from 'vitest';
import type { CCoreLibrary } from '../web/src/infrastructure/library';
import { acceptServers, type Middleware, seconds, startMiddleware } from './middlewareTesting';
import { GATE, PRIVATE, PUBLIC } from './server/webServices';

let company: Middleware['company'];
let connectManager: Middleware['root']['connectManager'];
let library: CCoreLibrary;
/** Whether the last step has brought somebody else. */
let isOther: boolean;

beforeEach(async () => {
  const { root, ...middleware } = await startMiddleware();
  ({ company } = middleware);
  ({ connectManager } = root);
  library = root.getProtectedObject('core') as CCoreLibrary;
  library.user.onChange({}, () => {
    isOther = true;
  });
  acceptServers(root);
});

const login =
  (user: string, server = PRIVATE, gate?: typeof GATE) =>
  () =>
    connectManager.login(user, 'pw', false, gate && { ...gate }, server);
const signOn = (name: string, user: string) => () =>
  connectManager.loginWithSessionID(name, company.web.openSession(user), undefined, PRIVATE);
const join = () => connectManager.joinConfUsingAccessCode('Al', { accessCode: company.accessCode });
const logout = () => connectManager.logout();
const restoreOnly = () => connectManager.loginSipOnly();

test.each<[name: string, ...steps: [step: () => void, isOther: boolean][]]>([
  [
    'the same user, however he is written',
    [login('al'), true],
    [login('AL'), false],
    [login('al', 'UC.example.com'), false],
  ],
  ['the same user from outside', [login('al', PRIVATE, GATE), true], [login('al', PUBLIC), false]],
  [
    'another user, and another server',
    [login('al'), true],
    [login('bo'), true],
    [login('bo', 'other.example.com'), true],
  ],
  ['a login that fails', [login('al'), true], [login('who'), true], [login('al'), true]],
  [
    'a single sign-on, whose login name is learnt',
    [signOn('AL@R', 'al'), true],
    [signOn('al@r', 'al'), false],
    [login('al'), false],
    [signOn('', 'al'), true],
  ],
  ['a guest, and who comes after him', [login('al'), true], [join, true], [join, true], [login('al'), true]],
  ['stored data', [login('al'), true], [restoreOnly, false], [join, true], [restoreOnly, true], [login('al'), false]],
])('the notice that somebody else signs in: %s', async (_name, ...steps) => {
  const told: boolean[] = [];
  for (const [step] of steps) {
    isOther = false;
    step();
    told.push(isOther);
    await seconds(5);
    logout();
    await seconds(5);
    expect(isOther).toBe(told.at(-1));
  }
  expect(told).toEqual(steps.map(([, expected]) => expected));
});

test('breaks bring nobody else, and nobody is brought back without his password', async () => {
  login('al')();
  await seconds(5);
  isOther = false;
  company.session.pipe?.cut();
  company.web.loseSessions();
  await seconds(400);
  connectManager.getServers(PRIVATE, undefined, true);
  await seconds(60);
  connectManager.disableZukConnectionMode();
  connectManager.enableZukConnectionMode();
  await seconds(60);
  expect([isOther, connectManager.zukConnectionState, company.web.sessions.length]).toEqual([false, 'loggedin', 1]);
  connectManager.disableZukConnectionMode();
  logout();
  await seconds(5);
  connectManager.enableZukConnectionMode();
  connectManager.getServers(PRIVATE, undefined, true);
  await seconds(600);
  expect([connectManager.zukConnectionState, company.web.sessions]).toEqual(['loggedout', []]);
  login('al')();
  await seconds(5);
  expect([isOther, connectManager.zukConnectionState]).toEqual([false, 'loggedin']);
});
