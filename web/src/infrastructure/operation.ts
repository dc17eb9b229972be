import { type Call, currentCall, enterCall, leaveCall, type Operation, type OperationOptions } from './calls';
import { logger } from './logging';

export type { OperationOptions };

/*
 * The frame around every operation: nothing that fails inside reaches the caller, and log lines and error records know
 * which operation is running, with what arguments and for whom.
 */

export interface Failure {
  readonly message: string;
  readonly call: Call;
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

/**
 * The frame for a step in which the running operation goes on later, such as a server's answer. Log lines and error
 * records name that operation still, with its arguments and its request id, and a failure is reported as its own are.
 */
export function continued<A extends unknown[], R>(
  self: object,
  step: (...args: A) => R,
  options?: OperationOptions,
): (...args: A) => R {
  const origin = currentCall();
  if (!origin) return guard(self, step.name, step, options);
  const call = { ...origin, options: { ...origin.options, ...options } };
  return (...args) => run(call, self, step, args);
}

function framed<T extends object, A extends unknown[], R>(
  name: string,
  method: Method<T, A, R>,
  options: OperationOptions,
  owner?: T,
): Method<T, A, R> {
  const names = options.names ?? [];
  const at = names.indexOf('requestId');
  function frame(this: T, ...args: A): R {
    let given: unknown[] = args;
    if (options.makesRequestId && !args[at]) {
      given = [...args];
      args[at] = `QOR_MDW_${name}_${Date.now()}`;
    }
    const requestId = at < 0 ? undefined : (args[at] as string | undefined);
    return run(
      { name, names, args: given, requestId, operation: frame as Operation, options },
      owner ?? this,
      method,
      args,
    );
  }
  Object.defineProperty(frame, 'name', { value: name });
  return frame;
}

function run<T extends object, A extends unknown[], R>(call: Call, self: T, method: Method<T, A, R>, args: A): R {
  enterCall(call);
  try {
    return method.apply(self, args);
  } catch (error) {
    report(self, { message: messageOf(error), call });
    return call.options.answer as R;
  } finally {
    leaveCall();
  }
}

function report(self: Framed | undefined, failure: Failure): void {
  const { message, call } = failure;
  if (call.options.report !== 'log' && self?.operationFailed) {
    self.operationFailed(failure);
    return;
  }
  const place = call.options.text ?? `!!! CATCH ERROR in ${self?.logName ?? self?.constructor.name}::${call.name} : `;
  logger.error(self?.logCategory, place + message);
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
