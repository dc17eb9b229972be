/*
 * Merges news about people into the records already held, then stores and announces the result.
 * Ordinary parties go through one private step, which stores first and announces whichever record
 * the store gives back. Favourites are completed in place and written through the library's
 * buddies instead. A missing canonical number is asked for, and its callback checks the record
 * again before writing. The signed-in user's own record is also built here, but goes into memory
 * only.
 */
import { PHONE_MARK } from '../../../infrastructure/formats/texts';
import { logger } from '../../../infrastructure/logging';
import type { CUser } from '../../../infrastructure/model/contacts';
import { fill } from '../../../infrastructure/model/fill';
import { operation } from '../../../infrastructure/operation';
import { type IdentityKind, isPhoneNumber, textOf } from '../../identity';
import { ManagerPart } from '../../managerParts';
import { askCanonical } from '../../numbers';
import type { CParticipantManager } from '..';
import { CParticipant, noImCapabilities, type ParticipantInfo } from '../participant';

/**
 * Tells which field of a description holds the key of each kind. Only `loginName` differs from its
 * field, which is `login`.
 */
const KEYS = { phoneNumber: 'phoneNumber', userid: 'userid', loginName: 'login' } as const;

const BRIDGE_REQUEST = 'QOR_MDW_ParticipantMgr_updateConferenceBridgeParticipant';

/** Taking in what other managers learn of people: from calls, histories, contacts and the server's settings. */
export class Updates extends ManagerPart<CParticipantManager> {
  /** Adds a description to the record that it names by the given key. */
  @operation('updatedInfo', 'type', 'requestId')
  updateParticipant(updatedInfo: ParticipantInfo, type: IdentityKind, requestId?: string): void {
    const { manager } = this;
    const ident = updatedInfo[KEYS[type]] ?? '';
    let participant = manager.getLocalInformation(ident, type);
    if (!participant) {
      const text = `updateParticipant() : requestId = ${requestId} - ident ${ident} is not a participant stored into the localStorage => Do nothing !`;
      logger.info(this.logCategory, text);
      return;
    }
    if (participant.isLoggedUser()) {
      logger.warn(this.logCategory, `updateParticipant() : ${ident} is the signed-in user`);
      return;
    }
    const isChanged = takeOver(participant, updatedInfo);
    // Such a record is still in memory, but its row is gone. Unchanged, it is only stored again:
    // no event is sent and no canonical number is asked for. Changed, it is stored by the ordinary
    // step below.
    if (participant.wasRemovedFromLocalStorage && !participant.isFavourite) {
      logger.debug(this.logCategory, `@PURGE_UNUSED_LOCALSTORAGE: Add again ${participant.id}`);
      participant.wasRemovedFromLocalStorage = undefined;
      if (!isChanged) {
        manager.storeLocalInformation(participant);
        return;
      }
    }
    // The store may answer with a favourite's record in place of this one, so the rest must go on
    // with what comes back.
    if (isChanged) participant = this.#keep(participant, textOf({ kind: type, text: ident }), 'updateParticipant');
    const { phoneNumber, canonicalNumber } = participant;
    if (canonicalNumber || !phoneNumber || phoneNumber.includes('sip:')) return;
    askCanonical(manager, phoneNumber, participant.type !== 'SPEED_DIAL', (number) => {
      // Another record may have taken his place.
      const current = manager.getLocalInformation(ident, type);
      // The answer fits only the number that was asked about. If 4711 was asked and the record
      // found under the key has 4712 by now, or no record is found, the answer is dropped.
      if (!number || current?.phoneNumber !== phoneNumber) return;
      current.canonicalNumber = number;
      this.#keep(current, textOf({ kind: type, text: ident }), 'updateParticipantCallBackForMakeCanonical');
    });
  }

  /** Completes a favourite's stored details. True when something was missing. */
  @operation('updatedInfo')
  updateFavourite(updatedInfo: ParticipantInfo): boolean {
    const { userid, phoneNumber } = updatedInfo;
    const { manager } = this;
    // The user id is tried first; the number is used when there is no id or no favourite has it.
    const favourite =
      (userid && manager.getFavourite(userid)) || (phoneNumber && manager.getFavourite(phoneNumber, 'phoneNumber'));
    if (!favourite) {
      const by = phoneNumber ? `unknown phoneNumber ${phoneNumber}` : userid && `unknown userid ${userid}`;
      const reason = by ? `with ${by}` : ': No userid and no phoneNumber';
      logger.debug(this.logCategory, `updateFavourite: contact NOT updated${by ? ' ' : ''}${reason}`);
      return false;
    }
    // A differing value in one of these three refuses the whole description, even if it also
    // brings a missing first name. An empty or absent value is no contradiction.
    for (const key of ['userid', 'phoneNumber', 'nickname'] as const) {
      const value = updatedInfo[key];
      if (!value || value === favourite[key]) continue;
      const text = `updateFavourite: The key ${key} ${value} can't be updated for the favourite participant`;
      logger.debug(this.logCategory, text);
      return false;
    }
    const changed = completeFavourite(favourite, updatedInfo);
    if (!changed.length) return false;
    this.storeFavourite(favourite);
    const news = changed.map((name) => ` / ${name} ${favourite[name]}`).join('');
    logger.info(this.logCategory, `updateFavourite: contact ${favourite.userid} updated with${news}`);
    return true;
  }

  /** Keeps what a favourite's record says beside the server's word, and gives it to his contact. */
  storeFavourite(favourite: CParticipant): void {
    const { buddies } = this.manager.library;
    const { userid = '' } = favourite;
    // The data model's contacts own this table: a row needs their type and alias.
    const { alias: nickname, type } = buddies.getUser(userid) ?? {};
    // The copy takes nickname and type from the contact, and both are undefined when there is no
    // contact. The favourite's record itself keeps its own.
    buddies.storeFavouritesLocalStorage({ ...favourite, userid, nickname, type }, true);
    buddies.updateUserWithFavouritesLocalStorage(userid);
  }

  /** Lets the signed-in user be found as any other party, as the session server knows him. */
  @operation()
  updateParticipantWithLocalUser(): void {
    const { userInfo, firstName, lastName } = this.manager.library.localUser;
    const { userid, officePhone, loginName, avatar } = userInfo;
    if (!userid) return;
    const participant = new CParticipant(officePhone);
    Object.assign(participant, {
      firstName: userInfo.firstName,
      lastName: userInfo.lastName,
      userid,
      login: loginName,
      email: userid,
      phoneNumber: officePhone,
      type: 'USER',
    } satisfies Partial<CParticipant>);
    participant.imCapabilities.imQOR = !!loginName;
    if (avatar) participant.imgSrc = avatar;
    // These names replace the ones above only as a pair, so a first name from one source is not
    // joined to a last name from the other.
    if (firstName && lastName) Object.assign(participant, { firstName, lastName });
    // This writes no row and sends no event, unlike the full store.
    this.manager.storeLocalInformationInMemoryCache(participant);
  }

  /** Makes a party a service where its number is a conference bridge's. False for any other number. */
  @operation({ names: ['participant'], answer: false })
  updateConferenceBridgeParticipant(participant: CParticipant | undefined): boolean {
    const { manager } = this;
    const number = participant?.phoneNumber;
    if (!participant || !number || !manager.root.systemManager.isNumberToCallIsABridgeNumber(number)) return false;
    const changed = fill(participant, SERVICE, SERVICE_RULES);
    participant.userid = number;
    let isChanged = changed.length > 0 || participant.imCapabilities.imQOR;
    // A new object replaces the old one, so the addresses collected for the party go along with
    // the flag.
    if (participant.imCapabilities.imQOR) participant.imCapabilities = noImCapabilities();
    if (!participant.canonicalNumber && !number.includes('sip:')) {
      // A number that is already in the right form is saved together with the other changes below.
      // Otherwise the callback stores the record by itself once the answer is there.
      if (manager.isKVPhoneNumber(number)) {
        participant.canonicalNumber = number;
        isChanged = true;
      } else this.#askCanonicalOfBridge(participant, number);
    }
    // True means that the number is a bridge's, not that something was stored.
    if (!isChanged) return true;
    const known = manager.getInfoParticipant(number, 'phoneNumber');
    // When another record is known under this number, the news is merged into that one, so this
    // object doesn't take its place.
    if (known && known !== participant) this.updateParticipant(participant, 'phoneNumber', BRIDGE_REQUEST);
    else this.#keep(participant, number, 'updateConferenceBridgeParticipant');
    return true;
  }

  /** Takes over a contact's picture. Gives his record when the picture is a new one. */
  @operation('cUser')
  updatePhoto({ userid, avatar }: Pick<CUser, 'userid' | 'avatar'>): CParticipant | undefined {
    // Without a picture nothing is looked up, so a contact that lost his avatar leaves the stored
    // picture as it is.
    const participant = userid && avatar ? this.manager.getLocalInformation(userid, 'userid') : undefined;
    if (!participant || participant.imgSrc === avatar) return undefined;
    participant.imgSrc = avatar;
    return this.#keep(participant, undefined, 'updatePhoto');
  }

  #askCanonicalOfBridge(participant: CParticipant, number: string): void {
    askCanonical(this.manager, number, false, (canonicalNumber) => {
      // An answer that the record already has would only cause a needless store and event.
      if (!canonicalNumber || canonicalNumber === participant.canonicalNumber) return;
      participant.canonicalNumber = canonicalNumber;
      this.#keep(participant, number, 'makeCanonicalConferenceBridgeCallback');
    });
  }

  /** Stores a changed record and announces it, but for a favourite: his contact tells of him. */
  #keep(changed: CParticipant, ident: string | undefined, from: string): CParticipant {
    // Storing comes first because it decides which record counts, and only that one tells whether
    // an event is due.
    const participant = this.manager.storeLocalInformation(changed);
    if (!participant.isFavourite) this.manager.sendEventOfUpdatedParticipant(participant, ident, from);
    return participant;
  }
}

const SERVICE = { nickname: '', lastName: '', firstName: '', email: '', imgSrc: '', type: 'SERVICE' };
const SERVICE_RULES = { always: ['nickname', 'lastName', 'firstName', 'email', 'imgSrc', 'type'] } as const;

/** Adds what a description says to a record. True when that changes it. */
function takeOver(participant: CParticipant, info: ParticipantInfo): boolean {
  // Taken before the first change: the old names are needed to undo a number, and the final
  // comparison needs the old state. The copy is shallow, so nested objects are compared by
  // identity.
  const before = { ...participant };
  const { type, nickname } = info;
  // UNKNOWN doesn't overwrite better knowledge: a USER stays a USER, while a PENDING record
  // becomes UNKNOWN.
  if (type && (type !== 'UNKNOWN' || participant.type === 'PENDING')) participant.type = type;
  // A display name goes before the nickname when the description has both.
  fill(
    participant,
    { ...info, nickname: info.displayName ?? nickname },
    { missing: ['login'], filled: ['firstName', 'lastName', 'canonicalNumber', 'imgSrc'], given: ['nickname'] },
  );
  participant.imgSrc ??= '';
  // A number is no name, and takes no name's place.
  for (const name of ['nickname', 'lastName'] as const) {
    // If the nickname was Ann and the news says 4711, Ann comes back. If the old one was a number
    // as well, the name becomes empty.
    if (isPhoneNumber(participant[name])) participant[name] = isPhoneNumber(before[name]) ? '' : (before[name] ?? '');
  }
  // Only the net effect counts: a name that was replaced by a number and put back is no change.
  return (Object.keys(before) as (keyof typeof before)[]).some((name) => participant[name] !== before[name]);
}

/** Gives the fields that were taken. A colleague only has his gaps filled. */
function completeFavourite(favourite: CParticipant, info: ParticipantInfo): ('lastName' | 'firstName' | 'imgSrc')[] {
  const { userid, nickname = '', type } = favourite;
  const { lastName = '' } = info;
  // An empty nickname is contained in every text, so the mark alone decides then.
  const isAlias = type === 'FEDERATED_USER' && lastName.includes(nickname) && lastName.includes(PHONE_MARK);
  const isOther = type !== 'USER';
  const isNickname = isOther && !!lastName && (isAlias || lastName === nickname);
  if (isNickname) {
    // This only logs. The first name and the picture of the same description can still be taken.
    const text = `updateFavourite: contact ${userid}: DO NOT update lastName with updatedInfo `;
    logger.debug(CParticipant.keeper.logCategory, () => text + JSON.stringify(info));
  }
  const isNoName = isNickname || isPhoneNumber(lastName);
  // A colleague's existing names and picture stay, whereas another party's may be replaced by
  // values that aren't empty.
  const rule = isOther ? 'filled' : 'missing';
  return fill(
    favourite,
    { ...info, lastName: isNoName ? undefined : lastName },
    { [rule]: ['lastName', 'firstName', 'imgSrc'] },
  ) as ('lastName' | 'firstName' | 'imgSrc')[];
}
