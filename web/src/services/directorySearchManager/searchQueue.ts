/** A search of the company directory. */
export interface SearchBean {
  readonly nameSearch: string;
  readonly criteriaSearch: 'ByName' | 'ByEmail';
  /** The request id under which its caller waits for the outcome. */
  readonly searchId: string;
  /** Searches of level 0 come first. */
  readonly searchPriorityLevel: number;
}

/** By level: whether its searches queue. On a level where they don't, a new search takes the place of the waiting one. */
const IS_QUEUING = [false, true, false, true, true];
const LOWEST = IS_QUEUING.length - 1;

/** Milliseconds from a search's turn to its start: whoever types on has begun another one by then. */
const START_DELAY = 500;
/** A search has failed when the server has said nothing of it for so many milliseconds. */
const PATIENCE = 30_000;

/** What the queue tells its owner. The steps mustn't throw. */
interface Steps {
  /** The search's turn has come. */
  start(search: SearchBean): void;
  /** The server has said nothing of the search for too long. The next one is current already. */
  giveUp(search: SearchBean): void;
}

/** The searches by priority. One is current: it waits for its start, or the server carries it out. */
export class SearchQueue {
  readonly #steps: Steps;
  readonly #waiting: SearchBean[][] = IS_QUEUING.map(() => []);
  #current: SearchBean | undefined;
  #isStarted = false;
  /** Runs until the current search starts, and then until it is given up. */
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(steps: Steps) {
    this.#steps = steps;
  }

  getCurrentSearch(): SearchBean | undefined {
    return this.#current;
  }

  addSearch(search: SearchBean): void {
    const level = Math.min(search.searchPriorityLevel, LOWEST);
    if (!this.#waiting[level]) throw new Error(`There is no priority level ${level}`);
    this.#put({ ...search, searchPriorityLevel: level }, 'push');
    this.#startNextSearch();
  }

  currentSearchEndedStartNextSearch(): void {
    this.#leaveCurrent();
    this.#startNextSearch();
  }

  /** The server has told something of the current search. */
  keepCurrent(): void {
    if (this.#current && this.#isStarted) this.#watch(this.#current);
  }

  clear(): void {
    this.#leaveCurrent();
    for (const waiting of this.#waiting) waiting.length = 0;
  }

  #put(search: SearchBean, side: 'push' | 'unshift'): void {
    const { searchPriorityLevel: level } = search;
    const waiting = this.#waiting[level] as SearchBean[];
    if (!IS_QUEUING[level]) waiting.length = 0;
    waiting[side](search);
  }

  #startNextSearch(): void {
    const next = this.#waiting.find((waiting) => waiting.length)?.[0];
    if (!next) return;
    const current = this.#current;
    if (current) {
      const { searchPriorityLevel: level } = current;
      const isReplaced = next.searchPriorityLevel === level && !IS_QUEUING[level];
      if (next.searchPriorityLevel >= level && !isReplaced) return;
      this.#leaveCurrent();
      // The interrupted search begins anew when its turn comes again.
      if (!isReplaced) this.#put(current, 'unshift');
    }
    this.#waiting[next.searchPriorityLevel]?.shift();
    this.#current = next;
    this.#timer = setTimeout(() => {
      this.#isStarted = true;
      this.#watch(next);
      this.#steps.start(next);
    }, START_DELAY);
  }

  #watch(search: SearchBean): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.currentSearchEndedStartNextSearch();
      this.#steps.giveUp(search);
    }, PATIENCE);
  }

  #leaveCurrent(): void {
    clearTimeout(this.#timer);
    this.#current = undefined;
    this.#isStarted = false;
  }
}
