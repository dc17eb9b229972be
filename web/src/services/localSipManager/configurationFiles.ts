import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { XmlDocument } from '../../platform';
import { ManagerPart } from '../managerParts';
import { pyxSoftphone } from '../softphoneDevices';
import type { CLocalSipManager } from '.';
import { type OnMissing, publish, type SipConfig, shown } from './configuration';
import { desktopConfig } from './desktopFile';
import { emptyMobileConfig, mobileConfig } from './mobileFile';

/** Reads the server's files for softphone devices, keeps what they say, and hands it to the host. */
export class ConfigurationFiles extends ManagerPart<CLocalSipManager> {
  // The two operations name no parameters: an error record would hold the file, with the passwords in it.

  @operation({ report: 'record', called: true })
  parseAndStoreDeviceManagementForMobileAndroid(xmlData?: XmlDocument): void {
    logger.info(this.logCategory, `${place()} called !`);
    if (!xmlData) this.#missing('document');
    const config: SipConfig = xmlData ? mobileConfig(xmlData, this.#missing) : emptyMobileConfig();
    this.#take(config);
    this.#store(config);
    publish(this.manager, 'onLocalSipMgr_SIPConfigurationLoadedMobileAndroid', config);
  }

  @operation({ report: 'record', called: true })
  parseAndStoreDeviceManagement(xmlData?: XmlDocument): void {
    if (!xmlData) {
      this.#missing('document');
      return;
    }
    const config: SipConfig = desktopConfig(xmlData, this.#missing);
    this.#take(config);
    const { sipUser } = config;
    const { localParticipant } = this.manager.root.participantManager;
    const isPyx = localParticipant.isPyxUser();
    const isOwn = !!sipUser.user_name && sipUser.user_name === pyxSoftphone(localParticipant)?.id;
    if (!isPyx || isOwn) this.#store(config);
    if (isPyx) this.#adjust(config);
    publish(this.manager, 'onLocalSipMgr_SIPConfigurationLoaded', config);
  }

  /** The file of a device that is lent to a PYX user names another number, and on nomadic SIP he has only one line. */
  #adjust({ sipUser }: SipConfig): void {
    const { localDeviceNumber, root } = this.manager;
    if (sipUser.user_name !== localDeviceNumber) {
      logger.info(
        this.logCategory,
        `${place()} : it must be DM for a Video SIP Temporary Device ; update user_name of DM to ${localDeviceNumber}`,
      );
      sipUser.user_name = localDeviceNumber;
    }
    const isNomadic = root.startedManager('routingManager')?.getPersonalComputerMode() === 'NOMADIC_SIP';
    if (isNomadic) sipUser.sip_max_call = 1;
  }

  #take(config: SipConfig): void {
    this.manager.sipConfig = config;
    const result = () => `${place()} : DeviceManagement parsing result is : \n${shown(config, '\t')}`;
    logger.info(this.logCategory, result);
  }

  #store(config: SipConfig): void {
    const table = this.manager.getStorageTableNameOfDM();
    const text = 'Parsing of xmlData finished, store DM informations in local storage table';
    logger.info(this.logCategory, `${place()} : ${text} ${table}`);
    this.manager.storeDeviceManagementInLocalStorage(config);
  }

  readonly #missing: OnMissing = (path) => logger.warn(this.logCategory, `${place()} : no ${path}  !!!`);
}

/** The running operation, as log lines name it. */
function place(): string {
  return `localSipManager::${logger.getFunctionName()}()`;
}
