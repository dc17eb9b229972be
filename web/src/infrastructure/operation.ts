import { type Call, enterCall, leaveCall, type Operation } from './calls';
import { logger } from './logging';

/**
 * The frame around every operation: nothing that fails inside reaches the caller, and log lines and error records know
 * which operation is running, with what arguments and for whom.
 */
export interface OperationOptions {
  /** The names of the operation's parameters, in order. */
  names?: readonly string[];
  /** Where a failure goes: out as the manager's error event, into the log as the manager's error record, or into the log as a line. */
  report?: 'event' | 'record' | 'log';
  /** What the caller gets after a failure. */
  answer?: unknown;
  /** The error record names the failed operation and its parameters; a text names another operation, without parameters. */
  called?: true | string;
  /** What the log line says in front of the failure's message, in place of "!!! CATCH ERROR in <class>::<operation> : ". */
  text?: string;
  /** The operation's name, where it isn't the method's. */
  name?: string;
}

export interface Failure {
  readonly message: string;
  readonly call: Call;
  readonly options: OperationOptions;
}

/** What an object may say of itself to the frame. A manager reports failures through its error handler. */
interface Framed {
  readonly logCategory?: string;
  /** The name that log lines give it, where it is a part of something known by another name than its class's. */
  readonly logName?: string;
  operationFailed?(failure: Failure): void;
}

type Method<T, A extends unknown[], R> = (this: T, ...args: A) => R;

/** Puts the frame around a method. Texts alone name its parameters; a failure then goes out as the manager's error event. */
export function operation(
  ...described: readonly string[] | readonly [OperationOptions]
): <T extends object, A extends unknown[], R>(
  method: Method<T, A, R>,
  context: ClassMethodDecoratorContext<T, Method<T, A, R>>,
) => Method<T, A, R> {
  const first = described[0];
  const options: OperationOptions = typeof first === 'object' ? first : { names: described as readonly string[] };
  return (method, context) => framed(options.name ?? String(context.name).replace('#', ''), method, options);
}

/** The same frame for a callback or a timer's step, run for `self`. Its failures are only logged unless `options` says more. */
export function guard<A extends unknown[], R>(
  self: object,
  name: string,
  step: (...args: A) => R,
  options: OperationOptions = {},
): (...args: A) => R {
  return framed(name, step, { report: 'log', ...options }, self);
}

function framed<T extends object, A extends unknown[], R>(
  name: string,
  method: Method<T, A, R>,
  options: OperationOptions,
  owner?: T,
): Method<T, A, R> {
  const names = options.names ?? [];
  function frame(this: T, ...args: A): R {
    const self = owner ?? this;
    const call: Call = { name, names, args, operation: frame as Operation };
    enterCall(call);
    try {
      return method.apply(self, args);
    } catch (error) {
      report(self, { message: messageOf(error), call, options });
      return options.answer as R;
    } finally {
      leaveCall();
    }
  }
  Object.defineProperty(frame, 'name', { value: name });
  return frame;
}

function report(self: Framed | undefined, failure: Failure): void {
  const { message, call, options } = failure;
  if (options.report !== 'log' && self?.operationFailed) {
    self.operationFailed(failure);
    return;
  }
  const place = options.text ?? `!!! CATCH ERROR in ${self?.logName ?? self?.constructor.name}::${call.name} : `;
  logger.error(self?.logCategory, place + message);
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
