import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** The host's notice that the user is called. */
export class Notices extends ManagerPart<CCommunicationManager> {
  /** Opens the notice of a server call that rings, or brings it up to date. The caller is a user id or a number. */
  @operation('callId', 'callerUserId', 'forceRefresh')
  openCallToastNotification(_callId: string, _callerUserId: string | undefined, _forceRefresh?: boolean): void {}

  /** Withdraws a notice: of a call id, or with an empty one that of a session or of the cellular call. */
  @operation('sessionId', 'sipSessionId', 'gsmId')
  closeCallToastNotification(_sessionId: string, _sipSessionId?: string, _gsmId?: number): void {}

  /** The last server call has ended that used a session of the softphone. If that lives on, the host gets it as a call. */
  @operation('sessionId')
  noMoreRccContext_isSipSessionStillOpened(_sessionId: string): void {}
}
