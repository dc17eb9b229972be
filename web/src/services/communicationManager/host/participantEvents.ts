/*
 * Turns arrivals, departures and changes of people in a conversation into events for the host, and
 * keeps the context's notes of whom the host has been shown. An arrival is the longest path: it
 * announces the communication if need be, links the softphone's session, completes the person's
 * details and only then sends the event. When the user himself arrives, steps on both sides of
 * that event show him what he missed and what waited for him. The functions at the end catch up on
 * members not yet shown, and do so through the same arrival method.
 */
import type { CConversation } from '../../../infrastructure/model/conversation';
import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CParticipant, ParticipantJson } from '../../participantManager';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import type { MediasStatus } from '../events';
import { tellMessagesOpen } from '../messages/messages';
import { forgetParty, isHidden, isShown, markAsShown, takeDetails } from '../parties';
import { matchMicrophone } from '../softphone/microphone';
import { hasSession } from '../softphone/sipLink';
import { showPresentation } from './presentations';

/** Telling the host who is in a communication. */
export class ParticipantEvents extends ManagerPart<CCommunicationManager> {
  @operation('callId', 'participant')
  sendOnUpdateCommunicationParticipantInfo(callId: string, participant: CParticipant): void {
    const { library, root } = this.manager;
    const call = library.conversations.getCall(callId);
    // Once the call is gone there is nothing left to update.
    if (!call) return;
    const participantInfo = root.participantManager.serializeParticipant(participant);
    const info = { callId, participantInfo, isAnonymous: isHidden(call, participant) };
    this.manager.announce('onComMg_updateParticipantInfo', [info]);
  }

  /** Somebody has come. With the first one the host also hears that the communication has begun. */
  @operation('callId', 'participant')
  sendOnAddParticipantIntoCommunication(callId: string, participant: CParticipant): void {
    const { manager } = this;
    const context = manager.needConversationContext(callId);
    const { conversation, gsmId } = context;
    if (!conversation) throw new Error(`The conversation ${callId} has ended`);
    const { call } = conversation;
    const isMe = manager.me.is(participant.userid);
    if (!context.event_onComMg_newCommunication_AlreadySent) {
      const previousCallId = call.getMyLeg('audio')?.wuz_prev_call_ref || undefined;
      // An empty reference counts as none, so an earlier call that the context has already noted
      // isn't overwritten.
      context.previousCallId = previousCallId ?? context.previousCallId;
      context.announceCommunication({ previousCallId });
    }
    // This comes after the communication is announced and before his own event, so a returning
    // owner's host hears of the communication, then the others, then him.
    if (isMe) this.#welcomeBack(context, conversation);
    // Only an application with its own SIP stack can have a session to link. It is looked for
    // before the event goes out, because the event carries the session's id.
    const hasToFindSession = manager.root.isApplicationWithStackSip() && !hasSession(context);
    const sipSessionId = hasToFindSession ? manager.associateConvContextWithSipContext(callId) : context.SIPSessionId;
    manager.send_onComMg_sipCallIdLinkage(callId);

    const isAnonymous = isHidden(call, participant);
    // The call may name the person better than the contacts do. From here on the completed
    // participant is used, for the event as well as for the notes in the context.
    const shown = takeDetails(manager, conversation, participant);
    markAsShown(context, shown);
    const newParticipantInfo = manager.root.participantManager.serializeParticipant(shown);
    manager.announce('onComMg_addParticipant', [{ callId, sipSessionId, gsmId, newParticipantInfo, isAnonymous }]);
    // A waiting notice that messages are open may go out only now that the host knows the user is
    // in the communication.
    if (isMe) tellMessagesOpen(context);
    context.addNewParticipantStatus(shown);
    if (isMe) matchMicrophone(context);
  }

  @operation('callId', 'participant')
  sendOnRemoveParticipantIntoCommunication(callId: string, participant: CParticipant): void {
    const { manager } = this;
    const removed = manager.root.participantManager.serializeParticipant(participant);
    if (!removed) throw new Error(`Nobody knows who has left ${callId}`);
    const removedParticipant = { ...removed, isAnonymous: false };
    // The host hears of the departure even if the context is already gone; only the steps below
    // need it.
    manager.announce('onComMg_removeParticipant', [{ callId, removedParticipant }]);
    const context = manager.getConversationContext(callId);
    if (!context) return;
    // Without this he would still count as shown, and showMembers would pass him over if he came
    // back.
    forgetParty(context, participant);
    const { conversation } = context;
    if (!conversation) return;
    const { call } = conversation;
    const own = call.getMyLeg('audio');
    const isRinging = context.audioFsm.current === 'IncomingRing' && !call.bix_conference;
    // The notice of a ringing call lists the people in it, so it has to be sent again when one of
    // them leaves. It is forced, because under remote call control it would be held back when the
    // user's ways to take the call haven't changed.
    if (own && isRinging && !manager.me.owns(participant) && conversation.getNumberOfMembers() >= 2) {
      manager.openCallToastNotification(callId, own.creator, true);
    }
    context.checkDynamicCapabilitiesChange(call, call.legs);
  }

  @operation('sessionId', 'participantsArray')
  send_onComMg_AllParticipants(sessionId: string, participantsArray: (ParticipantJson | undefined)[]): void {
    const info = { callId: sessionId, allParticipantsInfo: participantsArray };
    this.manager.announce('onComMg_AllParticipants', [info]);
  }

  @operation('sessionId', 'mediasStatus')
  send_onComMg_MediaStatus(sessionId: string, mediasStatus: MediasStatus): void {
    this.manager.announce('onComMg_MediaStatus', [{ callId: sessionId, mediasStatus }]);
  }

  /** The user comes into his conference. When he had left it, the host has closed it, and hears of everything anew. */
  #welcomeBack(context: CConversationContext, { call, documents }: CConversation): void {
    const { manager } = this;
    // He hasn't been away, so the host still has everything. Only the documents of a conference of
    // his own are fetched.
    if (!context.ownerHasLeftItsConf) {
      if (call.bix_conference && manager.me.ownsCall(call)) documents.refresh();
      return;
    }
    // He is left out because his own event follows in the caller. Sending it from here would also
    // lead back into this method, as the mark that he had left is cleared only at the end.
    showMembers(context, ({ userid }) => !manager.me.is(userid));
    documents.refresh();
    // If he joins with audio, or is still opening the messages, the host is told in a moment.
    if (!call.hasOwnerLeft() && !manager.isJoining(context.id)) showPresentation(context);
    manager.root.startedManager('sharingManager')?.isThereAPublishingIntoThisCommunication(context.id);
    context.ownerHasLeftItsConf = false;
  }
}

/** Tells the host of the members whom it doesn't know yet, and how everybody takes part. */
export function showMembers(
  context: CConversationContext,
  isMeant: (participant: CParticipant) => boolean = () => true,
): void {
  const { id, manager, conversation } = context;
  for (const { userid } of Object.values(conversation?.members.users ?? {})) {
    const participant = manager.getUserCompleteInfo(userid, id);
    // Whoever has been shown is skipped, so this can be called repeatedly without announcing
    // anybody twice.
    if (!participant || !isMeant(participant) || isShown(context, participant)) continue;
    manager.sendOnAddParticipantIntoCommunication(id, participant);
  }
  // The statuses are compared even if nobody was new, since those already shown may take part
  // differently by now.
  showStatuses(context);
}

/** Tells the host how everybody takes part, unless the conversation has ended. */
export function showStatuses(context: CConversationContext): void {
  const call = context.conversation?.call;
  if (call) context.checkParticipantsStatusChange(call, call.legs);
}
