import { logger } from '../../../infrastructure/logging';
import type { CCall } from '../../../infrastructure/model/conversation';
import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CParticipant } from '../../participantManager';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { isRoutedPastSoftphone } from '../devices';
import { audioLegs, hasService } from '../legs';
import { transportOf } from '../parties';
import { hasSession } from '../softphone/sipLink';

const NOT_ALLOWED = { names: ['call'], answer: false };
const ANSWERING = 'ComMg::audioOperationAllowed ; ';

/** Whether a call is in the way of another on the same device. */
type Obstacle = (other: CConversationContext) => boolean;

/** He can neither put the call on hold nor take it back. */
const isStuck: Obstacle = ({ audioFsm: { current }, localParticipantCapabilities: can }) =>
  (current === 'Conversation' || current === 'OnHold') && !can.ableToHold && !can.ableToRetrieve;

const isHeldForGood: Obstacle = ({ audioFsm, localParticipantCapabilities }) =>
  audioFsm.current === 'OnHold' && !localParticipantCapabilities.ableToRetrieve;

const isConference: Obstacle = ({ audioFsm, communicationInformations }) =>
  audioFsm.current === 'Conversation' && communicationInformations.bix_conference === true;

/**
 * Whether messages reach somebody as a user of the company, or at an address elsewhere. That isn't known before the first
 * one has been sent to him.
 */
export function readsAsUser(
  { participantsStatus }: CConversationContext,
  participant: CParticipant,
): boolean | undefined {
  const used = participantsStatus[participant.userid ?? '']?.imAddressUsed;
  return used ? transportOf(participant, used) === 'KV' : undefined;
}

/** What the user may do in a communication now. */
export class AllowedOperations extends ManagerPart<CCommunicationManager> {
  /** Whether he may do an operation with his audio: "wuz_answer", "wuz_hold" and the others that the server names. */
  @operation({ names: ['callId', 'op'], answer: false })
  audioOperationAllowed(callId: string, op: `wuz_${string}`): boolean {
    const { manager } = this;
    const hasStack = manager.root.isApplicationWithStackSip();
    if (op !== 'wuz_answer' || !(hasStack || manager.me.isPyx)) {
      return !!manager.library.conversations.getCall(callId)?.getMyLeg('audio')?.operationAllowed(op);
    }
    const context = manager.getConversationContext(callId);
    if (context) return hasStack ? this.#canAnswerHere(context) : this.#canAnswerOnMainDevice(context);
    const where = hasStack ? '' : '(PYX case)  ';
    const text = `take call cannot be done ${where}; the callId is not found into MDW Map of Conversations ! callId=`;
    logger.warn(this.logCategory, `${ANSWERING}${text}${callId}`);
    return false;
  }

  /** A softphone or the cellular line brings the call. Or he takes it on his desk phone, driven from here. */
  #canAnswerHere(context: CConversationContext): boolean {
    const { manager } = this;
    const { local, isPyx } = manager.me;
    const softphone = manager.root.startedManager('localSipManager')?.localDeviceNumber ?? '';
    if (hasSession(context) || context.gsmId) {
      const isNomadic = manager.isNomadic_sipModeCurrentlyUsed();
      const isOnComputer = manager.isQUIBEL_ModeCurrentlyUsed();
      const device = isPyx ? local.mainDevice : softphone;
      const isObstacle: Obstacle = (other) => (isNomadic && isStuck(other)) || (isOnComputer && isConference(other));
      return this.#isFree(context, device, 'on local Sip device', isObstacle);
    }
    if (!manager.isRCCActivated || isPyx || !isRoutedPastSoftphone(manager)) return false;
    const deskPhone = local.getDeskPhoneId();
    return (
      !!deskPhone &&
      context.mapOfDevicesStates[deskPhone] === 'RINGING_INCOMING' &&
      this.#isFree(context, deskPhone, 'on DeskPhone device', isHeldForGood)
    );
  }

  #canAnswerOnMainDevice(context: CConversationContext): boolean {
    const { manager } = this;
    const { mainDevice } = manager.me.local;
    if (!mainDevice || context.mapOfDevicesStates[mainDevice] !== 'RINGING_INCOMING') return false;
    // The line is looked at in any case, since that also notes that it stands.
    const isLineOpen = this.#noteNomadicLine(context, mainDevice);
    if (!this.#isFree(context, mainDevice, '(PYX mode) on DeskPhone device', isStuck)) return false;
    return isLineOpen || !!manager.root.startedManager('routingManager')?.isDeskPhoneRoutingModeSelected();
  }

  /** A nomadic user's calls all come over one line to wherever he is: he can answer once it stands, and that is noted. */
  #noteNomadicLine(context: CConversationContext, device: string): boolean {
    const { conversationContexts, root } = this.manager;
    if (!root.startedManager('routingManager')?.isNomadicGsmRoutingModeSelected()) return false;
    context.nomadicGSMChannelOpened ||= Object.values(conversationContexts).some((other) => {
      const call = other.conversation?.call;
      const isActive = call?.['jeb.callData.state'] === 'ACTIVE' && other.mapOfDevicesStates[device] === 'ACTIVE';
      return other !== context && isActive && !!call.getMyLeg('audio');
    });
    return context.nomadicGSMChannelOpened;
  }

  /** Whether the device's other calls let one more come. */
  #isFree({ id }: CConversationContext, device: string, where: string, isObstacle: Obstacle): boolean {
    return Object.values(this.manager.conversationContexts).every((other) => {
      const call = other.conversation?.call;
      if (!call || other.id === id || other.connectedDevice !== device) return true;
      if (isObstacle(other)) return false;
      if (!hasService(call)) return true;
      const text = `takeCall ${where} not allowed ; as this device is already in line with a Service, callId=`;
      logger.debug(this.logCategory, `${ANSWERING}${text}${other.id}`);
      return false;
    });
  }

  /** Whether he may bring audio into messages. */
  @operation(NOT_ALLOWED)
  addAudioMediaOperationAllowed(call: CCall): boolean {
    if (call.getMyLeg('audio')?.isAnswered()) return false;
    if (call.bix_conference) return true;
    const context = this.manager.getConversationContext(call.id);
    const partner = this.#partnerInOwnMessages(call);
    return !!context && partner?.type === 'USER' && readsAsUser(context, partner) === true;
  }

  /** Whether he may mute and unmute others. */
  @operation(NOT_ALLOWED)
  muteOrUnMuteOperationsAllowed(call: CCall): boolean {
    const { me } = this.manager;
    const takesPart = !!call.getMyLeg('im') || !!call.getMyLeg('audio');
    return !!call.bix_conference && takesPart && leads(call) && audioLegs(call).some((leg) => !me.owns(leg));
  }

  /** Whether he may call the one with whom he exchanges messages. */
  @operation(NOT_ALLOWED)
  makeAudioCallWithFederatedOperationAllowed(call: CCall): boolean {
    const partner = call.getMyLeg('audio') ? undefined : this.#partnerInOwnMessages(call);
    const json = partner && this.manager.root.participantManager.serializeParticipant(partner);
    return !!json?.phoneNumber || !!json?.phoneNumberList?.length;
  }

  /** Whether he may present documents. */
  @operation(NOT_ALLOWED)
  managePresentationOperationAllowed(call: CCall): boolean {
    const { manager } = this;
    const { library, me } = manager;
    if (!leads(call)) return false;
    if (!call.bix_conference) {
      const others = library.conversations.getConversation(call.id)?.getOtherMembers() ?? [];
      return others.some(({ userid }) => manager.getUserCompleteInfo(userid)?.getSharingCapability());
    }
    const meeting = library.conferences.conferenceById[call.id];
    if (meeting) return me.ownsCall(meeting) || meeting.owner_starts_presentation !== true;
    if (!call.webinar) return true;
    logger.warn(this.logCategory, `!!! No scheduled meeting found for bix_conference call id ${call.id}`);
    return false;
  }

  /** Whether he may bring messages into a call. */
  @operation(NOT_ALLOWED)
  addIMMediaOperationAllowed(call: CCall): boolean {
    const { manager } = this;
    const isUser = (userid: string | undefined) => manager.getUserCompleteInfo(userid)?.type === 'USER';
    return (
      !!call.getMyLeg('audio')?.isAnswered() &&
      audioLegs(call).some((leg) => !manager.me.owns(leg) && isUser(leg.userid))
    );
  }

  /** The other one of two who write to each other, if the user has begun that. */
  #partnerInOwnMessages(call: CCall): CParticipant | undefined {
    const { library, me } = this.manager;
    const [partner, ...more] = library.conversations.getConversation(call.id)?.getOtherMembers() ?? [];
    const hasBegunIt = me.ownsCall(call) && call.getMyLeg('im')?.isAnswered();
    return partner && !more.length && hasBegunIt ? this.manager.getUserCompleteInfo(partner.userid) : undefined;
  }
}

/** Whether the user is a leader in the messages and in the audio, as far as he takes part in them. */
function leads(call: CCall): boolean {
  return [call.getMyLeg('im'), call.getMyLeg('audio')].every((leg) => !leg || leg.isleader);
}
