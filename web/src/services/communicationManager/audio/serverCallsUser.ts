import type { CConversationContext } from '../context';
import { ringsOnMainDevice } from '../devices';
import { AUTOMATIC_ANSWER } from '../requests/answering';
import { softphoneOf } from '../softphone/sessionRecords';
import { awaitSession } from '../softphone/sipLink';

/*
 * The user has asked for a call, and the server first calls himself for it: on the phone's own softphone, or for a
 * conference on his main device. He is spared the answering.
 */

/** Answers the session that has been found for the call, if the server calls the user with it. Else the host hears of it. */
export function meetSession(context: CConversationContext, sipSessionId: string): void {
  const { id, manager, audioFsmPreviousState } = context;
  const isRinging = manager.getSipContext(sipSessionId)?.state === 'SIP_incoming';
  if (isRinging && audioFsmPreviousState === 'WaitMakeCallRinging') acceptCallBack(context, sipSessionId, 'server');
  else manager.send_onComMg_sipCallIdLinkage(id);
}

/** Answers the session in which the server calls the user, or ends it if he has hung up before the server could call him. */
export function takeCallBack(context: CConversationContext, sipSessionId: string, toldBy: Teller): void {
  const { id, manager } = context;
  const isOver = manager.isClosing(id) || manager.myAudio(id)?.isLeaving;
  if (isOver) softphoneOf(manager)?.HangupCall(sipSessionId);
  else acceptCallBack(context, sipSessionId, toldBy);
}

/** Who has told first that the server calls the user: itself with an update of the call, or the softphone by ringing. */
type Teller = 'server' | 'softphone';

/** The call doesn't keep the session, unless he comes into a conference or adds audio with it. */
function acceptCallBack(context: CConversationContext, sipSessionId: string, toldBy: Teller): void {
  const { id, manager } = context;
  softphoneOf(manager)?.AcceptCall(sipSessionId);
  if (toldBy === 'server') {
    manager.closeCallToastNotification('', sipSessionId);
    tellCalling(context);
    letGo(context, sipSessionId);
    return;
  }
  if (letGo(context, sipSessionId)) context.sipContextExcluded[sipSessionId] = true;
  if (context.MDWCallState === 'Dialing') manager.sendOnUpdateCommunication(id, 'DialingDone');
  tellCalling(context);
}

/** The host has been told that the call is dialled: now it rings. */
export function tellCalling({ id, manager, MDWCallState }: CConversationContext): void {
  if (MDWCallState === 'DialingDone') manager.sendOnUpdateCommunication(id, 'Calling');
}

/** False when the call keeps the session. */
function letGo(context: CConversationContext, sipSessionId: string): boolean {
  if (context.joinConferenceRequested || context.addAudioRequested) {
    context.addAudioRequested = false;
    return false;
  }
  awaitSession(context);
  delete context.manager.sipContextsStorage[sipSessionId];
  return true;
}

/** Has the server answer on the main device, once. False when it doesn't ring there for a conference. */
export function answerOnMainDevice(context: CConversationContext): boolean {
  const { id, manager, conversation } = context;
  if (context.automaticAnwserCallForJoinConfRequestIsOnGoing) return false;
  if (!conversation?.call.bix_conference || !ringsOnMainDevice(context)) return false;
  manager.rcc_takeCall({ callId: id, deviceId: manager.me.local.mainDevice }, AUTOMATIC_ANSWER);
  context.automaticAnwserCallForJoinConfRequestIsOnGoing = true;
  return true;
}
