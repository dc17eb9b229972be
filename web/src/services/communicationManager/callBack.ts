import type { CConversationContext } from './context';
import { SIP_NOT_YET_DEFINED } from './sipLink';

/**
 * The user has asked for a call, and the server first calls the phone's own softphone for it: that call is answered for
 * him. Its session then counts no more, unless the user comes into a conference or adds audio with it. `toldBy` is who has
 * shown that it is such a call: the server's update, or the softphone's ringing.
 */
export function acceptCallBack(
  context: CConversationContext,
  sipSessionId: string,
  toldBy: 'server' | 'softphone',
): void {
  const { id, manager } = context;
  manager.root.startedManager('localSipManager')?.AcceptCall(sipSessionId);
  const tellCalling = () => {
    if (context.MDWCallState === 'DialingDone') manager.sendOnUpdateCommunication(id, 'Calling');
  };
  if (toldBy === 'server') {
    manager.closeCallToastNotification('', sipSessionId);
    tellCalling();
    letGo(context, sipSessionId);
    return;
  }
  if (letGo(context, sipSessionId)) context.sipContextExcluded[sipSessionId] = true;
  if (context.MDWCallState === 'Dialing') manager.sendOnUpdateCommunication(id, 'DialingDone');
  tellCalling();
}

/** False when the call keeps the session. */
function letGo(context: CConversationContext, sipSessionId: string): boolean {
  if (context.joinConferenceRequested || context.addAudioRequested) {
    context.addAudioRequested = false;
    return false;
  }
  context.SIPSessionId = SIP_NOT_YET_DEFINED;
  delete context.manager.sipContextsStorage[sipSessionId];
  return true;
}
