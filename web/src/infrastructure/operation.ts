import { freshTime } from './ids';
import { logger } from './logging';
import {
  enterOperation,
  leaveOperation,
  type Operation,
  type OperationOptions,
  type RunningOperation,
  runningOperation,
} from './runningOperations';

export type { OperationOptions };

/*
 * The frame around every operation: nothing that fails inside reaches the caller, and log lines and error records know
 * which operation is running, with what arguments and for whom.
 */

export interface Failure {
  readonly message: string;
  readonly call: RunningOperation;
}

/** What an object may offer to the frames of its methods. A manager reports their failures through `operationFailed`. */
interface Framed {
  readonly logCategory?: string;
  /** The object's name in log lines, if it isn't that of its class. */
  readonly logName?: string;
  operationFailed?(failure: Failure): void;
  /** Logs the call of an operation that has the option `logged`. */
  logCall?(): void;
}

/**
 * Thrown to end the running operation with something better than a failure, such as an error event that says what is
 * wrong. It ends the innermost frame only: a step that may end the operation of its caller has no frame of its own.
 */
export class Ending {
  readonly finish: () => void;

  constructor(finish: () => void) {
    this.finish = finish;
  }
}

/** The log categories of the data model, whose lines put brackets behind an operation's name. */
const { contacts, conversation, im, documents, conferences, Messages, communicationsLog } = logger.Category;
const DATA_MODEL: readonly unknown[] = [
  contacts,
  conversation,
  im,
  documents,
  conferences,
  Messages,
  communicationsLog,
];

type Method<T, A extends unknown[], R> = (this: T, ...args: A) => R;

/** Puts the frame around a method. Texts alone name its parameters; a failure then goes out as the manager's error event. */
export function operation(
  ...described: readonly string[] | readonly [OperationOptions]
): <T extends object, A extends unknown[], R>(
  prototype: T,
  name: string,
  method: TypedPropertyDescriptor<Method<T, A, R>>,
) => void {
  const first = described[0];
  const options: OperationOptions = typeof first === 'object' ? first : { names: described as readonly string[] };
  return (_prototype, name, method) => {
    if (method.value) method.value = framed(options.name ?? name, method.value, options);
  };
}

/** Puts the frame around every method of a class. */
export function operations({ prototype }: { readonly prototype: object }): void {
  for (const [name, method] of Object.entries(Object.getOwnPropertyDescriptors(prototype))) {
    if (name === 'constructor' || !method.value) continue;
    operation()(prototype, name, method);
    Object.defineProperty(prototype, name, method);
  }
}

/** Puts the frame around a callback or a timer's step, run for `self`. Unless `options` says more a failure is only logged. */
export function guard<A extends unknown[], R>(
  self: object,
  name: string,
  step: (...args: A) => R,
  options: OperationOptions = {},
): (...args: A) => R {
  return framed(name, step, { report: 'log', ...options }, self);
}

/** Puts the frame around a step that hears an event. It always returns true: for the event's sender it has succeeded. */
export function listener<A extends unknown[]>(
  self: object,
  name: string,
  step: (...args: A) => void,
  options?: OperationOptions,
): (...args: A) => true {
  const listen = (...args: A): true => {
    step(...args);
    return true;
  };
  return guard(self, name, listen, { ...options, answer: true });
}

/**
 * The frame for a step in which the running operation goes on later, such as a server's answer. Log lines and error
 * records name that operation still, with its arguments and its request id, and a failure is reported as its own are.
 */
export function continued<A extends unknown[], R>(
  self: object,
  step: (...args: A) => R,
  options?: OperationOptions,
): (...args: A) => R {
  const origin = runningOperation();
  if (!origin) return guard(self, step.name, step, options);
  const call = { ...origin, options: { ...origin.options, ...options } };
  return (...args) => run(call, self, step, args);
}

/** An operation described by a row of a table, with its parameters' names among the options. */
interface OperationRow<A extends unknown[] = never[], R = unknown> extends OperationOptions {
  does(...args: A): R;
}

type OperationsOf<T> = { [K in keyof T]: T[K] extends { does: infer F } ? F : never };

/** Makes the operations of a table, each in its frame: `does` runs for `self`. */
export function operationsOf<T extends Record<string, OperationRow>>(self: object, rows: T): OperationsOf<T> {
  const operations = Object.entries(rows).map(([name, row]) => [name, framed(row.name ?? name, row.does, row, self)]);
  return Object.fromEntries(operations);
}

function framed<T extends object, A extends unknown[], R>(
  name: string,
  method: Method<T, A, R>,
  options: OperationOptions,
  owner?: T,
): Method<T, A, R> {
  const names = options.names ?? [];
  const at = names.indexOf('requestId');
  const step = options.logged ? loggedFirst(method) : method;
  function frame(this: T, ...args: A): R {
    let given: unknown[] = args;
    const { makesRequestId } = options;
    if (makesRequestId && !args[at]) {
      given = [...args];
      args[at] = `QOR_MDW_${makesRequestId === true ? name : makesRequestId}_${freshTime()}`;
    }
    const requestId = at < 0 ? undefined : (args[at] as string | undefined);
    return run(
      { name, names, args: given, requestId, operation: frame as Operation, options },
      owner ?? this,
      step,
      args,
    );
  }
  Object.defineProperty(frame, 'name', { value: name });
  return frame;
}

/** Logs the call before the method runs. `run` doesn't do it, since it also runs the answers in which an operation goes on. */
function loggedFirst<T extends Framed, A extends unknown[], R>(method: Method<T, A, R>): Method<T, A, R> {
  return function (...args) {
    this.logCall?.();
    return method.apply(this, args);
  };
}

function run<T extends object, A extends unknown[], R>(
  call: RunningOperation,
  self: T,
  method: Method<T, A, R>,
  args: A,
): R {
  enterOperation(call);
  try {
    return method.apply(self, args);
  } catch (error) {
    end(self, call, error);
    return call.options.answer as R;
  } finally {
    leaveOperation();
  }
}

function end(self: object, call: RunningOperation, error: unknown): void {
  if (!(error instanceof Ending)) {
    report(self, { message: messageOf(error), call });
    return;
  }
  try {
    error.finish();
  } catch (failure) {
    report(self, { message: messageOf(failure), call });
  }
}

function report(self: Framed | undefined, failure: Failure): void {
  const { message, call } = failure;
  if (call.options.report !== 'log' && self?.operationFailed) {
    self.operationFailed(failure);
    return;
  }
  const name = call.name + (DATA_MODEL.includes(self?.logCategory) ? '()' : '');
  const place = call.options.text ?? `!!! CATCH ERROR in ${self?.logName ?? self?.constructor.name}::${name} : `;
  logger.error(self?.logCategory, place + message);
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
