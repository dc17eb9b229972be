/*
 * Has rcc_takeCall answer one ringing call, first with parameters that must fail, then properly,
 * then again when it is already answered. Each step starts from the state that the one before has
 * left, so their order counts.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../dev/middlewareTesting';
import type { CCommunicationManager } from '.';
import { AUTOMATIC_ANSWER } from './answering';

test('the server answers a call on the device that is named', async () => {
  const { company, root, events } = await startSignedIn('communicationManager');
  const manager = root.communicationManager as CCommunicationManager;
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  const [callId = ''] = Object.keys(manager.conversationContexts);
  // Reading the events also empties the list, so later checks see only what their own request has
  // caused.
  events();
  const errors = async (...[what, requestId]: Parameters<CCommunicationManager['rcc_takeCall']>) => {
    manager.rcc_takeCall(what, requestId);
    // The server's refusal comes later than the call returns.
    await seconds(1);
    return events().filter(([name]) => name === 'onComMg_ErrorOccurred');
  };
  const refused = (labelKey: string, more = {}) => [['onComMg_ErrorOccurred', { labelKey, requestId: 'r', ...more }]];
  expect(await errors({ deviceId: 'desk1' }, 'r')).toMatchObject(refused('MISSING_CALLID_PARAMETER'));
  expect(await errors({ callId }, 'r')).toMatchObject(refused('MISSING_DEVICEID_PARAMETER'));
  // An unknown call id brings no error event, and the call goes on ringing.
  expect(await errors({ callId: 'c7', deviceId: 'desk1' }, 'r')).toEqual([]);
  expect(company.calls.callsOf('al')).toMatchObject([{ leg: { state: 'RINGING_INCOMING' } }]);

  expect(await errors({ callId, deviceId: 'mobile1' }, 'r')).toEqual([]);
  expect(company.calls.callsOf('al')).toMatchObject([{ leg: { state: 'ACTIVE', deviceId: 'mobile1' } }]);

  const details = { webService: 'ZukTelephony', webServiceOperation: 'rcc_takeCall', calledApi: 'rcc_takeCall' };
  const again = { callId, deviceId: 'mobile1' };
  // The call is active by now, so this refusal comes from the server and carries the details of
  // the service.
  expect(await errors(again, 'r')).toMatchObject(
    refused('GLOBAL_ZUK_ERROR', { resultCode: 'ERROR_SERVICE', ...details }),
  );
  // The same failure under the internal request id sends the host nothing.
  expect(await errors(again, AUTOMATIC_ANSWER)).toEqual([]);
});
