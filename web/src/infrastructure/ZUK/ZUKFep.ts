import { nothing } from '../formats/reader';
import { find, list, optional, record, text, textOf, type XmlReader, type XmlScope } from '../formats/xmlReader';
import { el, type SOAPObject } from '../formats/xmlWriter';
import { operation } from '../operation';
import { isUnanswered } from '../outcome';
import { attributeMeaning, type DirectoryEntry, readDirectoryEntry } from '../records/directoryEntry';
import type { Hub } from './hub';
import { SOAPProxy } from './SOAPProxy';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

declare module './hub' {
  interface Topics {
    /** All entries found so far, and who asked for them. */
    'ZUKFep.result_updated': [entries: DirectoryEntry[], requestId: string | undefined];
    'ZUKFep.result_complete': [status: number, entries: DirectoryEntry[], requestId: string | undefined];
  }
}

/** A search that the server holds open. */
interface Search {
  readonly text: string;
  readonly requestId: string | undefined;
  /** Its place among the open searches, which gives its id. */
  readonly slot: number;
  /** Begins the search anew. None for a search that has been begun anew already. */
  readonly beginAnew: (() => void) | undefined;
}

const SEARCH_TAG = 'ZoboOffice';
/** Milliseconds after which a search is tried again that was asked for in the middle of another one's results. */
const DEFERRAL = 100;

const readDirectories = optional(
  'getDirectoriesResponse',
  list('directories', record({ id: text('id'), type: text('type') })),
);
const readAttributes = optional('getAttributesResponse', list('attributes', textOf));

/** Searches the company's directories. One search is current; its results come page by page over the hub. */
export class ZUKFep extends SoapClient {
  /** How a search ended. */
  static readonly FINISHED = 0;
  static readonly ERRORINSEARCHNOTCONNECTED = 1;
  static readonly ERRORINSEARCHSERVERNOTREADYFORSEARCH = 2;

  readonly E_UPDATED = 'ZUKFep.result_updated';
  readonly E_COMPLETE = 'ZUKFep.result_complete';

  /** What every search covers and asks for; unknown until the server has told. */
  #directories: SOAPObject[] | undefined;
  #attributes: SOAPObject[] | undefined;
  /** The questions for directories and attributes that have no answer yet. */
  #questions = new Set<string>();
  #directoryTypes = new Map<string, string>();
  #meanings = new Map<string, string>();

  #currentText = '';
  /** The server's search for the current text. When it is begun anew, the new one replaces it. */
  #current: Search | undefined;
  #results: DirectoryEntry[] = [];
  /** True while a search starts or a page of results is handled. */
  #updating = false;
  /** The searches that are open at the server, by slot. */
  readonly #open: (Search | undefined)[] = [];

  constructor() {
    super({
      name: 'ZukFep',
      namespace: '/ruv/ns/2009/10/01/zuk/fepServiceSchema',
      // Asked again, the server would tell the next page, or stop the search that has the id by then.
      once: ['getNextResults', 'stopSearch'],
    });
  }

  addEvents(hub: Hub): void {
    hub.add(this.E_UPDATED);
    hub.add(this.E_COMPLETE);
  }

  /** Directories and attributes stay: they are asked for again at each login. */
  forgetUser(): void {
    this.#currentText = '';
    this.#current = undefined;
    this.#results = [];
    this.#open.length = 0;
  }

  /** Learns what can be searched. The current search begins anew once that is known. */
  initStatics(): void {
    this.#directories = undefined;
    this.#attributes = undefined;
    this.#meanings.clear();
    const questions = new Set<string>();
    this.#questions = questions;
    const ask = <T>(action: string, read: XmlReader<T | undefined>, keep: (answer: T) => void) => {
      questions.add(action);
      this.call(action, undefined, read, (outcome) => {
        questions.delete(action);
        if (questions !== this.#questions || !outcome.ok || !outcome.value) return;
        keep(outcome.value);
        if (this.#directories && this.#attributes) this.setCurrentSearch(this.#currentText, true, 'FEP_Ready');
      });
    };
    ask('getDirectories', readDirectories, (directories) => {
      this.#directories = directories.map(({ id }) => el('directories', id));
      this.#directoryTypes = new Map(directories.map(({ id, type }) => [id, type]));
    });
    ask('getAttributes', readAttributes, (attributes) => {
      this.#attributes = attributes.map((name) => el('attributes', name));
      for (const name of attributes) if (/attribute/i.test(name)) this.getAttributesProperties(name);
    });
  }

  /** Asks what an attribute means that the company has added. */
  getAttributesProperties(attribute: string): void {
    const read = (document: XmlScope) => {
      const [properties] = find('properties', document);
      return properties && attributeMeaning(text('type')(properties), text('label')(properties));
    };
    this.call('getAttributeProperties', { attribute }, read, (outcome) => {
      if (outcome.ok && outcome.value !== undefined) this.#meanings.set(attribute, outcome.value);
    });
  }

  /** Searches by full name. The empty text ends the search. */
  setCurrentSearch(text: string, forceLaunch?: boolean, requestId?: string): void {
    this.setCurrentSearchWithParam(text, forceLaunch, undefined, requestId);
  }

  setCurrentSearchByMail(text: string, forceLaunch?: boolean, requestId?: string): void {
    this.setCurrentSearchWithParam(text, forceLaunch, 'MAIL', requestId);
  }

  /** Searches for entries whose attribute `criteria` is that text. Without force the current text isn't searched again. */
  @operation()
  setCurrentSearchWithParam(text: string, forceLaunch?: boolean, criteria?: string, requestId?: string): void {
    if (this.#updating) {
      const retry = () => this.setCurrentSearchWithParam(text, forceLaunch, criteria, requestId);
      if (this.core) setTimeout(this.core.user.whileCurrent(retry), DEFERRAL);
      return;
    }
    if (text === this.#currentText && !forceLaunch) return;
    this.#update(() => {
      this.#currentText = text;
      this.#current = undefined;
      this.#results = [];
      if (!text) {
        this.core?.getHub().send(this.E_UPDATED, [[], requestId]);
        this.#complete(ZUKFep.FINISHED, requestId);
      } else if (this.#directories && this.#attributes) {
        this.#start(text, criteria, [...this.#attributes, ...this.#directories], requestId);
      } else {
        if (!this.#questions.size) this.initStatics();
        this.#complete(ZUKFep.ERRORINSEARCHSERVERNOTREADYFORSEARCH, requestId);
      }
    });
  }

  #start(
    text: string,
    criteria: string | undefined,
    scope: SOAPObject[],
    requestId: string | undefined,
    isAnew = false,
  ): void {
    const free = this.#open.indexOf(undefined);
    const beginAnew = isAnew ? undefined : () => this.#start(text, criteria, scope, requestId, true);
    const search = { text, requestId, slot: free < 0 ? this.#open.length : free, beginAnew };
    this.#open[search.slot] = search;
    this.#current = search;
    const [action, subject] = criteria
      ? ['search', el('filters', [el('filters', { attribute: criteria, operator: 'EQUAL', value: text })])]
      : ['searchByFullName', el('fullName', text)];
    this.call(action, [subject, el('searchId', idOf(search)), ...scope], nothing, (outcome, status) => {
      if (outcome.ok) this.#askPage(search);
      else if (status === SOAPProxy.FAILURE || status === 'ERROR_NOT_READY') {
        this.#stop(search);
        this.#free(search);
        // A newer search may have the same request id.
        if (search === this.#current) this.#complete(ZUKFep.ERRORINSEARCHNOTCONNECTED, requestId);
      }
    });
  }

  #askPage(search: Search): void {
    if (search !== this.#current) {
      XAB.log(`ZUKFep::getNextResults : ${search.text} is no longer searched`);
      return;
    }
    const read = record({
      status: text('status'),
      entries: list('results', (result) => readDirectoryEntry(result, this.#directoryTypes, this.#meanings)),
    });
    this.call('getNextResults', { searchId: idOf(search) }, read, (outcome) => {
      if (!outcome.ok) {
        if (isUnanswered(outcome.error)) this.#losePage(search);
        return;
      }
      const { status, entries } = outcome.value;
      if (search === this.#current) this.#update(() => this.#takePage(search, status, entries));
      else if (status === 'FINISH') this.#free(search);
      else this.#stop(search);
    });
  }

  /** The answer with a page got lost. The server would go on with the next page, so that the search begins anew. */
  #losePage(search: Search): void {
    this.#stop(search);
    if (search !== this.#current || !search.beginAnew) return;
    this.#results = [];
    this.#update(search.beginAnew);
  }

  #takePage(search: Search, status: string, entries: DirectoryEntry[]): void {
    const { requestId } = search;
    const isLast = status === 'FINISH';
    if (status === 'OK' || isLast) {
      this.#results = this.#results.concat(entries);
      this.core?.getHub().send(this.E_UPDATED, [this.#results, requestId]);
    }
    if (status === 'TIMEOUT') this.#stop(search);
    else if (!isLast) this.#askPage(search);
    else {
      this.#free(search);
      this.#complete(ZUKFep.FINISHED, requestId, this.#results);
    }
  }

  #stop(search: Search): void {
    this.call('stopSearch', { searchId: idOf(search) }, nothing, (outcome) => {
      if (outcome.ok) this.#free(search);
    });
  }

  /** The slot may have another search by now. */
  #free(search: Search): void {
    if (this.#open[search.slot] === search) this.#open[search.slot] = undefined;
  }

  #complete(status: number, requestId: string | undefined, entries: DirectoryEntry[] = []): void {
    this.core?.getHub().send(this.E_COMPLETE, [status, entries, requestId]);
  }

  #update(step: () => void): void {
    this.#updating = true;
    try {
      step();
    } finally {
      this.#updating = false;
    }
  }
}

function idOf(search: Search): string {
  return SEARCH_TAG + search.slot;
}
