import { CEventDispatcher, type EventTuples } from '../infrastructure/events';
import { logger, parametersOf } from '../infrastructure/logging';
import { type Failure, guard } from '../infrastructure/operation';
import type { ConnectionEvents, ConnectSuccess, Disconnect } from './connectionEvents';
import { CCATCHError, CErrorEventHandler, customErrors } from './errorsHandler';
import { MANAGERS, type ManagerRow, type ManagerSlot } from './managers';

/** What every manager needs of the root. */
export interface ManagerRoot {
  readonly connectManager: CEventDispatcher<ConnectionEvents>;
  readonly systemManager: { setManagerReady(name: string, ready: boolean): void };
}

/**
 * What all managers have in common: a bus, an error handler, a log category, one `init`, and the reports to the system
 * manager. A manager adds its operations, and in `start` what its `init` does.
 */
export abstract class CManager<
  E extends EventTuples<E>,
  R extends ManagerRoot = ManagerRoot,
> extends CEventDispatcher<E> {
  readonly #root: R;
  readonly #row: ManagerRow;
  #errors: CErrorEventHandler | undefined;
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
    return this.#errors;
  }

  /** Called once, by the root. */
  init(): void {
    if (this.#initialised) {
      logger.info(this.logCategory, 'init has been called more than one time!!!');
      return;
    }
    this.#initialised = true;
    const { errors, readiness } = this.#row;
    if (errors) {
      this.#errors = new CErrorEventHandler(this, errors.name ?? readiness, this.logCategory, errors.event);
      if (errors.custom) this.#errors.updateErrToEvent(customErrors(errors.custom));
    }
    this.start();
  }

  protected abstract start(): void;

  /** Logs what goes out, then sends it. */
  protected announce<K extends keyof E & string>(event: K, args: E[K], line: string): void {
    logger.info(this.logCategory, line);
    this.dispatch(event, args);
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
    const onSuccess = guard(this, 'onConnectionMgr_ConnectSuccess', (event: ConnectSuccess) => {
      const user = event.useridZuk ?? event.useridQad;
      const userChanged = this.#lastUser !== undefined && user !== this.#lastUser;
      this.#lastUser = user;
      connected(event, userChanged);
      return true;
    });
    const onDisconnect = guard(this, 'onConnectionMgr_Disconnect', (event: Disconnect) => {
      disconnected(event);
      return true;
    });
    connectManager.subscribe(this, 'onConnectionMgr_ConnectSuccess', onSuccess, undefined, priority);
    connectManager.subscribe(this, 'onConnectionMgr_Disconnect', onDisconnect, undefined, priority);
  }

  /** The operation frame's way to report what an operation of this manager threw. */
  operationFailed({ message, call, options }: Failure): void {
    const error = CCATCHError.getNewInstance(message);
    if (options.called) error.setCalledApi(options.called === true ? call.name : options.called);
    if (options.called === true) error.setCalledApiParameters(parametersOf(call));
    const requestId = call.args[call.names.indexOf('requestId')] as string | undefined;
    if (!this.#errors)
      logger.error(this.logCategory, `!!! CATCH ERROR in ${this.constructor.name}::${call.name} : ${message}`);
    else if (options.report === 'record') this.#errors.displayError(error, requestId, this);
    else this.#errors.dispatchError(error, requestId, this);
  }
}
