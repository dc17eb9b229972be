import { flag, list, record, text, textOf, type XmlReader } from '../formats/xmlReader';
import type { Notice } from './hub';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

/** Where the user works: the devices that ring there, or a number of his own. */
type LocationProfile = ReturnType<typeof readProfile>;

type Answered<T> = (result: T, error?: Notice) => void;

const readProfile = record({
  id: text('id'),
  label: text('label'),
  defaultProfile: flag('defaultProfile'),
  active: flag('active'),
  activable: flag('activable'),
  customAvailable: flag('customAvailable'),
  customRequired: flag('customRequired'),
  currentDeviceId: text('currentDeviceId'),
  ringingDevice: list('ringingDevice', textOf),
  customNumber: text('customNumber'),
});

/** The user's location profiles. After a failure the caller gets an empty one, or none, with the error. */
export class ZUKMyLocation extends SoapClient {
  constructor() {
    super({ name: 'ZukMyLocation', namespace: '/ruv/ns/2009/11/18/zuk/myLocationServiceSchema', loginName: true });
  }

  getDefaultProfile(callback: Answered<LocationProfile>): void {
    this.#ask('getDefaultProfile', undefined, readProfile, callback);
  }

  getActiveProfile(callback: Answered<LocationProfile>): void {
    this.#ask('getActiveProfile', undefined, readProfile, callback);
  }

  getProfile(profileId: string, callback: Answered<LocationProfile>): void {
    this.#ask('getProfile', { profileId }, readProfile, callback);
  }

  getProfiles(callback: Answered<LocationProfile[]>): void {
    this.#ask('getProfiles', undefined, list('profile', readProfile), callback);
  }

  #ask<T>(action: string, content: { profileId: string } | undefined, read: XmlReader<T>, callback: Answered<T>): void {
    const profile = content ? ` of profile ${content.profileId}` : '';
    XAB.log(`${action} of user ${this.core?.getUser()}${profile}`);
    this.call(action, content, read, (outcome) => {
      if (outcome.ok) callback(outcome.value);
      // Without an answer the reader gives an empty result.
      else callback(read(undefined), { code: outcome.error.resultCode, comment: outcome.error.comment });
    });
  }
}
