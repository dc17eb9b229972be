/*
 * Keeps the user's buddy list up to date and sends the requests for messaging sessions and
 * presence. `updateBuddies` turns an answer into a new list, sends it over the hub and sets a
 * timer for the next question, so the rounds go on as long as answers are good. The session and
 * presence methods keep nothing here: they pass their arguments on and leave the result to the
 * caller's callback, where there is one.
 */
import { type KeyedRecord, keyedRecord } from '../data';
import { list, record, text } from '../formats/xmlReader';
import { el } from '../formats/xmlWriter';
import { guard } from '../operation';
import type { Hub } from './hub';
import type { SoapCallback } from './SOAPProxy';
import { SoapClient } from './soapClient';

declare module './hub' {
  interface Topics {
    'ZUKInstantMessaging.buddies_up': Buddy[];
  }
}

/**
 * The fields of a directory entry with the presence added. Login, nickname and presence come from
 * the server; the remaining fields get fixed values in `updateBuddies`.
 */
interface Buddy {
  firstName: string;
  lastName: string;
  displayName: string;
  phoneNumbers: string[];
  mails: string[];
  login: string;
  directory: string;
  directoryType: string;
  photo: string;
  imPres: string;
}

/** Milliseconds between an answer and the next question. */
const REFRESH_DELAY = 20_000;

const readBuddies = list(
  'buddy',
  record({ login: text('name'), nickName: text('nickName'), imPres: text('presenceState') }),
);

/** The server's own instant messaging. Its buddies are asked for again and again from the first `updateBuddies` on. */
export class ZUKInstantMessaging extends SoapClient {
  readonly E_BUDDIES_UPDATED = 'ZUKInstantMessaging.buddies_up';
  #buddies: Buddy[] = [];

  constructor() {
    // `sendIm` is under `once` because a repeated request could deliver the same message twice.
    super({
      name: 'ZukInstantMessaging',
      namespace: '/ruv/ns/2010/06/23/zuk/imServiceSchema',
      loginName: true,
      once: ['sendIm'],
    });
  }

  addEvents(hub: Hub): void {
    hub.add(this.E_BUDDIES_UPDATED);
  }

  forgetUser(): void {
    // A new array, so a list handed out earlier keeps its buddies. No event is sent.
    this.#buddies = [];
  }

  getBuddies(): Buddy[] {
    return this.#buddies;
  }

  /** The presences by login. */
  getBuddiesPresences(): KeyedRecord<{ imPres: string }> {
    const presences = keyedRecord<{ imPres: string }>();
    // If a login occurs twice, its last presence counts.
    for (const { login, imPres } of this.#buddies) presences[login] = { imPres };
    return presences;
  }

  /** After a failure the list stays as it is, and nothing is asked any more. */
  updateBuddies(): void {
    this.call('getBuddies', undefined, readBuddies, (outcome) => {
      if (!outcome.ok) return;
      // An empty nickname falls back to the login, which also serves as the mail address.
      this.#buddies = outcome.value.map(({ login, nickName, imPres }) => ({
        firstName: '',
        lastName: '',
        displayName: nickName || login,
        phoneNumbers: [],
        mails: [login],
        login,
        directory: 'BUDDY_LIST',
        directoryType: 'BUDDY_LIST',
        photo: '',
        imPres,
      }));
      this.core?.getHub().send(this.E_BUDDIES_UPDATED, this.#buddies);
      const refresh = guard(this, 'updateBuddies', () => this.core?.getInstantMessaging().updateBuddies());
      // Set only after a good answer, so a slow server delays the next question instead of getting
      // a second one meanwhile.
      if (this.core) setTimeout(this.core.user.whileCurrent(refresh), REFRESH_DELAY);
    });
  }

  getPresence(cb?: SoapCallback): void {
    this.send('getPresence', undefined, cb);
  }

  setPresence(newPresence: string, cb?: SoapCallback): void {
    this.send('updatePresence', { presence: newPresence }, cb);
  }

  getCapabilities(cb?: SoapCallback): void {
    this.send('getCapabilities', undefined, cb);
  }

  /**
   * The callback runs after a failure too, with the failure's status and an empty session id.
   */
  createSession(cb?: (status: string, imSessionId: string) => void): void {
    this.call('createImSession', undefined, text('imSessionId'), (outcome, status) =>
      cb?.(status, outcome.ok ? outcome.value : ''),
    );
  }

  getSessions(): void {
    this.send('getImSessions', undefined);
  }

  /** The callback has its place among the arguments, but nobody calls it. */
  sendIm(imSessionId: string, recipients: readonly string[], message: string, _cb?: () => void): void {
    // One element for each recipient, all side by side after the message, with no element around
    // them.
    const to = recipients.map((recipient) => el('recipients', recipient));
    this.send('sendIm', [el('imSessionId', imSessionId), el('message', message), ...to]);
  }

  exitImSession(imSessionId: string): void {
    this.send('exitImSession', { imSessionId });
  }

  addParticipants(imSessionId: string, recipients: readonly string[]): void {
    const participants = recipients.map((recipient) => el('participants', recipient));
    this.send('addParticipants', [el('imSessionId', imSessionId), ...participants]);
  }
}
