/*
 * Plays a host and its session server against each other to check what favourites do to lookups
 * and events: who a number or address leads to, and what the host is told, as contacts are added,
 * moved, renamed or removed. A fresh sign-in precedes each test, and `start` puts its result into
 * two shared variables, so a test that signs in again goes on with the new session under the same
 * names. Most steps change the directory or push a server message, let simulated time pass with
 * `seconds`, and then look at the synchronous lookups or at `heard()`. Reading the events empties
 * them, so what a test expects is what has come since the last reading.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Reply } from '../../../../../dev/server';
import {
  newFolder,
  type SignedIn,
  type StartOptions,
  seconds,
  startSignedIn,
} from '../../../../../dev/testing/middleware';
import type { CUser } from '../../../infrastructure/model/contacts';
import type { ParticipantInfo } from '../participant';

/**
 * Both variables are replaced by `start`. Helpers that use `people` inside a function see the
 * session that is current when they are called, but a `company` or `session` taken out beforehand
 * stays that of the sign-in it came from, unless the same company is handed on in the options.
 */
let al: SignedIn;
let people: SignedIn['root']['participantManager'];

async function start(options: StartOptions = {}): Promise<void> {
  al = await startSignedIn('participantManager', options);
  people = al.root.participantManager;
  // Makes x.org a federated domain, which decides in `#onRequest` whether a stranger's request
  // reaches the host. The later call of `al.events()` throws away what the sign-in itself has
  // told, so that `heard()` begins with the test's own doings.
  al.company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  await seconds(1);
  al.events();
}
beforeEach(() => start());

interface Told extends Record<string, unknown> {
  participant?: ParticipantInfo;
}

/** What the host hears of favourites: the occurrence, why, and for which request, with who it is about. */
const heard = () =>
  al.events().map(([name, data]) => {
    const { participant, from, requestId, labelKey } = data as Told;
    const { userid, phoneNumber, type, isFavourite } = participant ?? {};
    // Empty parts vanish from the first text, but from the row below only `undefined` does:
    // `false` and an empty string stay. Positions therefore shift when somebody has no phone
    // number. A colleague without one gives four entries, with the type third; with a number there
    // are five, and the type is fourth.
    const about = [name.replace('onParticipantMgr_', ''), from, requestId, labelKey].filter(Boolean).join(' ');
    return [about, userid, phoneNumber, type, isFavourite].filter((text) => text !== undefined);
  });

const BO = 'bo@example.com';

test('a favourite is found by what the host knows, changes, goes, and comes back after a restart', async () => {
  const folder = newFolder();
  await start({ folder });
  const { company } = al;
  people.createFavourite({ login: 'x', phoneNumber: '5001', jobTitle: 'Clerk' }, 'r');
  await seconds(1);
  expect(heard().slice(0, 2)).toEqual([
    ['participantAdd addedFavourite r', BO, 'USER', true],
    ['participantUpdate updatedFavourite', BO, '5001', 'USER', true],
  ]);
  expect(people.party('000491701')).toMatchObject({ userid: BO, isFavourite: true });
  const bo = people.library.buddies.getUser(BO) as CUser;
  bo.alias = 'Bobby';
  people.library.buddies.modifyUser(bo);
  // The alias is emptied again right after the call, yet 'Bobby' is expected a second later. The
  // name has to arrive by way of `modifyUser`, not by being left on this object.
  bo.alias = '';
  await seconds(1);
  expect(people.getFavourite(BO)).toMatchObject({ nickname: 'Bobby', jobTitle: 'Clerk' });

  // The folder and the company are both handed on: without the company the server would not know
  // bo as a contact, and without the folder nothing kept locally would outlast the restart.
  await start({ folder, company });
  expect(people.getFavourite(BO)).toMatchObject({ nickname: 'Bobby', jobTitle: 'Clerk', phoneNumber: '5001' });
  people.deleteFavourite({ phoneNumber: '5001' }, 'd');
  await seconds(30);
  // One event is enough for a colleague. `#remove` keeps him at once under his own keys, whereas a
  // speed dial or an outsider is converted to a dialled number first and announced a second time.
  expect(heard()).toEqual([['participantUpdate deletedFavourite d', BO, '5001', 'USER', false]]);
  expect(people.party(BO)).toMatchObject({ type: 'USER', isFavourite: false, canonicalNumber: '5001' });
});

test.each([
  ['one by one', (reply: Reply) => reply],
  ['all at once', atOnce],
])(
  'the desk number that a favourite has given up while the app was closed is gone, where he is told %s',
  async (_name, told) => {
    const folder = newFolder();
    await start({ folder });
    const { company } = al;
    people.createFavourite({ type: 'USER', userid: BO, phoneNumber: '5001' });
    await seconds(1);
    // The desk phone goes between two sessions, so no change is pushed to a running app. The new
    // sign-in has to notice that the number it kept is out of date.
    company.people.hire('bo', { officePhone: '' });
    // The handler is bound before it is replaced; the wrapper would otherwise call itself without
    // end. It hands the request on untouched and swaps only the reply, whose lines then come
    // singly or bundled.
    const handle = company.handle.bind(company);
    company.handle = (request, reply) => handle(request, told(reply));
    await start({ folder, company });
    const card = people.serializeParticipant(people.getFavourite(BO) ?? undefined);
    expect(card).toMatchObject({ login: 'bo', mobileNumberList: [{ number: '+491701' }] });
    // Searching the whole serialized card also catches the number in its canonical or dialable
    // form, which `#favouriteOf` has to empty together with the desk number.
    expect(JSON.stringify(card)).not.toContain('5001');
  },
);

/** Lines that come together, as they do over a network, are heard before the store answers. */
function atOnce(reply: Reply): Reply {
  const pieces: unknown[] = [];
  const write = (piece: string | Uint8Array) => {
    // `push` returns the new length, so only the first piece of a batch starts a timer. Three
    // writes in a row return 1, 2 and 3: one timer, and one write of the joined text. `splice(0)`
    // empties the list, so the next piece counts as the first again.
    if (pieces.push(piece) === 1) setTimeout(() => reply.write(pieces.splice(0).join('')));
  };
  return { ...reply, write };
}

test("a favourite's other numbers stay his when he moves, and never lead to who gets his desk", async () => {
  const { company } = al;
  // Moves bo in the directory first and lets the app look there before the server's message
  // arrives. With an empty number there is nothing to look up by, so his address is used instead.
  const move = async (officePhone: string) => {
    company.people.hire('bo', { officePhone });
    // The directory may know first.
    people.party(officePhone || BO);
    await seconds(1);
    company.session.pushTo('al', 'UpdateBuddyData', BO, 'wuz', `officePhone=${officePhone}`);
    await seconds(1);
  };
  const numbers = ['4001', '5001', '000491701', '000491702'];
  const holders = () => numbers.map((number) => people.getInfoParticipant(number)?.login);
  people.createFavourite({ type: 'USER', userid: BO, phoneNumber: '5001' });
  company.people.hire('cy', { companyMobile: '+491702' });
  people.party('5002');
  await seconds(1);
  await move('4001');
  company.people.hire('dee', { officePhone: '5001' });
  people.party('5001');
  await seconds(1);
  // Bo has left 5001 for 4001 and taken his mobile 000491701 along, while dee now has 5001. After
  // the next move he has no desk at all: 4001 leads to nobody, but the mobile must still lead to
  // him.
  expect(holders()).toEqual(['bo', 'dee', 'bo', 'cy']);
  await move('');
  expect(holders()).toEqual([undefined, 'dee', 'bo', 'cy']);
});

test.each([
  ['a colleague', ['bo']],
  ['another favourite', ['bo', 'cy']],
])("the mobile of %s who has got a favourite's desk doesn't go with him", async (_who, contacts) => {
  const { company } = al;
  company.people.hire('cy', { companyMobile: '+491702' });
  company.people.hire('dee', { contacts });
  await start({ company, login: 'dee' });
  people.party('5002');
  company.people.hire('bo', { officePhone: '4001' });
  company.people.hire('cy', { officePhone: '5001' });
  people.getZUKParticipant('cy@example.com', 'userid');
  // The order matters: cy's arrival at 5001 is told a second before bo's departure from it, so for
  // a while both claim that number. When bo then moves to 4001, whatever points to 5001 may belong
  // to cy, and his mobile must not be redirected along with bo's.
  company.session.pushTo('dee', 'UpdateBuddyData', 'cy@example.com', 'wuz', 'officePhone=5001');
  await seconds(1);
  company.session.pushTo('dee', 'UpdateBuddyData', BO, 'wuz', 'officePhone=4001');
  await seconds(1);
  expect(people.getInfoParticipant('000491702')?.login).toBe('cy');
});

test.each([
  ['a favourite', { contacts: ['bo'] }],
  ['somebody else', {}],
])("the mobile of a colleague doesn't lead to %s who gets his desk", async (_who, user) => {
  const { company } = al;
  company.people.hire('cy', { companyMobile: '+491702' });
  company.people.hire('dee', { contacts: [], ...user });
  await start({ company, login: 'dee' });
  people.party('5002');
  await seconds(1);
  expect(people.getInfoParticipant('000491702')?.login).toBe('cy');
  company.people.hire('cy', { officePhone: '4002' });
  company.people.hire('bo', { officePhone: '5002' });
  company.session.pushTo('dee', 'UpdateBuddyData', BO, 'wuz', 'officePhone=5002');
  people.getZUKParticipant(BO, 'userid');
  await seconds(1);
  expect(people.getInfoParticipant('5002')?.login).toBe('bo');
  // This leaves open whether the mobile still leads to cy or to nobody for now. What must not
  // happen is that it follows the desk number 5002 to bo.
  expect(people.getInfoParticipant('000491702')?.login).not.toBe('bo');
});

test.each([
  ['leads to him again, though the phone has met who shares his desk', '+491703', 'bo'],
  ['that has passed to a colleague stays the colleague’s', '+491701', 'cy'],
])("a favourite's mobile %s", async (_name, companyMobile, owner) => {
  const { company } = al;
  people.createFavourite({ type: 'USER', userid: BO, phoneNumber: '5001' });
  await seconds(1);
  company.people.hire('cy', { companyMobile });
  company.people.hire('dee', { officePhone: '5001' });
  for (const userid of ['dee@example.com', 'cy@example.com']) people.party(userid);
  await seconds(1);
  // These pushes touch the first name and no number. Going through them twice shows that the owner
  // of the mobile doesn't flip when the favourite is processed again, whether the number is still
  // his or has passed to cy.
  for (const name of ['Bo', 'Bob']) {
    company.session.pushTo('al', 'UpdateBuddyData', BO, 'wuz', `firstName=${name}`);
    await seconds(1);
  }
  expect(people.getInfoParticipant('000491701')?.login).toBe(owner);
});

test.each([
  ['a favourite', 'has given up', ['bo'], ''],
  ['a favourite', 'has changed', ['bo'], '+491709'],
  ['a colleague', 'has given up', [], ''],
  ['a colleague', 'has changed', [], '+491709'],
])("the company mobile that %s %s isn't his any more, also where its dialled form comes late", async (...given) => {
  const [, , contacts, companyMobile] = given;
  const { company } = al;
  company.people.hire('dee', { contacts });
  await start({ company, login: 'dee' });
  people.party(BO);
  await seconds(1);
  const change = (mobile: string, text: string) => {
    company.people.hire('bo', { companyMobile: mobile });
    company.session.pushTo('dee', 'UpdateBuddyData', BO, 'wuz', `companyMobile=${mobile}`);
    people.getZUKParticipant(text, text === BO ? 'userid' : 'phoneNumber');
  };
  const owners = () =>
    ['000491701', '000491705', '000491709'].map((number) => people.getInfoParticipant(number)?.login);
  expect(owners()).toEqual(['bo', undefined, undefined]);
  // Holds back the answers about +491705, so its dialled form is still unknown when bo's mobile
  // changes again. By then the old number must already have stopped leading to him, which is why a
  // second later nobody is found under the three numbers.
  company.delayAnswers(5, ({ body }) => body.includes('+491705'));
  change('+491705', BO);
  await seconds(1);
  expect(owners()).toEqual([undefined, undefined, undefined]);
  change(companyMobile, '5001');
  await seconds(20);
  // The late answer has come in the meantime. It concerns a mobile that bo no longer has, so
  // 000491705 must stay without an owner; just the latest number, if there is one, leads to him.
  expect(owners()).toEqual([undefined, undefined, companyMobile ? 'bo' : undefined]);
});

test.each([
  ['a favourite', ['bo']],
  ['a colleague', []],
])('the company mobile of %s leads to him until he has another one, or moves without any', async (_who, contacts) => {
  const { company } = al;
  company.people.hire('bo', { companyMobile: '+49 170 12 34 56' });
  company.people.hire('dee', { contacts });
  await start({ company, login: 'dee' });
  people.party(BO);
  await seconds(1);
  // Both numbers end in 3456. Comparing no more than the last four digits would take the new
  // mobile for the old one and leave the old one in place.
  const owners = () => ['00049170123456', '00049160993456'].map((number) => people.getInfoParticipant(number)?.login);
  const change = (companyMobile: string, officePhone: string) => {
    company.people.hire('bo', { companyMobile, officePhone });
    const data = [`companyMobile=${companyMobile}`, `officePhone=${officePhone}`];
    company.session.pushTo('dee', 'UpdateBuddyData', BO, 'wuz', ...data);
    // When bo is no contact of dee's, the directory is asked for him explicitly. As a favourite he
    // has to be brought up to date by the server's message alone.
    if (!contacts.length) people.getZUKParticipant(BO, 'userid');
    return seconds(1);
  };
  expect(owners()).toEqual(['bo', undefined]);
  // The last four digits are his extension, as before.
  await change('+49160993456', '5001');
  expect(owners()).toEqual([undefined, 'bo']);
  await change('', '4001');
  expect(owners()).toEqual([undefined, undefined]);
});

test("a colleague who shares a favourite's desk phone stays known when that one's presence changes", async () => {
  const { company } = al;
  people.createFavourite({ type: 'USER', userid: BO, phoneNumber: '5001' });
  company.people.hire('cy', { officePhone: '5001' });
  await seconds(1);
  people.party('cy@example.com');
  await seconds(1);
  const cy = people.party('cy@example.com');
  // `#onChange` runs for any change of a contact, and `#favouriteOf` then drops the record that
  // was kept of him from before he was a favourite. Cy is kept with the same desk number 5001, so
  // the record must be recognised as another person's and survive. The `toBe` checks below demand
  // the very same object.
  company.session.pushTo('al', 'UpdateBuddy', BO, '1|busy', '', '');
  await seconds(1);
  expect(cy?.login).toBe('cy');
  for (const text of ['cy', 'cy@example.com']) expect(people.getInfoParticipant(text)).toBe(cy);
  expect(people.getInfoParticipant(BO)).toMatchObject({ isFavourite: true, presence: 'busy' });
});

test.each([
  ['another desk', '5001'],
  ['none', ''],
])('a colleague is called at his new desk once a favourite who had %s has got his former one', async (_had, before) => {
  const { company } = al;
  const CY = 'cy@example.com';
  company.people.hire('bo', { officePhone: before });
  company.people.hire('cy', { companyMobile: '+491702' });
  people.createFavourite({ type: 'USER', userid: BO });
  people.party(CY);
  await seconds(1);
  company.people.hire('cy', { officePhone: '5009' });
  company.people.hire('bo', { officePhone: '5002' });
  // Cy is still kept under 5002 when bo gets it. In `#favouriteOf` bo's former number, 5001 or
  // none, differs from 5002, so whoever is recorded there is asked for anew in the directory; that
  // is how cy's 5009 becomes known although no message speaks of him.
  company.session.pushTo('al', 'UpdateBuddyData', BO, 'wuz', 'officePhone=5002');
  await seconds(1);
  // He is known by his mobile all the time.
  expect([CY, '000491702', '5002'].map((text) => people.party(text)?.phoneNumber)).toEqual(['5009', '5009', '5002']);
  expect(people.party('5002')?.userid).toBe(BO);
});

test.each([
  ['a favourite and a colleague', ['bo']],
  ['two favourites', ['bo', 'cy']],
  ['two colleagues', []],
])('the mobiles of %s who share a desk phone lead to each, also once one has moved', async (_who, contacts) => {
  const { company } = al;
  company.people.hire('cy', { officePhone: '5001', companyMobile: '+491702' });
  company.people.hire('dee', { contacts });
  const owners = () => ['000491701', '000491702'].map((number) => people.getInfoParticipant(number)?.login);
  await start({ company, login: 'dee' });
  for (const userid of [BO, 'cy@example.com']) people.party(userid);
  await seconds(1);
  expect(owners()).toEqual(['bo', 'cy']);
  // Bo leaves the shared desk and eve takes his place, while cy stays at 5001. A mobile that is
  // tied to its owner by the desk number alone could now lead to the wrong one of three people, so
  // ownership is checked before and after the server tells of the move.
  company.people.hire('bo', { officePhone: '4001' });
  company.people.hire('eve', { officePhone: '5001' });
  // The directory may know first.
  for (const text of ['4001', 'eve@example.com']) people.party(text);
  await seconds(1);
  expect(owners()).toEqual(['bo', 'cy']);
  company.session.pushTo('dee', 'UpdateBuddyData', BO, 'wuz', 'officePhone=4001');
  await seconds(1);
  expect(owners()).toEqual(['bo', 'cy']);
  expect(people.getInfoParticipant('4001')?.login).toBe('bo');
});

test.each([
  ['a desk phone', { officePhone: '' }, 'cy@example.com'],
  ['an address', { email: '' }, '5002'],
])('a colleague without %s is known by his mobile, also after a restart', async (_what, missing, text) => {
  const { company } = al;
  const folder = newFolder();
  company.people.hire('cy', { ...missing, companyMobile: '+491702' });
  await start({ company, folder });
  // The lookup uses the key that cy still has: his address where the desk phone is missing, and
  // 5002 where the address is.
  people.party(text);
  await seconds(1);
  expect(people.party('000491702')?.login).toBe('cy');
  // The test looks nobody up after this sign-in until it asks for the mobile, so the link from
  // that number to cy has to come through the restart.
  await start({ company, folder });
  expect(people.party('000491702')?.login).toBe('cy');
});

test('a number that was both desk phone and mobile of a colleague leads to whoever gets it', async () => {
  const { company } = al;
  // With 5002 as desk phone and mobile at once, the number is both cy's main key and one of his
  // further numbers. When he changes both to 4002, each link has to go, or 5002 would still lead
  // to him instead of eve.
  company.people.hire('cy', { companyMobile: '5002' });
  people.party('5002');
  await seconds(1);
  company.people.hire('cy', { officePhone: '4002', companyMobile: '4002' });
  company.people.hire('eve', { officePhone: '5002' });
  people.party('eve@example.com');
  await seconds(1);
  expect(people.party('5002')?.login).toBe('eve');
});

test('a number is kept as a favourite, and becomes somebody met when it goes', async () => {
  // Meeting the dialled number first leaves a record under 000491234567. `#takeDialable` finds it
  // there and reports it as the old number, which is the reason for the `participantKeysChanged`
  // event after the favourite is added.
  people.party('000491234567');
  await seconds(1);
  al.events();
  people.createFavourite({ phoneNumber: '+491234567', nickname: 'Dentist' }, 'r');
  await seconds(1);
  const dentist = ['+491234567', '+491234567', 'SPEED_DIAL', true];
  expect(heard()).toEqual([
    ['participantAdd addedFavourite r', ...dentist],
    ['participantUpdate updatedFavourite', ...dentist],
    ['participantUpdate updatedFavourite', ...dentist],
    ['participantUpdate', ...dentist],
    // Whoever keeps something of the number as it was dialled finds it by the new one.
    ['participantKeysChanged r', '+491234567'],
  ]);
  expect(people.party('000491234567')).toMatchObject({ nickname: 'Dentist', canonicalNumber: '+491234567' });
  people.deleteFavourite({ phoneNumber: '+491234567' }, 'd');
  await seconds(1);
  const [number, gone] = ['000491234567', ['UNKNOWN', false]];
  // The first event still carries +491234567. Once the dialled form is known, user id and phone
  // number both become 000491234567, and the second and third events tell the host of the new
  // keys.
  expect(heard()).toEqual([
    ['participantUpdate deletedFavourite d', '+491234567', '+491234567', ...gone],
    ['participantUpdate deletedFavouriteDialable d', number, number, ...gone],
    ['participantKeysChanged d', number, number],
  ]);
  expect(people.party(number)).toMatchObject({ nickname: 'Dentist', isFavourite: false });
});

test.each([
  ['by number', [], '+49899009'],
  ['by address', ['home@x.org', 'zoe@x.org'], 'zoe@x.org'],
])(
  'whoever only the address book knows is found by all she has there, also as a favourite %s',
  async (_how, addresses, userid) => {
    const [home, mobile, newMobile] = ['00049899009', '000491709009', '000491709010'];
    // Deals the addresses out by position: the first becomes an e-mail of type 'work', the second
    // an instant messaging address of type -1. With no addresses, `slice` gives two empty lists.
    const [emails, ims] = ['work', -1].map((type, index) =>
      addresses.slice(index, index + 1).map((value) => ({ type, value })),
    );
    const setMobile = (value: string) => {
      const phoneNumbers = [
        { type: 'home', value: '+49 89 9009' },
        { type: 'mobile', value },
      ];
      Object.assign(al.host, { contacts: [{ rawId: '1', phoneNumbers, emails, ims }] });
    };
    // Collecting the user ids in a set checks several keys at once: one entry means that they lead
    // to the same person, and a key that finds nobody adds `undefined` as a second entry.
    const found = (number: string) =>
      new Set([home, number, ...addresses].map((text) => people.getInfoParticipant(text)?.userid));
    setMobile('+49 170 9009');
    people.party(home);
    await seconds(1);
    // The second round starts from what the first removal has left behind, so adding and removing
    // must restore the links to the mobile and the addresses completely.
    for (let round = 0; round < 2; round++) {
      expect(found(mobile)).toEqual(new Set([home]));
      people.createFavourite({ phoneNumber: home, userid: home });
      await seconds(1);
      expect(found(mobile)).toEqual(new Set([userid]));
      people.deleteFavourite({ userid });
      await seconds(1);
    }
    expect(found(mobile)).toEqual(new Set([home]));
    people.createFavourite({ phoneNumber: home, userid: home });
    await seconds(1);
    // Her former mobile may be anybody's.
    setMobile('+49 170 9010');
    await seconds(601);
    people.serializeParticipant(people.party(home));
    await seconds(1);
    expect(found(newMobile)).toEqual(new Set([userid]));
    expect(people.getInfoParticipant(mobile)).toBeUndefined();
  },
);

test('a favourite is found by his number, also where the address book has led from there to another one of his', async () => {
  const [home, mobile] = ['00049899009', '000491709009'];
  const phoneNumbers = [
    { type: 'home', value: '+49 89 9009' },
    { type: 'mobile', value: '+49 170 9009' },
  ];
  Object.assign(al.host, { contacts: [{ rawId: '1', phoneNumbers }] });
  people.party(home);
  await seconds(1);
  // The favourite is kept under the mobile, which the address book has so far led to the home
  // number. That link must not send a search for the mobile away from the favourite, and the home
  // number has to lead to him, too.
  people.createFavourite({ phoneNumber: '+49 170 9009' });
  await seconds(1);
  expect([home, mobile].map((text) => people.getInfoParticipant(text)?.isFavourite)).toEqual([true, true]);
});

test('what is kept of a dialled number is found by the favourite, also when that number has no canonical form', async () => {
  const number = '000491234567';
  people.storeLocalInformation(people.newParticipant(number, { phoneNumber: number }));
  // An empty canonical number is an answer, unlike `undefined`, at which `#takeDialable` gives up.
  // It logs an error but still goes on to announce the changed keys.
  al.company.web.soap('ZukNumbering', 'makeCanonicalPhoneNumber', { canonicalPhoneNumber: '' });
  people.createFavourite({ phoneNumber: '+491234567', nickname: 'Dentist' }, 'r');
  await seconds(1);
  expect(heard().at(-1)).toEqual(['participantKeysChanged r', '+491234567']);
});

test('somebody of another company is found by his address, and by his number in any form', async () => {
  const info = { userid: '0891', nickname: 'Ann', phoneNumber: '+33123456' };
  people.createFavourite({ ...info, imAddressList: [{ email: 'Ann@x.org', type: 'XMPP' }] }, 'r');
  await seconds(1);
  // The host described Ann with the user id 0891, but she is kept under her address in lower case.
  // Because the description's keys have changed, the host is told so right after the addition.
  expect(heard().slice(0, 2)).toEqual([
    ['participantAdd addedFavourite r', 'ann@x.org', '+33123456', 'FEDERATED_USER', true],
    ['participantKeysChanged r', 'ann@x.org', '+33123456'],
  ]);
  const found = ['ANN@x.org', '+33123456', '00033123456'].map((text) => people.party(text)?.nickname);
  expect(found).toEqual(['Ann', 'Ann', 'Ann']);
  people.deleteFavourite({ userid: 'ann@x.org' }, 'd');
  // The user wants Ann back at once.
  people.library.buddies.addUsers([{ userid: 'ann@x.org', alias: 'Ann [tel:+33123456]', type: 'external' }]);
  await seconds(1);
  // By the time the dialled number is known, Ann is a contact again. `#remove` checks this in its
  // callback and stops; otherwise it would turn the new favourite's number into a mere
  // acquaintance.
  expect(heard().map(([about]) => about)).not.toContain('participantAdd deletedFavouriteDialable d');
  expect(people.party('00033123456')).toMatchObject({ nickname: 'Ann', isFavourite: true });
});

test('many favourites keep no call waiting after a sign-in', async () => {
  const { company } = al;
  const numbers = Array.from({ length: 150 }, (_, index) => String(70_000 + index));
  for (const number of numbers) company.people.hire(`p${number}`, { companyMobile: `+49${number}` });
  people.library.buddies.addUsers([
    ...numbers.map((number) => ({ userid: `p${number}@example.com`, type: 'user' as const })),
    ...numbers.map((number) => ({ userid: `+33${number}`, type: 'phone' as const })),
  ]);
  await seconds(1);
  company.delayRequests(0.1);
  await start({ company });
  const dialable = vi.fn();
  // A single request made right after the sign-in has to be answered within 0.2 seconds although
  // 300 favourites have numbers to convert. This holds as long as `#convertNumber` lets those
  // without a request id wait.
  people.library.zukProtocol.makeDialable('+4930', dialable);
  await seconds(0.2);
  expect(dialable).toHaveBeenCalledWith('success', '0004930');
  await seconds(30);
  const found = ['0004970149', '0003370149'].map((number) => people.party(number)?.type);
  expect(found).toEqual(['USER', 'SPEED_DIAL']);
});

test('whoever has come as the network went is found by all his numbers after the break', async () => {
  const { company } = al;
  company.delayRequests(0.1);
  people.library.buddies.addUsers([
    { userid: BO, type: 'user' },
    { userid: '+4930', alias: 'Dentist', type: 'phone' },
  ]);
  // Requests are delayed by 0.1, so this wait is long enough for one but not for two in a row.
  // Whatever needs a second answer is still open when the network goes, and must be taken up again
  // after the break.
  await seconds(0.15);
  people.party('0004940');
  company.reachable = false;
  await seconds(20);
  company.reachable = true;
  await seconds(60);
  expect(['000491701', '0004930'].map((number) => people.party(number)?.nickname)).toEqual(['Bo Ek', 'Dentist']);
  expect(people.party('0004940')?.canonicalNumber).toBe('+4940');
});

test('a speed dial is found by its address without a look at each contact', async () => {
  const { buddies } = people.library;
  const { session } = al.company;
  const found = () => people.getFavourite('Lab@x.org')?.userid;
  session.pushTo('al', 'AddBuddy', BO, '', '~', 'contact');
  for (const number of ['0892', '0891']) session.pushTo('al', 'AddBuddy', number, 'Lab', '~', 'speed_dial');
  await seconds(1);
  expect(found()).toBeUndefined();
  for (const userid of ['0892', '0891']) {
    buddies.storeFavouritesLocalStorage({ userid, email: 'lab@X.org' });
    buddies.updateUserWithFavouritesLocalStorage(userid);
    await seconds(1);
    expect(found()).toBe(userid);
  }
  let looks = 0;
  // Counts how often bo's type is read. Going through the contacts at each of the 100 searches
  // would read it 100 times; at most one reading is allowed.
  Object.defineProperty(buddies.getUser(BO), 'type', { get: () => void looks++ });
  for (let meeting = 0; meeting < 100; meeting++) found();
  expect(looks).toBeLessThan(2);
  session.pushTo('al', 'DeleteBuddy', '0891');
  await seconds(1);
  expect(found()).toBe('0892');
});

test('the user is no favourite of his own, and a number is no name', async () => {
  const { session } = al.company;
  session.pushTo('al', 'AddBuddy', 'al@example.com', '', '~', 'contact');
  session.pushTo('al', 'AddBuddy', 'robot', 'R2', '~', 'machine');
  session.pushTo('al', 'AddBuddy', '0891', '+33 4 70', '~', 'speed_dial');
  await seconds(1);
  const added = heard().filter(([about]) => about === 'participantAdd addedFavourite');
  // The fourth entry is read although the rows differ in length: the robot has no phone number, so
  // `true` stands where the speed dial has its type.
  expect(added.map(([, userid, , type]) => [userid, type])).toEqual([
    ['robot', true],
    ['0891', 'SPEED_DIAL'],
  ]);
  session.pushTo('al', 'UpdateBuddy', '0891', '', '+33 4 71', '');
  await seconds(1);
  expect(al.events()).toMatchObject([[expect.anything(), { participant: { userid: '0891', nickname: '' } }]]);
});

test('colleagues may have the user as a contact, and the host decides on others', async () => {
  const { session } = al.company;
  const bo = await startSignedIn({ company: al.company, login: 'bo' });
  bo.root.participantManager.createFavourite({ type: 'USER', userid: 'al@example.com' });
  // The two strangers differ in their domain: x.org is federated, so the host is asked, while the
  // request from elsewhere.org is merely logged. Bo, a colleague with a login, is accepted without
  // asking and without becoming a contact in return.
  for (const userid of ['Eve@x.org', 'eve@elsewhere.org']) session.pushTo('al', 'NewBuddyRequest', userid, 'external');
  await seconds(10);
  expect(heard()).toEqual([
    ['participantAdd', 'Eve@x.org', 'NOT_PARTICIPANT', false],
    ['newFavouriteRequest', 'Eve@x.org', 'NOT_PARTICIPANT', false],
  ]);
  const answers = session.commands.filter(({ action }) => action === 'accept_buddy');
  expect(answers).toMatchObject([{ login: 'al', fields: { buddyid: BO, visibility: 'accept', add: 'false' } }]);
});

test("a colleague's presence reaches everybody who asks for it, and stays only where it is followed", async () => {
  const answered = vi.fn();
  people.getCollaborationPresence({ login: 'bo' }, 'p1');
  people.getCollaborationPresence({ login: 'bo' }, 'p2', answered);
  await seconds(1);
  const participant = { userid: BO, type: 'USER' };
  const told = al.events().filter(([name]) => name === 'onParticipantMgr_collaborationPresence');
  expect(told).toMatchObject([[expect.anything(), { requestId: 'p1', presence: 'online', participant }]]);
  const answer = { requestId: 'p2', presence: 'online', qadPresenceSimple: '1|online', participant };
  expect(answered.mock.calls).toMatchObject([[answer]]);

  const bo = people.party(BO);
  const { session } = al.company;
  const change = async (presence: string, nickname: string) => {
    session.pushTo('al', 'UpdateBuddy', BO, `1|${presence}`, nickname, '');
    await seconds(1);
    return [bo?.presence, bo?.nickname, heard().length];
  };
  // Without a subscription the new nickname is taken over, but the presence isn't kept and the
  // host hears nothing. Once bo is followed, 'away' is stored and announced once, and the empty
  // nickname leaves 'Bobby' as it is.
  expect(await change('busy', 'Bobby')).toEqual([undefined, 'Bobby', 0]);
  people._subscribePresence({ userid: BO, managerName: 'me' });
  await seconds(1);
  al.events();
  expect(await change('away', '')).toEqual(['away', 'Bobby', 1]);
  session.pushTo('al', 'UpdatePresence', BO, '_avatar=<status>/new.png</status>');
  await seconds(1);
  expect([bo?.imgSrc, heard().length]).toEqual(['/new.png', 1]);
});

test('a presence that the server does not know is an error of whoever has asked', async () => {
  people.party('5001');
  await seconds(1);
  al.events();
  al.company.people.delete('bo');
  people.getCollaborationPresence({ phoneNumber: '5001' }, 'p');
  await seconds(30);
  // The host asked by number, but `#onError` finds the request by the user id of the participant
  // noted with it. It also completes the request, so the long wait must bring no second error for
  // p.
  expect(heard()).toEqual([['ErrorOccurred p GLOBAL_QAD_ERROR']]);
});
