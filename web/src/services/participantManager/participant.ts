import { type KeyedRecord, keyedRecord } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { type FillRules, fill } from '../../infrastructure/model/fill';
import type { CPresence } from '../../infrastructure/model/presence';
import { isSameParty } from '../identity';
import type { IMAddrType } from '../nativeUser';

export type ParticipantType =
  | 'UNKNOWN'
  /** Somebody of the company. */
  | 'USER'
  | 'SPEED_DIAL'
  | 'FEDERATED_USER'
  /** The servers have been asked who it is. Nobody keeps such a record for good. */
  | 'PENDING'
  | 'ANONYMOUS'
  /** Somebody who has come to a conference without an account. */
  | 'GUEST_USER'
  /** A conference bridge. */
  | 'SERVICE'
  | 'EXTERNAL'
  | 'EXTERNAL_PUBLIC'
  /** A search result: there is no record of him. */
  | 'NOT_PARTICIPANT'
  /** What the servers' histories call a party. */
  | (string & {});

interface ImCapabilities {
  /** Messages reach the party. */
  imQOR: boolean;
  imAddresses: KeyedRecord<IMAddrType>;
  /** The address to write to first. */
  imMain: string | undefined;
}

export function noImCapabilities(): ImCapabilities {
  return { imQOR: false, imAddresses: keyedRecord(), imMain: undefined };
}

/** "business", "home", "mobile" or "other". */
type EntryType = string;

export interface NumberEntry {
  number: string;
  type: EntryType;
  main?: boolean;
  /** Several contacts of the address book have this number. */
  isShared?: boolean;
}

interface AddressEntry {
  email: string;
  type: EntryType | IMAddrType;
  main?: boolean;
}

interface SharedName {
  firstName?: string;
  lastName?: string;
  displayName?: string;
}

/** The texts that tell who somebody is and how to reach him. */
interface Details {
  phoneNumber?: string;
  canonicalNumber?: string;
  companyMobile?: string;
  userid?: string;
  email?: string;
  login?: string;
  firstName?: string;
  lastName?: string;
  nickname?: string;
  imgSrc?: string;
  presence?: string;
  userNote?: string;
  calendarPresence?: Record<string, unknown>;
  jobTitle?: string;
  companyName?: string;
  postalAddress?: string;
}

/**
 * A party as every event for the host names it. `nickname` is the name to show; where it is missing `firstName` and `lastName`
 * may be there.
 */
export interface ParticipantJson extends Details {
  type?: ParticipantType;
  imCapabilities?: { imQOR: boolean };
  isFavourite?: boolean;
  emailList?: AddressEntry[];
  phoneNumberList?: NumberEntry[];
  mobileNumberList?: NumberEntry[];
  imAddressList?: AddressEntry[];
  /** The party can be shown a presentation. */
  sharingCapability?: boolean;
  faxNumberList?: { type: EntryType; number: string }[];
  postalAddressList?: { type: EntryType; adr: string }[];
  webSiteList?: { type: EntryType; url: string }[];
  twitterAccountList?: { type: EntryType; account: string }[];
  /** Several contacts of the address book have the party's number. */
  isShared?: boolean;
  sharedNameList?: SharedName[];
}

/** What somebody knows of a party: a host hands over what an event has told it, other managers what they have read. */
export interface ParticipantInfo extends Omit<ParticipantJson, 'imCapabilities'> {
  id?: string;
  officePhone?: string;
  dialableNumber?: string;
  dialableCompanyMobile?: string;
  collaborationId?: string;
  displayName?: string;
  photo?: string;
  basicPresence?: string;
  /** The keys by which the party was known before. */
  oldPhoneNumber?: string;
  oldUserid?: string;
}

/** A party as the company directory's search lists it. */
export interface DirectoryUserJson {
  isFavourite: boolean;
  firstName?: string;
  lastName?: string;
  displayName?: string;
  phoneNumbers: string[];
  canonicalNumber?: string;
  mails: string[];
  login?: string;
  directory: string;
  directoryType: string;
  photo?: string;
  upi: string;
  status: string;
  imCapabilities: { imQOR: boolean };
  businessPhone?: string;
}

const COPIED = {
  always: [
    'isFavourite',
    'phoneNumber',
    'userid',
    'email',
    'login',
    'firstName',
    'lastName',
    'nickname',
    'imgSrc',
    'basicPresence',
    'presence',
    'userNote',
    'dialableNumber',
    'canonicalNumber',
    'companyMobile',
    'dialableCompanyMobile',
  ],
  filled: ['type', 'jobTitle', 'companyName', 'postalAddress', 'calendarPresence'],
} as const satisfies FillRules<CParticipant>;

/** What the records ask of the one manager that keeps them. */
interface Keeper {
  readonly logCategory: string;
  readonly localParticipant: { readonly participant: CParticipant | undefined } | undefined;
  getAbsoluteUrlPhoto(photo: string | undefined): string | undefined;
}

/** What is known of a party. Everybody who deals with the same party holds the same record. */
export class CParticipant implements Details {
  static keeper: Keeper;

  /** Unless it is a user's address, compare it exactly as it stands. Empty for whoever has but a login of digits. */
  id: string;
  phoneNumber?: string;
  canonicalNumber?: string;
  dialableNumber?: string;
  companyMobile?: string;
  dialableCompanyMobile?: string;
  /** For whoever has no address, his number or login. Letters' case doesn't count in an address. */
  userid?: string;
  email?: string;
  login?: string;
  firstName?: string;
  lastName?: string;
  nickname?: string;
  imgSrc?: string;
  isFavourite = false;
  /** As the session server tells it: what counts follows the first "|". */
  basicPresence?: string;
  presence?: string;
  calendarPresence?: Record<string, unknown>;
  userNote?: string;
  jobTitle?: string;
  companyName?: string;
  postalAddress?: string;
  type: ParticipantType = 'UNKNOWN';
  imCapabilities = noImCapabilities();
  collaborationId?: string;
  /** The directory couldn't tell who he is. He isn't stored, so that he is looked for again after a restart, too. */
  isUncertain?: boolean;
  /** The host has been shown him since he was last stored. */
  wasUsed?: boolean;
  /** Nobody asked for him, so that his row has gone from the store. */
  wasRemovedFromLocalStorage?: boolean;
  /** The keys that he had before: told once, when they change. */
  oldPhoneNumber?: string;
  oldUserid?: string;

  constructor(id = '') {
    this.id = id;
  }

  /** Takes a description over. What it doesn't say of numbers, names and presence is cleared. */
  setParticipant(info: ParticipantInfo | undefined): void {
    if (info) fill(this, { ...info, isFavourite: !!info.isFavourite }, COPIED);
    else logger.error(CParticipant.keeper.logCategory, "Can't set a participant without information");
  }

  serializeParticipant(): ParticipantJson {
    const { type, isFavourite, canonicalNumber, companyMobile, userid, email } = this;
    const { imQOR, imAddresses, imMain } = this.imCapabilities;
    const addresses = Object.entries(imAddresses);
    if (!isFavourite) this.wasUsed = true;
    // What is undefined doesn't reach the host.
    return {
      phoneNumber: this.phoneNumber,
      canonicalNumber,
      companyMobile,
      userid,
      email,
      login: this.login,
      firstName: this.firstName,
      lastName: this.lastName,
      nickname: this.nickname,
      imgSrc: CParticipant.keeper.getAbsoluteUrlPhoto(this.imgSrc),
      type,
      imCapabilities: { imQOR },
      userNote: isFavourite ? this.userNote : undefined,
      isFavourite: isFavourite && !this.isLoggedUser(),
      presence: this.presence || this.decodeSimplePresence(),
      calendarPresence: this.calendarPresence,
      jobTitle: this.jobTitle || undefined,
      companyName: this.companyName || undefined,
      postalAddress: this.postalAddress || undefined,
      emailList: email ? [{ email, type: 'business', main: email === userid || undefined }] : undefined,
      phoneNumberList: canonicalNumber ? [{ number: canonicalNumber, type: 'business', main: true }] : undefined,
      mobileNumberList: companyMobile ? [{ number: companyMobile, type: 'business' }] : undefined,
      imAddressList: addresses.length
        ? addresses.map(([address, kind]) => ({ email: address, type: kind, main: address === imMain || undefined }))
        : undefined,
      sharingCapability: type === 'USER' || type === 'GUEST_USER',
    };
  }

  serializeParticipantInUserFEP(): DirectoryUserJson {
    const { phoneNumber, email, isFavourite } = this;
    return {
      isFavourite,
      firstName: this.firstName,
      lastName: this.lastName,
      displayName: this.nickname,
      phoneNumbers: phoneNumber ? [phoneNumber] : [],
      canonicalNumber: this.canonicalNumber,
      mails: email ? [email] : [],
      login: this.login,
      directory: isFavourite ? 'contact' : '',
      directoryType: '',
      photo: CParticipant.keeper.getAbsoluteUrlPhoto(this.imgSrc),
      upi: '',
      status: (isFavourite && this.presence) || '',
      imCapabilities: { imQOR: this.imCapabilities.imQOR },
      businessPhone: phoneNumber || undefined,
    };
  }

  /** Takes a favourite's presence from the contact that he is. A speed dial has none. */
  initPresence(presence: CPresence | undefined): void {
    if (!presence || !this.isFavourite || this.type === 'SPEED_DIAL') return;
    if (presence.simple) {
      this.basicPresence = presence.simple;
      this.presence = this.decodeSimplePresence();
    }
    if (presence.calendar) this.calendarPresence = presence.calendar;
    const note = presence.getPresence('_user_note');
    // A note that reads "true" has been taken for a flag.
    if (note !== undefined) this.userNote = String(note);
  }

  decodeSimplePresence(simplePresence = this.basicPresence): string | undefined {
    return simplePresence?.slice(simplePresence.indexOf('|') + 1);
  }

  getSharingCapability(): boolean {
    return !!this.login || this.type === 'GUEST_USER';
  }

  isLoggedUser(): boolean {
    const own = CParticipant.keeper.localParticipant?.participant;
    return !!own && isSameParty(this, own);
  }
}

/** Whether a party has another number or address than the host knew him by. */
export function haveKeysChanged({ phoneNumber, oldPhoneNumber, userid, oldUserid }: ParticipantInfo): boolean {
  return (!!oldPhoneNumber && oldPhoneNumber !== phoneNumber) || (!!oldUserid && oldUserid !== userid);
}
