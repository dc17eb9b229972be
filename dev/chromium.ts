import { accessSync, constants, copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { type Browser, type BrowserContext, chromium, type LaunchOptions, type Page } from 'playwright-core';
import type { CQOR } from '../web/src/services/qor';
import { buildWeb } from './bundle.js';
import { type GATE, PRIVATE } from './server/webServices';

declare const QORGap: { getRoot(): CQOR; subscribe(path: string, event: string): boolean };

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** The browser in which tests run the app's page: the one that the variable CHROMIUM names, or one on the PATH. */
export function findChromium(): string | undefined {
  if (process.env['CHROMIUM']) return process.env['CHROMIUM'];
  const folders = (process.env['PATH'] ?? '').split(delimiter);
  return folders
    .flatMap((folder) => NAMES.map((name) => join(folder, name)))
    .find((file) => {
      try {
        accessSync(file, constants.X_OK);
        return true;
      } catch {
        return false;
      }
    });
}

/** Where `buildPage` puts the app's page: what lies in web/ is the app's own build. */
export const PAGE_FOLDER = '.build/web';

export async function buildPage(): Promise<void> {
  await buildWeb(PAGE_FOLDER);
  copyFileSync('web/index.html', `${PAGE_FOLDER}/index.html`);
}

/** Nothing but the page may use the network. */
const ARGUMENTS = [
  '--disable-gpu',
  '--disable-quic',
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
];

export function launchChromium(executablePath: string): Promise<Browser> {
  const args = [...ARGUMENTS, `--disk-cache-dir=${mkdtempSync(join(tmpdir(), 'cache-'))}`];
  return chromium.launch({ executablePath, args });
}

/** A web view as an app sets it up for a page of its own files, which may use other origins and their cookies. */
export function launchAppView(executablePath: string, options: LaunchOptions = {}): Promise<BrowserContext> {
  const profile = mkdtempSync(join(tmpdir(), 'app-'));
  mkdirSync(join(profile, 'Default'));
  const preferences = { profile: { cookie_controls_mode: 0 } };
  writeFileSync(join(profile, 'Default', 'Preferences'), JSON.stringify(preferences));
  const args = [...ARGUMENTS, '--disable-web-security'];
  return chromium.launchPersistentContext(profile, { executablePath, args, ...options });
}

/** Gives the page a host that remembers what it is told. */
export function addHost(page: Page) {
  return page.addInitScript(() => {
    // With a test driver attached, a console line costs more than the whole start: its call stack is worked out.
    console.log = () => {};
    const started = performance.now();
    const told: [string, string][] = [];
    const host = {
      notify(action: string, payload: string) {
        told.push([action, payload]);
        if (action === 'QORGap.onCordovaInit') Object.assign(window, { readyAfter: performance.now() - started });
      },
      call() {},
    };
    Object.assign(window, { QORHost: host, told });
  });
}

/** Opens the start document as the app does, and waits until the middleware is there. */
export async function openStartDocument(browser: Browser, address: string, page?: Page): Promise<Page> {
  const opened = page ?? (await (await browser.newContext()).newPage());
  await addHost(opened);
  await opened.goto(address);
  await opened.waitForFunction('window.readyAfter !== undefined');
  return opened;
}

/** Leads what the page sends to the company's host name to the server at `origin`, on this machine. */
export function leadToCompany(page: Page, origin: string) {
  return page.addInitScript(
    ([server, here]) => {
      const { fetch } = window;
      window.fetch = (url, init) => fetch(String(url).replace(server as string, here as string), init);
    },
    [`https://${PRIVATE}`, origin],
  );
}

/** Signs "al" in, who trusts the company's servers. The host hears how it ends. */
export function logIn(page: Page, gate?: typeof GATE): Promise<void> {
  return page.evaluate(
    ([server, publicInfo]) => {
      const { connectManager } = QORGap.getRoot();
      for (const event of ['onConnectionMgr_ConnectSuccess', 'onConnectionMgr_ErrorOccurred'])
        QORGap.subscribe('connectManager', event);
      connectManager.subscribe(null, 'onConnectionMgr_ServersInfosLoaded', () =>
        setTimeout(() => connectManager.login_After_GetServers()),
      );
      connectManager.login('al', 'pw', false, publicInfo, server);
    },
    [PRIVATE, gate] as const,
  );
}
