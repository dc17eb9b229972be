import { isPhoneNumber, LOGIN_SUFFIX } from './identity';

export type IdentityKind = 'userid' | 'phoneNumber' | 'loginName';

export interface Identity {
  readonly kind: IdentityKind;
  readonly text: string;
}

/** A user's address is found whatever its letters' case; anything else that stands for a user id only as it is written. */
export function userIdKey(userid: string): string {
  return userid.includes('@') && !userid.startsWith('sip:') ? userid.toLowerCase() : userid;
}

/** What a text is that names somebody. Only its form tells, so that the same text always leads to the same person. */
export function identityOf(text: string): Identity {
  const at = text.indexOf(LOGIN_SUFFIX);
  if (at >= 0 && at === text.length - LOGIN_SUFFIX.length) return { kind: 'loginName', text: text.slice(0, at) };
  if (text.includes('@')) return { kind: 'userid', text: userIdKey(text) };
  return { kind: isPhoneNumber(text) ? 'phoneNumber' : 'loginName', text };
}

/** Somebody who has come to a conference without an account. */
export function isGuestAddress(userid: string | undefined): boolean {
  return /@.*?\.temp\b/.test(userid ?? '');
}
