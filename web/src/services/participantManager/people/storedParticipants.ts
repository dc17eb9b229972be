import { isGuestId, isSameId } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import type { CUser } from '../../../infrastructure/model/contacts';
import { guard, operation } from '../../../infrastructure/operation';
import { type CStorage, loggedFailure, type Rows } from '../../../infrastructure/storage';
import { unhurried } from '../../../infrastructure/unhurried';
import {
  isAnonymousParticipant,
  isPhoneNumber,
  LOGIN_SUFFIX,
  mainKeyOf,
  updatePhoneNumberWithUseridNumberIfNoPhone,
  userIdKey,
} from '../../identity';
import { ManagerPart } from '../../managerParts';
import { askDialable } from '../../numbers';
import type { CParticipantManager } from '..';
import { CParticipant, type ParticipantInfo } from '../participant';

/**
 * Everybody who has been met and is no favourite, so that he is known at once the next time, and after a restart. Memory
 * and the user's table hold the same records, but for guests and those of whom the directory couldn't tell, who are in
 * memory only.
 */
export class StoredParticipants extends ManagerPart<CParticipantManager> {
  /** Keeps a record. Gives the one that counts from now on: a favourite's, for one. */
  @operation('participantInfoToStore')
  storeLocalInformation(given: CParticipant): CParticipant {
    if (given.type === 'PENDING' || isAnonymousParticipant(given)) return given;
    const { manager } = this;
    const favourite = given.userid
      ? manager.getFavourite(given.userid, 'userid')
      : given.phoneNumber
        ? manager.getFavourite(given.phoneNumber, 'phoneNumber')
        : manager.getFavourite(given.login, 'loginName');
    if (favourite) return favourite;
    const participant = updatePhoneNumberWithUseridNumberIfNoPhone(given, manager.participantsInfoByPhoneNumber);
    const { type, userid, phoneNumber } = participant;
    if (type === 'USER') {
      const former = manager.participantsInfoByUserid[userIdKey(userid ?? '')];
      if (former && former !== participant) this.leaveFormerNumber(former, phoneNumber);
      this.settleAliases(participant);
    }
    this.storeLocalInformationInMemoryCache(participant);
    const isToWrite = !isGuestId(participant.userid) && !participant.isUncertain;
    if (!manager.root.traits.storesNobody && isToWrite) this.#write(participant);
    return participant;
  }

  #write(participant: CParticipant): void {
    const { userid, phoneNumber, login = '' } = participant;
    // Each party has a row of his own. A login of digits would name the row of that number's owner: whoever has nothing else
    // isn't stored, and is looked for again after a restart.
    participant.id ||= userid || phoneNumber || (isPhoneNumber(login) ? '' : login);
    if (!participant.id) return;
    participant.wasUsed = undefined;
    participant.wasRemovedFromLocalStorage = undefined;
    const row = { id: participant.id, search1: userid, search2: phoneNumber, data: participant };
    this.#use((store, table) => store.add(table, [row], loggedFailure(this, 'error', `Sql Add on ${table} failed: `)));
  }

  /** Lets a party be found by number, user id and login. */
  storeLocalInformationInMemoryCache(participant: CParticipant): void {
    const { type, phoneNumber, userid, login } = participant;
    if (type === 'PENDING') return;
    if (phoneNumber) this.manager.participantsInfoByPhoneNumber[phoneNumber] = participant;
    if (userid) this.manager.participantsInfoByUserid[userIdKey(userid)] = participant;
    if (login) this.manager.participantsInfoByLoginName[login] = participant;
  }

  @operation('ident', 'type')
  getLocalInformation(ident: string, type?: string): CParticipant | undefined {
    const { manager } = this;
    const own = manager.localParticipant.participant;
    switch (type) {
      case 'phoneNumber':
        return own && ident === own.phoneNumber ? own : manager.participantsInfoByPhoneNumber[ident];
      case 'userid':
      case 'email': {
        const key = userIdKey(ident);
        return own?.userid && key === userIdKey(own.userid) ? own : manager.participantsInfoByUserid[key];
      }
      case 'loginName':
        return manager.participantsInfoByLoginName[ident.replace(LOGIN_SUFFIX, '')];
      default: {
        const text = type ? `unknown type : ${type}` : 'NO type';
        logger.error(this.logCategory, `CParticipantManager::getLocalInformation() ${text}`);
        return undefined;
      }
    }
  }

  /** Forgets the record of somebody who is a favourite. A colleague who shares his desk phone stays. */
  forgetRecordOf(favourite: CParticipant): void {
    const { type, phoneNumber = '', userid, login } = favourite;
    const holder = this.manager.participantsInfoByPhoneNumber[phoneNumber];
    const isShared = type === 'USER' && holder?.type === 'USER' && !isSameId(holder.userid, userid);
    this.removeLocalInformation(isShared ? { userid, login } : favourite);
  }

  /** Forgets whoever is described, under all keys that lead to him. */
  @operation('participantInfoToDel')
  removeLocalInformation({ id, phoneNumber, dialableNumber, userid, login }: ParticipantInfo): void {
    const { participantsInfoByPhoneNumber, participantsInfoByUserid, participantsInfoByLoginName } = this.manager;
    const ids = new Set<string>();
    const take = (participant: CParticipant | undefined) => {
      if (participant) ids.add(participant.id);
      return participant;
    };
    let found = take(phoneNumber ? participantsInfoByPhoneNumber[phoneNumber] : undefined);
    if (dialableNumber && dialableNumber !== phoneNumber) found = take(participantsInfoByPhoneNumber[dialableNumber]);
    if (!found && userid) found = take(participantsInfoByUserid[userIdKey(userid)]);
    if (!found && login) found = take(participantsInfoByLoginName[login]);
    if (!found) return;
    // His number may lead to a colleague who shares his desk phone. That one's row has the number as its id, too.
    const isOthers = (number = '') => (participantsInfoByPhoneNumber[number] ?? found) !== found;
    const own = isOthers(found.phoneNumber) ? undefined : found.phoneNumber;
    for (const key of [id, phoneNumber, dialableNumber, own]) if (key) delete participantsInfoByPhoneNumber[key];
    for (const key of [id, userid, found.userid]) if (key) delete participantsInfoByUserid[userIdKey(key)];
    for (const key of [id, login, found.login]) if (key) delete participantsInfoByLoginName[key];
    this.removeLocalInformationFromLocalStorage([...ids].filter((rowId) => !isOthers(rowId)));
  }

  /** Forgets a colleague under the number that he had, unless it is `number`: it may be somebody else's soon, or is already. */
  leaveFormerNumber(colleague: CParticipant, number = ''): void {
    const { phoneNumber = '', userid } = colleague;
    if (phoneNumber === number) return;
    this.manager.forgetContactOf(colleague);
    const isHis = !phoneNumber || this.manager.participantsInfoByPhoneNumber[phoneNumber] === colleague;
    if (!isHis) return;
    this.removeLocalInformation({ phoneNumber, userid });
    this.#forgetAliases(phoneNumber);
  }

  /** Once a desk phone has another holder, or one less, the numbers that lead to it are looked up anew. */
  settleAliases(holder: CParticipant, former = holder.phoneNumber ?? ''): void {
    const { phoneNumber: number = '', userid } = holder;
    const before = this.manager.participantsInfoByPhoneNumber[number];
    // A colleague without an address has an empty user id, which equals no other.
    const isOther = before !== holder && !isSameId(before?.userid, userid);
    if (before?.type === 'USER' && isOther) this.#forgetAliases(number);
    if (former === number) return;
    this.#forgetAliases(former);
    this.manager.forgetContactOf(holder);
  }

  #forgetAliases(number: string): void {
    const { additionalNumbers } = this.manager;
    for (const [further, main] of Object.entries(additionalNumbers)) {
      if (main === number) delete additionalNumbers[further];
    }
  }

  removeLocalInformationFromLocalStorage(ids: readonly string[]): void {
    this.#use((store, table) => {
      logger.debug(this.logCategory, `remove ${ids.join()} from ${table}`);
      store.remove(table, ids, loggedFailure(this, 'error', `Sql Remove on ${table} failed: `));
    });
  }

  /** Reads the user's table, so that all whom it holds are known again, and goes on then. */
  @operation('callback_function', 'callback_params')
  restoreLocalInformation<T>(callback_function: (parameters: T) => void, callback_params: T): void {
    const { user } = this.manager.library;
    const goOn = () => callback_function(callback_params);
    // A row that can't be read keeps nobody from signing in.
    const restoreOne = guard(this, 'restoreLocalInformation', this.#restore.bind(this), { report: 'event' });
    const restore = (rows: Rows) => {
      for (const { id, data } of Object.values(rows)) restoreOne(id, data as ParticipantInfo | undefined);
      goOn();
    };
    const failed = loggedFailure(this, 'warn', 'Failed to load non favourites from local storage: ');
    const isRead = this.#use((store, table) => {
      store.getAll(table, user.whileCurrent(restore), (...failure) => {
        failed(...failure);
        goOn();
      });
    });
    if (!isRead) goOn();
  }

  @operation()
  purgeLocalInformation(): void {
    this.#use((store, table) =>
      store.remove(table, undefined, loggedFailure(this, 'warn', 'Failed to purge Local Info: ')),
    );
  }

  /** Lets every colleague be found by his company mobile, too, as it is dialled. */
  @operation()
  assumeAllUsersWithCompanyMobileHaveGotTheirDialableCompanyMobileFilled(): void {
    const { participantsInfoByUserid: byUserid, participantsInfoByPhoneNumber: byNumber } = this.manager;
    for (const participant of new Set([...Object.values(byUserid), ...Object.values(byNumber)])) {
      const { type, companyMobile, dialableCompanyMobile } = participant;
      const owner = mainKeyOf(participant, dialableCompanyMobile);
      if (type !== 'USER' || !companyMobile || !owner) continue;
      if (dialableCompanyMobile && haveSameEnd(dialableCompanyMobile, companyMobile)) {
        this.manager.additionalNumbers[dialableCompanyMobile] = owner;
      } else this.findableByMobile(participant);
    }
  }

  /** Lets a colleague be found by his company mobile, too, as it is dialled. */
  findableByMobile(colleague: CParticipant): void {
    this.leaveFormerMobile(colleague, colleague.companyMobile);
    if (!colleague.companyMobile) return;
    const answered = (isFound: boolean) => {
      if (isFound && !colleague.isFavourite) this.storeLocalInformation(colleague);
    };
    // A sign-in may bring hundreds of colleagues: their mobiles can wait.
    unhurried(() => this.askForMobile(colleague, answered));
  }

  /** Asks how his company mobile is dialled. `answered` learns whether he is found by it now. */
  askForMobile(colleague: CParticipant, answered: (isFound: boolean) => void): void {
    const { companyMobile = '' } = colleague;
    const keeper = this.#mobileKeeperOf(colleague);
    const before = keeper?.companyMobile;
    askDialable(this.manager, companyMobile, (number) => {
      // He may have got another one meanwhile.
      const isHis = keeper === this.#mobileKeeperOf(colleague) && keeper?.companyMobile === before;
      if (number && isHis) this.#leadMobileTo(colleague, number);
      answered(!!number && isHis);
    });
  }

  /** The company mobile that a colleague had before may be somebody else's soon, or is already. */
  leaveFormerMobile(colleague: CParticipant, mobile = ''): void {
    const { dialableCompanyMobile: former } = this.#mobileKeeperOf(colleague) ?? {};
    if (former && !haveSameEnd(former, mobile)) this.#leadMobileTo(colleague, undefined);
  }

  #leadMobileTo(colleague: CParticipant, number: string | undefined): void {
    const { additionalNumbers } = this.manager;
    const keeper = this.#mobileKeeperOf(colleague);
    if (!keeper) return;
    const { dialableCompanyMobile: former = '' } = keeper;
    if (additionalNumbers[former] === mainKeyOf(colleague, former)) delete additionalNumbers[former];
    const owner = mainKeyOf(colleague, number);
    if (number && owner) additionalNumbers[number] = owner;
    keeper.dialableCompanyMobile = number;
  }

  /** The record that keeps a colleague's mobile. A favourite's own one is made anew each time from his contact. */
  #mobileKeeperOf({ isFavourite, userid, phoneNumber = '' }: CParticipant): CParticipant | CUser | undefined {
    const { library, participantsInfoByUserid, participantsInfoByPhoneNumber } = this.manager;
    if (isFavourite) return library.buddies.getUser(userid);
    return userid ? participantsInfoByUserid[userIdKey(userid)] : participantsInfoByPhoneNumber[phoneNumber];
  }

  #restore(id: string, data: ParticipantInfo | undefined): void {
    const info = data && cleaned(this.manager, data);
    if (!info) return;
    const participant = new CParticipant(id);
    participant.setParticipant(info);
    this.manager.updateIMCapabilities(participant);
    this.storeLocalInformationInMemoryCache(participant);
  }

  /** Runs the step with the user's table. Gives false for a guest, who has none. */
  #use(step: (store: CStorage, table: string) => void): boolean {
    const table = this.manager.getStorageTableNameOfNonFavourites();
    if (table) step(this.manager.library.localStorage, table);
    return !!table;
  }
}

/**
 * Whether `dialled` may be the `number` as it is dialled: that changes its beginning only, so the last six digits are the same.
 * Four wouldn't do, since somebody's new number may end with the same extension as his former one.
 */
export function haveSameEnd(dialled: string, number: string): boolean {
  const end = number.replace(/\D/g, '').slice(-6);
  return !!end && dialled.replace(/\D/g, '').endsWith(end);
}

/** What has been stored of a party, without what earlier versions got wrong. Nothing where it names nobody. */
function cleaned(manager: CParticipantManager, data: ParticipantInfo): ParticipantInfo | undefined {
  if (isAnonymousParticipant(data)) return undefined;
  if (data.type === 'USER') data.canonicalNumber ||= data.phoneNumber;
  // The record of somebody who is known already may take its place. It is copied, and stays as it is.
  const known: Readonly<Record<string, ParticipantInfo>> = manager.participantsInfoByPhoneNumber;
  const info = { ...updatePhoneNumberWithUseridNumberIfNoPhone(data, known), ...NO_PRESENCE };
  if (info.nickname === 'undefined' || info.nickname === 'undefined undefined') info.nickname = '';
  info.imgSrc ??= '';
  if (info.type !== 'USER' && info.userid?.includes('@')) info.email ||= info.userid;
  if (isPhoneNumber(info.nickname)) info.nickname = undefined;
  if (isPhoneNumber(info.lastName)) info.lastName = undefined;
  if (info.login && !info.userid && !info.phoneNumber) {
    if (info.type !== 'UNKNOWN') return undefined;
    info.userid = info.login;
  }
  const isExternal = info.type === 'EXTERNAL' || info.type === 'EXTERNAL_PUBLIC';
  if (isExternal && info.phoneNumber && !isPhoneNumber(info.phoneNumber)) {
    info.login ||= info.phoneNumber;
    info.userid ||= info.phoneNumber;
    info.phoneNumber = undefined;
  }
  return info;
}

const NO_PRESENCE = { basicPresence: undefined, presence: undefined, calendarPresence: undefined };
