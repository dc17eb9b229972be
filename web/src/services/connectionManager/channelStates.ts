/**
 * The states of the connections to the session server (QAD) and to the web services (ZUK). Each name is its own value,
 * so that others may compare with texts.
 */
export const QadConnectionStateType = {
  disconnected: 'disconnected',
  reconnecting: 'reconnecting',
  loggedout: 'loggedout',
  loggedin: 'loggedin',
} as const;
export type QadConnectionState = keyof typeof QadConnectionStateType;

export const ZukConnectionStateType = {
  disconnected: 'disconnected',
  reconnecting: 'reconnecting',
  locatorsreceived: 'locatorsreceived',
  locatorsreceivedreconnecting: 'locatorsreceivedreconnecting',
  loggedout: 'loggedout',
  loggedin: 'loggedin',
} as const;
export type ZukConnectionState = keyof typeof ZukConnectionStateType;

/** What may follow each state when the servers answer or fail. Whoever hasn't been signed in isn't signed in again. */
export const ZUK_NEXT: Next<ZukConnectionState> = {
  disconnected: ['locatorsreceived'],
  locatorsreceived: ['loggedin'],
  loggedin: ['reconnecting'],
  reconnecting: ['locatorsreceivedreconnecting', 'loggedin'],
  locatorsreceivedreconnecting: ['reconnecting', 'loggedin'],
  loggedout: ['locatorsreceived'],
};

export const QAD_NEXT: Next<QadConnectionState> = {
  disconnected: ['loggedin'],
  loggedin: ['reconnecting', 'disconnected'],
  reconnecting: ['loggedin', 'disconnected'],
  loggedout: ['loggedin', 'disconnected'],
};

type Next<S extends string> = Readonly<Record<S, readonly S[]>>;

/** The state of a channel, which changes here only. */
export class Channel<S extends string> {
  #state: S;
  readonly #next: Next<S>;

  constructor(state: S, next: Next<S>) {
    this.#state = state;
    this.#next = next;
  }

  get state(): S {
    return this.#state;
  }

  /** Takes a state that may follow any other, since something begins or ends. */
  begin(state: S): void {
    this.#state = state;
  }

  /** Goes on from the present state, or stays in it. False when the new state can't follow: nothing changes then. */
  enter(state: S): boolean {
    const follows = state === this.#state || this.#next[this.#state].includes(state);
    if (follows) this.#state = state;
    return follows;
  }
}

/** The web services have been up since the last login: what fails now is a break, not a failed login. */
export function wasConnected(zuk: ZukConnectionState): boolean {
  return zuk === 'loggedin' || zuk === 'reconnecting' || zuk === 'locatorsreceivedreconnecting';
}

/** A login stands or is under way. */
export function isBusy(zuk: ZukConnectionState): boolean {
  return wasConnected(zuk) || zuk === 'locatorsreceived';
}

export function isLoggingInAgain(zuk: ZukConnectionState): boolean {
  return isBusy(zuk) && zuk !== 'loggedin';
}

/** The session server's session stands, or is being repaired. */
export function isLive(qad: QadConnectionState): boolean {
  return qad === 'loggedin' || qad === 'reconnecting';
}
