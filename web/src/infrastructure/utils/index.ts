import { platform } from '../../platform';
import { isObject } from '../data';
import { readScriptLiteral, unescapeText } from '../formats/scriptLiteral';
import * as array from './array';
import * as object from './object';
import * as string from './string';

export { CSettingsObj } from '../settings';
export { timerObj } from '../timers';
export { CDomGenerator } from './domGenerator';
export { CLRUCache } from './lruCache';
export { array, object, string };

export const types = {
  isUndefined: (a: unknown): a is undefined => a === undefined,
  isNull: (a: unknown): a is null | undefined => a === null || a === undefined,
  isObject,
  isString: (a: unknown): a is string => typeof a === 'string',
  isFunction: (a: unknown): a is (...args: never[]) => unknown => typeof a === 'function',
  isArray: (a: unknown): a is unknown[] => Array.isArray(a),
};

export const bool = {
  toStr: (b: unknown): string => (b ? 'true' : 'false'),
  parseBool(b: unknown): boolean {
    const text = String(b);
    if (text === 'true' || text === '1') return true;
    return text !== 'false' && text !== '0' && !!b;
  },
};

export const math = { xor: (a: unknown, b: unknown): boolean => !a !== !b };

export const browser = {
  /** The parameters of an address. One that can't be decoded keeps its text: it must not stop the start. */
  getUrlParams(url: string = platform().page.address): Record<string, string> {
    const parameters: Record<string, string> = {};
    for (const piece of url.split(/[?&]/).slice(1)) {
      const [name = '', value = ''] = piece.split('=');
      if (name === '__proto__') continue;
      try {
        parameters[name] = decodeURIComponent(value);
      } catch {
        parameters[name] = value;
      }
    }
    return parameters;
  },
};

export function randomIntFromInterval(min?: number, max?: number): number {
  if (min === undefined || max === undefined || !(min < max)) return 0;
  return Math.floor(Math.random() * (max - min + 1)) + min;
}

/** The request id of an operation that the middleware calls by itself, and not for the host. */
export function internalRequestId(): string {
  return `INTERNAL_REQUEST_${randomIntFromInterval(1, 1_000_000_000)}`;
}

/**
 * Reads a record written as a script literal. Callers tell an empty answer from a record by an empty '', which makes the
 * text unreadable, and an escaped apostrophe keeps its backslash.
 */
export function strToJSON(text: string): Record<string, unknown> {
  const record = readScriptLiteral(text, (written, quote) => {
    if (!written && quote === "'") throw new SyntaxError("An empty ''");
    return unescapeText(written.replace(/\\./gs, (pair) => (pair === "\\'" ? "\\\\'" : pair)));
  });
  return isObject(record) ? (record as Record<string, unknown>) : { error: `error during parse of str : ${text}` };
}
