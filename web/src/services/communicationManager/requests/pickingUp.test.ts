/*
 * Picks up calls that ring for a colleague and reads what the exchange, the host and the softphone
 * are told. Besides plain success and refusal, the tests lose either the answer or the whole
 * request, because the two must end differently although the client sees a broken connection both
 * times.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { type Calling, startAtComputer, startCalling } from '../../../../../dev/testing/calling';
import { pyxCompany } from '../../../../../dev/testing/routing';

test('the user takes a call that rings for somebody else', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
  await told(() => {});
  const pickUp = (call: Parameters<typeof manager.callPickUp>[0]) => told(() => manager.callPickUp(call, 'r'));
  const call = { remoteParty: '5002', deviceId: 'desk1' };
  const missing = ['ErrorOccurred r MISSING_REMOTE_PARTY_OR_DEVICEID_PARAMETER'];
  expect(await pickUp({ remoteParty: '5002' })).toEqual(missing);
  expect(await pickUp({ deviceId: 'desk1' })).toEqual(missing);
  expect(await pickUp({ ...call, autoAnswer: true })).toEqual(['exchange pickup desk1 5002 true']);
  expect(company.calls.callsOf('al')).toMatchObject([{ leg: { deviceId: 'desk1', state: 'ACTIVE' } }]);
  // The call has been taken by now, so the exchange fails the second request. Without autoAnswer
  // the request carries no third value.
  expect(await pickUp(call)).toEqual(['exchange pickup desk1 5002', 'ErrorOccurred r GLOBAL_ZUK_ERROR']);

  const callId = await talkTo('cy', 'desk1');
  const [leg] = Object.values(manager.library.conversations.getCall(callId)?.legs ?? {});
  Object.assign(leg ?? {}, { wuz_type: ' SERVICE' });
  // No exchange entry comes before the failure: the refusal falls before anything is sent.
  expect(await pickUp(call)).toEqual(['dialingFailure r OPERATION_IMPOSSIBLE_WITH_A_SERVICE']);
});

/**
 * Cuts the connection before the exchange does anything, whereas loseAnswers below lets it act and
 * drops only its reply.
 */
const loseRequests = ({ company }: Calling) => company.route('/api/services/ZukTelephony', (_, reply) => reply.cut());

test('a call whose pick-up got its answer lost is taken once, and is no failure', async () => {
  const phone = await startCalling();
  const { manager, told, company } = phone;
  const pickUp = () => manager.callPickUp({ remoteParty: '5002', deviceId: 'desk1', autoAnswer: true }, 'r');
  company.loseAnswers(({ headers }) => headers['soapaction'] === 'pickup');
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
  await told(() => {});
  // Twenty seconds are well past the ten for which a lost answer is waited out, so a failure would
  // have shown up here.
  expect(await told(pickUp, 20)).toEqual(['exchange pickup desk1 5002 true']);
  expect(company.calls.callsOf('al')).toMatchObject([{ participants: [{ phoneNumber: '5001' }] }]);

  loseRequests(phone);
  const failed = 'ErrorOccurred r GLOBAL_ZUK_ERROR';
  // Nine seconds are still within the wait, so no failure is told yet. The next two seconds pass
  // the tenth, and as nobody has come into a call, it is told then.
  expect(await told(pickUp, 9)).toEqual(['exchange pickup desk1 5002 true']);
  expect(await told(() => {}, 2)).toEqual([failed]);
});

test('a PYX user takes it where he places his calls', async () => {
  const { manager, told } = await startCalling({ company: pyxCompany() });
  const { local } = manager.me;
  // No deviceId is given, which the first test shows being refused. Here the device comes from the
  // user's own settings.
  const pickUp = () => told(() => manager.callPickUp({ remoteParty: '5002' }));
  Object.assign(local, { dialFrom: '7000' });
  expect((await pickUp())[0]).toBe('exchange pickup 7000 5002');
  Object.assign(local, { dialFrom: '' });
  expect((await pickUp())[0]).toBe('exchange pickup 5000 5002');
});

test.each(['SIP', 'NOMADIC_SIP'] as const)('at the computer the softphone answers it by itself: %s', async (mode) => {
  const phone = await startAtComputer(mode);
  const { manager, told, company } = phone;
  const call = { remoteParty: '5002', deviceId: '5000', autoAnswer: true };
  const pickUp = async (seconds: number) =>
    (await told(() => manager.callPickUp(call), seconds)).filter((text) => text.startsWith('softphone'));
  const [on, off] = ['softphone setAutoTakeCall true', 'softphone setAutoTakeCall false'];
  company.web.soap('ZukTelephony', 'pickup', {});
  expect(await pickUp(4)).toEqual([on, off]);
  // A refusal by the exchange switches the automatic answer off within the first second.
  company.web.soap('ZukTelephony', 'pickup', () => new Refusal('ERROR_SERVICE', 'No'));
  expect(await pickUp(1)).toEqual([on, off]);

  // By the time that the first request has failed the softphone awaits the call of the second one.
  loseRequests(phone);
  // The first request switches it off within its nine seconds, and fails at about the tenth. The
  // second starts at nine and is watched until eleven, so that failure falls into its time: a lone
  // "on" shows that it leaves the second's setting alone.
  expect([await pickUp(9), await pickUp(2), await pickUp(0)]).toEqual([[on, off], [on], [on]]);
});
