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

  /** The user has logged out. The channels answer when they can. */
  ask(): void {
    clearTimeout(this.#watchdog);
    this.#state = 'asked';
    this.#watchdog = setTimeout(() => this.ended(TIMED_OUT, false), LONGEST_WAIT);
  }

  /** A channel's session has ended, by itself or as asked. When the other had ended before, it has told. */
  ended(event: Disconnect = LOGGED_OUT, otherEndedBefore: boolean): void {
    clearTimeout(this.#watchdog);
    if (this.#state === 'told' || (this.#state === 'none' && otherEndedBefore)) return;
    if (this.#state === 'asked') this.#state = 'told';
    this.#tell(event);
  }

  /** Somebody is signed in again: the next end of a session is news. */
  forget(): void {
    if (this.#state === 'told') this.#state = 'none';
  }

  /** A new login begins: the old logout is over for the host. True when there was one. */
  settle(): boolean {
    const wasAsked = this.#state !== 'none';
    if (this.#state === 'asked') this.ended(LOGGED_OUT, false);
    this.#state = 'none';
    return wasAsked;
  }
}
