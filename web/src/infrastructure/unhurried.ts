let isNobodyWaiting = false;

/** Whether the running step is an unhurried one, for which nobody waits. */
export function isUnhurried(): boolean {
  return isNobodyWaiting;
}

/**
 * Runs a step that nobody waits for, such as reading thousands of calls. The web-service requests that it makes, with those
 * that their answers bring, and its commands to the session server let all others past.
 */
export function unhurried<T>(step: () => T, isMeant = true): T {
  const before = isNobodyWaiting;
  isNobodyWaiting = isMeant;
  try {
    return step();
  } finally {
    isNobodyWaiting = before;
  }
}

/** Wraps a step that runs later, so that it is as hurried or unhurried as the running one is now. */
export function asHurried<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
  const before = isNobodyWaiting;
  return (...args) => unhurried(() => step(...args), before);
}
