import { event } from '../../infrastructure/events';
import type { ServiceError } from '../../infrastructure/outcome';
import type { RoutingCapabilities } from '../../infrastructure/records/routing';
import type { ErrorPayload } from '../errorsHandler';
import type { ProfileJson, RoutingStateJson } from './records';

/** Missing where the numbering service has given no reason. */
type Failure = ServiceError | undefined;

/** Of whoever has asked; made where he gave none. */
type RequestId = string | undefined;

interface Profiles {
  profiles: ProfileJson[];
  requestId?: string;
}
interface SavedProfile {
  requestId?: string;
  /** Empty when the server has given none back. */
  profile: Partial<ProfileJson>;
}

export const EVENTS = {
  onRoutingMgr_GetRoutingStateError: event<[Failure]>(),
  onRoutingMgr_GetRoutingProfilesError: event<[Failure]>(),
  onRoutingMgr_GetRoutingProfile: event<[Profiles]>(),
  onRoutingMgr_GetRoutingProfileError: event<[Failure]>(),
  onRoutingMgr_SetRoutingProfile: event<[SavedProfile]>(),
  onRoutingMgr_SetRoutingProfileError: event<[Failure]>(),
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
  onRoutingMgr_StateChanged: event<[{ routingState: RoutingStateJson; requestId?: string }]>(),
  onRoutingMgr_ProfilesChanged: event<[Profiles]>(),
  /** The server has refused a change after it had accepted it. */
  onRoutingMgr_RoutingManagementFailed: event<[RequestId, ServiceError]>(),
  /** The numbers of a change can be dialled, or one of them can't. */
  onMakeDialableSuccess: event(),
  onMakeDialableError: event<[destinationType: string, Failure, number?: string]>(),
  onRoutingMgr_RequestSuccess: event<[{ requestId: string; apiName: string; deviceId: string; state: string }]>(),
  onRoutingMgr_ErrorOccurred: event<[ErrorPayload]>(),
};
