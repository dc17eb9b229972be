import { operation } from '../../../infrastructure/operation';
import { randomIntFromInterval } from '../../../infrastructure/utils';
import type { CallBackRequest } from '../../../infrastructure/ZUK/ZUKCallBackRequest';
import { isSameParty, loginText } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import type { CallbackWish } from '../events';
import { needCallRef } from './commonSteps';

const SERVICE = 'ZukCallBackRequest';
const KINDS: readonly unknown[] = ['ON_FREE_SET', 'ON_NO_ANSWER', 'ON_BUSY'];

/** Wishes to be called back: those that others have left for the user, and his own. */
export class CallbackRequests extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { jebEvents } = manager.library;
    const update = () => {
      if (!manager.me.isPyx) return;
      this.getCallbackRequests(`QOR_MDW_getCallbackRequests_${randomIntFromInterval(1, 1_000_000_000)}`);
    };
    manager.hear(manager.root.connectManager, 'onConnectionMgr_ConnectSuccess', update);
    manager.hear(jebEvents, 'onEventSummaryUpdated', (_missed, _voice, count, _fax, _wait, isResynchronization) => {
      if (count >= 0 && !isResynchronization) update();
    });
  }

  /** Reads what others have left, and tells the host what has changed. */
  @operation({ names: ['requestId'], called: true })
  getCallbackRequests(requestId?: string): void {
    const { manager } = this;
    const answered = manager.answered({ service: SERVICE, isRepeated: true }, (requests?: CallBackRequest[]) =>
      this.#take(requests ?? [], requestId),
    );
    manager.library.zukProtocol.getCallbackRequests(({ error, callbackRequestsArray }) =>
      answered(error, callbackRequestsArray),
    );
  }

  /** Whoever is called and can't speak now is to call back. The call ends then. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  requestCallbackForCall({ callId }: { callId?: string }, _requestId?: string): void {
    const { manager } = this;
    if (!callId) this.manager.refuse('MISSING_CALLID_PARAMETER', 'requestCallbackForCall() called without callId !');
    const callRef = needCallRef(manager, callId);
    const request = { service: 'ZukRESTTelephony', comment: failed('requestCallbackForCall') };
    const answered = manager.answered(request, () => void manager.releaseCall(callId));
    manager.library.zukProtocol.requestCallbackForCall(callRef, ({ error }) => answered(error));
  }

  /** Asks somebody to call back, without a call. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  requestCallbackInFreeState({ calleeNumber }: { calleeNumber?: string }, _requestId?: string): void {
    const { manager } = this;
    if (!calleeNumber) {
      const comment = 'requestCallbackInFreeState() called without calleeNumber !';
      this.manager.refuse('MISSING_CALLEE_NUMBER_PARAMETER', comment);
    }
    const request = { service: SERVICE, comment: failed('requestCallbackInFreeState') };
    manager.library.zukProtocol.requestCallbackInFreeState(calleeNumber, manager.answered(request));
  }

  /** Deletes a wish that somebody has left, or all. The list changes when the server tells so. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  deleteCallBackRequest(
    {
      deleteAll,
      callbackToDelete,
    }: { deleteAll?: boolean; callbackToDelete?: { requesterPhoneNumber?: string; cbrType?: string } },
    requestId?: string,
  ): void {
    const { manager } = this;
    const { zukProtocol } = manager.library;
    const request = { service: SERVICE, comment: failed('deleteCallBackRequest') };
    if (deleteAll) {
      zukProtocol.deleteAllCallBackRequests(manager.answered(request));
      return;
    }
    if (!callbackToDelete) return;
    const { requesterPhoneNumber, cbrType } = callbackToDelete;
    if (!requesterPhoneNumber) {
      const comment = 'deleteCallBackRequest() called without requesterPhoneNumber !';
      this.manager.refuse('MISSING_REQUESTERPHONENUMBER_PARAMETER', comment);
    }
    if (!cbrType || !KINDS.includes(cbrType)) {
      this.manager.refuse('INVALID_CBR_TYPE_PARAMETER', `deleteCallBackRequest() called with the cbrType ${cbrType} !`);
    }
    const deleted = manager.answered(request, () =>
      manager.announce('onComMg_callbackRequestDeleted', [{ requestId, callbackDeleted: callbackToDelete }]),
    );
    zukProtocol.deleteCallBackRequest(requesterPhoneNumber, cbrType, deleted);
  }

  #take(requests: readonly CallBackRequest[], requestId: string | undefined): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    const known = manager.comMgr_callbackRequestsList;
    const told = requests.flatMap(({ type: cbrType, phoneNumber, login }): CallbackWish[] => {
      const requester = participantManager.party(phoneNumber, loginText(login));
      const requesterParticipant = requester && participantManager.serializeParticipant(requester);
      return requesterParticipant ? [{ cbrType, requesterParticipant }] : [];
    });
    /** The servers may have said since who somebody is. */
    const isOne = ({ requesterParticipant: { userid, phoneNumber, login } }: CallbackWish, other: CallbackWish) =>
      isSameParty(participantManager.party(userid, phoneNumber, loginText(login)), other.requesterParticipant);
    for (const callbackAdded of told) {
      if (Object.values(known).some((wish) => isOne(wish, callbackAdded))) continue;
      const { userid, phoneNumber, login } = callbackAdded.requesterParticipant;
      known[userid || phoneNumber || login || ''] = callbackAdded;
      manager.announce('onComMg_callbackRequestAdded', [{ callbackAdded }]);
    }
    for (const [key, callbackDeleted] of Object.entries(known)) {
      if (told.some((wish) => isOne(callbackDeleted, wish))) continue;
      delete known[key];
      manager.announce('onComMg_callbackRequestDeleted', [{ requestId, callbackDeleted }]);
    }
  }
}

function failed(operation: string): string {
  return `${operation} request failed due to ZUK Web Service error`;
}
