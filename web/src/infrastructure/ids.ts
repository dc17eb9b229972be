let last = 0;

/** The time in milliseconds, for an id that is made up. It is never the same twice, so that ids differ. */
export function freshTime(): number {
  last = Math.max(last + 1, Date.now());
  return last;
}

/** Begins the ids of sessions that the softphone doesn't know: the middleware has made them up for calls without one. */
export const VIRTUAL_SIP_SESSION = 'SIP_MdwSession_';

/** Whether two user ids are the same, whatever their letters' case. A missing id equals none, not even a missing one. */
export function isSameId(one: string | undefined, other: string | undefined): boolean {
  return !!one && one.toLowerCase() === other?.toLowerCase();
}

/** Whether the user id is that of a guest, who has come to a conference without an account. */
export function isGuestId(userid: string | undefined): boolean {
  return /@.*?\.temp\b/.test(userid ?? '');
}
