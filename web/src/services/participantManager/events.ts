import { event } from '../../infrastructure/events';
import type { ErrorPayload } from '../errorsHandler';
import type { CNativeUser } from '../nativeUser';
import type { PresenceAnswer } from './awaitedAnswers';
import type { LocalParticipantJson } from './localUser/localParticipant';
import type { CParticipant, ParticipantInfo, ParticipantJson } from './participant';

/**
 * What has become of a favourite. "deletedFavouriteDialable" follows "deletedFavourite" where only a number is left of him: it
 * comes with the number as it is dialled.
 */
export type FavouriteChange = 'addedFavourite' | 'updatedFavourite' | 'deletedFavourite' | 'deletedFavouriteDialable';

interface Told {
  participant: ParticipantJson | undefined;
  /** Missing for changes that have nothing to do with favourites or followed presences. */
  from?: FavouriteChange | '_unSubscribePresence';
  requestId?: string;
}

/** What an address book has answered about a participant. */
interface Answered {
  participant: CParticipant;
  requestId: string;
  /** Whether the host is to hear of the participant again. */
  sendUpdateEvent: boolean;
}

/** The participant's contact. Without `nativeUser` the contact that was known has gone. */
export interface Match extends Answered {
  nativeUser?: CNativeUser;
}

/** Several contacts have the participant's number. Each has it as his `participantId`. */
export interface SharedMatch extends Answered {
  sharedNativeUserList: CNativeUser[];
}

/** Whether somebody can be called, and whether he can be written to. */
export interface Presences {
  presence: { telephony?: string; im?: string };
}

export interface PresenceError {
  resultCode: string;
  comment: string;
}

/** What the web services have answered about somebody, or about several people. */
export interface PresenceTold {
  participantRequested?: ParticipantInfo;
  participantsRequested?: ParticipantInfo[];
  presencesInfo?: Presences;
  error?: PresenceError;
  requestId?: string;
}

interface AvatarChange {
  /** With all pictures that the user has now. */
  localParticipant: LocalParticipantJson | undefined;
  requestId?: string;
}

/*
 * What a host shows of people comes with `onParticipantMgr_participantAdd` and `onParticipantMgr_participantUpdate`, and what it
 * shows of the signed-in user with `onParticipantMgr_localParticipantChange`. Most of the others answer a request.
 */
export const EVENTS = {
  /** Answers `getParticipant`. Of a participant of type "PENDING" an update tells more once the servers know who he is. */
  onParticipantMgr_participantGet: event<[{ requestId: string; participant: ParticipantJson | undefined }]>(),
  /**
   * Somebody of another company wants to have the user among his contacts. The user decides, and `acceptOrBlockFavourite` tells
   * the server. Colleagues are accepted without a question.
   */
  onParticipantMgr_newFavouriteRequest: event<[{ participant: ParticipantJson | undefined }]>(),
  /**
   * The first news of somebody. With `from` "addedFavourite" he is a new favourite, and the event answers `createFavourite`,
   * whose request id it has.
   */
  onParticipantMgr_participantAdd: event<[Told]>(),
  /**
   * Something about a participant has changed, such as his name or his presence: `participant` takes the place of what the host
   * shows of him. With `from` "deletedFavourite" it answers `deleteFavourite`, and with "addedFavourite" `createFavourite`, where
   * the host knew him already.
   */
  onParticipantMgr_participantUpdate: event<[Told]>(),
  /**
   * A participant has another phone number or user id. What the host keeps under `oldPhoneNumber` or `oldUserid` belongs to
   * `phoneNumber` or `userid` from now on.
   */
  onParticipantMgr_participantKeysChanged: event<[{ participant: ParticipantInfo; requestId?: string }]>(),
  /** Answers `completingParticipantWithKVuser`: whether the described party is a colleague, and who it is. */
  onParticipantMgr_participantCompletingWithKVuser:
    event<[{ requestId: string; isCompleted: boolean; participant?: ParticipantJson }]>(),
  /** For the middleware itself: the address book has answered. The host hears what is new by an update of the participant. */
  onParticipantMgr_nativeUserUpdate: event<[Match]>(),
  /** For the middleware itself: the address book has several contacts with the participant's number. */
  onParticipantMgr_nativeUserUpdateWithSharedNumber: event<[SharedMatch]>(),
  /** Answers `getParticipantPresence`: whether somebody can be called and written to at this moment. Changes aren't told. */
  onParticipantMgr_participantPresence: event<[PresenceTold]>(),
  /** Answers `getParticipantsPresence`, for each participant in the order of the request. */
  onParticipantMgr_participantsPresence: event<[{ participantsInfo: PresenceTold[]; requestId?: string }]>(),
  /**
   * Answers `getCollaborationPresence`: the presence that somebody shows, such as "online" or "busy". Its changes come with
   * `onParticipantMgr_participantUpdate` for favourites, and for others after `subscribePresence`.
   */
  onParticipantMgr_collaborationPresence: event<[PresenceAnswer]>(),
  /**
   * The signed-in user with his devices, rights, pictures and presence: after each connection, and whenever something of it has
   * changed. It takes the place of what the host shows of him, and answers `setAvatar`.
   */
  onParticipantMgr_localParticipantChange:
    event<[{ localParticipant: LocalParticipantJson | undefined; requestId?: string }]>(),
  /** The user has one more picture, added here or elsewhere. `addedAvatar` is its id. */
  onParticipantMgr_localParticipantAvatarAdded: event<[AvatarChange & { addedAvatar: string }]>(),
  /** One of the user's pictures has gone. Answers `deleteAvatar`, once for each picture. `deletedAvatar` is its id. */
  onParticipantMgr_localParticipantAvatarDeleted: event<[AvatarChange & { deletedAvatar: string }]>(),
  /** For the middleware itself: after each connection the user's devices are known, and the softphone can be configured. */
  onParticipantMgr_localParticipantDevicesLoaded: event<[{ devicesLoaded: true }]>(),
  /** Answers `updateProfileForLocalParticipant`. What has changed follows with `onParticipantMgr_localParticipantChange`. */
  onParticipantMgr_RequestSuccess: event<[{ requestId?: string }]>(),
  onParticipantMgr_ErrorOccurred: event<[ErrorPayload]>(),
};
