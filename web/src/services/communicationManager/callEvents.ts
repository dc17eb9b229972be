import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CParticipant } from '../participantManager';
import type { CCommunicationManager } from '.';
import type { CallState } from './events';

/** Telling the host how a communication's call stands. */
export class CallEvents extends ManagerPart<CCommunicationManager> {
  /** The user's audio has begun. The participant is the other party, or the user where there is none. */
  @operation('participant', 'callId', 'callState')
  send_onComMg_callMediaOpened(
    _participant: CParticipant | undefined,
    _callId: string,
    _callState: Extract<CallState, 'Dialing' | 'DialingDone' | 'Calling' | 'Conversation'>,
  ): void {}

  /** A session of the softphone carries the call. Each link is told once. */
  @operation('callId')
  send_onComMg_sipCallIdLinkage(_callId: string): void {}

  @operation('sipSessionId')
  send_onComMg_closeSipSession(sipSessionId: string): void {
    this.manager.announce('onComMg_closeSipSession', [{ sipSessionId }]);
  }

  /** The communication has ended for the user. The number is that of the members whom he leaves behind. */
  @operation('sessionId', 'nbParticipantsLess', 'gsmId', 'sipSessionId', 'requestIdUsedDuringCallCreation')
  sendOnCloseCommunicationEvent(
    _sessionId: string | undefined,
    _nbParticipantsLess: number,
    _gsmId?: number,
    _sipSessionId?: string,
    _requestIdUsedDuringCallCreation?: string,
  ): void {}

  @operation('callId', 'callState')
  sendOnUpdateCommunication(_callId: string, _callState: CallState): void {}
}
