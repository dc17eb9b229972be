import { equals, isRecord, looselyEqual } from '../data';

type Order<T> = (a: T, b: T) => number;
const numeric = (a: unknown, b: unknown) => Number(a) - Number(b);

export function merge<T>(into: T[], ...lists: readonly T[][]): void {
  for (const list of lists) for (const element of list) into.push(element);
}

export function mergeAt<T>(at: number, into: T[], ...lists: readonly T[][]): void {
  const rest = into.splice(at);
  merge(into, ...lists, rest);
}

export function toSet(into: Record<string, boolean> | undefined, list: readonly (string | number)[] | undefined): void {
  if (into && list) for (const element of list) into[element] = true;
}

export function contains(a: readonly unknown[], elt: unknown): boolean {
  return a.some((element) => looselyEqual(element, elt));
}

export function compare(a: readonly unknown[] | undefined, b: readonly unknown[] | undefined): boolean {
  if (!a?.length && !b?.length) return true;
  return a?.length === b?.length && !!a?.every((element, index) => looselyEqual(element, b?.[index]));
}

/**
 * Searches a sorted list by halving for the first position whose element doesn't order before `v`. With `insert` that
 * position is the answer; else only when the element there is the one sought, and -1 otherwise.
 */
export function findSorted<T>(a: readonly T[], v: T, order: Order<T> = numeric, insert = false): number {
  let low = 0;
  let high = a.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (order(a[middle] as T, v) < 0) low = middle + 1;
    else high = middle;
  }
  if (insert) return low;
  const found = a[low];
  if (low === a.length) return -1;
  const sameId = isRecord(found) && isRecord(v) && found['id'] !== undefined && looselyEqual(found['id'], v['id']);
  return sameId || equals(found, v) ? low : -1;
}

export function insertSorted<T>(a: T[], v: T, order?: Order<T>): number {
  const position = findSorted(a, v, order, true);
  a.splice(position, 0, v);
  return position;
}

export function argsToArray<T>(args: ArrayLike<T>): T[] {
  return Array.from(args);
}
