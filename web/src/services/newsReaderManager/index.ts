import { keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { ClientData, ClientMessage } from '../../infrastructure/model/clientMessage';
import { continued, operation } from '../../infrastructure/operation';
import { maskData } from '../../infrastructure/secrets';
import { CManager } from '../manager';
import type { ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import { byDate, fetchNews, type NewsItem } from './feeds';

export type { NewsItem };

const EVENTS = {
  /** Answers `loadRecentNews`. */
  onNewsReaderMgr_newsReceived: event<[{ news: NewsItem[] }]>(),
  /** Another user has sent news with `sendNewsToParticipant`. */
  onNewsReaderMgr_newFeedNewsReceived: event<[{ sender: ParticipantJson | string; message: ClientData }]>(),
};

const SOURCES = [
  'Le Monde',
  '20 Minutes',
  'The Telegraph',
  'The Next Web',
  'Le Nouvel Obs',
  'Le Parisien',
  'Le Figaro',
  'Yahoo World (Fr)',
  'Yahoo France (Fr)',
  'Yahoo UK (En)',
  'Yahoo CA (En)',
  'The Australian',
  'ShanghaiDaily',
] as const;

/** The addresses of the sources' RSS feeds. */
export type NewsFeeds = Partial<Record<(typeof SOURCES)[number], string>>;

const NOTHING_CHOSEN: NewsItem = {
  title: 'Please choose your sources in config tab',
  link: 'Thanks !',
  img: '',
  description: '',
  date: '',
  from: '',
};

/** Marks the messages between clients that carry news. */
const HEADER = 'newsReaderMgr';

/** Brings the latest news of the sources that the user has chosen, and news that users send each other. */
export class CNewsReaderManager extends CManager<typeof EVENTS> {
  /** From each source's name to the address of its feed. */
  readonly newsSiteSources = keyedRecord<string>();
  /** The names of the sources that were chosen last. */
  sourcesNewsArray: readonly string[] = [];
  lastNewsArray: { news: NewsItem[] } = { news: [] };

  constructor(root: CQOR, library: CCoreLibrary, { newsFeeds = {} }: { newsFeeds?: NewsFeeds }) {
    super(root, library, 'newsReaderMgr', EVENTS);
    for (const source of SOURCES) this.newsSiteSources[source] = newsFeeds[source] ?? '';
    logger.info(this.logCategory, 'Starting of NewsReaderManager ..');
    library.clientMessage.follow(HEADER, (message) => this.#receive(message));
  }

  protected start(): void {
    this.followConnection(() => this.reportReady(true));
  }

  protected override forgetUser(): void {
    this.sourcesNewsArray = [];
    this.lastNewsArray = { news: [] };
  }

  /** Loads the news of these sources, and announces them once every source has answered or taken too long. */
  @operation('newsSources')
  loadRecentNews(newsSources: readonly string[]): void {
    logger.info(this.logCategory, 'CNewsReaderManager_API::loadRecentNews()');
    this.sourcesNewsArray = newsSources;
    const result: { news: NewsItem[] } = { news: [] };
    this.lastNewsArray = result;
    const announce = (text: string) =>
      this.announce('onNewsReaderMgr_newsReceived', [result], () => text + JSON.stringify(result));
    if (!newsSources.length) {
      result.news.push(NOTHING_CHOSEN);
      announce('No sources selected for newsReader');
      return;
    }
    let awaited = newsSources.length;
    const take = continued(this, (items: NewsItem[]) => {
      result.news.push(...items);
      awaited--;
      if (awaited) return;
      result.news.sort(byDate);
      announce('Last news have been successfully loaded ! Send result to client : ');
    });
    const { user } = this.library;
    for (const source of newsSources) fetchNews(source, this.newsSiteSources[source], user.whileCurrent(take));
  }

  /** Sends news to users, named by their user ids. */
  @operation('jsonObj', 'requestId')
  sendNewsToParticipant(jsonObj: { data: object; recips: readonly string[] }, requestId?: string): void {
    const described = () => JSON.stringify(maskData(jsonObj, true));
    logger.info(this.logCategory, () => `CNewsReaderManager_API::sendNewsToParticipant() with data = ${described()}`);
    const data = Object.assign(jsonObj.data, { header: HEADER });
    this.library.clientMessage.send({ data, recips: jsonObj.recips }, requestId);
  }

  #receive({ sender: userid, data: message }: ClientMessage): void {
    const { participantManager } = this.root;
    const sender = participantManager.serializeParticipant(participantManager.getParticipant({ userid })) ?? userid;
    const news = { sender, message };
    const event = 'onNewsReaderMgr_newFeedNewsReceived';
    this.announce(event, [news], () => `CNewsReaderManager_EVENT::${event}: ${JSON.stringify(maskData(news, true))}`);
  }
}
