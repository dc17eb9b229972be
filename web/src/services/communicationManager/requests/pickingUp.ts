import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { softphoneOf } from '../softphone/sessionRecords';
import { expectCallBack, expectNoCallBack } from './automaticAnswer';
import { blockOf } from './blockedDevices';
import { failDialing } from './commonSteps';

/** A call that rings for somebody else. */
interface PickedUp {
  /** His number. */
  readonly remoteParty?: string;
  readonly remoteCallRef?: string;
  /** Where the user takes it. */
  readonly deviceId?: string;
  /** The exchange answers it there. */
  readonly autoAnswer?: boolean;
}

/** Taking calls that ring for others. */
export class PickingUp extends ManagerPart<CCommunicationManager> {
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  callPickUp({ remoteParty, remoteCallRef = '', deviceId, autoAnswer }: PickedUp, _requestId?: string): void {
    const { manager } = this;
    const { isPyx, local } = manager.me;
    const target = deviceId || (isPyx && (local.dialFrom || local.mainDevice));
    if (!remoteParty || !target) {
      const comment = 'pickup() called without remoteParty or deviceId!';
      this.manager.refuse('MISSING_REMOTE_PARTY_OR_DEVICEID_PARAMETER', comment);
    }
    const block = blockOf(manager, target);
    if (block) failDialing(manager, block);
    // The softphone of his computer may be his phone itself.
    const isOnComputer = () => target === local.mainDevice && manager.isQUIBEL_ModeCurrentlyUsed();
    const failed = () => {
      if (isOnComputer()) softphoneOf(manager)?.SetAutoTakeCall(false);
      else expectNoCallBack(manager, target);
    };
    const answered = manager.answered({ service: 'ZukCommunicationManagement', operation: 'pickup', failed });
    manager.library.zukProtocol.pickUpCall(remoteCallRef, target, remoteParty, autoAnswer, answered);
    if (!autoAnswer) return;
    if (isOnComputer()) manager.SetAutoTakeCallWithDefenseControl();
    else expectCallBack(manager, target);
  }
}
