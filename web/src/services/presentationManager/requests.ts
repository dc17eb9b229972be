import type { CConversation } from '../../infrastructure/model/conversation';
import { operationsOf } from '../../infrastructure/operation';
import { runningOperation } from '../../infrastructure/runningOperations';
import type { ErrorLabel } from '../labels';
import type { CPresentationManager } from '.';

interface InCall {
  readonly callId?: string;
}

interface OnPage extends InCall {
  readonly documentId: string;
  /** The first page is 1. */
  readonly page: number;
}

/** Ends the running operation with an error unless the user leads the communication. */
function needLeader(manager: CPresentationManager, { callId }: InCall, label: ErrorLabel): void {
  if (manager.wanted('communicationManager')?.amIaLeader(callId) !== false) return;
  manager.refuse(label, `PresentationManager::${runningOperation()?.name}() : Operation allowed only for a leader !`);
}

/** An operation that only a leader may use. Without a communication manager nobody knows who leads, and it does nothing. */
export function forLeaders<P extends InCall>(
  manager: CPresentationManager,
  label: ErrorLabel,
  does: (conversation: CConversation, params: P, requestId?: string) => void,
) {
  return request((params: P, requestId?: string): void => {
    if (!params.callId) {
      const comment = `PresentationManager::${runningOperation()?.name}() : Missing callId parameter !`;
      manager.refuse('MISSING_CALLID_PARAMETER', comment, { requestId: '' });
    }
    needLeader(manager, params, label);
    const conversation = manager.library.conversations.getConversation(params.callId);
    if (conversation && manager.root.startedManager('communicationManager')) does(conversation, params, requestId);
  });
}

function request<P extends InCall>(does: (params: P, requestId?: string) => void) {
  return { names: ['params', 'requestId'], report: 'record', logged: true, does } as const;
}

/**
 * What the host asks for in a presentation. The server then tells everybody of the page that is shown, and of what is
 * drawn on it.
 */
export function presentationRequests(manager: CPresentationManager) {
  const { conversations } = manager.library;
  return operationsOf(manager, {
    startPresentation: request((params: InCall & { documentId: string }, requestId): void => {
      needLeader(manager, params, 'START_PRESENTATION_NOT_ALLOWED');
      const conversation = conversations.getConversation(params.callId);
      if (!conversation) return;
      if (manager.root.traits.presentsInMessages) openMessages(manager, conversation, requestId);
      conversation.documents.changePage(params.documentId, 1);
    }),
    stopPresentation: forLeaders<InCall>(manager, 'STOP_PRESENTATION_NOT_ALLOWED', ({ documents }) => documents.stop()),
    gotoPage: request(({ callId, documentId, page }: OnPage): void => {
      const documents = conversations.getConversation(callId)?.documents;
      if (!documents) return;
      const refuse = (label: ErrorLabel, reason: string) =>
        manager.refuse(label, `PresentationManager::gotoPage()) : ${reason}`);
      const { pages } =
        documents.docs[documentId] ??
        refuse(
          'WRONG_DOCUMENT_ID',
          "Provided documentId reference doesn't refer to any document in this conversation.",
        );
      // `null` is refused here: it would pass as a number below `pages`.
      if (page === null || !(page <= pages))
        refuse('WRONG_PAGE_NUMBER', "You try to access to a page which doesn't exist in this document.");
      documents.changePage(documentId, page);
    }),
    getAnnotationsForPage: request(({ callId, documentId, page }: OnPage) => {
      conversations.getConversation(callId)?.documents.annotate(documentId, page, 'get');
    }),
    annotatePage: forLeaders(
      manager,
      'ANNOTATE_PAGE_NOT_ALLOWED',
      ({ documents }, { documentId, page, data }: OnPage & { data: string }) =>
        documents.annotate(documentId, page, 'add', data),
    ),
    clearAnnotations: forLeaders(
      manager,
      'CLEAR_ANNOTATION_NOT_ALLOWED',
      ({ documents }, { documentId, page }: OnPage) => documents.annotate(documentId, page, 'clear'),
    ),
    eraseAnnotation: forLeaders(
      manager,
      'ERASE_ANNOTATION_NOT_ALLOWED',
      ({ documents }, { documentId, page, objectId }: OnPage & { objectId: string | number }) =>
        documents.annotate(documentId, page, 'add', eraser(objectId)),
    ),
  });
}

/** Opens the conversation's messages, since the presentation is shown to those who take part in them. */
function openMessages(manager: CPresentationManager, { id, members, call }: CConversation, requestId?: string): void {
  manager.presentationContexts[id] = true;
  const leg = call.getMyLeg('im');
  if (leg && !leg.isDisconnected()) return;
  const userIds = Object.values(members.users).flatMap(({ userid }) => userid ?? []);
  manager.wanted('communicationManager')?.openIMSessionMultipleUsers(userIds, id, requestId);
}

/** A drawing that erases the one with this id. A member's client has chosen the id: any text, or a number. */
function eraser(objectId: string | number): string {
  const id = /^-?(?:0|[1-9]\d*)$/.test(String(objectId)) ? objectId : JSON.stringify(String(objectId));
  const drawing = `{id:${id},type:"erase"}`;
  return `${drawing.length + 1},${drawing},\n`;
}
