import { expect, test } from 'vitest';
import { startCalling } from '../../../../../dev/testing/calling';

test('the exchange records calls, and ends them for everybody', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const call = { callId: await talkTo('bo') };
  const callRef = manager.getMyWuzAudioCallRef(call.callId);
  for (const name of ['startRecord', 'pauseRecord', 'resumeRecord', 'stopRecord'] as const) {
    expect(await told(() => manager[name](call, 'r'))).toEqual([`exchange ${name} ${callRef}`]);
  }
  expect(await told(() => manager.overflowToVoiceMail(call, 'r'))).toEqual([
    `exchange overflowToVoiceMail ${callRef}`,
    'ErrorOccurred r GLOBAL_ZUK_ERROR',
  ]);
  expect(await told(() => manager.terminateCall(call, 'r'))).toEqual([`exchange terminate ${callRef}`]);
  expect(company.calls.callsOf('bo')).toEqual([]);
  expect(await told(() => manager.startRecord(call, 'r'))).toEqual([]);
  expect(await told(() => manager.startRecord({}, 'r'))).toEqual(['ErrorOccurred r MISSING_CALLID_PARAMETER']);
});

test('an unanswered call is sent to the voice mail, though the answer of the exchange gets lost', async () => {
  const { manager, told, company } = await startCalling();
  await told(() => company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5001' }));
  const [callId = ''] = Object.keys(manager.conversationContexts);
  company.loseAnswers(({ query }) => query !== '_retry=1');
  const asked = `exchange overflowToVoiceMail ${manager.getMyWuzAudioCallRef(callId)}`;
  expect(await told(() => manager.overflowToVoiceMail({ callId }, 'r'), 10)).toEqual([asked, asked]);
  expect(company.calls.callsOf('al')).toMatchObject([{ participants: [{ phoneNumber: '5999' }] }]);
});
