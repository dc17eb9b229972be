/*
 * Checks the SOAP telephony client against the development server: the requests that its
 * operations write, what callbacks get after a success, a refusal and a cut connection, and how
 * the list of calls is polled. Fresh services are started for each test, and the client is taken
 * from them, while one spy is shared. The polling tests are timed by the client's own delays of
 * one and twenty seconds.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { serveTelephony } from '../../../../dev/server/services/telephony';
import { Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import { el } from '../formats/xmlWriter';
import { type CallsState, ZUKTelephony } from './ZUKTelephony';

let services: Services;
let client: ZUKTelephony;
const done = vi.fn();

beforeEach(async () => {
  services = await startServices({ api: '7.3' });
  serveTelephony(services.services);
  client = services.core.getTelephony();
  // The spy outlives the tests, and calls left from one would show up in the next.
  done.mockClear();
  return () => vi.useRealTimers();
});

// The text on the left is the expected request, its elements as name=value in the order they are
// sent. false is written as an empty element, as in 'autoAnswer='; an undefined or empty device
// leaves none, as in the plain 'putInService'. getDevicesState carries two login names: the client
// adds the user's own before the one asked about.
test.each<[request: string, ask: () => void]>([
  ['makeCall deviceId=desk1 callee=1&2', () => client.makeCall('1&2')],
  ['makeCall deviceId=d callee=12 autoAnswer=', () => client.createCall('d', '12', done, false)],
  [
    'pickup otherCallRef=c deviceId=d otherPhoneNumber=12 autoAnswer=true',
    () => client.pickUpCall('c', 'd', '12', true),
  ],
  ['answer callRef=c deviceId=d', () => client.answerCall('c', 'd')],
  ['reject loginName=al callRef=c', () => client.rejectCall('c')],
  ['redirect loginName=al callRef=c redirectTo=12', () => client.redirect('c', '12')],
  ['redirectToVoiceMail loginName=al callRef=c', () => client.redirectToVoiceMail('c')],
  ['overflowToVoiceMail callRef=c', () => client.overflowToVoiceMail('c')],
  ['hold deviceId=d callRef=c', () => client.hold('d', 'c')],
  ['retrieve deviceId=d callRef=c', () => client.retrieve('d', 'c')],
  ['alternate deviceId=d callRef=c', () => client.alternate('d', 'c')],
  ['transfer loginName=al activeCallRef=a heldCallRef=h', () => client.transfer('a', 'h')],
  [
    'blindTransfer loginName=al callRef=c transferTo=12 anonymous= bypass=true',
    () => client.blindTransfer('c', '12', false, true),
  ],
  ['merge loginName=al activeCallRef=a heldCallRef=h', () => client.merge('a', 'h')],
  ['switchDevice callRef=c deviceId=from otherDeviceId=to', () => client.switchDevice('c', 'from', 'to')],
  ['sendDtmf callRef=c deviceId=d number=0', () => client.sendDTMF('c', 'd', '0')],
  ['startRecord callRef=c', () => client.startRecord('c')],
  ['stopRecord callRef=c', () => client.stopRecord('c')],
  ['pauseRecord callRef=c', () => client.pauseRecord('c')],
  ['resumeRecord callRef=c', () => client.resumeRecord('c')],
  ['addParticipant callRef=c callee=12', () => client.addParticipant('c', '12')],
  ['holdParticipant loginName=al callRef=c participantId=p', () => client.holdParticipant('c', 'p')],
  ['retrieveParticipant loginName=al callRef=c participantId=p', () => client.retrieveParticipant('c', 'p')],
  ['dropParticipant loginName=al callRef=c participantId=p', () => client.dropParticipant('c', 'p')],
  ['dropMe loginName=al callRef=c', () => client.dropMe('c')],
  ['terminate loginName=al callRef=c', () => client.terminate('c')],
  ['putInService', () => client.putInService(undefined, '')],
  ['putInService deviceId=d macAddress=m', () => client.putInService('d', 'm')],
  ['putOutOfService deviceId=d', () => client.putOutOfService('d')],
  ['getTelephonicState loginName=al', () => client.getTelephonicState(done)],
  ['getDevicesState loginName=al fwSessionId=s loginName=bo', () => client.getDevicesState('s', 'bo', done)],
])('asks %s', async (request, ask) => {
  ask();
  await seconds(1);
  const [body = ''] = services.asked();
  // Splits the body into action and content, without the session id. A body of another form leaves
  // the action undefined, which fails the comparison.
  const [, action, content = ''] = /^<(\w+)Request><fwSessionId>SID<\/fwSessionId>(.*)<\/\1Request>$/.exec(body) ?? [];
  // The elements callRef with c and deviceId with d become ' callRef=c deviceId=d', so answerCall
  // gives 'answer callRef=c deviceId=d'.
  expect(action + content.replace(/<(\w+)>([^<]*)<\/\1>/g, ' $1=$2')).toBe(request);
});

test('an operation tells nothing but its failure, and a new call what it is known by', async () => {
  client.hold('desk1', 'call:1', done);
  client.hold('desk1', 'x', done);
  client.createCall('desk1', '5001', done);
  // The first three have to be answered before makeCall is made to refuse.
  await seconds(1);
  services.services.soap('ZukTelephony', 'makeCall', new Refusal('ERROR_BUSY', 'a & b'));
  client.createCall('desk1', '5001', done, true);
  client.getTelephonicState(done);
  await seconds(1);
  services.server.reachable = false;
  client.getTelephonicState(done);
  await seconds(10);
  // Undefined arguments are dropped: a success of hold leaves [], since its callback gets no
  // error.
  expect(done.mock.calls.map((results) => results.filter((result) => result !== undefined))).toEqual([
    [],
    [{ resultCode: 'ERROR_CALL_NOT_FOUND', comment: 'There is no call x' }],
    [{ ZUKRequestId: 'r1', callRef: 'call:1' }],
    [{ error: { resultCode: 'ERROR_BUSY', comment: 'a & b' } }],
    [[{ callRef: 'call:1', legs: [{ deviceId: 'desk1', media: 'AUDIO', state: 'ACTIVE' }] }]],
    [{ resultCode: 'UNSENT', comment: 'The connection was cut' }],
  ]);
  // The filter above hides positions: here the error comes second, after an undefined result.
  expect(done.mock.lastCall).toHaveLength(2);
});

test('the state of the calls is asked for as long as there are any', async () => {
  const lists: CallsState['calls'][] = [];
  services.core.getHub().listen(client.E_UPDATED, ({ calls }) => lists.push(calls));
  // Three ways to a name: 'Bo Ek' from first name and name, ahead of the display name 'bo'; 'Cy'
  // from the display name, as the first name is empty; and '5003' from the number alone.
  const participants = [
    el('participant', { firstName: 'Bo', name: 'Ek', displayName: 'bo', phoneNumber: '5001' }),
    el('participant', { firstName: '', displayName: 'Cy', phoneNumber: '5002' }),
    el('participant', { phoneNumber: '5003' }),
  ];
  const legs = ['d1', 'd2'].map((deviceId) => el('leg', { deviceId }));
  services.services.soap('ZukTelephony', 'getTelephonicState', [
    el('call', [el('callRef', 'c1'), ...participants, ...legs, el('terminate', 'true')]),
    el('call', [el('callRef', 'c2'), el('terminate', 'false')]),
  ]);
  client.updateState();
  // The next request is due 21 seconds after an answer, 20 of REFRESH_TIME and 1 of REFRESH_DELAY.
  // 20.9 stays just short of it, and the 0.2 below pass it.
  await seconds(20.9);
  expect(lists).toEqual([
    [
      { callRef: 'c1', displayName: 'Bo Ek, Cy, 5003', caps: { terminate: true }, device: 'd1, d2' },
      { callRef: 'c2', displayName: '', caps: { terminate: false }, device: '' },
    ],
  ]);
  expect(client.getCallsState().calls).toBe(lists[0]);
  services.services.soap('ZukTelephony', 'getTelephonicState');
  await seconds(0.2);
  expect(lists.slice(1)).toEqual([[]]);
  // Empties the record of requests, so that the next 60 seconds show whether an empty list ended
  // the polling.
  services.asked();
  await seconds(60);
  expect(services.asked()).toEqual([]);
});

test('a build may follow the calls that are placed and ended, until the session ends', async () => {
  // Read when the call is sent, so it has to be set before makeCall.
  ZUKTelephony.USE_TELEPHONY_STATE = true;
  client.makeCall('5001');
  // Long enough for the state to be asked for 1 second after the answer, which makes two requests
  // with makeCall itself.
  await seconds(1.1);
  // Static, so it would stay on for other tests; it is put back before an expectation can fail.
  ZUKTelephony.USE_TELEPHONY_STATE = false;
  expect(services.asked()).toHaveLength(2);
  client.stop();
  await seconds(60);
  expect(services.asked()).toEqual([]);
});
