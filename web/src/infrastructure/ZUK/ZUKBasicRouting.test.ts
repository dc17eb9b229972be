/*
 * Runs the routing client against a test server and compares what it asks with what it announces.
 * The server's answer is built from two shared variables, so a test sets them and then lets the
 * clock run with seconds(). Announcements gather in one list through the hub, while questions()
 * gives the service's request bodies since the last look. Several tests depend on exact times,
 * because a confirming reading comes 1.5 seconds after a change and a regular one after a minute.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { serveContacts } from '../../../../dev/server/services/contacts';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import { el, serialize, type XmlContent } from '../formats/xmlWriter';
import { ZUKBasicRouting } from './ZUKBasicRouting';

const URL = 'https://uc.example.com/api/services/ZukBasicRouting';
const FORWARD = '<fwState:type>IMMEDIATE_FORWARD</fwState:type><fwState:targetType>';

let { server, services, core, asked } = {} as Services;
let routing: ZUKBasicRouting;
let state: XmlContent;
let resultCode: string;
let told: unknown[];
let left: boolean;

beforeEach(async () => {
  ({ server, services, core, asked } = await startServices());
  serveContacts(services);
  // The reply is built anew for each request, so a test can change the state or the result code
  // between two readings.
  server.route('/api/services/ZukBasicRouting', (_request, reply) =>
    reply.send(200, serialize(el('answer', [el('resultCode', resultCode), el('state', state)]))),
  );
  routing = new ZUKBasicRouting();
  left = false;
  const nomadic = { canNomadic: () => true, nomadLogout: () => (left = true) };
  // The client's timers reach it through core.getBasicRouting(), so without this entry no timed
  // reading would arrive at the object under test.
  Object.assign(core, { getBasicRouting: () => routing, getPIMNomadic: () => nomadic });
  routing.addEvents(core.getHub());
  routing.setUp(URL, core, '7.0');
  [state, resultCode, told] = [forward('NO_FORWARD'), 'SUCCESS', []];
  core.getHub().listen(routing.E_UPDATED, ({ type, toNbr }) => told.push([type, toNbr]));
  return () => vi.useRealTimers();
});

const forward = (type: string, targetType = '', targetNumber = '') => [
  el('forwardState', { type, targetType, targetNumber }),
];
/** The questions to the service itself. */
const questions = () => asked().filter((body) => body.includes('BasicRoutingState'));

test.each([
  [
    [el('dnd', 'true'), ...forward('NO_FORWARD')],
    ['DND', null],
  ],
  [forward('IMMEDIATE_FORWARD', 'VOICE_MAIL'), ['VOICE_MAIL', null]],
  [forward('IMMEDIATE_FORWARD', 'NUMBER', '5001'), ['FORWARD_TO', '+5001']],
  [forward('IMMEDIATE_FORWARD', 'COLLEAGUE', '5001'), ['UNSUPPORTED', null]],
])('state %#', async (answer, expected) => {
  state = answer;
  routing.updateState();
  await seconds(1);
  expect(told).toEqual([expected]);
});

test('a number without canonical form is not announced', async () => {
  state = forward('IMMEDIATE_FORWARD', 'NUMBER', 'x');
  routing.updateState();
  await seconds(1);
  // The type is stored before the canonical form is asked for, so the state has changed although
  // nobody was told.
  expect([told, routing.getState()]).toEqual([[], { type: 'FORWARD_TO', toNbr: null }]);
});

test('the state is read every minute until it fails', async () => {
  routing.updateState();
  await seconds(59);
  // This reading, at 59 s, replaces the one due at about 60 s. The next is therefore due at about
  // 119 s, just after the check at 118 s that finds a single question.
  routing.updateState();
  expect(questions()).toHaveLength(1);
  await seconds(59);
  expect(questions()).toHaveLength(1);
  resultCode = 'ERROR_X';
  // The reading at about 119 s fails and sets no new timer, so ten minutes bring just one
  // question.
  await seconds(600);
  expect(questions()).toHaveLength(1);
  expect(told).toHaveLength(2);
});

test('a change is announced at once and confirmed 1.5 s later', async () => {
  for (const change of [
    () => routing.setToVoiceMail(),
    () => routing.setToNumber('+49'),
    () => routing.setDND(),
    () => routing.setNoForward(true),
  ]) {
    change();
    // Changes go out at 0, 1, 2 and 3 s, so confirming readings fall at about 1.5, 2.5 and 3.5 s,
    // between the changes. The fourth would come at 4.5 s, after the test has ended.
    await seconds(1);
  }
  expect(server.requests[0]?.body).toMatch(
    /xmlns:brState="http:[^"]*\/ruv\/ns\/2010\/01\/06\/zuk\/basicRoutingState" xmlns:fwState="http:[^"]*\/forwardState"/,
  );
  // A reading carries no state element and is listed as 'read'.
  const sent = questions().map((body) => /<state>(.*)<\/state>/.exec(body)?.[1] ?? 'read');
  expect(sent).toEqual([
    `<brState:forwardState>${FORWARD}VOICE_MAIL</fwState:targetType></brState:forwardState>`,
    `<brState:forwardState>${FORWARD}NUMBER</fwState:targetType><fwState:targetNumber>+49</fwState:targetNumber></brState:forwardState>`,
    'read',
    '<brState:dnd>true</brState:dnd>',
    'read',
    '<brState:forwardState><fwState:type>NO_FORWARD</fwState:type></brState:forwardState>',
    'read',
  ]);
  // The server keeps answering NO_FORWARD, so each of the three readings announces that over the
  // guess before it. The last change avoids its guess and adds no entry of its own.
  expect(told).toEqual([
    ['VOICE_MAIL', null],
    ['FORWARD_TO', '+49'],
    ['NO_FORWARD', null],
    ['DND', null],
    ['NO_FORWARD', null],
    ['NO_FORWARD', null],
  ]);
});

test('any number can be forwarded to in its dialable form', async () => {
  const canonical = vi.fn();
  routing.setToNumberFull('+4989', canonical);
  await seconds(1);
  expect([left, told, canonical.mock.calls]).toEqual([true, [['FORWARD_TO', '0004989']], [['+4989']]]);
  // No dialable form comes back for this, so nothing is sent and the callback keeps its single
  // call.
  routing.setToNumberFull('x', canonical);
  await seconds(1);
  expect(canonical).toHaveBeenCalledOnce();
});
