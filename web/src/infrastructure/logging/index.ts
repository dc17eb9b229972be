import { platform } from '../../platform';
import { type Call, callersFrom, callOf, currentCall, type Operation } from '../calls';
import { serialize } from '../data';
import { toMilliseconds } from '../dates';
import { frontEnd } from '../frontEnds';
import { maskText } from '../secrets';
import { CATEGORIES, type CategoryKey } from './categories';
import { HttpOutput, type LogOutput, PopupLayoutOutput, popupWindowWriter } from './outputs';

export { CATEGORIES, type CategoryKey };

export interface LogOptions {
  console: boolean;
  browser: boolean;
  popup: boolean;
  ajax: boolean;
}

type Channel = 'log' | 'info' | 'debug' | 'warn' | 'error';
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
const FATAL: Level = { rank: 6, name: 'FATAL', tag: 'FATAL.', channel: 'log' };
const ANALYTICS: Level = { rank: 8, name: 'ANAL', tag: 'ANAL.', channel: 'log' };

/** What `setLevel` takes, as the lowest rank that passes. Any other number lets everything through. */
const THRESHOLDS = [7, FATAL.rank, ERROR.rank, WARN.rank, INFO.rank, DEBUG.rank, TRACE.rank];
const ALL = 0;

export interface CallStack {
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
  #pending: (() => void)[] | undefined = [];
  #console = true;
  #threshold = ALL;
  #outputs: LogOutput[] = [];
  #http = new HttpOutput('');
  #replaying = false;
  #logByCall = false;
  #styled = false;

  init(ajaxLoggerUrl: string, options: LogOptions, uiType?: string, mode?: string): void {
    const pending = this.#pending;
    if (!pending) return;
    this.mode = mode;
    this.uiType = uiType;
    write('log', `CQORLogger::init options : ${JSON.stringify(options)}`);
    const traits = frontEnd(uiType);
    this.#console = options.console;
    this.#logByCall = traits.logByCall === true;
    this.#styled = traits.styledLog === 'always' || (traits.styledLog === 'debug' && mode === 'debug');
    if (!traits.datedLog) this.outputFormatUI.date = false;
    if (options.browser) this.#outputs.push(new PopupLayoutOutput((line) => write('log', line)));
    if (options.popup) this.#outputs.push(new PopupLayoutOutput(popupWindowWriter()));
    this.#http = new HttpOutput(ajaxLoggerUrl);
    if (options.ajax) this.#outputs.push(this.#http);
    this.#pending = undefined;
    this.#replaying = true;
    for (const call of pending) call();
    this.#replaying = false;
  }

  setLevel(level: number): void {
    if (this.#pending) this.#pending.push(() => this.setLevel(level));
    else this.#threshold = THRESHOLDS[level] ?? ALL;
  }

  trace(category: string | undefined, message: string): void {
    this.#log(TRACE, category, message);
  }
  debug(category: string | undefined, message: string): void {
    this.#log(DEBUG, category, message);
  }
  info(category: string | undefined, message: string): void {
    this.#log(INFO, category, message);
  }
  warn(category: string | undefined, message: string): void {
    this.#log(WARN, category, message);
  }
  error(category: string | undefined, message: string): void {
    this.#log(ERROR, category, message);
  }
  fatal(category: string | undefined, message: string): void {
    this.#log(FATAL, category, message);
  }
  /** Passes whatever the threshold is. */
  analytics(category: string | undefined, message: string): void {
    if (this.#pending) this.#pending.push(() => this.analytics(category, message));
    else this.#write(ANALYTICS, category, maskText(message));
  }

  getSessionId(): string {
    return this.#http.sessionId;
  }
  setSessionId(id: string): void {
    if (this.#pending) {
      this.#pending.push(() => this.setSessionId(id));
      return;
    }
    this.#http.setSessionId(id);
    for (const output of this.#outputs) output.setSessionId(id);
  }

  addCategories(table: Readonly<Record<string, string>>): void {
    Object.assign(this.Category, table);
  }

  /** The name of the running operation. */
  getFunctionName(): string {
    return currentCall()?.name ?? '';
  }
  getFunctionNameFromParam(operation: unknown): string {
    return typeof operation === 'function' ? operation.name : '';
  }
  getFunctionNameAndParam(): string {
    const call = currentCall();
    return call ? `${call.name}(${call.names.join(', ')}` : '';
  }
  /** The arguments of the operation's current call by parameter name, as plain data. */
  getFunctionParameters(operation?: Operation): Record<string, unknown> {
    return parametersOf(operation ? callOf(operation) : currentCall());
  }
  getstack(caller?: Operation): CallStack {
    return stackFrom(caller ? callOf(caller) : currentCall());
  }
  stringifyJSON(value: unknown): string {
    return JSON.stringify(value, null, '\t') ?? '';
  }
  /** Tells whether a log text reports one of the middleware's landmark events. */
  detectMWEventInLog(text: string): boolean {
    return text.includes('onConnectionMgr_ConnectSuccess');
  }

  #log(level: Level, category: string | undefined, message: string): void {
    if (this.#pending) {
      this.#pending.push(() => this.#log(level, category, message));
      return;
    }
    if (level.rank < this.#threshold) return;
    const caller = this.#replaying ? undefined : currentCall()?.name;
    const text = maskText(caller ? `${caller}(...) - ${message}` : message);
    for (const output of this.#outputs) output.write({ level: level.name, category: category ?? '', text });
    this.#write(level, category, text);
  }

  #write(level: Level, category: string | undefined, text: string): void {
    const tag = this.outputFormatUI.level ? `${level.tag} - ` : '';
    const line = `${this.outputFormatUI.date ? `${toMilliseconds(Date.now())} - ` : ''}${tag}${category} - ${text}`;
    if (this.#console) {
      if (this.#styled && level.channel !== 'log') {
        const date = line.length - text.length - `${tag}${category} - `.length;
        const body = line.slice(date + tag.length);
        write(level.channel, `%c${line.slice(0, date)}%c${tag}%c${body}`, 'color:gray', 'font-weight:bold', '');
      } else write(level.channel, line);
    }
    const { host } = platform();
    if (!host) return;
    if (this.#logByCall) host.call(undefined, undefined, 'QORGap', 'log', [{ message: line }]);
    else host.notify('QORGap.log', { message: line });
  }
}

function write(channel: Channel, ...values: string[]): void {
  // A platform may have no console, or lack one of its channels.
  globalThis.console?.[channel]?.(...values);
}

export function parametersOf(call: Call | undefined): Record<string, unknown> {
  const parameters: Record<string, unknown> = {};
  call?.names.forEach((name, index) => {
    const value = call.args[index];
    if (typeof value === 'function') parameters[name] = value.name;
    else
      parameters[name] = value === undefined || value === null || Number.isNaN(value) ? 'undefined' : serialize(value);
  });
  try {
    return JSON.parse(JSON.stringify(parameters));
  } catch {
    return {};
  }
}

export function stackFrom(call: Call | undefined): CallStack {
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
