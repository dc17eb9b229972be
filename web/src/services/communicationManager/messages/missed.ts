import { CConversation } from '../../../infrastructure/model/conversation';
import type { CIM } from '../../../infrastructure/model/im';
import { continued } from '../../../infrastructure/operation';
import { unhurried } from '../../../infrastructure/unhurried';
import type { CConversationContext } from '../context';

/** Whether people write in a communication, and may have written what isn't known here. */
export function mayLackMessages({ mediasStatus, conversation }: CConversationContext): boolean {
  return mediasStatus.im && !!conversation?.IMs.isIncomplete;
}

/** Asks for what was written before the middleware ran, or during a break. */
export function loadMissed(context: CConversationContext): void {
  if (!mayLackMessages(context)) return;
  const { conversations } = context.manager.library;
  const take = ({ replayId }: { readonly replayId?: string }) => {
    if (replayId) tellMissed(context, replayId);
  };
  unhurried(() => conversations.getReplayId(context.id, take));
}

/** Tells the host those messages kept by the server that it hasn't heard of. After another break they are asked for anew. */
export function tellMissed(context: CConversationContext, replayId: string): void {
  const { id, manager } = context;
  const { server } = manager.library;
  const take = continued(manager, (kept: readonly CIM[] = [], failed: boolean) => {
    // Where the server's text breaks off, the last message has no time.
    if (failed || !kept.at(-1)?.time) return;
    // The user may have left meanwhile.
    if (manager.getConversationContext(id) !== context || !mayLackMessages(context)) return;
    for (const im of context.conversation?.IMs.complete(kept) ?? []) manager.send_onIM(id, im);
  });
  const history = new CConversation(server, replayId, undefined, true);
  unhurried(() => history.loadHistory(server.whileCurrent(take)));
}
