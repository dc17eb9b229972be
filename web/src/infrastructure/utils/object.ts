import { define, looselyEqual } from '../data';

export { deepCopy, equals, serialize } from '../data';
export { inherrit } from '../events';

type Keyed = Record<string, unknown>;

export function merge(into: object | undefined, from: object | undefined): void {
  if (into && from) for (const [key, value] of Object.entries(from)) define(into as Keyed, key, value);
}

export function isEmpty(o: object): boolean {
  return keyCount(o) === 0;
}

export function find(o: object, value: unknown): string | undefined {
  return Object.keys(o).find((key) => looselyEqual((o as Keyed)[key], value));
}

export function findByMember(o: object, member: string, value: unknown): string | null {
  return Object.keys(o).find((key) => looselyEqual(((o as Keyed)[key] as Keyed)?.[member], value)) ?? null;
}

export function keyCount(o: object): number {
  return Object.keys(o).length;
}

export function getFirstKey(o: object): string | null {
  return Object.keys(o)[0] ?? null;
}

function membersToString(o: object): string {
  return Object.entries(o)
    .map(([key, value]) => `${key}=${value}`)
    .join('\n');
}

export { membersToString as toString };

export function setToString(o: object, delim: string): string {
  return Object.keys(o).join(delim);
}
