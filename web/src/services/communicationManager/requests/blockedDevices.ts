import type { CCommunicationManager } from '..';
import { hasService } from '../legs';

interface Tested {
  /** The id of a call that doesn't count. */
  readonly except?: string;
  /** A call that is held there and can't be retrieved blocks the device. */
  readonly held?: boolean;
  /** A call with a service blocks the device. */
  readonly service?: boolean;
}

/** Why a device of the user's can't take a call now, if so. Calls whose device isn't known count as on one device. */
export function blockOf(
  { conversationContexts }: CCommunicationManager,
  deviceId: string | undefined,
  { except, held = true, service = true }: Tested = {},
): 'ACTION_FORBIDDEN_ALREADY_HOLD_CALL_ON_CURRENT_DEVICE' | 'OPERATION_IMPOSSIBLE_WITH_A_SERVICE' | undefined {
  for (const { id, conversation, connectedDevice, audioFsm, localParticipantCapabilities } of Object.values(
    conversationContexts,
  )) {
    if (!conversation || id === except || (connectedDevice || '') !== (deviceId || '')) continue;
    const isStuck = audioFsm.current === 'OnHold' && !localParticipantCapabilities.ableToRetrieve;
    if (held && isStuck) return 'ACTION_FORBIDDEN_ALREADY_HOLD_CALL_ON_CURRENT_DEVICE';
    if (service && hasService(conversation.call)) return 'OPERATION_IMPOSSIBLE_WITH_A_SERVICE';
  }
  return undefined;
}
