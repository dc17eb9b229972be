/*
 * Keeps messages for later in one box per login name. `send_im` puts them in when they are marked
 * as deferred and leaves the others to the answer registered before it. The recipient is told the
 * counts at once, fetches messages in portions, and marks or deletes them, after which he gets new
 * counts.
 */
import { splitList } from '../../../web/src/infrastructure/formats/texts';
import type { Company } from '../company';
import { line } from '../sessionServer';

interface Waiting {
  readonly id: string;
  /** Seconds since 1970. */
  readonly time: number;
  readonly callid: string;
  readonly from: string;
  readonly fromAlias: string;
  readonly text: string;
  state: 'new' | 'old';
  /** Whether the recipient has been given the message since his pipe was opened. */
  isSent: boolean;
}

/**
 * `delete` has no state here, and that absence is what makes `modify_deferred_event` remove
 * messages.
 */
const STATES: Record<string, Waiting['state']> = { read: 'old', unread: 'new' };

/** Keeps the messages that are to wait for their recipients, and what each of those has done with them. */
export function serveDeferredMessages({ session, people }: Company): void {
  const boxes = new Map<string, Waiting[]>();
  let last = 0;
  const boxOf = (login: string) => boxes.get(login) ?? [];
  // The read ones come first: three messages of which one is new give 2 and 1.
  const countsOf = (login: string): ['im', number, number] => {
    const unread = boxOf(login).filter(({ state }) => state === 'new').length;
    return ['im', boxOf(login).length - unread, unread];
  };

  session.welcome((login) => {
    // A newly opened pipe starts afresh, so messages given over the last one can be fetched again.
    for (const message of boxOf(login)) message.isSent = false;
    return [line('UpdateDeferredEventCount', ...countsOf(login))];
  });
  const sendNow = session.answerOf('send_im');
  session.answer('send_im', (command, reply) => {
    const { login, fields } = command;
    if (fields['deferred'] !== '1') {
      sendNow(command, reply);
      return;
    }
    reply.send(200);
    const { recips, callid = '', message: text = '' } = fields;
    for (const userid of splitList(recips)) {
      const recipient = people.find(userid)?.loginName;
      if (!recipient) continue;
      const from = people.userIdOf(login);
      const fromAlias = people.get(login)?.firstName ?? login;
      const time = Math.floor(Date.now() / 1000);
      // Each recipient gets a copy with its own id, so one reading it changes nothing for the
      // others.
      const message: Waiting = { id: `m${++last}`, time, callid, from, fromAlias, text, state: 'new', isSent: false };
      boxes.set(recipient, [...boxOf(recipient), message]);
      session.pushTo(recipient, 'UpdateDeferredEventCount', ...countsOf(recipient));
    }
  });
  session.answer('get_deferred_events', ({ login, fields }, reply) => {
    reply.send(200);
    const next = boxOf(login).filter(({ isSent }) => !isSent);
    // With five unsent messages and a `number` of 2 the oldest two go out, and the next request
    // gives the following two. Without a number none do, as `slice` takes NaN for 0.
    for (const message of next.slice(0, Number(fields['number']))) {
      const { id, time, callid, state, from, fromAlias, text } = message;
      message.isSent = true;
      session.pushTo(login, 'AddDeferredEvent', id, 'im', time, callid, '', state, from, fromAlias, text);
    }
  });
  session.answer('modify_deferred_event', ({ login, fields }, reply) => {
    reply.send(200);
    // One request may hold several of these, carried out in this order. `all` stands for the whole
    // box, and the ids are pushed back as they came.
    for (const operation of ['read', 'unread', 'delete']) {
      const ids = fields[operation];
      if (ids === undefined) continue;
      const state = STATES[operation];
      const isMeant = ({ id }: Waiting) => ids === 'all' || splitList(ids).includes(id);
      if (state) for (const message of boxOf(login).filter(isMeant)) message.state = state;
      else
        boxes.set(
          login,
          boxOf(login).filter((message) => !isMeant(message)),
        );
      session.pushTo(login, 'UpdateDeferredEvent', ids, state ?? 'deleted');
      session.pushTo(login, 'UpdateDeferredEventCount', ...countsOf(login));
    }
  });
}
