import { isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import type { ClientMessage } from '../../infrastructure/model/clientMessage';
import type { CConversation } from '../../infrastructure/model/conversation';
import { maskData } from '../../infrastructure/secrets';
import { internalRequestId } from '../../infrastructure/utils';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** What clients of the middleware order each other to do in a communication. */
interface Order {
  /** Whether the sender may give this order: anybody can send one. */
  isAllowed(message: ClientMessage, conversation: CConversation | undefined, manager: CCommunicationManager): boolean;
  obey(callId: string, manager: CCommunicationManager, data: ClientMessage['data']): void;
}

const ORDERS: Readonly<Record<string, Order>> = {
  /** A leader takes the user out of a communication in which he shares or views an application. */
  dropParticipant: {
    isAllowed({ sender }, conversation) {
      if (!conversation) return false;
      const { owner, legs } = conversation.call;
      const leads = Object.values(legs).some(
        ({ userid, isleader, type }) => isSameId(userid, sender) && (isleader || type === 'appshare'),
      );
      return !owner || isSameId(owner, sender) || leads;
    },
    obey(callId, manager) {
      const leg = manager.library.conversations.getCall(callId)?.getMyLeg('audio');
      const hasAudio = !!leg && !leg.isDisconnected();
      const closesMessages = hasAudio && manager.releaseCall(callId, undefined, internalRequestId());
      if (!closesMessages) manager.closeIMSession(callId, internalRequestId());
    },
  },
  /** The user has closed the messages on another device, and this one views an application in them. */
  closeIMSession: {
    isAllowed: ({ sender }, _conversation, { me }) => me.isLogin(sender),
    obey(callId, manager, { legId, sharingSessionId }) {
      const leg = { legId: String(legId), sharingSessionId: String(sharingSessionId) };
      if (manager.root.startedManager('sharingManager')?.isLocalDeviceOwnerOfThisViewerLeg(leg)) {
        manager.closeIMSession(callId, internalRequestId());
        return;
      }
      const text =
        'Reception of onClientMessage event : closeIMSession is not called because this message is not for local device ! ==> Ignore it !';
      logger.info(manager.logCategory, text);
    },
  },
  /** The owner of a communication, who has left it, gets its messages again. */
  ownerIsRequestedToBeBack: {
    isAllowed: ({ sender }, conversation) => !!conversation?.members.getUser(sender),
    obey(callId, manager) {
      const conversation = manager.library.conversations.getConversation(callId);
      if (conversation && manager.me.ownsCall(conversation.call)) conversation.ownerWantsToBeBackWithIMMedia = true;
    },
  },
};

/** Obeys the orders that other clients may give. Other managers have orders of their own under the same header. */
export class ClientMessages extends ManagerPart<CCommunicationManager> {
  override start(): void {
    this.manager.library.clientMessage.follow('INTERNAL_MDW', (message) => this.#take(message));
  }

  #take(message: ClientMessage): void {
    const { action, callId } = message.data;
    const order = Object.hasOwn(ORDERS, String(action)) ? ORDERS[String(action)] : undefined;
    if (!order || typeof callId !== 'string' || !callId) return;
    const { manager } = this;
    const text = `Reception of onClientMessage event from QAD with datas=${JSON.stringify(maskData(message, true))}`;
    logger.info(this.logCategory, text);
    if (order.isAllowed(message, manager.library.conversations.getConversation(callId), manager)) {
      order.obey(callId, manager, message.data);
    } else logger.warn(this.logCategory, `${message.sender} can't order ${action} in ${callId}`);
  }
}
