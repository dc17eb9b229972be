/** The operations that are running, innermost last. There is one thread, so one stack tells who called whom. */

// biome-ignore lint/complexity/noBannedTypes: any operation, only compared and named
export type Operation = Function;

export interface RunningOperation {
  readonly name: string;
  /** The names of its parameters, in order. */
  readonly names: readonly string[];
  readonly args: ArrayLike<unknown>;
  /** The request id that the caller has given, or the one made up for him. */
  readonly requestId: string | undefined;
  readonly operation: Operation;
  readonly options: OperationOptions;
}

export interface OperationOptions {
  /** The names of the operation's parameters, in order. */
  names?: readonly string[];
  /** Where a failure goes: out as the manager's error event, into the log as the manager's error record, or into the log as a line. */
  report?: 'event' | 'record' | 'log';
  /** What the operation returns after a failure. */
  answer?: unknown;
  /** Error records name the operation, or this text in its place, with its arguments. */
  called?: true | string;
  /** Each call is logged with its arguments. */
  logged?: true;
  /**
   * A caller who gives no `requestId` gets one made: QOR_MDW_, the operation's name or the text that is given here, _ and
   * the time in milliseconds.
   */
  makesRequestId?: true | string;
  /** What the log line says in front of the failure's message, in place of "!!! CATCH ERROR in <class>::<operation> : ". */
  text?: string;
  /** The operation's name, if it isn't the method's. */
  name?: string;
}

const running: RunningOperation[] = [];

export function enterOperation(call: RunningOperation): void {
  running.push(call);
}

export function leaveOperation(): void {
  running.pop();
}

/** The innermost running operation. */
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
