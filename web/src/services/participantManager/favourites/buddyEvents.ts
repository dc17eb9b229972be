import { logger } from '../../../infrastructure/logging';
import type { CUser, NonBuddyChange, UserChange } from '../../../infrastructure/model/contacts';
import { guard } from '../../../infrastructure/operation';
import type { Value } from '../../../infrastructure/server';
import { unhurried } from '../../../infrastructure/unhurried';
import { CQADError } from '../../errorsHandler';
import { isPhoneNumber, userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import { askCanonical, askDialable } from '../../numbers';
import type { CParticipantManager } from '..';
import { answerPresence, type FavouriteRequest } from '../awaitedAnswers';
import { type CParticipant, haveKeysChanged, type ParticipantInfo } from '../participant';
import { haveSameEnd } from '../people/storedParticipants';
import { participantOf } from './favourites';

const NON_BUDDY = 'eventHandler_onNonBuddyChange';

/** An error of the session server, with what it is about where the server says so. */
interface ContactError {
  readonly source?: unknown;
  readonly user?: unknown;
}

/** Following what the session server tells of the user's contacts, who are his favourites, and of others' presences. */
export class BuddyEvents extends ManagerPart<CParticipantManager> {
  constructor(manager: CParticipantManager) {
    super(manager);
    const { buddies } = manager.library;
    const as = (name: string) => ({ name: `eventHandler_${name}` });
    manager.hear(buddies, 'onError', this.#onError.bind(this), as('onError_fromBuddies'));
    manager.hear(buddies, 'onUserAdd', this.#onAdd.bind(this), as('onUserAdd'));
    manager.hear(buddies, 'onUserChange', this.#onChange.bind(this), as('onUserChange'));
    manager.hear(buddies, 'onUserDelete', this.#onDelete.bind(this), as('onUserDelete'));
    manager.hear(buddies, 'onNewBuddyRequest', this.#onRequest.bind(this), as('onNewBuddyRequest'));
    manager.hear(buddies, 'onNonBuddyChange', this.#onOther.bind(this), as('onNonBuddyChange'));
  }

  #onError(id: Value, error: ContactError): void {
    const { manager } = this;
    const { source, user } = error;
    const userid = source === 'get_buddy_presence' && typeof user === 'string' && userIdKey(user);
    const query = manager.pendingApiRequests.find('getCollaborationPresence', ({ addInfos: { participant } }) => {
      return !!userid && userIdKey(participant?.userid ?? '') === userid;
    });
    manager.pendingApiRequests.complete(query?.requestId);
    const comment = 'onError event from buddies is received ! ';
    manager.report(CQADError.getNewInstance(id as string, error), { comment, requestId: query?.requestId });
  }

  #onAdd(buddy: CUser): void {
    if (this.#isOwn(buddy)) return;
    const { pendingApiRequests } = this.manager;
    const creation = pendingApiRequests.find('createFavourite', isAbout(buddy));
    pendingApiRequests.complete(creation?.requestId);
    this.#add(buddy, creation?.apiParams.participantInfo, creation?.requestId);
  }

  /** `info` is the host's own description of a favourite whom it has added, with the keys that have changed since. */
  readonly #add = guard(
    this,
    'eventHandler_onUserAdd',
    (buddy: CUser, info?: ParticipantInfo, requestId?: string): void => {
      const { manager } = this;
      const favourite = this.#favouriteOf(buddy, 'added');
      manager.announceFavourite(favourite, 'addedFavourite', requestId);
      this.#convertNumber(buddy, favourite, requestId);
      if (info && haveKeysChanged(info)) {
        manager.announce('onParticipantMgr_participantKeysChanged', [{ requestId, participant: info }]);
      }
    },
    { names: ['buddy', 'info', 'requestId'], report: 'event' },
  );

  /** Asks for the forms of favourites' numbers that aren't known yet. */
  convertNumbersOfFavourites(): void {
    const { manager } = this;
    for (const buddy of Object.values(manager.library.buddies.users)) {
      const favourite = participantOf(buddy, 'lookup');
      if (!buddy.canonicalNumber) this.#convertNumber(buddy, favourite);
      if (!buddy.dialableCompanyMobile) manager.findableByMobile(favourite);
    }
  }

  /** A colleague's own number needs no conversion. */
  #convertNumber(buddy: CUser, favourite: CParticipant, requestId?: string): void {
    const { manager } = this;
    const { type, phoneNumber } = favourite;
    const isOutside = type === 'FEDERATED_USER' && !manager.isKVPhoneNumber(phoneNumber);
    if (!phoneNumber || (type !== 'SPEED_DIAL' && !isOutside)) return;
    const take = (number?: string) => {
      if (number === '') logger.error(this.logCategory, noNumber('dialable', `(${phoneNumber}) just created`));
      if (number && this.#isContact(buddy)) this.#takeDialable(buddy, favourite, number, requestId);
    };
    // A sign-in brings all favourites at once: their numbers can wait.
    unhurried(() => askDialable(manager, phoneNumber, take), !requestId);
  }

  /** Lets a favourite be found by his number as it is dialled. Whoever was kept under that number was the same person. */
  #takeDialable(buddy: CUser, favourite: CParticipant, dialableNumber: string, requestId?: string): void {
    const { manager } = this;
    const { phoneNumber = '', userid } = favourite;
    manager.additionalNumbers[dialableNumber] = phoneNumber;
    favourite.dialableNumber = dialableNumber;
    buddy.dialableNumber = dialableNumber;
    const oldPhoneNumber = manager.participantsInfoByPhoneNumber[dialableNumber] && dialableNumber;
    manager.removeLocalInformation({ id: dialableNumber, phoneNumber: dialableNumber, userid });
    if (oldPhoneNumber) this.#redirect({ phoneNumber: dialableNumber, userid: dialableNumber }, favourite);
    askCanonical(manager, dialableNumber, true, (canonicalNumber) => {
      if (canonicalNumber === undefined || !this.#isContact(buddy)) return;
      const current = manager.getInfoParticipant(userid) ?? favourite;
      if (canonicalNumber) buddy.canonicalNumber = canonicalNumber;
      else logger.error(this.logCategory, noNumber('canonical', `from dialable number (${dialableNumber})`));
      if (canonicalNumber && canonicalNumber !== current.canonicalNumber) {
        current.canonicalNumber = canonicalNumber;
        manager.sendEventOfUpdatedParticipant(current, undefined, 'eventHandler_onUserAdd');
      }
      const keys = { phoneNumber: current.phoneNumber, oldPhoneNumber };
      if (haveKeysChanged(keys)) {
        manager.announce('onParticipantMgr_participantKeysChanged', [{ participant: keys, requestId }]);
      }
    });
  }

  #onChange(buddy: CUser, _group: undefined, change?: UserChange): void {
    const { manager } = this;
    if (this.#isOwn(buddy) || change?.isFavourite === false) return;
    if (!buddy.officePhone && !buddy.userid) {
      logger.error(this.logCategory, 'Update for unknown favourite');
      return;
    }
    const favourite = this.#favouriteOf(buddy, 'changed');
    const { companyMobile = '', userid = '' } = favourite;
    const { dialableCompanyMobile } = buddy;
    if (!dialableCompanyMobile || !haveSameEnd(dialableCompanyMobile, companyMobile)) {
      manager.findableByMobile(favourite);
    }
    if (favourite.type === 'SPEED_DIAL') {
      // A number is no name.
      const numbers = (['nickname', 'lastName'] as const).filter((name) => isPhoneNumber(favourite[name]));
      for (const name of numbers) favourite[name] = '';
      if (numbers.length) {
        manager.library.buddies.storeFavouritesLocalStorage({ ...favourite, userid, type: buddy.type });
      }
    }
    manager.announceFavourite(favourite, 'updatedFavourite');
  }

  #onDelete(buddy: CUser): void {
    if (this.#isOwn(buddy)) return;
    const { pendingApiRequests, library } = this.manager;
    const deletion = pendingApiRequests.find('deleteFavourite', isAbout(buddy));
    pendingApiRequests.complete(deletion?.requestId);
    // Whoever is moved to another group goes for a moment, too, and keeps his details. Those of a deleted favourite go
    // first: the host may add him anew as soon as it hears.
    if (deletion) library.buddies.removeFavouritesLocalStorage({ userid: buddy.userid ?? '' });
    this.#remove(buddy, deletion?.requestId);
  }

  /** A removed favourite is kept as anybody else whom the user has met. */
  readonly #remove = guard(
    this,
    'eventHandler_onUserDelete',
    (buddy: CUser, requestId?: string): void => {
      const { manager } = this;
      const { type, userid, presence } = buddy;
      const participant = participantOf(buddy, 'removed');
      const isFollowed = manager.isPresenceSubscribed(userid);
      if (isFollowed && presence.simple) {
        participant.basicPresence = presence.simple;
        participant.presence = participant.decodeSimplePresence();
      }
      manager.updateIMCapabilities(participant);
      const keep = () => {
        manager.storeLocalInformation(participant);
        if (isFollowed) manager.requestPresenceFromQad();
      };
      const { phoneNumber } = participant;
      if (type !== 'speed_dial' && type !== 'external') keep();
      else if (phoneNumber) {
        askDialable(manager, phoneNumber, (number) => {
          if (!number || this.#isContact(buddy)) return;
          delete manager.additionalNumbers[number];
          // All that is left of the favourite is his number.
          const keys = { phoneNumber: number, userid: number };
          this.#redirect(participant, keys);
          Object.assign(participant, { id: number, ...keys });
          keep();
          manager.announceFavourite(participant, 'deletedFavouriteDialable', requestId);
          const changed = { ...keys, oldPhoneNumber: phoneNumber };
          manager.announce('onParticipantMgr_participantKeysChanged', [{ participant: changed, requestId }]);
        });
      }
      manager.announceFavourite(participant, 'deletedFavourite', requestId);
    },
    { names: ['buddy', 'requestId'], report: 'event' },
  );

  /** Somebody wants to have the user among his contacts. A colleague may; of others the host decides. */
  #onRequest(buddy: CUser): void {
    const { manager } = this;
    const { userid, loginName: login, email, firstName, lastName, displayName: nickname, avatar: imgSrc } = buddy;
    manager.goOnFollowing(userid);
    if (!userid || !manager.root.systemManager.isThisUrlInFedaratedDomains(userid)) {
      if (userid && login) manager.library.buddies.acceptOrBlockUser(userid, false, false);
      else {
        const text = 'onNewBuddyRequest received but userid is not in IM federated domain list !';
        logger.info(this.logCategory, text);
      }
      return;
    }
    const known = manager.getInfoParticipant(userid);
    const names = { firstName, lastName, nickname, imgSrc };
    const info = { userid, email, login, ...names, type: 'NOT_PARTICIPANT', isFavourite: false };
    const participant = known?.userid === userid ? known : manager.newParticipant(userid, info);
    const json = manager.serializeParticipant(participant);
    manager.announce('onParticipantMgr_newFavouriteRequest', [{ participant: json }]);
  }

  /** The presence or the picture of somebody who is no contact, or of whom nothing else has changed. */
  #onOther(change: NonBuddyChange): void {
    const { manager } = this;
    const participant = manager.getInfoParticipant(change.userid);
    if (!participant || participant === manager.localParticipant.participant) {
      logger.debug(this.logCategory, `Nobody asks for the presence of ${change.userid}`);
      return;
    }
    if (change.updateType === 'UpdateBuddy') {
      this.#takePresence(participant, change.presence.simple, change.nickname);
    } else if (change.avatar !== participant.imgSrc) {
      participant.imgSrc = change.avatar;
      manager.sendEventOfUpdatedParticipant(participant, undefined, NON_BUDDY);
    }
  }

  /** Answers whoever has asked for the presence, or keeps it where it is followed. */
  #takePresence(participant: CParticipant, simple: string, nickname: string | undefined): void {
    const { manager } = this;
    const { userid, phoneNumber } = participant;
    const presence = participant.decodeSimplePresence(simple);
    const before = participant.decodeSimplePresence();
    if (!presence) return;
    const query = manager.pendingApiRequests.find(
      'getCollaborationPresence',
      ({ addInfos: { participant: asked } }) => {
        return !!asked && asked.userid === userid && asked.phoneNumber === phoneNumber;
      },
    );
    if (query) {
      manager.pendingApiRequests.complete(query.requestId);
      participant.presence = undefined;
      const json = manager.serializeParticipant(participant);
      answerPresence(manager, query, { participant: json, presence, qadPresenceSimple: simple });
      if (before) manager.sendEventOfUpdatedParticipant(participant, undefined, `${NON_BUDDY}_resetPresence`);
    } else if (presence !== before) {
      if (nickname) participant.nickname = nickname;
      if (!manager.isPresenceSubscribed(userid)) return;
      participant.basicPresence = simple;
      participant.presence = presence;
      manager.sendEventOfUpdatedParticipant(participant, undefined, NON_BUDDY);
    }
  }

  /** Whoever has got other keys is still found by his further numbers and addresses. */
  #redirect(former: ParticipantInfo, { phoneNumber = '', userid = '' }: ParticipantInfo): void {
    const { additionalNumbers, additionalFederatedIM } = this.manager;
    for (const [further, main] of Object.entries(additionalNumbers)) {
      if (main === former.phoneNumber) additionalNumbers[further] = phoneNumber;
    }
    for (const [further, main] of Object.entries(additionalFederatedIM)) {
      if (main === former.userid) additionalFederatedIM[further] = userid;
    }
  }

  /** The contact as a participant. A record that was kept of him before he was a favourite goes. */
  #favouriteOf(buddy: CUser, occasion: 'added' | 'changed'): CParticipant {
    const { manager } = this;
    const favourite = participantOf(buddy, occasion);
    const { type, phoneNumber } = favourite;
    const { canonicalNumber: former } = buddy;
    // A colleague's desk number is the same in each form. It is empty when he has given it up.
    if (type === 'USER') {
      manager.settleAliases(favourite, former);
      for (const record of [buddy, favourite]) {
        record.canonicalNumber = phoneNumber;
        record.dialableNumber = phoneNumber;
      }
    }
    if (phoneNumber && type === 'FEDERATED_USER') manager.library.buddies.usersByOfficePhone[phoneNumber] = buddy;
    manager.updateIMCapabilities(favourite);
    manager.forgetRecordOf(favourite);
    // A colleague who is still kept under his new number may have another one now.
    const { userid } = manager.participantsInfoByPhoneNumber[phoneNumber ?? ''] ?? {};
    const isNew = type === 'USER' && former !== phoneNumber;
    if (isNew && userid) unhurried(() => manager.getZUKParticipant(userid, 'userid'));
    return favourite;
  }

  /** The server may name the user himself. He is no contact of his own. */
  #isOwn({ userid, officePhone }: CUser): boolean {
    const isOwn = this.manager.isLoggedUser({ userid, phoneNumber: officePhone });
    if (isOwn) logger.warn(this.logCategory, `The signed-in user can't be a contact of his own : ${userid}`);
    return isOwn;
  }

  /** Whether this is a contact still, or again: he may have been removed while his number was converted. */
  #isContact({ userid }: CUser): boolean {
    return !!this.manager.library.buddies.getUser(userid);
  }
}

function noNumber(form: string, which: string): string {
  const text = `Obtain an empty ${form} number of the new Speed dial ${which}`;
  return `eventHandler_onUserAdd(): ${text} !!! Check the dialing rules configuration of your KV server.`;
}

/** Finds the request that the server confirms when it tells of this contact. */
function isAbout({ userid }: CUser): (request: FavouriteRequest) => boolean {
  const key = userid?.toLowerCase() ?? '';
  return ({ addInfos: { participant } }) => participant.userid === key || participant.phoneNumber === key;
}
