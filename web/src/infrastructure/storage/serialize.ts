/*
 * Turns objects into rows and back, guided by the `_sSerialize` record they carry. Saving goes
 * through `toRow` and restoring through `restoreObject`; both either leave the work to the
 * object's own hook or walk its fields, and call themselves for nested objects that carry such a
 * record. The booleans returned tell whether an operation was started, not whether it succeeded:
 * failures come through `onError`.
 */
import type { CStorage, OnStorageError, Row } from '.';

type Values = Record<string, unknown>;

/** How an object wants to be saved and restored; it carries this record as `_sSerialize`. */
export interface SerializeRecord {
  getId?(): string;
  /**
   * Replaces the walk over the fields, so `skipItems` and `autoSave` aren't consulted. `restore`
   * likewise bypasses the constructors and `afterRestore`.
   */
  save?(): Row;
  restore?(data: unknown): void;
  skipItems?: readonly string[];
  constructors?: Record<string, (stored: unknown) => unknown>;
  /**
   * Marks a field as a keyed list. The function gets the whole stored data and the key, and makes
   * the empty entry to be filled.
   */
  listConstructors?: Record<string, (parent: Values, key: string) => object>;
  autoSave?(data: Values): Row | { data: unknown };
  afterRestore?(): void;
}

type Saved = object & { _sSerialize?: SerializeRecord };

const MARK = '\t#\t^%\t';
const DATE = 'Date:';

/** What a front end may keep for the next start. */
export type ObjectCache = Pick<CStorageSerialize, 'save' | 'remove' | 'clear' | 'restoreAll'>;

/** Saves whole objects as rows and restores them, each under the table prefix and a suffix. */
export class CStorageSerialize {
  readonly #storage: CStorage;
  readonly #prefix: string;

  constructor(storage: CStorage, tablePrefix: string) {
    this.#storage = storage;
    this.#prefix = tablePrefix;
  }

  save(tableSuffix: string, object: Saved, onError?: OnStorageError): boolean {
    if (!object._sSerialize) return false;
    // The id must come from the object's `save` or `autoSave`, as the plain walk yields nothing
    // but data.
    this.#storage.add(this.#prefix + tableSuffix, [toRow(object) as Row], onError);
    return true;
  }

  restore(tableSuffix: string, object: Saved, onError?: OnStorageError): boolean {
    const id = object._sSerialize?.getId?.();
    if (id === undefined) return false;
    // Without a stored row the object stays as it is, and the caller isn't told.
    const restoreRow = (row: Row | undefined) => row && restoreObject(object, row.data);
    this.#storage.getItem(this.#prefix + tableSuffix, id, restoreRow, onError);
    return true;
  }

  remove(tableSuffix: string, object: Saved, onError?: OnStorageError): boolean {
    const id = object._sSerialize?.getId?.();
    if (id === undefined) return false;
    this.#storage.remove(this.#prefix + tableSuffix, [id], onError);
    return true;
  }

  clear(tableSuffix: string): void {
    this.#storage.remove(this.#prefix + tableSuffix);
  }

  restoreAll<T extends Saved>(
    tableSuffix: string,
    createFunc: () => T,
    addFunc: (object: T) => void,
    onDone: (failed?: boolean) => void,
    onError?: OnStorageError,
  ): void {
    this.#storage.getAll(
      this.#prefix + tableSuffix,
      (rows) => {
        for (const row of Object.values(rows)) {
          const object = createFunc();
          restoreObject(object, row.data);
          addFunc(object);
        }
        // The end is announced after the last row has been added, or with `true` when the read has
        // failed.
        onDone();
      },
      (failure, error) => {
        onError?.(failure, error);
        onDone(true);
      },
    );
  }
}

function toRow(object: Saved): { data?: unknown } {
  const how: SerializeRecord = object._sSerialize ?? {};
  if (how.save) return how.save();
  const data: Values = {};
  // Dates are marked only when they are fields themselves. One deeper in a plain value becomes
  // ordinary text in JSON and comes back as a string.
  for (const [field, value] of Object.entries(object as Values)) {
    if (field === '_sSerialize' || how.skipItems?.includes(field) || typeof value === 'function') continue;
    // Of a nested object's row only the data is kept; its id and search texts are dropped.
    if ((value as Saved | undefined)?._sSerialize) data[field] = toRow(value as Saved).data;
    else if (how.listConstructors?.[field] && value) {
      data[field] = Object.fromEntries(
        Object.entries(value as Values).map(([key, item]) => [key, toRow(item as Saved).data]),
      );
    } else data[field] = value instanceof Date ? `${MARK}${DATE}${value.getTime()}` : value;
  }
  return how.autoSave ? how.autoSave(data) : { data };
}

function restoreObject(object: Saved, stored: unknown): void {
  const how: SerializeRecord = object._sSerialize ?? {};
  if (how.restore) {
    how.restore(stored);
    return;
  }
  const target = object as Values;
  const data = (stored ?? {}) as Values;
  for (const [field, value] of Object.entries(data)) {
    // Assigning to `__proto__` would change the target's prototype instead of adding a field.
    if (field === '_sSerialize' || field === '__proto__' || how.skipItems?.includes(field)) continue;
    const make = how.constructors?.[field];
    if (make) target[field] = make(value);
    const list = how.listConstructors?.[field];
    // Read after the constructor has run, so that an object just made, if it carries
    // `_sSerialize`, is filled from the same stored value.
    const current = target[field] as Saved | undefined;
    if (current?._sSerialize) restoreObject(current, value);
    else if (list) {
      target[field] = Object.fromEntries(
        Object.entries((value ?? {}) as Values).map(([key, item]) => {
          const entry = list(data, key);
          restoreObject(entry, item);
          return [key, entry];
        }),
      );
    } else if (typeof value === 'string' && value.startsWith(MARK)) {
      const text = value.slice(MARK.length);
      // A date of 86400000 ms is stored as the mark and 'Date:86400000', and the number is what
      // remains here.
      if (text.startsWith(DATE)) target[field] = new Date(Number(text.slice(DATE.length)));
    } else target[field] = value;
  }
  how.afterRestore?.();
}
