let last = 0;

/** The time in milliseconds for an id that is made up here: the next free one, so that no two ids are the same. */
export function freshTime(): number {
  last = Math.max(last + 1, Date.now());
  return last;
}

/** How the id begins of a session that the softphone doesn't know: the middleware keeps it in place of one of its own. */
export const VIRTUAL_SIP_SESSION = 'SIP_MdwSession_';
