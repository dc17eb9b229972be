let last = 0;

/** The time in milliseconds for an id that is made up here: the next free one, so that no two ids are the same. */
export function freshTime(): number {
  last = Math.max(last + 1, Date.now());
  return last;
}
