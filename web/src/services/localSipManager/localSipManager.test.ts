/*
 * Checks the manager of the softphone from both sides: commands that go down to a recording
 * softphone, and registration and session events that come up to the host. `start` signs in on the
 * default front end and sets an account with a known domain, while `startOther` builds another
 * front end whose softphone notes its commands. Reading events or commands also empties their
 * list, so each expectation covers just what happened since the last look, and the order of the
 * reads matters.
 */
import { describe, expect, test, vi } from 'vitest';
import { seconds, startMiddleware, startSignedIn } from '../../../../dev/testing/middleware';
import { RecordingHost } from '../../../../dev/testing/platform';
import { type Content, TestSoftphone } from '../../../../dev/testing/softphone';
import type { CLocalSipManager } from '.';

async function start() {
  const phone = await startSignedIn('localSipManager');
  const softphone = new TestSoftphone(phone);
  const manager = phone.root.localSipManager as CLocalSipManager;
  manager.sipConfig = { sipUser: { user_domain: 'uc.example.com' } };
  // Drops the events of the sign-in, so that a test sees its own alone.
  phone.events();
  /** The latest session event. */
  const told = () => {
    // Reading empties the list, so a test that needs several looks at one event must keep the
    // result. Without any event the name is undefined, and the expectation below fails instead of
    // the destructuring.
    const [event, infos] = phone.events().at(-1) ?? [];
    expect(event).toBe('onLocalSipMgr_SIPAudioVideo');
    return infos as Record<string, unknown>;
  };
  return { ...phone, softphone, manager, told };
}

/** Another front end, with a softphone that returns its command's name. */
async function startOther(zukAccess: string, communicationManager?: object) {
  const frontEnd = { zukAccess, managersToStart: ['nativeInterface', 'localSipManager'] };
  const { root } = await startMiddleware({ frontEnd });
  // Some front ends get the web services' facade a little later.
  await seconds(1);
  const manager = root.localSipManager as CLocalSipManager;
  const sent: unknown[][] = [];
  // Each command returns its own name, which shows whether the manager passes on the softphone's
  // answer or gives one of its own.
  const take =
    (name: string) =>
    (...args: unknown[]) => {
      sent.push([name, ...args]);
      return name;
    };
  const names = ['MakeVideoCall', 'HangupCall', 'RejectCall', 'SendVideoCallHandles', 'HoldCall'];
  // The softphone is handed over as an object. That works on front ends without the trait
  // `namesSoftphone`; with it, the manager would look up a name at the host.
  manager.registerSoftPhoneInterface(Object.fromEntries(names.map((name) => [name, take(name)])));
  // From here on `startedManager` returns this object whatever slot is asked for, so the line has
  // to come after the managers have started.
  if (communicationManager) vi.spyOn(root, 'startedManager').mockReturnValue(communicationManager as never);
  return { manager, sent: () => sent.splice(0) };
}

describe('commands', () => {
  test('reach the softphone, but for sessions that it does not know', async () => {
    const { manager, softphone, events, host } = await start();
    manager.MakeAudioCall('sip:5001@uc.example.com', 'r1');
    // The last two arguments don't reach the softphone on this front end, as the list below shows;
    // on `ui_qt` they do. Some commands also have another name there: `AddVideoToCall` arrives as
    // `AddVideoCall`, and `BlindTransfer` as `ReferToAudio`.
    expect(manager.MakeVideoCall('sip:5001', 'r2', 1, 2)).toBe(true);
    manager.AddVideoToCall('s1', 1, 2);
    manager.BlindTransfer('s1', 'sip:5002');
    manager.SetAutoTakeCall(true);
    manager.SendDTMF('s1', '*');
    expect(softphone.commands()).toEqual([
      ['MakeAudioCall', 'sip:5001@uc.example.com', 'r1'],
      ['MakeVideoCall', 'sip:5001', 'r2'],
      ['AddVideoCall', 's1', 1, 2],
      ['ReferToAudio', 's1', 'sip:5002'],
      ['setAutoTakeCall', true],
      ['SendDTMF', 's1', '*'],
    ]);
    // The key pressed must stay out of the log, since the digits sent in a call may be somebody's
    // code.
    expect(host.log.join()).not.toContain('"*"');
    // Commands for a session with such an id are dropped silently: neither a command nor an error
    // event follows. For a transfer it is enough that the second session is such a one.
    const virtual = 'SIP_MdwSession_1';
    for (const command of ['HangupCall', 'HoldCall', 'ResumeCall'] as const) manager[command](virtual);
    manager.SendDTMF(virtual, '1');
    manager.TransferCall('s1', virtual);
    expect([softphone.commands(), events()]).toEqual([[], []]);
  });

  test('fail with an error event where the softphone lacks them, but for the optional ones', async () => {
    const { manager, host, events } = await start();
    // The lookup finds nothing and the registration throws, but the operation reports with
    // `record`, so no event reaches the host. The name `poor` then leads to a softphone that has
    // no commands at all.
    manager.registerSoftPhoneInterface('nobody');
    host.register('poor', {});
    manager.registerSoftPhoneInterface('poor');
    manager.SetAutoTakeCall(true);
    manager.transferConferenceCall('a', 'b');
    expect(events()).toEqual([]);
    manager.MakeAudioCall('5001', 'r1');
    manager.HoldCall(undefined as never);
    // Two events are expected, one for `MakeAudioCall` and one for `HoldCall`. Just the first is
    // looked at closely.
    const [[, error] = [], ...others] = events();
    expect(error).toMatchObject({
      category_errorKey: 'COMMON_INTERNAL_MIDDLEWARE_ERROR',
      calledApi: 'MakeAudioCall',
      calledApiParameters: { remoteParty: '5001', requestId: 'r1' },
    });
    // The manager's `report` passes an empty request id, so the error has none at its top; `r1` is
    // found in `calledApiParameters` instead.
    expect(error).not.toHaveProperty('requestId');
    expect(others).toHaveLength(1);
    // Without any softphone even an optional command fails with an event, unlike above, where
    // merely the command was lacking.
    manager.softPhoneIntrf = undefined;
    manager.SetAutoTakeCall(true);
    expect(events()).toHaveLength(1);
  });

  test('differ between the front ends', async () => {
    // The session `rings` is the one that is still ringing; for other ids there is no context.
    const ringing = { getSipContext: (id: string) => (id === 'rings' ? { state: 'SIP_incoming' } : null) };
    const tablet = await startOther('ui_ipad', ringing);
    tablet.manager.sendVideoCallHandle('s1');
    // On this front end the handles are sent only while `isTamsaUsed` is set: `s1` gets lost, `s2`
    // goes through.
    tablet.manager.isTamsaUsed = true;
    tablet.manager.sendVideoCallHandle('s2');
    // Hanging up a call that still rings also sends `RejectCall`; for `talks` the one command is
    // enough.
    tablet.manager.HangupCall('rings');
    tablet.manager.HangupCall('talks');
    expect(tablet.sent()).toEqual([
      ['SendVideoCallHandles', 's2'],
      ['HangupCall', 'rings'],
      ['RejectCall', 'rings'],
      ['HangupCall', 'talks'],
    ]);
    const desktop = await startOther('ui_qt');
    // The request id moves to the end here: `r1` is given second and arrives last. The manager
    // answers true, although the softphone returned its command's name.
    expect(desktop.manager.MakeVideoCall('5001', 'r1', 1, 2)).toBe(true);
    expect(desktop.sent()).toEqual([['MakeVideoCall', '5001', 1, 2, 'r1']]);
    const tests = await startOther('ui_test');
    // This front end gets no answer from `MakeVideoCall`, yet gets the softphone's own from the
    // other two. Ids that the default front end holds back are passed on here.
    expect(tests.manager.MakeVideoCall('5001', 'r1')).toBeUndefined();
    expect([tests.manager.HoldCall('SIP_MdwSession_1'), tests.manager.HangupCall('SIP_MdwSession_1')]).toEqual([
      'HoldCall',
      'HangupCall',
    ]);
  });
});

test('the registration follows the host, and ends silently with the softphone', async () => {
  const { manager, softphone, events, host } = await start();
  const status = () => events().map((event) => event.join(' ').replace('onLocalSipMgr_', ''));
  softphone.register();
  manager.setSIPRegistrationStatus('success', 'disconnect');
  // Neither text is `success`, so the status stays at `disconnect`. The event is dispatched all
  // the same, which gives the second `disconnect` in the list below.
  manager.setSIPRegistrationStatus('connect', 'failure');
  softphone.register();
  expect(status()).toEqual(
    ['connect', 'disconnect', 'disconnect', 'connect'].map((word) => `registrationStatusChanged ${word}`),
  );
  const stopLocalStackSip = vi.fn();
  host.register('nativeApplication', { stopLocalStackSip });
  manager.localDeviceNumber = '5000';
  manager.stopLocalStackSip();
  // The status becomes `disconnect` without an event: stopping the softphone sets it directly
  // instead of going through `setSIPRegistrationStatus`.
  expect([manager.getSIPRegistrationStatus(), manager.localDeviceNumber, status()]).toEqual(['disconnect', '', []]);

  // The next user has neither the account nor the number of the one before.
  manager.localDeviceNumber = '5000';
  // Replacing the user stops the softphone a second time, because an account and a number are set.
  // With neither, `forgetUser` would leave it running.
  manager.library.user.replace();
  expect([manager.sipConfig, manager.localDeviceNumber, stopLocalStackSip.mock.calls.length]).toEqual([
    undefined,
    '',
    2,
  ]);
  expect(events()).toEqual([]);
});

test('a softphone that has outlived the page keeps its call when the user signs in again', async () => {
  const host = new RecordingHost();
  const stopLocalStackSip = vi.fn();
  // The spy is registered before the sign-in, so that a stop during it would be counted. At that
  // point the manager has neither an account nor a device number, and `forgetUser` returns early.
  host.register('nativeApplication', { stopLocalStackSip });
  await startSignedIn({ host });
  expect(stopLocalStackSip).not.toHaveBeenCalled();
});

test('a host without a softphone of its own takes the commands on its general object', async () => {
  // Nobody registers a softphone here, so the manager falls back on `nativeApplication` once it is
  // connected.
  const { root, host } = await startSignedIn();
  (root.localSipManager as CLocalSipManager).AcceptCall('s1');
  expect(host.notices).toContainEqual({ action: 'QORGap.AcceptCall', payload: { sessionId: 's1' } });
});

describe('session events', () => {
  const RINGS = { id: 's1', state: 'RINGING_INCOMING', party: '5001' } as const;

  test('tell of a call from its ring to its end, while the host still speaks', async () => {
    const { softphone, told, manager } = await start();
    softphone.begin({ ...RINGS, callUUID: 'u1', participant: { displayName: 'Bo', participantId: 'bo' } });
    const rings = told();
    // Comparing the keys as a list fixes their order too: a member that is added, dropped or moved
    // makes this fail.
    expect(Object.keys(rings)).toEqual([
      ...['sessionId', 'requestId', 'callUUID', 'user_data', 'signal_data', 'media_type', 'oldSessionId'],
      ...['callerUserLogin', 'cause', 'reason', 'isAnonymous', 'displayName', 'legs', 'video_refered'],
      ...['switchOperation', 'autoAnswer', 'managerCalledLogin', 'legCapabilities'],
    ]);
    expect(rings).toMatchObject({
      sessionId: 's1',
      callUUID: 'u1',
      user_data: 'sip:5001@uc.example.com',
      signal_data: 'incoming',
      media_type: '1',
      callerUserLogin: 'bo',
      isAnonymous: false,
      displayName: 'Bo',
      managerCalledLogin: '',
      legCapabilities: { answer: true, drop: true, sendDtmf: false },
    });
    expect(manager.isTamsaUsed).toBe(true);
    softphone.change('s1', 'ACTIVE', { callUUID: 'u1' });
    expect(told()).toMatchObject({ signal_data: 'connected', legCapabilities: { hold: true, Unmute: true } });
    softphone.end('s1', 'NORMAL');
    // The end of a call differs in its types: `media_type` is the number 1 here, but the text `1`
    // when the call rings. The `callUUID` is empty because the end brings none.
    expect(told()).toMatchObject({ signal_data: 'disconnected', media_type: 1, cause: 'NORMAL', callUUID: '' });
  });

  // A party that begins with `sip:` in small letters stays as it is; `SIP:5001` is taken for a
  // number and gets prefix and domain. An empty party is anonymous while the call rings in, but
  // stays empty once it is active. Automatic answering needs the exact text `True` and a call that
  // isn't being dialled. `APP_TAG_QAD_CALL` wins over `APP_TAG_QAD_VIQ_CALL` in either order.
  test.each([
    [{ party: 'sip:5001@elsewhere' }, { user_data: 'sip:5001@elsewhere' }],
    [{ party: 'SIP:5001' }, { user_data: 'sip:SIP:5001@uc.example.com' }],
    [{ party: '' }, { user_data: 'sip:anonymous@uc.example.com' }],
    [
      { party: '', state: 'ACTIVE' },
      { user_data: '', signal_data: 'connected' },
    ],
    [{ state: 'HELD' }, { signal_data: 'HELD' }],
    [{ participant: { anonymous: 'false' } }, { isAnonymous: true }],
    [
      { tags: { APP_TAG_PREVIOUSCALLREF: 's0', APP_TAG_OPERATION: 'switchDevice', APP_TAG_AUTOANSWER: 'True' } },
      { signal_data: 'session_changed', oldSessionId: 's0', switchOperation: true, autoAnswer: true },
    ],
    [
      { state: 'DIALING', media: 'AUDIOVIDEO', tags: { APP_TAG_PREVIOUSCALLREF: 's0', APP_TAG_AUTOANSWER: 'True' } },
      { signal_data: 'inprogress', media_type: '3', oldSessionId: 's0', video_refered: true, autoAnswer: false },
    ],
    [{ tags: { APP_TAG_AUTOANSWER: 'true', APP_TAG_MANAGER: 'cy' } }, { autoAnswer: false, managerCalledLogin: '' }],
    [{ tags: { APP_TAG_QAD_VIQ_CALL: 'a', APP_TAG_QAD_CALL: 'b' } }, { qadCallId: 'b' }],
    [{ tags: { APP_TAG_QAD_CALL: 'b', APP_TAG_QAD_VIQ_CALL: 'a' } }, { qadCallId: 'b' }],
  ] as [object, object][])('a session %j tells %j', async (session, infos) => {
    const { softphone, told } = await start();
    // The row comes last in the spread and overrides the ringing call, so a row names just what
    // differs.
    softphone.begin({ ...RINGS, ...session });
    expect(told()).toMatchObject(infos);
  });

  test('name the manager whose call an assistant gets', async () => {
    const { softphone, told, root } = await start();
    // The role decides: in the table above the same tag leaves `managerCalledLogin` empty.
    Object.assign(root.participantManager.localParticipant, { managerAssistantRole: 'ASSISTANT' });
    softphone.begin({ ...RINGS, tags: { APP_TAG_MANAGER: 'cy' } });
    expect(told()).toMatchObject({ managerCalledLogin: 'cy' });
  });

  test('tell what changed in a call: the last known media, the rights of the audio leg, whole legs only', async () => {
    const { softphone, told } = await start();
    // `TEXT` has no media type of its own, so the last leg that has one, `VIDEO`, gives `2`. The
    // rights come from the audio leg alone: its `hold` counts, while `mute` of the video leg
    // doesn't.
    const modifiedLeg: Content[] = [
      { media: 'AUDIO', capabilities: { hold: 'y' } },
      { media: 'VIDEO', capabilities: { mute: 'y' } },
      { media: 'TEXT' },
    ];
    // This leg has no capabilities. As an added leg it is left out of the event, as a removed one
    // it is told unchanged.
    const addedLeg = { deviceId: 'd', media: 'VIDEO' };
    softphone.play('onCallModified', { callRef: 's1', modifiedLeg, addedLeg, removedLeg: addedLeg });
    const infos = told();
    expect(infos).toMatchObject({ media_type: '2', removedLeg: addedLeg, user_data: '', signal_data: '' });
    expect(infos['legCapabilities']).toEqual({
      ...{ answer: false, drop: false, sendDtmf: false },
      ...{ hold: true, mute: false, Unmute: false },
    });
    expect(infos).not.toHaveProperty('addedLeg');
    softphone.play('onLegModified', { loginName: 'al', callRef: 's1', leg: [{ media: 'AUDIO' }, { media: 'VIDEO' }] });
    expect(told()).toMatchObject({ signal_data: 'legModified', callerUserLogin: 'al', legs: [{}, { media: 'VIDEO' }] });
  });

  test('need a domain for a number, and pass on what the other SIP stack tells', async () => {
    const { softphone, manager, events, root, told } = await start();
    // An account without a domain can't make an address out of a number, so the event is held
    // back. An empty domain counts as one and gives `sip:5001@`.
    manager.sipConfig = { sipUser: {} };
    softphone.begin(RINGS);
    expect(events()).toEqual([]);
    manager.sipConfig = { sipUser: { user_domain: '' } };
    softphone.begin(RINGS);
    expect(told()).toMatchObject({ user_data: 'sip:5001@' });
    const infos = { signal_data: 'ringing', sessionId: 's2' };
    // What the other stack tells is passed on unchanged, and resets `isTamsaUsed`, which the calls
    // before had set.
    root.nativeInterface.dispatch('onNativeInterface_SIPDoubangoEvent', [infos]);
    expect([told(), manager.isTamsaUsed]).toEqual([infos, false]);
    // The notice is sent with two spellings of its origin, and one event is expected. The reason's
    // attribute comes out flat, as `reason_reference`.
    const notice = (origin: string) => `<i><origin value="${origin}" state="down"/><reason reference="r"/></i>`;
    for (const origin of ['Service', 'service']) {
      root.nativeInterface.dispatch('onNativeInterface_TamsaInfosEvent', [notice(origin)]);
    }
    expect(events()).toEqual([
      ['onLocalSipMgr_SIPAudioVideo', { reason_reference: 'r', signal_data: 'information_service', state: 'down' }],
    ]);
  });
});
