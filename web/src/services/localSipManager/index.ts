import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { VideoProfile } from '../../infrastructure/server/settings';
import { Undertaking } from '../../infrastructure/undertaking';
import { platform } from '../../platform';
import type { CErrorInterface, ErrorPayload } from '../errorsHandler';
import { nativeApplication, type Softphone } from '../hostServices';
import { CManager, type ErrorDetails } from '../manager';
import { withParts } from '../managerParts';
import type { CNativeInterface } from '../nativeInterface';
import type { CQOR } from '../qor';
import { softphoneCommands } from './commands';
import type { SipConfig } from './configuration';
import { ConfigurationFiles } from './configurationFiles';
import { ConfigurationStore } from './configurationStore';
import { Retrieval } from './retrieval';
import { SessionEvents, type SipInfos } from './sessionEvents';

export type { SipInfos };

const EVENTS = {
  /** Something has happened to a session of the softphone. The communication manager follows it: a host needn't. */
  onLocalSipMgr_SIPAudioVideo: event<[SipInfos]>(),
  /**
   * The softphone's account, with which the host signs its softphone in: on a desktop, for a user of a PYX, and whenever it
   * comes from the store, since the servers can't tell it.
   */
  onLocalSipMgr_SIPConfigurationLoaded: event<[SipConfig]>(),
  /** The softphone's account on a phone, unless `onLocalSipMgr_SIPConfigurationLoaded` brings it: a phone's host follows both. */
  onLocalSipMgr_SIPConfigurationLoadedMobileAndroid: event<[SipConfig]>(),
  /** The file from which `…_SIPConfigurationLoadedMobileAndroid` was made, for hosts that read it themselves. */
  onLocalSipMgr_DeviceManagementIphoneLoaded: event<[xml: string]>(),
  /** The file from which `…_SIPConfigurationLoaded` was made, for hosts that read it themselves. */
  onLocalSipMgr_DeviceManagementLoaded: event<[xml: string]>(),
  onLocalSipMgr_ErrorOccurred: event<[ErrorPayload]>(),
  /** The SIP account for video in the browser, on front ends that get one. */
  onLocalSipManager_sipConfigurationLoadedWebRTC: event<[VideoProfile]>(),
  /** The host itself dispatches this event, to tell of a session of a SIP stack in the browser. */
  onLocalSipMgr_sipFlowWebRTC: event<[SipInfos]>(),
  /** "connect" once the softphone is registered, "disconnect" when it isn't any more. */
  onLocalSipMgr_registrationStatusChanged: event<[status: string]>(),
};

const parts = (manager: CLocalSipManager) =>
  [
    softphoneCommands(manager),
    new SessionEvents(manager),
    new Retrieval(manager),
    new ConfigurationFiles(manager),
    new ConfigurationStore(manager),
  ] as const;

/** Stands for the phone's own softphone: the SIP stack that the host runs. */
export class CLocalSipManager extends withParts(CManager<typeof EVENTS>, parts) {
  /** "connect" while the softphone is registered. */
  registrationStatus = 'unknown';
  softPhoneIntrf: Partial<Softphone> | undefined;
  /** The softphone's events come in XML, and not ready-made from the host's other SIP stack. */
  isTamsaUsed = false;
  /** The number of the softphone's device; empty while the softphone is stopped. */
  localDeviceNumber = '';
  sipConfig: SipConfig | undefined;
  readonly deviceName: string | undefined;
  /** The current fetch of a configuration. The next one, or stopping the softphone, ends it: late answers are dropped. */
  readonly fetch = new Undertaking();

  constructor(root: CQOR, library: CCoreLibrary, { deviceName }: { deviceName?: string }) {
    super(root, library, 'localSipManager', EVENTS);
    this.deviceName = deviceName;
    logger.info(this.logCategory, 'Starting of Local SIP Manager ..');
  }

  protected start(): void {
    this.followConnection(
      () => {
        this.reportReady(true);
        this.#useFallback();
      },
      undefined,
      { report: 'event' },
    );
    const relay = (sipInfos: SipInfos) => this.dispatch('onLocalSipMgr_SIPAudioVideo', [sipInfos]);
    this.hear(this, 'onLocalSipMgr_sipFlowWebRTC', relay, { report: 'record' });
  }

  protected override forgetUser(): void {
    // A softphone that this page hasn't configured runs since an earlier one, and may be in a call: it isn't stopped.
    const isConfigured = !!(this.sipConfig || this.localDeviceNumber);
    this.fetch.begin();
    this.sipConfig = undefined;
    if (!isConfigured) return;
    this.root.startedManager('nativeInterface')?.stopLocalStackSip();
    this.#forgetRegistration();
  }

  /** When the host has registered no softphone, the commands go to its general object. */
  #useFallback(): void {
    if (this.softPhoneIntrf) return;
    this.softPhoneIntrf = nativeApplication();
    if (!this.softPhoneIntrf) return;
    logger.info(
      this.logCategory,
      'localSipManager::init() : Softphone interface has been initialized to nativeApplication !',
    );
  }

  /** No error of this manager tells a request id: the host finds it among the parameters. */
  override report(error: CErrorInterface, details?: ErrorDetails): void {
    super.report(error, { ...details, requestId: '' });
  }

  /** The host registers its softphone. On the phone it gives the name of a member of `window`. */
  @operation({ names: ['deviceDependantSoftPhoneInterface'], report: 'record' })
  registerSoftPhoneInterface(deviceDependantSoftPhoneInterface: string | Partial<Softphone>): void {
    const found = this.root.traits.namesSoftphone
      ? platform().host?.lookup(deviceDependantSoftPhoneInterface as string)
      : deviceDependantSoftPhoneInterface;
    if (!found) throw new Error(`There is no softphone called ${deviceDependantSoftPhoneInterface}`);
    this.softPhoneIntrf = found as Partial<Softphone>;
    logger.info(this.logCategory, 'The softphone has been registered');
  }

  getSIPRegistrationStatus(): string {
    return this.registrationStatus;
  }

  /** The host tells of the registration. One text is "success", which one depends on the host; the other is the status. */
  @operation({ names: ['action', 'status'], report: 'record', called: true })
  setSIPRegistrationStatus(action: string, status: string): void {
    logger.info(this.logCategory, `SIP Registration Status : action=${action} , status=${status}`);
    if (status === 'success') this.registrationStatus = action;
    else if (action === 'success') this.registrationStatus = status;
    this.dispatch('onLocalSipMgr_registrationStatusChanged', [this.registrationStatus]);
  }

  @operation({ called: true, logged: true })
  stopLocalStackSip(): void {
    this.#nativeInterface().stopLocalStackSip();
    this.#forgetRegistration();
  }

  #forgetRegistration(): void {
    this.fetch.begin();
    this.localDeviceNumber = '';
    this.registrationStatus = 'disconnect';
  }

  @operation({ names: ['sipSessionId', 'cb'], called: true, logged: true })
  isSessionSipStillActive(sipSessionId: string, cb: (isActive: boolean) => void): void {
    this.#nativeInterface().isSessionSipStillActive(sipSessionId, cb);
  }

  #nativeInterface(): CNativeInterface {
    const manager = this.root.startedManager('nativeInterface');
    if (!manager) throw new Error('The native interface has not been started');
    return manager;
  }

  /** Asks for a SIP account for a guest's video, which `onLocalSipManager_sipConfigurationLoadedWebRTC` brings. */
  @operation({ report: 'record' })
  allocateSipUriForGuestUser(): void {
    if (!this.root.traits.videoProfile) return;
    this.logCall();
    this.library.server.send(undefined, undefined, 'get_anonymous_video_endpoint');
  }
}
