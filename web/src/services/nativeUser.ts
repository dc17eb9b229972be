import { equals, keyedRecord } from '../infrastructure/data';
import { each, member } from '../infrastructure/formats/jsonReader';
import { logger } from '../infrastructure/logging';
import { fill } from '../infrastructure/model/fill';

/** What an entry of the address book is for. */
type ItemType = 'business' | 'home' | 'mobile' | 'other';

export interface NativeNumber {
  type: ItemType;
  number: string;
  /** Several contacts of the address book have this number. */
  isShared?: true;
  dialableNumber?: string;
  main?: boolean;
}

/** Whether an address can be reached from the company server, and how. */
export type IMAddrType = 'KV' | 'XMPP' | 'NOT_USEABLE_IN_KV';

interface PostalAddress {
  type: ItemType;
  adr: string;
}

/** For each kind of item, the list that takes it, and the entry's member that holds its value. */
const ITEMS = {
  phoneNumber: ['phoneNumberList', 'number'],
  mobileNumber: ['mobileNumberList', 'number'],
  faxNumber: ['faxNumberList', 'number'],
  email: ['emailList', 'email'],
  imAddress: ['imAddressList', 'email'],
  postalAddress: ['postalAddressList', 'adr'],
  webSite: ['webSiteList', 'url'],
  twitterAccount: ['twitterAccountList', 'account'],
} as const;
type ItemKind = keyof typeof ITEMS;

/** What is taken of a phone's contact: from each list, how many entries of a type, and as what. */
const PHONE_ITEMS: readonly (readonly [list: string, type: unknown, count: number, kind: ItemKind, ItemType])[] = [
  ['phoneNumbers', 'work', 2, 'phoneNumber', 'business'],
  ['phoneNumbers', 'home', 1, 'phoneNumber', 'home'],
  ['phoneNumbers', 'mobile', 1, 'mobileNumber', 'business'],
  ['phoneNumbers', 'work fax', 1, 'faxNumber', 'business'],
  ['emails', 'work', 1, 'email', 'business'],
  ['ims', -1, 1, 'imAddress', 'business'],
  ['urls', 'other', 1, 'webSite', 'business'],
];

/** What the fields of a desktop contact are taken as. Only `mails` is a list. */
const DESKTOP_ITEMS: readonly (readonly [field: string, kind: ItemKind, ItemType])[] = [
  ['businessPhone', 'phoneNumber', 'business'],
  ['businessPhone2', 'phoneNumber', 'business'],
  ['homePhone', 'phoneNumber', 'home'],
  ['homePhone2', 'phoneNumber', 'home'],
  ['otherPhone', 'phoneNumber', 'other'],
  ['primaryPhone', 'phoneNumber', 'other'],
  ['personalMobile', 'mobileNumber', 'business'],
  ['faxNumber', 'faxNumber', 'business'],
  ['homeFax', 'faxNumber', 'home'],
  ['otherFax', 'faxNumber', 'other'],
  ['mails', 'email', 'business'],
  ['address', 'postalAddress', 'business'],
  ['homeAddress', 'postalAddress', 'home'],
  ['otherAddress', 'postalAddress', 'other'],
  ['imAddress', 'imAddress', 'business'],
  ['web', 'webSite', 'business'],
];

const TYPES: readonly ItemType[] = ['business', 'home', 'mobile'];

/** What two contacts must have in common to count as equal, beside their numbers. */
const COMPARED = ['isShared', 'firstName', 'lastName', 'displayName', 'photo', 'jobTitle', 'companyName'] as const;
const PLAIN_LISTS = [
  'postalAddressList',
  'faxNumberList',
  'emailList',
  'imAddressList',
  'webSiteList',
  'twitterAccountList',
] as const;

interface SharedName {
  firstName: string | undefined;
  lastName: string | undefined;
  displayName: string | undefined;
}

/** A contact of the device's own address book, or the note that somebody has none there (type "EMPTY"). */
export class CNativeUser {
  /** The id under which the participants manager keeps the contact. */
  participantId: string | undefined;
  /** The contact's id in the address book. */
  nativeId: string | undefined;
  /** Milliseconds since 1970: when the address book was last asked. */
  updateTime = Date.now();
  readonly type: 'EMPTY' | undefined;
  firstName: string | undefined;
  lastName: string | undefined;
  displayName: string | undefined;
  photo: string | undefined;
  jobTitle: string | undefined;
  companyName: string | undefined;
  readonly phoneNumberList: NativeNumber[] = [];
  readonly mobileNumberList: NativeNumber[] = [];
  readonly faxNumberList: { type: ItemType; number: string }[] = [];
  readonly emailList: { type: ItemType; email: string }[] = [];
  readonly imAddressList: { type: ItemType; email: string }[] = [];
  readonly postalAddressList: PostalAddress[] = [];
  readonly webSiteList: { type: ItemType; url: string }[] = [];
  readonly twitterAccountList: { type: ItemType; account: string }[] = [];
  readonly imAddrListWithType = keyedRecord<IMAddrType>();
  /** Set when this record stands for several contacts that share its only number, with what they have in common. */
  isShared: true | undefined;
  sharedNameList: SharedName[] | undefined;
  sharedCompanyName: string | undefined;
  sharedPostalAddressList: PostalAddress[] | undefined;

  constructor(participantId?: string, type?: 'EMPTY') {
    this.participantId = participantId;
    this.type = type;
  }

  get logCategory(): string {
    return logger.Category.participantManager;
  }

  setParticipantId(id: string): void {
    this.participantId = id;
  }

  setUpdateTime(): void {
    this.updateTime = Date.now();
  }

  isEmptyNative(): boolean {
    return this.type === 'EMPTY';
  }

  /** Sets the names and the company. Empty ones leave the contact's as they are. */
  initWithNames(
    firstName?: string,
    lastName?: string,
    displayName?: string,
    photo?: string,
    companyName?: string,
    jobTitle?: string,
  ): void {
    fill(
      this,
      { firstName, lastName, displayName, photo, companyName, jobTitle },
      { filled: ['firstName', 'lastName', 'displayName', 'photo', 'companyName', 'jobTitle'] },
    );
  }

  /** Adds an item, also one that is there already. An unknown type counts as "other". */
  addItem(itemValue: string | undefined, itemType: string, objType: ItemKind): void {
    const place = Object.hasOwn(ITEMS, objType ?? '') && ITEMS[objType];
    if (!place) {
      const reason = objType ? `Unknown objects type ${objType}` : 'Any type of object';
      logger.warn(this.logCategory, `CNativeUser::addItem() :  ${reason} => Any adding item`);
      return;
    }
    if (!itemValue) return;
    const [list, member] = place;
    const type = TYPES.find((known) => known === itemType) ?? 'other';
    (this[list] as object[]).push({ type, [member]: itemValue });
  }

  /** Takes a record of the phone's address book, as the host gives it. */
  initUserWithPhoneContact(contact: unknown): void {
    this.nativeId = text('rawId')(contact);
    const name = member('name')(contact);
    const company = entriesOf('organizations', contact).find(text('name'));
    const photo = entriesOf('photos', contact).find((entry) => member('type')(entry) === 'url');
    this.initWithNames(
      text('givenName')(name),
      text('familyName')(name),
      text('formatted')(name),
      text('value')(photo),
      text('name')(company),
      text('title')(company),
    );
    for (const [list, type, count, kind, itemType] of PHONE_ITEMS) {
      const entries = entriesOf(list, contact).filter((entry) => member('type')(entry) === type);
      for (const entry of entries.slice(0, count)) this.addItem(text('value')(entry), itemType, kind);
    }
    logger.info(this.logCategory, () => `CNativeUser::initUserWithPhoneContact() : ${JSON.stringify(this)}`);
  }

  /** Takes a contact of the desktop's mail client. */
  initUserWithOutlookContact(contact: unknown): void {
    this.nativeId = text('contactId')(contact);
    const names = ['firstName', 'lastName', 'displayName', 'photo', 'companyName', 'jobTitle'];
    this.initWithNames(...names.map((name) => text(name)(contact)));
    for (const [field, kind, itemType] of DESKTOP_ITEMS) {
      const value = member(field)(contact);
      for (const item of Array.isArray(value) ? value : [value]) this.addItem(textOf(item), itemType, kind);
    }
  }

  /** Finds out which of the contact's addresses the company server can reach. */
  setIMAddrWithType(isFederated: (address: string) => boolean): void {
    for (const { email } of this.imAddressList) {
      this.imAddrListWithType[email] = isFederated(email) ? 'XMPP' : 'NOT_USEABLE_IN_KV';
    }
    for (const { email } of this.emailList) if (isFederated(email)) this.imAddrListWithType[email] = 'XMPP';
  }

  /** Whether both hold the same data of the address book, whichever contact it comes from. */
  isEqual(nativeUser: CNativeUser | undefined, withId = false, withUpdateTime = false): boolean {
    if (!nativeUser) return false;
    if (withUpdateTime && this.updateTime !== nativeUser.updateTime) return false;
    if (withId && this.participantId !== nativeUser.participantId) return false;
    if (this.isEmptyNative() || nativeUser.isEmptyNative()) return this.type === nativeUser.type;
    return (
      COMPARED.every((name) => this[name] === nativeUser[name]) &&
      equals(itemsOf(this), itemsOf(nativeUser)) &&
      haveSameNames(this.sharedNameList, nativeUser.sharedNameList)
    );
  }

  /** Whether the contact has one number only, which others have too. */
  isSharedWithOneNumber(): boolean {
    const { phoneNumberList: phones, mobileNumberList: mobiles } = this;
    if ((phones.length === 1) === (mobiles.length === 1)) return false;
    const [only] = phones.length === 1 ? phones : mobiles;
    return !!only?.isShared;
  }

  /** Makes this record stand for all contacts that share its only number. False when it has no such number. */
  initSharedInfo(nativeUserListWithSameNumber: readonly CNativeUser[] | undefined): boolean {
    const sharing = nativeUserListWithSameNumber;
    if (!sharing || !this.isSharedWithOneNumber()) return false;
    this.isShared = true;
    const [first] = sharing;
    if (!first) return true;
    this.sharedNameList = sharing.map(({ firstName, lastName, displayName }) => ({ firstName, lastName, displayName }));
    const { companyName, postalAddressList } = first;
    this.sharedCompanyName = sharing.every((user) => user.companyName === companyName) ? companyName : '';
    const [address] = postalAddressList;
    const isCommon = sharing.every((user) => user.postalAddressList.some(({ adr }) => adr === address?.adr));
    this.sharedPostalAddressList = address && isCommon ? [address] : undefined;
    return true;
  }
}

function entriesOf(list: string, contact: unknown): unknown[] {
  return each(list, (entry) => entry)(contact);
}

/** The host may give numbers as numbers. */
function textOf(value: unknown): string | undefined {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : undefined;
}

function text(name: string): (source: unknown) => string | undefined {
  return (source) => textOf(member(name)(source));
}

/** What two contacts' lists are compared by. How a number is dialled doesn't count, since it comes from the middleware. */
function itemsOf(user: CNativeUser): object {
  const numbers = (list: readonly NativeNumber[]) =>
    list.map(({ type, number, isShared }) => ({ type, number, isShared }));
  return [numbers(user.phoneNumberList), numbers(user.mobileNumberList), ...PLAIN_LISTS.map((list) => user[list])];
}

function haveSameNames(own: readonly SharedName[] | undefined, other: readonly SharedName[] | undefined): boolean {
  if (!own || !other) return own === other;
  return own.length === other.length && other.every((name) => own.some((known) => equals(name, known)));
}
