/*
 * Moves a running call between the user's devices in a simulated company, and compares the
 * requests and events that each attempt leaves behind. The steps of the first test build on each
 * other: the call goes from desk1 to 65000, and after that the leg or the server's answers are
 * altered to reach the second try and the failures. The other tests cover an answer that got lost,
 * and a company whose session server does the move.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import { Refusal } from '../../../../../dev/server/webServices';
import { startCalling } from '../../../../../dev/testing/calling';

test('a call goes on on another device', async () => {
  const { manager, talkTo, told, company, root } = await startCalling();
  const callId = await talkTo('bo', 'desk1');
  const leg = manager.myAudio(callId);
  const callRef = leg?.wuz_call_ref;
  const switchTo = (to: string, id = callId) => told(() => manager.switchDevice(id, to, 'r'));
  // The phone answers the moved call by itself.
  expect(await switchTo('65000')).toEqual([
    'softphone AcceptCall sip2',
    `exchange switchDevice ${callRef} desk1 65000`,
  ]);
  expect(company.calls.callsOf('al')).toMatchObject([{ leg: { deviceId: '65000' } }]);
  // For an unknown call there is no leg to move: neither a request nor an event follows.
  expect(await switchTo('desk1', 'c7')).toEqual([]);

  // The middleware takes him to be on another device than the exchange does.
  const [refused, state] = ['ErrorOccurred r GLOBAL_ZUK_ERROR', 'exchange getTelephonicState'];
  // The exchange still has him on 65000. So the try from mobile fails, the state names 65000, and
  // the second try starts from there.
  Object.assign(leg ?? {}, { device_id: 'mobile' });
  const asked = (from: string) => `exchange switchDevice ${callRef} ${from} desk1`;
  company.web.soap('ZukTelephony', 'switchDevice', () => new Refusal('ERROR_SERVICE', 'Leg not found'));
  expect(await switchTo('desk1')).toEqual([asked('mobile'), state, asked('65000'), refused]);
  // Now both sides name 65000. The state offers no other device to start from, so the first
  // failure is reported without a second try.
  Object.assign(leg ?? {}, { device_id: '65000' });
  expect(await switchTo('desk1')).toEqual([asked('65000'), state, refused]);
  // Without a list of calls the continuation throws, which the host sees as GLOBAL_CATCH_ERROR.
  company.web.soap('ZukTelephony', 'getTelephonicState', () => new Refusal('ERROR_SERVICE', 'No'));
  expect(await switchTo('desk1')).toEqual([asked('65000'), state, 'ErrorOccurred r GLOBAL_CATCH_ERROR']);

  vi.spyOn(root.connectManager, 'zukConnectionState', 'get').mockReturnValue('disconnected');
  expect(await switchTo('desk1')).toEqual(['ErrorOccurred r ZUK_DISCONNECTED']);
});

test('a call that has moved, though the answer got lost, is left where it is', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const callId = await talkTo('bo', 'desk1');
  // The move is carried out before the refusal is returned, so the state already names 65000 when
  // it is asked for.
  company.web.soap('ZukTelephony', 'switchDevice', ({ login }) => {
    company.calls.act(login, 'switchDevice', { deviceId: 'desk1', otherDeviceId: '65000' });
    return new Refusal('ERROR_SERVICE', 'Leg not found');
  });
  const asked = await told(() => manager.switchDevice(callId, '65000', 'r'));
  // The state request must come last: a second try or an error event after it would shift these
  // two entries.
  expect(asked.slice(-2).map((text) => text.split(' ')[1])).toEqual(['switchDevice', 'getTelephonicState']);
});

test('older session servers move the call themselves', async () => {
  const { manager, talkTo, told } = await startCalling({ company: new Company({ api: '8.0' }) });
  const callId = await talkTo('bo', 'desk1');
  const legId = manager.myAudio(callId)?.id;
  const moved = await told(() => manager.switchDevice(callId, '65000', 'r'));
  expect(moved).toEqual(['softphone AcceptCall sip2', `server switch_device ${legId} 65000`]);
});
