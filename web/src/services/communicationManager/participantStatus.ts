import type { CCall, CCallLeg } from '../../infrastructure/conversation';
import type { CParticipant } from '../participantManager';
import type { CConversationContext } from './context';

/** How somebody takes part in a communication, as the host is told of it. */
export interface StatusInformation {
  audioMuted: boolean;
  leader: boolean;
  onHold: boolean;
  imLeg: boolean;
  audioLeg: boolean;
  appshareLeg: boolean;
  appshareViewerLeg: boolean;
  speaker?: boolean;
  isAudioAnswered: boolean;
  isAudioDroppedOnError: boolean;
  /** A text of digits. */
  audioDroppedWithErrorCode: string;
  /** Who has brought him into the messages. */
  creator?: string;
  /** Told of the signed-in user only: he has muted himself on the phone, and his video. */
  sipMuted: boolean;
  videoMuted: boolean;
}

export interface ParticipantStatus extends StatusInformation {
  /** The host is to hear of a change. */
  updated?: boolean;
  /** Whether a message would reach him now. */
  imPresence?: 'online' | 'offline';
  imOfflineSentOnce: boolean;
  nonKVUserSentOnce: boolean;
  /** Where he gets this communication's messages. */
  imAddressUsed?: string;
}

/** Gives a participant's status, made if need be. Whoever isn't known yet gets his once he is. */
export function addStatus(_context: CConversationContext, _participant: CParticipant): ParticipantStatus | undefined {
  return undefined;
}

/** As the host is told of it. */
export function serializeStatus(
  _context: CConversationContext,
  _userid: string | undefined,
): Partial<StatusInformation> | undefined {
  return {};
}

export function updateStatuses(_context: CConversationContext, _call: CCall, _legs: readonly CCallLeg[]): void {}

export function updateRecording(_context: CConversationContext, _call: CCall): void {}
