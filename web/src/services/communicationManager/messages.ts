import type { CIM } from '../../infrastructure/im';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';
import type { MessageData } from './events';
import { replaceHiddenLeg } from './hiddenLeg';
import { NO_JOIN } from './state';

/** Milliseconds for which a conference is still joined by its first message. */
const LONGEST_WAIT = 15 * 60_000;

/** A message that somebody has written, the user himself included. */
export function takeMessage(context: CConversationContext, im: CIM): void {
  const { id, manager, conversation } = context;
  const { since, ...join } = manager.paramsForJoinConf;
  if (join.confId === id) {
    manager.paramsForJoinConf = NO_JOIN;
    if (Date.now() - since < LONGEST_WAIT) manager.joinConference({ ...join, confId: id, IM_media_just_joined: true });
  }
  const leg = conversation?.call.getMyId('im');
  if ((!leg || leg.isDisconnected()) && !replaceHiddenLeg(context)) manager.joinIMSession(id);
  // It may be sent several times.
  if (!im.message || im.echoAlreadySent) return;
  manager.send_onIM(id, im);
  im.echoAlreadySent = true;
}

export function tellTyping({ id, manager }: CConversationContext, typing: string | boolean, userid?: string): void {
  if (!userid || manager.isClosing(id)) return;
  const { participantManager } = manager.root;
  const participant = participantManager.serializeParticipant(participantManager.getParticipant({ userid }));
  manager.announce('onComMg_onUserTypingIM', [{ callId: id, participant, isTyping: typing === '1' }]);
}

/** Telling the host of messages. */
export class Messages extends ManagerPart<CCommunicationManager> {
  /** Sends all messages of a communication. */
  @operation({ names: ['sessionId'], called: true })
  getAllIMs(sessionId: string): void {
    const { library, root } = this.manager;
    logger.info(this.logCategory, `ComMg_API::getAllIMs() sessionId=${sessionId}`);
    const conversation = library.conversations.getConversation(sessionId);
    if (!conversation) {
      const text = `ComMg_API::getAllIMs() requested with a bad value of sessionId:${sessionId} !`;
      logger.info(this.logCategory, text);
      return;
    }
    const messages = conversation.IMs.IMs.map(({ from, time, message }) => ({
      senderParticipant: root.participantManager.serializeParticipant(this.manager.getUserCompleteInfo(from)),
      time,
      msSinceFirstOf1970: time?.getTime(),
      message,
    }));
    this.send_onComMg_AllIMs(sessionId, messages);
  }

  @operation('sessionId', 'IMs')
  send_onComMg_AllIMs(sessionId: string, IMs: MessageData[]): void {
    this.manager.announce('onComMg_AllIMs', [{ callId: sessionId, allImDatas: IMs }]);
  }

  /** Tells of one message, and before the first that there are some. */
  @operation('sessionId', 'im')
  send_onIM(_sessionId: string, _im: CIM): void {}

  /** The messages of a communication have been opened by a request. */
  @operation('sessionId', 'requestId')
  send_onComMg_IMSessionCreated(_sessionId: string, _requestId: string | undefined): void {}
}
