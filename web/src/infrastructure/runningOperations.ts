/** The operations that are running, innermost last. There is one thread, so one stack tells who called whom. */

// biome-ignore lint/complexity/noBannedTypes: any operation, only compared and named
export type Operation = Function;

export interface RunningOperation {
  readonly name: string;
  /** The names of its parameters, in order. */
  readonly names: readonly string[];
  readonly args: ArrayLike<unknown>;
  /** The id under which its caller waits for the outcome, or the one made for him. */
  readonly requestId: string | undefined;
  readonly operation: Operation;
  readonly options: OperationOptions;
}

export interface OperationOptions {
  /** The names of the operation's parameters, in order. */
  names?: readonly string[];
  /** Where a failure goes: out as the manager's error event, into the log as the manager's error record, or into the log as a line. */
  report?: 'event' | 'record' | 'log';
  /** What the caller gets after a failure. */
  answer?: unknown;
  /** Its error records name the operation, by this text where one is given, and its parameters. */
  called?: true | string;
  /** The log tells each call, with what it was called with. */
  logged?: true;
  /**
   * A caller who gives no `requestId` gets one made: QOR_MDW_, the operation's name or the text that is given here, _ and
   * the time in milliseconds.
   */
  makesRequestId?: true | string;
  /** What the log line says in front of the failure's message, in place of "!!! CATCH ERROR in <class>::<operation> : ". */
  text?: string;
  /** The operation's name, where it isn't the method's. */
  name?: string;
}

const running: RunningOperation[] = [];

export function enterOperation(call: RunningOperation): void {
  running.push(call);
}

export function leaveOperation(): void {
  running.pop();
}

/** The innermost one. */
export function runningOperation(): RunningOperation | undefined {
  return running[running.length - 1];
}

/** The innermost running call of this operation. */
export function callOf(operation: Operation): RunningOperation | undefined {
  return running.filter((call) => call.operation === operation).at(-1);
}

/** The names of this call and its callers, innermost first. */
export function callersFrom(call: RunningOperation | undefined, most: number): string[] {
  if (!call) return [];
  const from = running.lastIndexOf(call);
  return running
    .slice(Math.max(0, from + 1 - most), from + 1)
    .reverse()
    .map(({ name }) => name);
}
