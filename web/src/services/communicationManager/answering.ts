/*
 * Asks the telephony service to answer a call on a chosen device. The parameters are checked
 * before the call id becomes the reference that the request needs. The outcome arrives later in a
 * callback, and the request id decides which one.
 */
import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import { needCallRef } from './requests';

/** Under this request id a failure is only logged: nobody has asked. */
export const AUTOMATIC_ANSWER = 'INTERNAL_REQUEST_AUTOANSWERCALL';

/** Answering calls. */
export class Answering extends ManagerPart<CCommunicationManager> {
  /** Has the server answer a call on one of the user's devices. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  rcc_takeCall({ callId, deviceId }: { callId?: string; deviceId?: string }, requestId?: string): void {
    const { manager } = this;
    manager.logCall();
    const missing = 'rcc_takeCall() API called without';
    if (!callId) this.manager.refuse('MISSING_CALLID_PARAMETER', `${missing} callId parameter !`);
    if (!deviceId) this.manager.refuse('MISSING_DEVICEID_PARAMETER', `${missing} deviceId parameter !`);
    const callRef = needCallRef(manager, callId);
    const comment = 'rcc_takeCall() : An error occured during the request !';
    // Receives an error only when the request has failed; a success leaves no trace in the log.
    const logged = continued(this, (error?: ServiceError) => {
      if (error) logger.warn(this.logCategory, `${comment} ${error.resultCode} ${error.comment}`);
    });
    const answered = manager.answered({ service: 'ZukTelephony', comment });
    // A failure under an id such as `r` reaches the host as an error event with that id. Under
    // AUTOMATIC_ANSWER it ends in the log.
    manager.library.zukProtocol.takeCall_rcc(callRef, deviceId, requestId === AUTOMATIC_ANSWER ? logged : answered);
  }
}
