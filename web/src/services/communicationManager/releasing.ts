import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Hanging up. */
export class Releasing extends ManagerPart<CCommunicationManager> {
  /**
   * Ends the user's part of a communication, named by the first of the ids that there is. True when its messages will be
   * closed too.
   */
  @operation({
    names: ['callId', 'sipSessionId', 'requestId', 'requestIdUsedDuringCallCreation'],
    called: true,
    answer: false,
  })
  releaseCall(
    _callId?: string,
    _sipSessionId?: string,
    _requestId?: string,
    _requestIdUsedDuringCallCreation?: string,
  ): boolean {
    return false;
  }
}
