import { keyedRecord } from '../../data';
import { aliasWithPhone, avatarIn, PHONE_MARK, splitAlias } from '../../formats/texts';
import { CSettingsObj } from '../../settings';
import type { SerializeRecord } from '../../storage';
import { decodeAmpersand } from '../../utils/string';
import { CPresence } from '../presence';

/** A contact's type, as the server tells it. Others may come. */
type BuddyType = 'contact' | 'speed_dial' | 'external' | (string & {});

/** The type that a new contact is announced to the server with. */
export type NewBuddyType = 'user' | 'phone' | 'external';

/** The server's names for data that have a field of their own in the user's record, and these fields. */
const FIELDS = {
  loginName: 'loginName',
  firstName: 'firstName',
  name: 'lastName',
  timezone: 'timezone',
  officePhone: 'officePhone',
  companyMobile: 'companyMobile',
  collaborationId: 'collaborationId',
} as const;

/** Other names that directories give these data. What comes under them only fills fields that are empty. */
const OTHER_NAMES = { TELEPHONENUMBER: 'officePhone', LOGIN: 'loginName', SN: 'name', GIVENNAME: 'firstName' } as const;
type Entries<T> = [keyof T, T[keyof T]][];

let lastId = 0;

/** A person as the session server knows him: a contact, a member of a conversation, or the signed-in user. */
export class CUser {
  /** No other record has this number, until the app is started anew. */
  readonly uniqueId = ++lastId;
  displayName = '';
  /** Only records of the source "qad", the session server, are ever sent to it. */
  source: string;
  email: string;
  avatar = '';
  /** What the server tells beside the fields here, under its own names. */
  readonly zukData = new CSettingsObj();
  loginName = '';
  firstName = '';
  lastName = '';
  timezone = '';
  officePhone = '';
  companyMobile = '';
  attributes = '';
  /** The names of the groups that the person is in. */
  groups = keyedRecord<true>();
  presence: CPresence;
  /** In a conversation: the person's latest participant id, and the ids of his live legs by their type. */
  particId: string | undefined;
  legTypes = keyedRecord<string>();
  /** Details that only some contacts have. */
  declare jobTitle?: string;
  declare companyName?: string;
  declare postalAddress?: string;
  declare collaborationId?: string;
  /** Worked out by the participants manager. */
  declare canonicalNumber?: string;
  declare dialableNumber?: string;
  declare dialableCompanyMobile?: string;

  constructor(
    /** The person's address; for a speed dial its number. */
    public userid?: string,
    public alias?: string,
    public type?: BuddyType,
    source?: string,
  ) {
    this.source = source ?? 'qad';
    this.email = (userid?.indexOf('@') ?? 0) > 0 ? (userid as string) : '';
    this.presence = new CPresence(userid, 'qad');
  }

  /** How a front end's cache keeps this record. */
  get _sSerialize(): SerializeRecord {
    return {
      getId: () => this.userid ?? '',
      skipItems: ['uniqueId'],
      constructors: { presence: () => new CPresence(this.userid, 'qad') },
      autoSave: (data) => ({ id: this.userid ?? '', search1: this.userid, search2: this.alias, data }),
      afterRestore: () => {
        this.groups = Object.assign(keyedRecord<true>(), this.groups);
        this.legTypes = keyedRecord();
      },
    };
  }

  getPrefixExternalPhoneNumber(): string {
    return PHONE_MARK;
  }

  /** An external user's number travels in his alias. */
  setAliasOfExternalUser(nickname?: string, phoneNumber?: string): void {
    if (this.type === 'external') this.alias = aliasWithPhone(nickname, phoneNumber);
  }

  extractPhoneOfExternalUser(): string {
    return this.extractPhoneAndAliasOfExternalUser().phone ?? '';
  }

  extractPhoneAndAliasOfExternalUser(): { alias?: string; phone?: string } {
    return this.type === 'external' && this.alias ? splitAlias(this.alias) : { alias: this.alias };
  }

  /** Takes what `UpdateBuddy` tells. True when something has changed; an alias with a character reference always counts so. */
  updateBuddy(userid: string, presence = '', alias = '', attributes = ''): boolean {
    const changed = (this.alias ?? '') !== alias || this.presence.simple !== presence || this.attributes !== attributes;
    this.userid = userid;
    this.alias = decodeAmpersand(alias);
    this.presence.simple = presence;
    this.attributes = attributes;
    this.updateDisplayName();
    return changed;
  }

  /** Takes the entries of `UpdatePresence`, and from them the picture and the calendar. */
  updatePresence(pairs: readonly string[]): boolean {
    const { presence } = this.presence;
    presence.updateSettings(pairs);
    if (!presence.settingsChanged()) return false;
    this.avatar = avatarIn(presence['_avatar']);
    this.presence.updateCalendarPresence();
    return true;
  }

  /** Takes the pairs of `UpdateBuddyData`. */
  updateData(pairs: readonly string[], otherNames: Partial<typeof OTHER_NAMES> = OTHER_NAMES): boolean {
    const data = this.zukData;
    data.updateSettings(pairs);
    if (!data.settingsChanged()) return false;
    // Names come with character references.
    for (const name of ['firstName', 'name']) if (Object.hasOwn(data, name)) data[name] = decoded(data[name]);
    for (const [name, field] of Object.entries(FIELDS) as Entries<typeof FIELDS>) {
      if (Object.hasOwn(data, name)) this[field] = textOf(data[name]);
    }
    for (const [other, name] of Object.entries(otherNames) as Entries<typeof OTHER_NAMES>) {
      if (!Object.hasOwn(data, other)) continue;
      data[name] = decoded(data[other]);
      this[FIELDS[name]] ||= textOf(data[name]);
    }
    this.updateDisplayName();
    return true;
  }

  updateDisplayName(hint?: string): void {
    const { firstName, name, loginName } = this.zukData;
    const { userid = '' } = this;
    this.displayName =
      this.alias ||
      [firstName, name].filter(Boolean).join(' ') ||
      textOf(loginName) ||
      hint ||
      // A guest's id is his name and a made-up domain, which isn't shown.
      (userid.endsWith('.temp') ? (userid.split('@', 1)[0] as string) : userid);
  }

  /** A copy of the person's record, in no group and in no conversation. */
  copy(): CUser {
    const copy = new CUser(this.userid, this.alias, this.type, this.source);
    for (const [name, value] of Object.entries(this)) {
      if (typeof value === 'string' && name !== 'particId') (copy as unknown as Record<string, unknown>)[name] = value;
    }
    copy.zukData.loadFromObj(this.zukData.exportAsObj());
    copy.presence = this.presence.copy();
    return copy;
  }
}

/** Of the server's values some are no texts: "true" comes as true. */
function textOf(value: unknown): string {
  return value === undefined || value === null ? '' : String(value);
}

function decoded(value: unknown): unknown {
  return typeof value === 'string' ? decodeAmpersand(value) : value;
}

/** A group of contacts. Whoever is added to none goes into "~". */
export class CGroup {
  constructor(
    public name: string,
    readonly source = 'qad',
  ) {}

  get _sSerialize(): SerializeRecord {
    return { getId: () => this.name, autoSave: (data) => ({ id: this.name, search1: this.name, data }) };
  }
}

export const DEFAULT_GROUP = '~';
