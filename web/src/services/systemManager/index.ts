import { clear, equals } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { DialingRule } from '../../infrastructure/records/dialingRule';
import { browserInfos } from '../../infrastructure/webEngine';
import type { ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { CQOR } from '../qor';
import type { MeetingPasswordPolicy, SystemParameters } from './parameters';
import { Pictures } from './pictures';
import { Readiness } from './readiness';
import { firstRestrictions, READINESS_NAMES, type Restriction } from './restrictions';
import { ServerSettings } from './serverSettings';

type Restrictions = Record<string, Restriction>;
type FileType = (typeof OFFICE_TYPES)[number] | (typeof BASIC_TYPES)[number];
type DurationKind = 'recurring' | 'reservationless' | 'scheduled';

export type { SystemParameters };

export interface CollaborationServer {
  type: string;
  subType?: string;
}

const EVENTS = {
  /** How the user's call server tells inside numbers from outside ones: once it is known, and when it has changed. */
  onSystemMgr_dialingRulesPositioned: event<[{ dialingRules: Partial<DialingRule> }]>(),
  /** Which types of files the user may present. */
  onSystemMgr_presentationsTypesChange: event<[{ presentationsTypesAllowed: Partial<Record<FileType, boolean>> }]>(),
  /** How many seconds a conference of each kind may last. */
  onSystemMgr_maxConferenceDurationChange:
    event<[{ maximumConferenceDuration: Partial<Record<DurationKind, number>> }]>(),
  /** What the passwords of the user's meetings must be like. */
  onSystemMgr_meetingPasswordPolicyChange: event<[{ meetingPassword: MeetingPasswordPolicy }]>(),
  /** The server-wide parameters, all of them: with the first sign-in, and when one has changed. */
  onSystemMgr_systemParametersChange: event<[{ parameters: SystemParameters }]>(),
  onSystemMgr_ErrorOccurred: event<[ErrorPayload]>(),
  /** "APPLICATION_READY": all managers have loaded, the host can show all data. "LOGIN_FAIL": the sign-in has failed. */
  onSystemMgr_initApplication: event<[{ key: string }]>(),
  /** Which managers and operations can be used with this server. It comes with each connection. */
  onSystemMgr_servicesInterfaceRestrictions: event<[{ servicesInterfaceRestrictions: Restrictions }]>(),
  /** Answers `downloadImage`: the address under which the page can show the picture. */
  onSystemMgr_downloadImageLoaded: event<[{ pictureObjUrl: string; requestId?: string }]>(),
  /** The company's collaboration servers. They come with each connection. */
  onSystemMgr_serversLoaded: event<[{ servers: CollaborationServer[]; requestId?: string }]>(),
};

const OFFICE_TYPES = ['ppt', 'xls', 'doc', 'pptx', 'xlsx', 'docx'] as const;
const BASIC_TYPES = ['pdf', 'jpeg', 'jpg', 'gif', 'png'] as const;

/** Seconds that a conference may last when the server sets no limit. */
const SIX_MONTHS = 16_070_400;
const ONE_DAY = 86_400;
const USUAL_LIMITS: Readonly<Record<DurationKind, number>> = {
  recurring: SIX_MONTHS,
  reservationless: SIX_MONTHS,
  scheduled: ONE_DAY,
};

const parts = (manager: CSystemManager) =>
  [new Readiness(manager), new ServerSettings(manager), new Pictures(manager)] as const;

/** Knows which managers there are and when all are ready, what the server allows, and the server-wide parameters. */
export class CSystemManager extends withParts(CManager<typeof EVENTS>, parts) {
  readonly managers_status: Record<string, { startCompleted?: boolean }> = Object.fromEntries(
    READINESS_NAMES.map((name) => [name, { startCompleted: name === 'systemManager' || undefined }]),
  );
  readonly interfaceServicesRestrictions: Restrictions = firstRestrictions();
  readonly browserInfos = browserInfos();
  readonly systemParameters: SystemParameters = {};
  dialingRules: Partial<DialingRule> = {};
  readonly presentationsTypesAllowed: Partial<Record<FileType, boolean>> = {};
  readonly maximumConferenceDuration: Partial<Record<DurationKind, number>> = {};

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'systemManager', EVENTS);
    logger.info(this.logCategory, 'Starting of systemManager ..');
    this.#readFirstValues();
  }

  /** Takes the values that hold until a server tells others. */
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
    this.#readFirstValues();
  }

  protected start(): void {}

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

  #allow(types: readonly FileType[], allowed: boolean): void {
    const { presentationsTypesAllowed } = this;
    const wanted = allowed === true;
    if (types.every((type) => (presentationsTypesAllowed[type] === true) === wanted)) return;
    for (const type of types) presentationsTypesAllowed[type] = wanted;
    this.announce('onSystemMgr_presentationsTypesChange', [{ presentationsTypesAllowed }]);
  }
}
