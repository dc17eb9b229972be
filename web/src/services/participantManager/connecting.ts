import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

const RULE_REQUEST = 'CParticipantManager::onConnectionMgr_ConnectSuccess : getDialingRule request';

/** Keeping in step with the connection. */
export class Connecting extends ManagerPart<CParticipantManager> {
  override start(): void {
    this.manager.followConnection(({ isReconnect }) => this.#load(isReconnect), undefined, { report: 'event' });
  }

  #load(isReconnect: boolean): void {
    const { manager } = this;
    const { root, library, localParticipant } = manager;
    const { zukProtocol } = library;
    // Nobody waits for what is loaded now.
    root.systemManager.areMandatoriesManagersCreated('participantManager', ['nativeInterface']);
    manager.reportReady(true);
    manager.initKvDomainList();
    localParticipant.language = zukProtocol.getUserLanguage();
    localParticipant.colleague_number = zukProtocol.getUserColleaguePhone();
    if (zukProtocol.isAvailableFeatureRightProfile()) {
      manager.getRights();
      manager.askProfile();
    }
    manager.askDialingRule(RULE_REQUEST);
    localParticipant.devices = zukProtocol.getUserDevices();
    manager.takeLocalUser();
    manager.announce('onParticipantMgr_localParticipantDevicesLoaded', [{ devicesLoaded: true }]);
    library.buddies.removeUnknownFavouriteFromFavouritesLocalStorage();
    if (root.startedManager('managerAssistantManager')) localParticipant.getManagerAssistantRole();
    if (isReconnect) manager.reloadSubcribePresenceRequest();
  }
}
