import type { CCall, CCallLeg } from '../../infrastructure/model/conversation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import { releaseDevices } from './devices';

/*
 * What the server hasn't said, or no longer can, is played as if it had: it takes the whole road through members, context,
 * audio and events before the call returns. Conversation and context may be gone then.
 */

/** Ends a leg. Its medium is its type, and nobody's number stands for the one that it reached, unless given. */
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
   * Ends the user's audio in a call that has some. What else is open there goes on, and his own conference while somebody else
   * is in it; otherwise the whole conversation ends.
   */
  endOwnAudio(callId: string): void {
    const { manager } = this;
    const { library, root } = manager;
    const call = library.conversations.getCall(callId);
    const leg = call?.getMyId('audio');
    if (!call || !leg) return;
    const context = manager.getConversationContext(callId);
    if (!context || !(context.goesOnWithoutAudio || this.#goesOn(call))) {
      library.server.forceSimulateOnEndConversationForDefenseCases(callId);
      return;
    }
    releaseDevices(context, 'active');
    pretendLegDropped(manager, call, leg, root.startedManager('localSipManager')?.localDeviceNumber);
  }

  /** The server goes on telling its owner of a conference, and then only what is new in it. */
  #goesOn(call: CCall): boolean {
    const { me } = this.manager;
    const isOthers = (leg: CCallLeg) => leg.type !== 'recording' && !me.owns(leg);
    return call.bix_conference === true && me.ownsCall(call) && Object.values(call.legs).some(isOthers);
  }
}
