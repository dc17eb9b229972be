import { isSameId } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { fill } from '../../../infrastructure/model/fill';
import { continued, operation } from '../../../infrastructure/operation';
import { unhurried } from '../../../infrastructure/unhurried';
import {
  type Identity,
  type IdentityKind,
  textOf,
  updatePhoneNumberWithUseridNumberIfNoPhone,
  userIdKey,
} from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import type { CParticipant } from '../participant';
import { aliasOwnerOf, pendingParty } from './resolution';

/** Whom the user has picked to call: from a search, from his history, or with a number that he typed. */
export interface CallEntry {
  /** The user id, as a participant has it. */
  readonly userid?: string;
  /** The same, as the web services write it: in an entry of theirs that a host gives `_openMediaIn3PCC`. */
  readonly userId?: string;
  readonly mails?: readonly string[];
  /** The first one is to be called. */
  readonly phoneNumbers?: readonly string[];
  readonly login?: string;
  readonly firstName?: string;
  readonly lastName?: string;
  readonly imgSrc?: string;
  readonly email?: string;
}

/** Somebody who is called at another number than his own. */
export interface NumberToCall {
  phoneNumber: string;
  lastName?: string;
  firstName?: string;
  imgSrc?: string;
}

/** Gets nothing when there is no way to call the party. */
type Answer = (party?: CParticipant | NumberToCall) => void;

const CALLED = 'createAudioCall or createVideoCall or addOneAudioParticipantMore or addOneVideoParticipantMore';

/** Choosing the party to call. */
export class CallParty extends ManagerPart<CParticipantManager> {
  /** Colleagues for whom the directory has been asked since the start, by `userIdKey`. */
  readonly #checked = new Set<string>();

  override forgetUser(): void {
    this.#checked.clear();
  }

  /**
   * Gives the party that an entry stands for: nothing when there is no way to call it, and a "PENDING" one while the servers
   * are asked. The callback then gets the party, or nothing.
   */
  @operation({ names: ['jsonParticipantToCall', 'cb'], called: CALLED })
  getParticipantToPassA_Call(entry: CallEntry, cb?: Answer): CParticipant | NumberToCall | undefined {
    const favourite = this.#favouriteFor(entry);
    if (favourite) return favourite;
    const known = this.#knownFor(entry);
    if (known?.type === 'USER') {
      if (entry.userid || entry.userId || entry.login) this.#check(known);
      return known;
    }
    if (known) return this.#completed(known, entry);
    return this.#aliasFor(entry) ?? this.#lookFor(entry, cb);
  }

  /**
   * Asks the directory for a colleague who is being called, since the store may have a former number of his. This call goes to
   * the number that is known, the next one to the new one.
   */
  #check(colleague: CParticipant): void {
    const key = userIdKey(colleague.userid ?? '');
    if (!key || this.#checked.has(key) || colleague.isLoggedUser()) return;
    this.#checked.add(key);
    unhurried(() => this.manager.getZUKParticipant(key, 'userid'));
  }

  /**
   * Whether the entry can stand for whoever has its number. Where it names a colleague, another one who has the number isn't
   * meant: the entry may be older than his move.
   */
  #isMeant(holder: CParticipant, { userid, userId }: CallEntry): boolean {
    const named = userid || userId;
    if (holder.type !== 'USER' || !named?.includes('@')) return true;
    const known = this.manager.getInfoParticipant(named);
    if (known && known.type !== 'PENDING' && known.type !== 'USER') return true;
    return isSameId(holder.userid, known?.userid ?? named);
  }

  #favouriteFor(entry: CallEntry): CParticipant | undefined {
    const { manager } = this;
    const { userid, mails = [], phoneNumbers = [], login } = entry;
    for (const address of [userid, ...mails]) {
      const favourite = manager.getFavourite(address, 'userid');
      if (favourite) return favourite;
    }
    // A speed dial's user id is its number.
    for (const kind of ['phoneNumber', 'userid'] as const) {
      for (const number of phoneNumbers) {
        const favourite = manager.getFavourite(number, kind);
        if (favourite && this.#isMeant(favourite, entry)) return favourite;
      }
    }
    return manager.getFavourite(login, 'loginName') ?? undefined;
  }

  /** Whoever has the first number comes before a record without any, which would take it over from him. */
  #knownFor(entry: CallEntry): CParticipant | undefined {
    const { userId, userid, mails = [], phoneNumbers = [], login } = entry;
    const keys: [IdentityKind, string | undefined][] = [
      ...[userId, userid, ...mails].map((text): [IdentityKind, string | undefined] => ['userid', text]),
      ...phoneNumbers.map((text): [IdentityKind, string] => ['phoneNumber', text]),
      ['loginName', login],
    ];
    const find = ([kind, text]: (typeof keys)[0]) => {
      const found = text ? this.manager.getLocalInformation(text, kind) : undefined;
      return found && (kind !== 'phoneNumber' || this.#isMeant(found, entry)) ? found : undefined;
    };
    const known = keys.map(find).find((party) => party);
    const [number] = phoneNumbers;
    if (!number || known?.type === 'USER' || known?.phoneNumber) return known;
    return find(['phoneNumber', number]) ?? known;
  }

  /** Adds what only the entry knows. */
  #completed(known: CParticipant, entry: CallEntry): CParticipant {
    const { participantsInfoByPhoneNumber } = this.manager;
    const participant = updatePhoneNumberWithUseridNumberIfNoPhone(known, participantsInfoByPhoneNumber);
    return this.#takeMissing(participant, entry, ['phoneNumber', 'firstName', 'lastName', 'imgSrc', 'email']);
  }

  #takeMissing(participant: CParticipant, entry: CallEntry, names: readonly Completed[]): CParticipant {
    const { phoneNumbers: [phoneNumber] = [] } = entry;
    if (!fill(participant, { ...entry, phoneNumber }, { missing: names }).length) return participant;
    const { manager } = this;
    manager.updateIMCapabilities(participant);
    const kept = manager.storeLocalInformation(participant);
    if (!kept.isFavourite) manager.sendEventOfUpdatedParticipant(kept, phoneNumber, 'getParticipantToPassA_Call');
    return kept;
  }

  /** The call goes to the number that was picked, under its owner's name. */
  #aliasFor({ phoneNumbers = [] }: CallEntry): NumberToCall | undefined {
    for (const phoneNumber of phoneNumbers) {
      const owner = aliasOwnerOf(this.manager, { kind: 'phoneNumber', text: phoneNumber });
      if (!owner) continue;
      const { lastName, firstName, imgSrc } = owner;
      return { phoneNumber, lastName, firstName, imgSrc };
    }
    return undefined;
  }

  #lookFor(entry: CallEntry, cb: Answer | undefined): CParticipant | undefined {
    const { manager } = this;
    const identity = this.#identityToAsk(entry);
    if (!cb || !identity) {
      const reason = cb ? '' : ' (no callBack defined)';
      const text = `Unable to find a way to pass a call towards${reason} : ${JSON.stringify(entry)}`;
      logger.warn(this.logCategory, text);
      return undefined;
    }
    const { kind, text } = identity;
    const key = textOf(identity);
    manager.pendingParticipants[key] ??= pendingParty(identity);
    const pending = manager.pendingParticipants[key];
    const { phoneNumbers: [number] = [] } = entry;
    const isNumberLeft = kind === 'userid' && !!number;
    const answered = (found: CParticipant) => {
      if (isNumberLeft && found.type !== 'USER') this.#callNumber(entry, cb);
      else cb(this.#partyToCall(found, kind, entry));
    };
    manager.getZUKParticipant(text, kind, continued(this, answered));
    // Whoever can't wait for the answer calls the number.
    return isNumberLeft ? Object.assign(pendingParty(identity), { phoneNumber: number }) : pending;
  }

  /** The user id that the entry names is no colleague's. */
  #callNumber(entry: CallEntry, cb: Answer): void {
    const party = this.getParticipantToPassA_Call({ ...entry, userid: undefined, userId: undefined }, cb);
    if (!party || !('type' in party) || party.type !== 'PENDING') cb(party);
  }

  /**
   * What the servers are asked for. An empty list of numbers says that there is nothing to call but the user id. Where there is a
   * number inside the company, too, the user id counts: the number may have passed to another colleague.
   */
  #identityToAsk({ login, phoneNumbers, userid }: CallEntry): Identity | undefined {
    const [number] = phoneNumbers ?? [];
    if (login && !phoneNumbers) return { kind: 'loginName', text: login };
    const mayHavePassed = userid?.includes('@') && this.manager.isKVPhoneNumber(number);
    if (number && !mayHavePassed) return { kind: 'phoneNumber', text: number };
    return userid ? { kind: 'userid', text: userid } : undefined;
  }

  /** A number can be called whosever it is; a login or a user id only when it is a colleague's. */
  #partyToCall(found: CParticipant, kind: IdentityKind, entry: CallEntry): CParticipant | undefined {
    if (kind === 'phoneNumber') {
      const names = found.type === 'UNKNOWN' ? (['firstName', 'lastName', 'email', 'imgSrc'] as const) : PHOTO;
      return this.#takeMissing(found, entry, names);
    }
    if (found.type === 'USER') return this.#takeMissing(found, entry, PHOTO);
    logger.warn(this.logCategory, NO_USER[kind]);
    return undefined;
  }
}

type Completed = 'phoneNumber' | 'firstName' | 'lastName' | 'imgSrc' | 'email';
const PHOTO = ['imgSrc'] as const;

const NO_USER = {
  loginName: 'Using ZUK Web Services with login value, no valid user is returned !',
  userid: 'Using ZUK Web Service with userId, no valid user is returned !',
};
