/*
 * On each connection that the manager passes on, reports the manager ready and, if it loads
 * meetings, asks the library for the user's conferences. The answer then ends the load, whether it
 * is a list, a refusal or nothing. The beginning and the end are logged with the time since the
 * login began, so a slow start can be traced in the log.
 */
import { logger } from '../../infrastructure/logging';
import { CConferenceList, type ConferenceErrors } from '../../infrastructure/model/conference';
import { continued, guard } from '../../infrastructure/operation';
import type { ConnectSuccess } from '../connectionEvents';
import { ManagerPart } from '../managerParts';
import type { CMeetingManager } from '.';

/** Loading the meetings at each connection. */
export class Loading extends ManagerPart<CMeetingManager> {
  override start(): void {
    this.manager.followConnection((connection) => this.#connect(connection));
  }

  #connect(connection: ConnectSuccess): void {
    const { manager } = this;
    manager.reportReady(true);
    if (manager.loadsMeetings) this.#loadQADConferences(connection);
  }

  readonly #loadQADConferences = guard(
    this,
    'loadQADConferences',
    (connection: ConnectSuccess): void => {
      const { root, library } = this.manager;
      const { ignoreReloadData } = connection;
      this.#logTime(`loading ${ignoreReloadData ? 'only the current' : 'all'} conferences begins`);
      root.systemManager.announce('onSystemMgr_initApplication', [{ key: 'LOADING_CONFERENCES_IN_PROGRESS' }]);
      const answered = (answer: CConferenceList | ConferenceErrors | undefined) =>
        this.#endLoadingConferences(connection, answer);
      // When a break ends this load, the next connection begins a new one.
      const isSignedIn = root.connectManager.isQadConnected();
      // For a signed-in user the callback is tied to the server by `whileCurrent`, so a load that
      // a break cuts short doesn't announce its end. `ignoreReloadData` picks which of the two
      // vanities flags is sent; the other is left out.
      library.conferences.get(continued(this, isSignedIn ? library.server.whileCurrent(answered) : answered), {
        [ignoreReloadData ? 'current_vanities' : 'all_vanities']: 1,
        num_occurrences: 10,
        show_video_links: 1,
      });
    },
    { names: ['connection'], called: true, report: 'event' },
  );

  /**
   * No answer counts as a user without conferences, not as an error. After a refusal
   * `onMeetingMgr_meetingsLoaded` still follows, so whoever waits for the end of the load hears of
   * it.
   */
  #endLoadingConferences(connection: ConnectSuccess, answer: CConferenceList | ConferenceErrors | undefined): void {
    const { manager } = this;
    if (!answer) logger.info(this.logCategory, 'The user has no conference');
    else if (answer instanceof CConferenceList) {
      const vanities = Object.keys(answer.conference);
      logger.info(this.logCategory, `${vanities.length} conferences are held : ${vanities}`);
    } else manager.reportRefusal(answer, 'MEETING_LOADING_FAILED', { comment: 'Loading conferences failed !!!' });
    this.#logTime('loading conferences ends');
    manager.announce('onMeetingMgr_meetingsLoaded', [connection]);
  }

  #logTime(step: string): void {
    const elapsed = Date.now() - this.manager.root.connectManager.getstartLoginProcessDate().getTime();
    logger.info(this.logCategory, `${elapsed} ms after the login has begun, ${step}`);
  }
}
