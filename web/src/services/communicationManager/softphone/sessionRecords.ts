import type { CLocalSipManager, SipInfos } from '../../localSipManager';
import type { CCommunicationManager } from '..';
import type { AudioState } from '../audio/audioMachine';
import type { CConversationContext } from '../context';
import { mainDeviceState, settleDevice } from '../devices';
import { CLocalSIPConversationContext } from '../records';
import { hasSession, isHungUp, SIP_NOT_YET_DEFINED, unlink } from './sipLink';

/* The records of the softphone's sessions, and the server calls that they belong to. */

/** What the softphone tells of one of its sessions. */
export type SessionEvent = SipInfos & { readonly sessionId: string };

/** The user speaks, or has the others on hold. */
export const IN_CALL: readonly AudioState[] = ['Conversation', 'OnHold', 'ActiveHold'];

export function softphoneOf({ root }: CCommunicationManager): CLocalSipManager | undefined {
  return root.startedManager('localSipManager');
}

/** Some hosts have a second SIP stack, which takes no video calls and doesn't say why one has failed. */
export function usesSecondStack(manager: CCommunicationManager): boolean {
  const { showsVideoOfOwnStackOnly } = manager.root.traits;
  return showsVideoOfOwnStackOnly === true && !softphoneOf(manager)?.isTamsaUsed;
}

/** Makes a session's record, in place of an older one. */
export function openRecord(
  manager: CCommunicationManager,
  { sessionId, callUUID = '', oldSessionId, switchOperation }: SessionEvent,
  state: CLocalSIPConversationContext['state'],
): CLocalSIPConversationContext {
  if (!sessionId) throw new Error('The softphone tells of a session without its id');
  const record = new CLocalSIPConversationContext(sessionId, callUUID, state);
  // A new session can't carry a call in which the user talks already, unless that call waits for its session or may be moving
  // to the phone, as one on his mobile may.
  const hasMoved = !!oldSessionId || !!switchOperation || state === 'SIP_Connected';
  const { mainDevice } = manager.me.local;
  for (const call of Object.values(manager.conversationContexts)) {
    const isElsewhere = !!call.connectedDevice && call.connectedDevice !== mainDevice;
    const isAwaited = call.SIPSessionId === SIP_NOT_YET_DEFINED;
    const isMoving = hasMoved || isElsewhere || isAwaited || mainDeviceState(call) === 'RINGING_INCOMING';
    if (!isMoving && IN_CALL.includes(call.audioFsm.current)) record.pyx_correlation.excludeList[call.id] = true;
  }
  manager.sipContextsStorage[sessionId] = record;
  return record;
}

/**
 * The softphone tells that a PYX user's call moves to the phone. It may have told so before, with another session, which his
 * call has found or was to find: that session is forgotten. It stays where it has its call and he has another call elsewhere,
 * which may be the one that moves now.
 */
export function forgetFormerMove(manager: CCommunicationManager): void {
  if (!manager.me.isPyx) return;
  const waiting = Object.values(manager.conversationContexts).filter(
    (call) => IN_CALL.includes(call.audioFsm.current) && !hasSession(call),
  );
  // A call whose session has ended is on the device that the server names.
  for (const call of waiting) settleDevice(call, call.conversation?.call);
  for (const record of Object.values(manager.sipContextsStorage)) {
    const call = linkedCall(manager, record);
    const isOther = !!call && waiting.length > 0;
    if (!record.switchOperation || record.state !== 'SIP_Connected' || isOther) continue;
    if (call) unlink(call);
    delete manager.sipContextsStorage[record.SIPSessionId];
  }
}

/** Brings a session's record up to date, or makes it. */
export function updateRecord(
  manager: CCommunicationManager,
  event: SessionEvent,
  state: CLocalSIPConversationContext['state'],
): CLocalSIPConversationContext {
  const record = manager.getSipContext(event.sessionId) ?? openRecord(manager, event, state);
  record.state = state;
  if (event.callUUID) record.UniqueCallUUId = event.callUUID;
  if (hasVideo(manager, event)) record.videoActivated = true;
  return record;
}

export function hasVideo(
  { MEDIA_TYPE_VIDEO, MEDIA_TYPE_AUDIOVIDEO }: CCommunicationManager,
  { media_type }: SessionEvent,
): boolean {
  return [MEDIA_TYPE_VIDEO, MEDIA_TYPE_AUDIOVIDEO].some((type) => type === Number(media_type));
}

/** Whether the user speaks in the session, or has the other party on hold there. */
export function isAnswered(record: CLocalSIPConversationContext | undefined): boolean {
  return record?.state === 'SIP_Connected' || record?.state === 'SIP_held';
}

/** The other party's number, or his SIP address where he is outside the company. */
export function partyOf({ root }: CCommunicationManager, { user_data = '', requestId }: SipInfos): string {
  return root.participantManager.getPhoneNumberFromSipUri(user_data, requestId);
}

/** The server call that a session is linked to. */
export function linkedCall(
  manager: CCommunicationManager,
  { QadSessionId }: CLocalSIPConversationContext,
): CConversationContext | undefined {
  return manager.conversationContexts[QadSessionId];
}

/** Whether the call is over for the user. The softphone may still tell of what was done in it. */
export function isOver(call: CConversationContext): boolean {
  return call.audioFsm.current === 'Idle' || isHungUp(call);
}

/**
 * What the host is shown when the server tells that the user talks in a call: he may have put it on hold since, which only the
 * softphone has told. On another device he talks, though the softphone may have put the call on hold as it went there.
 */
export function talkingState({ id, manager, MDWCallState }: CConversationContext): 'Conversation' | 'Hold' {
  const { device_id, 'jeb.state': state } = manager.myAudio(id) ?? {};
  const isElsewhere = !!device_id && device_id !== softphoneOf(manager)?.localDeviceNumber && state === 'ACTIVE';
  return MDWCallState === 'Hold' && !isElsewhere ? 'Hold' : 'Conversation';
}

/** Finds the server call of a session: by its UUID, or for a PYX user by the state of his devices. */
export function findCall(
  manager: CCommunicationManager,
  event: SessionEvent,
  named: Pick<SipInfos, 'callUUID' | 'qadCallId'> = event,
): CConversationContext | undefined {
  if (!manager.me.isPyx) return manager.getAssociatedConvContextByCallUUID(named);
  const isAsked = event.signal_data === 'incoming' || manager.root.isApplicationWithStackSip();
  return isAsked ? manager.getAssociatedConvContextUsingSipInfoJustReceived_PYX_specific(event) : undefined;
}

/** The call goes on in another session: the one that it had ends. */
export function leaveSession({ manager, SIPSessionId = '' }: CConversationContext): void {
  softphoneOf(manager)?.HangupCall(SIPSessionId);
  delete manager.sipContextsStorage[SIPSessionId];
}
