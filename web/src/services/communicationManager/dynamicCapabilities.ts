import type { CCall } from '../../infrastructure/conversation';
import type { CConversationContext } from './context';

/** Works out what the user can do in a communication, and tells the host when that has changed. */
export function evaluateCapabilities(context: CConversationContext, call: CCall): void {
  context.manageDynamicCapabilityAbleToMakeIMEscalation(call);
}

/** Whether messages can be added to the call. */
export function evaluateIMEscalation(_context: CConversationContext, _call: CCall | undefined): void {}
