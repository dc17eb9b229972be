import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { mainDeviceState } from '../devices';

/**
 * The two ways in which the computer of a PYX user takes his calls. Both answer false on a phone. With a call id they tell
 * whether that call runs so.
 */
export class ComputerModes extends ManagerPart<CCommunicationManager> {
  /** His main device is the computer's softphone. */
  @operation({ names: ['callId'], answer: false })
  isQUIBEL_ModeCurrentlyUsed(callId?: string): boolean {
    return this.#isUsed('SIP', 'SOFTPHONE', callId);
  }

  /** His desk phone's calls come to the computer. */
  @operation({ names: ['callId'], answer: false })
  isNomadic_sipModeCurrentlyUsed(callId?: string): boolean {
    return this.#isUsed('NOMADIC_SIP', 'DESKPHONE', callId);
  }

  #isUsed(mode: string, deviceType: string, callId: string | undefined): boolean {
    const { manager } = this;
    const { isPyx, local } = manager.me;
    const routing = manager.root.startedManager('routingManager');
    if (!isPyx || routing?.getPersonalComputerMode() !== mode || !routing.isComputerRoutingModeSelected()) return false;
    if (local.getDataOfThisDevice(local.mainDevice)?.type !== deviceType) return false;
    if (!callId) return true;
    const context = manager.getConversationContext(callId);
    return !!context && !!mainDeviceState(context);
  }
}

export function isAtComputer(manager: CCommunicationManager): boolean {
  return manager.isNomadic_sipModeCurrentlyUsed() || manager.isQUIBEL_ModeCurrentlyUsed();
}
