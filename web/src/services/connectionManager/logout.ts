import type { Disconnect } from '../connectionEvents';

const LONGEST_WAIT = 10_000;

const LOGGED_OUT: Disconnect = { cause: 'LOGOUT', code: 'logout', comment: 'QOR user log out' };
const TIMED_OUT: Disconnect = { cause: 'LOGOUT', code: 'timeout', comment: 'Force logout on timeout' };

/** Sees to it that the host hears of a logout exactly once, whichever channel answers first, and if none does. */
export class LogoutReport {
  readonly #tell: (event: Disconnect) => void;
  #state: 'none' | 'asked' | 'told' = 'none';
  #watchdog: ReturnType<typeof setTimeout> | undefined;

  constructor(tell: (event: Disconnect) => void) {
    this.#tell = tell;
  }

  /** The user has logged out, and nobody has logged in since. */
  get wasAsked(): boolean {
    return this.#state !== 'none';
  }

  /** The channels answer when they can. */
  ask(): void {
    clearTimeout(this.#watchdog);
    this.#state = 'asked';
    this.#watchdog = setTimeout(() => this.ended(false, TIMED_OUT), LONGEST_WAIT);
  }

  /** A channel's session has ended, by itself or as asked. When the other had ended before, it has told. */
  ended(otherEndedBefore: boolean, event = LOGGED_OUT): void {
    clearTimeout(this.#watchdog);
    if (this.#state === 'told' || (this.#state === 'none' && otherEndedBefore)) return;
    if (this.#state === 'asked') this.#state = 'told';
    this.#tell(event);
  }

  /** A new login begins: the old logout is over for the host. */
  settle(): void {
    const isTold = this.#state !== 'asked';
    clearTimeout(this.#watchdog);
    this.#state = 'none';
    // Whoever hears of it may log out again.
    if (!isTold) this.#tell(LOGGED_OUT);
  }
}
