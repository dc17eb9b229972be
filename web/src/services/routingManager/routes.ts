import { deepCopy } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { type Destination, destinationsOf, type Route } from '../../infrastructure/records/routing';
import { bool } from '../../infrastructure/utils';

/*
 * What a route says. Calls ring at a desk ("OFFICE"), at the computer ("PC"), at the mobile beside the main device
 * ("MOBILE"), or at another phone ("HOME", "OTHER"). Hosts write the flags of a destination as texts too.
 */

interface Routes {
  readonly presentationRoute?: Route | readonly Route[];
  readonly forwardRoute?: Route | readonly Route[];
  readonly overflowRoute?: Route | readonly Route[];
}

export function isSelected(destination: Destination | undefined): boolean {
  return bool.parseBool(destination?.selected);
}

/** The selected destinations of these types. */
export function selectedOf(route: Route | undefined, ...types: string[]): Destination[] {
  return destinationsOf(route).filter((destination) => types.includes(destination.type) && isSelected(destination));
}

export function firstOf(route: Route | undefined, wanted: string): Destination | undefined {
  return destinationsOf(route).find(({ type }) => type === wanted);
}

export function presentationRouteOnPersonalComputer(route: Route | undefined): boolean {
  return selectedOf(route, 'PC').length > 0;
}

export function isPresentationRouteOnNomadicGsm(route: Route | undefined): boolean {
  return selectedOf(route, 'HOME', 'OTHER').length > 0;
}

/** Calls ring at the computer or at another phone, and not only at a desk or the mobile. */
export function isPresentationRouteNomadic(route: Route | undefined): boolean {
  return selectedOf(route, 'PC', 'HOME', 'OTHER').length > 0;
}

export function presentationRouteOnBusiness(route: Route | undefined): boolean {
  return selectedOf(route, 'OFFICE').some(({ number }) => number);
}

/** A copy of the route in which calls ring at the desk. Whether the mobile rings too stays as it is. */
export function backToBusiness(route: Route): Route {
  const copy = deepCopy(route);
  for (const destination of destinationsOf(copy)) {
    if (destination.type !== 'MOBILE') destination.selected = destination.type === 'OFFICE';
  }
  return copy;
}

/** Leaves out a presentation route in which nothing is selected: beside a forward the server refuses it. */
export function updatePresentationRouteIfSelectedForwardRoute(
  presentationRoute: Route | undefined,
  forwardRoute: Route | undefined,
): Route | undefined {
  const areBothGiven = presentationRoute?.destination && forwardRoute?.destination;
  if (!areBothGiven || destinationsOf(presentationRoute).some(isSelected)) return presentationRoute;
  const text = 'Forward with no selected presentation => do not provide presentationRoute parameter to avoid error';
  logger.info(logger.Category.routingManager, text);
  return undefined;
}

/** A route to the computer keeps only the computer and the mobile: calls can't ring elsewhere then. */
export function updatePresentationRouteForPYX(route: Route | undefined): Route | undefined {
  if (!presentationRouteOnPersonalComputer(route)) return route;
  const destination = destinationsOf(route).filter(({ type }) => type === 'PC' || type === 'MOBILE');
  for (const computer of destination.filter(({ type }) => type === 'PC')) {
    Object.assign(computer, { selected: true, acceptable: true });
  }
  return { destination };
}

export function logRoute(callName: string, routes: Routes): void {
  for (const name of ['presentationRoute', 'forwardRoute', 'overflowRoute'] as const) {
    if (!routes[name]) continue;
    logger.debug(logger.Category.routingManager, () => `DBG ${callName} - ${name} = ${JSON.stringify(routes[name])}`);
  }
}
