/** Milliseconds. */
const LONGEST_WAIT = 5000;

/** What the server tells of somebody who was asked after: each comes in a message of its own. */
export type UpdateKind = 'update' | 'presence' | 'data';
const ALL_KINDS = 3;

interface Wait {
  readonly kinds: Set<UpdateKind>;
  readonly timer: ReturnType<typeof setTimeout>;
}

/** Holds requests of people back until the server has told who they are, or doesn't tell more. */
export class NewBuddyWaits {
  readonly #waits = new Map<string, Wait>();
  readonly #end: (userid: string) => void;

  constructor(end: (userid: string) => void) {
    this.#end = end;
  }

  /** A second request of the same person ends with the first one's time. */
  open(userid: string): void {
    const key = userid.toLowerCase();
    const timer = this.#waits.get(key)?.timer ?? setTimeout(() => this.#finish(userid), LONGEST_WAIT);
    this.#waits.set(key, { kinds: new Set(), timer });
  }

  /** Takes note of what has been told. False when nobody waits for it. */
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
