import { isRecord } from '../../../infrastructure/data';
import { VIRTUAL_SIP_SESSION } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { internalRequestId } from '../../../infrastructure/utils';
import { nativeApplication } from '../../hostServices';
import type { SipInfos } from '../../localSipManager';
import { ManagerPart } from '../../managerParts';
import { VIDEO_DEVICE } from '../../softphoneDevices';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { messageLeaders, uuidLeg } from '../legs';
import { hasUnusedMessages } from '../messages/unusedMessages';
import { pretendLegDropped } from '../pretendedMessages';
import type { CLocalSIPConversationContext } from '../records';
import { softphoneOf } from './sessionRecords';
import { bindSession, dropSession, hasSession, livingSessions, ownSession, relink, tellUnlinked } from './sipLink';

/** Finding out which session of the softphone carries which server call: both know the call's SIP UUID. */
export class SipCorrelation extends ManagerPart<CCommunicationManager> {
  /** The server call of a session that the softphone tells of. */
  @operation('sipInfos')
  getAssociatedConvContextByCallUUID({
    callUUID,
    qadCallId,
  }: Pick<SipInfos, 'callUUID' | 'qadCallId'>): CConversationContext | undefined {
    const { manager } = this;
    const isCarried = ({ conversation }: CConversationContext) =>
      !!conversation && uuidLeg(conversation.call)?.wuz_callid === callUUID;
    const found = callUUID ? Object.values(manager.conversationContexts).find(isCarried) : undefined;
    return found ?? manager.getConversationContext(qadCallId);
  }

  /** Links a server call to its session, and gives the session's id: the one that it has, or the one found. */
  @operation('callId')
  associateConvContextWithSipContext(callId: string): string | undefined {
    const { manager } = this;
    if (manager.me.isPyx) return manager.associateConvContextWithSipContext_PYX_specific(callId);
    const context = manager.getConversationContext(callId);
    const call = context?.conversation?.call;
    if (!context || !call) {
      logger.debug(this.logCategory, `The call ${callId} is gone : it has no session`);
      return undefined;
    }
    if (hasSession(context)) return context.SIPSessionId;
    const leg = uuidLeg(call);
    if (!leg) {
      logger.debug(this.logCategory, `${callId} : no leg Audio with CallUUId filled!`);
      return undefined;
    }
    const isTransferred = leg.wuz_cause?.trim() === 'TRANSFERRED';
    // The session may have begun with the call that was transferred.
    const former = isTransferred ? manager.callUUIDMap[leg.wuz_prev_call_ref ?? ''] : undefined;
    const session = livingSessions(manager).find(
      ({ UniqueCallUUId: uuid }) => uuid === leg.wuz_callid || uuid === former,
    );
    if (!session) return undefined;
    relink(context, session.SIPSessionId);
    this.#takeOver(context, session);
    this.#takeFromHeld(session, callId, isTransferred);
    bindSession(session, callId);
    return session.SIPSessionId;
  }

  /** The server goes on with a session's call under another id: the former one is over for the user. */
  #takeOver({ id, audioFsm }: CConversationContext, { QadSessionId, state }: CLocalSIPConversationContext): void {
    if (QadSessionId === -1 || QadSessionId === id || state !== 'SIP_Connected' || audioFsm.current !== 'Idle') return;
    const former = this.manager.getConversationContext(QadSessionId);
    if (former && former.audioFsm.current !== 'Conversation') return;
    if (former) this.#endFormer(former);
    audioFsm.ev_established();
  }

  /** Ends a call that goes on under another id. Its messages stay. */
  #endFormer({ id, conversation, mediasStatus }: CConversationContext): void {
    const { manager } = this;
    const { library, me } = manager;
    logger.info(this.logCategory, `The call ${id} has got another id`);
    if (mediasStatus.im) {
      const leg = conversation?.call.getMyLeg('audio');
      const { localDeviceNumber } = softphoneOf(manager) ?? {};
      if (conversation && leg) pretendLegDropped(manager, conversation.call, leg, localDeviceNumber);
      return;
    }
    for (const { userid } of Object.values(conversation?.members.users ?? {})) {
      const participant = manager.getUserCompleteInfo(userid, id);
      if (participant && !me.is(participant.userid)) manager.sendOnRemoveParticipantIntoCommunication(id, participant);
    }
    library.server.forceSimulateOnEndConversationForDefenseCases(id);
  }

  /** A held call loses its session to the call `callId`. If it was transferred, it is over. */
  #takeFromHeld({ QadSessionId }: CLocalSIPConversationContext, callId: string, isTransferred: boolean): void {
    const { manager } = this;
    const held = QadSessionId === callId ? undefined : manager.conversationContexts[QadSessionId];
    if (held?.conversation?.call['jeb.callData.state'] !== 'HELD') return;
    dropSession(held);
    if (isTransferred) {
      held.audioFsm.ev_dropped();
      manager.announce('onComMg_closeCommunication', [{ callId: held.id, nbParticipantsLess: 2 }]);
    } else tellUnlinked(held);
  }

  /** Whether a call that rings can be answered on the phone: its softphone may have no line for it. */
  @operation({ names: ['sipSessionId'], answer: false })
  isAnswerAudioAllowedInCaseOfMultilinesDevice(sipSessionId: string | undefined): boolean {
    if (!sipSessionId || !hasSession({ SIPSessionId: sipSessionId })) return true;
    const session = this.manager.getSipContext(sipSessionId);
    return session?.sipCapabilities.answer === true || sipSessionId.startsWith(VIRTUAL_SIP_SESSION);
  }

  /**
   * The user logs out: his calls on the phone end, with their messages if nobody has used them, what he shares from here, and
   * the presentations that nobody else can lead.
   */
  @operation()
  releaseAllLocalSipCommunicationsAndPresentations(): void {
    const { manager } = this;
    const { me, root } = manager;
    for (const context of Object.values(manager.conversationContexts)) {
      context.endsWithLogout = !!manager.getSipContext(ownSession(context));
    }
    for (const id of Object.keys(manager.sipContextsStorage)) {
      logger.info(this.logCategory, `drop is done using Local Stack SIP for sipSessionId=${id}`);
      softphoneOf(manager)?.HangupCall(id);
    }
    const sharing = root.startedManager('sharingManager');
    if (sharing?.published) sharing.stopSharing(sharing.published.callId, sharing.published.sharingSessionId);
    for (const { id, conversation, mediasStatus } of Object.values(manager.conversationContexts)) {
      if (!conversation || !mediasStatus.presentation || !manager.amIaLeader(id)) continue;
      if (messageLeaders(conversation.call).some((leg) => !me.owns(leg))) continue;
      root.startedManager('presentationManager')?.stopPresentation({ callId: id }, internalRequestId());
    }
    for (const context of Object.values(manager.conversationContexts)) {
      // After the logout the server wouldn't hear of it.
      if (context.endsWithLogout && hasUnusedMessages(context)) manager.closeMessages(context.id);
    }
  }

  /** Whether the softphone carries a conference on the device that it has for video. */
  @operation({ answer: false })
  isThereConferenceJoinedOnSIP_VIDEO_SpecificDevice(): boolean {
    const { manager } = this;
    if (!softphoneOf(manager)?.localDeviceNumber.includes(VIDEO_DEVICE)) return false;
    return Object.values(manager.conversationContexts).some(
      ({ conversation, joinConfWithVideoCapabilityForPyxUser, SIPSessionId }) =>
        joinConfWithVideoCapabilityForPyxUser &&
        conversation?.call.bix_conference &&
        manager.getSipContext(SIPSessionId)?.state === 'SIP_Connected',
    );
  }

  /** On the desktop: forgets the sessions that the host's SIP stack doesn't know any more. */
  @operation()
  makeAuditOfMapOfSipContexts(): void {
    const { manager } = this;
    if (!manager.root.traits.checksSessions) return;
    const application = nativeApplication();
    const isGone = ({ SIPSessionId }: CLocalSIPConversationContext) => {
      const answer = application?.isSipCallIdValid?.(SIPSessionId, () => {});
      return isRecord(answer) && answer['result'] === false;
    };
    for (const session of Object.values(manager.sipContextsStorage).filter(isGone)) {
      const { SIPSessionId: sipSessionId, SipOnlyMode, connectedEventsAlreadySent } = session;
      const text = 'Zombi Sip Session is found in MDW memory sipContextsStorage ; put the zombi flag for sip session=';
      logger.warn(this.logCategory, text + sipSessionId);
      session.zombiStatus = true;
      if (!SipOnlyMode || !connectedEventsAlreadySent) continue;
      manager.announce('onComMg_closeCommunication', [{ nbParticipantsLess: 0, sipSessionId }]);
      delete manager.sipContextsStorage[sipSessionId];
    }
  }
}
