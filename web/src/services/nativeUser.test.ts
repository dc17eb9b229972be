import { expect, test } from 'vitest';
import { CNativeUser } from './nativeUser';

const phone = (number: string, isShared?: true) => ({
  type: 'business' as const,
  number,
  ...(isShared && { isShared }),
});

/** A user with these members. */
function userOf(members: Partial<CNativeUser>): CNativeUser {
  return Object.assign(new CNativeUser('p1'), members);
}

test("a contact of the phone's address book keeps the first entries of the types that count", () => {
  const entry = (type: unknown, value: unknown) => ({ type, value });
  const user = new CNativeUser('5000');
  user.initUserWithPhoneContact({
    rawId: 7,
    name: { givenName: 'Bo', familyName: '', formatted: 'Bo E.' },
    photos: [entry('base64', 'AAAA'), entry('url', 'content://1')],
    organizations: [
      { name: '', title: 'Nobody' },
      { name: 'ACME', title: 'CTO' },
    ],
    phoneNumbers: [
      ...[entry('work', '1'), entry('home', '2'), entry('work', '3'), entry('work', '4'), entry('home', '5')],
      ...[entry('mobile', '6'), entry('work fax', '7'), entry('pager', '8')],
    ],
    emails: [entry('home', 'bo@home'), entry('work', 'bo@work')],
    ims: [entry(3, 'icq'), entry(-1, 'bo@im')],
    urls: null,
  });
  expect(user).toMatchObject({
    nativeId: '7',
    firstName: 'Bo',
    lastName: undefined,
    displayName: 'Bo E.',
    photo: 'content://1',
    companyName: 'ACME',
    jobTitle: 'CTO',
    phoneNumberList: [phone('1'), phone('3'), { type: 'home', number: '2' }],
    mobileNumberList: [phone('6')],
    faxNumberList: [phone('7')],
    emailList: [{ type: 'business', email: 'bo@work' }],
    imAddressList: [{ type: 'business', email: 'bo@im' }],
    webSiteList: [],
  });
  for (const nonsense of [undefined, null, 'x', { phoneNumbers: 'x', name: 1 }, { emails: [null, { type: 'work' }] }]) {
    const empty = new CNativeUser('5000');
    empty.initUserWithPhoneContact(nonsense);
    expect(empty.isEqual(new CNativeUser())).toBe(true);
  }
});

test('a desktop contact is taken whole', () => {
  const user = new CNativeUser();
  user.initUserWithOutlookContact({
    contactId: 'c1',
    lastName: 'Ek',
    otherPhone: '1',
    businessPhone2: '2',
    personalMobile: '3',
    homeFax: '4',
    mails: ['a@x', '', 'b@x'],
    homeAddress: 'Main St',
    web: 'https://x',
  });
  expect(user).toMatchObject({
    nativeId: 'c1',
    lastName: 'Ek',
    phoneNumberList: [phone('2'), { type: 'other', number: '1' }],
    mobileNumberList: [phone('3')],
    faxNumberList: [{ type: 'home', number: '4' }],
    emailList: [
      { type: 'business', email: 'a@x' },
      { type: 'business', email: 'b@x' },
    ],
    postalAddressList: [{ type: 'home', adr: 'Main St' }],
    webSiteList: [{ type: 'business', url: 'https://x' }],
  });
});

test('items of an unknown kind are left out, and those of an unknown type are "other"', () => {
  const user = new CNativeUser();
  for (const kind of ['', 'constructor', undefined]) user.addItem('1', 'home', kind as never);
  user.addItem('', 'home', 'email');
  user.addItem('1', 'fax', 'phoneNumber');
  user.addItem('@al', 'home', 'twitterAccount');
  const { phoneNumberList, twitterAccountList, emailList } = user;
  expect([phoneNumberList, twitterAccountList, emailList]).toEqual([
    [{ type: 'other', number: '1' }],
    [{ type: 'home', account: '@al' }],
    [],
  ]);
});

test('only addresses in federated domains can be reached', () => {
  const user = new CNativeUser();
  for (const address of ['bo@fed', 'bo@icq']) user.addItem(address, 'home', 'imAddress');
  for (const address of ['bo@mail', 'bo.ek@fed']) user.addItem(address, 'home', 'email');
  user.setIMAddrWithType((address) => address.endsWith('@fed'));
  expect(user.imAddrListWithType).toEqual({ 'bo@fed': 'XMPP', 'bo@icq': 'NOT_USEABLE_IN_KV', 'bo.ek@fed': 'XMPP' });
});

test('two users are equal by what the address book says of them', () => {
  const names = [
    { firstName: 'Al', lastName: 'B', displayName: undefined },
    { firstName: 'Bo', lastName: undefined, displayName: undefined },
  ];
  const user = userOf({
    nativeId: '1',
    firstName: 'Bo',
    phoneNumberList: [phone('1'), phone('2')],
    sharedNameList: names,
  });
  const equal: Partial<CNativeUser>[] = [
    { nativeId: '2', participantId: 'p2', updateTime: 0 },
    { phoneNumberList: [{ ...phone('1'), dialableNumber: '01' }, phone('2')] },
    { sharedNameList: [...names].reverse() },
  ];
  const other: Partial<CNativeUser>[] = [
    { firstName: 'bo' },
    { photo: 'x' },
    { phoneNumberList: [phone('2'), phone('1')] },
    { phoneNumberList: [phone('1', true), phone('2')] },
    { phoneNumberList: [phone('1')] },
    { emailList: [{ type: 'home', email: 'x' }] },
    { sharedNameList: undefined },
    { sharedNameList: names.slice(1) },
  ];
  const compare = (members: Partial<CNativeUser>) => user.isEqual(userOf({ ...user, ...members }));
  expect([equal.map(compare), other.map(compare)]).toEqual([equal.map(() => true), other.map(() => false)]);

  const empty = Object.assign(new CNativeUser('1', 'EMPTY'), { updateTime: 0 });
  const alsoEmpty = new CNativeUser('2', 'EMPTY');
  expect([empty.isEqual(alsoEmpty), empty.isEqual(alsoEmpty, true), empty.isEqual(alsoEmpty, false, true)]).toEqual([
    true,
    false,
    false,
  ]);
  expect([empty.isEqual(new CNativeUser()), new CNativeUser().isEqual(empty), empty.isEqual(undefined)]).toEqual([
    false,
    false,
    false,
  ]);
});

test('a user whose one number is shared stands for all who share it', () => {
  const address = { type: 'business' as const, adr: 'Main St' };
  const shared = {
    phoneNumberList: [phone('1', true)],
    firstName: 'Al',
    companyName: 'ACME',
    postalAddressList: [address],
  };
  const user = userOf(shared);
  const same = userOf({ ...shared, firstName: 'Bo', postalAddressList: [{ type: 'home', adr: 'Other St' }, address] });
  expect(user.initSharedInfo([user, same])).toBe(true);
  expect(user).toMatchObject({
    isShared: true,
    sharedNameList: [{ firstName: 'Al' }, { firstName: 'Bo' }],
    sharedCompanyName: 'ACME',
    sharedPostalAddressList: [address],
  });
  user.initSharedInfo([user, same, userOf({})]);
  expect([user.sharedCompanyName, user.sharedPostalAddressList]).toEqual(['', undefined]);

  const unshared = [
    userOf({ phoneNumberList: [phone('1')] }),
    userOf({ ...shared, mobileNumberList: [phone('2', true)] }),
    userOf({ phoneNumberList: [phone('1', true), phone('2', true)] }),
    new CNativeUser('1', 'EMPTY'),
  ];
  expect(unshared.map((other) => other.initSharedInfo([user, same]))).toEqual(unshared.map(() => false));
  expect(userOf({ ...shared, mobileNumberList: [phone('2'), phone('3')] }).isSharedWithOneNumber()).toBe(true);
});
