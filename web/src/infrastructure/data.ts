/** Copies and comparisons of plain data, as the host, the store and the change tests need them. */

/** A record whose keys come from outside. Without a prototype no key can reach an operation, and keys keep the order
 * that the host sees: whole numbers first, rising, then the others as they were added. */
export type KeyedRecord<T> = Record<string, T>;

export function keyedRecord<T>(): KeyedRecord<T> {
  return Object.create(null) as KeyedRecord<T>;
}

/** Takes a member that the server named over as an own member, unless the name is an operation's or `__proto__`. */
export function setNamedMember(target: object, name: string, value: unknown): boolean {
  if (name === '__proto__' || name in (Object.getPrototypeOf(target) ?? {})) return false;
  (target as Record<string, unknown>)[name] = value;
  return true;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** A number equals its decimal text, and null an absent value. */
export function looselyEqual(a: unknown, b: unknown): boolean {
  // biome-ignore lint/suspicious/noDoubleEquals: loose equality is what this function is for
  return a == b;
}

export function equals(a: unknown, b: unknown): boolean {
  if (typeof a === 'function' || typeof b === 'function') {
    return typeof a === 'function' && typeof b === 'function' && String(a) === String(b);
  }
  if (typeof a !== 'object' || a === null || typeof b !== 'object' || b === null) return looselyEqual(a, b);
  const left = a as Record<string, unknown>;
  const right = b as Record<string, unknown>;
  for (const key in left) if (left[key] !== undefined && right[key] === undefined) return false;
  for (const key in right) if (right[key] !== undefined && left[key] === undefined) return false;
  for (const key in left) {
    const value = left[key];
    if (key === 'equals' && typeof value === 'function') {
      if (!right[key]) return false;
    } else if (value ? !equals(value, right[key]) : right[key]) return false;
  }
  return true;
}

export function deepCopy<T>(value: T): T {
  if (Array.isArray(value)) return value.map(deepCopy) as T;
  if (typeof value !== 'object' || value === null || value instanceof Date) return value;
  const copy = {} as Record<string, unknown>;
  for (const [key, member] of Object.entries(value)) define(copy, key, deepCopy(member));
  return copy as T;
}

interface Serializable {
  _preSerialize?(): void;
  _serializeOmit?: readonly string[] | Record<string, unknown>;
}

/** The data of an object for the store and the host: no operations, document nodes as null, the omit list left out. */
export function serialize(value: unknown): unknown {
  if (Array.isArray(value)) return value.map((element) => (typeof element === 'function' ? null : serialize(element)));
  if (typeof value !== 'object' || value === null || value instanceof Date) return value;
  if ('nodeType' in value && 'nodeName' in value) return null;
  const source = value as Serializable & Record<string, unknown>;
  if (typeof source._preSerialize === 'function') source._preSerialize();
  const omit = source._serializeOmit;
  const isOmitted = (key: string) =>
    omit !== undefined && (Array.isArray(omit) ? omit.includes(key) : Object.hasOwn(omit, key));
  const copy: Record<string, unknown> = {};
  for (const [key, member] of Object.entries(source)) {
    if (typeof member === 'function' || key === '_serializeOmit' || isOmitted(key)) continue;
    define(copy, key, serialize(member));
  }
  return copy;
}

function define(target: Record<string, unknown>, key: string, value: unknown): void {
  if (key === '__proto__') {
    Object.defineProperty(target, key, { value, enumerable: true, configurable: true, writable: true });
  } else target[key] = value;
}
