import type { CParticipantManager } from '.';
import type { ParticipantInfo, ParticipantJson } from './participant';

/** Begins the id of a request that identifies somebody for a presence query. The query's own id follows. */
export const PRESENCEWITHCOMPLETEUSER_REQUESTNAME = 'QOR_MDW_getCollaborationPresence_With_completingUser_';

/** The keys by which the server's event finds the request that it answers. */
interface PartyKeys {
  userid?: string;
  phoneNumber?: string;
}

export interface PresenceAnswer {
  requestId: string;
  participant: ParticipantJson | ParticipantInfo | undefined;
  /** "notdefined" for somebody who isn't with the company. */
  presence: string | undefined;
  /** The presence as the session server has written it. */
  qadPresenceSimple?: string;
}
export type PresenceCallback = (answer: PresenceAnswer) => void;

/** Tells everybody who waits for this presence: whoever asked first, and those who have joined him. */
export function answerPresence(
  manager: CParticipantManager,
  { requestId, addInfos: { callback, joined } }: PresenceRequest,
  { participant, presence, qadPresenceSimple }: Omit<PresenceAnswer, 'requestId'>,
): void {
  const told = { participant, presence, ...(qadPresenceSimple !== undefined && { qadPresenceSimple }) };
  if (callback) callback({ requestId, ...told });
  else manager.announce('onParticipantMgr_collaborationPresence', [{ requestId, participant, presence }]);
  for (const [joinedId, joinedCallback] of joined) joinedCallback({ requestId: joinedId, ...told });
}

export interface FavouriteRequest<N = unknown> {
  readonly requestId: string;
  readonly apiName: N;
  readonly apiParams: { readonly participantInfo: ParticipantInfo };
  readonly addInfos: { participant: PartyKeys };
}

export interface PresenceRequest {
  readonly requestId: string;
  readonly apiName: 'getCollaborationPresence';
  readonly apiParams: { readonly participantInfo: ParticipantInfo };
  readonly addInfos: {
    /** Missing until it is known whose presence is awaited. */
    participant?: PartyKeys;
    readonly callback?: PresenceCallback;
    /** Those who have asked the same since, by request id. */
    readonly joined: Map<string, PresenceCallback>;
  };
}

export interface CompletionRequest {
  readonly requestId: string;
  readonly apiName: 'completingParticipantWithKVuser';
  readonly apiParams: { readonly participantInfo: ParticipantInfo };
  /** The request ids of later completions that this one serves too. */
  readonly addInfos: { readonly joined: string[] };
}

interface AvatarRequest {
  readonly requestId: string;
  readonly apiName: 'setAvatar';
  readonly apiParams: { readonly id: string };
}

interface AvatarsRequest {
  readonly requestId: string;
  readonly apiName: 'deleteAvatar';
  readonly apiParams: { readonly avatars: readonly { readonly id: string }[] };
  /** The ids of the pictures whose deletion hasn't been answered yet. */
  readonly addInfos: { readonly left: Set<string> };
}

/** What the participants manager has asked the session server for, until an event of the server ends it. */
export type ParticipantRequest =
  | FavouriteRequest<'createFavourite'>
  | FavouriteRequest<'deleteFavourite'>
  | PresenceRequest
  | CompletionRequest
  | AvatarRequest
  | AvatarsRequest;
