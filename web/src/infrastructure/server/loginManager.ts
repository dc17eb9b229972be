/*
 * Turns four messages of the session server into login events, with `isLoggedIn` as the state
 * behind them. A handler sets the flag before it dispatches, so whoever hears `onLogin`,
 * `onLogout` or `onLoginError` already reads the new value. `LoginInProgress` is passed on and
 * leaves the flag alone.
 */
import { CEventDispatcher, event } from '../events';
import type { Value } from './messages';
import type { CQORServer } from './server';

const EVENTS = {
  onLogin: event<[isReconnect: boolean]>(),
  onLogout: event<[reason?: string, errno?: Value]>(),
  onLoginInProgress: event<[info: string]>(),
  onLoginError: event<[reason?: Value, code?: Value]>(),
};

export type LoginEvents = typeof EVENTS;

/** Knows whether the user is signed in to the session server, and announces when that changes, and why. */
export class CLoginManager extends CEventDispatcher<LoginEvents> {
  isLoggedIn = false;

  constructor(server: CQORServer) {
    super(EVENTS);
    server.subscribe(this, 'LoginSucceeded', () => {
      this.isLoggedIn = true;
      this.dispatch('onLogin', [server._isReconnect]);
      return true;
    });
    server.subscribe(this, 'LoginFailed', (reason, code) => {
      this.isLoggedIn = false;
      // For these two the reason only names the failed part, so the code takes its place:
      // "operator" with 7 is announced as 7 without a code.
      const namesPart = reason === 'operator' || reason === 'buddies';
      this.dispatch('onLoginError', namesPart ? [code, undefined] : [reason, code]);
      return true;
    });
    server.subscribe(this, 'EndSession', (reason, _seq, errno) => {
      this.isLoggedIn = false;
      this.dispatch('onLogout', [reason, errno]);
      return true;
    });
    server.subscribe(this, 'LoginInProgress', (info) => {
      this.dispatch('onLoginInProgress', [info]);
      return true;
    });
  }
}
