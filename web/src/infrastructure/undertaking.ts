/** Work that takes its time and may be overtaken: what was begun for it goes no further once something else begins. */
export class Undertaking {
  #number = 0;

  begin(): void {
    this.#number++;
  }

  /** Returns a step that runs only until `begin` is called again. After that `overtaken` runs in its place, if given. */
  whileCurrent<A extends unknown[]>(step: (...args: A) => void, overtaken?: () => void): (...args: A) => void {
    const number = this.#number;
    return (...args) => {
      if (number === this.#number) step(...args);
      else overtaken?.();
    };
  }

  /** Runs the step. Returns false when `begin` was called in it: something newer goes on, and the caller stops. */
  runUndisturbed(step: () => void): boolean {
    const number = this.#number;
    step();
    return number === this.#number;
  }
}
