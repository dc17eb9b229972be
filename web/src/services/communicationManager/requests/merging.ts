import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { audioLegs } from '../legs';
import { freeSession, sessionOf, unlink } from '../softphone/sipLink';
import { unlessDone } from './commonSteps';
import { type CallPair, callRefsOf, refuseConference } from './transferring';

/** Milliseconds until each look at what the exchange has made of the two calls. */
const LOOKS = [1000, 1800, 2800, 4000];
/** Milliseconds for which a session may still be linked to a call that has ended meanwhile. */
const BEFORE_SETTLED = 2000;

/** The softphone's sessions of the two calls. */
interface Sessions {
  readonly active: string;
  readonly held: string;
}

/** Making one call of two. */
export class Merging extends ManagerPart<CCommunicationManager> {
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  mergeCall(pair: CallPair, _requestId?: string): void {
    const { manager } = this;
    const { activeCallId, heldCallId } = pair;
    if (!activeCallId || !heldCallId) {
      this.manager.refuse(
        'MISSING_CALLID_PARAMETER',
        'mergeCall() called without activeCallId or heldCallId parameters!',
      );
    }
    refuseConference(manager, pair, 'MERGE_CALL_WITH_CONFERENCE_FORBIDDEN');
    const sessions = this.#sessionsOf(activeCallId, heldCallId);
    const request = {
      service: 'ZukTelephony',
      label: 'MERGE_ACTION_FAILED',
      comment: 'A 3pcc mergeCall has failed due to a ZUK Web Service error',
    } as const;
    const merged = manager.answered(request, () => {
      if (sessions && manager.isQUIBEL_ModeCurrentlyUsed()) this.#relink(activeCallId, heldCallId, sessions);
    });
    manager.library.zukProtocol.mergeCall(...callRefsOf(manager, pair), unlessDone(manager, heldCallId, merged));
  }

  /** The softphone's sessions of both calls, which go on after a merge at the user's computer. Nothing elsewhere. */
  #sessionsOf(activeCallId: string, heldCallId: string): Sessions | undefined {
    const { manager } = this;
    const [active, held] = [activeCallId, heldCallId].map((id) =>
      manager.isQUIBEL_ModeCurrentlyUsed(id) ? sessionOf(manager.getConversationContext(id)) : undefined,
    );
    return active && held ? { active, held } : undefined;
  }

  /** The server has a single call now: the softphone's sessions are linked anew to what it shows. */
  #relink(activeCallId: string, heldCallId: string, { active, held }: Sessions): void {
    const { manager } = this;
    for (const id of [active, held]) {
      const record = manager.getSipContext(id);
      if (record) freeSession(record);
    }
    for (const [callId, sipSessionId] of [
      [heldCallId, 'noValue_1'],
      [activeCallId, 'noValue_2'],
    ] as const) {
      const context = manager.getConversationContext(callId);
      if (!context) continue;
      context.sipSessionInHold_CaseOfPyxConfWithQUIBEL = held;
      unlink(context);
      manager.announce('onComMg_sipCallIdLinkage', [{ callId, sipSessionId }]);
    }
    for (const delay of LOOKS) {
      manager.later(delay, 'mergeCall', () => {
        if (delay < BEFORE_SETTLED) this.#freeSession(active);
        for (const id of [activeCallId, heldCallId]) this.#followAudio(id);
      });
    }
  }

  #freeSession(sipSessionId: string): void {
    const { manager } = this;
    const record = manager.getSipContext(sipSessionId);
    if (record && !manager.conversationContexts[record.QadSessionId]) freeSession(record);
  }

  #followAudio(callId: string): void {
    const context = this.manager.getConversationContext(callId);
    const call = context?.conversation?.call;
    if (call) context.generateEventForAudioFSM(call, audioLegs(call));
  }
}
