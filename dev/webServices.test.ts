/*
 * Drives a core against a simulated company server and checks what it announces, what it requests
 * and which session it ends up with. Before each test startCore builds a new server, its services
 * and a core whose topics are collected in told. A test usually signs in, disturbs the server,
 * lets fake time pass with seconds, and compares. The lists of topics and requests grow until
 * emptied: asked, pinged and told.splice(0) read and clear at once, so where they are called
 * decides which stretch of the run an expectation covers.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { el, type SOAPObject, serialize } from '../web/src/infrastructure/formats/xmlWriter';
import { unhurried } from '../web/src/infrastructure/unhurried';
import type { Topics } from '../web/src/infrastructure/ZUK/hub';
import { SOAPProxy } from '../web/src/infrastructure/ZUK/SOAPProxy';
import { ZUKCore } from '../web/src/infrastructure/ZUK/ZUKCore';
import { platform } from '../web/src/platform';
import { CompanyServer, type Reply } from './server';
import { GATE, PRIVATE, PUBLIC, Refusal, WebServices } from './server/webServices';
import { seconds, startLog } from './testing/platform';

/**
 * These four and told are shared by the helpers below and replaced together in startCore. A test
 * that calls startCore itself must not keep a reference to the former ones.
 */
let server: CompanyServer;
let services: WebServices;
let core: ZUKCore;
let host: Awaited<ReturnType<typeof startLog>>['host'];
/** What the core has announced: the topic with its code. */
let told: string[];

// Fake timers have to be in place before the core is built, or it could start timers that seconds
// doesn't move. Vitest runs the returned function after the test, which gives the real clock back.
beforeEach(async () => {
  vi.useFakeTimers();
  await startCore();
  return () => vi.useRealTimers();
});

/**
 * A test with special needs calls this a second time with its own options, which drops the server
 * and core that beforeEach has made. The proxy's state is cleared through the class, so it would
 * otherwise outlive the core it belonged to. The log's host gets the server's client before the
 * core exists, so that the core's first request already goes to the simulated server.
 */
async function startCore(options?: ConstructorParameters<typeof WebServices>[1], applicationType = 'ui_android') {
  SOAPProxy.clearAll();
  server = new CompanyServer();
  services = new WebServices(server, options);
  ({ host } = await startLog({ http: server.client() }));
  core = new ZUKCore(applicationType);
  told = [];
  const hub = core.getHub();
  // The topics are found by value: each property of the core whose text begins with "ZUK." is
  // listened to, so a topic added to the core is recorded without a change here.
  for (const topic of Object.values(core).filter((member) => String(member).startsWith('ZUK.')) as (keyof Topics)[]) {
    // Cuts off "ZUK." and adds the code where there is one: ZUK.login_error with the code X
    // becomes "login_error X", and ZUK.ready without a code becomes plain "ready".
    hub.listen(topic, (data) =>
      told.push([topic.slice(4), (data as { code?: string })?.code].filter(Boolean).join(' ')),
    );
  }
}

/**
 * Runs the look for the servers and the login one after the other, with a second for each, since
 * the login needs the addresses found first. It checks nothing and leaves its topics and requests
 * in the lists, so a test that looks only at what follows must empty them.
 */
async function signIn(publicInfo?: typeof GATE, address = PRIVATE) {
  core.startLocators(address, publicInfo);
  await seconds(1);
  core.start({ server: address, username: 'al', password: 'pw' });
  await seconds(1);
}

/** What locator, framework service and REST session have been asked since the last look. */
function asked(): string[] {
  // Emptying the list makes the next call begin where this one ended. The pattern drops paths of
  // other Zuk services, such as ZukTelephony, but keeps ZukLocator, ZukApiFramework and paths
  // without "Zuk". A SOAP request is listed by its action, another one as "GET
  // /UnifiedLogin/hello".
  return server.requests
    .splice(0)
    .filter(({ path }) => !/Zuk(?!Locator|ApiFramework)/.test(path))
    .map(({ headers, method, path }) => headers['soapaction'] ?? `${method} ${path}`);
}

/** Holds back the requests of some actions, as a slow network does. Returns what lets them through. */
function hold(...actions: string[]): () => void {
  const held: (() => void)[] = [];
  // Requests are passed on through the prototype, because server.handle is the spy itself by now
  // and would call itself without end. Requests without an action, such as pings, are never held
  // unless the empty text is among the actions.
  const spy = vi.spyOn(server, 'handle').mockImplementation((request, reply) => {
    const pass = () => CompanyServer.prototype.handle.call(server, request, reply);
    if (actions.includes(request.headers['soapaction'] ?? '')) held.push(pass);
    else pass();
  });
  // The spy goes first, so that requests which follow from the released ones are handled at once.
  // The held ones are then handled in the order in which they came.
  return () => {
    spy.mockRestore();
    for (const pass of held) pass();
  };
}

test('signing in finds the services, reads the account and holds the session open', async () => {
  core.startLocators(PRIVATE);
  await seconds(1);
  expect(told.splice(0)).toEqual(['locators_loaded']);
  expect(core.getSID()).toBeUndefined();
  core.start({ username: 'al', password: 'pw' });
  await seconds(1);
  expect(told).toEqual(['login_in_progress LOGIN_IN_PROGRESS', 'ready']);
  expect(asked()).toEqual([
    'getServicesTags',
    'getServicesTags',
    'getServerInfo',
    'login',
    'getFrameworkAccountInfo',
    'setSessionTimerValue',
    'restartSessionTimer',
  ]);
  expect(core.getSID()).toBe(services.sessions[0]);
  expect(host.log.join()).not.toContain(services.sessions[0]);
  // Three days of keep-alives must get by with the one session: had it been replaced, a login
  // would show among the requests and a third topic in told.
  await seconds(3 * 24 * 3600);
  expect(services.sessions).toHaveLength(1);
  expect(new Set(asked())).toEqual(new Set(['restartSessionTimer']));
  expect(told).toHaveLength(2);
});

// The session identifier tells two states apart: 0 after a session has been lost, where a new
// login may follow by itself, and undefined where nobody is signed in. The first question only
// serves to make the core notice the loss.
test('operations on a lost session wait for one login, and then run with the new session', async () => {
  await signIn();
  const former = core.getSID();
  services.loseSessions();
  core.getApiFwk().getFwkInfos();
  await seconds(1);
  expect([core.getSID(), told.pop()]).toEqual([0, 'login_error ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER']);
  asked();
  const statuses: unknown[] = [];
  for (const name of ['one', 'two', 'three', 'four']) {
    core.callZukMethod(name, (error) =>
      core.getApiFwk().getFwkInfos((_document, status) => statuses.push(error, status)),
    );
  }
  core.doKeepAliveNow((error) => statuses.push(error));
  await seconds(1);
  // Five callers cause a single login. The keep-alive sends no restartSessionTimer of its own, as
  // the new login already answers it; that is also why its undefined comes first in statuses,
  // before the four pairs that need another request.
  expect(asked()).toEqual(['login', ...Array(4).fill('getFrameworkAccountInfo')]);
  expect(statuses).toEqual([undefined, ...Array(4).fill([{}, 'success']).flat()]);
  expect(told.at(-1)).toBe('ready RECONNECT');
  expect(core.getSID()).not.toBe(former);
});

// Three ways to overtake a login that others wait for. The waiting callbacks must be called within
// end() itself, as no time passes before the first expectation, and the ten seconds afterwards
// show that none is called a second time.
test.each([
  ['stop', () => core.stop()],
  ['a new start', () => core.startLocators(PRIVATE, undefined, true)],
  ['another login', () => core.startLogin()],
])('%s lets those go on that wait for a login', async (_name, end) => {
  await signIn();
  // Setting the identifier to 0 makes the core treat its session as lost without asking the
  // server, so the next operation has to log in first.
  core.setUSER_INFOS(0);
  server.reachable = false;
  const errors: unknown[] = [];
  core.callZukMethod('one', (error) => errors.push(error?.resultCode));
  // The login has failed once by now and waits to be sent again.
  await seconds(2);
  core.callZukMethod('two', (error) => errors.push(error?.resultCode));
  server.reachable = true;
  end();
  expect(errors).toEqual(['CANCELED', 'CANCELED']);
  await seconds(10);
  expect(errors).toHaveLength(2);
});

// The two failures leave different states behind. An unreachable server ends the waiting with
// UNSENT but keeps 0, so that a later operation tries again; a refused password sets undefined,
// and for an hour nothing is sent, since repeating a wrong password can't help.
test('a refused login is not tried again, and an unreachable server ends the waiting too', async () => {
  await signIn();
  core.setUSER_INFOS(0);
  server.reachable = false;
  const errors: unknown[] = [];
  core.callZukMethod('one', (error) => errors.push(error?.resultCode));
  await seconds(10);
  expect([errors, core.getSID()]).toEqual([['UNSENT'], 0]);
  server.reachable = true;
  // The server now knows another password for the same name, so the "pw" that the core remembers
  // is refused.
  server.people.hire('al', { password: 'new' });
  core.callZukMethod('two', (error) => errors.push(error?.resultCode));
  await seconds(10);
  expect([errors, core.getSID()]).toEqual([['UNSENT', 'ERROR_AUTHENTICATION_FAILED'], undefined]);
  expect(told.at(-1)).toBe('login_error ERROR_AUTHENTICATION_FAILED');
  asked();
  await seconds(3600);
  expect(asked()).toEqual([]);
});

test('twenty minutes without a connection break the session, which comes back with it', async () => {
  await signIn();
  asked();
  told = [];
  server.reachable = false;
  // The first keep-alive is due after 120 seconds, and after a failure the next follows in a fifth
  // of that, 24 seconds. So 120 + 50 * 24 = 1320 seconds of failures are borne in silence, and the
  // one after them, by 1344 seconds, breaks the session.
  await seconds(120 + 50 * 24);
  expect(told).toEqual([]);
  await seconds(24);
  expect(told.splice(0)).toEqual(['disconnect KEEPALIVE_ERROR']);
  expect(core.getSID()).toBe(0);
  server.reachable = true;
  // The keep-alives go on after the break. The first that gets through logs in, without a new look
  // for the servers and without reading the account again.
  await seconds(24);
  expect(told).toEqual(['login_in_progress LOGIN_IN_PROGRESS', 'ready RECONNECT']);
  expect(asked()).toEqual(['login']);
  await seconds(3600);
  expect(new Set(asked())).toEqual(new Set(['restartSessionTimer']));
});

// After the disconnect the test plays the part of the application: it starts a new look with true
// as third argument and then logs in with startLogin, which names no user because the core still
// has the one from signIn. Once the company can be reached again, another look must prefer its own
// address to the gate.
test('a phone that leaves the company goes on over the public address', async () => {
  await signIn(GATE);
  expect([core.isRemoteWorker(), core.getZukUrl()]).toEqual([false, `https://${PRIVATE}`]);
  server.unreachable.add(PRIVATE);
  told = [];
  // One second more than the 120 after which the keep-alive is due, so exactly one has failed by
  // then.
  await seconds(121);
  expect(told.splice(0)).toEqual(['disconnect KEEPALIVE_ERROR_PRIVATE_SERVER_AND_PUBLIC_SERVER_REACHABLE']);
  core.startLocators(PRIVATE, GATE, true);
  await seconds(20);
  expect(told.splice(0)).toEqual(['locators_loaded']);
  core.startLogin();
  await seconds(1);
  expect(told.splice(0)).toEqual(['login_in_progress LOGIN_IN_PROGRESS', 'ready']);
  expect([core.isRemoteWorker(), core.getZukUrl()]).toEqual([true, `https://${PUBLIC}`]);
  expect([core.getZukUrlPrivate(), core.getZukUrlPublic()]).toEqual([`https://${PRIVATE}`, `https://${PUBLIC}`]);
  server.unreachable.clear();
  core.startLocators(PRIVATE, GATE, true);
  await seconds(1);
  expect(core.isRemoteWorker()).toBe(false);
});

// Users write the server with a port, with a scheme and a slash, with a blank in front or as a
// short name. The core has to match these spellings with the addresses that the server itself
// names, or it wouldn't notice that the other side is the one to try.
test.each([
  [`${PRIVATE}:443`, `${PUBLIC}:443`],
  [`https://${PRIVATE}/`, ` ${PUBLIC}/`],
  ['uc', 'gate'],
])('a phone finds its way out and in again when its user calls the server %s and %s', async (inside, outside) => {
  const moved = ['disconnect KEEPALIVE_ERROR_PRIVATE_SERVER_AND_PUBLIC_SERVER_REACHABLE'];
  const gate = { ...GATE, server: outside };
  await signIn(gate, inside);
  told = [];
  // Both the server's own name and the user's spelling are cut off, as a request to either would
  // otherwise show the company as reachable.
  for (const host of [PRIVATE, inside]) server.unreachable.add(host);
  await seconds(121);
  expect(told.splice(0)).toEqual(moved);
  core.startLocators(inside, gate, true);
  await seconds(20);
  core.startLogin();
  await seconds(1);
  expect([core.isRemoteWorker(), told.splice(0).at(-1)]).toEqual([true, 'ready']);
  server.unreachable.clear();
  for (const host of [PUBLIC, outside]) server.unreachable.add(host);
  await seconds(121);
  expect(told.splice(0)).toEqual(moved);
});

/** The pings of the company's address and of the gate since the last look. */
const pinged = () => {
  // Only the bare path counts as a ping, as REST requests have longer ones. The result [1, 0]
  // means one ping to the company and none to the gate. All other requests are thrown away with
  // the list, so a following asked() doesn't see them.
  const pings = server.requests.splice(0).filter(({ path }) => path === '/api/rest');
  return [PRIVATE, PUBLIC].map((host) => pings.filter((request) => request.host === host).length);
};

// A swallowed request gets neither an answer nor an error, unlike one to an unreachable address,
// so only the core's own clock can end the wait. The search is still silent at nine seconds and
// done at ten.
test('outside, where its own address swallows all, the company is found through the gate after nine seconds', async () => {
  server.swallowing.add(PRIVATE);
  const handle = vi.spyOn(server, 'handle');
  core.startLocators(PRIVATE, GATE);
  await seconds(9);
  expect(told).toEqual([]);
  await seconds(1);
  expect([told, core.isRemoteWorker()]).toEqual([['locators_loaded'], true]);
  // The credentials are for the gate. None may go to the company's address, where outside the
  // company a stranger's machine could be listening.
  const credentials = handle.mock.calls.filter(([{ host, headers }]) => host === PRIVATE && headers['authorization']);
  expect(credentials).toEqual([]);
});

// Only the question for the services is held, while the ping gets its answer. This one answer is
// enough to keep the core waiting for a minute without trying the gate.
test('a busy company is waited for, and the gate is left alone', async () => {
  const answer = hold('getServicesTags');
  core.startLocators(PRIVATE, GATE);
  await seconds(60);
  expect([told, pinged()]).toEqual([[], [1, 0]]);
  answer();
  await seconds(1);
  expect([told, core.isRemoteWorker()]).toEqual([['locators_loaded'], false]);
});

test('a keep-alive that is swallowed leads to the other address after 21 seconds, out of the company and in again', async () => {
  const moved = ['disconnect KEEPALIVE_ERROR_PRIVATE_SERVER_AND_PUBLIC_SERVER_REACHABLE'];
  await signIn(GATE);
  // The second pass begins where the first has ended, on the public address, so the order of the
  // two matters: swallowing the private address leads out, then swallowing the public one leads in
  // again. The two waits of 20.9 and 0.2 seconds enclose the 21 seconds.
  for (const address of [PRIVATE, PUBLIC]) {
    server.swallowing.clear();
    server.swallowing.add(address);
    told = [];
    core.doKeepAliveNow();
    await seconds(20.9);
    expect(told).toEqual([]);
    await seconds(0.2);
    expect(told.splice(0)).toEqual(moved);
    core.startLocators(PRIVATE, GATE, true);
    await seconds(10);
    core.startLogin();
    await seconds(1);
    expect([core.isRemoteWorker(), told.at(-1)]).toEqual([address === PRIVATE, 'ready']);
  }
});

// The ping after 10 seconds falls into the 15 seconds of silence and is lost. The round after 20
// seconds reaches both addresses, which gives the counts [1, 1]; the company's answer then settles
// the matter, and no more pings follow though the keep-alive stays open for 100 seconds.
test('a company that is slow to answer a keep-alive is not left once it has answered a ping, though one gets lost', async () => {
  await signIn(GATE);
  const answer = hold('restartSessionTimer');
  core.doKeepAliveNow();
  told = [];
  pinged();
  server.swallowing.add(PRIVATE);
  await seconds(15);
  server.swallowing.clear();
  await seconds(85);
  answer();
  await seconds(60);
  expect([told, pinged()]).toEqual([[], [1, 1]]);
});

/** Lists the pings from now on: after how many seconds they leave, and where to. */
function listPings(): string[] {
  const { http } = platform();
  const begin = Date.now();
  const pings: string[] = [];
  // The former function is kept and bound before it is replaced, since the wrapper would otherwise
  // call itself.
  const send = http.send.bind(http);
  http.send = (request, done) => {
    const { host, pathname } = new URL(request.url);
    const cookies = request.apart ? '' : ' with cookies';
    if (pathname === '/api/rest') pings.push(`${Math.round((Date.now() - begin) / 1000)} ${host}${cookies}`);
    return send(request, done);
  };
  return pings;
}

const times = (address: string, ...all: number[]) => all.map((time) => `${time} ${address}`);

test('where nothing answers few pings go out, ever more seldom', async () => {
  await signIn(GATE);
  for (const host of [PRIVATE, PUBLIC]) server.swallowing.add(host);
  let pings = listPings();
  core.doKeepAliveNow();
  await seconds(109);
  // As sets, the lists are compared without regard to order. A keep-alive without an answer causes
  // a ping to the company after 10 seconds and to both addresses after 20; then it has failed, and
  // the rest of the 109 seconds brings none.
  expect(new Set(pings)).toEqual(new Set([...times(PRIVATE, 10, 20), ...times(PUBLIC, 20)]));
  pings = listPings();
  core.startLocators(PRIVATE, GATE, true);
  await seconds(80);
  // The look for the servers begins sooner and doubles its pauses: the company after 4, 8, 16, 32
  // and 64 seconds, the gate from 8 on. The next round would be at 128, after the 80 seconds of
  // the test.
  expect(new Set(pings)).toEqual(new Set([...times(PRIVATE, 4, 8, 16, 32, 64), ...times(PUBLIC, 8, 16, 32, 64)]));
});

test('a ping that is refused is sent with cookies too, and again after twice the time', async () => {
  await signIn(GATE);
  hold('restartSessionTimer');
  server.route('/api/rest', (_request, reply) => reply.send(503));
  const pings = listPings();
  core.doKeepAliveNow();
  await seconds(100);
  // The times double from 10 to 80, and 160 lies beyond the 100 seconds. A refused ping is
  // repeated with cookies in the same second, so each entry is expected in both forms.
  const both = [...times(PRIVATE, 10, 20, 40, 80), ...times(PUBLIC, 20, 40, 80)];
  expect(new Set(pings)).toEqual(new Set(both.flatMap((ping) => [ping, `${ping} with cookies`])));
});

test('a company that was busy is pinged later the next time, but not after a change of the network or the address', async () => {
  await signIn(GATE);
  /** When the first ping goes out for a keep-alive that is answered after so many seconds. */
  const firstPing = async (duration: number) => {
    const answer = hold('restartSessionTimer');
    const pings = listPings();
    core.doKeepAliveNow();
    await seconds(duration);
    answer();
    await seconds(1);
    return pings[0];
  };
  // The order counts: after an answer that took 30 seconds the next keep-alive waits 60 before it
  // pings, instead of 10. The 70 seconds of the second would lengthen the wait again if the change
  // of the network didn't reset it to 10.
  expect([await firstPing(30), await firstPing(70)]).toEqual(times(PRIVATE, 10, 60));
  core.onNetworkChange();
  expect(await firstPing(70)).toBe(`10 ${PRIVATE}`);
  core.onNetworkChange();
  told = [];
  server.swallowing.add(PRIVATE);
  // Both rounds have to notice the loss within 21.1 seconds. A keep-alive that ended without an
  // answer must therefore not count as one of a busy company, or the second round would take
  // longer.
  for (const _ of [1, 2]) {
    core.doKeepAliveNow();
    await seconds(21.1);
  }
  expect(told).toHaveLength(2);
});

// The third of the keep-alives isn't sent while two are open. Those two were sent into the former
// network and may never be answered, so after a change they no longer take up the places, and the
// next one goes out.
test('two keep-alives at most wait for an answer, but for one into another network', async () => {
  await signIn();
  const handle = vi.spyOn(server, 'handle');
  server.swallowing.add(PRIVATE);
  for (const _ of [1, 2, 3]) core.doKeepAliveNow();
  await seconds(1);
  expect(handle).toHaveBeenCalledTimes(2);
  core.onNetworkChange();
  core.doKeepAliveNow();
  await seconds(1);
  expect(handle).toHaveBeenCalledTimes(3);
});

// The first login is lost in the old network, and the second is held. When the first one fails,
// its caller must not be told, because the second can still succeed; its answer then serves both
// callers, and ready is announced once.
test('a login that has gone into another network is sent again, and the first success counts', async () => {
  await signIn();
  core.setUSER_INFOS(0);
  const errors: unknown[] = [];
  server.swallowing.add(PRIVATE);
  core.doKeepAliveNow((error) => errors.push(error));
  await seconds(100);
  server.swallowing.clear();
  const answer = hold('login');
  core.onNetworkChange();
  core.doKeepAliveNow((error) => errors.push(error));
  // The first keep-alive fails meanwhile.
  await seconds(20);
  expect(errors).toEqual([]);
  told = [];
  answer();
  await seconds(1);
  expect([errors, told]).toEqual([[undefined, undefined], ['ready RECONNECT']]);
});

// The limit is 1800 seconds without an answer, tried from both sides with 1799 and 1801. Past it
// the core takes its session for lost and logs in before it asks anything, instead of learning it
// from a refusal.
test('after half an hour in which nothing was answered one login serves all that wait', async () => {
  await signIn();
  asked();
  const statuses: string[] = [];
  // A phone that sleeps stops the page's timers.
  for (const [pause, login] of [
    [1799, []],
    [1801, ['login']],
  ] as const) {
    // This moves the clock without running the timers in between, so no keep-alive is sent during
    // the pause.
    vi.setSystemTime(Date.now() + pause * 1000);
    for (const name of ['one', 'two']) {
      core.callZukMethod(name, () => core.getApiFwk().getFwkInfos((_document, status) => statuses.push(status)));
    }
    await seconds(0.1);
    expect(asked()).toEqual([...login, 'getFrameworkAccountInfo', 'getFrameworkAccountInfo']);
  }
  expect(new Set(statuses)).toEqual(new Set(['success']));
});

test('a company that is slow to answer anything is not left for its gate, which is as slow', async () => {
  await signIn(GATE);
  told = [];
  vi.spyOn(server, 'handle').mockImplementation((request, reply) => {
    // Pings take 15 seconds at either address and all else 60, so the keep-alive is answered
    // before the 70 seconds are over. Neither address may gain from a ping that is merely slow.
    const delay = request.path === '/api/rest' ? 15_000 : 60_000;
    setTimeout(() => CompanyServer.prototype.handle.call(server, request, reply), delay);
  });
  core.doKeepAliveNow();
  await seconds(70);
  expect(told).toEqual([]);
});

// A result code comes from the service itself, so the company is there and the gate isn't asked.
// An HTTP error or a page can come from something else in its place, and so the gate gets one
// ping. The company's address gets none in either case.
test.each([
  ['with a code', (reply: Reply) => reply.send(200, '<a><resultCode>ERROR_SERVICE</resultCode></a>'), 0],
  ['with an HTTP error', (reply: Reply) => reply.send(503), 1],
  ['with a page', (reply: Reply) => reply.send(200, '<p>Sorry</p>'), 1],
])('whether a company that refuses a keep-alive %s is looked for at the gate', async (_how, refuse, count) => {
  await signIn(GATE);
  server.route('/api/services/ZukApiFramework', (_request, reply) => refuse(reply));
  pinged();
  core.doKeepAliveNow();
  await seconds(1);
  expect(pinged()).toEqual([0, count]);
});

// Each stop comes while an answer is still on its way. The answer must neither announce anything
// after logout nor set a session. In the last part the logout topic carries a callback that a
// listener may call, and done must still be called just once.
test('what is answered after a logout changes nothing', async () => {
  core.startLocators(PRIVATE);
  core.stop();
  await seconds(1);
  expect(told.splice(0)).toEqual(['logout']);
  core.startLocators(PRIVATE);
  await seconds(1);
  core.start({ username: 'al', password: 'pw' });
  core.stop();
  await seconds(1);
  expect(told.splice(0)).toEqual(['locators_loaded', 'login_in_progress LOGIN_IN_PROGRESS', 'logout']);
  expect(core.getSID()).toBeUndefined();
  await signIn();
  told = [];
  asked();
  const done = vi.fn();
  core.getHub().listen('ZUK.logout', ({ cb }) => cb?.());
  core.stop(done);
  await seconds(3600);
  expect([told, asked(), services.sessions, done.mock.calls]).toEqual([['logout'], ['logout'], [], [[]]]);
  core.callZukMethod('late', done);
  expect([done.mock.lastCall, asked()]).toEqual([[], []]);
});

test.each([
  ['after a look for the servers', () => signIn()],
  ['at once', () => core.start({ username: 'al', password: 'pw' })],
])('who logs in %s while a logout is unanswered keeps his session, and the old one ends', async (_name, logIn) => {
  await signIn();
  const former = core.getSID();
  const done = vi.fn();
  const answer = hold('changePassword', 'logout');
  // The logout has to wait for its turn.
  for (let count = 0; count < 3; count++) core.changePassword('new');
  core.stop(done);
  await seconds(1);
  await logIn();
  await seconds(1);
  // Both sessions exist for now. The logout that is still to be sent must carry the identifier of
  // the former one, not the core's current one, or it would end the session that has just been
  // opened.
  expect([told.at(-1), services.sessions]).toEqual(['ready', [former, core.getSID()]]);
  told = [];
  answer();
  await seconds(300);
  expect([told, done.mock.calls, services.sessions]).toEqual([[], [[]], [core.getSID()]]);
});

// The core forgets its session at once but announces the end only when it gives up waiting,
// between 9 and 11 seconds. The request itself isn't withdrawn, so the server closes the session
// once the logout arrives.
test('a logout that gets no answer ends by itself, and still reaches the server', async () => {
  await signIn();
  told = [];
  const answer = hold('logout');
  core.stop();
  await seconds(9);
  expect([told, core.getSID()]).toEqual([[], undefined]);
  await seconds(2);
  answer();
  await seconds(1);
  expect([told, services.sessions]).toEqual([['logout timeout'], []]);
});

// The keep-alive carries the old identifier and is refused only after a new session has been
// opened. The refusal must be held against the session it was sent with; otherwise it would end
// the new one.
test('a keep-alive of a lost session says nothing of the one that has replaced it', async () => {
  await signIn();
  const answer = hold('restartSessionTimer');
  core.doKeepAliveNow();
  await seconds(1);
  services.loseSessions();
  core.setUSER_INFOS(0);
  core.callZukMethod('one', () => {});
  await seconds(1);
  const [id] = services.sessions;
  told = [];
  answer();
  await seconds(300);
  expect([told, core.getSID()]).toEqual([[], id]);
});

// An operation normally logs in when it finds no session. During a look for the servers that login
// would break the look off, so operations are canceled instead until locators_loaded; afterwards
// they run again, here over the gate.
test('operations leave the look for the servers alone', async () => {
  await signIn(GATE);
  server.unreachable.add(PRIVATE);
  told = [];
  core.startLocators(PRIVATE, GATE, true);
  const errors: unknown[] = [];
  for (let second = 0; second < 8; second++) {
    if (!told.length) core.callZukMethod('one', (error) => errors.push(error?.resultCode));
    await seconds(1);
  }
  expect([told, new Set(errors)]).toEqual([['locators_loaded'], new Set(['CANCELED'])]);
  core.callZukMethod('two', (error) => errors.push(error));
  await seconds(1);
  expect([errors.at(-1), core.isRemoteWorker()]).toEqual([{}, true]);
});

// Calling startLogin breaks off the look, yet the core must not go on believing that one is under
// way: later operations would then be canceled and a lost session never replaced.
test('a login in the middle of a look for the servers takes its place, and its session is replaced when it is lost', async () => {
  await signIn();
  core.startLocators(PRIVATE, undefined, true);
  core.startLogin();
  await seconds(1);
  expect(told.at(-1)).toBe('ready');
  services.loseSessions();
  core.setUSER_INFOS(0);
  const done = vi.fn();
  core.callZukMethod('one', done);
  await seconds(1);
  expect([done.mock.calls, services.sessions]).toEqual([[[{}]], [core.getSID()]]);
});

// The new start cancels the open question, and its callback calls stop while startLocators is
// still running. The start has to notice this and not carry on, or the user would be taken up
// again after his logout.
test('who logs out on hearing that a new start cancels his request stays logged out', async () => {
  await signIn();
  core.getApiFwk().getFwkInfos(() => core.stop());
  core.startLocators(PRIVATE);
  await seconds(1);
  expect(told.at(-1)).toBe('logout');
});

test('a server that has been left gets nothing more', async () => {
  await signIn();
  services.soap('ZukTelephony', 'getTelephonicState', [el('call', { callRef: '1' })]);
  const telephony = core.getTelephony();
  telephony.updateState();
  await seconds(1);
  core.startLocators('other.example.com');
  // A session set by hand makes the core look signed in, so that a missing session isn't what
  // keeps the former telephony service silent.
  core.setUSER_INFOS('sid-4711');
  server.requests.length = 0;
  telephony.makeCall('1');
  await seconds(60);
  expect(server.requests).toEqual([]);
});

// The session is opened on the server beforehand and handed to the core, so no login_in_progress
// is announced, and the user's name has to come from the account. Once that session is lost there
// is no password to replace it with, until a login by name takes over.
test('a single sign-on opens a session on the one that exists, and a later login by name forgets it', async () => {
  const fwSessionId = services.openSession('al');
  core.startLocators(PRIVATE);
  await seconds(1);
  core.start({ server: PRIVATE }, undefined, { fwSessionId });
  await seconds(1);
  expect([told, core.getSID(), core.getUser()]).toEqual([['locators_loaded', 'ready'], fwSessionId, 'al']);
  services.loseSessions();
  core.startLocators(PRIVATE);
  await seconds(1);
  core.start({ server: PRIVATE }, undefined, { fwSessionId });
  await seconds(1);
  expect(told.at(-1)).toBe('login_error ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER');
  core.start({ server: PRIVATE, username: 'al', password: 'pw' });
  await seconds(1);
  expect([told.at(-1), services.sessions]).toEqual(['ready', [core.getSID()]]);
});

test('a single sign-on stays when a question and a keep-alive find its session lost at once', async () => {
  const fwSessionId = services.openSession('al');
  core.startLocators(PRIVATE);
  await seconds(1);
  core.start({ server: PRIVATE }, undefined, { fwSessionId });
  await seconds(1);
  asked();
  told.length = 0;
  // Both requests report the same loss, but it may be announced only once. The identifier must
  // survive it: with no name and password it is all the core has to reconnect with, and the next
  // keep-alive brings the same session back.
  for (const action of ['getFrameworkAccountInfo', 'restartSessionTimer']) {
    services.soap('ZukApiFramework', action, new Refusal('ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER'));
  }
  core.getApiFwk().getFwkInfos();
  core.doKeepAliveNow();
  await seconds(1);
  core.doKeepAliveNow();
  await seconds(1);
  expect(told).toEqual(['login_error ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER', 'ready RECONNECT']);
  expect(core.getSID()).toBe(fwSessionId);
});

test('a session that is lost again is only replaced, though the server can be reached at both addresses', async () => {
  await signIn(GATE);
  for (const _time of ['first', 'second']) {
    const former = String(core.getSID());
    // The server words the loss as an unexpected error, and the core has to recognise it by the
    // comment. The refusal is given only for the former identifier, so the new session is
    // accepted; a disconnect among the topics would mean that the core had taken the loss for a
    // change of address.
    const refusal = new Refusal('ERROR_UNEXPECTED', 'No framework session in API with this ID');
    for (const action of ['getFrameworkAccountInfo', 'restartSessionTimer']) {
      services.soap('ZukApiFramework', action, ({ request }) => (request.body.includes(former) ? refusal : undefined));
    }
    told.length = 0;
    for (const _question of [1, 2, 3]) core.getApiFwk().getFwkInfos();
    await seconds(1);
    core.doKeepAliveNow();
    await seconds(1);
    expect(told).toEqual([
      'login_error ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER',
      'login_in_progress LOGIN_IN_PROGRESS',
      'ready RECONNECT',
    ]);
  }
});

// Three passwords are known to the core in three ways: from the login, from the gate and from the
// change just asked for, whose new password contains a blank. All of them have to be replaced in
// the server's free text too, not just in the fields meant for them.
test('passwords that the server repeats in its words stay out of the log', async () => {
  await signIn({ ...GATE, password: 'Tulip7' });
  core.changePassword('Rose 8');
  const answer = el('a', { resultCode: 'ERROR_UNEXPECTED', comment: 'neither pw nor Tulip7 nor Rose 8' });
  server.route('/api/services/ZukApiFramework', (_request, reply) => reply.send(200, serialize(answer)));
  core.getApiFwk().getFwkInfos();
  await seconds(1);
  expect(host.log.join('\n')).toContain('neither XXXXXX nor XXXXXX nor XXXXXX');
  expect(host.log.join('\n')).not.toMatch(/\bpw\b|Tulip7|Rose 8/);
});

// The session is open, yet ready isn't announced. In 1000 seconds neither the account is read nor
// a keep-alive sent, as the login alone among the requests shows.
test('a password that has to be changed first ends the login with an open session', async () => {
  core.startLocators(PRIVATE);
  await seconds(1);
  const id = 'fws-new-password';
  server.route('/api/services/ZukApiFramework', (_request, reply) =>
    reply.send(200, `<a><resultCode>SUCCESS_PWD_TO_CHANGE</resultCode><fwSessionId>${id}</fwSessionId></a>`),
  );
  asked();
  core.start({ username: 'al', password: 'pw' });
  await seconds(1000);
  expect([core.getSID(), told.at(-1), asked()]).toEqual([
    id,
    'login_pwd_change You have to change the default password',
    ['login'],
  ]);
});

// The columns hold the server's API, the version the core reports, whether it counts as at least
// 8, 8.02 and 8.1, and whether its product version is known. The row 10.0 shows that the parts are
// compared as numbers, since as text "10.0" comes before "8.0".
test.each([
  ['7.1', '7.1', [false, false, false], undefined],
  ['8.0', '8.0', [true, false, false], undefined],
  ['8.0.2', '8.0.2', [true, true, false], undefined],
  ['8.1', '8.1', [true, true, true], true],
  ['10.0', '10.0', [true, true, true], true],
])('a server of API %s is known as such', async (api, version, atLeast, product) => {
  await startCore({ api, product: '11' });
  services.forbidden.add('ZukPresence');
  let found: string[] = [];
  core.getHub().listen('ZUK.locators_loaded', ({ final_urlsTab }) => {
    found = final_urlsTab.map(({ final_url }) => final_url.replace(`https://${PRIVATE}/api/services/`, ''));
  });
  core.startLocators(PRIVATE);
  await seconds(1);
  expect(core.getLastApiVersion()).toBe(version);
  expect([
    core.isVersionIsSuperiorOrEqualsToVersion8(),
    core.isVersionIsSuperiorOrEqualsToVersion8_02(),
    core.isVersionIsSuperiorOrEqualsToVersion8_1(),
  ]).toEqual(atLeast);
  // The product version is known only from API 8.1 on; below that even a comparison with the
  // server's true version 11 yields false. The version may be given as text or as a number.
  expect(core.isKVserverVersionSuperiorOrEqualToVersion('11')).toBe(product ?? false);
  expect(core.isKVserverVersionSuperiorOrEqualToVersion(12)).toBe(false);
  expect(found).toContain('ZukApiFramework/7.1');
  expect(found.includes('ZukContactProfile/7.3')).toBe(atLeast[0]);
  // The address of a service depends on the API: there is no ZukUserProfile with 7.1, it has 7.3
  // with 8.0 and 8.0.2, and 8.1 from 8.1 on. A forbidden service is left out altogether.
  expect(found.filter((url) => url.startsWith('ZukUserProfile'))).toEqual(
    api === '7.1' ? [] : [`ZukUserProfile/${atLeast[2] ? '8.1' : '7.3'}`],
  );
  expect(found.join()).not.toContain('ZukPresence');
  // What a server has told still holds when the same server is looked for again, and not for another server.
  core.startLocators(PRIVATE, undefined, true);
  expect(core.getLastApiVersion()).toBe(version);
  // What was known of the former server is dropped in the call itself, before the new one answers,
  // and the version falls back to 7.0.
  core.startLocators('other.example.com');
  expect([core.getLastApiVersion(), core.getKVserverInfo(), core.getZukUrlPrivate()]).toEqual([
    '7.0',
    undefined,
    undefined,
  ]);
});

// The second search finds the older API, but in an answer that lacks a service, so the core keeps
// what it knew. Only the complete answer of the third search is believed and takes back the
// version, the product version and the user profile.
test('an update that is taken back is noticed, but an answer in which a service is missing forgets nothing', async () => {
  const search = async () => {
    core.startLocators(PRIVATE, undefined, true);
    await seconds(1);
    return [core.getLastApiVersion(), core.getKVserverInfo()?.productVersion.majorVersion, !!core.getUserProfile()];
  };
  expect(await search()).toEqual(['8.1', '11', true]);
  services.api = '7.1';
  services.missing.add('ZukTelephony');
  expect(await search()).toEqual(['8.1', '11', true]);
  services.missing.clear();
  expect(await search()).toEqual(['7.1', undefined, false]);
  expect(core.getZukUrlPrivate()).toBe(`https://${PRIVATE}`);
});

test('the account is read with its devices, and grows with what a later login adds', async () => {
  const device = (id: string, type: string) => el('devices', { type, id, label: id, subType: '' });
  const tellAccount = (...account: SOAPObject[]) =>
    services.soap('ZukApiFramework', 'getFrameworkAccountInfo', account);
  // The main device becomes B, the first desk phone, neither the first device in the list nor the
  // phone number. The names are joined to "Al Bundy".
  tellAccount(
    el('loginName', 'al'),
    el('firstName', 'Al'),
    el('name', 'Bundy'),
    el('userType', 'USER'),
    el('phoneNumber', '5000'),
    el('mail', 'a@b.c'),
    device('A', 'MOBILE'),
    device('B', 'DESKPHONE'),
    device('C', 'DESKPHONE'),
  );
  await signIn();
  expect(core.getZUKUserInfos()).toMatchObject({
    displayName: 'Al Bundy',
    mainDevice: 'B',
    clirMode: '',
    loginName: 'al',
  });
  tellAccount(
    el('mail', 'a@b.c'),
    el('mail', 'd@e.f'),
    el('userType', 'PYX'),
    el('phoneNumber', '7'),
    device('D', 'X'),
  );
  core.startLogin();
  await seconds(1);
  expect(core.getDevices().map(({ id }) => id)).toEqual(['A', 'B', 'C', 'D']);
  expect(core.getZUKUserInfos()).toMatchObject({ mainDevice: '7', emailsList: ['a@b.c', 'a@b.c', 'd@e.f'] });
  // Unlike a login, this replaces the account, so the last name is gone; the session stays.
  core.update_USER_INFOS({ firstName: 'Peg' });
  expect([core.getFirstName(), core.getLastName(), core.getSID()]).toEqual([
    'Peg',
    undefined,
    services.sessions.at(-1),
  ]);
});

// The login itself succeeds and only the account is held up, so the core must keep trying instead
// of announcing ready too early or failing. In the third row a new login is needed as well, and
// still ready is announced only once.
test.each([
  ['in its session', 502, () => {}],
  ['after empty answers', 200, () => {}],
  ['after a break that has ended its session', 502, () => services.loseSessions()],
])('a login is completed once the account gets through, %s', async (_when, status, end) => {
  core.startLocators(PRIVATE);
  await seconds(1);
  const spy = vi.spyOn(server, 'handle').mockImplementation((request, reply) => {
    if (request.headers['soapaction'] === 'getFrameworkAccountInfo') reply.send(status);
    else CompanyServer.prototype.handle.call(server, request, reply);
  });
  core.start({ username: 'al', password: 'pw' });
  await seconds(100);
  expect(told.at(-1)).toBe('login_in_progress LOGIN_IN_PROGRESS');
  // The session ends before the account can be read again, so that no request gets through in
  // between with the old one.
  end();
  spy.mockRestore();
  await seconds(250);
  expect(told.filter((topic) => topic.startsWith('ready'))).toEqual(['ready']);
  expect(core.getZUKUserInfos().loginName).toBe('al');
});

test('the REST session goes with the web-service session, and its services are found', async () => {
  await signIn();
  asked();
  const answers: unknown[] = [];
  core.getApiFwk().openRestSession(false, (error) => answers.push(error));
  await seconds(1);
  core.getRESTLocators(() => answers.push('found'));
  await seconds(1);
  expect(answers).toEqual([undefined, 'found']);
  expect(asked()).toEqual(['DELETE /api/rest/1.0/sessions', 'GET /UnifiedLogin/hello', 'GET /api/rest/1.0/sessions']);
  services.loseSessions();
  // A failed search for the REST services is announced as a topic, and this callback isn't called.
  // The opening of a REST session, below, hands its error to the callback instead.
  core.getRESTLocators(() => answers.push('never'));
  await seconds(2);
  expect([answers.length, asked().length, told.at(-1)]).toEqual([2, 4, 'rest_locators_load_failed']);
  core.getApiFwk().openRestSession(true, (error) => answers.push(error));
  await seconds(1);
  expect(answers.at(-1)).toEqual({ resultCode: '-1', comment: 'Status 401' });
});

test('a REST service is asked once the session for it is open', async () => {
  services.rest('GET', '/1.0/routing/state', {});
  await signIn();
  core.getApiFwk().openRestSession(false, () => core.getRESTLocators());
  await seconds(1);
  asked();
  const answers: unknown[] = [];
  const ask = () => core.getRoutingRest().getRoutingState((_state, error) => answers.push(error?.resultCode));
  // The question is put while the REST session is still being opened. The list of requests shows
  // that it waits for both steps of the opening.
  core.getApiFwk().openRestSession(false);
  ask();
  await seconds(1);
  const opening = ['DELETE /api/rest/1.0/sessions', 'GET /UnifiedLogin/hello'];
  expect([asked(), answers.splice(0)]).toEqual([[...opening, 'GET /api/rest/1.0/routing/state'], [undefined]]);
  // Nobody goes on waiting for a REST session that doesn't open.
  for (const end of [() => services.loseSessions(), () => core.stop()]) {
    core.getApiFwk().openRestSession(false);
    ask();
    end();
    await seconds(1);
  }
  expect(answers).toEqual(['FORBIDDEN', 'UNSENT']);
  // The refusal has shown that the session is lost.
  expect(told).toContain('login_error ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER');
});

test('a REST session that has ended alone is opened again, and no new one for whoever lacks a right', async () => {
  services.rest('GET', '/1.0/routing/state', {});
  await signIn();
  core.getApiFwk().openRestSession(false, () => core.getRESTLocators());
  await seconds(1);
  const answers: unknown[] = [];
  const ask = () => core.getRoutingRest().getRoutingState((_state, error) => answers.push(error?.resultCode));
  // The REST session ends while the web-service session lives on. The two questions are refused,
  // but together they cause one new opening, after which the third succeeds. The two requests for
  // hello are the first opening and this one.
  services.withoutRest.add(String(core.getSID()));
  for (const _each of '12') ask();
  await seconds(1);
  ask();
  await seconds(1);
  expect(answers.splice(0)).toEqual(['FORBIDDEN', 'FORBIDDEN', undefined]);
  expect(asked().filter((request) => request.includes('hello'))).toHaveLength(2);

  // Now the REST session is valid and the user merely lacks the right. A new opening wouldn't
  // change that and would be repeated with each question, so none may follow.
  services.rest('GET', '/1.0/routing/state', new Refusal('FORBIDDEN', 'Not for you', 403));
  ask();
  await seconds(1);
  expect([answers, asked().filter((request) => request.includes('hello'))]).toEqual([['FORBIDDEN'], []]);
});

test.each<[what: string, lose: () => void, ask: (answered: () => void) => void]>([
  [
    'a new login',
    () => core.setUSER_INFOS(0),
    (answered) => core.callZukMethod('getFwkInfos', () => core.getApiFwk().getFwkInfos(answered)),
  ],
  [
    'the REST session',
    () => core.getApiFwk().openRestSession(false),
    (answered) => core.getRoutingRest().getRoutingState(answered),
  ],
])('whoever waits for %s is served before what nobody waits for', async (_what, lose, ask) => {
  await signIn();
  core.getApiFwk().openRestSession(false, () => core.getRESTLocators());
  await seconds(1);
  const answered: string[] = [];
  lose();
  // The twenty questions asked inside unhurried count as ones that nobody waits for. They come
  // first, so by order of arrival the last one would be answered at index 20; it has to overtake
  // them, and all 21 must still be answered.
  unhurried(() => {
    for (let count = 0; count < 20; count++) ask(() => answered.push('nobody'));
  });
  ask(() => answered.push('somebody'));
  await seconds(1);
  expect(answered).toHaveLength(21);
  // Some requests that nobody waits for are on their way already.
  expect(answered.indexOf('somebody')).toBeLessThan(3);
});

test('the softphone and the PYX servers are found through the locator', async () => {
  await signIn();
  const found = vi.fn();
  services.forbidden.add('DeviceManagement');
  core.getServicesLocationsforDeviceManagement(found);
  await seconds(1);
  expect(found).not.toHaveBeenCalled();
  services.forbidden.clear();
  core.getServicesLocationsforDeviceManagement(found);
  await seconds(1);
  expect(found.mock.calls).toMatchObject([[{ privateUrl: `https://${PRIVATE}/DM` }]]);
  core.getServicesLocationsPyx();
  await seconds(1);
  expect(core.getPYXserverInfo()).toMatchObject({ main: expect.stringContaining('PYX_MAIN_1') });
});

// The last column names an address that stays unreachable when the server comes back, so the core
// has to try the company as well as the gate. The failure is announced once and not repeated
// during the next two minutes; the return is announced too, but no login follows by itself.
test.each([
  ['', undefined, ''],
  [', at the gate', GATE, PRIVATE],
  [', in the company though a gate is named', GATE, PUBLIC],
  [', at both addresses', GATE, ''],
])('an unreachable server is looked for until it answers%s', async (_where, gate, unreachable) => {
  server.reachable = false;
  core.startLocators(PRIVATE, gate);
  await seconds(11);
  expect(told.splice(0)).toEqual(['login_error SERVER_FAILURE_UNREACHABLE']);
  await seconds(120);
  expect(told).toEqual([]);
  server.reachable = true;
  server.unreachable.add(unreachable);
  await seconds(300);
  expect(told).toEqual(['login_error SERVER_REACHABLE']);
});

// The status 0 cuts the connection. The others are answers of something that isn't the company's
// server, and they must lead to the gate just as a cut does. With a wrong password for the gate,
// the error names the public locator, as the gate is where the search has failed.
test.each([
  [0, 'in!', ['locators_loaded']],
  [401, 'in!', ['locators_loaded']],
  [405, 'in!', ['locators_loaded']],
  [407, 'in!', ['locators_loaded']],
  [0, 'wrong', ['login_error SERVER_FAILURE_PUBLIC_LOCATOR_SERVICE_TAGS']],
])(
  'from outside, where the company answers %i, the way leads through the gate: %s',
  async (status, password, expected) => {
    vi.spyOn(server, 'handle').mockImplementation((request, reply) => {
      if (request.host !== PRIVATE) CompanyServer.prototype.handle.call(server, request, reply);
      else if (status) reply.send(status, 'Who are you?');
      else reply.cut();
    });
    core.startLocators(PRIVATE, { ...GATE, server: `http://${PUBLIC}`, password });
    await seconds(30);
    expect(told).toEqual(expected);
  },
);

// The reported code tells how far the answer got: the HTTP status 200 where the text isn't a whole
// document, the service's own SUCCESS where the document names no locator, and a code of the
// core's own where it is empty or of another kind. Without any answer the server counts as
// unreachable.
test.each([
  ['no XML', 'hello', '200'],
  ['a truncated answer', '<a><resultCode>SUCCESS</resultCode>', '200'],
  ['a page', '<!DOCTYPE html><html><head><meta charset="utf-8"></head><body>Sorry</body></html>', '200'],
  ['no locator', '<a><resultCode>SUCCESS</resultCode><tags>ZukFep</tags></a>', 'SUCCESS'],
  ['an empty answer', '', 'SERVER_FAILURE_LOCATOR_SERVICE_TAGS'],
  ['another document', '<a/>', 'SERVER_FAILURE_LOCATOR_SERVICE_TAGS'],
  ['20 MB', `<a>${'x'.repeat(20_000_000)}</a>`, 'SERVER_FAILURE_LOCATOR_SERVICE_TAGS'],
  ['20 MB that are no document', 'x'.repeat(20_000_000), '200'],
  ['nothing at all', undefined, 'SERVER_FAILURE_UNREACHABLE'],
])('a locator that answers with %s is reported, and the next start succeeds', async (_name, answer, code) => {
  // The returned function takes the route away again, so that signIn then meets the ordinary
  // locator.
  const repair = server.route('/api/services/ZukLocator', (_request, reply) => {
    if (answer !== undefined) reply.send(200, answer);
  });
  core.startLocators(PRIVATE);
  await seconds(200);
  expect(told).toEqual([`login_error ${code}`]);
  repair();
  await signIn();
  expect(told.at(-1)).toBe('ready');
});

// The period is that of the keep-alive in seconds, and first is the number of the failed
// keep-alive with which the other address is tried.
test.each([
  ['ui_android', 120, 51],
  ['ui_qort', 900, 7],
])('with one address for both worlds %s asks it late whether it is there', async (applicationType, period, first) => {
  await startCore({}, applicationType);
  await signIn({ ...GATE, server: PRIVATE });
  server.route('/api/services/ZukApiFramework', (_request, reply) => reply.cut());
  const disconnected = () => told.splice(0).filter((line) => line.startsWith('disconnect'));
  // After a failure the pauses are a fifth of the period. For ui_android 120 + 49 * 24 = 1296
  // seconds pass in silence and the 51st failure comes by 1320; for ui_qort it is 900 + 5 * 180 =
  // 1800, and the seventh by 1980. One pause later the connection is given up.
  await seconds(period + (first - 2) * (period / 5));
  expect(disconnected()).toEqual([]);
  await seconds(period / 5);
  expect(disconnected()).toEqual(
    Array(2).fill('disconnect KEEPALIVE_ERROR_PRIVATE_SERVER_AND_PUBLIC_SERVER_REACHABLE'),
  );
  await seconds(period / 5);
  expect(disconnected()[0]).toBe('disconnect KEEPALIVE_ERROR');
});

// With a native interface the core only starts and stops the host's timer, here with 120 seconds,
// and sends nothing by itself in 1000 seconds. The host is expected to call doKeepAliveNow, which
// returns false and sends nothing between the break and the restore.
test("the host's own timer takes the place of the page's", async () => {
  const timer = { startdoKeepAliveZUKTimer: vi.fn(), stopdoKeepAliveZUKTimer: vi.fn() };
  core.setNativeInterface(timer);
  await signIn();
  expect(timer.startdoKeepAliveZUKTimer.mock.calls).toEqual([[120], [120]]);
  asked();
  await seconds(1000);
  expect(asked()).toEqual([]);
  const done = vi.fn();
  core.doKeepAliveNow(done);
  await seconds(1);
  expect([asked(), done.mock.calls]).toEqual([['restartSessionTimer'], [[undefined]]]);
  core.breakAndDoNotRestartKeepAlive();
  expect([core.doKeepAliveNow(done), timer.stopdoKeepAliveZUKTimer.mock.calls.length]).toEqual([false, 4]);
  core.restoreAndDoKeepAlive();
  await seconds(1);
  expect(asked()).toEqual(['restartSessionTimer']);
});

test('over a real network everything goes the same way', async () => {
  // Real sockets need real time, so the fake timers go before the server listens. As seconds can't
  // be used here, each step is polled for before the next begins. The host name is mapped to the
  // listening server, so the core uses the same address as elsewhere.
  vi.useRealTimers();
  const origin = await server.listen();
  await startLog({ hosts: { [PRIVATE]: origin } });
  core.startLocators(PRIVATE);
  await expect.poll(() => told).toEqual(['locators_loaded']);
  core.start({ username: 'al', password: 'pw' });
  await expect.poll(() => told.at(-1)).toBe('ready');
  const opened = vi.fn();
  core.getApiFwk().openRestSession(false, opened);
  await expect.poll(() => opened.mock.calls).toEqual([[]]);
  core.getRESTLocators(opened);
  await expect.poll(() => opened.mock.calls).toEqual([[], []]);
  core.stop();
  await expect.poll(() => told.at(-1)).toBe('logout');
  await server.close();
});
