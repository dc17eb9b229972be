import { logger } from '../../../infrastructure/logging';
import { fill } from '../../../infrastructure/model/fill';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import { isUnhurried, unhurried } from '../../../infrastructure/unhurried';
import type { ContactProfile } from '../../../infrastructure/ZUK/ZUKContactProfile';
import { type Identity, type IdentityKind, isKVPhoneNumber, isPhoneNumber, textOf, userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import { askCanonical, askDialable } from '../../numbers';
import type { CParticipantManager } from '..';
import { CParticipant } from '../participant';
import { applyProfile, isCompanyUser } from './contactProfiles';

/** Gets the record of whoever has been found, be it a stranger's. */
export type Found = (participant: CParticipant) => void;

/** Finding out who is behind an identity. */
export class Completion extends ManagerPart<CParticipantManager> {
  /** The searches that are under way, by kind and text of what is looked for. */
  readonly #searches = new Map<string, Search>();
  /** Those of whom the directory couldn't tell: they are looked for again. */
  readonly #missed = new Map<string, Identity>();

  override forgetUser(): void {
    this.#searches.clear();
    this.#missed.clear();
  }

  /** The servers are back: whoever has called meanwhile, or while the directory failed, gets his name now. */
  searchAgain(): void {
    const missed = [...this.#missed.values()];
    unhurried(() => {
      for (const { text, kind } of missed) this.getZUKParticipant(text, kind);
    });
  }

  /**
   * Looks for a party, and announces what becomes known of him step by step. In the end the callback gets his record. Whoever
   * looks for the same party meanwhile waits for the same end: a second record would take the first one's place.
   */
  @operation('ident', 'type', 'cb')
  getZUKParticipant(ident: string, type: IdentityKind, cb?: Found): void {
    const key = `${type} ${userIdKey(ident)}`;
    const earlier = this.#searches.get(key);
    const waiting = cb ? [continued(this, cb)] : [];
    // An earlier search that nobody waited for may take long: a new one takes its place.
    if (earlier && (isUnhurried() || !earlier.isUnhurried)) {
      earlier.waiting.push(...waiting);
      return;
    }
    if (earlier) waiting.push(...earlier.giveUp());
    const identity = { kind: type, text: ident };
    const search = new Search(this.manager, identity, waiting, (isMissed) => {
      if (this.#searches.delete(key) && isMissed) this.#missed.set(key, identity);
    });
    this.#searches.set(key, search);
    this.#missed.delete(key);
    const { looksNoNumbersUp } = this.manager.root.traits;
    if (type !== 'phoneNumber') search.askDirectory();
    else if (looksNoNumbersUp) search.takeNumberAsItIs();
    else if (this.#mayBeInside(ident)) search.askDirectory();
    else search.addOtherForms();
  }

  /** Until the server has told the dialing rule, the stored one counts. Without any the directory may know each number. */
  #mayBeInside(number: string): boolean {
    const { dialingRules } = this.manager.root.systemManager;
    return !dialingRules.externalPrefixRule || isKVPhoneNumber(number, dialingRules);
  }
}

const PROFILE_TYPES = { userid: 'EMAIL', loginName: 'LOGIN_NAME', phoneNumber: 'PHONE_NUMBER' } as const;

/** One search. Whoever waits for its end hears of it once, whatever fails on the way. */
class Search {
  readonly waiting: Found[];
  readonly isUnhurried = isUnhurried();
  readonly #manager: CParticipantManager;
  readonly #identity: Identity;
  #participant: CParticipant;
  /** Whether `#participant` is among those who are known. */
  #isStored: boolean;
  #isOver = false;
  readonly #ended: (isMissed: boolean) => void;

  constructor(manager: CParticipantManager, identity: Identity, waiting: Found[], ended: (isMissed: boolean) => void) {
    this.#manager = manager;
    this.#identity = identity;
    const known = this.#holder;
    this.#isStored = !!known;
    this.#participant = known ?? strangerBehind(identity);
    this.waiting = waiting;
    this.#ended = ended;
  }

  /** Ends this search, and gives those who wait for it: another search goes on for them. */
  giveUp(): Found[] {
    this.#isOver = true;
    return this.waiting.splice(0);
  }

  askDirectory(): void {
    const { kind, text } = this.#identity;
    const value = kind === 'userid' ? text.toLowerCase() : text;
    const answered = continued(this.#manager, this.#step(this.#onProfile));
    this.#manager.library.zukProtocol.asyncRetrieveContactProfile(value, PROFILE_TYPES[kind], answered);
  }

  takeNumberAsItIs(): void {
    this.#storeAndAnnounce();
    this.#end();
  }

  #onProfile(profile?: ContactProfile, failure?: ServiceError): void {
    const isColleague = isCompanyUser(profile);
    const isHolder = this.#holder === this.#participant;
    if (isHolder && !isColleague && !this.#pending) {
      this.#endAsBefore(!!profile && !failure);
      return;
    }
    // Of those who were known before, only somebody uncertain can turn out to be the one who is found.
    const isOther = this.#isStored && !(isHolder && this.#participant.isUncertain);
    if (isOther) this.#participant = strangerBehind(this.#identity);
    // A guest has no web services that could be asked: the party is kept then.
    if (!profile && this.#manager.root.connectManager.getConnectionMode().zuk) {
      this.#leaveOpen();
      return;
    }
    if (isColleague) this.#takeColleague(profile);
    this.#participant.isUncertain = !profile || !!failure || undefined;
    this.#takeWhatIsTold('missing');
    this.#store();
    if (isColleague && this.#participant.isFavourite) this.#completeFavourite(profile);
    this.#addAlias();
    const { type, phoneNumber } = this.#participant;
    if (type === 'USER' || !phoneNumber) {
      this.#announce();
      this.#addDialableMobile();
    } else if (type === 'SPEED_DIAL') {
      this.#announce();
      this.#end();
    } else this.addOtherForms();
  }

  /** Nothing new is known of somebody who was looked for again. */
  #endAsBefore(isCertain: boolean): void {
    if (isCertain && this.#participant.isUncertain) {
      this.#participant.isUncertain = undefined;
      this.#store();
    }
    this.#end(!isCertain);
  }

  /** Nobody could tell who he is. He isn't kept, so that he is looked for again. */
  #leaveOpen(): void {
    this.#takeWhatIsTold('filled');
    this.#manager.updateIMCapabilities(this.#participant);
    this.#announce();
    this.#end(true);
  }

  /** Whoever is looked for by his address and by his number stays one record, with all that was told of him. */
  #takeColleague(profile: ContactProfile): void {
    const known = this.#manager.participantsInfoByUserid[userIdKey(profile.userId)];
    if (known) {
      this.#manager.leaveFormerMobile(known, profile.companyMobile);
      this.#manager.leaveFormerNumber(known, profile.officePhone);
    }
    this.#participant = known ?? this.#participant;
    applyProfile(this.#participant, profile, 'new');
  }

  /** Others may have learnt something of him while he was looked for. */
  #takeWhatIsTold(rule: 'missing' | 'filled'): void {
    const pending = this.#pending;
    if (!pending) return;
    const participant = this.#participant;
    fill(participant, pending, {
      [rule]: [
        'nickname',
        'imgSrc',
        'firstName',
        'lastName',
        'canonicalNumber',
        'dialableNumber',
        'companyMobile',
        'email',
        'login',
      ],
    });
    if (rule === 'missing' && participant.type === 'UNKNOWN' && pending.type !== 'PENDING') {
      participant.type = pending.type;
    }
  }

  #completeFavourite(profile: ContactProfile): void {
    const favourite = this.#participant;
    const changed = applyProfile(favourite, profile, 'favourite');
    if (!changed.length) return;
    logger.warn(this.#manager.logCategory, `The favourite ${favourite.userid} had no ${changed.join()}`);
    const { buddies } = this.#manager.library;
    const buddy = buddies.getUser(favourite.userid);
    if (!buddy) return;
    if (changed.includes('phoneNumber')) buddies.usersByOfficePhone[profile.officePhone] = buddy;
    if (changed.includes('login')) buddies.usersByLoginName[profile.loginName] = buddy;
  }

  /** Lets the party be found by what he was looked for with, where his main number or address is another one. */
  #addAlias(): void {
    const { kind, text } = this.#identity;
    const { phoneNumber, userid } = this.#participant;
    if (kind === 'phoneNumber' && phoneNumber && phoneNumber !== text) {
      this.#manager.additionalNumbers[text] = phoneNumber;
    }
    if (kind === 'userid' && userid && userIdKey(userid) !== userIdKey(text)) {
      this.#manager.additionalFederatedIM[userIdKey(text)] = userid;
    }
  }

  #addDialableMobile(): void {
    const { type, companyMobile } = this.#participant;
    if (type !== 'USER' || !companyMobile) {
      this.#end();
      return;
    }
    const answered = () => {
      this.#storeAndAnnounce();
      this.#end();
    };
    this.#manager.askForMobile(this.#participant, this.#step(answered));
  }

  /** Adds the canonical form of his number, then the dialable one of that. The directory knows no number outside the company. */
  addOtherForms(): void {
    const takeDialable = (number?: string) => {
      if (number) this.#participant.dialableNumber = number;
      this.#storeAndAnnounce();
      this.#end();
    };
    const takeCanonical = (number?: string) => {
      if (number) this.#participant.canonicalNumber = number;
      this.#takeWhatIsTold('missing');
      this.#storeAndAnnounce();
      const { isFavourite, canonicalNumber, dialableNumber } = this.#participant;
      if (isFavourite || !canonicalNumber || dialableNumber) this.#end();
      else askDialable(this.#manager, canonicalNumber, this.#step(takeDialable));
    };
    askCanonical(this.#manager, this.#participant.phoneNumber as string, true, this.#step(takeCanonical));
  }

  #storeAndAnnounce(): void {
    this.#store();
    this.#announce();
  }

  /** A favourite's own record takes the place of the one that was made. */
  #store(): void {
    this.#manager.updateIMCapabilities(this.#participant);
    this.#participant = this.#manager.storeLocalInformation(this.#participant);
    this.#isStored = true;
  }

  /**
   * Who has taken the party's place since the last answer: the same person as the address book has him, or a conference
   * bridge that the server has named. What is still learnt here must not bring the party back.
   */
  #successor(): CParticipant | undefined {
    const known = this.#manager.getInfoParticipant(textOf(this.#identity));
    if (known === this.#participant || known === this.#pending || this.#participant.isFavourite) return undefined;
    return this.#isStored || known?.type === 'SERVICE' ? known : undefined;
  }

  /** Whoever is known already by the number, address or login that is looked for. */
  get #holder(): CParticipant | undefined {
    const { kind, text } = this.#identity;
    const known = this.#manager.getLocalInformation(text, kind);
    return known?.isLoggedUser() ? undefined : known;
  }

  get #pending(): CParticipant | undefined {
    return this.#manager.pendingParticipants[textOf(this.#identity)];
  }

  /** A favourite's contact tells of him, but not that it is he who was looked for. */
  #announce(): void {
    if (this.#participant.isFavourite && !this.#pending) return;
    this.#manager.sendEventOfUpdatedParticipant(this.#participant, textOf(this.#identity), 'getZUKParticipant');
  }

  #step<A extends unknown[]>(run: (...args: A) => void): (...args: A) => void {
    return (...args) => {
      if (this.#isOver) return;
      try {
        const successor = this.#successor();
        if (successor) {
          this.#participant = successor;
          this.#end();
        } else run.apply(this, args);
      } catch (error) {
        this.#end();
        throw error;
      }
    };
  }

  #end(isMissed = !!this.#participant.isUncertain): void {
    if (this.#isOver) return;
    this.#ended(isMissed);
    for (const found of this.giveUp()) found(this.#participant);
  }
}

/** A record of somebody of whom nothing is known but what he was looked for with. */
function strangerBehind({ kind, text }: Identity): CParticipant {
  // In place of a user id a login of digits would be taken for a number.
  const id = kind === 'loginName' && isPhoneNumber(text) ? '' : text;
  const participant = new CParticipant(id);
  if (id) participant.userid = id;
  if (kind === 'phoneNumber') participant.phoneNumber = text;
  else if (kind === 'loginName') participant.login = text;
  else if (text.includes('@')) participant.email = text;
  return participant;
}
