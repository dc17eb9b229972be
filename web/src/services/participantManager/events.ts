import { event } from '../../infrastructure/events';
import type { ErrorPayload } from '../errorsHandler';
import type { CNativeUser } from '../nativeUser';
import type { PresenceAnswer } from './awaitedAnswers';
import type { LocalParticipantJson } from './localUser/localParticipant';
import type { CParticipant, ParticipantInfo, ParticipantJson } from './participant';

/** What has become of a favourite. */
export type FavouriteChange = 'addedFavourite' | 'updatedFavourite' | 'deletedFavourite' | 'deletedFavouriteDialable';

interface Told {
  participant: ParticipantJson | undefined;
  from?: FavouriteChange | '_unSubscribePresence';
  requestId?: string;
}

/** What an address book has answered about a participant. */
interface Answered {
  participant: CParticipant;
  requestId: string;
  /** The host is to hear of the participant again. */
  sendUpdateEvent: boolean;
}

/** Without a contact the one that was known has gone. */
export interface Match extends Answered {
  nativeUser?: CNativeUser;
}

/** Each contact has the number as his `participantId`. */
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
  localParticipant: LocalParticipantJson | undefined;
  requestId?: string;
}

export const EVENTS = {
  onParticipantMgr_participantGet: event<[{ requestId: string; participant: ParticipantJson | undefined }]>(),
  onParticipantMgr_newFavouriteRequest: event<[{ participant: ParticipantJson | undefined }]>(),
  onParticipantMgr_participantAdd: event<[Told]>(),
  /** Also tells each change of somebody's presence. */
  onParticipantMgr_participantUpdate: event<[Told]>(),
  /** The participant comes with his old keys beside the new ones. */
  onParticipantMgr_participantKeysChanged: event<[{ participant: ParticipantInfo; requestId?: string }]>(),
  onParticipantMgr_participantCompletingWithKVuser:
    event<[{ requestId: string; isCompleted: boolean; participant?: ParticipantJson }]>(),
  onParticipantMgr_nativeUserUpdate: event<[Match]>(),
  onParticipantMgr_nativeUserUpdateWithSharedNumber: event<[SharedMatch]>(),
  /** Answers the host's question for a presence. Its changes come with `onParticipantMgr_participantUpdate`. */
  onParticipantMgr_participantPresence: event<[PresenceTold]>(),
  onParticipantMgr_participantsPresence: event<[{ participantsInfo: PresenceTold[]; requestId?: string }]>(),
  onParticipantMgr_collaborationPresence: event<[PresenceAnswer]>(),
  onParticipantMgr_localParticipantChange:
    event<[{ localParticipant: LocalParticipantJson | undefined; requestId?: string }]>(),
  onParticipantMgr_localParticipantAvatarAdded: event<[AvatarChange & { addedAvatar: string }]>(),
  onParticipantMgr_localParticipantAvatarDeleted: event<[AvatarChange & { deletedAvatar: string }]>(),
  onParticipantMgr_localParticipantDevicesLoaded: event<[{ devicesLoaded: true }]>(),
  onParticipantMgr_RequestSuccess: event<[{ requestId?: string }]>(),
  onParticipantMgr_ErrorOccurred: event<[ErrorPayload]>(),
};
