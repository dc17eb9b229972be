import { encodeValue } from '../../network';
import type { SerializeRecord } from '../../storage/serialize';

const IMAGE = /\.(?:jpe?g|png|bmp|gif)/i;
const IMAGE_NAME = /\.(?:jpe?g|png|bmp|gif)$/i;
/** The ids of documents that are shown as images once they are converted. The server writes these ids in small letters. */
const SHOWN_AS_IMAGES = /\.(?:pptx?|pdf|jpe?g|png|bmp|gif)$/;

/** A file, a poll or a whiteboard of a conversation or a conference, with its addresses on the server. */
export class CDocument {
  id = '';
  name: string | undefined;
  /** "document" (can be presented), "attachment", "poll" or "whiteboard". */
  type: string | undefined;
  /** The name of the server that holds the files. */
  server: string | undefined;
  /** The number of page images. */
  pages = 0;
  curPage = -1;
  /** The file name of the current page's image. */
  curPageName: string | undefined;
  /** "ready" once the pages exist. */
  status: string | undefined;
  /** The number 0 until the server has told a code, which is a text. */
  errorCode: string | number = 0;
  /** The file name of the original, where the server has kept it. */
  original: string | undefined;
  hasWhiteboard: string | boolean = false;
  /** The address of the page images: "*" stands for a page's file name. */
  urlPattern: string | undefined;
  /** What was drawn, by page. */
  readonly annotation: string[] = [];
  updatedBy: string | undefined;
  /** The id of the set of documents that this one belongs to. */
  readonly #docsId: string;

  constructor(docsId: string | undefined) {
    if (!docsId) throw new Error('CDocument: Bad parameters to constructor');
    this.#docsId = docsId;
  }

  get _sSerialize(): SerializeRecord {
    return { autoSave: (data) => ({ data: { ...data, urlPattern: this.createUrlPattern() } }) };
  }

  getBaseUrl(): string {
    return `/slides/${this.#docsId}/${this.id}/`;
  }

  /** The address of the original file; undefined when the server hasn't kept that. */
  getDownloadUrl(): string | undefined {
    if (!this.original) return undefined;
    const folder = this.type === 'attachment' ? this.#docsId : `${this.#docsId}/${this.id}`;
    const path = encodeValue(`${folder}/${this.original}`);
    return `/cgi-bin/buddies_download?path=${path}&name=${encodeValue(this.name ?? '')}`;
  }

  /** The address of the page images. A width and a format ask the server for such images, and aren't kept in `urlPattern`. */
  createUrlPattern(width?: number | string, imageFormat?: string): string {
    this.urlPattern ??= this.getBaseUrl() + this.#pageFiles();
    const query = [width && `w=${width}`, imageFormat && `fmt=${imageFormat}`].filter(Boolean).join('&');
    return query ? `${this.urlPattern}?${query}` : this.urlPattern;
  }

  /** The file name of a page's image; without `page`, of the one shown. Without an image it is "", or undefined for `imgOnly`. */
  getUrl(imgOnly?: boolean, page?: number): string | undefined {
    if (page) {
      if (page <= this.pages) return `${page}.png`;
    } else if (this.curPageName && IMAGE_NAME.test(this.curPageName)) return this.curPageName;
    return imgOnly ? undefined : '';
  }

  getDisplayType(): 'whiteboard' | 'img' | 'html' | 'none' {
    if (this.type === 'whiteboard') return 'whiteboard';
    if (this.type !== 'document') return 'none';
    const isImage = this.status === 'ready' ? this.pages > 0 : SHOWN_AS_IMAGES.test(this.id);
    return isImage ? 'img' : 'html';
  }

  #pageFiles(): string {
    if (this.type === 'whiteboard') return '*.ant';
    return this.type === 'document' ? `*${IMAGE.exec(this.id)?.[0] ?? '.png'}` : this.id;
  }
}
