/*
 * Checks how an instant-message session sends, receives, drops echoes and recovers what a broken
 * connection swallowed. Before each test a fresh signed-in session is set up, and three
 * subscriptions write what it dispatches into the shared `heard`, so order across event kinds can
 * be compared. Tests then play the server's part: they push events or set how a command is
 * answered, and move time on with `wait`. Results are read from `heard`, from `ims.IMs` and from
 * the commands that the session recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { CCall } from '../conversation';
import { CIM, CIMSession, type IMSurroundings } from '.';

let session: Session['session'];
let conversation: IMSurroundings;
let ims: CIMSession;
let heard: unknown[][];

beforeEach(async () => {
  const { server, ...rest } = await startSession();
  session = rest.session;
  server.logIn();
  wait(1);
  server.settings.username = 'al@uc';
  conversation = {
    call: new CCall('c1', server),
    pendingIMMembers: { 4: { userid: 'bo@uc' }, 7: { userid: 'cy@uc' } },
  };
  // Created after the sign-in. Had it heard `LoginSucceeded`, it would hold 0 as its count from
  // before the break, and `Initialize`, which sets the count with `??=`, could no longer change
  // it.
  ims = new CIMSession('c1', server, conversation);
  heard = [];
  ims.subscribe(undefined, 'onIM', (im) => heard.push([im.from, im.message]));
  ims.subscribe(undefined, 'onUserTyping', (...args) => heard.push(args));
  ims.subscribe(undefined, 'onError', (...args) => heard.push(args));
  // Drops what the setup sent, so that index 0 is the first command of the test itself.
  session.commands.length = 0;
});
afterEach(() => vi.useRealTimers());

const write = (message: string, to = '') => Object.assign(new CIM(), { message, to });
/**
 * Each call also moves the clock by 0.1 s, which counts towards the echo time limits below.
 */
const receive = (from: string, message: string, to = 'al@uc') => {
  session.push('AddIM', 'c1', '', from, 'Name', to, message, false, 7, 'text/html');
  wait(0.1);
};

test('a message goes to those whom it names, or to those whom none has reached yet', () => {
  session.answer('send_im', ({ fields }, reply) => reply.send(fields['recips'] === 'dee@uc' ? 500 : 200));
  const im = Object.assign(write('Hi'), { privileges: 'leader;participant' });
  ims.send(im);
  ims.join();
  ims.exit_im();
  ims.setIsTyping(true);
  // The same object is sent again with other recipients. The first command keeps "bo@uc;cy@uc" and
  // "0", because `send` builds its fields at once, and the list still holds one message.
  ims.send(Object.assign(im, { to: 'dee@uc', deferred: true }));
  wait(1);
  expect(ims.IMs).toEqual([im]);
  expect(im).toMatchObject({ from: 'al@uc', out: true, time: expect.any(Date) });
  // Both messages come before the error: `send` dispatches `onIM` at once, but a failure is known
  // only when the server answers.
  expect(heard).toEqual([
    ['al@uc', 'Hi'],
    ['al@uc', 'Hi'],
    ['im_action_failed', { callid: 'c1' }],
  ]);
  const sent = session.commands.slice(0, 5).map(({ fields: { display: _display, ...fields } }) => fields);
  const common = { action: 'send_im', callid: 'c1', message: 'Hi', content_type: 'text/plain', private: 'false' };
  expect(sent).toEqual([
    { ...common, recips: 'bo@uc;cy@uc', deferred: '0', privs: 'leader;participant' },
    { action: 'display', callid: 'c1' },
    { action: 'exit_im', callid: 'c1' },
    { action: 'is_typing', callid: 'c1', typing: '1' },
    { ...common, recips: 'dee@uc', deferred: '1', privs: 'leader;participant' },
  ]);
  expect(session.commands[1]?.fields['display']).toBe('im_win');
});

test('what others write and that they type is heard, but no echo of an own message', () => {
  receive('bo@uc', 'One');
  session.push('IMIsTyping', 'c1', 'bo', 1, 'bo@uc');
  session.push('IMIsTyping', 'c2', 'bo', 1, 'bo@uc');
  wait(0.1);
  ims.send(write('Two', 'bo@uc'));
  receive('bo@uc', 'Three');
  receive('al@uc', 'Two', 'bo@uc;al@uc');
  // No echo, since the recipients are spelt exactly as in the message sent; an echo spells them
  // otherwise.
  receive('al@uc', 'Two', 'bo@uc');
  // With the 0.1 s of `receive`, the copy just listed is 2.1 s old afterwards, beyond the 2 s for
  // further echoes.
  wait(2);
  receive('al@uc', 'Two', 'cy@uc');
  const typing = ['bo', '1', 'bo@uc'];
  const own = ['al@uc', 'Two'];
  expect(heard).toEqual([['bo@uc', 'One'], typing, own, ['bo@uc', 'Three'], own, own]);
  expect(ims.IMs[0]).toMatchObject({ id: '7', fromAlias: 'Name', contentType: 'text/html', source: 'qad', out: false });
});

test('on a slow network the echo of an own message comes late', () => {
  // Until the answer comes after 5 s, the message counts as sent at infinity, so its echo at 4 s
  // is in time. The second copy, at about 6.1 s, falls within 2 s of the answer; the third, at
  // about 8.2 s, doesn't.
  session.answer('send_im', (_command, reply) => void setTimeout(() => reply.send(200), 5000));
  ims.send(write('One', 'bo@uc'));
  wait(4);
  receive('al@uc', 'One', 'bo@uc;al@uc');
  wait(2);
  receive('al@uc', 'One', 'bo@uc;al@uc');
  expect(heard).toEqual([['al@uc', 'One']]);
  // He writes the same on another device.
  wait(2);
  receive('al@uc', 'One', 'bo@uc;al@uc');
  expect(heard).toHaveLength(2);
});

test('each message awaits one echo for half a minute, and what else comes was written elsewhere', () => {
  // True if the copy was swallowed as an echo, false if it was heard as a new message.
  const echo = (message: string, seconds: number) => {
    wait(seconds);
    const before = heard.length;
    receive('al@uc', message, 'bo@uc;al@uc');
    return heard.length === before;
  };
  for (let count = 0; count < 3; count++) ims.send(write('Ok', 'bo@uc'));
  // Echoes at once, after 3 s, and just before the half minute ends. The fourth "Ok" was written at another device.
  expect([echo('Ok', 0), echo('Ok', 3), echo('Ok', 26), echo('Ok', 0)]).toEqual([true, true, true, false]);
  ims.send(write('Late', 'bo@uc'));
  // The count is taken after the echo: three "Ok" sent, the fourth received, "Late" and its copy,
  // which came too late, make 6.
  expect([echo('Late', 31), ims.IMs.length]).toEqual([false, 6]);
});

test('the owner who has left hears nothing until he wants to be back', () => {
  const update = (...pairs: string[]) => {
    session.push('UpdateCall', 'c1', 'owner=al@uc');
    session.push('UpdateCallLeg', 'c1', 'p1', 'l1', 'audio', 'userid=al@uc', ...pairs);
    session.push('UpdateCallEnd', 'c1');
  };
  update('statustype=answered');
  receive('bo@uc', 'One');
  update('statustype=dropped');
  receive('bo@uc', 'Two');
  // The wish lasts for one message: receiving "Three" sets it back to false, so "Four" is ignored
  // again.
  conversation.ownerWantsToBeBackWithIMMedia = true;
  receive('bo@uc', 'Three');
  receive('bo@uc', 'Four');
  expect(heard).toEqual([
    ['bo@uc', 'One'],
    ['bo@uc', 'Three'],
  ]);
});

test('messages are merged in front of the others, or behind them', () => {
  const [a, b, c] = [write('a'), write('b'), write('c')];
  ims.merge([b]);
  ims.merge([c]);
  ims.merge([a], true);
  expect(ims.IMs).toEqual([a, b, c]);
});

test('whoever types as the connection breaks has stopped', () => {
  const type = (typing: number, login: string) => session.push('IMIsTyping', 'c1', login, typing, `${login}@uc`);
  type(1, 'bo');
  type(1, 'cy');
  type(0, 'cy');
  wait(0.1);
  // Forgets the typing events so far. As "cy" has already stopped, the break must report "bo"
  // alone.
  heard.length = 0;
  session.push('EndSession', 'server_restart');
  wait(0.1);
  expect(heard).toEqual([['bo', '0', 'bo@uc']]);
});

/** Messages in short: "bo:Ok al:Yes". */
const read = (texts: string) =>
  (texts ? texts.split(' ') : []).map((text) => {
    const [from, message] = text.split(':');
    return Object.assign(new CIM(), { from: `${from}@uc`, message });
  });
const inShort = (messages: readonly CIM[]) =>
  messages.map(({ from, message }) => `${from.split('@')[0]}:${message}`).join(' ');

// In "the same in turns" the last message heard, "Ok", stands twice in the server's text. The run
// of four matching messages that ends at the second "Ok" beats the run of two at the first, so
// just the fifth message is missing.
test.each([
  // The messages before a break, those that have come since, and those that the server keeps; the missing ones, and all in order.
  ['a message of the break', 'bo:Hi', 'bo:3', 'bo:Hi bo:2 bo:3', 'bo:2', 'bo:Hi bo:2 bo:3'],
  ['the same once more', 'bo:Ok', 'bo:Ok', 'bo:Ok bo:Ok bo:Ok', 'bo:Ok', 'bo:Ok bo:Ok bo:Ok'],
  [
    'the same in turns',
    'bo:A bo:Ok bo:A bo:Ok',
    '',
    'bo:A bo:Ok bo:A bo:Ok bo:A',
    'bo:A',
    'bo:A bo:Ok bo:A bo:Ok bo:A',
  ],
  ['nothing', 'bo:Hi al:Ok', 'bo:2', 'bo:Hi al:Ok bo:2', '', 'bo:Hi al:Ok bo:2'],
  ['nothing that was written before he came', 'bo:Hi', '', 'cy:Old bo:Hi', '', 'bo:Hi'],
  ['a first message, though he has written since', 'al:2', '', 'bo:1 al:2', 'bo:1', 'bo:1 al:2'],
  ['what he has written elsewhere', 'bo:Hi al:Ok', '', 'bo:Hi al:Ok al:Bye', 'al:Bye', 'bo:Hi al:Ok al:Bye'],
  ['none that he wrote as another came', 'al:Ok bo:Hi', '', 'bo:Hi al:Ok bo:2', 'bo:2', 'al:Ok bo:Hi bo:2'],
  ['one beside what got lost', 'bo:Hi al:X', 'al:Y bo:3', 'bo:Hi bo:2 bo:3', 'bo:2', 'bo:Hi al:X bo:2 al:Y bo:3'],
  ['one before what has come since the answer', 'bo:Hi', 'bo:3', 'bo:Hi bo:2', 'bo:2', 'bo:Hi bo:2 bo:3'],
  ['nothing in a text that breaks off', 'bo:1 bo:2', '', 'bo:1', '', 'bo:1 bo:2'],
])('after a break the server knows %s', (_what, before, since, kept, missing, all) => {
  ims.merge(read(before));
  // Fixes how many messages there were at the break, so it must stand between the two merges.
  session.push('Initialize', '11', 'al@uc');
  wait(0.1);
  ims.merge(read(since));
  expect(inShort(ims.complete(read(kept)))).toBe(missing);
  // In "one beside what got lost", "al:X" follows "bo:Hi", which it came after, and "al:Y" goes in
  // front of "bo:3", which it preceded.
  expect(inShort(ims.IMs)).toBe(all);
  // Asking again adds nothing. After a success the session counts as complete; with a text that
  // breaks off it stays incomplete, and the same text fails again.
  expect(inShort(ims.complete(read(kept)))).toBe('');
});
