import { operation } from '../../../infrastructure/operation';
import { isCutShort, type ServiceError } from '../../../infrastructure/outcome';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { softphoneOf } from '../softphone/sessionRecords';
import { expectCallBack, expectNoCallBack } from './automaticAnswer';
import { blockOf } from './blockedDevices';
import { failDialing } from './commonSteps';

/** A call that rings for somebody else. */
interface PickedUp {
  /** The number of whoever the call rings for. */
  readonly remoteParty?: string;
  readonly remoteCallRef?: string;
  /** The device on which the user takes the call. */
  readonly deviceId?: string;
  /** The exchange answers the call on that device. */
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
    // The device may be the softphone of the user's computer, where that is his main device.
    const isOnComputer = () => target === local.mainDevice && manager.isQUIBEL_ModeCurrentlyUsed();
    const failed = (error: ServiceError) => {
      // A lost answer shows late: by then the softphone may be waiting for another call.
      if (isCutShort(error)) return;
      if (isOnComputer()) softphoneOf(manager)?.SetAutoTakeCall(false);
      else expectNoCallBack(manager, target);
    };
    const refused = manager.answered({ service: 'ZukCommunicationManagement', operation: 'pickup', failed });
    // The server may not tell who was called first, but it tells that the user is in a call.
    const answered = manager.unlessCalled(manager.me.login ?? '', undefined, refused);
    manager.library.zukProtocol.pickUpCall(remoteCallRef, target, remoteParty, autoAnswer, answered);
    if (!autoAnswer) return;
    if (isOnComputer()) manager.SetAutoTakeCallWithDefenseControl();
    else expectCallBack(manager, target);
  }
}
