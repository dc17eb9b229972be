/** Copies and comparisons of plain data, as the host, the store and the change tests need them. */

/** A record whose keys come from outside. Without a prototype no key can reach an operation, and keys keep the order
 * that the host sees: whole numbers first, rising, then the others as they were added. */
export type KeyedRecord<T> = Record<string, T>;

export function keyedRecord<T>(): KeyedRecord<T> {
  return Object.create(null) as KeyedRecord<T>;
}

/** Empties a record in place: others hold it too. */
export function clear(record: object): void {
  for (const key of Object.keys(record)) delete (record as KeyedRecord<unknown>)[key];
}

/** Takes a member that the server named over as an own member, unless the name is an operation's or `__proto__`. */
export function setNamedMember(target: object, name: string, value: unknown): boolean {
  const members = target as Record<string, unknown>;
  const taken = name === '__proto__' || name in (Object.getPrototypeOf(target) ?? {});
  if (taken || typeof members[name] === 'function') return false;
  members[name] = value;
  return true;
}

/** The record without the members that are undefined. */
export function present<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return isObject(value) && !Array.isArray(value);
}

export function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null;
}

/** A number equals its decimal text, and null an absent value. A record equals only itself. */
export function looselyEqual(a: unknown, b: unknown): boolean {
  // `==` turns a record beside a text into a text, which fails for a record without a prototype: the two never count as equal.
  // biome-ignore lint/suspicious/noDoubleEquals: loose equality is what this function is for
  return isObject(a) === isObject(b) && a == b;
}

/** A pair of records that are being compared, and the pair that holds them. */
interface Compared {
  readonly a: object;
  readonly b: object;
  readonly above: Compared | undefined;
}

/** Compares what records and lists hold, at every depth. What an instance keeps in #private fields doesn't count. */
export function equals(a: unknown, b: unknown, above?: Compared): boolean {
  if (typeof a === 'function' || typeof b === 'function') {
    return typeof a === 'function' && typeof b === 'function' && String(a) === String(b);
  }
  if (!isObject(a) || !isObject(b)) return looselyEqual(a, b);
  if (a instanceof Date || b instanceof Date) {
    return a instanceof Date && b instanceof Date && a.getTime() === b.getTime();
  }
  // A record that contains itself is compared once.
  for (let pair = above; pair; pair = pair.above) if (pair.a === a) return pair.b === b;
  const pair = { a, b, above };
  const left = withoutCollections(a) as Record<string, unknown>;
  const right = withoutCollections(b) as Record<string, unknown>;
  for (const key in left) if (left[key] !== undefined && right[key] === undefined) return false;
  for (const key in right) if (right[key] !== undefined && left[key] === undefined) return false;
  for (const key in left) {
    const value = left[key];
    if (key === 'equals' && typeof value === 'function') {
      if (!right[key]) return false;
    } else if (value ? !equals(value, right[key], pair) : right[key]) return false;
  }
  return true;
}

/** Copies records and lists at every depth, even if they contain themselves. An instance keeps its class, not #private state. */
export function deepCopy<T>(value: T): T {
  const copies = new Map<object, object>();
  const copyOf = (original: unknown): unknown => {
    if (!isObject(original) || original instanceof Date || isNode(original)) return original;
    const known = copies.get(original);
    if (known) return known;
    const copy = emptyLike(original);
    copies.set(original, copy);
    if (original instanceof Map)
      for (const [key, member] of original) (copy as typeof original).set(key, copyOf(member));
    else if (original instanceof Set) for (const member of original) (copy as typeof original).add(copyOf(member));
    else
      for (const [key, member] of Object.entries(original)) define(copy as KeyedRecord<unknown>, key, copyOf(member));
    return copy;
  };
  return copyOf(value) as T;
}

function emptyLike(original: object): object {
  if (Array.isArray(original)) return [];
  if (original instanceof Map) return new Map();
  return original instanceof Set ? new Set() : Object.create(Object.getPrototypeOf(original));
}

interface Serializable {
  _preSerialize?(): void;
  _serializeOmit?: readonly string[] | Record<string, unknown>;
}

/**
 * The data of an object for the store and the host: its own members, but for operations and those in `_serializeOmit`.
 * Document nodes become null, and so does a reference to an object that contains this one (`above`): no text could hold it.
 */
export function serialize(value: unknown, above: readonly unknown[] = []): unknown {
  if (typeof value === 'function') return null;
  if (!isObject(value) || value instanceof Date) return value;
  if (above.includes(value) || isNode(value)) return null;
  const holders = [...above, value];
  const source = withoutCollections(value) as Serializable & Record<string, unknown>;
  if (Array.isArray(source)) return source.map((element) => serialize(element, holders));
  if (typeof source._preSerialize === 'function') source._preSerialize();
  const omit = source._serializeOmit ?? [];
  const omitted = Array.isArray(omit) ? omit : Object.keys(omit);
  const copy: Record<string, unknown> = {};
  for (const [key, member] of Object.entries(source)) {
    if (typeof member === 'function' || key === '_serializeOmit' || omitted.includes(key)) continue;
    define(copy, key, serialize(member, holders));
  }
  return copy;
}

function isNode(value: object): boolean {
  return 'nodeType' in value && 'nodeName' in value;
}

/** Turns a `Map` into a record and a `Set` into a list, since their content isn't among their members. */
function withoutCollections(value: object): object {
  if (value instanceof Map) return Object.fromEntries(value);
  return value instanceof Set ? [...value] : value;
}

/** Sets an own member even where the name is `__proto__`. */
export function define(target: Record<string, unknown>, key: string, value: unknown): void {
  if (key === '__proto__') {
    Object.defineProperty(target, key, { value, enumerable: true, configurable: true, writable: true });
  } else target[key] = value;
}
