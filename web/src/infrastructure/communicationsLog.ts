import { CEventDispatcher, event } from './events';
import type { CCoreLibrary } from './library';
import { logger } from './logging';
import { guard, operation } from './operation';
import type { Failed, ServiceError } from './outcome';
import type { HistoryRecord } from './records/comLog';
import type { EventSummary } from './records/eventSummary';

const EVENTS = {
  /** A load has ended. The event also comes when it has failed: whoever waits for the list must hear of it. */
  onCommunicationsLogComplete: event<[HistoryRecord[]]>(),
  onCommunicationsLogMgr_SummaryComplete: event<[EventSummary]>(),
};

/** Keeps the user's history as the web services gave it last, and relays what they count for him. */
export class CCommunicationsLog extends CEventDispatcher<typeof EVENTS> {
  /** How many records a load asks for. */
  readonly MAX_RESULTS_FOR_COMMUNICATIONS_LOG = 100;
  readonly #library: CCoreLibrary;
  /** The history as it was last loaded. While it is empty the server is asked. */
  #kept: HistoryRecord[] = [];
  #initialised = false;

  constructor(library: CCoreLibrary) {
    super(EVENTS);
    this.#library = library;
    library.user.onReplaced(this, this.#forget);
  }

  get logCategory(): string {
    return logger.Category.communicationsLog;
  }

  /** Follows the web services from now on. They must exist. */
  @operation()
  init(): void {
    if (this.#initialised) {
      logger.error(this.logCategory, 'init communicationsLog already done, ignore this call!!!');
      return;
    }
    this.#initialised = true;
    const { zukProtocol } = this.#library;
    zukProtocol.listenCommunicationsLog_Completed(
      this,
      guard(this, 'onHistory', (content) => {
        const records = Array.isArray(content) ? content : zukProtocol.getCommunicationsLog(content);
        if (!records?.length) logger.warn(this.logCategory, 'The history is empty');
        this.#complete(records);
      }),
      guard(this, 'onHistoryError', (error) => {
        logger.error(this.logCategory, `The history could not be loaded : ${JSON.stringify(error)}`);
        this.#complete([]);
      }),
    );
    const onSummary = (summary: EventSummary) => this.dispatch('onCommunicationsLogMgr_SummaryComplete', [summary]);
    zukProtocol.getEventSummary_Completed(this, onSummary);
    zukProtocol.listenLoginSuccess(this, this.#forget);
  }

  /** Announces the history that is kept, or loads it. The callback hears only of a failed load. */
  @operation()
  loadCommunicationsLog(maxResultsPerPage: number, page: number, callback?: Failed): void {
    if (this.#kept.length) {
      this.dispatch('onCommunicationsLogComplete', [this.#kept]);
      return;
    }
    this.#load('loadCommunicationsLog', maxResultsPerPage * page, callback);
  }

  @operation()
  loadCommunicationsLogSinceYesterdayAtMidNight(maxResultsPerPage: number, page: number, callback?: Failed): void {
    this.#load('loadCommunicationsLogSinceYesterdayAtMidNight', maxResultsPerPage * page, callback);
  }

  reloadCommunicationsLog(maxResultsPerPage: number, page: number, callback?: Failed): void {
    this.#forget();
    this.loadCommunicationsLog(maxResultsPerPage, page, callback);
  }

  /** Asks how many missed calls and messages wait for the user. The callback runs just before the answer is announced. */
  @operation()
  getSummary(answered?: () => void): void {
    this.#library.zukProtocol.updateCounters(answered);
  }

  #load(
    operation: 'loadCommunicationsLog' | 'loadCommunicationsLogSinceYesterdayAtMidNight',
    position: number,
    callback: Failed | undefined,
  ): void {
    this.#forget();
    const { zukProtocol } = this.#library;
    const count = this.MAX_RESULTS_FOR_COMMUNICATIONS_LOG;
    // The server counts in pages, not in records.
    const page = position > count ? Math.floor(position / count) : undefined;
    const onFailure = guard(this, operation, (error: ServiceError) => {
      this.#complete(zukProtocol.getCommunicationsLog());
      callback?.(error);
    });
    zukProtocol[operation](count, page, onFailure);
  }

  readonly #forget = () => {
    this.#kept = [];
  };

  #complete(records: HistoryRecord[] = []): void {
    this.#kept = records;
    this.dispatch('onCommunicationsLogComplete', [records]);
  }
}
