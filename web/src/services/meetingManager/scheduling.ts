import { logger } from '../../infrastructure/logging';
import { CConference, type ConferenceAnswer, type ConferenceErrors } from '../../infrastructure/model/conference';
import { continued, operation } from '../../infrastructure/operation';
import { runningOperation } from '../../infrastructure/runningOperations';
import { bool } from '../../infrastructure/utils';
import { CBADParameterError } from '../errorsHandler';
import type { ErrorLabel } from '../labels';
import { ManagerPart } from '../managerParts';
import type { CMeetingManager } from '.';
import type { Described, MeetingInfo } from './descriptions';

const FRAME = { called: true, makesRequestId: true, answer: false, logged: true } as const;

/** What the host hears of a request. */
interface Outcome {
  readonly event: 'onMeetingMgr_createMeetingDone' | 'onMeetingMgr_modifyMeetingDone';
  readonly refusal: ErrorLabel;
  readonly comment: string;
}

const CREATED: Outcome = {
  event: 'onMeetingMgr_createMeetingDone',
  refusal: 'MEETING_SCHEDULE_FAILED',
  comment: 'Conference schedule failed !!!',
};
const MODIFIED: Outcome = {
  event: 'onMeetingMgr_modifyMeetingDone',
  refusal: 'MEETING_MODIFICATION_FAILED',
  comment: 'Conference modification failed !!!',
};

/** Making, changing and deleting meetings. Each operation is true once its request has gone to the server. */
export class Scheduling extends ManagerPart<CMeetingManager> {
  @operation({ names: ['meetingInfo', 'requestId'], ...FRAME })
  createMeeting(meetingInfo: MeetingInfo, _requestId?: string): boolean {
    const { manager } = this;
    const conference = new CConference();
    return this.#request(conference, meetingInfo, CREATED, (answered) =>
      manager.library.conferences.schedule(conference, answered, meetingInfo.profileId),
    );
  }

  /** Changes what is given. Times are changed with the whole description only. */
  @operation({ names: ['meetingParams', 'requestId'], ...FRAME })
  modifyMeeting(meetingParams: MeetingInfo, _requestId?: string): boolean {
    const { manager } = this;
    const conference = this.#heldConference(meetingParams);
    if (meetingParams.timeInfo)
      this.#refuse('Use modifyMeetingWithAll to change the time of a meeting !', meetingParams);
    const changes: Described = {};
    return this.#request(changes, meetingParams, MODIFIED, (answered) =>
      manager.library.conferences.modify(conference, answered, changes),
    );
  }

  /** Schedules a meeting anew, by its whole description. */
  @operation({ names: ['meetingInfo', 'requestId'], ...FRAME })
  modifyMeetingWithAll(meetingInfo: MeetingInfo, _requestId?: string): boolean {
    const { manager } = this;
    const conference = this.#heldConference(meetingInfo).copy();
    const outcome = { ...MODIFIED, refusal: CREATED.refusal };
    return this.#request(conference, meetingInfo, outcome, (answered) =>
      manager.library.conferences.schedule(conference, answered, meetingInfo.profileId),
    );
  }

  /** The meeting leaves the list when the server says so. */
  @operation({ names: ['meetingInfo', 'requestId'], ...FRAME })
  deleteMeeting(meetingInfo: MeetingInfo, requestId?: string): boolean {
    const { manager } = this;
    const { callId, vanity, no_email } = meetingInfo;
    if (!callId && !vanity) this.#refuse("Can't delete meeting without callId or vanity !");
    const conference = manager.findConference(meetingInfo);
    if (!conference) return this.#refuse("Meeting to delete doesn't exist !! ==> do nothing!", meetingInfo);
    const answered = continued(this, (errors: ConferenceErrors) => {
      if (!errors.length) manager.announce('onMeetingMgr_deleteMeetingDone', [{ meeting: meetingInfo, requestId }]);
      else manager.reportRefusal(errors, 'MEETING_DELETE_FAILED', { callId, comment: 'Conference remove failed !!!' });
    });
    manager.library.conferences.remove(conference, answered, bool.parseBool(no_email));
    return true;
  }

  #heldConference({ callId }: MeetingInfo): CConference {
    if (!callId) this.#refuse("Can't modify meeting without callId !");
    const conference = this.manager.findConference({ callId });
    return conference ?? this.#refuse("Meeting to modify doesn't exist !! ==> do nothing!", { callId });
  }

  #refuse(comment: string, { callId }: MeetingInfo = {}): never {
    return this.manager.refuse(CBADParameterError.getNewInstance(), comment, { callId });
  }

  /** Fills the conference or its changes from the description, and sends them. */
  #request(
    filled: Described,
    info: MeetingInfo,
    { event, refusal, comment }: Outcome,
    send: (answered: (answer: ConferenceAnswer | 0) => void) => void,
  ): boolean {
    const { manager } = this;
    const { name, requestId } = runningOperation() ?? {};
    if (!manager.initConferenceWithMeetingInfo(filled, info, requestId)) {
      logger.error(this.logCategory, `${name} with requestId ${requestId} FAILED: Bad initialization of conference`);
      return false;
    }
    const answered = (answer: ConferenceAnswer | 0) => {
      if (answer instanceof CConference) manager.announce(event, [{ meeting: manager.meetingOf(answer), requestId }]);
      else manager.reportRefusal(answer, refusal, { comment, callId: info.callId });
    };
    send(continued(this, answered));
    return true;
  }
}
