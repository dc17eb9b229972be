import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/**
 * The two ways in which the computer of a PYX user takes his calls. No phone's user is ever in one. With a call id it is
 * asked whether that call runs so.
 */
export class ComputerModes extends ManagerPart<CCommunicationManager> {
  /** His main device is the computer's softphone. */
  @operation({ names: ['callId'], answer: false })
  isQUIBEL_ModeCurrentlyUsed(_callId?: string): boolean {
    return false;
  }

  /** His desk phone's calls come to the computer. */
  @operation({ names: ['callId'], answer: false })
  isNomadic_sipModeCurrentlyUsed(_callId?: string): boolean {
    return false;
  }
}
