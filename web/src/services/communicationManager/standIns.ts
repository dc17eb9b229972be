import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** What is asked so far of requests that aren't built yet. Each goes when the real one comes. */
export class StandIns extends ManagerPart<CCommunicationManager> {
  /** Without a text it brings those into the messages who are online. False when it is refused. */
  sendIM(
    _im: { sessionId: string; message: string; params?: object; onlyOnline?: boolean },
    _requestId?: string,
  ): boolean {
    return false;
  }

  openIMSessionMultipleUsers(_userIds: readonly string[], _callid?: string, _requestId?: string): void {}

  /** Tells the host the messages of a conversation that still goes on, where none are known. */
  completeIMSessionIfStillActive(_item: { callId?: string; allData: object }): void {}
}
