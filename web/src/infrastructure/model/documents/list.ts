import { clear, type KeyedRecord, keyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { readScriptLiteral } from '../../formats/scriptLiteral';
import { joinList, wholeNumber } from '../../formats/texts';
import { listOf, type XmlRecord } from '../../formats/xmlRecord';
import { logger } from '../../logging';
import { guard, messageOf, operation } from '../../operation';
import { type CommandArguments, type CQORServer, hear } from '../../server';
import type { SerializeRecord } from '../../storage/serialize';
import { Undertaking } from '../../undertaking';
import { CDocument } from './document';
import { readUploadAnswer, type UploadOptions, type UploadResult, uploadTypeOf } from './upload';

const EVENTS = {
  onDocumentUpdate: event<[document: CDocument]>(),
  onDocumentDelete: event<[document: CDocument]>(),
  /** Another page is shown. Without a document the presentation has ended. */
  onPageChange: event<[document: CDocument | undefined, docsId: string]>(),
  /** Drawings on the page that is shown. `action` is "add", "get" or "clear", or "bad_data" for a text that can't be read. */
  onAnnotationUpdate: event<[action: string, document: CDocument, page: number, drawn: unknown[]]>(),
  onPresenterChanged: event<[amIPresenter: boolean, presenter: string]>(),
};

const KINDS = ['document', 'attachment', 'poll', 'whiteboard'];
const UPLOAD = 'buddies_attach';
/** Milliseconds within which the server announces the documents, once it has answered to the request for them. */
const ANNOUNCING = 30_000;

/** The documents of a conversation or a conference, which of them is presented, and by whom. */
export class CDocumentList extends CEventDispatcher<typeof EVENTS> {
  readonly docs: KeyedRecord<CDocument> = keyedRecord();
  /** The server's id for the whole set. */
  docsId: string | undefined;
  currentDocId: string | undefined;
  /** Who controls the presentation. */
  presenter = '';
  amIPresenter = true;
  /** Who holds the laser pointer. */
  laserOwner: string | undefined;
  /** Set while nobody knows whether a presentation has lived through a break of the connection. */
  presentationWasOnBeforeDisconnection: boolean | undefined;
  /** Documents, by id, that the server hasn't announced again since the last refresh, or since the connection broke. */
  readonly #former = keyedRecord<CDocument>();
  /** The connection has broken: any of these documents may have been deleted during the break. */
  #isDoubtful = false;
  /** A refresh, until the server has announced the documents. Another refresh ends the wait for that, and so does a break. */
  readonly #refreshing = new Undertaking();
  readonly #callid: string;
  readonly #server: CQORServer;
  readonly #pendingMembers: KeyedRecord<{ readonly userid?: string }>;

  /** `pendingMembers` are a conversation's members whom no message reaches yet: a change of page invites them. */
  constructor(callid: string, server: CQORServer, pendingMembers: KeyedRecord<{ readonly userid?: string }> = {}) {
    super(EVENTS);
    this.#callid = callid;
    this.#server = server;
    this.#pendingMembers = pendingMembers;
    hear(
      this,
      server,
      {
        AddDocument: (_callid, type, docsId, serverName, id, name, pages, status, errorCode, original) => {
          this.docsId = docsId;
          const document = this.#docOf(id);
          Object.assign(document, { type, server: serverName, id, name, status, errorCode: errorCode ?? 0 });
          document.pages = wholeNumber(pages);
          if (original) document.original = original;
          this.dispatch('onDocumentUpdate', [document]);
        },
        UpdatePresentation: (_callid, docsId, serverName, id, page, pageName, hasWhiteboard, updatedBy, name) => {
          // The end of a presentation may come without the id of the set, which the next presentation needs.
          this.docsId = docsId || this.docsId;
          this.currentDocId = id;
          if (!id) {
            this.dispatch('onPageChange', [undefined, docsId]);
            return;
          }
          const document = this.#docOf(id);
          document.server = serverName;
          document.curPage = wholeNumber(page);
          document.curPageName = pageName;
          document.hasWhiteboard = hasWhiteboard ?? false;
          if (updatedBy) document.updatedBy = updatedBy;
          document.name ||= name;
          this.dispatch('onPageChange', [document, docsId]);
        },
        DeleteDocument: (_callid, id) => {
          const document = this.docs[id] ?? this.#former[id];
          if (!document) return;
          this.forget(id);
          this.dispatch('onDocumentDelete', [document]);
        },
        UpdateAnnotation: (_callid, action, id, page, data) => this.#annotate(action, id, wholeNumber(page), data),
      },
      { about: callid },
    );
  }

  get logCategory(): string {
    return logger.Category.documents;
  }

  get _sSerialize(): SerializeRecord {
    return { listConstructors: { docs: ({ docsId }) => new CDocument(docsId as string) } };
  }

  /**
   * Has the server announce the documents again; of a conference, named by its access code, only its presentation. `done`
   * runs at the answer, before the documents are there.
   */
  @operation()
  refresh(vanity?: string, done?: () => void): void {
    if (vanity) {
      this.#server.sendBIX(undefined, done, 'bix', { vanity, documents: 'presentation' });
      return;
    }
    this.#refreshing.begin();
    // The event pipe may be broken already without anybody's knowing: then no announcement arrives.
    Object.assign(this.#former, this.docs);
    clear(this.docs);
    const settle = this.#refreshing.whileCurrent(guard(this, 'settle', () => this.#settle()));
    this.#send('get_document_list', { callid: this.#callid }, (_text, success) => {
      if (success && this.#isDoubtful) setTimeout(this.#server.user.whileCurrent(settle), ANNOUNCING);
      done?.();
    });
  }

  /** Must be called when the connection breaks: the next refresh then shows which documents were deleted during the break. */
  @operation()
  doubt(): void {
    // The description of a conference may replace the documents before the refresh.
    Object.assign(this.#former, this.docs);
    this.#isDoubtful = true;
    this.#refreshing.begin();
  }

  /** Drops a document without announcing that: the caller knows already that it is deleted. */
  forget(id: string): void {
    delete this.docs[id];
    delete this.#former[id];
  }

  getCurrentDoc(): CDocument | undefined {
    return this.currentDocId ? this.docs[this.currentDocId] : undefined;
  }

  /** Ends the presentation. */
  @operation()
  stop(): void {
    const document = this.getCurrentDoc();
    if (!document) return;
    this.#send('control_presentation', {
      mode: 'stop',
      server: document.server ?? '',
      documents_id: this.docsId ?? '',
    });
  }

  /** Shows a page to everybody. False when the user may not, nothing while the document isn't ready. */
  @operation()
  changePage(
    id: string,
    page: number | string,
    recips: readonly string[] = [],
    privs: readonly string[] = [],
  ): boolean | undefined {
    const document = this.docs[id];
    if (!this.amIPresenter || !document) return false;
    if (document.status !== 'ready') {
      logger.info(this.logCategory, "CDocumentList::changePage : status of doc != 'ready'");
      return undefined;
    }
    const pending = Object.values(this.#pendingMembers).map(({ userid }) => userid);
    this.#send('control_presentation', {
      mode: 'change',
      server: document.server ?? '',
      documents_id: this.docsId ?? '',
      document: id,
      callid: this.#callid,
      recips: joinList([...recips, ...pending]),
      privs: joinList(privs),
      page,
    });
    return true;
  }

  /** Hands the presentation over. */
  @operation()
  setPresenter(login: string): void {
    this.#send('change_presentation_controller', { callID: this.#callid, controller: login });
  }

  /** Reads, adds to or clears what is drawn on a page. */
  @operation()
  annotate(id: string, page: number | string, action: string, data = ''): boolean {
    if (!this.docs[id]) return false;
    this.#send('control_presentation', {
      mode: 'annotate',
      annotate_mode: action,
      annotate_data: data,
      documents_id: this.docsId ?? '',
      document: id,
      page,
      callid: this.#callid,
    });
    return true;
  }

  @operation()
  deleteDocs(docs: string | Pick<CDocument, 'id'> | readonly (string | Pick<CDocument, 'id'>)[] | undefined): void {
    const ids = [docs ?? []].flat().map((document) => (typeof document === 'string' ? document : document.id));
    if (ids.length) this.#send('delete_document', { id: joinList(ids), callid: this.#callid });
  }

  /** The callback gets one result for one file, and a list for several. The files may be those of a browser's input field. */
  upload(
    files: File | ArrayLike<File>,
    owner: string | undefined,
    callback: (result: UploadResult | UploadResult[]) => void,
    types?: string | readonly (string | undefined)[],
    options?: UploadOptions,
  ): void {
    const report = guard(this, 'upload_callback', callback);
    if (!owner) {
      report({ error: 'no_owner' });
      return;
    }
    const wanted = 'length' in files ? Array.from(files) : [files];
    const wishes = [types].flat();
    const results: UploadResult[] = [];
    const end = () => report(wanted.length === 1 ? (results[0] as UploadResult) : results);
    const accepted = wanted.flatMap((file, index) => {
      const prepared = this.#prepare(file, owner, wishes[index] ?? wishes[0], options);
      if (prepared instanceof FormData) return { name: file.name, form: prepared };
      results.push(prepared);
      return [];
    });
    if (!accepted.length) setTimeout(end, 1);
    for (const { name, form } of accepted) {
      const onAnswer = (text: string, success: boolean) => {
        results.push(success ? readUploadAnswer(text, name) : { error: 'invalid_file', name });
        if (results.length === wanted.length) end();
      };
      this.#server.sendForm(onAnswer, UPLOAD, form);
    }
  }

  /** What the host needs to upload a file by itself. */
  getUploadParams(fileName: string, owner: string, type?: string, options?: UploadOptions) {
    return {
      action: this.#server.formAddress(UPLOAD),
      params: {
        callid: this.#callid,
        owner,
        proxyUser: owner,
        display: 'json',
        mode: 'attach',
        action: 'attach',
        uploadType: uploadTypeOf(fileName, type),
        ...(!options?.no_save && { file_save_original: 'true' }),
        ...(options?.no_partic_download && { block_partic_download: 'true' }),
      },
      file_param: 'file',
    };
  }

  processUploadResults(text: string): UploadResult {
    return readUploadAnswer(text);
  }

  /** Takes a conference's documents from the conferencing interface. If they can't be read it is loaded without them. */
  @operation()
  loadFromXml(xml: XmlRecord): void {
    this.docsId = xml.$attr?.['id'];
    for (const type of KINDS) {
      for (const { $attr = {}, name, original, pages, status } of listOf(xml[type])) {
        const document = new CDocument(this.docsId);
        document.type = type;
        document.id = $attr['id'] ?? '';
        document.server = $attr['server'];
        document.name = name?.$text;
        document.original = original?.$text;
        document.pages = wholeNumber(pages?.$attr?.count);
        document.status = status?.$attr?.type;
        document.errorCode = status?.$attr?.code ?? 0;
        this.docs[document.id] = document;
      }
    }
    const current = xml['current']?.$attr;
    if (!current) return;
    this.currentDocId = current.document;
    const document = this.getCurrentDoc();
    if (document) document.curPage = wholeNumber(current.page);
  }

  /** Takes over whether the user controls the presentation, and who does when that is known. */
  updatePresenter(amIPresenter: boolean, presenter = this.presenter): void {
    if (amIPresenter === this.amIPresenter && presenter === this.presenter) return;
    this.amIPresenter = amIPresenter;
    this.presenter = presenter;
    this.dispatch('onPresenterChanged', [amIPresenter, presenter]);
  }

  #settle(): void {
    const deleted = Object.values(this.#former).filter(({ id }) => !this.docs[id]);
    clear(this.#former);
    this.#isDoubtful = false;
    for (const document of deleted) this.dispatch('onDocumentDelete', [document]);
  }

  #docOf(id: string): CDocument {
    const known = this.docs[id];
    if (known) return known;
    // A document that is being presented stays at its page.
    const document = this.#former[id] ?? new CDocument(this.docsId);
    delete this.#former[id];
    document.id = id;
    this.docs[id] = document;
    return document;
  }

  #annotate(action: string, id: string | undefined, page: number, data = ''): void {
    const document = this.getCurrentDoc();
    const isClear = action === 'clear';
    if (!document || document.id !== id || document.curPage !== page || !(data || isClear)) return;
    document.annotation[page] = (isClear ? '' : (document.annotation[page] ?? '')) + data;
    // In `data` each drawn record ends with a comma.
    const drawn = readScriptLiteral(`[${data}]`);
    const isRead = Array.isArray(drawn);
    this.dispatch('onAnnotationUpdate', [isRead ? action : 'bad_data', document, page, isRead ? drawn : []]);
  }

  /** The form that uploads a file, or why it isn't sent. */
  #prepare(
    file: File,
    owner: string,
    type: string | undefined,
    options: UploadOptions | undefined,
  ): FormData | UploadResult {
    const { name } = file;
    const { params, file_param } = this.getUploadParams(name, owner, type, options);
    if (!params.uploadType) return { error: 'invalid_presentation', name };
    try {
      const form = new FormData();
      for (const [field, value] of Object.entries(params)) form.append(field, String(value));
      form.append(file_param, file, name);
      return form;
    } catch (error) {
      logger.error(this.logCategory, `!!! CATCH ERROR in CDocumentList::upload() : ${messageOf(error)}`);
      return { error: 'unknown_error', name };
    }
  }

  #send(action: string, fields: CommandArguments, done?: (text: string, success: boolean) => void): void {
    this.#server.send(undefined, done, action, fields);
  }
}
