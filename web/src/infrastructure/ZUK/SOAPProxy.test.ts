/*
 * Checks the SOAP transport and its queue under fake time, from the envelope on the wire to the
 * callback and the session core. The server's route takes the `SOAPAction` header as the wish for
 * an answer: a text from `ANSWERS`, an HTTP 500, or silence. The callback of `send` and both core
 * handlers write to the same `events`, so the order between them can be compared. The transport is
 * one for the process: its queue must be cleared and its handlers set before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CompanyServer, type Reply, type ServerRequest } from '../../../../dev/server';
import { startLog } from '../../../../dev/testing/platform';
import { CDebug } from '../debug';
import { el, serialize } from '../formats/xmlWriter';
import { unhurried } from '../unhurried';
import { SOAPProxy, SOAPRequest, type SoapOptions, serviceError } from './SOAPProxy';

const URL = 'https://uc.example.com/api/services/ZukTest';
/**
 * `good` has a prefix on its code, which the reader must see past. `without` is a document that
 * lacks a code, `empty` is no document at all, and the last three aren't well-formed XML.
 */
const ANSWERS: Record<string, string> = {
  good: '<a xmlns:p="u"><p:resultCode>SUCCESS</p:resultCode></a>',
  refused: '<a><resultCode>ERROR_X</resultCode><comment>why</comment></a>',
  without: '<a/>',
  empty: '',
  text: 'no document',
  cut: '<a><resultCode>SUCCESS</resultCode>',
  page: '<html><body>Sorry<br></body></html>',
};

let server: CompanyServer;
let host: Awaited<ReturnType<typeof startLog>>['host'];
/**
 * Requests left unanswered, with the replies through which a test can still answer them.
 */
const silent: [ServerRequest, Reply][] = [];
/** What happened, in order. */
let events: unknown[];

beforeEach(async () => {
  vi.useFakeTimers();
  server = new CompanyServer();
  server.route('/api/services/ZukTest', (request, reply) => {
    const action = request.headers['soapaction'] ?? '';
    if (action === 'silent') silent.push([request, reply]);
    else if (action === 'fault') reply.send(500, ANSWERS['refused']);
    else reply.send(200, ANSWERS[action] ?? action);
  });
  ({ host } = await startLog({ http: server.client() }));
  silent.length = 0;
  // Clearing comes before `events` is emptied: what it cancels still calls back and would
  // otherwise show up in the new test.
  SOAPProxy.clearAll();
  events = [];
  // The queue gets 80 s and the HTTP request 100 s, so the queue's abort, seen below at 85 s,
  // comes first.
  SOAPProxy.setAjaxRequestsTimeout(80_000);
  SOAPProxy.coreFrameworkSuccessHandler = (code) => events.push(`heard ${code}`);
  SOAPProxy.coreFrameworkErrorHandler = (code) => events.push(`error ${code}`);
  return () => vi.useRealTimers();
});

function send(action: string, options?: SoapOptions) {
  const request = new SOAPRequest(action, el('test', { password: 'a<b' }));
  SOAPProxy.sendRequest(
    URL,
    request,
    (document, status) => {
      // The last entry is set only for documents that the transport makes of a failure; a server's
      // own answer has `undefined` there.
      const { resultCode, comment } = serviceError(document);
      events.push([status, resultCode, comment, document?.status]);
    },
    options,
  );
}

test('a request is one SOAP 1.1 envelope with the headers of the service', async () => {
  SOAPProxy.coreget_PUBLIC_ADDRESS_INFOS = () => ({ username: 'gate', pwd: 'é' });
  send('good');
  send('good', { credentialInfo: { username: 'al', pwd: 'pw' } });
  await vi.advanceTimersByTimeAsync(10);
  // The hook isn't reset before each test, so it is put back ahead of the checks, where a failing
  // one can't skip it.
  SOAPProxy.coreget_PUBLIC_ADDRESS_INFOS = () => undefined;
  const [first, second] = server.requests;
  expect(first).toMatchObject({
    method: 'POST',
    body: '<soapenv:Envelope xmlns:soapenv="http://schemas.xmlsoap.org/soap/envelope/"><soapenv:Body><test><password>a&lt;b</password></test></soapenv:Body></soapenv:Envelope>',
    headers: {
      'content-type': 'text/xml;charset="utf-8"',
      method: 'POST',
      soapaction: 'good',
      'cache-control': 'no-cache',
      authorization: `Basic ${Buffer.from('gate:é').toString('base64')}`,
    },
  });
  expect(second?.headers['authorization']).toBe(`Basic ${Buffer.from('al:pw').toString('base64')}`);
  // The password must not reach the log, neither as given nor escaped.
  expect(host.log.join()).not.toMatch(/a&lt;b|a<b/);
});

test('headers and namespaces stand on the envelope in order', () => {
  const request = new SOAPRequest('x', el('b'));
  request.add_namespace('p', 'u1');
  request.add_header(el('h'));
  expect(request.serialize()).toMatch(/ xmlns:p="u1"><soapenv:Header><h><\/h><\/soapenv:Header><soapenv:Body><b>/);
  expect(serialize(el('x'))).toBe('<x></x>');
});

// The core hears the code before the callback runs, and of an error only after it. An answer
// without a code gives the callback an empty status and is no error for the core. Failures with an
// HTTP status reach the callback alone, with a document made from that status: the `ERROR_X` in
// the body of `fault` doesn't show.
test.each([
  ['good', ['heard SUCCESS', ['success', 'SUCCESS', '', undefined]]],
  ['refused', ['heard ERROR_X', ['ERROR_X', 'ERROR_X', 'why', undefined], 'error ERROR_X']],
  ['without', ['heard ', ['', '', '', undefined]]],
  ['empty', ['heard ', ['', '', '', undefined]]],
  ['fault', [['error', '500', 'Status 500', 500]]],
  ['text', [['parsererror', '200', 'OK', 200]]],
  ['cut', [['parsererror', '200', 'OK', 200]]],
  ['page', [['parsererror', '200', 'OK', 200]]],
])('the answer "%s" reaches callback and session core in order', async (action, expected) => {
  send(action);
  // A failed request is tried again after 5 s, and its failure is told only after that, so 6 s
  // cover both tries.
  await vi.advanceTimersByTimeAsync(6000);
  expect(events).toEqual(expected);
});

test('a raw answer reaches the callback only, and a failing callback hides nothing from the core', async () => {
  // With `raw` the status is `success` despite `ERROR_X`, and neither core handler is called.
  send('refused', { raw: true });
  SOAPProxy.sendRequest(URL, new SOAPRequest('refused'), () => {
    throw new Error('mine');
  });
  await vi.advanceTimersByTimeAsync(10);
  expect(events).toEqual([['success', 'ERROR_X', 'why', undefined], 'heard ERROR_X', 'error ERROR_X']);
  // Without a request there is just a line in the log; the callback doesn't run.
  SOAPProxy.sendRequest(URL, undefined, () => events.push('never'));
  expect(host.log.at(-1)).toContain(`Error => No request for URL ${URL}`);
});

test('a keep-alive goes past the queue, is never sent again, and its failure is a broken connection', async () => {
  // Three of these fill the slots and the fourth waits, so `good` can only arrive by going past
  // the queue.
  for (let count = 0; count < 4; count++) send('silent');
  send('good', { keepAlive: true });
  await vi.advanceTimersByTimeAsync(10);
  expect([silent.length, events]).toEqual([3, ['heard SUCCESS', ['success', 'SUCCESS', '', undefined]]]);
  server.reachable = false;
  events = [];
  send('good', { keepAlive: true });
  // 10 ms are enough for the failure, as no second try is waited for.
  await vi.advanceTimersByTimeAsync(10);
  expect(events).toEqual([['error', 'UNSENT', 'The connection was cut', 0], 'error ERROR_BROKEN_CONNECTION']);
});

test('a request without an answer is aborted, sent again and then fails; meanwhile it holds its slot', async () => {
  for (let count = 0; count < 3; count++) send('silent');
  send('good');
  await vi.advanceTimersByTimeAsync(84_900);
  expect([silent.length, events.length]).toEqual([3, 0]);
  // The aborts at 85 s free the slots, and `good` gets its answer: one event from the core, one
  // from the callback.
  await vi.advanceTimersByTimeAsync(200);
  expect(events).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(5000);
  expect(silent.slice(3).map(([{ query }]) => query)).toEqual(['_retry=1', '_retry=1', '_retry=1']);
  // One second try succeeds and adds events 2 and 3; from 4 on stand the two that are aborted
  // again.
  silent[3]?.[1].send(200, ANSWERS['good']);
  await vi.advanceTimersByTimeAsync(85_100);
  expect(events.slice(4)).toEqual([
    ['abort', 'UNSENT', 'abort', 0],
    'error ERROR_CALLING_WEBSERVICE',
    ['abort', 'UNSENT', 'abort', 0],
    'error ERROR_CALLING_WEBSERVICE',
  ]);
});

test('a service that hangs holds up the others for 5 s only, one request at a time', async () => {
  const held: Reply[] = [];
  server.route('/api/services', (_request, reply) => held.push(reply));
  // `splice` empties the server's list, so each check sees only what has come since the last one.
  const arrived = () =>
    server.requests.splice(0).map(({ path, headers }) => `${path.split('/')[3]} ${headers['soapaction']}`);
  const ask = (service: string, action: string, host = 'uc') =>
    SOAPProxy.sendRequest(`https://${host}.example.com/api/services/${service}/7.1`, new SOAPRequest(action));
  for (const action of ['a', 'b', 'c']) ask('Profiles', action);
  // Another host, but the same service: this one has to wait behind the three that hang.
  ask('Profiles', 'd', 'gate');
  unhurried(() => ask('Numbers', 'whenever'));
  for (const action of ['hold', 'retrieve']) ask('Calls', action);
  await vi.advanceTimersByTimeAsync(4990);
  expect(arrived()).toEqual(['Profiles a', 'Profiles b', 'Profiles c']);
  await vi.advanceTimersByTimeAsync(20);
  // After 5 s one request may go beyond the three slots. It is `hold`, since `d` belongs to the
  // hanging service and `Numbers` is unhurried.
  expect(arrived()).toEqual(['Calls hold']);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(arrived()).toEqual([]);
  // Replies are kept in order of arrival, so index 3 is `hold`; its answer makes room for
  // `retrieve`.
  held[3]?.send(200, ANSWERS['good']);
  await vi.advanceTimersByTimeAsync(10);
  expect(arrived()).toEqual(['Calls retrieve']);
  // The profiles' service answers again: every request has its turn.
  for (const reply of held) reply.send(200, ANSWERS['good']);
  await vi.advanceTimersByTimeAsync(10);
  expect(arrived()).toEqual(['Profiles d', 'Numbers whenever']);
});

test('logouts that hang hold up a login to the same service for 5 s only', async () => {
  for (let count = 0; count < 3; count++) send('silent', { lasting: true });
  await vi.advanceTimersByTimeAsync(10);
  send('good');
  // With the 10 ms above this is 4.99 s. Unlike `Profiles d` in the test before, `good` may then
  // pass requests of its own service, because those are `lasting`.
  await vi.advanceTimersByTimeAsync(4980);
  expect(events).toEqual([]);
  await vi.advanceTimersByTimeAsync(20);
  expect(events).toContain('heard SUCCESS');
  // `clearAll` spares lasting requests, so unanswered they would keep their slots in the next
  // test.
  for (const [, reply] of silent) reply.send(200, ANSWERS['good']);
  await vi.advanceTimersByTimeAsync(10);
});

test('clearing cancels what waits, what runs and what would be repeated, and refuses what is sent meanwhile', async () => {
  // After its 500 this one waits for its second try when the queue is cleared.
  send('fault');
  await vi.advanceTimersByTimeAsync(10);
  for (let count = 0; count < 5; count++) send('silent');
  await vi.advanceTimersByTimeAsync(10);
  // The callback runs in the midst of the clearing, so its `good` is refused at once with status
  // 0, and the core hears of that. The cancelled ones have the status `CANCELED`, not 0, and the
  // core isn't told.
  SOAPProxy.sendRequest(URL, new SOAPRequest('silent'), () => send('good'));
  SOAPProxy.clearAll();
  const cancelled = ['clearAllInProgress', 'CANCELED', 'clearAllInProgress', 'CANCELED'];
  expect(events).toEqual([
    cancelled,
    cancelled,
    ['clearAllInProgress', 'UNSENT', 'clearAllInProgress', 0],
    'error ERROR_CALLING_WEBSERVICE',
    cancelled,
    cancelled,
    cancelled,
    cancelled,
  ]);
  events = [];
  for (let count = 0; count < 3; count++) send('good');
  // Time enough for a leftover repeat or abort to show; three requests with two events each make
  // six.
  await vi.advanceTimersByTimeAsync(200_000);
  expect(events).toHaveLength(6);
});

test('a handler that clears the queue keeps the slots right', async () => {
  // A slot given back twice would let a fourth request out below, and one never given back would
  // let out fewer than three.
  for (let round = 0; round < 5; round++) {
    SOAPProxy.sendRequest(URL, new SOAPRequest('good'), () => SOAPProxy.clearAll());
    await vi.advanceTimersByTimeAsync(10);
  }
  for (let count = 0; count < 4; count++) send('silent');
  await vi.advanceTimersByTimeAsync(10);
  expect(silent).toHaveLength(3);
});

test('the debug registry shows what the transport has carried', async () => {
  SOAPProxy.m_debug = new CDebug();
  send('good');
  send('fault');
  await vi.advanceTimersByTimeAsync(2000);
  // Both requests count when they are sent, but `fault` is no error yet while its second try is
  // pending.
  expect(String(SOAPProxy.m_debug)).toMatch(/"SOAPProxy": .*"count": 2,.*"errors": 0,/s);
  await vi.advanceTimersByTimeAsync(4000);
  expect(SOAPProxy.m_debugData?.errors).toBe(1);
  // Nothing else resets this field, and the statistics go on while it is set.
  SOAPProxy.m_debug = undefined;
});
