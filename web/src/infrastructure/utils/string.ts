import { platform } from '../../platform';

/** Applies pairs of a pattern and its replacement in order. */
export function applyRegExps(text: string | undefined, ...pairs: (RegExp | string)[]): string {
  let result = text ?? '';
  for (let index = 0; index + 1 < pairs.length; index += 2) {
    result = result.replace(pairs[index] as RegExp, pairs[index + 1] as string);
  }
  return result;
}

export function trim(text: string | null | undefined): string {
  return text?.trim() ?? '';
}

export function jsEscape(text: string): string {
  return applyRegExps(text, /[\\/"']/g, '\\$&', /\n/g, '\\n');
}

export function htmlEscape(text: string): string {
  return applyRegExps(text, /&/g, '&#38;', /</g, '&#60;', />/g, '&#62;', /\n/g, '<br>');
}

export function htmlUnescape(text: string): string {
  return applyRegExps(text, /&(?:#38|amp);/g, '&', /&(?:#60|lt);/g, '<', /&(?:#62|gt);/g, '>', /<br\s*\/?>/gi, '\n');
}

export function htmlAttrEscape(text: string): string {
  return applyRegExps(text, /&/g, '&#38;', /'/g, '&#39;', /"/g, '&#34;');
}

export function xmlEscape(text: string): string {
  return applyRegExps(text, /&/g, '&#38;', /</g, '&#60;', />/g, '&#62;');
}

export function xmlUnescape(text: string): string {
  return applyRegExps(text, /&#62;/g, '>', /&#60;/g, '<', /&#38;/g, '&');
}

/** True when a character lies beyond Latin-1. */
export function isUTF8(text: string): boolean {
  return /[^\0-\u00ff]/.test(text);
}

/** Typographic quotes and dashes as plain ones; null when another character beyond Latin-1 remains. */
export function downgradeUTF8(text: string): string | null {
  const plain = applyRegExps(text, /[\u2018\u2019]/g, "'", /[\u201c\u201d]/g, '"', /\u2013/g, '-');
  return isUTF8(plain) ? null : plain;
}

/** Decodes character references, named and numeric, in names that the server sends. What looks like markup stays. */
export function decodeAmpersand(text: string): string {
  return text?.includes('&') ? platform().textOfHtml(text.replaceAll('<', '&lt;')) : text;
}

export function parseSpecial(text: string): string | boolean | null {
  if (text === 'null') return null;
  if (text === 'true') return true;
  return text === 'false' ? false : text;
}

export function splitToSet(
  text: string | null | undefined,
  delim: string,
  result: Record<string, number> = {},
): Record<string, number> | null {
  if (!text) return null;
  for (const part of text.split(delim)) result[part] = 1;
  return result;
}

/** Each word is followed by a blank, the last one too. */
export function capitalizeWords(text: string | null | undefined): string | null {
  if (!text) return null;
  return text
    .split(' ')
    .map((word) => `${word.charAt(0).toUpperCase()}${word.slice(1).toLowerCase()} `)
    .join('');
}
