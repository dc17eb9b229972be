import { expect, test, vi } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { startAtComputer, startCalling } from '../../../../../dev/testing/calling';

test('a call is declined where it rings', async () => {
  const { manager, callFrom, told, company, softphone, onEvent } = await startCalling();
  const closed: unknown[] = [];
  onEvent(({ name, data: [info] }) => {
    if (name === 'onComMg_closeInvitation') closed.push((info as { callId: string }).callId);
  });
  const decline = (...given: Parameters<typeof manager.declineCall>) => told(() => manager.declineCall(...given));
  const first = await callFrom('bo');
  expect(await decline(first)).toEqual(['softphone RejectCall sip1']);
  expect([company.calls.callsOf('bo'), closed.splice(0)[0]]).toEqual([[], first]);

  const second = await callFrom('bo');
  const context = manager.needConversationContext(second);
  const callRef = manager.getMyWuzAudioCallRef(second);
  softphone.onCommand = () => {};
  expect(await decline(second, 'sip2', 'r')).toEqual(['softphone RejectCall sip2']);
  expect(closed).toEqual([]);
  context.SIPSessionId = 'NotYetDefined';
  company.web.soap('ZukTelephony', 'reject', () => new Refusal('ERROR_SERVICE', 'No'));
  expect((await decline(second)).slice(0, 2)).toEqual([`exchange reject ${callRef}`, `exchange dropMe ${callRef}`]);
  expect(await decline('c7', undefined, 'r')).toEqual(['ErrorOccurred r GLOBAL_CATCH_ERROR']);
});

test('a call is sent elsewhere', async () => {
  const { manager, callFrom, talkTo, told, company } = await startCalling();
  const redirect = (callId: string, to: string) => told(() => manager.redirect(callId, to, 'r'));
  const ringing = await callFrom('bo');
  const callRef = manager.getMyWuzAudioCallRef(ringing);
  for (const kind of ['MOBILE', 'NOMADIC']) {
    const refused = [`exchange redirect ${callRef} ${kind}`, 'ErrorOccurred r GLOBAL_ZUK_ERROR'];
    expect(await redirect(ringing, kind)).toEqual(refused);
  }
  expect(await redirect(ringing, 'nobody')).toEqual([]);
  expect(await redirect(ringing, '+49 30 1234567')).toEqual([`exchange redirect ${callRef} 00049301234567`]);
  expect(await redirect(ringing, '5002')).toEqual([]);

  const next = await callFrom('bo');
  const nextRef = manager.getMyWuzAudioCallRef(next);
  expect(await told(() => manager.redirectToVoiceMail(next, 'r'))).toEqual([`exchange redirectToVoiceMail ${nextRef}`]);
  expect(await told(() => manager.redirectToVoiceMail(next, 'r'))).toEqual([]);
  company.calls.act('bo', 'dropMe');

  const held = await talkTo('cy', 'desk1');
  await told(() => manager.holdCall({ callId: held }));
  manager.needConversationContext(held).localParticipantCapabilities.ableToRetrieve = false;
  expect(await redirect(await callFrom('bo'), 'desk1')).toEqual([
    'ErrorOccurred r ACTION_FORBIDDEN_ALREADY_HOLD_CALL_ON_CURRENT_DEVICE',
  ]);
});

test('a call that is sent to this phone is answered there', async () => {
  const { manager, callFrom, told, company } = await startCalling();
  company.people.hire('al').devices.reverse();
  manager.isRCCActivated = true;
  Object.assign(manager.me.local.getDataOfThisDevice('65000') ?? {}, { isSelectedRoute: false });
  const callId = await callFrom('bo');
  const context = manager.needConversationContext(callId);
  const redirect = () => told(() => manager.redirect(callId, '65000', 'r'));
  company.web.soap('ZukTelephony', 'redirect', () => new Refusal('ERROR_SERVICE', 'No'));
  expect((await redirect())[1]).toBe('ErrorOccurred r GLOBAL_ZUK_ERROR');
  expect(context.divertToLocalDeviceIsRequested_PleaseAutoAnswerCall).toBe(false);
  company.web.soap('ZukTelephony', 'redirect', ({ login }) =>
    company.calls.act(login, 'redirect', { redirectTo: '65000' }),
  );
  expect(await redirect()).toContain('softphone AcceptCall sip1');
  expect(company.calls.callsOf('al')).toMatchObject([{ leg: { deviceId: '65000', state: 'ACTIVE' } }]);
});

test.each(['loggedin', 'disconnected'] as const)("a desk phone's call is declined, web services: %s", async (state) => {
  const { manager, callFrom, company, told, root } = await startAtComputer('NOMADIC_SIP');
  const callId = await callFrom('bo');
  vi.spyOn(root.connectManager, 'zukConnectionState', 'get').mockReturnValue(state);
  await told(() => manager.declineCall(callId, manager.needConversationContext(callId).SIPSessionId));
  expect(company.calls.callsOf('bo')).toEqual([]);
});
