import { keyedRecord } from '../../data';
import { wholeNumber } from '../../formats/texts';
import { CDocument } from '../documents';
import { CIM, type MessageDetails } from '../im';

type Fields = Partial<Record<string, string>>;
type Steps = Readonly<Record<string, (fields: Fields) => void>>;

/** Hears what a text tells beside messages, and answers what the reader must know. */
interface Hearer {
  isOwnUser(userid: string | undefined): boolean;
  /** The number of the next message. */
  nextNumber(): number;
  onBegin(continuousChat: number, rssId: string | undefined): void;
  /** Takes a file that is still there. */
  onDocument(document: CDocument): void;
}

/** Milliseconds within which a message of the user's own that comes twice counts as one. */
const ECHO = 4501;

/**
 * Reads the text that the session server keeps of a conversation. Each record is a line with its name, and for each field a
 * line that begins with a tab. `withDetails` also reads what the text tells of files, polls, calls and departures.
 */
export function readTextHistory(text: string, hearer: Hearer, withDetails = false) {
  const messages: CIM[] = [];
  /** The files, by id and by name. */
  const files = new Map<string | undefined, CDocument>();
  let last: CIM | undefined;
  let nextReplayId: string | undefined;

  const make = (type: string, from: string | undefined, time: string | undefined, data: MessageDetails = {}) => {
    const seconds = Number.parseInt(time ?? '', 10);
    return Object.assign(new CIM(), {
      id: `hist${hearer.nextNumber()}`,
      type,
      from: from ?? '',
      time: Number.isNaN(seconds) ? undefined : new Date(seconds * 1000),
      data,
    });
  };
  const isEcho = (im: CIM) =>
    im.out && im.from === last?.from && im.message === last.message && Number(im.time) - Number(last.time) < ECHO;

  const steps: Steps = {
    AddMessage({ from, to = '', message = '', time }) {
      const im = Object.assign(make('im', from, time), { to, message, out: hearer.isOwnUser(from) });
      if (!isEcho(im)) messages.push(im);
      last = im;
    },
    SetNextReplayID({ id }) {
      nextReplayId = id === '0' ? undefined : id;
    },
    Begin: ({ continuous_chat, rss_id }) => hearer.onBegin(wholeNumber(continuous_chat), rss_id),
  };
  const details: Steps = {
    AddFile({ docs_id, id = '', name, type, server, pages, deleted, from, time }) {
      if (!docs_id) return;
      const document = Object.assign(new CDocument(docs_id), { id, name, type, server, pages: wholeNumber(pages) });
      if (type === 'attachment') document.original = id;
      files.set(id, document).set(name, document);
      const data = { doc: document, deleted: wholeNumber(deleted) };
      if (!data.deleted) hearer.onDocument(document);
      messages.push(Object.assign(make('document', from, time, data), { out: hearer.isOwnUser(from) }));
    },
    FileDeleted({ id, time }) {
      messages.push(make('document', '', time, { doc: files.get(id), deleted: true, action: 'deleted' }));
    },
    PresentationAction({ name, action, time }) {
      messages.push(make('docAction', '', time, { doc: files.get(name), action }));
    },
    PollMessage({ id, action, time }) {
      messages.push(make('poll', '', time, { doc: files.get(id), action }));
    },
    AddDebugStr() {
      messages.push(make('debug', '', undefined));
    },
    AddCallInfo({ name, status, join, type, time }) {
      messages.push(make('callInfo', name, time, { status, join, type }));
    },
    AddBye({ from, time }) {
      messages.push(make('exit', from, time));
    },
  };

  const all = { ...steps, ...details };
  const known = new Map(Object.entries(withDetails ? all : steps));
  for (const { name, fields } of recordsOf(text, new Set(Object.keys(all)))) known.get(name)?.(fields);
  return { messages, nextReplayId };
}

function recordsOf(text: string, names: ReadonlySet<string>): { name: string; fields: Fields }[] {
  const records: { name: string; fields: Fields }[] = [];
  for (const line of text.split('\n')) {
    const colon = line.indexOf(':');
    const last = records.at(-1);
    if (last && !names.has(line) && isOfText(line, last)) last.fields['message'] += `\n${line}`;
    else if (!line.startsWith('\t')) records.push({ name: line, fields: keyedRecord() });
    else if (last && colon > 0) last.fields[line.slice(1, colon)] = line.slice(colon + 1);
  }
  return records;
}

/** Whether a line continues a message's text. The text ends with the field "time"; "from" and "to" may come before that. */
function isOfText(line: string, { name, fields }: { name: string; fields: Fields }): boolean {
  if (name !== 'AddMessage' || fields['message'] === undefined || fields['time'] !== undefined) return false;
  return !['from', 'to', 'time'].some((field) => fields[field] === undefined && line.startsWith(`\t${field}:`));
}
