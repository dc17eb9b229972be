/*
 * Drives a queue with fake timers and reads the outcome from `log`, which both steps write to. A
 * search enters the log 500 ms after its turn comes, so tests move the clock before they look.
 * Each test gets a new queue and an empty log.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SearchQueue } from './searchQueue';

let queue: SearchQueue;
/** The searches that have begun, and those that were given up. */
let log: string[];

beforeEach(() => {
  vi.useFakeTimers();
  log = [];
  queue = new SearchQueue({
    start: ({ searchId }) => log.push(searchId),
    giveUp: ({ searchId }) => log.push(`${searchId} given up`),
  });
});
afterEach(() => vi.useRealTimers());

const add = (searchId: string, searchPriorityLevel: number) =>
  queue.addSearch({ nameSearch: searchId, criteriaSearch: 'ByName', searchId, searchPriorityLevel });

/** Lets the searches run, each until it is done, and gives the order in which they have begun. */
function finish(): string {
  vi.advanceTimersByTime(500);
  while (queue.getCurrentSearch()) {
    queue.currentSearchEndedStartNextSearch();
    vi.advanceTimersByTime(500);
  }
  // Emptying the log here lets the next case start from nothing on the same queue.
  return log.splice(0).join(' ');
}

test('a search may be replaced before its start, and begins anew after one that comes before it', () => {
  // In the last case "c" replaces "b" on level 2, and level 9 is lowered to 4, where "d" and "e"
  // queue.
  const cases: [running: [string, number], added: [string, number][], order: string][] = [
    [['a', 0], [['b', 0]], 'a b'],
    [['a', 1], [['b', 1]], 'a b'],
    [['a', 3], [['b', 0]], 'a b a'],
    [
      ['a', 3],
      [
        ['b', 3],
        ['c', 1],
      ],
      'a c a b',
    ],
    [
      ['a', 2],
      [
        ['b', 3],
        ['c', 1],
        ['d', 2],
        ['e', 0],
      ],
      'a e c d b',
    ],
    [
      ['a', 0],
      [
        ['b', 2],
        ['c', 2],
        ['d', 9],
        ['e', 4],
      ],
      'a c d e',
    ],
  ];
  for (const [running, added, order] of cases) {
    add(...running);
    vi.advanceTimersByTime(500);
    for (const search of added) add(...search);
    expect(finish(), JSON.stringify(added)).toBe(order);
  }
  add('a', 0);
  vi.advanceTimersByTime(499);
  add('b', 0);
  expect(finish()).toBe('b');
  // The level is checked before anything is stored, so nothing is left to run afterwards.
  expect(() => add('c', -1)).toThrow('There is no priority level -1');
  expect(finish()).toBe('');
});

test('a search of which nothing is heard makes room for the next one', () => {
  add('a', 1);
  add('b', 1);
  // "a" starts at 500 and would be given up at 30,500. The sign of life at 30,000 moves that to
  // 60,000, and "b" starts at 60,500.
  vi.advanceTimersByTime(30_000);
  queue.keepCurrent();
  vi.advanceTimersByTime(29_999);
  expect(log).toEqual(['a']);
  vi.advanceTimersByTime(501);
  expect(log).toEqual(['a', 'a given up', 'b']);
  queue.clear();
  vi.advanceTimersByTime(60_000);
  expect(log).toHaveLength(3);
});
