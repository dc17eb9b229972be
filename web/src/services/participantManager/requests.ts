import type { ParticipantInfo, ParticipantJson } from './participant';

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
  /** As the server has just told it. */
  qadPresenceSimple?: string;
}
export type PresenceCallback = (answer: PresenceAnswer) => void;

interface FavouriteRequest<N> {
  readonly requestId: string;
  readonly apiName: N;
  readonly apiParams: { readonly participantInfo: ParticipantInfo };
  readonly addInfos: { participant: PartyKeys };
}

interface PresenceRequest {
  readonly requestId: string;
  readonly apiName: 'getCollaborationPresence';
  readonly apiParams: { readonly participantInfo: ParticipantInfo };
  readonly addInfos: {
    /** Once it is known whose presence is awaited. */
    participant?: PartyKeys;
    readonly callback?: PresenceCallback;
    /** Those who have asked the same since, by request id. */
    readonly joined: Map<string, PresenceCallback>;
  };
}

interface CompletionRequest {
  readonly requestId: string;
  readonly apiName: 'completingParticipantWithKVuser';
  readonly apiParams: { readonly participantInfo: ParticipantInfo };
  /** The request ids of later completions that this one serves too. */
  readonly addInfos: { participant?: PartyKeys; readonly joined: string[] };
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
  /** The ids of those that are still there. */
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
