import { clear, type KeyedRecord, keyedRecord } from '../../../infrastructure/data';
import { freshTime } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { continued, operation } from '../../../infrastructure/operation';
import { isUnhurried } from '../../../infrastructure/unhurried';
import { Backlog } from '../../backlog';
import { desktopContacts } from '../../hostServices';
import { isAnonymousParticipant, userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import { CNativeUser } from '../../nativeUser';
import type { CParticipantManager } from '..';
import type { CParticipant, ParticipantInfo } from '../participant';

/** Milliseconds for which an answer of the address book holds. */
const LIFETIME = 600_000;

/** Milliseconds until a search begins, so that the host hears of the participant first. */
const DESKTOP_DELAY = 5;

/** A look-up that nobody waits for. */
interface LookUp {
  readonly key: string;
  participant: CParticipant;
  /** The host is to hear of what is found. */
  sendUpdateEvent: boolean;
}

/** Looking people up in the device's address book, now and then. What it answers goes out as an event. */
export class AddressBook extends ManagerPart<CParticipantManager> {
  /** The look-ups that nobody waits for, by `keyOf`, until the address book has answered. */
  readonly #lookUps = keyedRecord<LookUp>();
  readonly #unhurried = new Backlog<LookUp>(this.manager, ({ key, participant, sendUpdateEvent }, done) => {
    const end = () => {
      delete this.#lookUps[key];
      done();
    };
    // Whoever has called meanwhile has been looked up already.
    if (this.#isDue(participant)) this.#lookUp(participant, sendUpdateEvent, end);
    else end();
  });

  override forgetUser(): void {
    clear(this.#lookUps);
    this.#unhurried.clear();
  }

  /**
   * Looks somebody up whom the address book hasn't been asked for lately: at once where the host waits to hear of him, else in
   * his turn. After a start there may be hundreds.
   */
  @operation('participant', 'sendUpdateEvent')
  updateNativeUserOfParticipant(participant: CParticipant | undefined, sendUpdateEvent: boolean): void {
    if (!participant) {
      logger.warn(this.logCategory, 'updateNativeUserOfParticipant without participant');
      return;
    }
    const earlier = heldOf(this.#lookUps, participant);
    if (earlier) earlier.sendUpdateEvent ||= sendUpdateEvent;
    if (!this.#isDue(participant)) return;
    if (sendUpdateEvent && !isUnhurried()) {
      this.#lookUp(participant, true);
      return;
    }
    const lookUp = earlier ?? { key: keyOf(participant) ?? '', participant, sendUpdateEvent };
    lookUp.participant = participant;
    this.#lookUps[lookUp.key] = lookUp;
    this.#unhurried.add(lookUp);
  }

  #isDue(participant: CParticipant): boolean {
    const { type, canonicalNumber } = participant;
    const isNobodyYet = type === 'PENDING' || type === 'GUEST_USER' || isAnonymousParticipant(participant);
    const key = keyOf(participant);
    if (isNobodyYet || !canonicalNumber || !key) {
      logger.debug(this.logCategory, () => `The address book isn't asked for ${key}, ${type}, ${canonicalNumber}`);
      return false;
    }
    const contact = this.getValidOrEmptyNativeUserOfParticipant(participant);
    return !contact || contact.updateTime + LIFETIME < Date.now();
  }

  #lookUp(participant: CParticipant, sendUpdateEvent: boolean, done?: () => void): void {
    const key = keyOf(participant);
    if (key && !this.getValidOrEmptyNativeUserOfParticipant(participant)) {
      this.manager.nativeUsersByParticipantId[key] = new CNativeUser(key, 'EMPTY');
    }
    const requestId = `QOR_MDW_updateNativeUserOfParticipant_${freshTime()}`;
    this.searchAddressBook(participant, sendUpdateEvent, requestId, done);
  }

  /** Looks somebody up at once, in the address book that this device has. */
  searchAddressBook(participant: CParticipant, sendUpdateEvent: boolean, requestId: string, done = () => {}): void {
    const { manager } = this;
    const { addressBook } = manager.root.traits;
    if (addressBook === 'phone') manager.updatePhoneUserOfParticipant(participant, sendUpdateEvent, requestId, done);
    else if (addressBook === 'desktop' && desktopContacts()) {
      const search = () => {
        manager.searchOutlookUserOfParticipant(participant, sendUpdateEvent, requestId);
        done();
      };
      setTimeout(manager.library.user.whileCurrent(search), DESKTOP_DELAY);
    } else done();
  }

  /**
   * Looks in the phone's address book for the participant's id, then his number, then his user id. When nothing is found no
   * event goes out.
   */
  @operation('participant', 'sendUpdateEvent', 'requestId')
  updatePhoneUserOfParticipant(
    participant: CParticipant,
    sendUpdateEvent: boolean,
    requestId: string,
    done = () => {},
  ): void {
    const { manager } = this;
    const { id, phoneNumber, userid } = participant;
    logger.info(this.logCategory, () => `The phone's address book is asked for ${JSON.stringify(participant)}`);
    const search = manager.root.startedManager('directorySearchManager');
    if (!search) {
      logger.warn(this.logCategory, "Nobody can be looked up: the directory search manager hasn't been started");
      done();
      return;
    }
    const texts = Object.entries({ ref_ById: id, ref_ByPhoneNumber: phoneNumber, ref_ByUserid: userid });
    const isColleague = participant.type === 'USER' && !!userid;
    const searchNext = () => {
      const [tag, nameOrNumberOrEmail] = texts.shift() ?? [];
      if (!tag) {
        logger.info(this.logCategory, `The address book doesn't know ${id || phoneNumber || userid}`);
        done();
      } else if (!nameOrNumberOrEmail) searchNext();
      else search.searchNativeContactsByNumberOrByEmail({ nameOrNumberOrEmail, max_result: 1 }, tag, take);
    };
    const take = continued(this, ([nativeUser]: CNativeUser[]) => {
      if (isColleague && manager.getInfoParticipant(userid)?.phoneNumber !== phoneNumber) {
        // He has left the number that was looked for: it may have led to somebody else.
        done();
      } else if (!nativeUser) searchNext();
      else {
        // Since this look-up began somebody may have wanted the host to hear of its end.
        const isAwaited = sendUpdateEvent || !!heldOf(this.#lookUps, participant)?.sendUpdateEvent;
        const found = { nativeUser, participant, requestId, sendUpdateEvent: isAwaited };
        manager.announce('onParticipantMgr_nativeUserUpdate', [found]);
        done();
      }
    });
    searchNext();
  }

  /** What the address book has of somebody, or the note that it has nothing. */
  @operation('participant')
  getValidOrEmptyNativeUserOfParticipant(participant: ParticipantInfo): CNativeUser | undefined {
    return heldOf(this.manager.nativeUsersByParticipantId, participant);
  }

  @operation('participant')
  getNativeUserOfParticipant(participant: ParticipantInfo): CNativeUser | undefined {
    const contact = this.getValidOrEmptyNativeUserOfParticipant(participant);
    return contact?.isEmptyNative() ? undefined : contact;
  }
}

/** The key under which somebody's contact is kept. */
export function keyOf(participant: ParticipantInfo): string | undefined {
  return keysOf(participant).find((key) => key);
}

/** What is held of somebody under any of his keys. */
function heldOf<T>(records: KeyedRecord<T>, participant: ParticipantInfo): T | undefined {
  return keysOf(participant)
    .map((key) => records[key ?? ''])
    .find((record) => record);
}

/** A colleague is known by his user id alone, since others may share his desk phone, or get it. */
function keysOf({ type, id, phoneNumber, userid }: ParticipantInfo): (string | undefined)[] {
  return type === 'USER' && userid ? [userIdKey(userid)] : [id, phoneNumber, userid];
}
