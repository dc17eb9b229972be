import { platform, type SqlDatabase } from '../../platform';
import { logger } from '../logging';
import { messageOf } from '../operation';
import { KeyValueTables } from './keyValueTables';
import { SqlTables } from './sqlTables';

export { CStorageSerialize, type ObjectCache, type SerializeRecord } from './serialize';
export { CStorageTable } from './table';

export interface Row {
  id: string;
  search1?: string;
  search2?: string;
  data?: unknown;
}
export type StoredRow = Required<Omit<Row, 'data'>> & { data?: unknown };
export type Rows = Record<string, StoredRow>;

/** A row as both forms of the store take it: its data is text, so that no later change of the writer's object reaches them. */
export interface TextRow {
  id: string;
  search1: string;
  search2: string;
  data: string | undefined;
}

/** Gets the failed transaction and the database error, or one record when the table couldn't be made. */
export type OnStorageError = (failure: unknown, error?: { code?: number; message: string }) => void;

/** What both forms of the store offer. Callbacks may run before an operation returns, or later. */
export interface Tables {
  add(table: string, rows: readonly TextRow[], onError: OnStorageError): void;
  /** Without a list of ids every row goes; an empty list removes nothing. */
  remove(table: string, ids: readonly string[] | undefined, onError: OnStorageError): void;
  getItem(table: string, id: string, callback: (row: StoredRow | undefined) => void, onError: OnStorageError): void;
  getAll(table: string, callback: (rows: Rows) => void, onError: OnStorageError): void;
  search(table: string, text: string, callback: (rows: Rows) => void, onError: OnStorageError): void;
}

/** The single persistent store: named tables of rows, kept across runs. */
export class CStorage {
  readonly #kind: string | undefined;
  #opened: Tables | undefined;

  constructor(kind?: string) {
    this.#kind = kind;
  }

  add(table: string, rows: readonly Row[], onError: OnStorageError = logFailure): void {
    let texts: TextRow[];
    try {
      texts = rows.map(({ id, search1, search2, data }) => ({
        id,
        search1: search1 || '',
        search2: search2 || '',
        data: JSON.stringify(data),
      }));
    } catch (failure) {
      onError(undefined, { message: messageOf(failure) });
      return;
    }
    this.#tables.add(table, texts, onError);
  }

  remove(table: string, ids?: readonly string[], onError: OnStorageError = logFailure): void {
    this.#tables.remove(table, ids, onError);
  }

  getItem(
    table: string,
    id: string,
    callback: (row: StoredRow | undefined) => void,
    onError: OnStorageError = logFailure,
  ): void {
    this.#tables.getItem(table, id, callback, onError);
  }

  getAll(table: string, callback: (rows: Rows) => void, onError: OnStorageError = logFailure): void {
    this.#tables.getAll(table, callback, onError);
  }

  search(table: string, text: string, callback: (rows: Rows) => void, onError: OnStorageError = logFailure): void {
    this.#tables.search(table, text, callback, onError);
  }

  /** The first operation chooses between SQL and key-value tables, for the rest of the run. */
  get #tables(): Tables {
    if (!this.#opened) {
      const database = openDatabase();
      this.#opened = database ? new SqlTables(database) : new KeyValueTables(platform().keyValueStore(this.#kind));
    }
    return this.#opened;
  }
}

function openDatabase(): SqlDatabase | undefined {
  const { storage } = logger.Category;
  try {
    const database = platform().openDatabase('QORStorage', '1.0', 'Contacts Infos Storage', 5 * 1024 * 1024);
    const text = database
      ? 'database QORStorage is opened'
      : 'No DataBase support ; use localStorage to simulate the database';
    logger.info(storage, text);
    return database;
  } catch (error) {
    console.log(`Unknown database init error ${messageOf(error)}`);
    logger.error(storage, `!!! CATCH ERROR in CStorage::init${messageOf(error)}`);
    return undefined;
  }
}

/** Logs why an operation of the store failed, in its user's words. */
export function loggedFailure(
  { logCategory }: { readonly logCategory: string },
  level: 'debug' | 'warn' | 'error',
  text: string,
): OnStorageError {
  return (failure, error) => logger[level](logCategory, text + JSON.stringify(error ?? failure));
}

function logFailure(failure: unknown, error?: { message: string }): void {
  const message = error?.message ?? (failure as { message?: string } | undefined)?.message ?? '';
  const line = `transaction failed. ${message}`;
  logger.error(logger.Category.storage, line);
  console.log(line);
}

let instance: CStorage | undefined;

/** The first call makes the store, with its kind; later ones get the same store whatever they ask for. */
export function getInstance(kind?: string): CStorage {
  instance ??= new CStorage(kind);
  return instance;
}
