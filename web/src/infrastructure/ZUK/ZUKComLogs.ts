import { yesterdayAtMidnight } from '../dates';
import { nothing } from '../formats/reader';
import { list, text } from '../formats/xmlReader';
import { el, given } from '../formats/xmlWriter';
import { guard } from '../operation';
import { errorFirst, type Finished } from '../outcome';
import { type ComLogRecord, type HistoryRecord, readComLog } from '../records/comLog';
import type { Hub } from './hub';
import { type Page, PageCache } from './pageCache';
import { SOAPProxy, type SoapDocument } from './SOAPProxy';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

declare module './hub' {
  interface Topics {
    /** The page that has been stored, or the whole list where the server keeps a unified history. */
    'ZUKComLogs.all_calls_updated': number | HistoryRecord[];
    'ZUKComLogs.missed_calls_updated': number;
    'ZUKComLogs.error': Notice;
  }
}

/** On these, both clients of the user's history announce what they have read. */
export const COM_LOG_TOPICS = [
  'ZUKComLogs.all_calls_updated',
  'ZUKComLogs.missed_calls_updated',
  'ZUKComLogs.error',
] as const;

/** One of the lists, with what its fetches ask for. */
interface CallList {
  readonly pages: PageCache<ComLogRecord>;
  readonly topic: 'ZUKComLogs.all_calls_updated' | 'ZUKComLogs.missed_calls_updated';
  readonly filter: Readonly<Record<string, string>>;
}

const FETCH = 'getCallRecordsByFilter';
const CACHE = { insistent: true, keepsRecords: true };
const readComLogs = list('record', readComLog);

/** The user's calls, as servers without a unified history keep them. */
export class ZUKComLogs extends SoapClient {
  readonly E_CALLS_UP = 'ZUKComLogs.all_calls_updated';
  readonly E_MISSED_UP = 'ZUKComLogs.missed_calls_updated';
  readonly E_COMLOG_ERROR = 'ZUKComLogs.error';
  readonly #all: CallList = { pages: new PageCache(CACHE), topic: this.E_CALLS_UP, filter: {} };
  readonly #missed: CallList = {
    pages: new PageCache(CACHE),
    topic: this.E_MISSED_UP,
    filter: { direction: 'IN', unanswered: 'true' },
  };

  constructor() {
    super({
      name: 'ZukCommunicationLog',
      namespace: '/ruv/ns/2009/10/01/zuk/communicationLogServiceSchema',
      loginName: true,
    });
  }

  addEvents(hub: Hub): void {
    for (const topic of COM_LOG_TOPICS) hub.add(topic);
  }

  forgetUser(): void {
    for (const { pages } of [this.#all, this.#missed]) pages.forget();
  }

  setPagesSize(size: number): void {
    for (const { pages } of [this.#all, this.#missed]) pages.size = size;
  }

  getPagesSize(): number {
    return this.#all.pages.size;
  }

  getCallsHistory(page: number, forceRefresh?: boolean): Page<ComLogRecord> {
    XAB.log(`getCallsHistory : ${page} : ${forceRefresh}`);
    return this.#getHistory(this.#all, page, forceRefresh);
  }

  getMissedHistory(page: number, forceRefresh?: boolean): Page<ComLogRecord> {
    XAB.log(`getMissedHistory : ${page} : ${forceRefresh}`);
    return this.#getHistory(this.#missed, page, forceRefresh);
  }

  /** The calls since then take the place of all calls that are held. */
  getCallsHistorySinceYesterdayAtMidNight(page: number, forceRefresh?: boolean): Page<ComLogRecord> {
    XAB.log(`getCallsHistorySinceYesterdayAtMidNight : ${page} : ${forceRefresh}`);
    return this.#getHistory(this.#all, page, forceRefresh, { afterDate: yesterdayAtMidnight() });
  }

  clearCallsHistory(page: number): void {
    this.#all.pages.outdate(page);
  }

  clearMissedHistory(page: number): void {
    this.#missed.pages.outdate(page);
  }

  clearAllCache(): void {
    for (const { pages } of [this.#all, this.#missed]) pages.clear();
  }

  acknowledge(recordIdArray: readonly string[], callBack?: Finished): void {
    XAB.log(`ZUKComLogs::acknowledge() : ${recordIdArray}`);
    const content = recordIdArray.map((id) => el('recordId', id));
    this.call('acknowledgeCallRecords', content, nothing, errorFirst(callBack));
  }

  deleteCallLog(id: string): void {
    XAB.log(`will delete...${id}`);
    this.send('deleteCallRecords', [given('recordId', id)], () => this.#onDeleteCb(id));
  }

  findAndDelete(unanswered?: string, direction?: string): void {
    const content = [given('direction', direction), given('unanswered', unanswered)];
    this.send('findAndDeleteCallRecords', content, () => this.#onDeleteCb());
  }

  #getHistory(list: CallList, page: number, force?: boolean, since?: { afterDate: string }): Page<ComLogRecord> {
    XAB.log(`genericGetHistory : ${list.topic}`);
    const { found, needed } = list.pages.lookUp(page, force);
    XAB.log(needed ? `we are NOT up to date upgrade for db ${list.topic}` : 'we are up to date, no refresh');
    if (needed) this.#fetch(list, page, since);
    return found;
  }

  #fetch({ pages, topic, filter }: CallList, page: number, since?: { afterDate: string }): void {
    const index = String(page * pages.size);
    XAB.log(`_synchronizeHistory : ${index} : ${pages.size}`);
    const store = pages.expect(page);
    const hub = this.core?.getHub();
    const answered = guard(
      this,
      'genericGetHistoryCb',
      (document: SoapDocument | undefined, status: string) => {
        XAB.log(`genericGetHistoryCb page : ${page} , evt : ${topic}`);
        if (status === SOAPProxy.OK) {
          store(readComLogs(document));
          XAB.log(`updated evt : ${topic}`);
          hub?.send(topic, page);
          return;
        }
        const error = { code: status, comment: text('comment')(document) };
        XAB.log(`ZukCommunicationLog / ${FETCH}: Response error: ${JSON.stringify(error)}`);
        hub?.send(this.E_COMLOG_ERROR, error);
      },
      { text: '!!! CATCH Error : ZukCommunicationLog::genericGetHistoryCb : ' },
    );
    this.send(FETCH, { ...filter, index, nbItems: pages.size, ...since }, answered);
  }

  /** Whatever the server answered, the pages that held the record are fetched again. */
  #onDeleteCb(id?: string): void {
    XAB.log('on delete CB fire');
    for (const list of [this.#missed, this.#all]) {
      const place = list.pages.find(id);
      if (!place) continue;
      XAB.log(`has deleted at index ${place.position}`);
      this.#fetch(list, place.page);
    }
  }
}
