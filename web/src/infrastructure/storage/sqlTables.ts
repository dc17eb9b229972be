/*
 * Runs the store's operations as SQL statements. They all pass through `#run`, which has `#create`
 * make the table at its first use and then hands the statements over as one transaction. Rows
 * found come back as a record keyed by id. When a table can't be made, the operations waiting for
 * it get the error, and the next operation tries again.
 */
import type { SqlDatabase, SqlRow, SqlStatement } from '../../platform';
import { keyedRecord } from '../data';
import type { OnStorageError, Rows, StoredRow, Tables, TextRow } from '.';

/** One SQL table for each table of the store. Values are always bound; only the quoted table name stands in a statement. */
export class SqlTables implements Tables {
  readonly #database: SqlDatabase;
  /**
   * The tables known to exist in this run, which need no further CREATE.
   */
  readonly #created = new Set<string>();
  readonly #creating = new Map<string, ((failure?: { message: string; code?: number }) => void)[]>();

  constructor(database: SqlDatabase) {
    this.#database = database;
  }

  add(table: string, rows: readonly TextRow[], onError: OnStorageError): void {
    const sql = `INSERT OR REPLACE INTO ${quoted(table)} (id, search1, search2, data) VALUES (?, ?, ?, ?)`;
    // Data that is undefined is stored as NULL, which `readData` turns back into undefined.
    const statements = rows.map(({ id, search1, search2, data }) => ({
      sql,
      values: [id, search1, search2, data ?? null],
    }));
    this.#run(table, statements, () => {}, onError);
  }

  remove(table: string, ids: readonly string[] | undefined, onError: OnStorageError): void {
    const sql = `DELETE FROM ${quoted(table)}`;
    // An empty list gives no statements, whereas a missing one gives a DELETE without a condition.
    const statements = ids
      ? ids.map((id) => ({ sql: `${sql} WHERE id = ?`, values: [id] }))
      : [{ sql, values: [] as string[] }];
    this.#run(table, statements, () => {}, onError);
  }

  getItem(table: string, id: string, callback: (row: StoredRow | undefined) => void, onError: OnStorageError): void {
    const select = { sql: `SELECT * FROM ${quoted(table)} WHERE id = ?`, values: [id] };
    this.#run(table, [select], (rows) => callback(rows[id]), onError);
  }

  getAll(table: string, callback: (rows: Rows) => void, onError: OnStorageError): void {
    this.#run(table, [{ sql: `SELECT * FROM ${quoted(table)}`, values: [] }], callback, onError);
  }

  search(table: string, text: string, callback: (rows: Rows) => void, onError: OnStorageError): void {
    // The text may stand anywhere: 'ann' becomes '%ann%' and finds 'Joanna', as both sides are
    // compared in upper case.
    const pattern = `%${text}%`;
    const sql = `SELECT DISTINCT * FROM ${quoted(table)} WHERE UPPER(search1) LIKE UPPER(?) OR UPPER(search2) LIKE UPPER(?)`;
    this.#run(table, [{ sql, values: [pattern, pattern] }], callback, onError);
  }

  #run(
    table: string,
    statements: readonly SqlStatement[],
    callback: (rows: Rows) => void,
    onError: OnStorageError,
  ): void {
    if (!this.#created.has(table)) {
      this.#create(table, (failure) => {
        if (failure) onError(failure);
        else this.#run(table, statements, callback, onError);
      });
      return;
    }
    this.#database.transaction(statements, (result) => {
      if (!result.ok) onError(result.transaction, result.error);
      else callback(readRows(result.rows));
    });
  }

  /** What arrives while the table is being made waits, so that a table's operations keep their order. */
  #create(table: string, step: (failure?: { message: string; code?: number }) => void): void {
    const creating = this.#creating.get(table);
    if (creating) {
      creating.push(step);
      return;
    }
    const waiting = [step];
    // The map holds this same array, so steps pushed later are run by the loop below, in the order
    // of their arrival.
    this.#creating.set(table, waiting);
    const columns = 'id TEXT PRIMARY KEY ASC, search1 TEXT, search2 TEXT, data TEXT';
    const create = { sql: `CREATE TABLE IF NOT EXISTS ${quoted(table)} (${columns})`, values: [] };
    this.#database.transaction([create], (result) => {
      // Removed whatever the result and before the steps run, so that an operation started after a
      // failure begins a new attempt instead of joining a finished queue.
      this.#creating.delete(table);
      if (result.ok) this.#created.add(table);
      const failure = result.ok ? undefined : { message: 'Failed to create table', code: result.error.code };
      for (const next of waiting) next(failure);
    });
  }
}

function quoted(name: string): string {
  // A table name can't be bound as a value, so it is quoted, with quotes inside it doubled: a"b
  // becomes "a""b".
  return `"${name.replaceAll('"', '""')}"`;
}

function readRows(found: readonly SqlRow[]): Rows {
  const rows: Rows = keyedRecord();
  for (const { id, search1, search2, data } of found) {
    rows[id as string] = { id: id as string, search1: search1 ?? '', search2: search2 ?? '', data: readData(data) };
  }
  return rows;
}

/**
 * Text that can't be parsed costs the row its data, but the row itself is still returned.
 */
function readData(text: string | null | undefined): unknown {
  if (!text) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
