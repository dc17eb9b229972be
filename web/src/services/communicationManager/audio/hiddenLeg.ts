import { logger } from '../../../infrastructure/logging';
import { runningOperation } from '../../../infrastructure/runningOperations';
import type { CConversationContext } from '../context';

/** Milliseconds until the server has dropped a leg. */
const DROPPING = 800;

/** A leg of the type "hidden" keeps the user out of a call's messages. Has the server drop it. False without one. */
export function dropHiddenLeg({ conversation, manager }: CConversationContext): boolean {
  const leg = conversation?.call.getMyLeg('hidden');
  if (!leg) return false;
  const text = 'ask QAD to drop a hidden leg that disturbs QOR way of running, legId=';
  logger.info(manager.logCategory, `CommunicationMgr::${runningOperation()?.name}() : ${text}${leg.id}`);
  conversation?.call.modifyLeg('drop', [leg.id]);
  return true;
}

/** Has the server drop the user's hidden leg, and brings him back into the messages. False without such a leg. */
export function replaceHiddenLeg(context: CConversationContext): boolean {
  const { id, manager } = context;
  if (!dropHiddenLeg(context)) return false;
  manager.later(DROPPING, 'joinIMSession', () => void manager.joinIMSession(id));
  return true;
}
