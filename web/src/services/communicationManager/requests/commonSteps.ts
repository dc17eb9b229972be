import { logger } from '../../../infrastructure/logging';
import { continued, Ending } from '../../../infrastructure/operation';
import type { Finished } from '../../../infrastructure/outcome';
import { runningOperation } from '../../../infrastructure/runningOperations';
import { CBADParameterError, CQADDisconnectedError } from '../../errorsHandler';
import type { ErrorLabel } from '../../labels';
import type { CParticipant } from '../../participantManager';
import type { CCommunicationManager } from '..';

/* What the user's requests in a call have in common. */

/** The exchange's reference of the user's part of a call. Without one the running operation ends: only the log tells of it. */
export function needCallRef(manager: CCommunicationManager, callId: string | undefined): string {
  const callRef = manager.getMyWuzAudioCallRef(callId);
  if (callRef) return callRef;
  throw new Ending(() => {
    logger.warn(
      manager.logCategory,
      `The exchange has no call of the user's in ${callId}: ${runningOperation()?.name} ends`,
    );
  });
}

/** Tells the host that the running operation brings nobody into a call. The call id is that of a running call. */
export function tellNoCall(manager: CCommunicationManager, cause: string, callid?: string): void {
  manager.announce('onComMg_dialingFailure', [{ requestId: runningOperation()?.requestId, callid, cause }]);
}

/** Ends the running operation, and tells the host that it brings nobody into a call. */
export function failDialing(manager: CCommunicationManager, cause: string, callid?: string): never {
  throw new Ending(() => tellNoCall(manager, cause, callid));
}

/** Ends the running operation for a wrong parameter. The host hears the error event, and then that nobody is called. */
export function refuseDialing(manager: CCommunicationManager, cause: ErrorLabel, comment: string): never {
  throw new Ending(() => {
    manager.report(CBADParameterError.getNewInstance(), { label: cause, comment });
    tellNoCall(manager, cause);
  });
}

/**
 * The callback for what the exchange does with a call. An answer that gets lost has the action sent again, and the exchange
 * refuses what it has done already: that is no failure where the user's audio has changed since.
 */
export function unlessDone(manager: CCommunicationManager, callId: string | undefined, answered: Finished): Finished {
  const state = () => manager.getConversationContext(callId)?.audioFsm.current;
  const before = state();
  return (error) => answered(state() === before ? error : undefined);
}

/**
 * For the commands with which the running operation asks the session server for something: the host hears when one gets lost,
 * once however many there are.
 */
export function tellLoss(manager: CCommunicationManager, callId: string): () => void {
  let isTold = false;
  return continued(manager, () => {
    if (!isTold) manager.report(CQADDisconnectedError.getNewInstance(-1, 'QAD_DISCONNECTED'), { callId });
    isTold = true;
  });
}

interface Waiting<P> {
  /** Runs in place of the step when the servers had to be asked. */
  readonly later?: (party?: P) => void;
  /** Milliseconds after which the step runs with the "PENDING" party, though the servers haven't answered yet. */
  readonly limit?: number;
}

/**
 * Goes on with the party that a look-up gives: at once, or once the servers have said who a "PENDING" one is. The step gets
 * nothing when there is nobody.
 *
 *   whenKnown(manager, (answered) => participantManager.getParticipant({ userid }, undefined, answered), (participant) => …)
 */
export function whenKnown<P extends object = CParticipant>(
  manager: CCommunicationManager,
  lookUp: (answered: (party?: P) => void) => P | undefined,
  step: (party?: P) => void,
  { later = step, limit }: Waiting<P> = {},
): void {
  let isDone = false;
  const once = (next: typeof step) => (party?: P) => {
    if (isDone) return;
    isDone = true;
    next(party);
  };
  const answered = manager.library.user.whileCurrent(continued(manager, once(later)));
  const found = lookUp(answered);
  if (!found || !('type' in found) || found.type !== 'PENDING') once(step)(found);
  else if (limit && !isDone) setTimeout(answered, limit, found);
}
