import { event } from '../../infrastructure/events';
import type { HistoryEntry } from '../../infrastructure/model/conversation';
import { runningOperation } from '../../infrastructure/runningOperations';
import { maskData } from '../../infrastructure/secrets';
import type { ErrorPayload } from '../errorsHandler';
import type { MeetingDocumentJson } from '../meetingDocument';
import type { ParticipantJson } from '../participantManager';
import type { CapabilityFlag } from './host/capabilities';
import type { StatusInformation } from './host/participantStatus';

/** How the user's audio stands, as the host knows it. */
export type CallState = 'Idle' | 'Dialing' | 'DialingDone' | 'Calling' | 'Conversation' | 'Hold';

/** The media of a communication that are open for the user. */
export interface MediasStatus {
  audio: boolean;
  video: boolean;
  im: boolean;
  presentation: boolean;
  /** Nothing is said of it for a call that the server doesn't know. */
  sharing?: boolean;
}

/** Somebody whose name the host may have to hide. */
export type ShownParticipant = ParticipantJson & { isAnonymous?: boolean };

/** What the user can do with a call that rings. */
export interface InvitationCapabilities {
  ableToAnswerUsingIM: boolean;
  ableToAnswer: boolean;
  ableToReject: boolean;
  ableToDrop: boolean;
  ableToDivert_to_VoiceMail: boolean;
  ableToDivert_to_Device: boolean;
  /** Where it can be diverted to. */
  devicesInService: { id: string; type: string; subType?: string }[];
}

/*
 * A communication that the server knows has a `callId`. One that the phone alone carries is known by its `sipSessionId` or
 * its `gsmId`. Members without a value don't reach the host.
 */

interface Line {
  callId?: string;
  sipSessionId?: string;
  gsmId?: number;
}

export interface Invitation extends Line {
  callerInfo?: ShownParticipant;
  capabilities: InvitationCapabilities;
  /** The others in the call. */
  participants: ShownParticipant[];
  cause?: string;
  /** Who was called first. */
  initialCalled?: ParticipantJson;
}

interface CallMedia {
  callState: CallState;
  deviceUsed?: string;
  localSipUsed: boolean;
  localGSMUsed?: boolean;
  /** How the call has come to the user, with who was called first. */
  cause?: string;
  initialCalled?: ParticipantJson;
}

export interface OpenMedia {
  callId?: string;
  sipSessionId?: string;
  mediasStatus: MediasStatus;
  localSipUsed: boolean;
  requestId?: string;
}

export interface MessageData {
  senderParticipant?: ParticipantJson;
  time?: Date;
  /** The same time: on its way to the host a date becomes a text. */
  msSinceFirstOf1970?: number;
  message: string;
}

interface OfflineMessage {
  imDatas: MessageData & { id: string; callid: string; displayName?: string };
}

interface Outcome {
  resultCode?: string | number;
  comment?: string;
}

/** Of a call that was to be placed, transferred, merged or joined. */
interface DialingFailure {
  requestId?: string;
  sipSessionId?: string | number;
  /** With a small d. */
  callid?: string;
  calleeNumber?: string;
  cause?: string;
  reason?: string;
}

/** Somebody wishes that the user calls him back. */
export interface CallbackWish {
  /** "ON_FREE_SET", "ON_NO_ANSWER" or "ON_BUSY". */
  cbrType: string;
  requesterParticipant: ParticipantJson;
}

interface NamedCallbackWish {
  cbrType?: string;
  requesterPhoneNumber?: string;
}

export const EVENTS = {
  onComMg_callMediaOpened: event<[Line & CallMedia & { remotePartyInfo?: ParticipantJson }]>(),
  onComMg_updateCallMediaState: event<[{ callId: string } & CallMedia]>(),
  onComMg_updateParticipantInfo: event<[{ callId: string; participantInfo?: ParticipantJson; isAnonymous: boolean }]>(),
  onComMg_addParticipant: event<[Line & { newParticipantInfo?: ParticipantJson; isAnonymous?: boolean }]>(),
  onComMg_removeParticipant: event<[{ callId: string; removedParticipant: ShownParticipant }]>(),
  onComMg_closeCommunication:
    event<[Line & { nbParticipantsLess: number; requestIdUsedDuringCallCreation?: string }]>(),
  onComMg_audioMediaInvitation: event<[Invitation]>(),
  onComMg_closeInvitation: event<[{ callId: string; sipSessionId: string; gsmId?: number }]>(),
  onComMg_IMSessionCreated: event<[{ callId: string; requestId?: string }]>(),
  onComMg_IM: event<[{ callId: string; imDatas: MessageData & { displayName?: string } }]>(),
  onComMg_onUserTypingIM: event<[{ callId: string; participant?: ParticipantJson; isTyping: boolean }]>(),
  onComMg_AllIMs: event<[{ callId: string; allImDatas: MessageData[] }]>(),
  onComMg_IMSendingStatusOfListParticipants:
    event<
      [
        {
          requestId: string;
          callId: string;
          /** User ids, and who they are. */
          listKVUserOnline?: readonly string[];
          listParticipantOnline?: Record<string, ParticipantJson>;
          listKVUserOffline?: readonly string[];
          listParticipantOffline?: Record<string, ParticipantJson>;
          listNonKVUser?: readonly string[];
          listNonParticipant?: Record<string, ParticipantJson>;
        },
      ]
    >(),
  onComMg_AllParticipants: event<[{ callId: string; allParticipantsInfo: (ParticipantJson | undefined)[] }]>(),
  onComMg_MediaStatus: event<[{ callId: string; mediasStatus: MediasStatus }]>(),
  onComMg_updateMedia: event<[OpenMedia]>(),
  onComMg_videoMediaInvitation: event<[Omit<Invitation, 'gsmId'>]>(),
  onComMg_sipSessionConnected: event<[{ callId?: string; mediasStatus: MediasStatus; sipSessionId: string }]>(),
  /** The session "-1" undoes the link. */
  onComMg_sipCallIdLinkage: event<[{ callId: string; sipSessionId: string }]>(),
  onComMg_closeSipSession: event<[{ sipSessionId: string }]>(),
  onComMg_dialingFailure: event<[DialingFailure]>(),
  onComMg_documentAdded: event<[{ callId?: string; error?: Outcome }]>(),
  onComMg_documentUpdated: event<[{ callId: string; document?: MeetingDocumentJson }]>(),
  onComMg_documentDeleted: event<[{ callId?: string; document?: MeetingDocumentJson; error?: Outcome }]>(),
  onComMg_communicationInformations:
    event<
      [
        {
          callId: string;
          owner?: string;
          communicationOwner?: ParticipantJson;
          subject?: string;
          lecture_mode?: boolean;
          bix_conference?: boolean;
          recording: boolean;
          meetingRecordingOnGoing: boolean;
        },
      ]
    >(),
  onComMg_participantStatus:
    event<
      [
        {
          callId?: string;
          sipSessionId?: string;
          participant?: ParticipantJson;
          statusInformation?: Partial<StatusInformation>;
        },
      ]
    >(),
  onComMg_sipDialingInProgress: event<[{ requestId?: string; sipSessionId: string | number; calleeNumber?: string }]>(),
  onComMg_3PccDialingInProgress: event<[{ requestId?: string; dialingDevice?: string; callId?: string }]>(),
  /** Nobody sends it. */
  onComMg_ongoingRequest: event<[object]>(),
  onComMg_ErrorOccurred: event<[ErrorPayload]>(),
  onComMg_offlineImCount: event<[{ nbOfflineIMs: number; nbNewOfflineIMs: number; nbOldOfflineIMs: number }]>(),
  onComMg_offlineImAdded: event<[OfflineMessage]>(),
  onComMg_offlineImUpdated: event<[OfflineMessage]>(),
  onComMg_offlineImDeleted: event<[OfflineMessage]>(),
  onComMg_callbackRequestAdded: event<[{ callbackAdded: CallbackWish }]>(),
  /** One that the user has deleted comes back as he has named it. */
  onComMg_callbackRequestDeleted: event<[{ requestId?: string; callbackDeleted: CallbackWish | NamedCallbackWish }]>(),
  onComMg_newCommunication: event<[{ callId: string; previousCallId?: string; requestId?: string }]>(),
  onComMg_localParticipantCapabilities:
    event<[{ callId: string; capabilities: Partial<Record<CapabilityFlag, boolean>>; requestId?: string }]>(),
  /** What the user's history should have, and the server doesn't keep. */
  onComMg_fakeHistoryItemAdded: event<[HistoryEntry]>(),
};

/** The log line of an event. Several places send the same one: a tag behind its name tells which it was. */
export function eventLine(name: string, info: unknown): string {
  const sender = runningOperation()?.name ?? '';
  return `CommunicationMgr_EVENT::${sender}() : ${name} with info = ${JSON.stringify(maskData(info, true))}`;
}
