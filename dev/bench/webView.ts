/*
 * Builds the page, prints the compressed size of its script and, if a Chromium is found, measures
 * it in a real browser. The first series opens the start document ten times and reads the time
 * that the page itself has noted. The second signs a user with many contacts in at a local company
 * server, five times in fresh app views, while a timer within the page records the longest gap.
 */
import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import type { CQOR } from '../../web/src/services/qor';
import {
  buildPage,
  findChromium,
  launchAppView,
  launchChromium,
  leadToCompany,
  logIn,
  openStartDocument,
  PAGE_FOLDER,
} from '../chromium';
import { Company } from '../server/company';

declare const QORGap: { getRoot(): CQOR };

/** Prints what the app's web view has to load, how soon the host hears that the middleware is there, and how long it stands still. */
await buildPage();
const script = gzipSync(readFileSync(`${PAGE_FOLDER}/middleware.js`)).length;
console.log(`the built script: ${(script / 1000).toFixed(0)} KB compressed`);

const executable = findChromium();
if (executable) {
  const address = `${pathToFileURL(resolve(PAGE_FOLDER, 'index.html')).href}?consoleLogger=false`;
  const browser = await launchChromium(executable);
  const times: number[] = [];
  for (let round = 0; round < 10; round++) {
    const page = await openStartDocument(browser, address);
    times.push(await page.evaluate(() => (window as unknown as { readyAfter: number }).readyAfter));
    await page.context().close();
  }
  // Sorted, the first time is the best, and times[5], the sixth of ten, stands for the usual one.
  const [best = 0] = times.sort((a, b) => a - b);
  console.log(
    `from the start document to the ready notice: ${best.toFixed(0)} ms at best, ${times[5]?.toFixed(0)} ms usually`,
  );

  const CONTACTS = 1000;
  const company = new Company();
  const contacts = Array.from({ length: CONTACTS }, (_, index) => `user${index}`);
  for (const login of contacts) company.people.hire(login);
  company.people.hire('al', { contacts });
  const origin = await company.listen();
  const standstills: number[] = [];
  for (let round = 0; round < 5; round++) {
    const context = await launchAppView(executable);
    const page = await context.newPage();
    await leadToCompany(page, origin);
    await openStartDocument(browser, address, page);
    // A timer without delay ticks as often as the page lets it, so the longest gap between two
    // ticks is the longest time the main thread was blocked. It has to run before logIn to see the
    // whole sign-in.
    await page.evaluate(() => {
      let [last, longest] = [performance.now(), 0];
      setInterval(() => {
        const now = performance.now();
        longest = Math.max(longest, now - last);
        last = now;
        Object.assign(window, { longest });
      });
      // Subscribed before logIn too, since a ready notice that came earlier would be missed and
      // the wait below would never end.
      QORGap.getRoot().systemManager.subscribe(null, 'onSystemMgr_initApplication', ({ key }) => {
        if (key === 'APPLICATION_READY') Object.assign(window, { isReady: true });
      });
    });
    await logIn(page);
    await page.waitForFunction('window.isReady');
    standstills.push(await page.evaluate(() => (window as unknown as { longest: number }).longest));
    await context.close();
  }
  await company.close();
  await browser.close();
  // With five rounds, index 2 is the median.
  standstills.sort((a, b) => a - b);
  console.log(
    `while a user with ${CONTACTS} contacts signs in, the web view stands still for ${standstills[0]?.toFixed(0)} ms at best, ${standstills[2]?.toFixed(0)} ms usually`,
  );
} else console.log('no Chromium: the times in a web view are not measured');
