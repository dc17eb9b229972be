import { type CEventDispatcher, event } from '../infrastructure/events';
import type { CCoreLibrary } from '../infrastructure/library';
import type { Device } from '../infrastructure/ZUK/account';
import type { ErrorPayload } from './errorsHandler';
import { CManager } from './manager';
import type { CQOR } from './qor';

/** Stand-ins for managers that aren't built yet. Each offers what is asked of it so far, and goes when the real one comes. */

export interface CommunicationManager {
  init(): void;
  releaseAllLocalSipCommunicationsAndPresentations(): void;
  isNomadic_sipModeCurrentlyUsed(): boolean;
  /** Of a session of the softphone. */
  getSipContext(sessionId: string): { readonly state: string } | null | undefined;
}

const ROUTING_EVENTS = { onRoutingMgr_SetRoutesSuccess: event(), onRoutingMgr_SetRoutesError: event() };

export interface RoutingManager extends CEventDispatcher<typeof ROUTING_EVENTS> {
  init(): void;
  getPersonalComputerMode(): string;
  isComputerRoutingModeSelected(): boolean;
  pleaseStopNomadic_sipMode(): void;
}

export interface HistoryManager {
  init(): void;
  setStorageTableNameOfHistoryIM(server: string | undefined, user: string | undefined): void;
  purgeLocalStorageHistoryIM(): void;
}

/** The signed-in user, with his devices. */
export interface LocalParticipant {
  /** His user id at the session server stands here. */
  readonly participant: { readonly userid: string | undefined };
  readonly devices: readonly Device[];
  readonly mainDevice: string | undefined;
  readonly managerAssistantRole: 'NONE' | 'MANAGER' | 'ASSISTANT';
  isPyxUser(): boolean;
  isPyxDesksharingUser(): boolean;
  getDataOfThisDevice(deviceId: string | undefined): Device | undefined;
}

const EVENTS = {
  onParticipantMgr_ErrorOccurred: event<[ErrorPayload]>(),
  onParticipantMgr_localParticipantDevicesLoaded: event<[{ devicesLoaded: boolean }]>(),
};

export class CParticipantManager extends CManager<typeof EVENTS> {
  readonly localParticipant: LocalParticipant;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'participantManager', EVENTS);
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
      managerAssistantRole: 'NONE',
      isPyxUser: () => zuk().isPyxUser(),
      isPyxDesksharingUser: () => zuk().getZUKUserInfos()?.userType === 'PYX_FLEXOFFICE',
      getDataOfThisDevice: (deviceId) =>
        zuk()
          .getUserDevices()
          ?.find(({ id }) => id === deviceId),
    };
  }

  protected start(): void {
    this.followConnection(() => {
      this.reportReady(true);
      this.dispatch('onParticipantMgr_localParticipantDevicesLoaded', [{ devicesLoaded: true }]);
    });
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
