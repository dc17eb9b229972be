/** Work that takes its time and may be overtaken: what was begun for it goes no further once something else begins. */
export class Undertaking {
  #number = 0;

  begin(): void {
    this.#number++;
  }

  /** The step, until something else begins; from then on the other one, where it is given. */
  whileCurrent<A extends unknown[]>(step: (...args: A) => void, overtaken?: () => void): (...args: A) => void {
    const number = this.#number;
    return (...args) => {
      if (number === this.#number) step(...args);
      else overtaken?.();
    };
  }

  /** Runs the step. False when something else has begun in it: that counts then, and the caller stops. */
  runUndisturbed(step: () => void): boolean {
    const number = this.#number;
    step();
    return number === this.#number;
  }
}
