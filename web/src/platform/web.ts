/*
 * Builds the Platform object for a page in a browser or a web view out of what the page's window
 * offers. webPlatform() puts the parts together, and the helpers below it adapt older callback
 * interfaces to the platform's types. They share `globals`, the window itself: the host's answer
 * function, registered objects and the hidden frame's hooks are all written there, so their names
 * must not collide. A missing host, database or cookie interface shows as undefined, whereas
 * asking for an unknown connection type throws.
 */
import { FetchHttpClient, failed } from './http';
import { keyValueStore } from './keyValue';
import { sign, webSealing } from './sealing';
import type {
  BrowserCookies,
  HiddenFrame,
  HostBridge,
  HttpAnswer,
  HttpRequest,
  KeyValueStore,
  ParsedXml,
  Platform,
  SqlDatabase,
  SqlResult,
  SqlRow,
} from './types';

/** What the app's native part puts into the page, before the page's script runs, under the name `QORHost`. */
interface NativeHost {
  notify(action: string, payload: string): void;
  call(id: number, component: string, action: string, args: string): void;
  /** Missing, or answering true: the host is ready. Otherwise it sends the document the event "QORHostReady" later. */
  isReady?(): boolean;
}

interface WebSqlTransaction {
  executeSql(
    sql: string,
    values: readonly (string | null)[],
    onRows: (transaction: WebSqlTransaction, result: { rows: { length: number; item(index: number): SqlRow } }) => void,
    onError: (transaction: WebSqlTransaction, error: { code: number; message: string }) => boolean,
  ): void;
}

interface WebSqlDatabase {
  transaction(
    run: (transaction: WebSqlTransaction) => void,
    onError: (error: { code: number; message: string }) => void,
    onDone: () => void,
  ): void;
}

interface ChromeStorage {
  storage?: { local?: AsyncStorage };
  /** Tells within a callback why the operation has failed. */
  runtime?: { lastError?: { message?: string } };
}

interface AsyncStorage {
  get(key: string, done: (found?: Record<string, string | undefined>) => void): void;
  set(entries: Record<string, string>, done: () => void): void;
  remove(key: string): void;
}

/**
 * Taken when the module loads, so a window must exist before the import.
 */
const globals = window as unknown as Record<string, unknown> & {
  QORHost?: NativeHost;
  openDatabase?(name: string, version: string, description: string, size: number): WebSqlDatabase;
};

export function webPlatform(): Platform {
  // Looked up once: a host that enters the page after this call isn't noticed.
  const host = globals.QORHost ? bridge(globals.QORHost) : undefined;
  // For a file only the address counts; the method, headers and body in `init` are dropped.
  return {
    http: new FetchHttpClient((url, init) => (url.startsWith('file:') ? readFile(url) : fetch(url, init)), sendAndWait),
    host,
    page: {
      address: location.href,
      userAgent: navigator.userAgent,
      // A page can go to the background without being left, so both events are heard. Leaving it
      // may fire both, and `step` must bear being run twice.
      onHidden(step) {
        addEventListener('pagehide', step);
        document.addEventListener('visibilitychange', () => {
          if (document.visibilityState === 'hidden') step();
        });
      },
      get cookie() {
        return document.cookie;
      },
      // Assigning sets the one cookie that is named and leaves the others in place.
      set cookie(cookie) {
        // biome-ignore lint/suspicious/noDocumentCookie: web views don't all have the newer interface
        document.cookie = cookie;
      },
      get browserCookies() {
        return (globals as { chrome?: { cookies?: BrowserCookies } }).chrome?.cookies;
      },
      connectionType() {
        const { connection } = navigator as { connection?: { type?: string } };
        if (connection?.type === undefined) throw new Error('There is no network-information service');
        return connection.type;
      },
      onNetworkChange(step) {
        addEventListener('online', step);
        addEventListener('offline', step);
      },
      hiddenFrame,
      elements: (selector) => document.querySelectorAll(selector),
    },
    parseXml,
    textOfHtml,
    openDatabase(name, version, description, size) {
      const database = globals.openDatabase?.(name, version, description, size);
      return database && sqlDatabase(database);
    },
    // Reading localStorage can itself throw where the browser blocks storage, so it is read only
    // inside the function. Kinds other than the two packaged ones come here, and so do those when
    // their storage is missing.
    keyValueStore: (kind) => packagedStore(kind) ?? keyValueStore(() => localStorage),
    sealing: webSealing(),
    sign,
    objectUrl: (data) => URL.createObjectURL(data),
    pictureAsPng,
  };
}

/** Reads one of the app's own files, which `fetch` refuses. */
function readFile(url: string): Promise<Response> {
  return new Promise((resolve, reject) => {
    const xhr = new XMLHttpRequest();
    xhr.open('GET', url);
    // The bytes stay undecoded, so the reader of the response can still take them as text, JSON or
    // binary data.
    xhr.responseType = 'arraybuffer';
    // Reading a file may report status 0, which the Response constructor refuses with a
    // RangeError. Without a given status the response has 200.
    xhr.onload = () => resolve(new Response(xhr.response));
    xhr.onerror = () => reject(new Error(`There is no file ${url}`));
    xhr.send();
  });
}

/**
 * Blocks the page until the answer is there. A status such as 404 is an ordinary answer; a
 * synchronous request that gets none throws, and the catch turns that into a failed answer.
 */
function sendAndWait(request: HttpRequest): HttpAnswer {
  try {
    const xhr = new XMLHttpRequest();
    xhr.open(request.method, request.url, false);
    xhr.withCredentials = request.cookies === true;
    for (const [name, value] of Object.entries(request.headers ?? {})) xhr.setRequestHeader(name, value);
    xhr.send(request.body);
    const { status, statusText, responseText: text } = xhr;
    return { status, statusText, text, header: (name) => xhr.getResponseHeader(name) ?? undefined };
  } catch (error) {
    return failed('error', String(error));
  }
}

function parseXml(text: string): ParsedXml {
  const parse = (source: string) => new DOMParser().parseFromString(source, 'text/xml');
  // Broken XML doesn't make DOMParser throw. It returns a document that contains an error element.
  const document = parse(text);
  // Engines put the error element at different places, beside what they could read.
  const error = document.getElementsByTagName('parsererror')[0]?.textContent;
  if (error === undefined || error === null) return { document };
  // A new document with the error as its root gives callers one place to look, whatever the engine
  // has built.
  const report = parse('<parsererror/>');
  report.documentElement.textContent = error;
  return { document: report, error };
}

function textOfHtml(html: string): string {
  // Markup in a template isn't part of the page: nothing in it is loaded or run.
  const template = document.createElement('template');
  template.innerHTML = html;
  // Tags fall away and entities are decoded: `<b>a</b> &amp; b` gives `a & b`.
  return template.content.textContent ?? '';
}

function sqlDatabase(database: WebSqlDatabase): SqlDatabase {
  return {
    // Queues all statements in one transaction, so they take effect together or not at all. The
    // outcome reaches `done` through the engine's end callbacks, or through the catch if the
    // transaction can't even begin.
    transaction(statements, done) {
      let rows: SqlRow[] = [];
      let failure: SqlResult | undefined;
      const run = (transaction: WebSqlTransaction) => {
        for (const { sql, values } of statements) {
          transaction.executeSql(
            sql,
            values,
            (_, result) => {
              // Each statement replaces the rows of the one before, so the last one decides: an
              // insert followed by a select yields the selected rows, the reverse order yields
              // none.
              rows = Array.from({ length: result.rows.length }, (_item, index) => result.rows.item(index));
            },
            (failed, error) => {
              failure ??= { ok: false, transaction: failed, error };
              // True makes the engine roll back and then call `fail`. With false it would carry
              // on, and the transaction could end as a success.
              return true;
            },
          );
        }
      };
      // The failed statement's own error goes before the engine's error for the whole transaction.
      // Without one, the transaction itself has failed.
      const fail = (error: { code?: number; message: string }) =>
        done(failure ?? { ok: false, transaction: undefined, error });
      try {
        database.transaction(run, fail, () => done({ ok: true, rows }));
      } catch (error) {
        // The engine may have closed the database.
        fail({ message: String(error) });
      }
    },
  };
}

/** The storage of a packaged browser application, or of the window that hosts the page. */
function packagedStore(kind: string | undefined): KeyValueStore | undefined {
  if (kind !== 'chromeapp' && kind !== 'chrome') return undefined;
  const owner = (kind === 'chrome' ? window.parent : window) as unknown as { chrome?: ChromeStorage };
  const store = owner.chrome?.storage?.local;
  return (
    store && {
      read: (key, done) => store.get(key, (found) => done(found?.[key])),
      write: (key, text, onError) =>
        store.set({ [key]: text }, () => {
          // Must be read inside this callback, and from the same window as the storage. A
          // successful write isn't reported.
          const error = owner.chrome?.runtime?.lastError;
          if (error) onError(error.message);
        }),
      remove: (key) => store.remove(key),
    }
  );
}

function hiddenFrame(hooks: Record<string, () => unknown>): HiddenFrame {
  // The hooks are in place before the frame exists, so a document loaded there can find them from
  // its first script on.
  Object.assign(globals, hooks);
  const frame = document.createElement('iframe');
  frame.hidden = true;
  document.body.append(frame);
  return {
    load(address) {
      frame.src = address;
    },
    stop: () => frame.contentWindow?.stop(),
    // A document of another origin can't be reached: contentDocument is null, this answers false
    // and the length is 0.
    hasLoaded: () => frame.contentDocument?.readyState === 'complete',
    length: () => frame.contentDocument?.documentElement.outerHTML.length ?? 0,
  };
}

function pictureAsPng(url: string, done: (base64: string) => void): void {
  const picture = new Image();
  // Must be set before the address. Without it a picture from another origin taints the canvas,
  // and toDataURL() throws.
  picture.crossOrigin = 'anonymous';
  picture.onload = () => {
    const canvas = document.createElement('canvas');
    // Setting the size clears a canvas, so it comes before the drawing.
    canvas.width = picture.naturalWidth;
    canvas.height = picture.naturalHeight;
    canvas.getContext('2d')?.drawImage(picture, 0, 0);
    done(canvas.toDataURL('image/png').replace('data:image/png;base64,', ''));
  };
  picture.src = url;
}

/**
 * Pairs calls with their later answers by a running number. The answer function has one global
 * name, so the bridge that was made last receives all answers.
 */
function bridge(native: NativeHost): HostBridge {
  const waiting = new Map<number, { onSuccess?: (result: unknown) => void; onFailure?: (failure: unknown) => void }>();
  let lastId = 0;
  // The host answers a call with QORHostAnswer(id, true or false, JSON text).
  globals['QORHostAnswer'] = (id: number, succeeded: boolean, json?: string) => {
    const steps = waiting.get(id);
    // Removed before any step runs, so a repeated answer finds nothing.
    waiting.delete(id);
    let value: unknown;
    try {
      value = json === undefined ? undefined : JSON.parse(json);
    } catch {
      // An answer that can't be read is a failure: whoever waits must not wait for ever.
      steps?.onFailure?.(json);
      return;
    }
    // Outside the try, so that an exception in the success step isn't taken for an unreadable
    // answer.
    if (succeeded) steps?.onSuccess?.(value);
    else steps?.onFailure?.(value);
  };
  return {
    // JSON.stringify(undefined) gives no text, so a missing payload is sent as `{}`.
    notify: (action, payload) => native.notify(action, JSON.stringify(payload ?? {})),
    call(onSuccess, onFailure, component, action, args) {
      const id = ++lastId;
      // Stored before the host is called, since it may answer at once. A call without steps leaves
      // no entry behind.
      if (onSuccess || onFailure) waiting.set(id, { onSuccess, onFailure });
      native.call(id, component, action, JSON.stringify(args));
    },
    whenReady(step) {
      if (native.isReady && !native.isReady()) document.addEventListener('QORHostReady', step, { once: true });
      else step();
    },
    register(name, object) {
      globals[name] = object;
    },
    lookup(name) {
      // Inherited names such as `constructor` don't count as registered, and neither do functions
      // or plain values.
      const found = Object.hasOwn(globals, name) ? globals[name] : undefined;
      return typeof found === 'object' && found !== null ? found : undefined;
    },
  };
}
