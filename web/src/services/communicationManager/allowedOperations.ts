import type { CCall } from '../../infrastructure/conversation';
import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

const NOT_ALLOWED = { names: ['call'], answer: false };

/** What the user may do in a communication now. Nothing of it is remembered. */
export class AllowedOperations extends ManagerPart<CCommunicationManager> {
  /** Whether he may do that with his audio: "wuz_answer", "wuz_hold" and the others that the server names. */
  @operation({ names: ['callId', 'op'], answer: false })
  audioOperationAllowed(_callId: string, _op: `wuz_${string}`): boolean {
    return false;
  }

  @operation(NOT_ALLOWED)
  addAudioMediaOperationAllowed(_call: CCall): boolean {
    return false;
  }

  @operation(NOT_ALLOWED)
  muteOrUnMuteOperationsAllowed(_call: CCall): boolean {
    return false;
  }

  @operation(NOT_ALLOWED)
  makeAudioCallWithFederatedOperationAllowed(_call: CCall): boolean {
    return false;
  }

  @operation(NOT_ALLOWED)
  managePresentationOperationAllowed(_call: CCall): boolean {
    return false;
  }

  @operation(NOT_ALLOWED)
  addIMMediaOperationAllowed(_call: CCall): boolean {
    return false;
  }
}
