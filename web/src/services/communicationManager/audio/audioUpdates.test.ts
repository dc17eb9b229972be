/*
 * Checks which state a call's audio reaches when the server reports on the call and its legs. Most
 * tests put a conversation straight into a state with `begin`, then push whole updates with
 * `update`, which returns the state that follows. The others play complete calls between simulated
 * users, because there the timing of several events matters: a transfer, a lost connection, a
 * change of device. Updates to the same conversation build on each other, so their order within a
 * test counts.
 */
import { expect, test, vi } from 'vitest';
import { startAtComputer, startAtDeskPhone, startCalling } from '../../../../../dev/testing/calling';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';
import type { AudioState } from './audioMachine';

const AL = 'al@example.com';
const BO = 'bo@example.com';

/** A user who has conversations, each with his audio in some state, and what the server tells of them. */
async function start() {
  const { root, company } = await startSignedIn('communicationManager');
  const manager = root.communicationManager as CCommunicationManager;
  // The state is set directly and not reached by events, so nothing that a real transition sets
  // off has happened. `before` matters to the handlers that read the previous state, such as those
  // of WaitOutgoingRing and OutGoingRinging.
  const begin = (id: string, state: AudioState, before: AudioState = 'Idle') => {
    manager.library.conversations.add(id);
    const context = manager.getConversationContext(id);
    if (!context) throw new Error('There is no context');
    context.audioFsm.current = state;
    context.audioFsmPreviousState = before;
    const push: typeof company.session.push = (name, ...args) => company.session.pushTo('al', name, ...args);
    // One update is the call's own pairs, one push for each leg, then the end mark. The leg's id
    // is the given userid, so a later update with the same one speaks of the same leg. Of two
    // pairs with the same name the last wins: 'other' with `userid=${AL}` added is a second leg of
    // the user.
    const update = async (call: string | string[], ...legs: readonly [userid: string, pairs: readonly string[]][]) => {
      push('UpdateCall', id, ...[call].flat());
      for (const [userid, pairs] of legs) {
        push('UpdateCallLeg', id, `p-${userid}`, userid, 'audio', `userid=${userid}`, ...pairs);
      }
      push('UpdateCallEnd', id);
      // The update needs a moment to get through; without the wait the old state could be
      // returned.
      await seconds(0.1);
      return context.audioFsm.current;
    };
    return { context, update };
  };
  return { manager, company, begin };
}

const RINGS = ['statuscode=2', 'statustype=pending'];
/**
 * The capabilities decide whether a ringing leg counts: for a called user, RINGS leaves Idle as it
 * is, while READY leads to IncomingRingInProgress. In the same way BO's leg moves WaitOutgoingRing
 * on to OutGoingRinging only with READY.
 */
const READY = [...RINGS, 'wuz_capabilities=drop'];
const TALKS = ['statuscode=203', 'statustype=answered', 'wuz_capabilities=drop'];
const GONE = ['statuscode=4', 'statustype=dropped'];

/**
 * A row without `before` comes from Idle. It matters for OutGoingRinging: after OnHold the user's
 * leg has been connected all the time, so TALKS alone changes nothing and only `jeb.state=ACTIVE`
 * means an answer. SipRinging stays because it has no handler, and adding `statustype=dropped` to
 * TALKS keeps that leg from counting as connected.
 */
const UPDATES: [AudioState, call: string, user: string, leg: string[], next: AudioState, before?: AudioState][] = [
  ['Idle', 'jeb.callData.state=RINGING_INCOMING', AL, READY, 'IncomingRingInProgress'],
  ['Idle', 'jeb.callData.state=DIALING', AL, READY, 'ServiceInitiated'],
  ['Idle', 'jeb.callData.state=RINGING_INCOMING', AL, RINGS, 'Idle'],
  ['Idle', 'jeb.callData.state=ACTIVE', AL, TALKS, 'Conversation'],
  ['Idle', 'jeb.callData.state=ACTIVE', AL, [...TALKS, 'statustype=dropped'], 'Idle'],
  ['WaitMakeCallRinging', '', AL, RINGS, 'WaitOutgoingRing'],
  ['WaitMakeCallRinging', '', AL, TALKS, 'Conversation'],
  ['WaitMakeCallRinging', '', BO, TALKS, 'WaitMakeCallRinging'],
  ['WaitOutgoingRing', '', BO, RINGS, 'WaitOutgoingRing'],
  ['WaitOutgoingRing', '', BO, READY, 'OutGoingRinging'],
  ['WaitOutgoingRing', 'jeb.callData.state=RINGING_OUTGOING', AL, RINGS, 'OutGoingRinging'],
  ['WaitOutgoingRing', '', AL, TALKS, 'Conversation'],
  ['OutGoingRinging', '', AL, TALKS, 'Conversation', 'WaitOutgoingRing'],
  ['OutGoingRinging', '', AL, TALKS, 'OutGoingRinging', 'OnHold'],
  ['OutGoingRinging', '', AL, [...TALKS, 'jeb.state=ACTIVE'], 'Conversation', 'OnHold'],
  ['SipRinging', '', AL, TALKS, 'SipRinging'],
  ['IncomingRingInProgress', 'jeb.callData.state=ACTIVE', AL, [...TALKS, `creator=${AL}`], 'Conversation'],
  ['IncomingRing', 'jeb.callData.state=ACTIVE', AL, TALKS, 'Conversation'],
  ['ServiceInitiated', 'jeb.callData.state=DIALING', BO, RINGS, 'WaitOutgoingRing'],
  ['ServiceInitiated', 'jeb.callData.state=DIALING', AL, TALKS, 'Conversation'],
  ['Conversation', '', AL, [...TALKS, 'jeb.state=HELD'], 'OnHold'],
  ['OnHold', '', AL, [...TALKS, 'jeb.state=ACTIVE'], 'Conversation'],
  ['OnHold', 'jeb.cause=TRANSFERRED', AL, [...TALKS, 'jeb.state=RINGING_OUTGOING'], 'OutGoingRinging'],
  ['ActiveHold', '', AL, TALKS, 'Conversation'],
  // The audio ends whatever else the call's data say by then.
  ['WaitMakeCallRinging', '', AL, GONE, 'Idle'],
  ['WaitOutgoingRing', '', AL, GONE, 'Idle'],
  ['OutGoingRinging', '', AL, GONE, 'Idle'],
  ['IncomingRingInProgress', 'jeb.callData.state=IDLE', AL, GONE, 'Idle'],
  ['IncomingRing', 'jeb.callData.state=DIALING', AL, GONE, 'Idle'],
  ['ServiceInitiated', 'jeb.callData.state=IDLE', AL, GONE, 'Idle'],
  ['Conversation', '', AL, GONE, 'Idle'],
  ['OnHold', '', AL, GONE, 'Idle'],
  ['ActiveHold', '', AL, GONE, 'Idle'],
];

test('the audio follows the call', async () => {
  const { begin } = await start();
  for (const [index, [state, call, user, leg, next, before]] of UPDATES.entries()) {
    // Each row has a conversation of its own, so no state or leg is left over from the row before.
    const { update } = begin(`c${index}`, state, before);
    expect(await update(call, [user, leg]), `${state}, ${call}, ${user}: ${leg}`).toBe(next);
  }
});

test('what else comes in the same update hides neither that the user talks, nor that he has hung up', async () => {
  const { begin } = await start();
  const talk = async (id: string, state: AudioState, creator: string, ...other: [userid: string, pairs: string[]]) => {
    const { context, update } = begin(id, state);
    // With this flag set, the caller's leg would be enough to make the call ring. The handler must
    // look for the user's own connected leg first.
    context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = state === 'IncomingRingInProgress';
    // The user's leg comes last on purpose: a handler that judged by the first leg alone would
    // miss it.
    return update('jeb.callData.state=ACTIVE', other, [AL, [...TALKS, `creator=${creator}`]]);
  };
  expect(await talk('c1', 'IncomingRingInProgress', BO, BO, TALKS)).toBe('Conversation');
  expect(await talk('c2', 'ServiceInitiated', AL, BO, TALKS)).toBe('Conversation');
  // The call doesn't ring on his other device any more.
  expect(await talk('c3', 'IncomingRing', BO, 'other', [...GONE, `userid=${AL}`])).toBe('Conversation');
  expect(await talk('c4', 'WaitOutgoingRing', AL, BO, [...READY, 'statuscode=100'])).toBe('Conversation');
  // BO's leg alone would give OutGoingRinging. The user's dropped leg is checked before the
  // state's handler runs, so the audio ends instead.
  expect(await begin('c5', 'WaitOutgoingRing').update('', [BO, READY], [AL, GONE])).toBe('Idle');
  // This is the user's own connected leg, but without capabilities, so it is no answer for
  // OutGoingRinging. The search has to go on to his second leg.
  const desk = ['other', ['statuscode=203', 'statustype=answered', `userid=${AL}`]] as const;
  expect(await begin('c6', 'OutGoingRinging').update('', [...desk], [AL, TALKS])).toBe('Conversation');
});

test('the user talks on when his call has got a new leg before the old one goes', async () => {
  const { update } = (await start()).begin('c1', 'Conversation');
  const other = (pairs: string[]) => ['other', [...pairs, `userid=${AL}`]] as const;
  await update('', [AL, TALKS], [...other(TALKS)]);
  // The awaits run in order. After the first, the other leg is still connected, which outweighs
  // the dropped one; after the second no leg is left on which he talks.
  expect([await update('', [AL, GONE]), await update('', [...other(GONE)])]).toEqual(['Conversation', 'Idle']);
});

test('a call that is transferred while it rings still shows at a PYX user', async () => {
  const { manager, begin } = await start();
  const { participantManager } = manager.root;
  vi.spyOn(participantManager.localParticipant, 'isPyxUser').mockReturnValue(true);
  // Asking for the number ahead gives its user time to become known. The handler compares that
  // user's id with the leg's creator to tell whether the caller has left.
  participantManager.party('5001');
  await seconds(1);
  const { context, update } = begin('c1', 'IncomingRingInProgress');
  context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = true;
  const ringing = [AL, [...READY, `creator=${BO}`]] as const;
  const without = (number: string, ...pairs: string[]) =>
    update(['jeb.callData.state=RINGING_INCOMING', `jeb.removedParticipantId=${number}`, ...pairs], [...ringing]);
  expect(await without('5001')).toBe('IncomingRingInProgress');
  // The caller is still there.
  expect(await without('5002', 'jeb.cause=TRANSFERRED')).toBe('IncomingRingInProgress');
  // It takes both the cause TRANSFERRED and the removal of the caller himself; the two updates
  // before each lack one of them. This one must come last, as it ends the waiting.
  expect(await without('5001', 'jeb.cause=TRANSFERRED')).toBe('IncomingRing');
});

test('it shows again once his connection is back', async () => {
  const { company, manager } = await startAtDeskPhone();
  const { calls } = company;
  const lastOf = (login: string) => calls.callsOf(login).at(-1)?.callRef;
  calls.act('cy', 'makeCall', { deviceId: 'desk3', callee: '5001' });
  await seconds(1);
  calls.act('bo', 'answer');
  // Read before the next call is made, because `lastOf` would then return the new call.
  const heldCallRef = lastOf('bo');
  calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  calls.act('bo', 'transfer', { activeCallRef: lastOf('bo'), heldCallRef });
  const states = () => Object.values(manager.conversationContexts).map(({ audioFsm }) => audioFsm.current);
  await seconds(1);
  expect(states()).toEqual(['IncomingRing']);
  // A ringing call has to be shown as such after the break too, without a second context for it:
  // the list must still have just one entry.
  company.session.pipe?.cut();
  await seconds(60);
  expect(states()).toEqual(['IncomingRing']);
});

test.each([
  ['before', 0],
  ['after', 1],
])('he talks on at his desk phone, though the softphone holds the call %s it has gone there', async (_when, delay) => {
  const { manager, talkTo, softphone, company } = await startCalling();
  const callId = await talkTo('bo');
  const { end } = softphone;
  // Keeps the session alive while the call moves to the desk phone, so that HELD can arrive at 0
  // or 1 second, on either side of the move at 0.5. The real function is called by hand
  // afterwards, with the softphone as its `this`.
  softphone.end = () => {};
  setTimeout(() => softphone.change('sip1', 'HELD'), delay * 1000);
  setTimeout(() => company.calls.act('al', 'switchDevice', { deviceId: '65000', otherDeviceId: 'desk1' }), 500);
  await seconds(2);
  end.call(softphone, 'sip1');
  expect(manager.getConversationContext(callId)?.MDWCallState).toBe('Conversation');
});

test('a call that the user has given up meanwhile is dropped as it begins', async () => {
  const { manager, company, begin } = await start();
  const { update } = begin('c1', 'WaitMakeCallRinging');
  manager.markAsClosing('c1');
  expect(await update('', [AL, TALKS])).toBe('WaitMakeCallRinging');
  // `endClosing` has used up the mark, and the one request is the drop of the leg. The handler
  // returns before any event, so the state changes only once the server reports the leg as gone.
  expect([manager.isClosing('c1'), company.session.count('control_call')]).toEqual([false, 1]);
  expect(await update('', [AL, GONE])).toBe('Idle');
});

test('older servers tell of each device: only the one that carries the call ends it', async () => {
  const { manager, begin } = await start();
  const { context, update } = begin('c1', 'Conversation');
  vi.spyOn(manager.library.zukProtocol, 'isVersionIsSuperiorOrEqualsToVersion8').mockReturnValue(false);
  context.SIPSessionId = 'sip1';
  // Both updates drop the same leg and differ only in `override_phone`, which alone decides
  // whether the audio ends.
  expect(await update('', [AL, [...GONE, 'override_phone=5999']])).toBe('Conversation');
  expect(await update('', [AL, [...GONE, `override_phone=${AL}`]])).toBe('Idle');
});

test("a call to the desk phone shows, though the softphone's session of the last one ends while it rings", async () => {
  const { talkTo, company, events } = await startAtComputer('NOMADIC_SIP');
  await talkTo('bo');
  company.calls.act('bo', 'dropMe');
  // There is no wait after the hang-up, so the new call comes in while the last session is still
  // ending. That end may take the new notice with it, hence the check that the last notice is an
  // invitation again.
  company.calls.act('cy', 'makeCall', { deviceId: 'desk3', callee: '5000' });
  await seconds(1);
  const notices = events().filter(([name]) => name.endsWith('Invitation'));
  expect(notices.at(-1)?.[0]).toBe('onComMg_audioMediaInvitation');
});
