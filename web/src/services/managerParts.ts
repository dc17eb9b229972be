import { memberNames } from '../infrastructure/events';
import type { Failure } from '../infrastructure/operation';
import type { CManager } from './manager';

/*
 * A large manager is one object for the host and for other managers, and written in several files: one part for each idea.
 * What a part offers are its methods; everything else in it is #private. Parts call each other through the manager.
 *
 *   const parts = (manager: CCommunicationManager) => [new Holding(manager), new Transferring(manager)] as const;
 *   export class CCommunicationManager extends withParts(CManager<typeof EVENTS>, parts) { … }
 *
 * State that the host or other managers read stands in the manager. State that only parts share sits in one record that
 * the function above makes and hands to them.
 */

// biome-ignore lint/suspicious/noExplicitAny: whatever events the manager has
export type AnyManager = CManager<any>;

/** One idea of a large manager. It reports and logs as its manager does. The manager is still being built when a part is. */
export abstract class ManagerPart<M extends AnyManager = AnyManager> {
  protected readonly manager: M;

  constructor(manager: M) {
    this.manager = manager;
  }

  get logCategory(): string {
    return this.manager.logCategory;
  }

  get logName(): string {
    return this.manager.constructor.name;
  }

  operationFailed(failure: Failure): void {
    this.manager.operationFailed(failure);
  }

  logCall(): void {
    this.manager.logCall();
  }

  /** Subscribes. Called after the manager's own `start`, in the order of the parts. */
  start(): void {}

  /** Empties what the part keeps of a user: somebody else signs in. */
  forgetUser(): void {}
}

// biome-ignore lint/suspicious/noExplicitAny: what a class needs to be extended, whatever it is built with
type ManagerClass = abstract new (...args: any[]) => AnyManager;
type Method = (...args: never[]) => unknown;

/** The methods of a part, or of a table of operations (`operationsOf`). Thanks to `Pick` an editor finds their callers. */
type Offered<P> = Pick<P, OfferedNames<P>>;
type OfferedNames<P> = { [K in Exclude<keyof P, keyof ManagerPart>]: P[K] extends Method ? K : never }[Exclude<
  keyof P,
  keyof ManagerPart
>];
type OfferedByAll<P extends readonly unknown[]> = P extends readonly [infer First, ...infer Rest]
  ? Offered<First> & OfferedByAll<Rest>
  : unknown;

const HOOKS = memberNames(ManagerPart.prototype);

/** A manager's base class that also offers what its parts do. Two parts that offer one name are refused. */
export function withParts<B extends ManagerClass, M, P extends readonly object[]>(
  Base: B,
  parts: (manager: M) => P,
  // biome-ignore lint/suspicious/noExplicitAny: the form in which the compiler knows a mixin
): B & (abstract new (...args: any[]) => OfferedByAll<P>) {
  // biome-ignore lint/suspicious/noExplicitAny: a mixin's constructor takes what its base does
  abstract class WithParts extends (Base as abstract new (...args: any[]) => AnyManager) {
    // biome-ignore lint/suspicious/noExplicitAny: as above
    constructor(...args: any[]) {
      super(...args);
      for (const part of parts(this as unknown as M)) {
        if (part instanceof ManagerPart) this.adopt(part);
        for (const name of memberNames(part)) offer(this, name, part);
      }
    }
  }
  return WithParts as unknown as ReturnType<typeof withParts<B, M, P>>;
}

function offer(manager: AnyManager, name: string, part: object): void {
  if (part instanceof ManagerPart && HOOKS.has(name)) return;
  const method = (part as Record<string, unknown>)[name];
  if (typeof method !== 'function') return;
  if (name in manager) throw new Error(`${manager.constructor.name} has two operations called ${name}`);
  Object.defineProperty(manager, name, { value: method.bind(part), writable: true, configurable: true });
}
