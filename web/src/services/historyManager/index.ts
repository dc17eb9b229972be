import { clear, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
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

/** What waits for the user. A count of -1 is one that the server didn't give. */
interface Counters {
  nbMissedCalls: number;
  nbVoiceMessages: number;
  nbCallBackRequests: number;
  nbFax: number;
  eventWaiting: boolean;
  forResynchronization: boolean;
}

const EVENTS = {
  onHistoryMgr_newItem: event<[HistoryItemJson]>(),
  onHistoryMgr_updateItem: event<[HistoryItemJson]>(),
  onHistoryMgr_deleteItem: event<[HistoryItemJson]>(),
  /** The host has got the whole history. */
  onHistoryMgr_loadComplete: event(),
  onHistoryMgr_loadIMsHistoryComplete: event<[{ historyItemId: string; messages: HistoryMessage[] }]>(),
  // Older hosts know the first name of each of these pairs.
  onHistoryManager_SummaryComplete: event<[Counters]>(),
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
   * The items of which the server has told since the history was asked for: the answer may be older. Of a call that isn't
   * here yet it holds whether it has been seen.
   */
  readonly toldMeanwhile = new Map<string, string | undefined>();
  /** The application is ready once the host has got the history. */
  isComLogAutomaticallyLoaded = true;
  MAX_RESULTS_PER_PAGE: number;
  /** How many conversations are taken from the session server. */
  readonly MAX_RESULTS_PER_TYPE = 100;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'historyManager', EVENTS);
    this.MAX_RESULTS_PER_PAGE = library.communicationsLog.MAX_RESULTS_FOR_COMMUNICATIONS_LOG;
  }

  protected start(): void {
    const { jebEvents, communicationsLog } = this.library;
    this.hear(jebEvents, 'onEventSummaryUpdated', (...counts) => this.#tellCounters(...counts));
    this.hear(communicationsLog, 'onCommunicationsLogMgr_SummaryComplete', (summary) => this.#takeSummary(summary));
  }

  protected override forgetUser(): void {
    clear(this.historyLog);
    this.toldMeanwhile.clear();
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
    try {
      this.library.communicationsLog.getSummary();
    } catch (error) {
      const caught = CCATCHError.getNewInstance(messageOf(error));
      const handler = this.geterrorEventHandler();
      handler?.dispatchErrorCustomEvent(caught, undefined, this, 'onHistoryMgr_ErrorOccurred');
    }
  }

  // For the parts

  /** In place of the item that has its id. */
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

  #takeSummary({ calls, vm, callbackRequests, fax, eventWaiting, forResynchronization }: EventSummary): void {
    const [missed, voice, requests, faxes] = [calls, vm, callbackRequests, fax].map((count) => {
      const number = Number.parseInt(String(count), 10);
      return Number.isNaN(number) ? -1 : number;
    }) as [number, number, number, number];
    this.#tellCounters(missed, voice, requests, faxes, eventWaiting === 'true', forResynchronization === 'true');
  }

  #tellCounters(...counts: [number, number, number, number, boolean, boolean]): void {
    const [nbMissedCalls, nbVoiceMessages, nbCallBackRequests, nbFax, eventWaiting, forResynchronization] = counts;
    const calls = { nbMissedCalls, nbVoiceMessages, nbCallBackRequests, nbFax };
    const counters = { ...calls, eventWaiting, forResynchronization };
    this.announce('onHistoryManager_SummaryComplete', [counters]);
    this.announce('onHistoryMgr_SummaryComplete', [counters]);
  }
}
