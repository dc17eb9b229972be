import { type HiddenFrame, platform } from '../../platform';
import { keyedRecord } from '../data';
import { guard } from '../operation';

/** Milliseconds. */
const TEST_PERIOD = 2000;

/**
 * The event pipe where the engine can't read an answer while it grows: a page in a hidden frame, which calls an operation
 * for each message.
 */
export class FramePipe {
  /** What the page may call. */
  readonly operations = keyedRecord<(...args: unknown[]) => void>();
  readonly #onEnd: () => void;
  #frame: HiddenFrame | undefined;
  #test: ReturnType<typeof setInterval> | undefined;

  constructor(onEnd: () => void) {
    this.#onEnd = onEnd;
  }

  load(address: string): void {
    this.#frame ??= platform().page.hiddenFrame({
      GetZUKServerInterface: () => this.operations,
      CloseZUKServerInterface: this.#onEnd,
    });
    this.#frame.load(address);
  }

  stop(): void {
    this.#frame?.stop();
  }

  length(): number {
    return this.#frame?.length() ?? 0;
  }

  /** A frame that has finished loading has lost its pipe. */
  watch(on: boolean): void {
    clearInterval(this.#test);
    if (!on) return;
    const test = guard(this, 'watch', () => {
      if (!this.#frame?.hasLoaded()) return;
      // Once is enough: another repair would begin the wait for the first one anew.
      this.watch(false);
      this.#onEnd();
    });
    this.#test = setInterval(test, TEST_PERIOD);
  }
}
