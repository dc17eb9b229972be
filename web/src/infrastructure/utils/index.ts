import { platform } from '../../platform';
import { isObject } from '../data';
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

/** A text without an end is taken up to the end of all: it can't be read, and is looked through only once. */
const TOKENS = /"((?:[^"\\]|\\.)*)"?|'((?:[^'\\]|\\.)*)'?|([\w$]+)(?=\s*:)|[\w$]+/g;

/** Reads a record written as a script literal, with bare keys and single quotes. It is only ever read as data. */
export function strToJSON(text: string): Record<string, unknown> {
  try {
    const json = text.replace(TOKENS, (token, double?: string, single?: string, key?: string) => {
      if (key !== undefined) return `"${key}"`;
      // An empty '' makes the text unreadable: callers tell an empty answer from a record by that.
      const content = double ?? (single || undefined);
      return content === undefined ? token : `"${content.replace(/\\'|\\.|"/g, inJson)}"`;
    });
    const record: unknown = JSON.parse(json);
    if (isObject(record)) return record as Record<string, unknown>;
  } catch {
    // Answered below, as any text that holds no record.
  }
  return { error: `error during parse of str : ${text}` };
}

/** An escaped apostrophe keeps its backslash. */
function inJson(part: string): string {
  if (part === "\\'") return "\\\\'";
  return part === '"' ? '\\"' : part;
}
