import { type KeyedRecord, present } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { joinList, splitList } from '../../formats/texts';
import { logger } from '../../logging';
import { type CommandArguments, type CQORServer, hear, type Value } from '../../server';
import type { CCall } from '../conversation';
import type { ErrorParams } from '../serverErrors';
import { CIM } from './message';
import { addMissed } from './missed';

const EVENTS = {
  /** A message has been sent or received. */
  onIM: event<[im: CIM]>(),
  /** Somebody begins to type (`typing` is "1") or stops. */
  onUserTyping: event<[from: string, typing: string | boolean, userid: string | undefined]>(),
  onError: event<[id: Value, params: ErrorParams]>(),
};

/** What the messages need of their conversation. */
export interface IMSurroundings {
  readonly call: CCall;
  /** The members whom no message reaches until one is sent to them by name. */
  readonly pendingIMMembers: KeyedRecord<{ readonly userid?: string }>;
  ownerWantsToBeBackWithIMMedia?: boolean;
}

/** Milliseconds after its answer to a sent message within which the server sends the message back to the user, as an echo. */
const LATEST_ECHO = 30_000;
/** Milliseconds within which the server may send further echoes of a message. */
const ECHO = 2000;

/** The instant messages of a conversation. */
export class CIMSession extends CEventDispatcher<typeof EVENTS> {
  /** In the order in which they arrived or were sent. */
  readonly IMs: CIM[] = [];
  readonly #callid: string;
  readonly #server: CQORServer;
  readonly #conversation: IMSurroundings;
  /** When the server has answered to each sent message; infinity until then, since a message may be long on its way. */
  readonly #answers = new WeakMap<CIM, number>();
  /** The messages whose echo hasn't come yet, in the order in which they were sent. */
  readonly #awaited: CIM[] = [];
  /** Those who are typing: the user id of each, and how the server names him. */
  readonly #typing = new Map<string | undefined, string>();
  /** How many messages there were when the connection broke; undefined once those written during the break are known. */
  #before: number | undefined;

  constructor(callid: string, server: CQORServer, conversation: IMSurroundings) {
    super(EVENTS);
    this.#callid = callid;
    this.#server = server;
    this.#conversation = conversation;
    hear(
      this,
      server,
      {
        AddIM: (_callid, _subject, from, fromAlias, to, message, _isLeader, id, contentType) => {
          const told = present({ id, from, fromAlias, to, message, contentType: contentType || undefined });
          this.#receive(Object.assign(new CIM(), told, { source: 'qad', time: new Date() }));
        },
        IMIsTyping: (_callid, from, typing, userid) => {
          if (typing === '1') this.#typing.set(userid, from);
          else this.#typing.delete(userid);
          this.dispatch('onUserTyping', [from, typing, userid]);
        },
      },
      { about: callid },
    );
    // These steps run first: once the sign-in has succeeded, others ask at once whether messages are missing.
    hear(
      this,
      server,
      {
        // Without a connection nobody would tell when they stop typing.
        EndSession: () => {
          const typing = [...this.#typing];
          this.#typing.clear();
          for (const [userid, from] of typing) this.dispatch('onUserTyping', [from, '0', userid]);
        },
        Initialize: () => {
          this.#before ??= this.IMs.length;
        },
        // A conversation that the server tells of between `Initialize` and this is older: people may have written in it before.
        LoginSucceeded: () => {
          this.#before ??= 0;
        },
      },
      { priority: 1 },
    );
  }

  get logCategory(): string {
    return logger.Category.im;
  }

  /** A message without recipients goes to the members whom no message reaches yet. One that is sent again is listed once. */
  send(im: CIM): true {
    const pending = Object.values(this.#conversation.pendingIMMembers).map(({ userid }) => userid);
    const fields = {
      callid: this.#callid,
      message: im.message,
      recips: joinList(im.to ? splitList(im.to) : pending),
      content_type: im.contentType,
      deferred: im.deferred ? 1 : 0,
      private: String(im.isPrivate),
      ...(im.privileges && { privs: im.privileges }),
    };
    this.#answers.set(im, Number.POSITIVE_INFINITY);
    this.#awaited.push(im);
    const onAnswer = (_text: string, success: boolean) => {
      this.#answers.set(im, Date.now());
      if (!success) this.dispatch('onError', ['im_action_failed', { callid: this.#callid }]);
    };
    this.#server.send(undefined, onAnswer, 'send_im', fields);
    im.time = new Date();
    im.from = this.#server.settings.username ?? '';
    im.out = true;
    if (!this.IMs.includes(im)) this.IMs.push(im);
    this.dispatch('onIM', [im]);
    return true;
  }

  /** Adds messages behind the others, or before them. */
  merge(ims: readonly CIM[], start = false): void {
    this.IMs.splice(start ? 0 : this.IMs.length, 0, ...ims);
  }

  /** Whether the server may keep messages that haven't come. */
  get isIncomplete(): boolean {
    return this.#before !== undefined || !this.IMs.length;
  }

  /** Takes all messages that the server keeps (`kept`). Adds those that haven't come, and returns them. */
  complete(kept: readonly CIM[]): CIM[] {
    if (!this.isIncomplete || !kept.length) return [];
    const isOwn = ({ from }: CIM) => this.#server.settings.isOwnUser(from);
    const missed = addMissed(this.IMs, this.#before ?? 0, kept, isOwn);
    if (missed) this.#before = undefined;
    return missed ?? [];
  }

  /** Brings the user into the messages of the conversation. */
  join(): void {
    this.#command('display', { display: 'im_win' });
  }

  exit_im(): void {
    this.#command('exit_im');
  }

  setIsTyping(typing: boolean): void {
    this.#command('is_typing', { typing: typing ? 1 : 0 });
  }

  #receive(im: CIM): void {
    if (this.#conversation.call.hasOwnerLeft() && !this.#conversation.ownerWantsToBeBackWithIMMedia) {
      this.#log('ignore this event as LocalUser (which is owner of the conv) is no more into the conversation !');
    } else if (this.#isEcho(im)) this.#log('ignore the echo of a message that the user has sent');
    else {
      this.IMs.push(im);
      this.#conversation.ownerWantsToBeBackWithIMMedia = false;
      this.dispatch('onIM', [im]);
    }
  }

  /** Whether the server only repeats what the user has just sent. In such an echo the recipients are spelt otherwise. */
  #isEcho({ from, to, message }: CIM): boolean {
    const { settings } = this.#server;
    if (!settings.isOwnUser(from)) return false;
    const isOriginal = (im: CIM) => im.message === message && im.to !== to && settings.isOwnUser(im.from);
    const isWithin = (im: CIM, time: number) => Date.now() - (this.#answers.get(im) ?? Number(im.time)) < time;
    const awaited = this.#awaited.findIndex((im) => isWithin(im, LATEST_ECHO) && isOriginal(im));
    if (awaited >= 0) this.#awaited.splice(awaited, 1);
    return awaited >= 0 || this.IMs.some((im) => isWithin(im, ECHO) && isOriginal(im));
  }

  #command(action: string, fields?: CommandArguments): void {
    this.#server.send(undefined, undefined, action, { callid: this.#callid, ...fields });
  }

  #log(text: string): void {
    logger.info(this.logCategory, `CIMSession::(subscribe AddIM): ${text}`);
  }
}
