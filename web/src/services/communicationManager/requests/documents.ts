import { logger } from '../../../infrastructure/logging';
import type { CConversation } from '../../../infrastructure/model/conversation';
import type { CDocument, UploadOptions, UploadResult } from '../../../infrastructure/model/documents';
import { type Failure, guard, operation } from '../../../infrastructure/operation';
import { runningOperation } from '../../../infrastructure/runningOperations';
import type { ErrorLabel } from '../../labels';
import { ManagerPart } from '../../managerParts';
import { CMeetingDocument } from '../../meetingDocument';
import type { CCommunicationManager } from '..';

/** Files that a leader adds to a communication. */
interface NewDocuments {
  readonly callId?: string;
  readonly listFiles?: ArrayLike<File>;
  /** "document", "attachment" or "auto": one for each file, or one for all. */
  readonly types?: string | readonly (string | undefined)[];
  readonly options?: UploadOptions;
}

/** The ids of documents, or their records. One text may hold several ids, with ";" between them. */
type DocumentIds = string | readonly (string | Pick<CDocument, 'id'>)[];

/** The operations whose outcome the host waits for, as their failures name them. */
const WAITED_FOR: Readonly<Record<string, string>> = {
  addDocument: 'addDocument()',
  uploadFilesIntoCommunication: 'uploadFilesIntoCommunication() / upload callback',
};

/** Tells the host of all documents. The server doesn't repeat them for whoever comes back. */
export function showDocuments(manager: CCommunicationManager, { id, documents }: CConversation): void {
  for (const shown of Object.values(documents.docs)) {
    const document = new CMeetingDocument(shown, manager.root).serializeMeetingDocument();
    manager.announce('onComMg_documentUpdated', [{ callId: id, document }]);
  }
}

/** The host's requests for the documents of a communication. `conversations.ts` tells what becomes of these, whoever asked. */
export class Documents extends ManagerPart<CCommunicationManager> {
  override operationFailed(failure: Failure): void {
    super.operationFailed(failure);
    const { name, args } = failure.call;
    const place = WAITED_FOR[name];
    const callId = name === 'addDocument' ? (args[0] as NewDocuments | undefined)?.callId : (args[0] as string);
    if (!place) return;
    this.#tellFailure(callId, 'INTERNAL_MIDDLEWARE_ERROR', `CCommunicationManager::${place} : ${failure.message}`);
  }

  /** True once the upload has begun. */
  @operation({ names: ['params'], called: true, logged: true })
  addDocument({ callId, listFiles, types, options }: NewDocuments): boolean {
    if (!callId) {
      const comment = "Can't add document in a communication without call identifier";
      return this.#tellFailure(undefined, 'NO_COMMUNICATION_CALLID', comment);
    }
    const conversation = this.#needLeader(callId, 'ADD_DOCUMENT_NOT_ALLOWED');
    if (!listFiles?.length) return this.#tellFailure(callId, 'NO_FILE', "Can't add document without file");
    const tell = (results: UploadResult | UploadResult[]) => this.#uploadFilesIntoCommunication(callId, results);
    conversation.documents.upload(listFiles, conversation.call.owner, tell, types, options);
    return true;
  }

  /** True once the server has been asked. */
  @operation({ names: ['params'], called: true, logged: true })
  deleteDocument({ callId, listFiles }: { callId?: string; listFiles?: DocumentIds }): boolean {
    const { manager } = this;
    if (!callId) {
      const comment = "Can't delete document in a conversation without call identifier";
      manager.announce('onComMg_documentDeleted', [{ error: { resultCode: 'NO_MEETING_CALLID', comment } }]);
      return false;
    }
    this.#needLeader(callId, 'DELETE_DOCUMENT_NOT_ALLOWED').documents.deleteDocs(listFiles);
    return true;
  }

  #needLeader(callId: string, label: ErrorLabel): CConversation {
    const { manager } = this;
    const conversation = manager.library.conversations.getConversation(callId);
    if (conversation && manager.amIaLeader(callId)) return conversation;
    const comment = `CommunicationManager::${runningOperation()?.name}() : Operation allowed only for a leader !`;
    return manager.refuse(label, comment);
  }

  /** Tells the host how an upload has ended, once each file has its result. */
  readonly #uploadFilesIntoCommunication = guard(
    this,
    'uploadFilesIntoCommunication',
    (callId: string, results: UploadResult | UploadResult[]): void => {
      const failed = [results].flat().flatMap((result) => {
        if ('error' in result) return `Upload failed for ${result.name}, error=${result.error}`;
        logger.info(this.logCategory, `${result.name} has been uploaded into ${callId}`);
        return [];
      });
      if (failed.length) this.#tellFailure(callId, 'FILE_UPLOAD_FAILED', failed.join(''));
      else this.manager.announce('onComMg_documentAdded', [{ callId }]);
    },
    { names: ['callId', 'results'], report: 'event' },
  );

  #tellFailure(callId: string | undefined, resultCode: string, comment: string): false {
    this.manager.announce('onComMg_documentAdded', [{ callId, error: { resultCode, comment } }]);
    return false;
  }
}
