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

/** What a manager adds to an error before it tells the host of it. */
export interface ErrorDetails {
  /** A more precise reason than the label of the error's class. */
  readonly label?: ErrorLabel;
  /** A sentence for the host's diagnostics. */
  readonly comment?: string;
  /** Unless given, the request id is that of the running operation. An empty one is left out. */
  readonly requestId?: string;
  /** The name of the failed operation in the record, if it isn't the one that the operation's frame gives. */
  readonly calledApi?: string;
  /** The communication in which the error has occurred, at the server and at the softphone. */
  readonly callId?: string;
  readonly sipSessionId?: string;
  /** The object whose class the record names in place of the manager's. */
  readonly reporter?: object;
}

/** How the error record names a request to a web service, and what else is done when it fails. */
export interface ServiceRequest extends ErrorDetails {
  readonly service: string;
  /** The service's name for the operation, if it isn't the running operation's. */
  readonly operation?: string;
  /** The request is made again at the next connection: if it fails because this one breaks, that is only logged. */
  readonly isRepeated?: boolean;
  /** Runs before the error record goes out, such as to announce an event of the request's own. */
  readonly failed?: (error: ServiceError) => void;
  /** Adds to the error record what the service has told besides. */
  readonly explain?: (report: CZUKError, error: ServiceError) => void;
}

interface Hearing extends OperationOptions {
  /** In whose name the event is followed: the manager, unless given. */
  readonly subscriber?: object;
  /** 1 hears first, 9 last. */
  readonly priority?: number;
}

interface Following extends Pick<Hearing, 'priority'> {
  /** Where a failure of the steps goes: into the log, unless given. */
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

  /** The handler for this manager's errors; undefined before `init`. */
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

  /** Somebody else signs in: empties what is kept of the former user, without an event. What the host has set stays. */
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

  /** Sends an error as the manager's error event. It names the running operation if that has the option `called`. */
  report(error: CErrorInterface, details: ErrorDetails = {}): void {
    const { requestId = runningOperation()?.requestId, reporter = this } = details;
    complete(error, details);
    if (!this.#errors.length)
      logger.error(this.logCategory, `${error.constructor.name} : ${error.getMiddleWareComment()}`);
    for (const handler of this.#errors) handler.dispatchError(error, requestId, reporter);
  }

  /** Writes an error's record into the log only, without an event. */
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

  /** Another manager; undefined, with a warning in the log, when this front end doesn't start it. */
  wanted<S extends ManagerSlot>(slot: S): Exclude<CQOR[S], MockManager> | undefined {
    const manager = this.#root.startedManager(slot);
    if (!manager) {
      const text = `You can not use the ${slot} when it is not started during QOR initialisation.`;
      logger.warn(this.logCategory, `${runningOperation()?.name ?? 'init'}() : ${text}`);
    }
    return manager;
  }

  /** Ends the running operation with an event. An error, if given, is reported first. */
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

  /** The callback for a web service that answers (value, error): the step gets the value, and an error is reported. */
  answeredValueFirst<T>(request: string | ServiceRequest, step: (value: T) => void): Answered<T> {
    const answered = this.answered(request, step);
    return (value, error) => answered(error, value);
  }

  /** Makes a listener from a step. It always returns true, so that it stays subscribed, and a failure goes into the log. */
  handler<A extends unknown[]>(
    name: string,
    step: (...args: A) => void,
    options?: OperationOptions,
  ): (...args: A) => true {
    return listener(this, name, step, { report: 'record', ...options });
  }

  /**
   * Follows an event of a manager, which may not have been started. A failure in the step goes out as the error event,
   * unless `report` says otherwise.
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

  /** Runs a step after so many milliseconds, if the same user is signed in. What it works on may have gone by then. */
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

  /** Follows the connection. `isFirst` is true at each user's first one, and false after his breaks and further logins. */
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

/** The communication that an operation is called for: its parameter `callId`, or that member of its first parameter. */
function communicationOf({ names, args }: RunningOperation): string | undefined {
  const [first] = Array.from(args);
  const callId = args[names.indexOf('callId')] ?? (isRecord(first) && first['callId']);
  return typeof callId === 'string' ? callId : undefined;
}

/** Adds the details, and the running operation with its arguments if its frame has the option `called`. */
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
