import { platform } from '../../platform';
import { toSeconds } from '../dates';

/** One record for the optional outputs: the line's text without date, level tag and category. */
interface LogRecord {
  readonly level: string;
  readonly category: string;
  readonly sessionId: string | undefined;
  readonly text: string;
}

export type LogOutput = (record: LogRecord) => void;

/** Lines in the pop-up layout: to the console, or to a window of their own. */
export function popupLayout(write: (line: string) => void): LogOutput {
  return ({ level, category, sessionId = 'noSessionId_POPUP', text }) =>
    write(`${toSeconds(new Date())} ${level.padEnd(5)} - ${category} - ${sessionId} - ${text}`);
}

export function popupWindowWriter(): (line: string) => void {
  const page = typeof window === 'undefined' ? undefined : window.open('', 'log', 'width=900,height=500,scrollbars');
  if (!page) return () => {};
  const text = page.document.body.appendChild(page.document.createElement('pre'));
  return (line) => text.append(`${line}\n`);
}

/** Posts each record to a log collector and never waits for it. */
export function collector(url: string): LogOutput {
  return ({ level, category, sessionId = NO_SESSION, text }) =>
    platform().http.send(
      {
        method: 'POST',
        url,
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ message: text, level, category, sessionId }),
        timeout: 30_000,
      },
      () => {},
    );
}

export const NO_SESSION = 'noSessionId_AJAX';
