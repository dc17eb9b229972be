/*
 * Turns one hit of a directory search into a plain description to show, and stores nothing. The
 * public method reads the entry's fields, has a private helper merge the phone numbers, and asks
 * the system manager which mail domains are federated. Empty single texts become undefined before
 * the object goes to `present`.
 */
import { present } from '../../../infrastructure/data';
import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import type { DirectoryEntry } from '../../../infrastructure/records/directoryEntry';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import type { NumberEntry, ParticipantJson } from '../participant';

/** Showing whom a search of the company directory finds. He is no participant: nobody keeps him. */
export class DirectoryEntries extends ManagerPart<CParticipantManager> {
  @operation('fepUser')
  serializeFepUserInParticipant(fepUser: DirectoryEntry | undefined): ParticipantJson | undefined {
    if (!fepUser) {
      logger.error(this.logCategory, "Can't serialize empty FEP user");
      return undefined;
    }
    const { mobilePhone, businessFax, businessWebPage, personalWebPage, login } = fepUser;
    const { manager } = this;
    // The set drops repeated mails but keeps their order, so the first element is still the first
    // mail listed.
    const emails = [...new Set(fepUser.mails)];
    const isFederated = (email: string) => manager.root.systemManager.isThisUrlInFedaratedDomains(email);
    // With a login the first mail is taken, whatever its domain, and marked KV. Without one, the
    // first mail in a federated domain is taken as XMPP; if there is none, both messaging fields
    // stay undefined.
    const imAddress = login ? emails[0] : emails.find(isFederated);
    const webSites = [
      { url: businessWebPage, type: 'business' },
      { url: personalWebPage, type: 'home' },
    ].flatMap(({ url, type }) => (url ? [{ url, type }] : []));
    return present({
      type: 'NOT_PARTICIPANT',
      phoneNumberList: this.#numbersOf(fepUser),
      emailList: emails.map((email) => ({ email, type: 'other' })),
      mobileNumberList: mobilePhone ? [{ number: mobilePhone, type: 'business' }] : undefined,
      companyMobile: mobilePhone || undefined,
      faxNumberList: businessFax ? [{ number: businessFax, type: 'business' }] : undefined,
      webSiteList: webSites.length ? webSites : undefined,
      imgSrc: manager.getAbsoluteUrlPhoto(fepUser.photo) || undefined,
      nickname: fepUser.displayName || undefined,
      firstName: fepUser.firstName || undefined,
      lastName: fepUser.lastName || undefined,
      companyName: fepUser.companyName || undefined,
      jobTitle: fepUser.jobTitle || undefined,
      login: login || undefined,
      sharingCapability: !!login,
      imCapabilities: imAddress ? { imQOR: true } : undefined,
      imAddressList: imAddress ? [{ email: imAddress, type: login ? 'KV' : 'XMPP' }] : undefined,
    });
  }

  /** The list of all numbers has the business and the home number, too. */
  #numbersOf({ businessPhone, homePhone, phoneNumbers }: DirectoryEntry): NumberEntry[] {
    const entry = (type: string) => (number: string) => {
      return { number: this.manager.getKVPhoneNumberWithoutWhitespaces(number), type };
    };
    const entries = [
      ...[businessPhone].filter(Boolean).map(entry('business')),
      ...[homePhone ?? ''].filter(Boolean).map(entry('home')),
    ];
    // Business and home go first, so they keep their types when the full list repeats them.
    // Business 100, home 200 and a list of 100, 200, 300 give three entries, and only 300 is
    // `other`. Numbers are compared in the converted form, not as the directory writes them.
    for (const other of phoneNumbers.map(entry('other'))) {
      if (!entries.some(({ number }) => number === other.number)) entries.push(other);
    }
    return entries;
  }
}
