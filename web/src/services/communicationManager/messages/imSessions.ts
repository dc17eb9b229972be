import { logger } from '../../../infrastructure/logging';
import type { CConversation } from '../../../infrastructure/model/conversation';
import { operation } from '../../../infrastructure/operation';
import { internalRequestId } from '../../../infrastructure/utils';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { dropHiddenLeg } from '../audio/hiddenLeg';
import type { CConversationContext } from '../context';
import { messageLeaders } from '../legs';
import { forgetParties } from '../parties';
import { tellLoss } from '../requests/commonSteps';

/** Milliseconds that a presentation gets to end before its leader leaves the messages. */
const PRESENTATION_END = 400;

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

  /** Leaves the messages, and ends what the user shares and views in them. */
  @operation({ names: ['sessionId', 'requestId'], called: true, logged: true })
  closeIMSession(sessionId: string, _requestId?: string): void {
    const { manager } = this;
    this.#close(sessionId, tellLoss(manager, sessionId));
    manager.stayOut(sessionId);
  }

  /** Leaves the messages when the user hasn't asked for it: if the command gets lost, the host isn't told. */
  @operation({ names: ['sessionId'], called: 'closeIMSession' })
  closeMessages(sessionId: string): void {
    this.#close(sessionId, () => {});
  }

  #close(sessionId: string, lost: () => void): void {
    const { manager } = this;
    manager.abandonJoin(sessionId);
    const conversation = manager.library.conversations.getConversation(sessionId);
    if (!conversation) {
      // The host may still show the communication.
      manager.sendOnCloseCommunicationEvent(sessionId, 0);
      return;
    }
    const sharing = manager.root.startedManager('sharingManager');
    sharing?.stopSharingIfIAmIAPublisherInThisCommunication({ callId: sessionId });
    const viewerLeg = sharing?.stopViewingIfIAmIAViewerInThisCommunication({ callId: sessionId }) ?? -1;
    const viewsElsewhere = this.#closeElsewhere(conversation, viewerLeg);
    const context = manager.getConversationContext(sessionId);
    if (!context) throw new Error(`Nothing is known of the communication ${sessionId}`);
    if (!conversation.call.legCount) {
      this.#closeBeforeBegin(context, conversation);
      return;
    }
    context.IMSessionCreatedEventToBeSent = undefined;
    const isStopping = this.#stopPresentation(context, conversation);
    if (viewerLeg === -1 && !viewsElsewhere) this.#leave(context, conversation, isStopping, lost);
    else if (!manager.root.connectManager.isQadConnected()) lost();
    // The user leaves the messages when his viewing ends.
    else if (viewerLeg !== -1) context.IMLegToReleaseWhenThisViewerLegIsReleased = viewerLeg;
    dropHiddenLeg(context);
  }

  /** Has the user's other devices on which he views an application close the messages. False when there are none. */
  #closeElsewhere({ id, call }: CConversation, viewerLeg: string | -1): boolean {
    const { library, me } = this.manager;
    const others = Object.values(call.legs).filter(
      (leg) => leg.type === 'appshare_viewer' && me.owns(leg) && leg.id !== viewerLeg,
    );
    for (const { id: legId, fmtp: sharingSessionId } of others) {
      const data = { header: 'INTERNAL_MDW', action: 'closeIMSession', callId: id, legId, sharingSessionId };
      library.clientMessage.send({ data, recips: [me.login ?? ''] });
    }
    return others.length > 0;
  }

  /** The server may still be about to open the conversation: then it is closed again. */
  #closeBeforeBegin({ id, manager, IMSessionCreatedEventToBeSent }: CConversationContext, conversation: CConversation) {
    conversation.closePendingConversation();
    if (IMSessionCreatedEventToBeSent !== undefined) manager.markAsClosing(id);
  }

  /** A presentation that nobody else can lead ends. */
  #stopPresentation({ id, manager, mediasStatus }: CConversationContext, { call }: CConversation): boolean {
    if (!mediasStatus.presentation || !manager.amIaLeader(id)) return false;
    const presentations = manager.root.startedManager('presentationManager');
    if (!presentations || messageLeaders(call).length > 1) return false;
    presentations.stopPresentation({ callId: id }, internalRequestId());
    return true;
  }

  #leave(context: CConversationContext, { call, members }: CConversation, isStopping: boolean, lost: () => void): void {
    const { id, manager, mediasStatus } = context;
    const leg = call.getMyLeg('im');
    if (leg) {
      const drop = () => void call.modifyLeg('drop', [leg.id], undefined, lost);
      if (isStopping) manager.later(PRESENTATION_END, 'closeIMSession', drop);
      else drop();
      return;
    }
    mediasStatus.im = false;
    context.announceMedia();
    if (Object.values(mediasStatus).includes(true)) return;
    const nbParticipantsLess = Object.keys(members.users).length;
    manager.announce('onComMg_closeCommunication', [{ callId: id, nbParticipantsLess }]);
    context.event_onComMg_newCommunication_AlreadySent = false;
    forgetParties(context);
  }
}
