/*
 * Checks how the communications log keeps, reloads and announces a user's history, against a
 * simulated company server. `signIn` prepares the calls before the user signs in, then returns a
 * `load` helper that separates what is announced immediately from what follows the server's
 * answer. The tests change the server's state or answers between loads and compare the
 * announcements.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../dev/server/company';
import { Refusal } from '../../../dev/server/webServices';
import { seconds, startSignedIn } from '../../../dev/testing/middleware';
import type { CCoreLibrary } from './library';

/**
 * Adds the highest id first: with two calls, "2" goes in before "1", and the tests expect the list
 * as "1", "2".
 */
async function signIn(calls: number, options?: ConstructorParameters<typeof Company>[0]) {
  const company = new Company(options);
  for (let id = calls; id; id--) company.history.add('al', { id: String(id), date: '2026-03-02T08:00:00.000Z' });
  const { root } = await startSignedIn({ company });
  const log = (root.getProtectedObject('core') as CCoreLibrary).communicationsLog;
  // Holds one entry for each announcement. `[]` therefore means that none came, and `[[]]` that
  // one came with an empty history.
  const heard: unknown[] = [];
  log.subscribe(undefined, 'onCommunicationsLogComplete', (records) => heard.push(records.map(({ id }) => id)));
  /** What is heard at once, and what comes of the server. */
  const load = async (operation: 'loadCommunicationsLog' | 'reloadCommunicationsLog', ...page: [number, number]) => {
    const before = company.requests.length;
    heard.length = 0;
    log[operation](...page);
    // Must run before the first await: only announcements made synchronously, from the kept
    // history, are in the list by now.
    const atOnce = heard.splice(0);
    await seconds(1);
    // Matches the REST path or the SOAP operation in the body, so that unrelated requests don't
    // count as asking for the history.
    const asked = company.requests.slice(before).filter(({ path, body }) => /comlog|getCallRec/.test(path + body));
    return { atOnce, later: heard.splice(0), asked: asked.length > 0 };
  };
  return { company, root, log, load };
}

test('the history is asked for once, until it is to be loaded anew or somebody signs in', async () => {
  const { log, load, root } = await signIn(2);
  const fresh = { atOnce: [], later: [['1', '2']], asked: true };
  const kept = { atOnce: [['1', '2']], later: [], asked: false };
  expect(await load('loadCommunicationsLog', 20, 0)).toEqual(kept);
  expect(await load('reloadCommunicationsLog', 20, 0)).toEqual(fresh);
  // A repeated `init` must be ignored. A second subscription would announce the last load of this
  // test twice.
  log.init();
  root.connectManager.logout();
  await seconds(15);
  // Logging out alone leaves the history in place. It is dropped at the next login.
  expect(await load('loadCommunicationsLog', 20, 0)).toEqual(kept);
  root.connectManager.login('bo', 'pw', false, undefined, 'uc.example.com');
  await seconds(3);
  // Only "al" was given calls, so the history of "bo" is empty.
  expect(await load('loadCommunicationsLog', 20, 0)).toEqual({ atOnce: [], later: [[]], asked: true });
});

test('what waits for the user is counted on request', async () => {
  const { company, log } = await signIn(2);
  company.voicemail.leave('al');
  const told: unknown[] = [];
  log.subscribe(undefined, 'onCommunicationsLogMgr_SummaryComplete', (summary) => told.push(summary));
  log.getSummary();
  await seconds(1);
  expect(told).toEqual([expect.objectContaining({ calls: '2', vm: '1' })]);
});

test('a failed load ends too, with the records that the web services still hold', async () => {
  const { company, log, load } = await signIn(1);
  await load('loadCommunicationsLog', 20, 0);
  company.web.rest('GET', '/1.0/comlog', new Refusal('DOWN', 'No history today'));
  const told: unknown[] = [];
  log.subscribe(undefined, 'onCommunicationsLogComplete', (records) => told.push(records.length));
  // This operation asks the server even while a history is kept, so the refusal is met.
  // `loadCommunicationsLog` would just announce the kept record.
  log.loadCommunicationsLogSinceYesterdayAtMidNight(20, 0, (error) => told.push(error));
  await seconds(1);
  // The order matters: the list is announced first, then the callback gets the error.
  expect(told).toEqual([1, { resultCode: 'DOWN', comment: 'No history today' }]);
});

test('an older server is asked for a page of its own, and its failure gives an empty history', async () => {
  const { company, load } = await signIn(30, { api: '7.3', product: '7' });
  const index = () => /<[^>]*index[^>]*>(\d+)/.exec(company.requests.at(-1)?.body ?? '')?.[1];
  const first = Array.from({ length: 20 }, (_, at) => String(at + 1));
  // 20 * 3 is position 60, within the first 100 records, so no page is passed and the index is 0.
  // `index()` is evaluated after the awaited load and so reads that load's request.
  expect([await load('reloadCommunicationsLog', 20, 3), index()]).toEqual([
    { atOnce: [], later: [first], asked: true },
    '0',
  ]);
  // 50 * 3 is position 150, and 150 / 100 rounds down to page 1. This server gives 20 records a
  // page, so the index is 20.
  expect([await load('reloadCommunicationsLog', 50, 3), index()]).toMatchObject([{ later: [expect.any(Array)] }, '20']);
  company.web.soap('ZukCommunicationLog', 'getCallRecordsByFilter', new Refusal('DOWN'));
  expect(await load('reloadCommunicationsLog', 20, 0)).toEqual({ atOnce: [], later: [[]], asked: true });
});
