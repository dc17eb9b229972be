/*
 * Drives the answering methods against a simulated company and checks what reaches the softphone,
 * the exchange and the host application. The first two tests place calls on the simulated server
 * and look at the state of the user's leg there. Several others start from startRinging, which
 * pushes one ringing leg and turns each answer into a string such as "AcceptCall s1", so that the
 * preference among sessions, devices and lines can be read off. Events are used up by reading
 * them, so a test discards those of its setup before the step that it checks.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import { startCalling } from '../../../../../dev/testing/calling';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { pyxCompany } from '../../../../../dev/testing/routing';
import { startWithSoftphone } from '../../../../../dev/testing/softphone';
import { text } from '../../../infrastructure/formats/xmlReader';
import type { CCommunicationManager } from '..';
import { CLocalSIPConversationContext } from '../records';
import { AUTOMATIC_ANSWER } from './answering';

test('the server answers a call on the device that is named', async () => {
  const { company, root, events } = await startSignedIn('communicationManager');
  const manager = root.communicationManager as CCommunicationManager;
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  const [callId = ''] = Object.keys(manager.conversationContexts);
  events();
  // Gives the errors of this one request: the call with 'c7' below expects an empty list although
  // two refusals came before it.
  const errors = async (...[what, requestId]: Parameters<CCommunicationManager['rcc_takeCall']>) => {
    manager.rcc_takeCall(what, requestId);
    await seconds(1);
    return events().filter(([name]) => name === 'onComMg_ErrorOccurred');
  };
  const refused = (labelKey: string, more = {}) => [['onComMg_ErrorOccurred', { labelKey, requestId: 'r', ...more }]];
  expect(await errors({ deviceId: 'desk1' }, 'r')).toMatchObject(refused('MISSING_CALLID_PARAMETER'));
  expect(await errors({ callId }, 'r')).toMatchObject(refused('MISSING_DEVICEID_PARAMETER'));
  // An id that belongs to no call raises no error event, and the call that does exist must go on
  // ringing.
  expect(await errors({ callId: 'c7', deviceId: 'desk1' }, 'r')).toEqual([]);
  expect(company.calls.callsOf('al')).toMatchObject([{ leg: { state: 'RINGING_INCOMING' } }]);

  expect(await errors({ callId, deviceId: 'mobile1' }, 'r')).toEqual([]);
  expect(company.calls.callsOf('al')).toMatchObject([{ leg: { state: 'ACTIVE', deviceId: 'mobile1' } }]);

  const details = { webService: 'ZukTelephony', webServiceOperation: 'rcc_takeCall', calledApi: 'rcc_takeCall' };
  const again = { callId, deviceId: 'mobile1' };
  // The leg is already ACTIVE on mobile1, so the exchange refuses a second answer, and the refusal
  // comes back as an event with the request's id.
  expect(await errors(again, 'r')).toMatchObject(
    refused('GLOBAL_ZUK_ERROR', { resultCode: 'ERROR_SERVICE', ...details }),
  );
  // The exchange refuses just as before, but under this id rcc_takeCall hands the result to the
  // continuation that writes to the log, so no event may appear.
  expect(await errors(again, AUTOMATIC_ANSWER)).toEqual([]);
});

test('a call that rings on the phone is answered there', async () => {
  const { company, manager } = await startCalling();
  for (const answer of ['answerCall', 'takeCall'] as const) {
    company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
    await seconds(1);
    const [callId = ''] = Object.keys(manager.conversationContexts);
    if (answer === 'answerCall') manager.answerCall(callId);
    else manager.takeCall({ callId });
    await seconds(1);
    expect(company.calls.callsOf('al')).toMatchObject([{ leg: { state: 'ACTIVE' } }]);
    // Bo hangs up before the next round, since the round takes the first context as its call and
    // expects a single call for al.
    company.calls.act('bo', 'dropMe');
    await seconds(1);
  }
});

/** The call "c1" on a phone whose softphone has sessions of its own. Each answer gives what softphone or exchange are told. */
async function startRinging(company = new Company()) {
  const { root, softphone, host, events } = await startWithSoftphone('communicationManager', { company });
  const manager = root.communicationManager as CCommunicationManager;
  const { call } = manager.library.conversations.add('c1');
  // The reference lets rcc_takeCall name the call to the exchange; it comes back as "exchange
  // call:9 desk1" in the tests.
  const leg = ['userid=al@example.com', 'statustype=ringing', 'wuz_call_ref=call:9'];
  company.session.pushTo('al', 'UpdateCallLeg', 'c1', 'p', 'l', 'audio', ...leg);
  const answers: string[] = [];
  company.web.soap('ZukTelephony', 'answer', ({ body }) => {
    answers.push(`exchange ${text('callRef')(body)} ${text('deviceId')(body)}`);
    return {};
  });
  host.register('nativeApplication', { answerCallGSM: (id: number) => answers.push(`line ${id}`) });
  const told = async (step: () => void) => {
    step();
    await seconds(1);
    // Emptying the list with splice leaves each step with its own effects, and '' means that
    // nobody was told anything. Softphone commands stand first in the string, whatever the real
    // order was.
    return [...softphone.commands().map((command) => command.join(' ')), ...answers.splice(0)].join();
  };
  // An empty step gives the pushed leg time to arrive and throws away what the start has sent to
  // the softphone.
  await told(() => {});
  events();
  return { manager, context: manager.needConversationContext('c1'), call, told, root, events };
}

test('whoever answers may name a call, a session or the cellular line', async () => {
  const { manager, context, told } = await startRinging();
  const each = async () => [
    await told(() => manager.answerCall('c1', 's2')),
    await told(() => manager.takeCall({ callId: 'c1', sipSessionId: 's2' })),
    await told(() => manager.answerCallAudioOnly('c1', 's2')),
  ];
  context.SIPSessionId = 'NotYetDefined';
  // While the call's own session is still awaited, takeCall falls back on the session it was
  // given. answerCall drops that one as soon as a call is named, and answerCallAudioOnly looks at
  // the context alone.
  expect(await each()).toEqual(['', 'AcceptCall s2', '']);
  context.SIPSessionId = 's1';
  // The call's own session s1 wins over the given s2 in all three.
  expect(await each()).toEqual(['AcceptCall s1', 'AcceptCall s1', 'AcceptCallAudioOnly s1']);
  // Without a known call the given session counts, and it comes before the cellular line: s2 is
  // accepted although gsmId 7 is there too.
  expect([
    await told(() => manager.answerCall(undefined, 's2')),
    await told(() => manager.takeCall({ sipSessionId: 's2', gsmId: 7 })),
    await told(() => manager.answerCallAudioOnly('c7', 's2')),
    await told(() => manager.takeCall({ gsmId: 7 })),
    await told(() => manager.takeCall({})),
  ]).toEqual(['AcceptCall s2', 'AcceptCall s2', 'AcceptCallAudioOnly s2', 'line 7', '']);

  manager.setRemoteCallControlMode(true);
  context.SIPSessionId = undefined;
  // With remote control on, the desk phone is considered before the given session, so even
  // takeCall no longer falls back on s2. No device rings yet, hence nothing happens.
  expect(await each()).toEqual(['', '', '']);
  context.mapOfDevicesStates['desk1'] = 'RINGING_INCOMING';
  // Taking a call without the picture needs a softphone session, so it doesn't turn to the ringing
  // desk phone.
  expect(await each()).toEqual(['exchange call:9 desk1', 'exchange call:9 desk1', '']);
});

test.each(['DESKPHONE', 'SOFTPHONE', 'MOBILE'])('on a PYX call server the main device decides: %s', async (type) => {
  const company = pyxCompany();
  Object.assign(company.people.hire('al').devices[0] ?? {}, { type, subType: 'SIP_Extension' });
  const { manager, context, told } = await startRinging(company);
  Object.assign(context, { SIPSessionId: 's1', pyxCorrelation: { realSIPSessionId: 's2' } });
  const answer = (callId?: string) => told(() => manager.answerCall(callId, 's3'));
  // Three sessions compete: s1 is the context's, s2 the one hidden behind the desk phone's call,
  // s3 the argument. A named call ignores s3.
  const answers = [await answer('c1'), await answer()];
  // A connected session makes the softphone busy. That matters for the desk phone alone, whose
  // call is then answered through the exchange, on main device 5000.
  manager.sipContextsStorage['s4'] = new CLocalSIPConversationContext('s4', '', 'SIP_Connected');
  const expected = {
    DESKPHONE: ['AcceptCall s2', 'AcceptCall s3', 'exchange call:9 5000'],
    SOFTPHONE: ['AcceptCall s1', 'AcceptCall s3', 'AcceptCall s1'],
    MOBILE: ['', '', ''],
  };
  expect([...answers, await answer('c1')]).toEqual(expected[type as keyof typeof expected]);
});

test('once the user has taken the call that he has asked for, it rings at the other party', async () => {
  const { manager, context, events } = await startRinging();
  manager.sipContextsStorage['s1'] = new CLocalSIPConversationContext('s1', '', 'SIP_incoming');
  Object.assign(context, { SIPSessionId: 's1', firstCalled_userId: '5001' });
  context.audioFsm.current = 'WaitOutgoingRing';
  manager.takeCall({ callId: 'c1' });
  // Checked without waiting: the answered session s1 is forgotten at once, and the context awaits
  // another for the other party's call.
  expect([context.SIPSessionId, manager.sipContextsStorage]).toEqual(['NotYetDefined', {}]);
  expect(events()).toMatchObject([
    ['onComMg_closeInvitation', { callId: 'c1' }],
    ['onComMg_callMediaOpened', { callId: 'c1', callState: 'Calling', remotePartyInfo: { phoneNumber: '5001' } }],
    ['onComMg_updateMedia', {}],
  ]);
});

test('people and numbers are called into a conversation, and the user with them', async () => {
  const { manager, root, events, told } = await startRinging();
  const conversation = manager.library.conversations.add('c2');
  const makeCall = vi.spyOn(conversation.call, 'makeCall');
  await told(() => manager._makeCall(conversation, [], []));
  // With neither people nor numbers, the user isn't called on his own.
  expect(makeCall).not.toHaveBeenCalled();
  events();
  manager._makeCall(conversation, ['bo@example.com'], ['5002']);
  const common = { type: ['audio'], leader: true };
  const phone = root.startedManager('localSipManager')?.localDeviceNumber;
  // The user comes first, with his own device's number. A person has no phone, while a bare number
  // serves as both user id and phone.
  expect(makeCall.mock.calls).toMatchObject([
    [
      [
        { ...common, user: { userid: 'al@example.com', alias: 'Al' }, phone },
        { ...common, user: { userid: 'bo@example.com' }, phone: undefined },
        { ...common, user: { userid: '5002' }, phone: '5002' },
      ],
    ],
  ]);
  const opened = events().find(([name]) => name === 'onComMg_callMediaOpened');
  expect(opened?.[1]).toMatchObject({ callState: 'Dialing', remotePartyInfo: { userid: 'bo@example.com' } });
});

test('whoever answers a caller who hangs up in that moment is shown in no conversation, though they write to each other', async () => {
  const phone = await startCalling();
  const { company, manager, events } = phone;
  const callId = await phone.callFrom('bo');
  company.conversations.change(() => {
    const [conversation] = company.conversations.all.values();
    // The message legs keep the two in a conversation after the audio has ended.
    for (const userid of ['al@example.com', 'bo@example.com']) {
      if (conversation) {
        company.conversations.addLeg(conversation, { type: 'im', userid, creator: userid, state: 'ACTIVE' });
      }
    }
  });
  await seconds(1);
  events();
  manager.takeCall({ callId });
  // No wait in between, so the caller is gone before the answer has taken effect.
  company.calls.act('bo', 'dropMe');
  await seconds(1);
  const steps = events().filter(([name]) => /sipSessionConnected|updateCallMediaState/.test(name));
  // The lengths must match too: a media state other than Idle, before or after it, would fail
  // here.
  expect(steps).toMatchObject([
    ['onComMg_sipSessionConnected', { callId }],
    ['onComMg_updateCallMediaState', { callId, callState: 'Idle' }],
  ]);
});
