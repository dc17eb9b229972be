import { event } from '../../infrastructure/events';
import type { HistoryEntry } from '../../infrastructure/model/conversation';
import { runningOperation } from '../../infrastructure/runningOperations';
import { maskData } from '../../infrastructure/secrets';
import type { ErrorPayload } from '../errorsHandler';
import type { MeetingDocumentJson } from '../meetingDocument';
import type { ParticipantJson } from '../participantManager';
import type { CapabilityFlag } from './host/capabilities';
import type { StatusInformation } from './host/participantStatus';

/**
 * How the user's audio in a call stands. In this order: he isn't in the call, it is being set up, it has been dialled, it
 * rings at the other party's, he talks, it is on hold.
 */
export type CallState = 'Idle' | 'Dialing' | 'DialingDone' | 'Calling' | 'Conversation' | 'Hold';

/** Which media are open in a communication. Audio counts as open as soon as the call rings. */
export interface MediasStatus {
  audio: boolean;
  video: boolean;
  im: boolean;
  presentation: boolean;
  /**
   * The user shares an application, or views another one's. Missing in `onComMg_MediaStatus`, and for a call without a
   * `callId`.
   */
  sharing?: boolean;
}

/** With `isAnonymous` the host must not show who the participant is. */
export type ShownParticipant = ParticipantJson & { isAnonymous?: boolean };

/** What the user can do with a call that rings. */
export interface InvitationCapabilities {
  ableToAnswerUsingIM: boolean;
  ableToAnswer: boolean;
  ableToReject: boolean;
  ableToDrop: boolean;
  ableToDivert_to_VoiceMail: boolean;
  ableToDivert_to_Device: boolean;
  /** The devices to which the call can be diverted. */
  devicesInService: { id: string; type: string; subType?: string }[];
}

/*
 * A communication that the server knows has a `callId`. One that the phone alone carries is known by its `sipSessionId` or
 * its `gsmId`. Members without a value don't reach the host.
 */

interface Line {
  callId?: string;
  /** "NotYetDefined" while the softphone has yet to get a session for the call. */
  sipSessionId?: string;
  gsmId?: number;
}

export interface Invitation extends Line {
  callerInfo?: ShownParticipant;
  capabilities: InvitationCapabilities;
  /** Those who are in the call besides the caller and the user. */
  participants: ShownParticipant[];
  /** Why the call comes to the user, such as "FORWARDED". */
  cause?: string;
  /** Who was called first, if it wasn't the user. */
  initialCalled?: ParticipantJson;
}

interface CallMedia {
  callState: CallState;
  /** The id of the user's device that has the call. Missing or "" where none is known. */
  deviceUsed?: string;
  /** The phone's softphone carries the call, or is about to. `onComMg_updateMedia` says it, too: the latest event holds. */
  localSipUsed: boolean;
  /** The phone's cellular line carries the call. */
  localGSMUsed?: boolean;
  /** "PICKED_UP" or "FORWARDED", where somebody else was called first: `initialCalled`. */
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
  /** `time` in milliseconds since 1970 UTC, since a date becomes a text on its way to the host. */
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

interface DialingFailure {
  requestId?: string;
  sipSessionId?: string | number;
  /** What other events call `callId`. */
  callid?: string;
  calleeNumber?: string;
  /** Why the call has failed, such as "BUSY" or "CALLEE_NUMBER_NOT_DEFINED". */
  cause?: string;
  /** What the softphone has said of the failure, such as a SIP code. */
  reason?: string;
}

/** A wish that the user calls somebody back. */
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
  /**
   * The user's audio in a call begins: he calls ("Dialing" or "Calling"), or he talks ("Conversation"). It is "Hold" where he has
   * put the call on hold before the server has told of it. A call that rings for him has only an invitation until he has answered
   * it.
   */
  onComMg_callMediaOpened: event<[Line & CallMedia & { remotePartyInfo?: ParticipantJson }]>(),
  /**
   * The call's state or the user's device has changed. "Idle" is the end of his audio. Where another device of his places a
   * call, this event may come before `onComMg_callMediaOpened`: the later one of the two holds.
   */
  onComMg_updateCallMediaState: event<[{ callId: string } & CallMedia]>(),
  /** Somebody has another picture. All else that changes of people comes with `onParticipantMgr_participantUpdate`. */
  onComMg_updateParticipantInfo: event<[{ callId: string; participantInfo?: ParticipantJson; isAnonymous: boolean }]>(),
  /** Somebody is in the communication: each of the others, and the user himself. */
  onComMg_addParticipant: event<[Line & { newParticipantInfo?: ParticipantJson; isAnonymous?: boolean }]>(),
  /** One of the others has left. When the user himself leaves, `onComMg_closeCommunication` comes. */
  onComMg_removeParticipant: event<[{ callId: string; removedParticipant: ShownParticipant }]>(),
  /**
   * The communication is over for the user; `nbParticipantsLess` others stay in it. The event may come more than once, and that
   * others have left even after it. Where `releaseCall` was given only the request that was to place the call, the event names
   * that request.
   */
  onComMg_closeCommunication:
    event<[Line & { nbParticipantsLess: number; requestIdUsedDuringCallCreation?: string }]>(),
  /**
   * The user is called: the host shows a notice, or renews the one that it shows for this call. A notice that has only a
   * `sipSessionId` may get its `callId` so.
   */
  onComMg_audioMediaInvitation: event<[Invitation]>(),
  /** The notice that has one of these ids goes. An id "" names none. The event also comes where no notice is shown. */
  onComMg_closeInvitation: event<[{ callId: string; sipSessionId: string; gsmId?: number }]>(),
  /**
   * Answers `openIMSession` and `openIMSessionMultipleUsers`, if they were given a request id: only then does `sendIM` take
   * messages.
   */
  onComMg_IMSessionCreated: event<[{ callId: string; requestId?: string }]>(),
  /** A message, also one of the user's own. What was written during a break of the connection comes when that is over. */
  onComMg_IM: event<[{ callId: string; imDatas: MessageData & { displayName?: string } }]>(),
  onComMg_onUserTypingIM: event<[{ callId: string; participant?: ParticipantJson; isTyping: boolean }]>(),
  /** Answers `getAllIMs`. */
  onComMg_AllIMs: event<[{ callId: string; allImDatas: MessageData[] }]>(),
  /**
   * Whom a message of `sendIM` reaches at once, who gets it when he signs in, and whom it never reaches. The event may come
   * several times for one message, each time about other people.
   */
  onComMg_IMSendingStatusOfListParticipants:
    event<
      [
        {
          /** Made up where the host has given none, or has sent no message and people were only brought in. */
          requestId: string;
          callId: string;
          /** The user ids of those whom the message reaches at once, and below who they are, by user id. */
          listKVUserOnline?: readonly string[];
          listParticipantOnline?: Record<string, ParticipantJson>;
          /** Those who get the message when they sign in. */
          listKVUserOffline?: readonly string[];
          listParticipantOffline?: Record<string, ParticipantJson>;
          /** Those whom no message reaches. */
          listNonKVUser?: readonly string[];
          listNonParticipant?: Record<string, ParticipantJson>;
        },
      ]
    >(),
  /** Answers `getAllParticipants`. */
  onComMg_AllParticipants: event<[{ callId: string; allParticipantsInfo: (ParticipantJson | undefined)[] }]>(),
  /** Answers `getActiveMediaList`: the media that anybody has open. The user's own are told by `onComMg_updateMedia`. */
  onComMg_MediaStatus: event<[{ callId: string; mediasStatus: MediasStatus }]>(),
  /** Which media the user has open, whenever that may have changed. A host shows and hides them by this event. */
  onComMg_updateMedia: event<[OpenMedia]>(),
  /** Comes in place of `onComMg_audioMediaInvitation` when the caller offers video. */
  onComMg_videoMediaInvitation: event<[Omit<Invitation, 'gsmId'>]>(),
  /**
   * The user talks on the phone's softphone. The event comes with every call there. While the session server can't be reached it
   * alone tells that a call with a `callId` has been answered, and while that server's news are late it is the first to tell.
   */
  onComMg_sipSessionConnected: event<[{ callId?: string; mediasStatus: MediasStatus; sipSessionId: string }]>(),
  /**
   * The softphone's session `sipSessionId` carries the call `callId`: what the host shows under either id is one communication.
   * The session "-1" says that no session carries the call now, as does on a computer one that begins with "noValue_".
   */
  onComMg_sipCallIdLinkage: event<[{ callId: string; sipSessionId: string }]>(),
  /** A session that no server call uses has ended. `onComMg_closeCommunication` follows, and is enough. */
  onComMg_closeSipSession: event<[{ sipSessionId: string }]>(),
  /** A call doesn't come about, or can't be transferred, merged or joined. */
  onComMg_dialingFailure: event<[DialingFailure]>(),
  /** Answers `addDocument`: all files have been sent, or an error. The documents come with `onComMg_documentUpdated`. */
  onComMg_documentAdded: event<[{ callId?: string; error?: Outcome }]>(),
  /** A document is new or has changed. All come again after a break, and when the user comes back into the communication. */
  onComMg_documentUpdated: event<[{ callId: string; document?: MeetingDocumentJson }]>(),
  /** A document has gone, whoever has deleted it. With an error in its place the event answers `deleteDocument`. */
  onComMg_documentDeleted: event<[{ callId?: string; document?: MeetingDocumentJson; error?: Outcome }]>(),
  /** Whose communication it is, its subject, and whether it is recorded: at its beginning, and when that changes. */
  onComMg_communicationInformations:
    event<
      [
        {
          callId: string;
          owner?: string;
          communicationOwner?: ParticipantJson;
          subject?: string;
          /** Only leaders can speak. */
          lecture_mode?: boolean;
          /** It is a conference of BIX. */
          bix_conference?: boolean;
          /** The exchange records the call: see `startRecord`. */
          recording: boolean;
          /** The conference is recorded: see `startMeetingRecording`. */
          meetingRecordingOnGoing: boolean;
        },
      ]
    >(),
  /** How somebody takes part, when he comes and when that changes. The user's own muting comes here, too. */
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
  /**
   * Answers `createAudioCall` and `createVideoCall`: the softphone dials. The session names the call until
   * `onComMg_sipCallIdLinkage` tells its `callId`.
   */
  onComMg_sipDialingInProgress: event<[{ requestId?: string; sipSessionId: string | number; calleeNumber?: string }]>(),
  /**
   * Answers `createAudioCall` where another device of the user's places the call. Its `callId` may be the exchange's reference,
   * which `releaseCall` takes, too.
   */
  onComMg_3PccDialingInProgress: event<[{ requestId?: string; dialingDevice?: string; callId?: string }]>(),
  /** Never comes. */
  onComMg_ongoingRequest: event<[object]>(),
  onComMg_ErrorOccurred: event<[ErrorPayload]>(),
  /**
   * How many messages have waited for the user, after each connection and when that changes. He has read the old ones.
   * `nbOfflineIMs` is the number of the new ones.
   */
  onComMg_offlineImCount: event<[{ nbOfflineIMs: number; nbNewOfflineIMs: number; nbOldOfflineIMs: number }]>(),
  /** A message that was sent while the user was away. All that he hasn't read come again after each connection. */
  onComMg_offlineImAdded: event<[OfflineMessage]>(),
  /** The user has read such a message, on any device. All that he has read come again after each connection. */
  onComMg_offlineImUpdated: event<[OfflineMessage]>(),
  onComMg_offlineImDeleted: event<[OfflineMessage]>(),
  /** Somebody wants the user to call him back. Only users of a PYX get such wishes. */
  onComMg_callbackRequestAdded: event<[{ callbackAdded: CallbackWish }]>(),
  /**
   * A wish has gone. One that the host deletes is told twice: at once as `deleteCallBackRequest` has named it, and later with
   * the person.
   */
  onComMg_callbackRequestDeleted: event<[{ requestId?: string; callbackDeleted: CallbackWish | NamedCallbackWish }]>(),
  /**
   * A communication that the server knows begins: a call, messages, or both. One that the phone alone carries begins with
   * `onComMg_addParticipant`.
   */
  onComMg_newCommunication: event<[{ callId: string; previousCallId?: string; requestId?: string }]>(),
  /** What the user can do in the communication now. Nothing is said of a flag that is missing. */
  onComMg_localParticipantCapabilities:
    event<[{ callId: string; capabilities: Partial<Record<CapabilityFlag, boolean>>; requestId?: string }]>(),
  /** An entry that an older server doesn't keep in the user's history. The history manager takes it, and tells the host. */
  onComMg_fakeHistoryItemAdded: event<[HistoryEntry]>(),
};

/** The log line of an event. Where several places send one event, a tag behind its name tells which place it was. */
export function eventLine(name: string, info: unknown): string {
  const sender = runningOperation()?.name ?? '';
  return `CommunicationMgr_EVENT::${sender}() : ${name} with info = ${JSON.stringify(maskData(info, true))}`;
}
