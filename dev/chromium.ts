import { accessSync, constants, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** The browser that CHROMIUM names, or one on the PATH. */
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

export function launchChromium(executablePath: string): Promise<Browser> {
  // Nothing but the page may use the network.
  const args = ['--disable-gpu', '--disable-quic', '--no-first-run', '--disable-background-networking'];
  args.push(
    '--disable-component-update',
    '--disable-sync',
    `--disk-cache-dir=${mkdtempSync(join(tmpdir(), 'cache-'))}`,
  );
  return chromium.launch({ executablePath, args });
}

/** Opens the start document as the app does, with a host that remembers what it is told. */
export async function openStartDocument(browser: Browser, address: string, page?: Page): Promise<Page> {
  const opened = page ?? (await (await browser.newContext()).newPage());
  await opened.addInitScript(() => {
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
  await opened.goto(address);
  await opened.waitForFunction('window.readyAfter !== undefined', undefined, { timeout: 10_000 });
  return opened;
}
