/*
 * Follows the meeting manager and the presentation manager on behalf of the communications.
 * `start` subscribes to their events and passes them to private handlers.
 * `updateAndStorePresentationInfo` puts the state of a presentation on the context of its
 * conversation, where a later one replaces the one before.
 */
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { PresentationInfo } from '../standIns';
import type { CCommunicationManager } from '.';

/** Presentations and meetings, as far as they are a matter of their communications. */
export class Presentations extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { root } = manager;
    // Of the meeting's states only `expired` matters here, and only if the event names a call.
    manager.hear(root.startedManager('meetingManager'), 'onMeetingMgr_meetingStatusChanged', ({ state, callId }) => {
      if (state === 'expired' && callId) this.#expire(callId);
    });
    const presentations = root.startedManager('presentationManager');
    manager.hear(presentations, 'onPresentationMgr_presentationStarted', (info) => this.#begin(info));
    manager.hear(presentations, 'onPresentationMgr_presentationStopped', (callId) => this.#end(callId));
    manager.hear(presentations, 'onPresentationMgr_onPageChanged', (info) => this.#turn(info));
  }

  /** Keeps what a presentation shows, for the user when he comes back into the messages. */
  @operation('jsonPresentationStarted')
  updateAndStorePresentationInfo(jsonPresentationStarted: PresentationInfo): void {
    // A presentation whose call has no context is passed over without a log entry. Otherwise the
    // context holds the given object itself, so later changes to it show there, too.
    const context = this.manager.getConversationContext(jsonPresentationStarted.callId);
    if (!context) return;
    const text = 'CommunicationManager::updateAndStorePresentationInfo : Store what is the state of the presentation';
    logger.info(this.logCategory, text);
    context.presentationInfo = jsonPresentationStarted;
  }

  #expire(_callId: string): void {}

  #begin(_info: PresentationInfo): void {}

  #end(_callId: string): void {}

  #turn(_info: PresentationInfo): void {}
}
