/** A cache that drops the entry that was used longest ago. */
export class CLRUCache<T> {
  readonly #maxLength: number;
  /** The least recently used entry first. */
  readonly #entries = new Map<string, T>();

  constructor(maxLength: number) {
    if (!Number.isInteger(maxLength)) throw new Error('LRU cache requires a length');
    this.#maxLength = maxLength;
  }

  get(key: string): T | undefined {
    const value = this.#entries.get(key);
    if (this.#entries.delete(key)) this.#entries.set(key, value as T);
    return value;
  }

  set(key: string, value: T): void {
    this.#entries.delete(key);
    this.#entries.set(key, value);
    if (this.#entries.size > this.#maxLength) this.remove(this.#entries.keys().next().value as string);
  }

  remove(key: string): void {
    this.#entries.delete(key);
  }

  clear(): void {
    this.#entries.clear();
  }
}
