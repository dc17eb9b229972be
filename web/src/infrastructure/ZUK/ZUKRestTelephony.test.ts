/*
 * Drives the telephony client against a company server that runs inside the test, and checks the
 * requests it receives, what the callbacks are given and what is logged. The setup makes server,
 * platform, core and client anew and then gives the client its three base addresses, since
 * operations on an address not yet set send nothing. Time is faked, so a test must await `wait`
 * before it looks at requests or answers. The `done` mock is shared by all tests and cleared
 * before each.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CompanyServer, type Reply, type ServerRequest } from '../../../../dev/server';
import { startLog } from '../../../../dev/testing/platform';
import { ZUKCore } from './ZUKCore';
import { ZUKRestTelephony } from './ZUKRestTelephony';

let server: CompanyServer;
let client: ZUKRestTelephony;
let host: Awaited<ReturnType<typeof startLog>>['host'];
const done = vi.fn();

beforeEach(async () => {
  vi.useFakeTimers();
  server = new CompanyServer();
  // Also answers the paths below it, such as /calls/c/hold, with an empty success until a test
  // puts another route in place.
  server.route('/', (_request, reply) => reply.send(200));
  ({ host } = await startLog({ http: server.client() }));
  client = new ZUKRestTelephony();
  client.init(new ZUKCore());
  client.setUpTelephony('https://uc.example.com/calls');
  client.setUpTelephonyState('https://uc.example.com/state');
  client.setUpTelephonyDevices('https://uc.example.com/devices');
  done.mockClear();
  return () => vi.useRealTimers();
});

/**
 * The async variant lets promises settle between timers; the plain one would leave requests that
 * wait on a promise unfinished.
 */
const wait = () => vi.advanceTimersByTimeAsync(1000);

// Each operation is wrapped in a function because the table is built while the file loads, before
// `beforeEach` has made a client.
test.each<[request: string, ask: () => void]>([
  ['POST /calls {"deviceId":"d","callee":"12"}', () => client.createCall('d', '12')],
  [
    'POST /devices/d%2Fe/pickup {"otherCallRef":"c","otherPhoneNumber":"12","autoAnswer":true}',
    () => client.pickUpCall('c', 'd/e', '12', true),
  ],
  ['POST /calls/c:1/answer {"deviceId":"d"}', () => client.answerCall('c:1', 'd')],
  ['POST /calls/c/redirect {"redirectTo":"12"}', () => client.redirect('c', '12')],
  ['POST /calls/c/redirect {"redirectTo":"VOICEMAIL"}', () => client.redirectToVoiceMail('c')],
  ['POST /calls/c/overflowToVoiceMail', () => client.overflowToVoiceMail('c')],
  ['POST /calls/c/hold {"deviceId":"d"}', () => client.hold('d', 'c')],
  ['POST /calls/c/retrieve {"deviceId":"d"}', () => client.retrieve('d', 'c')],
  ['POST /calls/c/alternate {"deviceId":"d"}', () => client.alternate('d', 'c')],
  ['POST /calls/a/transfer {"heldCallRef":"h"}', () => client.transfer('a', 'h')],
  [
    'POST /calls/c/blindtransfer {"transferTo":"12","bypass":false}',
    () => client.blindTransfer('c', '12', undefined, false),
  ],
  ['POST /calls/a/merge {"heldCallRef":"h"}', () => client.merge('a', 'h')],
  ['POST /calls/c/participants {"callee":"12"}', () => client.addParticipant('c', '12')],
  ['POST /calls/c/deviceLegs/from {"otherDeviceId":"to"}', () => client.switchDevice('c', 'from', 'to')],
  ['POST /calls/c/sendDtmf {"deviceId":"d","number":"98765"}', () => client.sendDTMF('c', 'd', '98765')],
  ['POST /calls/c/recording?action=start', () => client.startRecord('c')],
  ['POST /calls/c/recording?action=stop', () => client.stopRecord('c')],
  ['POST /calls/c/recording?action=pause', () => client.pauseRecord('c')],
  ['POST /calls/c/recording?action=resume', () => client.resumeRecord('c')],
  ['POST /calls/c/dropme', () => client.dropMe('c')],
  ['DELETE /calls/c', () => client.terminateCall('c')],
  ['POST /calls/c/callback', () => client.requestCallback('c')],
  ['GET /calls/incomingCallbacks', () => client.getCallbackRequests()],
  ['GET /state', () => client.getTelephonicState(done)],
])('asks %s', async (request, ask) => {
  ask();
  await wait();
  const asked = server.requests.map(({ method, path, query, body }) => {
    // Takes out the `_=` parameter with its changing digits. For /state nothing is left of the
    // query and the question mark falls away too, while `action=start` stays.
    const parameters = query.replace(/_=\d+/, '');
    return `${method} ${path}${parameters && `?${parameters}`}${body && ` ${body}`}`;
  });
  expect(asked).toEqual([request]);
  // These are the digits that the `sendDTMF` row sends: they belong in its request body but must
  // not show up in the log.
  expect(host.log.join()).not.toContain('98765');
});

test('a new call is known by the address that the server gives it', async () => {
  // The first address is decoded, so 'c%2F1:2' becomes 'c/1:2'. '50%' is no valid escape and is
  // kept as it stands. 'elsewhere' yields no reference, nor does the empty entry, for which no
  // header is sent.
  const places = ['https://uc.example.com/api/calls/c%2F1:2', '/calls/50%', 'elsewhere', ''];
  for (const Location of places) {
    server.route('/calls', (_request, reply) => reply.send(200, '', Location ? { Location } : {}));
    client.createCall('d', '12', done);
    // Waiting inside the loop lets each call be answered by its own route before the next round
    // replaces it.
    await wait();
  }
  expect(done.mock.calls.flat()).toEqual([
    { callRef: 'c/1:2' },
    { callRef: '50%' },
    { callRef: undefined },
    { callRef: undefined },
  ]);
});

test('most operations tell only a failure, some nothing', async () => {
  // Of the three entries only the first has a `callRef`. The result below holds that one alone,
  // with its additional member `a` kept.
  const answer = (_request: ServerRequest, reply: Reply) => reply.send(200, '{"calls":[{"callRef":"c","a":1},{},1]}');
  server.route('/', answer);
  const ask = async () => {
    client.hold('d', 'c', done);
    client.requestCallback('c', done);
    client.getCallbackRequests(done);
    client.getTelephonicState(done);
    // Goes without a callback, so that both success and failure are also tried where nobody
    // listens.
    client.redirect('c', '12');
    await wait();
    // `splice(0)` empties the mock's record, so the second round starts from nothing. `flat`
    // removes only the argument lists: a call without arguments leaves no trace, while a list
    // given as an argument stays whole.
    return done.mock.calls.splice(0).flat();
  };
  expect(await ask()).toEqual([{}, '{"calls":[{"callRef":"c","a":1},{},1]}', [{ callRef: 'c', a: 1 }]]);
  server.route('/', (_request, reply) => reply.send(404, '{"type":"NO_CALL","helpMessage":"gone"}'));
  // The server's `type` becomes the result code and its `helpMessage` the comment.
  const error = { resultCode: 'NO_CALL', comment: 'gone' };
  expect(await ask()).toEqual([error, { error }, error]);
});

test('nothing is sent to an address that is not known yet, and no reference leads elsewhere', async () => {
  // As a path segment '..' would lead out of /calls, so the operation fails before a request is
  // made. The error is logged and the callback isn't called.
  client.hold('d', '..', done);
  client = new ZUKRestTelephony();
  client.init(new ZUKCore());
  // Only the address for calls is set. The state and the devices, under which a pickup is sent,
  // have none, so both operations below send nothing and call nobody back.
  client.setUpTelephony('https://uc.example.com/calls');
  client.getTelephonicState(done);
  client.pickUpCall('c', 'd', '12', true, done);
  await wait();
  expect([server.requests, done.mock.calls]).toEqual([[], []]);
  expect(host.log.join()).toContain('!!! CATCH ERROR in ZUKRestTelephony::hold : ');
});
