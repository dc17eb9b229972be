import type { CCoreLibrary } from '../infrastructure/library';
import type { Device } from '../infrastructure/ZUK/account';
import type { ErrorPayload } from './errorsHandler';
import { CManager } from './manager';
import type { CQOR } from './qor';

/** Stand-ins for managers that aren't built yet. Each offers what is asked of it so far, and goes when the real one comes. */

/** The signed-in user, with his devices. */
export interface LocalParticipant {
  /** His user id at the session server stands here. */
  readonly participant: { readonly userid: string | undefined };
  readonly devices: readonly Device[];
  readonly mainDevice: string | undefined;
  isPyxUser(): boolean;
  isPyxDesksharingUser(): boolean;
  getDataOfThisDevice(deviceId: string | undefined): Device | undefined;
}

export class CParticipantManager extends CManager<{ onParticipantMgr_ErrorOccurred: [ErrorPayload] }, CQOR> {
  readonly localParticipant: LocalParticipant;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, 'participantManager', ['onParticipantMgr_ErrorOccurred']);
    const { server } = library;
    const zuk = () => library.zukProtocol;
    this.localParticipant = {
      participant: {
        get userid() {
          return server.settings.username;
        },
      },
      get devices() {
        return zuk().getUserDevices() ?? [];
      },
      get mainDevice() {
        return zuk().getUserMainDevice();
      },
      isPyxUser: () => zuk().isPyxUser(),
      isPyxDesksharingUser: () => zuk().getZUKUserInfos()?.userType === 'PYX_FLEXOFFICE',
      getDataOfThisDevice: (deviceId) =>
        zuk()
          .getUserDevices()
          ?.find(({ id }) => id === deviceId),
    };
  }

  protected start(): void {
    this.followConnection(() => this.reportReady(true));
  }

  /** Participants are neither kept nor restored yet: there are no favourites, and a login goes on at once. */
  getFavourite(_identifier: string): object | null {
    return null;
  }
  setStorageTableNameOfLocalParticipant(_server: string | undefined): void {}
  setStorageTableNameOfNonFavourites(_server: string | undefined, _user: string | undefined): void {}
  restoreLocalStorageDialingRule(_user: string | undefined, _requestId: string): void {}
  restoreLocalParticipant(_requestId?: string): void {}
  restoreLocalInformation<T>(callback: (parameters: T) => void, parameters: T): void {
    callback(parameters);
  }
  purgeLocalStorage(_user: string | undefined): void {}
  assumeAllUsersWithCompanyMobileHaveGotTheirDialableCompanyMobileFilled(): void {}
}
