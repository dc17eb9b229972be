import { define } from '../data';

/** Blanks, then a mark, the quote that begins a text, or a bare word. */
const TOKEN = /\s*([{}[\]:,"']|[^\s{}[\]:,"']+)/y;
const CONSTANTS: ReadonlyMap<string, unknown> = new Map<string, unknown>([
  ['null', null],
  ['true', true],
  ['false', false],
]);
const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f', v: '\v', '0': '\0' };

/**
 * Reads a value as a script writes it: JSON, and also bare names, texts in single quotes and a comma before the end.
 * It is only ever read as data. A text that can't be read gives nothing. `textOf` gives the value of what stands between
 * two quotes.
 */
export function readScriptLiteral(
  text: string,
  textOf: (written: string, quote: string) => string = unescapeText,
): unknown {
  let at = 0;
  const next = (): string => {
    TOKEN.lastIndex = at;
    const token = TOKEN.exec(text)?.[1] ?? '';
    at = token ? TOKEN.lastIndex : text.length;
    return token;
  };
  const quoted = (quote: string): string => {
    const start = at;
    while (at < text.length && text[at] !== quote) at += text[at] === '\\' ? 2 : 1;
    if (at >= text.length) throw new SyntaxError('A text has no end');
    return textOf(text.slice(start, at++), quote);
  };
  /** Reads up to the closing mark. Nothing but one comma stands between two entries. */
  const entries = (end: string, read: (token: string) => void): void => {
    for (let token = next(); token !== end; token = next()) {
      read(token);
      const after = next();
      if (after === end) return;
      if (after !== ',') throw new SyntaxError(`"${after}" stands in place of a comma`);
    }
  };
  const value = (token: string): unknown => {
    if (token === '"' || token === "'") return quoted(token);
    if (token === '{') {
      const record: Record<string, unknown> = {};
      entries('}', (name) => {
        const key = name === '"' || name === "'" ? quoted(name) : name;
        if (/^[{}[\]:,]?$/.test(name) || next() !== ':') throw new SyntaxError('A member has no name');
        define(record, key, value(next()));
      });
      return record;
    }
    if (token === '[') {
      const list: unknown[] = [];
      entries(']', (element) => list.push(value(element)));
      return list;
    }
    if (CONSTANTS.has(token)) return CONSTANTS.get(token);
    const number = Number(token || Number.NaN);
    if (Number.isNaN(number)) throw new SyntaxError(`"${token}" is no value`);
    return number;
  };
  try {
    const read = value(next());
    return next() ? undefined : read;
  } catch {
    // The text is no such value, or one that is nested deeper than the stack allows.
    return undefined;
  }
}

export function unescapeText(written: string): string {
  if (!written.includes('\\')) return written;
  return written.replace(/\\(?:u([\da-f]{4})|x([\da-f]{2})|(\r\n|.))/gis, (_escape, unicode, latin, plain) => {
    const code = unicode ?? latin;
    if (code) return String.fromCharCode(Number.parseInt(code, 16));
    return /[\r\n]/.test(plain) ? '' : (ESCAPES[plain] ?? plain);
  });
}
