/** The states of the two channels. Each name is its own value, so that others may compare with texts. */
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
