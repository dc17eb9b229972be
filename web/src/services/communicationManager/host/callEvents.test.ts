/*
 * Checks which events the host gets as a call opens, changes and ends, and what the context and
 * the softphone's session record hold afterwards. Each test signs "al" in with two running calls,
 * sets fields of their contexts by hand, and runs the manager's methods inside a helper that
 * collects the events. Most expectations compare the whole list of events, so one too many or one
 * out of order fails as well.
 */
import { expect, test, vi } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';
import { CLocalSIPConversationContext } from '../records';
import { SIP_NOT_YET_DEFINED } from '../softphone/sipLink';

const [AL, BO] = ['al@example.com', 'bo@example.com'];

/** "al" talks with "bo" on his desk phone, in "c1" and "c2". */
async function start(pairs: Record<string, string> = {}) {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events } = phone;
  const { conversations } = company;
  const manager = root.communicationManager as CCommunicationManager;
  conversations.change(() => {
    for (const id of ['c1', 'c2']) {
      const conversation = conversations.begin(AL, id);
      // The pairs go to both calls, while each has its own uuid, so a test can tell whose uuid has
      // been noted.
      company.calls.open(conversation, pairs, `uuid-${id}`);
      for (const userid of [AL, BO]) {
        const deviceId = userid === AL ? 'desk1' : 'desk2';
        conversations.addLeg(conversation, { type: 'audio', userid, creator: BO, state: 'ACTIVE', deviceId });
      }
    }
  });
  await seconds(1);
  const [context, other] = ['c1', 'c2'].map((id) => manager.needConversationContext(id));
  if (!context || !other) throw new Error('There are no calls');
  /** A session of the softphone. */
  const session = (id: string, state: CLocalSIPConversationContext['state'] = 'SIP_Connected') => {
    // The record goes straight into the manager's storage, with no softphone running. It is tied
    // to a call only when a test puts its id into that context's SIPSessionId.
    const record = new CLocalSIPConversationContext(id, '', state);
    manager.sipContextsStorage[id] = record;
    return record;
  };
  /** What the host hears of a step, without the common beginning of the names. */
  const heard = (step: () => void) => {
    // Takes away what was told before, so that the result holds only the events of this step.
    events();
    step();
    return events().map(([name, info]) => [name.replace('onComMg_', ''), info]);
  };
  const bo = manager.getUserCompleteInfo(BO);
  return { ...phone, manager, context, other, session, heard, bo };
}

test('the host hears which session carries a call, once, and then how it stands', async () => {
  const { manager, context, session, heard, bo } = await start();
  const record = Object.assign(session('s1'), { SipOnlyMode: true, videoActivated: true });
  Object.assign(context, {
    SIPSessionId: 's1',
    sipCallIdLinkageAlreadySent: false,
    hangUpUsingTamsa: 'hangUpShouldBeDone',
  });
  // Both methods announce the link first. The second one finds sipCallIdLinkageAlreadySent set, so
  // 'sipCallIdLinkage' comes once, ahead of 'callMediaOpened'. The video in 'updateMedia' comes
  // from the record's videoActivated.
  const told = heard(() => {
    manager.send_onComMg_callMediaOpened(bo, 'c1', 'Conversation');
    manager.sendOnUpdateCommunication('c1', 'Hold');
  });
  const common = { callId: 'c1', deviceUsed: 'desk1', localSipUsed: true, localGSMUsed: false };
  expect(told).toMatchObject([
    ['sipCallIdLinkage', { callId: 'c1', sipSessionId: 's1' }],
    ['callMediaOpened', { ...common, callState: 'Conversation', sipSessionId: 's1', remotePartyInfo: { userid: BO } }],
    ['updateMedia', { callId: 'c1', mediasStatus: { audio: true, video: true }, localSipUsed: true }],
    ['updateCallMediaState', { ...common, callState: 'Hold' }],
  ]);
  expect(record).toMatchObject({ SipOnlyMode: false, QadSessionId: 'c1' });
  expect(context).toMatchObject({ MDWCallState: 'Hold', connectedDevice: 'desk1', hangUpUsingTamsa: 'none' });
  // Only "c1" was linked to a session, so the uuid of "c2" isn't in the map.
  expect(Object.values(manager.callUUIDMap)).toEqual(['uuid-c1']);
});

test('with an older server the states of his devices show which one the user is on', async () => {
  const { manager, context, heard } = await start();
  vi.spyOn(manager.library.zukProtocol, 'isVersionIsSuperiorOrEqualsToVersion8_1').mockReturnValue(false);
  // Two devices are 'ACTIVE' on purpose: 'Conversation' gives 'b', the later of them. 'Dialing'
  // and 'DialingDone' find '5', and a state that no device matches gives an empty string.
  Object.assign(context.mapOfDevicesStates, { desk1: 'RELEASING', a: 'ACTIVE', b: 'ACTIVE', 5: 'DIALING' });
  const devices = (['Dialing', 'DialingDone', 'Calling', 'Conversation', 'Hold', 'Idle'] as const).map((state) => {
    const [[, info] = []] = heard(() => manager.sendOnUpdateCommunication('c1', state));
    return (info as { deviceUsed?: string }).deviceUsed;
  });
  expect(devices).toEqual(['5', '5', '', 'b', '', '']);
});

test('a session that is still expected counts until the user talks on another device', async () => {
  const { manager, context, heard } = await start();
  // hasSession is false for this placeholder, so no link is announced, yet carriedByPhone counts
  // it and localSipUsed starts as true. In 'Conversation' his leg is on 'desk1', not on a
  // softphone, so the session is dropped before the event is built and the same event says false.
  context.SIPSessionId = SIP_NOT_YET_DEFINED;
  const told = heard(() => {
    manager.sendOnUpdateCommunication('c1', 'Calling');
    manager.sendOnUpdateCommunication('c1', 'Conversation');
  });
  expect(told.map(([, info]) => info)).toMatchObject([{ localSipUsed: true }, { localSipUsed: false }]);
});

// An origin is told only for 'PICKED_UP' and 'FORWARDED', and only if somebody else was called
// first: 5000 is the user's own number, so the third row gives nothing.
test.each([
  ['PICKED_UP', '5001', { cause: 'PICKED_UP', initialCalled: { phoneNumber: '5001' } }],
  ['FORWARDED', '5001', { cause: 'FORWARDED' }],
  ['FORWARDED', '5000', { cause: undefined }],
  ['REDIRECTED', '5001', { cause: undefined }],
])('who was called first: %s from %s', async (cause, number, expected) => {
  const { manager, heard } = await start({ 'jeb.cause': cause, 'jeb.callData.initialCalled': number });
  const [[, info] = []] = heard(() => manager.sendOnUpdateCommunication('c1', 'Conversation'));
  // toMatchObject wants an expected property to exist even when its value is undefined. noteOrigin
  // gives an empty object where there is no origin, hence the default.
  expect({ cause: undefined, ...(info as object) }).toMatchObject(expected);
});

test('a communication ends once for the host, unless the user has ended it already', async () => {
  const { manager, context, heard } = await start();
  context.gsmId = 7;
  context.SIPSessionId = undefined;
  context.communicationInformations.owner = AL;
  // The mark is used up by the first close: endClosing returns true and nothing is announced. The
  // second close finds no mark and tells the host, with the gsmId taken from the context.
  manager.markAsClosing('c1');
  const close = () => heard(() => manager.sendOnCloseCommunicationEvent('c1', 2));
  expect([close(), close()]).toEqual([[], [['closeCommunication', { callId: 'c1', nbParticipantsLess: 2, gsmId: 7 }]]]);
  expect(context).toMatchObject({ ownerHasLeftItsConf: true, event_onComMg_newCommunication_AlreadySent: false });
  // Without a call id there is no context to fall back on, so the event carries just the ids that
  // are passed in.
  expect(heard(() => manager.sendOnCloseCommunicationEvent(undefined, 0, undefined, 's9', 'r1'))).toEqual([
    ['closeCommunication', { nbParticipantsLess: 0, sipSessionId: 's9', requestIdUsedDuringCallCreation: 'r1' }],
  ]);
});

test('a session that another call has taken over goes on with that one', async () => {
  const { manager, context, other, session, heard } = await start();
  session('s1');
  Object.assign(context, { SIPSessionId: 's1' });
  // "c2" has the same session, and #goesOn announces the link again although it counts as sent.
  // MDWCallState is set because the state told for "c2" is read from there.
  Object.assign(other, { SIPSessionId: 's1', sipCallIdLinkageAlreadySent: true, MDWCallState: 'Conversation' });
  // No 'closeCommunication' comes for "c1": sendOnCloseCommunicationEvent returns as soon as
  // another call has taken the connected session.
  expect(heard(() => manager.sendOnCloseCommunicationEvent('c1', 0))).toMatchObject([
    ['sipCallIdLinkage', { callId: 'c2', sipSessionId: 's1' }],
    ['updateMedia', { callId: 'c2', localSipUsed: true }],
    ['updateCallMediaState', { callId: 'c2', callState: 'Conversation' }],
  ]);
});

test('a presentation without messages brings the user into them as he begins to talk', async () => {
  const { manager, context, company, bo } = await start();
  const { conversations } = company;
  const conversation = conversations.begin(AL, 'c1');
  const hidden = { type: 'hidden', userid: AL, creator: AL, state: 'ACTIVE' } as const;
  const { id } = conversations.change(() => conversations.addLeg(conversation, hidden));
  await seconds(1);
  // replaceHiddenLeg runs only when there is a presentation, no messages, and the call opens in
  // 'Conversation'.
  Object.assign(context.mediasStatus, { presentation: true, im: false });
  // Forgets the commands sent so far, so that only those caused by the opening are compared.
  company.session.commands.length = 0;
  manager.send_onComMg_callMediaOpened(bo, 'c1', 'Conversation');
  await seconds(1);
  // The first command carries a leglist, with the id of the hidden leg, and the second a display,
  // so one expression reads both.
  const asked = company.session.commands.map(({ action, fields }) => [action, fields['leglist'] ?? fields['display']]);
  expect(asked).toEqual([
    ['control_call', id],
    ['display', 'im_win'],
  ]);
});

test('nothing is said of a communication that nobody knows', async () => {
  const { manager, heard } = await start();
  // The link looks its context up with getConversationContext and quietly stops when there is
  // none. The update then needs one, and the failure reaches the host as 'ErrorOccurred' instead
  // of being thrown at the caller.
  expect(heard(() => manager.send_onComMg_sipCallIdLinkage('c9'))).toEqual([]);
  expect(heard(() => manager.sendOnUpdateCommunication('c9', 'Hold'))).toMatchObject([
    ['ErrorOccurred', { callId: 'c9' }],
  ]);
});
