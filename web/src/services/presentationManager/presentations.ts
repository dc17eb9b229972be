import type { CConversation } from '../../infrastructure/model/conversation';
import type { CDocument } from '../../infrastructure/model/documents';
import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import { CMeetingDocument } from '../meetingDocument';
import type { CPresentationManager, PresentationInfo } from '.';
import { tellDrawings } from './drawings';

/** Follows which documents are shown in the user's communications. */
export class Presentations extends ManagerPart<CPresentationManager> {
  override start(): void {
    const { manager } = this;
    const follow = (conversation: CConversation) => this.#follow(conversation);
    manager.hear(manager.library.conversations, 'onNewConversation', follow, { report: 'record' });
    manager.hear(manager.wanted('communicationManager'), 'onComMg_IMSessionCreated', ({ callId }) => {
      if (!manager.presentationContexts[callId]) return;
      delete manager.presentationContexts[callId];
      manager.wanted('communicationManager')?.sendIM({ sessionId: callId, message: '', onlyOnline: true });
    });
  }

  /** Tells the host of a presentation that had begun before the user came into its communication. */
  @operation({ names: ['params'], report: 'record' })
  sendEventPresentation(params: PresentationInfo): void {
    const event = 'onPresentationMgr_presentationStarted';
    const line = () => `CPresentationManager:: receive order to send the event ${event} : ${JSON.stringify(params)}`;
    this.manager.announce(event, [params], line);
  }

  #follow(conversation: CConversation): void {
    const { manager } = this;
    const { id: callId, documents } = conversation;
    const hearing = { subscriber: conversation, report: 'record' } as const;
    let hasBegun = false;
    const turn = (document: CDocument | undefined, docsId: string) => {
      documents.presentationWasOnBeforeDisconnection = false;
      const isFirst = !hasBegun;
      hasBegun = !!document;
      if (document) this.#turn(conversation, this.#describe(callId, document, docsId), isFirst);
      else {
        const event = 'onPresentationMgr_presentationStopped';
        manager.announce(event, [callId], `PresentationMgr_EVENT ==> send event ${event} for callId =${callId}`);
      }
    };
    manager.hear(documents, 'onPageChange', turn, hearing);
    const change = (amIPresenter: boolean, presenter: string) =>
      manager.announce('onPresentationMgr_presenterChanged', [{ callId, amIPresenter, presenter }]);
    manager.hear(documents, 'onPresenterChanged', change, hearing);
    const draw = (action: string, { id: docId }: CDocument, page: number, drawn: readonly unknown[]) =>
      tellDrawings(manager, { callId, docId, page }, action, drawn);
    manager.hear(documents, 'onAnnotationUpdate', draw, hearing);
  }

  /** Tells the host of a new page. A user who has left his own conference is told when he comes back into it. */
  #turn({ call }: CConversation, info: PresentationInfo, isFirst: boolean): void {
    const { manager } = this;
    if (!call.hasOwnerLeft()) {
      const event = isFirst ? 'onPresentationMgr_presentationStarted' : 'onPresentationMgr_onPageChanged';
      manager.announce(event, [info]);
    } else if (call.bix_conference) manager.wanted('communicationManager')?.updateAndStorePresentationInfo(info);
  }

  #describe(callId: string, document: CDocument, docId: string): PresentationInfo {
    const { participantManager } = this.manager.root;
    const meetingDoc = new CMeetingDocument(document, this.manager.root).serializeMeetingDocument();
    const { server, id, curPageName, pages } = meetingDoc;
    const isKnown = server && docId && id && curPageName;
    const addressOf = (pageName: string) => `${server}/slides/${docId}/${id}/${pageName}`;
    const extension = curPageName?.split('.')[1] ?? '';
    const reader = participantManager.party(document.updatedBy);
    return {
      callId,
      meetingDoc,
      docId,
      currentPageUrl: isKnown ? addressOf(curPageName) : undefined,
      pagesUrls: isKnown ? Array.from({ length: pages }, (_, index) => addressOf(`${index + 1}.${extension}`)) : [],
      activeReader: reader && participantManager.serializeParticipant(reader),
    };
  }
}
