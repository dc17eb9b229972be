/*
 * Moves the user's audio in a running call to another of his devices. Once the checks are passed,
 * the exchange is asked through the web services, or with older versions the session server
 * through the call's leg. When the exchange doesn't find the leg on the device named, its own
 * state is fetched and the move is tried once more from the device found there. Other failures,
 * and a failed second try, are reported through the manager.
 */
import { logger } from '../../../infrastructure/logging';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import type { TelephonicCall } from '../../../infrastructure/records/telephonicState';
import { CZUKDisconnectedError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { activeDevice } from '../devices';
import { keepCellularCallPrivate } from '../softphone/cellularCall';
import { blockOf } from './blockedDevices';

/** A call's way from one of the user's devices to another. */
interface Move {
  readonly callRef: string;
  /**
   * The exchange looks for the leg on this device. It comes from the middleware's leg at first,
   * and from the exchange's state in the second try; the other two fields stay the same.
   */
  readonly from: string;
  readonly to: string;
}

const REQUEST = { service: 'ZukTelephony', comment: 'Not able to switch the call to another device' };

/** Taking a call on to another device. */
export class Switching extends ManagerPart<CCommunicationManager> {
  @operation({ names: ['callId', 'switchTo', 'requestId'], called: true, logged: true })
  switchDevice(callId: string, switchTo: string, _requestId?: string): void {
    const { manager } = this;
    const { library, root } = manager;
    keepCellularCallPrivate(manager);
    // The call to be moved is excepted, or it could stand in its own way. The code counts on
    // `refuse` not returning, as nothing else keeps a refused move from going on.
    const block = blockOf(manager, switchTo, { except: callId });
    if (block) this.manager.refuse(block, `switchDevice() : another call is in the way on the device ${switchTo}`);
    const isByExchange = library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8_1();
    // Only the exchange needs the web services, so without them older versions can still move the
    // call.
    if (isByExchange && root.connectManager.zukConnectionState !== 'loggedin') {
      const comment = "switchDevice() : the web services can't be reached";
      this.manager.refuse(CZUKDisconnectedError.getNewInstance(), comment, { label: 'ZUK_DISCONNECTED' });
    }
    const leg = manager.myAudio(callId);
    if (!leg) logger.warn(this.logCategory, `The user has no audio in ${callId} that could be switched`);
    else if (isByExchange) {
      const { wuz_call_ref: callRef = '', device_id: from = '' } = leg;
      this.#move({ callRef, from, to: switchTo });
    } else library.conversations.getCall(callId)?.modifyLeg('switch_device', [leg.id], switchTo);
  }

  /** Given a first failure, this is the second and last try. */
  #move(move: Move, failure?: ServiceError): void {
    const { manager } = this;
    const answered = continued(this, (error?: ServiceError) => {
      if (!error) return;
      // `failure` also serves as the mark of the second try: when it is set, another "Leg not
      // found" is reported rather than looked into, and so the two methods can't call each other
      // endlessly.
      const isElsewhere = error.resultCode === 'ERROR_SERVICE' && error.comment.includes('Leg not found');
      if (isElsewhere && !failure) this.#moveFromActive(move, error);
      else manager.reportService(error, REQUEST);
    });
    manager.library.zukProtocol.switchDevice(move.callRef, move.from, move.to, answered);
  }

  /** The user has changed his device meanwhile. */
  #moveFromActive(move: Move, failure: ServiceError): void {
    const { manager } = this;
    const moveAgain = continued(this, (calls?: TelephonicCall[]) => {
      if (!calls) throw new Error('The exchange does not say on which device the user speaks');
      // If the leg says mobile but the exchange has the call on 65000, this gives 65000, and a
      // move to desk1 is asked for again from there. If it gives nothing, there is no better
      // starting point and the first failure is reported.
      const from = activeDevice(calls, move.callRef, move.from);
      // He has been moved, and the exchange's answer got lost.
      if (from === move.to) return;
      if (from) this.#move({ ...move, from }, failure);
      else manager.reportService(failure, REQUEST);
    });
    manager.library.zukProtocol.getTelephonicState(moveAgain);
  }
}
