import { clear, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import { freshTime } from '../../infrastructure/ids';
import type { JebEvents } from '../../infrastructure/jebEvents';
import type { CCoreLibrary } from '../../infrastructure/library';
import { messageOf, operation } from '../../infrastructure/operation';
import type { EventSummary } from '../../infrastructure/records/eventSummary';
import { CCATCHError, type ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import { HistoryChanges } from './changes';
import type { CHistoryItem, HistoryItemJson } from './item';
import { HistoryItems } from './items';
import { Loading } from './loading';
import { HistoryMessages } from './messages';
import { HistoryRequests } from './requests';
import { Sending } from './sending';

export type { CHistoryItem, MessagesSource } from './item';

/** A message of a past conversation. */
export interface HistoryMessage {
  senderParticipant?: ParticipantJson;
  message: string;
  msSinceFirstOf1970?: number;
}

/** How much waits for the user. A count is -1 where the server has given none. */
interface Counters {
  nbMissedCalls: number;
  nbVoiceMessages: number;
  nbCallBackRequests: number;
  nbFax: number;
  eventWaiting: boolean;
  forResynchronization: boolean;
}

/** The counters as the server tells them by itself. */
type ToldCounters = JebEvents['onEventSummaryUpdated'];

const EVENTS = {
  /**
   * An item to show, in place of the one that has its id: a call or an exchange of messages that has ended or changed. On a
   * phone each item comes after each connection, too, and everywhere as the answer to `sendHistory`.
   */
  onHistoryMgr_newItem: event<[HistoryItemJson]>(),
  /** A call has been marked as seen, on any device. */
  onHistoryMgr_updateItem: event<[HistoryItemJson]>(),
  /** An item has gone, whoever has deleted it. Where its people have changed, it comes back at once as a new item. */
  onHistoryMgr_deleteItem: event<[HistoryItemJson]>(),
  /** All items of the history have been told, after a connection or for `sendHistory`. */
  onHistoryMgr_loadComplete: event(),
  /** Answers `loadInstantMessagesFromHistory`. It doesn't come for an item that has no messages. */
  onHistoryMgr_loadIMsHistoryComplete: event<[{ historyItemId: string; messages: HistoryMessage[] }]>(),
  // Both events of each of these pairs tell the same. Older hosts know the first one; any other needs the second one only.
  onHistoryManager_SummaryComplete: event<[Counters]>(),
  /** What waits for the user: when it changes, and as the answer to `getSummary`. */
  onHistoryMgr_SummaryComplete: event<[Counters]>(),
  onHistoryManager_ErrorOccurred: event<[ErrorPayload]>(),
  onHistoryMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

const parts = (manager: CHistoryManager) =>
  [
    new HistoryItems(manager),
    new Sending(manager),
    new HistoryMessages(manager),
    new HistoryChanges(manager),
    new HistoryRequests(manager),
    new Loading(manager),
  ] as const;

/** The user's history: his calls, meetings and exchanges of messages, and what of it he hasn't looked at yet. */
export class CHistoryManager extends withParts(CManager<typeof EVENTS>, parts) {
  /** By item id. Calls come first, the oldest ids before the newer ones. */
  readonly historyLog = keyedRecord<CHistoryItem>();
  /**
   * The ids of the items of which the server has told since the history was asked for: the answer may be older. The value
   * tells whether a call has been seen that isn't in the history yet.
   */
  readonly toldMeanwhile = new Map<string, string | undefined>();
  /** Whether the application is ready only once the host has got the history. */
  isComLogAutomaticallyLoaded = true;
  MAX_RESULTS_PER_PAGE: number;
  /** The most conversations that are taken from the session server. */
  readonly MAX_RESULTS_PER_TYPE = 100;

  /** The counts that the server has told by itself, and when. They stand in the order of the counters. */
  #pushed: { readonly count: number; readonly since: number }[] = [];
  /** When the question was asked that has been answered last. */
  #asked = 0;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'historyManager', EVENTS);
    this.MAX_RESULTS_PER_PAGE = library.communicationsLog.MAX_RESULTS_FOR_COMMUNICATIONS_LOG;
  }

  protected start(): void {
    const { jebEvents, communicationsLog } = this.library;
    this.hear(jebEvents, 'onEventSummaryUpdated', (...counts) => this.#takePushed(...counts));
    this.hear(communicationsLog, 'onCommunicationsLogMgr_SummaryComplete', (summary) => this.#takeSummary(summary));
  }

  protected override forgetUser(): void {
    clear(this.historyLog);
    this.toldMeanwhile.clear();
    this.#pushed = [];
  }

  getHistoryLog(id: string): CHistoryItem | null {
    return this.historyLog[id] ?? null;
  }

  setNumberOfItemsPerPage(numItemsPerPage: number): void {
    this.MAX_RESULTS_PER_PAGE = numItemsPerPage;
  }

  /** Asks what waits for the user. Older hosts don't hear of a failure. */
  @operation()
  getSummary(): void {
    const asked = freshTime();
    try {
      this.library.communicationsLog.getSummary(() => {
        this.#asked = asked;
      });
    } catch (error) {
      const caught = CCATCHError.getNewInstance(messageOf(error));
      const handler = this.geterrorEventHandler();
      handler?.dispatchErrorCustomEvent(caught, undefined, this, 'onHistoryMgr_ErrorOccurred');
    }
  }

  // For the parts

  /** Keeps an item, in place of the one that has its id. */
  keep(item: CHistoryItem): void {
    this.historyLog[item.id] = item;
  }

  /** Takes an item out, where there is one, and tells the host. */
  remove(id: string): void {
    this.toldMeanwhile.set(id, undefined);
    const item = this.historyLog[id];
    if (!item) return;
    this.sendDeleteHistoryItem(item);
    delete this.historyLog[id];
  }

  // What waits for the user

  #takePushed(...told: ToldCounters): void {
    const since = freshTime();
    const [missed, voice, requests, faxes] = told;
    for (const [at, count] of [missed, voice, requests, faxes].entries()) {
      if (count >= 0) this.#pushed[at] = { count, since };
    }
    this.#tellCounters(...told);
  }

  #takeSummary({ calls, vm, callbackRequests, fax, eventWaiting, forResynchronization }: EventSummary): void {
    const [missed, voice, requests, faxes] = [calls, vm, callbackRequests, fax].map((text, at) => {
      const pushed = this.#pushed[at];
      // The answer may be older.
      if (pushed && pushed.since > this.#asked) return pushed.count;
      const number = Number.parseInt(String(text), 10);
      return Number.isNaN(number) ? -1 : number;
    }) as [number, number, number, number];
    this.#tellCounters(missed, voice, requests, faxes, eventWaiting === 'true', forResynchronization === 'true');
  }

  #tellCounters(...counts: ToldCounters): void {
    const [nbMissedCalls, nbVoiceMessages, nbCallBackRequests, nbFax, eventWaiting, forResynchronization] = counts;
    const calls = { nbMissedCalls, nbVoiceMessages, nbCallBackRequests, nbFax };
    const counters = { ...calls, eventWaiting, forResynchronization };
    this.announce('onHistoryManager_SummaryComplete', [counters]);
    this.announce('onHistoryMgr_SummaryComplete', [counters]);
  }
}
