/*
 * Checks how an entry found in a directory is turned into the form in which the host shows it. One
 * session is signed in and told of a federated domain; after that, entries that differ from an
 * empty one in a few fields are converted and compared whole. The order matters, since the choice
 * of the chat address depends on the domain having arrived.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { DirectoryEntry } from '../../../infrastructure/records/directoryEntry';

const FOUND: DirectoryEntry = {
  firstName: 'Bo',
  lastName: 'Ek',
  displayName: 'Bo Ek',
  phoneNumbers: [],
  businessPhone: '',
  mails: [],
  login: '',
  jobTitle: '',
  companyName: '',
  directory: 'd1',
  photo: '',
  upi: '',
};
/**
 * What `FOUND` becomes: its empty fields leave no trace, and neither does the directory it came
 * from. The cases below add only what they change.
 */
const SHOWN = {
  type: 'NOT_PARTICIPANT',
  phoneNumberList: [],
  emailList: [],
  nickname: 'Bo Ek',
  firstName: 'Bo',
  lastName: 'Ek',
  sharingCapability: false,
};

test('whoever a directory knows is shown with each number and address once, and with the one to write to', async () => {
  const { root, company, events } = await startSignedIn('participantManager');
  // The server names other.org as a federated domain. It needs the second that follows to take
  // effect, and the events up to then are dropped.
  company.session.push('SetFederatedServer', 'server_name=s', 'domain_name=other.org');
  await seconds(1);
  events();
  const show = (found: Partial<DirectoryEntry>) =>
    root.participantManager.serializeFepUserInParticipant({ ...FOUND, ...found });
  const email = (text: string) => ({ email: text, type: 'other' });

  // A number that is already listed as business or home isn't repeated as "other". The company's
  // own '50 01' is shortened to '5001', while numbers outside keep their spaces.
  const numbers = {
    businessPhone: '50 01',
    homePhone: '030 12',
    phoneNumbers: ['50 01', '030 12', '030 13', '030 13'],
  };
  expect(show(numbers)).toEqual({
    ...SHOWN,
    phoneNumberList: [
      { number: '5001', type: 'business' },
      { number: '030 12', type: 'home' },
      { number: '030 13', type: 'other' },
    ],
  });
  expect(show({ mails: ['bo@x.org', 'bo@x.org', 'bo@other.org', 'ek@other.org'] })).toEqual({
    ...SHOWN,
    emailList: ['bo@x.org', 'bo@other.org', 'ek@other.org'].map(email),
    imCapabilities: { imQOR: true },
    imAddressList: [{ email: 'bo@other.org', type: 'XMPP' }],
  });
  // A login takes precedence: the first address is used then, although the second is in the
  // federated domain.
  expect(show({ mails: ['bo@x.org', 'bo@other.org'], login: 'bo' })).toMatchObject({
    login: 'bo',
    sharingCapability: true,
    imAddressList: [{ email: 'bo@x.org', type: 'KV' }],
  });
  // A login without any address still allows sharing, but there is nobody to write to.
  expect(show({ login: 'bo' })).toEqual({ ...SHOWN, login: 'bo', sharingCapability: true });
  const further = {
    mobilePhone: '+49 170',
    businessFax: '99',
    businessWebPage: 'a.org',
    personalWebPage: 'b.org',
    photo: 'http://x/bo',
    companyName: 'ACME',
    jobTitle: 'Boss',
  };
  expect(show(further)).toEqual({
    ...SHOWN,
    mobileNumberList: [{ number: '+49 170', type: 'business' }],
    companyMobile: '+49 170',
    faxNumberList: [{ number: '99', type: 'business' }],
    webSiteList: [
      { url: 'a.org', type: 'business' },
      { url: 'b.org', type: 'home' },
    ],
    imgSrc: 'http://x/bo',
    companyName: 'ACME',
    jobTitle: 'Boss',
  });
  // Without an entry there is no result, and none of the conversions above has told the host
  // anything.
  expect([root.participantManager.serializeFepUserInParticipant(undefined), events()]).toEqual([undefined, []]);
});
