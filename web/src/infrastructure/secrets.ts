import { define, isObject, serialize } from './data';

/**
 * The one door for secrets: what leaves as a log line or an error record passes here first.
 *
 * Passwords and the like are known by the name they travel under. A session id isn't, since other things are called
 * session id too: whoever receives one says so with `keepSecret`, and its value is masked wherever it shows up.
 */
export const MASK = 'XXXXXX';

/** How the name of a secret ends, whatever stands in front: web_password, qor_pass, Set-Cookie. */
const NAME = '(?:passwords?(?:Current)?|passwd|pwd|_pass|access[_-]?codes?|cookies?|authorization)';
const SECRET_NAME = new RegExp(`${NAME}$`, 'i');
const SUSPICIOUS = /passw|pwd|_pass|access[_-]?code|cookie|authorization|basic |sendDtmf/i;

/** A quote as it stands in texts within texts: behind backslashes, or as a character reference. */
const QUOTE = String.raw`\\*(?:["']|&quot;|&#34;)`;
const NAMED = String.raw`${NAME}(?:${QUOTE})?\s*[=:]\s*`;
const OPEN = '(?:<|&lt;)';
const CLOSING = String.raw`${OPEN}\\?/`;
const SECRET = String.raw`(?!${MASK}|(?:null|undefined|true|false)(?:[^\w-]|$))`;

/**
 * What stands in front of a secret, and the secret. Whatever the text is, each pattern reads it about once: a secret
 * without an end goes up to the end of the text.
 */
const SECRETS = [
  // <x:oldPassword a="1">secret</x:oldPassword>
  [String.raw`${OPEN}[\w:.-]*${NAME}(?:\s[^<>]{0,200}?)?(?<!/)(?:>|&gt;)`, `(?!${CLOSING})[^]+?(?=${CLOSING}|$)`],
  // "password": "secret"
  [`${NAMED}(?<quote>${QUOTE})`, String.raw`(?!\k<quote>)[^]+?(?=(?<!\\)\k<quote>|$)`],
  // "Set-Cookie": ["secret", "secret"]
  [`${NAMED}[{[]`, String.raw`[^{}[\]]+`],
  // password%3Dsecret and %22password%22%3A%22secret%22
  [`${NAME}(?:%(?:25)*(?:2[027]|5c))*%(?:25)*3[ade]`, String.raw`[^&\s"'<>\\]+`],
  // Cookie: a=secret; b=secret
  [String.raw`(?:cookies?|authorization):\s*`, String.raw`[^\s"'<>\\][^\r\n"'<>\\]*`],
  // a=1&password=secret&b=2, where brackets and apostrophes belong to the secret
  [`${NAME}=`, String.raw`${SECRET}[^&\s"<>\\]+`],
  // {"access_code": 1234}
  [NAMED, String.raw`${SECRET}[^&,;\s"'<>\\(){}[\]]+`],
  // Basic YWxpY2U6cHc=
  ['basic ', String.raw`[\w+/=]{4}[\w+/=]*`],
  // <sendDtmfRequest><number>123#</number>, and the same in JSON: somebody types a code
  [String.raw`sendDtmf(?:(?!sendDtmf)[^]){0,1000}?\bnumber\b(?:(?!${MASK})[^\d*#]){1,60}`, String.raw`[\d*#]+`],
].map(([before, secret]) => new RegExp(`(?<before>${before})${secret}`, 'gi'));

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
  if (SUSPICIOUS.test(masked)) for (const pattern of SECRETS) masked = masked.replace(pattern, `$<before>${MASK}`);
  return masked;
}

/** The data of a value without its secrets. With `forLog` also without message texts and dialled keys. */
export function maskData(value: unknown, forLog = false): unknown {
  return mask(serialize(value), forLog);
}

function mask(value: unknown, forLog: boolean): unknown {
  if (typeof value === 'string') return maskText(value);
  if (Array.isArray(value)) return value.map((element) => mask(element, forLog));
  if (!isObject(value) || value instanceof Date) return value;
  const copy: Record<string, unknown> = {};
  for (const [key, member] of Object.entries(value)) define(copy, key, maskMember(key, member, forLog));
  return copy;
}

function maskMember(key: string, member: unknown, forLog: boolean): unknown {
  // Flags bear such names too: whether a password is encoded, or wanted.
  if (SECRET_NAME.test(key) && member && member !== true) return MASK;
  if (forLog && typeof member === 'string' && PRIVATE_TEXTS.has(key)) return cutText(member);
  return forLog && KEY_TONES.has(key) ? MASK : mask(member, forLog);
}

/** The start address without the password in it, whatever characters that has. */
export function maskAddress(address: string): string {
  return address.replace(/([?&]qor_pass=)[^?&]*/g, `$1${MASK}`);
}

/** An instant message as a log line may show it. */
function cutText(text: string): string {
  return text.length > 5 ? `${text.slice(0, 5)}...` : text;
}
