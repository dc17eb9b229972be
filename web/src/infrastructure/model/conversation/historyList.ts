import { isRecord } from '../../data';
import { readScriptLiteral } from '../../formats/scriptLiteral';

/** A conversation of the past. Times are in seconds since 1970. */
export interface HistoryEntry {
  readonly id: string;
  /** The id under which the server keeps the conversation's text. */
  readonly replayId: string;
  readonly callid: string;
  readonly startUtc: number;
  /** 0 while it goes on. */
  readonly endUtc: number;
  readonly subject?: string;
  /** User ids, numbers or logins, with ";" between them. */
  readonly participants: string;
  /** The media, with ";" between them. */
  readonly features: string;
  /** The entry comes from the middleware, and the server doesn't know it. */
  readonly no_server_ref?: true;
}

/** Finds each `endUtc` without a value. Quoted texts are found as a whole, so that nothing inside them is taken for one. */
const OPEN_END = /(["']?)\bendUtc\1\s*:(?=\s*[,}])|(["'])(?:\\.|(?!\2)[^\\])*\2/gs;

/** Reads the list that the session server keeps; nothing when it can't be read. */
export function readHistoryList(text: string): HistoryEntry[] | undefined {
  if (!text) return [];
  const list = readScriptLiteral(text.replace(OPEN_END, (found) => (found.endsWith(':') ? `${found}0` : found)));
  if (!isRecord(list)) return undefined;
  const { entries } = list;
  if (!Array.isArray(entries)) return [];
  return entries.filter(isRecord).map((entry) => {
    const { callid = '' } = entry;
    return { ...entry, callid: String(callid).split('.', 1)[0] } as HistoryEntry;
  });
}
