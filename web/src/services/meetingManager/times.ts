import { logger } from '../../infrastructure/logging';
import type { CConference, CRecurrence } from '../../infrastructure/model/conference';
import { operation } from '../../infrastructure/operation';
import { runningOperation } from '../../infrastructure/runningOperations';
import { CBADParameterError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CMeetingManager } from '.';

interface Question {
  readonly callId?: string;
  /** In seconds since 1970 UTC; now unless given. */
  readonly utcTime?: number;
}

const FRAME = { names: ['meetingInfo', 'requestId'], called: true, makesRequestId: true, logged: true } as const;

/** What the host asks about the time of a meeting. */
export class TimeQueries extends ManagerPart<CMeetingManager> {
  @operation({ ...FRAME, answer: false })
  isExpiredMeeting(meetingInfo: Question, _requestId?: string): boolean {
    return this.#need(meetingInfo).time.isExpired();
  }

  @operation({ ...FRAME, answer: false })
  isActiveMeeting(meetingInfo: Question, _requestId?: string): boolean {
    return this.#need(meetingInfo).time.isActive();
  }

  @operation({ ...FRAME, answer: false })
  isActiveRecurringMeetingOnTime(meetingInfo: Question, _requestId?: string): boolean {
    const { recurrence } = this.#need(meetingInfo).time;
    if (recurrence) return recurrence.isActiveOnUTC(meetingInfo.utcTime || Date.now() / 1000);
    logger.error(this.logCategory, `No recurrence in conference ${meetingInfo.callId}`);
    return false;
  }

  @operation(FRAME)
  nextRecurringMeeting(meetingInfo: Question, requestId?: string): number | null {
    const time = this.#findOccurrence(meetingInfo, (rule, date) => rule.nextFrom(date));
    this.manager.announce('onMeetingMgr_recurringMeetingTime', [{ 'nextRecurringTime ': time, requestId }]);
    return time;
  }

  @operation(FRAME)
  previousRecurringMeeting(meetingInfo: Question, requestId?: string): number | null {
    const time = this.#findOccurrence(meetingInfo, (rule, date) => rule.previousFrom(date));
    this.manager.announce('onMeetingMgr_recurringMeetingTime', [{ previousRecurringTime: time, requestId }]);
    return time;
  }

  /** The start of an occurrence. There is none in a meeting that takes place once or isn't held. */
  #findOccurrence(
    { callId, utcTime }: Question,
    choose: (rule: CRecurrence, date: Date) => Date | undefined,
  ): number | null {
    const rule = this.#find(callId)?.time.recurrence;
    const start = rule && choose(rule, utcTime ? new Date(utcTime * 1000) : new Date());
    return start ? start.getTime() / 1000 : null;
  }

  #need({ callId }: Question): CConference {
    const conference = this.#find(callId);
    return (
      conference ?? this.manager.refuse(CBADParameterError.getNewInstance(), "Meeting doesn't exist !", { callId })
    );
  }

  #find(callId = ''): CConference | undefined {
    const conference = this.manager.library.conferences.conferenceById[callId];
    if (!conference) {
      logger.error(this.logCategory, `No conference found from the meeting info of ${runningOperation()?.name}`);
    }
    return conference;
  }
}
