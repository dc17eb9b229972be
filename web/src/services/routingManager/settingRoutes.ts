import { type GoOut, OVERTAKEN } from '../../infrastructure/changes';
import { continued, operation } from '../../infrastructure/operation';
import { isUnanswered, type ServiceError } from '../../infrastructure/outcome';
import { destinationsOf, type Route } from '../../infrastructure/records/routing';
import { CCOMMONError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CRoutingManager } from '.';
import { routingRequest } from './failures';
import type { KnownRouting } from './knownRouting';
import {
  firstOf,
  isPresentationRouteNomadic,
  isSelected,
  logRoute,
  presentationRouteOnPersonalComputer,
  updatePresentationRouteForPYX,
  updatePresentationRouteIfSelectedForwardRoute,
} from './routes';

/** What the host asks for. A missing member leaves that part of the routing as it is. */
export interface RouteChange {
  readonly presentationRoute?: Route;
  readonly forwardRoute?: Route;
  readonly currentDeviceId?: string;
  readonly pCallFromMobile?: boolean;
  readonly pDualRing?: boolean;
}

interface RoutesToSend extends Pick<RouteChange, 'presentationRoute' | 'forwardRoute' | 'currentDeviceId'> {
  /** In place of `presentationRoute` when a PYX user only chooses whether his mobile rings too: the route that he has. */
  readonly dualRingRoute?: Route;
}

/** What is done when a change fails for which a softphone has been made ready. */
interface SoftphoneStep {
  readonly failed: () => void;
  /** The server has refused these routes. This step decides whether the host is told so, by calling `tell`. */
  readonly refused: (sent: RouteChange, tell: () => void) => void;
}

const NOT_CONNECTED =
  'Cannot Accept a Routing Request, as MDW is not fully well connected to Korvane Server for the moment !';
const NO_MOBILE =
  'setRoutes()  request : Mobile device in presentation route is missing while an update dualring request is done!';

/** Milliseconds after a change in which the server should push the new state. Then it is asked for it. */
const STATE_DELAY = 10_000;

/** Changing where the user's calls ring and where they go next. */
export class SettingRoutes extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;
  #stateWait: ReturnType<typeof setTimeout> | undefined;
  /** The presentation route that the server was last sent. */
  #sent: { readonly requestId: string; readonly route: Route } | undefined;

  constructor(manager: CRoutingManager, known: KnownRouting) {
    super(manager);
    this.#known = known;
  }

  override forgetUser(): void {
    this.endStateWait();
    this.#sent = undefined;
  }

  @operation({
    names: ['presentationRoute', 'forwardRoute', 'currentDeviceId', 'requestId', 'pCallFromMobile', 'pDualRing'],
    called: true,
    makesRequestId: true,
    logged: true,
  })
  setRoutes(
    presentationRoute?: Route,
    forwardRoute?: Route,
    currentDeviceId?: string,
    requestId = '',
    pCallFromMobile?: boolean,
    pDualRing?: boolean,
  ): void {
    const { manager } = this;
    if (!manager.isConnected) {
      const label = 'GLOBAL_ERROR_KORVANE_NOT_REACHABLE_FOR_THE_MOMENT';
      manager.refuse(CCOMMONError.getNewInstance(), NOT_CONNECTED, { label });
    }
    const change = { presentationRoute, forwardRoute, currentDeviceId, pCallFromMobile, pDualRing };
    const preparation = manager.getPreparation(requestId);
    if (preparation) manager.pendingApiRequests.complete(requestId);
    const goOut = preparation?.goOut ?? manager.changes.begin();
    const isPrepared = !manager.isPyxUser || !this.#preparePhone(change, requestId, goOut);
    if (isPrepared) this._setRoutes(change, requestId, goOut);
  }

  /** Prepares the phone at which a PYX user's calls are to ring. True when that takes time: the change is made afterwards. */
  #preparePhone(change: RouteChange, requestId: string, goOut: GoOut): boolean {
    const { manager } = this;
    const { localParticipant } = manager.root.participantManager;
    const { presentationRoute } = change;
    const current = this.#known.currentState.presentationRoute;
    const toComputer = presentationRouteOnPersonalComputer(presentationRoute);
    const isNomadic = isPresentationRouteNomadic(presentationRoute);
    const isStarted = manager.getMiniUAState() === 'STARTED';
    if (isNomadic) {
      const isReady = isStarted && localParticipant.isTheMainDeviceInService();
      if (localParticipant.isPyxDesksharingUser() && !isReady) {
        const request = { deviceId: localParticipant.mainDevice, ...change };
        manager.gotoPyxDesksharingNomadicInitMiniUA(request, requestId, goOut);
        return true;
      }
      if (toComputer && !presentationRouteOnPersonalComputer(current)) {
        manager.gotoNomadicMode(change, requestId, goOut);
        return true;
      }
    }
    // A change of the forward alone selects no phone: what is being prepared goes on.
    const isElsewhere = !toComputer && destinationsOf(presentationRoute).some(isSelected);
    if (isElsewhere) manager.abandonNomadicMode();
    if (isElsewhere && !isNomadic) {
      manager.abandonPreparations();
      if (isStarted && isPresentationRouteNomadic(current)) manager.stopMiniUA(requestId);
    }
    return false;
  }

  /** Sends the change to the server. A PYX user's change is sent only when the server doesn't have it yet. */
  _setRoutes(change: RouteChange, requestId: string, goOut: GoOut, step?: SoftphoneStep): void {
    const { manager } = this;
    const { presentationRoute, forwardRoute, currentDeviceId, pCallFromMobile, pDualRing } = change;
    const forward = forwardRoute && manager.checkRouteDatasValues(forwardRoute);
    const presentation = updatePresentationRouteIfSelectedForwardRoute(
      presentationRoute && manager.checkRouteDatasValues(presentationRoute),
      forward,
    );
    if (!manager.isPyxUser) {
      this.#send({ presentationRoute: presentation, forwardRoute: forward, currentDeviceId }, requestId, goOut, step);
      return;
    }
    const isNew =
      this.#known.coming.size > 0 ||
      this.#known.compareCurrentPresentationRoute(presentationRoute, pDualRing) ||
      this.#known.compareCurrentForwardRoute(forwardRoute);
    const { localParticipant } = manager.root.participantManager;
    const chosen = this.#chooseDevices(
      updatePresentationRouteForPYX(presentation),
      pDualRing,
      pCallFromMobile,
      requestId,
    );
    if (chosen.callFromMobile !== undefined) localParticipant.updateDevices({ callFromMobile: chosen.callFromMobile });
    if (!isNew) {
      // It counts as his newest change, though it isn't sent: an older one that waits for a phone mustn't undo it.
      goOut({ presentationRoute: presentation, forwardRoute: forward });
      // He may have given up a move to another phone, and the server pushes no state that would stop the agent.
      manager.stopIdleMiniUA(requestId);
      manager.updateRoutingForUI(requestId);
      return;
    }
    if (chosen.callFromMobile !== undefined) this.#awaitState(requestId);
    const route = { [presentation ? 'presentationRoute' : 'dualRingRoute']: chosen.presentationRoute };
    this.#send({ ...route, forwardRoute: forward, currentDeviceId }, requestId, goOut, step);
  }

  /**
   * Remembers whether his mobile rings too, and whether he calls from it. The server only knows the first, from the mobile
   * in the route. Returns that route, and whether he calls from his mobile if that has changed.
   */
  #chooseDevices(
    route: Route | undefined,
    dualRing: boolean | undefined,
    callFromMobile: boolean | undefined,
    requestId: string,
  ): { presentationRoute: Route | undefined; callFromMobile: boolean | undefined } {
    const known = this.#known;
    const { isDualRingSet, isCallFromMobileSet, isDualRingManageable, isDualRingPossible } = known;
    if (isDualRingManageable && typeof dualRing === 'boolean') {
      known.isDualRingSet = dualRing && !!isDualRingPossible;
      if (!known.isDualRingSet) known.isCallFromMobileSet = false;
    }
    const before = known.isCallFromMobileSet;
    if (typeof callFromMobile === 'boolean') known.isCallFromMobileSet = callFromMobile && known.isDualRingSet;
    const hasNewDualRing = known.isDualRingSet !== isDualRingSet;
    const presentationRoute = hasNewDualRing ? (route ?? known.currentState.presentationRoute) : route;
    const mobile = isDualRingManageable ? firstOf(presentationRoute, 'MOBILE') : undefined;
    if (mobile) mobile.selected = known.isDualRingSet;
    else if (hasNewDualRing) {
      Object.assign(known, { isDualRingSet, isCallFromMobileSet });
      this.manager.refuse('MISSING_PRESENTATION_ROUTE_MOBILE', NO_MOBILE);
    }
    if (isDualRingManageable && typeof dualRing === 'boolean') {
      // Changes that are still held up take this choice over, too, or they would undo it.
      const mobiles = [...known.coming.values()].flatMap((coming) => firstOf(coming, 'MOBILE') ?? []);
      for (const held of mobiles) held.selected = known.isDualRingSet;
    }
    const isCalling = known.isCallFromMobileSet;
    if (hasNewDualRing || isCalling !== isCallFromMobileSet) this.manager.storeOwnPyxChoice(requestId);
    return { presentationRoute, callFromMobile: isCalling === before ? undefined : isCalling };
  }

  /** Reads the state if the server doesn't push it in time. */
  #awaitState(requestId: string): void {
    clearTimeout(this.#stateWait);
    const read = continued(this.manager, () => this.manager.updateRoutingForUI(requestId));
    this.#stateWait = setTimeout(read, STATE_DELAY);
  }

  endStateWait(): void {
    clearTimeout(this.#stateWait);
  }

  /** The route that holds once the server has made the changes under way, with the mobile as he has chosen it. */
  #nextRoute(dualRingRoute: Route): Route | undefined {
    const { coming, currentState } = this.#known;
    const { requestId = '', route: sent } = this.#sent ?? {};
    const route = coming.has(requestId) ? sent : currentState.presentationRoute;
    const mobile = firstOf(route, 'MOBILE');
    if (mobile) mobile.selected = isSelected(firstOf(dualRingRoute, 'MOBILE'));
    return route;
  }

  #send(asked: RoutesToSend, requestId: string, goOut: GoOut, step?: SoftphoneStep): void {
    const { manager } = this;
    const known = this.#known;
    const wanted = asked.presentationRoute ?? asked.dualRingRoute;
    known.coming.set(requestId, wanted);
    const end = () => void known.coming.delete(requestId);
    const failed = (error?: ServiceError) => {
      manager.stopIdleMiniUA(requestId);
      manager.announce('onRoutingMgr_SetRoutesError', [requestId, error]);
    };
    const notDialable = (error?: ServiceError) => {
      end();
      failed(error);
      step?.failed();
    };
    manager.makeDialable(wanted, asked.forwardRoute, notDialable, () => {
      const left = goOut(asked);
      const routes = this.#complete(left ?? {});
      const refused = (error: ServiceError) => {
        end();
        const tell = () => manager.reportService(error, { ...routingRequest(), failed });
        if (step) step.refused(routes, tell);
        else tell();
      };
      if (!left) {
        refused(OVERTAKEN);
        return;
      }
      const answered = continued(manager, (error?: ServiceError) => {
        if (error) refused(error);
        else manager.announce('onRoutingMgr_SetRoutesSuccess', [requestId]);
        if (error && !isUnanswered(error)) return;
        // The server pushes the new state soon, unless the connection breaks; also when only its answer was lost.
        if (error) known.coming.set(requestId, undefined);
        manager.later(STATE_DELAY, 'setRoutes', end);
      });
      const { presentationRoute, forwardRoute, currentDeviceId } = routes;
      logRoute('setRoutes', routes);
      known.coming.set(requestId, presentationRoute);
      if (presentationRoute) this.#sent = { requestId, route: presentationRoute };
      const isNomadic =
        known.personalComputerMode === 'NOMADIC_SIP' && presentationRouteOnPersonalComputer(presentationRoute);
      const { zukProtocol } = manager.library;
      zukProtocol.setRoutes(presentationRoute, forwardRoute, currentDeviceId, requestId, answered, isNomadic);
    });
  }

  /** The routes as the server gets them. A PYX user's change always names a device. */
  #complete({ presentationRoute, dualRingRoute, forwardRoute, currentDeviceId }: RoutesToSend): RouteChange {
    const { isPyxUser, root } = this.manager;
    const { mainDevice } = root.participantManager.localParticipant;
    return {
      presentationRoute: dualRingRoute ? this.#nextRoute(dualRingRoute) : presentationRoute,
      forwardRoute,
      currentDeviceId: currentDeviceId || (isPyxUser ? mainDevice : currentDeviceId),
    };
  }
}
