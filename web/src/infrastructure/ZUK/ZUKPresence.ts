/*
 * Asks the server for the presence of one or several contacts and gives back a record keyed by
 * contact id. The public queries turn contacts into elements through `#askForOne` or
 * `#askForMany`, and both end in `#ask`, which makes the call. An answer spreads what it tells of
 * a contact over several elements, so `readPresences` merges them by id before
 * `#completeFromBuddies` fills in unknown states from the buddy list. Each call has a record of
 * its own, so queries under way at the same time don't mix.
 */
import type { XmlElement } from '../../platform';
import { type KeyedRecord, keyedRecord } from '../data';
import { find, text, type XmlScope } from '../formats/xmlReader';
import { el, type SOAPObject } from '../formats/xmlWriter';
import { operation } from '../operation';
import type { ServiceError } from '../outcome';
import { type BasicRoutingState, readBasicRouting } from '../records/basicRouting';
import type { Hub } from './hub';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

/**
 * Merges the topic into the hub's own interface, so that its name is checked by type. It carries
 * no value.
 */
declare module './hub' {
  interface Topics {
    'ZUKPresence.presence_updated': undefined;
  }
}

/** What the server tells of a contact. */
export interface Presence {
  /**
   * Each field comes from a different element of the answer, so any of them may be missing.
   */
  routingState?: BasicRoutingState;
  imPres?: string;
  telPres?: string;
}

/** The presences by the id that was asked for, a user id or a phone number. The error is empty when all went well. */
type PresencesCallback = (presences: KeyedRecord<Presence>, error: Partial<ServiceError>) => void;

/**
 * When both are given the user id wins, and the presence is asked for by that alone.
 */
export interface Contact {
  userid?: string;
  phoneNumber?: string;
}

type Action = 'getRichPresence' | 'getTelephonicAvailability';

/** Whether people can be reached. */
export class ZUKPresence extends SoapClient {
  constructor() {
    super({ name: 'ZukPresence', namespace: '/ruv/ns/2009/10/16/zuk/presenceServiceSchema', loginName: true });
  }

  addEvents(hub: Hub): void {
    hub.add('ZUKPresence.presence_updated');
  }

  /** Without user id and phone number nobody is asked for, and nobody called back. */
  getTelephonicAvailabilityForParticipant(userid?: string, phoneNumber?: string, cb?: PresencesCallback): void {
    this.#askForOne('getTelephonicAvailability', { userid, phoneNumber }, cb);
  }

  getRichPresenceForParticipant(userid?: string, phoneNumber?: string, cb?: PresencesCallback): void {
    this.#askForOne('getRichPresence', { userid, phoneNumber }, cb);
  }

  @operation()
  getTelephonicAvailabilityForParticipants(participantsArray: readonly Contact[], cb?: PresencesCallback): void {
    this.#askForMany('getTelephonicAvailability', participantsArray, cb);
  }

  /**
   * An undefined entry in the list makes `contactOf` throw; the decorator logs that under the
   * method's name.
   */
  @operation()
  getRichPresenceForParticipants(participantsArray: readonly Contact[], cb?: PresencesCallback): void {
    this.#askForMany('getRichPresence', participantsArray, cb);
  }

  #askForOne(action: Action, participant: Contact, cb?: PresencesCallback): void {
    const contact = contactOf(participant);
    if (contact) this.#ask(action, [contact], cb);
  }

  /**
   * A participant without an id is logged with its place in the caller's list and stays as
   * undefined among the contacts. The request goes out even when no contact is left, so the
   * callback still comes, unlike in `#askForOne`.
   */
  #askForMany(action: Action, participants: readonly Contact[], cb?: PresencesCallback): void {
    const contacts = participants.map((participant, position) => {
      const contact = contactOf(participant);
      if (!contact) {
        const place = `WARM : ZUKPresence::${action} () : `;
        XAB.log(`${place}can not find identifier for a participant, iterparticipantsArray : ${position}`);
      }
      return contact;
    });
    // `reverse` works in place, but on the array that `map` has just made, so the caller's list
    // keeps its order.
    this.#ask(action, contacts.reverse(), cb);
  }

  #ask(action: Action, contacts: (SOAPObject | undefined)[], cb?: PresencesCallback): void {
    // Made before the call because the reader fills it and the callback hands it over. After a
    // refusal the callback gets it empty, together with the error.
    const presences = keyedRecord<Presence>();
    const read = (answer: XmlScope) => {
      readPresences(answer, presences);
      this.#completeFromBuddies(presences);
      XAB.log(() => `ZUKPresence::${action} : ${JSON.stringify(presences)}`);
    };
    this.call(action, contacts, read, (outcome) => cb?.(presences, outcome.ok ? {} : outcome.error));
  }

  #completeFromBuddies(presences: KeyedRecord<Presence>): void {
    const buddies = this.core?.getInstantMessaging().getBuddiesPresences();
    for (const [id, presence] of Object.entries(presences)) {
      const buddy = buddies?.[id];
      // Only the literal 'UNKNOWN' is replaced. A presence without `imPres`, as when only the
      // routing state was told, stays without it.
      if (buddy && presence.imPres === 'UNKNOWN') presence.imPres = buddy.imPres;
    }
  }
}

/**
 * Empty strings count as missing: a user id 'a' with number '5002' gives an EMAIL contact, '' with
 * '5002' a PHONE_NUMBER one, and two empty values give undefined.
 */
function contactOf({ userid, phoneNumber }: Contact): SOAPObject | undefined {
  if (userid) return el('contact', { value: userid, type: 'EMAIL' });
  return phoneNumber ? el('contact', { value: phoneNumber, type: 'PHONE_NUMBER' }) : undefined;
}

function readPresences(answer: XmlScope, presences: KeyedRecord<Presence>): void {
  function read(name: string, presenceIn: (element: XmlElement) => Presence): void {
    for (const element of find(name, answer)) {
      const id = text('contactId')(element);
      // Spreading the earlier entry first keeps what other elements told: a routing state for 'a'
      // followed by a presence for 'a' ends as one entry with both. If the same kind of element
      // comes twice for an id, the later one wins.
      if (id) presences[id] = { ...presences[id], ...presenceIn(element) };
    }
  }
  read('basicRoutingState', (element) => ({ routingState: readBasicRouting(element, () => true) }));
  read('presence', (element) => ({ imPres: text('imPresence')(element) }));
  // The element holds another one of its name, which is skipped since it names no contact.
  read('telephonicAvailability', (element) => ({ telPres: text('telephonicAvailability')(element) }));
}
