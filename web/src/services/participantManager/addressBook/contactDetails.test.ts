/*
 * Checks how a party looks once a contact of the address book has been merged into its serialized
 * form, and what that merge writes into the record kept by the manager. Each test works on the
 * manager of a new `startSignedIn()`. Names, numbers and e-mails go through `show`, which hands a
 * made-up contact straight to the serialization. The main address to write to is also checked by
 * filing a contact under a number and calling `updateIMCapabilities`.
 */
import { beforeEach, expect, test } from 'vitest';
import { startSignedIn } from '../../../../../dev/testing/middleware';
import type { CNativeUser } from '../../nativeUser';
import type { CParticipantManager } from '..';
import type { CParticipant, ParticipantJson } from '../participant';

let manager: CParticipantManager;
beforeEach(async () => {
  manager = (await startSignedIn()).root.participantManager;
});

const SERVER = { type: 'USER', firstName: 'Ann', canonicalNumber: '+495001', phoneNumber: '5001' };

/** Shows a participant who has such a contact in the address book. */
function show(participant: Partial<CParticipant>, contact: Partial<CNativeUser>): ParticipantJson | undefined {
  // The contact is passed along, so nothing has to be filed in `nativeUsersByParticipantId`. The
  // participant isn't stored here either: a test that expects a kept record to change must store
  // one with the same user id first.
  const shown = Object.assign(manager.newParticipant('p'), participant);
  return manager.serializeParticipantWithNativeUser(shown, Object.assign(new (manager.CNativeUser())(), contact));
}

test('the server knows best who a colleague is, and the address book who anybody else is', () => {
  const contact = { firstName: 'Anne', displayName: 'Annie', photo: 'content:1', companyName: 'ACME' };
  // `join` writes a missing value as an empty text, so 'Ann,,,' means that nickname, picture and
  // company are all absent.
  const names = ({ firstName, nickname, imgSrc, companyName }: ParticipantJson = {}) =>
    [firstName, nickname, imgSrc, companyName].join();
  // For a USER the contact fills gaps: 'Ann' stays although the contact says 'Anne', and a picture
  // of his own stays, too. For a SPEED_DIAL the contact wins, so the nickname 'A' turns into
  // 'Annie'.
  expect([
    names(show(SERVER, contact)),
    names(show({ ...SERVER, imgSrc: 'http://x/ann' }, contact)),
    names(show({ ...SERVER, type: 'SPEED_DIAL', nickname: 'A' }, contact)),
    names(show(SERVER, {})),
  ]).toEqual(['Ann,Annie,content:1,ACME', 'Ann,Annie,http://x/ann,ACME', 'Anne,Annie,content:1,ACME', 'Ann,,,']);
});

test('each number and address is there once, the main one where the address book has it', () => {
  const entry = (number: string, type: 'business' | 'home' = 'business') => ({ number, type });
  const main = { ...entry('+495001'), main: true };
  const numbers = (participant: Partial<CParticipant>, phones: string[], mobiles: string[] = []) => {
    const json = show(participant, {
      phoneNumberList: phones.map((number) => entry(number, 'home')),
      mobileNumberList: mobiles.map((number) => entry(number, 'home')),
    });
    return [json?.phoneNumberList, json?.mobileNumberList];
  };
  // '+49 5001' is the main number in another spelling, so it only gives the listed entry its type
  // 'home'. '5001' is the short form of the same number and is skipped.
  expect(numbers(SERVER, ['+49 5001', '030', '5001'])).toEqual([
    [{ ...main, type: 'home' }, entry('030', 'home')],
    undefined,
  ]);
  // The contact has the main number among its mobiles, so the entry moves there, in the server's
  // spelling, and the phones keep just '030'.
  expect(numbers(SERVER, ['030'], ['+49 50 01'])).toEqual([[entry('030', 'home')], [{ ...main, type: 'home' }]]);
  const mobile = { ...SERVER, companyMobile: '+49170' };
  // The company mobile is found as '+49 170' and keeps the spelling '+49170', while '0171' is
  // appended as a new entry.
  expect(numbers(mobile, [], ['+49 170', '0171'])).toEqual([[main], [entry('+49170', 'home'), entry('0171', 'home')]]);
  // Without a canonical number there is no short form to skip, so '5001' is listed, and without a
  // main mark.
  expect(numbers({ phoneNumber: '5001' }, ['5001', '030'])).toEqual([
    [entry('5001', 'home'), entry('030', 'home')],
    undefined,
  ]);

  const emailList = ['Ann@x.org', 'ann@y.org'].map((email) => ({ email, type: 'home' as const }));
  const emails = [
    { email: 'ann@x.org', type: 'home', main: true },
    { email: 'ann@y.org', type: 'home' },
  ];
  for (const email of ['ann@x.org', undefined]) {
    expect(show({ userid: 'ann@x.org', email }, { emailList })?.emailList).toEqual(emails);
  }
});

test('the addresses to write to become those of the record that everybody has', () => {
  const ann = manager.newParticipant('+495001');
  Object.assign(ann, { type: 'USER', userid: 'ann@x.org', phoneNumber: '+495001' });
  manager.storeLocalInformation(ann);
  const known = { 'ann@icq': 'NOT_USEABLE_IN_KV', 'ann@fed': 'XMPP' } as const;
  // This is another object than the stored `ann`. The two share just the user id, by which the
  // kept record is found.
  const json = show({ type: 'USER', userid: 'ann@x.org' }, { imAddrListWithType: known });
  expect(json).toMatchObject({ imCapabilities: { imQOR: true } });
  // `toEqual` overlooks properties that are undefined, so the `main` of these entries, which is
  // set to undefined, doesn't matter.
  expect(json?.imAddressList).toEqual(Object.entries(known).map(([email, type]) => ({ email, type })));
  // The user id is added to the kept record as a 'KV' address although the contact doesn't list
  // it, and it becomes the main one.
  expect(manager.getInfoParticipant('ann@x.org')?.imCapabilities).toEqual({
    imQOR: true,
    imMain: 'ann@x.org',
    imAddresses: { ...known, 'ann@x.org': 'KV' },
  });
  // An address that can't be used here is no reason to set `imQOR`.
  const stranger = show({ phoneNumber: '0301' }, { imAddrListWithType: { 'a@icq': 'NOT_USEABLE_IN_KV' } });
  expect(stranger?.imCapabilities).toEqual({ imQOR: false });

  const mainOf = (contact: Partial<CNativeUser>, details: Partial<CParticipant> = {}) => {
    const participant = Object.assign(manager.newParticipant('0302'), { phoneNumber: '0302' }, details);
    manager.nativeUsersByParticipantId['0302'] = Object.assign(new (manager.CNativeUser())('0302'), contact);
    manager.updateIMCapabilities(participant);
    return participant.imCapabilities;
  };
  // 'ann@icq' stays among the addresses but is passed over as the main one, which leaves
  // 'ann@fed'.
  expect(mainOf({ imAddrListWithType: known })).toEqual({ imQOR: true, imMain: 'ann@fed', imAddresses: known });
  expect(mainOf({}, { collaborationId: 'ann@kv' })).toMatchObject({ imQOR: false, imMain: 'ann@kv' });
});

test("a number that several people have shows nobody's name, but for a search result", () => {
  const shared: Partial<CNativeUser> = {
    firstName: 'Ann',
    sharedNameList: [{ firstName: 'Ann', lastName: undefined, displayName: undefined }],
    sharedCompanyName: 'ACME',
    webSiteList: [{ type: 'business', url: 'x.org' }],
  };
  const common = { isShared: true, sharedNameList: [{ firstName: 'Ann' }], webSiteList: shared.webSiteList };
  // The names and the job title become empty texts, even the 'Boss' that came from the participant
  // himself.
  expect(show({ phoneNumber: '0302', jobTitle: 'Boss' }, shared)).toMatchObject({
    ...common,
    firstName: '',
    jobTitle: '',
    companyName: 'ACME',
  });
  expect(show({ type: 'NOT_PARTICIPANT' }, shared)).toMatchObject({ ...common, firstName: 'Ann' });
});
