import type { Device } from '../../web/src/infrastructure/ZUK/account';

/** What the contact profile tells of a user. */
export interface Profile {
  readonly loginName: string;
  firstName: string;
  name: string;
  timezone: string;
  officePhone: string;
  companyMobile: string;
  /** The user id at the session server, too. */
  email: string;
  collaborationId: string;
  photoUrl: string;
}

/** A user of the company server. A test may change him as it likes. */
export interface Person extends Profile {
  password: string;
  devices: Device[];
  /** Where his phone is on another call server: "PYX", or "PYX_FLEXOFFICE" for somebody without a desk of his own. */
  userType?: string;
  /** Where he calls his voicemail, and what kind it is. */
  voiceMail: string;
  voiceMailType: string;
  /** The logins of colleagues who are among his contacts when he first signs in. */
  contacts: readonly string[];
}

export const BO: Profile = {
  loginName: 'bo',
  firstName: 'Bo',
  name: 'Ek',
  timezone: 'Europe/Berlin',
  officePhone: '5001',
  companyMobile: '+491701',
  email: 'bo@example.com',
  collaborationId: 'bo@im.example.com',
  photoUrl: 'https://uc.example.com/photos/bo',
};

/** Everybody who can sign in, by login. */
export class People extends Map<string, Person> {
  constructor() {
    super();
    this.hire('al', { name: 'Bundy' });
    this.hire('bo', BO);
    this.hire('cy', { name: 'Oz' });
  }

  /**
   * Takes somebody in, or changes somebody who is there. What `details` don't say of a new person goes by the login, and by
   * the next free number.
   */
  hire(login: string, details: Partial<Person> = {}): Person {
    const index = this.size;
    const person = {
      loginName: login,
      password: 'pw',
      firstName: login.charAt(0).toUpperCase() + login.slice(1),
      name: '',
      timezone: 'Europe/Berlin',
      officePhone: String(5000 + index),
      companyMobile: '',
      email: `${login}@example.com`,
      collaborationId: `${login}@im.example.com`,
      photoUrl: `https://uc.example.com/photos/${login}`,
      devices: [{ type: 'DESKPHONE', id: `desk${index + 1}`, label: 'Desk', subType: '' }],
      voiceMail: '5999',
      voiceMailType: 'VM_UM',
      contacts: [],
      ...this.get(login),
      ...details,
    };
    this.set(login, person);
    return person;
  }

  /** What the session server calls a user. A guest has but his name. */
  userIdOf(login: string): string {
    return this.get(login)?.email ?? login;
  }

  /** Whoever has this login, number or address. */
  find(id: string): Person | undefined {
    return id ? [...this.values()].find((person) => IDENTIFIERS.some((field) => isSame(person[field], id))) : undefined;
  }
}

/** Logins and addresses are the same in capitals and in small letters. */
export function isSame(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase();
}

const IDENTIFIERS = ['loginName', 'officePhone', 'companyMobile', 'email', 'collaborationId'] as const;
