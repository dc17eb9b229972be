/*
 * Runs the request register on fake timers and checks every way in which a request ends there: its
 * answer, its time-out, a later one under the same id, or `forget`. The manager is reduced to two
 * mocks, and `report` shows whether a time-out was reported or went to the request's own
 * `expired`. That mock outlives the tests, so it is cleared before each, while the register is
 * made anew.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startLog } from '../../../dev/testing/platform';
import type { CManager } from './manager';
import { PendingRequests } from './pendingRequests';

interface Creation {
  requestId: string;
  apiName: 'create';
  apiParams: { info: { userid: string } };
}
interface Deletion {
  requestId: string;
  apiName: 'delete';
  apiParams: { userid: string };
}

const report = vi.fn();
let requests: PendingRequests<Creation | Deletion>;

beforeEach(async () => {
  vi.useFakeTimers();
  await startLog();
  report.mockClear();
  requests = new PendingRequests({ report, operationFailed: vi.fn() } as unknown as CManager<never>);
});
afterEach(() => vi.useRealTimers());

const create = (requestId: string, userid = 'bo'): Creation => ({
  requestId,
  apiName: 'create',
  apiParams: { info: { userid } },
});

test('a request ends once: with its answer, or with its time', () => {
  const expired = vi.fn();
  requests.file(create('1'));
  requests.file(create('2'), 20_000);
  requests.file(create('3'), 5000, expired);
  requests.file(create('4'), 0, expired);
  expect(requests.complete('1')).toMatchObject({ requestId: '1' });
  expect([requests.complete('1'), requests.complete(undefined)]).toEqual([undefined, undefined]);
  // By 19,999 ms the requests of 5 s and of 10 s are over, and '2' has one millisecond left.
  vi.advanceTimersByTime(19_999);
  // The one without a time of its own has the usual 10 s.
  expect(expired.mock.calls).toEqual([[create('3')], [create('4')]]);
  expect([report.mock.calls.length, requests.get('3')]).toEqual([0, undefined]);
  vi.advanceTimersByTime(1);
  const error = { calledApi: 'create', calledApiParameters: { info: { userid: 'bo' } } };
  const details = { comment: 'Timeout on called API create', requestId: '2' };
  expect(report.mock.calls).toMatchObject([[error, details]]);
  expect(requests.complete('2')).toBeUndefined();
});

test('an equal request is found though the first one has changed meanwhile, and a time-out ends only its own', () => {
  const first = create('1');
  requests.file(first);
  // The search compares with the copy made at filing, so 'bo' still matches, yet the result is the
  // filed object itself.
  first.apiParams.info.userid = 'changed';
  expect(requests.findEqual('create', { info: { userid: 'bo' } })).toBe(first);
  expect(requests.findEqual('create', { info: { userid: 'changed' } })).toBeUndefined();
  expect(requests.find('delete', () => true)).toBeUndefined();
  vi.advanceTimersByTime(5000);
  // Filing '1' again stops the first watchdog, due at 10 s. The new one runs until 15 s, so it
  // still waits at 10 s.
  requests.file(create('1', 'cy'));
  vi.advanceTimersByTime(5000);
  expect(requests.get('1')).toEqual(create('1', 'cy'));
  requests.forget();
  vi.advanceTimersByTime(10_000);
  expect([requests.get('1'), report.mock.calls]).toEqual([undefined, []]);
});
