import { isRecord, present } from '../../infrastructure/data';
import { isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import type { ClientData, ClientMessage } from '../../infrastructure/model/clientMessage';
import type { CConference } from '../../infrastructure/model/conference';
import type { CDocument, CDocumentList, UploadOptions, UploadResult } from '../../infrastructure/model/documents';
import { operation } from '../../infrastructure/operation';
import { maskData } from '../../infrastructure/secrets';
import { absoluteAddress } from '../absoluteAddress';
import { Backlog } from '../backlog';
import { CBADParameterError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import { CMeetingDocument, conversionErrorOf, type MeetingDocumentJson } from '../meetingDocument';
import type { CMeetingManager } from '.';
import type { MeetingIdentity } from './descriptions';
import type { MeetingJson } from './meeting';
import { rosterIds } from './roster';

/** A document of a meeting, or what has become of a request about documents. */
export interface DocumentNews {
  readonly meetingCallId?: string;
  readonly document?: MeetingDocumentJson;
  /** The meeting to which files were uploaded. */
  readonly meeting?: MeetingJson;
  readonly error?: { readonly resultCode: string; readonly comment: string };
}

type DocumentEvent = 'onMeetingMgr_documentUpdated' | 'onMeetingMgr_documentDeleted';

/** The messages with which an owner's middleware keeps those of the invitees up to date. */
const HEADER = 'INTERNAL_MDW';
const FRAME = { names: ['jsonInfo', 'requestId'], called: true, makesRequestId: true, logged: true } as const;

/** The documents of meetings. The server tells their owner of them, who tells the others. */
export class MeetingDocuments extends ManagerPart<CMeetingManager> {
  /** The lists that are followed already. A conference keeps its list, however often it is loaded. */
  readonly #followed = new WeakSet<CDocumentList>();
  /** The server is asked for one list after the other: each meeting to which the user is invited has one. */
  readonly #refreshed = new Backlog<CDocumentList>(this.manager, (documents, done) => {
    // Without an event pipe the server would tell nobody, and all documents seem to be deleted.
    if (this.manager.root.connectManager.isQadConnected()) documents.refresh(undefined, done);
    else done();
  });

  override start(): void {
    const { manager } = this;
    manager.library.clientMessage.follow(HEADER, (message) => this.#take(message));
    manager.hear(manager.root.connectManager, 'onConnectionMgr_Disconnect', ({ cause }) => {
      // Only the web services are lost: the event pipe lives on.
      if (cause === 'ZUK_BREAKDOWN') return;
      // The documents of his own meetings aren't asked for again.
      const others = Object.values(manager.library.conferences.conference).filter((held) => !manager.isOwn(held));
      for (const { documents } of others) documents?.doubt();
    });
  }

  override forgetUser(): void {
    this.#refreshed.clear();
  }

  // Following them

  followDocuments({ id = '', documents }: CConference): void {
    if (!documents || this.#followed.has(documents)) return;
    this.#followed.add(documents);
    const { manager } = this;
    // The subscriptions end with the list.
    manager.hear(documents, 'onDocumentUpdate', (document) => this.#update(id, document), { subscriber: documents });
    manager.hear(documents, 'onDocumentDelete', (document) => this.#remove(id, document), { subscriber: documents });
  }

  /** Has the server tell of the meeting's documents again, in their turn. */
  refreshDocuments({ documents }: CConference): void {
    if (documents) this.#refreshed.add(documents);
  }

  #update(meetingCallId: string, changed: CDocument): void {
    const { manager } = this;
    const document = new CMeetingDocument(changed, manager.root);
    const news = { meetingCallId, document: document.serializeMeetingDocument() };
    manager.announce('onMeetingMgr_documentUpdated', [news]);
    const conference = this.#ownConference(meetingCallId);
    if (!conference) return;
    const label = conversionErrorOf(document);
    if (label) {
      const comment = `An error occured during upload document process ! Reason is ${label}`;
      manager.report(CBADParameterError.getNewInstance(), { label, comment, callId: meetingCallId });
    }
    if (document.status === 'ready') this.#tellInvitees(conference, { action: 'refreshMeetingDocList', meetingCallId });
  }

  #remove(meetingCallId: string, removed: CDocument): void {
    const { manager } = this;
    const document = new CMeetingDocument(removed, manager.root).serializeMeetingDocument();
    const dataToForward = { meetingCallId, document };
    manager.announce('onMeetingMgr_documentDeleted', [dataToForward]);
    const conference = this.#ownConference(meetingCallId);
    if (conference) {
      this.#tellInvitees(conference, { action: 'OneRemovedDocIntoMeeting', meetingCallId, dataToForward });
    }
  }

  #ownConference(callId: string): CConference | undefined {
    const conference = this.manager.findConference({ callId });
    return conference && this.manager.isOwn(conference) ? conference : undefined;
  }

  // What middlewares tell each other

  #tellInvitees({ roster }: CConference, data: Omit<ClientData, 'header'>): void {
    const { root, library } = this.manager;
    const recips = [...rosterIds(roster)].flatMap((invited) => {
      const { type, userid } = root.participantManager.party(invited) ?? {};
      return type === 'USER' && userid ? userid : [];
    });
    library.clientMessage.send({ data: { header: HEADER, ...data }, recips });
  }

  #take(message: ClientMessage): void {
    const { manager } = this;
    const { action, meetingCallId, dataToForward } = message.data;
    if (typeof meetingCallId !== 'string' || !meetingCallId) return;
    const isRemoval = action === 'OneRemovedDocIntoMeeting' && isRecord(dataToForward);
    if (!isRemoval && action !== 'refreshMeetingDocList') return;
    logger.info(this.logCategory, () => `A client tells of documents : ${JSON.stringify(maskData(message, true))}`);
    const callId = isRemoval ? String(dataToForward['meetingCallId']) : meetingCallId;
    const conference = manager.findConference({ callId });
    if (isRemoval) {
      // Where the meeting is known, only its owner may tell that a document has gone.
      if (conference && !isSameId(message.sender, conference.owner)) {
        logger.warn(this.logCategory, `${message.sender} doesn't own ${callId}`);
        return;
      }
      manager.announce('onMeetingMgr_documentDeleted', [dataToForward]);
      const { document } = dataToForward;
      if (isRecord(document)) conference?.documents?.forget(String(document['id']));
    }
    if (conference && !manager.isOwn(conference)) this.refreshDocuments(conference);
  }

  // What the host asks for

  /** Gives what the host needs to upload a file by itself, to a meeting or to a communication. */
  @operation(FRAME)
  getUploadParams(
    jsonInfo: { callId?: string; fileName: string; uploadType?: string; options?: UploadOptions },
    requestId?: string,
  ): ReturnType<CDocumentList['getUploadParams']> | undefined {
    const { manager } = this;
    const { callId, fileName, uploadType, options } = jsonInfo;
    const conference = callId ? manager.findConference({ callId }) : undefined;
    const conversation = manager.library.conversations.getConversation(callId);
    const { documents, owner = '' } = conference?.documents
      ? conference
      : { documents: conversation?.documents, owner: conversation?.call.owner };
    const uploadParams = documents?.getUploadParams(fileName, owner, uploadType ?? 'document', options);
    if (!uploadParams) logger.error(this.logCategory, 'Conference or Conversation not found in getUploadParams');
    manager.announce('onMeetingMgr_uploadParams', [present({ requestId, uploadParams })]);
    return uploadParams;
  }

  /** Uploads files. The documents that they become are told of as they come. */
  @operation({ ...FRAME, answer: false })
  addDocument(jsonInfo: MeetingIdentity & { listFiles?: ArrayLike<File> }, _requestId?: string): boolean {
    const { manager } = this;
    const { callId, vanity, listFiles } = jsonInfo;
    const event = 'onMeetingMgr_documentUpdated';
    if (!callId && !vanity) {
      const comment = "Can't add document in a meeting without identifier (callId or vanity)";
      this.#refuse(event, { resultCode: 'NO_MEETING_CALLID', comment }, `${comment} !`);
    }
    const conference = manager.findConference(jsonInfo);
    if (!conference) {
      const comment = "Meeting of document to add doesn't exist";
      const error = { resultCode: 'UNKNOWN_MEETING', comment };
      return this.#refuse(event, error, `${comment} !! ==> do nothing!`, callId);
    }
    if (!listFiles?.length) {
      const error = { resultCode: 'NO_FILE', comment: "Can't add document without file" };
      return manager.endWith(event, [present({ meetingCallId: callId, error })]);
    }
    this.#upload(conference, listFiles);
    return true;
  }

  /** The documents go when the server says so. */
  @operation({ ...FRAME, answer: false })
  deleteDocument(
    jsonInfo: MeetingIdentity & { docId?: Parameters<CDocumentList['deleteDocs']>[0] },
    _requestId?: string,
  ): boolean {
    const { manager } = this;
    const { callId, docId } = jsonInfo;
    const event = 'onMeetingMgr_documentDeleted';
    if (!callId) {
      const error = {
        resultCode: 'NO_MEETING_CALLID',
        comment: "Can't delete document in a meeting without call identifier",
      };
      return this.#refuse(event, error, "Can't delete document in a meeting without callId !");
    }
    const conference = manager.findConference({ callId });
    if (!conference) {
      const comment = "Meeting of document to delete doesn't exist";
      const error = { resultCode: 'UNKNOWN_MEETING', comment };
      return this.#refuse(event, error, `${comment} !! ==> do nothing!`, callId);
    }
    conference.documents?.deleteDocs(docId);
    return true;
  }

  @operation('docu')
  getAbsoluteUrlDocument(docu: string): string {
    return typeof docu === 'string' ? absoluteAddress(this.manager.root, docu) : docu;
  }

  /** Tells why in the event of the documents first, and then in the error event. */
  #refuse(event: DocumentEvent, error: NonNullable<DocumentNews['error']>, comment: string, callId?: string): never {
    this.manager.announce(event, [present({ meetingCallId: callId, error })]);
    return this.manager.refuse(CBADParameterError.getNewInstance(), comment, { callId });
  }

  #upload(conference: CConference, files: ArrayLike<File>): void {
    const { manager } = this;
    const meeting = manager.meetingOf(conference);
    const uploaded = (results: UploadResult | UploadResult[]) => {
      const failures = [results].flat().flatMap((result) => {
        const failed = 'error' in result;
        if (failed) logger.warn(this.logCategory, `File upload failed for ${result.name}, Error=${result.error}`);
        else logger.info(this.logCategory, `The file ${result.name} is uploaded as ${result.id}`);
        return failed ? `upload error for ${result.name}:${result.error}` : [];
      });
      const error = failures.length ? { resultCode: 'FILE_UPLOAD_FAILED', comment: failures.join('') } : undefined;
      manager.announce('onMeetingMgr_documentUpdated', [present({ meeting, error })]);
    };
    const { participant } = manager.root.participantManager.localParticipant;
    if (conference.documents) conference.documents.upload(files, participant?.userid, uploaded);
    else logger.info(this.logCategory, 'No conference documents');
  }
}
