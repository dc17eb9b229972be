import { isSameId } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { type CCall, type CCallLeg, codeOf, LegCode } from '../../../infrastructure/model/conversation';
import type { CConversationContext } from '../context';
import { isRoutedPastSoftphone, ringsOnMainDevice, settleDevice } from '../devices';
import { endsAudio, hasAudio } from '../legs';
import { takeRingingLine } from '../softphone/cellularCall';
import { softphoneOf, talkingState } from '../softphone/sessionRecords';
import { hasSession, hiddenSession, linkMissingSession, linkSession } from '../softphone/sipLink';
import { stopWatchdog } from './audioEnd';
import type { AudioState } from './audioMachine';
import { answerOnMainDevice, meetSession, tellCalling } from './serverCallsUser';

type Update = (context: CConversationContext, call: CCall, legs: readonly CCallLeg[]) => void;

/** Lets the user's audio follow an update of the call. It ends with his leg, whatever else is told. */
export function followAudio(context: CConversationContext, call: CCall, legs: readonly CCallLeg[]): void {
  const { id, manager, audioFsm } = context;
  if (call.id !== id) {
    logger.warn(manager.logCategory, "Don't receive an updateCall with the correct CallId !");
    return;
  }
  const update = UPDATES[audioFsm.current];
  // His audio goes on while he has another leg: that of the device on which he has answered, or to which he has moved.
  const current = call.getMyLeg('audio');
  const isTalking = !!current && codeOf(current) === LegCode.connected;
  const hasEnded = !isTalking && legs.some((leg) => endsAudio(context, leg));
  if (update && hasEnded && audioFsm.current !== 'Idle') audioFsm.ev_dropped();
  else update?.(context, call, legs);
}

/** What else an update of the call means, by the audio's state. The audio has left "SipRinging" before any update comes. */
const UPDATES: { readonly [S in AudioState]?: Update } = {
  Idle(context, call, legs) {
    const { manager, audioFsm } = context;
    const isCalled = context.isLocalUserTheCaller() === false;
    for (const leg of ownAudio(context, legs)) {
      const code = codeOf(leg);
      if (code === LegCode.connected) return audioFsm.ev_established();
      if (code !== LegCode.alerting) continue;
      if (manager.isGivenUp(context, leg)) {
        call.modifyLeg('drop', [leg.id]);
        return;
      }
      if (isCalled) {
        beCalled(context, leg);
        // After a break the server may tell no more of the call.
        ringWithoutCaller(context, call);
        return;
      }
      if (!leg.zuk_dynCapabilities) continue;
      audioFsm.ev_callInitiated();
      // The same update may bring the called party's leg: the user was sent on to that party, or has just signed in.
      context.generateEventForAudioFSM(call, legs);
      return;
    }
  },

  WaitMakeCallRinging(context, call, legs) {
    const { id, manager, audioFsm } = context;
    for (const leg of ownAudio(context, legs)) {
      const code = codeOf(leg);
      if (code !== LegCode.alerting && code !== LegCode.connected) continue;
      if (manager.endClosing(id)) {
        // The server then tells that the leg is dropped, which ends the audio: the watchdog needn't do it.
        stopWatchdog(context);
        call.modifyLeg('drop', [leg.id]);
        return;
      }
      audioFsm.ev_makeCallRinging();
      if (code === LegCode.connected) audioFsm.ev_established();
      return;
    }
  },

  WaitOutgoingRing(context, call, legs) {
    const { manager, audioFsm, audioFsmPreviousState } = context;
    const isAskedHere = audioFsmPreviousState === 'WaitMakeCallRinging';
    if (isAskedHere && answerOnMainDevice(context)) return;
    if (call['jeb.callData.state'] === 'RINGING_OUTGOING' && call.getMyLeg('audio')) return audioFsm.ev_outgoingRing();
    // Somebody outside may count as being called for as long as they talk.
    if (connectedLegs(context, legs).length) return audioFsm.ev_established();
    // In a conference the others are called by its bridge, as the user is: they don't ring for him.
    const called = call.bix_conference ? [] : othersWith(context, legs, LegCode.alerting, LegCode.inProgress);
    if (called.some(({ wuz_capabilities }) => wuz_capabilities)) return audioFsm.ev_outgoingRing();
    const sipSessionId = linkSession(context);
    if (!sipSessionId) return;
    const hidden = isAskedHere && call.bix_conference ? ringingBehind(context) : undefined;
    if (hidden) {
      softphoneOf(manager)?.AcceptCall(hidden);
      tellCalling(context);
    }
    meetSession(context, sipSessionId);
  },

  OutGoingRinging(context, _call, legs) {
    const { audioFsm, audioFsmPreviousState } = context;
    // A held call that is transferred is connected all the time.
    const isAnswered = ({ zuk_dynCapabilities, 'jeb.state': state }: CCallLeg) =>
      !!zuk_dynCapabilities && (audioFsmPreviousState !== 'OnHold' || state === 'ACTIVE');
    if (connectedLegs(context, legs).some(isAnswered)) audioFsm.ev_established();
  },

  IncomingRingInProgress(context, call, legs) {
    const { manager, audioFsm } = context;
    const { me, root } = manager;
    if (me.isPyx) {
      if (call.getMyLeg('audio')?.['jeb.state'] === 'RINGING_OUTGOING') {
        logger.warn(manager.logCategory, `The user isn't called in ${call.id} : he is the caller`);
        return audioFsm.ev_outgoingRing();
      }
      linkMissingSession(context);
    }
    const isCalled = context.isLocalUserTheCaller() === false;
    // The user may have answered before the caller's leg comes. In his own conference he counts as the caller: the call's state
    // tells that he has answered.
    const hasAnswered = isCalled || call['jeb.callData.state'] === 'ACTIVE';
    if (hasAnswered && connectedLegs(context, legs).length) return audioFsm.ev_offHook(call);
    if (!isCalled) return;
    const own = call.getMyLeg('audio');
    // His notice waits for the softphone's session, or where he answers on his desk phone for the caller's leg.
    const hasFoundSession = me.isPyx && root.isApplicationWithStackSip() && hasSession(context);
    const waitsForCaller =
      context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived ||
      (manager.isRCCActivated && isRoutedPastSoftphone(manager));
    context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = waitsForCaller;
    const isComplete = hasFoundSession || (waitsForCaller && hasAudio(call, own?.creator));
    if (own && isComplete) ring(context, own.creator);
    else ringWithoutCaller(context, call);
  },

  IncomingRing(context, call, legs) {
    const { id, manager, audioFsm } = context;
    // The user may have answered and been sent on meanwhile: then he waits for somebody else to answer.
    const hasAnswered = call['jeb.callData.state'] === 'ACTIVE' || call['jeb.cause'] === 'TRANSFERRED';
    if (context.isLocalUserTheCaller() !== false && !hasAnswered) return;
    for (const leg of ownAudio(context, legs)) {
      if (codeOf(leg) === LegCode.connected) return audioFsm.ev_offHook(call);
      // Where the computer takes the desk phone's calls, this call's notice may have gone with the session of the last call,
      // which ends just now. The notice comes back with the next session.
      if (!manager.isRCCActivated && !manager.isNomadic_sipModeCurrentlyUsed(id)) continue;
      // The softphone's own notice becomes that of the call.
      const isFound = manager.me.isPyx && !!linkMissingSession(context);
      if (isFound || manager.isRCCActivated) manager.openCallToastNotification(id, leg.creator, isFound);
    }
  },

  ServiceInitiated(context, _call, legs) {
    const { id, manager, audioFsm } = context;
    // Whoever is called may not ring, such as a voice mail.
    if (connectedLegs(context, legs).length) return audioFsm.ev_established();
    if (!context.isLocalUserTheCaller()) return;
    const [called] = othersWith(context, legs, LegCode.alerting, LegCode.connected);
    if (called) audioFsm.ev_originated(called.userid);
    else if (manager.isQUIBEL_ModeCurrentlyUsed(id) && linkMissingSession(context)) {
      manager.send_onComMg_sipCallIdLinkage(id);
    }
  },

  Conversation(context, call, legs) {
    for (const leg of connectedLegs(context, legs)) {
      followDevice(context, call, leg);
      if (leg['jeb.state'] === 'HELD') return context.audioFsm.ev_putOnHold();
    }
  },

  OnHold(context, call, legs) {
    const { audioFsm } = context;
    for (const leg of connectedLegs(context, legs)) {
      const state = leg['jeb.state'];
      if (state === 'ACTIVE') audioFsm.ev_retrieve();
      // The call was transferred, and rings at somebody else's.
      else if (state === 'RINGING_OUTGOING' && call['jeb.cause'] === 'TRANSFERRED') audioFsm.ev_outgoingRing();
    }
  },

  ActiveHold(context, call, legs) {
    const { manager, audioFsm } = context;
    logger.warn(manager.logCategory, `Nobody holds ${call.id} in this way`);
    if (connectedLegs(context, legs)[0]?.operationAllowed('wuz_retrieve') === false) audioFsm.ev_makeRetrieve();
  },
};

function ownAudio({ manager }: CConversationContext, legs: readonly CCallLeg[]): CCallLeg[] {
  return legs.filter((leg) => leg.type === 'audio' && manager.me.owns(leg));
}

/** The user's legs on which he talks. Older servers have one for each device of his. */
function connectedLegs(context: CConversationContext, legs: readonly CCallLeg[]): CCallLeg[] {
  return ownAudio(context, legs).filter((leg) => codeOf(leg) === LegCode.connected);
}

/** The others' audio legs that have one of these codes. */
function othersWith(
  { manager }: CConversationContext,
  legs: readonly CCallLeg[],
  ...codes: readonly number[]
): CCallLeg[] {
  return legs.filter((leg) => leg.type === 'audio' && !manager.me.owns(leg) && codes.includes(codeOf(leg)));
}

/** The softphone's own session that rings behind a made-up one, where the computer takes the calls of the user's desk phone. */
function ringingBehind(context: CConversationContext): string | undefined {
  const session = hiddenSession(context);
  return context.manager.getSipContext(session)?.state === 'SIP_incoming' ? session : undefined;
}

// The user is called

function beCalled(context: CConversationContext, { creator, zuk_dynCapabilities }: CCallLeg): void {
  const { id, manager, audioFsm } = context;
  const showRinging = (sipSessionId?: string) => {
    audioFsm.ev_sip_ringing(creator, sipSessionId);
    audioFsm.ev_incomingRing(creator);
  };
  const hasSipStack = context.isLocalSIPDeviceUsed();
  const sipSessionId = linkSession(context);
  if (zuk_dynCapabilities) {
    if (sipSessionId) showRinging(sipSessionId);
    else if (takeRingingLine(context)) showRinging();
    else audioFsm.ev_incomingRing(creator, hasSipStack);
    return;
  }
  // The server hasn't told yet what the user can do with the call. Where it rings on his main device already, the host is told.
  if (!hasSipStack && ringsOnMainDevice(context)) audioFsm.ev_incomingRing(creator, false);
  if (!sipSessionId) return;
  const record = manager.getSipContext(sipSessionId);
  if (record?.state !== 'SIP_incoming' && !ringingBehind(context)) return;
  if (record?.inviteSipClosedByQAD) record.inviteSipClosedByQAD = false;
  else manager.send_onComMg_sipCallIdLinkage(id);
  showRinging(sipSessionId);
}

/** His notice waits no longer. */
function ring(context: CConversationContext, callerId: string | undefined): void {
  context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = false;
  context.audioFsm.ev_sip_ringing(callerId);
}

/** The notice of a PYX user may wait for a caller who has transferred the call meanwhile. */
function ringWithoutCaller(context: CConversationContext, call: CCall): void {
  const { me, root } = context.manager;
  const own = call.getMyLeg('audio');
  const removed = call['jeb.removedParticipantId'];
  if (!me.isPyx || !own || !removed || !context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived) return;
  const hasLeft = isSameId(root.participantManager.party(removed)?.userid, own.creator);
  if (call['jeb.cause'] === 'TRANSFERRED' && hasLeft) ring(context, own.userid);
}

// He talks

/** He may have gone over to another device, or the call has come to him by another way. */
function followDevice(context: CConversationContext, call: CCall, { device_id }: CCallLeg): void {
  const { id, manager } = context;
  if (linkMissingSession(context)) {
    manager.send_onComMg_sipCallIdLinkage(id);
    context.announceMedia();
  }
  const tellAgain = () => {
    const { MDWCallState: shown } = context;
    // For whoever has hung up during a break the call stays over, though the server hears of it only now.
    manager.sendOnUpdateCommunication(id, shown === 'Hold' ? talkingState(context) : shown);
  };
  if ((context.connectedDevice ?? '') !== (device_id ?? '')) tellAgain();
  if (device_id && context.MDWCallState === 'Conversation') settleDevice(context, call);
  if (call['jeb.cause'] === 'PICKED_UP' && context.cause !== 'PICKED_UP') tellAgain();
}
