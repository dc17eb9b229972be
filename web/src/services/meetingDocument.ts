import { logger } from '../infrastructure/logging';
import type { CDocument } from '../infrastructure/model/documents';
import { operation } from '../infrastructure/operation';
import type { ErrorLabel } from './labels';
import type { CQOR } from './qor';

/** A document as the host is told of it. */
export interface MeetingDocumentJson {
  id: string;
  name?: string;
  type?: string;
  server?: string;
  urlPattern?: string;
  downloadUrl?: string;
  downloadable: boolean;
  curPageName?: string;
  curPage: number;
  pages: number;
  status?: string;
  errorCode: string | number;
  /** The complete address of the original file. */
  currentDocDownloadUrl?: string;
  updatedBy?: string;
}

/** A document of a communication or a meeting, as it is now. */
export class CMeetingDocument {
  readonly id: string;
  readonly name: string | undefined;
  /** The communication server's address, and not the name of the server that holds the pages. */
  readonly server: string | undefined;
  readonly type: string | undefined;
  readonly urlPattern: string | undefined;
  readonly downloadUrl: string | undefined;
  readonly downloadable: boolean;
  readonly curPageName: string | undefined;
  readonly curPage: number;
  readonly pages: number;
  readonly status: string | undefined;
  readonly errorCode: string | number;
  readonly updatedBy: string | undefined;

  constructor(document: CDocument, { connectManager }: CQOR) {
    this.id = document.id;
    this.name = document.name;
    this.server = connectManager.getQadUrl();
    this.type = document.type;
    this.urlPattern = document.urlPattern;
    this.downloadUrl = document.getDownloadUrl();
    this.downloadable = !!document.original;
    this.curPageName = document.curPageName;
    this.curPage = document.curPage;
    this.pages = document.pages;
    this.status = document.status;
    this.errorCode = document.errorCode;
    this.updatedBy = document.updatedBy || undefined;
  }

  get logCategory(): string {
    return logger.Category.meetingManager;
  }

  @operation()
  serializeMeetingDocument(): MeetingDocumentJson {
    const { server, downloadUrl } = this;
    return {
      id: this.id,
      name: this.name,
      type: this.type,
      server,
      urlPattern: this.urlPattern,
      downloadUrl,
      downloadable: this.downloadable,
      curPageName: this.curPageName,
      curPage: this.curPage,
      pages: this.pages,
      status: this.status,
      errorCode: this.errorCode,
      currentDocDownloadUrl: server && downloadUrl ? server + downloadUrl : undefined,
      updatedBy: this.updatedBy,
    };
  }
}

const CONVERSION_ERRORS: Readonly<Record<number, ErrorLabel>> = {
  0: 'GLOBAL_CONVERSION_ERROR',
  10: 'INVALID_FILE_UPLOADED',
  11: 'EMPTY_FILE_UPLOADED',
  12: 'DOCUMENT_PASSWORD_PROTECTED',
  13: 'DISK_QUOTA_EXCEEDED',
};

/** Why a document couldn't be converted into pages; undefined when it could, or when the server gives no reason. */
export function conversionErrorOf({ status, errorCode }: CMeetingDocument): ErrorLabel | undefined {
  // The text "0" is a code that the server has told. The number 0 means that it has told none.
  if (status !== 'error' || !errorCode) return undefined;
  const code = Number.parseInt(String(errorCode), 10);
  if (code >= 1 && code <= 9) return 'FILE_CONVERSION_PROCESS_FAILED';
  return CONVERSION_ERRORS[code] ?? 'UNKNOWN_DOCUMENTUPLOAD_ERROR';
}
