/*
 * Checks the order in which nextProbe asks the directory, and which fields applyProfile lets a
 * profile overwrite. The questions helper plays a directory that never finds anybody, so each
 * party yields its whole list of questions. The table runs every party twice, once for completion
 * and once as a favourite.
 */
import { expect, test } from 'vitest';
import type { ParticipantInfo } from '../participant';
import { applyProfile, nextProbe, type Probe } from './contactProfiles';

/**
 * Up to four characters count as inside, so 5001 is asked for and 089123 is not. An empty number
 * would pass too: nextProbe itself has to drop it.
 */
const isInternal = (number: string) => number.length < 5;

/** What the directory is asked for somebody whom it doesn't know, in order. */
function questions(party: ParticipantInfo, isForFavourite: boolean): string[] {
  const asked: string[] = [];
  let probe: Probe | undefined;
  do {
    // Each probe goes back in as the place to resume from, by its kind and nextIndex; undefined at
    // first starts with the login.
    probe = nextProbe(party, { isInternal, isForFavourite }, probe);
    if (probe) asked.push(`${probe.kind} ${probe.value}`);
  } while (probe);
  return asked;
}

const numbers = (...list: string[]) => list.map((number) => ({ number, type: 'other' }));
const addresses = (...list: string[]) => list.map((email) => ({ email, type: 'other' }));
/**
 * A hole in a list, which must be skipped without an error.
 */
const nothing = null as never;

// A row without a fourth element expects the same questions for a favourite.
test.each<[name: string, party: ParticipantInfo, forCompletion: string[], forFavourite?: string[]]>([
  [
    'all that is known, each text once',
    {
      login: 'bo',
      phoneNumber: '5001',
      userid: 'bo@x',
      email: 'BO@x',
      phoneNumberList: numbers('5001', '', '089123', '5002', '5003'),
      emailList: [nothing, ...addresses('Bo@x', 'b@x')],
      imAddressList: addresses('im@x'),
    },
    [
      'login bo',
      'phoneNumber 5001',
      'userid bo@x',
      'phoneNumberList 5002',
      'phoneNumberList 5003',
      'emailList b@x',
      'imAddressList im@x',
    ],
  ],
  ['an outside number', { phoneNumber: '089123', userid: '089123' }, [], ['userid 089123']],
  ['a user id that is no address', { userid: 'bo', email: 'bo@x' }, ['email bo@x'], ['userid bo', 'email bo@x']],
  [
    'letters that differ in the first question only',
    { phoneNumber: '089123', userid: '', emailList: addresses('bo@x', 'BO@x') },
    ['emailList bo@x', 'emailList BO@x'],
  ],
  ['his mail address, which is his user id too', { email: 'bo@x', emailList: addresses('BO@x') }, ['email bo@x']],
])('the directory is asked for %s', (_name, party, forCompletion, forFavourite = forCompletion) => {
  expect(questions(party, false)).toEqual(forCompletion);
  expect(questions(party, true)).toEqual(forFavourite);
});

/**
 * The empty fields show the difference between the rules: an empty companyMobile replaces 0170 for
 * a described party, while an empty lastName leaves Ek.
 */
const BO = {
  loginName: 'bo',
  firstName: 'Bo',
  lastName: '',
  timezone: '',
  officePhone: '5001',
  companyMobile: '',
  userId: 'bo@x',
  email: 'bo@x',
  photoUrl: '',
};

test('what the directory says counts for more or less, by who has described the party', () => {
  const described = { lastName: 'Ek', phoneNumber: '089123', companyMobile: '0170', imgSrc: 'bo.png' };
  // The party is changed in place, hence the fresh copies of the described record below.
  const apply = (party: ParticipantInfo, mode: 'described' | 'favourite', profile = BO) => {
    applyProfile(party, profile, mode);
    return party;
  };
  expect(apply({ ...described }, 'described')).toMatchObject({
    id: '5001',
    phoneNumber: '5001',
    firstName: 'Bo',
    lastName: 'Ek',
    companyMobile: '',
    imgSrc: 'bo.png',
    type: 'USER',
  });
  // The exact comparison also proves that a favourite gets no id, type or userid here, and keeps
  // 089123.
  expect(apply({ ...described }, 'favourite')).toEqual({ ...described, firstName: 'Bo', login: 'bo', email: 'bo@x' });
  expect(apply({}, 'favourite')).toMatchObject({ phoneNumber: '5001', canonicalNumber: '5001' });
  // Without an office phone the user id serves as id.
  const guest = { ...BO, officePhone: '', loginName: 'KV_USER_TAG_FOR_QOR_WEB' };
  expect(apply({}, 'described', guest)).toMatchObject({ id: 'bo@x', phoneNumber: '', type: 'USER' });
  expect(apply({}, 'described', guest).login).toBeUndefined();
});
