import { freshTime, isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import type { CUser } from '../../infrastructure/model/contacts';
import type { CConversation } from '../../infrastructure/model/conversation';
import type { CDocument } from '../../infrastructure/model/documents';
import { CBADParameterError } from '../errorsHandler';
import { isSameParty } from '../identity';
import { ManagerPart } from '../managerParts';
import { CMeetingDocument, conversionErrorOf } from '../meetingDocument';
import type { CParticipant } from '../participantManager';
import type { CCommunicationManager } from '.';
import { CConversationContext } from './context';
import { bringIn } from './messages/sending';
import { forgetParties } from './parties';
import { whenKnown } from './requests/commonSteps';

/** Follows each conversation of the server, from its first sign to its end. */
export class Conversations extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    manager.hear(manager.library.conversations, 'onNewConversation', (conversation) => this.#follow(conversation));
  }

  #follow(conversation: CConversation): void {
    const { manager } = this;
    const { id, members, documents } = conversation;
    manager.conversationContexts[id] ??= new CConversationContext(manager, conversation);
    const context = manager.conversationContexts[id];
    if (manager.root.traits.showsEmptyCommunications && !manager.isClosing(id)) context.announceCommunication();
    // These subscriptions end with the context's own.
    const hear: typeof manager.hear = (bus, event, step) => manager.hear(bus, event, step, { subscriber: context });
    hear(members, 'onUserChange', (member) => manager.updateAvatar(member, id));
    hear(conversation, 'onEndConversation', () => this.#end(conversation));
    hear(conversation, 'onMemberAdd', (member) => this.#welcome(id, member));
    hear(conversation, 'onMemberDelete', (member) => {
      if (manager.me.is(member.userid)) this.#leave(conversation);
      else this.#forget(conversation, member);
    });
    /** The ids of documents that couldn't be converted. The server repeats it after each break, and the host hears it once. */
    const failed = new Set<string>();
    hear(documents, 'onDocumentUpdate', (document) => this.#updateDocument(conversation, document, failed));
    hear(documents, 'onDocumentDelete', (document) => {
      failed.delete(document.id);
      const deleted = new CMeetingDocument(document, manager.root).serializeMeetingDocument();
      manager.announce('onComMg_documentDeleted', [{ callId: id, document: deleted }]);
    });
    documents.refresh();
  }

  // Members

  #welcome(id: string, member: CUser): void {
    const { manager } = this;
    if (manager.isClosing(id)) {
      manager.closeMessages(id);
      return;
    }
    const participant = manager.getUserCompleteInfo(member.userid, id);
    if (!participant) return;
    this.#askPresence(participant);
    const { type, userid, phoneNumber, login } = participant;
    if (type === 'PENDING' && !userid && !phoneNumber && login) participant.userid = login;
    manager.sendOnAddParticipantIntoCommunication(id, participant);
    if (type === 'PENDING') this.#evaluateOnceKnown(id, member);
  }

  /** What the user can do in a communication depends on who the others are. */
  #evaluateOnceKnown(id: string, { userid }: CUser): void {
    const { manager } = this;
    const evaluate = () => {
      const context = manager.getConversationContext(id);
      const call = context?.conversation?.call;
      if (call) context.checkDynamicCapabilitiesChange(call);
    };
    const { participantManager } = manager.root;
    whenKnown(manager, (answered) => participantManager.getParticipant({ userid }, undefined, answered), evaluate);
  }

  /** Asks for the presence of a user of the company. That of favourites is known. */
  #askPresence({ type, isFavourite, userid }: CParticipant): void {
    const { me, root } = this.manager;
    if (type !== 'USER' || isFavourite || isSameId(userid, me.modelId)) return;
    const requestId = `QOR_ComMgr_onMemberAdd_${freshTime()}`;
    root.participantManager.getCollaborationPresence({ userid }, requestId, (presence) =>
      logger.info(this.logCategory, `The presence of ${userid} is ${JSON.stringify(presence)}`),
    );
  }

  /** Somebody has left, unless he is still there under another id, such as his number. */
  #forget({ id, members }: CConversation, member: CUser): void {
    const { manager } = this;
    const participant = manager.getUserCompleteInfo(member.userid, id);
    if (!participant) return;
    const others = Object.values(members.users).filter(({ userid }) => userid !== member.userid);
    const isStillThere = others.some(({ userid }) => isSameParty(manager.getUserCompleteInfo(userid, id), participant));
    if (!isStillThere) manager.sendOnRemoveParticipantIntoCommunication(id, participant);
  }

  /** The user himself has left, and the others stay. As long as he has audio there, the host isn't told. */
  #leave(conversation: CConversation): void {
    const { manager } = this;
    const { id, members } = conversation;
    const context = manager.getConversationContext(id);
    if (context?.audioFsm.current !== 'Idle') return;
    const left = Object.keys(members.users).length;
    if (!manager.isClosing(id)) manager.sendOnCloseCommunicationEvent(id, left);
    const { owner } = context.communicationInformations;
    if (this.#isServerWithoutHistory() && manager.me.isLogin(owner) && conversation.features.im && left) {
      manager.announce('onComMg_fakeHistoryItemAdded', [conversation.historyEntry(`${id}.rep`)]);
    }
    forgetParties(context);
  }

  // Documents

  #updateDocument({ id, pendingIMMembers }: CConversation, changed: CDocument, failed: Set<string>): void {
    const { manager } = this;
    const document = new CMeetingDocument(changed, manager.root);
    manager.announce('onComMg_documentUpdated', [{ callId: id, document: document.serializeMeetingDocument() }]);
    const { status, type } = document;
    const label = conversionErrorOf(document);
    if (!label) failed.delete(document.id);
    else if (!failed.has(document.id)) {
      failed.add(document.id);
      const comment = `An error occured during upload document process ! Reason is ${label}`;
      manager.report(CBADParameterError.getNewInstance(), { label, comment, callId: id });
    }
    // Members without messages are brought into them, to see the document. Not while the user is still opening the messages.
    const isOpening = !!manager.getConversationContext(id)?.IMSessionCreatedEventToBeSent;
    const isToBeSeen = status === 'ready' || (type === 'attachment' && status !== 'error');
    if (isToBeSeen && !isOpening && Object.keys(pendingIMMembers).length) bringIn(manager, id);
  }

  // The end

  #end(conversation: CConversation): void {
    const { manager } = this;
    const { id, IMs } = conversation;
    const { gsmContext } = manager;
    const context = manager.getConversationContext(id);
    manager.closeCallToastNotification(id);
    if (context && context.audioFsm.current !== 'Idle') context.audioFsm.ev_dropped();
    manager.sendOnCloseCommunicationEvent(id, 0);
    if (context) {
      context.audioFsm.current = 'Idle';
      context.unsubscribeAll();
      delete manager.conversationContexts[id];
    }
    // After a break the server may tell of the call again under this id. The cellular call can be its line then.
    if (gsmContext?.callId === id) gsmContext.callId = undefined;
    if (this.#isServerWithoutHistory() && IMs.IMs.length) this.#keepMessages(conversation);
    manager.library.conversations.remove(id);
    if (context && this.#wasOpeningMessages(context, conversation)) manager.markAsClosing(id);
  }

  /**
   * Whether the server has yet to open messages in which nobody is: he would be alone in them now. But if he has written already,
   * that brings the others in, and into a meeting they can come by themselves.
   */
  #wasOpeningMessages({ id, manager, mediasStatus }: CConversationContext, { call, IMs }: CConversation): boolean {
    const isMeeting = !!manager.library.conferences.conferenceById[id];
    const isUsed = Object.values(call.legs).some(({ type }) => type === 'im') || IMs.IMs.some(({ out }) => out);
    return mediasStatus.im && !isMeeting && !isUsed;
  }

  // Older servers keep no history of messages

  #isServerWithoutHistory(): boolean {
    return this.manager.library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8() === false;
  }

  #keepMessages({ id, IMs }: CConversation): void {
    const { participantManager } = this.manager.root;
    const messages = IMs.IMs.map(({ from, message, time }) => ({
      senderParticipant: participantManager.serializeParticipant(participantManager.getParticipant({ userid: from })),
      message,
      time,
      msSinceFirstOf1970: time?.getTime(),
    }));
    this.manager.root.startedManager('historyManager')?.storeLocalStorageHistoryIM(`im_0.${id}`, messages);
  }
}
