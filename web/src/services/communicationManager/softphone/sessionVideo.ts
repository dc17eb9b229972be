import { CCOMMONError } from '../../errorsHandler';
import type { CCommunicationManager } from '..';
import { changeOwnStatus, tellOwnStatus } from '../audio/ownStatus';
import type { CConversationContext } from '../context';
import type { CLocalSIPConversationContext } from '../records';
import { linkedCall, type SessionEvent, softphoneOf } from './sessionRecords';

/*
 * Video in the softphone's sessions. The user or the other party asks for it, and the request stands in the call's
 * `videoRequested`, or in the session's where the server knows no call. A conference bridge takes away the video leg that
 * the user adds, and then offers its own: it has refused when it takes another one away.
 */

/** Milliseconds until a session that has just changed can change again. */
const UNMUTING = 700;
const ADDING = 800;

type VideoRequest = CConversationContext | CLocalSIPConversationContext;
type Legs = readonly { readonly media: string; readonly muted?: string }[];

export function isMuted(legs: Legs, ...media: string[]): boolean {
  return legs.some((leg) => leg.muted && media.includes(leg.media));
}

/** The user has muted something in a session, or lets it be seen and heard again. */
export function sessionMuted(manager: CCommunicationManager, { sessionId, legs }: SessionEvent): void {
  if (!sessionId) return;
  const record = manager.getSipContext(sessionId);
  const call = record && linkedCall(manager, record);
  const videoMuted = isMuted(legs || [], 'VIDEO');
  if (!call) tellMutedSession(manager, sessionId, { videoMuted, audioMuted: isMuted(legs || [], 'AUDIO') });
  else if (changeOwnStatus(call, 'videoMuted', videoMuted)) tellOwnStatus(call);
}

/** Tells the host what the user has muted in a session without a server call. */
export function tellMutedSession(
  manager: CCommunicationManager,
  sipSessionId: string,
  statusInformation: { videoMuted: boolean; audioMuted: boolean },
): void {
  manager.announce('onComMg_participantStatus', [{ participant: manager.me.json, statusInformation, sipSessionId }]);
}

/** There is video now. True when it is that of a conference bridge, which begins with the user's own video muted. */
export function endRequest(manager: CCommunicationManager, request: VideoRequest): boolean {
  const isBridge = request.videoRequested === 'askedFromDistant' && request.firstVideoLegRemoved === true;
  if (request.videoRequested === 'inprogress') request.videoRequested = undefined;
  request.firstVideoLegRemoved = false;
  if (!isBridge) return false;
  manager.later(UNMUTING, 'UnMuteVideoCall', () => {
    const session = manager.getSipContext(request.SIPSessionId);
    if (session) softphoneOf(manager)?.UnMuteVideoCall(session.SIPSessionId);
  });
  return true;
}

/** A session has audio only: video may be offered, still to be asked for, or refused. */
export function followRequest(manager: CCommunicationManager, request: VideoRequest, event: SessionEvent): void {
  const { addedLeg, removedLeg } = event;
  if (addedLeg?.media === 'VIDEO' && addedLeg.state === 'RINGING_INCOMING') request.videoRequested = 'askedFromDistant';
  if ('audioFsm' in request) addVideo(request, event);
  const isOwn = removedLeg?.deviceId === softphoneOf(manager)?.localDeviceNumber;
  if (removedLeg?.media === 'VIDEO' && isOwn && request.videoRequested === 'inprogress') refuseVideo(manager, request);
}

/** The host has asked for video with the call, or in the session that this one has replaced. */
function addVideo(call: CConversationContext, { sessionId }: SessionEvent): void {
  const { manager } = call;
  const isDue = () =>
    ['requested', sessionId].includes(call.videoRequested ?? '') && !!call.localVideoHandle && !!call.remoteVideoHandle;
  if (!isDue()) return;
  manager.later(ADDING, 'AddVideoToCall', () => {
    const session = manager.getSipContext(call.SIPSessionId);
    if (!session || !isDue()) return;
    softphoneOf(manager)?.AddVideoToCall(session.SIPSessionId, call.localVideoHandle, call.remoteVideoHandle);
    call.videoRequested = 'inprogress';
  });
}

function refuseVideo(manager: CCommunicationManager, request: VideoRequest): void {
  const isCall = 'audioFsm' in request;
  const isBridge = !isCall || request.mediasStatus.im || request.conversation?.call.bix_conference === true;
  if (isBridge && !request.firstVideoLegRemoved) {
    request.firstVideoLegRemoved = true;
    return;
  }
  const by = `${isCall ? '' : 'HA '}video escalation is refused by ${isBridge ? 'bridge (BQM)' : 'callee'}`;
  const { requestId } = request;
  manager.report(CCOMMONError.getNewInstance(undefined, 'VIDEO_ESCALATION_FAILED'), {
    comment: `eventHandler_onSIPAudioVideo() : ${by} !`,
    requestId,
  });
  request.videoRequested = undefined;
  request.requestId = undefined;
  request.firstVideoLegRemoved = false;
}
