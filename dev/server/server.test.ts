/*
 * Sends requests to the company server through a client in memory and one over real HTTP; the
 * first two tests expect the same of both. The tests up to the last share one server, whose stream
 * route puts its replies in a list. Whoever opens a stream takes its reply out again, since the
 * next test waits for exactly one. The last test drives a server of its own with a fake clock.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { HttpAnswer, HttpClient, HttpRequest } from '../../web/src/platform';
import { nodeHttp } from '../../web/src/platform/node';
import { CompanyServer, type Reply } from '.';

const server = new CompanyServer();
const doors: Record<string, HttpClient> = { memory: server.client() };
const streams: Reply[] = [];

beforeAll(async () => {
  const origin = await server.listen();
  doors['network'] = nodeHttp({ 'uc.example.com': origin });
  server.route('/echo', ({ method, query, headers, body }, reply) =>
    reply.send(200, [method, query, headers['x-a'], headers['cookie'], body].join('|'), {
      'Set-Cookie': 'sid=é1; Path=/',
    }),
  );
  server.route('/silent', () => {});
  server.route('/stream', (_request, reply) => {
    reply.open();
    streams.push(reply);
  });
});
afterAll(() => server.close());

const ask = (door: string, request: Partial<HttpRequest>) =>
  new Promise<HttpAnswer>((resolve) => {
    doors[door]?.send({ method: 'GET', url: 'https://uc.example.com/echo', ...request }, resolve);
  });

test.each(['memory', 'network'])('the %s door carries requests, cookies and failures', async (door) => {
  const post = {
    method: 'POST',
    url: 'https://uc.example.com/echo?a=1',
    body: 'é',
    headers: { 'X-A': 'b' },
    cookies: true,
  };
  expect((await ask(door, post)).text).toBe('POST|a=1|b||é');
  // The first answer has set the cookie, so it comes back now; the pattern leaves its value open.
  // A door has to start without cookies, or the empty fourth field above would fail.
  expect((await ask(door, post)).text).toMatch(/^POST\|a=1\|b\|sid=/);
  expect((await ask(door, {})).text).toBe('GET||||');
  const form = new FormData();
  form.append('name', 'é');
  form.append('file', new Blob(['x']), 'a.png');
  const { text } = await ask(door, { method: 'POST', body: form });
  // The s flag lets the dot cross the line breaks between the parts. The file's contents go
  // unchecked, as the memory client leaves them out.
  expect(text).toMatch(/name="name"\r\n\r\né\r\n.*name="file"; filename="a.png"/s);
  expect((await ask(door, { url: 'https://uc.example.com/none' })).status).toBe(404);
  expect(await ask(door, { url: 'https://uc.example.com/silent', timeout: 30 })).toMatchObject({
    status: 0,
    failure: 'timeout',
  });
  server.reachable = false;
  expect(await ask(door, {})).toMatchObject({ status: 0, failure: 'error' });
  server.reachable = true;
});

test.each(['memory', 'network'])('the %s door hands over an answer while it grows', async (door) => {
  const pieces: string[] = [];
  const url = 'https://uc.example.com/stream';
  const answer = ask(door, { url, onText: (piece) => pieces.push(piece) });
  await expect.poll(() => streams.length).toBe(1);
  const stream = streams.pop() as Reply;
  const bytes = new TextEncoder().encode('é');
  stream.write('a\nb');
  await expect.poll(() => pieces.join('')).toBe('a\nb');
  stream.write(bytes.slice(0, 1));
  // The é is two bytes. Without the pause both could arrive together over the network, and nothing
  // would show that the client holds half a character back.
  await new Promise((resolve) => setTimeout(resolve, 20));
  stream.write(bytes.slice(1));
  await expect.poll(() => pieces.join('')).toBe('a\nbé');
  stream.end();
  expect(await answer).toMatchObject({ status: 200, text: '' });
});

test('much text comes in slices, all else has its turn between them, and none comes after an abort', async () => {
  const text = 'é\n'.repeat(70_000);
  /** The text that has come in each turn of the engine. */
  const slices = [''];
  // Opens a new slice only when the last one has text, so turns without any text don't count.
  let turn = setImmediate(function next() {
    if (slices.at(-1)) slices.push('');
    turn = setImmediate(next);
  });
  onTestFinished(() => clearImmediate(turn));
  const onText = (piece: string) => {
    slices.push(slices.pop() + piece);
    // Four slices of at most 32,769 bytes make 131,076, while the text has 70,000 times 3, or
    // 210,000: the abort falls in the middle of it.
    if (slices.length === 4) call?.abort();
  };
  const call = doors['network']?.send({ method: 'GET', url: 'https://uc.example.com/stream', onText }, () => {});
  await expect.poll(() => streams.length).toBe(1);
  streams.pop()?.write(text);
  // The fifth slice is opened by the turn after the abort, and has to be empty still after the
  // pause.
  await expect.poll(() => slices.length).toBe(5);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(slices.pop()).toBe('');
  expect(text.startsWith(slices.join(''))).toBe(true);
  // The first byte of a character comes with the others.
  expect(Math.max(...slices.map((slice) => Buffer.byteLength(slice)))).toBeLessThanOrEqual(32_769);
});

test('an aborted request reports nothing, and the server sees it go', async () => {
  const reports: unknown[] = [];
  const call = doors['network']?.send({ method: 'GET', url: 'https://uc.example.com/stream', onText() {} }, (answer) =>
    reports.push(answer),
  );
  await expect.poll(() => streams.length).toBe(1);
  // Resolves only when the server's side closes, so an abort that doesn't get there lets the test
  // time out.
  const gone = new Promise<void>((resolve) => streams.pop()?.onGone(resolve));
  call?.abort();
  await gone;
  expect(reports).toEqual([]);
});

test('a busy server works through all that has arrived, though its client has gone or it has stood still', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const busy = new CompanyServer();
  const begin = Date.now();
  /** The requests that the server has worked through, and after how many seconds. */
  const done: string[] = [];
  busy.route('/', ({ path }, reply) => {
    done.push(`${path.slice(1)} ${((Date.now() - begin) / 1000).toFixed(1)}`);
    // The pipe stays open.
    if (path !== '/pipe') reply.send(200);
  });
  const client = busy.client();
  const answered = vi.fn();
  const send = (...names: string[]) => {
    for (const name of names) client.send({ method: 'GET', url: `https://uc/${name}`, timeout: 2500 }, answered);
  };
  const wait = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);
  const endLimit = busy.limit(1);
  // All three arrive after 1 ms and are taken one a second. `a` is answered at 2.0 s; `pipe` stays
  // open and `late` still waits, so both time out at 2.5 s.
  send('pipe', 'a', 'late');
  wait(10);
  expect(done.splice(0)).toEqual(['pipe 1.0', 'a 2.0', 'late 3.0']);
  expect(answered.mock.calls.map(([{ status }]) => status)).toEqual([200, 0, 0]);
  const endStandstill = busy.limit(0);
  // The limit of 0 has taken this one's place, so ending the old one sets nothing free.
  endLimit();
  send('b', 'c', 'd');
  wait(10);
  expect(done).toEqual([]);
  const endNext = busy.limit(2);
  endStandstill();
  wait(1);
  expect(done.splice(0)).toEqual(['b 20.5', 'c 21.0']);
  // This limit is the one in force, so its end works off `d` at once, still at 21.0 s; `e` arrives
  // 1 ms later, which rounds to the same.
  endNext();
  send('e');
  wait(0.1);
  expect(done).toEqual(['d 21.0', 'e 21.0']);
});
