import type { KeyValueStore } from './types';

interface Entries {
  getItem(key: string): string | null | undefined;
  setItem(key: string, text: string): unknown;
  removeItem(key: string): unknown;
}

/** A store over entries that answer at once, and may be full, forbidden or gone. */
export function keyValueStore(entries: () => Entries): KeyValueStore {
  const attempt = <T>(step: () => T): T | undefined => {
    try {
      return step();
    } catch {
      return undefined;
    }
  };
  return {
    read: (key, done) => done(attempt(() => entries().getItem(key)) ?? undefined),
    write(key, text, onError) {
      try {
        entries().setItem(key, text);
      } catch (error) {
        onError(error);
      }
    },
    remove: (key) => attempt(() => entries().removeItem(key)),
  };
}
