import { freshTime } from '../../infrastructure/ids';
import type { JebEvents } from '../../infrastructure/jebEvents';
import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import { isUnanswered, type ServiceError } from '../../infrastructure/outcome';
import { CCOMMONError, type CZUKError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { PendingRequest } from '../pendingRequests';
import type { CRoutingManager } from '.';
import type { PreparationRequest } from './deskSharing';
import { ROUTING_MGR_REQUESTNAME_DESKSHARING_PUTOUT as LINKED } from './requestIds';

export interface PutOutRequest extends PendingRequest {
  readonly apiName: 'putOutOfService';
  readonly apiParams: { readonly deviceId: string };
  /** The request id of the change of routes that waits until the device is out of service. */
  readonly addInfos: { readonly linkedId?: string };
}

/** Milliseconds until a request has failed, and until a lost answer is asked for again. */
const LONGEST_PUT_OUT = 10_000;
const REPETITION = 5000;

/** Putting a desk set out of service, for its own sake or for a desk-sharing user's change of routes that waits for it. */
export class OutOfService extends ManagerPart<CRoutingManager> {
  override start(): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    manager.hear(manager.library.jebEvents, 'onDeviceStateModified', (device) => this.#followDevice(device));
    // After a break of the connection only this event tells a new state: the server doesn't push it again.
    manager.hear(participantManager, 'onParticipantMgr_localParticipantChange', () => {
      const { localParticipant } = participantManager;
      const { participant, mainDevice: deviceId } = localParticipant;
      const state = localParticipant.getDataOfThisDevice(deviceId)?.state;
      const isAwaited = state === 'OUT_OF_SERVICE' && manager.pendingApiRequests.all('putOutOfService').length > 0;
      if (isAwaited) this.#followDevice({ loginName: participant?.login ?? '', deviceId, state });
    });
  }

  /** Puts a desk set out of service. The host hears of the success once the server has told the device's new state. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  putOutOfService(jsonObj?: { deviceId?: string }, givenId?: string): void {
    const { pendingApiRequests, root } = this.manager;
    const deviceId = jsonObj?.deviceId;
    if (!deviceId) {
      const comment = "putOutOfService called without JSON object with key 'deviceId'";
      this.manager.refuse('MISSING_IDENTIFIER_PARAMETER', comment);
    }
    const apiName = 'putOutOfService';
    const requestId = givenId || `QOR_MDW_${apiName}_${freshTime()}`;
    const linkedId = requestId.startsWith(LINKED) ? requestId.slice(LINKED.length) : undefined;
    const { localParticipant } = root.participantManager;
    const state = localParticipant.getDataOfThisDevice(deviceId)?.state;
    if (state === 'OUT_OF_SERVICE' && linkedId === undefined) {
      this.manager.announce('onRoutingMgr_RequestSuccess', [{ requestId, apiName, deviceId, state }]);
      return;
    }
    if (!localParticipant.isPyxDesksharingUser()) {
      const comment = 'The logged in user is not a desksharing PYX user!';
      this.manager.refuse('LOGGED_USER_NOT_PYX_USER', comment, { requestId });
    }
    const request: PutOutRequest = { requestId, apiName, apiParams: { ...jsonObj, deviceId }, addInfos: { linkedId } };
    if (pendingApiRequests.findEqual(apiName, request.apiParams)) {
      const comment = `${apiName} of ${deviceId} already in progress`;
      this.manager.refuse('PUTOUTOFSERVICE_IN_PROGRESS', comment, { requestId });
    }
    const linkedExpired = () => this.manager.preparationExpired(request, linkedId);
    pendingApiRequests.file(request, LONGEST_PUT_OUT, linkedId === undefined ? undefined : linkedExpired);
    const waiting = this.manager.getPreparation(linkedId);
    if (waiting) waiting.state = 'PUTOUTOFSERVICE_ONGOING';
    this.#ask(request);
  }

  /**
   * When the answer gets lost the server is asked once more, but not after it has told the new state: the user may have
   * signed in at another desk since.
   */
  #ask(request: PutOutRequest, isAgain = false): void {
    const { manager } = this;
    const { requestId, apiParams } = request;
    const { deviceId } = apiParams;
    const isAwaited = () => manager.pendingApiRequests.get(requestId) === request;
    const askAgain = continued(manager, () => {
      if (isAwaited()) this.#ask(request, true);
    });
    const answered = continued(manager, (error?: ServiceError) => {
      if (!error) logger.info(this.logCategory, `The server puts ${deviceId} out of service`);
      else if (!isAwaited()) {
        logger.warn(this.logCategory, `${requestId} has failed, but nobody waits for it any more`);
      } else if (isUnanswered(error) && !isAgain) manager.later(REPETITION, 'putOutOfService', askAgain);
      else {
        manager.pendingApiRequests.complete(requestId);
        const comment = `Not able to put the phone set ${deviceId} out of service`;
        const label = 'ERROR_PUTOUTOFSERVICE_PHONESET';
        const explain = (report: CZUKError) => report.setCalledApiParameters(apiParams);
        manager.reportService(error, { service: 'ZukTelephony', explain, label, comment, requestId });
      }
    });
    manager.library.zukProtocol.putOutOfService(deviceId, answered, requestId);
  }

  #followDevice({ loginName, deviceId, state }: JebEvents['onDeviceStateModified'][0]): void {
    const { manager } = this;
    const { pendingApiRequests } = manager;
    const { localParticipant } = manager.root.participantManager;
    const isMainDevice = loginName === localParticipant.participant?.login && deviceId === localParticipant.mainDevice;
    if (!isMainDevice || !localParticipant.isPyxDesksharingUser()) return;
    const latest = <R extends PreparationRequest | PutOutRequest>(requests: R[]) =>
      requests.filter(({ apiParams }) => apiParams.deviceId === deviceId).at(-1);
    const putOut = latest(pendingApiRequests.all('putOutOfService'));
    const waiting = latest(pendingApiRequests.all('gotoPyxDesksharingNomadicInitMiniUA'));
    if (!putOut && !waiting) {
      logger.debug(this.logCategory, 'No request associated to the event onDeviceStateModified');
      return;
    }
    const linkedId = putOut?.addInfos.linkedId;
    if (putOut && state === 'OUT_OF_SERVICE') {
      const { requestId, apiName } = putOut;
      pendingApiRequests.complete(requestId);
      if (linkedId !== undefined) {
        manager.initMiniUa(linkedId);
        return;
      }
      manager.announce('onRoutingMgr_RequestSuccess', [{ requestId, apiName, deviceId, state }]);
    } else if (putOut && linkedId !== undefined) {
      this.#reportFailure(putOut, waiting);
      return;
    }
    manager.applyPyxDesksharingRoutes();
  }

  /** Tells the host that the device is still in service. The request itself stays until its time is over. */
  #reportFailure({ requestId, apiParams }: PutOutRequest, waiting: PreparationRequest | undefined): void {
    const error = CCOMMONError.getNewInstance();
    if (waiting) {
      this.manager.pendingApiRequests.complete(waiting.requestId);
      error.setCalledApi(waiting.apiName);
      error.setCalledApiParameters(waiting.apiParams);
    }
    const comment = `Failure to put out of service device id ${apiParams.deviceId}`;
    this.manager.report(error, { label: 'ERROR_PUTOUTOFSERVICE_DEVICE', comment, requestId });
  }
}
