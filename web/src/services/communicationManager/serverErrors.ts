import type { ErrorParams } from '../../infrastructure/error';
import type { Value } from '../../infrastructure/server';
import type { ErrorPayload } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Errors of the session server that are about no communication here, and those that end one. */
export class ServerErrors extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    manager.hear(manager, 'onComMg_ErrorOccurred', (error) => this.#release(error));
    manager.hear(manager.library.conversations, 'onError', (id, params) => this.#tell(id, params));
  }

  #release(_error: ErrorPayload): void {}

  #tell(_id: Value, _params: ErrorParams): void {}
}
