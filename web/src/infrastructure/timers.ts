import { logger } from './logging';
import { guard, messageOf } from './operation';

type Logger = { debug(category: string | undefined, message: string): void };

interface Running {
  readonly handle: ReturnType<typeof setTimeout>;
  readonly id: number;
}

/**
 * A named timer, with delays in seconds: one one-shot and one periodic timer that don't know of each other.
 * Starting one replaces the running one; a delay of 0 or none keeps the one used before. What fails in a step is logged.
 */
export class timerObj {
  logCategory = 'timerObj';
  readonly #name: string;
  readonly #owner: string;
  #log: ((line: string) => void) | undefined;
  #timeout: (Running & { since: number }) | undefined;
  #timeoutDelay = 12;
  #interval: (Running & { since: number }) | undefined;
  #intervalDelay = 12;

  /** An owner that logs elsewhere gives its name, which leads each line, and its own way to write one. */
  constructor(name: string, owner = '', log?: (line: string) => void) {
    this.#name = name;
    this.#owner = owner;
    this.#log = log;
  }

  setLogger(target: Logger, category = 'timerObj'): void {
    this.logCategory = category;
    this.#log = (line) => target.debug(category, line);
  }

  setDispatcher(dispatcher: { log(line: string): void }): void {
    this.#log = (line) => dispatcher.log(line);
  }

  get_timeoutId(): number | undefined {
    return this.#timeout?.id;
  }

  get_name(): string {
    return this.#name;
  }

  _setTimeout(callback?: () => void, seconds?: number): void {
    if (this.#timeout) this._clearTimeout('clear existing timeout before new  _setTimeout');
    if (seconds) this.#timeoutDelay = seconds;
    if (!callback) return;
    const delay = this.#timeoutDelay;
    const step = guard(this, this.#name, callback);
    try {
      const handle = setTimeout(() => {
        this.#write('_setTimeout', this.#timeout?.id, `treatment start - ${delay}s elapsed`);
        this._clearTimeout('treatment start, so clear current timer and do the callback');
        step();
      }, delay * 1000);
      this.#timeout = { handle, id: Number(handle), since: Date.now() };
      this.#write('_setTimeout', this.#timeout.id, `will start in ${delay}s`);
    } catch (error) {
      this.#writeFailure('_setTimeout', this.#timeout?.id, error);
    }
  }

  _clearTimeout(label = ''): void {
    if (!this.#timeout) {
      this.#write('_clearTimeout', undefined, `no timeoutId, nothing to stop - ${label}`);
      return;
    }
    const { handle, id, since } = this.#timeout;
    clearTimeout(handle);
    this.#write('_clearTimeout', id, `stop at ${elapsedSince(since)}s before the ${this.#timeoutDelay}s - ${label}`);
    this.#timeout = undefined;
  }

  _setInterval(callback?: () => void, seconds?: number): void {
    if (this.#interval) this._clearInterval('clear existing interval before new _setInterval');
    if (seconds) this.#intervalDelay = seconds;
    if (!callback) return;
    const delay = this.#intervalDelay;
    const step = guard(this, this.#name, callback);
    try {
      const handle = setInterval(() => {
        if (this.#interval) this.#interval.since = Date.now();
        this.#write('_setInterval', this.#interval?.id, `treatment start - ${delay}s elapsed`);
        step();
      }, delay * 1000);
      this.#interval = { handle, id: Number(handle), since: Date.now() };
      this.#write('_setInterval', this.#interval.id, `will start in ${delay}s`);
    } catch (error) {
      this.#writeFailure('_setInterval', this.#interval?.id, error);
    }
  }

  _clearInterval(label = ''): void {
    if (!this.#interval) {
      this.#write('_clearInterval', undefined, `no intervalId, nothing to stop - ${label}`);
      return;
    }
    const { handle, id, since } = this.#interval;
    clearInterval(handle);
    this.#write('_clearInterval', id, `stop at ${elapsedSince(since)}s before the ${this.#intervalDelay}s - ${label}`);
    this.#interval = undefined;
  }

  #write(step: string, id: number | undefined, text: string): void {
    this.#log?.(`${this.#owner}::${this.#name}::${step}(${id ?? ''}) - ${text}`);
  }

  #writeFailure(step: string, id: number | undefined, error: unknown): void {
    const place = `${this.#owner || 'CNetwork'}::${this.#name}::${step}(${id ?? ''})`;
    const line = `!!! CATCH ERROR in ${place} : ${messageOf(error)}`;
    if (this.#log) this.#log(line);
    else logger.error('timerObj', line);
  }
}

/** Seconds with one decimal, cut down: 3.46 s is 3.4. */
export function elapsedSince(start: number): string {
  return (Math.floor((Date.now() - start) / 100) / 10).toFixed(1);
}
