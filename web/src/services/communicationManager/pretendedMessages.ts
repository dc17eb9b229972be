import type { CCall, CCallLeg } from '../../infrastructure/model/conversation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import { releaseDevices } from './devices';

/*
 * Messages that the server hasn't sent, or can't send any more, are played as if it had. Such a message takes the whole road
 * through members, context, audio and events before the function returns. Conversation and context may be gone then.
 */

/** Ends a leg as if the server had told that it is dropped. `overridePhone` is the number of the device that had it. */
export function pretendLegDropped(
  { library }: CCommunicationManager,
  { id, owner }: CCall,
  { id: legId, particId, userid = '', creator = '', type }: CCallLeg,
  overridePhone = '',
): void {
  library.server.simulateLegDropped(id, particId, legId, owner, userid, creator, overridePhone, type);
}

export class PretendedMessages extends ManagerPart<CCommunicationManager> {
  /**
   * Ends the user's audio in a call. The conversation goes on if he has something else open there, or if it is his own
   * conference and somebody else is in it. Otherwise the whole conversation ends.
   */
  endOwnAudio(callId: string): void {
    const { manager } = this;
    const { library, root } = manager;
    const call = library.conversations.getCall(callId);
    const leg = call?.getMyLeg('audio');
    if (!call || !leg) return;
    const context = manager.getConversationContext(callId);
    if (!context || !(context.goesOnWithoutAudio || this.#goesOn(call))) {
      library.server.forceSimulateOnEndConversationForDefenseCases(callId);
      return;
    }
    releaseDevices(context, 'active');
    pretendLegDropped(manager, call, leg, root.startedManager('localSipManager')?.localDeviceNumber);
  }

  /** Whether the user's own conference goes on. The server still tells its owner of it, and then only what is new there. */
  #goesOn(call: CCall): boolean {
    const { me } = this.manager;
    const isOthers = (leg: CCallLeg) => leg.type !== 'recording' && !me.owns(leg);
    return call.bix_conference === true && me.ownsCall(call) && Object.values(call.legs).some(isOthers);
  }
}
