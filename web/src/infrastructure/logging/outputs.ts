import { platform } from '../../platform';
import { toSeconds } from '../dates';

/** One record for the optional outputs: the line's text without date, level tag and category. */
export interface LogRecord {
  readonly level: string;
  readonly category: string;
  readonly text: string;
}

export interface LogOutput {
  write(record: LogRecord): void;
  setSessionId(id: string): void;
}

/** Lines in the pop-up layout: to the console, or to a window of their own. */
export class PopupLayoutOutput implements LogOutput {
  readonly #write: (line: string) => void;
  #sessionId = 'noSessionId_POPUP';

  constructor(write: (line: string) => void) {
    this.#write = write;
  }

  write({ level, category, text }: LogRecord): void {
    this.#write(`${toSeconds(new Date())} ${level.padEnd(5)} - ${category} - ${this.#sessionId} - ${text}`);
  }

  setSessionId(id: string): void {
    this.#sessionId = id;
  }
}

export function popupWindowWriter(): (line: string) => void {
  const page = typeof window === 'undefined' ? undefined : window.open('', 'log', 'width=900,height=500,scrollbars');
  if (!page) return () => {};
  const text = page.document.body.appendChild(page.document.createElement('pre'));
  return (line) => text.append(`${line}\n`);
}

/** Posts each record to a log collector and never waits for it. */
export class HttpOutput implements LogOutput {
  readonly #url: string;
  sessionId = 'noSessionId_AJAX';

  constructor(url: string) {
    this.#url = url;
  }

  write({ level, category, text }: LogRecord): void {
    platform().http.send(
      {
        method: 'POST',
        url: this.#url,
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ message: text, level, category, sessionId: this.sessionId }),
        timeout: 30_000,
      },
      () => {},
    );
  }

  setSessionId(id: string): void {
    this.sessionId = id;
  }
}
