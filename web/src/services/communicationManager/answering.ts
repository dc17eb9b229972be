import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Under this request id a failure is only logged: nobody has asked. */
export const AUTOMATIC_ANSWER = 'INTERNAL_REQUEST_AUTOANSWERCALL';

/** Answering calls. */
export class Answering extends ManagerPart<CCommunicationManager> {
  /** Has the server answer a call on one of the user's devices. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  rcc_takeCall(_jsonObj: { callId?: string; deviceId?: string }, _requestId?: string): void {}
}
