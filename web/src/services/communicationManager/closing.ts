import type { CCallLeg } from '../../infrastructure/model/conversation';
import { hear } from '../../infrastructure/server';
import { readPairs } from '../../infrastructure/settings';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';
import { showMembers } from './host/participantEvents';

/** Milliseconds for the server to let the user into a meeting whose window he has asked for. */
const LETTING_IN = 20_000;

/** What the host hears once a request has brought a call about, or none will come. */
const OUTCOMES = ['onComMg_sipDialingInProgress', 'onComMg_3PccDialingInProgress', 'onComMg_dialingFailure'] as const;

/** A meeting into which the server is to let the user. */
interface Awaited {
  /** When he has asked for its window. */
  readonly since: number;
  /** He has left before he was let in. */
  hasLeft: boolean;
}

/**
 * The user may end a communication before the server or the softphone has told of it. A record remembers that, under the
 * call id, or the id of the request that creates the call. While it is there the host hears nothing of the communication,
 * and whatever still appears of it is ended at once.
 */
export class Closing extends ManagerPart<CCommunicationManager> {
  /** The meetings into which he is still to be let, by call id. */
  readonly #awaited = new Map<string, Awaited>();
  /** The ids of requests whose calls are still to come. */
  readonly #expected = new Set<string>();

  override start(): void {
    const { server, conversations } = this.manager.library;
    for (const event of OUTCOMES) {
      const settle = ({ requestId = '' }) => void this.#expected.delete(requestId);
      this.manager.hear(this.manager, event, settle, { priority: 1 });
    }
    // The meeting manager sends this command, too.
    this.manager.hear(server, 'onSend', (_api, action, { callid }) => {
      if (action !== 'open_conference_window') return;
      const callId = String(callid);
      this.reopen(callId);
      const messages = conversations.getCall(callId)?.getMyLeg('im');
      // With messages that he isn't leaving he is in the meeting already.
      if (!messages || messages.isLeaving) this.#awaited.set(callId, { since: Date.now(), hasLeft: false });
    });
    const hearLeg = (callId: string, particId: string, id: string, type: string, ...pairs: string[]) => {
      const isNew = !conversations.getCall(callId)?.legs[id];
      if (isNew && type !== 'hidden') this.#takeLeg(callId, particId, type, pairs);
    };
    // This comes before the data model's own step: a leg that the call doesn't have yet is new.
    hear(this, server, { UpdateCallLeg: hearLeg }, { priority: 1 });
    // The server may not have heard that he has left a meeting, since the connection broke.
    const leaveAgain = () => {
      for (const callId of this.#awaited.keys()) if (this.#staysOut(callId)) this.manager.closeMessages(callId);
    };
    const { connectManager } = this.manager.root;
    this.manager.hear(connectManager, 'onConnectionMgr_ConnectSuccess', leaveAgain, { priority: 9 });
  }

  override forgetUser(): void {
    this.#awaited.clear();
    this.#expected.clear();
  }

  isClosing(key = ''): boolean {
    return this.manager.postConversationContexts[key]?.newConvEventToBeClosed === true || this.#staysOut(key);
  }

  markAsClosing(key: string): void {
    this.manager.postConversationContexts[key] = { newConvEventToBeClosed: true };
  }

  /** Deletes the record of a communication that the user is closing. True when there was one. */
  endClosing(key = ''): boolean {
    const wasClosing = this.isClosing(key);
    delete this.manager.postConversationContexts[key];
    if (wasClosing) this.#expected.delete(key);
    return wasClosing;
  }

  /**
   * A call is to be placed. The user may have given up an earlier one with the same request id when that was over already: it
   * mustn't end the new one.
   */
  expectCall(requestId: string): void {
    if (!this.#expected.has(requestId)) this.endClosing(requestId);
    this.#expected.add(requestId);
  }

  /** He leaves. Where the server has yet to let him into the meeting, he stays out of it, however often it opens. */
  stayOut(callId: string): void {
    const meeting = this.#awaited.get(callId);
    if (meeting) meeting.hasLeft = true;
  }

  /** The user wants the communication after all: the host hears of it again. A call that he has hung up there stays over. */
  reopen(callId = ''): void {
    const context = this.manager.getConversationContext(callId);
    const wasClosing = this.endClosing(callId);
    this.#awaited.delete(callId);
    if (!context) return;
    context.closesMessages = false;
    if (wasClosing && context.audioFsm.current === 'WaitMakeCallRinging') this.giveUpCall(context);
  }

  /** A call that the server is still to place is over for the host, and is dropped if it comes. */
  giveUpCall(context: CConversationContext): void {
    context.audioFsm.ev_dropped(true);
    context.callGivenUp = { since: Date.now() };
  }

  /** Whether a leg belongs to a call that the user has given up. The first one that comes does, unless he is joining again. */
  isGivenUp({ id, callGivenUp }: CConversationContext, leg: CCallLeg): boolean {
    const { manager } = this;
    if (!callGivenUp || Date.now() - callGivenUp.since >= LETTING_IN) return false;
    if (!manager.me.hasMade(leg) || manager.isJoining(id)) return false;
    callGivenUp.legId ??= leg.id;
    return callGivenUp.legId === leg.id;
  }

  #staysOut(callId: string): boolean {
    const meeting = this.#awaited.get(callId);
    if (!meeting?.hasLeft || Date.now() - meeting.since >= LETTING_IN) return false;
    // As long as the host shows the meeting, it has yet to hear of the end.
    return !this.manager.getConversationContext(callId)?.event_onComMg_newCommunication_AlreadySent;
  }

  /** The user has come in. Whatever he has closed is open again when somebody else calls him in, or writes to him there. */
  #takeLeg(callId: string, particId: string, type: string, pairs: readonly string[]): void {
    const { me } = this.manager;
    const { userid = particId, creator, statustype } = Object.fromEntries(readPairs(pairs));
    if (!me.isLogin(String(userid)) || String(statustype).includes('dropped')) return;
    const isCalledIn = creator && !me.hasMade({ creator: String(creator) });
    const context = this.manager.getConversationContext(callId);
    // Otherwise the call that he has given up would be ended again at the next connection, and this one with it.
    if (isCalledIn && type === 'audio' && context?.callGivenUp) context.hangUpUsingTamsa = 'none';
    if (isCalledIn && this.isClosing(callId)) {
      this.reopen(callId);
      if (context) showMembers(context);
    } else if (type === 'im' && !this.#awaited.get(callId)?.hasLeft) this.#awaited.delete(callId);
  }
}
