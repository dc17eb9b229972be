/** The operations that are running, innermost last. There is one thread, so one stack tells who called whom. */

// biome-ignore lint/complexity/noBannedTypes: any operation, only compared and named
export type Operation = Function;

export interface Call {
  readonly name: string;
  /** The names of its parameters, in order. */
  readonly names: readonly string[];
  readonly args: ArrayLike<unknown>;
  readonly operation: Operation;
}

const running: Call[] = [];

export function enterCall(call: Call): void {
  running.push(call);
}

export function leaveCall(): void {
  running.pop();
}

/** The running operation, or the one so many steps further out. */
export function currentCall(outward = 0): Call | undefined {
  return running[running.length - 1 - outward];
}

/** The innermost running call of this operation. */
export function callOf(operation: Operation): Call | undefined {
  return running.findLast((call) => call.operation === operation);
}

/** The names of this call and its callers, innermost first. */
export function callersFrom(call: Call | undefined, most: number): string[] {
  if (!call) return [];
  const from = running.lastIndexOf(call);
  return running
    .slice(Math.max(0, from + 1 - most), from + 1)
    .reverse()
    .map(({ name }) => name);
}
