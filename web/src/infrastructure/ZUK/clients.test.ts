/*
 * Runs a small SOAP client and a small REST client, both built on the shared base classes, against
 * a simulated company server. The tests compare the requests that the server received with the
 * outcomes that the callback got. Time is faked, so each test moves the clock on before it looks
 * at either.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CompanyServer } from '../../../../dev/server';
import { startLog } from '../../../../dev/testing/platform';
import { list, text, textOf } from '../formats/xmlReader';
import { el } from '../formats/xmlWriter';
import type { Outcome } from '../outcome';
import { HTTPProxy } from './HTTPProxy';
import { namespaceUri } from './namespace';
import { address, RestClient } from './restClient';
import { SoapClient } from './soapClient';
import { ZUKCore } from './ZUKCore';

class Lists extends SoapClient {
  constructor() {
    // `setUp` brings the version: with '2' the requests carry the namespace made from `/v2`.
    // `errorTexts` adds `cause` to the error of a refused call.
    super({ name: 'ZukLists', namespace: (version) => `/v${version}`, loginName: true, errorTexts: ['cause'] });
  }

  getNames(owner: string, done: (outcome: Outcome<string[]>) => void) {
    this.call('getNames', { owner }, list('name', textOf), done);
  }

  setName(name: string, done: (outcome: Outcome<string>) => void) {
    // These options hold for this call alone: the user's name stays out, and the header names
    // another operation than the body.
    this.call('setName', [el('name', name)], text('id'), done, {
      loginName: false,
      soapAction: 'getNames',
      prefixes: { p: '/p' },
    });
  }
}

class Calls extends RestClient {
  hold(callRef: string, done?: (outcome: Outcome<unknown>) => void) {
    // JSON leaves out members that are undefined, so the body sent is `{"a":1}`.
    this.call('POST', address`/calls/${callRef}/hold`, (data) => data, done, { body: { deviceId: undefined, a: 1 } });
  }
}

let server: CompanyServer;
const done = vi.fn();

beforeEach(async () => {
  vi.useFakeTimers();
  server = new CompanyServer();
  await startLog({ http: server.client() });
  // One mock serves both tests; calls left from the first would spoil the count in the second.
  done.mockClear();
  // Vitest runs the returned function after each test.
  return () => vi.useRealTimers();
});

test('a SOAP client asks in the name of session and user, and gives the outcome', async () => {
  const client = new Lists();
  // Asked before `setUp`, this neither reaches the server nor calls back: only two outcomes are
  // expected below.
  client.getNames('early', done);
  const core = new ZUKCore();
  core.setUSER_INFOS('sid-4711');
  core.update_USER_INFOS({ username: '<al>' });
  client.setUp('https://uc.example.com/lists', core, '2');
  // Both operations go to one URL with the same SOAPAction, so only the body tells them apart.
  server.route('/lists', ({ body }, reply) =>
    reply.send(200, body.includes('setName') ? '<a><resultCode>NO</resultCode><cause>C</cause></a>' : ANSWER),
  );
  client.getNames('a&b', done);
  client.setName('x', done);
  await vi.advanceTimersByTimeAsync(10);
  expect(done.mock.calls.map(([outcome]) => outcome)).toEqual([
    { ok: true, value: ['1', '2'] },
    { ok: false, error: { resultCode: 'NO', comment: '', cause: 'C' } },
  ]);
  const [get, set] = server.requests;
  const session = '<fwSessionId>sid-4711</fwSessionId>';
  expect(get?.body).toContain(
    `<getNamesRequest xmlns="${namespaceUri('/v2')}">${session}<loginName>&lt;al&gt;</loginName><owner>a&amp;b</owner></getNamesRequest>`,
  );
  expect(set?.body).toContain(' xmlns:p="http://uc.example.com/p"');
  expect(set?.body).toContain(`${session}<name>x</name>`);
  expect(set?.headers['soapaction']).toBe('getNames');
});

const ANSWER = '<a><resultCode>SUCCESS</resultCode><name>1</name><name>2</name></a>';

test('a REST client is silent until it has an address, and no value can change where it leads', async () => {
  const client = new Calls();
  client.init(new ZUKCore());
  client.hold('1', done);
  client.setUp('https://uc.example.com/api');
  server.route('/api', (_request, reply) => reply.send(200, 'x'));
  // The slashes, `?` and `=` are encoded, so the value stays one path segment and the query stays
  // empty.
  client.hold('a/../b?c=1:2,3', done);
  await vi.advanceTimersByTimeAsync(10);
  expect(server.requests.map(({ path, query, body }) => [path, query, body])).toEqual([
    ['/api/calls/a%2F..%2Fb%3Fc%3D1:2,3/hold', '', '{"a":1}'],
  ]);
  expect(done.mock.calls).toEqual([[{ ok: true, value: 'x' }]]);
  // `..` has nothing to encode and would step up a segment, so the client throws.
  expect(() => client.hold('..')).toThrow();
  HTTPProxy.clearAll();
});
