/*
 * Checks which way a pressed key takes, to a softphone session or to the exchange, and which keys
 * are dropped. Each test starts its own environment, gets into a call with `talkTo` and compares
 * the lines that `told` collects while a step runs.
 */
import { expect, test } from 'vitest';
import { startAtComputer, startCalling } from '../../../../../dev/testing/calling';

test('the first key is sent where the call runs, and stays out of the log', async () => {
  const { manager, talkTo, told, host } = await startCalling();
  const press = (...given: Parameters<typeof manager.sendDTMF>) => told(() => manager.sendDTMF(...given));
  const onPhone = await talkTo('bo');
  // Of the given text only the first character goes out, so `7*#*#` becomes a single 7.
  expect(await press(onPhone, '7*#*#', undefined, 'r')).toEqual(['softphone SendDTMF sip1 7']);
  // Without a call id there is no context to look in, so the given session is used.
  expect(await press(undefined, '7*#*#', 'sip5', 'r')).toEqual(['softphone SendDTMF sip5 7']);
  const onDesk = await talkTo('cy', 'desk1');
  const callRef = manager.getMyWuzAudioCallRef(onDesk);
  expect(await press(onDesk, '7*#*#', undefined, 'r')).toEqual([`exchange sendDtmf ${callRef} desk1 7`]);
  expect(await press(onPhone, '7*#*#')).toEqual(['softphone SendDTMF sip1 7']);
  // Reading the first character of undefined throws. The error comes back as an event that carries
  // the request id.
  expect(await press(onDesk, undefined as never, undefined, 'r')).toEqual(['ErrorOccurred r GLOBAL_CATCH_ERROR']);
  const log = JSON.stringify(host.notices);
  expect([log.includes('dtmfInfo'), log.includes('7*#*#')]).toEqual([true, false]);
});

test('no key overtakes another on its way to the exchange', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const callId = await talkTo('cy', 'desk1');
  const sent = (digit: number) => `exchange sendDtmf ${manager.getMyWuzAudioCallRef(callId)} desk1 ${digit}`;
  const answers: (() => void)[] = [];
  // The answers are held back, so the first key stays under way until the test lets its answer go.
  company.route('/api/rest/1.0/telephony', (_request, reply) => answers.push(() => reply.send(200)));
  const press = () => {
    for (const digit of '123') manager.sendDTMF(callId, digit);
  };
  expect(await told(press)).toEqual([sent(1)]);
  expect(await told(() => answers.shift()?.())).toEqual([sent(2)]);
  // An answer that doesn't come keeps the other keys for a while only.
  expect(await told(() => {}, 10)).toEqual([sent(3)]);
});

test('no key goes out after the web-service session has been lost for a moment', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const callId = await talkTo('cy', 'desk1');
  const sent = (digit: number) => `exchange sendDtmf ${manager.getMyWuzAudioCallRef(callId)} desk1 ${digit}`;
  const press = (digits: string) => {
    for (const digit of digits) manager.sendDTMF(callId, digit);
  };
  const lose = () => {
    company.web.loseSessions();
    manager.library.zukProtocol.doKeepAliveZUK();
    press('123');
    setTimeout(press, 100, '45');
  };
  // Key 1 is already under way, 2 and 3 wait behind it, and 4 and 5 are pressed while the session
  // is gone.
  expect((await told(lose, 20)).filter((text) => text.includes('Dtmf'))).toEqual([sent(1)]);
  // The dropped keys don't block the queue: the next key goes out alone.
  expect(await told(() => press('6'))).toEqual([sent(6)]);
});

test("the softphone's own session carries the keys of a desk phone's call", async () => {
  const { manager, talkTo, told } = await startAtComputer('NOMADIC_SIP');
  const callId = await talkTo('bo');
  const press = () => told(() => manager.sendDTMF(callId, '7', 'sip8', 'r'));
  // The call has its own session, so sip1 is used and the given sip8 is ignored.
  expect(await press()).toEqual(['softphone SendDTMF sip1 7']);
  manager.needConversationContext(callId).pyxCorrelation.realSIPSessionId = undefined;
  expect(await press()).toEqual([`exchange sendDtmf ${manager.getMyWuzAudioCallRef(callId)} 5000 7`]);
});
