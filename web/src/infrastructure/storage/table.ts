import type { CStorage, OnStorageError, Row, Rows, StoredRow } from '.';

/** The store's operations on one table. */
export class CStorageTable {
  readonly #storage: CStorage;
  readonly #table: string;

  constructor(storage: CStorage, table: string) {
    this.#storage = storage;
    this.#table = table;
  }

  add(rows: readonly Row[], onError?: OnStorageError): void {
    this.#storage.add(this.#table, rows, onError);
  }
  remove(ids?: readonly string[], onError?: OnStorageError): void {
    this.#storage.remove(this.#table, ids, onError);
  }
  getItem(id: string, callback: (row: StoredRow | undefined) => void, onError?: OnStorageError): void {
    this.#storage.getItem(this.#table, id, callback, onError);
  }
  getAll(callback: (rows: Rows) => void, onError?: OnStorageError): void {
    this.#storage.getAll(this.#table, callback, onError);
  }
  search(text: string, callback: (rows: Rows) => void, onError?: OnStorageError): void {
    this.#storage.search(this.#table, text, callback, onError);
  }
}
