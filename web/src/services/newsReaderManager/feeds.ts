import { readTime } from '../../infrastructure/dates';
import { asWritten, find } from '../../infrastructure/formats/xmlReader';
import { platform, type XmlElement } from '../../platform';

export interface NewsItem {
  title: string;
  link: string;
  description: string;
  /** The date as the source writes it. */
  date: string;
  /** The address of its picture. */
  img: string;
  /** The source's name. */
  from: string;
}

/** What the address of a picture contains. */
const PICTURES = ['jpeg', 'jpg', 'png'];
const MEDIA = ['media:content', 'content'];

const TIMEOUT = 30_000;

/** Fetches a source's latest news: an empty list when the source can't be reached or read. */
export function fetchNews(from: string, url: string | undefined, done: (items: NewsItem[]) => void): void {
  if (!url) {
    done([]);
    return;
  }
  platform().http.send({ method: 'GET', url, timeout: TIMEOUT }, ({ status, text }) => {
    done(status === 200 ? readFeed(text, from) : []);
  });
}

/** Reads the items of a feed, leaving out those without a picture. */
function readFeed(text: string, from: string): NewsItem[] {
  return asWritten.find('item', platform().parseXml(text).document).flatMap((item) => {
    const img = pictureOf(item);
    if (img === undefined) return [];
    const own = (name: string) => asWritten.own(name)(item);
    const description = platform().textOfHtml(own('description')).replace('  ', ' ');
    return [{ title: own('title'), link: own('link'), description, date: own('pubDate'), img, from }];
  });
}

/** The address of an item's picture. If there is an enclosure that is no picture, the item counts as having none. */
function pictureOf(item: XmlElement): string | undefined {
  const enclosure = urlOf(find('enclosure', item)[0]);
  if (enclosure !== undefined) return PICTURES.some((kind) => enclosure.includes(kind)) ? enclosure : undefined;
  return urlOf(find('content', item).find(({ tagName }) => MEDIA.includes(tagName)));
}

function urlOf(element: XmlElement | undefined): string | undefined {
  return element?.getAttribute('url') ?? undefined;
}

/** Sorts the latest news first, and those without a date last. */
export function byDate(one: NewsItem, other: NewsItem): number {
  return readTime(other.date) - readTime(one.date);
}
