/*
 * Plays calls through a simulated company and softphone, and checks that the user's microphone
 * agrees with what the host shows. A scenario starts a phone, in most cases attaches `listenTo`
 * before the call begins so that no status event is missed, and mutes the user. Then the call
 * moves, is transferred, or gets a new session, in some tests while the server is unreachable. The
 * function that `listenTo` returned compares the softphone's own set of muted sessions with the
 * last `sipMuted` that the host was told.
 */
import { expect, test } from 'vitest';
import { type Calling, startAtComputer, startCalling, startOnDesktop } from '../../../../../dev/testing/calling';
import { seconds } from '../../../../../dev/testing/middleware';
import { pyxSoftphoneCompany } from '../../../../../dev/testing/routing';

const AL = 'al@example.com';
const MUTED = { isHeard: false, isShownMuted: true };
const HEARD = { isHeard: true, isShownMuted: false };

type Phones = [string, () => Promise<Calling>][];
const USUAL: Phones = [
  ['his phone', startCalling],
  ['the desktop', startOnDesktop],
  ['a PYX phone', () => startCalling({ company: pyxSoftphoneCompany() })],
];
/**
 * The set-ups at a computer are added here; the tests in which he comes back or is transferred
 * during a break run on `USUAL` alone.
 */
const ALL: Phones = [
  ...USUAL,
  ['a PYX computer', startAtComputer],
  ['a computer that takes the calls of his desk phone', () => startAtComputer('NOMADIC_SIP')],
];

/** Whether the others hear the user in the call in which he talks, and how the host shows him there. */
function listenTo(phone: Calling) {
  const { company, softphone, onEvent } = phone;
  // Holds the last `sipMuted` by call id. Events without that value leave the entry as it is, and
  // a call without an entry gives undefined, which equals neither `MUTED` nor `HEARD`.
  const shown = new Map<string, boolean>();
  onEvent(({ name, data: [info] }) => {
    // `Object()` turns undefined into an empty object, so events without status information can be
    // taken apart without throwing.
    const { callId, statusInformation } = Object(info);
    const { sipMuted } = Object(statusInformation);
    if (name === 'onComMg_participantStatus' && sipMuted !== undefined) shown.set(callId, sipMuted);
  });
  return () => {
    // Looked up anew each time, so the result follows him when he puts one call on hold and talks
    // in another.
    const call = [...company.conversations.all.values()].find((one) => one.legOf(AL, 'audio')?.state === 'ACTIVE');
    const session = softphone.sessionOf(call?.callUUID ?? '');
    if (!call || !session) throw new Error("He doesn't talk on his softphone");
    return { isHeard: !softphone.muted.has(session), isShownMuted: shown.get(call.id) };
  };
}

/**
 * Runs the step while the server can't be reached, then reconnects and leaves 30 seconds for
 * catching up. Expectations inside the step see the state during the break, those after it the
 * state once the server has told of everything.
 */
async function breakOff({ company, root }: Calling, step: () => Promise<unknown>): Promise<void> {
  company.reachable = false;
  company.session.pipe?.cut();
  await seconds(1);
  await step();
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  await seconds(30);
}

test.each(ALL)('who has muted himself on %s is muted when he comes back from another one', async (_, start) => {
  const phone = await start();
  const { manager, company, softphone, talkTo } = phone;
  const listen = listenTo(phone);
  const callId = await talkTo('bo');
  const [own = '', other = ''] = company.people.hire('al').devices.map(({ id }) => id);
  manager.muteCall(callId, true);
  manager.switchDevice(callId, other);
  await seconds(3);
  // The result is dropped on purpose: the next reading is to hold just the commands that the
  // unmuting causes.
  softphone.commands();
  // While he talks on his other device, he has no microphone here.
  manager.muteCall(callId, false);
  expect(softphone.commands()).toEqual([]);
  // The server tells that he is back while the session still rings.
  const play = softphone.play.bind(softphone);
  // `play` is bound before it is replaced, or the wrapper would call itself. Delaying
  // `onCallModified` by 500 ms lets the server's message overtake it, so the microphone has to be
  // matched again when the session connects.
  softphone.play = (kind, content) => void setTimeout(() => play(kind, content), kind === 'onCallModified' ? 500 : 0);
  manager.switchDevice(callId, own);
  await seconds(3);
  expect(listen()).toEqual(MUTED);
  manager.muteCall(callId, false);
  expect(listen()).toEqual(HEARD);
});

test.each(ALL)('the session that the host knows names his call on %s, too', async (_, start) => {
  const phone = await start();
  const { manager, talkTo } = phone;
  const listen = listenTo(phone);
  const callId = await talkTo('bo');
  // The session id is read at each use, as linking may change it. With a desk phone it can be a
  // made-up id, which has to lead to the call and from there to the real session.
  const mute = (isMuted: boolean) =>
    manager.muteCall(undefined, isMuted, manager.getConversationContext(callId)?.SIPSessionId);
  mute(true);
  expect(listen()).toEqual(MUTED);
  mute(false);
  expect(listen()).toEqual(HEARD);
});

test.each(USUAL)('who has muted himself on %s is muted, too, when he comes back during a break', async (_, start) => {
  const phone = await start();
  const { manager, company, talkTo } = phone;
  const listen = listenTo(phone);
  const callId = await talkTo('bo');
  const [own = '', other = ''] = company.people.hire('al').devices.map(({ id }) => id);
  // Moves the call on the server's side, past the manager, so it works during a break as well.
  const move = (deviceId: string, otherDeviceId: string) => {
    company.calls.act('al', 'switchDevice', { deviceId, otherDeviceId });
    return seconds(3);
  };
  manager.muteCall(callId, true);
  await move(own, other);
  await breakOff(phone, async () => {
    await move(other, own);
    expect(listen()).toEqual(MUTED);
    manager.muteCall(callId, false);
    expect(listen()).toEqual(HEARD);
  });
  // He unmuted himself during the break, and catching up with the server mustn't bring back the
  // old status.
  expect(listen()).toEqual(HEARD);
});

test.each(ALL)('who mutes himself on %s before the server tells of his call is shown so', async (_, start) => {
  const phone = await start();
  const { manager, company, softphone, callFrom } = phone;
  const act = async (action: string) => {
    company.calls.act('al', action);
    await seconds(3);
  };
  const listen = listenTo(phone);
  await breakOff(phone, async () => {
    company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
    await seconds(1);
    softphone.onCommand('AcceptCall', 'sip1');
    await seconds(1);
    // No call is known yet, so the session id has to do. `muteIn` finds no status to change and
    // sets `isMutedAhead`; once call and session are linked, `matchMicrophone` turns that into
    // `sipMuted` in the call.
    manager.muteCall(undefined, true, 'sip1');
  });
  expect(listen()).toEqual(MUTED);
  // Read before Cy calls, so it is the id of Bo's call.
  const [callId] = Object.keys(manager.conversationContexts);
  // That he is muted counts for this call alone.
  await callFrom('cy');
  await act('answer');
  // Where one session carries both calls, its `isMuted` is still true here, but `isMutedAhead` was
  // reset with Bo's call. So Cy's call isn't marked as muted, and its status of false opens the
  // microphone.
  expect(listen()).toEqual(HEARD);
  await act('retrieve');
  expect(listen()).toEqual(MUTED);
  manager.muteCall(callId, false);
  expect(listen()).toEqual(HEARD);
});

/** Bo asks Cy, and hands the call over to her. */
async function transfer({ company }: Calling): Promise<void> {
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
  await seconds(1);
  company.calls.act('cy', 'answer');
  await seconds(1);
  company.calls.act('bo', 'transfer');
  await seconds(3);
}

test.each(ALL)('who is transferred on %s is muted as the host shows it', async (_, start) => {
  const phone = await start();
  const listen = listenTo(phone);
  phone.manager.muteCall(await phone.talkTo('bo'), true);
  await transfer(phone);
  const { isHeard, isShownMuted } = listen();
  // Either outcome will do after this transfer, as long as microphone and display agree.
  expect(isShownMuted).toBe(!isHeard);
});

test.each(USUAL)('who is transferred on %s during a break stays muted', async (_, start) => {
  const phone = await start();
  const listen = listenTo(phone);
  phone.manager.muteCall(await phone.talkTo('bo'), true);
  await breakOff(phone, () => transfer(phone));
  expect(listen()).toEqual(MUTED);
});

test('who has muted himself stays so in each session that takes the place of the last one', async () => {
  const { manager, company, softphone, talkTo } = await startCalling();
  const callId = await talkTo('bo');
  manager.muteCall(callId, true);
  // The tag names the session that `s2` replaces; `s3` below is tied to the call by its `callUUID`
  // instead.
  const tags = { APP_TAG_PREVIOUSCALLREF: 'sip1' };
  softphone.begin({ id: 's2', state: 'RINGING_INCOMING', party: '5001', tags });
  softphone.end('sip1', '', 'CallToReplace');
  softphone.change('s2', 'ACTIVE');
  expect([...softphone.muted]).toEqual(['sip1', 's2']);
  // A colleague adds somebody, and the server tells it while the session rings.
  const callUUID = company.conversations.all.get(callId)?.callUUID;
  softphone.begin({ id: 's3', state: 'RINGING_INCOMING', party: '5001', callUUID });
  company.calls.act('bo', 'addParticipant', { callee: '5002' });
  await seconds(1);
  // `s3` still rings. `matchMicrophone` sends a mute just to sessions that are connected or on
  // hold, so `s3` joins the set when it becomes active.
  expect([...softphone.muted]).toEqual(['sip1', 's2']);
  softphone.change('s3', 'ACTIVE', { callUUID });
  expect([...softphone.muted]).toEqual(['sip1', 's2', 's3']);
});

// The same steps run once directly and once inside `breakOff`, where the client hears of his
// leaving and of the new call together.
test.each<[string, typeof breakOff]>([
  ['', (_, step) => step() as Promise<void>],
  [' within one break', breakOff],
])('nobody comes into a conversation anew%s and is muted', async (_, during) => {
  const phone = await startCalling();
  const { manager, company, softphone, talkTo } = phone;
  const { conversations } = company;
  const listen = listenTo(phone);
  const callId = await talkTo('bo');
  const conversation = conversations.all.get(callId);
  if (!conversation) throw new Error('The call is over');
  const begin = (type: string, state: 'ACTIVE' | 'RINGING_INCOMING') =>
    conversations.change(() => {
      const creator = 'bo@example.com';
      conversations.addLeg(conversation, { type, userid: creator, creator, state: 'ACTIVE' });
      const deviceId = type === 'audio' ? '65000' : undefined;
      conversations.addLeg(conversation, { type, userid: AL, creator, state, deviceId });
    });
  // The messages go on.
  begin('im', 'ACTIVE');
  await seconds(1);
  manager.muteCall(callId, true);
  expect(listen()).toEqual(MUTED);
  await during(phone, async () => {
    manager.releaseCall(callId);
    await seconds(3);
    begin('audio', 'RINGING_INCOMING');
    await seconds(1);
    softphone.onCommand('AcceptCall', 'sip2');
    await seconds(3);
  });
  expect(listen()).toEqual(HEARD);
});
