import { freshTime } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { continued } from '../../infrastructure/operation';
import { unhurried } from '../../infrastructure/unhurried';
import { isPhoneNumber } from '../identity';
import { ManagerPart } from '../managerParts';
import type { SystemParameters } from '../systemManager';
import type { CParticipant, CParticipantManager } from '.';

const RULE_REQUEST = 'CParticipantManager::onConnectionMgr_ConnectSuccess : getDialingRule request';

/** Milliseconds after the start until those whom nobody has needed leave the store. */
const PURGE_DELAY = 600_000;

/** Keeping what is known of people in step with the connection and the other managers. */
export class Connecting extends ManagerPart<CParticipantManager> {
  override start(): void {
    const { manager } = this;
    const { root, localParticipant } = manager;
    const { systemManager } = root;
    manager.followConnection(({ isReconnect }) => this.#load(isReconnect), undefined, { report: 'event' });
    manager.hear(
      manager.wanted('routingManager'),
      'onRoutingMgr_StateChanged',
      ({ routingState }) => localParticipant.updateDevices(routingState),
      { name: 'updateDevices' },
    );
    manager.hear(
      root.startedManager('messagingManager'),
      'onMessagingMgr_rights',
      ({ authorized }) => this.#takeVoiceMailRight(authorized),
      { name: 'takeVoiceMailRight' },
    );
    manager.hear(
      systemManager,
      'onSystemMgr_systemParametersChange',
      ({ parameters }) => this.#takeBridges(parameters),
      { name: 'takeBridges' },
    );
    const takeFederatedDomains = () => {
      // A sign-in names the other companies' domains one by one. They are taken over at its end.
      if (root.connectManager.isQadConnected()) this.#takeFederatedDomains();
    };
    manager.hear(systemManager, 'onSystemMgr_systemParametersChange', takeFederatedDomains, {
      name: 'takeFederatedDomains',
    });
    const purgeLater = ({ key }: { key: string }) => {
      const purge = manager.library.user.whileCurrent(continued(this, () => this.#purge()));
      if (key === 'APPLICATION_READY') setTimeout(purge, PURGE_DELAY);
    };
    manager.hear(systemManager, 'onSystemMgr_initApplication', purgeLater, { name: 'purgeLater' });
    manager.hear(
      root.startedManager('nativeInterface'),
      'onNativeInterface_nativeContactChange',
      ({ contactId }) => this.#lookUpAgain(contactId),
      { name: 'lookUpAgain' },
    );
  }

  #load(isReconnect: boolean): void {
    const { manager } = this;
    const { root, library, localParticipant } = manager;
    const { zukProtocol } = library;
    // The manager counts as ready before it has loaded anything: nobody waits for what follows.
    root.systemManager.areMandatoriesManagersCreated('participantManager', ['nativeInterface']);
    manager.reportReady(true);
    manager.initKvDomainList();
    library.localUser.updateAvatarList();
    localParticipant.language = zukProtocol.getUserLanguage();
    localParticipant.colleague_number = zukProtocol.getUserColleaguePhone();
    if (zukProtocol.isAvailableFeatureRightProfile()) {
      manager.getRights();
      manager.askProfile();
    }
    // The first event of the system parameters waits for the conferencing service, which may not answer.
    this.#takeFederatedDomains();
    manager.askDialingRule(RULE_REQUEST);
    localParticipant.devices = zukProtocol.getUserDevices();
    manager.takeLocalUser();
    manager.announce('onParticipantMgr_localParticipantDevicesLoaded', [{ devicesLoaded: true }]);
    library.buddies.removeUnknownFavouriteFromFavouritesLocalStorage();
    unhurried(() => this.#convertNumbers());
    for (const participant of Object.values(manager.participantsInfoByPhoneNumber)) {
      manager.updateNativeUserOfParticipant(participant, false);
    }
    if (root.startedManager('managerAssistantManager')) localParticipant.getManagerAssistantRole();
    else logger.warn(this.logCategory, 'Without the manager/assistant manager the user has no role');
    manager.searchAgain();
    if (!isReconnect) return;
    manager.reloadSubcribePresenceRequest();
    if (!localParticipant.devices?.length) return;
    const requestId = `QOR_RefreshDevicesStateConnectSuccess_${freshTime()}`;
    zukProtocol.refreshDevicesState(() => manager.forceSendEventLocalParticipantChange(requestId));
  }

  /**
   * Asks for the forms of people's numbers that an earlier connection was too short for, unless nobody has needed these people.
   */
  #convertNumbers(): void {
    const { manager } = this;
    manager.convertNumbersOfFavourites();
    for (const participant of Object.values(manager.participantsInfoByPhoneNumber)) {
      const { phoneNumber, canonicalNumber, wasRemovedFromLocalStorage: isUnused } = participant;
      if (canonicalNumber || isUnused || !isPhoneNumber(phoneNumber)) continue;
      manager.updateParticipant({ phoneNumber }, 'phoneNumber');
    }
  }

  /** Takes over from the voice mail itself whether the user may use it, where no server keeps his rights. */
  #takeVoiceMailRight(authorized: boolean | undefined): void {
    const { localParticipant, library } = this.manager;
    const { participantRights } = localParticipant;
    if (library.zukProtocol.isAvailableFeatureRightProfile() || authorized === participantRights.voice_mail) return;
    participantRights.voice_mail = authorized;
    localParticipant.announceNews();
  }

  /** Whoever has been taken for a caller may be a conference bridge. */
  #takeBridges({ invitationPhones = [] }: SystemParameters): void {
    for (const { phone } of invitationPhones) {
      if (phone) this.manager.updateConferenceBridgeParticipant(this.manager.getInfoParticipant(phone, 'phoneNumber'));
    }
  }

  /** Those who were known before the server has named the other companies can be written to there from now on. */
  #takeFederatedDomains(): void {
    const { manager } = this;
    const isThere = (address?: string) => manager.root.systemManager.isThisUrlInFedaratedDomains(address);
    for (const participant of this.#known()) {
      const { imCapabilities, userid, email } = participant;
      if (imCapabilities.imQOR || !(isThere(userid) || isThere(email))) continue;
      manager.updateIMCapabilities(participant);
      if (manager.isParticipantAdded(participant)) manager.sendEventOfUpdatedParticipant(participant);
    }
  }

  /** Whoever is kept, some of them more than once. */
  #known(): CParticipant[] {
    const { participantsInfoByPhoneNumber, participantsInfoByUserid, participantsInfoByLoginName } = this.manager;
    return [participantsInfoByPhoneNumber, participantsInfoByUserid, participantsInfoByLoginName].flatMap((known) =>
      Object.values(known),
    );
  }

  /** Whoever the host hasn't been shown lately leaves the store. He stays in memory. */
  #purge(): void {
    const { manager } = this;
    const known = this.#known();
    const used = new Set(known.filter(({ wasUsed }) => wasUsed).map(({ id }) => id));
    const unused = known.filter(({ id }) => !used.has(id));
    for (const participant of unused) participant.wasRemovedFromLocalStorage = true;
    const ids = [...new Set(unused.map(({ id }) => id))];
    logger.debug(
      this.logCategory,
      `@PURGE_UNUSED_LOCALSTORAGE: ${ids.length} of ${used.size + ids.length} were not used`,
    );
    if (ids.length) manager.removeLocalInformationFromLocalStorage(ids);
  }

  #lookUpAgain(contactId: string | number = ''): void {
    const { manager } = this;
    const key = manager.getOtherParticipantIdWithSameNativeId({}, String(contactId));
    const participant = key && manager.getInfoParticipant(key, 'phoneNumber');
    if (!participant) return;
    const requestId = `QOR_MDW_onNativeInterface_nativeContactChange_${freshTime()}`;
    manager.searchAddressBook(participant, true, requestId);
  }
}
