/*
 * Holds the store's tables in memory and keeps them as JSON texts in a key-value store. Operations
 * go through `#use`, which reads a table at its first use and queues the steps that come before
 * the text has arrived. Changes reach the rows in memory at once, so later reads see them before
 * `#save` has written them.
 */
import { type KeyValueStore, platform } from '../../platform';
import { isRecord, keyedRecord } from '../data';
import { logger } from '../logging';
import { messageOf } from '../operation';
import type { Rows, StoredRow, Tables, TextRow } from '.';

const SAVE_DELAY = 2000;
const PREFIX = 'QORDB.';

interface Table {
  rows: Rows;
  /** The operations that wait until the table has been read for the first time. */
  waiting?: ((table: Table) => void)[];
  /**
   * Set exactly while the table has changes that aren't written yet.
   */
  save?: ReturnType<typeof setTimeout>;
}

/** Each table is held in memory and written as one text, 2 s after its last change or when the page may go away. */
export class KeyValueTables implements Tables {
  readonly #store: KeyValueStore;
  readonly #tables = new Map<string, Table>();

  constructor(store: KeyValueStore) {
    this.#store = store;
    platform().page.onHidden(() => {
      for (const [name, table] of this.#tables) if (table.save !== undefined) this.#save(name, table);
    });
  }

  add(name: string, rows: readonly TextRow[]): void {
    this.#use(name, (table) => {
      for (const row of rows) {
        // The new row replaces the old one whole; nothing is merged.
        table.rows[row.id] = { ...row, data: row.data === undefined ? undefined : JSON.parse(row.data) };
      }
      this.#changed(name, table);
    });
  }

  remove(name: string, ids?: readonly string[]): void {
    this.#use(name, (table) => {
      if (ids) {
        for (const id of ids) delete table.rows[id];
        this.#changed(name, table);
        return;
      }
      // A save still pending would write the key again after its removal.
      clearTimeout(table.save);
      table.save = undefined;
      table.rows = keyedRecord();
      this.#store.remove(PREFIX + name);
    });
  }

  getItem(name: string, id: string, callback: (row: StoredRow | undefined) => void): void {
    this.#use(name, ({ rows }) => callback(rows[id]));
  }

  getAll(name: string, callback: (rows: Rows) => void): void {
    // The record is a copy but its rows are the table's own: a change inside a row would be saved
    // with the next write.
    this.#use(name, ({ rows }) => callback(Object.assign(keyedRecord(), rows)));
  }

  search(name: string, text: string, callback: (rows: Rows) => void): void {
    const sought = text.toLowerCase();
    this.#use(name, ({ rows }) => {
      const found: Rows = keyedRecord();
      for (const row of Object.values(rows)) {
        // A row read from the store may lack its search texts, since `readTable` checks only that
        // it is a record.
        if ([row.search1, row.search2].some((search) => search?.toLowerCase().includes(sought))) found[row.id] = row;
      }
      callback(found);
    });
  }

  #use(name: string, step: (table: Table) => void): void {
    const known = this.#tables.get(name);
    if (known) {
      if (known.waiting) known.waiting.push(step);
      else step(known);
      return;
    }
    const table: Table = { rows: keyedRecord(), waiting: [step] };
    // The table is registered before the read, so that further operations join its queue instead
    // of reading again.
    this.#tables.set(name, table);
    this.#store.read(PREFIX + name, (text) => {
      Object.assign(table.rows, readTable(text));
      const waiting = table.waiting ?? [];
      // From here on steps run at once, even those started by a waiting step.
      table.waiting = undefined;
      for (const waitingStep of waiting) waitingStep(table);
    });
  }

  #changed(name: string, table: Table): void {
    clearTimeout(table.save);
    // Changes at 0 s and 1.5 s are written together at 3.5 s.
    table.save = setTimeout(() => this.#save(name, table), SAVE_DELAY);
  }

  #save(name: string, table: Table): void {
    clearTimeout(table.save);
    table.save = undefined;
    this.#store.write(PREFIX + name, JSON.stringify(table.rows), (error) =>
      logger.error(logger.Category.storage, `${PREFIX}${name} has not been saved: ${messageOf(error)}`),
    );
  }
}

/**
 * A missing or broken text gives an empty table, and entries that aren't records are dropped.
 */
function readTable(text: string | undefined): Rows {
  try {
    const rows: unknown = JSON.parse(text ?? '{}');
    if (!isRecord(rows)) return {};
    return Object.fromEntries(Object.entries(rows as Rows).filter(([, row]) => isRecord(row)));
  } catch {
    return {};
  }
}
