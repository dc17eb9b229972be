/*
 * Looks up contacts through the object that `desktopContacts` gives and turns each one into a
 * `CNativeUser`. The `getOutlook…` methods all end in `#search`, which gets the name of the host's
 * method as a string and has `#markShared` note the numbers that several contacts have.
 * `searchOutlookUserOfParticipant` tries one key after another with them and returns nothing: its
 * result goes out as an event of the manager. No contact is kept here, so each search asks the
 * host afresh.
 */
import { logger } from '../../../infrastructure/logging';
import { guard, operation } from '../../../infrastructure/operation';
import { type DesktopContacts, desktopContacts } from '../../hostServices';
import { ManagerPart } from '../../managerParts';
import { CNativeUser } from '../../nativeUser';
import { isSameNumber } from '../../numbers';
import type { CParticipantManager } from '..';
import type { CParticipant } from '../participant';

/** Finding people among the contacts of the desktop's mail client. Without that client there is nobody. */
export class DesktopAddressBook extends ManagerPart<CParticipantManager> {
  getOutlookUserByNativeId(nativeId: string | undefined): CNativeUser | undefined {
    return this.#search('getByContactId', nativeId)[0];
  }

  /** A list where several contacts have the number. */
  getOutlookUserByPhoneNumber(phoneNumberToSearch: string | undefined): CNativeUser | CNativeUser[] | undefined {
    const users = this.#search('getByPhoneNumber', phoneNumberToSearch);
    // No contact gives undefined, one gives the contact itself. A list therefore has at least two
    // entries, and `searchOutlookUserOfParticipant` relies on this when it tells the cases apart
    // with `Array.isArray`.
    if (users.length < 2) return users[0];
    for (const user of users) user.participantId = phoneNumberToSearch;
    return users;
  }

  getOutlookUserByEmail(emailToSearch: string | undefined): CNativeUser | undefined {
    return onlyOne(this.getOutlookUsersByEmail(emailToSearch));
  }

  getOutlookUserByEmailOrImAddress(emailToSearch: string | undefined): CNativeUser | undefined {
    return onlyOne(this.getOutlookUsersByEmailOrImAddress(emailToSearch));
  }

  getOutlookUsersByEmail(emailToSearch: string | undefined): CNativeUser[] {
    return this.#search('getByEmail', emailToSearch);
  }

  getOutlookUsersByEmailOrImAddress(emailToSearch: string | undefined): CNativeUser[] {
    // `#search` takes a method that the host lacks for an empty answer. Without this choice, a
    // host that can't search by IM address would find nobody, even where the e-mail address
    // matches.
    const isOffered = !!desktopContacts()?.getByImAddressOrEmail;
    return this.#search(isOffered ? 'getByImAddressOrEmail' : 'getByEmail', emailToSearch);
  }

  getOutlookUsersByName(nameToSearch: string | undefined): CNativeUser[] {
    return this.#search('get', nameToSearch);
  }

  /** Looks for the participant's contact by his numbers and addresses. That there is none is told only when one was known. */
  @operation('participant', 'sendUpdateEvent', 'requestId')
  searchOutlookUserOfParticipant(participant: CParticipant, sendUpdateEvent: boolean, requestId: string): void {
    const { manager } = this;
    const known = manager.getValidOrEmptyNativeUserOfParticipant(participant);
    const found = this.#find(participant, known?.nativeId);
    const answer = { participant, requestId, sendUpdateEvent };
    // Three outcomes: a list goes out with its own event. A single contact is announced, and so is
    // the loss of one that was known, with `nativeUser` undefined. If there was none before and is
    // none now, only the time of the search is noted.
    if (Array.isArray(found)) {
      const shared = { sharedNativeUserList: found, ...answer };
      manager.announce('onParticipantMgr_nativeUserUpdateWithSharedNumber', [shared]);
    } else if (found || (known && !known.isEmptyNative())) {
      manager.announce('onParticipantMgr_nativeUserUpdate', [{ nativeUser: found, ...answer }]);
    } else known?.setUpdateTime();
  }

  #find(participant: CParticipant, nativeId: string | undefined): CNativeUser | CNativeUser[] | undefined {
    const { id, type, isFavourite, canonicalNumber, companyMobile, userid, email } = participant;
    const isSpeedDial = isFavourite && type === 'SPEED_DIAL';
    const further = [isSpeedDial ? id : undefined, companyMobile];
    // The canonical number comes first and the others only where they differ from it. With
    // canonical number 4711, speed dial id 4711 and mobile 4722, the list is 4711, 4722. An
    // undefined canonical number stays in and simply finds nobody.
    const numbers = [canonicalNumber, ...further.filter((number) => number && !isSameNumber(number, canonicalNumber))];
    const addresses = [userid?.includes('@') ? userid : undefined, email === userid ? undefined : email];
    // The order is the precedence: the contact known so far, then numbers, then addresses. `??=`
    // doesn't even call the next search once something is found, and a list of several contacts
    // counts as found, too.
    let found: CNativeUser | CNativeUser[] | undefined = this.getOutlookUserByNativeId(nativeId);
    for (const number of numbers) found ??= this.getOutlookUserByPhoneNumber(number);
    for (const address of addresses) found ??= this.getOutlookUserByEmailOrImAddress(address);
    return found;
  }

  /** Gives the contacts that are found; after a failure those that were read before it. */
  #search(by: keyof DesktopContacts, value: string | undefined): CNativeUser[] {
    // Declared outside `search`, so that the contacts already pushed outlive an exception in the
    // loop. One whose marking fails isn't among them, as it is pushed only after `#markShared` has
    // returned.
    const users: CNativeUser[] = [];
    const search = () => {
      const book = desktopContacts();
      if (!book || !value) return;
      for (const contact of listOf(book[by]?.(value))) users.push(this.#markShared(userOf(contact), book));
    };
    guard(this, by, search, { report: 'event' })();
    return users;
  }

  /** Marks the numbers that other contacts have, too. A contact with such a number alone stands for all who have it. */
  #markShared(user: CNativeUser, book: DesktopContacts): CNativeUser {
    let sharing: CNativeUser[] | undefined;
    for (const entry of user.phoneNumberList) {
      const holders = listOf(book.getByPhoneNumber(entry.number));
      if (holders.length < 2) continue;
      logger.debug(this.logCategory, `There are ${holders.length} native contacts with the number ${entry.number}`);
      entry.isShared = true;
      // The holders are built with `userOf` alone. Marking them as well would look up the same
      // number again and never end. With two shared numbers, the holders of the later one are
      // handed on.
      sharing = holders.map(userOf);
    }
    user.initSharedInfo(sharing);
    return user;
  }
}

function userOf(contact: unknown): CNativeUser {
  const user = new CNativeUser();
  user.initUserWithOutlookContact(contact);
  return user;
}

function listOf(answer: unknown): unknown[] {
  return Array.isArray(answer) ? answer : [];
}

/**
 * Two contacts with the same address give undefined rather than the first of them, so an ambiguous
 * address counts as not found.
 */
function onlyOne(users: readonly CNativeUser[]): CNativeUser | undefined {
  return users.length === 1 ? users[0] : undefined;
}
