import { CEventDispatcher, event, events_config } from '../infrastructure/events';
import { type FrontEnd, frontEnd } from '../infrastructure/frontEnds';
import { CCoreLibrary, type LibraryParameters } from '../infrastructure/library';
import { logger } from '../infrastructure/logging';
import { guard, messageOf, operation } from '../infrastructure/operation';
import { CCommunicationManager } from './communicationManager';
import { getParam } from './config';
import { CQORConnectMgr } from './connectionManager';
import { CContactListManager } from './contactListManager';
import { CDicoManager } from './dicoManager';
import { CDirectorySearchManager } from './directorySearchManager';
import { CHistoryManager } from './historyManager';
import { CHuntingGroupManager } from './huntingGroupManager';
import { CLocalSipManager } from './localSipManager';
import { CManagerAssistantManager } from './managerAssistantManager';
import { ASSEMBLY_ORDER, MANAGERS, type ManagerSlot, USUAL_MANAGERS } from './managers';
import { CMeetingManager } from './meetingManager';
import { CMessagingManager } from './messagingManager';
import { installMock, type MockManager, MockManagers } from './mockManager';
import { CNativeInterface } from './nativeInterface';
import { CNewsReaderManager, type NewsFeeds } from './newsReaderManager';
import { CParticipantManager } from './participantManager';
import { CPresentationManager } from './presentationManager';
import { CRoutingManager } from './routingManager';
import { CSharingManager } from './sharingManager';
import { CSocialNetworksManager, type TwitterCredentials } from './socialNetworksManager';
import { pyxSoftphone } from './softphoneDevices';
import { CSupervisionManager } from './supervisionManager';
import { CSystemManager } from './systemManager';
import { MODULES_PATH } from './unitPaths';
import { CWebRTCManager } from './webRTCManager';

export interface StartParameters {
  /** The front end's application type. */
  zukAccess: string;
  /** The kind of app, by which the softphone's account is found. */
  deviceName?: string;
  /** The managers to start beside the common ones. The root appends to this very list. */
  managersToStart: string[];
  localStorageType?: string;
  mode?: string;
  unitTest?: boolean;
  /** Seconds between the event pipe's keep-alive messages. */
  keepAliveQad?: number;
  /** What the front end keeps of contacts and conferences for its next start. */
  cache?: LibraryParameters['cache'];
  /** The social-network manager's keys, without which its requests fail. */
  twitter?: TwitterCredentials;
  /** The addresses of the news reader's sources. A source without one has no news. */
  newsFeeds?: NewsFeeds;
}

type Unit = new (root: CQOR, library: CCoreLibrary, start: StartParameters) => object;

/**
 * The class of each manager beside the common three (connection, participants, system). A slot whose manager isn't here,
 * or isn't started, gets a mock.
 */
const UNITS: Partial<Record<string, Unit>> = {
  directorySearchManager: CDirectorySearchManager,
  communicationManager: CCommunicationManager,
  messagingManager: CMessagingManager,
  routingManager: CRoutingManager,
  meetingManager: CMeetingManager,
  historyManager: CHistoryManager,
  sharingManager: CSharingManager,
  nativeInterface: CNativeInterface,
  localSipManager: CLocalSipManager,
  presentationManager: CPresentationManager,
  supervisionManager: CSupervisionManager,
  managerAssistantManager: CManagerAssistantManager,
  huntingGroupManager: CHuntingGroupManager,
  contactListManager: CContactListManager,
  socialNetworksManager: CSocialNetworksManager,
  webRTCManager: CWebRTCManager,
  dicoManager: CDicoManager,
  newsReaderMgr: CNewsReaderManager,
};

const EVENTS = { onQOR_MiddlewareReady: event() };

const COMMON_SLOTS = ['connectManager', 'participantManager', 'systemManager'] as const;

const JEB_FAMILIES = [
  'framework',
  'communicationLog',
  'eventSummary',
  'messaging',
  'telephony',
  'routingManagement',
  'supervision',
  'managerAssistant',
  'contactList',
] as const;

/** What the event pipe's messages carry about legs and calls. */
const CALL_DATA_FILTERS = {
  request_jeb_leg_data: 'anonymous;state;deviceId',
  request_jeb_call_data: 'callData.callUUID;callData.state;requestId;callData.initialCalled;cause;removedParticipantId',
};

const WAIT_FOR_FACADE = 200;

/** The one object that holds the whole middleware. Managers reach each other, and the host reaches them, through its slots. */
export class CQOR extends CEventDispatcher<typeof EVENTS> {
  readonly applicationType: string;
  readonly UnitTest: boolean;
  infraLibForUniTest: CCoreLibrary | undefined;
  readonly modulesPath = MODULES_PATH;
  logger: CCoreLibrary['logger'] | undefined;
  debug: CCoreLibrary['debug'] | undefined;
  server: CCoreLibrary['server'] | undefined;
  messages: CCoreLibrary['messages'] | undefined;
  enableLibLogging: CCoreLibrary['enableLibLogging'] | undefined;
  restoreFromCache: CCoreLibrary['restoreFromCache'] | undefined;

  connectManager!: CQORConnectMgr;
  participantManager!: CParticipantManager;
  systemManager!: CSystemManager;
  directorySearchManager!: CDirectorySearchManager | MockManager;
  communicationManager!: CCommunicationManager | MockManager;
  messagingManager!: CMessagingManager | MockManager;
  routingManager!: CRoutingManager | MockManager;
  meetingManager!: CMeetingManager | MockManager;
  historyManager!: CHistoryManager | MockManager;
  sharingManager!: CSharingManager | MockManager;
  nativeInterface!: CNativeInterface | MockManager;
  localSipManager!: CLocalSipManager | MockManager;
  presentationManager!: CPresentationManager | MockManager;
  supervisionManager!: CSupervisionManager | MockManager;
  managerAssistantManager!: CManagerAssistantManager | MockManager;
  contactListManager!: CContactListManager | MockManager;
  huntingGroupManager!: CHuntingGroupManager | MockManager;
  socialNetworksManager!: CSocialNetworksManager | MockManager;
  webRTCManager!: CWebRTCManager | MockManager;
  dicoManager!: CDicoManager | MockManager;
  newsReaderMgr!: CNewsReaderManager | MockManager;
  nativeApp!: MockManager;
  readonly #start: StartParameters;
  #library!: CCoreLibrary;
  #isReady = false;

  constructor(start: StartParameters) {
    super(EVENTS);
    (globalThis as { g_qor?: CQOR }).g_qor = this;
    this.#start = start;
    this.applicationType = start.zukAccess;
    events_config.hide_exceptions = this.traits.hidesSubscriberFailures;
    this.UnitTest = this.traits.unitTest === true;
    this.#createInfrastructureLayer();
  }

  get logCategory(): string {
    return logger.Category.init;
  }

  /** What this front end is like. */
  get traits(): FrontEnd {
    return frontEnd(this.applicationType);
  }

  /** Starts the assembly and returns before it is done: "onQOR_MiddlewareReady" tells when it is. */
  @operation()
  init(): void {
    if (!this.#isReady) {
      // The library's web services may come later. Without a library there is nothing to wait for.
      if (this.#library) setTimeout(() => this.init(), WAIT_FOR_FACADE);
      return;
    }
    if (this.systemManager) {
      logger.info(this.logCategory, 'init has been called more than one time!!!');
      return;
    }
    this.#createCommonManagers();
    this.#createSpecificsManagers();
    this.#library.server.setCallDataFilters(CALL_DATA_FILTERS);
  }

  #createInfrastructureLayer(): void {
    const { zukAccess: uiType, mode, localStorageType, cache, unitTest } = this.#start;
    const parameters: LibraryParameters = {
      ajaxUrl: getParam('ajaxLoggerUrl'),
      logger: getParam('logger'),
      uiType,
      mode,
      localStorageType,
      cache,
    };
    try {
      const library = new CCoreLibrary(parameters);
      this.#library = library;
      const complete = () => {
        library.init(undefined, getParam('purgeStorage'), this.#start.keepAliveQad);
        this.#isReady = true;
      };
      const { lateFacade } = this.traits;
      if (lateFacade === 'always' || (lateFacade === 'unitTest' && unitTest)) {
        // These front ends expect the web services a little later: whoever has built the root goes on first.
        queueMicrotask(guard(this, 'createInfrastructureLayer', complete));
        if (this.UnitTest || lateFacade === 'unitTest') this.infraLibForUniTest = library;
      } else complete();
      this.logger = library.logger;
      this.debug = library.debug;
      this.server = library.server;
      this.messages = library.messages;
      this.enableLibLogging = library.enableLibLogging.bind(library);
      this.restoreFromCache = library.restoreFromCache.bind(library);
    } catch (error) {
      const text = ` !!! Catch Error QOR::createInfrastructureLayer : ${messageOf(error)}`;
      console.log(text);
      log('debug', text);
    }
  }

  #createCommonManagers(): void {
    try {
      this.connectManager = new CQORConnectMgr(this, this.#library);
      this.participantManager = new CParticipantManager(this, this.#library);
      this.systemManager = new CSystemManager(this, this.#library);
    } catch (error) {
      log('debug', ` !!! Catch Error QOR::createCommonManagers : ${messageOf(error)}`);
    }
  }

  #createSpecificsManagers(): void {
    const { managersToStart } = this.#start;
    try {
      if (!this.traits.completeStartList) managersToStart.push(...USUAL_MANAGERS);
      const found = this.getModulesPath(managersToStart).map((path, index) => {
        const name = managersToStart[index] as string;
        if (path === undefined) throw new Error(`${name} has no unit on this front end`);
        return UNITS[name];
      });
      // As a loader would deliver them: once `init` has returned.
      queueMicrotask(() => this.createAndInitAllManagers(managersToStart, found));
    } catch (error) {
      log('debug', ` !!! Catch Error QOR::createSpecificsManagers : ${messageOf(error)}`);
    }
  }

  /** The units' paths, one for each name. */
  getModulesPath(names: readonly string[]): (string | undefined)[] {
    const { units } = this.traits;
    if (units) return names.map((name) => (this.modulesPath[units] as Record<string, string>)[name]);
    for (const _ of names)
      log('debug', `getModulesPath() : No path found for applicationType = ${this.applicationType}`);
    return [];
  }

  /** Builds the named managers, fills the empty slots with mocks, initialises all and says that the middleware is ready. */
  createAndInitAllManagers(names: readonly string[], units: readonly (Unit | undefined)[]): void {
    const slots = this as unknown as Record<string, { init(): void } | undefined>;
    try {
      names.forEach((name, index) => {
        if (!isStartable(name)) {
          log('warn', `Impossible to found a module to instanciate with the following managerName : ${name}`);
          return;
        }
        if (!(index in units)) throw new Error(`There is no unit for ${name}`);
        const Manager = units[index];
        if (!Manager) return;
        const { alias } = MANAGERS[name];
        const manager = new Manager(this, this.#library, this.#start);
        Object.assign(this, { [name]: manager }, alias && { [alias]: manager });
      });
      for (const slot of ASSEMBLY_ORDER) {
        if (slots[slot] || !isStartable(slot)) continue;
        const mock = MockManagers.createEmptyMock(slot, this);
        installMock(this, slot, mock);
        const { alias } = MANAGERS[slot];
        if (alias) slots[alias] = mock;
      }
      for (const slot of ['systemManager', 'connectManager', 'participantManager'] as const) {
        if (slots[slot]) slots[slot].init();
        else log('debug', `No instance of Manager ${slot} available`);
      }
      for (const name of names) {
        if ((ASSEMBLY_ORDER as readonly string[]).includes(name)) continue;
        log('warn', `Impossible to found a module to init with the following managerName : ${name}`);
      }
      for (const slot of ASSEMBLY_ORDER) slots[slot]?.init();
      this.subscribeToJebEvents();
      this.printMiddlewareInformation();
      this.dispatch('onQOR_MiddlewareReady', []);
    } catch (error) {
      log('warn', `Exception thrown ! ${messageOf(error)}`);
    }
  }

  /** Lets the pushed events of every family through. */
  subscribeToJebEvents(): void {
    for (const family of JEB_FAMILIES) this.#library.jebEvents.subscribeToEvents(family);
  }

  printMiddlewareInformation(): void {
    const { banner } = this.traits;
    const rule = '='.repeat(51);
    const lines = [
      rule,
      '=========== Middleware has been started ===========',
      rule,
      'Following Common modules have been loaded :',
      'connectManager, messagingManager, participantManager, communicationManager',
      'directorySearch, routingManager, meetingManager, historyManager, systemMgr',
      '='.repeat(50),
      ...(banner ? [`Specific modules for ${this.applicationType} have been loaded :`, banner] : []),
      rule,
    ];
    for (const line of lines) log('debug', ` \t${line}`);
  }

  /** Gives the host the library, or a part of it by name. */
  getProtectedObject(name: string): unknown {
    logger.warn(logger.Category.serverInterface, `Warning: Accessing protected object ${name}`);
    if (name === 'core') return this.#library;
    return Object.hasOwn(this.#library, name) ? this.#library[name as keyof CCoreLibrary] : undefined;
  }

  /** A manager; undefined when it hasn't been started, or when the server doesn't serve it. */
  startedManager<S extends ManagerSlot>(slot: S): Exclude<CQOR[S], MockManager> | undefined {
    const restriction = this.systemManager.interfaceServicesRestrictions[MANAGERS[slot].readiness];
    if (!restriction?.accessibleInterface) return undefined;
    // The managers are too many for the compiler to compare the slot's type with itself.
    const manager: unknown = this[slot];
    return manager as Exclude<CQOR[S], MockManager>;
  }

  /** Whether this application places and takes calls through a SIP stack of its own. */
  isApplicationWithStackSip(): boolean {
    switch (this.traits.sipStack) {
      case 'always':
        return true;
      case 'withDevice':
        return !!this.startedManager('localSipManager')?.localDeviceNumber;
      case 'byDevice':
        return this.#usesSoftphone();
      default:
        return false;
    }
  }

  #usesSoftphone(): boolean {
    const { localParticipant } = this.participantManager;
    if (!localParticipant.isPyxUser()) return true;
    if (pyxSoftphone(localParticipant)) return true;
    const routing = this.startedManager('routingManager');
    return routing?.getPersonalComputerMode() === 'NOMADIC_SIP' && routing.isComputerRoutingModeSelected();
  }

  /** The favourite that a web-service user stands for: by user id, else by mail address, else by phone number. */
  getContactFromZukUser(user: {
    userId?: string;
    mails?: string[] | null;
    phoneNumbers?: string[] | null;
  }): object | null {
    const { userId, mails, phoneNumbers } = user;
    const addresses = (mails ?? []).map((mail) => mail.toLowerCase());
    const identifiers = [...(userId ? [userId] : []), ...addresses, ...(phoneNumbers ?? [])];
    for (const identifier of identifiers) {
      const favourite = this.participantManager.getFavourite(identifier);
      if (favourite) return favourite;
    }
    return null;
  }
}

function isStartable(name: string): name is ManagerSlot {
  return Object.hasOwn(MANAGERS, name) && !(COMMON_SLOTS as readonly string[]).includes(name);
}

function log(level: 'debug' | 'warn', text: string): void {
  logger[level](logger.Category.init, text);
}
