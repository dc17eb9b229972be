import type { SerializeRecord } from '../../storage/serialize';

const DAYS = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'] as const;
/** Monday to Friday. */
export const WEEKDAYS: DayFlags = [false, true, true, true, true, true, false];

/** In seconds since 1970 UTC. */
export interface Occurrence {
  start: number;
  end: number;
}

/** One flag for each weekday, Sunday first. */
export type DayFlags = readonly (boolean | number)[];

export interface RecurrenceParameters {
  /** "daily", "weekly", "weekdays", "monthly", "monthly_by_week"; the yearly types occur once. */
  type?: string;
  start?: Date | number | string;
  end?: Date | number | string;
  interval?: number | string;
  duration?: number;
  recur_date?: number | string;
  week?: number | string;
  /** A number stands for that weekday alone. */
  daylist?: DayFlags | number;
  occurrences?: readonly Occurrence[];
}

/**
 * The rule of a recurring conference. Its occurrences start on or after `start`, at the time of day of `start`, and before
 * `end`. Days are the phone's local ones, and a day beyond its month's end falls into the next month.
 */
export class CRecurrence {
  type?: string;
  start?: Date;
  end?: Date;
  /** Every how many days, weeks or months. */
  interval = 1;
  /** Seconds. */
  duration = 3600;
  /** The day of the month of a monthly rule. */
  recur_date?: number = 1;
  /** The week of the month of a monthly rule by week; 5 is the last one. */
  week?: number = 1;
  daylist: DayFlags = [];
  /** The next occurrences, as the server lists them. */
  occurrences?: Occurrence[];
  #starts: Iterator<Date> = [][Symbol.iterator]();
  #cursor?: Date;

  /** Given another rule, makes a copy of it, whose cursor stands on the first occurrence. */
  constructor(parameters?: RecurrenceParameters) {
    if (parameters) this.set(parameters);
  }

  get _sSerialize(): SerializeRecord {
    return { afterRestore: () => this.first() };
  }

  set(parameters: RecurrenceParameters): void {
    const { type, start, end, daylist, occurrences } = parameters;
    this.type = type === 'weekdays' ? 'weekly' : type;
    this.start = start === undefined ? undefined : new Date(start);
    this.end = end === undefined ? undefined : new Date(end);
    // A rule that went back in time would never come to its end.
    this.interval = Math.max(integer(parameters.interval) ?? 1, 1);
    this.recur_date = integer(parameters.recur_date);
    this.week = integer(parameters.week);
    this.duration = parameters.duration || 3600;
    this.occurrences = occurrences?.map((occurrence) => ({ ...occurrence }));
    if (type === 'weekdays') this.daylist = WEEKDAYS;
    else this.daylist = typeof daylist === 'number' ? DAYS.map((_, day) => day === daylist) : [...(daylist ?? [])];
    this.first();
  }

  /** Puts the cursor on the first occurrence. */
  first(): void {
    this.#starts = this.#allStarts();
    this.#cursor = undefined;
    this.next();
  }

  /** Moves the cursor to the next occurrence. False when that isn't before the end of the rule, or when there is none. */
  next(): boolean {
    const { done, value } = this.#starts.next();
    if (done) return false;
    this.#cursor = value;
    return this.#isBeforeEnd(value);
  }

  getDate(): Date | undefined {
    return this.#cursor && new Date(this.#cursor);
  }

  /** The rule as the conferencing interface writes it. */
  getPattern(): string | undefined {
    const { interval, recur_date, week } = this;
    const days = DAYS.filter((_, day) => this.daylist[day]);
    switch (this.type) {
      case 'daily':
        return `D-${interval}`;
      case 'weekly':
        return ['W', interval, ...days].join('-');
      case 'weekdays':
        return 'D-WE';
      case 'monthly':
        return `M-${interval}-${recur_date}`;
      case 'monthly_by_week':
        return `N-${interval}-${week}-${days[0]}`;
      default:
        return undefined;
    }
  }

  /** The start of the first occurrence after the date. */
  nextFrom(date: Date): Date | undefined {
    if (!this.#isBeforeEnd(date)) return undefined;
    for (const start of this.#startsWithin()) if (start > date) return start;
    return undefined;
  }

  /** The start of the last occurrence that has begun by the date; undefined up to the moment at which the first one begins. */
  previousFrom(date: Date): Date | undefined {
    let previous: Date | undefined;
    for (const start of this.#startsWithin()) {
      if (start > date || (!previous && start.getTime() === date.getTime())) break;
      previous = start;
    }
    return previous;
  }

  isActiveOnUTC(seconds: number): boolean {
    for (const date of this.#startsWithin()) {
      const start = date.getTime() / 1000;
      if (start > seconds) return false;
      if (seconds <= start + this.duration) return true;
    }
    return false;
  }

  isActiveOn(date: Date): boolean {
    return this.isActiveOnUTC(date.getTime() / 1000);
  }

  /** Ends the rule at the start of its `num`th occurrence, or `max_duration` milliseconds after its start if that is earlier. */
  setNumOccurrences(num: number | string, max_duration: number): boolean {
    const count = integer(num);
    if (!count || !this.start) return false;
    const latest = new Date(this.start.getTime() + max_duration);
    let last = this.start;
    let passed = 0;
    for (const start of this.#allStarts()) {
      last = start;
      if (++passed >= count || !(start <= latest)) break;
    }
    this.end = new Date(last > latest ? latest : last);
    return true;
  }

  #isBeforeEnd(date: Date): boolean {
    return this.end !== undefined && date < this.end;
  }

  /** The first occurrence counts even in a rule that ends with it. */
  *#startsWithin(): Generator<Date, void> {
    let isFirst = true;
    for (const start of this.#allStarts()) {
      if (!isFirst && !this.#isBeforeEnd(start)) return;
      isFirst = false;
      yield start;
    }
  }

  /** Every start, without an end. Each is counted from the first: summer time moves only one that falls into its gap. */
  *#allStarts(): Generator<Date, void> {
    const { start, interval } = this;
    if (!start) return;
    const [year, month, day] = [start.getFullYear(), start.getMonth(), start.getDate()];
    const on = (month: number, day: number) =>
      new Date(year, month, day, start.getHours(), start.getMinutes(), start.getSeconds(), start.getMilliseconds());
    switch (this.type) {
      case 'daily':
        for (let next = day; ; next += interval) yield on(month, next);
      case 'weekly': {
        const firstWeek = DAYS.map((_, later) => day + later).filter((day) => this.daylist[on(month, day).getDay()]);
        if (!firstWeek.length) break;
        for (let week = 0; ; week += interval) for (const day of firstWeek) yield on(month, day + 7 * week);
      }
      case 'monthly': {
        const date = this.recur_date ?? Number.NaN;
        let next = on(date < day ? month + 1 : month, date);
        for (;;) {
          yield next;
          // When a date has fallen into the next month, the interval is counted from that month.
          next = on(12 * (next.getFullYear() - year) + next.getMonth() + interval, date);
        }
      }
      case 'monthly_by_week': {
        let next = this.#dayByWeek(year, month) < day ? month + 1 : month;
        for (; ; next += interval) yield on(next, this.#dayByWeek(year, next));
      }
    }
    yield new Date(start);
  }

  /** The day of the month on which the chosen weekday of the chosen week falls. */
  #dayByWeek(year: number, month: number): number {
    const week = this.week ?? Number.NaN;
    let first = 1;
    while (first < 7 && !this.daylist[new Date(year, month, first).getDay()]) first++;
    const fifth = first + 28;
    const lastOfMonth = new Date(year, month + 1, 0).getDate();
    return week >= 5 && fifth <= lastOfMonth ? fifth : first + 7 * (Math.min(week, 4) - 1);
  }
}

export function integer(value: number | string | undefined): number | undefined {
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? undefined : number;
}
