import { makeDisplayName } from '../displayName';
import { find, has, text, type XmlScope } from '../formats/xmlReader';

/** What a company directory tells of a person. */
export interface DirectoryEntry {
  firstName: string;
  lastName: string;
  displayName: string;
  /** All numbers but the mobile one's and the fax's. */
  phoneNumbers: string[];
  businessPhone: string;
  mails: string[];
  login: string;
  jobTitle: string;
  companyName: string;
  /** The id of the directory that has the entry. The type is that directory's kind. */
  directory: string;
  directoryType?: string;
  photo: string;
  /** The unique person identifier. */
  upi: string;
  personalWebPage?: string;
  businessWebPage?: string;
  businessFax?: string;
  homePhone?: string;
  mobilePhone?: string;
}

type TextMember = {
  [K in keyof DirectoryEntry]-?: string extends DirectoryEntry[K] ? K : never;
}[keyof DirectoryEntry];

/** Attributes whose values are taken as they stand, and the members that take them. */
const TEXTS = new Map<string, TextMember>([
  ['SN', 'lastName'],
  ['GIVENNAME', 'firstName'],
  ['LOGIN', 'login'],
  ['PHOTO', 'photo'],
  ['Job Title', 'jobTitle'],
  ['Company Name', 'companyName'],
  ['Personal Web Page', 'personalWebPage'],
  ['Business Web Page', 'businessWebPage'],
]);

/** Numbers that have a member of their own beside the list of numbers. */
const NUMBERS = new Map<string, TextMember>([
  ['TELEPHONENUMBER', 'businessPhone'],
  ['Home Number', 'homePhone'],
  ['Mobile Number', 'mobilePhone'],
  ['Fax Number', 'businessFax'],
]);

const OTHER_NUMBER = 'otherPhoneNumber_';
const UPI = 'UPI:';

/** The attributes that each company adds to its directories, by type and label. */
const LABELLED = new Map([
  ['OTHER 50000', 'Company Name'],
  ['OTHER 50012', 'Job Title'],
  ['OTHER 50013', 'Personal Web Page'],
  ['OTHER 50014', 'Business Web Page'],
  ['PHONENUMBER 50007', 'Fax Number'],
  ['PHONENUMBER 50008', 'Home Number'],
  ['PHONENUMBER 50019', 'Mobile Number'],
]);

/** What an attribute of a company's own means, by its type and label. */
export function attributeMeaning(type: string, label: string): string {
  const known = LABELLED.get(`${type} ${label}`);
  if (known) return known;
  if (type === 'OTHER') return label;
  if (type !== 'PHONENUMBER') return type;
  return /mobile/i.test(label) ? 'Mobile Number' : OTHER_NUMBER + label;
}

/** Reads one result of a search. The directories' types are known by id, the attributes' meanings by name. */
export function readDirectoryEntry(
  result: XmlScope,
  directoryTypes: ReadonlyMap<string, string>,
  meanings: ReadonlyMap<string, string>,
): DirectoryEntry {
  const directory = text('directorySource')(result);
  const entry: DirectoryEntry = {
    firstName: '',
    lastName: '',
    displayName: '',
    phoneNumbers: [],
    businessPhone: '',
    mails: [],
    login: '',
    jobTitle: '',
    companyName: '',
    directory,
    directoryType: directoryTypes.get(directory),
    photo: '',
    upi: '',
  };
  // The value stands in an element of the same name inside.
  for (const values of find('values', result).filter(has('attribute'))) {
    const name = text('attribute')(values).toUpperCase();
    take(entry, meanings.get(name) ?? name, text('values')(values));
  }
  entry.displayName = makeDisplayName(entry.firstName, entry.lastName);
  return entry;
}

function take(entry: DirectoryEntry, name: string, value: string): void {
  const member = TEXTS.get(name);
  const trimmed = value.trim();
  if (member && value) entry[member] = value;
  else if (name === 'ATTRIBUTE2' && value.includes(UPI)) entry.upi = value.replace(UPI, '');
  else if (name === 'MAIL' && trimmed) entry.mails.push(trimmed.toLowerCase());
  else if (trimmed) takeNumber(entry, name, trimmed);
}

function takeNumber(entry: DirectoryEntry, name: string, number: string): void {
  const member = NUMBERS.get(name);
  if (member) entry[member] = number;
  if (member === 'businessPhone' || member === 'homePhone' || name.startsWith(OTHER_NUMBER)) {
    entry.phoneNumbers.push(number);
  }
}
