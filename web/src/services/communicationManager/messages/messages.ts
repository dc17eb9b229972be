import { logger } from '../../../infrastructure/logging';
import type { CIM } from '../../../infrastructure/model/im';
import { operation } from '../../../infrastructure/operation';
import type { CHistoryItem, MessagesSource } from '../../historyManager';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { replaceHiddenLeg } from '../audio/hiddenLeg';
import type { CConversationContext } from '../context';
import type { MessageData } from '../events';
import type { CapabilityFlag } from '../host/capabilities';
import { isShown } from '../parties';
import { NO_JOIN } from '../state';
import { mayLackMessages, tellMissed } from './missed';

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
  const leg = conversation?.call.getMyLeg('im');
  if ((!leg || leg.isDisconnected()) && !replaceHiddenLeg(context)) manager.joinIMSession(id);
  // The user's own message may go out several times, to different people. The host is shown it once.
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

/** The host hears under which request the messages have been opened, once. */
export function tellMessagesOpen(context: CConversationContext): void {
  const { id, manager, IMSessionCreatedEventToBeSent: requestId } = context;
  if (!requestId) return;
  // The host may send a message as soon as it hears of this.
  context.IMSessionCreatedEventToBeSent = undefined;
  manager.announce('onComMg_IMSessionCreated', [{ callId: id, requestId }]);
}

/** Telling the host of messages. */
export class Messages extends ManagerPart<CCommunicationManager> {
  /** Tells the host all messages of a communication. */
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

  /** Tells the host what it has missed of a communication, if an entry of the user's history is of one that goes on. */
  @operation({ names: ['historyItem'], called: true })
  completeIMSessionIfStillActive({ callId, allData }: Pick<CHistoryItem, 'callId' | 'allData'>): void {
    const context = this.manager.getConversationContext(callId);
    const { replayId } = allData as MessagesSource;
    if (replayId && context && mayLackMessages(context)) tellMissed(context, replayId);
  }

  @operation('sessionId', 'IMs')
  send_onComMg_AllIMs(sessionId: string, IMs: MessageData[]): void {
    this.manager.announce('onComMg_AllIMs', [{ callId: sessionId, allImDatas: IMs }]);
  }

  /** Tells of a message, and before the first one that messages are open. */
  @operation('sessionId', 'im')
  send_onIM(sessionId: string, { from, fromAlias, time, message }: CIM): void {
    const { manager } = this;
    logger.info(this.logCategory, `onComMg_IM event sent by CommunicationManager ; callId=${sessionId}`);
    const sender = manager.getUserCompleteInfo(from, sessionId);
    const senderParticipant = manager.root.participantManager.serializeParticipant(sender);
    const context = manager.getConversationContext(sessionId);
    if (context && !context.mediasStatus.im) {
      context.mediasStatus.im = true;
      context.announceMedia('_A');
    }
    const told = { senderParticipant, displayName: fromAlias, time, msSinceFirstOf1970: time?.getTime(), message };
    manager.announce('onComMg_IM', [{ callId: sessionId, imDatas: told }]);
  }

  /** The messages of a communication have been opened by a request. */
  @operation('sessionId', 'requestId')
  send_onComMg_IMSessionCreated(sessionId: string, requestId: string | undefined): void {
    const { manager } = this;
    const { me, root } = manager;
    const context = manager.needConversationContext(sessionId);
    if (root.traits.opensMessagesWithUser) {
      context.IMSessionCreatedEventToBeSent = requestId;
      if (isShown(context, { userid: me.userId })) tellMessagesOpen(context);
    } else manager.announce('onComMg_IMSessionCreated', [{ callId: sessionId, requestId }]);
    context.announceCommunication({ requestId });
    if (context.mediasStatus.im) return;
    context.mediasStatus.im = true;
    context.announceMedia('_B', { requestId });
    const capabilities = { ...context.localParticipantCapabilities.snapshot(), ...WITH_MESSAGES };
    manager.announce('onComMg_localParticipantCapabilities', [{ callId: sessionId, capabilities, requestId }]);
  }
}

/** What the host takes the user to be able to do as soon as he has messages. The server's word comes later. */
const WITH_MESSAGES: Partial<Record<CapabilityFlag, boolean | undefined>> = {
  ableToStartPresentation: true,
  ableToStopPresentation: true,
  ableToDeletePresentation: true,
  ableToUploadDocument: true,
  ableToNavigateInPresentation: true,
  ableToManageMeetingRecording: false,
  ableToAddIMParticipant: true,
  ableToMakeAudioEscalation: true,
  ableToDrop: true,
  ableToMuteParticipant: true,
  ableToUnMuteParticipant: true,
  // Of these flags the host is told nothing.
  ableToMakeIMEscalation: undefined,
  ableToStartRecord: undefined,
  ableToStopRecord: undefined,
  ableToTransfer: undefined,
  ableToBlindTransfer: undefined,
  ableToMerge: undefined,
};
