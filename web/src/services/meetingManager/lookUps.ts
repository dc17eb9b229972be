import { serialize } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import type { CConference } from '../../infrastructure/model/conference';
import { continued, type Failure, operation } from '../../infrastructure/operation';
import { CBADParameterError, CQADDisconnectedError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CMeetingManager } from '.';
import type { MeetingIdentity } from './descriptions';
import { isScheduled } from './meeting';

/** What the server tells of a meeting to whoever knows its access code. */
export type AnonymousMeeting = Pick<CConference, 'id' | 'owner' | 'subject' | 'type' | 'vanity' | 'video_mode'> & {
  /** The data of a `CConferenceTime`, and of a `CDocumentList`. */
  time: unknown;
  documents: unknown;
};

/** Seconds for which a meeting without times shows in the user's list. */
const SHOWN = 600;

/** Milliseconds for a connection that has broken to come back and tell whether the user is in. */
const LETTING_IN = 20_000;

/** Finding a meeting by its access code, and joining one. */
export class LookUps extends ManagerPart<CMeetingManager> {
  /** Tells what the meeting is before the user joins it. */
  @operation({ names: ['meetingInfo', 'requestId'], called: true, makesRequestId: true, logged: true })
  getAnonymousConfInfo({ vanity }: MeetingIdentity, _requestId?: string): void {
    const { manager } = this;
    if (!vanity) this.#refuse('getAnonymousConfInfo() called without vanity !');
    const answered = (conference: CConference | undefined) => {
      if (!conference) this.#refuse('No conference found for given vanity !');
      const { id, owner, subject, type, time, video_mode, documents } = conference;
      const meeting = { id, owner, subject, type, vanity: conference.vanity, time: serialize(time), video_mode };
      manager.announce('onMeetingMgr_meetingInformationsLoaded', [{ ...meeting, documents: serialize(documents) }]);
    };
    manager.library.conferences.getConf(vanity, continued(this, answered), { anonymous: true });
  }

  /** Adds the meeting to those of the user. `onMeetingMgr_meetingUpdated` tells of it. */
  @operation({ names: ['meetingInfo', 'requestId'], called: true, logged: true })
  loadMeetingUsingAccessCode({ vanity }: MeetingIdentity, _requestId?: string): void {
    const { manager } = this;
    if (!vanity) this.#refuse('loadMeetingUsingAccessCode() called without vanity !');
    const answered = (conference: CConference | undefined) => {
      if (!conference) {
        return manager.refuse('NO_MEETING_FOR_GIVEN_VANITY', 'No meeting found for given vanity !');
      }
      // The meeting is announced after this step.
      if (isScheduled(conference)) return;
      const now = Math.floor(Date.now() / 1000);
      conference.time.setTime(now, now + SHOWN, 'utc');
    };
    manager.library.conferences.getConf(vanity, continued(this, answered), undefined, true);
  }

  /** Opens the window of a meeting. False when the user has no such meeting. */
  @operation({ names: ['identInfo', 'requestId'], called: true, makesRequestId: true, answer: false, logged: true })
  joinMeeting(identInfo: MeetingIdentity, _requestId?: string): boolean {
    const { manager } = this;
    const conference = manager.findConference(identInfo);
    if (!conference) return this.#refuse("Meeting doesn't exist !! ==> don't join meeting!", identInfo);
    logger.info(this.logCategory, 'Call join conference ');
    conference.join(undefined, undefined, this.#tellLoss(conference));
    return true;
  }

  /** Gives what is to run when the command gets lost that lets the user in: the host hears it, unless he is in. */
  #tellLoss({ id: callId }: CConference): () => void {
    const { manager } = this;
    const { server, conversations } = manager.library;
    let isTold = false;
    const tell = continued(this, () => {
      const messages = conversations.getCall(callId)?.getMyLeg('im');
      if (isTold || (messages && !messages.isLeaving)) return;
      isTold = true;
      manager.report(CQADDisconnectedError.getNewInstance(-1, 'QAD_DISCONNECTED'), { callId });
    });
    const tellNow = server.whileCurrent(tell);
    return () => {
      tellNow();
      // A break ends the commands that are under way. The server may have heard this one: the next connection shows it.
      manager.later(LETTING_IN, 'joinMeeting', tell);
    };
  }

  /** As its call id the error names the access code that was looked for. */
  override operationFailed(failure: Failure): void {
    const { name, args } = failure.call;
    const asked = args[0] as MeetingIdentity | undefined;
    const callId = name === 'getAnonymousConfInfo' ? asked?.vanity : undefined;
    this.manager.operationFailed(failure, { callId });
  }

  #refuse(comment: string, { callId }: MeetingIdentity = {}): never {
    return this.manager.refuse(CBADParameterError.getNewInstance(), comment, { callId });
  }
}
