import { deepCopy, equals } from '../../../infrastructure/data';
import { logger } from '../../../infrastructure/logging';
import type { Avatar, CUserPhones } from '../../../infrastructure/model/localUser';
import { continued, type Failure, guard, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import type { DialingRule } from '../../../infrastructure/records/dialingRule';
import { type Device, isPyxAccount } from '../../../infrastructure/ZUK/account';
import { CCOMMONError } from '../../errorsHandler';
import { VIDEO_DEVICE } from '../../softphoneDevices';
import type { CParticipantManager } from '..';
import type { CParticipant, ParticipantJson } from '../participant';

/** One of the user's devices, with what his call routing makes of it. */
export interface LocalDevice extends Device {
  /** The number at which a nomadic device is now. */
  number?: string;
  isSelectedRoute?: boolean;
}

export interface ParticipantRights {
  businesscommunications?: boolean;
  conferencing?: boolean;
  desktop?: boolean;
  nomadic?: boolean;
  off_site_mobility?: boolean;
  tablet?: boolean;
  voice_mail?: boolean;
}

export type ManagerAssistantRole = 'NONE' | 'MANAGER' | 'ASSISTANT' | (string & {});

/** The signed-in user as the host is told of him. */
export interface LocalParticipantJson {
  participant: ParticipantJson;
  devices?: LocalDevice[];
  dialFrom?: string;
  voiceMail: string;
  voiceMailType: string;
  userType: string;
  timezone: string;
  language?: string;
  participantRights: ParticipantRights;
  colleague_number?: string;
  fax_number?: string;
  home_number?: string;
  private_mobile_number?: string;
  managerAssistantRole?: ManagerAssistantRole;
  clirMode?: string;
  avatars: Avatar[];
}

/** What the call routing says of one place where the user is called. */
interface Destination {
  readonly deviceId?: string;
  readonly selected?: boolean;
  readonly number?: string;
}

/** As much of the user's call routing as matters here. */
export interface RoutingState {
  readonly presentationRoute?: readonly { readonly destination: readonly Destination[] }[];
  readonly currentDeviceId?: string;
  readonly callFromMobile?: boolean;
}

/** A place to which a call can be sent beside those where the user is called anyway. */
interface OtherPlace {
  id: string;
  type: string;
  subType?: string;
}

const ASSISTANCE = 'ZUKManagerAssistant';

/** The signed-in user: who he is, his devices, and what he may do. */
export class CLocalParticipant {
  /** None until one of the servers has told who he is. */
  participant: CParticipant | undefined;
  phones!: CUserPhones;
  /** The id of the main device. */
  mainDevice!: string;
  readonly avatars: Avatar[] = [];
  /** The web services' own list: a state that they learn shows here at once. */
  devices: LocalDevice[] | undefined;
  /** The id of the device that calls are placed from. */
  dialFrom: string | undefined;
  voiceMail!: string;
  voiceMailType!: string;
  userType!: string;
  timezone!: string;
  language: string | undefined;
  participantRights!: ParticipantRights;
  managerAssistantRole!: ManagerAssistantRole;
  clirMode: string | undefined;
  colleague_number: string | undefined;
  fax_number: string | undefined;
  home_number: string | undefined;
  private_mobile_number: string | undefined;
  private_photo_url: string | undefined;
  public_photo_url: string | undefined;
  dialingRule: Partial<DialingRule> | undefined;
  readonly #manager: CParticipantManager;
  /** What `announceNews` has told last, for `hasNews`. */
  #known: LocalParticipantJson | undefined;

  constructor(manager: CParticipantManager) {
    this.#manager = manager;
    this.begin();
  }

  get logCategory(): string {
    return this.#manager.logCategory;
  }

  operationFailed(failure: Failure): void {
    this.#manager.operationFailed(failure);
  }

  /** Starts with what the session server has told of the user so far. */
  begin(): void {
    const { phones, mainDevice, avatars, type, userInfo } = this.#manager.library.localUser;
    this.avatars.splice(0, Number.POSITIVE_INFINITY, ...avatars);
    Object.assign(this, {
      participant: undefined,
      phones,
      mainDevice,
      devices: undefined,
      dialFrom: undefined,
      voiceMail: '',
      voiceMailType: '',
      userType: type,
      timezone: userInfo.timezone,
      language: undefined,
      participantRights: {},
      managerAssistantRole: 'NONE',
      clirMode: undefined,
      colleague_number: undefined,
      fax_number: undefined,
      home_number: undefined,
      private_mobile_number: undefined,
      private_photo_url: undefined,
      public_photo_url: undefined,
      dialingRule: undefined,
    } satisfies Partial<CLocalParticipant>);
    this.#known = undefined;
  }

  // Telling of him

  @operation()
  serializeLocalParticipant(): LocalParticipantJson | undefined {
    if (!this.participant) throw new Error('Nothing is known of the signed-in user yet');
    return {
      participant: this.participant.serializeParticipant(),
      devices: this.#shownDevices(),
      dialFrom: this.dialFrom,
      voiceMail: this.voiceMail,
      voiceMailType: this.voiceMailType,
      userType: this.userType,
      timezone: this.timezone,
      language: this.language,
      participantRights: { ...this.participantRights },
      colleague_number: this.colleague_number || undefined,
      fax_number: this.fax_number || undefined,
      home_number: this.home_number || undefined,
      private_mobile_number: this.private_mobile_number || undefined,
      managerAssistantRole: this.managerAssistantRole || undefined,
      clirMode: this.clirMode || undefined,
      avatars: this.avatars.map(({ id, url }) => ({ id, url: this.#manager.getAbsoluteUrlPhoto(url) ?? '' })),
    };
  }

  /** While a video conference runs on the softphone's video device, the main softphone counts as being in service. */
  #shownDevices(): LocalDevice[] | undefined {
    const devices = deepCopy(this.devices);
    const main = devices?.find(({ id }) => id === this.mainDevice);
    if (main?.type !== 'SOFTPHONE' || !this.isPyxUser() || this.isTheMainDeviceInService()) return devices;
    const { root } = this.#manager;
    const softphone = root.startedManager('localSipManager');
    const isVideoDevice =
      softphone?.localDeviceNumber !== this.mainDevice && softphone?.localDeviceNumber.includes(VIDEO_DEVICE);
    const isInUse =
      isVideoDevice &&
      softphone?.getSIPRegistrationStatus() === 'connect' &&
      root.startedManager('communicationManager')?.isThereConferenceJoinedOnSIP_VIDEO_SpecificDevice();
    if (isInUse) main.state = 'IN_SERVICE';
    return devices;
  }

  /** Tells the host and the managers of the signed-in user. */
  announce(requestId?: string): LocalParticipantJson | undefined {
    const localParticipant = this.serializeLocalParticipant();
    if (localParticipant) {
      const payload = requestId ? { localParticipant, requestId } : { localParticipant };
      this.#manager.announce('onParticipantMgr_localParticipantChange', [payload]);
    } else this.#manager.report(CCOMMONError.getNewInstance(undefined, 'participantToSend is undefined '));
    return localParticipant;
  }

  /** Tells of the signed-in user, and notes what has been told, for `hasNews`. False when nothing could be. */
  announceNews(requestId?: string): boolean {
    this.#known = deepCopy(this.announce(requestId));
    return !!this.#known;
  }

  /** Whether anything of the signed-in user is new since `announceNews`. */
  hasNews(): boolean {
    return !this.#known || !equals(this.serializeLocalParticipant(), this.#known);
  }

  // His devices

  getDataOfThisDevice(deviceId: string | undefined): LocalDevice | undefined {
    return this.devices?.find(({ id }) => id === deviceId);
  }

  getMobileAndroidDevice(): LocalDevice | undefined {
    return this.devices?.find(({ type }) => type === 'MOBILE');
  }

  getDeskPhoneId(): string | undefined {
    return this.devices?.find(({ type }) => type === 'DESKPHONE')?.id;
  }

  getDeskPhoneInService(): string | undefined {
    return this.devices?.find(({ type, state }) => type === 'DESKPHONE' && state === 'IN_SERVICE')?.id;
  }

  isTheDeviceInService(deviceId: string | undefined): boolean {
    return !!this.devices?.some(({ id, state }) => id === deviceId && state === 'IN_SERVICE');
  }

  isTheMainDeviceInService(): boolean {
    return this.isTheDeviceInService(this.mainDevice);
  }

  isSelectedByCurrentRoutingProfile(deviceId: string): boolean | undefined {
    return this.getDataOfThisDevice(deviceId)?.isSelectedRoute;
  }

  updateOneLocalParticipantDevice(device: LocalDevice, { deviceId, selected, number }: Destination): void {
    device.isSelectedRoute = selected;
    if (!deviceId?.includes('NOMADIC')) return;
    device.state = number ? 'IN_SERVICE' : 'OUT_OF_SERVICE';
    if (number) device.number = number;
  }

  /** Takes the call routing over, and tells when calls are placed from another device now. */
  @operation('routingState')
  updateDevices({ presentationRoute = [], callFromMobile, currentDeviceId }: RoutingState): void {
    const destinations = presentationRoute.flatMap(({ destination }) => destination);
    for (const destination of destinations.filter(({ deviceId }) => deviceId)) {
      if (!this.devices) throw new Error('The devices are not known yet');
      for (const device of this.devices.filter(({ id }) => id === destination.deviceId)) {
        this.updateOneLocalParticipantDevice(device, destination);
        logger.debug(this.logCategory, () => `device after its routing : ${JSON.stringify(device)}`);
      }
    }
    const dialFrom = this.isPyxUser() ? this.#pyxDialFrom(callFromMobile) : currentDeviceId;
    if (!dialFrom || dialFrom === this.dialFrom) return;
    logger.info(this.logCategory, `calls are placed from ${dialFrom}, no longer from ${this.dialFrom}`);
    this.dialFrom = dialFrom;
    this.announce();
  }

  /** Calls from the mobile are placed by the device beside the main one. */
  #pyxDialFrom(callFromMobile: boolean | undefined): string | undefined {
    const [first, second] = this.devices ?? [];
    if (!first) return undefined;
    if (!callFromMobile) return this.mainDevice;
    return second && (first.id === this.mainDevice ? second.id : first.id);
  }

  getInlineNoRoutingDevices(): OtherPlace[] {
    const places: OtherPlace[] = [];
    const isPyxUser = this.isPyxUser();
    if (!isPyxUser) {
      const idle = (this.devices ?? []).filter((device) => !device.isSelectedRoute && device.state === 'IN_SERVICE');
      places.push(...idle.map(({ id, type, subType }) => ({ id, type, subType })));
    }
    if (this.colleague_number) places.push({ id: this.colleague_number, type: 'COLLEAGUE' });
    if (!isPyxUser && this.private_mobile_number) {
      places.push({ id: this.private_mobile_number, type: 'PERSONALMOBILE' });
    }
    return places;
  }

  // What he is

  isPyxUser(): boolean {
    return isPyxAccount(this);
  }

  /** He sits down at whatever desk is free. */
  isPyxDesksharingUser(): boolean {
    return this.userType === 'PYX_FLEXOFFICE';
  }

  isConversationUser(): boolean {
    return this.userType === 'VIQ';
  }

  /** Finds out whether he is a manager with assistants, or somebody's assistant. */
  @operation({ called: 'getAssistants' })
  getManagerAssistantRole(): void {
    const request = { service: ASSISTANCE, operation: 'getAssistants', isRepeated: true };
    const answered = this.#manager.answered(request, (assistants: string[]) => {
      if (assistants.length) {
        this.#takeRole('MANAGER');
        this.#assistance?.handleManagerData(assistants);
      } else this.#askManagers();
    });
    this.#manager.library.zukProtocol.getAssistants(this.#login, answered);
  }

  readonly #askManagers = guard(
    this,
    'askManagers',
    (): void => {
      const request = { service: ASSISTANCE, operation: 'getManagers' };
      const answered = this.#manager.answered(request, (managers: string[]) => {
        if (!managers.length) return;
        this.#takeRole('ASSISTANT');
        this.#assistance?.handleAssistantData(managers);
      });
      this.#manager.library.zukProtocol.getManagers(this.#login, answered);
    },
    { called: 'getManagers', report: 'event' },
  );

  #takeRole(role: ManagerAssistantRole): void {
    this.managerAssistantRole = role;
    this.announce();
  }

  get #login(): string {
    return this.participant?.login || this.#manager.library.zukProtocol.getUserLoginName() || '';
  }

  get #assistance() {
    return this.#manager.root.startedManager('managerAssistantManager');
  }

  /** Sends changes of his profile. The callback gets the parameters back. */
  @operation({ names: ['profile', 'callback', 'parameters'] })
  updateProfileLocalParticipant<P extends { readonly requestId?: string }>(
    profile: Readonly<Record<string, string>>,
    callback: (error: ServiceError | undefined, parameters: P) => void,
    parameters: P,
  ): void {
    const answered = continued(this, (error?: ServiceError) => callback(error, parameters));
    this.#manager.library.zukProtocol.updateProfileForLocalParticipant(profile, answered, parameters.requestId);
  }
}
