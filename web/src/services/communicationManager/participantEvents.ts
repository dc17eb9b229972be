/*
 * Tells the host who takes part in a communication and which media are open in it. The two
 * `send_onComMg_` methods wrap their arguments into a single object and hand it to
 * `manager.announce` under the event's name.
 */
import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CParticipant, ParticipantJson } from '../participantManager';
import type { CCommunicationManager } from '.';
import type { MediasStatus } from './events';

/** Telling the host who is in a communication. */
export class ParticipantEvents extends ManagerPart<CCommunicationManager> {
  @operation('callId', 'participant')
  sendOnUpdateCommunicationParticipantInfo(_callId: string, _participant: CParticipant): void {}

  /** Somebody has come. The first one brings the communication itself. */
  @operation('callId', 'participant')
  sendOnAddParticipantIntoCommunication(_callId: string, _participant: CParticipant): void {}

  @operation('callId', 'participant')
  sendOnRemoveParticipantIntoCommunication(_callId: string, _participant: CParticipant): void {}

  @operation('sessionId', 'participantsArray')
  send_onComMg_AllParticipants(sessionId: string, participantsArray: (ParticipantJson | undefined)[]): void {
    // The session id goes out under the name `callId`. Entries of the list may be `undefined`, and
    // they are handed on as they are.
    const info = { callId: sessionId, allParticipantsInfo: participantsArray };
    this.manager.announce('onComMg_AllParticipants', [info]);
  }

  @operation('sessionId', 'mediasStatus')
  send_onComMg_MediaStatus(sessionId: string, mediasStatus: MediasStatus): void {
    // The status object itself is handed over here, not a copy of it.
    this.manager.announce('onComMg_MediaStatus', [{ callId: sessionId, mediasStatus }]);
  }
}
