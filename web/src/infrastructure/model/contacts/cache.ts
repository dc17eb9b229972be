import type { ObjectCache } from '../../storage';
import { CGroup, CUser } from './user';

/** What the server has yet to confirm of a group: the group itself, and users in it. */
interface Unconfirmed {
  isGroup: boolean;
  readonly users: Set<CUser>;
}

/**
 * The contacts that a front end keeps for its next start, where it keeps any. What was restored counts until the server has
 * sent its list: whatever that doesn't confirm has gone.
 */
export class ContactCache {
  readonly #cache: ObjectCache | undefined;
  readonly #unconfirmed = new Map<string, Unconfirmed>();

  constructor(cache: ObjectCache | undefined) {
    this.#cache = cache;
  }

  saveGroup(group: CGroup): void {
    this.#cache?.save('group', group);
  }

  removeGroup(group: CGroup): void {
    this.#cache?.remove('group', group);
  }

  saveUser(user: CUser): void {
    this.#cache?.save('contact', user);
  }

  removeUser(user: CUser): void {
    this.#cache?.remove('contact', user);
  }

  confirmGroup(name: string): void {
    const group = this.#unconfirmed.get(name);
    if (group) group.isGroup = false;
  }

  confirmUser(user: CUser, group: string): void {
    this.#unconfirmed.get(group)?.users.delete(user);
  }

  /** Gives everything back that was kept. False when there is no cache. */
  restore(add: (restored: CGroup | CUser) => void, done: (failed?: boolean) => void): boolean {
    const cache = this.#cache;
    if (!cache) return false;
    let running = 2;
    const onDone = (failed?: boolean) => {
      running--;
      if (!running) done(failed);
    };
    cache.restoreAll('group', () => new CGroup(''), add, onDone);
    cache.restoreAll('contact', () => new CUser(), add, onDone);
    return true;
  }

  /** Keeps a group only if the server's list will name it; `awaitUser` does so with a user in a group. */
  awaitGroup(name: string): void {
    this.#in(name).isGroup = true;
  }

  awaitUser(user: CUser, group: string): void {
    this.#in(group).users.add(user);
  }

  /** Returns what the server hasn't confirmed, and forgets it. */
  takeUnconfirmed(): [group: string, unconfirmed: Unconfirmed][] {
    const unconfirmed = [...this.#unconfirmed];
    this.#unconfirmed.clear();
    return unconfirmed;
  }

  clear(): void {
    this.#cache?.clear('group');
    this.#cache?.clear('contact');
  }

  #in(group: string): Unconfirmed {
    const known = this.#unconfirmed.get(group) ?? { isGroup: false, users: new Set() };
    this.#unconfirmed.set(group, known);
    return known;
  }
}
