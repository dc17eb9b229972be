import { currentCall } from '../infrastructure/calls';
import { CEventDispatcher, type EventTuples } from '../infrastructure/events';
import { logger, parametersOf } from '../infrastructure/logging';
import { type Failure, guard, type OperationOptions } from '../infrastructure/operation';
import { maskData } from '../infrastructure/secrets';
import type { ConnectionEvents, ConnectSuccess, Disconnect } from './connectionEvents';
import { CCATCHError, CErrorEventHandler, type CErrorInterface, customErrors } from './errorsHandler';
import type { ErrorLabel } from './labels';
import { MANAGERS, type ManagerRow, type ManagerSlot } from './managers';

/** What every manager needs of the root. */
export interface ManagerRoot {
  readonly connectManager: CEventDispatcher<ConnectionEvents> & { readonly loginParams: { readonly server?: string } };
  readonly systemManager: { setManagerReady(name: string, ready: boolean): void };
}

/** What an error record says beside the error itself. */
export interface ErrorDetails {
  /** The precise reason, where the label that the error's class stands for is too general. */
  readonly label?: ErrorLabel;
  /** A sentence for the host's diagnostics. */
  readonly comment?: string;
  /** Unless given, that of the running operation; an empty one is left out. */
  readonly requestId?: string;
}

/**
 * What all managers have in common: a bus, error reports, a log category, one `init`, and the reports to the system
 * manager. A manager adds its operations, and in `start` what its `init` does. `manager.test.ts` has a small one.
 */
export abstract class CManager<
  E extends EventTuples<E>,
  R extends ManagerRoot = ManagerRoot,
> extends CEventDispatcher<E> {
  readonly #root: R;
  readonly #row: ManagerRow;
  #errors: readonly CErrorEventHandler[] = [];
  #initialised = false;
  #lastUser: string | undefined;

  constructor(root: R, slot: ManagerSlot, events: readonly (keyof E & string)[]) {
    super(events);
    this.#root = root;
    this.#row = MANAGERS[slot];
  }

  protected get root(): R {
    return this.#root;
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
    const { errors, readiness } = this.#row;
    const events = [errors?.event, errors?.repeated].filter((event) => event !== undefined);
    this.#errors = events.map((event) => {
      const handler = new CErrorEventHandler(this, errors?.name ?? readiness, this.logCategory, event);
      if (errors?.custom) handler.updateErrToEvent(customErrors(errors.custom));
      return handler;
    });
    this.start();
  }

  protected abstract start(): void;

  /** Logs an event with its arguments, unless the manager has a line of its own, then sends it. */
  protected announce<K extends keyof E & string>(event: K, args: E[K], line?: string): void {
    const parameters = (): string => args.map((argument) => JSON.stringify(maskData(argument, true))).join(' ');
    const text = line ?? `${this.constructor.name}_EVENT :: Send event ${event} with parameters= ${parameters()}`;
    logger.info(this.logCategory, text);
    this.dispatch(event, args);
  }

  /** Logs what the running operation was called with. */
  protected logCall(): void {
    logger.info(this.logCategory, JSON.stringify(maskData(logger.getFunctionParameters(), true)));
  }

  /** Sends an error as the manager's error event. It names the running operation, where that one's frame says so. */
  report(error: CErrorInterface, { label, comment, requestId }: ErrorDetails = {}): void {
    if (label) error.errorsLabels[label]();
    if (comment !== undefined) error.setMiddleWareComment(comment);
    nameCalled(error);
    if (!this.#errors.length)
      logger.error(this.logCategory, `${error.constructor.name} : ${error.getMiddleWareComment()}`);
    for (const handler of this.#errors) handler.dispatchError(error, requestId ?? currentCall()?.requestId, this);
  }

  /** A step that hears an event. It counts as succeeded, and what fails in it stays in the manager. */
  handler<A extends unknown[]>(
    name: string,
    step: (...args: A) => void,
    options?: OperationOptions,
  ): (...args: A) => true {
    const handle = (...args: A): true => {
      step(...args);
      return true;
    };
    return guard(this, name, handle, { report: 'record', answer: true, ...options });
  }

  protected reportReady(ready: boolean): void {
    this.#root.systemManager.setManagerReady(this.#row.readiness, ready);
  }

  /**
   * Follows the connection. `userChanged` is true when somebody else signs in than last time: what was kept of the last
   * user is dropped then, while it survives a break or a new login of the same one.
   */
  protected followConnection(
    connected: (event: ConnectSuccess, userChanged: boolean) => void,
    disconnected: (event: Disconnect) => void = () => this.reportReady(false),
    priority?: number,
  ): void {
    const { connectManager } = this.#root;
    const follow = <K extends keyof ConnectionEvents>(event: K, step: (...args: ConnectionEvents[K]) => void) =>
      connectManager.subscribe(this, event, this.handler(event, step, { report: 'log' }), undefined, priority);
    follow('onConnectionMgr_ConnectSuccess', (event) => {
      // Two companies may know different people by one name.
      const user = `${event.useridZuk ?? event.useridQad}@${connectManager.loginParams.server}`;
      const userChanged = this.#lastUser !== undefined && user !== this.#lastUser;
      this.#lastUser = user;
      connected(event, userChanged);
    });
    follow('onConnectionMgr_Disconnect', disconnected);
  }

  /** The operation frame's way to report what an operation of this manager threw. */
  operationFailed({ message, call }: Failure): void {
    const error = CCATCHError.getNewInstance(message);
    if (!this.#errors.length) {
      logger.error(this.logCategory, `!!! CATCH ERROR in ${this.constructor.name}::${call.name} : ${message}`);
    } else if (call.options.report === 'record') {
      nameCalled(error);
      this.#errors[0]?.displayError(error, call.requestId, this);
    } else this.report(error);
  }
}

/** Names the running operation and its parameters in an error, where its frame says so and the error doesn't yet. */
function nameCalled(error: CErrorInterface): void {
  const call = currentCall();
  const called = call?.options.called;
  if (!called) return;
  error.calledApi ??= called === true ? call.name : called;
  if (called === true || call.names.length) error.calledApiParameters ??= parametersOf(call);
}
