import { continued, operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CQORConnectMgr } from '.';
import { LOGGED_IN } from './connection';
import type { Who } from './lastLogin';

/** What is stored of the user, and a start on that alone. */
export class StoredUser extends ManagerPart<CQORConnectMgr> {
  readonly #connection = this.manager.connection;

  /** Starts without a server, on what is stored of whoever signed in last. Does nothing while somebody else is signed in. */
  @operation('requestId')
  loginSipOnly(requestId?: string): void {
    const { root, library, lastLogin, tables, sessionServer } = this.#connection;
    const restore = (owner: Who) => {
      if (!lastLogin.is(owner) && this.#isAnybodySignedIn()) {
        this.#connection.noteComment(LOGGED_IN);
        return;
      }
      if (lastLogin.take(owner)) sessionServer.endOldPipe();
      // He may sign on with a session later, and say no other name then.
      tables.findKerberosNames(library.user.whileCurrent((name) => lastLogin.learnKerberos(name)));
      // Somebody without tables, such as a guest, may have been here meanwhile.
      tables.nameAgain();
      root.participantManager.restoreLocalParticipant(requestId);
      library.buddies.restoreFavouritesLocalStorage();
      root.startedManager('localSipManager')?.loadDeviceManagementFromLocalStorage();
    };
    tables.findOwner(this.#connection.whileCurrent(continued(this, restore)));
  }

  /** Somebody who is being signed in counts too, but nobody whom no server has heard of. */
  #isAnybodySignedIn(): boolean {
    const { logout, webServices, sessionServer } = this.#connection;
    if (logout.wasAsked) return false;
    return (webServices.isInUse && !this.manager.isSurvivabilityMode) || sessionServer.isInUse;
  }

  /** The login name that the user's stored rows bear, also after a start without a server. */
  getStoredLogin(): string | undefined {
    const { loginName, username } = this.#connection.tables.owner;
    return this.manager.library.zukProtocol.getUserLoginName() || loginName || username;
  }

  purgeLocalStorageTables(username: string | undefined): void {
    this.#connection.tables.purge(username);
  }

  @operation({ report: 'record' })
  purgeLocalStorageKerberos(): void {
    this.#connection.tables.purgeKerberos();
  }
}
