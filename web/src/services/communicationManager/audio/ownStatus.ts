import type { CConversationContext } from '../context';
import type { StatusInformation } from '../host/participantStatus';

/* The user's own status in a communication, where the softphone and not the server tells of it. */

/** True when it is news. */
export function changeOwnStatus(
  { manager, participantsStatus }: CConversationContext,
  name: 'sipMuted' | 'videoMuted',
  value: StatusInformation[typeof name],
): boolean {
  const status = participantsStatus[manager.me.userId ?? ''];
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
