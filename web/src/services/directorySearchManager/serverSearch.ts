import { freshTime } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { DirectoryEntry } from '../../infrastructure/records/directoryEntry';
import type { Topics } from '../../infrastructure/ZUK/hub';
import { ZUKFep } from '../../infrastructure/ZUK/ZUKFep';
import { CTimeOutError, CZUKError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CDirectorySearchManager } from '.';
import { neededCriteria, neededText, type SearchParameters } from './criteria';
import { type SearchBean, SearchQueue } from './searchQueue';

const MIN_CHARACTERS_FOR_START_A_RESEARCH_ON_SERVER = 2;
const MAX_RESULTS_FOR_A_RESEARCH_ON_SERVER = 50;

type Completed = Topics['ZUKFep.result_complete'];
type Updated = Topics['ZUKFep.result_updated'];

const SERVICE = 'ZukFep';
const NOT_CONNECTED = 'ZUKError not connected';

const DISCONNECTED = { label: 'SEARCH_ZUK_DISCONNECTED', comment: 'ZUK is disconnected' } as const;
const NOT_READY = { label: 'GLOBAL_ZUK_ERROR', comment: 'ZUK is not ready to start a search' } as const;

/**
 * Searching the company directory. The server has one search for this client: each search stops the one before, and is
 * launched once that is done.
 */
export class ServerSearch extends ManagerPart<CDirectorySearchManager> {
  readonly #queue = new SearchQueue({
    start: ({ nameSearch, searchId }) => {
      logger.info(this.logCategory, `The search for ${nameSearch} begins : ${searchId}`);
      this.stopServerCurrentSearch('NewSearch', searchId);
    },
    giveUp: ({ searchId }) => {
      // When another search follows, its start stops this one at the server.
      if (!this.isThereARunningSearchOnServer()) this.stopServerCurrentSearch('TimeOut', searchId);
      const error = CTimeOutError.getNewInstance();
      error.setCalledApi('searchOnServer');
      this.manager.report(error, { comment: 'Timeout on called API searchOnServer', requestId: searchId });
    },
  });
  #stopOnServerIsPending = false;
  /** The search that the server has been asked for last. */
  #launched: SearchBean | undefined;

  override start(): void {
    const { manager } = this;
    const { zukProtocol } = manager.library;
    const completed = manager.handler('listenFEPResult_Completed', (result: Completed) => this.#complete(result));
    const updated = manager.handler('listenFEPResult_Updated', (result: Updated) => this.#update(result));
    zukProtocol.listenFEPResult_Completed(manager, completed);
    zukProtocol.listenFEPResult_Updated(manager, updated);
  }

  override forgetUser(): void {
    this.#queue.clear();
    this.#launched = undefined;
    this.#stopOnServerIsPending = false;
  }

  /** Searches with a lower level come first. On the levels 0 and 2 a new search replaces the one before. */
  @operation({ names: ['params', 'requestId', 'queueLevel'], report: 'record', called: true })
  searchOnServer(params: SearchParameters, givenId?: string, queueLevel?: number): void {
    const requestId = givenId || `QOR_MDW_searchOnLocal_${freshTime()}`;
    const criteria = neededCriteria(this.manager, params, requestId);
    const text = neededText(this.manager, criteria, requestId);
    if (text.length < MIN_CHARACTERS_FOR_START_A_RESEARCH_ON_SERVER) {
      this.stopServerCurrentSearch('NotEnoughCharacters', requestId);
      this.#tell([], requestId);
      return;
    }
    this.#queue.addSearch({
      nameSearch: text,
      criteriaSearch: criteria.name ? 'ByName' : 'ByEmail',
      searchId: requestId,
      searchPriorityLevel: queueLevel || 0,
    });
  }

  /** Stops the server's search. Once the server has confirmed it, the queue's current search is launched. */
  @operation({ names: ['cause', 'requestId'], report: 'record', called: true })
  stopServerCurrentSearch(cause: string, requestId?: string): void {
    this.#stopOnServerIsPending = true;
    const stopId = ['StopCurrentSearchOnServer', cause, ...(requestId ? [requestId] : [])].join('_');
    this.manager.library.zukProtocol.startServerSearchByName('', true, stopId);
  }

  /** Also true while the current search waits for its start. */
  isThereARunningSearchOnServer(): boolean {
    return !!this.#queue.getCurrentSearch();
  }

  getNameofCurrentSearchOnServer(): string | undefined {
    return this.#queue.getCurrentSearch()?.nameSearch;
  }

  /** With the connection a search begins that was asked for without one. */
  resumeServerSearch(): void {
    const search = this.#queue.getCurrentSearch();
    if (search && this.#stopOnServerIsPending) this.stopServerCurrentSearch('NewSearch', search.searchId);
  }

  /** The connection has broken: the current search fails. */
  endServerSearch(): void {
    const search = this.#queue.getCurrentSearch();
    if (!search) return;
    const { searchId: requestId } = search;
    if (this.manager.canDispatchEvents) {
      const error = CZUKError.getNewInstance('ZUKError', NOT_CONNECTED, SERVICE, '_stopSearch');
      this.manager.report(error, { ...DISCONNECTED, requestId });
    } else logger.warn(this.logCategory, `${DISCONNECTED.comment} : ${requestId}`);
    this.#queue.currentSearchEndedStartNextSearch();
  }

  #complete([status, entries, requestId]: Completed): void {
    if (status === ZUKFep.FINISHED && this.#stopOnServerIsPending) {
      // These results belong to the search that is being stopped. An empty answer confirms that it has.
      if (!entries.length) this.#launchCurrent();
      return;
    }
    if (!this.#isCurrent(requestId)) return;
    if (status === ZUKFep.ERRORINSEARCHNOTCONNECTED) {
      const error = CZUKError.getNewInstance('UNSENT', NOT_CONNECTED, SERVICE, '_stopSearch');
      this.manager.report(error, { ...DISCONNECTED, requestId });
    } else if (status === ZUKFep.ERRORINSEARCHSERVERNOTREADYFORSEARCH) {
      const error = CZUKError.getNewInstance('UNSENT', 'ZUKError not ready for search', SERVICE, '_startSearch');
      this.manager.report(error, { ...NOT_READY, requestId });
    } else this.#tell(entries, requestId);
    this.#queue.currentSearchEndedStartNextSearch();
  }

  /** Hears of each further page of results. It brings all that has been found so far. */
  #update([entries, requestId]: Updated): void {
    if (this.#stopOnServerIsPending || !this.#isCurrent(requestId)) return;
    this.#queue.keepCurrent();
    if (entries.length <= MAX_RESULTS_FOR_A_RESEARCH_ON_SERVER) return;
    this.stopServerCurrentSearch('TooManyResults', requestId);
    this.#tell(entries, requestId);
    this.#queue.currentSearchEndedStartNextSearch();
  }

  #launchCurrent(): void {
    this.#stopOnServerIsPending = false;
    const search = this.#queue.getCurrentSearch();
    this.#launched = search;
    if (!search) return;
    const { criteriaSearch, nameSearch, searchId } = search;
    const { zukProtocol } = this.manager.library;
    if (criteriaSearch === 'ByEmail') zukProtocol.startServerSearchByMail(nameSearch, false, searchId);
    else zukProtocol.startServerSearchByName(nameSearch, false, searchId);
  }

  #tell(entries: readonly DirectoryEntry[], requestId: string | undefined): void {
    const { canDispatchEvents, root } = this.manager;
    if (!canDispatchEvents) return;
    const shown = entries.slice(0, MAX_RESULTS_FOR_A_RESEARCH_ON_SERVER);
    const participants = shown.flatMap((entry) => root.participantManager.serializeFepUserInParticipant(entry) ?? []);
    if (entries.length > shown.length) {
      this.manager.announce('onDirectorySearchMgr_SearchOnServerTooManyResults', [{ requestId, participants }]);
    } else this.manager.announce('onDirectorySearchMgr_SearchOnServerResult', [{ participants, requestId }]);
  }

  /** Results of replaced searches can still come. The request id alone doesn't tell: hosts may use one for all searches. */
  #isCurrent(requestId: string | undefined): boolean {
    const search = this.#queue.getCurrentSearch();
    return !!search && search === this.#launched && search.searchId === requestId;
  }
}
