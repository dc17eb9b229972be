import { toSeconds } from '../../infrastructure/dates';
import { logger } from '../../infrastructure/logging';
import {
  type CConference,
  type CConferenceTime,
  CRecurrence,
  type DayFlags,
  WEEKDAYS,
} from '../../infrastructure/model/conference';
import { operation } from '../../infrastructure/operation';
import { runningOperation } from '../../infrastructure/runningOperations';
import { maskData } from '../../infrastructure/secrets';
import { CBADParameterError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { ParticipantInfo } from '../participantManager';
import type { CMeetingManager } from '.';
import type { CalendarDate } from './meeting';
import { fitsRoster, type RosterEntry, writeRosterEntry } from './roster';

interface Invitee extends RosterEntry {
  readonly userid?: string;
  readonly firstName?: string;
  readonly lastName?: string;
  readonly nickName?: string;
  readonly canonicalNumber?: string;
  readonly companyMobile?: string;
  readonly email?: string;
  readonly imgSrc?: string;
  readonly login?: string;
}

/** A calendar date, or seconds since 1970 UTC: the form in which the meeting's own times are given. */
type Moment = CalendarDate | number;

interface Recurrence {
  /** "daily", "weekly", "weekdays", "monthly", "monthly_by_week". */
  readonly type?: string;
  readonly interval?: number;
  /** Of one occurrence, in seconds. */
  readonly duration?: number;
  /** Sunday first. */
  readonly daylist?: DayFlags;
  readonly week?: number;
  readonly recur_date?: number;
  readonly numberOccurrences?: number;
  /** Where the rule doesn't begin and end with the meeting. */
  readonly start?: Moment;
  readonly end?: Moment;
}

/** When a meeting takes place, by the calendar of its time zone or in seconds since 1970 UTC. */
interface TimeInfo {
  readonly start_date?: CalendarDate;
  readonly end_date?: CalendarDate;
  readonly timezone?: string;
  readonly start_utc?: number;
  readonly end_utc?: number;
  readonly recurrence?: Recurrence;
}

/** A meeting as the host describes it. */
export interface MeetingInfo {
  readonly callId?: string;
  readonly vanity?: string;
  readonly subject?: string;
  readonly type?: string;
  readonly profileId?: string;
  /** Tells the server what to do with the video links. */
  readonly video_links_command?: string;
  readonly audioPassword?: string;
  readonly webPassword?: string;
  readonly timeInfo?: TimeInfo;
  readonly listInvited?: readonly Invitee[];
  /** Deletes the meeting without a mail to the invitees. */
  readonly no_email?: boolean | string;
}

/** What names a meeting. The call id counts where both are given. */
export type MeetingIdentity = Pick<MeetingInfo, 'callId' | 'vanity'>;

type Filled = 'subject' | 'type' | 'video_links' | 'audio_password' | 'web_password' | 'roster' | 'send_roster_email';
/** A conference, or the changes to one. */
export type Described = Partial<Pick<CConference, Filled | 'time'>>;

const DAY = 86_400_000;
/** The most milliseconds between two occurrences, by the type of the rule. For all other types it is a day. */
const SPACING: Readonly<Record<string, number>> = {
  weekly: 7 * DAY,
  weekdays: 7 * DAY,
  monthly: 31 * DAY,
  monthly_by_week: 31 * DAY,
};
const MONDAY: DayFlags = [false, true, false, false, false, false, false];

/** What the host's description can add to an invitee's shared record: the member's name there, and in the description. */
const DETAILS = {
  firstName: 'firstName',
  lastName: 'lastName',
  nickname: 'nickName',
  canonicalNumber: 'canonicalNumber',
  companyMobile: 'companyMobile',
  email: 'email',
  imgSrc: 'imgSrc',
  login: 'login',
} as const satisfies { readonly [K in keyof ParticipantInfo]?: keyof Invitee };

/** Turning the host's description of a meeting into a conference. */
export class Descriptions extends ManagerPart<CMeetingManager> {
  /** Fills the conference. False for a time that can't be, which is reported. Whoever can't be invited is left out. */
  @operation({ names: ['conference', 'meetingInfo', 'requestId'], called: true, answer: false })
  initConferenceWithMeetingInfo(conference: Described, info: MeetingInfo, _requestId?: string): boolean {
    const { subject, type, video_links_command, audioPassword, webPassword, timeInfo, listInvited } = info;
    if (subject) conference.subject = subject;
    if (type) conference.type = type;
    if (video_links_command) conference.video_links = video_links_command;
    conference.audio_password = audioPassword || undefined;
    conference.web_password = webPassword || undefined;
    if (timeInfo && conference.time) this.#setTime(conference.time, timeInfo, type);
    if (listInvited?.length) this.#invite(conference, listInvited);
    else if (conference.roster) conference.roster = '';
    logger.debug(this.logCategory, () => JSON.stringify(maskData(conference, true)));
    return true;
  }

  // When

  #setTime(time: CConferenceTime, info: TimeInfo, type: string | undefined): void {
    const { start_date, end_date, start_utc, end_utc, timezone, recurrence } = info;
    const isByCalendar = !!(start_date || end_date);
    if (isByCalendar && timezone) Object.assign(time, { timezone, start_timezone: timezone, end_timezone: timezone });
    const start = dateOf(isByCalendar ? start_date : start_utc) ?? new Date();
    if (isByCalendar) start.setSeconds(0, 0);
    const latest = this.#getMaxEndTimeOfMeeting(start, type, !!recurrence);
    const end = dateOf(isByCalendar ? end_date : end_utc) ?? latest;
    if (end > latest) {
      const most = `(Max end time is ${toSeconds(latest)})`;
      const comment = `initialize conference end time with a value greater than the maximum duration allowed ${most}`;
      this.manager.refuse('MEETING_MAX_DURATION_EXCEEDED', comment);
    }
    time.recurrence = recurrence && this.#ruleOf(recurrence, start, end);
    time.recur_pattern = undefined;
    const { start: first = start, end: last = end } = time.recurrence ?? {};
    if (Number.isNaN(first.getTime() + last.getTime())) {
      this.manager.refuse(CBADParameterError.getNewInstance(), 'The start or the end of the meeting is no time !');
    }
    if (isByCalendar) time.setTime(first, last, 'date');
    else time.setTime(secondsOf(first), secondsOf(last), 'utc');
  }

  /** Whatever has no limit of its own may last as long as a scheduled meeting. */
  #getMaxEndTimeOfMeeting(start: Date, type: string | undefined, isRecurring: boolean): Date {
    const { systemManager } = this.manager.root;
    const kind = type === 'reservationless' ? type : type === 'scheduled' && isRecurring ? 'recurring' : 'scheduled';
    return new Date(start.getTime() + systemManager.conferenceLimit(kind) * 1000);
  }

  #ruleOf(recurrence: Recurrence, meetingStart: Date, meetingEnd: Date): CRecurrence {
    const { manager } = this;
    const { type = '', interval = 1, numberOccurrences } = recurrence;
    const start = dateOf(recurrence.start) ?? meetingStart;
    const latest = new Date(start.getTime() + manager.root.systemManager.conferenceLimit('recurring') * 1000);
    const end = dateOf(recurrence.end) ?? (meetingEnd > latest ? latest : meetingEnd);
    const day = start.getDate();
    // A monthly rule that doesn't say when goes by its first day.
    const recur_date = recurrence.recur_date || day;
    const week = recurrence.week || Math.ceil(day / 7);
    const rule = new CRecurrence({ ...recurrence, recur_date, week, daylist: daysOf(recurrence), start, end });
    if (!numberOccurrences) return rule;
    const spacing = (SPACING[type] ?? DAY) * Math.max(interval, 1);
    rule.setNumOccurrences(numberOccurrences, numberOccurrences * spacing);
    const { end: last = end } = rule;
    if (last > latest) {
      const comment = `With the number of occurences, the last date goes to ${toSeconds(last)}. This end date exceeds the maximum date : ${toSeconds(latest)}`;
      manager.refuse('MEETING_OCCURRENCES_NUMBER_EXCEEDED', comment);
    }
    return rule;
  }

  // Who

  #invite(conference: Described, invitees: readonly Invitee[]): void {
    const entries = invitees.flatMap((invitee) => {
      const userid = this.#getUserIdFromParticipantType(invitee.userid);
      if (userid) {
        this.#complete(userid, invitee);
        return writeRosterEntry(userid, invitee);
      }
      this.manager.report(CBADParameterError.getNewInstance(), {
        label: 'MEETING_CONTACT_CONTACT_CAN_NOT_BE_INVITED',
        comment: `userid () is empty we can not invite ${invitee.userid}!`,
      });
      return [];
    });
    conference.roster = entries.join(';');
    conference.send_roster_email = 'true';
  }

  /** The address under which somebody is invited. Nothing for whoever has none. */
  #getUserIdFromParticipantType(given: string | undefined): string | undefined {
    // Hosts write null for what they don't know.
    const userid = given ?? '';
    const favourite = userid.includes('@')
      ? undefined
      : this.manager.root.participantManager.getFavourite(userid, 'userid');
    const address = favourite?.type === 'SPEED_DIAL' ? favourite.email : userid;
    if (address?.includes('@') && fitsRoster(address)) return address;
    logger.warn(this.logCategory, `${userid} can't be invited`);
    return undefined;
  }

  /** Adds to the invitee's shared record what the host tells and the record lacks. */
  #complete(address: string, invitee: Invitee): void {
    const { participantManager } = this.manager.root;
    const participant = participantManager.party(address);
    if (!participant) return;
    const missing = Object.entries(DETAILS).filter(
      ([detail, name]) => !participant[detail as keyof typeof DETAILS] && invitee[name],
    );
    if (!missing.length) return;
    const details = Object.fromEntries(missing.map(([detail, name]) => [detail, invitee[name]]));
    // Whoever is still looked for keeps what is told of him meanwhile.
    if (participant.type === 'PENDING') Object.assign(participant, details);
    else {
      const info = { ...details, userid: invitee.userid };
      participantManager.updateParticipant(info, 'userid', runningOperation()?.requestId);
    }
  }
}

function dateOf(moment: Moment | undefined): Date | undefined {
  if (!moment) return undefined;
  if (typeof moment !== 'object') return new Date(moment * 1000);
  const { year, month, day, hour, minute } = moment;
  return new Date(year, month - 1, day, hour, minute);
}

function secondsOf(date: Date): number {
  return Math.floor(date.getTime() / 1000);
}

/** A rule by weekday needs at least one day. */
function daysOf({ type, daylist }: Recurrence): DayFlags | undefined {
  if (type !== 'weekly' && type !== 'monthly_by_week') return daylist;
  if (!daylist) return WEEKDAYS;
  return daylist.some(Boolean) ? daylist : MONDAY;
}
