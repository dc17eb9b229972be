/*
 * Checks the REST transport from the call to the callbacks, with a `CompanyServer` in place of the
 * network and with fake time. A typical test gives the server a route, lets `send` make the
 * request and move the clock, and compares what reached the callbacks in `events` with what the
 * server noted in `server.requests`. `HTTPProxy` is one object for the process, so its hooks are
 * set anew before each test, and requests left hanging must be cleared before the next one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CompanyServer } from '../../../../dev/server';
import { startLog } from '../../../../dev/testing/platform';
import { slowdown } from '../../../../dev/testing/times';
import { HTTPProxy, type Method } from './HTTPProxy';

const BASE = 'https://uc.example.com/api/rest';
const CHROME = 'Mozilla/5.0 (Linux; Android 9; wv) Version/4.0 Chrome/74.0 Mobile Safari/537.36';
let server: CompanyServer;
let events: unknown[];

async function start(userAgent?: string) {
  server = new CompanyServer();
  await startLog({ http: server.client(), userAgent });
  events = [];
}

beforeEach(async () => {
  vi.useFakeTimers();
  await start();
  HTTPProxy.coreIsOwnAddress = (url) => url.includes('//uc.example.com/');
  HTTPProxy.coreget_PUBLIC_ADDRESS_INFOS = () => undefined;
  // Vitest runs the returned function after the test.
  return () => vi.useRealTimers();
});

/**
 * A success is noted as a pair of status and data, a failure as the bare error, so the shape tells
 * which callback ran. The result is the latest event of the test: a request that hangs gives
 * `undefined` only if nothing came before it, otherwise the older event.
 */
async function send(path: string, method: Method = 'GET', json?: unknown, cache?: boolean, wait = 10) {
  HTTPProxy.sendRESTRequest(
    BASE + path,
    method,
    (data, status) => events.push([status, data]),
    (error) => events.push(error),
    json,
    cache,
  );
  await vi.advanceTimersByTimeAsync(wait);
  return events.at(-1);
}

function answer(status: number, body?: string | object) {
  server.route('/', (_request, reply) => reply.send(status, typeof body === 'object' ? JSON.stringify(body) : body));
}

test('answers come as JSON, as text where a call is addressed, and as nothing when they are empty', async () => {
  answer(200, { a: [1] });
  expect(await send('/x')).toEqual(['success', { a: [1] }]);
  // With `/calls` in the address the same body stays text, no `Accept` is set, and the content
  // type is there even without JSON to send.
  expect(await send('/calls/1', 'POST')).toEqual(['success', '{"a":[1]}']);
  expect(server.requests.map(({ headers }) => headers['accept'])).toEqual(['application/json, */*;q=0.1', undefined]);
  expect(server.requests.at(-1)?.headers['content-type']).toBe('application/json');
  answer(204);
  // `JSON.stringify` drops `b`, and a PUT gets no `_=` number, so the query stays empty.
  expect(await send('/x', 'PUT', { b: undefined, c: 'é' })).toEqual(['success', undefined]);
  expect(server.requests.at(-1)).toMatchObject({ method: 'PUT', query: '', body: '{"c":"é"}' });
});

test('the JSON of a GET stands in the query, where nothing in it ends the query', async () => {
  answer(200, {});
  // Just `&`, `#`, `+` and `%` of the JSON are escaped: `%41` travels as `%2541` and decodes once
  // to `%41`, not to `A`.
  await send('/x?a=1', 'GET', { loginName: 'a&b#c+d%41' });
  await send('/x', 'GET', undefined, true);
  const [first, second] = server.requests;
  expect(decodeURIComponent(first?.query ?? '')).toMatch(/^a=1&\{"loginName":"a&b#c\+d%41"\}&_=\d+$/);
  expect([first?.body, second?.query]).toEqual(['', '']);
});

// Without a body the code is -1; with one that is no JSON object it is the HTTP status.
// `innerMessage` is cut at its first ` Message: `, so `m Message: n` stays whole, and a cause
// counts only when that mark follows it. `routing` wins over the other fields, and its `BUSY`
// becomes `ERROR_BUSY` while `ERROR_X` stays as it is.
test.each([
  [500, undefined, { resultCode: '-1', comment: 'Status 500' }],
  [500, '<html>', { resultCode: '500', comment: 'Status 500' }],
  [500, '"text"', { resultCode: '500', comment: 'Status 500' }],
  [200, '<html>', { resultCode: '200', comment: 'OK' }],
  [400, { type: 'BAD', helpMessage: 'help' }, { resultCode: 'BAD', comment: 'help' }],
  [
    400,
    { type: 'BAD', helpMessage: 'help', innerMessage: 'ErrorCause: C\n1 Message: m\n2' },
    { resultCode: 'BAD', comment: 'm\n2', cause: 'C\n1' },
  ],
  [400, { type: 'BAD', helpMessage: 'h', innerMessage: 'ErrorCause: C' }, { resultCode: 'BAD', comment: 'h' }],
  [400, { type: 'BAD', innerMessage: 'x Message: m Message: n' }, { resultCode: 'BAD', comment: 'm Message: n' }],
  [
    400,
    { type: 'BAD', helpMessage: 'help', routing: { errorType: 'BUSY', destinationType: 'D', errorCause: 'E' } },
    { resultCode: 'ERROR_BUSY', comment: 'help', destinationType: 'D', cause: 'E' },
  ],
  [400, { type: 'BAD', routing: { errorType: 'ERROR_X', message: 'm' } }, { resultCode: 'ERROR_X', comment: 'm' }],
])('a failure %s with the body %j gives one error record', async (status, body, mdwError) => {
  answer(status, body);
  expect(await send('/x')).toMatchObject({ mdwError, webError: { xhr: { status }, urlRequested: `${BASE}/x` } });
  // `toMatchObject` lets extra keys pass, so the count proves that fields without a value are left
  // out.
  expect(Object.keys((events[0] as { mdwError: object }).mdwError)).toHaveLength(Object.keys(mdwError).length);
});

test('a request without an answer is aborted after 85 s and not sent again', async () => {
  server.route('/', () => {});
  expect(await send('/x', 'GET', undefined, false, 84_900)).toBeUndefined();
  // Another minute would show a second try: this queue is built without the `retryAfter` that the
  // SOAP transport sets.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(events).toMatchObject([
    { mdwError: { resultCode: 'UNSENT', comment: 'abort' }, webError: { xhr: { status: 0 } } },
  ]);
  expect(server.requests).toHaveLength(1);
});

test('while one service hangs, another one is asked after 5 s, whatever their versions', async () => {
  server.route('/', () => {});
  // The first three fill the slots. The fourth is for the same service and has to wait, so the
  // fifth overtakes it.
  for (const path of ['/1.0/comlog', '/1.0/comlog/7', '/1.1/comlog', '/1.0/comlog?limit=1', '/1.0/routing/state']) {
    await send(path);
  }
  await vi.advanceTimersByTimeAsync(5000);
  expect(server.requests.slice(3).map(({ path }) => path)).toEqual(['/api/rest/1.0/routing/state']);
  // The queue outlives the test; what still hangs here would take slots from the next one.
  HTTPProxy.clearAll();
});

test('a REST session that the server no longer knows counts as deleted', async () => {
  answer(403);
  expect(await send('/sessions', 'DELETE')).toEqual(['success', undefined]);
  expect(await send('/sessions')).toMatchObject({ mdwError: { resultCode: '-1' } });
  // An unreachable server gives status 0, which counts for this DELETE just as 403 does.
  server.reachable = false;
  expect(await send('/sessions', 'DELETE')).toEqual(['success', undefined]);
});

test('opening the REST session succeeds with any readable success, and in Chrome with an answer kept from the page', async () => {
  const hello = '/UnifiedLogin/hello?VopUserId=1';
  answer(200, 'hello');
  // The text `hello` can't be read as JSON, so this arrives as a failure with status 200, and the
  // transport turns it into a success without data.
  expect(await send(hello)).toEqual(['success', undefined]);
  server.reachable = false;
  expect(await send(hello)).toMatchObject({ mdwError: { resultCode: 'UNSENT' } });
  await start(CHROME);
  server.reachable = false;
  // Status 0 with the word `error` is all that Chrome shows of an answer kept from the page, so
  // there even an unreachable server passes for a success.
  expect(await send(hello)).toEqual(['success', undefined]);
  server.reachable = true;
  answer(401);
  expect(await send(hello)).toMatchObject({ mdwError: { resultCode: '-1' } });
  // Clearing gives status 0 too, but with another word than `error`, so it stays a failure even in
  // Chrome.
  server.route('/', () => {});
  await send(hello);
  HTTPProxy.clearAll();
  expect(events.at(-1)).toMatchObject({ mdwError: { resultCode: 'UNSENT', comment: 'clearAllInProgress' } });
});

test('cookies and credentials go to the company only, and pictures come as raw data', async () => {
  HTTPProxy.coreget_PUBLIC_ADDRESS_INFOS = () => ({ username: 'al', pwd: 'pw' });
  server.route('/', (_request, reply) => reply.send(200, 'PNG', { 'Set-Cookie': 'a=1; Path=/' }));
  const pictures: unknown[] = [];
  // The second request shows the cookie that the first answer set; the third goes to a foreign
  // host and carries neither cookie nor credentials.
  for (const host of ['uc.example.com', 'uc.example.com', 'elsewhere.example.com']) {
    HTTPProxy.sendHTTPRequest(`https://${host}/a.png`, 'GET', 'image/jpg', 'binary', (data) => pictures.push(data));
    await vi.advanceTimersByTimeAsync(10);
  }
  expect(server.requests.map(({ headers }) => [headers['cookie'], !!headers['authorization']])).toEqual([
    [undefined, true],
    ['a=1', true],
    [undefined, false],
  ]);
  expect(await (pictures[2] as Blob).text()).toBe('PNG');
  expect(HTTPProxy.base64toBlob('UE5H', 'image/png')).toMatchObject({ size: 3, type: 'image/png' });
});

// The marks are looked for with `indexOf`, not with a pattern that could backtrack over a long
// text.
test('a long explanation is read in no time', () => {
  const read = (innerMessage: string) => void HTTPProxy.serializeRestErrorInMdwError({ innerMessage });
  expect(slowdown(read, 'ErrorCause: ', 100_000)).toBeLessThan(30);
});
