/*
 * Checks what the manager lets a user do in a communication, by changing the fields that the rules
 * read and asking again. Three tests start from one answered call and a second one that rings, and
 * follow "wuz_answer" along a path each: softphone or cellular line, desk phone, and the main
 * device of a PYX user. The last test builds a chat and asks about audio, calls, presentations and
 * messages. Changes carry over from one expectation to the next within a test, so the order of its
 * steps matters.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { pyxCompany } from '../../../../../dev/testing/routing';
import { startWithSoftphone } from '../../../../../dev/testing/softphone';
import { CConference } from '../../../infrastructure/model/conference';
import type { CCommunicationManager } from '..';
import type { ParticipantStatus } from './participantStatus';

const AL = 'al@example.com';
const BO = 'bo@example.com';

/** "al" speaks with "cy" at his desk phone, and "bo" calls him. */
async function startRinging(company = new Company()) {
  const phone = await startWithSoftphone('communicationManager', { company });
  const { root } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  for (const [login, deviceId] of [
    ['cy', 'desk3'],
    ['bo', 'desk2'],
  ] as const) {
    company.calls.act(login, 'makeCall', { deviceId, callee: '5000' });
    await seconds(1);
    if (login === 'cy') company.calls.act('al', 'answer');
  }
  await seconds(1);
  // The contexts are taken in the order of the calls, so "cy" has to call first and be answered
  // before "bo" rings.
  const [talking, ringing] = Object.values(manager.conversationContexts);
  // This is an ordinary leg at first. Once a test sets its wuz_type to ' SERVICE', #isFree refuses
  // a further call on the same device.
  const service = Object.values(talking?.conversation?.call.legs ?? {}).find(
    ({ userid }) => userid === 'cy@example.com',
  );
  if (!talking || !ringing || !service) throw new Error('Nobody has called');
  const canAnswer = () => manager.audioOperationAllowed(ringing.id, 'wuz_answer');
  return { ...phone, manager, talking, ringing, service, canAnswer };
}

test('a call on the phone can be answered, unless the phone has a voice mail on the line', async () => {
  const { talking, ringing, service, canAnswer, root, host, manager } = await startRinging();
  // With neither a session nor a gsmId, #canAnswerHere falls through to the desk phone, which
  // isn't driven from here in this test.
  ringing.SIPSessionId = undefined;
  expect(canAnswer()).toBe(false);
  ringing.gsmId = 7;
  expect(canAnswer()).toBe(true);
  ringing.gsmId = undefined;
  // The placeholder for an expected session doesn't count as one, so without a gsmId the answer is
  // no again.
  ringing.SIPSessionId = 'NotYetDefined';
  expect(canAnswer()).toBe(false);
  ringing.SIPSessionId = 'sip1';
  // #isFree looks only at calls whose connectedDevice is the device in question. This brings the
  // first call into view; once it is back on 'desk1', its service leg no longer matters.
  talking.connectedDevice = root.startedManager('localSipManager')?.localDeviceNumber;
  expect(canAnswer()).toBe(true);
  service.wuz_type = ' SERVICE';
  expect(canAnswer()).toBe(false);
  talking.connectedDevice = 'desk1';
  expect(canAnswer()).toBe(true);
  expect(manager.audioOperationAllowed('c9', 'wuz_answer')).toBe(false);
  expect(host.log.join()).toContain('Map of Conversations ! callId=c9');
});

test('a desk phone that is driven from here answers, unless it holds a call for good', async () => {
  const { talking, ringing, service, canAnswer, root, manager } = await startRinging();
  const [desk, softphone] = root.participantManager.localParticipant.devices ?? [];
  if (!desk || !softphone) throw new Error('A device is missing');
  const { localParticipantCapabilities: can, audioFsm } = talking;
  ringing.SIPSessionId = undefined;
  ringing.mapOfDevicesStates[desk.id] = 'RINGING_INCOMING';
  Object.assign(talking, { connectedDevice: desk.id });
  softphone.isSelectedRoute = false;
  // The desk phone rings and calls bypass the softphone, so isRCCActivated alone turns this
  // refusal into a yes.
  expect(canAnswer()).toBe(false);
  manager.isRCCActivated = true;
  expect(canAnswer()).toBe(true);
  audioFsm.current = 'OnHold';
  can.ableToRetrieve = false;
  expect(canAnswer()).toBe(false);
  can.ableToRetrieve = true;
  expect(canAnswer()).toBe(true);
  service.wuz_type = ' SERVICE';
  expect(canAnswer()).toBe(false);
  // Without the service the first call is no obstacle any more, so the last refusal can only come
  // from the route.
  service.wuz_type = ' USER';
  // Nobody knows yet whether calls go to the phone.
  softphone.isSelectedRoute = undefined;
  expect(canAnswer()).toBe(false);
});

test.each(['OFFICE', 'HOME', 'PC'])('a PYX user without a softphone, whose calls go to %s', async (place) => {
  const company = pyxCompany();
  const { presentation } = company.routing.of('al');
  for (const destination of presentation.destination) destination.selected = destination.type === place;
  const { talking, ringing, canAnswer, root } = await startRinging(company);
  const { mainDevice } = root.participantManager.localParticipant;
  const { localParticipantCapabilities: can, audioFsm, mapOfDevicesStates } = talking;
  // Without the stack, "wuz_answer" of a PYX user is decided by #canAnswerOnMainDevice instead of
  // #canAnswerHere.
  vi.spyOn(root, 'isApplicationWithStackSip').mockReturnValue(false);
  Object.assign(can, { ableToHold: true, ableToRetrieve: false });
  Object.assign(talking, { connectedDevice: mainDevice });
  audioFsm.current = 'Conversation';
  mapOfDevicesStates[mainDevice] = 'RELEASING';
  ringing.mapOfDevicesStates[mainDevice] = 'ACTIVE';
  expect(canAnswer()).toBe(false);
  ringing.mapOfDevicesStates[mainDevice] = 'RINGING_INCOMING';
  // For OFFICE the desk phone routing is enough. For HOME the first call is 'RELEASING' on the
  // device, so no line stands yet, and for PC neither way applies.
  expect(canAnswer()).toBe(place === 'OFFICE');
  // At home all his calls come over one line, which stands from the first call on.
  for (const state of ['ACTIVE', 'RELEASING']) {
    // For HOME, 'ACTIVE' sets nomadicGSMChannelOpened on the ringing context, and with 'RELEASING'
    // the yes comes from that flag alone. The two states can't be swapped.
    mapOfDevicesStates[mainDevice] = state;
    expect(canAnswer(), state).toBe(place !== 'PC');
  }
  // As ableToRetrieve is false already, isStuck now holds for the first call and refuses even
  // where the line stands.
  can.ableToHold = false;
  expect(canAnswer()).toBe(false);
});

test('who writes to a colleague can go on by voice, and show him documents', async () => {
  const { root, company, host } = await startSignedIn('communicationManager');
  const manager = root.communicationManager as CCommunicationManager;
  const { conversations } = company;
  const add = async (userid: string, type = 'im') => {
    conversations.change(() => {
      const leg = { type, userid, creator: AL, isLeader: true };
      conversations.addLeg(conversations.begin(AL, 'chat'), { ...leg, state: 'ACTIVE' });
    });
    await seconds(1);
  };
  await add(AL);
  await add(BO);
  const call = manager.library.conversations.getCall('chat');
  const { participantsStatus } = manager.getConversationContext('chat') ?? {};
  const leg = call?.getMyLeg('im');
  if (!call || !leg || !participantsStatus) throw new Error('Nobody writes');
  /** Whether he can bring audio into the messages, call their partner anew, and present documents. */
  const can = () => [
    manager.addAudioMediaOperationAllowed(call),
    manager.makeAudioCallWithFederatedOperationAllowed(call),
    manager.managePresentationOperationAllowed(call),
  ];
  const writeTo = (imAddressUsed: string) => {
    participantsStatus[BO] = { ...participantsStatus[BO], imAddressUsed } as ParticipantStatus;
  };
  // The address differs from the userid only in its capitals and still reads as that of a company
  // user.
  writeTo('Bo@Example.com');
  expect(can()).toEqual([true, true, true]);
  writeTo('bo@im.example.com');
  expect(can()).toEqual([false, true, true]);
  // Only presenting asks for a leader, so the second answer stays true.
  leg.isleader = false;
  expect(can()).toEqual([false, true, false]);
  leg.isleader = true;

  // In a conference the meeting's settings count.
  call.bix_conference = true;
  // The conference is checked before the partner's address, so audio is allowed although the
  // address is still the one elsewhere.
  expect(can()).toEqual([true, true, true]);
  const meeting = Object.assign(new CConference(), { owner: BO, owner_starts_presentation: true });
  manager.library.conferences.conferenceById['chat'] = meeting;
  expect(can()).toEqual([true, true, false]);
  meeting.owner = AL;
  expect(can()).toEqual([true, true, true]);
  // Without a meeting a plain conference allowed presenting above. A webinar needs one, so it is
  // refused and a warning is logged.
  delete manager.library.conferences.conferenceById['chat'];
  call.webinar = true;
  expect(can()).toEqual([true, true, false]);
  expect(host.log.join()).toContain('No scheduled meeting found for bix_conference call id chat');

  expect(manager.addIMMediaOperationAllowed(call)).toBe(false);
  // His answered audio leg rules out adding audio or calling anew, and the webinar still blocks
  // presenting. Messages become possible because "bo" is a user with an audio leg of his own.
  await add(AL, 'audio');
  await add(BO, 'audio');
  expect([can(), manager.addIMMediaOperationAllowed(call)]).toEqual([[false, false, false], true]);
});
