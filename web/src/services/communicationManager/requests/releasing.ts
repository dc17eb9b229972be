import { logger } from '../../../infrastructure/logging';
import type { CCallLeg } from '../../../infrastructure/model/conversation';
import { continued, operation } from '../../../infrastructure/operation';
import { isUnanswered, type ServiceError } from '../../../infrastructure/outcome';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { changeOwnStatus, ownStatus, tellOwnStatus } from '../audio/ownStatus';
import type { CConversationContext } from '../context';
import { isNamedByReference, releaseDevices } from '../devices';
import { closeUnusedMessages } from '../messages/unusedMessages';
import { endNewSession } from '../softphone/outgoingSessions';
import { softphoneOf } from '../softphone/sessionRecords';
import { dropSession, forgetTold, hasSession, livingSessions, ownSession } from '../softphone/sipLink';
import { tellLoss } from './commonSteps';
import { giveUp } from './placingByServer';

/** Milliseconds until messages that nobody has used are closed after the audio. */
const BEFORE_MESSAGES = 500;
/** A call that a nomadic user leaves may go on under another reference: milliseconds until it is left again. */
const AGAIN = [100, 250, 500];
/** Milliseconds for the server to tell of the end of a call that its exchange has ended, or doesn't know any more. */
const GRACE = 1800;

/**
 * The user has hung up, and the server can neither hear nor tell of it: the host is told at once, and the server at the next
 * connection.
 */
export function showEnd(context: CConversationContext): void {
  const { id, manager, mediasStatus, audioFsm } = context;
  context.hangUpUsingTamsa = 'HangUpMustBeDone';
  if (!canBeLeft(manager, manager.getMyWuzAudioCallRef(id))) endHiddenSession(context);
  Object.assign(mediasStatus, { audio: false, video: false });
  if (audioFsm.current === 'IncomingRing') manager.closeCallToastNotification(id);
  if (context.goesOnWithoutAudio) {
    context.announceMedia();
    manager.sendOnUpdateCommunication(id, 'Idle');
    // He may be called again before the server tells of the end, and isn't muted then.
    if (changeOwnStatus(context, 'sipMuted', false)) tellOwnStatus(context);
    return;
  }
  manager.sendOnCloseCommunicationEvent(id, 0);
  // Until the server has heard that the user hung up, it tells of a call that is over for the host.
  context.MDWCallState = 'Idle';
}

/** Whether the exchange can be asked to end a call. */
function canBeLeft({ root }: CCommunicationManager, callRef: string | undefined): callRef is string {
  return !!callRef && root.connectManager.zukConnectionState === 'loggedin';
}

/**
 * Ends the softphone's own session behind a made-up one, if this is the last call that it carries. Mostly the exchange does
 * that. Where the exchange can't hear that the user hangs up, his microphone would stay open.
 */
function endHiddenSession(context: CConversationContext): void {
  const { manager, pyxCorrelation } = context;
  // In any other mode each session of the softphone has a call of its own.
  const session = manager.isNomadic_sipModeCurrentlyUsed() && pyxCorrelation.realSIPSessionId;
  const others = Object.values(manager.conversationContexts).filter((other) => other !== context);
  if (session && !others.some((other) => ownSession(other) === session)) softphoneOf(manager)?.HangupCall(session);
}

/** Hanging up. */
export class Releasing extends ManagerPart<CCommunicationManager> {
  /**
   * Ends the user's part of a communication, named by the first of the ids that there is. True when its messages will be
   * closed too.
   */
  @operation({
    names: ['callId', 'sipSessionId', 'requestId', 'requestIdUsedDuringCallCreation'],
    called: true,
    answer: false,
    logged: true,
  })
  releaseCall(
    callId?: string,
    sipSessionId?: string,
    _requestId?: string,
    requestIdUsedDuringCallCreation?: string,
  ): boolean {
    const { manager } = this;
    if (callId) {
      const closesMessages = this.#release(callId, sipSessionId);
      manager.stayOut(callId);
      return closesMessages;
    }
    if (sipSessionId) {
      const { state } = manager.getSipContext(sipSessionId) ?? {};
      this.#hangUp(sipSessionId);
      if (state === 'SIP_dialingInProgress') endNewSession(manager, sipSessionId);
      else if (!state) manager.sendOnCloseCommunicationEvent(undefined, 0, undefined, sipSessionId);
    } else if (requestIdUsedDuringCallCreation) {
      const created = requestIdUsedDuringCallCreation;
      manager.sendOnCloseCommunicationEvent(undefined, 0, undefined, undefined, created);
      // The softphone or the exchange may just have begun the call, and the host not heard of that yet.
      const session = livingSessions(manager).find(({ createdBy }) => createdBy === created);
      const { placedCall } = manager;
      if (session) endNewSession(manager, session.SIPSessionId);
      else if (placedCall?.requestId === created) giveUp(manager, placedCall.callRef);
      else manager.markAsClosing(created);
    } else manager.refuse('GLOBAL_PARAMETER_ERROR', 'releaseCall() : neither a call nor a session is named !');
    return false;
  }

  #release(callId: string, sipSessionId: string | undefined): boolean {
    const { manager } = this;
    manager.abandonJoin(callId);
    const context = manager.getConversationContext(callId);
    if (!context && isNamedByReference(manager)) {
      this.#leave(callId);
      return false;
    }
    if (!context) {
      this.#hangUp(sipSessionId);
      manager.sendOnCloseCommunicationEvent(callId, 0);
      if (callId === manager.placedCall?.callRef) giveUp(manager, callId);
      return false;
    }
    const closesMessages = closeUnusedMessages(context, BEFORE_MESSAGES);
    const ended = hasSession(context) ? context.SIPSessionId : sipSessionId;
    if (hasSession(context)) {
      if (this.#leaveConference(context)) return false;
      this.#endSession(context);
    } else this.#endWithoutSession(context, sipSessionId);
    const lost = ended ? () => {} : this.#tellIfUnheard(callId);
    this.#leaveCall(context, lost);
    if (manager.root.connectManager.isQadConnected()) {
      this.#dropLeg(context, sipSessionId === ended ? undefined : sipSessionId, lost);
    } else if (context.audioFsm.current === 'WaitMakeCallRinging') {
      manager.giveUpCall(context);
      context.hangUpUsingTamsa = 'HangUpMustBeDone';
      if (!context.goesOnWithoutAudio) manager.sendOnCloseCommunicationEvent(callId, 0);
    } else lost();
    return closesMessages;
  }

  /** On another phone the call goes on when neither the exchange nor the session server hears that he hangs up. */
  #tellIfUnheard(callId: string): () => void {
    const { manager } = this;
    const leg = manager.myAudio(callId);
    const tell = tellLoss(manager, callId);
    let unasked = 2;
    return () => {
      if (--unasked === 0 && leg && manager.myAudio(callId) === leg) tell();
    };
  }

  #hangUp(sipSessionId: string | undefined): void {
    if (sipSessionId) softphoneOf(this.manager)?.HangupCall(sipSessionId);
  }

  // On the phone

  /** Whoever holds a conference of three together on his computer leaves the two others to each other. */
  #leaveConference(context: CConversationContext): boolean {
    const { id, manager, SIPSessionId, localParticipantCapabilities } = context;
    const held = context.sipSessionInHold_CaseOfPyxConfWithQUIBEL;
    const isHost = manager.isQUIBEL_ModeCurrentlyUsed(id) && localParticipantCapabilities.ableToDropAllParticipants;
    if (!isHost || !held || manager.getSipContext(held)?.state !== 'SIP_held') return false;
    softphoneOf(manager)?.transferConferenceCall(SIPSessionId as string, held);
    return true;
  }

  #endSession(context: CConversationContext): void {
    const { id, manager, SIPSessionId, audioFsm } = context;
    const isRinging = manager.getSipContext(SIPSessionId)?.state === 'SIP_incoming';
    // The server hasn't told of the call, and so its end won't take the notice away.
    if (isRinging && audioFsm.current === 'Idle') manager.closeCallToastNotification(id);
    // The softphone may tell of the session's end before `HangupCall` returns.
    dropSession(context);
    context.hangUpUsingTamsa = 'hangUpShouldBeDone';
    this.#hangUp(SIPSessionId);
    if (!this.#isRegistered()) manager.sendOnUpdateCommunication(id, context.MDWCallState);
    if (manager.root.connectManager.isQadConnected()) return;
    showEnd(context);
  }

  #endWithoutSession(context: CConversationContext, sipSessionId: string | undefined): void {
    const { id, manager, MDWCallState } = context;
    const isElsewhere = !context.SIPSessionId && manager.root.isApplicationWithStackSip();
    if (isElsewhere) manager.sendOnUpdateCommunication(id, MDWCallState);
    if (!sipSessionId) return;
    this.#hangUp(sipSessionId);
    if (!isElsewhere || MDWCallState !== 'Calling' || this.#isRegistered()) return;
    context.hangUpUsingTamsa = manager.root.connectManager.isQadConnected() ? 'hangUpShouldBeDone' : 'HangUpMustBeDone';
  }

  #isRegistered(): boolean {
    return softphoneOf(this.manager)?.getSIPRegistrationStatus() === 'connect';
  }

  // At the exchange

  /** False when the web services can't be asked. */
  #leave(callRef: string | undefined, answered?: (error?: ServiceError) => void): boolean {
    const { manager } = this;
    const isAsked = canBeLeft(manager, callRef);
    if (isAsked) manager.library.zukProtocol.dropMe(callRef, answered);
    else logger.warn(this.logCategory, `The web services can't be asked to end the call ${callRef}`);
    return isAsked;
  }

  #leaveCall(context: CConversationContext, lost: () => void): void {
    const { id: callId, manager } = context;
    const leg = manager.myAudio(callId);
    const callRef = leg?.wuz_call_ref;
    const align = continued(this, (error?: ServiceError) => {
      const { resultCode, comment } = error ?? {};
      if (error) logger.warn(this.logCategory, `The call ${callId} can't be left : ${resultCode} ${comment}`);
      // He may have called again meanwhile.
      if (error && isUnanswered(error) && manager.myAudio(callId) === leg) endHiddenSession(context);
      const isUnknown = resultCode === 'ERROR_SERVICE' && comment?.includes('Call Reference not found');
      if (!error || isUnknown) manager.later(GRACE, 'releaseCall', () => this.#align(callId, leg, callRef));
      else lost();
    });
    if (!this.#leave(callRef, align)) {
      lost();
      return;
    }
    const routing = manager.root.startedManager('routingManager');
    if (!routing) return;
    if (!manager.isNomadic_sipModeCurrentlyUsed() && !routing.isNomadicGsmRoutingModeSelected()) return;
    for (const delay of AGAIN) manager.later(delay, 'releaseCall', () => this.#leaveAgain(callRef));
  }

  #leaveAgain(callRef: string | undefined): void {
    const { manager } = this;
    this.#leave(callRef);
    const next = Object.values(manager.conversationContexts).find(({ previousCallId }) => previousCallId === callRef);
    if (next) this.#leave(manager.getMyWuzAudioCallRef(next.id));
  }

  /** Nobody will tell the call's end any more. The user may have called again meanwhile. */
  #align(callId: string, leg: CCallLeg | undefined, callRef: string | undefined): void {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    if (!context) return;
    if (context.audioFsm.current === 'Idle' && !ownStatus(context)?.audioLeg) return;
    if (manager.myAudio(callId) !== leg || leg?.wuz_call_ref !== callRef) return;
    if (context.mediasStatus.im) releaseDevices(context, 'all');
    manager.endOwnAudio(callId);
  }

  // At the session server

  /** Without a leg of the user's the call has hardly begun, or is over: a session that still stands for it ends too. */
  #dropLeg(context: CConversationContext, otherSessionId: string | undefined, lost: () => void): void {
    const { id, manager, conversation, mediasStatus, audioFsm } = context;
    const leg = conversation?.call.getMyLeg('audio');
    if (leg) {
      conversation?.call.modifyLeg('drop', [leg.id], undefined, lost);
      return;
    }
    this.#hangUp(otherSessionId);
    const isPlaced = !!conversation && audioFsm.current === 'WaitMakeCallRinging';
    if (conversation && !isPlaced) this.#endAudio(context);
    const goesOn = context.goesOnWithoutAudio || mediasStatus.presentation;
    if (!conversation || !goesOn) manager.sendOnCloseCommunicationEvent(id, 0);
    // His leg is still to come, and is dropped then. The host has heard of the end before.
    if (isPlaced) manager.markAsClosing(id);
  }

  #endAudio(context: CConversationContext): void {
    const { audioFsm, mediasStatus } = context;
    if (audioFsm.current !== 'Idle') {
      audioFsm.ev_dropped();
      return;
    }
    if (!mediasStatus.audio && !mediasStatus.video) return;
    Object.assign(mediasStatus, { audio: false, video: false });
    forgetTold(context);
    context.announceMedia('', { localSipUsed: false });
  }
}
