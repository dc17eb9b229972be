import { logger } from '../../logging';
import { continued, operation } from '../../operation';
import type { SignedInUser } from '../../signedInUser';
import { type CStorage, loggedFailure, type Rows, type StoredRow } from '../../storage';
import { fill } from '../fill';
import { CGroup, CUser, DEFAULT_GROUP } from './user';
import { UserRecords } from './userRecords';

/** A contact's details as the store keeps them between sessions. Whoever stores a record may add other members. */
export interface FavouriteRecord {
  /** A speed dial's user id is its number. */
  readonly userid: string;
  readonly phoneNumber?: string;
  readonly firstName?: string;
  readonly lastName?: string;
  readonly nickname?: string;
  readonly email?: string;
  readonly imgSrc?: string;
  readonly jobTitle?: string;
  readonly companyName?: string;
  readonly postalAddress?: string;
  readonly companyMobile?: string;
  readonly collaborationId?: string;
  readonly type?: string;
}

/** The user's fields that are stored, and the name of each in the record. */
const FIELDS = {
  officePhone: 'phoneNumber',
  firstName: 'firstName',
  lastName: 'lastName',
  alias: 'nickname',
  email: 'email',
  avatar: 'imgSrc',
  jobTitle: 'jobTitle',
  companyName: 'companyName',
  postalAddress: 'postalAddress',
  companyMobile: 'companyMobile',
  collaborationId: 'collaborationId',
} as const satisfies Partial<Record<keyof CUser, keyof FavouriteRecord>>;

const entries = Object.entries(FIELDS) as [keyof typeof FIELDS, (typeof FIELDS)[keyof typeof FIELDS]][];
const DETAILS = entries.map(([field]) => field);

/** The contacts' details that the server doesn't send, in a table of the signed-in user. */
export class FavouritesTable extends UserRecords {
  readonly #store: CStorage | undefined;
  readonly #user: SignedInUser | undefined;
  #table: string | undefined;

  constructor(store: CStorage | undefined, user: SignedInUser | undefined) {
    super();
    this.#store = store;
    this.#user = user;
  }

  setStorageTableNameOfFavourites(server: string | undefined, username: string | undefined): void {
    this.#table = `QOR_Contacts_FavouritesTable_${server}_${username}`;
  }

  /** Undefined until somebody signs in. Nothing is stored before that. */
  getStorageTableNameOfFavourites(): string | undefined {
    return this.#table;
  }

  @operation()
  storeFavouritesLocalStorage(record: FavouriteRecord, isForUpdate = false): void {
    const { userid, phoneNumber } = record;
    logger.debug(
      this.logCategory,
      () =>
        `${isForUpdate ? 'Update' : 'Add'} favourite ${userid} in storage table '${this.#table}' with: ${JSON.stringify(record)}`,
    );
    this.#use((store, table) => {
      const row = { id: userid.toLowerCase(), search1: phoneNumber, search2: userid, data: record };
      store.add(table, [row], loggedFailure(this, 'error', `Sql Add on ${table}failed: `));
    });
  }

  @operation()
  removeFavouritesLocalStorage(record?: Pick<FavouriteRecord, 'userid'>): void {
    if (!record) {
      logger.warn(this.logCategory, 'removeFavouritesLocalStorage is called with no data as parameter !');
      return;
    }
    this.#remove([record.userid, record.userid.toLowerCase()]);
  }

  @operation()
  purgeFavouritesLocalStorage(): void {
    logger.info(this.logCategory, `Purge local storage table ${this.#table} of favourites info in progress ...`);
    this.#use((store, table) => {
      const text = `Failed to purge favourites in local storage table ${table} : `;
      store.remove(table, undefined, loggedFailure(this, 'warn', text));
    });
  }

  /** Gives a member the details that have just been stored of him. */
  @operation()
  updateUserWithFavouritesLocalStorage(userid?: string): void {
    if (!userid) {
      logger.error(this.logCategory, 'updateUserWithFavouritesLocalStorage: No userid');
      return;
    }
    this.#read(userid, (record) => {
      const user = this.getUser(userid);
      if (!record) {
        const text =
          'updateUserWithFavouritesLocalStorage: No informations in the favourite local storage for the userid: ';
        logger.info(this.logCategory, text + userid.toLowerCase());
      } else if (user && fill(user, detailsOf(record), { filled: DETAILS }).length) {
        this.speedDialChanged(user);
        this.#announce(user);
      }
    });
  }

  /** Makes the list from the table, where there is no session server to send it. */
  @operation()
  restoreFavouritesLocalStorage(): void {
    logger.debug(this.logCategory, `Prepare for Restore favourite local storage ${this.#table}... `);
    this.#readAll('error', 'Failed to restore favourites from local storage table ', (rows) => {
      logger.debug(this.logCategory, `Restore favourite local storage ${this.#table} in progress ... `);
      for (const { data } of Object.values(rows)) {
        const user = this.#restore(data as FavouriteRecord);
        this.dispatch('onUserAdd', [user, new CGroup(DEFAULT_GROUP)]);
        this.#announce(user);
      }
    });
  }

  @operation()
  debugFavouritesLocalStorage(): void {
    logger.debug(this.logCategory, `Debug favourite local storage ${this.#table} in progress ... `);
    this.#readAll('warn', 'Failed to debug favourites from local storage table ', (rows) => {
      for (const { id, data } of Object.values(rows)) {
        logger.debug(this.logCategory, `result for ${id}: ${JSON.stringify(data)}`);
      }
    });
  }

  /** Forgets the details of those who are contacts no longer. */
  @operation()
  removeUnknownFavouriteFromFavouritesLocalStorage(): void {
    this.#readAll('warn', 'Failed to load favourites from local storage table ', (rows) => {
      if (!Object.keys(rows).length) {
        logger.info(this.logCategory, 'The favourite local storage is empty.');
        return;
      }
      logger.debug(
        this.logCategory,
        `Remove unknown user from favourite local storage ${this.#table} in progress ... `,
      );
      const unknown = Object.keys(rows).filter((id) => {
        const isKnown = !!this.getUser(id);
        const decision = isKnown
          ? `Keep favourite ${id} in favourites storage table `
          : `Unknown favourite ${id} to remove in favourites storage table`;
        logger.debug(this.logCategory, decision);
        return !isKnown;
      });
      if (unknown.length) this.#remove(unknown);
    });
  }

  /** Completes a contact whom the server has announced by what is stored of him, and the stored record by what he has. */
  protected mergeStoredDetails(user: CUser): void {
    const { userid = '' } = user;
    this.#read(userid, (record) => {
      // The server may have taken the contact away meanwhile.
      if (this.getUser(userid) !== user) return;
      if (record) this.#merge(user, record);
      else logger.info(this.logCategory, `No informations in the favourite local storage for the userid: ${userid}`);
      this.#announce(user);
    });
  }

  /** Gives a speed dial and an external user the number by which they are found. */
  protected completeOfficePhone(user: CUser): void {
    if (user.officePhone) return;
    if (user.type === 'speed_dial') user.officePhone = user.userid ?? '';
    else user.officePhone = user.extractPhoneOfExternalUser();
  }

  #merge(user: CUser, record: FavouriteRecord): void {
    const { userid, type } = record;
    // The server may have told meanwhile that the contact has no number any more.
    const isNumberTold = Object.hasOwn(user.zukData, 'officePhone');
    const stored = isNumberTold ? { ...record, phoneNumber: undefined } : record;
    if (fill(user, detailsOf(stored), { missing: DETAILS }).includes('email')) this.speedDialChanged(user);
    const details = Object.fromEntries(entries.map(([field, name]) => [name, user[field] || stored[name]]));
    const merged: FavouriteRecord = { userid: userid.toLowerCase(), type, ...details };
    if (!user.officePhone && !user.userid?.includes('@')) user.officePhone = user.userid ?? '';
    const isChanged = merged.userid !== userid || entries.some(([, name]) => merged[name] !== record[name]);
    if (isChanged) this.storeFavouritesLocalStorage(merged, true);
  }

  #restore(record: FavouriteRecord): CUser {
    const { userid, nickname, type } = record;
    const known = this.getUser(userid);
    if (known) return known;
    const user = new CUser(userid, nickname, type);
    fill(user, detailsOf(record), { given: DETAILS });
    if (!user.officePhone && !userid.includes('@')) user.officePhone = userid;
    this.completeOfficePhone(user);
    user.updateDisplayName();
    this.addUserLocal(user, new CGroup(DEFAULT_GROUP));
    return user;
  }

  #announce(user: CUser): void {
    this.dispatch('onUserChange', [user, undefined, { updateType: 'localStorage', isFavourite: true }]);
  }

  /** Reads what is stored of a user. `take` gets undefined when there is nothing. */
  #read(userid: string, take: (record: FavouriteRecord | undefined) => void): void {
    const step = this.later(take);
    if (!this.#table) step(undefined);
    this.#use((store, table) => {
      const takeRow = (row: StoredRow | undefined) => step(row?.data as FavouriteRecord | undefined);
      store.getItem(
        table,
        userid.toLowerCase(),
        takeRow,
        loggedFailure(this, 'debug', `Sql Read on ${table} failed: `),
      );
    });
  }

  #readAll(level: 'warn' | 'error', text: string, take: (rows: Rows) => void): void {
    const step = this.later(take);
    this.#use((store, table) => store.getAll(table, step, loggedFailure(this, level, `${text}${table} : `)));
  }

  #remove(ids: readonly string[]): void {
    this.#use((store, table) =>
      store.remove(table, ids, loggedFailure(this, 'error', `Sql Remove on ${table}failed: `)),
    );
  }

  #use(step: (store: CStorage, table: string) => void): void {
    if (this.#store && this.#table) step(this.#store, this.#table);
  }

  /** The store may answer after another user has signed in: the step doesn't run then. */
  protected later<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    const take = continued(this, step);
    return this.#user?.whileCurrent(take) ?? take;
  }
}

function detailsOf(record: FavouriteRecord): Partial<CUser> {
  return Object.fromEntries(entries.map(([field, name]) => [field, record[name]]));
}
