import { logger } from '../../../infrastructure/logging';
import type { CCall } from '../../../infrastructure/model/conversation';
import type { CParticipant } from '../../participantManager';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { isRoutedPastSoftphone } from '../devices';
import { showMembers, showStatuses } from '../host/participantEvents';
import { hasAudio, isDialledAs } from '../legs';
import { isShown } from '../parties';
import { carry } from '../softphone/cellularCall';
import { matchMicrophone } from '../softphone/microphone';
import { isAnswered, softphoneOf, talkingState } from '../softphone/sessionRecords';
import {
  awaitSession,
  dropSession,
  hasSession,
  linkBothWays,
  linkMissingSession,
  linkSession,
  relink,
  unlink,
} from '../softphone/sipLink';
import { endAudio, forgetRequests, stopWatchdog } from './audioEnd';
import type { AudioEvent, AudioState, CalledParty } from './audioMachine';
import { answerOnMainDevice, meetSession, takeCallBack, tellCalling } from './serverCallsUser';

/** How the user's audio in a call came into its state. */
export interface Entered {
  readonly event: AudioEvent;
  readonly from: AudioState;
  /** The state before `from`. */
  readonly before: AudioState | undefined;
}

type Enter<A extends unknown[] = []> = (context: CConversationContext, entered: Entered, ...brought: A) => void;

/**
 * What happens as the user's audio comes into a state. The context has noted the state that was left. Each action runs in
 * a frame of its own.
 */
interface AudioStates {
  onWaitMakeCallRinging: Enter<[recipients: readonly CalledParty[], isPlacedElsewhere?: boolean]>;
  /** The called party is given only when the audio was in "ServiceInitiated". */
  onWaitOutgoingRing: Enter<[calledId?: string]>;
  onOutGoingRinging: Enter;
  onIncomingRingInProgress: Enter<[callerId: string | undefined, hasSipStack: boolean]>;
  onSipRinging: Enter<[callerId: string | undefined, sipSessionId?: string]>;
  onIncomingRing: Enter<[callerId: string | undefined]>;
  onIdle: Enter<[keepsMessages?: boolean]>;
  /** The call is given only when the user has answered it. */
  onConversation: Enter<[call?: CCall]>;
  onServiceInitiated: Enter;
  onOnHold: Enter;
  onActiveHold: Enter;
}

/** Milliseconds for the server to begin a call that the user has asked for. */
const LONGEST_SETUP = 20_000;

export const AUDIO_STATES: AudioStates = {
  onWaitMakeCallRinging(context, _entered, recipients, isPlacedElsewhere) {
    const { id, manager } = context;
    const called = recipients[1] ?? recipients[0];
    if (!called?.type?.includes('audio')) logger.warn(manager.logCategory, `The call ${id} is asked for without audio`);
    if (isPlacedElsewhere) dropSession(context);
    else awaitSession(context);
    context.announceCommunication();
    const { userid, phoneNumber } = called?.user ?? {};
    // The called party may become known meanwhile: `awaitSetup` looks it up again.
    const party = () => manager.root.participantManager.party(userid, phoneNumber);
    manager.send_onComMg_callMediaOpened(party(), id, 'Dialing');
    awaitSetup(context, () => (phoneNumber ? called?.user : party()));
  },

  onWaitOutgoingRing(context, { from }, calledId) {
    if (from === 'ServiceInitiated') showCallPlacedElsewhere(context, calledId);
    else goOnWithSetup(context);
  },

  onOutGoingRinging(context, { from }) {
    const { id, manager, conversation } = context;
    const found = manager.getSipContext(linkMissingSession(context));
    // He has added audio to messages, and the server tells only now in which session it calls him.
    const isCalled = context.addAudioRequested && found?.state === 'SIP_incoming';
    if (isCalled) takeCallBack(context, found.SIPSessionId, 'server');
    const state = answeredState(context) ?? 'Calling';
    if (context.MDWCallState === state) return;
    if (from === 'IncomingRingInProgress') {
      const called = conversation?.call['jeb.callData.initialCalled'] || manager.me.phoneNumber;
      manager.send_onComMg_callMediaOpened(manager.getUserCompleteInfo(called, id), id, state);
    } else manager.sendOnUpdateCommunication(id, state);
  },

  onIncomingRingInProgress(context, _entered, callerId, hasSipStack) {
    const { id, manager, conversation } = context;
    if (hasSipStack && !ringsElsewhere(manager)) {
      logger.debug(manager.logCategory, `The notice of ${id} waits for the softphone to ring`);
    } else if (!conversation || hasAudio(conversation.call, callerId)) context.audioFsm.ev_sip_ringing(callerId);
    else context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = true;
  },

  onSipRinging(context, _entered, _callerId, sipSessionId) {
    const record = context.manager.getSipContext(sipSessionId);
    if (record) linkBothWays(context, record);
    else relink(context, sipSessionId);
  },

  onIncomingRing(context, _entered, callerId) {
    context.readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = false;
    context.manager.openCallToastNotification(context.id, callerId);
  },

  onIdle(context, { from }, keepsMessages) {
    endAudio(context, from, keepsMessages);
  },

  onConversation(context, { from, before }, answered) {
    const { id, manager } = context;
    if (before === 'WaitMakeCallRinging' && manager.isNomadic_sipModeCurrentlyUsed(id)) {
      manager.closeCallToastNotification(id);
    }
    forgetRequests(context);
    linkMissingSession(context);
    switch (from) {
      case 'IncomingRing':
      case 'IncomingRingInProgress':
        showAnswered(context, from, answered);
        break;
      case 'OutGoingRinging':
      case 'WaitOutgoingRing':
        showMembers(context);
        tellCalling(context);
        manager.sendOnUpdateCommunication(id, talkingState(context));
        break;
      case 'OnHold':
      case 'ActiveHold':
        manager.sendOnUpdateCommunication(id, 'Conversation');
        break;
      default:
        showRunningCall(context);
    }
    matchMicrophone(context);
  },

  onServiceInitiated() {},

  onOnHold({ id, manager }) {
    manager.sendOnUpdateCommunication(id, 'Hold');
  },

  onActiveHold({ id, manager }) {
    logger.warn(manager.logCategory, `Nobody holds ${id} in this way`);
    manager.sendOnUpdateCommunication(id, 'Hold');
  },
};

// The user calls

/** Gives a call up that the server hasn't begun after so many milliseconds. */
export function awaitSetup(
  context: CConversationContext,
  called: () => Partial<CParticipant> | undefined,
  patience = LONGEST_SETUP,
): void {
  stopWatchdog(context);
  const giveUp = () => endSetup(context, called());
  context.thirdPccMakeCallWatchDogIdentifier = context.manager.later(patience, 'onWaitMakeCallRinging', giveUp);
}

/** The server hasn't begun the call in time. */
function endSetup(context: CConversationContext, called: Partial<CParticipant> | undefined): void {
  const { id, manager, audioFsm, mediasStatus } = context;
  context.thirdPccMakeCallWatchDogIdentifier = undefined;
  if (audioFsm.current !== 'WaitMakeCallRinging') return;
  const calleeNumber = called?.phoneNumber || called?.userid;
  const cause = 'TIMEOUT_DUE_NO_RESPONSE_FROM_KORVANE';
  manager.announce('onComMg_dialingFailure', [{ calleeNumber, callid: id, cause }]);
  const { im } = mediasStatus;
  audioFsm.ev_dropped();
  if (!im) manager.sendOnCloseCommunicationEvent(id, 0);
}

/** The server has begun a call that was asked for here. */
function goOnWithSetup(context: CConversationContext): void {
  const { id, manager } = context;
  const { root } = manager;
  stopWatchdog(context);
  if (!root.traits.tellsOfDialedCalls) manager.sendOnUpdateCommunication(id, 'Calling');
  else if (context.MDWCallState === 'Dialing') manager.sendOnUpdateCommunication(id, 'DialingDone');
  if (!root.isApplicationWithStackSip()) {
    answerOnMainDevice(context);
    return;
  }
  const sipSessionId = linkSession(context);
  if (sipSessionId) meetSession(context, sipSessionId);
}

function showCallPlacedElsewhere(context: CConversationContext, calledId: string | undefined): void {
  const { id, manager, conversation } = context;
  const sipSessionId = linkSession(context);
  context.firstCalled_userId = calledId;
  if (manager.getSipContext(sipSessionId)?.state === 'SIP_incoming') {
    // The server calls the phone first.
    manager.openCallToastNotification(id, calledId);
    return;
  }
  const called = manager.getUserCompleteInfo(calledId, id);
  const isDialling = conversation?.call['jeb.callData.state'] === 'DIALING';
  const state = answeredState(context) ?? (isDialling ? 'Dialing' : 'Calling');
  manager.send_onComMg_callMediaOpened(called, id, state);
  if (!isDialledAs(context, manager.ZUKMakeCall_RequestId)) return;
  manager.sendOnUpdateCommunication(id, 'DialingDone');
  manager.ZUKMakeCall_RequestId = undefined;
}

/**
 * What the host shows of a call that was dialled on the softphone, and answered there before the server has told that it
 * rings. Whoever is transferred, or taken into a conference, stays in the same session while the next phone rings, and the host
 * has to show that.
 */
function answeredState({ manager, SIPSessionId, conversation, previousCallId }: CConversationContext) {
  const record = manager.getSipContext(SIPSessionId);
  const hasMoved = !!previousCallId || conversation?.call['jeb.cause'] === 'TRANSFERRED';
  if (!record?.isDialled || !isAnswered(record) || hasMoved) return undefined;
  return record.state === 'SIP_held' ? 'Hold' : 'Conversation';
}

// The user is called

/** Whether his notice needn't wait for the softphone: he answers on his desk phone, and the softphone may stay silent. */
function ringsElsewhere(manager: CCommunicationManager): boolean {
  const { isRCCActivated, me } = manager;
  const { localDeviceNumber, sipConfig } = softphoneOf(manager) ?? {};
  if (!isRCCActivated || !localDeviceNumber) return false;
  if (me.isPyx || isRoutedPastSoftphone(manager)) return true;
  const lines = Number.parseInt(String(sipConfig?.sipUser.sip_max_call), 10);
  return !!me.local.devices && manager.getNumberOfBusyLinesForLocalSIPDevice() >= lines;
}

// He talks

function showAnswered(context: CConversationContext, from: AudioState, call: CCall | undefined): void {
  const { id, manager } = context;
  const own = call?.getMyLeg('audio');
  manager.closeCallToastNotification(id);
  const caller = manager.getUserCompleteInfo(own?.creator || call?.owner, id);
  const device = own?.['jeb.state'] === 'ACTIVE' ? own['jeb.deviceId'] : undefined;
  if (device) followAnswer(context, from, device);
  showMembers(context);
  manager.send_onComMg_callMediaOpened(caller, id, talkingState(context));
}

/** He has answered on the phone's cellular line, or on another device than the softphone, which still rings. */
function followAnswer(context: CConversationContext, from: AudioState, device: string): void {
  const { manager, SIPSessionId } = context;
  const { gsmContext, me } = manager;
  const isRinging = from === 'IncomingRing' && manager.getSipContext(SIPSessionId)?.state === 'SIP_incoming';
  // Otherwise the call would be taken for the softphone's, and not for that of the cellular line.
  if (isRinging && device !== softphoneOf(manager)?.localDeviceNumber) unlink(context);
  const mobile = me.local.getMobileAndroidDevice();
  if (!mobile || hasSession(context)) return;
  if (device !== mobile.id) context.gsmId = undefined;
  else if (gsmContext) {
    // The phone hasn't told yet that he has answered there: the line still has a notice of its own.
    if (gsmContext.isShown && !gsmContext.isConnected) {
      manager.closeCallToastNotification('', '', gsmContext.gsmId);
      gsmContext.isShown = false;
    }
    carry(gsmContext, context);
  }
}

/** The host hears of a call when somebody talks already. */
function showRunningCall(context: CConversationContext): void {
  const { id, manager, conversation } = context;
  const { me } = manager;
  if (!conversation) {
    logger.warn(manager.logCategory, `The conversation ${id} has ended before its call was shown`);
    return;
  }
  // Somebody may be there under two ids, such as his user id and his number.
  const participants = new Set(
    Object.values(conversation.members.users).flatMap(({ userid }) => manager.getUserCompleteInfo(userid, id) ?? []),
  );
  const other = [...participants].find((participant) => !me.owns(participant));
  const state = talkingState(context);
  for (const participant of participants) {
    if (participant === other) manager.send_onComMg_callMediaOpened(other, id, state);
    else if (!isShown(context, participant)) manager.sendOnAddParticipantIntoCommunication(id, participant);
  }
  if (!other) manager.send_onComMg_callMediaOpened(me.local.participant, id, state);
  showStatuses(context);
}
