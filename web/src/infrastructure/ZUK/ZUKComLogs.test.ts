/*
 * Tests the call history client against a served list of 50 calls, watching both the requests it
 * sends and the pages it announces. A look returns at once what the cache holds and may start a
 * fetch, whose arrival is announced on the hub. The tests therefore look, let time pass with
 * seconds(), and then compare requests and announcements. Reading the requests also empties their
 * record, so each check covers only what came since the last one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CommunicationLog, type HistoryCall, serveHistory } from '../../../../dev/server/services/history';
import { Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import type { ZUKComLogs } from './ZUKComLogs';

/**
 * Every tenth call is unanswered, starting with the first: ids 1, 11, 21, 31 and 41, which are the
 * five missed calls expected below.
 */
const CALLS: HistoryCall[] = Array.from({ length: 50 }, (_, index) => ({
  id: String(index + 1),
  date: '2016-02-28T10:00:00Z',
  answered: index % 10 > 0,
}));

let services: Services;
let client: ZUKComLogs;
/** What the client has announced. */
let told: unknown[];

beforeEach(async () => {
  services = await startServices({ api: '7.3' });
  services.core.breakAndDoNotRestartKeepAlive();
  serveHistory(services.services, new CommunicationLog(services.services, CALLS));
  client = services.core.getComLogs();
  told = [];
  const hub = services.core.getHub();
  hub.listen(client.E_CALLS_UP, (page) => told.push(`calls ${page}`));
  hub.listen(client.E_MISSED_UP, (page) => told.push(`missed ${page}`));
  hub.listen(client.E_COMLOG_ERROR, (error) => told.push(error));
  return () => vi.useRealTimers();
});

/**
 * Removes the session and login from each body and reduces a record query to its filter, so that
 * expectations can be written briefly.
 */
const asked = () =>
  services
    .asked()
    .map((body) => body.replace('<fwSessionId>SID</fwSessionId><loginName>al</loginName>', ''))
    .map((body) => body.replace(/^<getCallRecordsByFilterRequest>(.*)<\/.*>$/, '$1'));

/**
 * The index counts records, not pages: page 2 of 20 starts at 40, and page 1 of 100 at 100.
 */
const page = (index: number, size = 20) => `<index>${index}</index><nbItems>${size}</nbItems>`;
const MISSED = `<direction>IN</direction><unanswered>true</unanswered>${page(0)}`;

test('a forced look always fetches, and tells whether the page was fresh', async () => {
  const look = (force?: boolean) => {
    const { datas, uptodate } = client.getCallsHistory(0, force);
    return [datas.length, uptodate];
  };
  // The second look finds a fetch under way and sends nothing, while the forced third sends its
  // own; hence two requests and two announcements.
  expect([look(), look(), look(true)]).toEqual([
    [0, false],
    [0, false],
    [0, false],
  ]);
  await seconds(1);
  expect([asked(), told]).toEqual([
    [page(0), page(0)],
    ['calls 0', 'calls 0'],
  ]);
  // The forced look still reports the page as fresh and then starts a fetch, so the look after it
  // gets the same 20 records marked as not fresh.
  expect([look(), look(true), look()]).toEqual([
    [20, true],
    [20, true],
    [20, false],
  ]);
  await seconds(1);
  client.clearCallsHistory(0);
  // Clearing takes away the freshness but keeps the records, so there is something to show while
  // the page is fetched again.
  expect(look()).toEqual([20, false]);
  // What is on its way when the cache is cleared is kept, but doesn't count as fresh.
  client.clearAllCache();
  await seconds(1);
  expect(look()).toEqual([20, false]);
  await seconds(1);
  // One request each for the forced look, the look after clearing the page and the look after
  // clearing the whole cache.
  expect(asked()).toHaveLength(3);
  expect(client.getCallsHistory(0).datas[0]).toMatchObject({ id: '1', answered: 'false', outgoing: 'false' });
});

test('missed calls are a list of their own, recent calls are none', async () => {
  // Half past midnight on 1 March (months count from 0) in a leap year, so yesterday's midnight is
  // that of 29 February.
  vi.setSystemTime(new Date(2016, 2, 1, 0, 30));
  client.getMissedHistory(0);
  client.getCallsHistorySinceYesterdayAtMidNight(0, true);
  await seconds(1);
  expect(asked()).toEqual([MISSED, `${page(0)}<afterDate>2016-02-29T00:00:00.000Z</afterDate>`]);
  expect(told).toEqual(['missed 0', 'calls 0']);
  // All calls date from 28 February, so the query for recent calls brought an empty page. It took
  // the place of page 0 in the call list, which is now fresh and empty.
  expect([client.getMissedHistory(0).datas.length, client.getCallsHistory(0)]).toEqual([
    5,
    { datas: [], uptodate: true },
  ]);
  client.clearMissedHistory(0);
  client.setPagesSize(100);
  client.getCallsHistory(1);
  client.getMissedHistory(0);
  await seconds(1);
  expect(asked()).toEqual([page(100, 100), MISSED.replace('20', '100')]);
});

test('a page that could not be fetched is fetched again when forced', async () => {
  services.services.soap('ZukCommunicationLog', 'getCallRecordsByFilter', new Refusal('ERROR_BUSY', 'later'));
  client.getCallsHistory(0);
  await seconds(1);
  // Not forced, so it does not repeat the failed fetch; otherwise a third error would be
  // announced.
  client.getCallsHistory(0);
  services.server.reachable = false;
  client.getCallsHistory(0, true);
  await seconds(10);
  expect(told).toEqual([
    { code: 'ERROR_BUSY', comment: 'later' },
    { code: 'error', comment: 'The connection was cut' },
  ]);
});

test('a deletion fetches the pages that held the record, whatever the server answered', async () => {
  client.getCallsHistory(2);
  await seconds(1);
  services.services.soap('ZukCommunicationLog', 'deleteCallRecords', new Refusal('NO'));
  // Empties the record of requests, so the next check starts with the deletion.
  asked();
  client.deleteCallLog('46');
  await seconds(1);
  expect(asked()).toEqual(['<deleteCallRecordsRequest><recordId>46</recordId></deleteCallRecordsRequest>', page(40)]);
  // Record 1 belongs to page 0, which was never fetched, so the deletion is the only request.
  client.deleteCallLog('1');
  await seconds(1);
  expect(asked()).toHaveLength(1);
  // No record is named here, and the first page of both lists is fetched.
  client.findAndDelete('true', 'IN');
  await seconds(1);
  expect(asked()).toEqual([
    '<findAndDeleteCallRecordsRequest><direction>IN</direction><unanswered>true</unanswered></findAndDeleteCallRecordsRequest>',
    MISSED,
    page(0),
  ]);
});

test('calls are acknowledged in the order given', async () => {
  const done = vi.fn();
  client.acknowledge(['2', '1'], done);
  client.acknowledge([]);
  await seconds(1);
  expect(asked()[0]).toBe(
    '<acknowledgeCallRecordsRequest><recordId>2</recordId><recordId>1</recordId></acknowledgeCallRecordsRequest>',
  );
  services.services.soap('ZukCommunicationLog', 'acknowledgeCallRecords', new Refusal('NO', 'why'));
  client.acknowledge(['1'], done);
  await seconds(1);
  // Success calls back with two undefined values, a refusal with its code and comment as the first
  // argument.
  expect(done.mock.calls).toEqual([[undefined, undefined], [{ resultCode: 'NO', comment: 'why' }]]);
});
