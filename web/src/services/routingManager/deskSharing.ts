import type { GoOut } from '../../infrastructure/changes';
import { freshTime } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import type { Route } from '../../infrastructure/records/routing';
import { CCOMMONError, CTimeOutError } from '../errorsHandler';
import type { ErrorLabel } from '../labels';
import { ManagerPart } from '../managerParts';
import type { PendingRequest } from '../pendingRequests';
import { VIDEO_DEVICE } from '../softphoneDevices';
import type { CRoutingManager, PendingRouting } from '.';
import type { KnownRouting } from './knownRouting';
import {
  ROUTING_MGR_REQUESTNAME_DESKSHARING_RESTART as RESTART,
  ROUTING_MGR_REQUESTNAME_DESKSHARING_STOP as STOP,
  ROUTING_MGR_REQUESTNAME_DESKSHARING_TIMEOUT as TIMEOUT,
} from './requestIds';
import {
  isPresentationRouteNomadic,
  isPresentationRouteOnNomadicGsm,
  presentationRouteOnPersonalComputer,
} from './routes';
import type { RouteChange } from './settingRoutes';

/** A change of routes that waits for the mini user agent. */
export interface PreparationRequest extends PendingRequest {
  readonly apiName: 'gotoPyxDesksharingNomadicInitMiniUA';
  readonly apiParams: RouteChange & { readonly deviceId: string };
  readonly goOut: GoOut;
  state: 'INIT' | 'PUTOUTOFSERVICE_ONGOING' | 'STARTMINIUA_ONGOING';
}

const PREPARATION = 'gotoPyxDesksharingNomadicInitMiniUA';

/** In milliseconds: how long a change may wait, and when an agent that has stopped is started again. */
const LONGEST_PREPARATION = 60_000;
const RESTART_DELAY = 120_000;

/**
 * Calls of a user who sits down at whatever desk is free. Away from the desks his main device is out of service. For calls at
 * another phone the host's mini user agent stands in for it: his change of routes waits until that runs and the device is in
 * service again.
 */
export class DeskSharing extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;
  #miniUserAgent: 'STOPPED' | 'STARTED' = 'STOPPED';
  /** The mini user agent has stopped during a break or a change of routes: only afterwards it is known whether he needs it. */
  #isRestartDue = false;

  constructor(manager: CRoutingManager, known: KnownRouting) {
    super(manager);
    this.#known = known;
  }

  override forgetUser(): void {
    this.#isRestartDue = false;
  }

  override start(): void {
    const { manager } = this;
    const nativeInterface = manager.root.startedManager('nativeInterface');
    const apply = () => this.applyPyxDesksharingRoutes(({ state }) => state === 'STARTMINIUA_ONGOING');
    manager.hear(nativeInterface, 'onNativeInterface_miniUA_started', () => {
      this.#miniUserAgent = 'STARTED';
      apply();
    });
    // After a break of the connection only this event tells the main device's state: the server doesn't push it again.
    manager.hear(manager.root.participantManager, 'onParticipantMgr_localParticipantChange', apply);
    // A change has ended when a state or an error is announced: a restart that waited for it can be decided.
    for (const event of ['onRoutingMgr_StateChanged', 'onRoutingMgr_ErrorOccurred'] as const) {
      manager.hear(manager, event, () => {
        const restart = continued(manager, () => this.#restart());
        if (this.#isRestartDue) manager.library.zukProtocol.refreshDevicesState(restart);
      });
    }
    manager.hear(nativeInterface, 'onNativeInterface_miniUA_stopped', (told) => this.#stopped(told?.requestId));
    manager.hear(nativeInterface, 'onNativeInterface_miniUA_error', (told) => this.#failed(told?.requestId));
  }

  getMiniUAState(): string {
    return this.#miniUserAgent;
  }

  /** Keeps the change until the mini user agent stands in for the main device, and then calls `setRoutes` with it again. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  gotoPyxDesksharingNomadicInitMiniUA(jsonObj: PreparationRequest['apiParams'], requestId: string, goOut: GoOut): void {
    const { manager } = this;
    const { pendingApiRequests, root } = manager;
    if (pendingApiRequests.findEqual(PREPARATION, jsonObj)) {
      manager.refuse('DESKSHARING_NOMADIC_IN_PROGRESS', `${PREPARATION} of ${jsonObj.deviceId} already in progress`);
    }
    const request: PreparationRequest = { requestId, apiName: PREPARATION, apiParams: jsonObj, goOut, state: 'INIT' };
    if (this.#miniUserAgent === 'STARTED') {
      this.#askToStop(requestId);
      const comment = `${PREPARATION}: The MiniUA is already started and the main device is out of service`;
      this.#report(request, 'ERROR_DESKSHARING_NOMADIC_WITH_DEVICE_OUTOFSERVICE', comment);
    } else if (root.participantManager.localParticipant.isTheMainDeviceInService()) {
      const comment = 'Nomadic route is forbidden when the DeskSharing user is logged into DeskSharing set';
      this.#report(request, 'ERROR_DESKSHARING_NOMADIC_WHEN_LOGGED_ON_PHONESET', comment);
    } else {
      pendingApiRequests.file(request, LONGEST_PREPARATION, (late) => this.preparationExpired(late));
      this.initMiniUa(requestId);
    }
  }

  getPreparation(requestId: string | undefined): PreparationRequest | undefined {
    return this.manager.pendingApiRequests.find(PREPARATION, (request) => request.requestId === requestId);
  }

  /** Makes the changes that have waited, in their order, if everything is ready for them. */
  applyPyxDesksharingRoutes(isMeant: (waiting: PreparationRequest) => boolean = () => true): void {
    const { manager } = this;
    for (const { requestId, apiParams } of manager.pendingApiRequests.all(PREPARATION).filter(isMeant)) {
      // An earlier change of this loop may have made this one already, since his devices change with it.
      if (!this.getPreparation(requestId)) continue;
      const isInService = manager.root.participantManager.localParticipant.isTheMainDeviceInService();
      if (isInService && this.#miniUserAgent === 'STARTED' && manager.isConnected) {
        const { presentationRoute, forwardRoute, currentDeviceId, pCallFromMobile, pDualRing } = apiParams;
        manager.setRoutes(presentationRoute, forwardRoute, currentDeviceId, requestId, pCallFromMobile, pDualRing);
      } else {
        const awaited = isInService ? 'the mini user agent, or a connection' : `the device ${apiParams.deviceId}`;
        logger.info(this.logCategory, `The routes of ${requestId} wait for ${awaited}`);
      }
    }
  }

  initMiniUa(requestId: string): void {
    const request = this.getPreparation(requestId);
    if (!request) {
      logger.error(this.logCategory, `No change of routes ${requestId} waits for the mini user agent`);
    } else if (this.#miniUserAgent === 'STARTED') {
      logger.warn(this.logCategory, 'The mini user agent runs, and yet the main device is out of service');
    } else {
      request.state = 'STARTMINIUA_ONGOING';
      const { deviceId } = request.apiParams;
      this.manager.root.startedManager('nativeInterface')?.startMiniUA({ deviceId }, requestId);
    }
  }

  /** A change has waited too long for the mini user agent, or for the main device to be out of service. */
  preparationExpired({ requestId, apiName, apiParams }: PendingRouting, failingId = requestId): void {
    this.#askToStop(TIMEOUT + requestId);
    const failing = this.getPreparation(failingId);
    this.manager.pendingApiRequests.complete(failing?.requestId);
    const error = CTimeOutError.getNewInstance();
    error.setCalledApi('setRoutes');
    error.setCalledApiParameters(failing?.apiParams ?? apiParams);
    this.manager.report(error, { comment: `Timeout on called API ${apiName}`, requestId: failingId });
  }

  /** The user's calls are to ring at a desk after all: changes that still wait are given up, or they would move them again. */
  abandonPreparations(): void {
    for (const waiting of this.manager.pendingApiRequests.all(PREPARATION)) this.#giveUp(waiting);
  }

  #giveUp(waiting: PreparationRequest): void {
    this.manager.pendingApiRequests.complete(waiting.requestId);
    const comment = 'MiniUA is stopped during a routing request on PYX desksharing nomadic => Stop requested setRoutes';
    this.#report(waiting, 'ERROR_DESKSHARING_NOMADIC_WITH_MINIUA_STOPPED', comment);
  }

  #stopped(requestId = ''): void {
    this.#miniUserAgent = 'STOPPED';
    const { manager } = this;
    const isOver = requestId.startsWith(TIMEOUT);
    if (isOver || !manager.root.participantManager.localParticipant.isPyxDesksharingUser()) return;
    const [waiting] = requestId.startsWith(STOP) ? [] : manager.pendingApiRequests.all(PREPARATION);
    if (waiting) {
      this.#giveUp(waiting);
      return;
    }
    // The agent starts again even if it was told to stop: without it the server refuses the change back to the desk.
    manager.later(RESTART_DELAY, 'setRoutes', () => this.#restart());
  }

  /** Sets the routes again, which starts the mini user agent, when calls ring at another phone and his desk isn't served. */
  #restart(): void {
    const { manager } = this;
    this.#isRestartDue = !manager.isConnected || this.#routes.length > 1;
    if (this.#isRestartDue) return;
    const { currentState, isCallFromMobileSet, isDualRingSet } = this.#known;
    const { presentationRoute, forwardRoute, currentDeviceId } = currentState;
    const { localParticipant } = manager.root.participantManager;
    const isServed = this.#miniUserAgent === 'STARTED' || localParticipant.isTheMainDeviceInService();
    if (isServed || !isPresentationRouteNomadic(presentationRoute)) return;
    const requestId = RESTART + freshTime();
    const choices = [isCallFromMobileSet, isDualRingSet] as const;
    manager.setRoutes(presentationRoute, forwardRoute, currentDeviceId, requestId, ...choices);
  }

  #failed(requestId: string | undefined): void {
    const waiting = this.getPreparation(requestId);
    if (!waiting) {
      logger.warn(this.logCategory, `The mini user agent has failed, but no change waits for it : ${requestId}`);
      return;
    }
    this.manager.pendingApiRequests.complete(requestId);
    this.#askToStop(TIMEOUT + requestId);
    const comment = `Reception of event onNativeInterface_miniUA_error from UI Application during ${PREPARATION} in state ${waiting.state}`;
    this.#report(waiting, 'ERROR_DESKSHARING_NOMADIC_NATIVE_INTERFACE', comment);
  }

  /** Stops the softphone and the mini user agent when neither the routes in force nor coming ones need them. */
  stopSipAndMiniUAForNonNomadic(requestId?: string): void {
    const softphone = this.manager.root.startedManager('localSipManager');
    // The softphone may show a conference's video, wherever the calls ring.
    const isForVideo = softphone?.localDeviceNumber.includes(VIDEO_DEVICE);
    if (this.#isNomadicSip && !this.#needsComputer && !isForVideo) softphone?.stopLocalStackSip();
    this.stopIdleMiniUA(requestId);
  }

  /** Stops the mini user agent when no route needs it: it may have been started for a change that failed. */
  stopIdleMiniUA(requestId = ''): void {
    const isUsed = this.#needsComputer || this.#routes.some(isPresentationRouteOnNomadicGsm);
    const { localParticipant } = this.manager.root.participantManager;
    if (!isUsed && localParticipant.isPyxDesksharingUser()) this.stopMiniUA(requestId);
  }

  get #isNomadicSip(): boolean {
    return this.#known.personalComputerMode === 'NOMADIC_SIP';
  }

  get #needsComputer(): boolean {
    const isToComputer = this.manager.isMovingToComputer() || this.#routes.some(presentationRouteOnPersonalComputer);
    return this.#isNomadicSip && isToComputer;
  }

  /** The presentation routes in force, asked for at the server, and still waiting here. */
  get #routes(): (Route | undefined)[] {
    const { currentState, coming } = this.#known;
    const waiting = this.manager.pendingApiRequests
      .all(PREPARATION)
      .map(({ apiParams }) => apiParams.presentationRoute);
    return [currentState.presentationRoute, ...coming.values(), ...waiting];
  }

  /** Stops the mini user agent because the user doesn't need it any more. */
  stopMiniUA(requestId: string): void {
    this.#askToStop(STOP + requestId);
  }

  #askToStop(requestId: string): void {
    this.manager.root.startedManager('nativeInterface')?.stopMiniUA(requestId);
  }

  /** Tells the host why a change of routes that has waited isn't made. */
  #report({ requestId, apiParams }: PreparationRequest, label: ErrorLabel, comment: string): void {
    const error = CCOMMONError.getNewInstance();
    error.setCalledApi('setRoutes');
    error.setCalledApiParameters(apiParams);
    this.manager.report(error, { label, comment, requestId });
  }
}
