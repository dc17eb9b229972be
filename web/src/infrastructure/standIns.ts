import { getErrorHandler } from './error';
import { CUserPhones } from './localUser/phones';
import { CUserPreferences } from './localUser/preferences';
import type { CQORServer } from './server';
import type { SignedInUser } from './signedInUser';
import type { Account } from './ZUK/account';

/**
 * Stand-ins for parts of the data model that aren't built yet. Each offers what is asked of it so far, and goes when the
 * real one comes.
 */

export class CLocalUser {
  readonly prefs: CUserPreferences;
  readonly phones: CUserPhones;
  account: Account | undefined;

  /** The user's errors come from the one error mapper, which also hears that the pipe has stood its probe. */
  constructor(server: CQORServer, user: SignedInUser) {
    this.prefs = new CUserPreferences(server, user);
    this.phones = new CUserPhones(server, user);
    getErrorHandler(server);
  }

  setZukUserInfo(account: Account | undefined): void {
    this.account = account;
  }
}
