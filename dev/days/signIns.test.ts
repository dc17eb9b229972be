/*
 * Puts one phone's connection manager through a random but repeatable day and then checks where it
 * ended. `live` runs up to three episodes: a run of weighted deeds, 75 calm minutes, a verdict
 * from `judge`, and a fresh login that has to succeed. What the host asks for goes through `ask`,
 * which keeps the latest request in `wish`, while followed events are appended to `heard`; the
 * verdict compares the two with the sessions and pipes on the server's side. The deeds, the host's
 * whims and `Math.random` draw from one sequence, so an additional draw anywhere changes what the
 * known seeds stand for.
 */
import { vi } from 'vitest';
import type { CCoreLibrary } from '../../web/src/infrastructure/library';
import { GATE, PRIVATE, PUBLIC } from '../server/webServices';
import { seconds, startMiddleware } from '../testing/middleware';
import { type Day, type Deed, diary, dice, readAll, testDays, Weather } from './weather';

/**
 * Bad days: users, host, network and servers do whatever comes to their minds. Then all is well for a while, and
 * whoever logged in last has to be connected, and whoever logged out last to be left alone.
 *
 * Each seed makes a day of its own, always the same, and a failure tells its story. To search further:
 *
 *     CHAOS=1000-1400 npx vitest run dev/days/signIns.test.ts
 */
/** Days that once ended badly, each in its own way. */
const KNOWN = [8, 28, 32, 53, 54, 79, 82, 84, 92, 109, 155, 168, 256, 258, 287, 306, 312, 347, 375, 383];

/**
 * These passwords, the wrong ones and the access code contain `geheim`, which `readAll` searches
 * for in whatever the host is notified of. A password without it could leak unnoticed.
 */
const PASSWORDS = { al: 'geheim-al', bo: 'geheim-bo' };
/** What the host has asked for last. */
interface Wish {
  readonly kind: 'logout' | 'login' | 'single sign-on' | 'conference';
  readonly user: string;
  readonly isWelcome: boolean;
  /** How many events the host had heard before it asked. */
  readonly since: number;
}

interface Heard {
  readonly name: string;
  readonly data: Readonly<Record<string, unknown>>;
}

/**
 * Disconnections with another cause don't count, since the connection may come back after them.
 */
const isLogout = ({ name, data }: Heard) => name === 'Disconnect' && data['cause'] === 'LOGOUT';
const isSuccess = ({ name }: Heard) => name === 'ConnectSuccess';

async function live(seed: number): Promise<Day> {
  const { random, chance, pick, upTo, happen } = dice(seed);
  const problems: string[] = [];
  const { company, root, host, follow, onEvent } = await startMiddleware();
  // Mocked only once the middleware has started, so that from here on the code under test repeats
  // its random choices for a seed too.
  vi.spyOn(Math, 'random').mockImplementation(random);
  const { note, story } = diary();
  // The weather draws from a sequence of its own, so the faults rolled for each request use up
  // none of the numbers that choose the deeds.
  const weather = new Weather(company, dice(-seed), note);
  const { connectManager } = root;
  const { server, zukProtocol } = root.getProtectedObject('core') as CCoreLibrary;
  for (const [login, password] of Object.entries(PASSWORDS)) company.people.hire(login, { password });
  company.accessCode = 'geheim-code';

  readAll(host, (problem) => problems.push(problem));

  // The host

  let wish: Wish = { kind: 'logout', user: '', isWelcome: true, since: 0 };
  // Only ever appended to: `since` in a wish is an index into this list, and removing entries
  // would shift it.
  const heard: Heard[] = [];
  /** A calm host goes on with each login at once, and has no ideas of its own. */
  let isCalm = false;
  // True from the moment the servers are offered until `goOn`. It stays true when the host picks
  // 'never', and the calm phase then goes on for him.
  let isWaitedFor = false;
  let isKeepAliveOff = false;
  let depth = 0;

  // Records the wish before acting, because `act` may raise events at once, and those must already
  // count for the new wish. A login that leaves the very same parameters object in place was
  // refused, so the former wish holds again.
  function ask(kind: Wish['kind'], user: string, isWelcome: boolean, act: () => void): void {
    note(`${kind} ${user}${isWelcome ? '' : ', who is not welcome'}`);
    const former = wish;
    const parameters = connectManager.getLoginParams();
    const mine = { kind, user, isWelcome, since: heard.length };
    wish = mine;
    act();
    const isLogin = kind === 'login' || kind === 'single sign-on';
    // `wish !== mine` means that an event during `act` made the host ask for something else. That
    // newer wish has to stay, and restoring `former` would lose it.
    if (!isLogin || connectManager.getLoginParams() !== parameters || wish !== mine) return;
    wish = former;
    note('  refused');
  }
  const logout = () => ask('logout', '', true, () => connectManager.logout());
  function login(isWelcome = chance(0.85)): void {
    const user = pick('al', 'bo');
    const password = isWelcome ? PASSWORDS[user] : 'geheim-falsch';
    const gate = chance(0.4) ? { ...GATE } : undefined;
    ask('login', user, isWelcome, () => connectManager.login(user, password, false, gate, PRIVATE));
  }
  function signOn(): void {
    const user = pick('al', 'bo');
    const id = company.web.openSession(user);
    ask('single sign-on', user, true, () => connectManager.loginWithSessionID(`${user}@REALM`, id, undefined, PRIVATE));
  }
  function join(): void {
    const isWelcome = chance(0.9);
    const accessCode = isWelcome ? company.accessCode : 'geheim-falsch';
    const conference = { accessCode, phone: pick(undefined, '5001'), webPassword: 'geheim-web' };
    ask('conference', 'Guest', isWelcome, () => connectManager.joinConfUsingAccessCode('Guest', conference));
  }
  function goOn(): void {
    // Cleared before the call, so that servers offered during the call can set it again.
    isWaitedFor = false;
    if (connectManager.getLoginParams().kerberosSessionId) connectManager.loginWithSessionID_After_GetServers();
    else connectManager.login_After_GetServers();
  }
  // Plays a host that answers the offer at its own pace. 'twice' goes on in a microtask and again
  // after at most 60 seconds, when another login may already be under way.
  function acceptServers(): void {
    isWaitedFor = true;
    const way = isCalm ? 'soon' : pick('now', 'soon', 'late', 'twice', 'never');
    note(`  the host goes on ${way}`);
    if (way === 'now') goOn();
    if (way === 'soon' || way === 'twice') queueMicrotask(goOn);
    if (way === 'late' || way === 'twice') setTimeout(goOn, upTo(2000, 60_000));
  }
  const events = ['ConnectSuccess', 'Disconnect', 'ConnectError', 'ServersInfosLoaded', 'ErrorOccurred'];
  follow('connectManager', ...events.map((event) => `onConnectionMgr_${event}`));
  onEvent((event) => {
    const name = event.name.replace('onConnectionMgr_', '');
    const data = (event.data[0] ?? {}) as Heard['data'];
    heard.push({ name, data });
    const details = ['cause', 'source', 'code', 'useridZuk', 'useridQad'].map((key) => data[key]);
    note(`  ${[name, ...details].filter(Boolean).join(' ')}`);
    if (name === 'ServersInfosLoaded') acceptServers();
    else if (!isCalm && depth < 3 && chance(0.05)) {
      // Counts how deeply requests made from within event handlers are nested. Three levels are
      // the limit, otherwise a request that raises an event at once could go on without end.
      depth++;
      pick(login, logout, signOn, join)();
      depth--;
    }
  });

  // Who is connected

  const sessions = () => company.web.sessions.map((id) => id.replace(/^fws-\d+-/, '')).join();
  // Names are joined without removing duplicates: two pipes of one user give `al,al`, which
  // differs from `al`, so a pipe left over counts as an error in `isConnected`.
  const pipes = () => Array.from(weather.pipes.values(), ({ user }) => user).join();
  // Demands that three views agree: what the host was told last, what the manager says of itself,
  // and what the server holds. For al with only `zuk` switched on, sessions must be `al`,
  // `isLoggedInQad` false and pipes empty.
  function isConnected(): boolean {
    if (wish.kind === 'logout') return false;
    const { zuk, qad } = connectManager.getConnectionMode();
    const { zukConnectionState, isLoggedInQad } = connectManager;
    const told = heard.filter(({ name }) => /^(ConnectSuccess|Disconnect|ConnectError)$/.test(name)).at(-1);
    // A channel that is switched off is told as a disconnection.
    const isTold = told?.name === 'ConnectSuccess' || (told?.name === 'Disconnect' && !(zuk && qad));
    const hasSession = zukConnectionState === 'loggedin' && sessions() === wish.user;
    return isTold && (hasSession || !zuk) && isLoggedInQad === qad && pipes() === (qad ? wish.user : '');
  }
  /** Whether he needn't be connected: after some failures it is up to the host to log in again. */
  function isExcused(): boolean {
    const told = heard.slice(wish.since);
    // Gives -1 without a success, and the search for an end then starts at 0. With ConnectError,
    // ConnectSuccess and a LOGOUT disconnection it gives 1, so only the disconnection is looked
    // at. After a login with both channels on, even that excuses nothing, as `isFinal` is false.
    const success = told.map(isSuccess).lastIndexOf(true);
    const end = told.slice(success + 1).find((event) => event.name === 'ConnectError' || isLogout(event));
    const { zuk, qad } = connectManager.getConnectionMode();
    // Whoever was in on both channels is in again, even if a server has refused him meanwhile.
    const isFinal = success < 0 || wish.kind !== 'login' || !zuk || !qad;
    return end !== undefined && isFinal;
  }

  // What happens

  const { identify } = company.session;
  // `shut` is a constant of its own because it is recognised by identity after the pick; an equal
  // array written inline would not match.
  function refuse(): void {
    const shut: [string, string] = ['buddies', 'not_available'];
    const reason = pick<[string?, string?]>(['operator', 'unknown'], ['timeout'], [], ['x', 'no_login_cookie'], shut);
    // With this reason the server lets nobody in until all is well.
    if (reason === shut) company.session.identify = () => shut;
    company.session.push('LoginFailed', ...reason);
  }
  function switchChannel(): void {
    const { zuk, qad } = connectManager.getConnectionMode();
    // After a logout, switching a channel on brings nobody back.
    if (wish.kind === 'logout') connectManager.setConnectionMode({ zuk: !zuk, qad: true });
    // Also ends the logout case, since `isConnected` is false for that wish. The steps below
    // therefore only run for a user who is fully connected.
    if (wish.kind === 'conference' || isKeepAliveOff || !isConnected()) return;
    if (zuk && qad) connectManager.setConnectionMode(pick({ zuk: false, qad: true }, { zuk: true, qad: false }));
    else if (!zuk) connectManager.enableZukConnectionMode();
    else if (connectManager.qadConnectionState !== 'disconnected') connectManager.enableQadConnectionMode();
  }
  function switchKeepAlive(): void {
    if (!isKeepAliveOff && !isConnected()) return;
    const count = heard.length;
    if (isKeepAliveOff) connectManager.enableKeepAlive();
    else connectManager.disableKeepAlive();
    // The flag flips only if no ErrorOccurred was heard during the call. A failed attempt leaves
    // it as it was, and the calm phase tries again every five minutes.
    if (!heard.slice(count).some(({ name }) => name === 'ErrorOccurred')) isKeepAliveOff = !isKeepAliveOff;
  }
  function movePhone(): void {
    // Emptying both sets first means that at most one address is out of reach after a move;
    // `undefined` leaves both reachable.
    company.unreachable.clear();
    company.swallowing.clear();
    const address = pick(undefined, PRIVATE, PUBLIC);
    // Outside, the company's own address refuses all requests. On one day in three it swallows them.
    const isSwallowed = address === PRIVATE && seed % 3 === 0;
    if (address) company[isSwallowed ? 'swallowing' : 'unreachable'].add(address);
  }
  function endSession(): void {
    // Half of the time the pipe stays open after the announcement, so the phone has to cope with
    // the message alone.
    company.session.push('EndSession', pick('logout', 'server_restart', 'attempting_reconnect', 'kicked', ''));
    if (chance(0.5)) company.session.pipe?.end();
  }
  function askServices(): void {
    pick(
      () => zukProtocol.refreshDevicesState(() => {}),
      () => zukProtocol.getMyGroups(() => {}),
      () => zukProtocol.doKeepAliveZUK(),
      () => server.send(undefined, undefined, 'set_presence', { state: '1' }),
      () => server.sendBIX(undefined, undefined, 'bix', { settings: 'user' }),
    )();
  }

  // The weights add up to 64, so a login comes up in 8 of 64 draws. The order counts as well:
  // `happen` walks down the list, and moving an entry gives the known seeds other days.
  const deeds: Deed[] = [
    [8, 'a login', () => login()],
    [3, 'a single sign-on', signOn],
    [1.5, 'a guest', join],
    [6, 'a logout', logout],
    [1, 'the host goes on', goOn],
    [2, 'a channel is switched', switchChannel],
    [2, 'the keep-alive is switched', switchKeepAlive],
    [3, 'the phone has changed its network', () => connectManager.checkNetworkConnection()],
    [5, 'an operation', askServices],
    [5, 'the network is away', () => weather.breakOff()],
    [3, 'the network swallows everything', () => weather.swallow()],
    [4, 'the phone moves', movePhone],
    [4, 'the servers have their moods', () => Object.assign(weather, { faults: pick(0, 0.05, 0.2, 0.6) })],
    [3, 'the web services forget their sessions', () => company.web.loseSessions()],
    [4, 'the pipe breaks', () => company.session.pipe?.cut()],
    [1, 'the pipe ends', () => company.session.pipe?.end()],
    [2, 'the pipe falls silent', () => weather.silencePipes()],
    [2, 'half a line comes', () => company.session.pipe?.write('Server.UpdateCall("a')],
    [2, 'the server ends the session', endSession],
    [1.5, 'the server refuses the user', refuse],
    [1, "the server doesn't know the user any more", () => company.session.push('HandleError', 'not_signed_in')],
  ];
  /** What is wrong after a while in which all was well. */
  async function judge(): Promise<string | undefined> {
    const told = heard.slice(wish.since);
    if (wish.kind === 'logout') {
      // Exactly one is right: none leaves the host waiting, and a second would report the same
      // logout again.
      const ends = told.filter(isLogout).length;
      if (ends !== 1) return `the logout has been told ${ends} times`;
      const isTold = told.slice(told.findIndex(isLogout)).some(isSuccess);
      const isIn = isTold || connectManager.isLoggedInQad || pipes() || sessions();
      const { requests } = weather;
      // More than an hour passes in which nothing may be sent. A timer still pending afterwards
      // also counts as not being left alone.
      await seconds(4000);
      const isBusy = weather.requests > requests || vi.getTimerCount() > 0;
      return isIn || isBusy ? 'whoever logged out is not left alone' : undefined;
    }
    if (!wish.isWelcome) {
      // A success at any time since the request is wrong here, even if an error followed it.
      const isRight = !told.some(isSuccess) && told.some(({ name }) => name === 'ConnectError');
      return isRight ? undefined : 'whoever is not welcome has to be told so';
    }
    if (isConnected()) return vi.getTimerCount() > 6 ? 'timers are left behind' : undefined;
    return isExcused() ? undefined : `${wish.user} isn't connected: sessions of ${sessions()}, pipes of ${pipes()}`;
  }

  login(true);
  for (let episode = 0; episode < 3 && !problems.length; episode++) {
    isCalm = chance(0.3);
    // The count is a fraction: 2.3 gives three deeds, at 2.3, 1.3 and 0.3. Sixteen is the most.
    for (let count = upTo(16); count > 0; count--) {
      happen(deeds, note);
      // One of the bounds is picked first, then a part of it, so pauses of milliseconds come up as
      // often as those of many minutes. The deed before is not awaited and may still be running.
      await seconds(upTo(0, 0.002, 0.01, 0.05, 0.3, 2, 5, 10, 30, 100, 400, 3000));
    }
    note('all is well');
    isCalm = true;
    weather.clear();
    // Takes back what `refuse` may have put there; otherwise the server would let nobody in during
    // the calm.
    company.session.identify = identify;
    if (isWaitedFor) goOn();
    const { requests } = weather;
    for (let minute = 0; minute < 75; minute++) {
      if (isKeepAliveOff && minute % 5 === 0) switchKeepAlive();
      await seconds(60);
    }
    // 800 requests in 75 minutes are between ten and eleven a minute. Beyond that the phone is
    // taken to be retrying without pause, and `judge` isn't asked.
    const problem = weather.requests > requests + 800 ? 'the servers get no rest' : await judge();
    if (problem) problems.push(problem);
    // Whatever has been, the next user can log in.
    logout();
    await seconds(30);
    login(true);
    await seconds(120);
    // Counting from `wish.since` keeps successes of earlier logins from passing for this one.
    if (!heard.slice(wish.since).some(isSuccess)) problems.push('the next user is not let in');
  }
  return { problems, story: story() };
}

testDays('day %i ends well', KNOWN, live);
