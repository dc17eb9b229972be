import { encodeForm, encodeValue } from './forms';

/** The event pipe's wire form: its address, and one message a line, as in `Server.UpdateCall("c1","owner=al");`. */

interface PipeLine {
  /** Empty when the line has none. */
  readonly name: string;
  /** None when the line can't be read. */
  readonly args: unknown[] | undefined;
}

interface PipeOptions {
  readonly domain: string;
  readonly mode: 'request' | 'host' | 'frame';
  /** Seconds between two keep-alive messages, as the front end wishes them. */
  readonly keepAlive: number | undefined;
  readonly pushParams: string | undefined;
  readonly filters: Readonly<Record<string, string>>;
}

export function pipeAddress({ domain, mode, keepAlive, pushParams, filters }: PipeOptions): string {
  const wish = keepAlive === undefined ? '' : `&optimization=keepalive_interval%3D${keepAlive}`;
  const scope = mode === 'host' ? 'EventPipeNativeIpad' : `QadEvt4Mdw${wish}`;
  return [
    `${domain}/zuk?action=open_server_interface&api_scope=${scope}`,
    `x=${Math.random()}`,
    ...(pushParams ? [`push_params=${encodeValue(pushParams)}`] : []),
    ...Object.entries(filters).map((filter) => encodeForm([filter])),
    `mode=${mode === 'frame' ? 'javascript' : 'simple'}`,
  ].join('&');
}

/** Cuts a growing text into lines. What follows the last line end waits for the next piece. */
export class LineCutter {
  readonly #handle: (line: string) => boolean;
  #rest = '';

  /** `handle` tells whether to go on. */
  constructor(handle: (line: string) => boolean) {
    this.#handle = handle;
  }

  take(piece: string): void {
    let start = 0;
    for (let end = piece.indexOf('\n'); end >= 0; end = piece.indexOf('\n', start)) {
      const line = this.#rest + piece.slice(start, end);
      this.#rest = '';
      start = end + 1;
      if (!this.#handle(line)) return;
    }
    this.#rest += piece.slice(start);
  }
}

/** Reads a line as data: nothing in it is run. */
export function parsePipeLine(line: string): PipeLine {
  const dot = line.indexOf('.');
  const open = line.indexOf('(');
  if (dot < 0 || open < dot) return { name: '', args: undefined };
  const args = line.endsWith(');') ? readArguments(line.slice(open + 1, -2)) : undefined;
  return { name: line.slice(dot + 1, open), args };
}

function readArguments(text: string): unknown[] | undefined {
  return readList(text) ?? readList(toJson(text));
}

function readList(text: string): unknown[] | undefined {
  try {
    return JSON.parse(`[${text}]`);
  } catch {
    return undefined;
  }
}

const TOKEN = /\\.|["\t/]/gs;

/** Rewrites what the server writes beyond JSON: tabs and \' inside strings, and patterns between slashes. */
function toJson(text: string): string {
  let json = '';
  let done = 0;
  let inString = false;
  TOKEN.lastIndex = 0;
  for (let match = TOKEN.exec(text); match; match = TOKEN.exec(text)) {
    const token = match[0];
    let end = TOKEN.lastIndex;
    let written = token;
    if (token === '"') inString = !inString;
    else if (inString) written = token === '\t' ? '\\t' : token === "\\'" ? "'" : token;
    else if (token === '/') {
      end = text.indexOf('/', end) + 1;
      if (end < match.index + 3) break;
      written = JSON.stringify(text.slice(match.index + 1, end - 1));
      TOKEN.lastIndex = end;
    }
    json += text.slice(done, match.index) + written;
    done = end;
  }
  return json + text.slice(done);
}
