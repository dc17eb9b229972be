/*
 * Builds the operations that hold, retrieve and alternate a call, and decides for each request
 * whether the softphone or the exchange carries it out. `row` wraps the common path around what an
 * `Action` describes: check the ids, look for an obstacle, use the softphone's session if there is
 * one, else find the user's leg and ask the exchange. Hold has a detour: with no device in the leg
 * it asks the exchange, notes the answer in the leg and starts over. The code relies on
 * `manager.refuse` not returning.
 */
import { logger } from '../../../infrastructure/logging';
import { continued, operationsOf } from '../../../infrastructure/operation';
import type { TelephonicCall } from '../../../infrastructure/records/telephonicState';
import { CCOMMONError } from '../../errorsHandler';
import type { ErrorLabel } from '../../labels';
import type { CCommunicationManager } from '..';
import { activeDevice } from '../devices';
import { hasService } from '../legs';
import { softphoneOf } from '../softphone/sessionRecords';
import { softphoneSession } from '../softphone/sipLink';
import { blockOf } from './blockedDevices';
import { unlessDone } from './commonSteps';

/** A communication, named by the server's id or, where it has none, by the softphone's. */
interface Named {
  readonly callId?: string;
  readonly sipSessionId?: string;
}

/**
 * What differs between the three operations. `label` and `comment` describe a failure at the
 * exchange and play no part on the softphone's way.
 */
interface Action {
  /** The softphone's command. That of the exchange has the operation's name. */
  readonly command: 'HoldCall' | 'ResumeCall';
  readonly label: ErrorLabel;
  readonly comment: string;
  /** Ends the operation when something is in its way. */
  readonly check?: (callId: string | undefined) => void;
  /** What is done when it isn't known on which device the user is. */
  readonly findDevice?: (named: Named, requestId?: string) => void;
  /**
   * Lets the operation through on the phones in `BY_HAND`.
   */
  readonly isForAllPhones?: true;
}

/** Desk phones on which calls are put on hold by hand only. */
const BY_HAND = ['KDX4410', 'KDX4470'];

/** Putting a call aside, and taking it back. */
export function holdingOperations(manager: CCommunicationManager) {
  // `name` is also the name of the method called on `zukProtocol`, so the two have to stay the
  // same.
  const row = (name: 'holdCall' | 'retrieveCall' | 'alternateCall', action: Action) => {
    const { command, label, comment, check, findDevice, isForAllPhones } = action;
    const does = (named: Named, requestId?: string): void => {
      const { callId, sipSessionId } = named;
      if (!callId && !sipSessionId) {
        manager.refuse('MISSING_CALLID_PARAMETER', `${name}() called without callId and without sipSessionId!`);
      }
      // Comes before the way is chosen, so an obstacle stops softphone calls too. The call id is
      // undefined when the host has named a session only.
      check?.(callId);
      const context = manager.getConversationContext(callId);
      // The call id goes first: with a call id and "sip7", the session comes from the call's
      // context and "sip7" is ignored. With "sip7" alone, that is used as it is, without a
      // context.
      const session = callId ? context && softphoneSession(context) : sipSessionId;
      if (session) {
        softphoneOf(manager)?.[command](session);
        return;
      }
      // Without a leg both values fall back: no device, and an empty call reference that is never
      // sent, because the branches below need a device first.
      const { device_id: deviceId, wuz_call_ref: callRef = '' } = manager.myAudio(callId) ?? {};
      const { subType = '' } = manager.me.local.getDataOfThisDevice(deviceId) ?? {};
      // Only a missing device is looked up. A phone in `BY_HAND` is known, so it ends with the
      // warning.
      if (!deviceId && findDevice) findDevice(named, requestId);
      else if (!deviceId || (!isForAllPhones && BY_HAND.includes(subType))) {
        logger.warn(
          manager.logCategory,
          `${name} ends : the user is on the device ${deviceId} ${subType} in ${callId}`,
        );
      } else {
        const answered = manager.answered({ service: 'ZukTelephony', label, comment });
        // When an answer is lost, the request is repeated and may be refused because it has been
        // done. `unlessDone` goes by the change of the user's audio to tell that from a failure.
        manager.library.zukProtocol[name](deviceId, callRef, unlessDone(manager, callId, answered));
      }
    };
    return { names: ['jsonObj', 'requestId'], called: true, logged: true, does } as const;
  };

  const refuseService = (callId: string | undefined) => {
    const call = manager.library.conversations.getCall(callId);
    const text = 'holdCall() : Action impossible because you are connected to a service.';
    if (call && hasService(call)) manager.refuse('OPERATION_IMPOSSIBLE_WITH_A_SERVICE', text);
  };

  const refuseBlocked = (callId: string | undefined) => {
    const context = manager.getConversationContext(callId);
    // The call that is to be taken back doesn't count as being in its own way.
    const block = context && blockOf(manager, context.connectedDevice, { except: callId });
    if (block) manager.refuse(block, RETRIEVING[block]);
  };

  /** The exchange knows where the user speaks. */
  const holdWhereActive = (named: Named, requestId?: string) => {
    // An answer without calls counts as an empty list.
    const hold = continued(manager, (calls: TelephonicCall[] = []) => {
      // Read when the answer has come, since the leg may have changed or gone meanwhile.
      const leg = manager.myAudio(named.callId);
      const deviceId = activeDevice(calls, leg?.wuz_call_ref);
      if (!leg || !deviceId) {
        const text = 'holdCall() : Action impossible because we cannot determine the current active device';
        manager.refuse(CCOMMONError.getNewInstance(), text, { label: 'HOLD_ACTION_FAILED' });
      }
      // Has to be set before `holdCall` runs again. Otherwise that run would find no device either
      // and ask the exchange once more, without end.
      leg.device_id = deviceId;
      manager.holdCall(named, requestId);
    });
    manager.library.zukProtocol.getTelephonicState(hold);
  };

  return operationsOf(manager, {
    holdCall: row('holdCall', {
      command: 'HoldCall',
      label: 'HOLD_ACTION_FAILED',
      comment: 'Not able to put on hold the call',
      check: refuseService,
      findDevice: holdWhereActive,
    }),
    retrieveCall: row('retrieveCall', {
      command: 'ResumeCall',
      label: 'RETRIEVE_ACTION_FAILED',
      comment: 'Not able to retrieve the call',
      check: refuseBlocked,
    }),
    /** Goes over to the other one of two calls. */
    alternateCall: row('alternateCall', {
      command: 'ResumeCall',
      label: 'ALTERNATE_ACTION_FAILED',
      comment: 'Not able to alternate the call',
      isForAllPhones: true,
    }),
  });
}

/** Why a call can't be taken back on its device. */
const RETRIEVING = {
  ACTION_FORBIDDEN_ALREADY_HOLD_CALL_ON_CURRENT_DEVICE:
    'retrieveCall() called but there is already an hold call on the current device. ==> Action forbidden !',
  OPERATION_IMPOSSIBLE_WITH_A_SERVICE:
    'retrieveCall() : Action impossible because the target device is already connected to a service.',
};
