import { yesterdayAtMidnight } from '../../infrastructure/dates';
import { logger } from '../../infrastructure/logging';
import { continued, messageOf, operation } from '../../infrastructure/operation';
import { isCutShort, type ServiceError } from '../../infrastructure/outcome';
import type { HistoryRecord } from '../../infrastructure/records/comLog';
import { unhurried } from '../../infrastructure/unhurried';
import type { ConnectSuccess } from '../connectionEvents';
import { CStartUpError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CHistoryManager } from '.';
import type { MessagesSource } from './item';

/** Milliseconds from the end of loading the meetings until the history is loaded. */
const DELAY = 1500;
/** Milliseconds after a connection in which the application waits for the history, and the history for the meetings. */
const PATIENCE = 30_000;
/** Milliseconds after which the history is asked for again whose answer got lost. */
const RETRY_DELAY = 5000;
const PAGE_SIZE = 20;

type Source = 'calls' | 'messages';

interface Load {
  /** The sources that haven't answered yet. */
  readonly awaited: Set<Source>;
  /** When the sources were asked. */
  readonly time: string;
  /** Whether only records since yesterday at midnight were asked for. */
  readonly isRecent: boolean;
  /** All calls have been deleted meanwhile: the answer may still have them, and is asked for again. */
  isOutdated?: boolean;
}

/** Loading the history at each connection, and showing the host all of it. */
export class Loading extends ManagerPart<CHistoryManager> {
  /** This connection's load. Nothing before it begins. */
  #current: Load | undefined;
  /** The host is to get the history as soon as it is there. */
  #isOwed = false;
  /** Until when all records have been loaded, and when the whole history was last asked for and came. */
  #held = { until: '', whole: '' };
  /** When older records may last have changed without a word of the server's: the whole history must be loaded after that. */
  #changed = '';
  /** The connection whose load has been ordered. */
  #connection: ConnectSuccess | undefined;
  #delay: ReturnType<typeof setTimeout> | undefined;
  #patience: ReturnType<typeof setTimeout> | undefined;

  override start(): void {
    const { manager } = this;
    const { root, library } = manager;
    const disconnected = () => {
      this.#stop();
      manager.reportReady(false);
    };
    manager.followConnection((connection) => this.#connect(connection), disconnected, { report: 'event' });
    manager.hear(root.startedManager('meetingManager'), 'onMeetingMgr_meetingsLoaded', (connection) =>
      this.#loadLater(connection),
    );
    manager.hear(library.communicationsLog, 'onCommunicationsLogComplete', (records) => this.#takeCalls(records));
    manager.hear(library.jebEvents, 'onAllCommunicationLogDeleted', () => {
      if (this.#current?.awaited.has('calls')) this.#current.isOutdated = true;
    });
  }

  override forgetUser(): void {
    this.#stop();
    this.#isOwed = false;
    this.#held = { until: '', whole: '' };
    this.#changed = '';
  }

  /** Shows the host the whole history, now or as soon as it is loaded. */
  @operation()
  sendHistory(): void {
    if (this.#current?.awaited.size === 0) this.sendAllHistoryItems();
    else this.#isOwed = true;
  }

  /** To be called when records change and the server's word of it may get lost: the next load is a whole one. */
  loadAllNext(): void {
    this.#changed = new Date().toISOString();
  }

  @operation()
  sendAllHistoryItems(): void {
    const { manager } = this;
    this.#isOwed = false;
    clearTimeout(this.#patience);
    try {
      unhurried(() => {
        for (const item of Object.values(manager.historyLog)) manager.sendNewHistoryItemEvent(item, true);
      });
      manager.announce('onHistoryMgr_loadComplete', []);
    } finally {
      manager.reportReady(true);
    }
  }

  #connect(connection: ConnectSuccess): void {
    const { manager } = this;
    const { systemManager, traits } = manager.root;
    systemManager.areMandatoriesManagersCreated('historyManager', ['communicationManager', 'meetingManager']);
    clearTimeout(this.#patience);
    const isAwaited = manager.isComLogAutomaticallyLoaded;
    if (!isAwaited) manager.reportReady(true);
    // The first history may never come, nor may the meetings.
    this.#patience = manager.later(PATIENCE, 'stopWaiting', () => {
      if (isAwaited) manager.reportReady(true);
      if (manager.root.startedManager('meetingManager')?.loadsMeetings) this.#loadLater(connection, 0);
    });
    manager.purgeLocalStorageHistoryIM();
    if (traits.wantsHistory) this.sendHistory();
    // Where there are no meetings, nobody tells that they are loaded.
    if (!manager.root.startedManager('meetingManager')) this.#loadLater(connection);
  }

  #stop(): void {
    this.#current = undefined;
    this.#connection = undefined;
    clearTimeout(this.#delay);
    clearTimeout(this.#patience);
  }

  /** Loads the history once for each connection, after so many milliseconds. */
  #loadLater(connection: ConnectSuccess, delay = DELAY): void {
    if (connection === this.#connection) return;
    this.#connection = connection;
    clearTimeout(this.#delay);
    this.#delay = this.manager.later(delay, 'loadHistory', () => this.#load(connection.ignoreReloadData));
  }

  #load(isRestHeld: boolean, isRetry = false): void {
    const { manager } = this;
    const { communicationsLog, conversations, zukProtocol } = manager.library;
    manager.MAX_RESULTS_PER_PAGE = PAGE_SIZE;
    manager.root.systemManager.announce('onSystemMgr_initApplication', [{ key: 'LOAD_COMMUNICATIONS_LOGS' }]);
    const held = this.#held;
    // The short load begins yesterday at midnight: after a longer break it would leave a gap.
    const isEnough = isRestHeld && held.until > yesterdayAtMidnight();
    const isRecent = isEnough && held.whole > this.#changed;
    const load: Load = { awaited: new Set(['calls', 'messages']), time: new Date().toISOString(), isRecent };
    this.#current = load;
    manager.toldMeanwhile.clear();
    const operation = isRecent ? 'loadCommunicationsLogSinceYesterdayAtMidNight' : 'reloadCommunicationsLog';
    const failed = (error: ServiceError) => {
      this.#held = held;
      if (!isEnough) this.#reportFailure(error);
      if (isCutShort(error) && !isRetry)
        manager.later(RETRY_DELAY, 'loadHistoryAgain', () => this.#loadAgain(load, isRestHeld));
    };
    communicationsLog[operation](manager.MAX_RESULTS_PER_PAGE, 0, continued(this, failed));
    if (zukProtocol.isVersionIsSuperiorOrEqualsToVersion8()) return;
    const take = (entries: readonly MessagesSource[]) => {
      unhurried(() => this.#takeConversations(entries));
      this.#end(load, 'messages');
    };
    conversations.loadHistory(continued(this, take));
  }

  /** The connection may live on though the answer got lost: the host then gets the history once more. */
  #loadAgain(lost: Load, isRestHeld: boolean): void {
    if (this.#current !== lost) return;
    this.#isOwed ||= !!this.manager.root.traits.wantsHistory;
    this.#load(isRestHeld, true);
  }

  /** A load has ended. Where it has failed, these may be the records of the one before. */
  #takeCalls(records: readonly HistoryRecord[]): void {
    const load = this.#current;
    if (load && this.#removeDeleted() && load.isRecent) {
      // Whoever has deleted recent calls may have deleted older ones, too.
      this.loadAllNext();
      this.#load(true);
      return;
    }
    if (load?.isOutdated) {
      this.#load(false);
      return;
    }
    try {
      unhurried(() => this.#keepAll(records));
    } catch (error) {
      const reason = JSON.stringify(messageOf(error));
      const comment = `Can't get onCommunicationsLogComplete : Error in HistoryManager :${reason}`;
      this.manager.report(CStartUpError.getNewInstance(), { comment });
    }
    if (!load) return;
    // An older server's failure looks like an empty history.
    if (records.length) this.#held = { until: load.time, whole: load.isRecent ? this.#held.whole : load.time };
    // Newer servers keep the messages with the calls.
    if (this.manager.library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8()) load.awaited.delete('messages');
    this.#end(load, 'calls');
  }

  /** Takes out what was deleted while nobody could tell the phone. False where nothing was. */
  #removeDeleted(): boolean {
    const { historyLog, toldMeanwhile, library } = this.manager;
    const deleted = Object.values(historyLog).filter(({ id, type, allData, beginDateInMs }) => {
      // No load names the messages that have waited for the user.
      const isInQuestion = type !== 'imOffline' && !toldMeanwhile.has(id);
      return isInQuestion && library.zukProtocol.isGoneFromHistory(String(allData.id), Number(beginDateInMs));
    });
    for (const { id } of deleted) this.manager.remove(id);
    return deleted.length > 0;
  }

  #keepAll(records: readonly HistoryRecord[]): void {
    this.manager.learnHolders(records);
    for (const record of [...records].reverse()) {
      const item = this.manager.itemOf(record);
      if (!item) continue;
      const { toldMeanwhile } = this.manager;
      const acknowledged = toldMeanwhile.get(item.id);
      if (acknowledged) item.acknowledge(acknowledged);
      if (acknowledged || !toldMeanwhile.has(item.id)) this.manager.keep(item);
    }
  }

  /** Takes exchanges of messages. Conversations without messages are calls, which the web services tell. */
  #takeConversations(entries: readonly MessagesSource[]): void {
    const { manager } = this;
    const communications = manager.root.startedManager('communicationManager');
    if (!communications) logger.warn(this.logCategory, 'Conversations that go on are not completed');
    let left = manager.MAX_RESULTS_PER_TYPE;
    for (const entry of entries) {
      if (!left) break;
      const item = manager.itemOf(entry);
      if (item?.type !== 'im' || !item.participants.length) continue;
      manager.keep(item);
      communications?.completeIMSessionIfStillActive(item);
      left--;
    }
  }

  #end(load: Load, source: Source): void {
    load.awaited.delete(source);
    if (load === this.#current && !load.awaited.size && this.#isOwed) this.sendAllHistoryItems();
  }

  #reportFailure(error: ServiceError): void {
    const { resultCode, comment } = error;
    const report = Object.assign(CStartUpError.getNewInstance(), { resultCode, comment });
    const details = { comment: "Can't get onCommunicationsLogComplete from REST server." };
    // A load that was cut short is made again, now or at the next connection.
    if (isCutShort(error)) this.manager.note(report, details);
    else this.manager.report(report, details);
  }
}
