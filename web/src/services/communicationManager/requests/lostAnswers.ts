import type { CCall, CCallLeg } from '../../../infrastructure/model/conversation';
import { continued } from '../../../infrastructure/operation';
import { type Failed, type Finished, isCutShort, type ServiceError } from '../../../infrastructure/outcome';
import { isSameParty } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';

/** Milliseconds for the session server to tell of somebody whom the exchange calls, though its answer has got lost. */
const TELLING = 10_000;

/** Somebody whom the exchange is asked to call. */
interface Called {
  readonly callee: string;
  /** The call into which he is to come. Without one it is any that begins now. */
  readonly callId: string | undefined;
  readonly earlierCalls: readonly string[];
  /** The user ids and numbers of those whom the session server has named in the call since. */
  readonly told: Set<string>;
}

/** When the exchange's answer gets lost, it may be calling whom it was asked to call: a failure would have him called twice. */
export class LostAnswers extends ManagerPart<CCommunicationManager> {
  readonly #called = new Set<Called>();

  override forgetUser(): void {
    this.#called.clear();
  }

  /** The callback for a request to call somebody. Make it before the request leaves. */
  unlessCalled(callee: string, callId: string | undefined, failed: Failed): Finished {
    const { manager } = this;
    // Without the session server nobody would tell who comes into the call.
    const isTold = manager.root.connectManager.isQadConnected();
    const called = { callee, callId, earlierCalls: Object.keys(manager.conversationContexts), told: new Set<string>() };
    this.#called.add(called);
    return continued(manager, (error?: ServiceError) => {
      const isLost = !!error && isTold && isCutShort(error);
      const end = () => {
        this.#called.delete(called);
        if (error && !(isLost && this.#hasCome(called))) failed(error);
      };
      if (isLost) manager.later(TELLING, 'unlessCalled', continued(manager, end));
      else end();
    });
  }

  /** The session server tells of those in a call. */
  noteParties(call: CCall, legs: readonly CCallLeg[]): void {
    for (const { callId, earlierCalls, told } of this.#called) {
      if (callId ? callId !== call.id : earlierCalls.includes(call.id)) continue;
      for (const leg of legs) if (leg.type === 'audio' && leg.userid) told.add(leg.userid);
      // The callee's calls may be forwarded: then the exchange names him as the one who was called first.
      const { 'jeb.callData.initialCalled': first } = call;
      if (first && !callId) told.add(first);
    }
  }

  #hasCome({ callee, told }: Called): boolean {
    const { participantManager } = this.manager.root;
    const party = participantManager.party(callee);
    return [...told].some((id) => isSameParty(participantManager.party(id), party));
  }
}
