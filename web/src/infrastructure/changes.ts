import type { ServiceError } from './outcome';

/** What a change sets, by name. Things that it doesn't name stay as they are. */
type Things = Readonly<Record<string, unknown>>;

/**
 * Called when a change is about to go out. Returns what is left of it, without what a newer change has set since; undefined if
 * nothing is left.
 */
export type GoOut = <T extends object>(things: T) => Partial<T> | undefined;

/** The failure of a change that isn't made, since newer ones have set everything in it. */
export const OVERTAKEN: ServiceError = { resultCode: 'CANCELED', comment: 'A newer change has taken its place' };

/**
 * What the user sets and may soon set anew. A change that is held up, by a number that is to be converted or by a lost
 * answer, mustn't undo a newer one. The newer one counts once it has gone out.
 *
 *     const goOut = changes.begin(); // when he asks
 *     const left = goOut({ presentationRoute, forwardRoute }); // when it is ready
 */
export class Changes {
  #last = 0;
  /** For each thing, the number of the newest change of it that has gone out. */
  readonly #newest = new Map<string, number>();

  begin(): GoOut {
    const change = ++this.#last;
    return (things) => {
      const given = Object.entries(things as Things).filter(([, value]) => value !== undefined && value !== null);
      const left = given.filter(([name]) => (this.#newest.get(name) ?? 0) <= change);
      for (const [name] of left) this.#newest.set(name, change);
      return given.length && !left.length ? undefined : (Object.fromEntries(left) as Partial<typeof things>);
    };
  }

  clear(): void {
    this.#newest.clear();
  }
}
