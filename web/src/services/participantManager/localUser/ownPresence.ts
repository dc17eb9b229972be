import { logger } from '../../../infrastructure/logging';
import type { Avatar } from '../../../infrastructure/model/localUser';
import { operation } from '../../../infrastructure/operation';
import { CCOMMONError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import { LastChoices } from './lastChoices';

const PRESENCES: readonly string[] = ['online', 'offline', 'berightback', 'busy'];

const LONGEST_NOTE = 128;

/** Stands in the id of a picture that comes from the company's directory. */
const DIRECTORY = '^Directory';

/** Milliseconds that the server may take to delete a picture. */
const DELETION_DELAY = 10_000;

/** Changing the signed-in user's presence, note and pictures. What the server makes of it comes back as news of him. */
export class OwnPresence extends ManagerPart<CParticipantManager> {
  readonly #choices = new LastChoices();

  override forgetUser(): void {
    this.#choices.clear();
  }

  /** Chooses one of his pictures. */
  @operation({ names: ['avatar', 'requestId'], called: true, makesRequestId: true })
  setAvatar(avatar: Pick<Avatar, 'id'> | undefined, requestId = ''): void {
    const { manager } = this;
    manager.needSessionServer();
    if (!avatar?.id) this.manager.refuse('MISSING_AVATAR_PARAMETER', 'No avatar to set');
    const requests = manager.pendingApiRequests;
    if (requests.findEqual('setAvatar', avatar)) {
      manager.refuse('SET_AVATAR_IN_PROGRESS', 'setAvatar already in progress');
    }
    requests.file({ requestId, apiName: 'setAvatar', apiParams: avatar });
    manager.library.localUser.setAvatar(avatar.id);
  }

  @operation({ names: ['list', 'requestId'], called: true, makesRequestId: true })
  deleteAvatar(list: { avatars?: Pick<Avatar, 'id'>[] } | undefined, requestId = ''): void {
    const { manager } = this;
    manager.needSessionServer();
    const avatars = list?.avatars ?? [];
    if (!avatars.length) manager.refuse('MISSING_AVATAR_PARAMETER', 'No avatar to delete');
    const ids = avatars.map(({ id }) => id);
    const foreign = ids.find((id) => id.includes(DIRECTORY));
    if (foreign) {
      const text = `Can't delete avatar with special name '${DIRECTORY}' (avatar from LDAP or other database): ${foreign}`;
      manager.refuse(CCOMMONError.getNewInstance(), text, { label: 'DELETE_AVATAR_FORBIDDEN' });
    }
    const requests = manager.pendingApiRequests;
    const apiParams = { ...list, avatars };
    if (requests.findEqual('deleteAvatar', apiParams)) {
      manager.refuse('DELETE_AVATAR_IN_PROGRESS', 'deleteAvatar already in progress');
    }
    const request = { requestId, apiName: 'deleteAvatar', apiParams, addInfos: { left: new Set(ids) } } as const;
    requests.file(request, DELETION_DELAY * avatars.length);
    manager.library.localUser.deleteAvatar(avatars);
  }

  @operation({ names: ['presence', 'requestId'], called: true })
  setPresence(presence: string, _requestId?: string): void {
    const { manager } = this;
    manager.needSessionServer();
    if (!PRESENCES.includes(presence)) {
      const values = 'Possible values are : online, offline, busy and berightback';
      manager.refuse('INVALID_PRESENCE_PARAMETER', `setPresence() called with an invalid presence String ! ${values}`);
    }
    this.#choose('_user', presence, manager.localParticipant.participant?.decodeSimplePresence());
  }

  /** A sentence beside the presence. A longer one is cut, but not within a character such as an emoji. */
  @operation({ names: ['note', 'requestId'], called: true })
  setUserNote(note: string, _requestId?: string): void {
    const { manager } = this;
    const shown = note.slice(0, LONGEST_NOTE).replace(/[\uD800-\uDBFF]$/, '');
    manager.needSessionServer();
    this.#choose('_user_note', shown, manager.localParticipant.participant?.userNote);
  }

  /** What he has already isn't sent, unless he has chosen something else meanwhile. */
  #choose(entry: string, value: string, current: string | undefined): void {
    const before = this.#choices.choose(entry, value);
    if (value === current && value === before) {
      logger.info(this.logCategory, `The entry ${entry} is the same already`);
      return;
    }
    const failed = () => this.#choices.replace(entry, value);
    this.manager.library.localUser.setPresence({ [entry]: value }, failed);
  }

  /** Adds a picture: a file, a "data:" URL or a link. */
  @operation({ names: ['file', 'makeCurrent', 'requestId'], called: true })
  uploadAvatar(file: File | string, makeCurrent?: boolean, _requestId?: string): void {
    this.manager.needSessionServer();
    this.manager.library.localUser.uploadAvatar(file, makeCurrent);
  }

  /** Gives a guest of a conference his picture there. */
  @operation({ names: ['upload', 'requestId'], called: true })
  uploadAvatarForAnonymous(upload: { fileToUpload?: File; callId?: string } | undefined, _requestId?: string): void {
    const { manager } = this;
    manager.needSessionServer();
    const { fileToUpload, callId } = upload ?? {};
    const conversation = manager.library.conversations.getConversation(callId);
    if (!fileToUpload || !callId || !conversation) return;
    const { userid = '' } = manager.localParticipant.participant ?? {};
    manager.library.localUser.uploadAvatarForAnonymous(fileToUpload, userid, callId, conversation.call.owner);
  }

  /** Reads the list of his pictures again. What is new or gone is told. */
  @operation({ names: ['callback', 'requestId'], called: true })
  updateAvatarList(callback?: (avatars: readonly Avatar[]) => void, _requestId?: string): void {
    this.manager.needSessionServer();
    this.manager.library.localUser.updateAvatarList(callback);
  }
}
