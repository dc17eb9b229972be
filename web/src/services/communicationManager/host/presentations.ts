import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { CBADParameterError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import type { PresentationInfo } from '../../presentationManager';
import type { CCommunicationManager } from '..';
import { replaceHiddenLeg } from '../audio/hiddenLeg';
import type { CConversationContext } from '../context';

/** Tells the host what is being presented and shared, since the user has come back. */
export function showRunning(context: CConversationContext): void {
  const { id, manager } = context;
  showPresentation(context);
  manager.root.startedManager('sharingManager')?.isThereAPublishingIntoThisCommunication(id);
}

/** Tells the host of the running presentation, unless it has heard of one since the user has come. */
export function showPresentation({ manager, presentationInfo, isPresentationShown }: CConversationContext): void {
  if (!presentationInfo || isPresentationShown) return;
  manager.root.startedManager('presentationManager')?.sendEventPresentation(presentationInfo);
}

/** Presentations and meetings, as far as they are a matter of their communications. */
export class Presentations extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { root } = manager;
    manager.hear(root.startedManager('meetingManager'), 'onMeetingMgr_meetingStatusChanged', ({ state, callId }) => {
      if (state === 'expired') this.#expire(callId);
    });
    const presentations = root.startedManager('presentationManager');
    manager.hear(presentations, 'onPresentationMgr_presentationStarted', (info) => this.#begin(info));
    manager.hear(presentations, 'onPresentationMgr_presentationStopped', (callId) => this.#end(callId));
    manager.hear(presentations, 'onPresentationMgr_onPageChanged', (info) => this.#turn(info));
  }

  /** Keeps what a presentation shows, for the user when he comes back into the messages. */
  @operation('jsonPresentationStarted')
  updateAndStorePresentationInfo(jsonPresentationStarted: PresentationInfo): void {
    const context = this.manager.getConversationContext(jsonPresentationStarted.callId);
    if (!context) return;
    const text = 'CommunicationManager::updateAndStorePresentationInfo : Store what is the state of the presentation';
    logger.info(this.logCategory, text);
    context.presentationInfo = jsonPresentationStarted;
  }

  /** Nobody can be called into a meeting that is over. */
  #expire(callId: string | undefined): void {
    const context = this.manager.getConversationContext(callId);
    context?.localParticipantCapabilities.force(false, 'ableToMakeAudioEscalation');
    context?.announceCapabilities();
  }

  #begin(info: PresentationInfo): void {
    const { manager } = this;
    const context = this.#contextOf(info.callId);
    if (!context) return;
    context.mediasStatus.presentation = true;
    context.presentationInfo = info;
    context.isPresentationShown = true;
    context.announceMedia();
    // Whoever is shown something takes part in the messages. He may just be coming into them.
    const hasMessages = context.mediasStatus.im || !!context.conversation?.call.getMyLeg('im');
    if (!hasMessages && !replaceHiddenLeg(context)) manager.joinIMSession(context.id);
  }

  #end(callId: string): void {
    const context = this.#contextOf(callId);
    if (!context) return;
    context.mediasStatus.presentation = false;
    context.presentationInfo = undefined;
    context.announceMedia();
  }

  #turn(info: PresentationInfo): void {
    const context = this.#contextOf(info.callId);
    if (context) context.presentationInfo = info;
  }

  #contextOf(callId: string | undefined): CConversationContext | undefined {
    const context = this.manager.getConversationContext(callId);
    if (context) return context;
    const label = callId ? undefined : 'MISSING_CALLID_PARAMETER';
    const comment = `There is no communication ${callId} to present something in`;
    this.manager.note(CBADParameterError.getNewInstance(), { label, comment, callId });
    return undefined;
  }
}
