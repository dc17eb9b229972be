/*
 * Builds the table of routing operations that the manager offers, each of which calls the
 * telephony service and turns its answer into an event. Routes are first checked and, where they
 * are to be set, their numbers made dialable, which ends in a callback. Changes that may compete
 * take their turn in `manager.changes` before that wait, and ask afterwards whether they may still
 * go out. Reading operations skip these steps and hand their answers to the manager for
 * announcing.
 */
import { OVERTAKEN } from '../../infrastructure/changes';
import { logger } from '../../infrastructure/logging';
import { operationsOf } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import type { Profile, Route, RoutingCapabilities, RoutingState } from '../../infrastructure/records/routing';
import { CBADParameterError } from '../errorsHandler';
import type { CRoutingManager } from '.';
import { routingRequest } from './failures';
import { ROUTING_MGR_REQUESTNAME_ON_FIRST_CONNECTION } from './requestIds';
import { logRoute, updatePresentationRouteIfSelectedForwardRoute } from './routes';

/** Operations whose success event brings the request id, and whose failure event the request id and the reason. */
type Change = 'SetOverflowRoutes' | 'CancelOverflowRoutes' | 'ApplyProfileRoutes';
/**
 * Their success event carries one object with the request id, not the bare id that the changes
 * above send.
 */
type Removal = 'DeleteRoutingProfiles' | 'DeleteAllRoutingProfiles';
/**
 * Their success goes through `announceSavedProfile`, since the answer brings the saved profile
 * along with the request id.
 */
type Saving = 'CreateRoutingProfile' | 'SetRoutingProfile';
/** Operations whose failure event brings the reason only. */
type Question = Removal | Saving | 'GetRoutingState' | 'GetRoutingProfiles' | 'GetRoutingProfile' | 'GetCapabilities';

/** Every operation on the user's routing but the change of the routes in force (`settingRoutes.ts`). */
export function routingRequests(manager: CRoutingManager) {
  // Looked up at each call, so the table can be built without touching the service, and a call
  // uses the one the library holds at that moment.
  const service = () => manager.library.zukProtocol;

  // `names` lists the arguments in the order in which `does` takes them, so both must be changed
  // together.
  const row = <A extends unknown[]>(
    names: readonly string[],
    does: (...args: A) => void,
    called: string | true = true,
  ) => ({ names, called, makesRequestId: true, logged: true, does }) as const;
  /** Changes or applies profiles, which a PYX user can't do here. When it fails here, `called` names it in the error record. */
  const profileRow = <A extends unknown[]>(called: string, names: readonly string[], does: (...args: A) => void) => {
    // The kind of user is tested when the operation is called, not when the table is built. For a
    // PYX user the call ends with a warning in the log: no request goes to the service, and no
    // event is announced from here.
    const unlessPyx = (...args: A): void => {
      if (!manager.isPyxUser) does(...args);
      else logger.warn(manager.logCategory, 'The profiles of a PYX user are made of his routing');
    };
    return row(names, unlessPyx, called);
  };

  // Taking the service's answers. A failure goes out as the operation's own event, as it came, and then as an error record.

  const changeFailed = (change: Change, requestId?: string) => (error?: ServiceError) =>
    manager.announce(`onRoutingMgr_${change}Error`, [requestId, error]);
  // Makes the callback for a service answer that has the error as its first argument. The request
  // id is bound here, so both the success and the error event can name the request.
  const changed = (change: Change, requestId?: string) =>
    manager.answered({ ...routingRequest(), failed: changeFailed(change, requestId) }, () =>
      manager.announce(`onRoutingMgr_${change}Success`, [requestId]),
    );
  // The request id can't be told on failure, so a host with several such questions open can't tell
  // from this event which one failed.
  const failed = (question: Question) => (error?: ServiceError) => {
    logger.info(manager.logCategory, `Error ${error?.resultCode}: ${error?.comment}`);
    manager.announce(`onRoutingMgr_${question}Error`, [error]);
  };
  /** `operation` is the service's name for the operation, if it isn't the manager's. */
  const asking = (question: Question, operation?: string) => ({
    ...routingRequest(operation),
    failed: failed(question),
  });
  // `operation` is needed because the service's names differ, such as deleteProfiles for
  // DeleteRoutingProfiles.
  const removed = (removal: Removal, operation: string, requestId?: string) =>
    manager.answered(asking(removal, operation), () => manager.announce(`onRoutingMgr_${removal}`, [{ requestId }]));
  // The service answers these with the value first and the error second, so they need
  // `answeredValueFirst`; a callback made by `answered` would take the profile for an error.
  const saved = (saving: Saving, operation: string, requestId?: string) =>
    manager.answeredValueFirst(asking(saving, operation), (profile?: Profile) =>
      manager.announceSavedProfile(`onRoutingMgr_${saving}`, profile, requestId),
    );

  // A route that was left out stays undefined and isn't checked. Otherwise the caller must go on
  // with the route that the check returns.
  const checked = (route: Route | undefined) => route && manager.checkRouteDatasValues(route);

  return operationsOf(manager, {
    getRoutingState: row(['requestId'], (requestId?: string) => {
      const request = { ...asking('GetRoutingState'), isRepeated: true };
      // The callback is built before the question is asked and keeps the request id, which decides
      // below whether more is to be done with the state.
      const take = manager.answeredValueFirst(request, (state: RoutingState) => {
        logRoute('getRoutingState', state);
        manager.announceRoutingState(state, requestId);
        // The id is compared by its beginning because the time follows the prefix. Without a
        // request id this is undefined, and nothing more happens.
        const isFirst = requestId?.startsWith(ROUTING_MGR_REQUESTNAME_ON_FIRST_CONNECTION);
        // Comes after the announcement, so the state that was read is told before the manager acts
        // on it.
        if (isFirst) manager.gotoBackToBusinessProfile(state);
      });
      manager.askRoutingState(take);
    }),
    getCapabilities: row(['requestId'], (requestId?: string) => {
      const take = manager.answered(asking('GetCapabilities'), (capabilities: RoutingCapabilities) =>
        manager.announce('onRoutingMgr_GetCapabilities', [{ capabilities, requestId }]),
      );
      // The service passes seven values and then the error as the eighth argument. They are
      // gathered into one object, and the error is moved to the front, where `take` expects it.
      service().getCapabilities((...[presentationRoute, forwardRoute, overflowRoute, currentDevice, ...rest]) => {
        const [manageProfile, applyProfileRoutes, maxProfiles, error] = rest;
        const routes = { presentationRoute, forwardRoute, overflowRoute, currentDevice };
        take(error, { ...routes, manageProfile, applyProfileRoutes, maxProfiles });
      });
    }),

    // The overflow route

    setOverflowRoutes: row(['overflowRoute', 'requestId'], (overflowRoute?: Route, requestId?: string) => {
      const route = checked(overflowRoute);
      // An overflow route is required, unlike the routes of a profile. This comes before
      // `changes.begin`, so a call without one is refused before it takes a turn among the
      // changes.
      if (!route) manager.refuse(CBADParameterError.getNewInstance(), 'setOverflowRoutes() : no overflow route');
      // The turn is taken before the numbers are made dialable, so that the order of the calls
      // counts and not the order in which the numbers become ready.
      const goOut = manager.changes.begin();
      // The overflow route goes in the place of the presentation route, and there is no forward
      // route to prepare.
      manager.makeDialable(route, undefined, changeFailed('SetOverflowRoutes', requestId), () => {
        const take = changed('SetOverflowRoutes', requestId);
        // Asked only once the numbers are ready. If a later change of the overflow route has gone
        // out meanwhile, sending this one would undo it, so it ends with OVERTAKEN through the
        // same callback, and the host gets the error event with its request id.
        if (!goOut({ overflowRoute: true })) {
          take(OVERTAKEN);
          return;
        }
        logRoute('setOverflowRoutes', { overflowRoute: route });
        service().setOverflowRoutes(route, requestId, take);
      });
    }),
    cancelOverflowRoutes: row(['requestId'], (requestId?: string) => {
      // Nothing has to be prepared, so the change begins and goes out in one step and its result
      // needs no test. A setOverflowRoutes still waiting for its numbers is thereby overtaken and
      // can't bring the route back after the cancelling.
      manager.changes.begin()({ overflowRoute: true });
      service().cancelOverflowRoutes(requestId, changed('CancelOverflowRoutes', requestId));
    }),

    // Profiles

    getRoutingProfiles: row(['requestId'], (requestId?: string) => {
      const request = { ...asking('GetRoutingProfiles', 'getProfiles'), isRepeated: true };
      // The list comes first in the service's answer, then the error.
      const take = manager.answeredValueFirst(request, (profiles: Profile[]) => {
        logger.info(manager.logCategory, `${profiles.length} profiles`);
        manager.announceRoutingProfiles(profiles, requestId);
      });
      service().getProfiles(take);
    }),
    getRoutingProfile: row(['profileId', 'requestId'], (profileId: string, requestId?: string) => {
      const take = manager.answeredValueFirst(asking('GetRoutingProfile', 'getProfile'), (profile: Profile) =>
        manager.announceRoutingProfile(profile, requestId),
      );
      service().getProfile(profileId, take);
    }),
    createRoutingProfile: profileRow(
      'createProfile',
      ['profileName', 'presentationRoute', 'forwardRoute', 'currentDeviceId', 'requestId'],
      (name: string, presentationRoute?: Route, forwardRoute?: Route, currentDeviceId?: string, requestId?: string) => {
        const forward = checked(forwardRoute);
        // Needs the checked forward route, hence the order of these two lines. When a forward is
        // selected and the presentation route rings nowhere, the presentation route becomes
        // undefined and is left out of the profile.
        const presentation = updatePresentationRouteIfSelectedForwardRoute(checked(presentationRoute), forward);
        // A failure to make the numbers dialable is announced as the operation's own error event,
        // and then no profile is created.
        manager.makeDialable(presentation, forward, failed('CreateRoutingProfile'), () => {
          logRoute('createRoutingProfile', { presentationRoute: presentation, forwardRoute: forward });
          const take = saved('CreateRoutingProfile', 'createProfile', requestId);
          service().createProfile(name, presentation, forward, currentDeviceId, take);
        });
      },
    ),
    setRoutingProfile: profileRow(
      'setProfile',
      ['profileId', 'profileName', 'presentationRoute', 'forwardRoute', 'currentDeviceId', 'requestId'],
      (
        profileId: string,
        name?: string,
        presentationRoute?: Route,
        forwardRoute?: Route,
        currentDeviceId?: string,
        requestId?: string,
      ) => {
        // The presentation route is passed on as checked, even when a forward is selected; only
        // the creation of a profile drops it.
        const [presentation, forward] = [checked(presentationRoute), checked(forwardRoute)];
        // Begun before the numbers are made dialable, as for the overflow route, to keep the order
        // of the calls.
        const goOut = manager.changes.begin();
        manager.makeDialable(presentation, forward, failed('SetRoutingProfile'), () => {
          const take = saved('SetRoutingProfile', 'setProfile', requestId);
          // The key holds the profile's id, so only changes of the same profile compete: one for
          // profile 4 doesn't overtake one for profile 5.
          if (!goOut({ [`profile ${profileId}`]: true })) {
            // The error is the second argument here, because this callback takes the value first.
            take(undefined, OVERTAKEN);
            return;
          }
          logRoute('setRoutingProfile', { presentationRoute: presentation, forwardRoute: forward });
          service().setProfile(profileId, name, presentation, forward, currentDeviceId, take);
        });
      },
    ),
    deleteRoutingProfiles: profileRow(
      'deleteProfiles',
      ['profileId', 'requestId'],
      (profileId?: string | readonly string[], requestId?: string) => {
        // Accepts one id or a list: "3" gives ["3"], ["3", "4"] stays as it is, and a missing id
        // gives an empty list, since flat() removes the one level of nesting.
        const ids = [profileId ?? []].flat();
        if (!ids.length) manager.refuse(CBADParameterError.getNewInstance(), 'deleteRoutingProfiles() : no profile');
        service().deleteProfiles(ids, removed('DeleteRoutingProfiles', 'deleteProfiles', requestId));
      },
    ),
    deleteAllRoutingProfiles: profileRow('deleteAllProfiles', ['requestId'], (requestId?: string) =>
      service().deleteAllProfiles(removed('DeleteAllRoutingProfiles', 'deleteAllProfiles', requestId)),
    ),
    applyProfileRoutes: profileRow(
      'applyProfileRoutes',
      ['profileId', 'requestId', 'otherNumber'],
      (profileId: string, requestId?: string, otherNumber?: string) => {
        // A profile replaces the presentation route, the forward route and the current device
        // together, so all three are claimed. Earlier changes of any of them that are still
        // waiting for their numbers are then overtaken instead of altering the profile just
        // applied.
        manager.changes.begin()({ presentationRoute: true, forwardRoute: true, currentDeviceId: true });
        // The service takes `otherNumber` after the callback, although the operation has it right
        // behind the request id.
        service().applyProfileRoutes(profileId, requestId, changed('ApplyProfileRoutes', requestId), otherNumber);
      },
    ),
  });
}
