/*
 * Holds back a simulated phone's timers and network answers while it sleeps, and releases them on
 * waking. Timers started through `timers` share one map, which `sleep` and `wake` convert between
 * clock time and time left. Answers that reach a wrapped client meanwhile queue up, and `wake`
 * runs them in order of arrival.
 */
import type { HttpClient } from '../../web/src/platform';
import type { Timers } from '../fresh';

interface Timer {
  readonly step: () => void;
  readonly period: number | undefined;
  /**
   * Awake, a moment on the clock; asleep, the milliseconds left. Due at 5000 and put to sleep at
   * 2000, it holds 3000; woken at 9000, it becomes 12000.
   */
  due: number;
  handle?: ReturnType<typeof setTimeout>;
}

/** The timers of one phone. While it sleeps they stand still, and what the network brings waits. */
export class PhoneClock {
  #isAsleep = false;
  readonly #timers = new Map<number, Timer>();
  readonly #brought: (() => unknown)[] = [];
  #lastId = 0;

  readonly timers = {
    setTimeout: (step: () => void, delay = 0) => this.#start(step, delay),
    setInterval: (step: () => void, delay = 0) => this.#start(step, delay, delay),
    clearTimeout: (id?: number) => this.#stop(id),
    clearInterval: (id?: number) => this.#stop(id),
  } as unknown as Timers;

  /** A test that never wakes the phone again has ended the app. */
  sleep(): void {
    this.#isAsleep = true;
    const now = Date.now();
    for (const timer of this.#timers.values()) {
      clearTimeout(timer.handle);
      timer.due -= now;
    }
  }

  wake(): void {
    this.#isAsleep = false;
    const now = Date.now();
    for (const [id, timer] of this.#timers) {
      timer.due += now;
      this.#run(id, timer);
    }
    for (const step of this.#brought.splice(0)) step();
  }

  /** The phone's way into the network. */
  client(http: HttpClient): HttpClient {
    return {
      send: (request, done) => {
        let isOpen = true;
        const bring = (step: () => void) => {
          if (!this.#isAsleep) step();
          // By the time that the phone wakes the request may have been aborted.
          else this.#brought.push(() => isOpen && step());
        };
        const { onText } = request;
        const call = http.send({ ...request, onText: onText && ((piece) => bring(() => onText(piece))) }, (answer) =>
          bring(() => done(answer)),
        );
        return {
          abort: () => {
            isOpen = false;
            call.abort();
          },
        };
      },
    };
  }

  #start(step: () => void, delay: number, period?: number): number {
    const id = ++this.#lastId;
    const timer = { step, period, due: (this.#isAsleep ? 0 : Date.now()) + delay };
    this.#timers.set(id, timer);
    // Asleep, the timer is only noted; `wake` arms it with its full delay.
    if (!this.#isAsleep) this.#run(id, timer);
    return id;
  }

  #run(id: number, timer: Timer): void {
    timer.handle = setTimeout(() => {
      if (timer.period === undefined) this.#timers.delete(id);
      else {
        // Counts from the last due time, not from now, so late firing doesn't add up.
        timer.due += timer.period;
        // Armed again before the step runs, so that a step can clear its own interval.
        this.#run(id, timer);
      }
      timer.step();
    }, timer.due - Date.now());
  }

  /**
   * Ids begin at 1, so a missing id matches no timer.
   */
  #stop(id = 0): void {
    clearTimeout(this.#timers.get(id)?.handle);
    this.#timers.delete(id);
  }
}
