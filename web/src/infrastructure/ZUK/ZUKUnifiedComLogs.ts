import { readTime } from '../dates';
import { each, member } from '../formats/jsonReader';
import { nothing } from '../formats/reader';
import { operation } from '../operation';
import { type Done, type ServiceError, valueOrError } from '../outcome';
import { audioComLog, type ComHistoryRecord, type HistoryRecord, imHistoryEntry } from '../records/comLog';
import { Undertaking } from '../undertaking';
import type { Hub } from './hub';
import { address, RestClient } from './restClient';
import { SOAPProxy } from './SOAPProxy';
import { XAB } from './XAB';
import { COM_LOG_TOPICS } from './ZUKComLogs';

interface HistoryQuery {
  readonly afterDate?: string;
  readonly limit?: number;
}

interface HistoryDeletion {
  readonly deleteAll?: boolean;
  readonly recordIdArray?: readonly (string | number)[];
}

/** The records that can give entries. */
const readRecords = each('comHistoryRecords', (record) =>
  Array.isArray(member('medias')(record)) ? (record as ComHistoryRecord) : undefined,
);

/** What an answer proves: of all records that have begun since then the server keeps these. */
interface Coverage {
  readonly since: number;
  readonly ids: ReadonlySet<string>;
}

/** Nothing where the answer can't be read in full. An answer that is cut at its limit covers only the time of its records. */
function coverageOf(answer: unknown, { afterDate, limit }: HistoryQuery): Coverage | undefined {
  const named = member<ComHistoryRecord[]>('comHistoryRecords')(answer);
  if (!Array.isArray(named) || !named.every(member('recordId'))) return undefined;
  const isCut = limit && named.length >= limit;
  // The newest may be those that have ended last, whenever they have begun.
  const oldest = isCut ? Math.min(...named.map(({ endDate }) => readTime(endDate) || Number.POSITIVE_INFINITY)) : 0;
  return { since: Math.max(readTime(afterDate), oldest), ids: new Set(named.map(({ recordId }) => String(recordId))) };
}

/** How often, and how many milliseconds apart, a load looks whether the service's address has come. */
const ATTEMPTS = 16;
const ATTEMPT_DELAY = 500;

/** The user's calls and exchanges of messages, as newer servers keep them together. */
export class ZUKUnifiedComLogs extends RestClient {
  readonly E_CALLS_UP = 'ZUKComLogs.all_calls_updated';
  readonly E_MISSED_UP = 'ZUKComLogs.missed_calls_updated';
  readonly E_COMLOG_ERROR = 'ZUKComLogs.error';
  #attempts = 0;
  /** A load that another one overtakes tells nothing: its answer is older. */
  readonly #loading = new Undertaking();
  /** Whoever was given the list may keep it: deletions and acknowledgements change it in place. */
  #comLogs: HistoryRecord[] = [];
  /** What the last load proves; nothing once that has failed, or another one has begun. */
  #coverage: Coverage | undefined;

  addEvents(hub: Hub): void {
    for (const topic of COM_LOG_TOPICS) hub.add(topic);
  }

  forgetUser(): void {
    this.#comLogs.length = 0;
    this.#coverage = undefined;
    this.#attempts = 0;
  }

  getComLogArray(): HistoryRecord[] {
    return this.#comLogs;
  }

  /** Gives the list as it was last loaded, or loads it anew: it then comes over the hub, and only a failure calls back. */
  @operation()
  getHistory(
    params: HistoryQuery | undefined,
    forceRefresh: boolean,
    callback?: (error: ServiceError) => void,
  ): HistoryRecord[] | undefined {
    if (!forceRefresh) return this.getComLogArray();
    if (this.url) this.#load(params, callback);
    else this.#awaitAddress(() => this.getHistory(params, true, callback), callback);
    return undefined;
  }

  #awaitAddress(retry: () => void, giveUp?: (error: ServiceError) => void): void {
    XAB.log('ZUKUnifiedComLogs::getHistory() : the sessions request has not been answered yet');
    const { core } = this;
    core?.getRESTLocators();
    if (core && ++this.#attempts < ATTEMPTS) setTimeout(core.user.whileCurrent(retry), ATTEMPT_DELAY);
    else {
      const comment =
        'ZUKUnifiedComLogs::getHistory() : Error : We never had the URL of UCL using REST locator ! Impossible to continue ! ';
      XAB.log(comment);
      giveUp?.({ resultCode: SOAPProxy.UNSENT, comment });
    }
  }

  #load(params: HistoryQuery = {}, callback?: (error: ServiceError) => void): void {
    const { afterDate, limit } = params;
    const query = [afterDate && address`afterDate=${afterDate}`, limit && address`limit=${limit}`].filter(Boolean);
    this.#loading.begin();
    this.#coverage = undefined;
    const read = (answer: unknown) => ({ records: readRecords(answer), coverage: coverageOf(answer, params) });
    this.#get(query.length ? `?${query.join('&')}` : '', 'onGetHistoryErrorCb', read, (outcome) => {
      if (outcome.ok) {
        this.#attempts = 0;
        this.#coverage = outcome.value.coverage;
        this.#addMissedCalls(outcome.value.records);
      } else callback?.(valueOrError<never>(outcome));
    });
  }

  /** Missed calls that nobody has looked at belong to the list however old they are. */
  #addMissedCalls(records: ComHistoryRecord[]): void {
    const path = '?unacknowledged=true&unanswered=true&role=CALLEE';
    this.#get(path, 'onGetHistoryUnAcknoledgedErrorCb', readRecords, (outcome) => {
      if (!outcome.ok) {
        XAB.log(
          'Error during second request to load unacknoledged com logs items. Sending result of first request to load com log',
        );
      }
      const missed = outcome.ok ? outcome.value : [];
      const held = new Set(records.map(({ recordId }) => String(recordId)));
      this.#publish([...records, ...missed.filter(({ recordId }) => !held.has(String(recordId)))]);
    });
  }

  #publish(records: readonly ComHistoryRecord[]): void {
    this.#comLogs = [];
    for (const record of records) {
      for (const media of record.medias ?? []) {
        if (media === 'AUDIO') this.parseAudioItemFromUnifiedComLog(record);
        else if (media === 'IM') this.parseIMItemFromUnifiedComLog(record);
      }
    }
    this.core?.getHub().send(this.E_CALLS_UP, this.getComLogArray());
  }

  /** A record that can't be read is left out of the list. */
  @operation()
  parseAudioItemFromUnifiedComLog(record: ComHistoryRecord): void {
    this.getComLogArray().push(audioComLog(record, this.core?.getZUKUserInfos().loginName));
  }

  @operation()
  parseIMItemFromUnifiedComLog(record: ComHistoryRecord): void {
    this.getComLogArray().push(imHistoryEntry(record));
  }

  /** Whether the last load shows that a record is gone: it covers the record's time, and doesn't name it. */
  isGone(id: string, begin: number): boolean {
    return !!this.#coverage && begin > this.#coverage.since && !this.#coverage.ids.has(id);
  }

  /** The list stays as it is: the server tells of what it has deleted. */
  deleteHistory({ deleteAll, recordIdArray }: HistoryDeletion, callback?: (error?: ServiceError) => void): void {
    const ids = deleteAll === true ? '' : recordIdArray?.filter(Boolean).join(',');
    // To the server no ids mean all records.
    const refused = !ids && deleteAll !== true;
    if (refused || !this.url) {
      const reason = refused ? 'No record is named' : 'The address of the history is not known';
      callback?.({ resultCode: SOAPProxy.UNSENT, comment: `ZUKUnifiedComLogs::deleteHistory() : ${reason}` });
      return;
    }
    this.call('DELETE', address`?recordIdList=${ids ?? ''}`, nothing, (outcome) => callback?.(valueOrError(outcome)), {
      log: { request: [], failure: 'onDeleteHistoryError' },
    });
  }

  @operation()
  deleteItemInComLogArray(id: string): void {
    for (const entry of this.#entriesOf(id)) {
      XAB.log(`ZUKUnifiedComLogs::deleteItemInComLogArray() : ${entry.id}`);
      this.#comLogs.splice(this.#comLogs.indexOf(entry), 1);
    }
  }

  @operation()
  updateAcknowledgedItemInComLogArray(id: string, acknowledged: string): void {
    for (const entry of this.#entriesOf(id)) {
      XAB.log(`ZUKUnifiedComLogs::updateAcknowledgedItemInComLogArray() : ${entry.id} : ${acknowledged}`);
      entry.acknowledged = acknowledged;
    }
  }

  /** The call and the messages of one record. The history names messages by the record's id behind "im_". */
  #entriesOf(id: string): HistoryRecord[] {
    const recordId = String(id).replace(/^.*?im_/s, '');
    return this.#comLogs.filter((entry) => entry.id === recordId);
  }

  #get<T>(path: string, failure: string, read: (answer: unknown) => T, done: Done<T>): void {
    this.call('GET', path, read, this.#loading.whileCurrent(done), { log: { request: [], failure } });
  }
}
