import { createHmac } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DOMParser } from '@xmldom/xmldom';
import makeFetchCookie from 'fetch-cookie';
import sqlite from 'node-sqlite3-wasm';
import { type DefaultTreeAdapterTypes, parseFragment } from 'parse5';
import { CookieJar } from 'tough-cookie';
import { Agent, fetch } from 'undici';
import { FetchHttpClient, failed } from './http';
import { keyFileSealing } from './keyFile';
import { keyValueStore } from './keyValue';
import type {
  HostBridge,
  HttpClient,
  KeyValueStore,
  ParsedXml,
  Platform,
  SqlDatabase,
  SqlRow,
  XmlDocument,
} from './types';

export interface NodeOptions {
  /** The start address, with its parameters. */
  address?: string;
  userAgent?: string;
  host?: HostBridge;
  /** Where the store keeps its files; without it the rows live in memory. */
  folder?: string;
  /** False gives no SQL database, so that the store takes its key-value form. */
  sql?: boolean;
  http?: HttpClient;
  /** Leads the requests for a host name to another origin: {"uc.example.com": "http://127.0.0.1:8080"}. */
  hosts?: Record<string, string>;
}

export function nodePlatform(options: NodeOptions = {}): Platform {
  if (options.folder) mkdirSync(options.folder, { recursive: true });
  return {
    http: options.http ?? nodeHttp(options.hosts ?? {}),
    host: options.host,
    page: {
      address: options.address ?? 'file:///index.html',
      userAgent: options.userAgent ?? `Node.js/${process.versions.node}`,
      onHidden: (step) => process.once('exit', step),
      cookie: '',
      browserCookies: undefined,
      connectionType() {
        throw new Error('There is no network-information service');
      },
      onNetworkChange() {},
      hiddenFrame() {
        throw new Error('Only a web view has frames');
      },
      elements: () => [],
    },
    parseXml,
    textOfHtml: (html) => textOf(parseFragment(html)),
    openDatabase: (name) => (options.sql === false ? undefined : openDatabase(options.folder, name)),
    keyValueStore: () => (options.folder ? fileStore(options.folder) : memoryStore()),
    sealing: keyFileSealing(options.folder),
    sign: (text, key, done) => queueMicrotask(() => done(createHmac('sha1', key).update(text).digest('base64'))),
    objectUrl: (data) => URL.createObjectURL(data),
    pictureAsPng() {
      throw new Error('Pictures can only be drawn in a web view');
    },
  };
}

export function nodeHttp(hosts: Record<string, string>): HttpClient {
  // Answers that grow for days may be silent for hours: no time-out but the request's own.
  const dispatcher = new Agent({ bodyTimeout: 0, headersTimeout: 0 });
  const send = async (url: string | URL | Request, init?: RequestInit): Promise<Response> => {
    const address = new URL(url instanceof Request ? url.url : url);
    if (address.protocol === 'file:') return new Response(await readFile(address));
    const origin = hosts[address.host] ?? hosts[address.hostname];
    const target = origin === undefined ? address : new URL(address.pathname + address.search, origin);
    const response = await fetch(target, { ...(await packForm(init)), dispatcher } as Parameters<typeof fetch>[1]);
    // Cookies belong to the host that the request names, not to the origin that `hosts` leads to.
    return Object.defineProperty(response as unknown as Response, 'url', { value: address.href });
  };
  const sendWithCookies = makeFetchCookie(send, new CookieJar());
  return new FetchHttpClient(
    (url, init) => (init.credentials === 'include' ? sendWithCookies(url, init) : send(url, init)),
    () => failed('error', 'Node.js has no synchronous requests'),
  );
}

/** The package's `fetch` knows only its own kind of form. */
async function packForm(init: RequestInit | undefined): Promise<RequestInit | undefined> {
  if (!(init?.body instanceof FormData)) return init;
  const packed = new Response(init.body);
  const headers = { ...init.headers, 'Content-Type': packed.headers.get('Content-Type') ?? '' };
  return { ...init, headers, body: await packed.arrayBuffer() };
}

/** What the parser lets pass and a web view doesn't: an "&" that begins nothing, and control characters. */
const STRAY = /<!--.*?-->|<!\[CDATA\[.*?\]\]>|<\?.*?\?>|(&(?!#?\w+;)|[^\t\n\r -\uffff])/gs;

/** Reads what a web view would read, and refuses the rest as it does. */
export function parseXml(text: string): ParsedXml {
  const parse = (source: string) =>
    new DOMParser({
      onError: (_level, message) => {
        // A replacement character stands for a badly encoded one. The rest can still be read.
        if (!message.includes('Unicode replacement character')) throw new Error(message);
      },
    }).parseFromString(source, 'text/xml');
  try {
    const document = parse(text) as unknown as XmlDocument;
    for (const [, stray] of text.matchAll(STRAY)) if (stray) throw new Error(`"${stray}" can't stand in XML`);
    return { document };
  } catch (failure) {
    const error = failure instanceof Error ? failure.message : String(failure);
    const report = parse('<parsererror/>');
    report.documentElement?.appendChild(report.createTextNode(error));
    return { document: report as unknown as XmlDocument, error };
  }
}

function textOf(node: DefaultTreeAdapterTypes.Node): string {
  if ('childNodes' in node) return node.childNodes.map(textOf).join('');
  return node.nodeName === '#text' ? (node as DefaultTreeAdapterTypes.TextNode).value : '';
}

function openDatabase(folder: string | undefined, name: string): SqlDatabase {
  const file = folder ? join(folder, `${name}.sqlite`) : ':memory:';
  const database = new sqlite.Database(file);
  database.exec('PRAGMA busy_timeout = 100');
  /** Waits for other processes that use the file, and for none that has been killed. */
  const begin = () => {
    for (;;) {
      try {
        database.exec('BEGIN IMMEDIATE');
        return;
      } catch (failure) {
        if (!String(failure).includes('database is locked')) throw failure;
        dropStaleLock(`${file}.lock`);
      }
    }
  };
  // This fails at once when the file is no database.
  begin();
  database.exec('COMMIT');
  return {
    transaction(statements, done) {
      let rows: SqlRow[] = [];
      try {
        begin();
        for (const { sql, values } of statements) rows = database.all(sql, [...values]) as SqlRow[];
        database.exec('COMMIT');
      } catch (failure) {
        if (database.inTransaction) database.exec('ROLLBACK');
        const message = failure instanceof Error ? failure.message : String(failure);
        queueMicrotask(() => done({ ok: false, transaction: database, error: { message } }));
        return;
      }
      queueMicrotask(() => done({ ok: true, rows }));
    },
  };
}

/** A process that was killed within a transaction leaves its lock. No transaction takes this long. */
function dropStaleLock(lock: string): void {
  const since = statSync(lock, { throwIfNoEntry: false })?.mtimeMs;
  // `Math.abs`, since the clock may have been set back since the lock was made.
  if (since !== undefined && Math.abs(Date.now() - since) > 5000) rmSync(lock, { recursive: true, force: true });
}

function memoryStore(): KeyValueStore {
  const entries = new Map<string, string>();
  return keyValueStore(() => ({
    getItem: (key) => entries.get(key),
    setItem: (key, text) => entries.set(key, text),
    removeItem: (key) => entries.delete(key),
  }));
}

function fileStore(folder: string): KeyValueStore {
  const file = (key: string) => join(folder, `${encodeURIComponent(key)}.json`);
  return keyValueStore(() => ({
    getItem: (key) => readFileSync(file(key), 'utf8'),
    setItem(key, text) {
      // A file is there whole or not at all, whenever the process ends.
      writeFileSync(`${file(key)}.new`, text);
      renameSync(`${file(key)}.new`, file(key));
    },
    removeItem: (key) => rmSync(file(key), { force: true }),
  }));
}
