/*
 * Checks how messages and answers from the session server reach the objects that model the
 * session. A fresh session with a logged-in user is built before each test. The tests then push
 * messages or prepare answers, let time pass with wait, and compare what was collected. The wait
 * matters: expectations that stand before it would miss what is still under way.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import { CEventDispatcher } from '../events';
import { find, textOf } from '../formats/xmlReader';
import { hear } from '../server';
import { withSettings } from '../settings';
import { CClientMessage } from './clientMessage';
import { askConferencing, type ConferencingAnswer } from './conferencing';

let session: Session['session'];
let server: Session['server'];

beforeEach(async () => {
  ({ session, server } = await startSession());
  server.logIn();
  wait(1);
});
afterEach(() => vi.useRealTimers());

test('an object hears the pipe messages of its table, as texts, until it ends', () => {
  const heard: unknown[][] = [];
  const owner = new CEventDispatcher({});
  // Registered before the handler that throws, yet expected to run after it: the list below ends
  // with 'first', then 'last'. So the priority of 9 puts it behind, and an error in one handler
  // must not keep a message from the next.
  hear(owner, server, { UpdateCallEnd: () => heard.push(['last']) }, { priority: 9 });
  const stop = hear(
    owner,
    server,
    {
      DeleteDocument: (...args) => heard.push(args),
      UpdateCallEnd: () => {
        heard.push(['first']);
        throw new Error('oops');
      },
    },
    { about: '17' },
  );
  hear(owner, server, { DeleteDocument: (callid) => heard.push([callid]) }, { about: '' });
  session.push('DeleteDocument', '18', 1);
  // The number 17 still matches the text '17', and the 1 arrives as '1'. A null argument arrives
  // as undefined.
  session.push('DeleteDocument', 17 as never, 1);
  session.push('DeleteDocument', '17', null as never);
  session.push('UpdateCallEnd', '17');
  wait(1);
  expect(heard).toEqual([['17', '1'], ['17', undefined], ['first'], ['last']]);
  // Ends only the table that this hear call registered. The handler with priority 9 lives on until
  // unsubscribeAll, so each is tested with a message of its own and the count stays at 4.
  stop();
  session.push('DeleteDocument', '17', 1);
  owner.unsubscribeAll();
  session.push('UpdateCallEnd', '17');
  wait(1);
  expect(heard).toHaveLength(4);
});

test('the server names the fields of a record, but replaces nothing that the record stands on', () => {
  class Call extends withSettings(CEventDispatcher, 'id') {
    readonly id = 'c1';
    readonly legs = {};
    owner = '';
    override: string | undefined;
  }
  const call = new Call({});
  // Only 'owner' and the new name 'jeb.state' may get through. The latter is cut at its first
  // equals sign, which leaves 'a=b' as the value.
  const pairs = ['owner=al', 'id=x', 'legs=x', 'dispatch=x', '__proto__=x', 'constructor=x', 'jeb.state=a=b'];
  call.updateSettings(pairs);
  expect({ ...call }).toEqual({ id: 'c1', legs: {}, owner: 'al', override: undefined, 'jeb.state': 'a=b' });
  expect([call.settingsChanged(), call.settingsChanged('id'), call.settingsChanged('owner')]).toEqual([
    true,
    false,
    true,
  ]);
  // The same values again count as no change, so the answer concerns the latest update and doesn't
  // add up over earlier ones.
  call.updateSettings(pairs);
  expect(call.settingsChanged()).toBe(false);
});

test('a conferencing request ends in one of four ways', () => {
  const answers: ConferencingAnswer<string[]>[] = [];
  const names = (scope: Parameters<typeof find>[1]) => find('conference', scope).map(textOf);
  // Two vanity elements in one message give two errors that share code and text, while the info
  // message gives none. The code is read as a number.
  const error =
    '<message type="error" code="1600"><text>No</text><vanity>1</vanity><vanity>2</vanity></message><message type="info"/>';
  for (const answer of ['', `<ulvar_bix>${error}</ulvar_bix>`, '<ulvar_bix/>', '<r><conference>A</conference></r>']) {
    session.answer('bix', answer);
    askConferencing(server, 'bix', { settings: 'user;phone' }, names, (taken) => answers.push(taken));
    wait(1);
  }
  askConferencing(
    server,
    'bix',
    {},
    (): string[] => {
      // A reader that throws must not leave the caller waiting: the callback still runs, with
      // 'unanswered'.
      throw new Error('oops');
    },
    (taken) => answers.push(taken),
  );
  wait(1);
  const failure = { code: 1600, text: 'No' };
  expect(answers).toEqual([
    { outcome: 'unanswered' },
    {
      outcome: 'failed',
      errors: [
        { ...failure, vanity: '1' },
        { ...failure, vanity: '2' },
      ],
      data: undefined,
    },
    { outcome: 'empty' },
    { outcome: 'data', data: ['A'] },
    { outcome: 'unanswered' },
  ]);
  // The last command belongs to the reader that throws, so the one before it is the last of the
  // loop.
  expect(session.commands.at(-2)?.request.body).toBe('settings=user%3Bphone');
});

test('clients tell each other things, which reach whoever follows their header', () => {
  const messages = new CClientMessage(server);
  const heard: unknown[] = [];
  const all = vi.fn();
  messages.follow('LaserPoints', (message) => heard.push(message));
  messages.subscribe(undefined, 'onClientMessage', all);
  // Only the first two are objects with a header. Broken JSON, a bare text and null are dropped,
  // which is why the general subscriber counts 2 calls and the follower of 'LaserPoints' just one.
  for (const text of ['{"header":"LaserPoints","x":1}', '{"header":"other"}', '{', '"LaserPoints"', 'null']) {
    session.push('ClientMessage', 'bo@uc', 'Bo', 7, text);
  }
  wait(1);
  const data = { header: 'LaserPoints', x: 1 };
  expect(heard).toEqual([{ sender: 'bo@uc', senderNickname: 'Bo', requestId: '7', data }]);
  expect(all).toHaveBeenCalledTimes(2);
  messages.send({ data, recips: ['bo@uc', 'cy@uc'] }, 'r1');
  messages.send({ data, recips: [] });
  wait(1);
  const [first, second] = session.commands.slice(-2).map(({ fields }) => fields);
  expect(first).toMatchObject({ id: 'r1', recips: 'bo@uc;cy@uc', message: JSON.stringify(data) });
  // A message sent without a request id gets a generated one.
  expect(second?.['id']).toMatch(/^INTERNAL_REQUEST_\d+$/);
});
