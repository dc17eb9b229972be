import type { GoOut } from '../../infrastructure/changes';
import { deepCopy } from '../../infrastructure/data';
import { freshTime } from '../../infrastructure/ids';
import { continued, operation } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import type { Route, RoutingState } from '../../infrastructure/records/routing';
import { Undertaking } from '../../infrastructure/undertaking';
import { CCOMMONError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { PendingRequest } from '../pendingRequests';
import { RegistrationWait } from '../registrationWait';
import type { CRoutingManager } from '.';
import { routingRequest } from './failures';
import type { KnownRouting } from './knownRouting';
import {
  backToBusiness,
  firstOf,
  isSelected,
  presentationRouteOnPersonalComputer,
  updatePresentationRouteForPYX,
} from './routes';
import type { RouteChange } from './settingRoutes';

export interface NomadicRequest extends PendingRequest {
  readonly apiName: 'setRoutes';
  readonly apiParams: RouteChange;
  readonly addInfos: { readonly gotoNomadicMode: true };
}

/** The change of routes that moves the calls to the computer. */
interface Activation {
  readonly requestId: string;
  /** A copy of what the host asked for, whose own records are changed on the way. */
  readonly asked: RouteChange;
}

/** Milliseconds for the whole move, for the softphone to register, and for the server to tell the new state. */
const LONGEST_REQUEST = 25_000;
const LONGEST_REGISTRATION = 15_000;
const LONGEST_CONFIRMATION = 15_000;

const FAILED = 'Error while trying to activate nomadic SIP routing mode.';

/**
 * Moving a PYX user's calls to his computer. The server lends it a device, whose configuration the softphone takes; once
 * that has registered the routes are changed.
 */
export class NomadicSip extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;
  readonly #registration: RegistrationWait;
  /** Drops the answers and timers of an activation that has ended. */
  readonly #activations = new Undertaking();
  #activation: Activation | undefined;
  #confirmation: ReturnType<typeof setTimeout> | undefined;
  /** The state that was read at the sign-in, until the server has told what the user's computer is. */
  #first: RoutingState | undefined;

  constructor(manager: CRoutingManager, known: KnownRouting) {
    super(manager);
    this.#known = known;
    this.#registration = new RegistrationWait(manager);
  }

  override forgetUser(): void {
    this.#end();
    this.#first = undefined;
  }

  gotoNomadicMode(change: RouteChange, requestId: string, goOut: GoOut): void {
    const { manager } = this;
    const asked = deepCopy(change);
    const softphone = manager.root.startedManager('localSipManager');
    if (!softphone || this.#known.personalComputerMode !== 'NOMADIC_SIP') {
      this.#fail({ requestId, asked });
      return;
    }
    const wanted = { ...change, presentationRoute: updatePresentationRouteForPYX(change.presentationRoute) };
    if (manager.pendingApiRequests.findEqual('setRoutes', wanted)) {
      const comment = `going to nomadic mode of ${requestId} refused ; a similar request is already in progress`;
      manager.refuse('GOING_TO_NOMADIC_MODE_IN_PROGRESS', comment);
    }
    if (this.#activation) {
      this.#report(this.#activation);
      this.#end();
    }
    this.#activation = { requestId, asked };
    const addInfos = { gotoNomadicMode: true } as const;
    manager.pendingApiRequests.file({ requestId, apiName: 'setRoutes', apiParams: wanted, addInfos }, LONGEST_REQUEST);
    const register = continued(manager, (number?: string, error?: ServiceError) => {
      if (error) {
        this.#end();
        manager.stopIdleMiniUA(requestId);
        manager.reportService(error, routingRequest('sipNomadicNumber'));
      } else if (number) {
        softphone.retreiveDeviceManagementForSipDevice(number);
        const changeRoutes = () => this.#changeRoutes(wanted, requestId, goOut);
        this.#registration.begin(LONGEST_REGISTRATION, changeRoutes, () => this.#fail());
      } else this.#fail();
    });
    manager.library.zukProtocol.getSipNomadicNumber(this.#activations.whileCurrent(register));
  }

  /** True until the server has told that the calls ring at the computer. */
  isMovingToComputer(): boolean {
    return !!this.#activation;
  }

  /** The user has chosen another phone before his calls have come to the computer: the move ends. */
  abandonNomadicMode(): void {
    if (this.#activation) this.#abandon(this.#activation);
  }

  /** Ends the move when the server's new state says that calls ring at the computer. */
  confirmNomadicMode(): void {
    if (this.#confirmation && this.manager.isComputerRoutingModeSelected()) this.#end();
  }

  /** Gives the user's calls back to his desk phone. The outcome comes with the events of `setRoutes`. */
  @operation()
  pleaseStopNomadic_sipMode(): void {
    const { currentState, coming } = this.#known;
    // While a change is under way the forward isn't sent: this would undo one that he has just set.
    const forward = coming.size ? undefined : currentState.forwardRoute;
    this.#goBack('QOR_MDW_RoutingManager_SetBusinessRoute', currentState.presentationRoute, forward);
  }

  /**
   * Gives calls that still go to the softphone of an earlier run back to the desk phone, at the sign-in. If the server tells
   * only later that the user's computer is a softphone, this runs again, without a state.
   */
  gotoBackToBusinessProfile(state?: RoutingState): void {
    const { personalComputerMode, currentState, coming } = this.#known;
    const first = state ?? this.#first;
    this.#first = personalComputerMode === 'NONE' ? first : undefined;
    if (!first) return;
    // What he has chosen since the state was read counts. Without a state his forward isn't sent, and so stays.
    const routes = [first.presentationRoute[0], currentState.presentationRoute, ...coming.values()];
    const route = routes.filter((one) => one).at(-1);
    this.#goBack('QOR_MDW_setRoutes_Going_Back_Business', route, state?.forwardRoute?.[0]);
  }

  #goBack(reason: string, presentationRoute: Route | undefined, forwardRoute: Route | undefined): void {
    const isAtComputer = presentationRouteOnPersonalComputer(presentationRoute);
    if (this.#known.personalComputerMode !== 'NOMADIC_SIP' || !presentationRoute || !isAtComputer) return;
    const requestId = reason + freshTime();
    const [route, forward] = [backToBusiness(presentationRoute), deepCopy(forwardRoute)];
    this.manager.setRoutes(route, forward, undefined, requestId, undefined, isMobileSelected(route));
  }

  /** Changes the routes once the softphone is ready. Without a confirmation the server's state tells whether it has worked. */
  #changeRoutes(wanted: RouteChange, requestId: string, goOut: GoOut): void {
    const { manager } = this;
    const check = continued(manager, () => {
      this.#confirmation = undefined;
      const { presentationRoute, forwardRoute, pDualRing } = (this.#activation as Activation).asked;
      // `goOut` leaves the forward out when he has changed it since.
      const expected = { presentationRoute, ...goOut({ forwardRoute }) };
      const decide = (areInForce: boolean) => (areInForce ? this.#end() : this.#fail());
      this.#areInForce(expected, pDualRing, requestId, this.#activations.whileCurrent(decide));
    });
    this.#confirmation = setTimeout(this.#activations.whileCurrent(check), LONGEST_CONFIRMATION);
    const stop = this.#activations.whileCurrent(() => this.#stopSoftphone());
    const refused = (sent: RouteChange, tell: () => void) => {
      this.#areInForce(sent, isMobileSelected(sent.presentationRoute), requestId, (areInForce, error) => {
        if (areInForce) return;
        tell();
        if (error) this.#reportReading(error);
        stop();
      });
    };
    try {
      manager._setRoutes(wanted, requestId, goOut, { failed: stop, refused });
    } catch (error) {
      stop();
      this.#end();
      manager.stopIdleMiniUA(requestId);
      throw error;
    }
  }

  /** Asks the server for the state, announces it, and says whether these routes are in force. */
  #areInForce(
    { presentationRoute, forwardRoute }: RouteChange,
    dualRing: boolean | undefined,
    requestId: string,
    decide: (areInForce: boolean, error?: ServiceError) => void,
  ): void {
    const { manager } = this;
    const known = this.#known;
    const take = continued(manager, (state?: RoutingState, error?: ServiceError) => {
      if (!state) {
        decide(false, error);
        return;
      }
      manager.announceRoutingState(state, requestId, () => {
        const isNew =
          (presentationRoute && known.compareCurrentPresentationRoute(presentationRoute, dualRing)) ||
          (forwardRoute && known.compareCurrentForwardRoute(forwardRoute));
        decide(!isNew);
      });
    });
    manager.askRoutingState(this.#activations.whileCurrent(take));
  }

  #reportReading(error: ServiceError): void {
    const failed = () => this.manager.announce('onRoutingMgr_GetRoutingStateError', [error]);
    const request = routingRequest('getRoutingState', 'getRoutingState');
    this.manager.reportService(error, { ...request, failed, isRepeated: true });
  }

  #fail(activation = this.#activation): void {
    if (!activation) return;
    this.#abandon(activation);
    this.manager.stopIdleMiniUA(activation.requestId);
  }

  #abandon(activation: Activation): void {
    this.#report(activation);
    this.#end();
    this.#stopSoftphone();
  }

  #report({ requestId, asked }: Activation): void {
    const error = CCOMMONError.getNewInstance();
    error.setCalledApiParameters(asked);
    this.manager.report(error, { label: 'ERROR_GOING_TO_NOMADIC_MODE', comment: FAILED, requestId });
  }

  #end(): void {
    this.#activations.begin();
    this.#registration.end();
    clearTimeout(this.#confirmation);
    this.#confirmation = undefined;
    this.manager.pendingApiRequests.complete(this.#activation?.requestId);
    this.#activation = undefined;
  }

  #stopSoftphone(): void {
    this.manager.root.startedManager('localSipManager')?.stopLocalStackSip();
  }
}

/** Whether the mobile is to ring, too; undefined when the route doesn't name it. */
function isMobileSelected(route: Route | undefined): boolean | undefined {
  const mobile = firstOf(route, 'MOBILE');
  return mobile && isSelected(mobile);
}
