/** Milliseconds for which a stored page counts as fresh. */
const VALIDITY = 300_000;
/** What stands in place of the time at which a page was stored. */
const IN_FLIGHT = -1;
const STALE = 0;

interface PageCacheOptions {
  /** A forced look-up asks for a page in flight once more, and still tells that a fresh page is fresh. */
  readonly insistent?: boolean;
  /** Clearing keeps the records until answers replace them, and late answers don't make their pages fresh. */
  readonly keepsRecords?: boolean;
}

/** A page as it is held now. */
export interface Page<T> {
  datas: T[];
  /** The page was fresh when it was asked for. */
  uptodate: boolean;
}

/** A list that the server keeps, as far as its pages have been read. */
export class PageCache<T extends { id?: string }> {
  /** Records in a page. */
  size = 20;
  readonly #options: PageCacheOptions;
  /** The records at their positions in the server's list. Where none has been read is a hole. */
  #records: T[] = [];
  #times = new Map<number, number>();

  constructor(options: PageCacheOptions = {}) {
    this.#options = options;
  }

  /** Gives the page, whether it has to be fetched, and when it was stored. One to be fetched counts as in flight. */
  lookUp(page: number, force = false): { found: Page<T>; needed: boolean; time: number | undefined } {
    const { insistent = false } = this.#options;
    const time = this.#times.get(page);
    const inFlight = time === IN_FLIGHT;
    const fresh = time !== undefined && !inFlight && time + VALIDITY >= Date.now();
    const needed = inFlight ? force && insistent : force || !fresh;
    if (needed) this.#times.set(page, IN_FLIGHT);
    const start = page * this.size;
    // Filtering skips the holes.
    const datas = this.#records.slice(start, start + this.size).filter(() => true);
    return { found: { datas, uptodate: fresh && (insistent || !force) }, needed, time };
  }

  /** To be called when a fetch is sent. Gives the step that stores its answer in place of the page and all after it. */
  expect(page: number): (records: readonly T[]) => void {
    const start = page * this.size;
    const times = this.#times;
    return (records) => {
      times.set(page, Date.now());
      this.#records.length = start;
      for (const record of records) this.#records.push(record);
    };
  }

  /** Where the record stands. Without an id the first position is meant. */
  find(id?: string): { position: number; page: number } | undefined {
    const position = id ? this.#records.findIndex((record) => record?.id === id) : 0;
    return position < 0 ? undefined : { position, page: Math.floor(position / this.size) };
  }

  /** The ids of all records held, in order. */
  get ids(): (string | undefined)[] {
    return this.#records.filter(() => true).map(({ id }) => id);
  }

  outdate(page: number): void {
    this.#times.set(page, STALE);
  }

  clear(): void {
    if (this.#options.keepsRecords) this.#times = new Map();
    else this.forget();
  }

  /** Nothing is left of the records, whatever the options say. */
  forget(): void {
    this.#times.clear();
    this.#records = [];
  }
}
