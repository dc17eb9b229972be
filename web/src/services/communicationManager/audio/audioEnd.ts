import { clear } from '../../../infrastructure/data';
import { logger } from '../../../infrastructure/logging';
import type { CCall } from '../../../infrastructure/model/conversation';
import type { CConversationContext } from '../context';
import { callsJoinedOn, mainDeviceState, releaseDevices } from '../devices';
import { closeUnusedMessages } from '../messages/unusedMessages';
import { giveVideoDeviceBack } from '../requests/videoDevice';
import { offerSession } from '../softphone/pyxCorrelation';
import { dropSession, forgetTold, freeSession, tellUnlinked } from '../softphone/sipLink';
import type { AudioState } from './audioMachine';
import { dropHiddenLeg, replaceHiddenLeg } from './hiddenLeg';

/** Milliseconds until messages that nobody has used are closed after the audio. */
const BEFORE_MESSAGES = 50;
/** Milliseconds until the softphone may have ended a session by itself that no call of the server's uses any more. */
const SESSION_END = 7000;

/** The user's audio in a call has ended, or nobody will hear of it any more. The conversation may go on, with another call. */
export function endAudio(context: CConversationContext, from: AudioState, keepsMessages = false): void {
  const { id, manager, conversation, mediasStatus } = context;
  giveVideoDeviceBack(context);
  const hiddenSession = sessionOfDeskPhone(context);
  forgetRequests(context);
  // Otherwise the next call in this conversation would begin with his video.
  context.videoRequested = undefined;
  context.firstVideoLegRemoved = false;
  context.nomadicGSMChannelOpened = false;
  context.joinConfWithVideoCapabilityForPyxUser = false;
  clear(context.sipContextExcluded);
  stopWatchdog(context);
  if (conversation) forgetCall(conversation.call);
  releaseDevices(context, 'all');
  manager.endClosing(id);
  if (from === 'IncomingRingInProgress' || from === 'SipRinging') {
    logger.warn(manager.logCategory, `The call ${id} has ended before the user was told of it`);
  } else tellEnd(context, from === 'IncomingRing');
  context.callMediaAlreadyOpened = false;
  context.isShownTalking = false;
  forgetTold(context);
  if (!keepsMessages) closeUnusedMessages(context, BEFORE_MESSAGES);
  if (!mediasStatus.im) {
    if (mediasStatus.presentation) replaceHiddenLeg(context);
    else if (!mediasStatus.sharing) dropHiddenLeg(context);
  }
  refreshNotices(context);
  if (hiddenSession) leaveSessionOfDeskPhone(context, hiddenSession);
}

/** What was asked for the call, and what waits for it, has been done or is no more to be done. */
export function forgetRequests(context: CConversationContext): void {
  context.divertToLocalDeviceIsRequested_PleaseAutoAnswerCall = false;
  context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = false;
  context.joinConferenceRequested = false;
  context.addAudioRequested = false;
  context.callGivenUp = undefined;
  context.automaticAnwserCallForJoinConfRequestIsOnGoing = false;
  context.previousCapabilitiesIntoMediaInvitation = {};
  context.hasFallenSilent = false;
}

export function stopWatchdog(context: CConversationContext): void {
  clearTimeout(context.thirdPccMakeCallWatchDogIdentifier);
  context.thirdPccMakeCallWatchDogIdentifier = undefined;
}

/** Forgets what the exchange has said of the call. It would be taken for news of the next call in the conversation. */
export function forgetCall(call: CCall): void {
  call['jeb.callData.state'] = 'IDLE';
  call['jeb.requestId'] = undefined;
  call['jeb.callData.initialCalled'] = undefined;
  call['jeb.cause'] = undefined;
  call['jeb.removedParticipantId'] = undefined;
  call['jeb.callData.callUUID'] = undefined;
}

function tellEnd(context: CConversationContext, wasRinging: boolean): void {
  const { id, manager, mediasStatus, MDWCallState, isShownTalking } = context;
  if (!wasRinging) updateJoinedCalls(context);
  mediasStatus.audio = false;
  mediasStatus.video = false;
  context.hangUpUsingTamsa = 'none';
  const record = manager.getSipContext(context.SIPSessionId);
  if (record) {
    if (wasRinging && record.state === 'SIP_incoming') record.inviteSipClosedByQAD = true;
    const hasSipStack = manager.root.isApplicationWithStackSip();
    if (manager.me.isPyx && hasSipStack && !manager.isNomadic_sipModeCurrentlyUsed()) {
      freeSession(record);
      offerSession(manager);
    }
  }
  dropSession(context);
  context.announceMedia();
  if (wasRinging) {
    manager.closeCallToastNotification(id);
    // The host hears of the end only if it knows that he has answered, which he may have done while the server couldn't tell.
    if (MDWCallState === 'Idle' && !isShownTalking) return;
  }
  tellUnlinked(context);
  manager.sendOnUpdateCommunication(id, 'Idle');
}

function updateJoinedCalls({ manager, connectedDevice }: CConversationContext): void {
  for (const other of callsJoinedOn(manager, connectedDevice)) {
    const call = other.conversation?.call;
    if (call) other.checkDynamicCapabilitiesChange(call, call.legs);
  }
}

/** The softphone's own session, where the server showed the call on the user's desk phone. */
function sessionOfDeskPhone({ manager, pyxCorrelation }: CConversationContext): string | undefined {
  const { isPyx, local } = manager.me;
  const isDeskPhone = local.getDataOfThisDevice(local.mainDevice)?.type === 'DESKPHONE';
  return isPyx && isDeskPhone ? pyxCorrelation.realSIPSessionId : undefined;
}

/** If the softphone's session lives on without any call on the desk phone, the host gets it as a call of its own. */
function leaveSessionOfDeskPhone({ manager, pyxCorrelation }: CConversationContext, sipSessionId: string): void {
  const isUsed = Object.values(manager.conversationContexts).some(
    (other) => other.audioFsm.current !== 'Idle' && mainDeviceState(other),
  );
  const record = manager.getSipContext(sipSessionId);
  if (record && !isUsed) {
    record.physicalSessionHiddenToUI = false;
    const show = () => manager.noMoreRccContext_isSipSessionStillOpened(sipSessionId);
    manager.later(SESSION_END, 'noMoreRccContext_isSipSessionStillOpened', show);
  }
  pyxCorrelation.realSIPSessionId = undefined;
}

/** What he can do with his other calls that ring has changed. */
function refreshNotices({ id, manager }: CConversationContext): void {
  for (const other of Object.values(manager.conversationContexts)) {
    const leg =
      other.id !== id && other.audioFsm.current === 'IncomingRing' && other.conversation?.call.getMyLeg('audio');
    if (leg) manager.openCallToastNotification(other.id, leg.creator);
  }
}
