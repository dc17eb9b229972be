import { clear, deepCopy, equals } from '../../infrastructure/data';
import { digits, MONTHS } from '../../infrastructure/dates';
import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { messageOf, operation } from '../../infrastructure/operation';
import { isCutShort, type ServiceError } from '../../infrastructure/outcome';
import type { DialingRule } from '../../infrastructure/records/dialingRule';
import type { CQORSettings, LocalUserSettings } from '../../infrastructure/server';
import { browserInfos } from '../../infrastructure/webEngine';
import { below, PAGE } from '../../infrastructure/ZUK/addresses';
import { HTTPProxy } from '../../infrastructure/ZUK/HTTPProxy';
import { SOAPProxy } from '../../infrastructure/ZUK/SOAPProxy';
import { XAB } from '../../infrastructure/ZUK/XAB';
import { platform } from '../../platform';
import { CCOMMONError, CQADError, CStartUpError, type ErrorPayload } from '../errorsHandler';
import type { ErrorLabel } from '../labels';
import { CManager } from '../manager';
import { MockManager } from '../mockManager';
import type { CQOR } from '../qor';
import {
  differs,
  fromSettings,
  invitationPhones,
  type MeetingPasswordPolicy,
  passwordPolicy,
  productVersion,
  type SystemParameters,
} from './parameters';
import {
  applyLevels,
  firstRestrictions,
  levelsOf,
  READINESS_NAMES,
  type Restriction,
  STARTABLE_MANAGERS,
} from './restrictions';

export type { MeetingPasswordPolicy, SystemParameters };

type Restrictions = Record<string, Restriction>;
type FileType = (typeof OFFICE_TYPES)[number] | (typeof BASIC_TYPES)[number];
type DurationKind = 'recurring' | 'reservationless' | 'scheduled';

export interface CollaborationServer {
  type: string;
  subType?: string;
}

const EVENTS = {
  onSystemMgr_dialingRulesPositioned: event<[{ dialingRules: Partial<DialingRule> }]>(),
  onSystemMgr_presentationsTypesChange: event<[{ presentationsTypesAllowed: Partial<Record<FileType, boolean>> }]>(),
  onSystemMgr_maxConferenceDurationChange:
    event<[{ maximumConferenceDuration: Partial<Record<DurationKind, number>> }]>(),
  onSystemMgr_meetingPasswordPolicyChange: event<[{ meetingPassword: MeetingPasswordPolicy }]>(),
  onSystemMgr_systemParametersChange: event<[{ parameters: SystemParameters }]>(),
  onSystemMgr_ErrorOccurred: event<[ErrorPayload]>(),
  onSystemMgr_initApplication: event<[{ key: string }]>(),
  onSystemMgr_servicesInterfaceRestrictions: event<[{ servicesInterfaceRestrictions: Restrictions }]>(),
  onSystemMgr_downloadImageLoaded: event<[{ pictureObjUrl: string; requestId?: string }]>(),
  onSystemMgr_serversLoaded: event<[{ servers: CollaborationServer[]; requestId?: string }]>(),
};

const OFFICE_TYPES = ['ppt', 'xls', 'doc', 'pptx', 'xlsx', 'docx'] as const;
const BASIC_TYPES = ['pdf', 'jpeg', 'jpg', 'gif', 'png'] as const;

/** The SOAP time-out while every manager loads after a connection, and once they have. */
const LOADING_TIMEOUT = 150_000;
const USUAL_TIMEOUT = 90_000;

/** How many seconds a conference may last where the server says nothing. */
const SIX_MONTHS = 16_070_400;
const ONE_DAY = 86_400;
const USUAL_LIMITS: Readonly<Record<DurationKind, number>> = {
  recurring: SIX_MONTHS,
  reservationless: SIX_MONTHS,
  scheduled: ONE_DAY,
};

/** Knows which managers there are and when all are ready, what the server allows, and the server-wide parameters. */
export class CSystemManager extends CManager<typeof EVENTS> {
  readonly managers_status: Record<string, { startCompleted?: boolean }> = Object.fromEntries(
    READINESS_NAMES.map((name) => [name, { startCompleted: name === 'systemManager' || undefined }]),
  );
  readonly interfaceServicesRestrictions: Restrictions = firstRestrictions();
  readonly browserInfos = browserInfos();
  readonly systemParameters: SystemParameters = {};
  dialingRules: Partial<DialingRule> = {};
  readonly presentationsTypesAllowed: Partial<Record<FileType, boolean>> = {};
  readonly maximumConferenceDuration: Partial<Record<DurationKind, number>> = {};
  /** The conferencing settings are asked for with the first settings of each user, and again only after a failure. */
  #conferencing: 'unasked' | 'asked' | 'failed' = 'unasked';
  /** What he may do with conferences could not be read: the next connection asks again. */
  #lacksUserSettings = false;
  #lastSent: object | undefined;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'systemManager', EVENTS);
    logger.info(this.logCategory, 'Starting of systemManager ..');
    this.#readFirstValues();
  }

  /** The values that hold before any server has told others. */
  #readFirstValues(): void {
    const { server, localUser } = this.library;
    const { max_im_length, qadBuild, jeb_version } = server.settings;
    Object.assign(this.systemParameters, { max_im_length, qadBuild, jeb_version });
    const { presentations_allowed, basic_presentations_allowed } = localUser.prefs;
    for (const type of OFFICE_TYPES) this.presentationsTypesAllowed[type] = presentations_allowed;
    for (const type of BASIC_TYPES) this.presentationsTypesAllowed[type] = basic_presentations_allowed;
  }

  protected override forgetUser(): void {
    for (const record of [this.systemParameters, this.maximumConferenceDuration]) clear(record);
    this.dialingRules = {};
    this.#conferencing = 'unasked';
    this.#lacksUserSettings = false;
    this.#lastSent = undefined;
    this.#readFirstValues();
  }

  protected start(): void {
    for (const name of STARTABLE_MANAGERS) this.#restriction(name).accessibleInterface = this.#isStarted(name);
    logger.info(this.logCategory, 'CSystemManager::init() init successfull for CSystemManager !');

    const { server, localUser, communicationsLog } = this.library;
    const { connectManager } = this.root;
    // The first to hear of a connection, so that the others' loading finds the longer time-out; the last to hear of the log.
    const first = 1;
    const last = 9;
    server.settings.subscribe(this, 'onSettingsChange', this.#onServerSettings);
    localUser.prefs.subscribe(this, 'onSettingsChange', this.#onPreferences);
    connectManager.subscribe(this, 'onConnectionMgr_ConnectSuccess', this.#onConnectSuccess, undefined, first);
    connectManager.subscribe(this, 'onConnectionMgr_ConnectError', this.#onConnectError, undefined, first);
    communicationsLog.subscribe(this, 'onCommunicationsLogComplete', this.#onLogComplete, undefined, last);
  }

  /** Takes a manager's report; with the one that completes the table the application is ready. */
  @operation('managerName', 'readyState')
  setManagerReady(managerName: string, readyState: boolean): void {
    this.logCall();
    const status = Object.hasOwn(this.managers_status, managerName) && this.managers_status[managerName];
    if (status) status.startCompleted = readyState;
    else logger.info(this.logCategory, `Unknown manager : ${managerName}`);
    if (!Object.values(this.managers_status).every(({ startCompleted }) => startCompleted === true)) return;
    logger.info(this.logCategory, JSON.stringify(this.managers_status));
    this.announce('onSystemMgr_initApplication', [{ key: 'APPLICATION_READY' }]);
  }

  /** Reports each manager that the caller can't do without and that was not started. */
  @operation('managerName', 'managersTabName')
  areMandatoriesManagersCreated(managerName: string, managersTabName: readonly string[]): void {
    this.logCall();
    for (const required of managersTabName) {
      if (this.#restriction(required).accessibleInterface === true) continue;
      const comment = `Manager '${managerName}' will not work correctly because the mandatory '${required}' manager is not started during QOR initialisation. Please add it to the parameter jsonObj of the 'new qorLib.CQOR(jsonObj);'`;
      this.report(Object.assign(CStartUpError.getNewInstance(), { comment }));
    }
  }

  serializeSystemParameters(settings: CQORSettings): SystemParameters {
    return fromSettings(settings);
  }

  @operation()
  getBixGlobalSettings(): void {
    logger.debug(this.logCategory, 'Get BIX settings <global>');
    this.library.server.settings.get('timezones', this.#onGlobalSettings);
  }

  @operation()
  getBixLocalUserSettings(): void {
    logger.debug(this.logCategory, 'Get BIX settings <user>');
    this.library.server.settings.getLocalUser(this.#onLocalUserSettings);
  }

  setDialingRule(dialingRules: Partial<DialingRule>): void {
    if (equals(dialingRules, this.dialingRules)) return;
    this.dialingRules = dialingRules;
    this.announce('onSystemMgr_dialingRulesPositioned', [{ dialingRules }]);
  }

  setPresentationsTypesAllowed(allowed: boolean): void {
    this.#allow(OFFICE_TYPES, allowed);
  }

  setBasicPresentationsTypesAllowed(allowed: boolean): void {
    this.#allow(BASIC_TYPES, allowed);
  }

  /** Takes each limit, in seconds, that is given, positive and new. */
  @operation({ names: ['recurring', 'reservationless', 'scheduled'], report: 'record' })
  setMaximumConferenceDuration(recurring?: number, reservationless?: number, scheduled?: number): void {
    const { maximumConferenceDuration } = this;
    const given = Object.entries({ recurring, reservationless, scheduled }) as [DurationKind, number | undefined][];
    const taken = given.filter(([kind, limit]) => limit && limit > 0 && limit !== maximumConferenceDuration[kind]);
    if (!taken.length) return;
    Object.assign(maximumConferenceDuration, Object.fromEntries(taken));
    const payload = { maximumConferenceDuration };
    const event = 'onSystemMgr_maxConferenceDurationChange';
    this.announce(event, [payload], `CSystemManager_EVENT :: Send event ${event} with  : ${JSON.stringify(payload)}`);
  }

  @operation({ report: 'record' })
  initMaximumConferenceDuration(): void {
    const { recurring, reservationless, scheduled } = this.maximumConferenceDuration;
    if (recurring || reservationless || scheduled) return;
    const defaults = `6 months for recurring and reservationless (${SIX_MONTHS} seconds) / 1 day for scheduled (${ONE_DAY} seconds)`;
    logger.info(this.logCategory, `CSystemManager::initMaximumConferenceDuration with MDW default value : ${defaults}`);
    this.setMaximumConferenceDuration(SIX_MONTHS, SIX_MONTHS, ONE_DAY);
  }

  /** How many seconds a conference of that kind may last. */
  conferenceLimit(kind: DurationKind): number {
    return this.maximumConferenceDuration[kind] ?? USUAL_LIMITS[kind];
  }

  @operation({ names: ['numberToCall'], answer: false })
  isNumberToCallIsABridgeNumber(numberToCall: string): boolean {
    return !!numberToCall && !!this.systemParameters.invitationPhones?.some(({ phone }) => phone === numberToCall);
  }

  @operation({ names: ['domain'], answer: false })
  isThisDomainFederated(domain: string | undefined): boolean {
    return !!domain && !!this.systemParameters.federatedDomains?.some(({ domain_name }) => domain_name === domain);
  }

  /** Takes an address of any kind: what stands after the first "@", or the whole text, is its domain. */
  @operation({ names: ['url'], answer: false })
  isThisUrlInFedaratedDomains(url: string | undefined): boolean {
    return !!url && this.isThisDomainFederated(url.slice(url.indexOf('@') + 1));
  }

  /** Downloads a picture, from the web-service server in use unless a whole address is given. */
  @operation({ names: ['jsonObj', 'requestId'], report: 'record' })
  downloadImage(jsonObj: { imageURL: string }, requestId?: string): void {
    const { imageURL } = jsonObj;
    this.logCall();
    const base = this.library.zukProtocol.getCore()?.getZukUrl() ?? PAGE;
    const path = imageURL.startsWith('/') ? imageURL : `/${imageURL}`;
    const url = /^https?:\/\//.test(imageURL) ? imageURL : below(base, path);
    const answered = <A extends unknown[]>(name: string, step: (...args: A) => void) =>
      this.library.user.whileCurrent(reported(name, step));
    HTTPProxy.sendHTTPRequest(
      url,
      'GET',
      'image/jpg',
      'binary',
      answered('onSuccessDownloadImage', (data) => {
        const pictureObjUrl = platform().objectUrl(data as Blob);
        this.announce('onSystemMgr_downloadImageLoaded', [{ pictureObjUrl, requestId }]);
      }),
      answered('onErrorDownloadImage', ({ mdwError }) => {
        const error = CCOMMONError.getNewInstance();
        error.setCalledApi('downloadImage');
        error.setCalledApiParameters({ jsonObj, requestId });
        this.report(error, { comment: mdwError.comment, requestId });
      }),
    );
  }

  readonly #onConnectSuccess = this.handler('onConnectSuccess', () => {
    logger.info(this.logCategory, `the time-out of web-service requests is set to ${LOADING_TIMEOUT} ms`);
    SOAPProxy.setAjaxRequestsTimeout(LOADING_TIMEOUT);
    // The settings say nothing when another build comes with the same preferences.
    if (this.#conferencing !== 'unasked') {
      if (this.#conferencing === 'failed') this.#conferencing = 'unasked';
      this.#onServerSettings(this.library.server.settings);
    }
    if (this.#lacksUserSettings) this.getBixLocalUserSettings();
    const { interfaceServicesRestrictions: servicesInterfaceRestrictions } = this;
    this.announce('onSystemMgr_servicesInterfaceRestrictions', [{ servicesInterfaceRestrictions }]);
    const requestId = requestIdAt(new Date());
    logger.info(this.logCategory, `retrieve servers for collaboration. requestId : ${requestId}`);
    this.library.zukProtocol.getServers(this.#onServers, requestId);
  });

  readonly #onConnectError = this.handler('onConnectError', () => {
    logger.info(this.logCategory, 'the connection failed');
    this.announce('onSystemMgr_initApplication', [{ key: 'LOGIN_FAIL' }]);
  });

  readonly #onLogComplete = this.handler('onLogComplete', () => {
    logger.info(this.logCategory, 'most of the web-service requests of a connection are done');
    SOAPProxy.setAjaxRequestsTimeout(USUAL_TIMEOUT);
  });

  readonly #onServers = this.handler(
    'onServers',
    (answer: { servers?: CollaborationServer[] } & Partial<ServiceError>, requestId?: string) => {
      logger.info(this.logCategory, `servers : ${JSON.stringify(answer)} ${requestId}`);
      const { servers, resultCode, comment } = answer;
      if (!servers) {
        const error = Object.assign(CStartUpError.getNewInstance(), { resultCode, comment });
        const details = { label: 'SERVERS_GET_FAILED', requestId } as const;
        // The next connection asks again.
        if (isCutShort(answer)) this.note(error, details);
        else this.report(error, details);
        return;
      }
      const collaboration = servers.filter(({ type }) => type === 'EXT_COLLABORATION').at(-1);
      this.systemParameters.serverForExternalCollaboration = collaboration?.subType;
      this.announce('onSystemMgr_serversLoaded', [{ servers, requestId }]);
    },
  );

  readonly #onServerSettings = this.handler(
    'onSettingsChange',
    (settings: CQORSettings) => {
      const given = fromSettings(settings);
      if (this.#conferencing !== 'unasked' && !differs(given, this.systemParameters)) {
        const text = 'There is no change on system parameters. No need to dispatch event.';
        logger.info(this.logCategory, `CSystemManager::subscribe of 'onSettingsChange' : ${text}`);
        return;
      }
      const parameters = Object.assign(this.systemParameters, { federatedDomains: [] }, given);
      const build = settings.qadBuild;
      if (build.length >= 3) {
        parameters.KorvaneVersion = productVersion(build);
        this.initInterfaceServicesRestrictionsFromQadVersion();
      }
      if (this.#conferencing === 'unasked') {
        this.#conferencing = 'asked';
        this.getBixGlobalSettings();
        return;
      }
      const payload = { parameters };
      if (equals(payload, this.#lastSent)) {
        const text =
          'There is no change on system parameters (Get settings params in progress). No need to dispatch event.';
        logger.info(this.logCategory, `CSystemManager::subscribe of 'onSettingsChange' : ${text}`);
        return;
      }
      this.announce('onSystemMgr_systemParametersChange', [payload]);
      this.#lastSent = deepCopy(payload);
    },
    { report: 'event' },
  );

  readonly #onPreferences = this.handler('onPreferencesChange', () => this.getBixLocalUserSettings(), {
    report: 'event',
  });

  readonly #onGlobalSettings = this.handler(
    'onGlobalSettings',
    (timezones: string[] | undefined) => {
      if (!timezones?.length) {
        this.#conferencing = 'failed';
        this.#reportSettings(
          'getBixGlobalSettings',
          'BIX_GLOBAL_SETTINGS_GET_FAILED',
          'Error on BIX global settings !',
        );
        return;
      }
      const { phones, conf_audio_password_rules, conf_web_password_rules } = this.library.server.settings;
      const parameters = Object.assign(this.systemParameters, {
        timezones,
        invitationPhones: invitationPhones(phones),
        conf_audio_password_rules,
        conf_web_password_rules,
      });
      this.announce('onSystemMgr_systemParametersChange', [{ parameters }]);
      // The policy has been told without its rules.
      if (parameters.meetingPassword) this.getBixLocalUserSettings();
    },
    { report: 'event' },
  );

  readonly #onLocalUserSettings = this.handler(
    'onLocalUserSettings',
    (user: LocalUserSettings | null | undefined) => {
      this.#lacksUserSettings = !user;
      if (!user) {
        this.#reportSettings(
          'getBixLocalUserSettings',
          'BIX_USER_SETTINGS_GET_FAILED',
          'Error on BIX local user settings !',
        );
        return;
      }
      const meetingPassword = passwordPolicy(user, this.systemParameters);
      this.systemParameters.meetingPassword = meetingPassword;
      this.announce('onSystemMgr_meetingPasswordPolicyChange', [{ meetingPassword }]);
      const { max_recurring_conf_duration, max_res_conf_duration, max_sched_conf_duration } = user;
      const limits = [max_recurring_conf_duration, max_res_conf_duration, max_sched_conf_duration];
      const usable = limits.map((limit) => Number(limit) || undefined);
      if (usable.some((limit) => limit)) this.setMaximumConferenceDuration(...usable);
    },
    { report: 'event' },
  );

  @operation({ report: 'record' })
  initInterfaceServicesRestrictionsFromQadVersion(): void {
    const levels = levelsOf(this.systemParameters.qadBuild ?? []);
    logger.debug(this.logCategory, `levels of the server : ${JSON.stringify(levels)}`);
    applyLevels(this.interfaceServicesRestrictions, levels, (slot) => this.#isStarted(slot));
  }

  #restriction(name: string): Restriction {
    const restriction =
      Object.hasOwn(this.interfaceServicesRestrictions, name) && this.interfaceServicesRestrictions[name];
    if (!restriction) throw new Error(`${name} has no entry in the restriction table`);
    return restriction;
  }

  #isStarted(slot: string): boolean {
    const manager = (this.root as unknown as Record<string, unknown>)[slot];
    return !!manager && !(manager instanceof MockManager);
  }

  #allow(types: readonly FileType[], allowed: boolean): void {
    const { presentationsTypesAllowed } = this;
    const wanted = allowed === true;
    if (types.every((type) => (presentationsTypesAllowed[type] === true) === wanted)) return;
    for (const type of types) presentationsTypesAllowed[type] = wanted;
    this.announce('onSystemMgr_presentationsTypesChange', [{ presentationsTypesAllowed }]);
  }

  #reportSettings(calledApi: string, label: ErrorLabel, comment: string): void {
    const error = CQADError.getNewInstance();
    error.setCalledApi(calledApi);
    this.report(error, { label, comment });
  }
}

/** The download's steps report their own failures to the global log only. */
function reported<A extends unknown[]>(name: string, step: (...args: A) => void): (...args: A) => void {
  return (...args) => {
    try {
      step(...args);
    } catch (error) {
      XAB.log(`!!! CATCH ERROR in ${name} : ${messageOf(error)}`);
    }
  };
}

/** requestId_2016_Sep_05_09_03_07 */
function requestIdAt(date: Date): string {
  const rest = [date.getDate(), date.getHours(), date.getMinutes(), date.getSeconds()].map((value) => digits(value));
  return `requestId_${date.getFullYear()}_${MONTHS[date.getMonth()]}_${rest.join('_')}`;
}
