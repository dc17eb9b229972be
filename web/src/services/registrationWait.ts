/*
 * Runs a timer and a subscription to the softphone's registration event side by side; whichever
 * fires first removes both and then calls its own callback.
 */
import { continued } from '../infrastructure/operation';
import type { AnyManager } from './managerParts';

/** A manager's wait until the phone's softphone has registered, for a while. A newer wait ends the older one. */
export class RegistrationWait {
  readonly #manager: AnyManager;
  #end: () => void = () => {};

  constructor(manager: AnyManager) {
    this.#manager = manager;
  }

  begin(delay: number, registered: () => void, expired: () => void): void {
    this.end();
    const softphone = this.#manager.root.startedManager('localSipManager');
    const event = 'onLocalSipMgr_registrationStatusChanged';
    const finish = continued(this.#manager, (step: () => void) => {
      // Comes before the step, so that a new wait begun inside the step isn't ended along with
      // this one.
      this.end();
      step();
    });
    const watchdog = setTimeout(finish, delay, expired);
    // Without a started softphone nothing is subscribed, and only the watchdog can finish the
    // wait, through `expired`. Any status but 'connect' leaves it running.
    const id = softphone?.subscribe(this.#manager, event, (status) => {
      if (status === 'connect') finish(registered);
      return true;
    });
    this.#end = () => {
      clearTimeout(watchdog);
      softphone?.unsubscribe(event, id);
    };
  }

  end(): void {
    this.#end();
    this.#end = () => {};
  }
}
