/*
 * Checks what the host asks for, stops what would collide with it and sends the matching command
 * to the server. Nothing is returned: a random request id is kept on the session, and the leg that
 * brings it back shows that the request was this device's. So `publish` works only once the leg
 * for `openSession` has arrived, and `startViewing` only once the publisher's leg has made the
 * session known. A failed check ends the call through `manager.refuse`, before any command is
 * sent.
 */
import { encodeXml } from '../../infrastructure/formats/xmlWriter';
import { logger } from '../../infrastructure/logging';
import type { CConversation } from '../../infrastructure/model/conversation';
import { operation } from '../../infrastructure/operation';
import { runningOperation } from '../../infrastructure/runningOperations';
import type { CommandArguments } from '../../infrastructure/server';
import { randomIntFromInterval } from '../../infrastructure/utils';
import { ManagerPart } from '../managerParts';
import type { CSharingManager } from '.';
import { CSharingSession } from './session';

/**
 * The application name by which the host says that the whole desktop is shared; `describe` adds a
 * line for it.
 */
const DESKTOP = 'DESKTOP';

/**
 * A string, because it is compared strictly with the request id that the leg brings back.
 */
const legRequestId = () => String(randomIntFromInterval(0, 2_345_983_527));

/** For the host: sharing an application, and viewing another member's. The legs in the call tell what comes of it. */
export class SharingRequests extends ManagerPart<CSharingManager> {
  /** Begins to share something, under the request's id. The media address comes with "onSharingMgr_sessionOpened". */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  openSession({ callId }: { callId: string }, requestId = ''): void {
    const { manager } = this;
    // Read before the presentation is stopped below, since the decision about the messages still
    // needs to know whether there was one.
    const isPresenting = manager.isPresentationOn(callId);
    this.#needSessionServer(callId);
    // An unknown call fails here already, since nobody leads it, and not at `#needConversation`
    // further down.
    if (!manager.isLeader(callId)) {
      const comment = 'CSharingManager::openSession() : Operation allowed only for a leader !';
      manager.refuse('OPEN_SHARING_SESSION_NOT_ALLOWED', comment);
    }
    if (isPresenting) {
      logger.info(
        this.logCategory,
        'CSharingManager::openSession() There is an active web presentation active in this communication, we must stop this presentation before starting to share an application !',
      );
      manager.stopPresentation(callId);
    }
    for (const { sharingSessionId } of manager.sessionsOf('own')) {
      logger.info(
        this.logCategory,
        'CSharingManager::openSession() Local User is already publishing something ; previous publishing must be stopped before opening a new pusblish !',
      );
      manager.stopSharing(callId, sharingSessionId);
    }
    const conversation = this.#needConversation(callId);
    const { sharesInMessages } = manager.root.traits;
    // The messages are left as they are only if a presentation was on and the user is in them.
    // Without a presentation they are opened even if he is.
    if (sharesInMessages && !(isPresenting && hasMessages(conversation))) this.#openMessages(conversation);
    // The host's request id becomes the session's id. An empty one throws here, before anything is
    // pending or sent.
    const session = new CSharingSession(requestId, legRequestId());
    // Must be set before the command goes out, as the leg is matched against it. A second request
    // made before the leg arrives replaces the first.
    manager.pendingSession = session;
    const { sharingSessionId: appSessionID, legRequestId: requestLegID } = session;
    logger.info(
      this.logCategory,
      `CSharingManager::openSession() Ask to Korvane to start publisher sharing session with sessionId=${appSessionID} and requestLegID=${requestLegID}`,
    );
    this.#send('start_app_sharing_session', { callID: callId, appSessionID, requestLegID });
  }

  /** Says what this device shares: an application, or "DESKTOP". */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  publish({ callId, appName }: { callId: string; appName: string }, _requestId?: string): void {
    const { manager } = this;
    this.#needSessionServer(callId);
    this.#needConversation(callId);
    const comment = `publish() called with callId:${callId}but there is no current sharingSession`;
    // Still undefined right after `openSession`: the session counts as published once its leg has
    // come.
    const session = manager.published ?? manager.refuse('NO_SHARING_SESSION_INITIATED', comment, { callId });
    // `describe` reads the name from the session, so it is set before the message is built.
    session.applicationName = appName;
    this.#send('send_app_sharing_info', { callID: callId, message: describe(session), alias: session.alias });
  }

  /** Shows what somebody else shares. The media address comes with "onSharingMgr_viewerLegOpened". */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  startViewing({ callId, sessionId }: { callId: string; sessionId: string }, _requestId?: string): void {
    const { manager } = this;
    // A sharing event that has just come in shows that the session server is there, so the check
    // is left out.
    if (!manager.appshareEventJustReceive) this.#needSessionServer(callId);
    const conversation = this.#needConversation(callId);
    const comment = `startViewing() called with bad SharingSession Identifier! callId:${callId} sharingSessionId:${sessionId}`;
    const session =
      manager.sessionsMap.get(sessionId) ?? manager.refuse('BAD_SESSION_SHARING_IDENTIFIER', comment, { callId });
    if (!hasMessages(conversation)) manager.wanted('communicationManager')?.joinIMSession(callId);
    // Replaces the request id taken from the publisher's leg, so that `#beginViewing` can
    // recognise the leg that answers this request.
    session.legRequestId = legRequestId();
    // Forgets an earlier leg, so that its late end isn't announced as the end of the new viewing.
    session.legId = undefined;
    const fields = {
      display: 'minimal',
      x: '0',
      callID: callId,
      requestLegID: session.legRequestId,
      appSessionID: sessionId,
      appHostID: session.host,
      appSessionOwnerID: session.publisher,
    };
    logger.info(
      this.logCategory,
      `CSharingManager::startViewing() :: join_app_sharing_session is now request with params = ${JSON.stringify(fields)}`,
    );
    this.#send('join_app_sharing_session', fields);
  }

  #needSessionServer(callId: string): void {
    // The text names the operation now running, so the same helper serves all three requests.
    const comment = `${runningOperation()?.name}() called. But impossible to continue, you are not connected to QAD.`;
    this.manager.needSessionServer({ comment, callId });
  }

  #needConversation(callId: string): CConversation {
    const { manager } = this;
    const comment = `${runningOperation()?.name}() called with bad callId:${callId}`;
    return (
      manager.library.conversations.getConversation(callId) ??
      manager.refuse('WRONG_CALLID_PARAMETER', comment, { callId })
    );
  }

  /** Opens the conversation's messages with everybody who is online. */
  #openMessages({ id, members }: CConversation): void {
    const communications = this.manager.wanted('communicationManager');
    // Members without a user id are dropped, as an empty list adds nothing in `flatMap`.
    const userIds = Object.values(members.users).flatMap(({ userid }) => userid ?? []);
    communications?.openIMSessionMultipleUsers(userIds, id, '');
    communications?.sendIM({ sessionId: id, message: '', onlyOnline: true });
  }

  #send(action: string, fields: CommandArguments): void {
    this.manager.library.server.send(undefined, undefined, action, fields);
  }
}

function hasMessages({ call }: CConversation): boolean {
  // Without a leg for messages the comparison is with `undefined` and gives false, just as for a
  // disconnected leg.
  return call.getMyLeg('im')?.isDisconnected() === false;
}

/** The text that tells the other members what is shared. */
function describe({ host, publisher, alias, sharingSessionId, applicationName }: CSharingSession): string {
  // "DESKTOP" gives six lines, the last being `<appIsDesktop>true</appIsDesktop>`; another name
  // gives five.
  const lines = [
    ['appHost', host],
    ['appOwnerUsername', publisher],
    ['appOwnerAlias', alias],
    ['sessionID', sharingSessionId],
    ['appName', applicationName],
    ...(applicationName === DESKTOP ? [['appIsDesktop', 'true']] : []),
  ];
  return lines.map(([name, text]) => `<${name}>${characterData(text)}</${name}>`).join('\n');
}

/** Escapes a text, but not its quotes, which need it only in attributes. */
function characterData(text: string | undefined): string {
  // `Bo's "<Plan>"` becomes `Bo's "&lt;Plan&gt;"`: the angle brackets stay escaped and the quotes
  // come back.
  return encodeXml(text).replaceAll('&quot;', '"').replaceAll('&#039;', "'");
}
