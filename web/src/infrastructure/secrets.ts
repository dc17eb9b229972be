import { define, isObject, serialize } from './data';
import { encodeXml } from './formats/xmlWriter';

/**
 * The one door for secrets: what leaves as a log line or an error record passes here first.
 *
 * Passwords and the like are known by the name they travel under. A session id mostly isn't, since other things are
 * called session id too: whoever receives one says so with `keepSecret`, and its value is masked wherever it shows up.
 * Whoever receives a password says so with `keepPassword`, since servers repeat it in their words for a failure.
 */
export const MASK = 'XXXXXX';

/** The name "sid" as a whole name, perhaps behind an encoded quote, and not as the end of another name. */
const SID = String.raw`sid(?<=(?:^|[^\w-]|%[\da-f]{2})sid)`;
/** How the name of a secret ends, whatever stands in front: web_password, qor_pass, Set-Cookie. */
const NAME = `(?:passwords?(?:Current)?|passwd|pwd|_pass|access[_-]?codes?|cookies?|authorization|fwSessionId|${SID})`;
const SECRET_NAME = new RegExp(`${NAME}$`, 'i');
const SUSPICIOUS = new RegExp(
  String.raw`passw|pwd|_pass|access[_-]?code|cookie|authorization|basic |sendDtmf|fwSessionId|${SID}(?![\w-])`,
  'i',
);

/** A quote as it stands in texts within texts: behind backslashes, or as a character reference. */
const QUOTE = String.raw`\\*(?:["']|&quot;|&#34;)`;
const NAMED = String.raw`${NAME}(?:${QUOTE})?\s*[=:]\s*`;
const CLOSING = String.raw`\k<open>\\*/\k<tag>(?![\w:.-])`;
const SECRET = String.raw`(?!${MASK}|(?:null|undefined|true|false|0)(?:[^\w-]|$))`;

/**
 * What stands in front of a secret, and the secret. Whatever the text is, each pattern reads it about once: a secret
 * without an end goes up to the end of the text.
 */
const SECRETS = [
  // <x:oldPassword a="1">secret</x:oldPassword>
  [
    String.raw`(?<open><|&lt;)(?<tag>[\w:.-]*${NAME})(?:\s[^<>]{0,200}?)?(?<!/)(?:>|&gt;)`,
    `(?!${CLOSING})[^]+?(?=${CLOSING}|$)`,
  ],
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

/** The patterns of known values, the latest last. Their number is limited, or months of sessions would pile up. */
type Known = Map<string, { readonly pattern: RegExp; readonly plain: string }>;
const MOST_KNOWN = 16;
const sessionIds: Known = new Map();
const SHORTEST_ID = 6;
/** Passwords of letters and digits only, and the others. */
const words: Known = new Map();
const phrases: Known = new Map();

/** The text that was masked last. The same line is masked again on its way from one log into the next. */
let latest = '';

/** The limits of a whole word. A letter or digit in front of it may be the end of an escape, such as "\n" or "%20". */
const WORD_START = String.raw`(?<=^|[^\p{L}\p{N}_]|\\[nrt]|%[\dA-Fa-f]{2})`;
const WORD_END = String.raw`(?![\p{L}\p{N}_])`;

/** A session id is masked everywhere. */
export function keepSecret(value: unknown): void {
  if (typeof value === 'string' && value.length >= SHORTEST_ID) keep(sessionIds, value, written(value));
}

/** A password is masked in log lines and comments only, as a whole word: it may be a name, or a part of an address. */
export function keepPassword(value: unknown): void {
  if (typeof value !== 'string' || !value) return;
  keep(/[^\p{L}\p{N}_]/u.test(value) ? phrases : words, value, `${WORD_START}${written(value)}${WORD_END}`);
}

function keep(known: Known, value: string, pattern: string): void {
  latest = '';
  known.delete(value);
  // The longest run of letters and digits is the same in every form of the value. A text without it needn't be searched.
  const [plain = ''] = (value.match(/[a-z\d]+/gi) ?? []).sort((one, other) => other.length - one.length);
  known.set(value, { pattern: new RegExp(pattern, 'gu'), plain });
  const [oldest] = known.keys();
  if (known.size > MOST_KNOWN) known.delete(oldest as string);
}

const WRITINGS: readonly ((text: string) => string)[] = [
  (text) => encodeURIComponent(text.replace(/\p{Surrogate}/gu, '')),
  encodeXml,
  (text) => text.replace(/[&<>]/g, encodeXml),
  (text) => JSON.stringify(text).slice(1, -1),
];

/** A pattern for the value as it is, as it stands in addresses, XML and JSON, and in one of these within another. */
function written(value: string): string {
  const once = [value, ...WRITINGS.map((write) => write(value))];
  const forms = new Set([...once, ...once.flatMap((form) => WRITINGS.map((write) => write(form)))]);
  // The longest form first: a shorter one may be its beginning, and would leave the rest unmasked.
  const longestFirst = [...forms].filter(Boolean).sort((one, other) => other.length - one.length);
  return `(?:${longestFirst.map((form) => form.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')).join('|')})`;
}

/** Masks the secrets in a text for the log. */
export function maskText(text: string): string {
  // Passwords with blanks come before the named secrets, which end at a blank, and plain ones after them: one may be such a name.
  if (text !== latest) latest = maskKnown(words, maskNamed(maskKnown(phrases, maskKnown(sessionIds, text))));
  return latest;
}

function maskKnown(known: Known, text: string): string {
  let masked = text;
  for (const { pattern, plain } of known.values()) if (masked.includes(plain)) masked = masked.replace(pattern, MASK);
  return masked;
}

function maskNamed(text: string): string {
  if (!SUSPICIOUS.test(text)) return text;
  return SECRETS.reduce((masked, pattern) => masked.replace(pattern, `$<before>${MASK}`), text);
}

/** A copy of a value's data without its secrets; with `forLog` also without the texts of messages and the keys dialled. */
export function maskData(value: unknown, forLog = false): unknown {
  return mask(serialize(value), forLog);
}

/** Masks data in place. They are a copy already. */
function mask(data: unknown, forLog: boolean): unknown {
  if (typeof data === 'string') return forLog ? maskText(data) : maskNamed(maskKnown(sessionIds, data));
  if (!isObject(data) || data instanceof Date) return data;
  for (const [key, member] of Object.entries(data)) {
    const masked = maskMember(key, member, forLog);
    if (masked !== member) define(data as Record<string, unknown>, key, masked);
  }
  return data;
}

function maskMember(key: string, member: unknown, forLog: boolean): unknown {
  // A flag can have such a name, too: it tells whether a password is encoded, or wanted.
  if (SECRET_NAME.test(key) && member && member !== true) return MASK;
  if (forLog && typeof member === 'string' && PRIVATE_TEXTS.has(key)) return cutText(member);
  if (key === 'comment' && typeof member === 'string') return maskText(member);
  return forLog && KEY_TONES.has(key) ? MASK : mask(member, forLog);
}

/** The start address without the password in it, whatever characters that has. */
export function maskAddress(address: string): string {
  return address.replace(/([?&]qor_pass=)[^?&]*/g, `$1${MASK}`);
}

/** An instant message as a log line may show it: some letters, up to the first that is made of two characters. */
function cutText(text: string): string {
  const [shown = ''] = /^[\0-\uFFFF]{0,5}/u.exec(text) ?? [];
  return shown.length < text.length ? `${shown}...` : text;
}
