import { readTime } from '../../infrastructure/dates';
import { splitList } from '../../infrastructure/formats/texts';
import { isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { fill } from '../../infrastructure/model/fill';
import { guard, operation } from '../../infrastructure/operation';
import type { ComLogRecord, RemoteParty } from '../../infrastructure/records/comLog';
import { loginText } from '../identity';
import { ManagerPart } from '../managerParts';
import { isSameNumber } from '../numbers';
import type { CParticipant, ParticipantInfo } from '../participantManager';
import type { CHistoryManager } from '.';
import { CHistoryItem, type HistoryItemJson, type HistorySource, type MessagesSource } from './item';

const ANONYMOUS = 'anonymous';
const EXTERNAL = 'EXTERNAL';

/** Making the history's items of what the servers tell, and telling the host of them. */
export class HistoryItems extends ManagerPart<CHistoryManager> {
  /** The colleague whom the newest call names, by his number. Numbers pass from one to another. */
  readonly #holders = new Map<string, { readonly login: string; readonly time: number }>();

  override forgetUser(): void {
    this.#holders.clear();
  }

  /** Learns from records to whom the numbers in them belong. To be called before items are made of the records. */
  learnHolders(records: readonly HistorySource[]): void {
    const news = new Map<string, string>();
    for (const record of records) {
      const { remoteParties = [], beginDate } = record as Partial<ComLogRecord>;
      const time = readTime(beginDate);
      for (const { phoneNumber, login, userType } of remoteParties) {
        const holder = this.#holders.get(phoneNumber ?? '');
        if (!phoneNumber || !login || userType !== 'USER' || (holder && holder.time >= time)) continue;
        this.#holders.set(phoneNumber, { login, time });
        if (!isSameId(login, holder?.login)) news.set(phoneNumber, login);
      }
    }
    for (const [number, login] of news) this.#forgetFormer(number, login);
  }

  /** Forgets whoever is kept under a number that isn't his any more, so that its new holder is looked for. */
  #forgetFormer(phoneNumber: string, login: string): void {
    const { participantManager } = this.manager.root;
    const known = participantManager.getLocalInformation(phoneNumber, 'phoneNumber');
    if (!known || known.isLoggedUser() || known.isUncertain) return;
    if (isSameId(login, known.login)) {
      // Earlier versions have kept colleagues without their address. Whom the directory doesn't know stays as he is.
      const isToFind = known.userid === phoneNumber && participantManager.isKVPhoneNumber(phoneNumber);
      if (isToFind) participantManager.getZUKParticipant(phoneNumber, 'phoneNumber');
      return;
    }
    if (this.#colleagueAt(phoneNumber, login)) return;
    logger.info(this.logCategory, `${phoneNumber} is ${login}'s number : ${known.userid} is forgotten`);
    participantManager.leaveFormerNumber(known);
  }

  /** The colleague who has this login, if he is known. The number from which he has called may be another one's now. */
  #colleagueOf(login: string | undefined): CParticipant | undefined {
    const colleague = login ? this.manager.root.participantManager.getInfoParticipant(loginText(login)) : undefined;
    return colleague?.type === 'USER' ? colleague : undefined;
  }

  /** The same, where he is known with this number. Others may share his desk phone. */
  #colleagueAt(phoneNumber: string | undefined, login: string | undefined): CParticipant | undefined {
    const colleague = this.#colleagueOf(login);
    return colleague?.phoneNumber === phoneNumber ? colleague : undefined;
  }

  /**
   * Whom a record names: the login's colleague. Where he is only known by a number from which he has called, or is no favourite,
   * has no desk phone and has called from a private one, it is whoever has the record's number, unless that is another
   * colleague's now.
   */
  #partyOf(number: string | undefined, login: string | undefined): CParticipant | undefined {
    const { participantManager } = this.manager.root;
    const colleague = this.#colleagueOf(login);
    const { phoneNumber, userid, isFavourite, companyMobile = '' } = colleague ?? {};
    // Whoever has given up his desk phone may have left its number to somebody who isn't known yet.
    const isHimself = phoneNumber
      ? phoneNumber !== userid
      : isFavourite || isSameNumber(companyMobile, number) || participantManager.isKVPhoneNumber(number);
    if (colleague && isHimself) return colleague;
    const holder = participantManager.party(number, loginText(login));
    return colleague && holder?.login && !isSameId(holder.login, login) ? colleague : holder;
  }

  /** Gives the item of a record; nothing where the history keeps none. */
  @operation()
  itemOf(data: HistorySource): CHistoryItem | undefined {
    const item = new CHistoryItem(data);
    if (item.type === 'audio') this.#setHistoryItemUsingZUKComLog(item, data as ComLogRecord);
    else if (item.type === 'im') this.#setHistoryItemUsingQADComLog(item, data as MessagesSource);
    else if (item.type === 'imOffline') item.id = data.id ?? '';
    return item.id ? item : undefined;
  }

  /** Gives an item as events name it; nothing when that fails. */
  @operation()
  jsonSerialize(item: CHistoryItem): HistoryItemJson | undefined {
    const { id, type, beginDateInMs, endDateInMs, participants, initialCalled, participantWhoFinallyAnswered } = item;
    const { participantManager } = this.manager.root;
    const json: HistoryItemJson = {
      id,
      type,
      beginDateInMs,
      endDateInMs,
      participants: participants.flatMap((party) => participantManager.serializeParticipant(party) ?? []),
    };
    if (type === 'audio') {
      const { answered, acknowledged, isMissed, outgoing, reason } = item;
      Object.assign(json, { answered, acknowledged, isMissed, outgoing }, reason && { reason });
      if (initialCalled) json.initialCalled = participantManager.serializeParticipant(initialCalled);
      if (participantWhoFinallyAnswered) {
        json.participantWhoFinallyAnswered = participantManager.serializeParticipant(participantWhoFinallyAnswered);
      }
    } else if (type === 'meeting') Object.assign(json, { meetingCallId: item.meetingCallId, subject: item.subject });
    else if (type === 'im') json.callId = item.callId;
    return json;
  }

  // Calls

  readonly #setHistoryItemUsingZUKComLog = guard(
    this,
    'setHistoryItemUsingZUKComLog',
    (item: CHistoryItem, record: ComLogRecord): void => {
      const { id, acknowledged, answered, outgoing, reason, initialCalled, remoteParties } = record;
      const { participantWhoFinallyAnswered: answering } = record;
      this.learnHolders([record]);
      const [begin, end] = [readTime(record.beginDate), readTime(record.endDate)];
      item.id = id ?? '';
      item.beginDateInMs = begin || end;
      item.endDateInMs = end || begin;
      Object.assign(item, { acknowledged, answered, outgoing });
      // "PICKUP" says nothing where the record doesn't tell whom the caller wanted.
      if (reason && (reason !== 'PICKUP' || initialCalled)) item.reason = reason;
      item.initialCalled = this.#partyOf(initialCalled?.id?.phoneNumber, initialCalled?.id?.loginName);
      item.participantWhoFinallyAnswered = this.#partyOf(answering?.phoneNumber, answering?.login);
      item.isMissed = [acknowledged, outgoing, answered].every((flag) => flag === 'false');
      item.participants = remoteParties.flatMap((party) => this.#participantOf(party, id) ?? []);
      if (remoteParties.length) this.#makeMeeting(item, record);
    },
    { report: 'event' },
  );

  #makeMeeting(item: CHistoryItem, { confCallId: meetingCallId, conferenceSubject }: ComLogRecord): void {
    if (!meetingCallId) return;
    const { root, library } = this.manager;
    const conference = library.conferences.conferenceById[meetingCallId];
    const [only, ...others] = item.participants;
    const isWithBridge = only?.type === 'SERVICE' && !others.length;
    const { namesMeetingsByRecord } = root.traits;
    if (conferenceSubject && namesMeetingsByRecord && library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8()) {
      Object.assign(item, { type: 'meeting', meetingCallId, subject: conferenceSubject });
    } else if (conference && isWithBridge) {
      Object.assign(item, { type: 'meeting', meetingCallId, subject: conference.subject });
    }
  }

  /** Gives whom a record names as a party, and adds what the record tells to what is known of him. */
  #participantOf(party: RemoteParty, recordId: string | undefined): CParticipant | undefined {
    const { participantManager } = this.manager.root;
    const { phoneNumber: number, anonymous } = party;
    if (anonymous === 'true' || number?.toLowerCase() === ANONYMOUS) return participantManager.party(ANONYMOUS);
    if (!number) {
      logger.warn(this.logCategory, `A party of the record ${recordId} has no number`);
      return undefined;
    }
    const info = this.#describe(party, number);
    const known =
      this.#colleagueAt(number, info.login) ??
      (info.type === 'USER'
        ? participantManager.getParticipant({ phoneNumber: number })
        : participantManager.getInfoParticipant(number, 'phoneNumber'));
    const holder = known?.login || this.#holders.get(number)?.login;
    const isHolder = !info.login || isSameId(info.login, holder);
    // Of a colleague who has called from his mobile the record knows less than the directory.
    const isFromOtherPhone = known?.type === 'USER' && known.phoneNumber !== number;
    if (isHolder && !isFromOtherPhone) this.#complete(known ?? this.#newParty(number, info), info, recordId);
    // The number may lead to another participant now.
    return this.#partyOf(number, info.login);
  }

  #describe(party: RemoteParty, phoneNumber: string): ParticipantInfo {
    const { userType = '', subType, gsmCanonicalNumber, login, firstname, lastname, displayName, imgSrc } = party;
    const { participantManager } = this.manager.root;
    const isExternal = userType.startsWith(EXTERNAL);
    let type = isExternal && subType && subType !== 'null' ? `${userType}_${subType}` : userType;
    if (type === EXTERNAL && phoneNumber.startsWith('sip:') && phoneNumber.includes('@')) type = 'EXTERNAL_PUBLIC';
    const nameOf = (name: string | undefined) => (name && !participantManager.isPhoneNumber(name) ? name : undefined);
    return {
      phoneNumber,
      type,
      login: (type === 'USER' && login) || '',
      firstName: firstname ?? '',
      lastName: nameOf(lastname) ?? '',
      displayName: nameOf(displayName),
      canonicalNumber: type === 'USER' ? phoneNumber : gsmCanonicalNumber,
      ...(imgSrc && { imgSrc }),
    };
  }

  #newParty(number: string, info: ParticipantInfo): CParticipant {
    const { participantManager } = this.manager.root;
    const party = participantManager.newParticipant(number);
    party.userid = number;
    if (participantManager.isPhoneNumber(number)) party.phoneNumber = number;
    else party.login = info.login = number;
    return participantManager.storeLocalInformation(party);
  }

  #complete(party: CParticipant, info: ParticipantInfo, recordId: string | undefined): void {
    const { participantManager } = this.manager.root;
    const { phoneNumber, userid, login, type, isFavourite } = party;
    if (isFavourite) {
      participantManager.updateFavourite(info);
      return;
    }
    // A colleague's number may lead to somebody who shares his desk phone.
    const isByNumber = participantManager.isPhoneNumber(phoneNumber) && !(type === 'USER' && userid);
    const kind = isByNumber ? 'phoneNumber' : (userid && 'userid') || (login && 'loginName');
    if (!kind) return;
    if (kind === 'userid') info.userid = userid;
    else if (kind === 'loginName') info.login = login;
    if (type !== 'PENDING') {
      const requestId = `QOR_MDW_setHistoryItemUsingZUKComLog_recordId_${recordId}`;
      participantManager.updateParticipant(info, kind, requestId);
      return;
    }
    const changed = fill(party, { ...info, nickname: info.displayName }, PENDING_RULES);
    if (changed.length) participantManager.updateParticipantUsingDataFromCommunicationMgr(party);
  }

  // Messages

  readonly #setHistoryItemUsingQADComLog = guard(
    this,
    'setHistoryItemUsingQADComLog',
    (item: CHistoryItem, entry: MessagesSource): void => {
      const { id, callid, startUtc, endUtc, participants } = entry;
      const { participantManager } = this.manager.root;
      item.id = `im_${id}`;
      item.beginDateInMs = startUtc * 1000 || Date.now();
      item.endDateInMs = endUtc * 1000 || Date.now();
      item.callId = callid;
      item.participants = splitList(participants).flatMap((identity) => {
        const party = participantManager.party(identity);
        return party && !party.isLoggedUser() ? party : [];
      });
    },
    { report: 'event' },
  );
}

/** What a record adds to somebody who is still looked for. */
const PENDING_RULES = {
  missing: ['phoneNumber', 'canonicalNumber', 'login', 'firstName', 'lastName', 'nickname', 'imgSrc'],
} as const;
