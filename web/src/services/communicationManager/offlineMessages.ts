/*
 * Listens for the sign-in, for changed message counts and for added messages once `start` has run,
 * and passes each of these events to a private handler of its own; the subscriptions go through
 * `manager.hear`.
 */
import type { DeferredMessage, MessageCounts } from '../../infrastructure/messages';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Messages that have waited for the user. */
export class OfflineMessages extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { loginManager, messages } = manager.library;
    manager.hear(loginManager, 'onLogin', () => this.#askOnce());
    manager.hear(messages, 'onUpdateCount', (counts) => this.#count(counts));
    manager.hear(messages, 'onAddMessage', (message) => this.#take(message));
  }

  #askOnce(): void {}

  #count(_counts: MessageCounts): void {}

  #take(_message: DeferredMessage): void {}
}
