import { logger } from '../../../infrastructure/logging';
import { guard, operation } from '../../../infrastructure/operation';
import { Backlog } from '../../backlog';
import { isSameParty, mainKeyOf, userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import { CNativeUser, type NativeNumber } from '../../nativeUser';
import { askDialable, isSameNumber } from '../../numbers';
import type { CParticipantManager } from '..';
import type { Match, SharedMatch } from '../events';
import { type CParticipant, haveKeysChanged, type ParticipantInfo } from '../participant';
import { haveSameEnd } from '../people/storedParticipants';
import { keyOf } from './addressBook';

/** A number of somebody's contact, beside the one under which he is kept. */
interface FurtherNumber {
  readonly contact: CNativeUser;
  readonly entry: NativeNumber;
  readonly phoneNumber: string;
  /** What the number leads to (`mainKeyOf`). */
  readonly mainKey: string;
}

/** Taking in what the address book has answered: which contact is whose, and who is found by a contact's other numbers. */
export class AddressBookMatches extends ManagerPart<CParticipantManager> {
  /**
   * By a contact's id in the address book, the keys under which he has been filed in `nativeUsersByParticipantId`. Others may
   * have taken his place there.
   */
  readonly #places = new Map<string, Set<string>>();
  /** The numbers whose dialled form isn't known yet. */
  readonly #numbers = new Backlog<FurtherNumber>(this.manager, (number, done) => this.#addAlias(number, done));

  constructor(manager: CParticipantManager) {
    super(manager);
    manager.subscribe(manager, 'onParticipantMgr_nativeUserUpdateWithSharedNumber', (match?: SharedMatch) => {
      this.#takeShared(match, match?.requestId);
      return true;
    });
    manager.subscribe(manager, 'onParticipantMgr_nativeUserUpdate', (match?: Match) => {
      this.#take(match, match?.requestId);
      return true;
    });
  }

  override forgetUser(): void {
    this.#places.clear();
    this.#numbers.clear();
  }

  /** The key of another participant who has this very contact. */
  @operation('participant', 'nativeId')
  getOtherParticipantIdWithSameNativeId(participant: ParticipantInfo, nativeId = ''): string | undefined {
    const { id, phoneNumber, userid } = participant;
    const { nativeUsersByParticipantId: contacts } = this.manager;
    const places = [...(this.#places.get(nativeId) ?? [])];
    const own = [keyOf(participant), id, phoneNumber, userid];
    return places.find((key) => contacts[key]?.nativeId === nativeId && !own.includes(key));
  }

  /** Lets a colleague who has another number be looked up anew: his contact may have been found by the former one. */
  forgetContactOf(colleague: CParticipant): void {
    this.#drop(this.manager.getValidOrEmptyNativeUserOfParticipant(colleague), colleague);
  }

  /** Several contacts have a participant's number: a record that stands for them all becomes his contact. */
  readonly #takeShared = guard(
    this,
    'eventHandler_onNativeUserUpdatedWithSharedNumber',
    (match: SharedMatch | undefined, _requestId?: string): void => {
      const { manager } = this;
      const number = match?.sharedNativeUserList?.[0]?.participantId;
      if (!match || !number) {
        const missing = match ? 'sharedNativeUserList' : 'parameter';
        const event = 'onParticipantMgr_nativeUserUpdateWithSharedNumber';
        logger.warn(this.logCategory, `Receive event '${event}' without ${missing}`);
        return;
      }
      const { sharedNativeUserList, participant, sendUpdateEvent } = match;
      const known =
        manager.getValidOrEmptyNativeUserOfParticipant(participant) ??
        manager.getValidOrEmptyNativeUserOfParticipant({ phoneNumber: number });
      const key = known?.participantId ?? number;
      const contact = new CNativeUser(key);
      contact.phoneNumberList.push({ type: 'business', number, main: true, isShared: true });
      contact.initSharedInfo(sharedNativeUserList);
      if (isConfirmed(known, contact)) return;
      this.#drop(known, participant);
      const { canonicalNumber, dialableNumber } = participant;
      for (const place of [key, canonicalNumber, dialableNumber]) {
        if (place) manager.nativeUsersByParticipantId[place] = contact;
      }
      if (sendUpdateEvent) {
        manager.sendEventOfUpdatedParticipant(participant, undefined, 'onNativeUserUpdatedWithSharedNumber');
      }
    },
    { names: ['record', 'requestId'], report: 'event' },
  );

  /** A participant's contact has been found, or has gone. */
  readonly #take = guard(
    this,
    'eventHandler_onNativeUserUpdated',
    (match: Match | undefined, requestId?: string): void => {
      if (!match) {
        logger.warn(this.logCategory, "Receive event 'onParticipantMgr_nativeUserUpdate' without parameter");
        return;
      }
      const { manager } = this;
      const { nativeUser, participant, sendUpdateEvent } = match;
      const known = manager.getValidOrEmptyNativeUserOfParticipant(participant);
      const key = (nativeUser && known?.participantId) ?? keyOf(participant);
      if (!key) return;
      const contact = nativeUser ?? new CNativeUser(key, 'EMPTY');
      if (isConfirmed(known, contact) || (nativeUser && this.#givesWay(participant, nativeUser, requestId))) return;
      this.#drop(known, participant);
      // What the contact has led to under a former key of his is added anew.
      const { nativeId = '' } = contact;
      for (const place of this.#places.get(nativeId) ?? []) {
        this.#removeAliases(manager.nativeUsersByParticipantId[place], participant);
      }
      contact.setParticipantId(key);
      manager.nativeUsersByParticipantId[key] = contact;
      if (nativeId) this.#places.set(nativeId, (this.#places.get(nativeId) ?? new Set()).add(key));
      contact.setIMAddrWithType((address) => manager.root.systemManager.isThisUrlInFedaratedDomains(address));
      this.#addAliases(contact, participant);
      if (!sendUpdateEvent) return;
      const { userid, phoneNumber } = participant;
      const kept = manager.getInfoParticipant(userid || phoneNumber) ?? participant;
      manager.sendEventOfUpdatedParticipant(kept, undefined, 'onNativeUserUpdated');
    },
    { names: ['record', 'requestId'], report: 'event' },
  );

  /**
   * Two parties with the same contact are one person: the favourite or the colleague stays, else whoever had the contact first.
   * Two who would stay are two people all the same.
   */
  #givesWay(participant: CParticipant, contact: CNativeUser, requestId?: string): boolean {
    const { manager } = this;
    const key = manager.getOtherParticipantIdWithSameNativeId(participant, contact.nativeId);
    const other = key && manager.getInfoParticipant(key);
    if (!other || isSameParty(other, participant)) return false;
    if (!stays(participant)) {
      this.#replace(participant, other, requestId);
      return true;
    }
    if (!stays(other)) this.#removeAliases(manager.nativeUsersByParticipantId[key], other);
    return false;
  }

  /** From now on the participant's number leads to the other one, and the host hears that his keys have changed. */
  #replace(participant: CParticipant, other: CParticipant, requestId?: string): void {
    const { manager } = this;
    const { phoneNumber, dialableNumber, userid } = participant;
    // He may have had another contact before, whose numbers are others' now.
    this.#drop(manager.getValidOrEmptyNativeUserOfParticipant(participant), participant);
    manager.removeLocalInformation(participant);
    // The server may not have told yet how his number is dialled.
    const number = dialableNumber || phoneNumber;
    if (number && number !== other.phoneNumber) {
      other.oldPhoneNumber = number;
      const mainKey = mainKeyOf(other);
      if (mainKey) manager.additionalNumbers[number] = mainKey;
      // If the contact turns out not to be his, the number must lead to him no more.
      const contact = manager.getValidOrEmptyNativeUserOfParticipant(other);
      const entry = contact && numbersOf(contact).find((one) => haveSameEnd(one.number, number));
      if (entry) entry.dialableNumber = number;
    }
    if (userid && userid !== other.userid) other.oldUserid = userid;
    // The other one may have been kept under the forgotten number, too.
    manager.storeLocalInformation(other);
    if (haveKeysChanged(other)) {
      manager.announce('onParticipantMgr_participantKeysChanged', [{ participant: other, requestId }]);
    }
  }

  /** Forgets a participant's contact under every key, with the numbers and addresses that have led to him. */
  #drop(contact: CNativeUser | undefined, participant: CParticipant): void {
    if (!contact) return;
    this.#removeAliases(contact, participant);
    const { nativeUsersByParticipantId: contacts } = this.manager;
    for (const key of [contact.participantId, participant.canonicalNumber, participant.dialableNumber]) {
      if (key && contacts[key] === contact) delete contacts[key];
    }
  }

  /** Lets the participant be found by what else the contact has, unless others have it, too. */
  #addAliases(contact: CNativeUser, participant: CParticipant): void {
    const { manager } = this;
    const { phoneNumber, userid } = participant;
    const mainKey = mainKeyOf(participant);
    for (const entry of numbersOf(contact)) {
      const { number, isShared } = entry;
      if (!phoneNumber || !mainKey || isShared || isSameNumber(number, phoneNumber)) continue;
      if (manager.isKVPhoneNumber(number)) {
        const text = `Don't add native short phoneNumber ${number} in the additionalNumbers map`;
        logger.debug(this.logCategory, `addNativePhoneNumberInAdditionalNumbers: ${text}`);
        continue;
      }
      this.#numbers.add({ contact, entry, phoneNumber, mainKey });
    }
    if (userid) for (const address of addressesOf(contact)) manager.additionalFederatedIM[address] = userid;
  }

  #addAlias({ contact, entry, phoneNumber, mainKey }: FurtherNumber, done: () => void): void {
    const { manager } = this;
    askDialable(manager, entry.number, (dialableNumber) => {
      done();
      const isStillHis = manager.nativeUsersByParticipantId[contact.participantId ?? ''] === contact;
      if (!dialableNumber || !isStillHis) return;
      if (dialableNumber === phoneNumber || manager.additionalNumbers[dialableNumber]) return;
      manager.additionalNumbers[dialableNumber] = mainKey;
      entry.dialableNumber = dialableNumber;
    });
  }

  /** What leads to somebody else by now stays, as do the participant's main number and a colleague's company mobile. */
  #removeAliases(contact: CNativeUser | undefined, participant: CParticipant): void {
    if (!contact) return;
    const { userid, companyMobile } = participant;
    const mainKey = mainKeyOf(participant);
    const { additionalNumbers, additionalFederatedIM } = this.manager;
    for (const { dialableNumber } of numbersOf(contact)) {
      if (!dialableNumber || dialableNumber === participant.dialableNumber) continue;
      if (companyMobile && haveSameEnd(dialableNumber, companyMobile)) continue;
      if (additionalNumbers[dialableNumber] === mainKey) delete additionalNumbers[dialableNumber];
    }
    for (const address of addressesOf(contact)) {
      if (additionalFederatedIM[address] === userid) delete additionalFederatedIM[address];
    }
  }
}

function stays({ type, isFavourite }: CParticipant): boolean {
  return isFavourite || type === 'USER';
}

/** Whether the address book has told what is known already. The known contact holds for some time then. */
function isConfirmed(known: CNativeUser | undefined, found: CNativeUser): boolean {
  known?.setUpdateTime();
  return found.isEqual(known);
}

function numbersOf({ phoneNumberList, mobileNumberList }: CNativeUser): NativeNumber[] {
  return [...phoneNumberList, ...mobileNumberList];
}

/** The contact's addresses that messages reach. */
function addressesOf({ imAddrListWithType }: CNativeUser): string[] {
  return Object.keys(imAddrListWithType)
    .filter((address) => imAddrListWithType[address] !== 'NOT_USEABLE_IN_KV')
    .map(userIdKey);
}
