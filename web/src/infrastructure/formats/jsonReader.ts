import { isRecord } from '../data';
import { type Members, type Reader, recordOf } from './reader';

/** Reads a part of an answer's JSON, which may be missing. What it gives has the type that the server promises. */
export type JsonReader<T> = Reader<unknown, T>;

/** Reads a member as it stands, false and "" included. */
export const member =
  <T>(name: string): JsonReader<T> =>
  (source) =>
    (isRecord(source) ? source[name] : undefined) as T;

/** Reads a member; one that is empty, 0 or false counts as missing. */
export const filled =
  <T>(name: string): JsonReader<T | undefined> =>
  (source) =>
    member<T>(name)(source) || undefined;

/** Reads what stands inside a member. */
export const inside =
  <T>(name: string, read: JsonReader<T>): JsonReader<T> =>
  (source) =>
    read(member(name)(source));

/** Reads each entry of a member that is a list, in order. A missing list counts as empty, and a missing entry is skipped. */
export const each =
  <T>(name: string, read: JsonReader<T | undefined>): JsonReader<T[]> =>
  (source) => {
    const entries = member(name)(source);
    return Array.isArray(entries) ? entries.map(read).filter((entry) => entry !== undefined) : [];
  };

/** A record described by a table of its members. What is no object gives no record. */
export function jsonRecord<T extends object>(members: Members<unknown, T>): JsonReader<T | undefined> {
  const read = recordOf(members);
  return (source) => (isRecord(source) ? read(source) : undefined);
}
