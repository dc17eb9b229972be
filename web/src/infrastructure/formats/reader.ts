/** What the readers of XML and of JSON share. */

export type Reader<S, T> = (source: S) => T;
export type Members<S, T> = { readonly [K in keyof T]: Reader<S, T[K]> };

/** For an answer that tells no more than that all went well. */
export const nothing = (): undefined => undefined;

/** A record described by a table of its members. What reads as undefined is left out. */
export function recordOf<S, T extends object>(members: Members<S, T>): Reader<S, T> {
  const readers = Object.entries(members) as [keyof T, Reader<S, T[keyof T]>][];
  return (source) => {
    const result = {} as T;
    for (const [name, read] of readers) {
      const value = read(source);
      if (value !== undefined) result[name] = value;
    }
    return result;
  };
}

/** Gives nothing in place of an empty list. */
export function unlessEmpty<S, T>(read: Reader<S, T[]>): Reader<S, T[] | undefined> {
  return (source) => {
    const list = read(source);
    return list.length ? list : undefined;
  };
}
