/** When a silent pipe counts as dead and how long its repairs wait. All in seconds. */

/** The wait before each repair in a row; the last one repeats. */
const REPAIR_DELAYS = [5, 1, 2, 3, 4, 4, 5, 5, 5, 5, 10, 10, 10, 10, 20] as const;

export function repairDelay(index: number): number {
  return REPAIR_DELAYS[Math.min(index, REPAIR_DELAYS.length - 1)] as number;
}

/** A timer can't wait longer: it would end at once. */
const LONGEST = 2_000_000;

/** How long to wait for the next keep-alive message when the last one announced an interval. */
export function watchdogDelay(interval: number, wish: number | undefined, anonymous: boolean): number {
  const margin = wish === undefined ? 60 : anonymous ? 8 : 12;
  return Math.min(Math.max((4 * interval) / 3, interval + margin), LONGEST);
}

/** How much longer to wait for a keep-alive message that is overdue. */
export function retryDelay(wish: number | undefined): number {
  return wish === undefined ? 30 : 5;
}

/** The interval that a front end may ask for: 15 to 500 s, or none. */
export function nextWish(value: unknown): number | undefined {
  const seconds = value ? leadingNumber(value) || 0 : 0;
  return seconds === 0 ? undefined : Math.min(Math.max(seconds, 15), 500);
}

/** The whole number that a text begins with; NaN when it begins otherwise. */
export function leadingNumber(value: unknown): number {
  return Number(/^\d+/.exec(String(value))?.[0] ?? Number.NaN);
}
