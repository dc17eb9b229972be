import { CCommunicationsLog } from './communicationsLog';
import { CDebug } from './debug';
import { CJebEventsDispatcher } from './jebEvents';
import { type CQORLogger, type LogOptions, logger } from './logging';
import { CBroadcastList } from './model/broadcast';
import { CClientMessage } from './model/clientMessage';
import { CConferenceList } from './model/conference';
import { CUserList } from './model/contacts';
import { CConversationManager } from './model/conversation';
import { CMessageList } from './model/deferredMessages';
import { CDirectory } from './model/directory';
import { CLocalUser } from './model/localUser';
import { messageOf } from './operation';
import { CLoginManager, CQORServer } from './server';
import { SignedInUser } from './signedInUser';
import { CSipXABParser } from './sipXabParser';
import { type CStorage, getInstance as getStorage, type ObjectCache } from './storage';
import { SOAPProxy } from './ZUK/SOAPProxy';
import { CZUKProtocol } from './ZUKProtocol';

export interface LibraryParameters {
  readonly ajaxUrl: string;
  readonly logger: LogOptions;
  /** The front end's application type. */
  readonly uiType?: string;
  readonly mode?: string;
  /** The kind of persistent store. */
  readonly localStorageType?: string;
  /** What a front end keeps of contacts and conferences for its next start. */
  readonly cache?: ObjectCache;
}

const CONFERENCE_TYPES = ['conference', 'scheduled', 'reservationless', 'adhoc', 'callme'];

const NO_MESSAGE =
  'library::injectEventPipeEvent : can not inject your event. Need to declare your parameter as follow : {e:"",params:[]}.';

/** Where the server object's own log lines go, by `mode`. In any other mode the server object keeps them. */
const LOG_SINKS: Readonly<Record<string, (line: string) => void>> = {
  console: (line) => console.log(line),
  console_warn: (line) => console.warn(line),
  logger: (line) => logger.info(logger.Category.serverInterface, line),
};

/** Holds everything that the managers stand on, built once and kept over logouts and breaks. */
export class CCoreLibrary {
  readonly logger: CQORLogger = logger;
  readonly user = new SignedInUser();
  readonly debug: CDebug;
  readonly server: CQORServer;
  readonly loginManager: CLoginManager;
  readonly jebEvents: CJebEventsDispatcher;
  readonly localUser: CLocalUser;
  /** Reads the events of the softphone's tamsa stack. */
  readonly sipXabParser: CSipXABParser;
  readonly conferences: CConferenceList;
  readonly recordings: CConferenceList;
  readonly broadcast: CBroadcastList;
  /** The messages that have waited for the user while he was away. */
  readonly messages: CMessageList;
  readonly clientMessage: CClientMessage;
  readonly localStorage: CStorage;
  readonly communicationsLog: CCommunicationsLog;
  /** For front ends that search the session server's users themselves: no manager does. */
  readonly CDirectory = CDirectory;
  /** Lets the host try out how the middleware takes a message of the server. */
  readonly mockEventPipeEvent = {
    injectEventPipeEvent: (message?: { readonly e: string; readonly params: unknown[] | string }): void => {
      if (message) this.server.injectEventPipeEvent(message.e, message.params);
      else logger.warn(logger.Category.serverInterface, NO_MESSAGE);
    },
  };
  /** The web services. `init` makes them, before any manager exists. */
  zukProtocol!: CZUKProtocol;
  buddies!: CUserList;
  conversations!: CConversationManager;
  readonly #parameters: LibraryParameters;
  #initialised = false;

  constructor(parameters: LibraryParameters) {
    this.#parameters = parameters;
    const { ajaxUrl, logger: outputs, uiType, mode, cache, localStorageType } = parameters;
    logger.init(ajaxUrl, outputs, uiType, mode);
    this.debug = new CDebug();
    SOAPProxy.m_debug = this.debug;
    this.server = new CQORServer(this.debug, this.user);
    this.loginManager = new CLoginManager(this.server);
    this.jebEvents = new CJebEventsDispatcher(this.server, this);
    this.localUser = new CLocalUser(this.server, this.jebEvents);
    this.sipXabParser = new CSipXABParser();
    this.conferences = new CConferenceList(this.server, CONFERENCE_TYPES, cache);
    this.recordings = new CConferenceList(this.server, ['recording'], cache);
    this.broadcast = new CBroadcastList(this.server);
    this.messages = new CMessageList(this.server);
    this.clientMessage = new CClientMessage(this.server);
    this.localStorage = getStorage(localStorageType);
    this.communicationsLog = new CCommunicationsLog(this);
  }

  /** Makes what the constructor has left out. It runs once, and isn't repeated after a failure. */
  init(zukProtocolOverride?: CZUKProtocol, purgeStorage?: string, keepAliveQad?: number): void {
    if (this.#initialised) {
      console.log('init has been called more than one time!!!');
      return;
    }
    this.#initialised = true;
    const { localStorageType, uiType, cache } = this.#parameters;
    try {
      this.server.setKeepAlive(keepAliveQad);
      this.server.evalAllowed = localStorageType !== 'chromeapp';
      this.zukProtocol = zukProtocolOverride ?? new CZUKProtocol({ ui_type: uiType, user: this.user });
      this.buddies = new CUserList(this.server, { isFromServer: true, cache, store: this.localStorage });
      this.buddies.initLocalStorage(purgeStorage);
      this.conversations = new CConversationManager(this.server, this.buddies, this.zukProtocol);
      this.zukProtocol.createZukCore();
      this.communicationsLog.init();
    } catch (error) {
      console.log(`!!! Catch Error : library::init ${messageOf(error)}`);
    }
  }

  getEvalAllowed(): boolean {
    return this.server.evalAllowed;
  }

  enableLibLogging(mode: string, inclTimestamp = false): void {
    this.server.enableLog = mode !== 'disable';
    if (mode !== 'disable') this.server.changeLogger(LOG_SINKS[mode], inclTimestamp);
  }

  /** Lets each list that keeps a cache fill itself from it. */
  restoreFromCache(): void {
    for (const member of Object.values(this)) member?.restoreFromCache?.(undefined, true);
  }
}
