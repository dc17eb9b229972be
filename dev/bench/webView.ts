import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import { buildPage, findChromium, launchChromium, openStartDocument, PAGE_FOLDER } from '../chromium';

/** Prints what the app's web view has to load, and how soon the host hears that the middleware is there. */
await buildPage();
const script = gzipSync(readFileSync(`${PAGE_FOLDER}/middleware.js`)).length;
console.log(`the built script: ${(script / 1000).toFixed(0)} KB compressed`);

const executable = findChromium();
if (executable) {
  const browser = await launchChromium(executable);
  const times: number[] = [];
  for (let round = 0; round < 10; round++) {
    const page = await openStartDocument(
      browser,
      `${pathToFileURL(resolve(PAGE_FOLDER, 'index.html')).href}?consoleLogger=false`,
    );
    times.push(await page.evaluate(() => (window as unknown as { readyAfter: number }).readyAfter));
    await page.context().close();
  }
  await browser.close();
  const [best = 0] = times.sort((a, b) => a - b);
  console.log(
    `from the start document to the ready notice: ${best.toFixed(0)} ms at best, ${times[5]?.toFixed(0)} ms usually`,
  );
} else console.log('no Chromium: the time to the ready notice is not measured');
