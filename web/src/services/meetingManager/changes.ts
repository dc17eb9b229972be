/*
 * Turns the conference events of the library into meeting events for the host. Changes and new
 * states pass two gates: the conference must be scheduled, and meetings must not be hidden while
 * the session server is away. A changed conference that fails the first gate may be removed
 * instead. Deletions reported by the library skip both gates. No state is kept here, so what is
 * held back is not queued for later.
 */
import { logger } from '../../infrastructure/logging';
import type { CConference, ConferenceErrors, ConferenceState } from '../../infrastructure/model/conference';
import { maskData } from '../../infrastructure/secrets';
import { unhurried } from '../../infrastructure/unhurried';
import { ManagerPart } from '../managerParts';
import type { CMeetingManager } from '.';
import { isScheduled } from './meeting';

/** Telling the host what becomes of the user's conferences. */
export class ConferenceChanges extends ManagerPart<CMeetingManager> {
  constructor(manager: CMeetingManager) {
    super(manager);
    const { conferences } = manager.library;
    const logged = (event: string) =>
      ({ report: 'log', text: `!!! CATCH ERROR in CMeetingManager subscribe to ${event} : ` }) as const;
    const hear: typeof manager.hear = (bus, event, step) => manager.hear(bus, event, step, logged(event));
    hear(conferences, 'onConfActiveChanged', (state, conference) => this.#changeState(state, conference));
    hear(conferences, 'onConfChanged', (conference) => this.#change(conference));
    // One event can carry several conferences, and the host gets a separate deletion for each,
    // even while updates are hidden.
    hear(conferences, 'onConfDeleted', (deleted) => {
      for (const conference of deleted) this.#tellDeleted(conference);
    });
  }

  #changeState(state: ConferenceState, conference: CConference): void {
    if (!isScheduled(conference) || this.#isHidden()) return;
    const { id: callId, vanity } = conference;
    // What was somebody else's leaves the user's list when it is over.
    if (state === 'expired' && !this.manager.isOwn(conference)) this.#tellDeleted(conference);
    else this.manager.announce('onMeetingMgr_meetingStatusChanged', [{ state, callId, vanity }]);
  }

  #change(conference: CConference): void {
    const { manager } = this;
    if (!isScheduled(conference)) {
      this.#removeBroken(conference);
      return;
    }
    // Comes before the hidden check, so that document events are subscribed to even when the host
    // isn't told of the meeting. Repeated changes add no second subscription, as lists already
    // followed are skipped.
    manager.followDocuments(conference);
    if (!this.#isHidden()) {
      // Who the invitees are is looked up once all else has been asked.
      const meeting = unhurried(() => manager.meetingOf(conference));
      const line = () => `The meeting ${conference.id} is new or has changed : ${conference.subject}`;
      manager.announce('onMeetingMgr_meetingUpdated', [{ meeting }], line);
    }
    // Of a meeting's documents the server tells only the owner by itself.
    if (!manager.isOwn(conference)) manager.refreshDocuments(conference);
  }

  #tellDeleted(conference: CConference): void {
    const { manager } = this;
    manager.announce('onMeetingMgr_meetingDeleted', [{ meeting: manager.meetingOf(conference) }]);
  }

  /** Ends a meeting of the user's whose times the server has told, but are none. Other conferences do without. */
  #removeBroken(conference: CConference): void {
    const { manager } = this;
    const { type, time, vanity } = conference;
    // The time zone shows that the times have arrived. Without this test a conference still
    // waiting for them would be removed as broken.
    if (type !== 'scheduled' || !time.timezone || !manager.isOwn(conference)) return;
    const text = 'Bad conference with null start/end time deleted : ';
    logger.warn(this.logCategory, () => text + JSON.stringify(maskData(conference, true)));
    // The answer may list errors of several conferences, so only the one with this vanity counts.
    // A failed removal is logged and not tried again here.
    const onAnswer = (errors: ConferenceErrors) => {
      const failed = errors.find((error) => error.vanity === vanity);
      if (failed) logger.warn(this.logCategory, `The conference ${vanity} stays : ${failed.code}`);
    };
    manager.library.conferences.remove(conference, onAnswer, true);
  }

  #isHidden(): boolean {
    const { traits, connectManager } = this.manager.root;
    // Both conditions are needed: without the trait, or in any state other than 'disconnected',
    // the host keeps hearing of meetings.
    const isHidden = !!traits.hidesMeetingsOffline && connectManager.qadConnectionState === 'disconnected';
    if (isHidden) logger.debug(this.logCategory, 'The session server is away : the host hears nothing of meetings');
    return isHidden;
  }
}
