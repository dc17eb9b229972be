/*
 * Builds the page, serves it from a simulated company and drives it in Chromium, so that storage,
 * fetch, XML parsing and script loading are those of a real engine. The page is opened from its
 * file address or from the company's server; the tests then run functions inside it and mostly
 * read the outcome from `told`, where action names and JSON payloads collect. The tests share one
 * company and one browser, so a replaced route is put back when its test finishes.
 */
import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Browser, BrowserContext, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import type { CCoreLibrary } from '../web/src/infrastructure/library';
import type { CZUKProtocol } from '../web/src/infrastructure/ZUKProtocol';
import { parseXml } from '../web/src/platform/node';
import type { CDicoManager } from '../web/src/services/dicoManager';
import type { CNewsReaderManager } from '../web/src/services/newsReaderManager';
import type { CQOR } from '../web/src/services/qor';
import {
  addHost,
  buildPage,
  findChromium,
  launchAppView,
  launchChromium,
  leadToCompany,
  logIn,
  openStartDocument,
  PAGE_FOLDER,
} from './chromium';
import type { Reply } from './server';
import { Company } from './server/company';
import { GATE, PUBLIC } from './server/webServices';

/** What the page's script and its host put into the page. */
declare const told: [action: string, payload: string][];
/**
 * Filled by the fetch wrapper that `signIn` installs, so it exists just in pages opened that way.
 * Like the other two declarations it is a global of the page: functions given to `evaluate` run
 * there and can't see this module's variables.
 */
declare const sentForms: unknown[];
declare const QORGap: { getRoot(): CQOR; subscribe(path: string, event: string): boolean };

/**
 * Looked up while the module loads, because `describe.skipIf` needs the answer before any hook
 * runs.
 */
const executable = findChromium();
if (!executable) {
  // On a CI machine a missing browser fails the run; elsewhere it costs a warning and the skipped
  // tests.
  if (process.env['CI']) throw new Error('There is no Chromium: set CHROMIUM or put one on the PATH');
  console.warn('The web-view tests are skipped: there is no Chromium on the PATH, and CHROMIUM is not set');
}

describe.skipIf(!executable)('in a real web view', () => {
  const file = pathToFileURL(resolve(PAGE_FOLDER, 'index.html')).href;
  const company = new Company();
  // More contacts than the page takes at once.
  const contacts = Array.from({ length: 300 }, (_, index) => `user${index}`);
  for (const login of contacts) company.people.hire(login);
  company.people.hire('al', { contacts });
  let origin: string;
  let browser: Browser;

  beforeAll(async () => {
    await buildPage();
    origin = await company.listen();
    browser = await launchChromium(executable as string);
    // The files are read again for each request, so they have to be built by then, and the server
    // hands out the same two files that `file` opens from disk.
    for (const [path, type] of [
      ['index.html', 'text/html'],
      ['middleware.js', 'text/javascript'],
    ] as const) {
      company.route(`/app/${path}`, (_request, reply) =>
        reply.send(200, readFileSync(`${PAGE_FOLDER}/${path}`, 'utf8'), { 'Content-Type': type }),
      );
    }
  });
  afterAll(async () => {
    // The browser is undefined when building or launching has failed; the company still gets
    // closed then.
    await browser?.close();
    await company.close();
  });

  // Gives the parsed payloads of the events that reached the host, in order, leaving out what was
  // told under other actions.
  const events = (page: Page) =>
    page.evaluate(() =>
      told.filter(([action]) => action === 'QORGap.dispatcherEvent').map(([, json]) => JSON.parse(json)),
    );

  // Opens the page in the given context, logs in and returns once one event has reached the host.
  // Callers can therefore read that event as the first of `events`.
  async function signIn(context: BrowserContext, address: string, gate?: typeof GATE): Promise<Page> {
    const page = await context.newPage();
    // An init script runs before the scripts of the page itself, so it has to be added before the
    // page opens; the middleware then finds the wrapped fetch from its first line on.
    await page.addInitScript(() => {
      const { fetch } = window;
      const sentForms: unknown[] = [];
      Object.assign(window, { sentForms });
      window.fetch = (url, init) => {
        // Keeps the body as the caller passed it, since the server sees just the bytes made from
        // it. The request itself goes on unchanged.
        if (String(url).includes('buddies_attach')) sentForms.push(init?.body);
        return fetch(url, init);
      };
    });
    await leadToCompany(page, origin);
    await openStartDocument(browser, `${address}?consoleLogger=false`, page);
    await logIn(page, gate);
    await expect.poll(() => events(page)).toHaveLength(1);
    return page;
  }

  test("the start document starts from the app's own files, and keeps its store over a restart", async () => {
    const page = await openStartDocument(browser, `${file}?consoleLogger=false&qor_pass=secret`);
    // Turned into one string, so that the search for the password covers each payload at whatever
    // depth.
    const log = await page.evaluate(() => JSON.stringify(told));
    expect(log).toContain('qor_pass=XXXXXX');
    expect(log).not.toContain('secret');
    await page.evaluate(() => {
      const store = QORGap.getRoot().getProtectedObject('localStorage') as { add(table: string, rows: object[]): void };
      store.add('QOR_test', [{ id: 'a', data: { kept: true } }]);
    });
    // The page goes away before the table's usual moment of writing.
    await openStartDocument(browser, `${file}?consoleLogger=false`, page);
    // The same page is opened again, so it has the same storage but a new middleware: the row can
    // come only from what was written before.
    const row = await page.evaluate(() => {
      const store = QORGap.getRoot().getProtectedObject('localStorage') as {
        getItem(table: string, id: string, done: (row: unknown) => void): void;
      };
      return new Promise((done) => store.getItem('QOR_test', 'a', done));
    });
    expect(row).toMatchObject({ id: 'a', data: { kept: true } });
  });

  test("the softphone's configuration is stored sealed, and opens after a restart", async () => {
    const page = await openStartDocument(browser, `${file}?consoleLogger=false`);
    const stored = await page.evaluate(async () => {
      const manager = QORGap.getRoot().startedManager('localSipManager');
      manager?.storeDeviceManagementInLocalStorage({ sipUser: { user_name: 'sip-secret' } });
      // The store reads the configuration only after it has written it.
      QORGap.subscribe('localSipManager', 'onLocalSipMgr_SIPConfigurationLoaded');
      manager?.loadDeviceManagementFromLocalStorage();
      const events = () => told.filter(([action]) => action === 'QORGap.dispatcherEvent').length;
      // Waits inside the page until the loading event shows that the configuration has been
      // written and read back.
      while (!events()) await new Promise((later) => setTimeout(later, 10));
      // The store also writes when the page goes away, as the test above shows. Sending the event
      // by hand brings that on without leaving, so `localStorage` can be read in the next line.
      dispatchEvent(new Event('pagehide'));
      return JSON.stringify({ ...localStorage });
    });
    // Proves that something was stored; without it, the next check would pass on an empty store
    // too.
    expect(stored).toContain('QOR_LocalSIP_DM_');
    expect(stored).not.toContain('sip-secret');
    await openStartDocument(browser, `${file}?consoleLogger=false`, page);
    await page.evaluate(() => {
      // The restarted page has forgotten the earlier subscription and starts with a new `told`, so
      // exactly one event is expected.
      QORGap.subscribe('localSipManager', 'onLocalSipMgr_SIPConfigurationLoaded');
      QORGap.getRoot().startedManager('localSipManager')?.loadDeviceManagementFromLocalStorage();
    });
    await expect.poll(() => events(page)).toHaveLength(1);
    expect((await events(page))[0].data).toContain('sip-secret');
  });

  test('the host hears why the middleware has not started', async () => {
    // Opens the address in a fresh context and returns the last message the host was told.
    // `lacking` runs in the page before its scripts, and the host has to be there before the page
    // loads, or an early failure would go unheard.
    const logOf = async (address: string, lacking: () => void) => {
      const page = await (await browser.newContext()).newPage();
      await page.addInitScript(lacking);
      await addHost(page);
      await page.goto(address);
      return page.evaluate(() => told.map(([, json]) => JSON.parse(json).message).at(-1));
    };
    // Taking away one built-in function makes this engine look like an older one.
    const withoutBuiltIn = await logOf(file, () => Reflect.deleteProperty(Object, 'hasOwn'));
    expect(withoutBuiltIn).toContain('The middleware has not started: Object.hasOwn is not a function');
    // These words are no valid JavaScript, so nothing of the middleware script runs and the
    // message has to come from elsewhere in the page.
    const restore = company.route('/app/middleware.js', (_request, reply) => reply.send(200, 'syntax of tomorrow'));
    onTestFinished(restore);
    const unreadable = await logOf(`${origin}/app/index.html`, () => {});
    expect(unreadable).toMatch(/^This web view can't run the middleware: .*SyntaxError.*Chrome\/\d+/);
  });

  test('a front end gets texts from the files beside it, and of others only what markup says', async () => {
    const context = await launchAppView(executable as string);
    onTestFinished(() => context.close());
    // A copy in a folder of its own lets a dictionary lie beside the page without changing the
    // built folder that other tests use.
    const folder = mkdtempSync(join(tmpdir(), 'app-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    for (const name of ['index.html', 'middleware.js']) copyFileSync(`${PAGE_FOLDER}/${name}`, join(folder, name));
    mkdirSync(join(folder, 'nls'));
    writeFileSync(join(folder, 'nls/dictionary.json'), '{"root":{"hello":"<b>Hello</b>"}}');
    const page = await context.newPage();
    await openStartDocument(browser, pathToFileURL(join(folder, 'index.html')).href, page);
    const shown = await page.evaluate(async () => {
      // The feed declares ISO-8859-1, where the byte E9 is é; read as UTF-8 it would be broken.
      // Parsing the XML leaves `<img src="x"><p>Café &amp; bar`, and reading that as markup leaves
      // the text `Café & bar`.
      const description = '&lt;img src="x"&gt;&lt;p&gt;Caf%E9 &amp;amp; bar';
      const item = `<item><enclosure url="jpg"/><description>${description}</description></item>`;
      // The class is taken from the running root, so that a second root with its own configuration
      // can be made in the same page.
      const Root = QORGap.getRoot().constructor as typeof CQOR;
      const root = new Root({
        zukAccess: 'ui_desktop',
        managersToStart: ['dicoManager', 'newsReaderMgr'],
        newsFeeds: { 'Le Monde': `data:text/xml,<?xml version="1.0" encoding="ISO-8859-1"?><rss>${item}</rss>` },
      });
      await new Promise<void>((ready) => {
        // Subscribed before `init`, so that the event can't be missed.
        root.subscribe(null, 'onQOR_MiddlewareReady', () => ready());
        root.init();
      });
      const marked = '<i class="_I18N_">hello</i><i class="_I18N_">else</i>';
      // The same marked words stand in a `p` and in a `div`, but `modifyStrings` is given `p, h1`.
      // So `hello` is replaced in the first and stays in the second, while `else`, which the
      // dictionary lacks, stays in both.
      document.body.innerHTML = `<p>${marked}</p><div>${marked}</div>`;
      const { i18n } = root.dicoManager as CDicoManager;
      await new Promise((changed) => {
        i18n.subscribe(null, 'onI18NLangChanged', changed);
        i18n.setLang('en');
      });
      i18n.modifyStrings('p, h1');
      const reader = root.newsReaderMgr as CNewsReaderManager;
      const news = await new Promise<string[]>((received) => {
        reader.subscribe(null, 'onNewsReaderMgr_newsReceived', (result) =>
          received(result.news.map((one) => one.description)),
        );
        reader.loadRecentNews(['Le Monde']);
      });
      // `textContent` would give `Hello` if the dictionary's text had been put in as markup; the
      // expected `<b>Hello</b>` shows that it went in as plain text.
      return [...Array.from(document.querySelectorAll('i'), (element) => element.textContent), ...news];
    });
    expect(shown).toEqual(['<b>Hello</b>', 'else', 'hello', 'else', 'Café & bar']);
  });

  // Addresses and contexts are given as functions because the table is built before `beforeAll`
  // has set `origin` and `browser`.
  test.each([
    ['the server’s own origin', () => `${origin}/app/index.html`, () => browser.newContext()],
    ['the app’s own files', () => file, () => launchAppView(executable as string)],
  ] as const)('a user signs in from %s over the engine’s own HTTP', async (_from, address, open) => {
    const context = await open();
    onTestFinished(() => context.close());
    const page = await signIn(context, address());
    expect((await events(page))[0]).toMatchObject({ id: 2, name: 'onConnectionMgr_ConnectSuccess' });
    const count = () => Object.keys((QORGap.getRoot().getProtectedObject('core') as CCoreLibrary).buddies.users).length;
    expect(await page.evaluate(count)).toBe(contacts.length);
    // Class names reach the host in error records.
    const className = await page.evaluate(() => {
      // A login without proper arguments provokes an error record, which arrives as the last
      // event. Its `data` is itself a JSON string holding a list, hence the two parses below.
      QORGap.getRoot().connectManager.login(undefined as never, '');
      const [, json = '{}'] = told.filter(([action]) => action === 'QORGap.dispatcherEvent').at(-1) ?? [];
      return JSON.parse(JSON.parse(json).data)[0].middleWareInfo.className;
    });
    expect(className).toBe('CQORConnectMgr');
  });

  test('files leave as they are, and a command gets through beside any number of them', async () => {
    // Replies are kept here unanswered, so that uploads stay under way until the test lets them
    // go.
    const held: { body: string; reply: Reply }[] = [];
    company.session.answer('buddies_attach', ({ request: { body } }, reply) => held.push({ body, reply }));
    const context = await browser.newContext();
    onTestFinished(() => context.close());
    const page = await signIn(context, `${origin}/app/index.html`);
    await page.evaluate(() => {
      const { server } = QORGap.getRoot().getProtectedObject('core') as CCoreLibrary;
      const uploads = Array.from({ length: 7 }, (_, index) => {
        const form = new FormData();
        form.append('file', new File([`text ${index}`], `${index}.txt`));
        return new Promise((done) => server.sendForm(done, 'buddies_attach', form));
      });
      // Kept on `window` rather than returned: `evaluate` would wait for a returned promise, and
      // the uploads are not answered until later.
      Object.assign(window, { uploads: Promise.all(uploads) });
    });
    const haveLeft = (count: number) => expect.poll(() => held.length).toBe(count);
    await haveLeft(3);
    const isAnswered = await page.evaluate(() => {
      const { server } = QORGap.getRoot().getProtectedObject('core') as CCoreLibrary;
      // Sent while three uploads hang and four wait, so an answer shows that the uploads don't
      // block commands.
      return new Promise((done) => server.send(null, (_text, success) => done(success), 'set_optimization'));
    });
    expect(isAnswered).toBe(true);
    for (let index = 0; index < 7; index++) {
      // Each answer lets one more upload leave: three have arrived before answer 0, four before
      // answer 1, and all seven from answer 4 on.
      await haveLeft(Math.min(index + 3, 7));
      // Uploads that run at once may arrive in any order.
      const upload = held.find(({ body }) => body.includes(`filename="${index}.txt"`));
      expect(upload).toBeDefined();
      upload?.reply.send(200, `${index}`);
    }
    // Each upload was answered with its own number, so the order shows that every reply reached
    // its own caller.
    expect(await page.evaluate('uploads')).toEqual([...'0123456']);
    expect(await page.evaluate(() => sentForms.every((body) => body instanceof FormData))).toBe(true);
  });

  test('whoever has six requests hanging in the company stays signed in, though its gate answers at once', async () => {
    const context = await browser.newContext();
    onTestFinished(() => context.close());
    // Installed before the page opens, so that the page's timers follow the clock that `runFor`
    // moves on.
    await context.clock.install();
    const atGate: string[] = [];
    await context.route(`https://${PUBLIC}/**`, (route) => {
      atGate.push(route.request().url());
      // The page comes from another origin, so without this header the browser would keep the
      // answer from it.
      return route.fulfill({ json: { serverInfo: {} }, headers: { 'Access-Control-Allow-Origin': '*' } });
    });
    const page = await signIn(context, `${origin}/app/index.html`, GATE);
    // Handlers that do nothing leave their requests open.
    for (const path of ['/hang', '/api/services/ZukApiFramework']) onTestFinished(company.route(path, () => {}));
    await page.evaluate(() => {
      // Emptied so that a ping reported during signing in can't pass for the one awaited below.
      told.length = 0;
      // Chromium opens at most six HTTP/1.1 connections to one host, so these take them all and a
      // further request has to wait.
      for (let index = 0; index < 6; index++) fetch(`/hang?${index}`).catch(() => {});
      (QORGap.getRoot().getProtectedObject('zukProtocol') as CZUKProtocol).doKeepAliveZUK();
    });
    await page.clock.runFor(11_000);
    const isAnswered = () => told.some(([, json]) => /The ping of .* has got the status 200/.test(json));
    await expect.poll(() => page.evaluate(isAnswered)).toBe(true);
    await page.clock.runFor(60_000);
    // A minute later there has still been no request to the public address, although it would have
    // answered at once.
    expect(atGate).toEqual([]);
  });

  test('Node.js reads the XML that a web view reads, and no other', async () => {
    // A mix of well-formed and broken texts. No expected result is written beside them, because
    // the browser's verdict is the measure.
    const texts = [
      ...['<a b=c/>', '<a b/>', '<a b="c"d="e"/>', '<a b="c"d"/>', '<a b="c" b="d"/>', '<a b="<"/>', '<a></a b>'],
      ...['<a>&b;</a>', '<a>&</a>', '<a', '', 'a', '<a/><b/>', '<a b:c="d"/>', '<a>\u0001</a>'],
      ...['<a>\ufffd</a>', "<!DOCTYPE a><a b='\"'>&#38;&#xe9;</a>", ' <a/> ', '<a>]]&gt;<![CDATA[<]]></a>'],
      '<?xml-stylesheet href="a?b&c=d"?><a/>',
    ];
    const page = await browser.newPage();
    onTestFinished(() => page.close());
    // `DOMParser` doesn't throw on broken XML but returns a document with a `parsererror` element.
    const refused = await page.evaluate(
      (all) => all.filter((text) => new DOMParser().parseFromString(text, 'text/xml').querySelector('parsererror')),
      texts,
    );
    // Both lists are filtered from `texts` in the same order, so a difference names the very text
    // on which the two parsers disagree.
    expect(texts.filter((text) => parseXml(text).error !== undefined)).toEqual(refused);
  });
});
