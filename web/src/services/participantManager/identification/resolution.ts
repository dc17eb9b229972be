import { isGuestId } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { type Identity, identityOf, isAnonymousParticipant, textOf, userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import { CParticipant, type ParticipantInfo } from '../participant';
import type { Found } from './completion';

/** What names a party: the first of these texts that there is. Its form tells what it is, not the field in which it stands. */
export interface PartyIdentity extends Pick<ParticipantInfo, 'type' | 'nickname'> {
  /** Only "anonymous" counts here. */
  id?: string;
  userid?: string;
  phoneNumber?: string;
  officePhone?: string;
  login?: string;
}

/** Turning what names a party into the record that everybody shares. */
export class Resolution extends ManagerPart<CParticipantManager> {
  /**
   * Whoever is named by the first of these texts that isn't empty: a number, a user id, a mail or SIP address, a login
   * (`loginText`). Nothing when all are. A party that isn't known yet is "PENDING", and completed later.
   */
  party(...texts: readonly (string | undefined | null)[]): CParticipant | undefined {
    const userid = texts.find((text) => text);
    return userid ? this.getParticipant({ userid }) : undefined;
  }

  /** The record of a party that is known already. The kind is for the log only. */
  @operation('ident', 'type')
  getInfoParticipant(ident: string | undefined, _type?: string): CParticipant | undefined {
    if (!ident) {
      logger.warn(this.logCategory, 'getInfoParticipant was given no identity');
      return undefined;
    }
    const { manager } = this;
    if (ident.toLowerCase() === ANONYMOUS) return anonymousOf(manager);
    const identity = identify(manager, ident);
    if (identity instanceof CParticipant) return identity;
    return completed(manager, ownOf(manager, identity) ?? knownOf(manager, identity) ?? pendingOf(manager, identity));
  }

  /**
   * The record of a party, at once. One that isn't known is "PENDING" until the servers have said who it is: the callback
   * then gets the record. With a request id it is announced as the answer, too.
   */
  @operation('participantInfo', 'requestId', 'cb')
  getParticipant(participantInfo: PartyIdentity | undefined, requestId?: string, cb?: Found): CParticipant | undefined {
    const { manager } = this;
    const answer = (participant: CParticipant) => {
      if (!requestId) return participant;
      const json = manager.serializeParticipant(participant);
      manager.announce('onParticipantMgr_participantGet', [{ requestId, participant: json }]);
      return participant;
    };
    const { id, userid, phoneNumber, officePhone, login } = participantInfo ?? {};
    if (id === ANONYMOUS || isAnonymousParticipant(participantInfo)) return answer(anonymousOf(manager));
    const ident = userid || phoneNumber || officePhone || login;
    if (!ident) return this.manager.refuse('MISSING_PARTICIPANT_PARAMETER', 'ident and type are undefined');
    const identity = identify(manager, ident, participantInfo, requestId);
    if (identity instanceof CParticipant) return answer(identity);
    const own = ownOf(manager, identity);
    if (own) return answer(own);
    if (identity.kind === 'userid' && isGuestId(identity.text)) return guestOf(manager, identity.text);
    const participant = knownOf(manager, identity) ?? bridgeOf(manager, identity);
    return answer(completed(manager, participant ?? lookFor(manager, identity, !requestId, cb)));
  }
}

const ANONYMOUS = 'anonymous';

/** The one record for all who don't show their number. */
function anonymousOf(manager: CParticipantManager): CParticipant {
  const participant = manager.participantsInfoByUserid[ANONYMOUS] ?? new CParticipant(ANONYMOUS);
  participant.type = 'ANONYMOUS';
  participant.userid = ANONYMOUS;
  participant.phoneNumber = ANONYMOUS;
  manager.storeLocalInformationInMemoryCache(participant);
  return participant;
}

/** Gives what kind of name the text is, or the party itself where a SIP address from elsewhere is all that names it. */
function identify(
  manager: CParticipantManager,
  ident: string,
  info?: PartyIdentity,
  requestId?: string,
): Identity | CParticipant {
  if (!ident.startsWith('sip:') || !ident.includes('@')) return identityOf(ident);
  const number = manager.getPhoneNumberFromSipUri(ident, requestId);
  if (number !== ident) return identityOf(number);
  return manager.participantsInfoByPhoneNumber[ident] ?? sipPartyOf(manager, ident, info);
}

function sipPartyOf(manager: CParticipantManager, uri: string, { type, nickname }: PartyIdentity = {}): CParticipant {
  const participant = new CParticipant(uri);
  participant.userid = uri;
  participant.phoneNumber = uri;
  if (type === 'EXTERNAL') participant.type = 'EXTERNAL_PUBLIC';
  if (nickname) participant.nickname = nickname;
  return manager.storeLocalInformation(participant);
}

/** The signed-in user's own record, where he is meant. */
function ownOf(manager: CParticipantManager, { kind, text }: Identity): CParticipant | undefined {
  const own = manager.localParticipant.participant;
  const { userid, phoneNumber, login } = own ?? {};
  const key = kind === 'userid' ? userid && userIdKey(userid) : kind === 'phoneNumber' ? phoneNumber : login;
  return key === text ? own : undefined;
}

/** Whoever the text is an alias of, else the favourite or the party that has it. */
function knownOf(manager: CParticipantManager, identity: Identity): CParticipant | undefined {
  return aliasOwnerOf(manager, identity) ?? kept(manager, identity);
}

/** Whoever has the text as a further number or address, beside the one under which he is kept. */
export function aliasOwnerOf(manager: CParticipantManager, { kind, text }: Identity): CParticipant | undefined {
  const aliases = {
    phoneNumber: manager.additionalNumbers,
    userid: manager.additionalFederatedIM,
    loginName: undefined,
  };
  const main = aliases[kind]?.[text];
  const owner = main ? kept(manager, { kind: main.includes('@') ? 'userid' : kind, text: main }) : undefined;
  return owner?.isLoggedUser() ? manager.localParticipant.participant : owner;
}

function kept(manager: CParticipantManager, { kind, text }: Identity): CParticipant | undefined {
  return manager.getFavourite(text, kind) ?? manager.getLocalInformation(text, kind);
}

function pendingOf(manager: CParticipantManager, identity: Identity): CParticipant | undefined {
  return manager.pendingParticipants[textOf(identity)];
}

/** A guest is known as long as the middleware runs, and never stored. */
function guestOf(manager: CParticipantManager, userid: string): CParticipant {
  const known = manager.participantsInfoByUserid[userid];
  if (known) return known;
  const guest = new CParticipant(userid);
  guest.userid = userid;
  guest.type = 'GUEST_USER';
  guest.imCapabilities.imQOR = true;
  guest.imCapabilities.imAddresses[userid] = 'KV';
  guest.imCapabilities.imMain = userid;
  manager.storeLocalInformationInMemoryCache(guest);
  return guest;
}

function bridgeOf(manager: CParticipantManager, { kind, text }: Identity): CParticipant | undefined {
  if (kind !== 'phoneNumber' || !manager.root.systemManager.isNumberToCallIsABridgeNumber(text)) return undefined;
  const bridge = new CParticipant(text);
  bridge.phoneNumber = text;
  manager.updateConferenceBridgeParticipant(bridge);
  return bridge;
}

/** Asks the servers who it is, unless somebody has. */
function lookFor(manager: CParticipantManager, identity: Identity, isToAnnounce: boolean, cb?: Found): CParticipant {
  const { kind, text } = identity;
  const known = pendingOf(manager, identity);
  const pending = known ?? pendingParty(identity);
  const isAnsweredAtOnce = kind === 'phoneNumber' && manager.root.traits.looksNoNumbersUp;
  if (!known && !isAnsweredAtOnce) {
    manager.pendingParticipants[textOf(identity)] = pending;
    if (isToAnnounce) manager.sendEventOfUpdatedParticipant(pending, text, 'getParticipant');
  }
  // The answer may be at hand.
  let found: CParticipant | undefined;
  manager.getZUKParticipant(text, kind, (participant) => {
    found = participant;
    cb?.(participant);
  });
  return found ?? pending;
}

export function pendingParty(identity: Identity): CParticipant {
  const { kind, text } = identity;
  const participant = new CParticipant(textOf(identity));
  participant.type = 'PENDING';
  if (kind === 'userid') participant.userid = text;
  else if (kind === 'phoneNumber') participant.phoneNumber = text;
  else participant.login = text;
  return participant;
}

/** Whoever has but a number is known by it in place of a user id. */
function completed(manager: CParticipantManager, participant: CParticipant): CParticipant;
function completed(manager: CParticipantManager, participant: CParticipant | undefined): CParticipant | undefined;
function completed(manager: CParticipantManager, participant: CParticipant | undefined): CParticipant | undefined {
  const { type, userid, phoneNumber } = participant ?? {};
  if (!participant || type === 'PENDING' || type === 'USER' || userid || !phoneNumber) return participant;
  // A service may still be looked for.
  if (participant === manager.pendingParticipants[phoneNumber]) return participant;
  participant.userid = phoneNumber;
  return manager.storeLocalInformation(participant);
}
