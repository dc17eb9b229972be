/*
 * Checks how people are looked up, completed, announced, kept and removed, through a signed-in
 * session with a simulated company behind it. A test asks for somebody by number, address or
 * login, looks at the record given at once, lets a second pass for the directory's answer, and
 * then looks at the record again and at the events. The session and its manager are shared
 * variables that are replaced before a test begins. Reading the events also empties the list, so
 * the order of those reads decides what a later expectation sees.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Refusal } from '../../../../dev/server/webServices';
import {
  logIn,
  newFolder,
  type SignedIn,
  type StartOptions,
  seconds,
  startSignedIn,
} from '../../../../dev/testing/middleware';
import type { CCoreLibrary } from '../../infrastructure/library';
import type { CallEntry } from './identification/callParty';
import type { PartyIdentity } from './identification/resolution';
import type { CParticipant } from './participant';

/**
 * Both variables are set anew by `start`. A test that calls it a second time, with other options,
 * goes on with the new session, and what it took from the former one stays behind.
 */
let al: SignedIn;
let people: SignedIn['root']['participantManager'];

async function start(options: StartOptions = {}): Promise<void> {
  al = await startSignedIn('participantManager', options);
  people = al.root.participantManager;
  // Signing in raises events of its own. They get a second to arrive and are then read and
  // dropped, so that `heard` starts with what the test itself has caused.
  await seconds(1);
  al.events();
}
beforeEach(() => start());

/** What the host has heard since: each event's occurrence, with who it is about, and as what. */
const heard = () =>
  al.events().map(([name, data]) => {
    // An error event carries no participant, hence the empty default; `requestId` stands beside
    // the participant and not inside it.
    const { participant = {}, ...rest } = data as { participant?: Partial<CParticipant>; requestId?: string };
    const { userid, phoneNumber, login, type } = participant;
    const { requestId } = rest;
    // Parts that are missing are dropped, so the length varies: a pending number gives
    // ['participantAdd', '5001', 'PENDING'], and a request id is added as a fourth part only where
    // there is one.
    return [name.replace('onParticipantMgr_', ''), userid ?? phoneNumber ?? login, type, requestId].filter(Boolean);
  });

const BO = 'bo@example.com';

test('a party is there at once, and completed once the directory has told who it is', async () => {
  const pending = people.getParticipant({ phoneNumber: '5001' });
  // No time passes between the two calls, and `toBe` wants the very same object: a number asked
  // for as a user id must not lead to a second record while the first is pending.
  expect(people.getParticipant({ userid: '5001' })).toBe(pending);
  expect(heard()).toEqual([
    ['participantAdd', '5001', 'PENDING'],
    ['participantUpdate', '5001', 'PENDING'],
  ]);
  await seconds(1);
  // Once with his profile, and once with the dialled form of his mobile.
  expect(heard()).toEqual([
    ['participantUpdate', BO, 'USER'],
    ['participantUpdate', BO, 'USER'],
  ]);
  const bo = people.getInfoParticipant('5001');
  expect(bo).toMatchObject({ id: '5001', firstName: 'Bo', dialableNumber: '5001', dialableCompanyMobile: '000491701' });
  // These are further keys of one record: the address in either case, the login with and without
  // its domain, the SIP address of the extension, and the mobile as it is dialled. The empty
  // `heard()` below shows that none of them started a new record.
  for (const text of [BO, 'BO@Example.com', 'bo', 'bo@localdomain', 'sip:5001@uc.example.com', '000491701']) {
    expect(people.party(undefined, '', text), text).toBe(bo);
  }
  expect(people.party(undefined, '')).toBeUndefined();
  expect(heard()).toEqual([]);
  // With a request id the host gets a `participantGet` that carries the id back, at once and while
  // the record is still pending.
  people.getParticipant({ userid: 'cy@example.com' }, 'r1');
  expect(heard()).toEqual([
    ['participantAdd', 'cy@example.com', 'PENDING'],
    ['participantGet', 'cy@example.com', 'PENDING', 'r1'],
  ]);
  people.getParticipant({});
  expect(al.events()).toMatchObject([
    ['onParticipantMgr_ErrorOccurred', { labelKey: 'MISSING_PARTICIPANT_PARAMETER' }],
  ]);
});

test('a colleague is found by what he was asked for with, and needs no phone on his desk', async () => {
  const { people: staff, web } = al.company;
  for (const login of ['dee', 'eva']) staff.hire(login, { officePhone: '' });
  const [dee, eva] = ['dee@example.com', 'eva@example.com'];
  for (const userid of [dee, eva]) people.getParticipant({ userid });
  await seconds(1);
  expect([dee, eva].map((userid) => people.getInfoParticipant(userid)?.id)).toEqual([dee, eva]);
  // From here on the directory gives Bo's profile whatever it is asked. Neither '4711' nor the
  // Boss address occurs in that answer, so they can lead to him only if the text he was asked for
  // with is kept as a key.
  web.soap('ZukContactProfile', 'getContactProfile', { loginName: 'bo', officePhone: '5001', email: BO });
  for (const text of ['4711', 'Boss@example.com']) people.party(text);
  await seconds(1);
  const bo = people.getInfoParticipant(BO);
  // Needed before the comparison below, which would also hold if all three lookups gave undefined.
  expect(bo?.type).toBe('USER');
  expect(['4711', 'boss@example.com'].map((text) => people.getInfoParticipant(text))).toEqual([bo, bo]);
});

test('a favourite who comes with a number that only the directory knows is looked for once', async () => {
  const { buddies } = al.root.getProtectedObject('core') as CCoreLibrary;
  buddies.addUsers([{ userid: BO, type: 'user' }]);
  al.company.web.soap('ZukContactProfile', 'getContactProfile', { loginName: 'bo', officePhone: '5001', email: BO });
  await seconds(1);
  people.party('4711');
  await seconds(1);
  // This also empties the list of events. The last expectation therefore covers only the second
  // `party('4711')`, which has to find the favourite without telling the host anything.
  expect(heard().at(-1)).toEqual(['participantUpdate', BO, 'USER']);
  expect(people.party('4711')).toMatchObject({ userid: BO, isFavourite: true });
  expect(heard()).toEqual([]);
});

test('a login that nobody has leads to nobody, though it is an extension', async () => {
  // Both sign-ins of this test share the company and the folder, so the second one finds what the
  // first has stored.
  const options = { company: al.company, folder: newFolder() };
  await start(options);
  people.party('5001');
  await seconds(1);
  al.events();
  const found = vi.fn();
  const stranger = { type: 'UNKNOWN', login: '5001', userid: undefined, phoneNumber: undefined };
  // The first round creates the stranger, with one add and two updates. The second finds him
  // settled and raises nothing.
  for (const events of [['participantAdd', 'participantUpdate', 'participantUpdate'], []]) {
    // '5001' is Bo's extension, and he is known by now. The domain marks the text as a login, so
    // it must not be taken for the number and lead to him.
    people.getParticipant({ login: '5001@localdomain' }, undefined, found);
    await seconds(1);
    expect(heard().map(([event]) => event)).toEqual(events);
    expect(people.party('5001@localdomain')).toMatchObject(stranger);
  }
  // One call for two rounds: the callback is for an answer that has to be waited for, and in the
  // second round there is nothing to wait for.
  expect(found.mock.calls).toMatchObject([[stranger]]);
  await start(options);
  // The extension still leads to Bo after the restart, so the stranger of the same text hasn't
  // taken his place in the store.
  expect(people.getInfoParticipant('5001')?.login).toBe('bo');
});

test('whom the directory could not tell is asked for again, and a stranger is not', async () => {
  const { web } = al.company;
  const answer = vi.fn((): Refusal => new Refusal('ERROR_SERVICE_UNAVAILABLE', 'later'));
  const found = vi.fn();
  const ask = async () => {
    // The mock counts over the whole test, so `ask` gives the difference: how often the directory
    // was asked in this round, by `getParticipant` and by `party` together.
    const before = answer.mock.calls.length;
    people.getParticipant({ userid: 'Zoe@example.com' }, undefined, found);
    await seconds(1);
    people.party('zoe@example.com');
    await seconds(1);
    return answer.mock.calls.length - before;
  };
  web.soap('ZukContactProfile', 'getContactProfile', answer);
  // An unavailable service says nothing about the person, so both lookups go out. The callback
  // still gets a record, of type UNKNOWN, and isn't left waiting.
  expect(await ask()).toBe(2);
  expect(found.mock.lastCall).toMatchObject([{ type: 'UNKNOWN', userid: 'zoe@example.com' }]);
  answer.mockReturnValue(new Refusal('ERROR_UNKNOWN_CONTACT', 'nobody'));
  // "Unknown contact" is a real answer and is kept. In the first round `getParticipant` asks once
  // more and `party` relies on the answer (1); in the second nobody asks (0).
  expect([await ask(), await ask()]).toEqual([1, 0]);
  // Refused searches must clear their pending entries too, or these people would count as being
  // looked for.
  expect(people.pendingParticipants).toEqual({});
});

// A row gives what is asked, some fields of the record, and the exact list of events. The
// signed-in user and the guest get no add: he is told of only by the answer to the request, and
// for the guest there is no event at all.
test.each<[name: string, asked: PartyIdentity, expected: Partial<CParticipant>, events: string[][]]>([
  [
    'the anonymous caller',
    { phoneNumber: 'Anonymous' },
    { type: 'ANONYMOUS', userid: 'anonymous', phoneNumber: 'anonymous' },
    [
      ['participantAdd', 'anonymous', 'ANONYMOUS'],
      ['participantGet', 'anonymous', 'ANONYMOUS', 'r'],
    ],
  ],
  [
    'the user himself',
    { userid: 'AL@example.com' },
    { type: 'USER', userid: 'al@example.com', login: 'al' },
    [['participantGet', 'al@example.com', 'USER', 'r']],
  ],
  [
    'a guest of a conference',
    { userid: 'Zoe@x.temp' },
    { type: 'GUEST_USER', userid: 'zoe@x.temp', id: 'zoe@x.temp' },
    [],
  ],
  [
    'a SIP address elsewhere',
    { phoneNumber: 'sip:5001@other.example.com', type: 'EXTERNAL', nickname: 'Bob' },
    { type: 'EXTERNAL_PUBLIC', userid: 'sip:5001@other.example.com', nickname: 'Bob' },
    [
      ['participantAdd', 'sip:5001@other.example.com', 'EXTERNAL_PUBLIC'],
      ['participantGet', 'sip:5001@other.example.com', 'EXTERNAL_PUBLIC', 'r'],
    ],
  ],
  [
    'a conference bridge',
    { phoneNumber: '5900' },
    { type: 'SERVICE', userid: '5900', canonicalNumber: '5900', lastName: '' },
    [
      ['participantAdd', '5900', 'SERVICE'],
      ['participantUpdate', '5900', 'SERVICE'],
      ['participantGet', '5900', 'SERVICE', 'r'],
    ],
  ],
])('%s is known without asking anybody', (_name, asked, expected, events) => {
  const bridge = { phone: '5900', format: 'PHONE', name: 'Paris', language: 'fr' } as const;
  // Set before the question is put, since this list is what makes '5900' a conference bridge. The
  // other rows don't depend on it.
  al.root.systemManager.systemParameters.invitationPhones = [bridge];
  // Nothing is awaited between the question and the expectations, so the type has to follow from
  // what is asked and what is already known.
  expect(people.getParticipant(asked, 'r')).toMatchObject(expected);
  expect(heard()).toEqual(events);
});

test('the host hears once of whoever is described, with all that is known of him', () => {
  const numbers = { canonicalNumber: '+1', companyMobile: '+2' };
  const names = { userid: 'ann@x.org', email: 'Ann@x.org', login: 'ann', type: 'SERVICE', jobTitle: '' };
  // The values are chosen to be changed on the way out: 'x|busy' becomes the presence 'busy', '/a'
  // gets the server's address in front, and an empty job title is left out. The note isn't passed
  // on.
  const json = people.serializeParticipant({
    ...names,
    ...numbers,
    imgSrc: '/a',
    basicPresence: 'x|busy',
    userNote: 'hi',
  });
  expect(json).toEqual({
    ...numbers,
    ...names,
    jobTitle: undefined,
    imgSrc: 'https://uc.example.com/a',
    isFavourite: false,
    presence: 'busy',
    imCapabilities: { imQOR: false },
    emailList: [{ email: 'Ann@x.org', type: 'business' }],
    phoneNumberList: [{ number: '+1', type: 'business', main: true }],
    mobileNumberList: [{ number: '+2', type: 'business' }],
    sharingCapability: false,
  });
  // Another number but the same user id. One key that the host has been told of is enough to count
  // as known, so no second add follows.
  people.serializeParticipant({ phoneNumber: '1', userid: 'ann@x.org' });
  // The description without any key is serialized first and the events are read after it, so the
  // single add stands for all three calls.
  expect([people.serializeParticipant({}), heard()]).toEqual([undefined, [['participantAdd', 'ann@x.org', 'SERVICE']]]);
});

test('nothing is left for another user, and everything comes back with the first', async () => {
  for (const text of ['5001', '0891234567', 'Zoe@x.temp', 'sip:1@other.example.com']) people.party(text);
  await seconds(1);
  // The two maps and the local participant are taken before the user changes. The checks below
  // thus show that these same objects are emptied and refilled, and that whoever holds them isn't
  // left with old data.
  const { participantsInfoByPhoneNumber: byNumber, participantsInfoByUserid: byUserId, localParticipant } = people;
  const bo = { ...people.getInfoParticipant('5001'), wasUsed: undefined };
  const known = Object.keys(byUserId);
  // The four asked for above, and two that are there for any user: the anonymous caller and the
  // company's own bridge.
  expect(known).toHaveLength(6);
  const change = async (user: string) => {
    al.root.connectManager.logout();
    // The logout gets a second to finish before the next user signs in.
    await seconds(1);
    await logIn(al.root, user);
  };
  await change('cy');
  const companyBridge = 'sip:conf@uc.example.com';
  expect([Object.keys(byNumber), Object.keys(byUserId), people.additionalNumbers]).toEqual([
    ['anonymous', companyBridge],
    ['anonymous', companyBridge],
    {},
  ]);
  expect(people.localParticipant).toBe(localParticipant);
  expect(localParticipant).toMatchObject({ participant: { userid: 'cy@example.com' }, mainDevice: 'desk3' });
  al.events();
  people.party('5001');
  // Two events, as for somebody new: what the host was told under the former user no longer
  // counts.
  expect(heard()).toHaveLength(2);
  await change('al');
  // The guest, whose address ends in '.temp', is the only one who doesn't come back.
  expect(Object.keys(byUserId).sort()).toEqual(known.filter((userid) => !userid.endsWith('.temp')).sort());
  const { collaborationId: _, ...stored } = bo;
  expect(people.getInfoParticipant('5001')).toMatchObject({ ...stored, imCapabilities: { imMain: BO } });
});

test('what others learn of somebody is added to his record, and told once', async () => {
  people.party('0891234567');
  await seconds(1);
  al.events();
  const learn = (info: object) => {
    // The second argument names the field by which the record is found. `learn` gives the number
    // of events that the news has caused.
    people.updateParticipant({ phoneNumber: '0891234567', ...info }, 'phoneNumber');
    return heard().length;
  };
  const news = { firstName: 'Ann', lastName: 'Lee', type: 'EXTERNAL', displayName: 'Ann L.' };
  // The same news again changes nothing. The third piece is poorer than what is known: no type, no
  // first name, and a last name that is only the number with a space in it. It must neither
  // overwrite 'Ann Lee' nor be told.
  expect([learn(news), learn(news), learn({ type: 'UNKNOWN', firstName: '', lastName: '089 123' })]).toEqual([1, 0, 0]);
  const ann = people.getInfoParticipant('0891234567');
  expect(ann).toMatchObject({ firstName: 'Ann', lastName: 'Lee', type: 'EXTERNAL', nickname: 'Ann L.', imgSrc: '' });
  expect(people.updatePhoto({ userid: '0891234567', avatar: '/ann.png' })).toBe(ann);
  expect(al.events()[0]).toMatchObject({ 1: { participant: { imgSrc: 'https://uc.example.com/ann.png' } } });
  // News about the signed-in user doesn't touch his own record: he stays 'Al'.
  people.updateParticipant({ userid: 'al@example.com', firstName: 'X' }, 'userid');
  expect(people.localParticipant.participant?.firstName).toBe('Al');
  // What is still asked about somebody who goes doesn't bring him back.
  Object.assign(ann ?? {}, { canonicalNumber: undefined });
  learn({});
  // Removed without a pause after `learn`, so that an answer still under way comes in during the
  // second below, when the record is already gone.
  people.removeLocalInformation({ phoneNumber: '0891234567' });
  await seconds(1);
  expect(people.getInfoParticipant('0891234567')).toBeUndefined();
});

test('a favourite is made of his contact, and takes the place of whom was kept', async () => {
  const { buddies } = al.root.getProtectedObject('core') as CCoreLibrary;
  // Bo gets an ordinary record first, which the favourite then has to replace; asking for his
  // login at the end shows that it did.
  people.party(BO);
  buddies.addUsers([
    { userid: BO, type: 'user' },
    { userid: '0891', alias: 'Dentist', type: 'phone' },
    { userid: 'ann@x.org', alias: 'Ann [tel:0892]', type: 'external' },
  ]);
  await seconds(1);
  const dentist = buddies.getUser('0891');
  // Set on the contact itself, so that the speed dial can be found by address as well, whatever
  // the case of the letters.
  if (dentist) dentist.email = 'Dent@x.org';
  expect(people.getFavourite('BO@example.com')).toMatchObject({
    type: 'USER',
    id: '5001',
    isFavourite: true,
    login: 'bo',
  });
  const speedDial = { type: 'SPEED_DIAL', id: '0891', phoneNumber: '0891', nickname: 'Dentist' };
  expect(people.getFavourite('dent@x.org')).toMatchObject(speedDial);
  expect(people.getFavourite('0891', 'phoneNumber')).toMatchObject(speedDial);
  // The alias 'Ann [tel:0892]' is taken apart: 0892 becomes a number that she is found by, and
  // only 'Ann' is left as the nickname.
  expect(people.party('0892')).toMatchObject({ type: 'FEDERATED_USER', userid: 'ann@x.org', nickname: 'Ann' });
  expect([people.getFavourite('BO', 'loginName'), people.getFavourite(' '), people.getFavourite('4711')]).toEqual([
    null,
    null,
    null,
  ]);
  // The favourites are listed by their number where they have one, so Ann stands under '0892' and
  // not under her address.
  expect(Object.keys(people.getFavouriteParticipants())).toEqual(['5001', '0891', '0892']);
  expect(people.party('bo')?.isFavourite).toBe(true);
  // Empty and null fields are passed over, and a miss doesn't end the search: 'x@y' is nobody's
  // but the second address is Bo's, and '4711' is nobody's but '0891' is the dentist's.
  const users = [
    { mails: ['x@y', 'BO@example.com'], phoneNumbers: null },
    { userId: '', mails: null, phoneNumbers: ['4711', '0891'] },
    { mails: null, phoneNumbers: null },
  ];
  const contacts = users.map((user) => al.root.getContactFromZukUser(user));
  expect(contacts).toMatchObject([{ login: 'bo' }, { nickname: 'Dentist' }, null]);
});

// `atOnce` is what the call returns, and `later` what the callback gets. Without `later` the
// callback must not be called; null means that it is called with undefined, because nobody was
// found.
test.each<[name: string, entry: CallEntry, atOnce: object | undefined, later?: object | null]>([
  [
    'a colleague who is known, though the number is somebody else’s',
    { userId: 'BO@example.com', phoneNumbers: ['0891'] },
    { type: 'USER', login: 'bo' },
  ],
  ['whose number it is', { mails: ['zoe@x.org'], phoneNumbers: ['5001'] }, { type: 'USER', login: 'bo' }],
  [
    'who is meant, at his first number, though the second one is somebody else’s',
    { mails: ['zoe@x.org'], phoneNumbers: ['0891234567', '5001'] },
    { userid: 'zoe@x.org', phoneNumber: '0891234567' },
  ],
  [
    "a colleague's mobile, under his name",
    { phoneNumbers: ['000491701'], firstName: 'X' },
    { phoneNumber: '000491701', firstName: 'Bo', lastName: 'Ek', imgSrc: 'https://uc.example.com/photos/bo' },
  ],
  [
    'a colleague whom the directory has to find',
    { login: 'cy', imgSrc: 'cy.png' },
    { type: 'PENDING', login: 'cy' },
    { type: 'USER', userid: 'cy@example.com' },
  ],
  [
    'a number outside, with what the entry knows',
    { phoneNumbers: ['0891234567'], lastName: 'Lee', userid: 'x' },
    { type: 'PENDING', phoneNumber: '0891234567' },
    { type: 'UNKNOWN', lastName: 'Lee' },
  ],
  ['nobody, where a login is a stranger', { login: 'who' }, { type: 'PENDING' }, null],
  ['nobody, where there is nothing to call', { login: 'bo2', phoneNumbers: [] }, undefined],
])('to be called: %s', async (_name, entry, atOnce, later) => {
  // These three are settled beforehand, so that the rows can tell a known party from one that the
  // directory still has to find.
  for (const text of ['5001', '0891', 'zoe@x.org']) people.party(text);
  await seconds(1);
  const found = vi.fn();
  const party = people.getParticipantToPassA_Call(entry, found);
  if (atOnce) expect(party).toMatchObject(atOnce);
  else expect(party).toBeUndefined();
  await seconds(1);
  // Turns the null of the table into the undefined that the callback really gets.
  expect(found.mock.calls).toMatchObject(later === undefined ? [] : [[later ?? undefined]]);
  expect(people.getParticipantToPassA_Call({ userid: 'somebody@else' })).toBeUndefined();
});

test.each([
  ['a favourite', ['cy']],
  ['somebody else', []],
])('a colleague is called at his new desk though %s has the number of his card', async (_who, contacts) => {
  const { company } = al;
  // Bo moves to 4001 and Cy takes over 5001, the number that Bo's card still shows. Dee has Cy
  // among her contacts in one row and nobody in the other.
  company.people.hire('bo', { officePhone: '4001' });
  company.people.hire('cy', { officePhone: '5001' });
  company.people.hire('dee', { contacts });
  await start({ company, login: 'dee' });
  people.party('5001');
  await seconds(1);
  // The premise of the test: the old number already leads to Cy, so going by the number alone
  // would call the wrong colleague.
  expect(people.party('5001')?.login).toBe('cy');
  const call = async (entry: CallEntry) => {
    const found = vi.fn();
    const party = people.getParticipantToPassA_Call(entry, found);
    await seconds(1);
    return [party?.phoneNumber, found.mock.calls[0]?.[0]?.phoneNumber];
  };
  const card = { userid: BO, phoneNumbers: ['5001'] };
  // The number counts only where the directory takes its time.
  expect([await call(card), await call(card)]).toEqual([
    ['5001', '4001'],
    ['4001', undefined],
  ]);
  // Somebody who is no colleague is called at the number.
  expect(await call({ userid: 'zoe@x.org', phoneNumbers: ['5001'] })).toEqual(['5001', '5001']);
});

test('a failure of whoever waits for the party to call is told as one of the call', async () => {
  // The callback runs only when the directory has answered, after the call has returned, so its
  // error can't reach the caller and is told as an event.
  people.getParticipantToPassA_Call({ login: 'cy' }, () => {
    throw new Error('why');
  });
  await seconds(1);
  const error = { calledApi: expect.stringContaining('createAudioCall') };
  expect(al.events().at(-1)).toMatchObject(['onParticipantMgr_ErrorOccurred', error]);
});

test('on the web a number is taken as it is, also one inside the company', async () => {
  const web = await startSignedIn('participantManager', { frontEnd: { zukAccess: 'ui_web_mw', managersToStart: [] } });
  const { participantManager } = web.root;
  expect(participantManager.isKVPhoneNumber('5001')).toBe(true);
  // In the sessions above 5001 is Bo's extension. Here it is UNKNOWN straight away, never PENDING,
  // with the number itself as the user id.
  expect(participantManager.party('5001')).toMatchObject({ type: 'UNKNOWN', userid: '5001' });
});

test('who is removed is gone under every key, and from the store', async () => {
  for (const text of ['5001', '0891234567']) people.party(text);
  await seconds(1);
  people.removeLocalInformation({ phoneNumber: '5001' });
  // Three keys of Bo and one of somebody else, whose record has to outlast the removal.
  const found = () => ['5001', BO, 'bo', '0891234567'].map((text) => !!people.getInfoParticipant(text));
  expect(found()).toEqual([false, false, false, true]);
  // Reads the stored people back in. Had Bo been removed from memory alone, he would be found
  // again after this.
  people.restoreLocalInformation(() => {}, undefined);
  await seconds(1);
  expect(found()).toEqual([false, false, false, true]);
});

test("a favourite's stored details are completed, and he stays the contact that he is", async () => {
  const { buddies } = al.root.getProtectedObject('core') as CCoreLibrary;
  buddies.addUsers([{ userid: 'ann@x.org', alias: 'Ann [tel:0892]', type: 'external' }]);
  await seconds(1);
  const learn = (info: object) => people.updateFavourite({ userid: 'ann@x.org', ...info });
  // None of these says anything new: the address in other letters, the alias or the number in
  // place of a last name, and nothing at all. False means that the contact was left as it is.
  expect([{ userid: 'Ann@x.org' }, { lastName: 'Ann [tel:0892]' }, { lastName: '0892' }, {}].map(learn)).toEqual([
    false,
    false,
    false,
    false,
  ]);
  expect([learn({ lastName: 'Lee' }), people.updateFavourite({ phoneNumber: '4711' })]).toEqual([true, false]);
  await seconds(1);
  // The learned last name is added to the contact, while its type and its alias, which holds the
  // number, stay as they were.
  expect(buddies.getUser('ann@x.org')).toMatchObject({ type: 'external', alias: 'Ann [tel:0892]', lastName: 'Lee' });
  expect(people.getFavourite('0892', 'phoneNumber')).toMatchObject({ type: 'FEDERATED_USER', lastName: 'Lee' });
});
