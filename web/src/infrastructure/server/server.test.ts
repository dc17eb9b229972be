/*
 * Runs a `CQORServer` against the session that `startSession` provides, and compares the commands
 * it sends, the messages its subscribers hear and the lines it logs. Before each test the logger
 * is directed into a new `lines` array. Tests prepare answers, call the server and then `wait(1)`
 * before they look at what came of a command or a login.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import { CQORServer } from '.';

let session: Session['session'];
let server: Session['server'];
let lines: string[];

beforeEach(async () => {
  ({ session, server } = await startSession());
  lines = [];
  server.enableLog = true;
  server.changeLogger((line) => lines.push(line), false);
});
afterEach(() => vi.useRealTimers());

const bodies = () => session.commands.map(({ request }) => request.body);

// An empty `display` counts as missing and becomes `none`, but `z: 0` is sent. `send` repeats a
// field for each item of an array, while `sendBIX` joins the items with commas and has `settings`
// as its default field. Half a surrogate pair goes out as U+FFFD, encoded %EF%BF%BD.
test('commands are encoded field by field, with their default last', () => {
  const onSend = vi.fn();
  server.subscribe(undefined, 'onSend', onSend);
  server.send(undefined, undefined, 'exit_im');
  server.send(undefined, undefined, 'a', { display: 'history', to: ['x y', "é'"], n: 1, b: true, bad: 'x\ud83d' });
  server.send(undefined, undefined, 'a', { display: '', z: 0 });
  server.sendBIX(undefined, undefined, 'bix', { ids: ['a', 'b'] });
  server.setBackgroundMode(true);
  wait(1);
  expect(bodies()).toEqual([
    'action=exit_im&display=none',
    "action=a&display=history&to=x%20y&to=%C3%A9'&n=1&b=true&bad=x%EF%BF%BD",
    'action=a&display=none&z=0',
    'ids=a%2Cb&settings=none',
    'action=set_optimization&keepalive=full&presence=none&display=none',
  ]);
  expect(onSend.mock.calls[3]).toEqual(['bix', 'bix', { ids: ['a', 'b'], settings: 'none' }]);
});

test('answers reach their callback; a conferencing answer is a document, and is announced afterwards', () => {
  session.answer('a', 'SIP/2.0 400 Bad SIP');
  session.answer('bix', '<x/>');
  session.answer('broken', '<x>');
  const heard: unknown[] = [];
  server.subscribe(undefined, 'onSendComplete', (_api, action, args, document, success) =>
    heard.push([action, args, document?.documentElement.tagName, success]),
  );
  const receiver = { name: 'me' };
  server.send(
    receiver,
    function (text, success) {
      heard.push([this.name, text, success]);
    },
    'a',
  );
  for (const action of ['bix', 'empty', 'broken']) {
    server.sendBIX(undefined, (document) => heard.push(document?.documentElement.tagName), action, { settings: 'x' });
  }
  // Neither this call without a callback nor the next one without arguments may add an entry to
  // `heard`.
  server.sendBIX(undefined, undefined, 'bix', {});
  server.sendBIX(undefined, () => heard.push('never'), 'bix', undefined as never);
  wait(1);
  // For the three conferencing actions the callback comes before `onSendComplete`. `empty` has no
  // answer prepared and fails without a document, while `broken` counts as a success with the
  // parser's error document.
  expect(heard).toEqual([
    ['me', 'SIP/2.0 400 Bad SIP', true],
    'x',
    ['bix', { settings: 'x' }, 'x', true],
    undefined,
    ['empty', { settings: 'x' }, undefined, false],
    'parsererror',
    ['broken', { settings: 'x' }, 'parsererror', true],
  ]);
  expect(lines.join('\n')).toContain('ERROR: XML parse error in sendBIX : ');
});

test('messages are heard once they are declared, and simulated ones like any other', () => {
  const heard: unknown[] = [];
  for (const name of ['UpdateCall', 'UpdateCallLeg', 'UpdateCallEnd', 'UpdatePresentation'] as const) {
    server.subscribe(undefined, name, (...args: unknown[]) => heard.push([name, ...args]));
  }
  // Before the login no message is declared yet, so this one goes unheard.
  server.forceSimulateEndPresentation('c1');
  expect(heard).toEqual([]);
  server.logIn();
  wait(1);
  server.simulateLegDropped('c1', 'r', 'l', 'al', 'bob', 'al', '123', 'audio');
  server.forceSimulateEndPresentation('c1');
  server.injectEventPipeEvent('UpdateCallEnd', '["c2"]');
  expect(() => server.injectEventPipeEvent('logIn', [])).toThrow('logIn');
  const leg = 'creator=al,statuscode=4,wuz_type= USER,userid=bob,statustype=dropped,override_phone=123';
  expect(heard).toEqual([
    ['UpdateCall', 'c1', 'owner=al'],
    ['UpdateCallLeg', 'c1', 'r', 'l', 'audio', ...leg.split(',')],
    ['UpdateCallEnd', 'c1'],
    ['UpdatePresentation', 'c1', '', '', '', -1],
    ['UpdateCallEnd', 'c2'],
  ]);
});

test('names that the server sends replace no operation', () => {
  session.greeting[0] = session.greeting[0]?.replace('"UpdateCall"', '"UpdateCall","qorEvent","__proto__","log"') ?? '';
  server.logIn();
  wait(1);
  // `get` is also the operation that reads a setting back below, so a preference of that name must
  // not overwrite it.
  session.pipe?.write('S.SetSystemPreferences("get=1","__proto__=1","dispatch=2","max_im_length=5");\nS.log("x");\n');
  session.push('SetFederatedServer', '__proto__=1', 'toString=2', 'a=b');
  wait(1);
  const values: unknown[] = [];
  server.settings.get('max_im_length', (value) => values.push(value));
  expect(values).toEqual(['5']);
  // Had the pair `toString=2` become the object's own `toString`, `String` would throw here.
  expect(String(server.settings.federatedServers[0])).toBe('[object Object]');
  expect(lines).toContain('ServerInterface.log(x)');
});

test('the log shows neither passwords nor message texts', () => {
  for (const [name, args] of [
    ['AddIM', ['c', 's', 'al', 'Al', 'bob', 'hello world', false]],
    ['AddIM', ['c', 's', 'al', 'Al', 'bob', '😀 secret']],
    ['AddDeferredEvent', [1, 'im', 2, 'c', 't', 'new', 'al', 'Al', 'hi, you']],
    ['SetVideoProfile', ['endpoint=e', 1, 'c', 'password=a,b', 'p']],
    ['JebEvent', ['c', { toString: 1 }]],
  ] as const) {
    // The password pair is masked by its position before the arguments are joined, so the comma in
    // it doesn't matter. A text that begins with an emoji leaves nothing to show. An object is
    // written as JSON; with a `toString` of 1, `String` would throw.
    server.qorEvent(name, [...args]);
  }
  server.send(undefined, undefined, 'send_im', { message: 'hello world', web_password: 'a(b' });
  expect(lines.slice(0, 6)).toEqual([
    'ServerInterface.AddIM(c,s,al,Al,bob,hello,...,false)',
    'ServerInterface.AddIM(c,s,al,Al,bob,)',
    'ServerInterface.AddDeferredEvent(1,im,2,c,t,new,al,Al,hi, y,...)',
    'ServerInterface.SetVideoProfile(endpoint=e,1,c,password=XXXXXX,p)',
    'ServerInterface.JebEvent(c,{"toString":1})',
    'Action: send_im message=hello...&web_password=XXXXXX&display=none',
  ]);
  expect(lines.join('\n')).not.toMatch(/world|a\(b/);
  // Months count from 0, so 2 is March, and 45 milliseconds are padded to `.045`.
  vi.setSystemTime(new Date(2026, 2, 7, 9, 5, 2, 45));
  server.changeLogger(undefined, true);
  server.log('x');
  expect(server.logData).toEqual(['[3/7 09:05:02.045] x']);
});

test('without a console, what is written there goes through the log', () => {
  vi.stubGlobal('console', undefined);
  const silent = new CQORServer();
  silent.enableLog = true;
  // The log may itself end in the console.
  silent.changeLogger((line) => console.log(lines.push(line)), false);
  // The values reach the log joined as `a 1`. The logger's own `console.log` comes while that line
  // is still being written and is dropped, so one line is left.
  console.warn('a', 1);
  vi.unstubAllGlobals();
  expect(lines).toEqual(['a 1']);
});
