import { isRecord } from '../infrastructure/data';
import { CEventDispatcher, type EventTuples } from '../infrastructure/events';
import type { CCoreLibrary } from '../infrastructure/library';
import { type LogText, logger, parametersOf } from '../infrastructure/logging';
import { continued, Ending, type Failure, guard, listener, type OperationOptions } from '../infrastructure/operation';
import { type Answered, type AnsweredErrorFirst, isCutShort, type ServiceError } from '../infrastructure/outcome';
import { type RunningOperation, runningOperation } from '../infrastructure/runningOperations';
import { maskData } from '../infrastructure/secrets';
import type { ConnectSuccess, Disconnect } from './connectionEvents';
import {
  CBADParameterError,
  CCATCHError,
  CErrorEventHandler,
  type CErrorInterface,
  CQADDisconnectedError,
  CZUKError,
  customErrors,
} from './errorsHandler';
import type { ErrorLabel } from './labels';
import type { ManagerPart } from './managerParts';
import { MANAGERS, type ManagerRow, type ManagerSlot } from './managers';
import type { MockManager } from './mockManager';
import type { CQOR } from './qor';

/** What an error record says beside the error itself. */
export interface ErrorDetails {
  /** The precise reason, where the label that the error's class stands for is too general. */
  readonly label?: ErrorLabel;
  /** A sentence for the host's diagnostics. */
  readonly comment?: string;
  /** Unless given, that of the running operation; an empty one is left out. */
  readonly requestId?: string;
  /** What the record calls the operation, where its frame says something else. */
  readonly calledApi?: string;
  /** The communication that it is about, at the server and at the softphone. */
  readonly callId?: string;
  readonly sipSessionId?: string;
  /** Whose class the record names, where it isn't the manager's. */
  readonly reporter?: object;
}

/** A request to a web service, as the error record names it when it fails. */
export interface ServiceRequest extends ErrorDetails {
  readonly service: string;
  /** The service's own name for it, where it isn't the running operation's. */
  readonly operation?: string;
  /** It is made again at the next connection: when this one breaks, the failure is only logged. */
  readonly isRepeated?: boolean;
  /** What else a failure brings, before its record goes out. */
  readonly failed?: (error: ServiceError) => void;
  /** Says more in that record, where the service tells more. */
  readonly explain?: (report: CZUKError, error: ServiceError) => void;
}

interface Hearing extends OperationOptions {
  /** Unless given, the manager. */
  readonly subscriber?: object;
  /** 1 hears first, 9 last. */
  readonly priority?: number;
}

interface Following extends Pick<Hearing, 'priority'> {
  /** Failures of the steps are only logged, unless this says more. */
  readonly report?: OperationOptions['report'];
}

/**
 * What all managers have in common: a bus, error reports, a log category, one `init`, and the reports to the system
 * manager. A manager adds its operations, and in `start` what its `init` does. `manager.test.ts` has a small one.
 * The members that aren't operations are for the manager's own parts (`managerParts.ts`).
 */
export abstract class CManager<E extends EventTuples<E>> extends CEventDispatcher<E> {
  readonly #root: CQOR;
  readonly #library: CCoreLibrary;
  readonly #row: ManagerRow;
  readonly #parts: ManagerPart[] = [];
  #errors: readonly CErrorEventHandler[] = [];
  #initialised = false;

  constructor(root: CQOR, library: CCoreLibrary, slot: ManagerSlot, events: E) {
    super(events);
    this.#root = root;
    this.#library = library;
    this.#row = MANAGERS[slot];
  }

  get root(): CQOR {
    return this.#root;
  }

  get library(): CCoreLibrary {
    return this.#library;
  }

  get logCategory(): string {
    return logger.Category[this.#row.category];
  }

  /** None before `init`. */
  geterrorEventHandler(): CErrorEventHandler | undefined {
    return this.#errors[0];
  }

  /** Called once, by the root. */
  init(): void {
    if (this.#initialised) {
      logger.info(this.logCategory, 'init has been called more than one time!!!');
      return;
    }
    this.#initialised = true;
    const { readiness, errors, repeated, custom, errorName = readiness } = this.#row;
    const events = [errors, repeated].filter((event) => event !== undefined);
    this.#errors = events.map((event) => {
      const handler = new CErrorEventHandler(this, errorName, this.logCategory, event);
      if (custom) handler.updateErrToEvent(customErrors(custom));
      return handler;
    });
    this.#library.user.onReplaced(this, () => {
      this.forgetUser();
      for (const part of this.#parts) part.forgetUser();
    });
    this.start();
    for (const part of this.#parts) part.start();
  }

  /** Subscribes, and does what else `init` brings. The manager's parts start after it. */
  protected abstract start(): void;

  /** Empties what is kept of a user: somebody else signs in. Nothing is announced for it, and what the host has set stays. */
  protected forgetUser(): void {}

  /** Takes over what a part of this manager offers. */
  adopt(part: ManagerPart): void {
    this.#parts.push(part);
  }

  /** Sends an event. Its arguments are logged, unless the manager has a line of its own. */
  announce<K extends keyof E & string>(event: K, args: E[K], line?: LogText): void {
    logger.info(this.logCategory, line ?? (() => this.describeEvent(event, args)));
    this.dispatch(event, args);
  }

  /** The usual log line of an event. */
  protected describeEvent(event: string, args: readonly unknown[]): string {
    const parameters = args.map((argument) => JSON.stringify(maskData(argument, true))).join(' ');
    return `${this.constructor.name}_EVENT :: Send event ${event} with parameters= ${parameters}`;
  }

  /** Logs what the running operation was called with. */
  logCall(category = this.logCategory): void {
    const call = runningOperation();
    logger.info(category, () => JSON.stringify(maskData(parametersOf(call), true)));
  }

  // Errors

  /** Sends an error as the manager's error event. It names the running operation, where that one's frame says so. */
  report(error: CErrorInterface, details: ErrorDetails = {}): void {
    const { requestId = runningOperation()?.requestId, reporter = this } = details;
    complete(error, details);
    if (!this.#errors.length)
      logger.error(this.logCategory, `${error.constructor.name} : ${error.getMiddleWareComment()}`);
    for (const handler of this.#errors) handler.dispatchError(error, requestId, reporter);
  }

  /** Writes the same record into the log, and tells nobody. */
  note(error: CErrorInterface, details: ErrorDetails = {}): void {
    const { requestId = runningOperation()?.requestId, reporter = this } = details;
    complete(error, details);
    this.#errors[0]?.displayError(error, requestId, reporter);
  }

  /**
   * Ends the running operation: its frame reports why, as the error event. A label alone stands for a wrong parameter.
   * Only the innermost frame ends, so a step that may refuse for its caller has none.
   */
  refuse(error: ErrorLabel | CErrorInterface, comment?: string, details?: ErrorDetails): never {
    throw new Ending(() => {
      if (typeof error === 'object') this.report(error, { comment, ...details });
      else this.report(CBADParameterError.getNewInstance(), { label: error, comment, ...details });
    });
  }

  /** Ends the running operation while there is no session with the session server. */
  needSessionServer(details?: ErrorDetails): void {
    if (this.#root.connectManager.isQadConnected()) return;
    this.refuse(CQADDisconnectedError.getNewInstance(-1, 'QAD_DISCONNECTED'), undefined, details);
  }

  /** Another manager. Where the front end doesn't start it there is none, and a warning says so. */
  wanted<S extends ManagerSlot>(slot: S): Exclude<CQOR[S], MockManager> | undefined {
    const manager = this.#root.startedManager(slot);
    if (!manager) {
      const text = `You can not use the ${slot} when it is not started during QOR initialisation.`;
      logger.warn(this.logCategory, `${runningOperation()?.name ?? 'init'}() : ${text}`);
    }
    return manager;
  }

  /** Ends the running operation with an event, after the error event where an error is given. */
  endWith<K extends keyof E & string>(event: K, args: E[K], error?: CErrorInterface, details?: ErrorDetails): never {
    throw new Ending(() => {
      if (error) this.report(error, details);
      this.announce(event, args);
    });
  }

  /** The callback for a web service that answers (error, value): the step gets the value, and an error is reported. */
  answered<T = void>(request: string | ServiceRequest, step: (value: T) => void = () => {}): AnsweredErrorFirst<T> {
    const details = typeof request === 'string' ? { service: request } : request;
    const named = { operation: runningOperation()?.name, ...details };
    return continued(this, (error?: ServiceError, value?: T) => {
      if (error) this.reportService(error, named);
      else step(value as T);
    });
  }

  /** Reports why a web service has failed. */
  reportService(error: ServiceError, request: ServiceRequest): void {
    const { service, operation, isRepeated, failed, explain, ...details } = request;
    failed?.(error);
    const { resultCode, comment } = error;
    const report = CZUKError.getNewInstance(resultCode, comment, service, operation ?? runningOperation()?.name);
    explain?.(report, error);
    if (isRepeated && isCutShort(error)) this.note(report, details);
    else this.report(report, details);
  }

  /** The same for a web service that answers (value, error). */
  answeredValueFirst<T>(request: string | ServiceRequest, step: (value: T) => void): Answered<T> {
    const answered = this.answered(request, step);
    return (value, error) => answered(error, value);
  }

  /** A step that hears an event. It counts as succeeded, and what fails in it stays in the manager. */
  handler<A extends unknown[]>(
    name: string,
    step: (...args: A) => void,
    options?: OperationOptions,
  ): (...args: A) => true {
    return listener(this, name, step, { report: 'record', ...options });
  }

  /**
   * Hears an event of somebody who may not have been started. What fails in the step goes out as the error event, unless
   * `report` says otherwise.
   */
  hear<B extends EventTuples<B>, K extends keyof B & string>(
    bus: CEventDispatcher<B> | undefined,
    event: K,
    step: (...args: B[K]) => void,
    { name = event, subscriber = this, priority, ...options }: Hearing = {},
  ): number | undefined {
    const listen = this.handler(name, step, { report: 'event', ...options });
    return bus?.subscribe(subscriber, event, listen, undefined, priority);
  }

  /** Runs a step later, in milliseconds. It looks up again what it needs: that may have gone. */
  later(delay: number, name: string, step: () => void): ReturnType<typeof setTimeout> {
    return setTimeout(this.library.user.whileCurrent(guard(this, name, step, { report: 'event' })), delay);
  }

  /** The operation frame's way to report what an operation of this manager threw. */
  operationFailed({ message, call }: Failure, given?: ErrorDetails): void {
    const error = CCATCHError.getNewInstance(message);
    const details = { callId: communicationOf(call), ...given };
    if (!this.#errors.length) {
      logger.error(this.logCategory, `!!! CATCH ERROR in ${this.constructor.name}::${call.name} : ${message}`);
    } else if (call.options.report === 'record') this.note(error, details);
    else this.report(error, details);
  }

  // The connection

  reportReady(ready: boolean): void {
    this.#root.systemManager.setManagerReady(this.#row.readiness, ready);
  }

  /** Follows the connection. `isFirst` is true at the first connection of each user, and false after his breaks and new logins. */
  followConnection(
    connected: (event: ConnectSuccess, isFirst: boolean) => void,
    disconnected: (event: Disconnect) => void = (event) => {
      logger.debug(this.logCategory, JSON.stringify(event));
      this.reportReady(false);
    },
    { priority, report = 'log' }: Following = {},
  ): void {
    const { connectManager } = this.#root;
    let isFirst = true;
    this.#library.user.onReplaced(this, () => {
      isFirst = true;
    });
    const connect = (event: ConnectSuccess) => {
      const wasFirst = isFirst;
      isFirst = false;
      connected(event, wasFirst);
    };
    this.hear(connectManager, 'onConnectionMgr_ConnectSuccess', connect, { report, priority });
    this.hear(connectManager, 'onConnectionMgr_Disconnect', disconnected, { report, priority });
  }
}

/** The communication that an operation is asked for: a parameter of its own names it, or a member of the first one. */
function communicationOf({ names, args }: RunningOperation): string | undefined {
  const [first] = Array.from(args);
  const callId = args[names.indexOf('callId')] ?? (isRecord(first) && first['callId']);
  return typeof callId === 'string' ? callId : undefined;
}

/** Names the running operation and its parameters too, where its frame says so and the error doesn't yet. */
function complete(error: CErrorInterface, { label, comment, calledApi, callId, sipSessionId }: ErrorDetails): void {
  if (callId) error.setCallId(callId);
  if (sipSessionId) error.setSipSessionId(sipSessionId);
  if (label) error.errorsLabels[label]();
  if (calledApi) error.calledApi = calledApi;
  if (comment !== undefined) error.setMiddleWareComment(comment);
  const call = runningOperation();
  const called = call?.options.called;
  if (!called) return;
  error.calledApi ??= called === true ? call.name : called;
  if (called === true || call.names.length) error.calledApiParameters ??= parametersOf(call);
}
