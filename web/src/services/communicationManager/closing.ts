import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/**
 * The user may end a communication before the server or the softphone has told of it. A record remembers that, under the
 * call id, or the id of the request that creates the call. While it is there the host hears nothing of the communication,
 * and whatever still appears of it is ended at once.
 */
export class Closing extends ManagerPart<CCommunicationManager> {
  isClosing(key: string | undefined): boolean {
    return this.manager.postConversationContexts[key ?? '']?.newConvEventToBeClosed === true;
  }

  markAsClosing(key: string): void {
    this.manager.postConversationContexts[key] = { newConvEventToBeClosed: true };
  }

  /** Uses the record up. True when there was one. */
  endClosing(key: string | undefined): boolean {
    const wasClosing = this.isClosing(key);
    if (wasClosing) delete this.manager.postConversationContexts[key ?? ''];
    return wasClosing;
  }

  /**
   * He wants it after all: the host hears of it again. A call that he has given up in it is over for the host, and rings if
   * it still comes.
   */
  reopen(callId: string | undefined): void {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    if (!this.endClosing(callId) || !context) return;
    context.event_onComMg_newCommunication_AlreadySent = false;
    if (context.audioFsm.current === 'WaitMakeCallRinging') context.audioFsm.ev_dropped(true);
  }
}
