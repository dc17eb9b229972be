import { logger } from './logging';
import { guard, messageOf } from './operation';

type Logger = { debug(category: string | undefined, message: string): void };

type Kind = 'Timeout' | 'Interval';

interface Clock {
  /** In seconds. */
  delay: number;
  running?: { readonly handle: ReturnType<typeof setTimeout>; since: number };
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
  readonly #clocks: Readonly<Record<Kind, Clock>> = { Timeout: { delay: 12 }, Interval: { delay: 12 } };

  /** An owner with a log of its own gives `log`, which writes a line, and its name, which stands in front. */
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
    return this.#idOf('Timeout');
  }

  get_name(): string {
    return this.#name;
  }

  _setTimeout(callback?: () => void, seconds?: number): void {
    this.#start('Timeout', 'clear existing timeout before new  _setTimeout', callback, seconds);
  }

  _clearTimeout(label = ''): void {
    this.#stop('Timeout', label);
  }

  _setInterval(callback?: () => void, seconds?: number): void {
    this.#start('Interval', 'clear existing interval before new _setInterval', callback, seconds);
  }

  _clearInterval(label = ''): void {
    this.#stop('Interval', label);
  }

  #start(kind: Kind, replaced: string, callback?: () => void, seconds?: number): void {
    const clock = this.#clocks[kind];
    if (clock.running) this.#stop(kind, replaced);
    if (seconds) clock.delay = seconds;
    if (!callback) return;
    const { delay } = clock;
    const step = guard(this, this.#name, callback);
    const tick = () => {
      if (kind === 'Interval' && clock.running) clock.running.since = Date.now();
      this.#write(`_set${kind}`, kind, `treatment start - ${delay}s elapsed`);
      if (kind === 'Timeout') this.#stop(kind, 'treatment start, so clear current timer and do the callback');
      step();
    };
    try {
      const handle = (kind === 'Timeout' ? setTimeout : setInterval)(tick, delay * 1000);
      clock.running = { handle, since: Date.now() };
      this.#write(`_set${kind}`, kind, `will start in ${delay}s`);
    } catch (error) {
      const place = `${this.#owner || 'CNetwork'}::${this.#name}::_set${kind}(${this.#idOf(kind) ?? ''})`;
      const line = `!!! CATCH ERROR in ${place} : ${messageOf(error)}`;
      if (this.#log) this.#log(line);
      else logger.error('timerObj', line);
    }
  }

  #stop(kind: Kind, label: string): void {
    const clock = this.#clocks[kind];
    const { running, delay } = clock;
    if (running) {
      // `clearTimeout` also ends an interval.
      clearTimeout(running.handle);
      this.#write(`_clear${kind}`, kind, `stop at ${elapsedSince(running.since)}s before the ${delay}s - ${label}`);
      clock.running = undefined;
    } else this.#write(`_clear${kind}`, kind, `no ${kind.toLowerCase()}Id, nothing to stop - ${label}`);
  }

  #idOf(kind: Kind): number | undefined {
    const { running } = this.#clocks[kind];
    return running && Number(running.handle);
  }

  #write(step: string, kind: Kind, text: string): void {
    this.#log?.(`${this.#owner}::${this.#name}::${step}(${this.#idOf(kind) ?? ''}) - ${text}`);
  }
}

/** The seconds since a time, with one decimal that isn't rounded: 3.4 for 3.46 s. */
export function elapsedSince(start: number): string {
  return (Math.floor((Date.now() - start) / 100) / 10).toFixed(1);
}
