/*
 * Runs the client of the call history against a served history that holds CALLS. Before each test,
 * new services are started, a REST session is opened and a listener collects in `told` the lists
 * that the client announces, while `failed` collects the errors of loads. Tests that need the
 * service's address call `findService` first, then let time pass with `seconds` and compare the
 * requests, the announced lists and the callbacks. Two tests hold the address back to see how a
 * load waits for it and gives up.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CommunicationLog, type HistoryCall, serveHistory } from '../../../../dev/server/services/history';
import { Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import type { HistoryRecord } from '../records/comLog';
import type { ZUKUnifiedComLogs } from './ZUKUnifiedComLogs';

/**
 * Newest first. Records 5 and 2 are neither answered, outgoing nor acknowledged, so these two are
 * what the question for missed calls brings.
 */
const CALLS: HistoryCall[] = [
  { id: '5', date: '2016-09-13T10:00:00Z' },
  { id: '4', date: '2016-09-12T10:00:00Z', answered: true },
  { id: '3', date: '2016-09-11T10:00:00Z', outgoing: true },
  { id: '2', date: '2016-09-10T10:00:00Z' },
  { id: '1', date: '2016-09-09T10:00:00Z', acknowledged: true },
];

let services: Services;
let client: ZUKUnifiedComLogs;
/** The lists that the client has announced. */
let told: HistoryRecord[][];
/**
 * Shared by all tests, so its calls have to be cleared before each one.
 */
const failed = vi.fn();

beforeEach(async () => {
  services = await startServices();
  serveHistory(services.services, new CommunicationLog(services.services, CALLS));
  services.core.getApiFwk().openRestSession(true);
  client = services.core.getUnifiedComLogs();
  told = [];
  // The list is kept without copying it, so a change that the client makes in place later shows up
  // in `told` as well.
  services.core.getHub().listen(client.E_CALLS_UP, (list) => told.push(list as HistoryRecord[]));
  failed.mockClear();
  // Vitest runs a function that `beforeEach` returns after the test, so real timers are back even
  // when a test fails.
  return () => vi.useRealTimers();
});

/**
 * Afterwards the client knows its address and a load asks at once. The requests made on the way
 * are dropped, so that `asked` starts with those of the test.
 */
async function findService() {
  services.core.getRESTLocators();
  await seconds(1);
  services.server.requests.length = 0;
}

/** The questions to the history since the last look, without the numbers that keep caches from answering. */
const asked = () =>
  services.server.requests
    .splice(0)
    .filter(({ path }) => path === '/api/rest/1.0/comlog')
    .map(({ method, query }) => `${method} ${query.replace(/&?_=\d+$/, '')}`);

/**
 * Keeps the order of the list. An empty list gives an empty text, which tells an announced empty
 * list from none at all.
 */
const ids = (list?: HistoryRecord[]) => list?.map(({ id }) => id).join();
const MISSED = 'GET unacknowledged=true&unanswered=true&role=CALLEE';

test('a load brings the recent records and every missed call that nobody has looked at', async () => {
  await findService();
  // The date lets 5 and 4 through. The second question brings 5 and 2, of which 5 is already held,
  // so 2 alone is added behind them: 5,4,2.
  client.getHistory({ afterDate: '2016-09-12T00:00:00.000Z', limit: 200 }, true, failed);
  await seconds(1);
  expect(asked()).toEqual(['GET afterDate=2016-09-12T00:00:00.000Z&limit=200', MISSED]);
  expect(told.map(ids)).toEqual(['5,4,2']);
  expect(told[0]?.[1]).toMatchObject({ recordId: '4', answered: 'true', remoteParties: [{ phoneNumber: '5001' }] });
  // Without a forced refresh the caller gets the very array that was announced, not a copy.
  expect(client.getHistory(undefined, false)).toBe(told[0]);
  // The limit cuts the first answer to 5 and 4, yet the older missed call 2 still comes in through
  // the second question.
  client.getHistory({ limit: 2 }, true, failed);
  await seconds(1);
  expect([asked()[0], ids(client.getComLogArray())]).toEqual(['GET limit=2', '5,4,2']);
  expect(failed).not.toHaveBeenCalled();
});

test('a failed load keeps the list, a failed second question only what it would have added', async () => {
  await findService();
  client.getHistory({}, true);
  await seconds(1);
  // The first question fails here, so the second is never asked, nothing is announced and the five
  // records stay.
  services.services.rest('GET', '/1.0/comlog', new Refusal('BUSY', 'later'));
  client.getHistory({}, true, failed);
  await seconds(1);
  expect(failed.mock.calls).toEqual([[{ resultCode: 'BUSY', comment: 'later' }]]);
  expect([told.length, ids(client.getComLogArray())]).toEqual([1, '5,4,3,2,1']);
  // Handed out one per request: the first two serve one load with its question for missed calls,
  // the third begins the next load. After that `shift` gives undefined, which adds no missed
  // calls.
  const answers = [
    { comHistoryRecords: [null, { recordId: 9, medias: ['IM', 'AUDIO'] }, { medias: ['AUDIO'] }, { medias: 8 }] },
    new Refusal('BUSY'),
    {},
  ];
  services.services.rest('GET', '/1.0/comlog', () => answers.shift());
  client.getHistory({}, true, failed);
  await seconds(1);
  // Record 9 gives two entries, one for each medium. Null and the record whose medias are no array
  // are dropped when the answer is read, and the one without an id gives no entry.
  expect(told.map(ids)).toEqual(['5,4,3,2,1', '9,9']);
  client.getHistory({}, true, failed);
  await seconds(1);
  expect(told.map(ids)).toEqual(['5,4,3,2,1', '9,9', '']);
  // The one call is from the refused first question. A refused question for missed calls is logged
  // and doesn't reach the callback.
  expect(failed).toHaveBeenCalledOnce();
});

test("another user doesn't get the list, even when his own can't be loaded", async () => {
  await findService();
  client.getHistory({}, true);
  await seconds(1);
  expect(client.getComLogArray()).toHaveLength(5);
  services.core.user.replace();
  // Asks without a refresh, so nothing is loaded that could hide records left over from the user
  // before.
  expect(client.getHistory(undefined, false)).toEqual([]);
});

test('a load finds the service by itself, and waits for its address', async () => {
  // With the locators silenced no address comes, and the load keeps trying every 500 ms. Once the
  // mock is restored, a later attempt asks for the address in earnest and a following one loads.
  const locators = vi.spyOn(services.core, 'getRESTLocators').mockImplementation(() => {});
  client.getHistory({ limit: 1 }, true);
  await seconds(3);
  expect([asked(), told]).toEqual([[], []]);
  locators.mockRestore();
  await seconds(2);
  expect(told.map(ids)).toEqual(['5,2']);
});

test('a load gives up after 16 attempts, and the next ones at once until the address has come', async () => {
  const locators = vi.spyOn(services.core, 'getRESTLocators').mockImplementation(() => {});
  client.getHistory({}, true, failed);
  // Attempts run at 0, 0.5, 1 seconds and so on, so the 15th is at 7.0 and the 16th, at 7.5, is
  // still to come.
  await seconds(7.4);
  expect(locators).toHaveBeenCalledTimes(15);
  await seconds(10);
  expect(locators).toHaveBeenCalledTimes(16);
  expect(services.host.log.at(-1)).toContain('We never had the URL of UCL using REST locator');
  // The count of attempts isn't reset by giving up, so this load asks for the address once, as the
  // 17th attempt, and fails without waiting.
  client.getHistory({}, true, failed);
  await seconds(10);
  expect(locators).toHaveBeenCalledTimes(17);
  expect(failed.mock.calls).toEqual(Array(2).fill([expect.objectContaining({ resultCode: 'UNSENT' })]));
});

test('only who asks for it deletes everything', async () => {
  const done = vi.fn();
  // Refused although it names everything, because the address isn't known yet. It is the first of
  // the five refusals counted below.
  client.deleteHistory({ deleteAll: true }, done);
  await findService();
  // None of these names a record: the empty id is filtered out, and `deleteAll` counts when it is
  // exactly true. Sent on, an empty list of ids would delete all records.
  for (const request of [{}, { recordIdArray: [] }, { recordIdArray: [''] }, { deleteAll: false }]) {
    client.deleteHistory(request, done);
  }
  await seconds(1);
  expect(asked()).toEqual([]);
  expect(done.mock.calls).toEqual(Array(5).fill([expect.objectContaining({ resultCode: 'UNSENT' })]));
  done.mockClear();
  client.deleteHistory({ recordIdArray: ['5', 4, '3&limit=1'] }, done);
  await seconds(1);
  client.deleteHistory({ deleteAll: true, recordIdArray: ['2'] }, done);
  await seconds(1);
  // The separators within an id are encoded, so it can't add a parameter to the query, while the
  // commas between ids stay. With `deleteAll` the named record 2 is ignored and the list is empty.
  expect(asked()).toEqual(['DELETE recordIdList=5,4,3%26limit%3D1', 'DELETE recordIdList=']);
  services.services.rest('DELETE', '/1.0/comlog', new Refusal('NO', 'why'));
  client.deleteHistory({ deleteAll: true }, done);
  await seconds(1);
  expect(done.mock.calls).toEqual([[undefined], [undefined], [{ resultCode: 'NO', comment: 'why' }]]);
});

test('what the server tells of single records changes the list that others hold', async () => {
  await findService();
  const both = { recordId: 7, medias: ['AUDIO', 'IM'] };
  // Both questions of the load get this answer. The second adds nothing, as its ids are already
  // held, so the list is 7,7,6,6.
  services.services.rest('GET', '/1.0/comlog', { comHistoryRecords: [both, { ...both, recordId: 6 }] });
  client.getHistory({}, true);
  await seconds(1);
  // The prefix is stripped, and both the call and the messages of record 7 change, in the list
  // already handed out.
  client.updateAcknowledgedItemInComLogArray('im_7', 'false');
  expect(told[0]?.map(({ acknowledged }) => acknowledged)).toEqual(['false', 'false', 'true', undefined]);
  client.deleteItemInComLogArray('im_7');
  client.deleteItemInComLogArray('8');
  // Record 8 isn't in the list, so deleting it changes nothing. The array is still the announced
  // one, shortened in place.
  expect([ids(told[0]), client.getComLogArray() === told[0]]).toEqual(['6,6', true]);
});

test('a load shows which records are gone, as far back as it names them all', async () => {
  await findService();
  /** Which of these are gone: a record that it names, two others, and one from before 1 September. */
  const gone = async (records: unknown, params: { limit: number; afterDate?: string } = { limit: 3 }) => {
    services.services.rest('GET', '/1.0/comlog', () => ({ comHistoryRecords: records }));
    client.getHistory(params, true);
    await seconds(1);
    // The days on which the records begin. `isGone` compares them with the time from which the
    // answer covers everything.
    const days = { 5: '2016-09-13', 6: '2016-09-12', 7: '2016-09-08', 8: '2016-08-01' };
    return Object.entries(days).flatMap(([id, day]) => (client.isGone(id, Date.parse(day)) ? id : []));
  };
  const [call, video] = [
    { recordId: 5, medias: ['AUDIO'] },
    { recordId: 4, medias: ['VIDEO'] },
  ];
  // It has lasted for days.
  const long = { recordId: 3, beginDate: '2016-09-01', endDate: '2016-09-10T10:00:00Z' };
  expect(await gone([call])).toEqual(['6', '7', '8']);
  expect(await gone([])).toEqual(['5', '6', '7', '8']);
  expect(await gone([call], { limit: 3, afterDate: '2016-09-01' })).toEqual(['6', '7']);
  // Three records reach the limit, so the answer may be cut and covers the time since the oldest
  // known end, 10 September. Record 7 began on the 8th and stays undecided. Counting from the
  // begin of the long record, 1 September, would wrongly report it as gone.
  expect(await gone([call, video, long])).toEqual(['6']);
  // One record without an id is enough to make the answer prove nothing, since the missing id
  // could be any of those asked for.
  for (const unreadable of [undefined, [call, null], [call, {}]]) expect(await gone(unreadable)).toEqual([]);
});
