import { isRecord } from '../../data';
import { readScriptLiteral, unescapeText } from '../../formats/scriptLiteral';

/** What can be presented: the server turns it into pages. */
const PRESENTABLE = /\.(?:pptx?|docx?|xlsx?|txt|rtf|pdf|jpe?g|png|bmp|gif)$/i;

export interface UploadOptions {
  /** The server keeps the pages only. */
  readonly no_save?: boolean;
  /** The participants can't download the file. */
  readonly no_partic_download?: boolean;
}

type UploadError = 'no_owner' | 'invalid_presentation' | 'invalid_file' | 'quota_full' | 'unknown_error';

/** What became of a file. */
export type UploadResult =
  | { readonly id: string; readonly type: 'document' | 'attachment'; readonly name: string }
  | { readonly error: UploadError; readonly name?: string };

/** What the server is to do with a file; undefined for one that is to be presented, but can't be. */
export function uploadTypeOf(fileName: string, wish?: string): 'present' | 'attach' | undefined {
  if (PRESENTABLE.test(fileName) && (!wish || wish === 'auto' || wish === 'document')) return 'present';
  return wish === 'document' ? undefined : 'attach';
}

/** The server's error codes. */
const ERRORS: Readonly<Record<string, UploadError>> = { 1: 'invalid_file', 2: 'quota_full', 3: 'quota_full' };

interface Answer {
  readonly error?: unknown;
  readonly fileId?: unknown;
  readonly type?: unknown;
  readonly fileName?: unknown;
}

/** Reads the answer to an upload. The file's own name stands in where the answer has none. */
export function readUploadAnswer(text: string, ownName = ''): UploadResult {
  const read = text.includes('<script') ? readPage(text) : readScriptLiteral(text);
  const { error, fileId, type, fileName }: Answer = isRecord(read) ? read : {};
  const name = String(fileName || ownName);
  if (Number(error ?? 0) !== 0) return { error: ERRORS[String(error)] ?? 'unknown_error', name };
  if (!fileId) return { error: 'unknown_error', name: ownName || name };
  return { id: String(fileId), type: type === 'present' ? 'document' : 'attachment', name };
}

/** Older servers answer with a page whose script sets variables. */
function readPage(page: string): Answer {
  const isSet = (name: string) => new RegExp(`\\b${name}\\s*=\\s*1\\b`).test(page);
  const textOf = (name: string) => {
    const written = new RegExp(`\\b${name}\\s*=\\s*(["'])((?:\\\\.|(?!\\1)[^\\\\])*)\\1`, 's').exec(page)?.[2];
    return written && unescapeText(written);
  };
  const isFull = isSet('g_userDiskQuotaExceeded') || isSet('g_orgDiskQuotaExceeded');
  const error = isFull ? 2 : isSet('g_uploadFailed') ? 1 : 0;
  return { error, fileId: textOf('g_fileid'), type: textOf('g_uploadType'), fileName: textOf('g_filename') };
}
