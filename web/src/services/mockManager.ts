import { memberNames } from '../infrastructure/events';
import { logger } from '../infrastructure/logging';
import { runningOperation } from '../infrastructure/runningOperations';

/** What a mock needs of the root: somebody to tell that it is ready. */
interface MockRoot {
  readonly systemManager: { setManagerReady(name: string, ready: boolean): void };
}

/** Holds the slot of a manager that this front end doesn't start. The table of restrictions tells hosts not to call it. */
export class MockManager {
  readonly #name: string;
  #logsAccess = false;

  constructor(name = '', root: MockRoot) {
    this.#name = name;
    root.systemManager.setManagerReady(name, true);
  }

  init(): void {
    logger.info(logger.Category.init, `Manager ${this.#name} is a MOCK, init method called`);
    this.#logsAccess = true;
  }

  subscribe(subscriber: unknown, eventName: string): undefined {
    const who = typeof subscriber === 'object' && subscriber !== null ? subscriber.constructor?.name : subscriber;
    warn(`Manager ${this.#name} is a MOCK, ${who} can not subscribe to event ${eventName}`);
  }

  dispatch(): undefined {
    warn(`Manager ${this.#name} is a MOCK, can not dispatch event`);
  }

  warning(): void {
    warn(`Warning, using an empty manager  ${this.#name}.`);
  }

  logAccessToManager(calledFrom?: string): void {
    if (!this.#logsAccess) return;
    warn(`Manager ${this.#name} is a MOCK, you are accessing it from the method : ${calledFrom || '...'}()`);
  }
}

function warn(text: string): void {
  logger.warn(logger.Category.init, text);
}

export const MockManagers = {
  getMockManagerType: () => MockManager,

  createEmptyMock: (name: string, root: MockRoot) => new MockManager(name, root),

  /** Makes a mock that has the operations of `source`, too. Each only logs a warning. */
  extend(name: string, root: MockRoot, source?: object): MockManager {
    const mock = new MockManager(name, root);
    if (!source) warn(`create a MOCK manager : ${name}.`);
    for (const member of source ? memberNames(source) : []) {
      const refuse = () => warn(`Manager  ${name} is a MOCK, can not call the method : ${member}`);
      Object.defineProperty(mock, member, { value: refuse });
    }
    return mock;
  },
};

/** Puts a mock into a slot: reading it is logged with the reader's name, and writing it changes nothing. */
export function installMock(root: object, slot: string, mock: MockManager): void {
  Object.defineProperty(root, slot, {
    enumerable: true,
    get() {
      mock.logAccessToManager(runningOperation()?.name);
      return mock;
    },
    set() {},
  });
}
