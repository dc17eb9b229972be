/*
 * Turns the legs of each conversation's call into sharing sessions and tells the host of them. An
 * update passes leg by leg through `#take`, which picks a handler by the leg's type, code and
 * owner. The handlers share `sessionsMap`, keyed by the id that a leg carries in `fmtp`, besides
 * `pendingSession` and `currentPublishingSessionId`. A viewer's leg begins a viewing only after
 * the publisher's leg has put its session into the map. The application's name comes by a server
 * event of its own and completes the session later.
 */
import { logger } from '../../infrastructure/logging';
import {
  type CCall,
  type CCallLeg,
  type CConversation,
  codeOf,
  LegCode,
} from '../../infrastructure/model/conversation';
import { hear } from '../../infrastructure/server';
import { ManagerPart } from '../managerParts';
import type { CSharingManager } from '.';
import { CSharingSession } from './session';

/** The second code, beside `LegCode.gone`, by which a leg for sharing tells that it has ended. */
const ENDED = 11;

const VIEWS_AND_PUBLISHES =
  "CSharingManager(Subscribe onCallUpdate) : I receive a leg for beeing a Viewer. But into the SAME communcation, I'm still a Publisher. So (UNICITY MGR) I must stop My Publishing";
const VIEWS_AND_PRESENTS =
  'CSharingManager::(Subscribe onCallUpdate) : I receive a leg for beeing a Viewer. But into the SAME communication, there is a Presentation. So (UNICITY MGR) ; Presentatino must be stopped';
const ANOTHER_PUBLISHES =
  'CSharingManager::(Subscribe onCallUpdate) : Sharing Leg of another Publisher is READY and LocalUser is still publishing into this communication! So (UNICITY MGR) ; localUser must stop its own Publishing';
const NOT_INSIDE =
  "SharingMgr::(Subscribe of onCallUpdate) : don't send info about sharing available as LocalUser is not inside the Communication in fact ! ";

/** Following who shares and who views: each has a leg of his own for it. */
export class SharingLegs extends ManagerPart<CSharingManager> {
  override start(): void {
    const { manager } = this;
    const { conversations, server } = manager.library;
    // A leg that can't be read throws, and the update's further legs aren't read.
    const take = (call: CCall, legs: readonly CCallLeg[]) => {
      for (const leg of legs) this.#take(call, leg);
    };
    const follow = (conversation: CConversation) =>
      manager.hear(conversation.call, 'onCallUpdate', take, { report: 'record', subscriber: conversation });
    manager.hear(conversations, 'onNewConversation', follow, { report: 'record' });
    hear(manager, server, {
      AddIMAppSharing: (callId, _type, _userid, _displayname, _myUserId, _server, sessionId, applicationName) =>
        this.#name(callId, sessionId, applicationName),
    });
    // A presentation that starts in a communication takes the place of what the user shares there.
    const presentations = manager.root.startedManager('presentationManager');
    manager.hear(presentations, 'onPresentationMgr_presentationStarted', ({ callId }) =>
      manager.stopSharingIfIAmIAPublisherInThisCommunication({ callId }),
    );
  }

  #take(call: CCall, leg: CCallLeg): void {
    const isOwn = this.manager.library.server.settings.isOwnUser(leg.userid);
    const code = codeOf(leg);
    const hasEnded = code === LegCode.gone || code === ENDED;
    // Viewers' legs matter only for the user himself, while a publisher's leg matters whoever owns
    // it.
    if (leg.type === 'appshare_viewer' && isOwn) {
      if (hasEnded) this.#endViewing(call, leg);
      else if (code === LegCode.alerting) this.#beginViewing(call, leg);
    } else if (leg.type === 'appshare') {
      if (hasEnded) this.#end(call, leg);
      else if (code === LegCode.connected) this.#offer(call, leg);
      else if (code === LegCode.alerting && isOwn) this.#publish(call, leg);
    }
  }

  /** The user begins to view a sharing. Only the device that has asked for the leg, by its request id, follows it. */
  #beginViewing({ id: callId }: CCall, { id, fmtp = '', requestid, collab_ip_address }: CCallLeg): void {
    const { manager } = this;
    const session = manager.sessionsMap.get(fmtp);
    // `startViewing` puts a fresh request id on the session, and the leg brings it back. A leg
    // that another device of the user has asked for carries another id and stops here.
    if (!session || !requestid || session.legRequestId !== requestid) return;
    // Leg id and address must be set before `getMediaUrl` reads them below. Until now `legId` is
    // empty or still the publisher's.
    session.legId = id;
    session.collab_ip_address = collab_ip_address || session.collab_ip_address;
    const hasShared = this.#stopOther(callId, session, VIEWS_AND_PUBLISHES);
    if (!hasShared && manager.isPresentationOn(callId) && manager.isLeader(callId)) {
      logger.info(this.logCategory, VIEWS_AND_PRESENTS);
      manager.stopPresentation(callId);
    }
    const mediaUrl = session.getMediaUrl();
    manager.announce('onSharingMgr_viewerLegOpened', [{ callId, mediaUrl, sessionId: fmtp }]);
  }

  #endViewing({ id: callId }: CCall, { id, fmtp: sessionId = '', statustext }: CCallLeg): void {
    const { manager } = this;
    const session = manager.sessionsMap.get(sessionId);
    // A leg of another device has another id. Clearing `legId` also keeps a repeated update of the
    // same gone leg from announcing the end twice.
    if (session?.legId === id) {
      session.legId = undefined;
      manager.announce('onSharingMgr_viewerLegClosed', [{ callId, sessionId }]);
    } else if (statustext === 'call_max') {
      // The session stays in the map, since only this viewer was turned away and the sharing
      // itself goes on.
      manager.announce('onSharingMgr_sessionClosed', [{ callId, sessionId, cause: 'MAX_VIEWER_REACHED' }]);
    }
  }

  /** The user shares something. The host hears of it only if this device has asked for it. */
  #publish({ id: callId }: CCall, leg: CCallLeg): void {
    const { manager } = this;
    // Throws when the leg names no session, so nothing is stored under an empty id.
    const session = CSharingSession.ofLeg(callId, leg);
    const { sharingSessionId: sessionId, legRequestId } = session;
    manager.sessionsMap.set(sessionId, session);
    // The leg answers `openSession` when it brings back the pending request id. The session made
    // from the leg then replaces the pending one, which knows neither call, host nor publisher.
    if (manager.pendingSession && manager.pendingSession.legRequestId === legRequestId) {
      manager.pendingSession = undefined;
      manager.currentPublishingSessionId = sessionId;
    }
    if (manager.currentPublishingSessionId !== sessionId) return;
    manager.announce('onSharingMgr_sessionOpened', [{ callId, mediaUrl: session.getMediaUrl(), sessionId }]);
  }

  /** Somebody's sharing is ready: it can be viewed. */
  #offer(call: CCall, leg: CCallLeg): void {
    const { manager } = this;
    // A known session is kept, not rebuilt, so that a further update of the leg doesn't lose the
    // application's name or the viewer's leg.
    const session = manager.sessionsMap.get(leg.fmtp ?? '') ?? CSharingSession.ofLeg(call.id, leg);
    manager.sessionsMap.set(session.sharingSessionId, session);
    if (!session.applicationName) session.waitAppName = true;
    this.#stopOther(call.id, session, ANOTHER_PUBLISHES);
    // Lets `startViewing` skip its check of the session server.
    manager.appshareEventJustReceive = true;
    if (manager.isOwn(session)) return;
    // The session is in the map already, so it can still be offered when the user comes back.
    if (call.hasOwnerLeft()) logger.info(this.logCategory, NOT_INSIDE);
    else manager.offer(call.id, session);
  }

  #end({ id: callId }: CCall, { fmtp: sessionId = '' }: CCallLeg): void {
    const { manager } = this;
    // A session that has been removed already, or was not known, ends without a word to the host.
    if (!manager.sessionsMap.delete(sessionId)) return;
    if (manager.currentPublishingSessionId === sessionId) manager.currentPublishingSessionId = undefined;
    manager.announce('onSharingMgr_sessionClosed', [{ callId, sessionId }]);
  }

  /** Ends what this device shares in the communication beside that session. False when it shares nothing there. */
  #stopOther(callId: string, session: CSharingSession, reason: string): boolean {
    const { manager } = this;
    const current = manager.published;
    // Sharing in another communication goes on, and a session doesn't stop itself when its own leg
    // connects.
    if (!current || current === session || current.callId !== callId) return false;
    logger.info(this.logCategory, reason);
    manager.stopSharing(callId, current.sharingSessionId);
    return true;
  }

  /** Names what is shared. The server tells it apart from the leg. */
  #name(callId: string, sessionId: string | undefined, applicationName: string | undefined): void {
    const { manager } = this;
    const session = manager.sessionsMap.get(sessionId ?? '');
    // Also leaves when the session is unknown, as `undefined` differs from the call's id. A name
    // that comes before its leg is therefore dropped.
    if (session?.callId !== callId) return;
    session.applicationName = applicationName;
    // The name must be stored before this second offer. A later change of name is stored without
    // another offer, because `waitAppName` is false by then.
    if (session.waitAppName && !manager.isOwn(session)) manager.offer(callId, session);
    session.waitAppName = false;
  }
}
