import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Coming into a communication's messages, and leaving them. */
export class IMSessions extends ManagerPart<CCommunicationManager> {
  /** False when there is no such conversation. */
  @operation({ names: ['callid'], answer: false })
  joinIMSession(callid: string): boolean {
    const conversation = this.manager.library.conversations.getConversation(callid);
    if (!conversation) {
      logger.warn(this.logCategory, `There are no messages to join : the conversation ${callid} is unknown`);
      return false;
    }
    conversation.IMs.join();
    return true;
  }

  @operation({ names: ['sessionId', 'requestId'], called: true })
  closeIMSession(_sessionId: string, _requestId?: string): void {}
}
