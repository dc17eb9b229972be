import { guard } from './operation';
import { Undertaking } from './undertaking';

/**
 * The user whose data the middleware holds, over breaks, logouts and new logins of his. The connection manager says when
 * somebody else signs in: whoever keeps something of a user then empties it, in place and without announcing it.
 * The servers' answers reach only the user who has asked. Store reads and timers that serve him come through
 * `whileCurrent`. So what a late answer would have cleared, such as a load under way, is cleared with the notice.
 */
export class SignedInUser extends Undertaking {
  readonly #keepers: (() => void)[] = [];

  /** Registers a step that empties what its owner keeps of a user. The steps run in the order in which they were registered. */
  onReplaced(owner: object, forget: () => void): void {
    this.#keepers.push(guard(owner, 'forgetUser', forget));
  }

  replace(): void {
    this.begin();
    for (const forget of this.#keepers) forget();
  }
}
