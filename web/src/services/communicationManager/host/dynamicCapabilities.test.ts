/*
 * Checks which capability flags the evaluation sets for al, and when the host hears of them. Each
 * test begins with startRinging, where bo's call rings at al's desk phone. Some steps drive the
 * call through the simulated company and read the announced events with told; others change the
 * context, the legs or the device by hand, run the evaluation themselves and read the flags. A
 * flag that comes out undefined keeps its earlier value, so the order of the steps within a test
 * matters.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';
import type { CapabilityFlag } from './capabilities';

type Flags = Partial<Record<CapabilityFlag, boolean>>;

/**
 * Shortens flags to one comparable line. The five presentation flags are written from one value,
 * so the run from StartPresentation to NavigateInPresentation shrinks to Present. This needs the
 * entries in the order of CAPABILITY_FLAGS.
 */
const allowed = (flags: Flags) =>
  Object.entries(flags)
    .filter(([, isAllowed]) => isAllowed)
    .map(([flag]) => flag.replace('ableTo', ''))
    .join(' ')
    .replace(/^StartPresentation .* NavigateInPresentation/, 'Present');

/** "bo" calls "al" at his desk phone. Gives what the host has last been told that al can do, too. */
async function startRinging() {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  const act = async (...args: Parameters<typeof company.calls.act>) => {
    company.calls.act(...args);
    await seconds(1);
  };
  await act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  const [context] = Object.values(manager.conversationContexts);
  const call = context?.conversation?.call;
  const leg = call?.getMyLeg('audio');
  if (!context || !call || !leg) throw new Error('Nobody has called');
  // Looking takes the events away, so this gives undefined when the host was told nothing since
  // the last look. It doesn't ask which communication was meant: the latest announcement counts.
  const told = () =>
    events()
      .filter(([name]) => name === 'onComMg_localParticipantCapabilities')
      .map(([, info]) => allowed((info as { capabilities: Flags }).capabilities))
      .at(-1);
  return { ...phone, manager, act, context, call, leg, told };
}

test('what the user can do follows his call, and the host hears of what changes', async () => {
  const { act, told, manager, context, call, root } = await startRinging();
  root.participantManager.localParticipant.participantRights.conferencing = true;
  expect(told()).toBe('AddIMParticipant MakeIMEscalation Drop');
  const heard = [];
  for (const action of ['answer', 'hold', 'retrieve']) {
    await act('al', action);
    heard.push(told());
  }
  const talking =
    'AddIMParticipant AddAudioParticipant MakeIMEscalation Drop Hold SwitchDevice StartRecord BlindTransfer';
  // On hold the server no longer offers addParticipant, so AddAudioParticipant goes along with
  // Hold and returns on retrieve.
  expect(heard).toEqual([talking, 'AddIMParticipant MakeIMEscalation Drop Retrieve', talking]);

  // What changes in a communication that he is leaving isn't told later either.
  manager.markAsClosing(context.id);
  await act('al', 'hold');
  manager.endClosing(context.id);
  // The hold wrote the new flags and cleared the updated mark without telling the host. This run
  // finds the same values, writes nothing and stays silent.
  context.checkDynamicCapabilitiesChange(call);
  expect(told()).toBeUndefined();
});

const MESSAGES = { type: 'im', state: 'ACTIVE', isLeader: true } as const;

test('what he can do with a colleague whom his phone does not know comes with the answer who that is', async () => {
  const { act, told, company } = await startRinging();
  company.delayRequests(5, ({ body }) => body.includes('getContactProfile'));
  await act('al', 'answer');
  await act('bo', 'blindTransfer', { transferTo: '5002' });
  await act('cy', 'answer');
  // A single partner must be known as a USER with imQOR before messages can be added to the call.
  expect(told()).not.toContain('MakeIMEscalation');
  await seconds(5);
  expect(told()).toContain('MakeIMEscalation');

  company.people.hire('dee');
  company.conversations.change(() => {
    const messages = company.conversations.begin('dee@example.com');
    for (const userid of ['dee@example.com', 'al@example.com']) {
      company.conversations.addLeg(messages, { ...MESSAGES, userid, creator: messages.owner });
    }
  });
  // Profiles take 5 seconds. After 4, al has just what leading the messages gives him; after 6,
  // dee is known and the rest has followed.
  await seconds(4);
  expect(told()).toBe('DropParticipant');
  await seconds(2);
  expect(told()).toBe('Present AddIMParticipant DropParticipant');
});

test('what his phone, the others and the state of his call forbid, or allow all the same', async () => {
  const { act, context, call, leg, root } = await startRinging();
  const { localParticipant } = root.participantManager;
  await act('al', 'answer');
  await act('al', 'addParticipant', { callee: '5002' });
  const [device] = localParticipant.devices ?? [];
  const other = Object.values(call.legs).find(({ userid }) => userid === 'cy@example.com');
  if (!device || !other) throw new Error('The call is incomplete');
  const { mediasStatus, audioFsm, localParticipantCapabilities } = context;
  // Reads the stored flags instead of the events, so a run that changes nothing still gives a full
  // answer.
  const can = () => {
    context.checkDynamicCapabilitiesChange(call);
    return allowed(localParticipantCapabilities.snapshot());
  };
  Object.assign(context, { MDWCallState: 'Idle', SIPSessionId: undefined });
  // Without audio here the call doesn't count as joined by the exchange, so DropParticipant
  // depends on isleader alone.
  mediasStatus.audio = false;
  Object.assign(leg, { zuk_dynCapabilities: 'hold;retrieve;transfer;blindTransfer;merge;terminate', isleader: true });
  // He has no right to conferences.
  expect(can()).toBe('Present MakeIMEscalation Drop DropParticipant Hold Retrieve Transfer BlindTransfer Merge');
  // Hold, Transfer and Merge need a call without a service. Retrieve and BlindTransfer follow the
  // server's offer alone.
  other.wuz_type = ' SERVICE';
  expect(can()).toBe('Present MakeIMEscalation Drop DropParticipant Retrieve BlindTransfer');
  other.wuz_type = ' USER';
  // This model is listed in WITHOUT_HOLD, so Hold stays away although the server offers it.
  device.subType = 'KDX4410';
  expect(can()).toBe('Present MakeIMEscalation Drop DropParticipant Retrieve Transfer BlindTransfer Merge');

  // The exchange's conference is joined while they talk.
  Object.assign(leg, { statustype: 'pending', zuk_dynCapabilities: 'terminate' });
  // The leg is pending, so the presentation flags come out undefined and Present stays from
  // before. A leader can drop nobody until the state is Conversation.
  mediasStatus.audio = true;
  expect(can()).toBe('Present MakeIMEscalation');
  context.MDWCallState = 'Hold';
  expect(can()).toBe('Present MakeIMEscalation Drop');
  // Three parties, two of them others, and the offer to terminate now meet the conditions for
  // DropAllParticipants. Drop goes, since the leg is neither answered nor on hold.
  context.MDWCallState = 'Conversation';
  expect(can()).toBe('Present MakeIMEscalation DropParticipant DropAllParticipants');

  // On the phone's softphone
  leg.statustype = 'answered';
  audioFsm.current = 'Conversation';
  const talking = 'Drop DropParticipant DropAllParticipants';
  // This placeholder doesn't count as a session, so neither AddVideo nor SendDTMF appears.
  context.SIPSessionId = 'NotYetDefined';
  expect(can()).toBe(`Present MakeIMEscalation ${talking}`);
  context.SIPSessionId = 'sip1';
  expect(can()).toBe(`Present MakeIMEscalation AddVideo ${talking} SendDTMF`);
  mediasStatus.video = true;
  expect(can()).toBe(`Present MakeIMEscalation ${talking} SendDTMF`);
  // For a PYX user SendDTMF follows the server's offer, which is just terminate here, and no
  // longer the softphone session.
  localParticipant.userType = 'PYX';
  expect(can()).toBe(`Present MakeIMEscalation ${talking}`);

  // What he could do with the call before it became a conference stays.
  Object.assign(leg, { zuk_dynCapabilities: 'transfer;sendDtmf' });
  // Stores Transfer as true while the call is no conference yet. Without this run there would be
  // nothing to keep.
  can();
  Object.assign(leg, { zuk_dynCapabilities: 'merge' });
  call.bix_conference = true;
  const inConference = 'AddIMParticipant AddAudioParticipant MakeIMEscalation Drop DropParticipant Transfer';
  expect(can()).toBe(`Present ManageMeetingRecording ${inConference} MuteParticipant UnMuteParticipant`);
});

test('a desk phone that joins its calls leaves the user nothing but to hang up', async () => {
  const { act, context, call, manager, events, root } = await startRinging();
  await act('al', 'answer');
  await act('cy', 'makeCall', { deviceId: 'desk3', callee: '5000' });
  await act('al', 'answer');
  const contexts = Object.values(manager.conversationContexts);
  const [device] = root.participantManager.localParticipant.devices ?? [];
  Object.assign(device ?? {}, { subType: 'SIP_7301' });
  for (const joined of contexts) {
    joined.connectedDevice = 'desk1';
    joined.audioFsm.current = 'Conversation';
  }
  events();
  // The other call is announced inside the loop over the joined calls, this one at the end of the
  // evaluation. That gives the order expected below.
  context.checkDynamicCapabilitiesChange(call);
  const told = events() as [string, { callId: string; capabilities: Flags }][];
  expect(told.map(([, { callId, capabilities }]) => [callId, allowed(capabilities)])).toEqual([
    [contexts[1]?.id, 'AddIMParticipant MakeIMEscalation Drop'],
    [context.id, 'AddIMParticipant MakeIMEscalation Drop'],
  ]);
});

test('messages can be added where somebody reads them', async () => {
  const { act, context, call, root } = await startRinging();
  await act('al', 'answer');
  const { participantManager } = root;
  const can = () => {
    context.manageDynamicCapabilityAbleToMakeIMEscalation(call);
    return context.localParticipantCapabilities.ableToMakeIMEscalation;
  };
  const bo = participantManager.getParticipant({ userid: 'bo@example.com' });
  if (!bo) throw new Error('Nobody knows bo');
  expect(can()).toBe(true);
  bo.type = 'FEDERATED_USER';
  expect(can()).toBe(false);
  // With two others it is enough that one of them has imQOR; the type is no longer asked, so bo
  // may stay federated.
  await act('al', 'addParticipant', { callee: '5002' });
  expect(can()).toBe(true);
  for (const { imCapabilities } of [bo, participantManager.getParticipant({ userid: 'cy@example.com' }) ?? bo]) {
    imCapabilities.imQOR = false;
  }
  expect(can()).toBe(false);
  // A conference is decided before the others are looked at, so their missing imQOR no longer
  // counts.
  call.bix_conference = true;
  expect(can()).toBe(true);
});
