import { present } from '../../../infrastructure/data';
import { logger } from '../../../infrastructure/logging';
import { codeOf, LegCode } from '../../../infrastructure/model/conversation';
import { getNickname, isPhoneNumber, loginText } from '../../identity';
import type { ParticipantJson } from '../../participantManager';
import type { CCommunicationManager } from '..';
import { takeCallBack } from '../audio/serverCallsUser';
import type { CConversationContext } from '../context';
import type { CLocalSIPConversationContext } from '../records';
import { serverlessRights } from './serverlessCalls';
import {
  findCall,
  forgetFormerMove,
  IN_CALL,
  leaveSession,
  linkedCall,
  partyOf,
  type SessionEvent,
  softphoneOf,
  updateRecord,
  usesSecondStack,
} from './sessionRecords';
import { bindSession, carriedByPhone, hasSession, linkBothWays, relink } from './sipLink';

/** Milliseconds until the softphone can answer a session that it has just told of. */
const READY = 100;
/** Milliseconds for the server to tell for which call it calls the user. */
const TELLING = 3000;

/** The softphone is called: for a server call, or for one that the server doesn't know (yet). */
export function sessionRings(manager: CCommunicationManager, event: SessionEvent): void {
  if (event.switchOperation) forgetFormerMove(manager);
  const record = updateRecord(manager, event, 'SIP_incoming');
  // A further event of a session that rings may tell only what has changed.
  const { legCapabilities: { answer, drop, sendDtmf } = {}, isAnonymous } = event;
  Object.assign(record.sipCapabilities, present({ answer, drop, sendDtmf }));
  record.sipRemotePartyNumber = partyOf(manager, event) || record.sipRemotePartyNumber;
  if (typeof isAnonymous === 'boolean') record.callerIsUsingAnonymousMode = isAnonymous;
  const found = findCall(manager, event) ?? linkedCall(manager, record);
  const call = found && hasLeft(found, event) ? undefined : found;
  if (call) {
    if (IN_CALL.includes(call.audioFsm.current)) bindSession(record, call.id);
    else linkBothWays(call, record);
    if (!call.conversation) {
      logger.warn(manager.logCategory, `conversationContext opened without an active conversation : ${call.id} !`);
      return;
    }
  }
  if (call && call.audioFsm.current !== 'Idle') takeSession(call, record);
  else offerSession(manager, event, record, call);
}

/** The session belongs to a call that has begun at the server. */
function takeSession(call: CConversationContext, record: CLocalSIPConversationContext): void {
  const { id, manager, audioFsm, audioFsmPreviousState, mediasStatus, conversation } = call;
  const { SIPSessionId: sipSessionId, sipRemotePartyNumber: caller } = record;
  const isDiverted = call.divertToLocalDeviceIsRequested_PleaseAutoAnswerCall;
  call.divertToLocalDeviceIsRequested_PleaseAutoAnswerCall = false;
  // Where he has hung up during a break, and is called again, the host shows no notice any more.
  const isNoticeClosed = call.hasFallenSilent || call.hangUpUsingTamsa === 'HangUpMustBeDone';
  call.hasFallenSilent = false;
  switch (audioFsm.current) {
    case 'IncomingRing':
      if (isDiverted) answerSoon(manager, record);
      else manager.openCallToastNotification(id, caller, isNoticeClosed);
      return;
    case 'IncomingRingInProgress': {
      const leg = conversation?.call.getMyLeg('audio');
      if (leg) audioFsm.ev_sip_ringing(leg.creator);
      else {
        const text = `audioFsm is IncomingRingInProgress but there is no leg audio for local user, callId= ${id} !`;
        logger.warn(manager.logCategory, text);
      }
      break;
    }
    case 'ServiceInitiated':
      // Another device of his adds audio to messages.
      if (mediasStatus.im) manager.openCallToastNotification(id, caller);
      return;
    case 'OutGoingRinging':
      // He has added audio to messages, and the other phone rings already. Nothing else may open his microphone here.
      if (!call.addAudioRequested) return;
      takeCallBack(call, sipSessionId, 'softphone');
      break;
    case 'WaitMakeCallRinging':
    case 'WaitOutgoingRing':
      if (audioFsmPreviousState === 'ServiceInitiated') {
        manager.openCallToastNotification(id, call.firstCalled_userId);
        return;
      }
      takeCallBack(call, sipSessionId, 'softphone');
      break;
    case 'Conversation':
    case 'OnHold':
    case 'ActiveHold':
      moveCall(call, record);
      break;
    default:
      return;
  }
  if (manager.root.traits.unitTest) manager.unitTestFinished = true;
}

/**
 * Whether the user has left a call in which he still talks as far as the server has told. Then the session calls him into it
 * again, and doesn't move the call to the phone. He has left if his session has ended, or if a break may have hidden what he
 * did on another device. A move that he has asked for is marked.
 */
function hasLeft(call: CConversationContext, { switchOperation }: SessionEvent): boolean {
  const { id, manager, audioFsm, tag } = call;
  if (!IN_CALL.includes(audioFsm.current) || hasSession(call) || switchOperation) return false;
  const leg = manager.myAudio(id);
  const hasTalkedHere = leg?.device_id === softphoneOf(manager)?.localDeviceNumber;
  return tag === 'disconnected' || (!!leg && hasTalkedHere && codeOf(leg) === LegCode.connected);
}

/** The user's call comes to the phone, or somebody is added to it. */
function moveCall(call: CConversationContext, record: CLocalSIPConversationContext): void {
  if (call.SIPSessionId === record.SIPSessionId) return;
  if (hasSession(call)) leaveSession(call);
  answerSoon(call.manager, record);
  relink(call, record.SIPSessionId);
}

function answerSoon(manager: CCommunicationManager, { SIPSessionId, videoActivated }: CLocalSIPConversationContext) {
  const takesVideo = !!manager.root.traits.videoCalls && !usesSecondStack(manager);
  manager.later(READY, 'acceptSession', () => {
    if (!manager.getSipContext(SIPSessionId)) return;
    softphoneOf(manager)?.[videoActivated && takesVideo ? 'AcceptVideoCall' : 'AcceptCall'](SIPSessionId);
  });
}

// Without a server call that rings

function offerSession(
  manager: CCommunicationManager,
  event: SessionEvent,
  record: CLocalSIPConversationContext,
  call: CConversationContext | undefined,
): void {
  const { sessionId: sipSessionId, switchOperation, autoAnswer } = event;
  if (switchOperation && hasCallToMove(manager)) {
    record.switchOperation = true;
    softphoneOf(manager)?.AcceptCall(sipSessionId);
    return;
  }
  if (autoAnswer || record.pyx_correlation.doNotOpenToastInSipOnly) return;
  const { me, root } = manager;
  // The user's own number calls: that is the server, for a call that he has asked for, and it soon tells which. A PYX user gets
  // other people's calls so, too.
  const isOwnNumber = !!me.phoneNumber && me.phoneNumber === record.sipRemotePartyNumber;
  const isCallBack = isOwnNumber && (!me.isPyx || awaitsCall(manager));
  if (!isCallBack || !root.connectManager.isQadConnected()) {
    openNotice(manager, event, record, call);
    return;
  }
  // If the server tells of no call by then, another phone of his calls.
  manager.later(TELLING, 'openNotice', () => {
    const isRinging = manager.getSipContext(sipSessionId) === record && record.state === 'SIP_incoming';
    if (isRinging && record.QadSessionId === -1 && !record.isOffered) openNotice(manager, event, record);
  });
}

/** The server is to call the user on the softphone, and hasn't told yet that it does. */
function awaitsCall({ conversationContexts }: CCommunicationManager): boolean {
  return Object.values(conversationContexts).some(
    (context) => context.audioFsm.current === 'WaitMakeCallRinging' && carriedByPhone(context),
  );
}

function openNotice(
  manager: CCommunicationManager,
  event: SessionEvent,
  record: CLocalSIPConversationContext,
  call?: CConversationContext,
): void {
  const { SIPSessionId: sipSessionId, videoActivated } = record;
  const isNomadic = manager.isNomadic_sipModeCurrentlyUsed();
  if (call) manager.send_onComMg_sipCallIdLinkage(call.id);
  else if (isNomadic) record.physicalSessionHiddenToUI = false;
  record.isOffered = !call;
  const invitation = {
    callId: call?.id ?? '',
    callerInfo: { ...callerOf(manager, event, record), isAnonymous: record.callerIsUsingAnonymousMode },
    capabilities: serverlessRights(manager.isAnswerAudioAllowedInCaseOfMultilinesDevice(sipSessionId)),
    participants: [],
    sipSessionId,
    initialCalled: managerCalled(manager, event, record),
  };
  if (videoActivated) manager.announce('onComMg_videoMediaInvitation', [invitation]);
  else {
    const callerInfo = isNomadic ? undefined : invitation.callerInfo;
    manager.announce('onComMg_audioMediaInvitation', [{ ...invitation, callerInfo }]);
  }
}

/** The mark of a move comes from the network: without a call to move it would open the user's microphone to anybody. */
function hasCallToMove({ conversationContexts }: CCommunicationManager): boolean {
  return Object.values(conversationContexts).some(({ audioFsm }) => IN_CALL.includes(audioFsm.current));
}

/** The name that the caller gives himself shows in the notice, and nowhere else once he has another one. */
function callerOf(
  { root }: CCommunicationManager,
  { displayName }: SessionEvent,
  { sipRemotePartyNumber, callerIsUsingAnonymousMode: isHidden }: CLocalSIPConversationContext,
): ParticipantJson {
  const { participantManager } = root;
  const caller = participantManager.party(sipRemotePartyNumber);
  if (caller?.type === 'PENDING') {
    const { nickname, userid, phoneNumber, login } = caller;
    if (displayName) caller.nickname = displayName;
    if (!userid && !phoneNumber && login) caller.userid = login;
    const isChanged = caller.nickname !== nickname || caller.userid !== userid;
    if (isChanged) participantManager.updateParticipantUsingDataFromCommunicationMgr(caller);
  } else if (caller && !isHidden && displayName && !isPhoneNumber(displayName)) {
    const news = { userid: caller.userid, nickname: displayName };
    // The address book may name the caller.
    const isNew = isNameless(participantManager.serializeParticipant(caller, true, true));
    if (isNew) participantManager.updateParticipant(news, 'userid', 'QOR_MDW_ComMgr_callerOf');
  }
  const isBridge = participantManager.updateConferenceBridgeParticipant(caller);
  const json = participantManager.serializeParticipant(caller);
  return displayName && !isBridge ? { ...json, nickname: displayName } : { ...json };
}

/** A stranger of whom nothing but his number is known. */
function isNameless(party: ParticipantJson = {}): boolean {
  const name = getNickname(party);
  return !party.isFavourite && STRANGERS.includes(party.type ?? '') && (!name || isPhoneNumber(name));
}

const STRANGERS = ['UNKNOWN', 'EXTERNAL', 'EXTERNAL_PUBLIC'];

/** Whose call an assistant gets. The record keeps it for the server call's notice. */
function managerCalled(
  { root, me }: CCommunicationManager,
  { managerCalledLogin }: SessionEvent,
  record: CLocalSIPConversationContext,
): ParticipantJson | undefined {
  if (!managerCalledLogin || managerCalledLogin === me.local.participant?.login) return undefined;
  const called = root.participantManager.party(loginText(managerCalledLogin));
  if (!called) return undefined;
  record.initialCalled = called.phoneNumber;
  record.sip_managerAssistantCase = true;
  return root.participantManager.serializeParticipant(called);
}
