import type { ObjectCache } from '../../storage';
import { CGroup, CUser } from './user';

/** What was restored and has not been heard of since: the group itself, and users in it. */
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

  /** Counts until the server has sent its list, unless that confirms it: here and below. */
  awaitGroup(name: string): void {
    this.#in(name).isGroup = true;
  }

  awaitUser(user: CUser, group: string): void {
    this.#in(group).users.add(user);
  }

  /** Gives what hasn't been heard of until now, once. */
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
