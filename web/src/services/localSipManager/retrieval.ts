import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import type { VideoProfile } from '../../infrastructure/server';
import { HTTPProxy, type RestError } from '../../infrastructure/ZUK/HTTPProxy';
import { platform } from '../../platform';
import { getUrlVars } from '../config';
import { CStartUpError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import { PYX_SOFTPHONE, pyxSoftphone } from '../softphoneDevices';
import type { CLocalSipManager } from '.';
import { DESKTOP_ROOT } from './desktopFile';
import { MOBILE_ROOTS } from './mobileFile';

/** Where the device-management service is, inside the company and from outside. */
interface Addresses {
  readonly privateUrl?: string;
  readonly publicUrl?: string;
}

/** The softphone's kind of device on the server, and where the files of such devices lie. */
interface DeviceType {
  readonly name: string;
  readonly path: string;
}

/** The kinds of device by the device name among the start parameters. */
const DEVICE_TYPES = new Map<string | undefined, DeviceType>([
  ['ZOBOSIP', { name: 'ZOBOSIP', path: '/ZOBOPCXX/' }],
  ['QOR_TABLET', { name: 'QOR_TABLET', path: '/KVTablet/' }],
  ['ZOBO_TABLET', { name: 'ZOBO_TABLET', path: '/KVTablet/' }],
  ['QOR_ANDROID', { name: 'QOR_ANDROID', path: '/Android/' }],
  ['QOR_TABLET_ANDROID', { name: 'QOR_TABLET', path: '/KVTablet/' }],
  ['QOR_MOBILE_ANDROID', { name: 'VIQ_MOBILE_IPHONE', path: '/VIQMobile/' }],
]);
const PYX: DeviceType = { name: PYX_SOFTPHONE, path: '/ZOBOPC01/' };

const LONGEST_DOWNLOAD = 45_000;

/** Finds the softphone's device and fetches its configuration. */
export class Retrieval extends ManagerPart<CLocalSipManager> {
  readonly #traits = this.manager.root.traits;
  #deviceType: DeviceType | undefined;

  override start(): void {
    const { manager } = this;
    this.#deviceType = DEVICE_TYPES.get(manager.deviceName);
    const event = 'onParticipantMgr_localParticipantDevicesLoaded';
    const fetch = ({ devicesLoaded }: { devicesLoaded: boolean }) => {
      if (devicesLoaded) this.#fetchAtLogin();
    };
    manager.hear(manager.root.participantManager, event, fetch, { report: 'record' });
    if (!this.#traits.videoProfile) return;
    const takeProfile = (profile: VideoProfile) => {
      manager.localDeviceNumber = profile.endpoint?.split('=')[1] ?? '';
      manager.announce('onLocalSipManager_sipConfigurationLoadedWebRTC', [profile]);
    };
    manager.hear(manager.library.server.settings, 'onSetVideoProfile', takeProfile, { report: 'record' });
  }

  override forgetUser(): void {
    this.#deviceType = DEVICE_TYPES.get(this.manager.deviceName);
  }

  #fetchAtLogin(): void {
    const { localParticipant } = this.manager.root.participantManager;
    const { devices } = localParticipant;
    if (!devices?.length) {
      const place = 'localSipManager::(Subscribe of onParticipantMgr_localParticipantDevicesLoaded)';
      const text = 'No device list for Local User  => No need to retrieve Device Management !';
      logger.info(this.logCategory, `${place} : ${text}`);
      return;
    }
    const type = this.#deviceType;
    const hasSoftphone = localParticipant.isPyxUser()
      ? pyxSoftphone(localParticipant)
      : devices.some((device) => device.type === 'SOFTPHONE' && device.subType === type?.name);
    if (!hasSoftphone || !type || this.#traits.withoutConfigurationFile) return;
    this.fetchOwnConfiguration();
  }

  /** Fetches the configuration of the user's usual softphone. */
  fetchOwnConfiguration(): void {
    this.#locate((urls) => this.manager.getDeviveNumberAndRetreiveDeviceManagement(urls));
  }

  /** Fetches that configuration from the addresses that the server has given. */
  @operation({ names: ['urls'], report: 'record' })
  getDeviveNumberAndRetreiveDeviceManagement(urls?: Addresses): void {
    const { localParticipant } = this.manager.root.participantManager;
    if (localParticipant.isPyxUser()) this.#deviceType = PYX;
    const device = localParticipant.devices?.find(({ subType }) => subType === this.#deviceType?.name);
    this.manager.retreiveDeviceManagement(urls, device?.id ?? '');
  }

  /** Fetches the configuration of another device, such as the one that a PYX user's calls are moved to. */
  @operation({ names: ['deviceNumber'], report: 'record' })
  retreiveDeviceManagementForSipDevice(deviceNumber: string): void {
    this.#locate((urls) => this.manager.retreiveDeviceManagement(urls, deviceNumber));
  }

  /** Asks where the configurations lie. The answer is dropped once the softphone has stopped or another fetch has begun. */
  #locate(step: (urls?: Addresses) => void): void {
    const { fetch, library } = this.manager;
    fetch.begin();
    library.zukProtocol.getDeviceManagementUrl(fetch.whileCurrent(step));
  }

  @operation({ names: ['urls', 'deviceNumber'] })
  retreiveDeviceManagement(urls: Addresses | undefined, deviceNumber: string): void {
    // Without addresses the server is asked for them again, while a stored configuration serves.
    if (urls) this.manager.fetch.begin();
    this.manager.localDeviceNumber = deviceNumber;
    if (!deviceNumber) {
      const comment = "Can't retrieve Device Management: Device Number is empty";
      this.manager.refuse(CStartUpError.getNewInstance(), comment);
    }
    const { library, root } = this.manager;
    const { localParticipant } = root.participantManager;
    const isStored = !localParticipant.isPyxUser() || pyxSoftphone(localParticipant)?.id === deviceNumber;
    const useStored = () => {
      if (isStored) this.manager.loadDeviceManagementFromLocalStorage();
    };
    const service = serviceAddress(urls, library.zukProtocol.isRemoteWorker());
    const type = this.#deviceType;
    if (!service || !type) {
      useStored();
      return;
    }
    const folder = `${service.origin}${service.root}${type.path}${encodeURIComponent(deviceNumber)}@`;
    this.#download(
      (domain) => this.#addressOf(`${folder}${domain}.xml`, service.origin),
      this.#serverDomain,
      useStored,
    );
  }

  /** Fetches the configuration of the video device on which a PYX user has joined a conference. */
  @operation({ names: ['sipVideoDeviceNumber'], report: 'record' })
  retreiveDMForVideoSipDeviceForJoinConf_PYX_User(sipVideoDeviceNumber: string): void {
    const { library, root } = this.manager;
    if (!root.participantManager.localParticipant.isPyxUser()) return;
    this.manager.fetch.begin();
    this.manager.localDeviceNumber = sipVideoDeviceNumber;
    const { zukProtocol } = library;
    const { host: pageHost } = new URL(platform().page.address);
    // A page that was loaded from the app's own files has no host: the file is asked of the user's server.
    const given = getUrlVars()['domain'] || (pageHost ? undefined : zukProtocol.getUrlParamDomain());
    const inUse = zukProtocol.getDomain() || given;
    const host = given ? `https://${inUse}` : '';
    const domain = given ? (zukProtocol.isRemoteWorker() ? given : inUse) : pageHost;
    this.#download((name) => `${host}/DM/ZOBOPCXX/qor_video@${name}.xml`, domain ?? '');
  }

  /** Host and port of the web services inside the company. */
  get #serverDomain(): string {
    const address = this.manager.library.zukProtocol.getZukUrl('private') ?? '';
    const [, domain, ...more] = address.split('://');
    return domain === undefined || more.length ? address : domain;
  }

  /** Servers before version 8 want the session's id in front of the file's address, which they take without escapes. */
  #addressOf(target: string, origin: string): string {
    logger.info(this.logCategory, `The configuration is looked for at ${target}`);
    const { zukProtocol } = this.manager.library;
    const { fileType } = this.#traits;
    if (zukProtocol.isVersionIsSuperiorOrEqualsToVersion8()) return target + (fileType ? `?type=${fileType}` : '');
    const session = encodeURIComponent(zukProtocol.getSessionID() ?? '');
    return `${origin}/UnifiedLogin/authenticate?VopUserId=${session}&VopApplicationUrl=${target}`;
  }

  /** Tries the server's domain in small letters, then as it is written. */
  #download(addressOf: (domain: string) => string, domain: string, failed: () => void = () => {}): void {
    this.#sendRequestDM(addressOf(domain.toLowerCase()), () => this.#sendRequestDM(addressOf(domain), failed));
  }

  #sendRequestDM(address: string, failed: () => void): void {
    const fail = (reasons: string) => {
      logger.warn(this.logCategory, `localSipManager::sendRequestDM() Request failed ! ${reasons}`);
      failed();
    };
    const onAnswer = (text: unknown) => {
      const problem = this.#take(String(text ?? ''));
      // The answer itself isn't logged: it may be half a configuration, with passwords.
      if (problem) fail(` - text status: ${problem}`);
    };
    const onFailure = ({ webError: { xhr, textStatus, htmlError } }: RestError) => {
      const thrown = htmlError && htmlError !== textStatus ? ` - errorThrown: ${htmlError}` : '';
      const answer = xhr.responseText ? ` / responseText: ${xhr.responseText}` : '';
      fail(` - text status: ${textStatus}${thrown} - xhr status: ${xhr.status}${answer}`);
    };
    const whileWanted = <A extends unknown[]>(step: (...args: A) => void) =>
      this.manager.fetch.whileCurrent(continued(this, step));
    const [take, miss] = [whileWanted(onAnswer), whileWanted(onFailure)];
    HTTPProxy.sendHTTPRequest(address, 'GET', undefined, 'text', take, miss, LONGEST_DOWNLOAD);
  }

  /** Takes a configuration, whose root tells its form. Returns what is wrong with another text, such as a proxy's page. */
  #take(text: string): string | undefined {
    const { document, error } = platform().parseXml(text);
    if (error !== undefined) return 'parsererror';
    const root = document.documentElement.tagName;
    const event = 'The configuration file goes to the host';
    if (MOBILE_ROOTS.includes(root)) {
      this.manager.parseAndStoreDeviceManagementForMobileAndroid(document);
      this.manager.announce('onLocalSipMgr_DeviceManagementIphoneLoaded', [text], event);
    } else if (root === DESKTOP_ROOT) {
      this.manager.parseAndStoreDeviceManagement(document);
      this.manager.announce('onLocalSipMgr_DeviceManagementLoaded', [text], event);
    } else return `${root} is no configuration`;
    return undefined;
  }
}

/** The service's address, for inside or outside; nothing when the server has named none that can be used. */
function serviceAddress(urls: Addresses | undefined, isRemote: boolean): { origin: string; root: string } | undefined {
  const inside = urls?.privateUrl?.split('/') ?? [];
  const outside = urls?.publicUrl?.split('/') ?? [];
  if (inside.length !== 4 || (isRemote && outside.length < 4)) return undefined;
  const [scheme, , host, ...path] = isRemote ? outside : inside;
  if (!scheme || !host) return undefined;
  const end = path.indexOf('');
  const segments = end < 0 ? path : path.slice(0, end);
  const root = segments.map((segment) => `/${segment}`).join('');
  return { origin: `${scheme}//${host}`, root: root || (isRemote ? '' : '/DM') };
}
