import { frontEnd } from '../../infrastructure/frontEnds';
import { freshTime } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import { desktopContacts } from '../hostServices';
import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';
import { isAnonymousParticipant } from './identity';
import { CNativeUser } from './nativeUser';
import type { CParticipant, ParticipantInfo } from './participant';

/** Milliseconds for which an answer of the address book holds. */
const LIFETIME = 600_000;

/** Milliseconds. Whoever is being announced is told of first. */
const DESKTOP_DELAY = 5;

/** Looking people up in the device's address book, now and then. What it answers goes out as an event. */
export class AddressBook extends ManagerPart<CParticipantManager> {
  /** Looks somebody up whom the address book hasn't been asked for lately. */
  @operation('participant', 'sendUpdateEvent')
  updateNativeUserOfParticipant(participant: CParticipant | undefined, sendUpdateEvent: boolean): void {
    if (!participant) {
      logger.warn(this.logCategory, 'updateNativeUserOfParticipant without participant');
      return;
    }
    const { type, canonicalNumber } = participant;
    const isNobodyYet = type === 'PENDING' || type === 'GUEST_USER' || isAnonymousParticipant(participant);
    const key = keyOf(participant);
    if (isNobodyYet || !canonicalNumber || !key) {
      logger.debug(this.logCategory, () => `The address book isn't asked for ${key}, ${type}, ${canonicalNumber}`);
      return;
    }
    let contact = this.getValidOrEmptyNativeUserOfParticipant(participant);
    if (!contact) {
      contact = new CNativeUser(key, 'EMPTY');
      contact.updateTime = 0;
      this.manager.nativeUsersByParticipantId[key] = contact;
    }
    if (contact.updateTime + LIFETIME >= Date.now()) return;
    if (!contact.updateTime) contact.setUpdateTime();
    const requestId = `QOR_MDW_updateNativeUserOfParticipant_${freshTime()}`;
    this.searchAddressBook(participant, sendUpdateEvent, requestId);
  }

  /** Looks somebody up at once, in the address book that this device has. */
  searchAddressBook(participant: CParticipant, sendUpdateEvent: boolean, requestId: string): void {
    const { manager } = this;
    const { addressBook } = frontEnd(manager.root.applicationType);
    if (addressBook === 'phone') manager.updatePhoneUserOfParticipant(participant, sendUpdateEvent, requestId);
    if (addressBook !== 'desktop' || !desktopContacts()) return;
    const search = () => manager.searchOutlookUserOfParticipant(participant, sendUpdateEvent, requestId);
    setTimeout(manager.library.user.whileCurrent(search), DESKTOP_DELAY);
  }

  /** Tries one after the other what may name him in the phone's address book. When nothing does, nobody hears of it. */
  @operation('participant', 'sendUpdateEvent', 'requestId')
  updatePhoneUserOfParticipant(participant: CParticipant, sendUpdateEvent: boolean, requestId: string): void {
    const { manager } = this;
    const { id, phoneNumber, userid } = participant;
    logger.info(this.logCategory, () => `The phone's address book is asked for ${JSON.stringify(participant)}`);
    const search = manager.root.startedManager('directorySearchManager');
    if (!search) {
      logger.warn(this.logCategory, "Nobody can be looked up: the directory search manager hasn't been started");
      return;
    }
    const texts = Object.entries({ ref_ById: id, ref_ByPhoneNumber: phoneNumber, ref_ByUserid: userid });
    const searchNext = () => {
      const [tag, nameOrNumberOrEmail] = texts.shift() ?? [];
      if (!tag) logger.info(this.logCategory, `The address book doesn't know ${id || phoneNumber || userid}`);
      else if (!nameOrNumberOrEmail) searchNext();
      else search.searchNativeContactsByNumberOrByEmail({ nameOrNumberOrEmail, max_result: 1 }, tag, take);
    };
    const take = continued(this, ([nativeUser]: CNativeUser[]) => {
      if (!nativeUser) searchNext();
      else {
        const found = { nativeUser, participant, requestId, sendUpdateEvent };
        manager.announce('onParticipantMgr_nativeUserUpdate', [found]);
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
