import type { CCommunicationManager } from '..';
import { changeOwnStatus, ownStatus, tellOwnStatus } from '../audio/ownStatus';
import type { CConversationContext } from '../context';
import { softphoneOf } from './sessionRecords';
import { hiddenSession, ownSession } from './sipLink';

/*
 * The user's microphone. Each session of the softphone has one, which is open when the session begins, and the host shows it
 * as `sipMuted` in the user's status in the call that the session carries. While another device has the call, `sipMuted` stays
 * as it is.
 */

/** The call that a session carries. Where it carries several calls of the desk phone, the one in which he talks. */
export function callIn(
  manager: CCommunicationManager,
  sipSessionId: string | undefined,
): CConversationContext | undefined {
  if (!sipSessionId) return undefined;
  const calls = Object.values(manager.conversationContexts).filter(
    (context) => context.SIPSessionId === sipSessionId || ownSession(context) === sipSessionId,
  );
  return calls.find(isTalking) ?? calls[0];
}

function isTalking({ id, manager, audioFsm }: CConversationContext): boolean {
  // After a break, a call that is on hold first counts as one in which he talks.
  return audioFsm.current === 'Conversation' && manager.myAudio(id)?.['jeb.state'] !== 'HELD';
}

/** The user mutes himself, or lets himself be heard again. The server may not have told of his call yet. */
export function muteIn(
  manager: CCommunicationManager,
  sipSessionId: string,
  isMuted: boolean,
  call: CConversationContext | undefined,
): void {
  const record = manager.getSipContext(sipSessionId);
  const isAhead = !call || !ownStatus(call);
  if (record) record.isMutedAhead = isAhead && isMuted;
  const isNews = !!call && changeOwnStatus(call, 'sipMuted', isMuted);
  if (!isAhead && hiddenSession(call)) matchMicrophone(call);
  else setMicrophone(manager, sipSessionId, isMuted);
  if (isNews) tellOwnStatus(call);
}

function setMicrophone(manager: CCommunicationManager, sipSessionId: string, isMuted: boolean): void {
  const record = manager.getSipContext(sipSessionId);
  if (record) record.isMuted = isMuted;
  softphoneOf(manager)?.Mute(sipSessionId, true, isMuted);
}

/**
 * Makes microphone and status agree once a call and its session have found each other: a user who is shown as muted isn't
 * heard, and one who has muted himself in the session is shown so. No microphone is opened, but for the calls of the desk
 * phone: one session carries them all, and he is heard when he comes to a call in which he isn't muted.
 */
export function matchMicrophone(context: CConversationContext): void {
  const { manager } = context;
  const record = manager.getSipContext(ownSession(context));
  const status = ownStatus(context);
  const isShared = !!hiddenSession(context);
  if (!record || !status || (isShared && !isTalking(context))) return;
  const isMutedHere = record.isMuted && (!isShared || record.isMutedAhead);
  record.isMutedAhead = false;
  if (isMutedHere && changeOwnStatus(context, 'sipMuted', true)) tellOwnStatus(context);
  const isRunning = record.state === 'SIP_Connected' || record.state === 'SIP_held';
  if (isRunning && record.isMuted !== status.sipMuted) setMicrophone(manager, record.SIPSessionId, status.sipMuted);
}
