import { hear } from '../../infrastructure/server';
import { readPairs } from '../../infrastructure/settings';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Milliseconds for the server to let the user into a meeting whose window he has asked for. */
const LETTING_IN = 20_000;

/** A meeting into which the server is to let the user. */
interface Awaited {
  /** When he has asked for that. */
  readonly since: number;
  /** He has thought better of it. */
  hasLeft: boolean;
}

/**
 * The user may end a communication before the server or the softphone has told of it. A record remembers that, under the
 * call id, or the id of the request that creates the call. While it is there the host hears nothing of the communication,
 * and whatever still appears of it is ended at once.
 */
export class Closing extends ManagerPart<CCommunicationManager> {
  /** By call id, until he is in. */
  readonly #awaited = new Map<string, Awaited>();

  override start(): void {
    const { server } = this.manager.library;
    // The meeting manager asks for it, too.
    this.manager.hear(server, 'onSend', (_api, action, { callid }) => {
      if (action !== 'open_conference_window') return;
      const callId = String(callid);
      // Otherwise the record may be about a call that he has given up there.
      if (!this.manager.getConversationContext(callId)) this.endClosing(callId);
      this.#awaited.set(callId, { since: Date.now(), hasLeft: false });
    });
    hear(this, server, {
      UpdateCallLeg: (callId, particId, _id, type, ...pairs) => {
        if (this.#awaited.has(callId) && type !== 'hidden') this.#takeLeg(callId, particId, type, pairs);
      },
    });
  }

  override forgetUser(): void {
    this.#awaited.clear();
  }

  isClosing(key = ''): boolean {
    const isMarked = this.manager.postConversationContexts[key]?.newConvEventToBeClosed === true;
    return isMarked || this.#awaitedNow(key)?.hasLeft === true;
  }

  markAsClosing(key: string): void {
    this.manager.postConversationContexts[key] = { newConvEventToBeClosed: true };
  }

  /** Uses the record up. True when there was one. */
  endClosing(key = ''): boolean {
    const wasClosing = this.isClosing(key);
    delete this.manager.postConversationContexts[key];
    return wasClosing;
  }

  /** The server is about to let him into the meeting. */
  isAwaited(callId: string): boolean {
    const messages = this.manager.library.conversations.getCall(callId)?.getMyId('im');
    return this.#awaitedNow(callId)?.hasLeft === false && (!messages || messages.isLeaving);
  }

  /** He has left. Where the server has yet to let him into the meeting, he stays out of it, however often it opens. */
  stayOut(callId: string): void {
    const meeting = this.#awaited.get(callId);
    // As long as the host shows it, it has yet to hear of the end.
    const isShown = this.manager.getConversationContext(callId)?.event_onComMg_newCommunication_AlreadySent;
    if (meeting && !isShown) meeting.hasLeft = true;
  }

  /**
   * He wants it after all: the host hears of it again. A call that he has given up in it is over for the host, and rings if
   * it still comes.
   */
  reopen(callId = ''): void {
    const context = this.manager.getConversationContext(callId);
    const wasClosing = this.endClosing(callId);
    this.#awaited.delete(callId);
    if (!wasClosing || !context) return;
    context.event_onComMg_newCommunication_AlreadySent = false;
    if (context.audioFsm.current === 'WaitMakeCallRinging') context.audioFsm.ev_dropped(true);
  }

  #awaitedNow(callId: string): Awaited | undefined {
    const meeting = this.#awaited.get(callId);
    return meeting && Date.now() - meeting.since < LETTING_IN ? meeting : undefined;
  }

  /** He is in the meeting, or somebody else calls him into it or writes to him there. */
  #takeLeg(callId: string, particId: string, type: string, pairs: readonly string[]): void {
    const { me } = this.manager;
    const { userid = particId, creator, statustype } = Object.fromEntries(readPairs(pairs));
    if (!me.isLogin(String(userid)) || String(statustype).includes('dropped')) return;
    const isCalledIn = !!creator && !me.isLogin(String(creator));
    if (this.#awaited.get(callId)?.hasLeft ? isCalledIn : type === 'im') this.#awaited.delete(callId);
  }
}
