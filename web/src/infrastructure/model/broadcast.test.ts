/*
 * A broadcast list runs against a simulated session server that answers in XML. The first test
 * covers full loads and their callbacks, the second the events that follow pushed notices and the
 * commands that deletions send. Replies arrive only when wait moves the time on, so each step sets
 * the answer, acts, waits and then looks at the result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import type { PipeMessages } from '../server';
import { CBroadcastList } from './broadcast';

let session: Session['session'];
let server: Session['server'];
let list: CBroadcastList;
let heard: unknown[][];

beforeEach(async () => {
  ({ session, server } = await startSession());
  list = new CBroadcastList(server);
  server.logIn();
  wait(1);
  heard = [];
  for (const event of ['onBroadcastGroupChanged', 'onBroadcastGroupDeleted', 'onBroadcastChange'] as const) {
    list.subscribe(undefined, event, ({ id, name }) => heard.push([event, id, name]));
  }
  // Subscribed apart from the rest, as only the id of a deleted broadcast is recorded.
  list.subscribe(undefined, 'onBroadcastDelete', ({ id }) => heard.push(['onBroadcastDelete', id]));
});
afterEach(() => vi.useRealTimers());

/**
 * Hands over the events heard so far and empties the record, so each check sees only what is new.
 */
const told = () => heard.splice(0);
/**
 * The count is always 2, whatever contacts are given, so it shows that the count is read and not
 * worked out.
 */
const group = (id: number, name: string, contacts = '') =>
  `<group id="${id}" count="2"><name>${name}</name>${contacts}</group>`;
/**
 * The owner stands on the enclosing element, yet each group is expected to have it.
 */
const groups = (...elements: string[]) => `<ulvar_bix><groups owner="al@uc">${elements.join('')}</groups></ulvar_bix>`;
/**
 * The dial list is named by id alone and ends up as groupId '1'. The start and end times are texts
 * here and numbers once read.
 */
const SESSION = `<session id="s1" active="true" in_progress="false"><name>Fire drill</name><owner>al@uc</owner>
  <call_type>phone</call_type><broadcast_recording><vanity>77</vanity></broadcast_recording>
  <dial_list><group id="1"/></dial_list>
  <time><time name="start" utc="5"><timezone>Europe/Paris</timezone></time><time name="end" utc="9"/></time></session>`;
/**
 * Has the same vanity as the session, 77, and is looked up by it below.
 */
const RECORDING = `<conference id="r1" type="vm_broadcast_recording"><access><vanity>77</vanity></access></conference>`;

test('sessions, dial lists and recordings are loaded together, once at a time', () => {
  const answers = { sessions: '', recordings: '' };
  // Sessions and recordings are asked for with the same command. Only the request for recordings
  // has a rec_type.
  session.answer('bix', ({ fields }, reply) =>
    reply.send(200, fields['rec_type'] ? answers.recordings : answers.sessions),
  );
  // Gives one entry for each call of the first callback, true if it got the list itself. The
  // second get comes while the first is under way, and its callback must never run.
  const load = (sessions: string, recordings: string) => {
    Object.assign(answers, { sessions, recordings });
    const callback = vi.fn();
    list.get(callback);
    list.get(() => expect.unreachable());
    wait(1);
    return callback.mock.calls.map(([result]) => result === list);
  };
  const refusal = '<r><message type="error" code="1"/></r>';
  const all = `<r><broadcast_sessions>${SESSION}</broadcast_sessions>${groups(group(1, 'Staff'))}</r>`;
  // One usable answer is enough for success: the third load has its recordings refused, the fourth
  // has an empty answer for the sessions. What the third brought is still there in the checks that
  // follow.
  expect([load('', ''), load('', refusal), load(all, refusal), load('', `<r>${RECORDING}</r>`)]).toEqual([
    [false],
    [false],
    [true],
    [true],
  ]);
  expect(list.broadcasts['s1']).toMatchObject({
    ...{ name: 'Fire drill', owner: 'al@uc', active: 'true', inProgress: 'false', callType: 'phone', domain: '' },
    ...{ recordingVanity: '77', groupId: '1', time: { start_utc: 5, end_utc: 9, timezone: 'Europe/Paris' } },
  });
  // The group came without contacts, so its dial list counts as not loaded.
  expect(list.groups['1']).toMatchObject({
    name: 'Staff',
    count: '2',
    owner: 'al@uc',
    dialList: [],
    dialListLoaded: false,
  });
  expect(list.recordings.conference['77']?.id).toBe('r1');
  // A new user must not see the previous one's data: all three collections are emptied.
  server.user.replace();
  expect([list.broadcasts, list.groups, list.recordings.conference]).toEqual([{}, {}, {}]);
});

test('the list follows what the server tells of sessions and dial lists', () => {
  // Sets the answer before pushing the notice, since the list asks the server in response to it.
  // Returns the events this caused.
  const push = <K extends keyof PipeMessages>(answer: string, name: K, ...args: PipeMessages[K]) => {
    session.answer('bix', answer);
    session.push(name, ...args);
    wait(1);
    return told();
  };
  const contact = '<contact username="bo@uc" alias="Bo" type="user"/>';
  expect(push(groups(group(1, 'A', contact)), 'UpdateDialLists', 'add', 1)).toEqual([
    ['onBroadcastGroupChanged', '1', 'A'],
  ]);
  expect(list.groups['1']?.dialList).toEqual([{ username: 'bo@uc', alias: 'Bo', type: 'user' }]);
  expect(push(groups(group(2, 'B')), 'UpdateDialLists', 'add', 2)).toEqual([['onBroadcastGroupChanged', '2', 'B']]);
  // This notice raises no event here. The later refresh still reports on group 2.
  expect(push(groups(), 'UpdateDialLists', 'delete', 2)).toEqual([]);
  // Without an id all known dial lists are looked at.
  for (const failure of ['', '<r><message type="error" code="1"/></r>', '<html><body>Log in</body></html>']) {
    // None of these answers may be taken for an empty list, or groups 1 and 2 would be reported as
    // deleted.
    expect(push(failure, 'UpdateDialLists', 'change')).toEqual([]);
  }
  // Group 1 is missing from the answer and so deleted, group 2 has a new name, and group 3 is
  // passed over because it wasn't known before.
  expect(push(groups(group(2, 'New'), group(3, 'C')), 'UpdateDialLists', 'change')).toEqual([
    ['onBroadcastGroupDeleted', '1', 'A'],
    ['onBroadcastGroupChanged', '2', 'New'],
  ]);
  expect(Object.keys(list.groups)).toEqual(['2']);
  // Unlike the failures above, a proper answer without groups does mean that they are gone.
  expect(push(groups(), 'UpdateDialLists', 'change')).toEqual([['onBroadcastGroupDeleted', '2', 'New']]);

  expect(push(`<r>${SESSION}</r>`, 'UpdateBroadcast', 's1')).toEqual([['onBroadcastChange', 's1', 'Fire drill']]);
  // An answer that lacks the session raises no event.
  expect(push('<r/>', 'UpdateBroadcast', 's2')).toEqual([]);
  expect(push('', 'DeleteBroadcast', 's1')).toEqual([['onBroadcastDelete', 's1']]);
  // Deleting the same session again is silent, as it's no longer known.
  expect([push('', 'DeleteBroadcast', 's1'), list.broadcasts]).toEqual([[], {}]);
  // Ids and objects with an id may be mixed. They are joined into one request, as s1;s2.
  list.removeBroadcast(['s1', { id: 's2' } as never]);
  list.removeGroup('2');
  wait(1);
  expect(session.commands.slice(-2).map(({ fields }) => fields)).toEqual([
    { action: 'manage_brec_session', request: 'delete', session_id: 's1;s2', display: 'none' },
    { action: 'delete_dial_list', id: '2', display: 'none' },
  ]);
});
