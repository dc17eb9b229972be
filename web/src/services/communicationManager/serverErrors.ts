import { logger } from '../../infrastructure/logging';
import type { Value } from '../../infrastructure/server';
import type { ErrorParams } from '../../infrastructure/serverErrors';
import { CQADError, type ErrorPayload } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import { CallError } from './callErrors';

/** Errors of the session server that are about no communication here, and those that end one. */
export class ServerErrors extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    manager.hear(manager, 'onComMg_ErrorOccurred', (error) => this.#release(error));
    manager.hear(manager.library.conversations, 'onError', (id, params) => this.#tell(id, params));
  }

  /** Nobody can stay in a conference that hasn't begun. */
  #release({ resultCode, params }: ErrorPayload): void {
    const callId = (params as ErrorParams | undefined)?.callid;
    if (Number(resultCode) !== CallError.conferenceNotBegun || !callId) return;
    logger.info(this.logCategory, `MiddleWare is asking automatically to Release this Call:${callId}`);
    this.manager.releaseCall(String(callId));
  }

  #tell(id: Value, params: ErrorParams): void {
    if (Number(id) === CallError.legUnknown) return;
    const comment = 'onError event from conversations is received !';
    this.manager.report(CQADError.getNewInstance(id, params), { comment });
  }
}
