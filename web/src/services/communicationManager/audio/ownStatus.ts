import type { CConversationContext } from '../context';
import type { ParticipantStatus, StatusInformation } from '../host/participantStatus';

/* The user's own status in a communication, where the softphone and not the server tells of it. */

/** Nothing until the host has been told that he is in the communication. */
export function ownStatus({ manager, participantsStatus }: CConversationContext): ParticipantStatus | undefined {
  return participantsStatus[manager.me.userId ?? ''];
}

/** True when the value has changed. */
export function changeOwnStatus(
  context: CConversationContext,
  name: 'sipMuted' | 'videoMuted',
  value: StatusInformation[typeof name],
): boolean {
  const status = ownStatus(context);
  if (!status || status[name] === value) return false;
  status[name] = value;
  return true;
}

export function tellOwnStatus(context: CConversationContext): void {
  const { id, manager } = context;
  const { json, userId } = manager.me;
  const statusInformation = context.serializeParticipantStatus(userId);
  manager.announce('onComMg_participantStatus', [{ callId: id, participant: json, statusInformation }]);
}
