/*
 * Checks how the legs of a conference are muted, resumed and dropped, how the user mutes his own
 * softphone, and how a call placed by the exchange is followed to its end. The conference tests
 * share `startConference`, whose `asked` turns the commands reaching the session server into short
 * texts such as "mute bo". The other tests compare softphone commands and manager events. Reading
 * events or commands also empties them, so a bare `events()` before a step discards what came
 * earlier.
 */
import { expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { startAtComputer } from '../../../../../dev/testing/calling';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { plugIn, startWithSoftphone } from '../../../../../dev/testing/softphone';
import type { CCommunicationManager } from '..';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'];

/** "al" leads a conference with "bo", "cy" and somebody outside whom the server knows by a SIP address. */
async function startConference() {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events } = phone;
  const { conversations } = company;
  const conference = conversations.begin(AL, 'c1');
  const add = (userid: string, isLeader = false) =>
    conversations.addLeg(conference, { type: 'audio', userid, creator: AL, state: 'ACTIVE', isLeader });
  // The order matters: a later test takes `legs[1]` for bo's leg.
  const legs = conversations.change(() => [add(AL, true), add(BO), add(CY), add('sip:5001@localdomain')]);
  await seconds(1);
  events();
  /** What the session server is asked, with the names of the legs' users. */
  const asked = async (step: (manager: CCommunicationManager) => void) => {
    // Commands of earlier steps are removed, so the result holds only what this step has caused.
    company.session.commands.length = 0;
    step(root.communicationManager as CCommunicationManager);
    await seconds(1);
    // Leg ids are turned into the part of the user id before the @. Several legs become
    // "bo,cy,sip:5001". Without a leg list the only entry is undefined, which prints as nothing,
    // and `trim` then leaves just "lecture_mode_on".
    const names = (list = '') => list.split(';').map((id) => legs.find((leg) => leg.id === id)?.userid.split('@')[0]);
    return company.session.commands.flatMap(({ action, fields }) =>
      action === 'control_call' ? `${fields['request']} ${names(fields['leglist'])}`.trim() : [],
    );
  };
  return { ...phone, asked, legs };
}

test('people in a conference are muted, heard again and dropped', async () => {
  const { asked, events, company, legs } = await startConference();
  // Nobody has muted bo yet, so there is nothing to resume and the server isn't asked.
  expect(await asked((manager) => manager.unMuteParticipant({ userid: BO }, 'c1'))).toEqual([]);
  expect(await asked((manager) => manager.muteParticipant({ userid: BO }, 'c1'))).toEqual(['mute bo']);
  // The number 5001 fits bo as well as the outside leg. While bo is in the conference, his leg is
  // taken.
  expect(await asked((manager) => manager.unMuteParticipant({ phoneNumber: '5001' }, 'c1'))).toEqual(['resume bo']);
  company.conversations.change(() => Object.assign(legs[1] ?? {}, { state: 'GONE' }));
  await seconds(1);
  // Now that bo's leg is gone, the same number leads to the outside leg.
  expect(await asked((manager) => manager.muteParticipant({ phoneNumber: '5001' }, 'c1'))).toEqual(['mute sip:5001']);
  expect(await asked((manager) => manager.dropAudioParticipant({ phoneNumber: '5002' }, 'c1'))).toEqual(['drop cy']);
  // The line before has dropped cy, so no leg of his is left to mute.
  expect(await asked((manager) => manager.muteParticipant({ userid: CY }, 'c1'))).toEqual([]);
  expect(await asked((manager) => manager.dropAudioParticipant({}, 'c7'))).toEqual([]);
  // Requests that find nobody, even in the unknown conference c7, pass without an error event.
  expect(events().filter(([name]) => name === 'onComMg_ErrorOccurred')).toEqual([]);
});

test('everybody is muted at once', async () => {
  const { asked, events } = await startConference();
  await asked((manager) => manager.muteParticipant({ userid: CY }, 'c1'));
  // cy is muted already and al leads, so only the two others get a command, one each, before the
  // lecture mode is switched on.
  const muted = ['mute bo', 'mute sip:5001', 'lecture_mode_on'];
  expect(await asked((manager) => manager.muteAllParticipants('c1'))).toEqual(muted);
  // With everybody muted the lecture mode is still asked for again, but no leg is.
  expect(await asked((manager) => manager.muteAllParticipants('c1'))).toEqual(['lecture_mode_on']);
  const heard = ['resume bo', 'resume cy', 'resume sip:5001', 'lecture_mode_off'];
  expect(await asked((manager) => manager.unmuteAllParticipants('c1'))).toEqual(heard);
  // Unlike `muteAllParticipants`, this sends one command for all three legs and leaves the lecture
  // mode alone.
  expect(await asked((manager) => manager.muteAll({ callId: 'c1' }))).toEqual(['mute bo,cy,sip:5001']);
  expect(await asked((manager) => manager.muteAll({ callId: 'c1' }))).toEqual([]);
  events();
  // Here an unknown conference does give an error, which carries the request id.
  expect(await asked((manager) => manager.muteAll({ callId: 'c7' }, 'r1'))).toEqual([]);
  const error = { labelKey: 'GLOBAL_PARAMETER_ERROR', callId: 'c7', requestId: 'r1' };
  expect(events()).toMatchObject([['onComMg_ErrorOccurred', error]]);
});

test('a leader hears once of each request that gets lost, and no lecture stays told that has not begun', async () => {
  const { asked, company, events, root } = await startConference();
  const manager = root.communicationManager as CCommunicationManager;
  company.conversations.change(() => {
    for (const { pairs } of company.conversations.all.values()) Object.assign(pairs, { bix_conference: 'true' });
  });
  // cy has to be muted while the server still answers, or the later request to unmute him would
  // find nothing to ask.
  await asked(() => manager.muteParticipant({ userid: CY }, 'c1'));
  // The normal answer is kept, so that `lose(true)` can still carry a command out.
  const control = company.session.answerOf('control_call');
  const lose = (isDone = false) =>
    company.session.answer('control_call', (command, reply) => {
      // The command takes effect, but its reply goes to a `send` that does nothing. The cut
      // afterwards is all that the client notices.
      if (isDone) control(command, { ...reply, send() {} });
      reply.cut();
    });
  lose();
  // The keys are also the `calledApi` expected in the error events, so they must match the method
  // names.
  const requests: Readonly<Record<string, (requestId: string) => void>> = {
    muteParticipant: (requestId) => manager.muteParticipant({ userid: BO }, 'c1', requestId),
    unMuteParticipant: (requestId) => manager.unMuteParticipant({ userid: CY }, 'c1', requestId),
    dropAudioParticipant: (requestId) => manager.dropAudioParticipant({ userid: BO }, 'c1', requestId),
    removeParticipant: (requestId) => manager.removeParticipant('c1', CY, requestId),
    muteAll: (requestId) => manager.muteAll({ callId: 'c1' }, requestId),
    muteAllParticipants: () => manager.muteAllParticipants('c1'),
    unmuteAllParticipants: (requestId) => manager.unmuteAllParticipants('c1', requestId),
    startMeetingRecording: (requestId) => manager.startMeetingRecording({ callId: 'c1' }, requestId),
    stopMeetingRecording: (requestId) => manager.stopMeetingRecording({ callId: 'c1' }, requestId),
  };
  const heard = (kind: string) =>
    events().flatMap(([name, info]) => (name === `onComMg_${kind}` ? [Object(info)] : []));
  for (const [calledApi, request] of Object.entries(requests)) {
    events();
    await asked(() => request(`of ${calledApi}`));
    // `muteAllParticipants` is called without a request id, so its error is compared without one.
    const requestId = calledApi === 'muteAllParticipants' ? undefined : `of ${calledApi}`;
    const error = { labelKey: 'GLOBAL_QAD_DISCONNECT_ERROR', callId: 'c1', calledApi };
    // The list must have exactly one entry, even for a request that sends several commands, such
    // as muting all participants one by one.
    expect(heard('ErrorOccurred')).toEqual([expect.objectContaining(requestId ? { ...error, requestId } : error)]);
  }
  const lectures = async (step: () => void) => {
    events();
    await asked(step);
    return heard('communicationInformations').map(({ lecture_mode }) => lecture_mode);
  };
  // The lecture is told as begun at once and taken back when the command turns out to be lost.
  expect(await lectures(() => manager.muteAllParticipants('c1'))).toEqual([true, false]);
  // The command arrives, and only its answer is lost.
  lose(true);
  // Only the last event counts here: the server did switch the mode on, so the lecture must stay
  // told as on.
  expect((await lectures(() => manager.muteAllParticipants('c1'))).at(-1)).toBe(true);
  lose();
  // The lecture is on from the step before, so a lost request to end it is told as false and then
  // as true again.
  expect(await lectures(() => manager.unmuteAllParticipants('c1'))).toEqual([false, true]);
});

test('the user mutes himself on the phone', async () => {
  const { company, root, events, softphone } = await startWithSoftphone('communicationManager');
  plugIn(softphone, company, 'al');
  const manager = root.communicationManager as CCommunicationManager;
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  // There is just one call, so the first key of the contexts is its id.
  const [callId = ''] = Object.keys(manager.conversationContexts);
  root.startedManager('localSipManager')?.AcceptCall('sip1');
  await seconds(1);
  events();
  softphone.commands();
  for (const mute of [true, true, false]) manager.muteCall(callId, mute);
  // A session without a call id stands for its call.
  manager.muteCall(undefined, true, 'sip1');
  manager.muteCall('c7', true, 'sip1');
  // Five requests lead to four commands: the repeated mute is passed on, but the unknown call c7
  // sends nothing, although sip1 exists.
  const commands = [true, true, false, true].map((mute) => ['Mute', 'sip1', true, mute]);
  expect(softphone.commands()).toEqual(commands);
  const told = (sipMuted: boolean) => [
    'onComMg_participantStatus',
    expect.objectContaining({ callId, statusInformation: expect.objectContaining({ sipMuted }) }),
  ];
  // Only changes are told. The states true, true, false, true give three events, as the second
  // true changes nothing.
  expect(events()).toEqual([told(true), told(false), told(true)]);
});

test('a call that the exchange places is followed until somebody talks, or it is over', async () => {
  const { company, root, events } = await startSignedIn('communicationManager');
  const manager = root.communicationManager as CCommunicationManager;
  const closed = () => events().filter(([name]) => name === 'onComMg_closeCommunication');
  company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5001' });
  await seconds(1);
  const [{ callRef = '' } = {}] = company.calls.callsOf('al');
  manager.callPoolingForQOREntry(callRef);
  await seconds(7);
  // It is still ringing after seven seconds, so the call must not be closed yet.
  expect(closed()).toEqual([]);
  company.calls.act('bo', 'answer');
  await seconds(3);
  const closing = [['onComMg_closeCommunication', { callId: callRef, nbParticipantsLess: 0 }]];
  expect(closed()).toEqual(closing);
  // The closing is told once; the following has ended with it.
  await seconds(10);
  expect(closed()).toEqual([]);
  // The exchange has no call of this name, which counts as over, so the closing comes within a
  // second.
  manager.callPoolingForQOREntry('call:77');
  await seconds(1);
  expect(closed()).toEqual([['onComMg_closeCommunication', { callId: 'call:77', nbParticipantsLess: 0 }]]);
});

test.each(['the exchange', 'the connection'])(
  'such a call is still followed after %s has failed for a while',
  async (what) => {
    const { company, root, events } = await startSignedIn('communicationManager');
    const closed = () => events().filter(([name]) => name === 'onComMg_closeCommunication');
    if (what === 'the connection') company.reachable = false;
    else company.web.soap('ZukTelephony', 'getTelephonicState', () => new Refusal('ERROR_SERVICE', 'Busy'));
    (root.communicationManager as CCommunicationManager).callPoolingForQOREntry('call:77');
    await seconds(30);
    // A failed query says nothing about the call, so it must not be taken for the call's end.
    expect(closed()).toEqual([]);
    // From here on the exchange answers with an empty list of calls, which does mean that the call
    // is over.
    company.web.soap('ZukTelephony', 'getTelephonicState', () => []);
    company.reachable = true;
    await seconds(60);
    expect(closed()).toEqual([['onComMg_closeCommunication', { callId: 'call:77', nbParticipantsLess: 0 }]]);
  },
);

test('whoever has muted himself in one call of his desk phone is heard in the next, and not when he comes back', async () => {
  const { manager, talkTo, told, company, softphone } = await startAtComputer('NOMADIC_SIP');
  const muted = async (step: () => void) => (await told(step, 3)).filter((line) => line.startsWith('softphone'));
  const mute = (isMuted: boolean) => [`softphone Mute sip1 true ${isMuted}`];
  const first = await talkTo('bo');
  expect(await muted(() => manager.muteCall(first, true))).toEqual(mute(true));
  // The mute belongs to the first call, so the softphone is unmuted without being asked when the
  // second call starts.
  expect(await muted(() => void talkTo('cy', '5000'))).toEqual(mute(false));
  const [, second = ''] = Object.keys(manager.conversationContexts);
  // The first call is on hold.
  for (const isMuted of [false, true]) expect(await muted(() => manager.muteCall(first, isMuted))).toEqual([]);
  // A session without a call id stands for the call in which he talks.
  for (const isMuted of [true, false]) {
    expect(await muted(() => manager.muteCall(undefined, isMuted, 'sip1'))).toEqual(mute(isMuted));
  }
  // The last wish given for the first call while it was on hold was true. It sent no command then
  // and takes effect now.
  expect(await muted(() => manager.alternateCall({ callId: first }))).toEqual(mute(true));
  // The second call was last unmuted, so that is what returns with it.
  expect(await muted(() => manager.alternateCall({ callId: second }))).toEqual(mute(false));
  expect(await muted(() => manager.alternateCall({ callId: first }))).toEqual(mute(true));
  // The softphone goes on with the call in another session.
  const goOn = () => {
    softphone.end('sip1');
    softphone.begin({ id: 'sip2', state: 'ACTIVE', party: '5001' });
    company.calls.act('al', 'startRecord');
  };
  // The new session sip2 gets the mute of the call that it carries on, with no new request by the
  // user.
  expect(await muted(goOn)).toEqual(['softphone Mute sip2 true true']);
});

test('whoever has muted himself stays so when another call of his is told that is on hold', async () => {
  const { manager, talkTo, told, company, root } = await startAtComputer('NOMADIC_SIP');
  const callId = await talkTo('bo');
  manager.muteCall(callId, true);
  // While the connection is broken he answers somebody else at his desk phone, and comes back.
  company.reachable = false;
  company.session.pipe?.cut();
  await seconds(1);
  company.calls.act('cy', 'makeCall', { deviceId: 'desk3', callee: '5000' });
  await seconds(1);
  company.calls.act('al', 'answer');
  // Answering cy puts the call with bo on hold; retrieving it swaps the two, so cy's call is the
  // one on hold when the connection returns.
  company.calls.act('al', 'retrieve');
  company.reachable = true;
  const comeBack = () => root.connectManager.checkNetworkConnection();
  // The manager learns of cy's call only now. Being on hold, it must not bring its own unmuted
  // state to the softphone.
  expect((await told(comeBack, 30)).filter((line) => line.includes('Mute'))).toEqual([]);
  expect(Object.values(manager.conversationContexts).map(({ MDWCallState }) => MDWCallState)).toEqual([
    'Conversation',
    'Hold',
  ]);
});
