import { isRecord, keyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { readScriptLiteral } from '../../formats/scriptLiteral';
import { logger } from '../../logging';
import { continued, guard, operation } from '../../operation';
import { type CQORServer, hear, type Value } from '../../server';
import type { CUserList } from '../contacts';
import { type ErrorParams, getErrorHandler } from '../serverErrors';
import type { CCall } from './call';
import { CConversation } from './conversation';
import { type HistoryEntry, readHistoryList } from './historyList';

const EVENTS = {
  /** There is a new conversation. If a message has brought it, the conversation takes that message only after this event. */
  onNewConversation: event<[conversation: CConversation]>(),
  /** Errors that no conversation takes. */
  onError: event<[id: Value, params: ErrorParams]>(),
  onHistoryModified: event(),
  onHistoryAdded: event<[entry: HistoryEntry]>(),
};

/** What the manager asks the web services. The answer is undefined until they know the server's version. */
interface WebServices {
  isVersionIsSuperiorOrEqualsToVersion8(): boolean | undefined;
}

/** Characters of made-up call ids. Each stands for six random bits. */
const ID_CHARACTERS = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_-';
const ID_LENGTH = 22;

/** The general errors that are about a conversation, and the command that failed. */
const GENERAL_ERRORS: Partial<Record<Value, string>> = { user_unavailable: 'send_im', user_unknown: 'control_call' };

/** The user's conversations, as the server tells of them, and the history that it keeps of the old ones. */
export class CConversationManager extends CEventDispatcher<typeof EVENTS> {
  readonly SUCCESS = 0;
  readonly HISTORY_INVALID_DATA = 1;
  /** By call id. */
  readonly conversations = keyedRecord<CConversation>();
  history: HistoryEntry[] = [];
  readonly #server: CQORServer;
  readonly #contacts: CUserList;
  readonly #webServices: WebServices;
  #isHistoryLoaded = false;

  constructor(server: CQORServer, contacts: CUserList, webServices: WebServices) {
    super(EVENTS);
    this.#server = server;
    this.#contacts = contacts;
    this.#webServices = webServices;
    const onMessage = (callid: string) => callid && this.add(callid);
    // These steps run first, so that a conversation that a message has made takes that message, too.
    const messages = {
      UpdateCall: onMessage,
      AddIM: onMessage,
      SetConversationPreferences: onMessage,
      UpdatePresentation: (callid: string) => {
        if (callid) this.add(callid).features.doc = 1;
      },
    };
    hear(this, server, messages, { priority: 1 });
    this.#routeErrors();
    server.user.onReplaced(this, () => {
      for (const callid of Object.keys(this.conversations)) this.remove(callid);
      this.history = [];
      this.#isHistoryLoaded = false;
    });
  }

  get logCategory(): string {
    return logger.Category.conversation;
  }

  /** Returns the conversation of that id, and makes it if there is none. Without an id the user begins a new one. */
  add(given?: string): CConversation {
    const callid = given || this.createCallid();
    const known = this.conversations[callid];
    if (known) return known;
    const conversation = new CConversation(this.#server, callid, this.#contacts);
    this.conversations[callid] = conversation;
    const onEnd = guard(this, 'onEndConversation_subcriber', () => this.#addToHistory(conversation));
    conversation.subscribe(undefined, 'onEndConversation', onEnd, undefined, 1);
    this.dispatch('onNewConversation', [conversation]);
    return conversation;
  }

  createCallid(): string {
    const random = crypto.getRandomValues(new Uint8Array(ID_LENGTH));
    return Array.from(random, (byte) => ID_CHARACTERS[byte % ID_CHARACTERS.length]).join('');
  }

  getConversation(callid: string | undefined): CConversation | undefined {
    return this.conversations[callid ?? ''];
  }

  getCall(callid: string | undefined): CCall | undefined {
    return this.getConversation(callid)?.call;
  }

  /** Forgets a conversation, which hears nothing more. One that ends isn't forgotten until this is called. */
  remove(callid: string): void {
    this.conversations[callid]?.unsubscribeAll(true);
    delete this.conversations[callid];
  }

  // The history

  /** Asks for the history. When it can't be had, the callback gets what is known with HISTORY_INVALID_DATA. */
  @operation()
  loadHistory(callback: (history: readonly HistoryEntry[], code: number) => void): void {
    const take = continued(this, (text: string, success: boolean) => {
      const history = success ? readHistoryList(text) : undefined;
      if (history) this.history = history;
      this.#isHistoryLoaded = true;
      callback(this.history, history ? this.SUCCESS : this.HISTORY_INVALID_DATA);
    });
    this.#ask({ display: 'history', output: 'json' }, take);
  }

  /** Whether the history has this conversation; undefined before the history was loaded. */
  hasHistory(callid: string): boolean | undefined {
    return this.#isHistoryLoaded ? this.history.some((entry) => entry.callid === callid) : undefined;
  }

  getHistoryByCallid(callid: string): HistoryEntry | undefined {
    return this.#isHistoryLoaded ? this.history.filter((entry) => entry.callid === callid).at(-1) : undefined;
  }

  /** Hides entries from the history. */
  modifyHistory(
    _action: unknown,
    { ids = '', start = '', end = '' }: { ids?: string; start?: Value; end?: Value },
  ): void {
    this.#server.send(undefined, undefined, 'modify_history', { method: 'hide', ids, start, end });
  }

  /** Finds out under which id the text of a conversation is kept. Without an answer nothing is called. */
  @operation()
  getReplayId(callid: string, callback: (answer: { readonly replayId?: string }) => void): void {
    const take = continued(this, (text: string) => {
      const answer = readScriptLiteral(text);
      if (isRecord(answer)) callback(answer);
    });
    this.#ask({ display: 'history', request: 'get_replay_id', callid, output: 'json' }, take);
  }

  #ask(fields: Record<string, string>, take: (text: string, success: boolean) => void): void {
    this.#server.send(undefined, take, 'display', fields);
  }

  /** Newer servers keep the history of everything themselves. */
  #addToHistory(conversation: CConversation): true {
    if (this.#webServices.isVersionIsSuperiorOrEqualsToVersion8() !== false) return true;
    const entry = conversation.historyEntry(`${conversation.id}.${Math.random()}`);
    this.history.push(entry);
    this.dispatch('onHistoryAdded', [entry]);
    return true;
  }

  // Errors

  #routeErrors(): void {
    const errors = getErrorHandler(this.#server);
    const tell = (id: Value, params: ErrorParams) => this.dispatch('onError', [id, params]);
    const conversationOf = ({ callid }: ErrorParams) => this.getConversation(String(callid));
    const route = (event: Parameters<typeof errors.subscribe>[1], step: (id: Value, params: ErrorParams) => void) =>
      errors.subscribe(this, event, (id, params) => {
        step(id, params);
        return true;
      });
    route('onCallError', (id, params) => {
      const call = conversationOf(params)?.call;
      if (call) call.dispatch('onError', [id, params]);
      else tell(id, params);
    });
    route('onCallWarning', (id, params) => conversationOf(params)?.call.dispatch('onWarning', [id, params]));
    route('onIMError', (id, params) => {
      const ims = conversationOf(params)?.IMs;
      if (ims) ims.dispatch('onError', [id, params]);
      else tell(id, params);
    });
    route('onHistoryError', tell);
    route('onGeneralError', (id, params) => {
      if (GENERAL_ERRORS[id] && GENERAL_ERRORS[id] === params.source?.trim()) tell(id, params);
    });
  }
}
