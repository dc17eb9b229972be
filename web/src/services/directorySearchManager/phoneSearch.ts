import { each, member } from '../../infrastructure/formats/jsonReader';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { type HostAnswer, phoneContacts } from '../hostServices';
import { ManagerPart } from '../managerParts';
import { CNativeUser, type NativeNumber } from '../nativeUser';
import type { CDirectorySearchManager } from '.';

interface PhoneSearchParameters {
  readonly nameOrNumberOrEmail?: string;
  /** When more contacts are found the search finds nobody. */
  readonly max_result?: number;
}

/** The host's two searches, with the fields of a contact that each one wants. */
const FIELDS = {
  searchByUserid: [
    'displayName',
    'name',
    'phoneNumbers',
    'emails',
    'photos',
    'organizations',
    'ims',
    'urls',
    'addresses',
  ],
  searchReducedContactByPhoneNumber: ['displayName', 'phoneNumbers'],
} as const;

/** Milliseconds in which the address book may tell who has a contact's numbers. */
const LONGEST_CHECK = 10_000;

/** Searching the phone's address book, for the participants manager. */
export class PhoneSearch extends ManagerPart<CDirectorySearchManager> {
  /** Finds contacts by any of their texts. The callback comes once; a search that fails calls nobody back. */
  @operation({ names: ['param', 'requestId', 'callback'], report: 'record', called: true })
  searchNativeContactsByNumberOrByEmail(
    { nameOrNumberOrEmail: value, max_result: most }: PhoneSearchParameters,
    requestId: string,
    callback: (users: CNativeUser[], requestId: string) => void,
  ): void {
    if (!value || value === 'null') {
      logger.info(this.logCategory, `There is nothing to search the address book for : ${requestId}`);
      return;
    }
    const tell = this.manager.library.user.whileCurrent(callback);
    this.#ask('searchByUserid', value, (contacts) => {
      if (!contacts) return;
      const count = most && contacts.length > most ? 0 : contacts.length;
      const users: CNativeUser[] = [];
      if (!count) tell(users, requestId);
      for (const contact of contacts.slice(0, count)) {
        const user = new CNativeUser();
        user.initUserWithPhoneContact(contact);
        this.#checkPhoneUnicityOfPhoneNumbers(user, () => {
          users.push(user);
          if (users.length === count) tell(users, requestId);
        });
      }
    });
  }

  /** Marks the numbers that other contacts have too. A number of which nothing is heard counts as checked. */
  #checkPhoneUnicityOfPhoneNumbers(user: CNativeUser, done: () => void): void {
    const unchecked = new Set(user.phoneNumberList);
    if (!unchecked.size) {
      done();
      return;
    }
    const check = (entry: NativeNumber, holders: readonly unknown[] = []) => {
      if (!unchecked.delete(entry)) return;
      if (holders.length > 1) entry.isShared = true;
      if (unchecked.size) return;
      clearTimeout(watchdog);
      done();
    };
    const watchdog = setTimeout(() => {
      for (const entry of unchecked) check(entry);
    }, LONGEST_CHECK);
    for (const entry of user.phoneNumberList) {
      this.#ask('searchReducedContactByPhoneNumber', entry.number, (holders) => check(entry, holders));
    }
  }

  /** Lets the host search. The step runs once, with nothing when the address book can't be searched. */
  #ask(search: keyof typeof FIELDS, value: string, step: (contacts: unknown[] | undefined) => void): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    // The host also finds longer numbers that contain the digits of an extension. Others may stand there with "+" or "00".
    const isShort = participantManager.isPhoneNumber(value) && value.replace(/\D/g, '').length < 7;
    const isExtension = isShort && participantManager.isKVPhoneNumber(value);
    let isAnswered = false;
    const answer: HostAnswer = manager.handler(
      search,
      (status, result, failure) => {
        if (isAnswered) return;
        isAnswered = true;
        if (status === 'error') {
          const reason = JSON.stringify(failure);
          logger.error(this.logCategory, `The address book can't be searched for ${value} : ${reason}`);
          step(undefined);
        } else step(contactsOf(result).filter((contact) => !isExtension || hasNumber(contact, value)));
      },
      { report: 'event' },
    );
    const nativeInterface = manager.root.startedManager('nativeInterface');
    if (nativeInterface) nativeInterface[search](value, answer);
    else {
      const found = (contacts: unknown) => answer('success', { contacts });
      const failed = (error: unknown) => answer('error', '', error);
      phoneContacts()?.find(FIELDS[search], found, failed, { filter: value, multiple: true });
    }
  }
}

const contactsOf = each('contacts', (contact) => contact);
const numbersOf = each('phoneNumbers', member('value'));

function hasNumber(contact: unknown, number: string): boolean {
  return numbersOf(contact).some((own) => digitsOf(own) === digitsOf(number));
}

function digitsOf(number: unknown): string {
  return String(number).replace(/[^\d+*#]/g, '');
}
