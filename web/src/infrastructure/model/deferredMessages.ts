import { clear, present } from '../data';
import { CEventDispatcher, event } from '../events';
import { splitList } from '../formats/texts';
import { logger } from '../logging';
import { type CQORServer, hear } from '../server';
import { timerObj } from '../timers';
import { CIM } from './im';

export { CIM as CMessage };

/** A message that has waited for the user. */
export interface DeferredMessage extends Omit<CIM, 'time'> {
  id: string;
  /** Seconds since 1970, as the server writes them. */
  time?: string;
  /** The call id of its conversation. */
  callid?: string;
  /** "new", "old", and at last "deleted". */
  state?: string;
  /** Whether this list counts the message. The session server counts its own messages itself. */
  addsToCount?: boolean;
}

/** How many messages there are in each state. */
export type MessageCounts = Record<'old' | 'new', number> & Record<string, number>;

type Ids = readonly string[] | 'all';
/** Changes the state of messages where they are kept. */
type StateHandler = (ids: Ids, state: string) => unknown;

const EVENTS = {
  onUpdateCount: event<[counts: MessageCounts]>(),
  /** A message is new, or its state has changed. */
  onAddMessage: event<[message: DeferredMessage]>(),
};

/** What the session server calls the changes of state. */
const OPERATIONS: Readonly<Record<string, string>> = { new: 'unread', old: 'read', delete: 'delete' };

const QAD = 'qad';
const USUAL_NUMBER = 10;
/** Seconds until `getMore` tries again, while the server hasn't told how many messages there are. */
const RETRY_DELAY = 1;

/** The instant messages that reached the user while he was away. Other sources than the session server can add theirs. */
export class CMessageList extends CEventDispatcher<typeof EVENTS> {
  /** The messages in order of arrival. A replaced or removed message leaves its place empty. */
  readonly messages: (DeferredMessage | undefined)[] = [];
  readonly #server: CQORServer;
  /** The places of the messages in `messages`, by message id. */
  readonly #positions = new Map<string, number>();
  /** The ids of messages whose source has no handler. */
  readonly #unhandled = new Set<string>();
  readonly #handlers = new Map<string, StateHandler>();
  readonly #counts: MessageCounts = { old: 0, new: 0 };
  /** How many messages in each state a source has told last, by source. */
  readonly #reported = new Map<string, Map<string, number>>();
  #isCounted = false;
  /** How many messages the server holds for the user; NaN until it has told. */
  #total = Number.NaN;
  /** The messages from before a break of the connection, by id. Any of them may have been deleted during the break. */
  readonly #doubtful = new Map<string, DeferredMessage>();
  readonly #retry = new timerObj('getMore', 'CMessageList');

  constructor(server: CQORServer) {
    super(EVENTS);
    this.#server = server;
    this.registerHandler(QAD, (ids, state) => this.#changeOnServer(ids, state));
    hear(this, server, {
      AddDeferredEvent: (id, type, time, callid, title, state, from, fromAlias, message) => {
        const told = present({ id, type, time, callid, title, state, from, fromAlias, message, source: QAD });
        this.add(Object.assign(new CIM(), told) as DeferredMessage);
        this.#settle();
      },
      UpdateDeferredEvent: (msgIds, state) => {
        for (const id of msgIds === 'all' ? this.#own.map((message) => message.id) : splitList(msgIds)) {
          const message = this.get(id);
          if (!message) continue;
          if (state === 'deleted') this.#drop(id);
          message.state = state;
          this.dispatch('onAddMessage', [message]);
        }
      },
      UpdateDeferredEventCount: (_type, oldCount, newCount) => {
        this.#isCounted = true;
        this.updateCount({ old: Number(oldCount) || 0, new: Number(newCount) || 0 }, QAD);
        this.#total = Number.parseInt(oldCount, 10) + Number.parseInt(newCount, 10);
        this.#settle();
      },
      Initialize: () => {
        for (const message of this.#own) this.#doubtful.set(message.id, message);
        this.#reset();
      },
    });
    server.user.onReplaced(this, () => {
      this.#reset();
      this.#doubtful.clear();
      this.#retry._clearTimeout();
    });
  }

  get logCategory(): string {
    return logger.Category.Messages;
  }

  /** Sends a message that waits until its recipients are there. False without recipients. */
  send(message: string, to: string, contentType = 'text/plain'): boolean {
    if (!to) return false;
    const fields = { callid: Math.random(), message, recips: to, content_type: contentType, send_mail: 1, deferred: 1 };
    this.#server.send(undefined, undefined, 'send_im', fields);
    return true;
  }

  /** Adds a message, in place of the one that has its id. */
  add(message: DeferredMessage): void {
    const { id, state = '', source } = message;
    const earlier = this.get(id);
    if (earlier) this.#drop(id);
    this.#positions.set(id, this.messages.push(message) - 1);
    this.changeCount(state, Number(!!message.addsToCount) - Number(!!earlier?.addsToCount));
    if (!this.#handlers.has(source)) this.#unhandled.add(id);
    this.dispatch('onAddMessage', [message]);
  }

  remove(ids: Ids): void {
    this.changeState(ids, 'delete');
  }

  /** The state is "new", "old" or "delete". Each source changes its own messages. */
  changeState(ids: Ids, state: string): void {
    if (ids === 'all') {
      for (const handle of this.#handlers.values()) handle('all', state);
      for (const id of [...this.#unhandled]) this.#changeHere(id, state);
      return;
    }
    const bySource = new Map<string, string[]>();
    for (const id of ids) {
      const message = this.get(id);
      if (message) bySource.set(message.source, [...(bySource.get(message.source) ?? []), id]);
    }
    for (const [source, group] of bySource) {
      const handle = this.#handlers.get(source);
      if (handle) handle(group, state);
      else for (const id of group) this.#changeHere(id, state);
    }
  }

  /** Asks for the next messages. If the server must first tell how many there are, the usual number is asked for after that. */
  getMore(number = 0): void {
    if (this.#isCounted) {
      this.#server.send(undefined, undefined, 'get_deferred_events', { number: number || USUAL_NUMBER });
    } else this.#retry._setTimeout(() => this.getMore(), RETRY_DELAY);
  }

  getCounts(): MessageCounts {
    return this.#counts;
  }

  get(id: string): DeferredMessage | undefined {
    return this.messages[this.#positions.get(id) ?? -1];
  }

  /** Takes the number of a source's messages in each state. */
  updateCount(states: Readonly<Record<string, number>>, source: string): void {
    const reported = this.#reported.get(source) ?? new Map<string, number>();
    this.#reported.set(source, reported);
    for (const [state, count] of Object.entries(states)) {
      this.#counts[state] = (this.#counts[state] ?? 0) + count - (reported.get(state) ?? 0);
      reported.set(state, count);
    }
    this.dispatch('onUpdateCount', [this.#counts]);
  }

  changeCount(state: string, delta: number): void {
    if (!delta) return;
    this.#counts[state] = (this.#counts[state] ?? 0) + delta;
    this.dispatch('onUpdateCount', [this.#counts]);
  }

  registerHandler(source: string, handler: StateHandler): void {
    this.#handlers.set(source, handler);
  }

  /** Asks the server to change the state. It then pushes the change. */
  #changeOnServer(ids: Ids, state: string): 'success' | 'bad_state' {
    const operation = OPERATIONS[state];
    if (!operation) return 'bad_state';
    if (ids.length) {
      const fields = { [operation]: ids === 'all' ? ids : ids.join(';') };
      this.#server.send(undefined, undefined, 'modify_deferred_event', fields);
    }
    return 'success';
  }

  #changeHere(id: string, state: string): void {
    const message = this.get(id);
    if (!message) return;
    if (message.addsToCount) this.changeCount(message.state ?? '', -1);
    if (state === 'delete') {
      this.#drop(id);
      return;
    }
    message.state = state;
    if (message.addsToCount) this.changeCount(state, 1);
  }

  get #own(): DeferredMessage[] {
    return this.messages.filter((message) => message?.source === QAD) as DeferredMessage[];
  }

  /** Once the server has named as many messages as it holds, those from before the break that it hasn't named are deleted. */
  #settle(): void {
    if (!this.#doubtful.size || this.#own.length !== this.#total) return;
    const deleted = [...this.#doubtful.values()].filter(({ id }) => !this.get(id));
    this.#doubtful.clear();
    for (const message of deleted) this.dispatch('onAddMessage', [Object.assign(message, { state: 'deleted' })]);
  }

  #drop(id: string): void {
    const position = this.#positions.get(id);
    if (position !== undefined) this.messages[position] = undefined;
    this.#positions.delete(id);
    this.#unhandled.delete(id);
  }

  #reset(): void {
    this.messages.length = 0;
    for (const kept of [this.#positions, this.#unhandled, this.#reported]) kept.clear();
    clear(this.#counts);
    Object.assign(this.#counts, { old: 0, new: 0 });
    this.#isCounted = false;
    this.#total = Number.NaN;
  }
}
