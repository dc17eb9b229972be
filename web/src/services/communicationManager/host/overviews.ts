/*
 * Answers the host's questions about a conversation from what the library holds at that moment,
 * with one event for each question. Both methods look the conversation up first; for an unknown id
 * that is logged and the host gets no event. The people are sent with the details that hold for
 * this call, while the media are read from the legs, except the presentation, which is noted in
 * the context.
 */
import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { CBADParameterError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';

/** Telling the host, when it asks, who and what there is in a communication. */
export class Overviews extends ManagerPart<CCommunicationManager> {
  @operation({ names: ['sessionId'], called: true, logged: true })
  getAllParticipants(sessionId: string): void {
    const { manager } = this;
    const conversation = this.#find(sessionId);
    if (!conversation) return;
    const participants = Object.values(conversation.members.users).map(({ userid }) =>
      manager.root.participantManager.serializeParticipant(manager.getUserCompleteInfo(userid, sessionId)),
    );
    manager.send_onComMg_AllParticipants(sessionId, participants);
  }

  /** Tells which media anybody has open in the communication. */
  @operation({ names: ['sessionId'], called: true, logged: true })
  getActiveMediaList(sessionId: string): void {
    const { manager } = this;
    const conversation = this.#find(sessionId);
    if (!conversation) return;
    const legs = Object.values(conversation.call.legs);
    // One leg of that type is enough, whoever it belongs to and whatever its state.
    const isOpen = (medium: string) => legs.some(({ type }) => type === medium);
    const context = manager.getConversationContext(sessionId);
    // A missing context is reported but doesn't stop the answer: the legs still tell of audio,
    // video and messages, and the presentation then counts as closed.
    if (!context) manager.report(CBADParameterError.getNewInstance());
    const presentation = context?.mediasStatus.presentation === true;
    const media = { audio: isOpen('audio'), video: isOpen('video'), im: isOpen('im'), presentation };
    manager.send_onComMg_MediaStatus(sessionId, media);
  }

  #find(sessionId: string) {
    const conversation = this.manager.library.conversations.getConversation(sessionId);
    if (!conversation) logger.info(this.logCategory, `The conversation ${sessionId} is unknown`);
    return conversation;
  }
}
