import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type HostEvent, type Middleware, seconds, startMiddleware } from './middlewareTesting';
import { GATE, PRIVATE } from './server/webServices';

let company: Middleware['company'];
let root: Middleware['root'];
let host: Middleware['host'];
/** What the host has heard, shortly. */
let heard: string[];

function hear({ name, data }: HostEvent) {
  const { cause, source, code, key, useridQad, isReconnect, ignoreReloadData } = (data[0] ?? {}) as Record<
    string,
    string
  >;
  const words = [cause, source, code, key, useridQad, isReconnect && 'again', ignoreReloadData && 'kept'];
  heard.push([name.replace(/^on\w+?Mgr_/, ''), ...words.filter(Boolean)].join(' '));
  // The user accepts the certificates at once.
  if (name === 'onConnectionMgr_ServersInfosLoaded') queueMicrotask(() => continueLogin());
}

let continueLogin: () => void;

beforeEach(async () => {
  const middleware = await startMiddleware();
  ({ company, root, host } = middleware);
  heard = [];
  middleware.follow(
    'connectManager',
    'onConnectionMgr_ConnectSuccess',
    'onConnectionMgr_Disconnect',
    'onConnectionMgr_ConnectError',
    'onConnectionMgr_ServersInfosLoaded',
    'onConnectionMgr_ServerReachable',
    'onConnectionMgr_ServerUnreachable',
    'onConnectionMgr_ErrorOccurred',
  );
  middleware.follow('systemManager', 'onSystemMgr_initApplication');
  middleware.onEvent(hear);
  continueLogin = () => root.connectManager.login_After_GetServers();
});
afterEach(() => {
  vi.useRealTimers();
});

const CONNECTED = ['initApplication LOGIN_IN_PROGRESS', 'ServersInfosLoaded', 'initApplication LOGIN_IN_PROGRESS'];

async function logIn(user = 'al', password = 'pw') {
  root.connectManager.login(user, password, false, undefined, PRIVATE);
  await seconds(3);
}

test('a user signs in and everything loads', async () => {
  await logIn(' al ');
  expect(heard).toEqual([...CONNECTED, 'initApplication APPLICATION_READY', 'ConnectSuccess al']);
  expect(root.connectManager.isQadConnected()).toBe(true);
  expect(host.log.join()).not.toMatch(new RegExp(`"pw"|${company.web.sessions.join('|')}`));
});

/** What the host has heard since the last look, without the start-up's progress. */
const news = () => heard.splice(0).filter((line) => !line.startsWith('initApplication'));

test.each([
  [
    'a wrong password',
    () => logIn('al', 'wrong'),
    ['ServersInfosLoaded', 'ConnectError ZUK ERROR_AUTHENTICATION_FAILED'],
  ],
  [
    'an unreachable server',
    () => {
      company.reachable = false;
      return logIn().then(() => seconds(10));
    },
    ['ServerUnreachable', 'ConnectError ZUK SERVER_FAILURE_UNREACHABLE'],
  ],
])('%s is told once, and a new login is possible', async (_name, fail, told) => {
  await fail();
  expect(news()).toEqual(told);
  await seconds(600);
  expect(news()).toEqual([]);
  company.reachable = true;
  await logIn();
  expect(news()).toEqual(['ServersInfosLoaded', 'ConnectSuccess al']);
});

test('a broken pipe is repaired, and what was loaded is kept', async () => {
  await logIn();
  news();
  company.session.pipe?.cut();
  await seconds(60);
  expect(news()).toEqual(['Disconnect QAD_BREAKDOWN attempting_reconnect', 'ConnectSuccess al again kept']);
});

test('a lost web-service session is replaced', async () => {
  await logIn();
  news();
  const [lost] = company.web.sessions;
  company.web.loseSessions();
  await seconds(300);
  expect(news()).toEqual([
    'Disconnect ZUK_BREAKDOWN ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER',
    'ConnectSuccess al again',
  ]);
  expect(company.web.sessions).toHaveLength(1);
  expect(company.web.sessions).not.toContain(lost);
});

test('twenty minutes without a network end signed in again', async () => {
  await logIn();
  news();
  company.reachable = false;
  await seconds(1200);
  company.reachable = true;
  await seconds(600);
  expect(news().at(-1)).toMatch(/^ConnectSuccess al again/);
  expect([root.connectManager.zukConnectionState, root.connectManager.qadConnectionState]).toEqual([
    'loggedin',
    'loggedin',
  ]);
});

test.each([
  ['web services', 'logout'],
  ['session server', 'signout'],
])('a logout is told exactly once when the %s answer late', async (_name, slow) => {
  await logIn();
  news();
  if (slow === 'signout') company.session.answer('signout', () => {});
  else company.web.soap('ZukApiFramework', 'logout', () => new Promise(() => {}) as never);
  root.connectManager.logout();
  await seconds(200);
  expect(news()).toEqual(['Disconnect LOGOUT logout']);
});

test('a logout of nobody is told after a while', async () => {
  root.connectManager.logout();
  await seconds(9);
  expect(news()).toEqual([]);
  await seconds(2);
  expect(news()).toEqual(['Disconnect LOGOUT timeout']);
});

test.each([0, 0.5])('another user who signs in %s s after a logout gets nothing of the first', async (delay) => {
  company.web.passwords['bo'] = 'pw';
  await logIn();
  const first = company.session.pipe;
  news();
  // Both servers hear late of the old session's end.
  company.session.answer('signout', (_command, reply) => setTimeout(() => reply.send(200, 'OK'), 20_000));
  const handle = company.handle.bind(company);
  vi.spyOn(company, 'handle').mockImplementation((request, reply) => {
    setTimeout(() => handle(request, reply), request.headers['soapaction'] === 'logout' ? 30_000 : 0);
  });
  root.connectManager.logout();
  await seconds(delay);
  root.connectManager.login('bo', 'pw', false, undefined, PRIVATE);
  await seconds(60);
  expect(news()).toEqual(['Disconnect LOGOUT logout', 'ServersInfosLoaded', 'ConnectSuccess bo again']);
  expect(company.session.pipe).not.toBe(first);
  await seconds(600);
  expect([news(), company.web.sessions]).toEqual([[], [expect.stringContaining('bo')]]);
});

test.each([0.002, 0.01, 0.05, 1])('a logout %s s into a login ends signed out', async (delay) => {
  root.connectManager.login('al', 'pw', false, undefined, PRIVATE);
  await seconds(delay);
  root.connectManager.logout();
  await seconds(600);
  expect(news().filter((line) => !/^(ServersInfosLoaded|ConnectSuccess al)$/.test(line))).toEqual([
    expect.stringMatching(/^Disconnect LOGOUT/),
  ]);
  expect([root.connectManager.isLoggedInQad, company.web.sessions]).toEqual([false, []]);
});

test('a single sign-on uses the session it is given, and knows its user the next time', async () => {
  continueLogin = () => root.connectManager.loginWithSessionID_After_GetServers();
  const names = vi.spyOn(root.participantManager, 'setStorageTableNameOfNonFavourites');
  for (const _ of [1, 2]) {
    const id = company.web.openSession('al');
    root.connectManager.loginWithSessionID('AL@REALM', id, undefined, PRIVATE);
    await seconds(5);
    expect(news().at(-1)).toMatch(/^ConnectSuccess al/);
    expect(root.connectManager.getLoginParams().username).toBe('al');
    expect(host.log.join()).not.toContain(id);
    root.connectManager.logout();
    await seconds(5);
    news();
  }
  expect(names.mock.calls).toEqual([
    [PRIVATE, 'al'],
    [PRIVATE, 'al'],
  ]);
});

test('a remote worker comes through the public address', async () => {
  company.unreachable.add(PRIVATE);
  root.connectManager.login('al', 'pw', false, { ...GATE }, PRIVATE);
  await seconds(60);
  expect(news().at(-1)).toBe('ConnectSuccess al');
  expect(root.connectManager.isRemoteWorker()).toBe(true);
  expect(host.log.join()).not.toContain(GATE.password);
});
