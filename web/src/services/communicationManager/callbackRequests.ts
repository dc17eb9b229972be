import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Those who wish that the user calls them back. */
export class CallbackRequests extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    manager.hear(
      manager.library.jebEvents,
      'onEventSummaryUpdated',
      (_missed, _voice, callbacks, _fax, _wait, isResync) => this.#take(callbacks, isResync),
    );
  }

  /** Brings them up to date, and tells the host what has changed. */
  getCallbackRequests(_requestId?: string): void {}

  #take(_count: number, _isResynchronization: boolean): void {}
}
