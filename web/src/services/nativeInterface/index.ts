import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { HostPipe } from '../../infrastructure/network';
import { messageOf, operation } from '../../infrastructure/operation';
import type { ErrorPayload } from '../errorsHandler';
import { type Numbering, nativeApplication, neededNativeApplication } from '../hostServices';
import type { SipInfos } from '../localSipManager';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { CQOR } from '../qor';
import { NumberConversion } from './numbering';
import { hostServices } from './services';

/** The request for the mini user agent that the event answers; the host may leave it out. */
type MiniUserAgentEvent = [{ requestId?: string }?];

/** The host itself dispatches these events, to tell the middleware what has happened. Only the last one is for the host. */
const EVENTS = {
  /** The tamsa stack tells of its calls, in XML. */
  onNativeInterface_SIPEvent: event<[xml: string]>(),
  /** The tamsa stack tells something that isn't about one of its calls, in XML. */
  onNativeInterface_TamsaInfosEvent: event<[xml: string]>(),
  /** The state of the phone's cellular call has changed. */
  onNativeInterface_GSMEvent: event<[{ state: 'incoming' | 'connected' | 'disconnected'; number: string }]>(),
  /** The host's other SIP stack tells of its calls. */
  onNativeInterface_SIPDoubangoEvent: event<[SipInfos]>(),
  /** The softphone has been registered, or isn't any more. See `setSIPRegistrationStatus` for the two texts. */
  onNativeInterface_SIPRegisterChange: event<[action: string, status: string]>(),
  /** The phone has changed its network: the connection is checked at once. */
  onNativeInterface_networkChange: event(),
  /** A contact of the phone's address book has changed: whoever it belongs to is looked for there again. */
  onNativeInterface_nativeContactChange: event<[{ contactId: string | number }]>(),
  /** The event pipe is being opened. This event and the next two are for front ends whose host opens the pipe itself. */
  onNativeInterface_QadEventPipeOpenInProgress: event(),
  onNativeInterface_QadEventPipeSocketIsBroken: event(),
  /** The event pipe has brought this text. */
  onNativeInterface_QadEventPipeNewEvents: event<[text: string]>(),
  /** The mini user agent has started, stopped or failed. */
  onNativeInterface_miniUA_started: event<MiniUserAgentEvent>(),
  onNativeInterface_miniUA_stopped: event<MiniUserAgentEvent>(),
  onNativeInterface_miniUA_error: event<MiniUserAgentEvent>(),
  onNativeInterface_ErrorOccurred: event<[ErrorPayload]>(),
};

const KEEP_ALIVE_SERVICES = ['doKeepAliveZUK', 'startdoKeepAliveZUKTimer', 'stopdoKeepAliveZUKTimer'] as const;

/** The event pipe on front ends whose host opens it, in place of the page. */
const HOST_PIPE: HostPipe = {
  openEventPipe(signInAddress, pipeAddress) {
    logger.info(logger.Category.nativeInterface, 'request to open NativeEventPipe !');
    neededNativeApplication().openEventPipe(signInAddress, pipeAddress);
  },
  killEventPipe() {
    logger.info(logger.Category.nativeInterface, 'request to kill NativeEventPipe !');
    neededNativeApplication().killEventPipe();
  },
};

const parts = (manager: CNativeInterface) => [hostServices(manager), new NumberConversion(manager)] as const;

/** Where host and middleware meet: the host's events come in here, and requests for its services go out. */
export class CNativeInterface extends withParts(CManager<typeof EVENTS>, parts) {
  /** Converts numbers in place of the server, if a front end sets it. */
  numberingInterface: Numbering | undefined;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'nativeInterface', EVENTS);
    logger.info(this.logCategory, 'Starting of NativeInterface ..');
    if (root.traits.hostPipe) library.server.setExternalEventPipe(HOST_PIPE);
    this.#handOverKeepAlive();
  }

  /** Leaves the keep-alive to the host if it has a timer for it, which also runs while the page sleeps. */
  #handOverKeepAlive(): void {
    try {
      const application = nativeApplication();
      const isHosts = !!application && KEEP_ALIVE_SERVICES.every((name) => application[name]);
      if (isHosts) this.library.zukProtocol.setNativeInterface(this);
      logger.info(this.logCategory, `The keep-alive is done by the ${isHosts ? 'native part' : 'middleware'}`);
    } catch (error) {
      logger.error(this.logCategory, `The host can't be asked for its keep-alive timer : ${messageOf(error)}`);
    }
  }

  protected start(): void {
    this.followConnection(() => this.reportReady(true), undefined, { report: 'event' });
    const { connectManager, localSipManager } = this.root;
    const { server, sipXabParser } = this.library;
    const hear = <K extends keyof typeof EVENTS>(name: K, step: (...args: (typeof EVENTS)[K]) => void) =>
      this.hear(this, name, step, { report: 'record' });
    const softphone = () => this.root.startedManager('localSipManager');
    /** The latest event tells which of the host's two SIP stacks is in use. */
    const setStack = (isTamsaUsed: boolean) => {
      const manager = softphone();
      if (manager) manager.isTamsaUsed = isTamsaUsed;
    };
    hear('onNativeInterface_SIPEvent', (xml) => {
      setStack(true);
      sipXabParser.parseXMLHandle(xml);
    });
    hear('onNativeInterface_TamsaInfosEvent', (xml) => {
      setStack(true);
      sipXabParser.parseXMLInfosService(xml);
    });
    hear('onNativeInterface_SIPDoubangoEvent', (sipInfos) => {
      setStack(false);
      localSipManager.dispatch('onLocalSipMgr_SIPAudioVideo', [sipInfos]);
    });
    hear('onNativeInterface_networkChange', () => connectManager.checkNetworkConnection());
    hear('onNativeInterface_nativeContactChange', (contact) => logger.debug(this.logCategory, JSON.stringify(contact)));
    hear('onNativeInterface_QadEventPipeOpenInProgress', () => server.nativeEventPipeIsOpening());
    hear('onNativeInterface_QadEventPipeSocketIsBroken', () => server.nativeEventPipeIsBroken());
    hear('onNativeInterface_QadEventPipeNewEvents', (text) => {
      for (const line of text.split('\n')) server.HandleEventFromNativeEventPipe(line);
    });
    hear('onNativeInterface_SIPRegisterChange', (action, status) =>
      softphone()?.setSIPRegistrationStatus(action, status),
    );
  }

  /** The host says that the application has gone to the background, or come back. */
  @operation({ names: ['val'], report: 'record', called: true, logged: true })
  setBackgroundMode(val: boolean): void {
    if (val === undefined || val === null) {
      logger.warn(this.logCategory, 'Nothing is said of the background mode');
      return;
    }
    if (val !== false) {
      this.library.server.setBackgroundMode(true);
      return;
    }
    this.library.zukProtocol.doKeepAliveZUK();
    this.library.server.setBackgroundMode(false);
    this.root.connectManager.checkNetworkConnection();
  }

  /** The host's keep-alive timer has run out. */
  @operation({ report: 'record', called: true })
  doKeepAliveZUK(): void {
    this.library.zukProtocol.doKeepAliveZUK();
  }
}
