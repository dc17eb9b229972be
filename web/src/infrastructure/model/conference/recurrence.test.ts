/*
 * Checks which dates a CRecurrence yields, how it writes itself as a pattern, what it answers
 * about given moments, and how a number of occurrences sets its end. Rules are mostly built from
 * readable local times, and the dates they give are turned back into such text for comparison. For
 * the large table a rule's own cursor is walked from its first date until it can't move on, which
 * uses the rule up, so each row has its own.
 */
import { afterAll, describe, expect, test, vi } from 'vitest';
import { digits } from '../../dates';
import { CRecurrence, type RecurrenceParameters } from './recurrence';

// Must run while the module loads: the table below builds its rules when the tests are collected,
// before a beforeAll hook would run. The rows about summer time need a zone that skips 02:00 to
// 03:00 on 2024-03-31.
vi.stubEnv('TZ', 'Europe/Paris');
afterAll(() => void vi.unstubAllEnvs());

/** Reads a local time such as "2024-03-29 02:30". */
const at = (text: string) => new Date(text.replace(' ', 'T'));
/**
 * Shows minutes at the finest, so seconds in a date never make a comparison fail. An undefined
 * date stays undefined.
 */
const local = (date: Date | undefined) =>
  date &&
  `${date.getFullYear()}-${digits(date.getMonth() + 1)}-${digits(date.getDate())} ${digits(date.getHours())}:${digits(date.getMinutes())}`;
/**
 * Seven flags with Sunday first, whatever the order of the arguments: days(3, 1) marks Monday and
 * Wednesday.
 */
const days = (...chosen: number[]) => [0, 1, 2, 3, 4, 5, 6].map((day) => chosen.includes(day));
const rule = (type: string, start: string, end: string, more: RecurrenceParameters = {}) =>
  new CRecurrence({ type, start: at(start), end: at(end), ...more });

/**
 * Reads the date before the first step, since a new rule already stands on its first occurrence.
 * The loop ends only when next() returns false.
 */
function starts(recurrence: CRecurrence): (string | undefined)[] {
  const found = [local(recurrence.getDate())];
  while (recurrence.next()) found.push(local(recurrence.getDate()));
  return found;
}

/** The days and hours on which a rule occurs, "03-29 14:05"; equal hours are named once. */
function calendar(recurrence: CRecurrence): string {
  let lastTime = '';
  const texts = starts(recurrence).map((text = '') => {
    const [day, time = ''] = text.slice(5).split(' ');
    // The hour shows up again when it changes, which makes a clock change visible: 03-30 at 02:30
    // gives "03-30", the next day "03-31 03:30", then "04-01 02:30".
    const shown = time === lastTime ? day : `${day} ${time}`;
    lastTime = time;
    return shown;
  });
  return texts.join(', ');
}

describe('occurrences', () => {
  // The end is exclusive: the first row stops before 04-02 02:30. A day that a month lacks rolls
  // over, and the next step counts from the month reached: January 31 leads to "February 31",
  // which is 03-02 in a leap year, then to "April 31", which is 05-01. An interval of several
  // months counts from the first match: the second Tuesday of October 2024 is the 8th, before the
  // start on the 15th, so 11-12 comes first, then 01-14.
  test.each<[string, CRecurrence, string]>([
    [
      'every day, over the night without 02:30',
      rule('daily', '2024-03-29 02:30', '2024-04-02 02:30'),
      '03-29 02:30, 03-30, 03-31 03:30, 04-01 02:30',
    ],
    [
      'every third day, over the end of summer time',
      rule('daily', '2024-10-24 09:00', '2024-10-31 00:00', { interval: 3 }),
      '10-24 09:00, 10-27, 10-30',
    ],
    [
      'every second week on Monday and Wednesday, over the start of summer time',
      rule('weekly', '2024-03-18 14:05', '2024-04-18 00:00', { interval: 2, daylist: days(1, 3) }),
      '03-18 14:05, 03-20, 04-01, 04-03, 04-15, 04-17',
    ],
    [
      'a week that begins on Wednesday and a year that ends',
      rule('weekly', '2024-12-25 08:00', '2025-01-07 00:00', { daylist: days(1, 3) }),
      '12-25 08:00, 12-30, 01-01, 01-06',
    ],
    [
      'weekdays, over a leap day',
      rule('weekdays', '2024-02-24 10:00', '2024-03-02 00:00'),
      '02-26 10:00, 02-27, 02-28, 02-29, 03-01',
    ],
    [
      'one day of the week',
      rule('weekly', '2023-02-26 10:00', '2023-03-14 00:00', { daylist: 2 }),
      '02-28 10:00, 03-07',
    ],
    [
      'the 10th, from the 15th on',
      rule('monthly', '2024-01-15 10:00', '2024-05-01 00:00', { recur_date: 10 }),
      '02-10 10:00, 03-10, 04-10',
    ],
    [
      'the 29th in a common year, which then falls into March',
      rule('monthly', '2023-01-29 10:00', '2023-05-01 00:00', { recur_date: 29 }),
      '01-29 10:00, 03-01, 04-29',
    ],
    [
      'the 31st, which falls into the month after a short one',
      rule('monthly', '2024-01-31 10:00', '2024-09-30 00:00', { recur_date: 31 }),
      '01-31 10:00, 03-02, 05-01, 07-01, 08-31',
    ],
    [
      'the last Friday, every month',
      rule('monthly_by_week', '2024-02-01 10:00', '2024-07-01 00:00', { week: 5, daylist: 5 }),
      '02-23 10:00, 03-29, 04-26, 05-31, 06-28',
    ],
    [
      'the last Thursday of a February with five',
      rule('monthly_by_week', '2024-02-29 10:00', '2024-05-01 00:00', { week: 5, daylist: 4 }),
      '02-29 10:00, 03-28, 04-25',
    ],
    [
      'the second Tuesday, from a day after it on, every second month',
      rule('monthly_by_week', '2024-10-15 10:00', '2025-04-01 00:00', { week: 2, interval: 2, daylist: 2 }),
      '11-12 10:00, 01-14, 03-11',
    ],
    ['once, as every year', rule('yearly', '2024-02-29 10:00', '2030-01-01 00:00'), '02-29 10:00'],
    [
      'every day, with an interval back in time',
      rule('daily', '2024-01-01 10:00', '2024-01-03 00:00', { interval: -1 }),
      '01-01 10:00, 01-02',
    ],
    ['never, on no day of the week', rule('weekly', '2024-01-01 10:00', '2024-03-01 00:00'), '01-01 10:00'],
  ])('%s', (_title, recurrence, expected) => {
    expect(calendar(recurrence)).toBe(expected);
  });

  test('an empty rule has none', () => {
    const empty = new CRecurrence();
    empty.first();
    // The elements are evaluated in order, so the date is read after a step that had nowhere to
    // go.
    expect([empty.next(), empty.getDate(), empty.getPattern(), empty.setNumOccurrences(2, 1)]).toEqual([
      false,
      undefined,
      undefined,
      false,
    ]);
  });
});

// Numbers may come as text, and an interval that is no number counts as 1. By week of the month
// only the first chosen day is written: Tuesday and Friday give TUE.
test.each<[RecurrenceParameters, string | undefined]>([
  [{ type: 'daily', interval: '2' }, 'D-2'],
  [{ type: 'weekly', interval: 2, daylist: days(3, 1) }, 'W-2-MON-WED'],
  [{ type: 'weekdays', interval: 'x' }, 'W-1-MON-TUE-WED-THU-FRI'],
  [{ type: 'monthly', recur_date: '31' }, 'M-1-31'],
  [{ type: 'monthly_by_week', week: 5, daylist: days(2, 5) }, 'N-1-5-TUE'],
  [{ type: 'yearly' }, undefined],
])('%j is written as %s', (parameters, pattern) => {
  expect(new CRecurrence(parameters).getPattern()).toBe(pattern);
});

test('questions about dates leave the cursor where it is', () => {
  const daily = rule('daily', '2024-03-30 10:00', '2024-04-02 10:00', { duration: 1800 });
  // Moves off the first occurrence, so that a question that reset the cursor would show at the end
  // of the test.
  daily.next();
  const around = (date: string) => [local(daily.previousFrom(at(date))), local(daily.nextFrom(at(date)))];
  expect(around('2024-03-29 10:00')).toEqual([undefined, '2024-03-30 10:00']);
  expect(around('2024-03-30 10:00')).toEqual([undefined, '2024-03-31 10:00']);
  // A moment that is itself an occurrence counts as previous, while nextFrom looks strictly later.
  expect(around('2024-03-31 10:00')).toEqual(['2024-03-31 10:00', '2024-04-01 10:00']);
  expect(around('2024-04-01 12:00')).toEqual(['2024-04-01 10:00', undefined]);
  expect(around('2024-05-01 12:00')).toEqual(['2024-04-01 10:00', undefined]);
  const isActive = ['03-31 09:59', '03-31 10:00', '03-31 10:30', '04-02 10:00'].map((time) =>
    daily.isActiveOn(at(`2024-${time}`)),
  );
  // An occurrence lasts 1800 seconds with both ends included, so 10:30 is still active. On 04-02
  // the rule is over.
  expect(isActive).toEqual([false, true, true, false]);
  // This variant takes seconds since the epoch; one second past 10:30 is too late.
  expect(daily.isActiveOnUTC(at('2024-03-31 10:30').getTime() / 1000 + 1)).toBe(false);
  expect(local(daily.getDate())).toBe('2024-03-31 10:00');
  // A copy takes over the duration but starts at the first occurrence, not at the original's
  // cursor.
  const copy = new CRecurrence(daily);
  expect([local(copy.getDate()), copy.duration]).toEqual(['2024-03-30 10:00', 1800]);
});

test('a number of occurrences ends the rule with the last one, or when the longest time is over', () => {
  const day = 86_400_000;
  // The default builds a fresh rule for each call, as setNumOccurrences changes the rule's end. It
  // runs before that end is read.
  const end = (
    count: number | string,
    longest: number,
    recurrence = rule('daily', '2024-04-01 10:00', '2025-01-01 00:00'),
  ) => [recurrence.setNumOccurrences(count, longest), local(recurrence.end)];
  expect(end(3, 30 * day)).toEqual([true, '2024-04-03 10:00']);
  // The time limit wins here: 30 days after 04-01 is 05-01. A count of 0 is refused and leaves the
  // end alone.
  expect(end('1000000000', 30 * day)).toEqual([true, '2024-05-01 10:00']);
  expect(end(0, day)).toEqual([false, '2025-01-01 00:00']);
  const byWeek = rule('monthly_by_week', '2024-04-10 10:00', '2025-01-01 00:00', { week: 1, daylist: 1 });
  // April's first Monday is before the start, so the two occurrences are 05-06 and 06-03. The
  // cursor is on the first of them afterwards.
  expect(end(2, 200 * day, byWeek)).toEqual([true, '2024-06-03 10:00']);
  expect(local(byWeek.getDate())).toBe('2024-05-06 10:00');
});
