import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { runningOperation } from '../../infrastructure/runningOperations';
import { maskData } from '../../infrastructure/secrets';
import { randomIntFromInterval } from '../../infrastructure/utils';
import type { Disconnect } from '../connectionEvents';
import type { ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import { SharingLegs } from './legs';
import { SharingQueries } from './queries';
import { SharingRequests } from './requests';
import type { CSharingSession } from './session';

interface SessionEvent {
  callId: string;
  sessionId: string;
}

const EVENTS = {
  onSharingMgr_viewerLegClosed: event<[SessionEvent]>(),
  /** Somebody shares an application. What it is may be told a little later, with the same event. */
  onSharingMgr_viewerSessionAvailable: event<[SessionEvent & { applicationName?: string; owner?: ParticipantJson }]>(),
  onSharingMgr_viewerLegOpened: event<[SessionEvent & { mediaUrl: string }]>(),
  /** It has ended, or has as many viewers as it takes. */
  onSharingMgr_sessionClosed: event<[SessionEvent & { cause?: 'MAX_VIEWER_REACHED' }]>(),
  onSharingMgr_sessionOpened: event<[SessionEvent & { mediaUrl: string }]>(),
  onSharingMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

/** How the log begins to tell of a call. What other managers ask is told by their question's name. */
const CALLS: Readonly<Record<string, string>> = {
  openSession: 'CSharingManager_API::openSession() ',
  publish: 'CSharingManager_API::publish() : ',
  startViewing: 'CSharingManager_API::startViewing() : ',
  isThereAPublishingIntoThisCommunication:
    'CSharingManager::isThereAPublishingIntoThisCommunication() is called for callId= : ',
};

const parts = (manager: CSharingManager) =>
  [new SharingLegs(manager), new SharingRequests(manager), new SharingQueries(manager)] as const;

/**
 * Applications, or whole desktops, that members of a communication show to the others. The host's native part takes and
 * shows the pictures. A device shares one thing at a time, and where something is shared no document is presented.
 */
export class CSharingManager extends withParts(CManager<typeof EVENTS>, parts) {
  /** All that is shared in the user's communications, in the order in which it was told. */
  readonly sessionsMap = new Map<string, CSharingSession>();
  /** What this device shares, and what it has asked to share. */
  currentPublishingSessionId: string | undefined;
  pendingSession: CSharingSession | undefined;
  /** Since the last break somebody's sharing has been told: the session server is there, whatever else is said of it. */
  appshareEventJustReceive = false;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'sharingManager', EVENTS);
  }

  protected start(): void {
    const { systemManager } = this.root;
    const connected = () => {
      systemManager.areMandatoriesManagersCreated('sharingManager', ['communicationManager', 'nativeInterface']);
      this.reportReady(true);
    };
    const disconnected = (event: Disconnect) => {
      logger.debug(this.logCategory, JSON.stringify(event));
      this.appshareEventJustReceive = false;
      this.reportReady(false);
    };
    this.followConnection(connected, disconnected, { report: 'event' });
  }

  protected override forgetUser(): void {
    this.sessionsMap.clear();
    this.currentPublishingSessionId = undefined;
    this.pendingSession = undefined;
    this.appshareEventJustReceive = false;
  }

  override logCall(): void {
    const { name = '', names = [], args = [] } = runningOperation() ?? {};
    const [asked, requestId] = Array.from(args);
    logger.info(this.logCategory, () => {
      const intro = CALLS[name] ?? `CSharingManager::${name}() is called with parameters : `;
      const what = typeof asked === 'string' ? asked : JSON.stringify(maskData(asked, true));
      return intro + what + (names.includes('requestId') ? ` - requestId=${requestId}` : '');
    });
  }

  /** What this device shares, once the server has confirmed it. */
  get published(): CSharingSession | undefined {
    return this.sessionsMap.get(this.currentPublishingSessionId ?? '');
  }

  /** What the user shares, on whatever device, or what the others share. */
  sessionsOf(whose: 'own' | 'others'): CSharingSession[] {
    return [...this.sessionsMap.values()].filter((session) => this.isOwn(session) === (whose === 'own'));
  }

  isOwn({ publisher }: CSharingSession): boolean {
    return this.library.server.settings.isOwnUser(publisher);
  }

  /** Tells the host of something that it can show. */
  offer(callId: string, { sharingSessionId: sessionId, applicationName, publisher }: CSharingSession): void {
    const { participantManager } = this.root;
    const owner = participantManager.serializeParticipant(participantManager.party(publisher));
    this.announce('onSharingMgr_viewerSessionAvailable', [{ callId, sessionId, applicationName, owner }]);
  }

  /** Lets the host's native part end what it shares. The server then tells of the end. */
  stopSharing(callId: string, sessionId: string): void {
    this.root.startedManager('nativeInterface')?.stopSharing({ callId, sessionId });
  }

  isPresentationOn(callId: string): boolean {
    return !!this.wanted('communicationManager')?.getConversationContext(callId)?.mediasStatus.presentation;
  }

  isLeader(callId: string): boolean {
    return !!this.root.startedManager('communicationManager')?.amIaLeader(callId);
  }

  stopPresentation(callId: string): void {
    const requestId = `sharing_${randomIntFromInterval(1, 1_000_000_000)}`;
    this.root.startedManager('presentationManager')?.stopPresentation({ callId }, requestId);
  }

  /** The line says what has brought the event: something that was heard, or an operation. */
  protected override describeEvent(event: string, [info]: readonly unknown[]): string {
    const name = runningOperation()?.name ?? '';
    const origin = name in this ? name : `Subscribe of ${name}`;
    return `SharingMgr_EVENT::(${origin}) : ${event} : ${JSON.stringify(info)}`;
  }
}
