/*
 * Turns a description of somebody into a contact at the session server, takes contacts away again,
 * and answers people who ask to be in touch. Adding runs through checks that end the call at once,
 * then files a pending request, asks the directory where needed, and sends the contact as
 * colleague, external contact or speed dial. One description object goes through all these steps
 * and is changed on the way, so their order matters. `manager.refuse` doesn't return: it ends the
 * operation, and the caller gets `false`. A result of `true` means only that the request is under
 * way; later failures reach the host as errors.
 */
import { makeDisplayName } from '../../../infrastructure/displayName';
import { aliasWithPhone } from '../../../infrastructure/formats/texts';
import { logger } from '../../../infrastructure/logging';
import type { NewBuddy } from '../../../infrastructure/model/contacts';
import { operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import type { ContactProfile } from '../../../infrastructure/ZUK/ZUKContactProfile';
import { CBADParameterError } from '../../errorsHandler';
import { isPhoneNumber, userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import type { FavouriteRequest } from '../awaitedAnswers';
import { applyProfile } from '../identification/contactProfiles';
import type { ParticipantInfo } from '../participant';

/**
 * The pending request holds the description itself, so what the later steps write into it is also
 * what the request shows.
 */
type Creation = FavouriteRequest<'createFavourite'>;

/** Milliseconds, for all questions to the directory and the server's confirmation. */
const LONGEST_SEARCH = 20_000;

/**
 * The keys are also the operations that `#refuseRepeated` accepts.
 */
const IN_PROGRESS = {
  createFavourite: 'CREATE_FAVOURITE_IN_PROGRESS',
  deleteFavourite: 'DELETE_FAVOURITE_IN_PROGRESS',
} as const;

/** Several people's number has nobody's name. */
const NO_NAMES = { imgSrc: '', nickname: '', lastName: '', firstName: '', jobTitle: '' };

/**
 * Adding favourites and removing them. What the session server confirms becomes a favourite, or ceases to be one: its events
 * end the requests made here (`buddyEvents.ts`).
 */
export class FavouriteChanges extends ManagerPart<CParticipantManager> {
  /**
   * Adds somebody. A colleague becomes a contact, also one whom only the directory knows as such; somebody who can be written
   * to elsewhere an external contact; and anybody else a speed dial. The description is completed in place.
   */
  @operation({ names: ['participantInfo', 'requestId'], called: true, makesRequestId: true, answer: false })
  createFavourite(participantInfo: ParticipantInfo | undefined, requestId = ''): boolean {
    const { manager } = this;
    // Comes first, so that without a connection the caller hears of that and not of some defect in
    // his description.
    manager.needSessionServer();
    const info = this.#neededParty(participantInfo);
    this.#refuseKnown(info);
    // A number counts as shared if the description says so or if the user known behind it is. The
    // names must go before an alias is made from them further down.
    if (info.isShared || manager.getNativeUserOfParticipant(info)?.isShared) Object.assign(info, NO_NAMES);
    // Has to run before the new request is filed, which would otherwise be found as its own
    // repetition. The description is trimmed by now, so blanks around a number don't make it a
    // different one.
    this.#refuseRepeated('createFavourite', info);
    // These keys hold only while the directory is being asked. `#add` replaces them with the id
    // that is sent to the server.
    const keys = { userid: info.userid?.toLowerCase(), phoneNumber: info.phoneNumber?.toLowerCase() };
    const creation: Creation = {
      requestId,
      apiName: 'createFavourite',
      apiParams: { participantInfo: info },
      addInfos: { participant: keys },
    };
    // The type alone isn't enough. A colleague given only as 5001 needs the directory to supply
    // his user id.
    const isColleague = info.type === 'USER' && !!info.userid;
    // A search gets the long limit only if there is a question to ask. An outside number such as
    // 0891234567 has none and goes on without the directory.
    const isSearched = !isColleague && !!manager.nextProbeFor(creation);
    // Filed before anything is sent, so that an answer finds its request.
    manager.pendingApiRequests.file(creation, isSearched ? LONGEST_SEARCH : undefined);
    if (isColleague) this.#addColleague(creation);
    else manager.searchDirectory(creation, (profile, failure) => this.#addFound(creation, profile, failure));
    return true;
  }

  /** Removes a contact from all of the user's groups. Any of his keys names him. */
  @operation({ names: ['participant', 'requestId'], called: true, makesRequestId: true, answer: false })
  deleteFavourite(participant: ParticipantInfo | undefined, requestId = ''): boolean {
    const { manager } = this;
    const { buddies } = manager.library;
    manager.needSessionServer();
    const { userid, phoneNumber } = participant ?? {};
    const buddy =
      buddies.getUser(userid) ?? buddies.getUser(phoneNumber) ?? buddies.usersByOfficePhone[phoneNumber ?? ''];
    if (!participant || !buddy?.userid) {
      const comment = `deleteFavourite: unknown contact to delete / userid=${userid} / phoneNumber=${phoneNumber}`;
      return manager.refuse('UNKNOWN_FAVORITE', comment);
    }
    // Until the server confirms, the contact is still found above, so a second call ends here.
    // After the confirmation it ends as an unknown favourite.
    this.#refuseRepeated('deleteFavourite', participant);
    manager.pendingApiRequests.file({
      requestId,
      apiName: 'deleteFavourite',
      apiParams: { participantInfo: participant },
      // The server confirms by user id, whatever named him here.
      addInfos: { participant: { userid: buddy.userid.toLowerCase() } },
    });
    // Membership is removed group by group: a contact in two groups takes two commands.
    for (const group of Object.keys(buddy.groups)) buddies.deleteUsers([buddy], [buddies.groups[group]]);
    return true;
  }

  /** Answers somebody who wants to have the user among his contacts. */
  @operation({ names: ['participant', 'block', 'add', 'requestId'], called: true, answer: false })
  acceptOrBlockFavourite(
    participant: ParticipantInfo | undefined,
    block: boolean,
    add: boolean,
    _requestId?: string,
  ): boolean {
    // No request is filed here, as no confirmation is awaited. The request id serves the errors
    // alone.
    const { manager } = this;
    manager.needSessionServer();
    const userid = participant?.userid?.toLowerCase();
    if (!userid) return manager.refuse(CBADParameterError.getNewInstance(), 'acceptOrBlockFavourite without userid');
    // Somebody from a federated domain is answered as external, anybody else without a type.
    const isExternal = manager.root.systemManager.isThisUrlInFedaratedDomains(userid);
    manager.library.buddies.acceptOrBlockUser(userid, block, add, isExternal ? 'external' : '');
    return true;
  }

  /** The description, if it names somebody. Blanks around what names him don't count. */
  #neededParty(info: ParticipantInfo | undefined): ParticipantInfo {
    const { manager } = this;
    if (!info) return manager.refuse('MISSING_PARTICIPANT_PARAMETER', 'createFavourite called without participant');
    if (!info.userid && !info.phoneNumber) {
      const comment = 'createFavourite called without participant userid and phoneNumber';
      return manager.refuse('MISSING_IDENTIFIER_PARAMETER', comment);
    }
    // The first number of the list matters only if the user id consists of blanks. It decides
    // which error is given: with a blank number the number is blamed, with 5 the user id.
    const number = info.userid && !info.userid.trim() ? info.phoneNumberList?.[0]?.number : undefined;
    // A missing or empty text passes; only one made of blanks is refused.
    if ([info.phoneNumber, number].some((text) => text && !text.trim())) {
      return manager.refuse('MISSING_NUMBER_PARAMETER', 'Bad phoneNumber with white text');
    }
    if (info.userid && !info.userid.trim()) {
      return manager.refuse('MISSING_USER_ID_PARAMETER', 'Bad userid with white text');
    }
    // Changes the caller's object, and only after the refusals above. Blanks inside stay: ` 089
    // 1234567 ` becomes `089 1234567`.
    if (info.phoneNumber) info.phoneNumber = info.phoneNumber.trim();
    if (info.userid) info.userid = info.userid.trim();
    return info;
  }

  /** Ends the operation where the party can't become a favourite, or is one already. */
  #refuseKnown(info: ParticipantInfo): void {
    const { manager } = this;
    const nobody = this.#nobodyBehind(info);
    if (nobody) {
      const comment = `createFavourite  : Impossible to add ${nobody} in your favourite ! `;
      manager.refuse('CREATE_FAVOURITE_FORBIDDEN', comment);
    }
    for (const key of ['phoneNumber', 'userid'] as const) {
      const [text, own] = [info[key], manager.localParticipant.participant?.[key]];
      if (!text || !own || userIdKey(text) !== userIdKey(own)) continue;
      const comment = `createFavourite called with participant ${key} equals to localparticipant ${key} : ${text}`;
      manager.refuse('LOGGED_USER_PARAMETER', comment);
    }
    const { userid, phoneNumber } = info;
    const known = manager.getFavourite(userid);
    if (known) {
      manager.refuse('EXISTING_FAVOURITE', `createFavourite: Already in favouriteByUserid : ${JSON.stringify(known)}`);
    }
    // The first look finds speed dials, whose id is their number; the second finds contacts who
    // have this number, as 5001 finds a colleague.
    const called = manager.getFavourite(phoneNumber) ?? manager.getFavourite(phoneNumber, 'phoneNumber');
    if (called) {
      const comment = `createFavourite : Already in favouriteByPhonenumber : ${JSON.stringify(called)}`;
      manager.refuse('EXISTING_FAVOURITE', comment);
    }
  }

  #refuseRepeated(apiName: keyof typeof IN_PROGRESS, participantInfo: ParticipantInfo): void {
    if (!this.manager.pendingApiRequests.findEqual(apiName, { participantInfo })) return;
    const { userid, phoneNumber } = participantInfo;
    const comment = `${apiName} of ${(userid || phoneNumber)?.toLowerCase()} already in progress`;
    this.manager.refuse(IN_PROGRESS[apiName], comment);
  }

  #nobodyBehind(info: ParticipantInfo): string | undefined {
    const ids = [info.userid, info.phoneNumber];
    // These two must match the whole id, upper case included, whereas `msml=` below may stand
    // anywhere in it, as in `sip:msml=1@x`.
    const name = ['CBA', 'MSML'].find((bridge) => ids.includes(bridge));
    if (name) return name;
    if (ids.some((id) => id?.includes('msml='))) return 'conference bridge';
    return this.manager.isAnonymousParticipant(info) ? 'anonymous' : undefined;
  }

  /**
   * Goes on after the search. A profile with a user id makes him a colleague, even if a failure
   * was handed over too; a failure alone ends the request; and with neither he is a stranger.
   */
  #addFound(creation: Creation, profile?: ContactProfile, failure?: ServiceError): void {
    const { manager } = this;
    const info = creation.apiParams.participantInfo;
    if (profile?.userId) {
      // Puts the directory's data into the description, including the user id that `#addColleague`
      // sends.
      applyProfile(info, profile, 'described');
      info.imgSrc ||= info.photo;
      this.#addColleague(creation);
    } else if (failure) {
      // Without the directory's answer nobody knows whether he is a colleague. A colleague mustn't become a speed dial.
      manager.pendingApiRequests.complete(creation.requestId);
      manager.reportService(failure, { service: 'ZukContactProfile', operation: 'getContactProfile' });
    } else this.#addStranger(creation);
  }

  #addColleague(creation: Creation): void {
    const info = creation.apiParams.participantInfo;
    const { dialableNumber, canonicalNumber, collaborationId } = info;
    info.userid = info.userid?.toLowerCase() ?? '';
    // The nickname isn't sent as alias for a colleague but stays in the stored row.
    // `collaborationId` is left out altogether if it is empty.
    const details = { dialableNumber, canonicalNumber, ...(collaborationId && { collaborationId }), type: 'contact' };
    this.#add(creation, { userid: info.userid, alias: '', type: 'user' }, details);
  }

  /** Adds somebody who isn't with the company. */
  #addStranger(creation: Creation): void {
    const info = creation.apiParams.participantInfo;
    const address = this.#addressElsewhere(info);
    if (!address) {
      this.#addSpeedDial(creation);
      return;
    }
    if (address !== info.userid) {
      info.oldUserid = info.userid;
      info.userid = address;
    }
    this.#takeCanonicalNumber(info);
    info.userid = info.userid.toLowerCase();
    const { userid, phoneNumber, dialableNumber, canonicalNumber } = info;
    // The contact sent has no field for a number, so the alias carries it: `Ann [tel:+33 1]`. The
    // canonical number must be in place by now.
    const alias = aliasWithPhone(nameOf(info), phoneNumber);
    this.#add(creation, { userid, alias, type: 'external' }, { dialableNumber, canonicalNumber, type: 'external' });
  }

  /** The address at which the party can be written to through another company's server. */
  #addressElsewhere({ userid, phoneNumber, imAddressList }: ParticipantInfo): string | undefined {
    const { manager } = this;
    // An id in a federated domain wins at once, before anything known about the person is
    // consulted.
    if (manager.root.systemManager.isThisUrlInFedaratedDomains(userid)) return userid;
    const lookUp = (id: string | undefined) => (id ? manager.getInfoParticipant(id) : undefined);
    const known = lookUp(userid) ?? lookUp(phoneNumber);
    // A main address counts only if it is of type XMPP. Otherwise the search goes on with the
    // addresses in the description.
    if (known?.imCapabilities.imQOR) {
      const { imMain = '', imAddresses } = known.imCapabilities;
      if (imAddresses[imMain] === 'XMPP') return imMain;
      logger.warn(this.logCategory, `The main address of ${known.id} is no external one : ${imMain}`);
    }
    // The last XMPP entry wins: of a@z and b@z as XMPP and c@z as KV, it is b@z. The list may be
    // null, and so may its entries.
    return imAddressList?.filter((entry) => entry?.email && entry.type === 'XMPP').at(-1)?.email;
  }

  #addSpeedDial(creation: Creation): void {
    const info = creation.apiParams.participantInfo;
    const { userid = '' } = info;
    if (!info.phoneNumber) {
      // An id such as 4711 may serve as the number, an e-mail address may not. One with `sip:`
      // passes here and is judged by `isPhoneNumber` below.
      if (userid.includes('@') && !userid.includes('sip:')) this.#refuseNumber(creation, NO_NUMBER);
      info.phoneNumber = userid;
      info.oldPhoneNumber = undefined;
    }
    // Done before the check, so that the form which is checked is also the one sent as the
    // contact's id.
    this.#takeCanonicalNumber(info);
    const { phoneNumber } = info;
    if (!isPhoneNumber(phoneNumber)) this.#refuseNumber(creation, BAD_NUMBER);
    const nickname = nameOf(info);
    this.#add(creation, { userid: phoneNumber, alias: nickname, type: 'phone' }, { nickname, type: 'speed_dial' });
  }

  /** Puts the number into its canonical form where that is known. */
  #takeCanonicalNumber(info: ParticipantInfo): void {
    const { phoneNumber = '' } = info;
    const canonicalNumber = this.manager.participantsInfoByPhoneNumber[phoneNumber]?.canonicalNumber;
    // Without a known canonical form both number fields stay as they are.
    if (!canonicalNumber) return;
    info.oldPhoneNumber = phoneNumber;
    info.phoneNumber = canonicalNumber;
  }

  #refuseNumber({ requestId, apiParams }: Creation, comment: string): never {
    // The request was filed before the search and the refusal below doesn't return, so it has to
    // be ended here.
    this.manager.pendingApiRequests.complete(requestId);
    const error = CBADParameterError.getNewInstance();
    error.setCalledApiParameters(apiParams.participantInfo);
    const place = 'addParticipantAsFavouriteSpeedDial: Impossible to create Favourite ';
    return this.manager.refuse(error, place + comment, { label: 'MISSING_NUMBER_PARAMETER' });
  }

  /** Adds the contact at the session server, and stores the details that this server doesn't keep. */
  #add({ apiParams, addInfos }: Creation, buddy: NewBuddy, details: object): void {
    const { buddies } = this.manager.library;
    const { userid } = buddy;
    const { phoneNumber, firstName, lastName, nickname, email, jobTitle, companyName, companyMobile, imgSrc } =
      apiParams.participantInfo;
    const names = { firstName, lastName, nickname };
    // The details come last, so that their fields win over those of the description.
    const row = { userid, phoneNumber, ...names, email, jobTitle, companyName, companyMobile, imgSrc, ...details };
    // The server's confirmation names the contact by this id, which may differ from what the
    // caller gave. It has to be in the request before the command goes out.
    addInfos.participant = { userid };
    buddies.addUsers([buddy]);
    // Stored at once, without waiting for the confirmation.
    buddies.storeFavouritesLocalStorage(row);
  }
}

const NO_NUMBER = "because userid doesn't be considered as a phoneNumber.";
const BAD_NUMBER = '(SPEED_DIAL)  because the phoneNumber has not a correct format';

function nameOf({ nickname, displayName, firstName, lastName }: ParticipantInfo): string {
  // An empty name counts as missing and the next one is tried. With just Dee and Lee the result is
  // `Dee Lee`.
  return nickname || displayName || makeDisplayName(firstName, lastName);
}
