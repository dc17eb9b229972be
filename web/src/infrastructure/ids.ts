let last = 0;

/** The time in milliseconds for an id that is made up here: the next free one, so that no two ids are the same. */
export function freshTime(): number {
  last = Math.max(last + 1, Date.now());
  return last;
}

/** How the id begins of a session that the softphone doesn't know: the middleware keeps it in place of one of its own. */
export const VIRTUAL_SIP_SESSION = 'SIP_MdwSession_';

/** Whether two user ids are the same, whatever their letters' case. A missing id is like no other one. */
export function isSameId(one: string | undefined, other: string | undefined): boolean {
  return !!one && one.toLowerCase() === other?.toLowerCase();
}

/** Whether it is the id of somebody who has come to a conference without an account. */
export function isGuestId(userid: string | undefined): boolean {
  return /@.*?\.temp\b/.test(userid ?? '');
}
