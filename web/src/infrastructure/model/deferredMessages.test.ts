/*
 * Plays the server to a `CMessageList` and checks both of its sides: the events it tells and the
 * commands it sends. Each test starts with its own session, list and record. Pushed commands go in
 * through `session.push`, `told` gives what subscribers heard, and `sent` what went out. Both let
 * a moment pass and then empty their record, so every expectation covers only what came since the
 * previous reading.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import { CMessage, CMessageList, type DeferredMessage } from './deferredMessages';

let session: Session['session'];
let server: Session['server'];
let list: CMessageList;
let heard: unknown[];

beforeEach(async () => {
  ({ session, server } = await startSession());
  list = new CMessageList(server);
  server.logIn();
  wait(1);
  heard = [];
  list.subscribe(undefined, 'onAddMessage', ({ id, state }) => heard.push(`${id} ${state}`));
  // The counts are copied, so that a later change to the same object can't alter what was
  // recorded. They stay objects while messages become strings, by which `reconnect` tells them
  // apart.
  list.subscribe(undefined, 'onUpdateCount', (counts) => heard.push({ ...counts }));
});
afterEach(() => vi.useRealTimers());

const told = () => {
  wait(0.01);
  return heard.splice(0);
};
const sent = () => {
  wait(0.01);
  return session.commands
    .splice(0)
    .map(({ action, fields: { action: _action, display, ...fields } }) => [action, fields]);
};
const add = (id: string, state = 'new') =>
  session.push('AddDeferredEvent', id, 'im', 1_700_000_000, 'c1', '', state, 'bo@uc', 'Bo', `Text ${id}`);

test('the messages are those of the server, which says what becomes of them', () => {
  add('1');
  add('2', 'old');
  session.push('UpdateDeferredEventCount', 'im', '3', '2');
  session.push('UpdateDeferredEventCount', 'im', 4, 2);
  expect(told()).toEqual(['1 new', '2 old', { old: 3, new: 2 }, { old: 4, new: 2 }]);
  expect(list.get('1')).toMatchObject({ source: 'qad', callid: 'c1', time: '1700000000', message: 'Text 1' });
  sent();
  // Unknown ids are left out, which gives "1;2". The next two calls send nothing: one has a state
  // that isn't accepted, the other no known id.
  list.changeState(['1', 'unknown', '2'], 'old');
  list.changeState(['1'], 'lost');
  list.changeState(['unknown'], 'old');
  list.remove('all');
  expect(sent()).toEqual([
    ['modify_deferred_event', { read: '1;2' }],
    ['modify_deferred_event', { delete: 'all' }],
  ]);
  // Asking changes nothing in the list; subscribers hear of a new state only when the server
  // confirms it.
  expect(told()).toEqual([]);
  session.push('UpdateDeferredEvent', 'all', 'old');
  session.push('UpdateDeferredEvent', '2;3', 'deleted');
  expect([told(), list.get('2')]).toEqual([['1 old', '2 old', '2 deleted'], undefined]);
  // A message with a known id replaces the earlier one, also one in the list's first place.
  add('1');
  // Places are kept: the old "1" and the deleted "2" leave `undefined` behind, and the new "1"
  // goes to the end.
  expect([told(), list.messages.map((message) => message?.state)]).toEqual([['1 new'], [undefined, undefined, 'new']]);
  server.user.replace();
  expect([list.messages, list.getCounts(), heard]).toEqual([[], { old: 0, new: 0 }, []]);
});

test('after a break those have gone that the server no longer names', () => {
  /** Reconnects, and returns the messages announced. Nobody has heard what the server did during the break. */
  const reconnect = (...counts: [old: string | number, fresh: string | number]) => {
    session.push('Initialize', '11.1.2b003', 'al@uc');
    session.push('UpdateDeferredEventCount', 'im', ...counts);
    return told().filter((event) => typeof event === 'string');
  };
  for (const id of ['1', '2', '3']) add(id);
  told();
  expect(reconnect(1, 1)).toEqual([]);
  add('2');
  expect(told()).toEqual(['2 new']);
  // The connection breaks again before the server has named all messages.
  expect(reconnect(1, 1)).toEqual([]);
  // Two messages are announced, 1 old and 1 new. "2" is the first and "4" the second, and only
  // then are "1" and "3" given up.
  add('2');
  add('4', 'old');
  expect(told()).toEqual(['2 new', '4 old', '1 deleted', '3 deleted']);
  // Empty counts announce nothing, so nothing is deleted; zeros mean that no message is left.
  expect([reconnect('', ''), reconnect(0, 0), reconnect(0, 0)]).toEqual([[], ['2 deleted', '4 deleted'], []]);
  add('5');
  told();
  server.user.replace();
  expect(reconnect(0, 0)).toEqual([]);
});

test('more messages are asked for once the server has told how many there are', () => {
  sent();
  for (const delay of [0.4, 0.4, 0.9]) {
    list.getMore(25);
    wait(delay);
  }
  expect(sent()).toEqual([]);
  session.push('UpdateDeferredEventCount', 'im', 0, 1);
  wait(5);
  list.getMore(25);
  // Four calls for 25 end in just two commands, the first of them for 10.
  expect(sent()).toEqual([
    ['get_deferred_events', { number: '10' }],
    ['get_deferred_events', { number: '25' }],
  ]);
  session.push('Initialize', '11.1.2b003', 'al@uc');
  wait(1);
  list.getMore();
  expect(sent()).toEqual([]);
});

test('other sources count and change their own messages', () => {
  const own = (id: string, source: string, state: string): DeferredMessage =>
    Object.assign(new CMessage(), { id, source, state, addsToCount: true, time: undefined });
  const handler = vi.fn();
  list.registerHandler('mail', handler);
  list.add(own('m1', 'mail', 'new'));
  list.add(own('x1', 'fax', 'new'));
  list.add(own('x1', 'fax', 'new'));
  expect(told()).toEqual([{ old: 0, new: 1 }, 'm1 new', { old: 0, new: 2 }, 'x1 new', 'x1 new']);
  list.changeState(['m1', 'x1'], 'old');
  // "mail" has a handler, which gets "m1" and here does nothing, so "m1" stays new. The list
  // changes "x1" itself, in two steps: new falls from 2 to 1, then old rises to 1.
  expect([handler.mock.calls, told()]).toEqual([
    [[['m1'], 'old']],
    [
      { old: 0, new: 1 },
      { old: 1, new: 1 },
    ],
  ]);
  list.changeState('all', 'delete');
  expect([handler.mock.calls[1], told(), list.get('x1')]).toEqual([['all', 'delete'], [{ old: 0, new: 1 }], undefined]);
  list.updateCount({ new: 5 }, 'mail');
  list.updateCount({ new: 3 }, 'mail');
  // A source's count is added to the 1 for "m1" and replaces its previous one: 1 + 5, then 1 + 3.
  expect(told()).toEqual([
    { old: 0, new: 6 },
    { old: 0, new: 4 },
  ]);
});

test('a message is left for recipients who are away', () => {
  sent();
  expect([list.send('Call me', ''), list.send('Call me', 'bo@uc;cy@uc', 'text/html')]).toEqual([false, true]);
  const fields = {
    message: 'Call me',
    recips: 'bo@uc;cy@uc',
    content_type: 'text/html',
    send_mail: '1',
    deferred: '1',
  };
  expect(sent()).toEqual([['send_im', { ...fields, callid: expect.stringMatching(/^0\.\d+/) }]]);
});
