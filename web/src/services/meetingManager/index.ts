import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { CConference, ConferenceState } from '../../infrastructure/model/conference';
import type { CDocumentList } from '../../infrastructure/model/documents';
import { runningOperation } from '../../infrastructure/runningOperations';
import { maskData } from '../../infrastructure/secrets';
import type { ConnectSuccess } from '../connectionEvents';
import { CQADError, type ErrorPayload } from '../errorsHandler';
import type { ErrorLabel } from '../labels';
import { CManager, type ErrorDetails } from '../manager';
import { withParts } from '../managerParts';
import type { CQOR } from '../qor';
import { ConferenceChanges } from './changes';
import { Descriptions, type MeetingIdentity, type MeetingInfo } from './descriptions';
import { type DocumentNews, MeetingDocuments } from './documents';
import { Loading } from './loading';
import { type AnonymousMeeting, LookUps } from './lookUps';
import { CMeeting, type MeetingJson } from './meeting';
import { Scheduling } from './scheduling';
import { TimeQueries } from './times';

export type { MeetingInfo, MeetingJson };

const EVENTS = {
  /** Answers `createMeeting`. `onMeetingMgr_meetingUpdated` comes as well, and is enough to show the meeting. */
  onMeetingMgr_createMeetingDone: event<[{ meeting: MeetingJson; requestId?: string }]>(),
  /** Answers `modifyMeeting` and `modifyMeetingWithAll`. `onMeetingMgr_meetingUpdated` comes here, too. */
  onMeetingMgr_modifyMeetingDone: event<[{ meeting: MeetingJson; requestId?: string }]>(),
  /** Answers `deleteMeeting`, with the description that it was given. `onMeetingMgr_meetingDeleted` tells what to remove. */
  onMeetingMgr_deleteMeetingDone: event<[{ meeting: MeetingInfo; requestId?: string }]>(),
  /** The meetings have been loaded for a new connection, and told one by one, or can't be. */
  onMeetingMgr_meetingsLoaded: event<[ConnectSuccess]>(),
  /** Answers `getUploadParams`. Without parameters there is no such meeting or communication. */
  onMeetingMgr_uploadParams:
    event<[{ requestId?: string; uploadParams?: ReturnType<CDocumentList['getUploadParams']> }]>(),
  /**
   * Answers `nextRecurringMeeting` and `previousRecurringMeeting`: seconds since 1970 UTC, or null where there is no such
   * occurrence. The blank belongs to the name.
   */
  onMeetingMgr_recurringMeetingTime:
    event<[{ 'nextRecurringTime '?: number | null; previousRecurringTime?: number | null; requestId?: string }]>(),
  /** A meeting to show: it is new, has changed, or has been loaded for a new connection. */
  onMeetingMgr_meetingUpdated: event<[{ meeting: MeetingJson }]>(),
  /** A meeting to take away: it is cancelled, he is no longer invited, or it was a colleague's and is over. */
  onMeetingMgr_meetingDeleted: event<[{ meeting: MeetingJson }]>(),
  /** A meeting has begun or ended. The event also tells how each meeting stands that is new or has been loaded. */
  onMeetingMgr_meetingStatusChanged: event<[{ state: ConferenceState; callId?: string; vanity?: string }]>(),
  /** Answers `getAnonymousConfInfo`. */
  onMeetingMgr_meetingInformationsLoaded: event<[AnonymousMeeting]>(),
  /** A document is new or has changed. With a meeting or an error in its place the event answers `addDocument`. */
  onMeetingMgr_documentUpdated: event<[DocumentNews]>(),
  /** A document has gone. With an error in its place the event answers `deleteDocument`. */
  onMeetingMgr_documentDeleted: event<[DocumentNews]>(),
  onMeetingMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

/** Why the conferencing server refuses something, by its code. */
const REFUSALS: Readonly<Record<number, ErrorLabel>> = {
  1500: 'MEETING_INVALID_SIGNIN_COOKIES',
  2005: 'MEETING_WEB_PASSWORD_REQUIRED',
  2006: 'MEETING_AUDIO_PASSWORD_REQUIRED',
  2007: 'MEETING_AUDIO_PASSWORD_INVALID',
  2008: 'MEETING_MAX_NUMBER_USER_CONF_REACHED',
  2020: 'MEETING_NO_ACCESS_CODES_AVAILABLE',
  2024: 'MEETING_MAX_NUMBER_CONF_REACHED',
  2025: 'MEETING_WEB_PASSWORD_INVALID',
  4004: 'MEETING_SCHEDULE_FAILED',
};

const parts = (manager: CMeetingManager) =>
  [
    new ConferenceChanges(manager),
    new Loading(manager),
    new Descriptions(manager),
    new Scheduling(manager),
    new LookUps(manager),
    new MeetingDocuments(manager),
    new TimeQueries(manager),
  ] as const;

/** The user's meetings: the conferences of the data model, as the host makes, changes and joins them. It keeps none itself. */
export class CMeetingManager extends withParts(CManager<typeof EVENTS>, parts) {
  isMeetingsAutomaticallyLoaded = true;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'meetingManager', EVENTS);
  }

  protected start(): void {}

  /** Whether the meetings are loaded at each connection. */
  get loadsMeetings(): boolean {
    return this.isMeetingsAutomaticallyLoaded && !this.root.traits.withoutMeetings;
  }

  /** Retired: each connection loads them. */
  loadConferences(): void {
    const text = 'MeetingMgr_EVENT::loadConferences() is called while it should NOT be used anymore !!!!!!!!! ';
    logger.info(this.logCategory, text);
  }

  override logCall(): void {
    const { name = '', names = [], args = [], requestId } = runningOperation() ?? {};
    const [given, givenId] = args as [unknown, string | undefined];
    logger.info(this.logCategory, () => {
      const parameter = `${names[0]}=${JSON.stringify(maskData(given, true))}`;
      return `MeetingMgr_API : ${name} with ${parameter} and requestId=${givenId}`;
    });
    if (!givenId && requestId) logger.info(this.logCategory, `${name} set requestId to ${requestId}`);
  }

  // For the parts

  meetingOf(conference: CConference): MeetingJson {
    return new CMeeting(conference, this.root, this.library).serializeMeeting();
  }

  /** The conference of a call id, or of an access code where no call id is given. */
  findConference({ callId, vanity = '' }: MeetingIdentity): CConference | undefined {
    const { conferences } = this.library;
    return callId ? conferences.conferenceById[callId] : conferences.conference[vanity];
  }

  isOwn({ owner }: CConference): boolean {
    return this.library.server.settings.isOwnUser(owner);
  }

  /** Reports what the conferencing server has answered in place of success. Codes without a label get the `usual` one. */
  reportRefusal(answer: unknown, usual: ErrorLabel, details: ErrorDetails): void {
    const [first] = Array.isArray(answer) ? answer : [];
    const label = first && (REFUSALS[first.code] ?? usual);
    this.report(CQADError.getNewInstance(undefined, answer), { label, ...details });
  }
}
