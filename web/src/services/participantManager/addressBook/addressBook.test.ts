/*
 * Checks how contacts of the phone or the desktop give names and further numbers to the parties
 * that the participant manager knows. Most tests put contacts into a recording host, meet a party
 * by number, let time pass and then compare three things: what the host was asked, which events it
 * got, and to whom each number leads. Answers of the address book hold for ten minutes, so many
 * tests wait that long before they expect another question. The records of questions and events
 * are emptied by reading them, hence the bare calls that throw away what came before.
 */
import { expect, test } from 'vitest';
import { type PhoneContact, searched } from '../../../../../dev/addressBook';
import { logIn, newFolder, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { RecordingHost } from '../../../../../dev/testing/platform';
import type { ParticipantInfo } from '../participant';

/**
 * These are the numbers of Zoe below as they are dialled: 0 for an outside line, 00 for abroad,
 * then the country code 49 and the rest.
 */
const [HOME, MOBILE] = ['00049899009', '000491709009'];
const TEN_MINUTES = 600;

/**
 * The numbers are keyed by their type, so a contact made here has at most one of each type.
 */
const contact = (rawId: string, givenName: string, numbers: Record<string, string>, email = ''): PhoneContact => ({
  rawId,
  name: { givenName },
  phoneNumbers: Object.entries(numbers).map(([type, value]) => ({ type, value })),
  emails: email ? [{ type: 'work', value: email }] : [],
});
const zoe = contact('1', 'Zoe', { home: '+49 89 9009', mobile: '+49 170 9009' });

interface Told {
  participant?: ParticipantInfo;
}

/** Signs a user in whose phone has these contacts. */
async function startWith(...contacts: PhoneContact[]) {
  // The contacts are put in a second after the sign-in, and the events up to then are dropped, so
  // a test sees just what it causes itself.
  const { host, root, events, company } = await startSignedIn('participantManager');
  await seconds(1);
  host.contacts = contacts;
  const people = root.participantManager;
  events();
  // Every call empties the whole record, whatever the pattern. Asking for names therefore also
  // discards the events about changed keys, and the other way round.
  const told = (event: RegExp) =>
    events().flatMap(([name, data]) => {
      const { participant } = data as Told;
      return participant && event.test(name) ? participant : [];
    });
  // The host holds this same array. Tests change it in place to change the phone's address book;
  // assigning a new one to the host cuts that tie.
  return {
    contacts,
    host,
    root,
    people,
    company,
    /** Looks for a party, and gives him as he is known in the end. */
    async meet(text: string) {
      // The first call makes him known, which starts the search. He is fetched again afterwards
      // because the answer may have merged him with a party known before.
      people.party(text);
      await seconds(1);
      return people.serializeParticipant(people.party(text), true);
    },
    /** What the phone has looked for. */
    searches: () =>
      host.calls
        .splice(0)
        .flatMap(({ action, args }) => (action === 'searchByUserid' ? Object.values(args[0] as object) : [])),
    /** The names in the host's news of people. */
    names: () => told(/_participant(Add|Update)/).map(({ firstName }) => firstName),
    keysChanged: () => told(/KeysChanged/),
  };
}

test('whoever calls from outside has the name that the phone knows, and his other numbers lead to him', async () => {
  const { contacts, people, meet, searches, names } = await startWith(zoe);
  searches();
  expect(await meet(HOME)).toMatchObject({
    firstName: 'Zoe',
    phoneNumberList: [{ number: '+49899009', type: 'home', main: true }],
    mobileNumberList: [{ number: '+49 170 9009', type: 'business' }],
  });
  const party = people.party(HOME);
  // His mobile number leads to him without another question to the phone, as the single search
  // below shows.
  expect(people.party(MOBILE)).toBe(party);
  expect([searches(), names().at(-1)]).toEqual([[HOME], 'Zoe']);
  // The phone is asked again after ten minutes, and the host hears of what is new.
  contacts[0] = contact('1', 'Zoë', { home: HOME });
  // Serializing him asks the phone if the last answer is too old. About 598 seconds after the
  // search it still holds, 4 seconds later it has run out, and a second after that the new answer
  // holds again. That makes one question in three rounds.
  for (const wait of [TEN_MINUTES - 3, 4, 1]) {
    await seconds(wait);
    people.serializeParticipant(party);
    await seconds(0.1);
  }
  expect([searches(), names()]).toEqual([[HOME], ['Zoë']]);
  // The new contact has lost the mobile number, so the number must stop leading to him.
  expect(people.additionalNumbers).toEqual({});
  // No event tells of a contact that the phone doesn't find any more.
  contacts.length = 0;
  await seconds(TEN_MINUTES);
  people.serializeParticipant(party);
  await seconds(1);
  // The search tries his id, his phone number and his user id in turn, and all three are HOME.
  // Since none is found, the old name stays.
  expect([people.serializeParticipant(party, true)?.firstName, searches()]).toEqual(['Zoë', [HOME, HOME, HOME]]);
});

test('a short number finds whoever has just that number, and two colleagues may share a contact', async () => {
  // The space in 50 01 must not matter, while Ann's number, which merely ends in 5001, must not
  // match.
  const desk = contact('1', 'Desk', { work: '50 01', home: '5002' });
  const { meet, searches } = await startWith(desk, contact('2', 'Ann', { mobile: '+49 170 5001' }));
  searches();
  const shown = async (text: string) => (await meet(text))?.phoneNumberList;
  expect(await shown('5001')).toEqual([
    { number: '5001', type: 'business', main: true },
    { number: '5002', type: 'home' },
  ]);
  // The shared contact is shown to each colleague with his own number first.
  expect(await shown('5002')).toMatchObject([{ number: '5002', type: 'home', main: true }, { number: '50 01' }]);
  // Meeting 5001 again asks nothing, as the earlier answer still holds.
  expect([await shown('5001'), searches()]).toMatchObject([
    [{ number: '5001' }, {}],
    ['5001', '5002'],
  ]);
});

test('a long number of the company finds its contact, however the address book writes it', async () => {
  // What is dialled here is just the end of the contact's number, without its country code. For
  // nine digits that is enough, unlike for the four of 5001 in the test before.
  const { meet } = await startWith(contact('1', 'Ann', { mobile: '+49 89 1709009' }));
  expect(await meet('891709009')).toMatchObject({ firstName: 'Ann' });
});

test('whoever is known by two numbers is one party: the favourite, or the one known first', async () => {
  const { people, meet, keysChanged } = await startWith(zoe);
  await meet(HOME);
  const party = people.party(HOME);
  // He has called before the phone has told of his numbers.
  delete people.additionalNumbers[MOBILE];
  await meet(MOBILE);
  expect(people.party(MOBILE)).toBe(party);
  expect(people.participantsInfoByPhoneNumber[MOBILE]).toBeUndefined();
  // The host has to learn that the party it knew by the mobile number now goes by the other one.
  expect(keysChanged()).toMatchObject([{ phoneNumber: HOME, oldPhoneNumber: MOBILE, oldUserid: MOBILE }]);
  const { buddies } = people.library;
  buddies.addUsers([{ userid: MOBILE, alias: 'Z', type: 'phone' }]);
  // The contact was looked up a moment ago, so the favourite can bring about a merge only after
  // that answer has run out.
  await seconds(TEN_MINUTES + 1);
  Object.assign(buddies.getUser(MOBILE) ?? {}, { canonicalNumber: '+491709009' });
  people.serializeParticipant(people.getFavourite(MOBILE) ?? undefined);
  await seconds(1);
  // Now the favourite wins, although the other party was known before him.
  for (const number of [HOME, MOBILE])
    expect(people.party(number)).toMatchObject({ type: 'SPEED_DIAL', userid: MOBILE });
  expect(keysChanged()).toEqual([]);
});

test.each([
  ['his desk', ['5001', MOBILE]],
  ['his mobile', [MOBILE, '5001']],
])(
  'a colleague who has called from %s first is one person, and is called back at his desk',
  async (_first, numbers) => {
    const { people, meet } = await startWith(contact('1', 'Bo', { work: '5001', mobile: MOBILE }));
    for (const number of numbers) {
      // When the desk comes first, its contact has already tied the mobile number to him. Untying
      // it lets the mobile call come from a seeming stranger.
      await meet(number);
      // He has called before the phone has told of his numbers.
      if (number === '5001' && numbers[0] === number) delete people.additionalNumbers[MOBILE];
    }
    // Whichever number came first, the desk phone ends up as his main number.
    for (const number of numbers) expect(people.party(number)).toMatchObject({ type: 'USER', phoneNumber: '5001' });
  },
);

test('two favourites stay two, though they are one contact of the phone', async () => {
  const { people } = await startWith(zoe);
  people.library.buddies.addUsers([HOME, MOBILE].map((userid) => ({ userid, type: 'phone' })));
  await seconds(TEN_MINUTES + 1);
  // Both are looked up and find the same contact. A favourite takes in a party that is none, as
  // tested above, but not another favourite.
  for (const number of [HOME, MOBILE]) people.serializeParticipant(people.getFavourite(number) ?? undefined);
  await seconds(1);
  expect([HOME, MOBILE].map((number) => people.party(number)?.userid)).toEqual([HOME, MOBILE]);
});

test.each([
  ['he', ['bo@example.com', 'cy@example.com'], false],
  ['he, a favourite,', ['bo@example.com', 'cy@example.com'], true],
  ['whoever has his desk now', ['cy@example.com', 'bo@example.com'], false],
])("a colleague's contact goes with him when he moves, where %s is found first", async (_who, found, isFavourite) => {
  const { contacts, people, company, meet } = await startWith(contact('1', 'Bo', { work: '5001', mobile: MOBILE }));
  if (isFavourite) people.createFavourite({ type: 'USER', userid: 'bo@example.com', phoneNumber: '5001' });
  await meet('5001');
  // The user's own contact already has the new desk, while the session still knows Bo at 5001.
  contacts[0] = contact('1', 'Bo', { work: '4001', mobile: MOBILE });
  company.people.hire('bo', { officePhone: '4001' });
  company.people.hire('cy', { officePhone: '5001' });
  // After each step the mobile number must be gone from whoever is at 5001, even while only one of
  // the two moves is known.
  for (const userid of found) {
    people.getZUKParticipant(userid, 'userid');
    if (isFavourite) company.session.pushTo('al', 'UpdateBuddyData', 'bo@example.com', 'wuz', 'officePhone=4001');
    await seconds(1);
    expect(JSON.stringify(people.serializeParticipant(people.party('5001'), true))).not.toContain(MOBILE);
  }
  expect([MOBILE, '4001', '5001'].map((number) => people.party(number)?.login)).toEqual(['bo', 'bo', 'cy']);
  // His mobile passes on, too.
  contacts[0] = contact('1', 'Bo', { work: '4001' });
  // The old answer has to run out before the contact is read again, now without the mobile number.
  await seconds(TEN_MINUTES);
  people.serializeParticipant(people.party('4001'));
  await seconds(1);
  expect(people.party(MOBILE)?.login).toBeUndefined();
});

test('what the phone answers of a number counts for nobody who has left it meanwhile', async () => {
  const { host, people, company, meet } = await startWith();
  const call = host.call.bind(host);
  const bookOf = (...contacts: PhoneContact[]) => {
    host.contacts = contacts;
  };
  bookOf(contact('2', 'Cy', { work: '5001', mobile: MOBILE }));
  // Every answer now takes three seconds, so the search for 5001 is still under way when Bo moves
  // to 4001. Cy's contact, found for the old desk, must then not be given to Bo.
  host.call = (onSuccess, ...rest) => call((answer) => void setTimeout(() => onSuccess?.(answer), 3000), ...rest);
  await meet('5001');
  company.people.hire('bo', { officePhone: '4001' });
  people.getZUKParticipant('bo@example.com', 'userid');
  await seconds(20);
  expect(JSON.stringify(people.serializeParticipant(people.party('4001'), true))).not.toContain(MOBILE);
  expect(people.party(MOBILE)?.login).not.toBe('bo');
});

test('of two quick changes of a contact the last one counts', async () => {
  const { contacts, host, root, people, meet } = await startWith(zoe);
  await meet(HOME);
  const call = host.call.bind(host);
  // The changes come a tenth of a second apart and the answers take half a second, so the second
  // change arrives while the first is still being looked up.
  host.call = (onSuccess, ...rest) => call((answer) => void setTimeout(() => onSuccess?.(answer), 500), ...rest);
  for (const givenName of ['Zo', 'Zoé']) {
    contacts[0] = { ...zoe, name: { givenName } };
    root.nativeInterface.dispatch('onNativeInterface_nativeContactChange', [{ contactId: '1' }]);
    await seconds(0.1);
  }
  await seconds(5);
  expect(people.serializeParticipant(people.party(HOME), true)).toMatchObject({ firstName: 'Zoé' });
});

test("a colleague's numbers in the address book lead to him, though a favourite shares his desk phone", async () => {
  // The contact has no desk number, so the email address is what ties it to Cy. Going by the desk
  // phone 5001 would lead to the favourite instead.
  const { company, people, meet } = await startWith(contact('1', 'Cy', { mobile: MOBILE }, 'cy@example.com'));
  company.people.hire('cy', { officePhone: '5001' });
  people.createFavourite({ type: 'USER', userid: 'bo@example.com', phoneNumber: '5001' });
  await meet('cy@example.com');
  expect(people.party(MOBILE)?.login).toBe('cy');
});

test('after a sign-in the known are looked up one after the other, and a caller before them', async () => {
  const { host, root, people, meet, searches, names } = await startWith();
  const numbers = ['0891', '0892', '0893'];
  for (const number of numbers) await meet(number);
  root.connectManager.logout();
  // Lets the answers for all three run out, so that the next sign-in has a reason to ask again.
  await seconds(TEN_MINUTES);
  host.contacts = undefined;
  searches();
  await logIn(root);
  // The phone doesn't answer.
  expect(searches()).toEqual(['0891']);
  names();
  host.contacts = [contact('1', 'Ann', { home: '0892' }), contact('2', 'Zoe', { home: '0893' })];
  // While 0891 still waits for its answer, 0893 is wanted at once and overtakes 0892.
  people.serializeParticipant(people.party('0893'));
  await seconds(1);
  expect([searches(), names()]).toEqual([['0893'], ['Zoe']]);
  await seconds(10);
  // The queue then goes on with 0892 and leaves out 0893, which has been answered meanwhile. Ann's
  // name is known afterwards, but no event has told of it.
  expect([searches(), names()]).toEqual([['0892'], []]);
  expect(people.serializeParticipant(people.party('0892'), true)?.firstName).toBe('Ann');
});

test("after a start a caller's name waits for nobody else's, and theirs come later", async () => {
  const folder = newFolder();
  const { root, company } = await startSignedIn({ folder });
  const numbers = Array.from({ length: 10 }, (_, index) => String(310 + index));
  const { buddies } = root.participantManager.library;
  // Ten favourites and ten callers in the history leave twenty people to look up at the next
  // start, which reads the same folder.
  buddies.addUsers(numbers.map((number) => ({ userid: `+49304444${number}`, type: 'phone' })));
  for (const number of numbers) company.history.add('al', { others: [`000893333${number}`] });
  await seconds(1);
  root.connectManager.logout();
  await seconds(1);

  // The phone takes its time, and answers one question after the other.
  const host = new RecordingHost();
  // Ben and Eva have the last number of the history and of the favourites, both ending in 319.
  const numbersByName = { Ann: '0891234567', Ben: '000893333319', Eva: '+49304444319' };
  const contacts = Object.entries(numbersByName).map(([name, home]) => contact(name, name, { home }));
  let isFreeAt = 0;
  host.call = (onSuccess, _onFailure, _component, action, args) => {
    // Each answer takes 200 milliseconds and waits for those before it. Questions for twenty
    // people would fill at least four seconds, so Ann's name can come within one only if hers
    // isn't put behind them.
    isFreeAt = Math.max(isFreeAt, Date.now()) + 200;
    setTimeout(() => onSuccess?.(searched(contacts, action, args)), isFreeAt - Date.now());
  };
  const { root: phone, events } = await startSignedIn('participantManager', { company, folder, host });
  const names = () =>
    new Set(
      events()
        .map(([, data]) => (data as Told).participant?.firstName)
        .filter(Boolean),
    );
  names();
  phone.participantManager.party(numbersByName.Ann);
  await seconds(1);
  expect(names()).toEqual(new Set(['Ann']));
  await seconds(60);
  expect(names()).toEqual(new Set(['Ben', 'Eva']));
});

test("the desktop's contacts are looked through by every key, and the host hears what has changed", async () => {
  const ann = { contactId: '1', firstName: 'Ann', businessPhone: '+4989', personalMobile: '+49 170' };
  const abe = { contactId: '2', firstName: 'Abe', businessPhone: '+4989' };
  let contacts: object[] = [];
  let asked: string[] = [];
  // Notes each value asked for, and finds the entries whose field of this name has just that
  // value. No entry here has a mails field, so the searches by email find nothing.
  const search = (field: string) => (value: string) => {
    asked.push(value);
    return contacts.filter((entry) => Object.entries(entry).some(([name, own]) => name === field && own === value));
  };
  const host = new RecordingHost();
  host.register('g_outlookContacts', {
    getByContactId: search('contactId'),
    getByPhoneNumber: search('businessPhone'),
    getByEmail: search('mails'),
  });
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface'] };
  const { root, events } = await startSignedIn('participantManager', { host, frontEnd });
  const people = root.participantManager;
  // Four different keys, so that the record shows which were tried and in what order.
  const details = { phoneNumber: '0089', canonicalNumber: '+4989', companyMobile: '+491', userid: 'a@x', email: 'b@x' };
  const party = people.newParticipant('0089', details);
  people.serializeParticipant(party);
  await seconds(1);
  const all = ['+4989', '+491', 'a@x', 'b@x'];
  const names = { isShared: true, sharedNameList: [{ firstName: 'Ann' }, { firstName: 'Abe' }], firstName: '' };
  // Each number that is found is checked for others who have it.
  const steps: [contacts: object[], asked: string[], told: object[], aliases: string[]][] = [
    [[], all, [], []],
    [[ann, abe], ['+4989', '+4989', '+4989'], [names], []],
    [[ann, abe], ['+4989', '+4989', '+4989'], [], []],
    [[ann], ['+4989', '+4989'], [{ firstName: 'Ann' }], ['0004989', '00049170']],
    [[ann], ['1', '+4989'], [], ['0004989', '00049170']],
    [[], ['1', ...all], [{ phoneNumber: '0089' }], []],
    [[], all, [], []],
  ];
  // With Ann and Abe on +4989, one question finds both and one more for each checks the number,
  // three in all, and the party is shown as shared. With Ann alone it takes two, and her numbers
  // become further keys. The next round asks for her contact id, 1, first. When she is gped, the
  // id fails, all four keys are tried again and her numbers are dropped.
  for (const [index, [known, ...expected]] of steps.entries()) {
    // Each round has to begin after the last answer has run out, or nothing would be asked.
    await seconds(TEN_MINUTES);
    contacts = known;
    asked = [];
    events();
    people.serializeParticipant(party);
    await seconds(1);
    const told = events().flatMap(([name, data]) =>
      name.endsWith('participantUpdate') ? (data as Told).participant : [],
    );
    // The lists must agree in length too, so a question or an event too many fails the round given
    // by the index.
    expect([asked, told, Object.keys(people.additionalNumbers)], `${index}`).toMatchObject(expected);
  }
});

test('a number that passes from one contact to a colleague takes none of the other numbers along', async () => {
  const { contacts, root, people, meet } = await startWith(zoe, contact('2', 'Bo', { work: '5001' }));
  await meet('5001');
  await meet(HOME);
  // HOME goes over to Bo's contact while MOBILE stays with Zoe. Her party was known by HOME, so
  // following that number alone would hand MOBILE to Bo as well.
  contacts.splice(0, 2, contact('1', 'Zoe', { mobile: MOBILE }), contact('2', 'Bo', { work: '5001', home: HOME }));
  for (const contactId of ['1', '2']) {
    root.nativeInterface.dispatch('onNativeInterface_nativeContactChange', [{ contactId }]);
    await seconds(1);
  }
  expect(people.party(HOME)?.login).toBe('bo');
  // Zoe has lost the number she was known by, and is now a party under her mobile number.
  expect(await meet(MOBILE)).toMatchObject({ phoneNumber: MOBILE, firstName: 'Zoe' });
});

test('a colleague who has left her desk loses the numbers of the next one, whose contact was found there for her', async () => {
  const before = [contact('1', 'Cy', { mobile: MOBILE }), contact('2', 'Dee', { work: '5003' })];
  const { contacts, root, people, company, meet } = await startWith(...before);
  company.people.hire('dee', { officePhone: '5003' });
  await meet('5003');
  await meet(MOBILE);
  // The user has written down where they sit now, and the directory tells later.
  contacts.splice(0, 2, contact('1', 'Cy', { work: '5003', mobile: MOBILE }), contact('2', 'Dee', { work: '4003' }));
  // Both changes are told at once, with Dee's first. The directory still has her at 5003, where
  // the phone now finds Cy's contact with his mobile number.
  for (const contactId of ['2', '1']) {
    root.nativeInterface.dispatch('onNativeInterface_nativeContactChange', [{ contactId }]);
  }
  await seconds(1);
  company.people.hire('dee', { officePhone: '4003' });
  company.people.hire('cy', { officePhone: '5003' });
  for (const login of ['dee', 'cy']) people.getZUKParticipant(`${login}@example.com`, 'userid');
  await seconds(1);
  // Once the directory has moved both, the mobile number must have gone from Dee to Cy, whose desk
  // and contact now agree.
  expect(people.party(MOBILE)?.login).toBe('cy');
});
