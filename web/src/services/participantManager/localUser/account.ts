/*
 * Keeps the signed-in user's record in step with what the web services and the session server
 * push. Either source first fills `localParticipant`; only then is it asked whether that brought
 * news, and if so the record is stored and announced. Pictures are tracked by id in
 * `localParticipant.avatars` and have announcements of their own. The servers' events name a
 * picture but no request, so pending requests are found by the picture's id, and their request id
 * goes into the announcement or the error report.
 */
import { freshTime } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { fill } from '../../../infrastructure/model/fill';
import type { Avatar, CLocalUser } from '../../../infrastructure/model/localUser';
import type { ErrorParams } from '../../../infrastructure/model/serverErrors';
import { maskData } from '../../../infrastructure/secrets';
import type { Value } from '../../../infrastructure/server';
import type { Account } from '../../../infrastructure/ZUK/account';
import { CQADError } from '../../errorsHandler';
import type { ErrorLabel } from '../../labels';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import type { ParticipantRequest } from '../awaitedAnswers';
import { CParticipant } from '../participant';
import type { LocalDevice } from './localParticipant';

/**
 * The keys are texts, so an error's id has to be turned into one before the lookup. An id that
 * isn't listed gives no label, and the error is reported without one.
 */
const AVATAR_ERRORS: ReadonlyMap<string, ErrorLabel> = new Map([
  ['1907', 'AVATAR_NOT_UPLOADED'],
  ['1908', 'AVATAR_NOT_AN_IMAGE'],
  ['1909', 'AVATAR_LINK_NOT_REACHABLE'],
  ['1910', 'AVATAR_LINK_NOT_ALLOWED'],
  ['1911', 'AVATAR_CANNOT_BE_DELETED'],
]);

/** Following what the servers tell of the signed-in user. Such an event also ends the request of his that it confirms. */
export class AccountChanges extends ManagerPart<CParticipantManager> {
  constructor(manager: CParticipantManager) {
    super(manager);
    const { jebEvents, localUser } = manager.library;
    const as = (name: string) => ({ name: `eventHandler_${name}` });
    const account = 'jebEvents_onFrameworkAccountInfoChanged';
    // The handlers are private methods that need `this`, hence the arrow functions and the
    // binding.
    manager.hear(jebEvents, account, ({ USER_INFOS }) => this.#onAccount(USER_INFOS), as(account));
    manager.hear(localUser, 'onError', this.#onError.bind(this), as('onError_fromLocalUser'));
    manager.hear(localUser, 'onChange', () => this.takeLocalUser(), as('onchange'));
    manager.hear(localUser, 'onAvatarAdd', this.#onAvatarAdded.bind(this), as('onAvatarAdd'));
    manager.hear(localUser, 'onAvatarDelete', this.#onAvatarDeleted.bind(this), as('onAvatarDelete'));
  }

  // The web services' account

  #onAccount(account: Account): void {
    const { library } = this.manager;
    logger.info(this.logCategory, () => `the account has changed : ${JSON.stringify(maskData(account, true))}`);
    // Everything else waits for this callback, because `#takeAccount` reads the devices back from
    // `zukProtocol` and not from the account itself.
    library.zukProtocol.update_USER_INFOS(account, () => {
      this.#takeAccount(account);
      // An account that repeats what is known ends here: nothing is stored or announced, and the
      // routing state isn't asked for.
      if (!this.#hasNews()) return;
      library.localUser.setZukUserInfo(account);
      this.#tell();
      this.manager.wanted('routingManager')?.getRoutingState('onFrameworkAccountInfoChanged_GetRoutingState');
    });
  }

  #takeAccount(account: Account): void {
    const { localParticipant, library } = this.manager;
    // The account may come before the session server has told of him, so whichever is first
    // creates the record.
    localParticipant.participant ??= new CParticipant(account.collaborationId);
    localParticipant.participant.isFavourite = true;
    fill(localParticipant.participant, account, { filled: ['firstName', 'lastName'] });
    const devices = library.zukProtocol.getUserDevices();
    // Has to come before the fill below, which replaces the old devices and with them the states
    // to be kept.
    keepStates(devices, localParticipant.devices);
    // The account uses other names for these two than the local participant does.
    const { lang: language, colleaguePhone: colleague_number } = account;
    fill(
      localParticipant,
      { ...account, devices, language, colleague_number },
      {
        given: ['devices'],
        filled: ['mainDevice', 'voiceMail', 'voiceMailType', 'userType', 'language', 'clirMode', 'colleague_number'],
      },
    );
  }

  // The session server's record of him

  /** Brings the signed-in user up to date, and tells of him when something is new. */
  takeLocalUser(): void {
    const { localParticipant, library } = this.manager;
    const { localUser } = library;
    const { avatar } = localUser.userInfo;
    // Both this and the lookup of the chosen picture must precede `#takePerson`, which copies the
    // avatar into `imgSrc`. Afterwards the two would be equal and no photo would ever seem new.
    const isNewPhoto = !!avatar && avatar !== localParticipant.participant?.imgSrc;
    const chosen = isNewPhoto ? localParticipant.avatars.find(({ url }) => url === avatar) : undefined;
    this.#takePerson(localUser);
    this.#takeSettings(localUser);
    this.#takePreferences(localUser);
    // A new photo that is in his list may be the answer to a `setAvatar` request. That request
    // ends here, and its id goes along with the news.
    const requestId = chosen && this.#endChoice(chosen.id)?.requestId;
    // A new photo is reason enough to tell, whatever `#hasNews` would say.
    if (!isNewPhoto && !this.#hasNews()) return;
    this.#tell(requestId);
    // The photo isn't among the pictures known here, so the list is out of date and is fetched
    // anew.
    if (isNewPhoto && !chosen) localUser.updateAvatarList();
  }

  #takePerson({ userInfo, firstName, lastName, collaborationId }: CLocalUser): void {
    const { manager } = this;
    const { localParticipant, library } = manager;
    localParticipant.participant ??= new CParticipant(userInfo.userid);
    const { participant } = localParticipant;
    participant.isFavourite = true;
    participant.type = 'USER';
    // The office phone serves as all three numbers of the record.
    const { officePhone } = userInfo;
    // Without the session server only his account tells of him.
    const told = {
      ...userInfo,
      firstName: userInfo.firstName || firstName,
      lastName: userInfo.lastName || lastName,
      collaborationId: userInfo.collaborationId || collaborationId,
      phoneNumber: officePhone,
      canonicalNumber: officePhone,
      dialableNumber: officePhone,
      login: userInfo.loginName || library.zukProtocol.getUserLoginName(),
      nickname: userInfo.alias,
      imgSrc: userInfo.avatar,
    };
    fill(participant, told, {
      filled: [
        'firstName',
        'lastName',
        'userid',
        'email',
        'phoneNumber',
        'canonicalNumber',
        'dialableNumber',
        'login',
        'collaborationId',
        'nickname',
        'imgSrc',
      ],
    });
    manager.updateIMCapabilities(participant);
    participant.initPresence(userInfo.presence);
  }

  #takeSettings({ phones, mainDevice, voiceMail, voiceMailType, type, userInfo }: CLocalUser): void {
    const { localParticipant } = this.manager;
    // The session server doesn't know desk sharing.
    const isWorse = type === 'PYX' && localParticipant.isPyxDesksharingUser();
    if (isWorse) logger.warn(this.logCategory, NO_DESK_SHARING);
    // An undefined type leaves the present one as it is. So a user known as PYX_FLEXOFFICE stays
    // that when PYX is told, and UNKNOWN never replaces a known type.
    const userType = isWorse || type === 'UNKNOWN' ? undefined : type;
    const { timezone } = userInfo;
    fill(
      localParticipant,
      { phones, mainDevice, voiceMail, voiceMailType, userType, timezone },
      { filled: ['phones', 'mainDevice', 'voiceMail', 'voiceMailType', 'userType', 'timezone'] },
    );
    // Comes after the fill, so that a main device told just now counts. A device already set for
    // dialling is kept.
    if (localParticipant.isPyxUser()) localParticipant.dialFrom ||= localParticipant.mainDevice;
  }

  /** What he may show, and how long his conferences may be. */
  #takePreferences({ prefs }: CLocalUser): void {
    const { systemManager } = this.manager.root;
    const mayPresent = allowed(prefs.presentations_allowed);
    // A preference that is missing or can't be read leaves the present setting alone; only a clear
    // yes or no is passed on.
    if (mayPresent !== undefined) systemManager.setPresentationsTypesAllowed(mayPresent);
    const mayPresentBasic = allowed(prefs.basic_presentations_allowed);
    if (mayPresentBasic !== undefined) systemManager.setBasicPresentationsTypesAllowed(mayPresentBasic);
    const { max_recurring_conf_duration, max_res_conf_duration, max_sched_conf_duration } = prefs;
    // The order must match the names taken from the result below, and the parameters of
    // `setMaximumConferenceDuration`.
    const given = [max_recurring_conf_duration, max_res_conf_duration, max_sched_conf_duration];
    // "3600" becomes 3600, while "0", "x", an empty text and a missing limit all become undefined.
    const [recurring, reservationless, scheduled] = given.map((limit) => Number(limit) || undefined);
    // One usable limit is enough, and the others are then passed as undefined. With none at all
    // the limits go back to their initial values.
    if (recurring || reservationless || scheduled) {
      systemManager.setMaximumConferenceDuration(recurring, reservationless, scheduled);
    } else systemManager.initMaximumConferenceDuration();
  }

  #hasNews(): boolean {
    const hasNews = this.manager.localParticipant.hasNews();
    if (!hasNews) logger.debug(this.logCategory, NO_NEWS);
    return hasNews;
  }

  #tell(requestId?: string): void {
    // Storing comes first, then the announcement, for both sources alike.
    this.manager.storeLocalParticipant(`QOR_MDW_storeLocalParticipant_${freshTime()}`);
    this.manager.localParticipant.announceNews(requestId);
  }

  // His pictures

  #onAvatarAdded(avatar: Avatar): void {
    const { manager } = this;
    const { localParticipant } = manager;
    // Done before the list is looked at, so that the request ends even if the picture is known
    // already.
    const requestId = this.#endChoice(avatar.id)?.requestId;
    const at = localParticipant.avatars.findIndex(({ id }) => id === avatar.id);
    if (at >= 0) {
      // A picture that is known is replaced in its place and not announced, so the host hears of
      // an addition once per id.
      localParticipant.avatars[at] = avatar;
      return;
    }
    localParticipant.avatars.push(avatar);
    const payload = {
      localParticipant: localParticipant.serializeLocalParticipant(),
      addedAvatar: avatar.id,
      requestId,
    };
    manager.announce('onParticipantMgr_localParticipantAvatarAdded', [payload]);
  }

  #onAvatarDeleted({ id }: Avatar): void {
    const { manager } = this;
    const { localParticipant } = manager;
    // The deletion is struck off first, so a request doesn't stay open on account of a picture
    // that the list lacks. In that case nothing is announced.
    const requestId = this.#strike(id)?.requestId;
    const at = localParticipant.avatars.findIndex((avatar) => avatar.id === id);
    if (at < 0) return;
    localParticipant.avatars.splice(at, 1);
    const payload = { localParticipant: localParticipant.serializeLocalParticipant(), deletedAvatar: id, requestId };
    manager.announce('onParticipantMgr_localParticipantAvatarDeleted', [payload]);
  }

  /** What the session server refuses him. */
  #onError(id: Value, params: ErrorParams): void {
    // The error may name several pictures, one, or none. A single one becomes a text, since the
    // ids are compared as texts.
    const { avatar, avatars = avatar ? [String(avatar)] : [] } = params;
    // For each picture a pending deletion is tried first, and a pending choice only if there is
    // none. All pictures are gone through before the first request is taken: if a deletion of "3"
    // and "4" is refused, both are struck off, the request ends, and the one error names it.
    const [request] = avatars.flatMap((avatarId) => this.#strike(avatarId) ?? this.#endChoice(avatarId) ?? []);
    const error = CQADError.getNewInstance(id, params);
    // An error that belongs to no request is still reported, just without the call's name and
    // parameters.
    if (request) {
      error.setCalledApi(request.apiName);
      error.setCalledApiParameters(request.apiParams);
    }
    const comment = 'onError event from localUser is received ! ';
    this.manager.report(error, { label: AVATAR_ERRORS.get(String(id)), comment, requestId: request?.requestId });
  }

  /** Ends the request to make this picture his current one. */
  #endChoice(avatarId: string): ParticipantRequest | undefined {
    const { pendingApiRequests } = this.manager;
    const request = pendingApiRequests.find('setAvatar', ({ apiParams }) => apiParams.id === avatarId);
    return pendingApiRequests.complete(request?.requestId);
  }

  /** Notes that this picture's deletion has been answered. The request ends with the last one. */
  #strike(avatarId: string): ParticipantRequest | undefined {
    const { pendingApiRequests } = this.manager;
    // `delete` is true only if the id was still in the set, so the search finds the request and
    // strikes the picture off in one step. With "3" and "4" left, the answer for "3" leaves the
    // request open and the one for "4" ends it. Both get the request back, so that each
    // announcement can carry its id.
    const request = pendingApiRequests.find('deleteAvatar', ({ addInfos }) => addInfos.left.delete(avatarId));
    if (request && !request.addInfos.left.size) pendingApiRequests.complete(request.requestId);
    return request;
  }
}

/** Each account comes with new records of the devices. What else was known of a device stays. */
function keepStates(devices: readonly LocalDevice[] = [], known: readonly LocalDevice[] = []): void {
  for (const device of devices) {
    // The new values that aren't empty are set aside before the old record is laid over the
    // device, so that they can be put back on top.
    const given = Object.entries(device).filter(([, value]) => value);
    // Works on the device itself, so the array and its records stay those of `zukProtocol`. A
    // known label "Desk" and state "OUT_OF_SERVICE" survive a new record with an empty label and
    // no state, whereas a new label wins. A device not known before has nothing to merge and stays
    // as it came.
    Object.assign(
      device,
      known.find(({ id }) => id === device.id),
      Object.fromEntries(given),
    );
  }
}

/** Reads a flag, which may come as a number. Undefined when it is neither true nor false. */
function allowed(flag: unknown): boolean | undefined {
  // Null would turn into 0 and read as a no, so a missing flag is made NaN first. An empty text
  // does turn into 0 and means no.
  const number = Number(flag ?? Number.NaN);
  return number === 1 || (number === 0 ? false : undefined);
}

const NO_NEWS =
  'ParticipantMgr_EVENT::(Subscribe onChange) : finally, for QOR model, the localParticipant has no change => no event towards UIs';
const NO_DESK_SHARING =
  'Do not take into account user bad value type PYX given by QAD event UpdateBuddyData (instead PYX_FLEXOFFICE)';
