import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { keepPassword } from '../../infrastructure/secrets';
import type { XmlDocument } from '../../platform';
import { ManagerPart } from '../managerParts';
import type { CLocalSipManager } from '.';
import type { OnMissing, SipConfig } from './configuration';
import { desktopConfig } from './desktopFile';
import { pyxSoftphone } from './devices';
import { emptyMobileConfig, mobileConfig } from './mobileFile';

/** Reads the server's files for softphone devices, keeps what they say, and hands it to the host. */
export class ConfigurationFiles extends ManagerPart<CLocalSipManager> {
  // The two operations name no parameters: an error record would hold the file, with the passwords in it.

  @operation({ report: 'record', called: true })
  parseAndStoreDeviceManagementForMobileAndroid(xmlData?: XmlDocument): void {
    const missing = this.#missing('parseAndStoreDeviceManagementForMobileAndroid');
    if (!xmlData) missing('document');
    const config: SipConfig = xmlData ? mobileConfig(xmlData, missing) : emptyMobileConfig();
    this.#take(config);
    this.manager.storeDeviceManagementInLocalStorage(config);
    this.manager.announce('onLocalSipMgr_SIPConfigurationLoadedMobileAndroid', [config]);
  }

  @operation({ report: 'record', called: true })
  parseAndStoreDeviceManagement(xmlData?: XmlDocument): void {
    const missing = this.#missing('parseAndStoreDeviceManagement');
    if (!xmlData) {
      missing('document');
      return;
    }
    const config: SipConfig = desktopConfig(xmlData, missing);
    this.#take(config);
    const { sipUser } = config;
    const { localParticipant } = this.manager.root.participantManager;
    const isPyx = localParticipant.isPyxUser();
    const isOwn = !!sipUser.user_name && sipUser.user_name === pyxSoftphone(localParticipant)?.id;
    if (!isPyx || isOwn) this.manager.storeDeviceManagementInLocalStorage(config);
    if (isPyx) this.#adjust(config);
    this.manager.announce('onLocalSipMgr_SIPConfigurationLoaded', [config]);
  }

  /** A PYX user may have borrowed the device, and with it goes but one line while he works on it. */
  #adjust({ sipUser }: SipConfig): void {
    const { localDeviceNumber, root } = this.manager;
    if (sipUser.user_name !== localDeviceNumber) {
      logger.info(
        this.logCategory,
        `localSipManager::parseAndStoreDeviceManagement() : it must be DM for a Video SIP Temporary Device ; update user_name of DM to ${localDeviceNumber}`,
      );
      sipUser.user_name = localDeviceNumber;
    }
    const isNomadic = root.startedManager('routingManager')?.getPersonalComputerMode() === 'NOMADIC_SIP';
    if (isNomadic) sipUser.sip_max_call = 1;
  }

  #take(config: SipConfig): void {
    for (const section of Object.values(config)) {
      for (const [name, value] of Object.entries(section ?? {})) if (/password$/i.test(name)) keepPassword(value);
    }
    this.manager.sipConfig = config;
  }

  #missing(operationName: string): OnMissing {
    return (path) => logger.warn(this.logCategory, `localSipManager::${operationName}() : no ${path}  !!!`);
  }
}
