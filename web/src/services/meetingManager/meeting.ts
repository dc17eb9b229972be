import { present } from '../../infrastructure/data';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { CConference, CRecurrence, DayFlags, Occurrence } from '../../infrastructure/model/conference';
import { operation } from '../../infrastructure/operation';
import { CMeetingDocument, type MeetingDocumentJson } from '../meetingDocument';
import type { ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import { type RosterEntry, readRoster } from './roster';

/** A time as a clock in the meeting's time zone shows it. */
export interface CalendarDate {
  year: number;
  /** 1 is January. */
  month: number;
  day: number;
  hour: number;
  minute: number;
}

interface RecurrenceJson {
  type?: string;
  /** Every how many days, weeks or months. */
  interval: number;
  /** Of one occurrence, in seconds. */
  duration: number;
  /** Sunday first. */
  daylist: DayFlags;
  /** Which week of the month. */
  week?: number;
  /** The day of the month. */
  recur_date?: number;
  /** The next occurrences, as the server lists them. */
  occurrences?: readonly Occurrence[];
}

interface TimeJson {
  /** Seconds since 1970 UTC; 0 when the server has given none. */
  start_utc: number;
  end_utc: number;
  timezone?: string;
  start_date?: CalendarDate;
  end_date?: CalendarDate;
  recurrence?: RecurrenceJson;
}

interface ByRole {
  leader?: string;
  participant?: string;
}

/** A meeting as the host is told of it. */
export interface MeetingJson {
  callId?: string;
  vanity?: string;
  type: string;
  subject?: string;
  /** The profile that the options of the meeting fit; null where they fit none. */
  profileId: string | null;
  timeInfo?: TimeJson;
  listInvited: (ParticipantJson & RosterEntry)[];
  listDocuments: MeetingDocumentJson[];
  video_links: CConference['video_links'];
  /** Whether a calendar has an entry for the meeting, and keeps both in step. */
  isActiveExchangeSynchro: boolean;
  ownerParticipant?: ParticipantJson;
  accessCodes: ByRole;
  joinUrls: ByRole;
  audioPassword?: string;
  webPassword?: string;
  options: { audio_callback_allowed?: unknown; creation_context?: unknown };
}

/** The rule of a recurring meeting, for the host. */
export class CMeetingRecurrence {
  readonly #rule: CRecurrence;

  constructor(rule: CRecurrence) {
    this.#rule = rule;
  }

  get logCategory(): string {
    return logger.Category.meetingManager;
  }

  @operation()
  serializeMeetingRecurrence(): RecurrenceJson {
    const { type, interval, duration, daylist, week, recur_date, occurrences } = this.#rule;
    const days = { week: week || undefined, recur_date: recur_date || undefined };
    return present({ type, interval, duration, daylist, ...days, occurrences });
  }
}

/** A conference as the host sees it. It is made for one event, and not kept. Its fields stand in the order of the event. */
export class CMeeting implements MeetingJson {
  readonly callId;
  readonly vanity;
  readonly type;
  readonly subject;
  readonly profileId;
  timeInfo?: TimeJson = undefined;
  listInvited: MeetingJson['listInvited'] = [];
  listDocuments: MeetingJson['listDocuments'] = [];
  readonly video_links;
  isActiveExchangeSynchro = false;
  ownerParticipant?: ParticipantJson = undefined;
  readonly accessCodes: ByRole = {};
  readonly joinUrls: ByRole = {};
  audioPassword?: string = undefined;
  webPassword?: string = undefined;
  options: MeetingJson['options'] = {};
  readonly #root: CQOR;

  constructor(conference: CConference, root: CQOR, { conferences }: CCoreLibrary) {
    this.#root = root;
    this.callId = conference.id;
    this.vanity = conference.vanity;
    this.type = conference.type;
    this.subject = conference.subject;
    this.profileId = conferences.getProfile(conference) ?? null;
    this.video_links = conference.video_links;
    this.initMeeting(conference);
  }

  get logCategory(): string {
    return logger.Category.meetingManager;
  }

  /** Where something can't be read, the meeting has only what was read before that. */
  @operation()
  initMeeting(conference: CConference): void {
    const { roster, documents, audio_password, web_password, has_call_link, schedule_context } = conference;
    this.timeInfo = timeOf(conference);
    if (conference.owner) this.ownerParticipant = this.#describe(conference.owner);
    this.listInvited = Object.entries(readRoster(roster)).map(([userid, entry]) => ({
      ...(this.#describe(userid) as ParticipantJson),
      ...present(entry),
    }));
    this.listDocuments = Object.values(documents?.docs ?? {}).map((document) =>
      new CMeetingDocument(document, this.#root).serializeMeetingDocument(),
    );
    this.#readAccess(conference);
    this.audioPassword = audio_password || undefined;
    this.webPassword = web_password || undefined;
    this.options = present({ audio_callback_allowed: has_call_link, creation_context: schedule_context || undefined });
    this.isActiveExchangeSynchro = conference.exchange_data?.['exchange_connector_status'] === '1';
  }

  @operation()
  serializeMeeting(): MeetingJson {
    return present({ ...this });
  }

  #describe(userid: string): ParticipantJson | undefined {
    const { participantManager } = this.#root;
    return participantManager.serializeParticipant(participantManager.party(userid));
  }

  /** Everybody joins at the address inside the company. */
  #readAccess({ access, join_url_part }: CConference): void {
    const address = this.#root.connectManager.getQadUrl('private') ?? '';
    for (const { leader, code } of access) {
      const role = leader ? 'leader' : 'participant';
      this.accessCodes[role] = code;
      if (join_url_part) this.joinUrls[role] = address + join_url_part + code;
    }
  }
}

/** A meeting without times can always be joined, and has no state. */
export function isScheduled({ time }: CConference): boolean {
  return time.validMode !== 'utc' || !!time.start_utc || !!time.end_utc;
}

function timeOf({ time }: CConference): TimeJson {
  const { start_utc, end_utc, timezone, start_time, end_time, recurrence } = time;
  return present({
    start_utc,
    end_utc,
    timezone,
    start_date: start_time && calendarDateOf(start_time),
    end_date: end_time && calendarDateOf(end_time),
    recurrence: recurrence && new CMeetingRecurrence(recurrence).serializeMeetingRecurrence(),
  });
}

function calendarDateOf(date: Date): CalendarDate {
  return {
    year: date.getFullYear(),
    month: date.getMonth() + 1,
    day: date.getDate(),
    hour: date.getHours(),
    minute: date.getMinutes(),
  };
}
