/*
 * Checks how the phone's client keeps its session with the company server: signing in, holding the
 * pipe, noticing that it is dead, repairing it and signing out. In each test, server is the client
 * that is told what to do, while session is the company's side, whose replies are set with answer.
 * The results are the events in told and the commands that session has counted. All tests but the
 * last run under a fake clock that wait moves on by seconds; the last uses a real connection and
 * polls.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getErrorHandler } from '../web/src/infrastructure/model/serverErrors';
import { nodeHttp } from '../web/src/platform/node';
import type { Reply } from './server';
import { line } from './server/sessionServer';
import { ADDRESS, type Session, startSession, wait } from './testing/session';

/**
 * Filled anew before each test under the fake clock, and by the last test itself. The tables of
 * test.each are built earlier than that, so their steps must be functions that read these
 * variables when they run.
 */
let company: Session['company'];
let session: Session['session'];
let server: Session['server'];
let told: Session['told'];

const BREAK = ['onLogout', 'attempting_reconnect', undefined];
/**
 * Leaves a command without any reply, so that the client's request stays open.
 */
const silence = () => {};
/**
 * Lets an answer come some seconds later. The default is the sign-in answer in force when late is
 * called, so the result can replace that answer without calling itself.
 */
const late =
  (seconds: number, answer = session.answerOf('signin')) =>
  (...request: Parameters<typeof answer>) =>
    setTimeout(() => answer(...request), seconds * 1000);
const refuse = (_command: unknown, reply: Reply) => reply.send(500);

describe('under a fake clock', () => {
  beforeEach(async () => {
    ({ company, session, server, told } = await startSession());
    getErrorHandler(server);
  });
  afterEach(() => vi.useRealTimers());

  // Signs in and forgets the events of it. The array is emptied in place, because the listeners go
  // on writing to the same one.
  function signIn(): void {
    server.logIn();
    wait(1);
    told.length = 0;
  }

  test('a token signs the user in and opens the pipe', () => {
    const publicInfo = { server: 'uc.example.com', username: 'al', password: 'é' };
    server.setNetworkDomain(ADDRESS, publicInfo);
    server.setRemoteWorker(true);
    server.setCallDataFilters({ request_jeb_leg_data: 'anonymous;state' });
    server.setKeepAlive('10');
    server.logIn();
    wait(1);
    expect(told).toEqual([['onLogin', false]]);
    expect(session.commands.map(({ action, request }) => [action, request.headers['authorization']])).toEqual([
      ['signin', 'Basic YWw6w6k='],
      ['open_server_interface', 'Basic YWw6w6k='],
    ]);
    expect(session.commands[0]?.request.body).toBe('action=signin&external_auth_cookie=KVUCSSO%3Dsid-4711');
    expect(session.commands[1]?.request.query.replace(/x=[\d.]+/, 'x=')).toBe(
      'action=open_server_interface&api_scope=QadEvt4Mdw&optimization=keepalive_interval%3D15&x=' +
        '&push_params=client_type%3DQOR%3Bjeb_events%3Dall&request_jeb_leg_data=anonymous%3Bstate&mode=simple',
    );
  });

  // Held replies keep their connections busy, so the arrivals show who gets the next free place.
  // Uploads take at most three of the four, which leaves one for questions; where both wait for a
  // place that either may take, the upload goes first. The send_im is answered although all four
  // are taken.
  test('uploads and questions that get no answer take four of the six connections of a web view together', () => {
    signIn();
    const held: Reply[] = [];
    const arrived: string[] = [];
    for (const name of ['upload', 'get_a', 'get_b', 'get_c', 'get_d']) {
      session.answer(name, (_command, reply) => {
        arrived.push(name);
        held.push(reply);
      });
    }
    const upload = () => server.sendForm(() => {}, 'upload', new FormData());
    const ask = (...questions: string[]) => questions.forEach((name) => void server.send(null, null, name));
    const left = () => {
      wait(20);
      return arrived.splice(0);
    };
    for (let index = 0; index < 4; index++) upload();
    ask('get_a', 'get_b');
    const isAnswered = vi.fn();
    server.send(null, isAnswered, 'send_im');
    expect(left()).toEqual(['upload', 'upload', 'upload', 'get_a']);
    expect(isAnswered).toHaveBeenCalled();
    const answer = (index: number) => {
      held[index]?.send(200);
      return left();
    };
    // Replies are held in order of arrival: 0 to 2 are uploads, 3 is get_a. Its end lets in get_b,
    // as three uploads still run; the end of an upload then lets in the fourth.
    expect([answer(3), answer(0)]).toEqual([['get_b'], ['upload']]);
    ask('get_c', 'get_d');
    expect(answer(1)).toEqual(['get_c']);
    upload();
    // Uploads 2 and 5 and questions 4 and 6 are running, so the new upload waits. When get_b (4)
    // ends, it overtakes get_d, which takes the place of upload 2 afterwards.
    expect([left(), answer(4), answer(2)]).toEqual([[], ['upload'], ['get_d']]);
  });

  test('a silent pipe is repaired, waiting longer and longer until the server answers', () => {
    signIn();
    let start = 0;
    const probes: number[] = [];
    session.answer('display', (_command, reply) => {
      probes.push(Math.floor((Date.now() - start) / 1000));
      reply.send(500);
    });
    server.subscribe(undefined, 'EndSession', () => {
      start ||= Date.now();
    });
    wait(209);
    expect(told).toEqual([]);
    wait(1);
    expect(told).toEqual([BREAK]);
    wait(140);
    // Seconds since the break. After the first 5 s the gaps are 1, 2, 3, 4 and 4 s, then four of 5
    // s, four of 10 s and three of 20 s.
    expect(probes).toEqual([5, 6, 8, 11, 15, 19, 24, 29, 34, 39, 49, 59, 69, 79, 99, 119, 139]);
    session.answer('display', '');
    told.length = 0;
    wait(20);
    expect(told).toEqual([['onLogin', true]]);
    // A break of the next session is mended after the first delay again.
    session.pipe?.end();
    wait(4);
    expect([told.pop(), session.count('signin')]).toEqual([BREAK, 2]);
    wait(2);
    expect([told.pop(), session.count('signin')]).toEqual([['onLogin', true], 3]);
  });

  test.each([
    [6, 30],
    [20, 90],
    [30, 120],
  ])('a broken pipe is repaired where each answer takes %d s', (delay, atMost) => {
    // The sign-in must come before the delay is set, as signIn waits for one second only.
    signIn();
    company.delayRequests(delay);
    session.pipe?.cut();
    wait(atMost);
    expect([told.at(-1), session.count('signin')]).toEqual([['onLogin', true], 2]);
  });

  test('one question at a time waits for a busy server, and a new one when the network may have changed', () => {
    signIn();
    const begin = Date.now();
    const asked: number[] = [];
    session.answer('display', ({ request }, reply) => {
      if (!request.query) asked.push(Math.round((Date.now() - begin) / 1000));
      if (asked.length > 3) setTimeout(() => reply.send(200, 'SIP/2.0 400 Bad SIP'), 20_000);
    });
    session.pipe?.cut();
    wait(250);
    server.doKeepAliveQAD();
    wait(350);
    // The last questions are refused after 20 s each.
    expect(asked).toEqual([21, 215, 265, 465, 500, 535, 570]);
    expect(session.count('signin')).toBe(1);
  });

  test.each([
    ['a sign-in', () => server.logIn()],
    ['a break on purpose', () => server.breakAndDoNotRepairEventPipe()],
  ])('%s ends the wait for a busy server: the next repair has one of its own', (_name, step) => {
    signIn();
    let asked = 0;
    session.answer('display', ({ request }) => {
      if (!request.query) asked++;
    });
    session.pipe?.cut();
    wait(25);
    step();
    wait(1);
    server.breakEventPipe();
    server.restoreAndRepairEventPipe();
    wait(25);
    // One question before the step and one after it. If the first wait were still going on, the
    // second repair would not ask its own.
    expect(asked).toBe(2);
  });

  test('keep-alive messages hold the session for days', () => {
    signIn();
    for (let hour = 0; hour < 72; hour++) {
      for (let minute = 0; minute < 60; minute += 2) {
        session.push('KeepAlive', 120);
        wait(120);
      }
    }
    // In 72 hours with a keep-alive every two minutes there is no event and no second sign-in, and
    // the settings are asked for once an hour.
    expect([told, session.count('signin'), session.count('bix_user_settings')]).toEqual([[], 1, 72]);
  });

  test('the connection probe asks the pipe for a sign of life', () => {
    signIn();
    const onDead = vi.fn();
    server.doKeepAliveQAD(onDead);
    wait(16);
    expect([onDead.mock.calls.length, told]).toEqual([0, []]);
    // By default the server answers this command and also writes relogin_ready into the pipe. With
    // the empty text the command still succeeds, but the pipe stays silent and counts as dead.
    session.answer('prepare_for_relogin', '');
    server.doKeepAliveQAD(onDead);
    wait(16);
    expect([onDead.mock.calls.length, told]).toEqual([1, [BREAK]]);
  });

  test('a failed command starts the probe, one that was cleared away does not', () => {
    signIn();
    session.answer('slow', silence);
    session.answer('broken', refuse);
    server.send(undefined, undefined, 'broken');
    wait(1);
    expect(session.count('prepare_for_relogin')).toBe(1);
    for (const _ of [1, 2]) server.sendBIX(undefined, () => {}, 'slow', {});
    server.breakAndDoNotRepairEventPipe();
    // Longer than an hour, so the hourly bix_user_settings would show here if the break had not
    // stopped it.
    wait(4000);
    expect([session.count('prepare_for_relogin'), session.count('bix_user_settings')]).toEqual([1, 0]);
  });

  test.each([
    ['the server ends the session', () => session.push('EndSession', 'server_restart', 1, 7), 'server_restart', 7],
    ['the pipe is broken on purpose', () => server.breakEventPipe(), 'attempting_reconnect', undefined],
  ])('when %s, the repair is told first, and then the reason', (_name, end, reason, errno) => {
    signIn();
    end();
    wait(1);
    expect(told).toEqual([BREAK, ['onLogout', reason, errno]]);
    wait(5);
    expect(told.at(-1)).toEqual(['onLogin', true]);
  });

  const nothing = () => {};
  const cut = () => session.pipe?.cut();
  // Each row brings the client into another state: its first step runs before the sign-in and can
  // change the server's answers, its second runs after it.
  test.each([
    ['while the sign-in waits', () => session.answer('signin', silence), nothing],
    ['while the sign-in is slow', () => session.answer('signin', late(2)), nothing],
    ['after a refused sign-in', () => session.answer('signin', refuse), nothing],
    ['while the pipe opens', () => session.answer('open_server_interface', silence), nothing],
    ['after the first data', () => session.greeting.splice(1), nothing],
    ['when signed in', nothing, nothing],
    ['during the last wait for a keep-alive', nothing, () => wait(190)],
    ['while a repair waits', nothing, cut],
    ['while a repair asks', () => session.answer('display', silence), () => [cut(), wait(6)]],
    ['while a repair waits for a busy server', () => session.answer('display', late(20)), () => [cut(), wait(22)]],
    ['while a restore is planned', nothing, () => session.push('HandleError', 'not_signed_in')],
  ])('after a sign-out %s, nothing signs in again', (_name, prepare, goOn) => {
    prepare();
    signIn();
    goOn();
    wait(0.5);
    told.length = 0;
    // The usual answer ends the pipe at once. Without it the pipe stays open for the lines that
    // are pushed below.
    session.answer('signout', silence);
    server.logOut();
    const count = session.count('signin');
    // The server may still let the user in before it closes the pipe.
    session.push('KeepAlive', 120);
    session.push('LoginSucceeded');
    wait(1);
    session.pipe?.end();
    wait(1000);
    server.forceRestartKeepAlive();
    wait(1000);
    const ends = told.filter(([event]) => event !== 'onLogin');
    expect([session.count('signin'), ends]).toEqual([count, [['onLogout', 'logout', undefined]]]);
  });

  test('a sign-in without an answer fails once, and not when a newer one has begun', () => {
    // Must be made before silence replaces the sign-in answer, or it would only delay the silence.
    const inTime = late(41);
    session.answer('signin', silence);
    server.logIn();
    wait(41);
    server.logIn();
    wait(41);
    // After 82 s the first sign-in has been superseded and the second is 41 s old, so no failure
    // has been told.
    expect(told).toEqual([]);
    wait(200);
    expect(told).toEqual([['onLoginError', 'timeout', undefined]]);
    // An answer just in time is a success.
    session.answer('signin', inTime);
    session.answer('open_server_interface', late(2, session.answerOf('open_server_interface')));
    told.length = 0;
    server.logIn();
    wait(60);
    expect(told).toEqual([['onLogin', false]]);
  });

  test('what an older pipe still says harms no newer session', () => {
    const open = session.answerOf('open_server_interface');
    // Takes the first pipe without opening it, so that the first sign-in hangs.
    session.answer('open_server_interface', (_command, reply) => {
      session.pipe = reply;
    });
    server.logIn();
    wait(1);
    session.answer('open_server_interface', open);
    session.answer('signin', late(0.9));
    server.logIn();
    wait(0.5);
    // The second sign-in is answered only at 0.9 s, so session.pipe is still the first one. It
    // sends the start of a line and breaks off, which must neither end the newer sign-in nor start
    // a repair.
    session.pipe?.write('S');
    session.pipe?.cut();
    wait(100);
    expect([told, session.count('signin')]).toEqual([[['onLogin', false]], 2]);
  });

  // In the first row the refusal is a text under status 200; in the second the pipe gets a 500
  // without a body. Neither failure is told at once: after 1.9 s there is still no event.
  test.each([
    ['refused', () => session.answer('signin', 'SIP/2.0 400 Bad SIP')],
    ['followed by a pipe that never speaks', () => session.answer('open_server_interface', refuse)],
  ])('a sign-in that is %s has failed', (_name, prepare) => {
    prepare();
    server.logIn();
    wait(1.9);
    expect(told).toEqual([]);
    wait(100);
    expect([told, session.count('signin')]).toEqual([[['onLoginError', 'timeout', undefined]], 1]);
  });

  test('a pipe that has spoken is repaired, even if it was an error page', () => {
    const open = session.answerOf('open_server_interface');
    // Unlike the empty 500 above, this reply has a body, which counts as speech, so a repair
    // follows. As nobody was signed in before, its success is told as onLogin with false.
    session.answer('open_server_interface', (_command, reply) => reply.send(503, '<p>Busy</p>'));
    server.logIn();
    wait(1);
    session.answer('open_server_interface', open);
    wait(5);
    expect(told).toEqual([BREAK, ['onLogin', false]]);
  });

  test.each([
    ['closes', () => session.pipe?.end()],
    ['leaves open', () => session.push('KeepAlive', 120)],
  ])('a sign-in that the server refuses is told once and not repeated when it %s the pipe', (_name, goOn) => {
    session.greeting[2] = line('LoginFailed', 'operator', 'not_allowed');
    server.logIn();
    wait(1);
    goOn();
    wait(1000);
    expect([told, session.count('signin')]).toEqual([[['onLoginError', 'not_allowed', undefined]], 1]);
  });

  test('a sign-in whose session ends in its first data has failed', () => {
    // Both lines are one text and so go out in one write. No BREAK is expected, as this ending
    // starts no repair.
    session.greeting = [session.greeting[0] + line('EndSession', 'server_restart', 1, 7)];
    server.logIn();
    wait(1000);
    expect(told).toEqual([
      ['onLogout', 'server_restart', 7],
      ['onLoginError', 'timeout', undefined],
    ]);
  });

  test('a session that the server no longer knows is restored, unless it was broken on purpose or the user is signing out', () => {
    signIn();
    session.push('HandleError', 'not_signed_in');
    wait(1);
    expect(told).toEqual([['onLogout', 'eventPipe_Manualy_Stopped', undefined]]);
    wait(10);
    expect(told.slice(1)).toEqual([BREAK, ['onLogin', true]]);
    session.push('HandleError', 'not_signed_in');
    wait(1);
    // Comes while the restore is still pending, and calls it off.
    server.breakAndDoNotRepairEventPipe();
    wait(100);
    expect(session.count('signin')).toBe(2);
    server.restoreAndRepairEventPipe();
    wait(10);
    session.answer('signout', silence);
    server.logOut();
    session.push('HandleError', 'not_signed_in');
    wait(100);
    expect(session.count('signin')).toBe(3);
  });

  test('who signs out as a repair ends his command stays signed out', () => {
    signIn();
    session.answer('slow', silence);
    // The callback runs when the repair ends the unanswered command, so the sign-out falls into
    // the middle of that repair.
    server.send(undefined, () => server.logOut(), 'slow');
    wait(1);
    session.pipe?.cut();
    wait(100);
    expect(session.count('signin')).toBe(1);
  });

  test('a repair goes on that begins as an earlier one ends a command', () => {
    signIn();
    session.answer('slow', silence);
    // Starts a second repair from within the first; together they must sign in just once more.
    server.send(undefined, () => server.restoreAndRepairEventPipe(), 'slow');
    wait(1);
    session.pipe?.end();
    wait(10);
    expect(session.count('signin')).toBe(2);
  });

  test('background mode closes the pipe and opens it again, unless the user has signed out', () => {
    signIn();
    const network = server.getNetwork();
    network.setBackgroundMode(true);
    network.setBackgroundMode(true);
    wait(300);
    expect([told, session.count('signin')]).toEqual([[['onLogout', 'eventPipe_Manualy_Stopped', undefined]], 1]);
    network.setBackgroundMode(false);
    wait(6);
    expect(told.at(-1)).toEqual(['onLogin', true]);
    session.answer('signout', silence);
    server.logOut();
    server.breakEventPipe();
    wait(30);
    network.setBackgroundMode(true);
    network.setBackgroundMode(false);
    wait(300);
    expect(session.count('signin')).toBe(2);
  });

  test('what is no message is logged and skipped', () => {
    server.enableLog = true;
    signIn();
    const heard: unknown[] = [];
    server.subscribe(undefined, 'ClientMessage', (...args) => heard.push(args));
    const bad = ['<html>', 'x', '', 'Server.Unknown(1);', 'Server.ClientMessage("secret);', 'Server.log("x");'];
    bad.push('Server.ClientMessage("\u0001");', 'Server.ClientMessage(alert(1));', 'Server.ClientMessage("a");\r');
    // Each bad text shares its write with a good message that quotes it, so heard shows that the
    // next line survives.
    for (const text of bad) session.pipe?.write(`${text}\n${line('ClientMessage', 'al', 'Al', 1, text)}`);
    wait(1);
    expect(heard).toEqual(bad.map((text) => ['al', 'Al', 1, text]));
    const skipped = server.logData.filter((text) => text.includes('Ignore it.')).map((text) => text.slice(-30));
    // Seven of the nine texts leave an entry, with name and length; "x" and the empty one are
    // dropped without any.
    expect(skipped).toEqual([
      expect.stringContaining('(no name, 6 characters)'),
      expect.stringContaining('(Unknown, 18 characters)'),
      expect.stringContaining('(ClientMessage, 30 characters)'),
      expect.stringContaining('(log, 16 characters)'),
      expect.stringContaining('(ClientMessage, 26 characters)'),
      expect.stringContaining('(ClientMessage, 31 characters)'),
      expect.stringContaining('(ClientMessage, 27 characters)'),
    ]);
  });
});

test('over a network, lines arrive whole however they are cut', async () => {
  const started = await startSession(async (company) => ({
    http: nodeHttp({ 'uc.example.com': await company.listen() }),
  }));
  ({ session, server, told } = started);
  const heard: string[] = [];
  server.subscribe(undefined, 'ClientMessage', (_from, _alias, _id, message) => heard.push(message));
  server.logIn();
  await expect.poll(() => told).toEqual([['onLogin', false]]);

  const bytes = new TextEncoder().encode(
    line('ClientMessage', 'al', 'Al', 1, 'é😀') + line('ClientMessage', 'al', 'Al', 2, 'b'),
  );
  // In UTF-8 é takes two bytes and the emoji four, so single bytes cut through characters as well
  // as lines. The pause gives each byte the time to leave on its own.
  for (const byte of bytes) {
    session.pipe?.write(Uint8Array.of(byte));
    await new Promise((resolve) => setTimeout(resolve, 1));
  }
  // Five characters two million times are 10 million characters, but 20 million bytes in the pipe:
  // JSON escapes the quote, the backslash and the tab, and € takes three bytes.
  const long = 'a"\\\t€'.repeat(2_000_000);
  session.push('ClientMessage', 'al', 'Al', 3, long);
  await expect.poll(() => heard.length).toBe(3);
  expect(heard.slice(0, 2)).toEqual(['é😀', 'b']);
  // Compared outside of expect, so that a failure doesn't print millions of characters.
  expect(heard[2] === long).toBe(true);

  server.logOut();
  await expect.poll(() => told.at(-1)).toEqual(['onLogout', 'logout', undefined]);
  await started.company.close();
});
