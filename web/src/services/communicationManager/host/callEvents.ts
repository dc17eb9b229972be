import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CParticipant, ParticipantJson } from '../../participantManager';
import type { CCommunicationManager } from '..';
import { leaveComputer, showOneSession } from '../audio/computerSessions';
import { replaceHiddenLeg } from '../audio/hiddenLeg';
import { ownStatus } from '../audio/ownStatus';
import type { CConversationContext } from '../context';
import { deviceFor, settleDevice } from '../devices';
import { type CallState, eventLine } from '../events';
import { forgetParties } from '../parties';
import { takeConnectedLine } from '../softphone/cellularCall';
import { matchMicrophone } from '../softphone/microphone';
import {
  bindSession,
  carriedByPhone,
  dropSession,
  hasSession,
  isHungUp,
  markTold,
  SIP_NOT_YET_DEFINED,
} from '../softphone/sipLink';

/** Telling the host how a communication's call stands. */
export class CallEvents extends ManagerPart<CCommunicationManager> {
  /** The user's audio has begun. The participant is the other party, or the user where there is none. */
  @operation('participant', 'callId', 'callState')
  send_onComMg_callMediaOpened(
    participant: CParticipant | undefined,
    callId: string,
    callState: Exclude<CallState, 'Idle'>,
  ): void {
    const { manager } = this;
    this.send_onComMg_sipCallIdLinkage(callId);
    const context = manager.needConversationContext(callId);
    takeConnectedLine(context, true);
    const { mediasStatus, gsmId } = context;
    context.callMediaAlreadyOpened = true;
    mediasStatus.audio = true;
    const record = manager.getSipContext(context.SIPSessionId);
    if (record?.videoActivated) mediasStatus.video = true;
    if (record?.sip_managerAssistantCase) context.managerAssistantCase = true;
    const remotePartyInfo = manager.root.participantManager.serializeParticipant(participant);
    const wasCarriedByPhone = carriedByPhone(context);
    const media = takeState(context, callState, settleDeviceInUse(context, callState));
    const sipSessionId = wasCarriedByPhone && !carriedByPhone(context) ? '-1' : context.SIPSessionId;
    manager.announce('onComMg_callMediaOpened', [{ callId, remotePartyInfo, sipSessionId, gsmId, ...media }]);
    context.announceMedia('_I');
    if (callState === 'Conversation' && mediasStatus.presentation && !mediasStatus.im) replaceHiddenLeg(context);
  }

  /**
   * Tells the host which session of the softphone carries the call, once for each. The session is the call's own from then on:
   * the audio counts as open, and the microphone is closed or open as the user wants it.
   */
  @operation('callId')
  send_onComMg_sipCallIdLinkage(callId: string): void {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    if (!context || !hasSession(context)) return;
    context.hangUpUsingTamsa = 'none';
    if (context.sipCallIdLinkageAlreadySent) return;
    markTold(context);
    showOneSession(context);
    this.#announceLink(context);
    const record = manager.getSipContext(context.SIPSessionId);
    if (record) {
      record.SipOnlyMode = false;
      record.isOffered = false;
      bindSession(record, callId);
    }
    context.mediasStatus.audio = true;
    const { wuz_call_ref: reference, wuz_callid: callUUID } = context.conversation?.call.getMyLeg('audio') ?? {};
    if (reference && callUUID) manager.callUUIDMap[reference] ??= callUUID;
    matchMicrophone(context);
  }

  @operation('sipSessionId')
  send_onComMg_closeSipSession(sipSessionId: string): void {
    this.manager.announce('onComMg_closeSipSession', [{ sipSessionId }]);
  }

  /**
   * The communication has ended for the user. The number is that of the members whom he leaves behind. When its session of
   * the softphone carries another call on, the host hears of that one instead.
   */
  @operation('sessionId', 'nbParticipantsLess', 'gsmId', 'sipSessionId', 'requestIdUsedDuringCallCreation')
  sendOnCloseCommunicationEvent(
    sessionId: string | undefined,
    nbParticipantsLess: number,
    gsmId?: number,
    sipSessionId?: string,
    requestIdUsedDuringCallCreation?: string,
  ): void {
    const { manager } = this;
    const context = manager.getConversationContext(sessionId);
    const line = { gsmId: gsmId || context?.gsmId, sipSessionId: sipSessionId || context?.SIPSessionId };
    if (this.#goesOn(sessionId, line.sipSessionId)) return;
    if (manager.endClosing(sessionId)) {
      const text = `IM session is fully close now, even on Server side =>delete the postConversationContext for callId=`;
      logger.debug(this.logCategory, `CommunicationMgr::sendOnCloseCommunicationEvent() : ${text}${sessionId}`);
      return;
    }
    const info = { callId: sessionId, nbParticipantsLess, ...line, requestIdUsedDuringCallCreation };
    manager.announce('onComMg_closeCommunication', [info]);
    if (!context) return;
    context.event_onComMg_newCommunication_AlreadySent = false;
    forgetParties(context);
  }

  @operation('callId', 'callState')
  sendOnUpdateCommunication(callId: string, callState: CallState): void {
    const { manager } = this;
    this.send_onComMg_sipCallIdLinkage(callId);
    const context = manager.needConversationContext(callId);
    // The user has hung up while the server couldn't hear of it: what it still tells of the call is over for the host.
    if (callState !== 'Idle' && isHungUp(context)) return;
    takeConnectedLine(context);
    if (!context.callMediaAlreadyOpened) {
      const text =
        "onComMg_updateCallMediaState event is sent while event 'onComMg_callMediaOpened' is not yet sent !!!!!!";
      logger.warn(this.logCategory, text);
    }
    const deviceUsed = settleDeviceInUse(context, callState);
    if (callState === 'Conversation') {
      const softphone = manager.root.startedManager('localSipManager')?.localDeviceNumber;
      // He has answered on another device than this phone.
      if (context.SIPSessionId === SIP_NOT_YET_DEFINED && deviceUsed !== softphone) dropSession(context);
      const own = ownStatus(context);
      if (own && !carriedByPhone(context)) own.videoMuted = false;
    }
    const info = { callId, ...takeState(context, callState, deviceUsed) };
    const line = () => eventLine('onComMg_updateCallMediaState event', info);
    manager.announce('onComMg_updateCallMediaState', [info], line);
  }

  /** Whether a connected session goes on with another call than the one that ends. The host is then told of that other call. */
  #goesOn(endedId: string | undefined, sipSessionId: string | undefined): boolean {
    const { manager } = this;
    if (manager.getSipContext(sipSessionId)?.state !== 'SIP_Connected') return false;
    for (const [id, other] of Object.entries(manager.conversationContexts)) {
      if (id === endedId) continue;
      const isLinked = hasSession(other);
      const session = isLinked ? other.SIPSessionId : manager.associateConvContextWithSipContext(id);
      if (session !== sipSessionId) continue;
      if (isLinked) this.#announceLink(other);
      else this.send_onComMg_sipCallIdLinkage(id);
      other.announceMedia(isLinked ? '_P' : '_O');
      this.sendOnUpdateCommunication(id, other.MDWCallState);
      return true;
    }
    return false;
  }

  #announceLink({ id, SIPSessionId = '' }: CConversationContext): void {
    this.manager.announce('onComMg_sipCallIdLinkage', [{ callId: id, sipSessionId: SIPSessionId }]);
  }
}

/** Notes the device that the user is on now, and gives it. */
function settleDeviceInUse(context: CConversationContext, callState: CallState): string | undefined {
  const isTalking = callState === 'Conversation';
  const leg = isTalking || callState === 'Hold' ? settleDevice(context, context.conversation?.call) : undefined;
  if (!leg) return deviceFor(context, callState);
  if (isTalking) leaveComputer(context, leg.device_id);
  return leg.device_id;
}

/** Notes what the host is about to hear of the user's audio, and gives it. */
function takeState(context: CConversationContext, callState: CallState, deviceUsed: string | undefined) {
  context.MDWCallState = callState;
  context.isShownTalking = false;
  context.connectedDevice = deviceUsed;
  const [localSipUsed, localGSMUsed] = [carriedByPhone(context), !!context.gsmId];
  return { callState, deviceUsed, localSipUsed, localGSMUsed, ...noteOrigin(context) };
}

/** Notes who was called first, where the user has picked the call up or somebody's calls are forwarded to him, and tells it. */
function noteOrigin(context: CConversationContext): { cause?: string; initialCalled?: ParticipantJson } {
  const { conversation, manager } = context;
  const { 'jeb.cause': cause, 'jeb.callData.initialCalled': phoneNumber } = conversation?.call ?? {};
  const hasMoved = cause === 'PICKED_UP' || cause === 'FORWARDED';
  if (!hasMoved || !phoneNumber || phoneNumber === manager.me.phoneNumber) return {};
  const { participantManager } = manager.root;
  const participant = participantManager.getParticipant({ phoneNumber });
  if (!participant) return {};
  context.cause = cause;
  context.initialCalled = phoneNumber;
  return { cause, initialCalled: participantManager.serializeParticipant(participant) };
}
