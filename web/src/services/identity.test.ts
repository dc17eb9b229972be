/*
 * Pins down how people and numbers are recognised: what counts as a phone number, which numbers
 * are internal, when an address gives way to the number in it, and when two parties are one
 * person. The functions get plain objects and strings, so a test holds its whole input. Lists of
 * inputs run through `filter` or `map`, and the comparison of the whole result shows which entry
 * changed sides.
 */
import { expect, test } from 'vitest';
import {
  getKVPhoneNumberWithoutWhitespaces,
  getNickname,
  getPhoneNumberFromSipUri,
  isAnonymousParticipant,
  isKVPhoneNumber,
  isPhoneNumber,
  isSameParty,
  kvDomains,
  type Party,
  updatePhoneNumberWithUseridNumberIfNoPhone,
} from './identity';

test('a phone number holds digits and what is written between them', () => {
  const numbers = ['5000', ' +49 (0)89.12-3*#', '*'];
  // The pattern allows the plain blank but no tab, and `\d` matches only ASCII digits. Blank texts
  // are trimmed to nothing, and at least one character is required.
  const others = ['', '  ', undefined, '12a', 'sip:1', '1;2', '1@x', '1/2', '1\t2', '٣٤'];
  expect(numbers.filter(isPhoneNumber)).toEqual(numbers);
  expect(others.filter(isPhoneNumber)).toEqual([]);
});

test('a number is inside the company when it is short or begins as an exception does', () => {
  const rule = {
    externalPrefixRule: {
      minNumberLength: '5',
      exceptions: [
        { begin: '', length: '7' },
        { begin: '06', length: '10' },
      ],
    },
  };
  const inside = (number: string) => isKVPhoneNumber(number, rule);
  expect(['5000', '50 00', '0612345', '06123456789012'].map(inside)).toEqual([true, true, true, true]);
  // '50000' has five digits, which isn't below 5. Without the check for emptiness, '' and ' '
  // would count as short with length 0. An exception with an empty `begin` is passed over, since
  // every number starts with ''.
  expect(['50000', '', ' ', '1234567'].map(inside)).toEqual([false, false, false, false]);
  const withoutLength = { externalPrefixRule: { exceptions: [{ begin: '5', length: '4' }] } };
  expect([undefined, {}, withoutLength].map((other) => isKVPhoneNumber('5000', other))).toEqual([false, false, false]);
  expect(['50 00', '500 00'].map((number) => getKVPhoneNumberWithoutWhitespaces(number, rule))).toEqual([
    '5000',
    '500 00',
  ]);
});

test('an address of the company hides a number', () => {
  const domains = kvDomains(
    ['pyx1', undefined, ''],
    ['https://uc.example.com:8443/x', 'https://gate.example.com/x', 'uc', undefined],
  );
  // The host is cut at the first colon after '://', so port 8443 takes the path with it, while an
  // address without port keeps '/x'. 'uc' has no '://' and adds nothing.
  expect([...domains]).toEqual(['localdomain', 'localdomain.com', 'pyx1', 'uc.example.com', 'gate.example.com/x']);
  const numberIn = (uri: string) => getPhoneNumberFromSipUri(uri, domains);
  const found = ['sip:5000@localdomain', 'sip:+49 89@uc.example.com:5061;transport=tls', 'sip:1@pyx1;x=a:b'];
  expect(found.map(numberIn)).toEqual(['5000', '+49 89', '1']);
  const others = [
    ...['sip:5000@LOCALDOMAIN', 'sip:5000@example.org', 'sip:al@localdomain', 'sips:5000@localdomain'],
    ...['1234567@localdomain', 'sip:@localdomain', '5000', ''],
  ];
  expect(others.map(numberIn)).toEqual(others);
});

// Empty or absent identifiers must not match each other, or any two parties without a phone number
// would be one person. The case of letters is ignored in user ids, but not in logins.
test.each<[Party | undefined, Party | undefined, boolean]>([
  [{ userid: 'Al@x' }, { userid: 'al@X' }, true],
  [{ phoneNumber: '1', login: 'bo' }, { phoneNumber: '1', login: 'al' }, true],
  [{ login: 'al' }, { login: 'Al' }, false],
  [{ phoneNumber: '', userid: 'bo@x' }, { phoneNumber: '', userid: 'al@x' }, false],
  [{}, {}, false],
  [undefined, { login: 'al' }, false],
])('%o and %o are one person: %s', (one, other, same) => {
  expect(isSameParty(one, other)).toBe(same);
});

test('nobody else than "anonymous" is anonymous', () => {
  const anonymous: Party[] = [{ type: 'ANONYMOUS' }, { phoneNumber: 'Anonymous' }, { userid: 'ANONYMOUS' }];
  const known: (Party | undefined)[] = [undefined, {}, { userid: 'anonymous@x' }, { nickname: 'anonymous' }];
  expect([...anonymous, ...known].filter(isAnonymousParticipant)).toEqual(anonymous);
});

test('a party is shown by his nickname, or else by his names', () => {
  const names = { firstName: 'Al', lastName: 'Bundy' };
  const parties = [
    { nickname: 'Ally', ...names },
    { nickname: 'undefined undefined', ...names },
    { lastName: 'Bundy' },
    {},
  ];
  expect([...parties, { nickname: 'undefined' }].map(getNickname)).toEqual([
    'Ally',
    'Al Bundy',
    'Bundy',
    undefined,
    'undefined',
  ]);
});

test('a number in place of a user id is a phone number too', () => {
  // The record under '5001' has another number, so it isn't handed out: the key and the record's
  // own number must agree.
  const kept = { '5000': { phoneNumber: '5000', nickname: 'Kept' }, '5001': { phoneNumber: '5002' } };
  const complete = (party: Party) => updatePhoneNumberWithUseridNumberIfNoPhone(party, kept);
  expect(complete({ userid: '5000' })).toBe(kept['5000']);
  const parties = [{ userid: '5001' }, { userid: 'al' }, { userid: '1@x' }, { userid: '1', phoneNumber: '2' }, {}];
  expect(parties.map((party) => complete(party).phoneNumber)).toEqual(['5001', undefined, undefined, '2', undefined]);
});
