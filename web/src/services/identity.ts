import { makeDisplayName } from '../infrastructure/displayName';
import { isSameId } from '../infrastructure/ids';
import type { DialingRule } from '../infrastructure/records/dialingRule';

/** What may tell who somebody is. Participants have these fields, and the descriptions that come from outside too. */
export interface Party {
  type?: string;
  phoneNumber?: string;
  userid?: string;
  login?: string;
  nickname?: string;
  firstName?: string;
  lastName?: string;
}

/** What stands behind a login where an address is needed. */
export const LOGIN_SUFFIX = '@localdomain';

const SIP = 'sip:';

export function isPhoneNumber(text: string | undefined): boolean {
  return /^[\d ().*#+-]+$/.test(text?.trim() ?? '');
}

/** Whether the number is one inside the company: a short one, or one that begins as an exception does. */
export function isKVPhoneNumber(number: string | undefined, rule: Partial<DialingRule> | undefined): boolean {
  const { minNumberLength, exceptions = [] } = rule?.externalPrefixRule ?? {};
  const digits = number?.replaceAll(' ', '');
  if (!digits || !minNumberLength) return false;
  const isShort = digits.length < Number.parseInt(minNumberLength, 10);
  return isShort || exceptions.some(({ begin }) => begin && digits.startsWith(begin));
}

/** Numbers from outside keep their blanks. */
export function getKVPhoneNumberWithoutWhitespaces(number: string, rule: Partial<DialingRule> | undefined): string {
  return isKVPhoneNumber(number, rule) ? number.replaceAll(' ', '') : number;
}

/** The number in an address such as "sip:5000@localdomain", where the domain is the company's; else the address. */
export function getPhoneNumberFromSipUri(sipUri: string, domains: ReadonlySet<string>): string {
  const at = sipUri.indexOf('@');
  if (at < 0 || !sipUri.startsWith(SIP)) return sipUri;
  const domain = sipUri.slice(at + 1).split(/[:;]/, 1)[0] as string;
  const user = sipUri.slice(SIP.length, at);
  return domains.has(domain) && isPhoneNumber(user) ? user : sipUri;
}

/** The domains that are the company's: those given, and the hosts of its servers' addresses. */
export function kvDomains(
  domains: readonly (string | undefined)[],
  urls: readonly (string | undefined)[],
): Set<string> {
  const login = LOGIN_SUFFIX.slice(1);
  const known = [login, `${login}.com`, ...domains, ...urls.map(getDomainFromUrlDomain)];
  return new Set(known.flatMap((domain) => domain || []));
}

/** The host in a server's address. Where the address has no port, its path comes with it. */
function getDomainFromUrlDomain(url: string | undefined): string | undefined {
  return url?.split('://', 2)[1]?.split(':', 1)[0];
}

export function isAnonymousParticipant(party: Party | undefined): boolean {
  const { type, phoneNumber, userid } = party ?? {};
  return type === 'ANONYMOUS' || [phoneNumber, userid].some((id) => id?.toLowerCase() === 'anonymous');
}

/** Whether both are one person: one identifier that both have is enough. One that neither has proves nothing. */
export function isSameParty(one: Party | undefined, other: Party | undefined): boolean {
  const { phoneNumber, userid, login } = one ?? {};
  return (
    (!!phoneNumber && phoneNumber === other?.phoneNumber) ||
    isSameId(userid, other?.userid) ||
    (!!login && login === other?.login)
  );
}

/** Gives a party whose user id is a number this number as phone number, too; or in his place the record that is kept under it. */
export function updatePhoneNumberWithUseridNumberIfNoPhone<P extends Party>(
  party: P,
  byPhoneNumber: Readonly<Record<string, P>>,
): P {
  const { phoneNumber, userid } = party;
  if (phoneNumber || !userid || userid.includes('@')) return party;
  const known = byPhoneNumber[userid];
  if (known?.phoneNumber === userid) return known;
  if (isPhoneNumber(userid)) party.phoneNumber = userid;
  return party;
}

/** The name under which a party is shown. */
export function getNickname({ nickname, firstName, lastName }: Party): string | undefined {
  // Some clients send a nickname made of names that they don't know.
  if (nickname && !nickname.startsWith('undefined')) return nickname;
  return makeDisplayName(firstName, lastName) || nickname;
}

export type IdentityKind = 'userid' | 'phoneNumber' | 'loginName';

export interface Identity {
  readonly kind: IdentityKind;
  readonly text: string;
}

/** A user's address is found whatever its letters' case; anything else that stands for a user id only as it is written. */
export function userIdKey(userid: string): string {
  return userid.includes('@') && !userid.startsWith('sip:') ? userid.toLowerCase() : userid;
}

/**
 * A login as the text by which its owner is looked up: one of digits would be taken for a number. Hosts, servers and the store
 * get the login itself.
 */
export function loginText<T extends string | undefined>(login: T): T | string {
  return login && isPhoneNumber(login) ? login + LOGIN_SUFFIX : login;
}

/**
 * What a party's further number leads to: a colleague's to his user id, since others may share his desk phone, or get it. The
 * desk phone's own number stays the desk phone's.
 */
export function mainKeyOf({ type, userid, phoneNumber }: Party, number?: string): string | undefined {
  const isDeskPhone = !!number && number === phoneNumber;
  return type === 'USER' && userid && !isDeskPhone ? userIdKey(userid) : phoneNumber;
}

/** What a text is that names somebody. Only its form tells, so that the same text always leads to the same person. */
export function identityOf(text: string): Identity {
  const at = text.indexOf(LOGIN_SUFFIX);
  if (at >= 0 && at === text.length - LOGIN_SUFFIX.length) return { kind: 'loginName', text: text.slice(0, at) };
  if (text.includes('@')) return { kind: 'userid', text: userIdKey(text) };
  return { kind: isPhoneNumber(text) ? 'phoneNumber' : 'loginName', text };
}

/** The text that leads to this identity, and to no other. */
export function textOf({ kind, text }: Identity): string {
  return userIdKey(kind === 'loginName' ? loginText(text) : text);
}
