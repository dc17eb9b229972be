import type { CCommunicationManager } from '..';
import type { AudioState } from '../audio/audioMachine';
import type { CallState } from '../events';
import type { CLocalSIPConversationContext } from '../records';
import { endReplaced } from './heldAndEndedSessions';
import {
  findCall,
  hasVideo,
  linkedCall,
  openRecord,
  partyOf,
  type SessionEvent,
  softphoneOf,
  updateRecord,
} from './sessionRecords';
import { linkBothWays, unlink } from './sipLink';

/** The softphone can't end a call that it has hardly begun: milliseconds until it is told to, and told again. */
const HANGING_UP = [150, 400];

export function endNewSession(manager: CCommunicationManager, sipSessionId: string): void {
  const hangUp = () => softphoneOf(manager)?.HangupCall(sipSessionId);
  for (const delay of HANGING_UP) manager.later(delay, 'releaseCallInProgress', hangUp);
}

/** The softphone dials. */
export function sessionDials(manager: CCommunicationManager, event: SessionEvent): void {
  const { sessionId: sipSessionId, requestId, oldSessionId } = event;
  // The user has hung up before the softphone began.
  if (manager.endClosing(requestId)) {
    endNewSession(manager, sipSessionId);
    return;
  }
  const former = manager.getSipContext(oldSessionId);
  const record = openRecord(manager, event, 'SIP_dialingInProgress');
  record.isDialled = true;
  record.createdBy = requestId;
  record.sipRemotePartyNumber = partyOf(manager, event);
  if (former) prepareReplacement(manager, event, former);
  if (requestId === '' || oldSessionId) return;
  const { sipRemotePartyNumber: calleeNumber } = record;
  manager.announce('onComMg_sipDialingInProgress', [{ requestId, sipSessionId, calleeNumber }]);
  if (!requestId || !manager.getPreConversationContext(requestId)) return;
  record.videoRequestedByUI = true;
  record.requestId = requestId;
  delete manager.preConversationContexts[requestId];
}

/** The session is to take another one's place. Video that has been asked for there comes here. */
function prepareReplacement(
  manager: CCommunicationManager,
  event: SessionEvent,
  former: CLocalSIPConversationContext,
): void {
  former.beeingReplacedSoonByAnotherSipSession = true;
  const linked = linkedCall(manager, former);
  if (linked?.SIPSessionId === former.SIPSessionId && manager.isQUIBEL_ModeCurrentlyUsed()) {
    unlink(linked);
  }
  const call = findCall(manager, event, { callUUID: former.UniqueCallUUId });
  if (call?.videoRequested === 'inprogress') call.videoRequested = event.sessionId;
}

/** The session has taken another one's place. */
export function sessionReplaced(manager: CCommunicationManager, event: SessionEvent): void {
  const { oldSessionId = '' } = event;
  const former = manager.getSipContext(oldSessionId);
  delete manager.sipContextsStorage[oldSessionId];
  const record = openRecord(manager, event, 'SIP_Connected');
  record.videoActivated = hasVideo(manager, event);
  const call = former && linkedCall(manager, former);
  if (!call) {
    // The softphone may tell of the former session's end only later, when its record is gone.
    if (former) endReplaced(manager, former);
    return;
  }
  linkBothWays(call, record);
  call.session_changed = true;
  manager.send_onComMg_sipCallIdLinkage(call.id);
  if (former.state === 'SIP_held') manager.sendOnUpdateCommunication(call.id, 'Conversation');
}

/** What the host is told of a call whose audio was open before the other party's phone rang. */
const SHOWN: Partial<Record<AudioState, CallState>> = {
  Conversation: 'Conversation',
  OnHold: 'Hold',
  ActiveHold: 'Hold',
  ServiceInitiated: 'Calling',
  WaitOutgoingRing: 'Calling',
  OutGoingRinging: 'Calling',
};

/** The other party's phone rings. */
export function sessionRingsThere(manager: CCommunicationManager, event: SessionEvent): void {
  const record = updateRecord(manager, event, 'SIP_ringing');
  const call = findCall(manager, event);
  if (!call) return;
  linkBothWays(call, record);
  manager.send_onComMg_sipCallIdLinkage(call.id);
  if (record.videoActivated) Object.assign(call.mediasStatus, { audio: true, video: true });
  const state = SHOWN[call.audioFsm.current];
  if (call.callMediaAlreadyOpened && state) manager.sendOnUpdateCommunication(call.id, state);
}
