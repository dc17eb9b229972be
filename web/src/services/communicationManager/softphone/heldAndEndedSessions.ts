import { logger } from '../../../infrastructure/logging';
import { pyxSoftphone } from '../../softphoneDevices';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import type { CLocalSIPConversationContext } from '../records';
import { tellFailedCall } from './dialingFailures';
import { isOver, linkedCall, type SessionEvent, talkingState } from './sessionRecords';
import { forgetTold, relink, unlink } from './sipLink';

const NO_MEDIA = { audio: false, video: false };

/** The softphone has put the other party of a session on hold. */
export function sessionHeld(manager: CCommunicationManager, { sessionId }: SessionEvent): void {
  const record = manager.getSipContext(sessionId);
  if (record?.state !== 'SIP_Connected') return;
  record.state = 'SIP_held';
  const call = linkedCall(manager, record);
  if (call && isOver(call)) return;
  if (call) manager.sendOnUpdateCommunication(call.id, 'Hold');
  else {
    const text = `SIP_Held event in SIP Only mode for sipSessionId=${sessionId} : Today, this case is not supported by MDW !`;
    logger.warn(manager.logCategory, text);
  }
}

/** A session has ended, or could not begin. */
export function sessionEnded(manager: CCommunicationManager, event: SessionEvent): void {
  const { sessionId, reason } = event;
  const record = manager.getSipContext(sessionId);
  const isReplaced = reason === 'CallToReplace';
  // The record goes first: no step below can link the session to a call again, or keep it by failing.
  if (!isReplaced) delete manager.sipContextsStorage[sessionId];
  tellFailedCall(manager, event);
  if (!record) {
    logger.warn(manager.logCategory, `SIP disconnected event is received for an unknown Sip Session=${sessionId}`);
    return;
  }
  if (isReplaced) {
    endReplaced(manager, record);
    return;
  }
  const call = linkedCall(manager, record);
  // The host shows the session's own notice still, and not that of the call.
  if (call && record.isOffered) manager.closeCallToastNotification('', sessionId);
  if (!call) {
    endSession(manager, sessionId);
    return;
  }
  if (call.SIPSessionId === sessionId) endLink(call, record);
  else tellOtherSession(call);
  if (call.SIPSessionId) return;
  if (call.audioFsm.current === 'IncomingRing') call.hasFallenSilent = true;
  leaveMainDevice(call);
}

/**
 * A PYX user's calls are found by the state of his main device. Where that is the softphone, what comes there next is another
 * call, though the server may not be able to tell yet that this one is over.
 */
function leaveMainDevice({ manager, mapOfDevicesStates }: CConversationContext): void {
  const { isPyx, local } = manager.me;
  const softphone = isPyx ? pyxSoftphone(local) : undefined;
  if (softphone) mapOfDevicesStates[softphone.id] = 'RELEASING';
}

/** Another session takes this one's place. If the host shows this one as a communication of its own, that is over. */
export function endReplaced(
  manager: CCommunicationManager,
  { SIPSessionId, SipOnlyMode, QadSessionId, connectedEventsAlreadySent }: CLocalSIPConversationContext,
): void {
  if (!SipOnlyMode || QadSessionId !== -1 || !connectedEventsAlreadySent) return;
  manager.sendOnCloseCommunicationEvent(undefined, 0, undefined, SIPSessionId);
  delete manager.sipContextsStorage[SIPSessionId];
}

function endLink(call: CConversationContext, { SIPSessionId, state }: CLocalSIPConversationContext): void {
  const { id, manager, audioFsm, mediasStatus, conversation } = call;
  unlink(call);
  returnToHeldSession(call);
  if (audioFsm.current === 'IncomingRing') {
    manager.closeCallToastNotification(id);
    call.announceMedia('', { localSipUsed: false });
  }
  const hasLeg = () => !!conversation?.call.getMyLeg('audio');
  if (audioFsm.current === 'Conversation' && conversation) {
    if (!hasLeg()) audioFsm.ev_dropped();
    else {
      manager.sendOnUpdateCommunication(id, talkingState(call));
      call.checkDynamicCapabilitiesChange(conversation.call, conversation.call.legs);
    }
  }
  // The audio may just have ended above.
  if (audioFsm.current !== 'Idle') return;
  if (conversation && !hasLeg() && (mediasStatus.audio || mediasStatus.video)) {
    forgetTold(call);
    tellNoMedia(call);
  }
  if (state === 'SIP_incoming') manager.closeCallToastNotification(id, SIPSessionId);
}

/** A computer's softphone that holds a conference of three together has a second session for it, which goes on. */
function returnToHeldSession(call: CConversationContext): void {
  const { id, manager, sipSessionInHold_CaseOfPyxConfWithQUIBEL: held } = call;
  if (!held || !manager.isQUIBEL_ModeCurrentlyUsed(id)) return;
  if (manager.getSipContext(held)?.state !== 'SIP_Connected') return;
  relink(call, held);
  call.sipSessionInHold_CaseOfPyxConfWithQUIBEL = undefined;
}

/** The call has gone on in another session, or on another device. */
function tellOtherSession(call: CConversationContext): void {
  const { id, manager, audioFsm, mediasStatus, MDWCallState } = call;
  if (!mediasStatus.audio && !mediasStatus.video) return;
  if (audioFsm.current === 'Idle') {
    tellNoMedia(call);
  } else if (!call.SIPSessionId) manager.sendOnUpdateCommunication(id, MDWCallState);
}

/** The softphone has told that he talks when the server had ended the call already: he answered as the other party hung up. */
function tellNoMedia(call: CConversationContext): void {
  Object.assign(call.mediasStatus, NO_MEDIA);
  call.announceMedia('', { localSipUsed: false });
  if (call.isShownTalking) call.manager.sendOnUpdateCommunication(call.id, 'Idle');
}

/** The session has ended, and no server call uses it. */
function endSession(manager: CCommunicationManager, sessionId: string): void {
  manager.closeCallToastNotification('', sessionId);
  manager.send_onComMg_closeSipSession(sessionId);
  manager.sendOnCloseCommunicationEvent(undefined, 0, undefined, sessionId);
  if (!manager.isNomadic_sipModeCurrentlyUsed()) return;
  // The desk phone's calls, which had this session behind a made-up one, lose it.
  for (const call of Object.values(manager.conversationContexts)) {
    if (call.pyxCorrelation.realSIPSessionId !== sessionId) continue;
    call.pyxCorrelation.realSIPSessionId = undefined;
    unlink(call);
    if (call.audioFsm.current === 'IncomingRing') manager.closeCallToastNotification(call.id);
    call.announceMedia('', { localSipUsed: false });
  }
}
