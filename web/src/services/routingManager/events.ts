import { event } from '../../infrastructure/events';
import type { ServiceError } from '../../infrastructure/outcome';
import type { RoutingCapabilities } from '../../infrastructure/records/routing';
import type { ErrorPayload } from '../errorsHandler';
import type { ProfileJson, RoutingStateJson } from './records';

/** Why a request has failed. Missing when the numbering service has given no reason. */
type Failure = ServiceError | undefined;

/** The request id of the operation that this answers; made up when the host gave none. */
type RequestId = string | undefined;

interface Profiles {
  profiles: ProfileJson[];
  requestId?: string;
}
interface SavedProfile {
  requestId?: string;
  /** The profile as the server has saved it; empty when its answer doesn't hold it. */
  profile: Partial<ProfileJson>;
}

/*
 * Most requests are answered by an event with their name, or with their name and "Error". After such an error
 * `onRoutingMgr_ErrorOccurred` follows with the same reason in the form of all managers, and the request id. It comes alone
 * for what is refused here, such as `setRoutes` without a connection.
 *
 * For a PYX user a `setRoutes` that changes nothing is answered by `onRoutingMgr_StateChanged`. Changing or applying a profile
 * does nothing for him, and nothing answers it.
 */
export const EVENTS = {
  /** Answers `getRoutingState`, whose success is told by `onRoutingMgr_StateChanged`. */
  onRoutingMgr_GetRoutingStateError: event<[Failure]>(),
  /** Answers `getRoutingProfiles`, whose success is told by `onRoutingMgr_ProfilesChanged`. */
  onRoutingMgr_GetRoutingProfilesError: event<[Failure]>(),
  onRoutingMgr_GetRoutingProfile: event<[Profiles]>(),
  onRoutingMgr_GetRoutingProfileError: event<[Failure]>(),
  onRoutingMgr_SetRoutingProfile: event<[SavedProfile]>(),
  onRoutingMgr_SetRoutingProfileError: event<[Failure]>(),
  /** The server has accepted the change of `setRoutes`. `onRoutingMgr_StateChanged` tells when it is in force. */
  onRoutingMgr_SetRoutesSuccess: event<[RequestId]>(),
  onRoutingMgr_SetRoutesError: event<[RequestId, Failure]>(),
  onRoutingMgr_SetOverflowRoutesSuccess: event<[RequestId]>(),
  onRoutingMgr_SetOverflowRoutesError: event<[RequestId, Failure]>(),
  onRoutingMgr_CancelOverflowRoutesSuccess: event<[RequestId]>(),
  onRoutingMgr_CancelOverflowRoutesError: event<[RequestId, Failure]>(),
  onRoutingMgr_CreateRoutingProfile: event<[SavedProfile]>(),
  onRoutingMgr_CreateRoutingProfileError: event<[Failure]>(),
  onRoutingMgr_DeleteRoutingProfiles: event<[{ requestId: RequestId }]>(),
  onRoutingMgr_DeleteRoutingProfilesError: event<[Failure]>(),
  onRoutingMgr_DeleteAllRoutingProfiles: event<[{ requestId: RequestId }]>(),
  onRoutingMgr_DeleteAllRoutingProfilesError: event<[Failure]>(),
  onRoutingMgr_ApplyProfileRoutesSuccess: event<[RequestId]>(),
  onRoutingMgr_ApplyProfileRoutesError: event<[RequestId, Failure]>(),
  onRoutingMgr_GetCapabilities: event<[{ capabilities: RoutingCapabilities; requestId: RequestId }]>(),
  onRoutingMgr_GetCapabilitiesError: event<[Failure]>(),
  /**
   * Where calls ring and where they are forwarded now: after each connection, after each change on any of the user's
   * devices, and as the answer to `getRoutingState`. This event alone tells the host what to show.
   */
  onRoutingMgr_StateChanged: event<[{ routingState: RoutingStateJson; requestId?: string }]>(),
  /** The user's profiles: after each connection, when they change, and as the answer to `getRoutingProfiles`. */
  onRoutingMgr_ProfilesChanged: event<[Profiles]>(),
  /** The server has refused a change that it had accepted first. The request id is that of the change. */
  onRoutingMgr_RoutingManagementFailed: event<[RequestId, ServiceError]>(),
  /** The numbers that the user has typed for a change can be dialled: the change goes on. */
  onMakeDialableSuccess: event(),
  /** A number that the user has typed for a change can't be dialled: the change isn't made. */
  onMakeDialableError: event<[destinationType: string, Failure, number?: string]>(),
  /** Answers `putOutOfService`: the desk set is out of service. */
  onRoutingMgr_RequestSuccess: event<[{ requestId: string; apiName: string; deviceId: string; state: string }]>(),
  onRoutingMgr_ErrorOccurred: event<[ErrorPayload]>(),
};
