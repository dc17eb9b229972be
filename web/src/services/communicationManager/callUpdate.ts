import type { CCall, CCallLeg } from '../../infrastructure/conversation';
import type { CConversationContext } from './context';

/** The server tells what has changed in a call: its own members, and the legs, dropped ones included. */
export function updateCommunication(context: CConversationContext, call: CCall, legs: readonly CCallLeg[]): void {
  context.generateEventForAudioFSM(call, legs);
  context.checkParticipantsStatusChange(call, legs);
  context.checkRecordingStatusChange(call);
  context.checkDynamicCapabilitiesChange(call, legs);
}
