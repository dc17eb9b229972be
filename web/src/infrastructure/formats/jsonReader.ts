import { isRecord } from '../data';
import { type Members, type Reader, recordOf } from './reader';

/** Reads a part of an answer's JSON, which may be missing. What it gives has the type that the server promises. */
export type JsonReader<T> = Reader<unknown, T>;

/** The member as it stands, false and "" included. */
export const member =
  <T>(name: string): JsonReader<T> =>
  (source) =>
    (isRecord(source) ? source[name] : undefined) as T;

/** The member, unless it is empty, 0 or false. */
export const filled =
  <T>(name: string): JsonReader<T | undefined> =>
  (source) =>
    member<T>(name)(source) || undefined;

/** Reads inside the member. */
export const inside =
  <T>(name: string, read: JsonReader<T>): JsonReader<T> =>
  (source) =>
    read(member(name)(source));

/** What the member's entries give, in order. A missing list counts as empty, and a missing entry is skipped. */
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
