import { frontEnd } from '../../infrastructure/frontEnds';
import type { CConversationContext } from './context';

/**
 * A call brings messages along, and nobody may have used them: they are closed after it, in so many milliseconds. False when
 * there is something in them, or none are open.
 */
export function closeUnusedMessages(
  { id, manager, mediasStatus, conversation }: CConversationContext,
  delay: number,
): boolean {
  const { im, presentation, sharing } = mediasStatus;
  if (!conversation || !im || presentation || sharing) return false;
  if (frontEnd(manager.root.applicationType).keepsEmptyMessages) return false;
  const { IMs, documents } = conversation;
  const isUsed =
    IMs.IMs.some(({ message }) => message) || Object.values(documents.docs).some(({ original }) => original);
  if (isUsed) return false;
  manager.later(delay, 'closeIMSession', () => {
    const context = manager.getConversationContext(id);
    // The next call closes them, where he has called again already.
    const isBack = manager.isJoining(id) || (context?.audioFsm.current !== 'Idle' && !manager.isClosing(id));
    if (context?.mediasStatus.im && !isBack) manager.closeIMSession(id);
  });
  return true;
}
