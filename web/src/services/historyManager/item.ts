import { keyedRecord } from '../../infrastructure/data';
import type { HistoryEntry as ConversationEntry } from '../../infrastructure/model/conversation/historyList';
import type { ComLogRecord, HistoryEntry } from '../../infrastructure/records/comLog';
import type { CParticipant, ParticipantJson } from '../participantManager';

/** A message that waited for the user. */
interface OfflineMessage {
  readonly mediaType: 'IM_OFFLINE';
  readonly id: string;
}

/** An exchange of messages, as the web services or the session server tell of it. */
export type MessagesSource = HistoryEntry | ConversationEntry;

/** What an item is made of: a call, an exchange of messages, or a message that waited. */
export type HistorySource = ComLogRecord | MessagesSource | OfflineMessage;

const TYPE = {
  meeting: 'meeting',
  conversation: 'conversation',
  audio: 'audio',
  video: 'video',
  im: 'im',
  imOffline: 'imOffline',
  multimedia: 'multimedia',
  unknown: 'unknown',
} as const;
type HistoryItemType = keyof typeof TYPE;

/** The parties of a call that are told of beside those who took part. */
export const FURTHER_PARTIES = ['initialCalled', 'participantWhoFinallyAnswered'] as const;
export type FurtherParty = (typeof FURTHER_PARTIES)[number];

/** One entry of the history. Its participants are the records that everybody shares. */
export class CHistoryItem {
  static readonly TYPE = TYPE;

  /** The item's key in the history. Empty until the item is filled, and where the history doesn't keep it. */
  id = '';
  type: HistoryItemType;
  beginDateInMs: number | '' = '';
  endDateInMs: number | '' = '';
  isMissed = false;
  /** These three are "true" or "false" once the server has told. */
  acknowledged: string | false = false;
  answered: string | false = false;
  outgoing: string | false = false;
  /** Of an exchange of messages. */
  callId: string | undefined;
  /** Of a meeting. */
  meetingCallId: string | undefined;
  subject: string | undefined;
  participants: CParticipant[] = [];
  /** Whom the caller wanted, where somebody else answered. */
  initialCalled?: CParticipant;
  participantWhoFinallyAnswered?: CParticipant;
  reason?: string;
  readonly allData: HistorySource;
  /** How often the host was kept waiting for a party, by the party's login. */
  readonly waitingLoopNumber = keyedRecord<number>();

  constructor(data: HistorySource) {
    this.allData = data;
    this.type = typeOf(data);
  }

  /** A missed call that has been seen is none any more, whatever comes later. */
  acknowledge(acknowledged: string): void {
    this.acknowledged = acknowledged;
    if (acknowledged === 'true') this.isMissed = false;
  }
}

function typeOf(data: HistorySource): HistoryItemType {
  const { mediaType, features } = data as { mediaType?: string; features?: string };
  if (mediaType === 'AUDIO') return 'audio';
  if (mediaType === 'VIDEO') return 'video';
  if (mediaType === 'IM_OFFLINE') return 'imOffline';
  return features?.includes('im') ? 'im' : 'unknown';
}

/** An entry as the host gets it. */
export interface HistoryItemJson {
  id: string;
  type: HistoryItemType;
  beginDateInMs: number | '';
  endDateInMs: number | '';
  participants: ParticipantJson[];
  // Of a call. The texts are "true" and "false".
  answered?: string | false;
  acknowledged?: string | false;
  isMissed?: boolean;
  outgoing?: string | false;
  reason?: string;
  initialCalled?: ParticipantJson;
  participantWhoFinallyAnswered?: ParticipantJson;
  // Of a meeting
  meetingCallId?: string;
  subject?: string;
  // Of an exchange of messages
  callId?: string;
}
