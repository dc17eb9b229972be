/** Milliseconds. */
const LONGEST_WAIT = 5000;

/** The three messages in which the server tells of somebody whose presence was asked for. */
export type UpdateKind = 'update' | 'presence' | 'data';
const ALL_KINDS = 3;

interface Wait {
  readonly kinds: Set<UpdateKind>;
  readonly timer: ReturnType<typeof setTimeout>;
}

/** Holds back people's requests to have the user in their lists, until the server has told who they are, or has had its time. */
export class NewBuddyWaits {
  readonly #waits = new Map<string, Wait>();
  readonly #end: (userid: string) => void;

  constructor(end: (userid: string) => void) {
    this.#end = end;
  }

  /** Begins to hold a request back. A second one of the same person doesn't prolong the first one's time. */
  open(userid: string): void {
    const key = userid.toLowerCase();
    const timer = this.#waits.get(key)?.timer ?? setTimeout(() => this.#finish(userid), LONGEST_WAIT);
    this.#waits.set(key, { kinds: new Set(), timer });
  }

  /** Takes note of a message about somebody. False when no request of his is held back. */
  hear(userid: string, kind: UpdateKind): boolean {
    const wait = this.#waits.get(userid.toLowerCase());
    if (!wait) return false;
    wait.kinds.add(kind);
    if (wait.kinds.size === ALL_KINDS) this.#finish(userid);
    return true;
  }

  clear(): void {
    for (const { timer } of this.#waits.values()) clearTimeout(timer);
    this.#waits.clear();
  }

  #finish(userid: string): void {
    const wait = this.#waits.get(userid.toLowerCase());
    if (!wait) return;
    clearTimeout(wait.timer);
    this.#waits.delete(userid.toLowerCase());
    this.#end(userid);
  }
}
