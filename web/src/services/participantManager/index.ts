import { clear, type KeyedRecord, keyedRecord } from '../../infrastructure/data';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { absoluteAddress } from '../absoluteAddress';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import { CNativeUser } from '../nativeUser';
import { PendingRequests } from '../pendingRequests';
import type { CQOR } from '../qor';
import { AddressBook } from './addressBook/addressBook';
import { AddressBookMatches } from './addressBook/addressBookMatches';
import { ContactDetails } from './addressBook/contactDetails';
import { DesktopAddressBook } from './addressBook/desktopAddressBook';
import type { ParticipantRequest } from './awaitedAnswers';
import { Connecting } from './connecting';
import { EVENTS } from './events';
import { BuddyEvents } from './favourites/buddyEvents';
import { FavouriteChanges } from './favourites/favouriteChanges';
import { Favourites } from './favourites/favourites';
import { PresenceQueries } from './favourites/presenceQueries';
import { PresenceSubscriptions } from './favourites/presenceSubscriptions';
import { CallParty } from './identification/callParty';
import { CompanyUsers } from './identification/companyUsers';
import { Completion } from './identification/completion';
import { Identities } from './identification/identities';
import { Resolution } from './identification/resolution';
import { AccountChanges } from './localUser/account';
import { CLocalParticipant } from './localUser/localParticipant';
import { OwnPresence } from './localUser/ownPresence';
import { OwnProfile } from './localUser/ownProfile';
import { ServerData } from './localUser/serverData';
import { CParticipant } from './participant';
import { Announcing } from './people/announcing';
import { DirectoryEntries } from './people/directoryEntries';
import { InstantMessaging } from './people/imCapabilities';
import { StoredParticipants } from './people/storedParticipants';
import { Updates } from './people/updates';

export type { CallEntry, NumberToCall } from './identification/callParty';
export type { CLocalParticipant, LocalDevice, LocalParticipantJson } from './localUser/localParticipant';
export type { ParticipantInfo, ParticipantJson } from './participant';
export { CParticipant };

/*
 * From a name, a number or an address to a person, and back to the host:
 *
 *   a text ──> resolution ──> the user himself, aliases, favourites (from library.buddies), storedParticipants
 *                 └─ nobody: PENDING ──> completion ──> contactProfiles, numbers ──> storedParticipants, announcing
 *   announcing ──> contactDetails (merges the address book in) ──> addressBook (looks again, when due) ──> addressBookMatches
 *   favouriteChanges, presenceQueries ──> companyUsers (asks the directory) ──> the session server, heard by buddyEvents
 *   buddyEvents ──> participantOf (favourites)      ──> announcing        account, serverData ──> localParticipant
 *
 * `participant.ts` is the record; `identification/contactProfiles.ts` is pure, as is `../identity.ts`. Whoever changes a record
 * stores it with `storeLocalInformation`, goes on with the record that this returns, and tells of it with
 * `sendEventOfUpdatedParticipant`, unless it is a favourite: his contact's event does that. A part that hears the servers
 * subscribes in its constructor, so that it hears before the host does; one that hears managers, in `start`.
 */
const parts = (manager: CParticipantManager) =>
  [
    // Who is it?
    new Identities(manager),
    new Resolution(manager),
    new Completion(manager),
    new CompanyUsers(manager),
    new CallParty(manager),
    // What is known and kept of people
    new StoredParticipants(manager),
    new Updates(manager),
    new InstantMessaging(manager),
    new Announcing(manager),
    new DirectoryEntries(manager),
    // Favourites and presences
    new Favourites(manager),
    new FavouriteChanges(manager),
    new BuddyEvents(manager),
    new PresenceQueries(manager),
    new PresenceSubscriptions(manager),
    // The signed-in user
    new AccountChanges(manager),
    new ServerData(manager),
    new OwnProfile(manager),
    new OwnPresence(manager),
    // The address book
    new AddressBook(manager),
    new AddressBookMatches(manager),
    new ContactDetails(manager),
    new DesktopAddressBook(manager),

    new Connecting(manager),
  ] as const;

/** Knows everybody whom the user deals with, and the user himself. */
export class CParticipantManager extends withParts(CManager<typeof EVENTS>, parts) {
  /** Whoever has been met, by number, by user id (`userIdKey`) and by login. Favourites aren't here. */
  readonly participantsInfoByPhoneNumber = keyedRecord<CParticipant>();
  readonly participantsInfoByUserid = keyedRecord<CParticipant>();
  readonly participantsInfoByLoginName = keyedRecord<CParticipant>();
  /** From a person's further number to what it leads to (`mainKeyOf`). */
  readonly additionalNumbers = keyedRecord<string>();
  /** From a further address (`userIdKey`) to the user id. */
  readonly additionalFederatedIM = keyedRecord<string>();
  /** Those who are being looked for, by what they are looked for with (`textOf`). */
  readonly pendingParticipants = keyedRecord<CParticipant>();
  /** People's contacts in the address book, by the keys of these people. */
  readonly nativeUsersByParticipantId = keyedRecord<CNativeUser>();
  /** Every key of those of whom the host has been told. */
  readonly participantAdded = keyedRecord<true>();
  readonly pendingApiRequests = new PendingRequests<ParticipantRequest>(this);
  /** None before `init`. */
  localParticipant!: CLocalParticipant;
  #nonFavouritesTable: string | undefined;
  #localParticipantTable: string | undefined;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'participantManager', EVENTS);
    CParticipant.keeper = this;
    logger.info(this.logCategory, 'Starting of Participants Manager');
  }

  protected start(): void {
    this.localParticipant = new CLocalParticipant(this);
    this.getInfoParticipant('anonymous');
  }

  protected override forgetUser(): void {
    const records: KeyedRecord<unknown>[] = [
      this.participantsInfoByPhoneNumber,
      this.participantsInfoByUserid,
      this.participantsInfoByLoginName,
      this.additionalNumbers,
      this.additionalFederatedIM,
      this.pendingParticipants,
      this.nativeUsersByParticipantId,
      this.participantAdded,
    ];
    for (const record of records) clear(record);
    this.pendingApiRequests.forget();
    this.localParticipant.begin();
    this.#nonFavouritesTable = undefined;
    this.#localParticipantTable = undefined;
    this.getInfoParticipant('anonymous');
  }

  /** The class, for whoever makes such records of his own. */
  CNativeUser(): typeof CNativeUser {
    return CNativeUser;
  }

  getLocalParticipants(): KeyedRecord<CParticipant> {
    return this.participantsInfoByPhoneNumber;
  }

  @operation({ called: true })
  isRemoteWorker(): boolean {
    return this.root.connectManager.isRemoteWorker();
  }

  isTestBreak(_participant: unknown): boolean {
    return false;
  }

  getAbsoluteUrlPhoto(photo: string | undefined): string | undefined {
    return typeof photo === 'string' ? absoluteAddress(this.root, photo) : photo;
  }

  // The user's tables

  setStorageTableNameOfNonFavourites(server: string | undefined, username: string | undefined): void {
    this.#nonFavouritesTable = `QOR_ParticipantMgr_NonFavouritesTable_${server}_${username}`;
  }

  /** None while nobody has signed in, or a guest has. */
  getStorageTableNameOfNonFavourites(): string | undefined {
    const { zukProtocol } = this.library;
    const login = zukProtocol.getUserLoginName();
    if (!this.#nonFavouritesTable && login) {
      this.setStorageTableNameOfNonFavourites(zukProtocol.getUrlParamDomain(), login);
    }
    return this.#nonFavouritesTable;
  }

  setStorageTableNameOfLocalParticipant(server: string | undefined): void {
    this.#localParticipantTable = `QOR_ParticipantMgr_LocalParticipantTable_${server}`;
  }

  getStorageTableNameOfLocalParticipant(): string {
    if (!this.#localParticipantTable) {
      this.setStorageTableNameOfLocalParticipant(this.library.zukProtocol.getUrlParamDomain());
    }
    return this.#localParticipantTable as string;
  }

  purgeLocalStorage(username: string | undefined): void {
    this.purgeLocalParticipant(username);
    this.purgeLocalInformation();
  }
}
