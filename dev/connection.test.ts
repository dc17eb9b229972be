/*
 * Drives the connection layer through vitest against a simulated company whose servers can be cut
 * off, silenced or made to refuse, and checks which events reach the host. Before each test
 * `start` builds a fresh middleware and refills the shared variables, and `hear` turns events into
 * short lines in `heard`. Tests take those lines out with `news`, which also empties the list, so
 * a bare `news()` discards whatever came before the step under test. Time moves on through
 * `seconds`, and the places where it is called decide which deadline a test really checks. Most
 * steps change the company first and let time pass afterwards.
 */
import { queryObjects } from 'node:v8';
import { beforeEach, expect, test, vi } from 'vitest';
import type { CZUKProtocol } from '../web/src/infrastructure/ZUKProtocol';
import { CONNECTION_EVENTS } from './phone';
import type { Reply } from './server';
import { GATE, PRIVATE, PUBLIC, Refusal } from './server/webServices';
import {
  acceptServers,
  type HostEvent,
  logIn as logInto,
  type Middleware,
  seconds,
  startMiddleware,
} from './testing/middleware';

/**
 * `start` fills these before each test, but the tables of `test.each` are evaluated earlier, while
 * the file loads. That is why table rows hold functions: they read `company` and `root` when the
 * test runs. A row that read them directly would find undefined.
 */
let middleware: Middleware;
let company: Middleware['company'];
let root: Middleware['root'];
let host: Middleware['host'];
/** What the host has heard, in short. */
let heard: string[];

/**
 * Shortens an event to its name without the manager's prefix, followed by the fields that are set.
 * For example, `onConnectionMgr_ConnectSuccess` with `useridQad` 'al@REALM' and a true
 * `isReconnect` becomes 'ConnectSuccess al again'. An event without data leaves just its name.
 */
function hear({ name, data }: HostEvent) {
  const { cause, source, code, key, useridQad, isReconnect, ignoreReloadData } = (data[0] ?? {}) as Record<
    string,
    string
  >;
  // The order here is the order of the words in every expected line. Falsy fields drop out, so an
  // empty code can't be told from an absent one, and the two flags show up as 'again' and 'kept'
  // only when they are set.
  const words = [
    cause,
    source,
    code,
    key,
    useridQad?.split('@')[0],
    isReconnect && 'again',
    ignoreReloadData && 'kept',
  ];
  heard.push([name.replace(/^on\w+?Mgr_/, ''), ...words.filter(Boolean)].join(' '));
}

/** From its call on the host no longer goes on with a login by itself once the servers are found. */
let hesitate: () => void;

/**
 * `address` carries start options such as '&zukOnly=1'. A test that needs some calls this a second
 * time, which replaces the shared variables that `beforeEach` has just filled, so references taken
 * earlier belong to the former middleware.
 */
async function start(address?: string) {
  middleware = await startMiddleware({ address });
  ({ company, root, host } = middleware);
  // The list must exist before `hear` is registered, because `hear` pushes to it without a check.
  heard = [];
  middleware.follow('connectManager', ...CONNECTION_EVENTS);
  middleware.follow('systemManager', 'onSystemMgr_initApplication');
  middleware.onEvent(hear);
  hesitate = acceptServers(root);
  return middleware;
}

beforeEach(() => start());
/**
 * The lines a full sign-in starts with, progress included. Tests that use `news` don't see the
 * `initApplication` ones.
 */
const CONNECTED = ['initApplication LOGIN_IN_PROGRESS', 'ServersInfosLoaded', 'initApplication LOGIN_IN_PROGRESS'];

const logIn = (user?: string, password?: string) => logInto(root, user, password);

test('a user signs in and everything loads', async () => {
  // The blanks around the name must be gone by the time the host is told 'ConnectSuccess al'.
  await logIn(' al ');
  const loading = ['initApplication LOAD_COMMUNICATIONS_LOGS', 'initApplication APPLICATION_READY'];
  const meetings = 'initApplication LOADING_CONFERENCES_IN_PROGRESS';
  expect(heard).toEqual([...CONNECTED, meetings, 'ConnectSuccess al', ...loading]);
  expect(root.connectManager.isQadConnected()).toBe(true);
  // Neither the quoted password nor a session id may reach the log. The ids become alternatives of
  // one expression, so a session has to be open here: with none, the empty alternative would match
  // every log and the test would fail.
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
      // Nothing answers from here on until the test sets the flag back. The 10 s give the login
      // time to be reported as failed before the first look.
      company.reachable = false;
      return logIn().then(() => seconds(10));
    },
    ['ServerUnreachable', 'ConnectError ZUK SERVER_FAILURE_UNREACHABLE'],
  ],
])('%s is told once, and a new login is possible', async (_name, fail, told) => {
  await fail();
  expect(news()).toEqual(told);
  // Ten quiet minutes prove that the failure isn't repeated and that no retry goes on in the
  // background with news for the host.
  await seconds(600);
  expect(news()).toEqual([]);
  company.reachable = true;
  await logIn();
  expect(news()).toEqual(['ServersInfosLoaded', 'ConnectSuccess al']);
});

test.each([
  ['a refused REST session', '/UnifiedLogin/hello', ['ConnectError ZUK REST 503']],
  [
    'a failed search for the REST services',
    '/api/rest/1.0/sessions',
    ['ConnectError ZUK logout', 'Disconnect LOGOUT logout'],
  ],
])('%s is told once, and a new login is possible after a logout', async (_name, path, told) => {
  // Only GET is refused. Other methods on the same path get a 204, so the failure stays limited to
  // fetching. The returned function takes the route away again.
  const answerAgain = company.route(path, ({ method }, reply) => {
    if (method === 'GET') reply.send(503, 'Busy');
    else reply.send(204);
  });
  await logIn();
  await seconds(600);
  expect(news()).toEqual(['ServersInfosLoaded', ...told]);
  answerAgain();
  root.connectManager.logout();
  await seconds(1);
  await logIn();
  // In the first row the logout adds a Disconnect of its own before these lines, in the second it
  // was told earlier. Only the last two lines are the same for both.
  expect(news().slice(-2)).toEqual(['ServersInfosLoaded', 'ConnectSuccess al']);
});

test('a broken pipe is repaired, and what was loaded is kept', async () => {
  await logIn();
  news();
  // Only the event pipe breaks, while the web-service session lives on. Hence the expected 'kept':
  // the host is told that it needn't load its data again.
  company.session.pipe?.cut();
  await seconds(60);
  expect(news()).toEqual(['Disconnect QAD_BREAKDOWN attempting_reconnect', 'ConnectSuccess al again kept']);
});

/**
 * Has another code than the usual refusal of an unknown session. Only its text tells that the
 * session is gone, so a client that looked at the code alone would miss it.
 */
const OTHER_WORDS = new Refusal('ERROR_UNEXPECTED', 'No framework session in API with this ID: fws-1');

test.each([
  ['', undefined, undefined],
  [' of which a server beside its gate tells in other words', OTHER_WORDS, GATE],
])('a lost web-service session is replaced%s', async (_how, refusal = company.web.unknownSession, gate) => {
  // In the first row `refusal` is undefined, so the default parameter takes the company's current
  // refusal and this line changes nothing. The default is evaluated at the call, when `company`
  // exists.
  company.web.unknownSession = refusal;
  // The spread hands over a copy, so that the constant shared by the tests stays as it is whatever
  // the login does with its argument. Without a gate the expression yields undefined.
  root.connectManager.login('al', 'pw', false, gate && { ...gate }, PRIVATE);
  await seconds(3);
  news();
  // Kept to show at the end that the one session left is a new one and not the old one revived.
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

test.each([
  ['sessions have ended with his pipe', () => company.web.loseSessions()],
  [
    'sessions end while the session server refuses him',
    async () => {
      // The order matters: for 8 s sign-ins are refused while the web-service session is still
      // good, then that session goes as well, and only then does the session server accept again.
      // Recovery therefore starts in the middle of a series of refusals.
      const accept = refuseSignIns('login', 'no_login_cookie');
      await seconds(8);
      company.web.loseSessions();
      accept();
    },
  ],
  [
    'new REST session is refused once',
    () => {
      company.web.loseSessions();
      // The route removes itself on its first request, so exactly one new REST session fails with
      // 503 and the next attempt goes through. The constant is set by then, as the handler runs
      // only after `route` has returned.
      const answerAgain = company.route('/UnifiedLogin/hello', (_request, reply) => {
        answerAgain();
        reply.send(503);
      });
    },
  ],
])('a user whose %s is back at once, the fifth time too', async (_what, step) => {
  await logIn();
  // Five breaks in a row show that waiting times don't add up from one break to the next: each
  // round has the same 15 s to get back in.
  for (const _ of [1, 2, 3, 4, 5]) {
    news();
    company.session.pipe?.cut();
    await step();
    await seconds(15);
    expect(news().at(-1)).toBe('ConnectSuccess al again');
  }
});

test('twenty minutes without a network end signed in again', async () => {
  await logIn();
  news();
  company.reachable = false;
  await seconds(1200);
  company.reachable = true;
  await seconds(600);
  // The expression leaves the end of the line open, because it doesn't matter here whether the
  // data are 'kept'.
  expect(news().at(-1)).toMatch(/^ConnectSuccess al again/);
  expect([root.connectManager.zukConnectionState, root.connectManager.qadConnectionState]).toEqual([
    'loggedin',
    'loggedin',
  ]);
});

/**
 * The handler sends nothing at all, so a request hangs instead of failing. That is a different
 * case from a refusal or a cut connection, since only a time limit of the caller can end the wait.
 * The result is the function that lets the services answer again.
 */
const silenceWebServices = () => company.route('/api/services/ZukApiFramework', () => {});
const silenceSignOut = () => company.session.answer('signout', () => {});

test.each([
  ['the web-service channel', 'logout', [silenceWebServices]],
  ['the session server', 'logout', [silenceSignOut]],
  ['everything', 'timeout', [silenceWebServices, silenceSignOut]],
])('a logout is told exactly once while %s is silent', async (_name, code, silence) => {
  await logIn();
  news();
  // With one silent channel the other one still ends the logout properly, and the code is
  // 'logout'. Only when both are silent does the code become 'timeout'.
  for (const step of silence) step();
  root.connectManager.logout();
  // Much longer than the logout itself may take, so that a late answer or a second time limit
  // would show up as another Disconnect.
  await seconds(1000);
  expect(news()).toEqual([`Disconnect LOGOUT ${code}`]);
});

test('a logout of nobody is told after a while', async () => {
  root.connectManager.logout();
  // The two looks enclose the time limit: nothing has been told after 9 s, and the timeout has
  // been told after 11 s.
  await seconds(9);
  expect(news()).toEqual([]);
  await seconds(2);
  expect(news()).toEqual(['Disconnect LOGOUT timeout']);
});

test.each([0, 0.5])('another user who signs in %s s after a logout gets nothing of the first', async (delay) => {
  await logIn();
  const first = company.session.pipe;
  news();
  // Both servers hear late of the old session's end.
  company.session.answer('signout', (_command, reply) => setTimeout(() => reply.send(200, 'OK'), 20_000));
  // The session server confirms the sign-out after 20 s and the web services get the logout late
  // as well, while the next user signs in at most half a second after the logout. His login thus
  // overlaps with the end of the old session.
  company.delayRequests(30, ({ headers }) => headers['soapaction'] === 'logout');
  root.connectManager.logout();
  await seconds(delay);
  root.connectManager.login('bo', 'pw', false, undefined, PRIVATE);
  await seconds(60);
  expect(news()).toEqual(['Disconnect LOGOUT logout', 'ServersInfosLoaded', 'ConnectSuccess bo again']);
  expect(company.session.pipe).not.toBe(first);
  // Covers the delayed answers by far. None of them may cause an event or cost 'bo' his session,
  // which must be the only one left.
  await seconds(600);
  expect([news(), company.web.sessions]).toEqual([[], [expect.stringContaining('bo')]]);
});

test('whoever signs on while another user is being signed in gets no pipe of his', async () => {
  const signIn = company.session.answerOf('signin');
  // The original answer is fetched first and called 5 s later, so the sign-in of 'al' is still
  // open when 'bo' signs on.
  company.session.answer('signin', (...command) => setTimeout(() => signIn(...command), 5000));
  await logIn();
  // The old session's end takes its time.
  silenceWebServices();
  root.connectManager.loginWithSessionID('BO@REALM', company.web.openSession('bo'), undefined, PRIVATE);
  // 8 s exceed the 5 s of delay, so the answer for 'al' has come. It must not open a pipe, and
  // 'bo' must not have sent a sign-in of his own yet, because the old session hasn't ended.
  await seconds(8);
  expect([company.session.count('signin'), company.session.pipe]).toEqual([1, undefined]);
});

// The delays, from 2 ms to 1 s, let the logout hit different stages of the login.
test.each([0.002, 0.01, 0.05, 1])('a logout %s s into a login ends signed out', async (delay) => {
  root.connectManager.login('al', 'pw', false, undefined, PRIVATE);
  await seconds(delay);
  root.connectManager.logout();
  await seconds(600);
  // How far the login got depends on the delay, so its two possible lines are filtered out. What
  // remains must be exactly one Disconnect.
  expect(news().filter((line) => !/^(ServersInfosLoaded|ConnectSuccess al)$/.test(line))).toEqual([
    expect.stringMatching(/^Disconnect LOGOUT/),
  ]);
  expect([root.connectManager.isLoggedInQad, company.web.sessions]).toEqual([false, []]);
});

test('whoever logs out after the server has ended his session is not signed in again', async () => {
  await logIn();
  company.session.push('EndSession', 'kicked');
  await seconds(1);
  root.connectManager.logout();
  await seconds(600);
  // The count of 1 is the original sign-in. A second one would mean that the recovery from the
  // kick went on after the logout.
  expect([root.connectManager.isLoggedInQad, company.session.count('signin')]).toEqual([false, 1]);
});

test('a single sign-on uses the session it is given, and knows its user the next time', async () => {
  const names = vi.spyOn(root.participantManager, 'setStorageTableNameOfNonFavourites');
  // The second round shows that the user is recognised from his session again, and not only the
  // first time after the start.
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
  // One call for each round, with the lower-case name although the login was given 'AL@REALM'.
  expect(names.mock.calls).toEqual([
    [PRIVATE, 'al'],
    [PRIVATE, 'al'],
  ]);
});

test.each(['unreachable', 'swallowing'] as const)('a remote worker comes through the gate: %s', async (way) => {
  // `way` names one of two sets of addresses in the company, so the same login is tried against
  // both kinds of failure of the internal address.
  company[way].add(PRIVATE);
  root.connectManager.login('al', 'pw', false, { ...GATE }, PRIVATE);
  await seconds(12);
  expect(news().at(-1)).toBe('ConnectSuccess al');
  expect(root.connectManager.isRemoteWorker()).toBe(true);
  expect(host.log.join()).not.toContain(GATE.password);
  // The next user comes through the gate, too, without naming the company's server.
  root.connectManager.logout();
  await seconds(5);
  // No server is named this time. The sign-in can only succeed if the one from the login before is
  // still known.
  root.connectManager.login('bo', 'pw', false, { ...GATE });
  await seconds(12);
  expect(news().at(-1)).toBe('ConnectSuccess bo again');
});

test('whoever leaves the company is back 41 seconds after the next keep-alive, though its address swallows all', async () => {
  root.connectManager.login('al', 'pw', false, { ...GATE }, PRIVATE);
  await seconds(3);
  news();
  // He comes back, and leaves again while both former sessions' logouts are still on their way.
  for (const away of [PRIVATE, PUBLIC, PRIVATE]) {
    company.swallowing.clear();
    company.swallowing.add(away);
    // Called directly so that the 41 s are counted from a known moment and not from whenever the
    // next regular keep-alive would come.
    (root.getProtectedObject('zukProtocol') as CZUKProtocol).doKeepAliveZUK();
    await seconds(41);
    expect(news()).toEqual([
      'Disconnect QAD_BREAKDOWN eventPipe_Manualy_Stopped',
      'ServersInfosLoaded',
      'ConnectSuccess al again',
    ]);
    // Cut off from the internal address he must come through the gate; cut off from the public one
    // he must not.
    expect(root.connectManager.isRemoteWorker()).toBe(away === PRIVATE);
    await seconds(100);
  }
});

const logInWithGate = () => root.connectManager.login('al', 'pw', false, { ...GATE }, PRIVATE);

test('whoever gives a sign-in from home up is in as quickly the next time', async () => {
  company.swallowing.add(PRIVATE);
  // Two attempts are given up after 8 s. The third has 12 s, the same limit as for a first sign-in
  // through the gate, so the two that were broken off mustn't slow it down.
  for (const patience of [8, 8, 12]) {
    logInWithGate();
    await seconds(patience);
    if (patience === 8) root.connectManager.logout();
  }
  expect(news().at(-1)).toBe('ConnectSuccess al');
});

test.each([20, 130, 6757])(
  'whoever leaves the company through a dead zone of %s s is back 47 s after it',
  async (duration) => {
    logInWithGate();
    await seconds(30);
    for (const address of [PRIVATE, PUBLIC]) company.swallowing.add(address);
    await seconds(duration);
    // Only the public address comes back, so he is outside now and `isRemoteWorker` has to be
    // true. The check that follows marks the start of the 47 s, as if the phone had noticed the
    // network.
    company.swallowing.delete(PUBLIC);
    root.connectManager.checkNetworkConnection();
    await seconds(47);
    expect([news().at(-1), root.connectManager.isRemoteWorker()]).toEqual(['ConnectSuccess al again', true]);
  },
);

test.each([5, 322, 850, 1200, 1500])(
  'whoever comes out of a dead zone of %s s in the company is not signed in anew, though keep-alives have got lost there',
  async (duration) => {
    logInWithGate();
    await seconds(30);
    for (const address of [PRIVATE, PUBLIC]) company.swallowing.add(address);
    // Sent when both addresses already swallow everything, so this keep-alive is sure to get lost.
    // That alone mustn't be taken as a lost session.
    (root.getProtectedObject('zukProtocol') as CZUKProtocol).doKeepAliveZUK();
    await seconds(duration);
    company.swallowing.clear();
    // What was told inside the dead zone, such as the broken pipe, is dropped. Only the way back
    // counts.
    news();
    await seconds(300);
    // A gap of 5 s goes unnoticed. After the longer ones there is a single reconnection with
    // 'kept', which means that the session survived and wasn't replaced.
    expect(news()).toEqual(duration > 5 ? ['ConnectSuccess al again kept'] : []);
  },
);

test('an address whose web services stay silent is left for the other one, though it answers pings', async () => {
  logInWithGate();
  await seconds(30);
  const answerAgain = silenceWebServices();
  // `silenceWebServices` holds back only one path, so everything else still answers. The 480 s
  // must be enough to see that the web services are the trouble and to leave the address.
  await seconds(480);
  answerAgain();
  expect(news()).toContain('Disconnect QAD_BREAKDOWN eventPipe_Manualy_Stopped');
});

test.each([100, 104, 120, 180])(
  'whoever is back in the company after %s minutes without a network is connected within 40 s when his phone tells of it',
  async (minutes) => {
    logInWithGate();
    await seconds(30);
    for (const address of [PRIVATE, PUBLIC]) company.swallowing.add(address);
    await seconds(minutes * 60);
    // Makes sure that the phone is still trying after all that time. If it had given up, the 40 s
    // below would test something else.
    expect(root.connectManager.zukConnectionState).toBe('reconnecting');
    company.swallowing.clear();
    root.connectManager.checkNetworkConnection();
    await seconds(40);
    // A string given to `toMatch` only has to occur in the line, so a following 'kept' is fine.
    expect(news().at(-1)).toMatch('ConnectSuccess al again');
  },
);

test('a phone whose network swallows everything asks the web services once a minute at most', async () => {
  logInWithGate();
  await seconds(30);
  for (const address of [PRIVATE, PUBLIC]) company.swallowing.add(address);
  const handle = vi.spyOn(company, 'handle');
  // `splice(0)` empties the record of the spy, so each call counts just the requests since the one
  // before. The spy still passes them on.
  const asked = () => handle.mock.calls.splice(0).filter(([{ path }]) => path.startsWith('/api/')).length;
  await seconds(3600);
  // The first hour may have more, as the attempts at its start follow each other faster. After
  // that, fewer than 60 an hour is less than one a minute.
  expect(asked()).toBeLessThan(80);
  for (const _ of [1, 2, 3]) {
    await seconds(3600);
    expect(asked()).toBeLessThan(60);
  }
});

test('a server that has stood still for three minutes soon serves its users again', async () => {
  const phones = [root];
  for (let index = 1; index < 10; index++) {
    const login = `user${index}`;
    company.people.hire(login);
    // Each further phone gets a network of its own, but shares the company with the first, so that
    // they compete for the same server.
    const phone = await startMiddleware({ company, network: company.network(), login });
    acceptServers(phone.root);
    phones.push(phone.root);
  }
  for (const [index, { connectManager }] of phones.entries()) {
    // Index 0 is the phone from `start`, whose user is 'al'. The others use the names hired above.
    // One login starts every 12 s, which takes two minutes for all ten.
    connectManager.login(index ? `user${index}` : 'al', 'pw', false, { ...GATE }, PRIVATE);
    await seconds(12);
  }
  company.limit(0);
  await seconds(180);
  company.limit(1);
  await seconds(90);
  const answered = vi.fn();
  for (const phone of phones) {
    // The arrow function passes on only the error, so each success is recorded as `[undefined]`
    // whatever else the callback is given.
    (phone.getProtectedObject('zukProtocol') as CZUKProtocol).doKeepAliveZUK((error) => answered(error));
  }
  await seconds(20);
  // Ten entries of `[undefined]` mean that each phone got exactly one answer and that none of them
  // was an error.
  expect(answered.mock.calls).toEqual(phones.map(() => [undefined]));
  // Nobody may have fled to the gate because of a server that was merely slow.
  expect(phones.some(({ connectManager }) => connectManager.isRemoteWorker())).toBe(false);
});

test('the first tap after an hour in the pocket succeeds', async () => {
  await logIn();
  news();
  // A phone that sleeps stops the page's timers.
  vi.setSystemTime(Date.now() + 3_600_000);
  const zukProtocol = root.getProtectedObject('zukProtocol') as CZUKProtocol;
  const answered = vi.fn();
  zukProtocol.getTelephonicState(answered);
  await seconds(1);
  // The nested brackets stand for one call with one argument, an empty list. So the tap was
  // answered once and successfully, although the phone had to connect anew on the way.
  expect([answered.mock.calls, news()]).toEqual([[[[]]], ['ConnectSuccess al again']]);
});

test.each([
  ['web services', 'zukOnly', 'ConnectSuccess', 'enableQadConnectionMode'],
  ['session server', 'qadOnly', 'ConnectSuccess al', 'enableZukConnectionMode'],
] as const)('the %s alone connect a user, and the other channel can join', async (_name, only, success, enable) => {
  await start(`&${only}=1`);
  await logIn();
  await seconds(20);
  // With the web services alone the success carries no user name, since `useridQad` isn't set.
  expect(news()).toEqual(['ServersInfosLoaded', success]);
  expect([company.web.sessions.length, company.session.count('signin')]).toEqual(only === 'zukOnly' ? [1, 0] : [0, 1]);
  root.connectManager[enable]();
  // With the web services alone, this forces them to get a new session while the other channel
  // joins. With the session server alone there is none to lose yet.
  company.web.loseSessions();
  await seconds(300);
  expect(news().at(-1)).toBe('ConnectSuccess al again');
  // A second fresh start checks that a logout with a single channel ends as 'logout' and doesn't
  // wait for the unused one until a timeout.
  await start(`&${only}=1`);
  await logIn();
  root.connectManager.logout();
  await seconds(60);
  expect(news().at(-1)).toBe('Disconnect LOGOUT logout');
});

test('a password that the session server repeats stays out of the log', async () => {
  await start('&qadOnly=1');
  company.people.hire('al', { password: 'Tulip7' });
  await logIn('al', 'Tulip7');
  // The server's message itself contains the password, so hiding it in the phone's own commands
  // isn't enough. The log must show the message with the password replaced.
  company.session.push('LoginFailed', 'Tulip7 is old', 3);
  await seconds(1);
  expect(news().at(-1)).toBe('ConnectError QAD 3');
  expect(host.log.join()).toContain('XXXXXX is old');
  expect(host.log.join()).not.toContain('Tulip7');
});

test('each channel can be switched off and on again, but brings nobody back who has logged out', async () => {
  const { connectManager } = root;
  await logIn();
  news();
  connectManager.disableQadConnectionMode();
  // No time passes between the call and this look, so both events have to be told at once.
  expect(news()).toEqual(['Disconnect QAD_BREAKDOWN eventPipe_Manualy_Stopped', 'Disconnect QAD_STOP stop']);
  connectManager.enableQadConnectionMode();
  await seconds(10);
  expect(news()).toEqual(['ConnectSuccess al again kept']);
  connectManager.setConnectionMode({ qad: true });
  await seconds(10);
  // `toEqual` ignores keys that are undefined, so this only rules out a `zuk` that has a value.
  expect([news(), connectManager.getConnectionMode()]).toEqual([['Disconnect LOGOUT logout'], { qad: true }]);
  connectManager.enableZukConnectionMode();
  await seconds(10);
  expect(news()).toEqual(['ConnectSuccess al again']);
  connectManager.logout();
  await seconds(10);
  // From here on nobody is signed in. The three calls that follow would each bring a user back if
  // he were still remembered as wanting to be in, and the unchanged count shows that none does.
  const count = company.session.count('signin');
  connectManager.enableKeepAlive();
  connectManager.disableQadConnectionMode();
  connectManager.enableQadConnectionMode();
  await seconds(600);
  expect([news(), company.session.count('signin')]).toEqual([
    ['Disconnect LOGOUT logout', 'Disconnect QAD_STOP stop'],
    count,
  ]);
});

test('a guest joins a conference on the session server alone, and never as a former user', async () => {
  await logIn();
  news();
  // The web services stay silent until the guest is in, which proves that he doesn't depend on
  // them.
  const answerAgain = silenceWebServices();
  const join = (accessCode: string) =>
    root.connectManager.joinConfUsingAccessCode('Guest', { accessCode, phone: '5001', webPassword: 'geheim' });
  // A wrong code. The former user is signed out nevertheless, and the guest gets the refusal.
  join('900000');
  await seconds(5);
  expect(news()).toEqual(['Disconnect LOGOUT logout', 'ConnectError QAD 4009']);
  join(company.accessCode);
  await seconds(200);
  expect(news()).toEqual(['ConnectSuccess Guest again']);
  answerAgain();
  // The last one is the join with the right code, as the attempt with the wrong one came before
  // it.
  const joined = company.session.commands.filter(({ action }) => action === 'conference1').at(-1);
  expect(joined?.fields).toMatchObject({ username: 'Guest', dial: '1', phone: '5001', web_password: 'geheim' });
  expect(host.log.join()).not.toMatch(new RegExp(`geheim|900000|${company.accessCode}`));

  // The guest is let in again after a break, but no event pipe opens.
  company.session.answer('open_server_interface', (_command, reply) => reply.send(500));
  company.session.pipe?.cut();
  await seconds(600);
  expect(news()).toEqual(['Disconnect QAD_BREAKDOWN attempting_reconnect', 'ConnectError QAD']);
  const users = company.session.commands
    .filter(({ action }) => action === 'signin')
    .map(({ fields }) => fields['userid']);
  // The first entry is the former user's own sign-in, which has no `userid` field. The other two
  // are the guest's, before and after the break. A further undefined would mean that the former
  // user had been tried again.
  expect(users).toEqual([undefined, 'Guest', 'Guest']);
});

/**
 * Opens a new session in the company at every call, since a single sign-on needs one that exists.
 */
const signOn = () =>
  root.connectManager.loginWithSessionID('al@REALM', company.web.openSession('al'), undefined, PRIVATE);

// `login` is a constant declared further down. The rows may use it only because they call it
// inside functions, which run once the whole file has been loaded.
test.each([
  ['by password', () => login('al'), () => {}, { zuk: true, qad: true }],
  ['by single sign-on', signOn, () => {}, { zuk: true, qad: true }],
  [
    'where the host has switched the web services off itself',
    () => login('al'),
    () => root.connectManager.setConnectionMode({ zuk: false, qad: true }),
    { zuk: false, qad: true },
  ],
])('whoever logs in after two guests has the channels from before them, %s', async (_how, enter, setMode, mode) => {
  await logIn();
  // Two guests in a row, because the second joins when the channels are already set for a guest.
  // That setting mustn't be taken for the one to go back to.
  for (const name of ['One', 'Two']) {
    root.connectManager.joinConfUsingAccessCode(name, { accessCode: company.accessCode });
    await seconds(5);
  }
  // In the third row the host sets the mode itself after the guests have been there, and this
  // choice must win over the remembered one.
  setMode();
  enter();
  await seconds(5);
  expect([news().at(-1), root.connectManager.getConnectionMode()]).toEqual(['ConnectSuccess al again', mode]);
});

test('network changes within six seconds give one check of each channel, and none during a relogin', async () => {
  const { connectManager } = root;
  // Totals since the start, one for each channel: renewals of the web-service session and tests of
  // the session server. They have to be compared with an earlier count.
  const checks = () => [
    company.requests.filter(({ body }) => body.includes('restartSessionTimerRequest')).length,
    company.session.count('prepare_for_relogin'),
  ];
  // Before a login there is nothing to check, and this call mustn't lead to a check later either.
  connectManager.checkNetworkConnection();
  await logIn();
  const [before = 0] = checks();
  for (const _ of [1, 2, 3]) {
    connectManager.checkNetworkConnection();
    await seconds(1);
  }
  // Three changes within 3 s have caused nothing so far. A minute later there is exactly one check
  // of each channel, so the changes were gathered.
  expect(checks()).toEqual([before, 0]);
  news();
  await seconds(60);
  expect([checks(), news()]).toEqual([[before + 1, 1], []]);
  // Holds the new login at the point where the servers are found, so that the next check falls
  // into the middle of it. The state below confirms that it does.
  hesitate();
  connectManager.getServers(PRIVATE, undefined, true);
  await seconds(1);
  connectManager.checkNetworkConnection();
  await seconds(10);
  expect([connectManager.zukConnectionState, checks()]).toEqual(['locatorsreceivedreconnecting', [before + 1, 1]]);
});

/** Lets the session server refuse everybody, until the returned step is called. */
function refuseSignIns(...reason: [] | [string, string]) {
  const { session } = company;
  // The current `identify` is remembered for each call. If two refusals are nested, the step
  // returned by the outer call still restores the genuine one, because it was saved first. Without
  // a reason `identify` yields an empty list, which stands for a refusal that doesn't explain
  // itself.
  const { identify } = session;
  session.identify = () => reason;
  return () => Object.assign(session, { identify });
}

test('a first sign-in that is refused is told once, and repeated with the next web-service session only', async () => {
  const accept = refuseSignIns('operator', 'user_unknown');
  await logIn();
  company.session.pipe?.end();
  await seconds(2000);
  // A user who has never been in isn't tried again by himself, not even after his pipe has ended:
  // one error and one sign-in in more than half an hour.
  expect([news(), company.session.count('signin')]).toEqual([['ServersInfosLoaded', 'ConnectError QAD'], 1]);
  accept();
  // A new web-service session is the occasion for a second try. The success comes without 'again',
  // as this is his first.
  company.web.loseSessions();
  await seconds(300);
  expect(news().at(-1)).toBe('ConnectSuccess al');
});

test.each([
  ['', () => {}, ['ConnectSuccess al again kept']],
  [
    ', also with a new web-service session',
    () => company.web.loseSessions(),
    ['Disconnect ZUK_BREAKDOWN ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER', 'ConnectSuccess al again'],
  ],
  [
    ', also after a new search for the servers',
    () => root.connectManager.getServers(PRIVATE, undefined, true),
    ['Disconnect LOGOUT logout', 'ServersInfosLoaded', 'ConnectSuccess al again'],
  ],
  [', also when the server gives no reason any more', () => refuseSignIns(), ['ConnectSuccess al again kept']],
  [
    ', also by a server that ends the sessions of those whom it refuses',
    () => {
      // Answers as before, but then ends the session whenever the command carries no `login`, that
      // is, whenever the user was refused.
      const open = company.session.answerOf('open_server_interface');
      company.session.answer('open_server_interface', (command, reply) => {
        open(command, reply);
        if (!command.login) company.session.push('EndSession', 'refused');
      });
    },
    ['Disconnect LOGOUT refused', 'ConnectSuccess al again'],
  ],
])('whoever was in is told once that he is refused, and tried until he is in again%s', async (_name, step, told) => {
  await logIn();
  const accept = refuseSignIns('buddies', 'not_available');
  company.session.pipe?.cut();
  await seconds(60);
  // Drops everything up to and including the first refusal, so that `told` holds only what comes
  // after it. If no refusal had been told, `indexOf` would give -1, nothing would be removed and
  // the final comparison would fail.
  heard.splice(0, heard.indexOf('ConnectError QAD') + 1);
  const before = company.session.commands.length;
  step();
  await seconds(3600);
  const signIns = company.session.commands.slice(before).filter(({ action }) => action === 'signin');
  // Between 70 and 119 sign-ins in an hour, which means a pause of 30 to 52 s on average.
  expect(signIns.length).toBeGreaterThan(3600 / 52);
  expect(signIns.length).toBeLessThan(3600 / 30);
  // The repeated sign-ins use the cookie of the web-service session. None of them sends the
  // password again.
  expect(signIns.every(({ fields }) => fields['external_auth_cookie'] && !fields['password'])).toBe(true);
  // Nor does the host hear that a sign-in begins whose end it isn't told.
  expect(heard).not.toContain('initApplication LOGIN_IN_PROGRESS');
  accept();
  await seconds(60);
  expect(news()).toEqual(told);
});

test('while the web services are away a session that they have lost is tried ever more seldom, and a new one at once', async () => {
  await logIn();
  company.web.loseSessions();
  // With both paths cut no new session can be had, so the sign-ins go on with the one that is
  // lost.
  const ends = ['/api/services', '/api/rest'].map((path) => company.route(path, (_request, reply) => reply.cut()));
  const signIn = company.session.answerOf('signin');
  const times: number[] = [];
  company.session.answer('signin', (...command) => {
    times.push(Date.now() / 1000);
    signIn(...command);
  });
  company.session.pipe?.cut();
  await seconds(600);
  // Pauses between neighbouring sign-ins in whole seconds. Sign-ins at 0, 4, 12 and 28 s would
  // give 4, 8 and 16, the doubling expected below.
  const pauses = times.slice(1).map((time, index) => Math.round(time - (times[index] as number)));
  expect(pauses.slice(0, 3)).toEqual([4, 8, 16]);
  // After the doubling the pauses stay between 30 and 51 s, so they neither grow without end nor
  // fall back to short ones.
  expect(Math.min(...pauses.slice(3))).toBeGreaterThan(29);
  expect(Math.max(...pauses)).toBeLessThan(52);
  for (const end of ends) end();
  // Shorter than even the shortest of the long pauses, so the new session has to bring the next
  // sign-in forward.
  await seconds(25);
  expect(news().at(-1)).toMatch('ConnectSuccess al again');
});

test.each([
  [
    'the session server refuses each session, and the web services know none',
    () => {
      // Both sides blame the session here: the web services don't know it when asked for a
      // renewal, and the session server finds no login in it. The danger is a loop in which each
      // new session is thrown away at once.
      const refusal = new Refusal('ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER');
      company.web.soap('ZukApiFramework', 'restartSessionTimer', () => refusal);
      return refuseSignIns('login', 'no_login_cookie');
    },
  ],
  ['there is no REST session', () => company.route('/api/rest', (_request, reply) => reply.cut())],
])('a phone asks ever more seldom while %s', async (_what, fail) => {
  await logIn();
  const end = fail();
  company.web.loseSessions();
  company.session.pipe?.cut();
  // Emptied so that the limit below applies only to the 600 s of trouble.
  company.requests.length = 0;
  await seconds(600);
  expect(company.requests.length).toBeLessThan(400);
  end();
  company.web.soap('ZukApiFramework', 'restartSessionTimer');
  await seconds(60);
  expect(news().at(-1)).toBe('ConnectSuccess al again');
});

test.each([
  ['whoever has logged out', () => root.connectManager.logout()],
  ['a guest', () => root.connectManager.joinConfUsingAccessCode('Guest', { accessCode: company.accessCode })],
])('%s is not signed in again after a refusal', async (_name, step) => {
  await logIn();
  const refuse = () => company.session.push('LoginFailed', 'buddies', 'not_available');
  // The first refusal starts the series of retries for the user who was in. The step then ends his
  // time, and the second refusal must not start that series again.
  refuse();
  await seconds(1);
  step();
  await seconds(5);
  refuse();
  const count = company.session.count('signin');
  await seconds(600);
  expect(company.session.count('signin')).toBe(count);
});

test.each([
  ['', undefined],
  [', beside its gate too', GATE],
])('a server that refuses each keep-alive gets a new login at once, then now and then%s', async (_where, gate) => {
  root.connectManager.login('al', 'pw', false, gate && { ...gate }, PRIVATE);
  await seconds(3);
  news();
  // One code speaks of the service in general, the other of an unknown session. Both must lead to
  // the same careful behaviour, the second time also after a recovery.
  for (const code of ['ERROR_SERVICE', 'ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER']) {
    company.web.soap('ZukApiFramework', 'restartSessionTimer', () => new Refusal(code));
    company.session.pipe?.cut();
    company.requests.length = 0;
    const logins = () => company.requests.filter(({ headers }) => headers['soapaction'] === 'login').length;
    await seconds(10);
    expect(logins()).toBe(1);
    await seconds(590);
    // `logins` doesn't empty the list, so this is the total for the whole 600 s: 21 to 29 logins,
    // or about one every 20 to 29 s.
    expect(logins()).toBeGreaterThan(20);
    expect(logins()).toBeLessThan(30);
    company.web.soap('ZukApiFramework', 'restartSessionTimer');
    await seconds(30);
    expect(news()).toEqual(['Disconnect QAD_BREAKDOWN attempting_reconnect', 'ConnectSuccess al again']);
  }
});

test('a service that knows no session gets one new login, and a session that is lost for all is still replaced', async () => {
  await logIn();
  // Unlike a plain filter, `splice(0)` empties the list, so each call counts the logins since the
  // last one. The bare call below discards the login of the start.
  const logins = () => company.requests.splice(0).filter(({ headers }) => headers['soapaction'] === 'login').length;
  logins();
  // Only this one operation claims not to know the session, while the others accept it. A new
  // login can't help, so there must be one and no more in 600 s.
  company.web.soap('ZukUserProfile', 'getRights', () => new Refusal('ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER'));
  company.session.pipe?.cut();
  await seconds(600);
  expect(logins()).toBe(1);
  news();
  company.web.loseSessions();
  // Any call will do to discover the lost session. The earlier login for `getRights` mustn't keep
  // this justified one from happening.
  (root.getProtectedObject('zukProtocol') as CZUKProtocol).getTelephonicState(() => {});
  await seconds(10);
  expect(logins()).toBe(1);
  expect(news()).toEqual([
    'Disconnect ZUK_BREAKDOWN ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER',
    'ConnectSuccess al again',
  ]);
});

test('a refusal without a reason is tried forty times more', async () => {
  await logIn();
  refuseSignIns();
  news();
  company.session.push('LoginFailed');
  await seconds(1);
  expect(root.connectManager.isQadConnected()).toBe(false);
  await seconds(4000);
  const told = news();
  // The forty retries each end with the same Disconnect. Then a final error and a logout are told,
  // and the series is over.
  expect(told.filter((event) => event === 'Disconnect QAD QAD_CAN_NOT_SIGIN')).toHaveLength(40);
  expect(told.slice(-2)).toEqual(['ConnectError QAD QAD_CAN_NOT_SIGIN', 'Disconnect LOGOUT logout']);
});

test('conferencing settings that could not be read are asked for again at the next connection', async () => {
  const answer = company.session.answerOf('bix');
  company.session.answer('bix', (_command, reply) => reply.send(500));
  await logIn();
  company.session.push('SetUserPreferences', 'screen_name=Al');
  await seconds(1);
  // Returns how many questions for 'global' settings were sent since the last call, together with
  // the time zones known so far. `systemParameters` is declared below it, which works because the
  // first call comes later.
  const asked = () => {
    const questions = company.session.commands.splice(0).map(({ fields }) => fields['settings']);
    return [questions.filter((settings) => settings?.startsWith('global')).length, systemParameters.timezones];
  };
  const { systemParameters } = root.systemManager;
  expect(asked()).not.toEqual([0, undefined]);
  company.session.answer('bix', answer);
  // New preferences alone mustn't lead to a new question, even though the server could answer
  // again by now.
  company.session.push('SetSystemPreferences', 'max_im_length=3000');
  await seconds(1);
  expect(asked()).toEqual([0, undefined]);
  // The first reconnection asks once and gets the settings. The second finds them there and
  // doesn't ask.
  for (const count of [1, 0]) {
    company.session.pipe?.cut();
    await seconds(60);
    expect(asked()).toEqual([count, ['Europe/Paris']]);
    expect(systemParameters.meetingPassword?.web).toMatchObject({ isRequired: true, rules: { minLength: 6 } });
  }
});

test('a new search for the servers takes the place of a slow REST session', async () => {
  await logIn();
  news();
  const hello = company.route('/UnifiedLogin/hello', (_request, reply) => {
    const cookie = `rest=${company.web.sessions.at(-1)}; Path=/`;
    // The cookie belongs to the session that is current when the request comes, but arrives 6 s
    // later. The second search starts after 2 s, so it overtakes the first REST session.
    setTimeout(() => reply.send(200, '<p>Hello</p>', { 'Set-Cookie': cookie }), 6000);
  });
  for (const _ of [1, 2]) {
    root.connectManager.getServers(PRIVATE, undefined, true);
    await seconds(2);
  }
  await seconds(60);
  hello();
  expect(news().slice(-2)).toEqual(['ServersInfosLoaded', 'ConnectSuccess al again']);
});

test('a pipe that breaks before the success is told delays it, and everything loads then', async () => {
  const signIn = company.session.answerOf('signin');
  company.session.answer('signin', (command, reply) => {
    signIn(command, reply);
    // Puts the normal answer back at once, so that only the first sign-in arranges the trouble
    // that follows.
    company.session.answer('signin', signIn);
    const slow = company.route('/api/services/ZukApiFramework', (_request, answer) => {
      slow();
      setTimeout(() => answer.send(200, '<answer><resultCode>SUCCESS</resultCode></answer>'), 2000);
    });
    // The pipe breaks after 1 s, while the next web-service request is held back for 2 s. The
    // break therefore falls between the sign-in and the success. That success must come without
    // 'kept', because nothing has been loaded before.
    setTimeout(() => company.session.pipe?.cut(), 1000);
  });
  await logIn();
  await seconds(60);
  expect(news()).toEqual(['ServersInfosLoaded', 'Disconnect QAD_BREAKDOWN attempting_reconnect', 'ConnectSuccess al']);
});

test.each([
  ['out', 'QAD_BREAKDOWN', () => root.connectManager.logout(), 'Disconnect LOGOUT logout'],
  ['in', 'LOGOUT', () => root.connectManager.login('al', 'pw', false, undefined, PRIVATE), 'ConnectSuccess al again'],
])('the host may log %s as soon as it hears of %s', async (_name, cause, react, last) => {
  await logIn();
  const { connectManager } = root;
  // `react` may itself cause another Disconnect with the same cause. The flag is cleared before
  // the call, so the host reacts just once even if that event arrives while `react` is still
  // running.
  let isFirst = true;
  connectManager.subscribe(undefined, 'onConnectionMgr_Disconnect', (event) => {
    if (isFirst && event.cause === cause) {
      isFirst = false;
      react();
    }
    return true;
  });
  connectManager.getServers(PRIVATE, undefined, true);
  await seconds(600);
  expect(news().at(-1)).toBe(last);
});

const login = (user: string) => root.connectManager.login(user, 'pw', false, undefined, PRIVATE);

// Each row starts with 'al' signed in, runs its steps and names the line that must be the last one
// ten minutes later. The steps contradict each other on purpose, and the later wish has to win.
test.each<[name: string, last: string, steps: (connectManager: typeof root.connectManager) => unknown]>([
  [
    'a login whose first event makes the host log out again',
    'Disconnect LOGOUT logout',
    (connectManager) => {
      connectManager.logout();
      const id = connectManager.subscribe(undefined, 'onConnectionMgr_Disconnect', () => {
        // Unsubscribing comes first, or the Disconnect of the logout below could call this handler
        // again.
        connectManager.unsubscribe('onConnectionMgr_Disconnect', id);
        connectManager.logout();
        return true;
      });
      login('bo');
    },
  ],
  [
    'a logout before the user has accepted the certificates',
    'Disconnect LOGOUT logout',
    async (connectManager) => {
      connectManager.logout();
      login('bo');
      await seconds(0.1);
      connectManager.logout();
      // The consent arrives after the logout and must not revive the login of 'bo'.
      connectManager.login_After_GetServers();
    },
  ],
  [
    'a guest who joins while another user logs in',
    'ConnectSuccess Guest again',
    (connectManager) => {
      connectManager.logout();
      login('bo');
      connectManager.joinConfUsingAccessCode('Guest', { accessCode: company.accessCode });
    },
  ],
  [
    'a user who logs in where only the session server is in use',
    'ConnectSuccess bo again',
    (connectManager) => {
      connectManager.disableZukConnectionMode();
      connectManager.logout();
      connectManager.loginWithSessionID('bo@REALM', company.web.openSession('bo'), undefined, PRIVATE);
    },
  ],
  [
    "a guest's conference, once somebody else is logging in",
    'ServersInfosLoaded',
    async (connectManager) => {
      connectManager.joinConfUsingAccessCode('Guest', { accessCode: company.accessCode });
      await seconds(5);
      // Keeps the login of 'bo' waiting once the servers are found. The keep-alive that is
      // switched on next mustn't use that gap to bring the guest back, so 'ServersInfosLoaded'
      // stays the last word.
      hesitate();
      login('bo');
      connectManager.enableKeepAlive();
    },
  ],
  [
    'a session that the server has ended, once somebody else signs on',
    'ConnectSuccess bo again',
    async (connectManager) => {
      // The web services answer the logout, but go on with the old session.
      company.web.soap('ZukApiFramework', 'logout');
      company.session.push('EndSession', 'kicked');
      await seconds(1);
      hesitate();
      connectManager.loginWithSessionID('bo@REALM', company.web.openSession('bo'), undefined, PRIVATE);
      await seconds(60);
      // The consent comes a minute later. Until then the old session, which the web services still
      // accept, must not be taken up again.
      connectManager.loginWithSessionID_After_GetServers();
    },
  ],
  [
    'a session that was lost while the keep-alive was off',
    'ConnectSuccess al again kept',
    async (connectManager) => {
      connectManager.disableKeepAlive();
      company.web.loseSessions();
      // Meets the lost session while no keep-alive is running. The repair may wait until the
      // keep-alive is switched on again.
      (root.getProtectedObject('zukProtocol') as CZUKProtocol).refreshDevicesState();
      await seconds(60);
      connectManager.enableKeepAlive();
    },
  ],
  [
    'a sign-in that is refused after the web services have got a new session',
    'ConnectSuccess al again kept',
    async () => {
      company.web.loseSessions();
      await seconds(200);
      company.session.push('LoginFailed', 'login', 'no_login_cookie');
    },
  ],
  [
    'web services that are switched off and on at once',
    'ConnectSuccess al again',
    (connectManager) => {
      connectManager.disableZukConnectionMode();
      connectManager.enableZukConnectionMode();
    },
  ],
])('the last word counts: %s', async (_name, last, steps) => {
  await logIn();
  await steps(root.connectManager);
  await seconds(600);
  expect([news().at(-1), root.connectManager.isQadConnected()]).toEqual([last, last.startsWith('ConnectSuccess')]);
  // Once the last word is spoken there must be calm as well: fewer than 50 requests in the next
  // ten minutes show that no hidden retry goes on.
  const count = company.requests.length;
  await seconds(600);
  expect(company.requests.length - count).toBeLessThan(50);
});

test("a guest's pipe never brings the session of an earlier single sign-on", async () => {
  root.connectManager.loginWithSessionID('AL@REALM', company.web.openSession('al'), undefined, PRIVATE);
  await seconds(5);
  root.connectManager.logout();
  await seconds(5);
  const setAuthToken = vi.spyOn(root.server as NonNullable<typeof root.server>, 'setAuthToken');
  root.connectManager.joinConfUsingAccessCode('Guest', { accessCode: company.accessCode });
  await seconds(5);
  // 'null' takes the place of a session id, so the id of the earlier sign-on isn't passed on with
  // the guest's pipe.
  expect(setAuthToken).toHaveBeenLastCalledWith('KVUCSSO=null');
});

test.each([
  ['', undefined, () => {}],
  [', as the server says in other words', OTHER_WORDS, () => {}],
  [
    ', as the server says so after a new search',
    OTHER_WORDS,
    () => root.connectManager.getServers(PRIVATE, undefined, true),
  ],
])('a single sign-on ends with its session, and the user is told%s', async (_how, refusal, step) => {
  // The `??` keeps the company's own refusal for the row that has none of its own.
  company.web.unknownSession = refusal ?? company.web.unknownSession;
  root.connectManager.loginWithSessionID('al@REALM', company.web.openSession('al'), undefined, PRIVATE);
  await seconds(5);
  company.web.loseSessions();
  step();
  await seconds(300);
  expect(news().slice(-2)).toEqual(['Disconnect LOGOUT logout', 'ConnectError ZUK ERROR_AUTHENTICATION_FAILED']);
  // Without a password the phone can't get a new session, so after the error there must be no
  // request at all, however long one waits.
  const count = company.requests.length;
  await seconds(6000);
  expect(company.requests).toHaveLength(count);
});

test.each([
  ['', () => {}],
  [' after a new search', () => root.connectManager.getServers(PRIVATE, undefined, true)],
])('whose password has expired when his session is lost is told so%s', async (_when, step) => {
  await logIn();
  const logins = vi.fn((reply: Reply) => {
    const id = company.web.openSession('al');
    // The answer counts as a success and even brings a session, but demands a new password. The
    // client must treat it as a failed sign-in.
    reply.send(200, `<a><resultCode>SUCCESS_PWD_TO_CHANGE</resultCode><fwSessionId>${id}</fwSessionId></a>`);
  });
  // Taken before the spy replaces the method, as the replacement would otherwise call itself
  // without end. `bind` keeps the company as `this`.
  const handle = company.handle.bind(company);
  vi.spyOn(company, 'handle').mockImplementation((request, reply) => {
    if (request.headers['soapaction'] === 'login') logins(reply);
    else handle(request, reply);
  });
  company.web.loseSessions();
  step();
  await seconds(300);
  expect(news().slice(-2)).toEqual(['Disconnect LOGOUT logout', 'ConnectError ZUK ERROR_AUTHENTICATION_FAILED']);
  await seconds(600);
  // One login only, and the session that came with it has been closed again, so none is left
  // behind on the server.
  expect([logins.mock.calls.length, company.web.sessions, news()]).toEqual([1, [], []]);
});

test('an update of the server that is taken back signs its users in again', async () => {
  await logIn();
  company.web.api = '7.3';
  company.web.loseSessions();
  await seconds(300);
  expect(news().at(-1)).toBe('ConnectSuccess al again');
});

test.each<[name: string, step: () => void]>([
  ['the host asks for one', () => root.connectManager.getServers(PRIVATE, undefined, true)],
  [
    'a keep-alive fails where there is a gate',
    () => {
      const answerAgain = company.route('/api/services/ZukApiFramework', (_request, reply) => {
        // One failure is enough to start a new search where there is a gate. The next request is
        // answered normally again.
        answerAgain();
        reply.send(503);
      });
    },
  ],
])('a single sign-on keeps its session over a new search for the servers when %s', async (_name, step) => {
  const id = company.web.openSession('al');
  root.connectManager.loginWithSessionID('al@REALM', id, { ...GATE }, PRIVATE);
  await seconds(5);
  news();
  step();
  await seconds(300);
  // The very same id must still be open. It can't be replaced without the user, so the new search
  // mustn't log it out.
  expect([news().at(-1), company.web.sessions]).toEqual(['ConnectSuccess al again', [id]]);
});

test('a located service is described even without an address', () => {
  const { serverInfo } = middleware.modules;
  // Leaves out the first two values and keeps protocol, host and port. It relies on the order in
  // which `serverInfo` sets its properties. The ports 443 and 0 come out empty, 8443 is kept, and
  // an address that can't be read gives three empty strings.
  const describe = (final_url: string) => Object.values(serverInfo({ final_url, serviceName: 's' })).slice(2);
  expect(['https://a.example.com:443/x', 'http://a.example.com:0/', 'https://a:8443', '', '//:'].map(describe)).toEqual(
    [
      ['https:', 'a.example.com', ''],
      ['http:', 'a.example.com', ''],
      ['https:', 'a', '8443'],
      ['', '', ''],
      ['', '', ''],
    ],
  );
});

test('days with a break every hour leave nothing behind', { timeout: 600_000 }, async () => {
  await logIn();
  const breaks = [
    () => company.session.pipe?.cut(),
    () => company.web.loseSessions(),
    () => {
      company.reachable = false;
      // Restores the network after ten minutes, well within the half hour that follows each break.
      setTimeout(() => {
        company.reachable = true;
      }, 600_000);
    },
  ];
  // Runs the given number of hours with one break in the middle of each, taking the three kinds in
  // turn: 8 of each in 24 hours, 12 of each in 36. Afterwards it counts the pending timers and the
  // objects on the heap, for which `queryObjects` first has the garbage collected.
  const held = async (hours: number) => {
    for (let hour = 0; hour < hours; hour++) {
      await seconds(1800);
      breaks[hour % breaks.length]?.();
      await seconds(1800);
      // What the test itself remembers doesn't count.
      for (const list of [host.notices, company.requests, company.session.commands, heard]) list.length = 0;
      vi.clearAllMocks();
    }
    return { timers: vi.getTimerCount(), objects: queryObjects(Object, { format: 'count' }) };
  };
  // What is remembered on purpose, such as the latest sessions, is complete by then.
  const first = await held(24);
  const last = await held(36);
  expect([root.connectManager.zukConnectionState, root.connectManager.isQadConnected()]).toEqual(['loggedin', true]);
  expect(last.timers).toBe(first.timers);
  // A single object left by each break would be more.
  expect(last.objects - first.objects).toBeLessThan(25);
});

/** Another front end beside the same company. */
async function startFrontEnd(zukAccess: string, managers: object = {}) {
  // The managers are put in before `init` as well as after it, so that `init` already meets them.
  const other = Object.assign(new middleware.modules.CQOR({ zukAccess, managersToStart: [] }), managers);
  other.init();
  await seconds(1);
  // The given managers take the place of those that `init` has built.
  Object.assign(other, managers);
  const { connectManager } = other;
  for (const name of ['onConnectionMgr_ConnectSuccess', 'onConnectionMgr_Disconnect'] as const) {
    // Subscribes directly and feeds the events to `hear`, so that `news` shows them in the same
    // form as those of the main host.
    connectManager.subscribe(undefined, name, (event) => {
      hear({ id: 0, name, data: [event] });
      return true;
    });
  }
  return connectManager;
}

// Nobody accepts the servers here, so each kind of front end stops where it would need its host.
// The third column tells whether it asks for a REST session too.
test.each([
  ['ui_desktop', 'loggedin', true],
  ['ui_qort', 'loggedin', false],
  ['ui_ipad', 'locatorsreceived', false],
  ['ui_web', 'disconnected', false],
])('a login on %s gets as far as %s without its host', async (zukAccess, state, hasRestSession) => {
  const connectManager = await startFrontEnd(zukAccess);
  connectManager.login('al', 'pw', false, undefined, PRIVATE);
  await seconds(5);
  expect(connectManager.zukConnectionState).toBe(state);
  expect(company.requests.some(({ path }) => path === '/UnifiedLogin/hello')).toBe(hasRestSession);
});

test('a logout that gives the phone back waits for it, but neither for ever nor for another login', async () => {
  const { CEventDispatcher, event } = middleware.modules;
  const routes = { onRoutingMgr_SetRoutesSuccess: event(), onRoutingMgr_SetRoutesError: event() };
  const give = { init() {}, pleaseStopNomadic_sipMode: vi.fn() };
  // A real dispatcher with just the two routing events, so that the test itself can decide when,
  // and whether, the phone is reported as given back.
  const routingManager = Object.assign(new CEventDispatcher(routes), give);
  const connectManager = await startFrontEnd('ui_qt', {
    communicationManager: {
      init() {},
      releaseAllLocalSipCommunicationsAndPresentations() {},
      isNomadic_sipModeCurrentlyUsed: () => true,
    },
  });
  Object.assign(connectManager.root, { routingManager });
  const logInAgain = async () => {
    connectManager.login('al', 'pw', false, undefined, PRIVATE);
    await seconds(1);
    // Gives the consent that this front end waits for after it has found the servers.
    connectManager.login_After_GetServers();
    await seconds(3);
  };
  await logInAgain();
  news();
  connectManager.logout();
  // The second logout falls into the wait of the first. It must neither ask for the phone again
  // nor lead to a second Disconnect.
  connectManager.logout();
  await seconds(9);
  expect([news(), give.pleaseStopNomadic_sipMode.mock.calls.length]).toEqual([[], 1]);
  // No routing event ever comes in this part, so the wait has to end by itself between 9 and 11 s
  // after the logout.
  await seconds(2);
  expect(news()).toEqual(['Disconnect LOGOUT logout']);

  await logInAgain();
  connectManager.logout();
  // Even a failure to give the phone back ends the wait at once, as there is nothing more to wait
  // for.
  routingManager.dispatch('onRoutingMgr_SetRoutesError', []);
  await seconds(1);
  expect(news()).toEqual(['ConnectSuccess al again', 'Disconnect LOGOUT logout']);

  await logInAgain();
  connectManager.logout();
  // Logs in while the logout still waits for the phone. The logout is told first, and the end of
  // its wait within the 60 s mustn't sign out the new login.
  await logInAgain();
  await seconds(60);
  expect(news()).toEqual(['ConnectSuccess al again', 'Disconnect LOGOUT logout', 'ConnectSuccess al again']);
});
