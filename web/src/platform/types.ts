/** What the middleware asks of the place where it runs. Each interface has one form for the web view and one for Node.js. */
export interface Platform {
  readonly http: HttpClient;
  readonly page: Page;
  /** The native part of the app; none when the page runs outside one. */
  readonly host: HostBridge | undefined;
  parseXml(text: string): ParsedXml;
  /** What a piece of HTML says without its markup. Nothing that it refers to is loaded or run. */
  textOfHtml(html: string): string;
  /** Opens the engine's SQL database. Gives nothing where the engine has none, and throws when it can't be opened. */
  openDatabase(name: string, version: string, description: string, size: number): SqlDatabase | undefined;
  keyValueStore(kind: string | undefined): KeyValueStore;
  /** Encrypts what is stored and mustn't be read by anybody else. */
  readonly sealing: Sealing;
  /** Signs a text by HMAC-SHA1, in Base64. A page that came over plain http can't. */
  sign(text: string, key: string, done: (signature: string | undefined) => void): void;
  /** A local address under which the host can show downloaded data. */
  objectUrl(data: Blob): string;
  /** Loads a picture and gives it as the Base64 text of a PNG. */
  pictureAsPng(url: string, done: (base64: string) => void): void;
}

export interface HttpRequest {
  method: string;
  url: string;
  headers?: Record<string, string>;
  /** A form is sent as multipart, with its own content type. */
  body?: string | FormData;
  /** Cookies are kept from answers and sent, to other origins too. */
  cookies?: boolean;
  /** Not even the page's own cookies are sent. A web view has connections of their own for such requests. */
  apart?: boolean;
  /** The browser's cache may answer. */
  cache?: boolean;
  /** Milliseconds after which the request fails; without it the request waits for ever. */
  timeout?: number;
  /** The answer comes as raw data in place of text. */
  binary?: boolean;
  /** `done` runs before `send` returns. */
  synchronous?: boolean;
  /** Gets each piece of the answer's text as it arrives; `done` then brings no text. */
  onText?(piece: string): void;
}

export interface HttpAnswer {
  /** 0 when no answer came: `failure` then tells why. */
  readonly status: number;
  readonly statusText: string;
  readonly text: string;
  readonly data?: Blob;
  readonly failure?: 'error' | 'timeout';
  header(name: string): string | undefined;
}

export interface HttpCall {
  /** Ends the request. Nothing more is reported of it. */
  abort(): void;
}

export interface HttpClient {
  /** Never throws: a request that can't be sent fails through `done`, which runs once, and never after an abort. */
  send(request: HttpRequest, done: (answer: HttpAnswer) => void): HttpCall;
}

export interface XmlNode {
  readonly nodeType: number;
  readonly nodeName: string;
  readonly nodeValue: string | null;
  readonly firstChild: XmlNode | null;
  readonly nextSibling: XmlNode | null;
  readonly textContent: string | null;
}

export interface XmlElement extends XmlNode {
  readonly tagName: string;
  readonly localName: string;
  readonly attributes: ArrayLike<{ readonly name: string; readonly value: string }>;
  getAttribute(name: string): string | null;
}

export interface XmlDocument extends XmlNode {
  readonly documentElement: XmlElement;
}

/** A text that can't be read gives a document whose root is `parsererror`, holding the parser's words, and the words again in `error`. */
export interface ParsedXml {
  readonly document: XmlDocument;
  readonly error?: string;
}

export interface SqlStatement {
  readonly sql: string;
  readonly values: readonly (string | null)[];
}

export type SqlRow = Record<string, string | null>;
export type SqlResult =
  { ok: true; rows: SqlRow[] } | { ok: false; transaction: unknown; error: { code?: number; message: string } };

export interface SqlDatabase {
  /** Runs the statements in one transaction, all or none; gives the last one's rows. Transactions keep their order. */
  transaction(statements: readonly SqlStatement[], done: (result: SqlResult) => void): void;
}

/** Never throws: what can't be read counts as absent. */
export interface KeyValueStore {
  /** May answer before it returns. */
  read(key: string, done: (text: string | undefined) => void): void;
  /** A text that doesn't fit, or can't be kept for another reason, is lost: `onError` hears why. */
  write(key: string, text: string, onError: (error: unknown) => void): void;
  remove(key: string): void;
}

/** Encrypts and decrypts texts. Both answer later, and with nothing when the key is missing or isn't the text's. */
export interface Sealing {
  seal(text: string, done: (sealed: string | undefined) => void): void;
  unseal(sealed: string, done: (text: string | undefined) => void): void;
}

export interface HostBridge {
  /** Sends an action, "Component.action", with a payload and expects nothing back. */
  notify(action: string, payload?: object): void;
  /** Sends an action whose outcome comes to one of the two steps. */
  call(
    onSuccess: ((result: unknown) => void) | undefined,
    onFailure: ((failure: unknown) => void) | undefined,
    component: string,
    action: string,
    args: readonly unknown[],
  ): void;
  /** Runs the step once the host takes registrations: at once when it already does. */
  whenReady(step: () => void): void;
  /** Objects that host and middleware offer each other, by name. */
  register(name: string, object: object): void;
  lookup(name: string): object | undefined;
}

export interface Page {
  /** The address that the host opened, with the start parameters in its query. */
  readonly address: string;
  readonly userAgent: string;
  /** Runs the step whenever the page may be about to go away. */
  onHidden(step: () => void): void;
  /** The document's cookies, read and written as documents do. */
  cookie: string;
  /** The cookies of the whole browser, for a page that runs as its extension. */
  readonly browserCookies: BrowserCookies | undefined;
  /** The kind of network connection, in the words of the phone's network-information service; fails without one. */
  connectionType(): string;
  /** Runs the step whenever the network has come or gone. */
  onNetworkChange(step: () => void): void;
  /** Makes a hidden frame. The documents that it loads reach the hooks by name in the page around them. */
  hiddenFrame(hooks: Record<string, () => unknown>): HiddenFrame;
  /** The elements that the front end shows, by CSS selector. */
  elements(selector: string): Iterable<{ textContent: string | null }>;
}

export interface BrowserCookie {
  readonly name: string;
  readonly domain: string;
  readonly path: string;
  readonly secure: boolean;
}

export interface BrowserCookies {
  getAll(details: object, done: (cookies: BrowserCookie[]) => void): void;
  remove(details: { name: string; url: string }): void;
}

export interface HiddenFrame {
  load(address: string): void;
  /** Ends the loading. */
  stop(): void;
  hasLoaded(): boolean;
  /** How many characters of the document have arrived. */
  length(): number;
}
