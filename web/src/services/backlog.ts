import type { AnyManager } from './managerParts';

/** Milliseconds after which the next piece begins, even if the one before isn't done. */
const LONGEST_PIECE = 10_000;

/**
 * Work that goes on one piece after the other: its order counts, or nobody waits for it. After a sign-in there may be
 * thousands of pieces, and what a call needs of the same service would wait behind them. The step says when its piece is done.
 */
export class Backlog<T extends object> {
  readonly #manager: AnyManager;
  readonly #step: (piece: T, done: () => void) => void;
  readonly #pieces = new Set<T>();
  #next: ReturnType<typeof setTimeout> | undefined;

  constructor(manager: AnyManager, step: (piece: T, done: () => void) => void) {
    this.#manager = manager;
    this.#step = step;
  }

  /** Adds a piece at the end. One that waits already keeps its place. */
  add(piece: T): void {
    this.#pieces.add(piece);
    if (this.#next === undefined) this.#goOnIn(0);
  }

  clear(): void {
    this.#pieces.clear();
    clearTimeout(this.#next);
    this.#next = undefined;
  }

  #goOnIn(delay: number): void {
    clearTimeout(this.#next);
    this.#next = this.#manager.later(delay, 'goOn', () => {
      this.#next = undefined;
      const [piece] = this.#pieces;
      if (!piece) return;
      this.#pieces.delete(piece);
      this.#goOnIn(LONGEST_PIECE);
      const watchdog = this.#next;
      this.#step(piece, () => {
        if (watchdog === this.#next) this.#goOnIn(0);
      });
    });
  }
}
