/*
 * Answers the session's commands for sending, leaving, typing and looking back at messages.
 * Sending gives the people reached a leg in the conversation, stores the text and pushes it to the
 * readers. What is stored lives in a map beside the conversations, so that it can be read after
 * they have ended. The "display" command is shared: the handler found here at the start is kept
 * for the windows that aren't about messages, so it has to be registered earlier.
 */
import { splitList } from '../../../web/src/infrastructure/formats/texts';
import type { Company } from '../company';
import type { Conversation, Leg } from '../conversations';

interface Message {
  readonly from: string;
  /**
   * User ids with semicolons between them. It grows when the same message goes to more people.
   */
  to: string;
  readonly text: string;
  /** Seconds since 1970. */
  readonly time: number;
}

/** What is kept of a conversation, also when it has ended. */
interface Kept {
  readonly id: string;
  /**
   * Seconds since 1970, taken when something is first sent, not when the window is opened.
   */
  readonly start: number;
  readonly participants: Set<string>;
  readonly messages: Message[];
  /** The user ids of those who don't want to see the conversation any more. */
  readonly hidden: Set<string>;
}

const now = () => Math.floor(Date.now() / 1000);

/** The messages of conversations, and what is kept of them. */
export function serveMessages({ session, people, conversations }: Company): void {
  // By conversation id. Nothing removes an entry; hiding marks it for one user.
  const kept = new Map<string, Kept>();
  const nameOf = (login: string) => people.get(login)?.firstName ?? login;
  const keep = ({ id }: Conversation): Kept => {
    const known = kept.get(id) ?? { id, start: now(), participants: new Set(), messages: [], hidden: new Set() };
    kept.set(id, known);
    return known;
  };
  const join = (conversation: Conversation, userid: string, state: Leg['state'], isLeader = false) => {
    const leg = conversation.legOf(userid, 'im');
    // A leg that exists can only be raised to "ACTIVE". A new message therefore doesn't set
    // somebody who is already in back to ringing.
    if (leg && state === 'ACTIVE') leg.state = state;
    if (!leg) conversations.addLeg(conversation, { type: 'im', userid, creator: conversation.owner, state, isLeader });
  };

  session.answer('send_im', ({ login, fields }, reply) => {
    reply.send(200);
    const { callid = '', message = '', recips, privs, content_type, private: isPrivate } = fields;
    const from = people.userIdOf(login);
    const conversation = conversations.begin(from, callid);
    // Runs parallel to `recips`: the role at a position belongs to the recipient at the same one.
    const roles = splitList(privs);
    conversations.change(() => {
      join(conversation, from, 'ACTIVE', conversation.owner === from);
      splitList(recips).forEach((userid, index) => {
        const person = people.find(userid);
        // Reachable means known and with at least one open pipe. Anybody else gets no leg, and the
        // sender is told by a pushed error, as his request has been answered already.
        const isThere = !!person && session.pipesOf(person.loginName).length > 0;
        const error = person ? 'participant_offline' : 'im_invalid_user';
        if (isThere) join(conversation, userid, 'RINGING_INCOMING', roles[index] === 'leader');
        else session.pushTo(login, 'AddIMError', callid, error, userid);
      });
    });
    // The server counts the sender among the readers. A private message has no other readers than him and its recipients.
    const present = conversation.of('im').map(({ userid }) => userid);
    // In lower case, so that ids spelt differently by the client still match.
    const named = [from, ...splitList(recips)].map((userid) => userid.toLowerCase());
    const readers = isPrivate === 'true' ? present.filter((userid) => named.includes(userid.toLowerCase())) : present;
    const to = readers.join(';');
    const { participants, messages } = keep(conversation);
    for (const userid of present) participants.add(userid);
    // A message may go to some people first, and to others a moment later.
    const others = readers.filter((userid) => userid !== from);
    // The same text from the same sender is taken as one message if none of the new readers has it
    // yet. Say a writes privately to b and then the same to c: "a;b" becomes "a;b;a;c". If one of
    // them has it already, it is a new message.
    const begun = messages.find((one) => one.from === from && one.text === message && !others.some(isReaderOf(one)));
    if (begun) begun.to += `;${to}`;
    else if (message) messages.push({ from, to, text: message, time: now() });
    // One id for all readers, the sender among them. An empty message isn't stored, but is pushed
    // all the same.
    const id = conversations.nextId();
    for (const userid of readers) {
      const other = people.find(userid)?.loginName ?? '';
      session.pushTo(other, 'AddIM', callid, '', from, nameOf(login), to, message, false, id, content_type);
    }
  });
  session.answer('exit_im', ({ login, fields }, reply) => {
    reply.send(200);
    // An unknown conversation, or one he has no leg in, is passed over silently.
    const leg = conversations.all.get(fields['callid'] ?? '')?.legOf(people.userIdOf(login), 'im');
    if (leg) conversations.change(() => Object.assign(leg, { state: 'GONE' }));
  });
  session.answer('is_typing', ({ login, fields }, reply) => {
    reply.send(200);
    const { callid = '', typing = '' } = fields;
    const conversation = conversations.all.get(callid);
    for (const other of conversation ? conversations.loginsIn(conversation) : []) {
      if (other !== login) session.pushTo(other, 'IMIsTyping', callid, login, typing, people.userIdOf(login));
    }
  });

  // Has to be fetched before the next statement replaces it; looked up later, it would be the new
  // handler, which would call itself without end.
  const displayOther = session.answerOf('display');
  session.answer('display', (command, reply) => {
    const { login, fields } = command;
    const { display, request, output, callid = '' } = fields;
    const me = people.userIdOf(login);
    if (display === 'im_win') {
      reply.send(200);
      // Whoever opens the window of a conversation that there isn't yet begins it.
      const conversation = conversations.begin(me, callid);
      conversations.change(() => join(conversation, me, 'ACTIVE', conversation.owner === me));
    } else if (display !== 'history') displayOther(command, reply);
    else if (request === 'get_replay_id') reply.send(200, kept.has(callid) ? `{"replayId":"${callid}"}` : '');
    else if (output === 'text') {
      // Accepts the plain id as well as the form in the communication log: "replay.12" finds "12".
      const messages = kept.get(callid.replace('replay.', ''))?.messages ?? [];
      // He gets what he sent or was a reader of, so a private message between others is left out.
      const readable = messages.filter((one) => one.from === me || isReaderOf(one)(me));
      reply.send(200, readable.map(textOf).join('\n'));
    } else {
      const entries = [...kept.values()].filter(({ participants, hidden }) => participants.has(me) && !hidden.has(me));
      // The array is joined by commas inside the template. The keys have no quotes, so a strict
      // JSON parser can't read this.
      reply.send(200, `{entries:[${entries.map((entry) => entryOf(entry, conversations.all.has(entry.id)))}]}`);
    }
  });
  session.answer('modify_history', ({ login, fields }, reply) => {
    reply.send(200);
    for (const id of splitList(fields['ids'])) kept.get(id)?.hidden.add(people.userIdOf(login));
  });
}

/**
 * Compares whole ids, so that "a" isn't found in "ab". Taking the message first lets the result
 * serve as a callback.
 */
const isReaderOf =
  ({ to }: Message) =>
  (userid: string) =>
    splitList(to).includes(userid);

function textOf({ from, to, text, time }: Message): string {
  return `AddMessage\n\tfrom:${from}\n\tto:${to}\n\tmessage:${text}\n\ttime:${time}`;
}

/** The conversation as the server writes it: one that goes on has no end, not even a 0. */
function entryOf({ id, start, participants, messages }: Kept, isRunning: boolean): string {
  // The end is the time of the last message, or the start if none was stored.
  const end = isRunning ? '' : (messages.at(-1)?.time ?? start);
  const people = [...participants].join(';');
  return `{id:'${id}',replayId:'${id}',callid:'${id}.1',startUtc:${start},endUtc:${end},subject:'',participants:'${people}',features:'im'}`;
}
