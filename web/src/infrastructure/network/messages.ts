import type { PipeMessages } from '../server/messages';
import type { FramePipe } from './frame';
import { parsePipeLine } from './pipe';
import type { CNetDebug } from './statistics';

/** Who hears the pipe's messages: the server object. */
export interface Dispatcher {
  log(text: string): void;
  qorEvent(name: string, args: unknown[]): void;
  hasEvent(name: string): unknown;
}

type Step = (...args: unknown[]) => void;

/** A message that the server may send, with what the layer does itself before anybody else hears of it. */
interface Message {
  readonly name: string;
  readonly work: Step | undefined;
}

/** Knows the messages that the server may send, and hands them on. */
export class Messages {
  dispatcher: Dispatcher;
  readonly #frame: FramePipe | undefined;
  readonly #statistics: CNetDebug | undefined;
  readonly #known = new Map<string, Message>();
  #latest: Message | undefined;

  constructor(dispatcher: Dispatcher, frame?: FramePipe, statistics?: CNetDebug) {
    this.dispatcher = dispatcher;
    this.#frame = frame;
    this.#statistics = statistics;
  }

  /** The server may send this message from now on. A message that is known keeps its own work. */
  allow(name: string, work?: Step): void {
    if (this.#known.has(name)) return;
    const message = { name, work };
    this.#known.set(name, message);
    if (!this.#frame) return;
    this.#frame.operations[name] = (...args) => {
      this.#statistics?.gotEvent(name, JSON.stringify(args).length);
      this.#handOn(message, args);
      this.#statistics?.eventCompleted(name);
    };
  }

  /** Takes a line of the pipe, without its line end. */
  takeLine(line: string): void {
    if (line.length <= 5) return;
    const { name, args } = parsePipeLine(line);
    // Messages come in runs, and two names are compared faster than one is looked up.
    if (name !== this.#latest?.name) this.#latest = this.#known.get(name);
    const message = this.#latest;
    if (message && args) {
      if (message.name === 'EndSession') this.log('CNetwork::openSI() end of session sent by the server');
      this.#handOn(message, args);
      return;
    }
    const what = `${/^\w{1,40}$/.test(name) ? name : 'no name'}, ${line.length} characters`;
    this.log(
      message
        ? `!!! CATCH ERROR in CNetwork::openSI() : The line can't be read. Ignore it. (${what})`
        : `CNetwork::openSI() : Wrong data received from event pipe. Ignore it. (${what})`,
    );
  }

  /** Takes a message as if it had come on the pipe. */
  take(name: string, args: unknown[]): void {
    const message = this.#known.get(name);
    if (!message) throw new Error(`CNetwork::takeMessage : the server has no message ${name}`);
    this.#handOn(message, args);
  }

  #handOn({ name, work }: Message, args: unknown[]): void {
    work?.(...args);
    if (name !== 'KeepAlive') this.dispatcher.qorEvent(name, args);
  }

  /** Makes a message up. The layer's own work for it isn't done. */
  simulate<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): void {
    if (!this.dispatcher.hasEvent(name)) {
      this.dispatcher.qorEvent('SetAllowedMessages', ['Initialize', 'SetAllowedMessages', name]);
    }
    this.dispatcher.qorEvent(name, args);
  }

  log(text: string): void {
    this.dispatcher.log(text);
  }
}
