import type { CCall, CCallLeg } from '../../../infrastructure/model/conversation';
import { listener } from '../../../infrastructure/operation';
import { type Party, userIdKey } from '../../identity';
import type { CConversationContext } from '../context';
import { bringIn } from '../messages/sending';
import { takeAddress } from '../parties';
import type { CLocalSIPConversationContext } from '../records';
import { serverlessRights } from '../softphone/serverlessCalls';
import { showStatuses } from './participantEvents';
import { takePicture } from './pictures';

/** How somebody takes part in a communication, as the host is told of it. */
export interface StatusInformation {
  audioMuted: boolean;
  leader: boolean;
  onHold: boolean;
  imLeg: boolean;
  audioLeg: boolean;
  appshareLeg: boolean;
  appshareViewerLeg: boolean;
  speaker?: boolean;
  isAudioAnswered: boolean;
  isAudioDroppedOnError: boolean;
  /** The server's code, as a text of digits. */
  audioDroppedWithErrorCode: string;
  /** The user id of whoever has brought the participant into the messages. */
  creator?: string;
  /** These two are told of the signed-in user only: he has muted his microphone on the phone, or his video. */
  sipMuted: boolean;
  videoMuted: boolean;
}

export interface ParticipantStatus extends StatusInformation {
  /** The host is to hear of a change. */
  updated?: boolean;
  /** Whether a message would reach the participant now. */
  imPresence?: 'online' | 'offline';
  imOfflineSentOnce: boolean;
  nonKVUserSentOnce: boolean;
  /** The address at which the participant gets this communication's messages. */
  imAddressUsed?: string;
}

/** What the host gets of everybody, in this order. `OWN` follows for the signed-in user. */
const SHOWN = [
  ...(['audioMuted', 'leader', 'onHold', 'imLeg', 'audioLeg', 'appshareLeg', 'appshareViewerLeg', 'speaker'] as const),
  ...(['isAudioAnswered', 'isAudioDroppedOnError', 'audioDroppedWithErrorCode', 'creator'] as const),
];
const OWN = ['sipMuted', 'videoMuted'] as const;

// Beginning

/** Gives a participant's status, made if need be. Whoever isn't known yet gets his once he is. */
export function addStatus(context: CConversationContext, participant: Party): ParticipantStatus | undefined {
  const { id, manager, participantsStatus } = context;
  const { userid, phoneNumber, type } = participant;
  if (userid) {
    participantsStatus[userid] ??= newStatus(manager.isParticipantALeader(id, participant));
    return participantsStatus[userid];
  }
  // The call tells that somebody is a service before the servers have said who it is.
  if (phoneNumber && (type === 'PENDING' || type === 'SERVICE')) addStatusOnceKnown(context, phoneNumber);
  return undefined;
}

function newStatus(leader: boolean): ParticipantStatus {
  return {
    audioMuted: false,
    sipMuted: false,
    leader,
    imLeg: false,
    audioLeg: false,
    appshareLeg: false,
    appshareViewerLeg: false,
    speaker: false,
    onHold: false,
    isAudioAnswered: false,
    isAudioDroppedOnError: false,
    audioDroppedWithErrorCode: '0',
    videoMuted: false,
    imOfflineSentOnce: false,
    nonKVUserSentOnce: false,
  };
}

function addStatusOnceKnown(context: CConversationContext, phoneNumber: string): void {
  const { participantManager } = context.manager.root;
  const event = 'onParticipantMgr_participantUpdate';
  const take = ({ participant }: { participant: Party | undefined }) => {
    if (!participant?.userid) return;
    // The event names people by their main number. This party may be in the call under another one.
    const { phoneNumber: number = phoneNumber } = participantManager.getInfoParticipant(phoneNumber) ?? {};
    if (participant.phoneNumber !== number) return;
    participantManager.unsubscribe(event, id);
    context.addNewParticipantStatus(participant);
    // The participant may have been in the call for a while.
    showStatuses(context);
  };
  const id = participantManager.subscribe(context, event, listener(context, event, take, { report: 'event' }));
}

// Telling the host

/** A participant's status as the host is told of it. */
export function serializeStatus(context: CConversationContext, userid: string | undefined): Partial<StatusInformation> {
  const status = context.participantsStatus[userid ?? ''];
  if (!status) return {};
  const isOwn = context.manager.me.is(userid);
  const told: Partial<StatusInformation> = Object.fromEntries(
    [...SHOWN, ...(isOwn ? OWN : [])].map((name) => [name, status[name]]),
  );
  const session = isOwn && !status.audioLeg ? bridgeSession(context) : undefined;
  if (!session) return told;
  if (session.state === 'SIP_incoming') inviteByBridge(context, session);
  return { ...told, audioLeg: true };
}

/** The session in which the conference bridge calls the user for a conference of his, before the server has told of his leg. */
function bridgeSession(context: CConversationContext): CLocalSIPConversationContext | undefined {
  const { manager, conversation, mediasStatus, audioFsm } = context;
  const { owner, bix_conference } = conversation?.call ?? {};
  if (!bix_conference || !manager.me.isLogin(owner)) return undefined;
  if (!mediasStatus.audio || audioFsm.current !== 'Idle') return undefined;
  const session = manager.getSipContext(context.SIPSessionId);
  if (!session || !['SIP_incoming', 'SIP_Connected', 'SIP_held'].includes(session.state)) return undefined;
  const isBridge = manager.root.systemManager.isNumberToCallIsABridgeNumber(session.sipRemotePartyNumber);
  return isBridge ? session : undefined;
}

function inviteByBridge({ id, manager }: CConversationContext, session: CLocalSIPConversationContext): void {
  const { participantManager } = manager.root;
  const { SIPSessionId: sipSessionId, sipRemotePartyNumber } = session;
  const bridge = participantManager.serializeParticipant(participantManager.party(sipRemotePartyNumber));
  const invitation = {
    callId: id,
    callerInfo: { ...bridge, isAnonymous: false },
    capabilities: serverlessRights(manager.isAnswerAudioAllowedInCaseOfMultilinesDevice(sipSessionId)),
    participants: [],
    sipSessionId,
  };
  manager.announce('onComMg_audioMediaInvitation', [invitation]);
}

function tellStatus(context: CConversationContext, userid: string, status: ParticipantStatus): void {
  const { id, manager } = context;
  const { participantManager } = manager.root;
  status.updated = false;
  // Whoever isn't known is only named: he would be looked for anew with each status.
  const participant =
    participantManager.getInfoParticipant(userid, 'userid') ?? participantManager.newParticipant(userid, { userid });
  const { isFavourite, basicPresence } = participant;
  takeAddress(status, participant);
  if (status.imLeg) status.imPresence = 'online';
  else if (!isFavourite || !basicPresence) status.imPresence = undefined;
  else status.imPresence = basicPresence.includes('offline') ? 'offline' : 'online';
  const json = participantManager.serializeParticipant(participant);
  const statusInformation = context.serializeParticipantStatus(userid);
  manager.announce('onComMg_participantStatus', [{ callId: id, participant: json, statusInformation }]);
  // A failure is told once.
  if (status.isAudioDroppedOnError) forgetFailure(status);
}

function forgetFailure(status: ParticipantStatus): void {
  status.isAudioDroppedOnError = false;
  status.audioDroppedWithErrorCode = '0';
}

// Following the legs

type LegFlag = 'imLeg' | 'audioLeg' | 'appshareLeg' | 'appshareViewerLeg';

/** The member of the status that a live leg sets, by the leg's type. */
const FLAGS: ReadonlyMap<string, LegFlag> = new Map([
  ['im', 'imLeg'],
  ['audio', 'audioLeg'],
  ['appshare', 'appshareLeg'],
  ['appshare_viewer', 'appshareViewerLeg'],
]);

export function updateStatuses(context: CConversationContext, call: CCall, legs: readonly CCallLeg[]): void {
  for (const leg of legs) takeLeg(context, call, leg);
  for (const [userid, status] of Object.entries(context.participantsStatus)) {
    if (status.updated) tellStatus(context, userid, status);
  }
}

function takeLeg(context: CConversationContext, call: CCall, leg: CCallLeg): void {
  const flag = FLAGS.get(leg.type);
  const userid = flag && ownerOf(context, leg);
  const status = context.participantsStatus[userid ?? ''];
  if (!flag || !userid || !status) return;
  if (leg.isDisconnected()) {
    // The leg's owner may have another leg: on another device, under his number, or since he came back after a break.
    const others = Object.values(call.legs).filter(({ type }) => type === leg.type);
    if (status[flag] && !others.some((other) => ownerOf(context, other) === userid)) endMedium(status, flag, leg);
    return;
  }
  if (flag === 'audioLeg') takeAudio(context, call, leg, userid, status);
  else if (flag === 'imLeg') takeMessages(context, leg, status);
  else change(status, { [flag]: true });
}

/** The key of the status that a leg is about. */
function ownerOf({ manager, participantsStatus }: CConversationContext, { userid = '' }: CCallLeg): string {
  const key = manager.getParticipantStatusId(userid);
  // Whoever was still being looked for when he came may have got another user id since.
  const before = userIdKey(userid);
  const status = participantsStatus[before];
  if (status && !participantsStatus[key]) {
    participantsStatus[key] = status;
    delete participantsStatus[before];
  }
  return key;
}

function takeMessages(context: CConversationContext, leg: CCallLeg, status: ParticipantStatus): void {
  const { creator, userid: imAddressUsed, avatar } = leg;
  if (!status.imLeg) change(status, { imLeg: true, creator, imAddressUsed });
  takeLeadership(status, leg);
  takePicture(context, leg, avatar, 'checkParticipantsStatusChange');
}

function takeAudio(
  context: CConversationContext,
  call: CCall,
  leg: CCallLeg,
  userid: string,
  status: ParticipantStatus,
): void {
  const { me } = context.manager;
  const hasJustAnswered = leg.isAnswered() && !status.isAudioAnswered;
  change(status, {
    audioLeg: true,
    onHold: leg.operationAllowed('wuz_retrieve'),
    audioMuted: leg.isMuted(),
    speaker: leg.isactive,
    isAudioAnswered: leg.isAnswered(),
  });
  const isCalledByUser = me.isLogin(leg.creator) && !me.is(userid) && !call.bix_conference;
  if (hasJustAnswered && isCalledByUser && !status.imLeg && call.getMyLeg('im')) bringIntoMessages(context);
  takeLeadership(status, leg);
  if (leg.statustype && !leg.hasFailed()) forgetFailure(status);
}

function takeLeadership(status: ParticipantStatus, { isleader: leader }: CCallLeg): void {
  if (typeof leader === 'boolean') change(status, { leader });
}

function endMedium(status: ParticipantStatus, flag: LegFlag, leg: CCallLeg): void {
  change(status, { [flag]: false });
  if (flag !== 'audioLeg') return;
  change(status, { audioMuted: false, sipMuted: false, speaker: false, isAudioAnswered: false });
  if (leg.hasFailed()) change(status, { isAudioDroppedOnError: true, audioDroppedWithErrorCode: leg.statuscode });
}

/** Notes that the host is to hear of a difference. */
function change(status: ParticipantStatus, now: Partial<ParticipantStatus>): void {
  for (const name of Object.keys(now) as (keyof ParticipantStatus)[]) {
    if (status[name] === now[name]) continue;
    Object.assign(status, { [name]: now[name], updated: true });
  }
}

/** Milliseconds until somebody who has answered can be written to. */
const ANSWERING = 1000;

/** The user has called somebody into a communication that has messages, too. */
function bringIntoMessages({ id, manager }: CConversationContext): void {
  manager.later(ANSWERING, 'f_addParticipantInAdhocConfWithAudioAndIM', () => bringIn(manager, id));
}
