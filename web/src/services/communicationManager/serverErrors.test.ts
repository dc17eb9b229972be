/*
 * Pushes server errors about a call c1, which the signed-in user doesn't have, and checks what the
 * host hears.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../dev/testing/middleware';

test('an error of no communication is told, and a conference that has not begun is left', async () => {
  const { company, events } = await startSignedIn('communicationManager');
  // Drops the events of the sign-in.
  events();
  const fail = async (code: string | number, ...pairs: string[]) => {
    company.session.pushTo('al', 'HandleError', code, 'control_call', ...pairs);
    await seconds(1);
    return events();
  };
  // An unknown leg is no news for the host.
  expect(await fail(481, 'callid=c1')).toEqual([]);
  expect(await fail('user_unknown', 'callid=c1')).toMatchObject([
    ['onComMg_ErrorOccurred', { resultCode: 'user_unknown', params: { callid: 'c1' }, labelKey: 'GLOBAL_QAD_ERROR' }],
  ]);
  // The code comes as text here and still leads to the release, whose closing event precedes the
  // error.
  expect(await fail('1006', 'callid=c1')).toMatchObject([
    ['onComMg_closeCommunication', { callId: 'c1' }],
    ['onComMg_ErrorOccurred', { resultCode: '1006' }],
  ]);
});
