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
  /** This device views the sharing no longer. */
  onSharingMgr_viewerLegClosed: event<[SessionEvent]>(),
  /** Somebody shares an application, which the host can offer to show. The event comes again when its name is told later. */
  onSharingMgr_viewerSessionAvailable: event<[SessionEvent & { applicationName?: string; owner?: ParticipantJson }]>(),
  /** Answers `startViewing`: the address from which the host gets the pictures. */
  onSharingMgr_viewerLegOpened: event<[SessionEvent & { mediaUrl: string }]>(),
  /** The sharing has ended, or it can't take this user as a further viewer. */
  onSharingMgr_sessionClosed: event<[SessionEvent & { cause?: 'MAX_VIEWER_REACHED' }]>(),
  /** Answers `openSession`: the address to which the host sends the pictures. */
  onSharingMgr_sessionOpened: event<[SessionEvent & { mediaUrl: string }]>(),
  onSharingMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

/** How the log line of a call begins. Operations that aren't named here are told by their own name. */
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
  /** The id of what this device shares. What it has only asked to share is `pendingSession`. */
  currentPublishingSessionId: string | undefined;
  pendingSession: CSharingSession | undefined;
  /** The session server has told of a sharing since the last break: it can be reached, whatever the connection's state says. */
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

  /** What the user shares on any of his devices, or what the others share. */
  sessionsOf(whose: 'own' | 'others'): CSharingSession[] {
    return [...this.sessionsMap.values()].filter((session) => this.isOwn(session) === (whose === 'own'));
  }

  isOwn({ publisher }: CSharingSession): boolean {
    return this.library.server.settings.isOwnUser(publisher);
  }

  /** Tells the host that somebody shares something, which it can show. */
  offer(callId: string, { sharingSessionId: sessionId, applicationName, publisher }: CSharingSession): void {
    const { participantManager } = this.root;
    const owner = participantManager.serializeParticipant(participantManager.party(publisher));
    this.announce('onSharingMgr_viewerSessionAvailable', [{ callId, sessionId, applicationName, owner }]);
  }

  /** Asks the host's native part to end its sharing. The server then tells that the session has ended. */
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

  /** The log line of an event names what has caused it: one of this manager's operations, or an event that it has heard. */
  protected override describeEvent(event: string, [info]: readonly unknown[]): string {
    const name = runningOperation()?.name ?? '';
    const origin = name in this ? name : `Subscribe of ${name}`;
    return `SharingMgr_EVENT::(${origin}) : ${event} : ${JSON.stringify(info)}`;
  }
}
