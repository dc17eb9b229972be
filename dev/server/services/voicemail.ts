/*
 * Keeps a box of messages per login and answers the SOAP actions that list, play, mark and delete
 * them. Messages enter through leave, after a call to the voicemail or when a box is filled
 * beforehand. Each change to a box then goes through #tell, which pushes it to the user's pipes if
 * there is a session server. The SOAP answers read the same boxes, so lists, counts and pushed
 * events agree.
 */
import { list, text, textOf } from '../../../web/src/infrastructure/formats/xmlReader';
import { el, type SOAPObject } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Conversations } from '../conversations';
import type { People } from '../people';
import type { SessionServer } from '../sessionServer';
import { Refusal, type WebServices } from '../webServices';
import { VOICEMAIL } from './calls';

interface Message {
  readonly type: string;
  readonly from: string;
  readonly date: string;
  /** In seconds. */
  readonly length: string;
  readonly callable: string;
  unRead: string;
}

const SESSION = [
  el('position', '0'),
  el('mediaSessionState', 'PLAYING'),
  el('availableCommands', { pauseInvocable: 'true' }),
];

/** The company's voicemail. Whoever is called and doesn't answer finds in his box what the caller has said. */
export class Voicemail {
  /** By login and message id. */
  readonly #boxes = new Map<string, Map<string, Message>>();
  readonly #people: People;
  readonly #session: SessionServer | undefined;
  /**
   * One counter serves all boxes, so no two messages share an id: m0, m1 and so on.
   */
  #lastId = 0;

  constructor(company: { people: People; session?: SessionServer; conversations?: Conversations }) {
    this.#people = company.people;
    this.#session = company.session;
    // When each leg was first reported. The keys are held weakly, so a leg that nobody else holds
    // can be forgotten.
    const began = new WeakMap<object, number>();
    company.conversations?.onDevice(VOICEMAIL, (leg, { pairs }) => {
      const since = began.get(leg);
      // The first report of a leg only starts its time; it takes a later one in the state GONE to
      // leave a message.
      if (since === undefined) began.set(leg, Date.now());
      else if (leg.state === 'GONE') {
        const called = this.#people.find(pairs['jeb.callData.initialCalled'] ?? '');
        const from = this.#people.find(leg.creator)?.officePhone ?? leg.creator;
        // A leg first reported at 10,000 ms and gone at 22,400 ms gives a length of "12".
        const length = String(Math.round((Date.now() - since) / 1000));
        if (called) this.leave(called.loginName, { from, length });
      }
    });
  }

  /** Leaves a message in somebody's box, and gives its id. */
  leave(login: string, details: Partial<Message> = {}): string {
    const id = `m${this.#lastId++}`;
    const usual = { type: 'VOICE', from: '5001', date: new Date().toISOString(), length: '12', callable: 'true' };
    const message = { ...usual, unRead: 'true', ...details };
    // For a user without a box, of gives a new map that only this set keeps. The message must be
    // stored before #tell, which counts it.
    this.#boxes.set(login, this.of(login).set(id, message));
    this.#tell(login, 'onMessageAddedRequest', el('message', { msgId: id, ...message }));
    return id;
  }

  /**
   * Gives the box itself, not a copy, so changes to it last. The empty map for a user without a
   * box isn't stored.
   */
  of(login: string): Map<string, Message> {
    return this.#boxes.get(login) ?? new Map();
  }

  countNew(login: string): number {
    return [...this.of(login).values()].filter(({ unRead }) => unRead === 'true').length;
  }

  /**
   * Each message is changed before it is told, so the count falls with the events: three new
   * messages give 2, 1 and 0.
   */
  markAllAsRead(login: string): void {
    for (const [id, message] of this.of(login)) {
      if (message.unRead === 'false') continue;
      message.unRead = 'false';
      this.#tell(login, 'onMessageUpdatedRequest', el('message', { msgId: id, ...message }));
    }
  }

  /**
   * An id that isn't in the box, or comes a second time, causes no event. The ids may be the box's
   * own keys, as a map allows deleting while it is iterated.
   */
  delete(login: string, ids: Iterable<string>): void {
    for (const id of ids) {
      if (this.of(login).delete(id)) this.#tell(login, 'onMessageDeletedRequest', el('messageId', id));
    }
  }

  /** Tells what has happened, and how many messages wait for the user now. An external voicemail tells the latter only. */
  #tell(login: string, event: string, about: SOAPObject): void {
    const summary = el('eventSummary', { voiceMessagesNb: String(this.countNew(login)), eventWaiting: 'true' });
    const isExternal = this.#people.get(login)?.voiceMailType === 'EXTERNAL';
    const change = [el('loginName', login), el('mailboxId', VOICEMAIL), about];
    if (!isExternal) this.#session?.pushEvent(login, 'messaging', event, change);
    this.#session?.pushEvent(login, 'eventSummary', 'onEventSummaryUpdated', [summary]);
  }
}

/** A voicemail where "al" has so many messages from "bo", the first of them new. */
export function filledVoicemail(services: WebServices, count: number): Voicemail {
  // WebServices has neither a session server nor conversations, so this voicemail pushes nothing
  // and hears of no calls.
  const voicemail = new Voicemail(services);
  for (let index = 0; index < count; index++) {
    voicemail.leave('al', { date: '2016-09-13T14:02:03Z', unRead: String(!index) });
  }
  return voicemail;
}

export function serveVoicemail(services: WebServices, voicemail = filledVoicemail(services, 3)): void {
  const soap = (action: string, answer?: Parameters<WebServices['soap']>[2]) =>
    services.soap('ZukMessaging', action, answer);
  // Answers only for a message in the asking user's own box. The id of somebody else's message is
  // refused like an unknown one.
  const find = (name: string, answer: (id: string) => SOAPObject[]) =>
    soap(name, ({ login, body }) => {
      const id = text('messageId')(body);
      const isKnown = voicemail.of(login).has(id);
      return isKnown ? answer(id) : new Refusal('ERROR_UNKNOWN_MESSAGE', `There is no message ${id}`);
    });

  soap('getCapabilities', { play: 'true', get: 'true', events: 'true', mailboxInformation: 'TRUE' });
  soap('loadMessages', ({ login }) => ({
    totalVoice: String(voicemail.of(login).size),
    newVoice: String(voicemail.countNew(login)),
    totalFax: '1',
  }));
  soap('getMessages', ({ login, body }) => {
    const start = Number(text('index')(body));
    // In order of arrival: index 1 with 2 items gives the second and third of three messages, and
    // a start past the end gives none.
    return [...voicemail.of(login)]
      .slice(start, start + Number(text('nbItems')(body)))
      .map(([msgId, message]) => el('messages', { msgId, ...message }));
  });
  soap('updateMessages', ({ login }) => {
    voicemail.markAllAsRead(login);
    return {};
  });
  soap('deleteMessages', ({ login, body }) => {
    voicemail.delete(login, list('messageIds', textOf)(body));
    return {};
  });
  soap('deleteAllMessages', ({ login }) => {
    voicemail.delete(login, voicemail.of(login).keys());
    return {};
  });
  find('getMessageUrl', (id) => [el('urls', `https://uc.example.com/mailbox/${id}`)]);
  find('play', () => SESSION);
  for (const action of ['pause', 'stop', 'hangup', 'record']) soap(action, SESSION);
  soap('getDraftUrl', [...SESSION, el('urls', 'https://uc.example.com/draft')]);
}
