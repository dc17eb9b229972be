/*
 * Log lines go through one path: the level check, the masking of secrets, the optional outputs,
 * then the console and the platform's host. Before init that path is closed, and calls wait in a
 * queue that init replays in order. The logger also asks which operation is running, to put its
 * name before a line and to describe its arguments and callers in reports. Modules share the one
 * instance exported at the end.
 */
import { platform } from '../../platform';
import { serialize } from '../data';
import { toMilliseconds } from '../dates';
import { frontEnd } from '../frontEnds';
import { callersFrom, callOf, type Operation, type RunningOperation, runningOperation } from '../runningOperations';
import { maskText } from '../secrets';
import { CATEGORIES, type CategoryKey } from './categories';
import { collector, type LogOutput, NO_SESSION, popupLayout, popupWindowWriter } from './outputs';

export type { CategoryKey };

/**
 * These switches don't touch the host, which gets each line that passes the level. The browser and
 * popup outputs share a layout and differ in where they write.
 */
export interface LogOptions {
  console: boolean;
  browser: boolean;
  popup: boolean;
  ajax: boolean;
}

/** A line, or what makes it: for one that costs something and that the level may drop. */
export type LogText = string | (() => string);

type Channel = 'log' | 'info' | 'debug' | 'warn' | 'error';
/**
 * The rank is compared with the threshold, the name goes to the optional outputs, the tag to
 * console and host, and the channel is the console method used.
 */
interface Level {
  readonly rank: number;
  readonly name: string;
  readonly tag: string;
  readonly channel: Channel;
}

const TRACE: Level = { rank: 1, name: 'TRACE', tag: 'TRACE.', channel: 'log' };
const DEBUG: Level = { rank: 2, name: 'DEBUG', tag: 'DEBUG.', channel: 'debug' };
const INFO: Level = { rank: 3, name: 'INFO', tag: 'INFO.', channel: 'info' };
const WARN: Level = { rank: 4, name: 'WARN', tag: 'WARN.', channel: 'warn' };
const ERROR: Level = { rank: 5, name: 'ERROR', tag: 'ERROR.', channel: 'error' };
/**
 * The console has no method called fatal, so these lines use log, which also leaves them without
 * styling.
 */
const FATAL: Level = { rank: 6, name: 'FATAL', tag: 'FATAL.', channel: 'log' };
/**
 * The rank lies above the highest threshold, 7, but is never compared, since analytics goes
 * straight to #write.
 */
const ANALYTICS: Level = { rank: 8, name: 'ANAL', tag: 'ANAL.', channel: 'log' };

/** What `setLevel` takes, as the lowest rank that passes. Any other number lets everything through. */
const THRESHOLDS = [7, FATAL.rank, ERROR.rank, WARN.rank, INFO.rank, DEBUG.rank, TRACE.rank];
/**
 * Lower than each rank, so nothing is dropped. It holds until setLevel is called.
 */
const ALL = 0;

/**
 * The first is the engine's own stack text, the second the chain of operations that the middleware
 * keeps track of.
 */
interface CallStack {
  internal_stack?: string;
  calculated_stack: string[];
}

/**
 * The one log sink. It writes to the console, relays every line to the host's own log, and feeds the optional outputs.
 * What is written before `init` is kept and written then.
 */
export class CQORLogger {
  mode: string | undefined;
  uiType: string | undefined;
  readonly Category: Record<CategoryKey, string> & Record<string, string | undefined> = { ...CATEGORIES };
  readonly outputFormatUI = { date: true, level: true };
  /**
   * Calls made before init. Undefined afterwards, which is also how the methods tell that init has
   * run.
   */
  #pending: (() => void)[] | undefined = [];
  #console = true;
  #threshold = ALL;
  #outputs: LogOutput[] = [];
  #sessionId: string | undefined;
  /**
   * Set during the replay, when the running operation is the one that called init and not the one
   * that logged the line.
   */
  #replaying = false;
  #logByCall = false;
  #styled = false;

  /**
   * Only the first call counts: a later one returns at once and its options are ignored.
   */
  init(ajaxLoggerUrl: string, options: LogOptions, uiType?: string, mode?: string): void {
    const pending = this.#pending;
    if (!pending) return;
    this.mode = mode;
    this.uiType = uiType;
    // Goes straight to the console, even when the options switch the console off.
    write('log', `CQORLogger::init options : ${JSON.stringify(options)}`);
    const traits = frontEnd(uiType);
    this.#console = options.console;
    this.#logByCall = traits.logByCall === true;
    this.#styled = traits.styledLog === 'always' || (traits.styledLog === 'debug' && mode === 'debug');
    // Only ever switches the date off, so a front end with dated lines keeps what outputFormatUI
    // says.
    if (!traits.datedLog) this.outputFormatUI.date = false;
    if (options.browser) this.#outputs.push(popupLayout((line) => write('log', line)));
    if (options.popup) this.#outputs.push(popupLayout(popupWindowWriter()));
    if (options.ajax) this.#outputs.push(collector(ajaxLoggerUrl));
    // Must come before the replay. Otherwise each replayed call would queue itself again in the
    // very array being walked, and the loop would never end.
    this.#pending = undefined;
    this.#replaying = true;
    for (const call of pending) call();
    this.#replaying = false;
  }

  /**
   * A level set before init keeps its place in the queue, so it filters only the lines logged
   * after it. Level 2 gives the rank of ERROR, 5: a warning with rank 4 is dropped, an error
   * passes.
   */
  setLevel(level: number): void {
    if (this.#pending) this.#pending.push(() => this.setLevel(level));
    else this.#threshold = THRESHOLDS[level] ?? ALL;
  }

  trace(category: string | undefined, message: LogText): void {
    this.#log(TRACE, category, message);
  }
  debug(category: string | undefined, message: LogText): void {
    this.#log(DEBUG, category, message);
  }
  info(category: string | undefined, message: LogText): void {
    this.#log(INFO, category, message);
  }
  warn(category: string | undefined, message: LogText): void {
    this.#log(WARN, category, message);
  }
  error(category: string | undefined, message: LogText): void {
    this.#log(ERROR, category, message);
  }
  fatal(category: string | undefined, message: LogText): void {
    this.#log(FATAL, category, message);
  }
  /** Writes the line whatever the level is. */
  analytics(category: string | undefined, message: string): void {
    // Masks the text itself, as it bypasses #log. For the same reason these lines carry no
    // operation name and don't reach the optional outputs.
    if (this.#pending) this.#pending.push(() => this.analytics(category, message));
    else this.#write(ANALYTICS, category, maskText(message));
  }

  getSessionId(): string {
    return this.#sessionId ?? NO_SESSION;
  }
  setSessionId(id: string): void {
    // Queued like the lines, so those logged earlier are replayed without the id.
    if (this.#pending) this.#pending.push(() => this.setSessionId(id));
    else this.#sessionId = id;
  }

  /**
   * A key that exists already is overwritten.
   */
  addCategories(table: Readonly<Record<string, string>>): void {
    Object.assign(this.Category, table);
  }

  /** The name of the running operation. */
  getFunctionName(): string {
    return runningOperation()?.name ?? '';
  }
  getFunctionNameFromParam(operation: unknown): string {
    return typeof operation === 'function' ? operation.name : '';
  }
  getFunctionNameAndParam(): string {
    const call = runningOperation();
    return call ? `${call.name}(${call.names.join(', ')}` : '';
  }
  /** The arguments of the operation's current call by parameter name, as plain data. */
  getFunctionParameters(operation?: Operation): Record<string, unknown> {
    // Without an operation, the one running now is described.
    return parametersOf(operation ? callOf(operation) : runningOperation());
  }
  getstack(caller?: Operation): CallStack {
    return stackFrom(caller ? callOf(caller) : runningOperation());
  }
  stringifyJSON(value: unknown): string {
    // JSON.stringify gives undefined for undefined or a function, which becomes an empty text
    // here.
    try {
      return JSON.stringify(value, null, '\t') ?? '';
    } catch {
      // Circular data: what makes the log line must not fail for it.
      return JSON.stringify(serialize(value), null, '\t');
    }
  }
  /** Tells whether a log text reports one of the middleware's landmark events. */
  detectMWEventInLog(text: string): boolean {
    return text.includes('onConnectionMgr_ConnectSuccess');
  }

  #log(level: Level, category: string | undefined, message: LogText): void {
    if (this.#pending) {
      // A lazy text is made now and not at the replay, since the data it describes may have
      // changed by then.
      const now = typeof message === 'function' ? message() : message;
      this.#pending.push(() => this.#log(level, category, now));
      return;
    }
    // Comes before the text is made, so a lazy message that is dropped costs nothing.
    if (level.rank < this.#threshold) return;
    const caller = this.#replaying ? undefined : runningOperation()?.name;
    const line = maskText(typeof message === 'function' ? message() : message);
    const text = caller ? `${caller}(...) - ${line}` : line;
    for (const output of this.#outputs) {
      // A live session id may serve as the log's own.
      const sessionId = this.#sessionId && maskText(this.#sessionId);
      output({ level: level.name, category: category ?? '', sessionId, text });
    }
    this.#write(level, category, text);
  }

  #write(level: Level, category: string | undefined, text: string): void {
    const date = this.outputFormatUI.date ? `${toMilliseconds(Date.now())} - ` : '';
    const tag = this.outputFormatUI.level ? `${level.tag} - ` : '';
    const body = `${category} - ${text}`;
    const message = date + tag + body;
    if (this.#console) {
      // Each %c takes a style and each %s a text: gray date, bold tag, plain body. As the body
      // fills a %s, percent signs in it stay as they are.
      if (this.#styled && level.channel !== 'log') {
        write(level.channel, '%c%s%c%s%c%s', 'color:gray', date, 'font-weight:bold', tag, '', body);
      } else write(level.channel, message);
    }
    const { host } = platform();
    try {
      // Some front ends' hosts take a line as a call, the others as a notice. Both get the same
      // message.
      if (this.#logByCall) host?.call(undefined, undefined, 'QORGap', 'log', [{ message }]);
      else host?.notify('QORGap.log', { message });
    } catch {
      // A host that takes no line must not stop the one who logs.
    }
  }
}

function write(channel: Channel, ...values: string[]): void {
  // A platform may have no console, or lack one of its channels.
  globalThis.console?.[channel]?.(...values);
}

/**
 * The round trip through JSON yields plain data detached from the live arguments. If anything in
 * them can't be written as JSON, the result is an empty object.
 */
export function parametersOf(call: RunningOperation | undefined): Record<string, unknown> {
  try {
    const parameters = call?.names.map((name, index) => [name, parameterValue(call.args[index])]) ?? [];
    return JSON.parse(JSON.stringify(Object.fromEntries(parameters)));
  } catch {
    return {};
  }
}

/**
 * JSON would drop undefined and functions and turn NaN into null, so they are put into words
 * first: a function becomes its name, an empty value the text 'undefined'.
 */
function parameterValue(value: unknown): unknown {
  if (typeof value === 'function') return value.name;
  return value === undefined || value === null || Number.isNaN(value) ? 'undefined' : serialize(value);
}

/**
 * The engine's stack starts in this function, since the Error is made here.
 */
export function stackFrom(call: RunningOperation | undefined): CallStack {
  return {
    internal_stack: new Error().stack,
    calculated_stack: callersFrom(call, 4).map((name) => `${name || '{anonymous}'}(...)`),
  };
}

/** The single logger. */
export const logger = new CQORLogger();

export function getInstance(): CQORLogger {
  return logger;
}
