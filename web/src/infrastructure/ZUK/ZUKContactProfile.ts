import { record, text, type XmlScope } from '../formats/xmlReader';
import { el } from '../formats/xmlWriter';
import { type Answered, isUnanswered, type ServiceError } from '../outcome';
import { SOAPProxy, type SoapDocument } from './SOAPProxy';
import { type ActionOptions, SoapClient, type SoapDone } from './soapClient';
import { XAB } from './XAB';

/** A company user as the directory knows him. Of somebody it doesn't know the texts are empty, and the optional ones absent. */
export interface ContactProfile {
  loginName: string;
  firstName: string;
  lastName: string;
  timezone: string;
  officePhone: string;
  companyMobile: string;
  /** The mail address serves as the user's id. */
  userId: string;
  email?: string;
  /** The mail address again where the user has none. */
  collaborationId?: string;
  photoUrl?: string;
}

const ID_TYPES = ['LOGIN_NAME', 'PHONE_NUMBER', 'EMAIL', 'COLLABORATION_ID', 'EXTERNAL_ID'];
const MASK = ['firstName', 'loginName', 'name', 'timezone', 'officePhone', 'companyMobile', 'collaborationId', 'email'];

const readPerson = record({
  loginName: text('loginName'),
  firstName: text('firstName'),
  lastName: text('name'),
  timezone: text('timezone'),
  officePhone: text('officePhone'),
  companyMobile: text('companyMobile'),
  userId: text('email'),
});

function readProfile(answer: XmlScope, withPhoto: boolean): ContactProfile {
  const person = readPerson(answer);
  const email = person.userId;
  const collaborationId = text('collaborationId')(answer) || email;
  return { ...person, email, collaborationId, ...(withPhoto && { photoUrl: text('photoUrl')(answer) }) };
}

/** The codes when a part of the server fails or the answer can't be read. Some servers give them for unknown people, too. */
const UNCLEAR = ['', 'ERROR_UNEXPECTED', 'ERROR_SERVICE', 'INTERNAL_MIDDLEWARE_ERROR'];

/** Reads what the directory knows of a user, who is named by one of his ids. */
export class ZUKContactProfile extends SoapClient {
  constructor() {
    super({
      name: 'ZukContactProfile',
      namespace: (_version, core) => {
        const date = core?.isVersionIsSuperiorOrEqualsToVersion8() ? '2012/10/08' : '2009/10/01';
        return `/ruv/ns/${date}/zuk/contactprofileServiceSchema`;
      },
    });
  }

  /**
   * The callback gets a profile without a login when there is nobody. With an error beside it there may be somebody. When the
   * service hasn't answered the callback gets the error alone.
   */
  getContactProfile(contactIdValue: string, contactIdType: string, cb?: Answered<ContactProfile>): void {
    XAB.log(`getContactProfile for ${contactIdValue} of type ${contactIdType}`);
    const read = (answer: XmlScope) => readProfile(answer, this.#hasPhotos());
    this.#ask(contactIdValue, contactIdType, read, (outcome) => {
      if (outcome.ok) cb?.(outcome.value);
      else if (isUnanswered(outcome.error)) cb?.(undefined, outcome.error);
      else if (UNCLEAR.includes(outcome.error.resultCode)) cb?.(readPerson(undefined), outcome.error);
      else cb?.(readPerson(undefined));
    });
  }

  /** Returns after the callback has run. Any answer counts, whatever its result code. */
  retrieveContactProfile(
    contactIdValue: string,
    contactIdType: string,
    cb?: (profile: ContactProfile & { userType: string }, error?: ServiceError) => void,
  ): void {
    const userType = text('userType');
    const read = (answer: XmlScope) => ({ ...readProfile(answer, true), userType: userType(answer) });
    const done: SoapDone<ReturnType<typeof read>> = (outcome) =>
      outcome.ok ? cb?.(outcome.value) : cb?.({ ...readPerson(undefined), userType: '' }, outcome.error);
    this.#ask(contactIdValue, contactIdType, read, done, { raw: true, synchronous: true });
  }

  #ask<T>(
    value: string,
    type: string,
    read: (answer: SoapDocument | undefined) => T,
    done: SoapDone<T>,
    options?: ActionOptions,
  ): void {
    if (!ID_TYPES.includes(type)) {
      XAB.log(`Error on getContactProfile: Unknown contact identifier type '${type}' with value ${value}`);
      SOAPProxy.sendRequest(this.url, undefined);
      return;
    }
    const mask = this.#hasPhotos() ? [...MASK, 'photoUrl'] : MASK;
    const content = [
      el('contactId', { value, type }),
      el(
        'mask',
        mask.map((field) => el(field, 'true')),
      ),
    ];
    this.call('getContactProfile', content, read, done, options);
  }

  #hasPhotos(): boolean {
    return !!this.core?.isVersionIsSuperiorOrEqualsToVersion8();
  }
}
