import { CBIXParser, listOf, type XmlRecord } from '../../formats/xmlRecord';
import type { CommandArguments, CQORServer } from '../../server';
import type { SerializeRecord } from '../../storage/serialize';
import { CRecurrence, integer } from './recurrence';

/** Seconds from 1900, where NTP begins to count, to 1970. */
const NTP_OFFSET = 2_208_988_800;

const parser = new CBIXParser();

/** A window of time in one of three forms; the time zones are names. */
export class CBixTime {
  /** Seconds since 1970 UTC. */
  start_utc = 0;
  end_utc = 0;
  /** Seconds since 1900 UTC. */
  start_ntp = 0;
  end_ntp = 0;
  /** Calendar dates: what the phone's local clock would show. */
  start_time?: Date;
  end_time?: Date;
  start_timezone = '';
  end_timezone = '';
  /** As the server names it. */
  timezone?: string;
  /** The form that counts: "utc", "ntp" or "date"; "all" is read as "utc". */
  validMode = 'utc';

  setTime(start: number, end: number, mode: 'utc' | 'ntp'): void;
  setTime(start: Date, end: Date, mode: 'date'): void;
  setTime(start: number | Date, end: number | Date, mode: 'utc' | 'ntp' | 'date'): void {
    const form = mode === 'date' ? 'time' : mode;
    Object.assign(this, { [`start_${form}`]: start, [`end_${form}`]: end });
    this.validMode = mode;
  }

  /** Reads the window out of the element that holds its start and its end. */
  loadTimeFromXml(element: XmlRecord): void {
    const start = parser.getChildWithAttr(element, 'time', 'name', 'start');
    const end = parser.getChildWithAttr(element, 'time', 'name', 'end');
    if (!start || !end) return;
    this.start_utc = integer(start.$attr?.['utc']) ?? 0;
    this.end_utc = integer(end.$attr?.['utc']) ?? 0;
    this.start_ntp = integer(start.$attr?.['ntp']) ?? 0;
    this.end_ntp = integer(end.$attr?.['ntp']) ?? 0;
    if (start.year) this.start_time = readDate(start);
    if (end.year) this.end_time = readDate(end);
    this.validMode = 'utc';
    this.timezone = start.timezone.$text;
  }
}

/** When a conference takes place: once, or by a rule within its window. */
export class CConferenceTime extends CBixTime {
  recurrence?: CRecurrence;
  /** The rule as the server writes it. */
  recur_pattern?: string;
  readonly #server: CQORServer | undefined;

  /** With a server its clock counts, not the phone's. */
  constructor(server?: CQORServer) {
    super();
    this.#server = server;
  }

  get _sSerialize(): SerializeRecord {
    return { constructors: { recurrence: () => new CRecurrence() } };
  }

  copy(): CConferenceTime {
    const { recurrence } = this;
    return Object.assign(new CConferenceTime(this.#server), this, {
      recurrence: recurrence && new CRecurrence(recurrence),
    });
  }

  /** The length of the window in seconds; between calendar dates in milliseconds. */
  getDeltaTime(): number {
    const [start, end] = this.#window() ?? [0, 0];
    return (end - start) * (this.validMode === 'date' ? 1000 : 1);
  }

  isExpired(): boolean {
    const { recurrence } = this;
    const end = recurrence ? (recurrence.occurrences?.at(-1)?.end ?? Number.NEGATIVE_INFINITY) : this.#window()?.[1];
    return end !== undefined && end < this.#now();
  }

  isActive(): boolean {
    const now = this.#now();
    if (this.recurrence) return !!this.recurrence.occurrences?.some(({ start, end }) => start < now && now < end);
    const [start, end] = this.#window() ?? [now, now];
    return start < now && now < end;
  }

  /** Adds the time to the parameters of a request that schedules the conference. */
  getSchedParams(params: CommandArguments): void {
    const { recurrence, validMode: mode } = this;
    params['timezone'] = this.timezone ?? '';
    if (mode === 'utc' || mode === 'all') {
      params['start_utc'] = this.start_utc || '';
      params['end_utc'] = this.end_utc || '';
    } else if (mode === 'ntp') {
      params['start_ntp'] = this.start_ntp || '';
      params['end_ntp'] = this.end_ntp || '';
    } else {
      Object.assign(params, dateParameters('start', this.start_time), dateParameters('end', this.end_time));
    }
    if (!recurrence) return;
    params['recur_type'] = recurrence.type ?? '';
    params['duration_secs'] = recurrence.duration;
    params['recurrence'] = recurrence.getPattern() ?? '';
  }

  loadFromXml(conference: XmlRecord): void {
    this.loadTimeFromXml(conference);
    const rule: XmlRecord | undefined = conference.recurrence;
    if (!rule) return;
    this.recur_pattern = rule.$attr?.['pattern'];
    // The server numbers the days from 1, which is Sunday.
    const days = listOf(rule.day).map(({ $text }) => integer($text));
    const occurrences = listOf(rule.occurrence).map(({ $attr }) => ({
      start: integer($attr?.['start_utc']) ?? 0,
      end: integer($attr?.['end_utc']) ?? 0,
    }));
    this.recurrence = new CRecurrence({
      type: rule.$attr?.['type'],
      start: this.start_utc * 1000,
      end: this.end_utc * 1000,
      interval: rule.interval?.$text,
      duration: integer(rule.duration?.$text),
      daylist: [1, 2, 3, 4, 5, 6, 7].map((day) => days.includes(day)),
      recur_date: rule.date?.$text,
      week: rule.week?.$text,
      occurrences: occurrences.length ? occurrences : undefined,
    });
  }

  /** Start and end in seconds since 1970 UTC. */
  #window(): [start: number, end: number] | undefined {
    switch (this.validMode) {
      case 'utc':
      case 'all':
        return [this.start_utc, this.end_utc];
      case 'ntp':
        return [this.start_ntp - NTP_OFFSET, this.end_ntp - NTP_OFFSET];
      case 'date':
        return [Number(this.start_time) / 1000, Number(this.end_time) / 1000];
      default:
        return undefined;
    }
  }

  /** Seconds since 1970 UTC. Before the user has signed in the server tells no time, and the phone's clock counts. */
  #now(): number {
    return this.#server?.settings.getServerTime() || Date.now() / 1000;
  }
}

function readDate({ year, month, day, hour, minute, second }: XmlRecord): Date {
  const [years, months, ...rest] = [year, month, day, hour, minute, second].map((part) => integer(part?.$text) ?? 0);
  return new Date(years as number, (months as number) - 1, ...rest);
}

function dateParameters(end: 'start' | 'end', date: Date | undefined): CommandArguments {
  if (!date) throw new Error(`The conference has no ${end} date`);
  return {
    [`${end}_year`]: date.getFullYear(),
    [`${end}_month`]: date.getMonth() + 1,
    [`${end}_day`]: date.getDate(),
    [`${end}_hour`]: date.getHours(),
    [`${end}_min`]: date.getMinutes(),
    [`${end}_second`]: date.getSeconds(),
  };
}
