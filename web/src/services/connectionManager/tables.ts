import { freshTime } from '../../infrastructure/ids';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { CQOR } from '../qor';
import type { Who } from './lastLogin';

const KERBEROS_TABLE = 'QOR_ConnectMgr_KerberosTable_';
const OWNER_TABLE = 'QOR_ConnectMgr_LastUser';
const OWNER_ROW = 'last';

interface Owner extends Who {
  /** The name of his account, whatever he typed to sign in: his rows bear it. */
  readonly loginName?: string;
}

/** What is stored of a user under his Kerberos name. */
interface KerberosUser {
  readonly username?: string;
}

/**
 * The tables of the signed-in user. Their owners fill them; they are named here, at each login. Two tables are kept here:
 * one tells a single sign-on which login name a Kerberos user has, before the server does; the other one whose tables a
 * start without a server takes.
 */
export class UserTables {
  readonly #root: CQOR;
  readonly #library: CCoreLibrary;
  #kerberosTable: string | undefined;
  /** Whose tables these are. */
  #owner: Owner = {};

  constructor(root: CQOR, library: CCoreLibrary) {
    this.#root = root;
    this.#library = library;
  }

  /** Names the tables and restores the stored dialing rule. */
  name(server: string | undefined, user: string | undefined): void {
    this.#owner = { server, username: user };
    const { participantManager } = this.#root;
    participantManager.setStorageTableNameOfLocalParticipant(server);
    participantManager.setStorageTableNameOfNonFavourites(server, user);
    this.#library.buddies.setStorageTableNameOfFavourites(server, user);
    this.#history?.setStorageTableNameOfHistoryIM(server, user);
    this.#softphone?.setStorageTableNameOfDM(server);
    participantManager.restoreLocalStorageDialingRule(user, `QOR_MDW_DialingRule_${freshTime()}`);
  }

  get owner(): Owner {
    return this.#owner;
  }

  /** The owner has signed in, to an account of this name. */
  keepOwner(loginName: string): void {
    this.#owner = { ...this.#owner, loginName };
    this.#library.localStorage.add(OWNER_TABLE, [{ id: OWNER_ROW, data: this.#owner }]);
  }

  /** Finds out who signed in last, in an earlier run if need be. */
  findOwner(done: (owner: Who) => void): void {
    if (this.#owner.username) {
      done(this.#owner);
      return;
    }
    const take = (row?: { data?: unknown }) => {
      const { server, username, loginName } = (row?.data ?? {}) as Owner;
      // Somebody may have logged in meanwhile.
      if (!this.#owner.username) this.#owner = { server, username, loginName };
      done(this.#owner);
    };
    this.#library.localStorage.getItem(OWNER_TABLE, OWNER_ROW, take, () => done({}));
  }

  /** Names the same owner's tables again. */
  nameAgain(): void {
    const owner = this.#owner;
    if (owner.username) this.name(owner.server, owner.username);
    this.#owner = owner;
  }

  purge(user: string | undefined): void {
    this.purgeKerberos();
    this.#root.participantManager.purgeLocalStorage(user);
    this.#library.buddies.purgeFavouritesLocalStorage();
    this.#history?.purgeLocalStorageHistoryIM();
    this.#softphone?.purgeLocalStorageDeviceManagement();
  }

  nameKerberos(server: string | undefined): void {
    this.#kerberosTable = KERBEROS_TABLE + server;
  }

  storeKerberos(kerberosName: string, username: string, onError: (comment: string) => void): void {
    const table = this.#kerberos;
    logger.info(logger.Category.connectMgr, `store ${kerberosName} as ${username} in ${table}`);
    this.#library.localStorage.add(table, [{ id: kerberosName, data: { username } }], (failure, error) =>
      onError(`Sql Add on ${table} failed: ${JSON.stringify(error ?? failure)}`),
    );
  }

  /** Gives the login name of a Kerberos user, or nothing. A table that can't be read knows nobody. */
  readKerberos(kerberosName: string | undefined, done: (username?: string) => void): void {
    this.#library.localStorage.getItem(
      this.#kerberos,
      kerberosName ?? '',
      (row) => done((row?.data as KerberosUser | undefined)?.username),
      (failure, error) => {
        const errors = `${JSON.stringify(failure)} ${JSON.stringify(error)}`;
        const text = `No informations for the Kerberos user: ${kerberosName} ${errors}`;
        logger.debug(logger.Category.connectMgr, text);
        done();
      },
    );
  }

  /** Gives each Kerberos name with which the owner has ever signed on to his account. */
  findKerberosNames(learn: (kerberosName: string) => void): void {
    const { server, username, loginName = username } = this.#owner;
    if (!loginName) return;
    this.#library.localStorage.getAll(KERBEROS_TABLE + server, (rows) => {
      for (const { id, data } of Object.values(rows)) {
        const user = data as KerberosUser | undefined;
        if (user?.username?.toLowerCase() === loginName.toLowerCase()) learn(id);
      }
    });
  }

  purgeKerberos(): void {
    const table = this.#kerberos;
    this.#library.localStorage.remove(table, undefined, (failure, error) => {
      const text = `Failed to purge Kerberos local storage ${table} ${JSON.stringify(error ?? failure)}`;
      logger.warn(logger.Category.connectMgr, text);
    });
  }

  get #kerberos(): string {
    if (this.#kerberosTable === undefined) this.nameKerberos(this.#library.zukProtocol.getUrlParamDomain());
    return this.#kerberosTable as string;
  }

  get #history() {
    return this.#root.startedManager('historyManager');
  }

  get #softphone() {
    return this.#root.startedManager('localSipManager');
  }
}
