/**
 * The one door for secrets: what leaves as a log line or an error record passes here first.
 *
 * Passwords and the like are known by the name they travel under. A session id isn't, since other things are called
 * session id too: whoever receives one says so with `keepSecret`, and its value is masked wherever it shows up.
 */
export const MASK = 'XXXXXX';

const NAMES = '(?:[\\w-]*(?:password|passwd|pwd|access_?code|auth_cookie)|\\w+_pass|(?:set-)?cookie|authorization)';
const SUSPICIOUS = /passw|pwd|_pass|access_?code|cookie|authorization|basic /i;
const QUOTED = new RegExp(`(?<![\\w-])(${NAMES}(?:\\\\?["'])?\\s*[=:]\\s*(\\\\?["']))(?:(?!\\2)(?:\\\\.|[^]))+`, 'gi');
const BARE = new RegExp(
  `(?<![\\w-])(${NAMES}(?:\\\\?["'])?\\s*[=:]\\s*)(?!null\\b|undefined\\b|true\\b|false\\b)[^&\\s,;(){}<>"'\\\\[\\]]+`,
  'gi',
);
const ELEMENT = /(<(?:[\w-]+:)?(?:\w*password|pwd)\b[^>]*>)[^<]+(?=<)/gi;
const BASIC = /(basic )[\w+/=]{4,}/gi;
const SECRET_NAME = new RegExp(`^${NAMES}$`, 'i');
/** Members that the host may see and the log may not. */
const PRIVATE_TEXTS = new Set(['im', 'imText', 'message', 'text']);
const KEY_TONES = new Set(['dtmfInfo', 'digit', 'dtmf']);

/** Live secrets, the latest last. A client holds one or two at a time; the bound keeps months of sessions from piling up. */
const live: string[] = [];
const MOST_LIVE = 16;
const SHORTEST = 6;

export function keepSecret(value: unknown): void {
  if (typeof value !== 'string' || value.length < SHORTEST) return;
  for (const form of new Set([value, encodeURIComponent(value)])) {
    const known = live.indexOf(form);
    if (known >= 0) live.splice(known, 1);
    live.push(form);
  }
  if (live.length > MOST_LIVE) live.splice(0, live.length - MOST_LIVE);
}

export function maskText(text: string): string {
  let masked = text;
  for (const secret of live) if (masked.includes(secret)) masked = masked.replaceAll(secret, MASK);
  if (!SUSPICIOUS.test(masked)) return masked;
  return masked
    .replace(ELEMENT, `$1${MASK}`)
    .replace(BASIC, `$1${MASK}`)
    .replace(QUOTED, `$1${MASK}`)
    .replace(BARE, `$1${MASK}`);
}

/** A copy of plain data without its secrets. With `forLog` also without message texts and dialled keys. */
export function maskData(value: unknown, forLog = false): unknown {
  if (typeof value === 'string') return maskText(value);
  if (Array.isArray(value)) return value.map((element) => maskData(element, forLog));
  if (typeof value !== 'object' || value === null || value instanceof Date) return value;
  const copy: Record<string, unknown> = {};
  for (const [key, member] of Object.entries(value)) {
    if (SECRET_NAME.test(key) && member !== undefined && member !== null && member !== '') copy[key] = MASK;
    else if (forLog && typeof member === 'string' && PRIVATE_TEXTS.has(key)) copy[key] = cutText(member);
    else if (forLog && KEY_TONES.has(key)) copy[key] = MASK;
    else copy[key] = maskData(member, forLog);
  }
  return copy;
}

/** An instant message as a log line may show it. */
export function cutText(text: string): string {
  return text.length > 5 ? `${text.slice(0, 5)}...` : text;
}
