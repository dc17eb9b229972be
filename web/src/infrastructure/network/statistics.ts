/*
 * Counts the traffic, messages and durations of the network layer, one record per session, and
 * keeps the records of earlier sessions. `init` opens a record and moves the previous one to the
 * history; until then, and after `forgetUser`, most counting calls do nothing. Requests and
 * messages are measured in pairs, where the first call stores a start time and the second adds the
 * time passed. Averages, rates and totals aren't kept up to date while counting: the callback
 * given to the debug registry works them out.
 */
import type { CDebug } from '../debug';
import type { FramePipe } from './frame';

interface Channel {
  bytesReceived: number;
  actions: number;
  /** "never", then a time. */
  lastRequest: string;
  /** Seconds. */
  reqDuration: number;
  avgDuration: number;
}

/**
 * One session's record. `logout` is missing while the session runs, and its presence is what
 * freezes `duration`.
 */
interface Session {
  readonly eventPipe: Channel & {
    eventCount: number;
    lastEvent: string;
    eventProcessTime: number;
    avgEventProcessTime: number;
    keepAlive: { count: number; last: string };
    statsByEvent: Record<string, { bytes: number; count: number; duration: number }>;
  };
  readonly bix: Channel;
  /** `signin` and `loginSucceeded` are seconds since the start, and -1 until they happen. */
  readonly login: { start: string; signin: number; loginSucceeded: number };
  duration: number;
  logout?: { reason: string };
  bps?: number;
}

const MOST_SESSIONS = 10;

/** The network layer's counters, as the debug registry shows them. */
export class CNetDebug {
  readonly title = 'Network';
  autoRelogins = 0;
  totals: { bytesReceived: number; duration: number; bps: number } | undefined;
  session: Session | undefined;
  readonly prevSessions: Session[] = [];
  #frame: FramePipe | undefined;
  /**
   * This and the next two are in milliseconds, while everything derived from them is stored in
   * seconds.
   */
  #start = 0;
  /**
   * One start for both channels: a completed action is measured from the latest call of `action`,
   * whatever its label.
   */
  #requestStart = 0;
  #eventStart = 0;

  constructor(debug: CDebug) {
    debug.register('Communication', 'CNetwork', this, () => this.#refresh());
  }

  init(): void {
    if (this.session) {
      // Has to come before the start time is replaced below, or the old session would be measured
      // from the new one's start.
      this.updateDuration();
      // `push` returns the new length: the eleventh record makes it 11, and the oldest one is
      // dropped.
      if (this.prevSessions.push(this.session) > MOST_SESSIONS) this.prevSessions.shift();
    }
    this.#start = Date.now();
    this.session = {
      eventPipe: {
        ...channel(),
        eventCount: 0,
        lastEvent: 'never',
        eventProcessTime: 0,
        avgEventProcessTime: 0,
        keepAlive: { count: 0, last: 'never' },
        statsByEvent: {},
      },
      bix: channel(),
      login: { start: now(), signin: -1, loginSucceeded: -1 },
      duration: 0,
    };
  }

  /**
   * The frame stays, and so do the start times. Counting resumes with the next `init`.
   */
  forgetUser(): void {
    this.session = undefined;
    this.prevSessions.length = 0;
    this.totals = undefined;
    this.autoRelogins = 0;
  }

  setFrame(frame: FramePipe): void {
    this.#frame = frame;
  }

  /** The start of a message's handling. Messages are only counted when they come through a frame. */
  gotEvent(name: string, len: number): void {
    if (!this.session) return;
    const { eventPipe, login } = this.session;
    this.#eventStart = Date.now();
    eventPipe.eventCount++;
    eventPipe.lastEvent = now();
    // The frame's whole length replaces the old value and isn't added to it; `len` goes only into
    // the numbers by message name.
    eventPipe.bytesReceived = this.#frame?.length() ?? 0;
    // Must come before the two additions, since the first message of a name has no entry yet.
    eventPipe.statsByEvent[name] ??= { bytes: 0, count: 0, duration: 0 };
    eventPipe.statsByEvent[name].bytes += len;
    eventPipe.statsByEvent[name].count++;
    if (name === 'KeepAlive') {
      eventPipe.keepAlive.count++;
      eventPipe.keepAlive.last = now();
    } else if (name === 'LoginSucceeded') login.loginSucceeded = this.#elapsed();
    else if (name === 'LoginFailed' || name === 'EndSession') this.endSession(name);
  }

  /**
   * Needs the entry that `gotEvent` made. It is gone when the handling itself ended in `init` or
   * `forgetUser`, and then the duration isn't counted.
   */
  eventCompleted(name: string): void {
    const pipe = this.session?.eventPipe;
    const event = pipe?.statsByEvent[name];
    if (!pipe || !event) return;
    const duration = (Date.now() - this.#eventStart) / 1000;
    pipe.eventProcessTime += duration;
    event.duration += duration;
  }

  /**
   * The order matters: once the reason is set, `updateDuration` leaves the record alone, so the
   * duration has to be taken first. A second end replaces the reason but not the duration.
   */
  endSession(reason: string): void {
    this.updateDuration();
    this.updateSignout(reason);
  }

  action(label: string): void {
    const used = this.#channel(label);
    if (!used) return;
    this.#requestStart = Date.now();
    used.actions++;
    used.lastRequest = now();
  }

  /**
   * Adds to the sum only. The average per action follows in `#refresh`, where an action that was
   * never completed still counts in the divisor.
   */
  actionCompleted(label: string, len: number): void {
    const used = this.#channel(label);
    if (!used) return;
    used.bytesReceived += len;
    used.reqDuration += (Date.now() - this.#requestStart) / 1000;
  }

  /** A session that has ended keeps its duration. */
  updateDuration(): void {
    if (this.session && !this.session.logout) this.session.duration = this.#elapsed();
  }

  /**
   * Measured from `init`, so it replaces the -1 with the seconds that the sign-in took to get this
   * far.
   */
  updateSignin(): void {
    if (this.session) this.session.login.signin = this.#elapsed();
  }

  updateSignout(reason: string): void {
    if (this.session) this.session.logout = { reason };
  }

  updateRelogin(): void {
    this.autoRelogins++;
  }

  /**
   * Every label other than "bix" counts for the event pipe. Without a session there is no channel,
   * and the callers return early.
   */
  #channel(label: string): Channel | undefined {
    return label === 'bix' ? this.session?.bix : this.session?.eventPipe;
  }

  #elapsed(): number {
    return (Date.now() - this.#start) / 1000;
  }

  /**
   * Brings the duration up to date first, because the rates divide by it. Without a session
   * nothing is touched.
   */
  #refresh(): void {
    if (!this.session) return;
    this.updateDuration();
    const { eventPipe, bix } = this.session;
    for (const used of [eventPipe, bix]) used.avgDuration = ratio(used.reqDuration, used.actions);
    eventPipe.avgEventProcessTime = ratio(eventPipe.eventProcessTime, eventPipe.eventCount);
    this.session.bps = ratio(bytesOf(this.session), this.session.duration);
    // The earlier sessions need no update: `init` fixed their durations when it moved them here.
    const sessions = [...this.prevSessions, this.session];
    const bytesReceived = sessions.reduce((sum, session) => sum + bytesOf(session), 0);
    const duration = sessions.reduce((sum, session) => sum + session.duration, 0);
    // The rate comes from the sums, not from the sessions' own rates: 4000 bytes in 10 s and 1000
    // bytes in 40 s give 5000 / 50 = 100 bytes per second, not the mean of 400 and 25.
    this.totals = { bytesReceived, duration, bps: ratio(bytesReceived, duration) };
  }
}

function channel(): Channel {
  return { bytesReceived: 0, actions: 0, lastRequest: 'never', reqDuration: 0, avgDuration: 0 };
}

function bytesOf({ eventPipe, bix }: Session): number {
  return eventPipe.bytesReceived + bix.bytesReceived;
}

/**
 * Gives 0 where nothing was counted yet, as a division by zero would show NaN or Infinity.
 */
function ratio(amount: number, count: number): number {
  return count ? amount / count : 0;
}

function now(): string {
  return new Date().toISOString();
}
