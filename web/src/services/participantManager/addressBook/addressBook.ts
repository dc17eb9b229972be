import { freshTime } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { continued, operation } from '../../../infrastructure/operation';
import { Backlog } from '../../backlog';
import { desktopContacts } from '../../hostServices';
import { isAnonymousParticipant } from '../../identity';
import { ManagerPart } from '../../managerParts';
import { CNativeUser } from '../../nativeUser';
import type { CParticipantManager } from '..';
import type { CParticipant, ParticipantInfo } from '../participant';

/** Milliseconds for which an answer of the address book holds. */
const LIFETIME = 600_000;

/** Milliseconds. Whoever is being announced is told of first. */
const DESKTOP_DELAY = 5;

/** Looking people up in the device's address book, now and then. What it answers goes out as an event. */
export class AddressBook extends ManagerPart<CParticipantManager> {
  readonly #unhurried = new Backlog<CParticipant>(this.manager, (participant, done) => {
    // He may have called meanwhile.
    if (this.#isDue(participant)) this.#lookUp(participant, false, done);
    else done();
  });

  override forgetUser(): void {
    this.#unhurried.clear();
  }

  /** Looks somebody up whom the address book hasn't been asked for lately: at once where the host is to hear of it. */
  @operation('participant', 'sendUpdateEvent')
  updateNativeUserOfParticipant(participant: CParticipant | undefined, sendUpdateEvent: boolean): void {
    if (!participant) {
      logger.warn(this.logCategory, 'updateNativeUserOfParticipant without participant');
      return;
    }
    if (!this.#isDue(participant)) return;
    if (sendUpdateEvent) this.#lookUp(participant, true);
    else this.#unhurried.add(participant);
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

  /** Tries one after the other what may name him in the phone's address book. When nothing does, nobody hears of it. */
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
    const searchNext = () => {
      const [tag, nameOrNumberOrEmail] = texts.shift() ?? [];
      if (!tag) {
        logger.info(this.logCategory, `The address book doesn't know ${id || phoneNumber || userid}`);
        done();
      } else if (!nameOrNumberOrEmail) searchNext();
      else search.searchNativeContactsByNumberOrByEmail({ nameOrNumberOrEmail, max_result: 1 }, tag, take);
    };
    const take = continued(this, ([nativeUser]: CNativeUser[]) => {
      if (!nativeUser) searchNext();
      else {
        const found = { nativeUser, participant, requestId, sendUpdateEvent };
        manager.announce('onParticipantMgr_nativeUserUpdate', [found]);
        done();
      }
    });
    searchNext();
  }

  /** What the address book has of somebody, or the note that it has nothing. */
  @operation('participant')
  getValidOrEmptyNativeUserOfParticipant({ id, phoneNumber, userid }: ParticipantInfo): CNativeUser | undefined {
    const { nativeUsersByParticipantId: contacts } = this.manager;
    return contacts[id ?? ''] ?? contacts[phoneNumber ?? ''] ?? contacts[userid ?? ''];
  }

  @operation('participant')
  getNativeUserOfParticipant(participant: ParticipantInfo): CNativeUser | undefined {
    const contact = this.getValidOrEmptyNativeUserOfParticipant(participant);
    return contact?.isEmptyNative() ? undefined : contact;
  }
}

/** Under which the contact of somebody is kept. */
export function keyOf({ id, phoneNumber, userid }: ParticipantInfo): string | undefined {
  return id || phoneNumber || userid;
}
