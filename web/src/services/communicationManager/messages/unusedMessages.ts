import type { CConversationContext } from '../context';

/**
 * A call brings messages along, and nobody may have used them: they are closed after it, in so many milliseconds. False when
 * there is something in them, or none are open.
 */
export function closeUnusedMessages(context: CConversationContext, delay: number): boolean {
  const { id, manager } = context;
  if (!hasUnusedMessages(context)) return false;
  context.closesMessages = true;
  manager.later(delay, 'closeIMSession', () => {
    const now = manager.getConversationContext(id);
    if (!now?.closesMessages || !hasUnusedMessages(now) || manager.isJoining(id)) return;
    // Where he has called again already, the messages are closed after that call.
    if (now.audioFsm.current === 'Idle' || manager.isClosing(id)) manager.closeMessages(id);
  });
  return true;
}

export function hasUnusedMessages({ manager, mediasStatus, conversation }: CConversationContext): boolean {
  const { im, presentation, sharing } = mediasStatus;
  if (!conversation || !im || presentation || sharing) return false;
  if (manager.root.traits.keepsEmptyMessages) return false;
  const { IMs, documents } = conversation;
  return !IMs.IMs.some(({ message }) => message) && !Object.values(documents.docs).some(({ original }) => original);
}
