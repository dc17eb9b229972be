/*
 * Takes the event that a softphone session is connected, or has changed since, and brings the
 * records and the host up to date. The session's record is updated first, because the later steps
 * read its video state and its link from there. Then the server call that the session carries is
 * sought. With a call, its media are told before the user's rights; without one, the session is
 * shown to the host as a call of its own. For a conference that a PYX user joins with video, a
 * delayed step moves the call's audio on if the server stays silent.
 */
import { logger } from '../../../infrastructure/logging';
import { CCOMMONError } from '../../errorsHandler';
import { pyxSoftphone } from '../../softphoneDevices';
import type { CCommunicationManager } from '..';
import { changeOwnStatus, tellOwnStatus } from '../audio/ownStatus';
import type { CConversationContext } from '../context';
import type { CLocalSIPConversationContext } from '../records';
import { showServerlessCall, strangerOf } from './serverlessCalls';
import {
  findCall,
  hasVideo,
  IN_CALL,
  isOver,
  leaveSession,
  linkedCall,
  partyOf,
  type SessionEvent,
  softphoneOf,
  updateRecord,
} from './sessionRecords';
import { endRequest, followRequest, isMuted, tellMutedSession } from './sessionVideo';
import { freeSession, hasSession, linkBothWays } from './sipLink';

/** Milliseconds for the server to tell of the user's leg in a conference that he has joined with video. */
const TELLING = 700;

/** The user speaks in a session, or something has changed in it since. */
export function sessionConnected(manager: CCommunicationManager, event: SessionEvent): void {
  const { sessionId, media_type } = event;
  // Read before updateRecord is handed the new state: undefined means a session without a record
  // so far, 'SIP_incoming' one whose toast must close, 'SIP_held' one that is retrieved.
  const before = manager.getSipContext(sessionId)?.state;
  if (before === 'SIP_incoming') manager.closeCallToastNotification('', sessionId);
  const record = updateRecord(manager, event, 'SIP_Connected');
  record.isOffered = false;
  if (media_type) record.videoActivated = hasVideo(manager, event);
  // A session that already has its call keeps it. The search runs only for one without a link.
  const call = linkedCall(manager, record) ?? linkToCall(manager, event, record, !before);
  if (!call) {
    showSession(manager, event, record);
    return;
  }
  call.joinConferenceRequested = false;
  // An excluded session leaves the call's media and rights as they are, though the wish to join
  // the conference is already settled.
  if (call.sipContextExcluded[sessionId]) {
    logger.info(manager.logCategory, `${call.id} doesn't count the session ${sessionId}`);
    return;
  }
  const isRetrieved = before === 'SIP_held';
  // An event without a media type changes nothing for the call beyond this point, and retrieving a
  // session can't revive a call that is over.
  if (!media_type || (isRetrieved && isOver(call))) return;
  tellMedia(call, event, record);
  tellRights(call, event, record);
  // Cleared only now, since tellMedia reads it to decide whether the softphone gets the video
  // handle again.
  call.session_changed = false;
  if (isRetrieved) manager.sendOnUpdateCommunication(call.id, 'Conversation');
}

function linkToCall(
  manager: CCommunicationManager,
  event: SessionEvent,
  record: CLocalSIPConversationContext,
  isNew: boolean,
): CConversationContext | undefined {
  const isFree = manager.me.isPyx && manager.root.isApplicationWithStackSip();
  // Runs before the search, so findCall meets the record as freeSession leaves it.
  if (isFree && !manager.isNomadic_sipModeCurrentlyUsed()) freeSession(record);
  const call = findCall(manager, event);
  if (!call) return undefined;
  // The call has come to the phone.
  const hasMoved = isNew && hasSession(call) && call.SIPSessionId !== record.SIPSessionId;
  // If the call is linked to "s1" and the unknown session "s2" connects, "s1" is left before the
  // link is overwritten. Afterwards the call would no longer know which session to leave.
  if (hasMoved && IN_CALL.includes(call.audioFsm.current)) leaveSession(call);
  linkBothWays(call, record);
  return call;
}

// With a server call

function tellMedia(call: CConversationContext, event: SessionEvent, record: CLocalSIPConversationContext): void {
  const { id: callId, manager, mediasStatus, session_changed } = call;
  const { SIPSessionId: sipSessionId, videoActivated } = record;
  manager.send_onComMg_sipCallIdLinkage(callId);
  Object.assign(mediasStatus, { audio: true, video: videoActivated });
  call.announceMedia('', { localSipUsed: true });
  // Comes before the announcement, so a missing video is reported ahead of the news that the
  // session is connected.
  if (record.videoRequestedByUI) settleVideoCall(call, record);
  manager.announce('onComMg_sipSessionConnected', [{ callId, mediasStatus: { ...mediasStatus }, sipSessionId }]);
  call.isShownTalking = true;
  if (!videoActivated) {
    followRequest(manager, call, event);
    return;
  }
  if (session_changed) softphoneOf(manager)?.sendVideoCallHandle(sipSessionId);
  if (event.modifiedLeg) {
    changeOwnStatus(call, 'videoMuted', isMuted(event.modifiedLeg, 'VIDEO', 'AUDIOVIDEO'));
    tellOwnStatus(call);
  }
  endRequest(manager, call);
  call.videoRequested = undefined;
}

/** The host has asked for a video call, and hears when it has become one without video. */
function settleVideoCall({ id: callId, manager }: CConversationContext, record: CLocalSIPConversationContext): void {
  // The request's id is taken out before the record forgets it, because the report still names it.
  // Clearing the flag makes the report come once, however many events follow.
  const { SIPSessionId: sipSessionId, requestId, videoActivated } = record;
  record.videoRequestedByUI = false;
  record.videoRequested = undefined;
  record.requestId = undefined;
  if (videoActivated) return;
  manager.report(CCOMMONError.getNewInstance(), {
    label: 'VIDEO_MEDIA_NOT_ESTABLISHED',
    comment: 'createVideoCall() has been initiated by UI but only AUDIO media has been established !',
    calledApi: 'createVideoCall()',
    callId,
    sipSessionId,
    requestId,
  });
}

/** What the softphone lets the user do. The server's own word comes with its updates. */
function tellRights(
  call: CConversationContext,
  { legCapabilities }: SessionEvent,
  record: CLocalSIPConversationContext,
): void {
  const { manager, localParticipantCapabilities: rights, conversation } = call;
  const { me, root } = manager;
  const joinsWithVideo = me.isPyx && call.joinConfWithVideoCapabilityForPyxUser;
  // A PYX user can add video only in a conference that he joins with it. Others need an audio leg
  // of their own in the call.
  const takesVideo = me.isPyx ? joinsWithVideo : !!conversation?.call.getMyLeg('audio');
  rights.force(takesVideo && !record.videoActivated, 'ableToAddVideo');
  // This right is only ever granted here. Without either condition it stays as it was, whereas the
  // right to add video is also withdrawn.
  if (legCapabilities?.sendDtmf || joinsWithVideo) rights.force(true, 'ableToSendDTMF');
  if (joinsWithVideo) {
    record.usedForCT_UserVideoFeatures = true;
    manager.later(TELLING, 'establishConference', () => establish(call));
    const { local } = me;
    const mainDevice = local.getDataOfThisDevice(local.mainDevice);
    if (mainDevice?.type === 'SOFTPHONE') root.participantManager.forceSendEventLocalParticipantChange();
  }
  call.announceCapabilities();
}

/** The server doesn't tell of the user's leg on a device that he has for video alone. */
function establish(call: CConversationContext): void {
  const { id, manager, audioFsm } = call;
  // In the meantime the call may have ended, or another context may stand under its id. Comparing
  // the objects covers both.
  if (manager.getConversationContext(id) !== call || audioFsm.current === 'Conversation') return;
  if (audioFsm.current === 'WaitMakeCallRinging') audioFsm.ev_makeCallRinging();
  // Read again, because the event above may just have moved the state on.
  const { current } = audioFsm;
  if (current === 'WaitOutgoingRing' || current === 'OutGoingRinging') audioFsm.ev_established();
  else logger.warn(manager.logCategory, `${id} can't be established while its audio is in ${current}`);
}

// Without one

function showSession(manager: CCommunicationManager, event: SessionEvent, record: CLocalSIPConversationContext): void {
  const { SIPSessionId: sipSessionId, videoActivated: hasVideo } = record;
  const { me, root, conversationContexts, sipContextsStorage } = manager;
  const isNomadic = manager.isNomadic_sipModeCurrentlyUsed();
  // In nomadic mode the session may belong to a call that the server tells of, so one call whose
  // audio isn't idle is enough to keep it from being shown by itself.
  if (isNomadic && Object.values(conversationContexts).some(({ audioFsm }) => audioFsm.current !== 'Idle')) return;
  if (record.switchOperation) {
    // A call is moving to the phone: the softphone tells of the session again, with that call. Where the softphone is a PYX
    // user's phone, the session's record stays, so that his call finds it.
    if (!me.isPyx || !pyxSoftphone(me.local)) delete sipContextsStorage[sipSessionId];
    return;
  }
  record.sipRemotePartyNumber ||= partyOf(manager, event);
  const { participantManager } = root;
  const { sipRemotePartyNumber: number } = record;
  const remoteParty = me.json
    ? participantManager.serializeParticipant(participantManager.party(number))
    : strangerOf(number, event.displayName);
  // The participants are handed over with the first event alone; a later one for the same session
  // brings an empty list.
  const newcomers = record.connectedEventsAlreadySent ? [] : [me.json, isNomadic ? undefined : remoteParty];
  record.connectedEventsAlreadySent = true;
  record.SipOnlyMode = true;
  freeSession(record);
  showServerlessCall(manager, { sipSessionId, hasVideo, newcomers, remoteParty });
  // Without video an open request is followed further. With video it is ended, and the mute states
  // are told only if endRequest answers false, the other side had asked and the event describes
  // the leg.
  if (!hasVideo) followRequest(manager, record, event);
  else if (!endRequest(manager, record) && record.videoRequested === 'askedFromDistant' && event.modifiedLeg) {
    const { modifiedLeg } = event;
    const videoMuted = isMuted(modifiedLeg, 'VIDEO', 'AUDIOVIDEO');
    tellMutedSession(manager, sipSessionId, { videoMuted, audioMuted: isMuted(modifiedLeg, 'AUDIO') });
  }
}
