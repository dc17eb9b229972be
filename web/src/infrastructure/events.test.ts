/*
 * Checks the event bus mainly through the order of calls: small subscribers append their name to a
 * shared list, which the tests compare with what they expect. The log is started once for all
 * tests, while the bus and the list are made anew for each, so subscription ids begin at 1 every
 * time. The setting for thrown errors and the real clock are restored after each test, since both
 * outlive a single bus.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type RecordingHost, startLog } from '../../../dev/testing/platform';
import { type AnyEvents, CEventDispatcher, CUnsubscribeAll, event, events_config, inherrit } from './events';

const EVENTS = { one: event<[id?: unknown, rank?: unknown]>(), other: event() };

let host: RecordingHost;
let bus: CEventDispatcher<typeof EVENTS>;
let called: string[];
const note =
  (name: string, answer: unknown = true) =>
  () => {
    called.push(name);
    return answer;
  };

beforeAll(async () => {
  ({ host } = await startLog());
});
beforeEach(() => {
  bus = new CEventDispatcher<typeof EVENTS>(EVENTS);
  called = [];
  host.notices.length = 0;
});
afterEach(() => {
  events_config.hide_exceptions = false;
  vi.useRealTimers();
});

test('subscribers are called by priority, then in the order in which they subscribed', () => {
  // Priority 0 falls back to the usual 5, so p0 comes after both p5. Level 12 lies past 9, the
  // last one that a dispatch walks: it gets id 5 but isn't called.
  const ids = [5, 1, 5, 0, 12].map((priority) => bus.subscribe(null, 'one', note(`p${priority}`), undefined, priority));
  expect(ids).toEqual([1, 2, 3, 4, 5]);
  expect(bus.dispatch('one', [])).toBe(true);
  expect(called).toEqual(['p1', 'p5', 'p5', 'p0']);
});

test('filters compare loosely, and a subscriber that returns nothing counts as failed', () => {
  bus.subscribe(null, 'one', note('c1'), 'c1');
  bus.subscribe(null, 'one', note('rank 5'), { 1: 5 });
  // Neither filter matches, and a dispatch that calls nobody counts as succeeded.
  expect(bus.dispatch('one', ['c2', 6])).toBe(true);
  expect(bus.dispatch('one', ['c1', '5'])).toBe(true);
  expect(bus.dispatch('one')).toBe(true);
  expect(called).toEqual(['c1', 'rank 5']);
  // A record without prototype can't be turned into a text.
  expect(bus.dispatch('one', [Object.create(null)])).toBe(true);
  bus.subscribe(null, 'one', note('silent', null));
  expect(bus.dispatch('one', [])).toBe(false);
});

test('a dispatch takes subscriptions as they change under it', () => {
  const late = () => bus.subscribe(null, 'one', note('same level'));
  bus.subscribe(null, 'one', () => {
    // Ends "removed". One ended out of three isn't more than half, so the entry stays in the list
    // and is skipped as inactive.
    bus.unsubscribe('one', 2);
    // The dispatch counted three entries before its first call, so this fourth one isn't heard.
    // Level 9 is looked up only when the loop gets there, so the next one is.
    late();
    bus.subscribe(null, 'one', note('later level'), undefined, 9);
    return bus.dispatch('other');
  });
  bus.subscribe(null, 'one', note('removed'));
  bus.subscribe(null, 'one', note('kept'));
  bus.subscribe(null, 'other', note('nested'));
  bus.dispatch('one', []);
  expect(called).toEqual(['nested', 'kept', 'later level']);
});

test('undeclared names are refused and logged, unless the bus takes their subscriptions', () => {
  const unknown = bus as unknown as CEventDispatcher;
  expect(unknown.subscribe(null, 'x', note('x'))).toBeUndefined();
  expect(unknown.dispatch('x', [])).toBeUndefined();
  // The first ERROR comes from the refused subscription; the dispatch then writes a WARN and two
  // ERROR lines, for the reason and the call stack.
  expect(host.log.map((line) => /- (\w+)\. -/.exec(line)?.[1])).toEqual(['ERROR', 'WARN', 'ERROR', 'ERROR']);

  const open = new CEventDispatcher<AnyEvents>({}, true);
  open.subscribe(null, 'x', note('x'));
  // Such a bus accepts the subscription early, but dispatching still needs the declared name.
  open.addEvent('x');
  expect([open.hasEvent('x'), open.hasEvent('y'), open.dispatch('x', [])]).toEqual([1, 0, true]);
  expect(called).toEqual(['x']);
});

test('a throwing subscriber ends the dispatch, or only itself where failures are hidden', () => {
  bus.subscribe(
    null,
    'one',
    function broken() {
      // Ending itself empties the record, yet the log still names "broken", because the dispatch
      // reads the callback before calling it.
      if (events_config.hide_exceptions) bus.unsubscribe('one', 1);
      throw new Error('oops');
    },
    undefined,
    1,
  );
  bus.subscribe(null, 'one', note('next'));
  expect(bus.dispatch('one', [])).toBeUndefined();
  expect(called).toEqual([]);
  events_config.hide_exceptions = true;
  expect(bus.dispatch('one', [])).toBe(true);
  expect(called).toEqual(['next']);
  expect(host.log.at(-1)).toContain('exception originator name=broken , error message=oops');
});

test('unsubscribeAll drops the subscriptions of an object and its children on every bus', () => {
  const subscriber = Object.assign(new CUnsubscribeAll(), { child: new CUnsubscribeAll() });
  const second = new CEventDispatcher<typeof EVENTS>({ one: EVENTS.one });
  bus.subscribe(subscriber, 'one', note('first'));
  // Each bus counts its own ids, so this is number 1 as well; the bookkeeping has to compare the
  // bus along with the id.
  second.subscribe(subscriber, 'one', note('second'));
  bus.subscribe(subscriber.child, 'one', note('child'));
  subscriber.unsubscribeAll();
  bus.dispatch('one', []);
  second.dispatch('one', []);
  expect(called).toEqual(['child']);
  subscriber.unsubscribeAll(true);
  bus.dispatch('one', []);
  expect(called).toEqual(['child']);
});

test('a coalesced dispatch delivers a burst once, with its last arguments', () => {
  vi.useFakeTimers();
  const seen: unknown[] = [];
  bus.subscribe(null, 'one', (id) => seen.push([id, Date.now() - start]));
  const start = Date.now();
  for (const options of [{ minDelay: 100 }, { key: 'b', minDelay: 100, maxDelay: 120 }]) {
    const from = Date.now();
    for (const id of [1, 2, 3]) {
      bus.dispatch('one', [id], options);
      vi.advanceTimersByTime(50);
    }
    vi.advanceTimersByTime(200);
    // Calls come at 0, 50 and 100 ms. Each restarts the 100 ms delay, which ends at 200; with
    // maxDelay, the timer set by the first call delivers at 120, already with the third argument.
    expect(seen.splice(0)).toEqual([[3, from - start + (options.maxDelay ?? 200)]]);
  }
});

test('inherrit copies class operations too, working for the object they were built with', () => {
  const owner = new (class {
    /**
     * A getter without a setter makes plain assignment throw, so the copy has to define its own
     * property.
     */
    get subscribe(): undefined {
      return undefined;
    }
  })() as unknown as CEventDispatcher<typeof EVENTS>;
  inherrit(owner, bus);
  owner.subscribe(null, 'other', note('copied'));
  bus.dispatch('other', []);
  expect(called).toEqual(['copied']);
});
