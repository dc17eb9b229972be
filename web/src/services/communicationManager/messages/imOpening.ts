import { logger } from '../../../infrastructure/logging';
import { CUser } from '../../../infrastructure/model/contacts';
import type { CConversation } from '../../../infrastructure/model/conversation';
import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { showMembers } from '../host/participantEvents';
import { showRunning } from '../host/presentations';
import { transportOf } from '../parties';
import { whenKnown } from '../requests/commonSteps';
import { showDocuments } from '../requests/documents';

/** Opening messages: in a communication that exists, or in a new one. */
export class IMOpening extends ManagerPart<CCommunicationManager> {
  /** Opens messages with one person, once it is known that they reach him. */
  @operation({ names: ['participantUserId', 'callid', 'requestId'], called: true, logged: true })
  openIMSession(participantUserId: string, callid?: string, requestId?: string): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    whenKnown(
      manager,
      (answered) => participantManager.getParticipant({ userid: participantUserId }, undefined, answered),
      (participant) => {
        if (!participant) {
          logger.warn(this.logCategory, `Nobody is ${participantUserId} : no messages are opened`);
        } else if (participant.imCapabilities.imQOR) {
          this.openIMSessionMultipleUsers([participantUserId], callid, requestId);
        } else {
          const comment = 'openIMSession() : A contact has been found, but there is no IM capabilities !';
          manager.refuse('PARTICIPANT_NO_IM_CAPABILITIES', comment);
        }
      },
    );
  }

  /** Opens messages with several people, by user ids or other addresses. Those whom no messages reach are left out. */
  @operation({ names: ['participantsUserId', 'callid', 'requestId'], called: true, logged: true })
  openIMSessionMultipleUsers(participantsUserId: readonly string[], callid?: string, requestId?: string): void {
    const { manager } = this;
    const { conversations, conferences } = manager.library;
    if (!manager.root.connectManager.isQadConnected()) {
      const comment = 'We are not connected to QAD ! => Impossible to open IM session !';
      manager.refuse('NO_QAD_CONNECTION', `openIMSessionMultipleUsers() : ${comment}`);
    }
    manager.reopen(callid);
    const known = conversations.getConversation(callid);
    const conversation = known ?? conversations.add(callid);
    const { id } = conversation;
    const context = manager.needConversationContext(id);
    // If he has just closed the messages, he is to leave them once he stops viewing an application there. Now he stays.
    context.IMLegToReleaseWhenThisViewerLegIsReleased = -1;
    manager.send_onComMg_IMSessionCreated(id, requestId);
    if (known) this.#show(context, known);
    for (const address of participantsUserId) this.#invite(context, conversation, address);
    const meeting = conferences.conferenceById[id];
    if (meeting) {
      conversation.ownerWantsToBeBackWithIMMedia = true;
      meeting.join();
    } else manager.joinIMSession(id);
  }

  /** Shows a communication that goes on. The server doesn't repeat what it has told already. */
  #show(context: CConversationContext, conversation: CConversation): void {
    const { manager } = context;
    showMembers(context);
    if (!manager.me.ownsCall(conversation.call)) return;
    showDocuments(manager, conversation);
    // With the messages the host shows the presentation anew.
    context.isPresentationShown = false;
    showRunning(context);
  }

  #invite(context: CConversationContext, conversation: CConversation, given: string): void {
    const { manager } = context;
    const { participantManager, systemManager } = manager.root;
    const found = participantManager.getInfoParticipant(given, 'userid');
    if (manager.me.is(found?.userid)) return;
    // Whoever is still being looked for may well be reached.
    const participant = found?.type === 'PENDING' ? undefined : found;
    const { imQOR = true, imMain } = participant?.imCapabilities ?? {};
    if (!imQOR) {
      logger.warn(this.logCategory, `No messages reach ${given}`);
      return;
    }
    const written = given.toLowerCase();
    const isReached = !participant || transportOf(participant, written) !== undefined;
    const address = isReached ? written : (imMain ?? written);
    const type = systemManager.isThisUrlInFedaratedDomains(address) ? 'external' : 'contact';
    conversation.addMember(new CUser(address, undefined, type));
    const status = context.addNewParticipantStatus(participant?.userid ? participant : { userid: address });
    if (status) status.imAddressUsed = address;
  }
}
