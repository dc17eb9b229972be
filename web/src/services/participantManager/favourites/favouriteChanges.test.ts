/*
 * Plays a signed-in user against the simulated company server and checks how favourites are added,
 * removed and answered. A test calls a method of the participant manager, lets time pass with
 * `seconds`, and then looks at the traces: the commands that reached the session server, the
 * questions put to the directory, the row stored locally and the errors told to the host. The
 * manager and the server come fresh from `beforeEach`. Time has to pass before the traces are
 * read, because the answers arrive after the call has returned.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { newFolder, type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { CGroup } from '../../../infrastructure/model/contacts';
import type { ParticipantInfo } from '../participant';

let al: SignedIn;
let people: SignedIn['root']['participantManager'];

beforeEach(async () => {
  al = await startSignedIn('participantManager');
  people = al.root.participantManager;
  al.company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  await seconds(1);
  // Reading the events also empties them. What the sign-in brought is dropped here, so that
  // `errors()` shows a test its own errors.
  al.events();
});

/** The labels of the errors that the host has heard of, with their comments. */
const errors = () =>
  al.events().flatMap(([name, data]) => {
    // The details are spread beside the label, which lets a test match `comment` at the same level
    // as `labelKey` and `requestId`.
    const { labelKey, requestId, middleWareInfo } = data as Record<string, never> & { middleWareInfo: object };
    return name === 'onParticipantMgr_ErrorOccurred' ? [{ labelKey, requestId, ...middleWareInfo }] : [];
  });
/**
 * Unlike the events, the commands stay where they are when read, so the count includes what a test
 * sent while it was preparing itself.
 */
const sent = (action: string) => {
  const commands = al.company.session.commands.filter((command) => command.action === action);
  return commands.map(({ fields: { action: _, ...fields } }) => fields);
};
/**
 * Works only after the test has spied on `asyncRetrieveContactProfile`; without the spy there is
 * no `mock` to read.
 */
const profilesAsked = () => vi.mocked(people.library.zukProtocol.asyncRetrieveContactProfile).mock.calls;

const entry = (number: string) => ({ number, type: 'other' });
const address = (email: string, type = 'other') => ({ email, type });

// `asked` lists the questions in their order, as value and kind. `sent` and `stored` name just the
// fields that matter, and further fields don't fail the row.
test.each<[name: string, info: ParticipantInfo, asked: string[], sent: object, stored?: object]>([
  [
    'a colleague',
    { type: 'USER', userid: 'BO@example.com', nickname: 'Bobby' },
    [],
    { buddyid: 'bo@example.com', alias: '', type: 'user' },
    { userid: 'bo@example.com', nickname: 'Bobby', type: 'contact' },
  ],
  [
    'somebody whom the directory knows as a colleague by his last address',
    { login: 'x', phoneNumber: ' 089 1234567 ', email: 'x@y', emailList: [address('cy@example.com')], photo: 'cy.png' },
    ['x LOGIN_NAME', 'x@y EMAIL', 'cy@example.com EMAIL'],
    { buddyid: 'cy@example.com', alias: '', type: 'user' },
    { phoneNumber: '5002', firstName: 'Cy', imgSrc: 'https://uc.example.com/photos/cy', type: 'contact' },
  ],
  [
    'a number outside, of which the host has empty lists',
    { phoneNumber: '0891234567', displayName: 'Dentist', emailList: null as never, imAddressList: null as never },
    [],
    { buddyid: '0891234567', alias: 'Dentist', type: 'phone' },
    { phoneNumber: '0891234567', nickname: 'Dentist', type: 'speed_dial' },
  ],
  [
    'a colleague who has but a number',
    { type: 'USER', phoneNumber: '5001' },
    ['5001 PHONE_NUMBER'],
    { buddyid: 'bo@example.com', type: 'user' },
  ],
  [
    'a number in place of a user id',
    { userid: '4711', firstName: 'Dee', lastName: 'Lee' },
    ['4711 EMAIL'],
    { buddyid: '4711', alias: 'Dee Lee', type: 'phone' },
  ],
  [
    'somebody of another company',
    { userid: 'Ann@x.org', firstName: 'Ann', phoneNumber: '+33 1' },
    ['+33 1 PHONE_NUMBER', 'Ann@x.org EMAIL'],
    { buddyid: 'ann@x.org', alias: 'Ann [tel:+33 1]', type: 'external' },
    { phoneNumber: '+33 1', firstName: 'Ann', type: 'external' },
  ],
  [
    'somebody with addresses elsewhere, of which the last one counts',
    { userid: '0891', imAddressList: [address('a@z', 'XMPP'), address('b@z', 'XMPP'), address('c@z', 'KV')] },
    ['0891 EMAIL', 'a@z EMAIL', 'b@z EMAIL', 'c@z EMAIL'],
    { buddyid: 'b@z', alias: '', type: 'external' },
  ],
])('%s becomes a favourite', async (_name, info, asked, command, stored = {}) => {
  // The spies let the real methods run, so the questions still reach the simulated directory and
  // the stored row is really written.
  vi.spyOn(people.library.zukProtocol, 'asyncRetrieveContactProfile');
  const row = vi.spyOn(people.library.buddies, 'storeFavouritesLocalStorage');
  expect(people.createFavourite(info, 'r')).toBe(true);
  await seconds(1);
  expect(profilesAsked().map(([value, type]) => `${value} ${type}`)).toEqual(asked);
  // Comparing with a list of one also proves that the favourite was sent only once. `~` is the
  // group where a favourite lands if no group is given.
  expect(sent('add_buddy')).toMatchObject([{ ...command, group: '~', visibility: '' }]);
  // A case without `stored` compares with an empty object, which any row satisfies.
  expect(row.mock.calls[0]).toMatchObject([stored]);
  expect(errors()).toEqual([]);
});

test('a number is added as it is kept, and its several owners give it no name', async () => {
  // From here on the manager knows a canonical form of this number, +0891234567, which the adding
  // below has to pick up.
  people.party('0891234567');
  await seconds(1);
  const info: ParticipantInfo = { phoneNumber: '0891234567', nickname: 'Ann', isShared: true };
  people.createFavourite(info, 'r');
  await seconds(1);
  // The caller's own object is looked at, since the description is completed in place: the
  // canonical number replaces 0891234567, which moves to `oldPhoneNumber`, and the shared number
  // loses the nickname Ann.
  expect(info).toMatchObject({ phoneNumber: '+0891234567', oldPhoneNumber: '0891234567', nickname: '' });
  expect(sent('add_buddy')).toMatchObject([{ buddyid: '+0891234567', alias: '' }]);
});

// The first check that fails gives the label, so a row with two defects shows which check comes
// first. The last two rows pass the early checks and are refused only after the directory has been
// searched without success.
test.each<[info: ParticipantInfo | undefined, labelKey: string, comment: string]>([
  [undefined, 'MISSING_PARTICIPANT_PARAMETER', 'without participant'],
  [{ login: 'bo' }, 'MISSING_IDENTIFIER_PARAMETER', 'without participant userid and phoneNumber'],
  [{ phoneNumber: ' ', userid: 'a@b' }, 'MISSING_NUMBER_PARAMETER', 'Bad phoneNumber with white text'],
  [{ userid: ' ', phoneNumberList: [entry(' ')] }, 'MISSING_NUMBER_PARAMETER', 'Bad phoneNumber with white text'],
  [{ userid: ' ', phoneNumberList: [entry('5')] }, 'MISSING_USER_ID_PARAMETER', 'Bad userid with white text'],
  [{ phoneNumber: 'CBA' }, 'CREATE_FAVOURITE_FORBIDDEN', 'add CBA in'],
  [{ userid: 'a', phoneNumber: 'MSML' }, 'CREATE_FAVOURITE_FORBIDDEN', 'add MSML in'],
  [{ userid: 'sip:msml=1@x' }, 'CREATE_FAVOURITE_FORBIDDEN', 'add conference bridge in'],
  [{ phoneNumber: 'Anonymous' }, 'CREATE_FAVOURITE_FORBIDDEN', 'add anonymous in'],
  [{ phoneNumber: '5000' }, 'LOGGED_USER_PARAMETER', 'localparticipant phoneNumber : 5000'],
  [{ userid: 'AL@example.com' }, 'LOGGED_USER_PARAMETER', 'localparticipant userid : AL@example.com'],
  [{ userid: 'BO@example.com' }, 'EXISTING_FAVOURITE', 'Already in favouriteByUserid : {'],
  [{ phoneNumber: '5001' }, 'EXISTING_FAVOURITE', 'Already in favouriteByPhonenumber : {'],
  [{ userid: 'who@example.net' }, 'MISSING_NUMBER_PARAMETER', "userid doesn't be considered as a phoneNumber."],
  [{ phoneNumber: '12ab' }, 'MISSING_NUMBER_PARAMETER', '(SPEED_DIAL)  because the phoneNumber has not a correct'],
])('%o can not become a favourite', async (info, labelKey, comment) => {
  // This favourite serves the two rows that expect `EXISTING_FAVOURITE`, and it accounts for the
  // one `add_buddy` counted at the end.
  people.library.buddies.addUsers([{ userid: 'bo@example.com', type: 'user' }]);
  await seconds(1);
  al.events();
  people.createFavourite(info, 'r');
  // Longer than the 20 seconds of a search. A refused request that was still pending would add a
  // timeout error, and the list would no longer have one entry.
  await seconds(30);
  expect(errors()).toMatchObject([{ labelKey, requestId: 'r', comment: expect.stringContaining(comment) }]);
  expect(sent('add_buddy')).toHaveLength(1);
});

test('a colleague does not become a speed dial because the directory is out of reach', async () => {
  // The first question meets an unavailable service, a second one would hear that the contact is
  // unknown. That later answer must not count as proof that he is no colleague.
  const answers = ['ERROR_SERVICE_UNAVAILABLE', 'ERROR_UNKNOWN_CONTACT'];
  al.company.web.soap('ZukContactProfile', 'getContactProfile', () => new Refusal(answers.shift() ?? '', ''));
  people.createFavourite({ login: 'bo', phoneNumber: '5001' }, 'r');
  await seconds(30);
  expect(errors()).toMatchObject([{ labelKey: 'GLOBAL_ZUK_ERROR', requestId: 'r' }]);
  expect(sent('add_buddy')).toEqual([]);
});

test('the same favourite is added once at a time, and what nobody confirms ends with its time', async () => {
  // The server now confirms no adding, so the first request stays pending until its time is over.
  al.company.session.answer('add_buddy', '');
  const create = (requestId?: string) => people.createFavourite({ phoneNumber: '0891', nickname: 'Ann' }, requestId);
  expect([create('1'), create('2')]).toEqual([true, false]);
  expect(errors()).toMatchObject([{ labelKey: 'CREATE_FAVOURITE_IN_PROGRESS', requestId: '2' }]);
  await seconds(30);
  expect(errors()).toMatchObject([{ labelKey: 'GLOBAL_TIMEOUT_ERROR', requestId: '1' }]);
  // Once the time is over, the same description is accepted again.
  expect(create()).toBe(true);
});

test('a favourite is removed from all his groups, by any of his keys', async () => {
  const { buddies } = people.library;
  buddies.addUsers([{ userid: 'bo@example.com', type: 'user' }]);
  // The same contact is now in two groups, hence the two `delete_buddy` commands expected below.
  buddies.addUsers([{ userid: 'bo@example.com', type: 'user' }], [new CGroup('Team')]);
  await seconds(1);
  // Nobody has the user id x, so the office number 5001 has to find him. The second call comes
  // before the confirmation and meets the pending request.
  expect(people.deleteFavourite({ userid: 'x', phoneNumber: '5001' }, 'r')).toBe(true);
  expect(people.deleteFavourite({ userid: 'x', phoneNumber: '5001' }, 'r2')).toBe(false);
  await seconds(1);
  expect(buddies.getUser('bo@example.com')).toBeUndefined();
  expect(sent('delete_buddy')).toHaveLength(2);
  expect(people.deleteFavourite({ userid: 'BO@example.com' }, 'r3')).toBe(false);
  expect(errors()).toMatchObject([{ labelKey: 'DELETE_FAVOURITE_IN_PROGRESS' }, { labelKey: 'UNKNOWN_FAVORITE' }]);
});

test('a favourite keeps his details after a restart until the server has confirmed that he is deleted', async () => {
  const folder = newFolder();
  const { company } = al;
  const { session } = company;
  // Signs in anew with the same folder and the same company, so both the local store and the
  // server's contacts outlive the restart. The company name is read because it comes back from the
  // local store.
  const restart = async () => {
    al = await startSignedIn('participantManager', { folder, company });
    people = al.root.participantManager;
    await seconds(1);
    return people.getFavourite('+4989')?.companyName;
  };
  // The client from `beforeEach` doesn't use this folder. The favourite has to be added by one
  // that does.
  await restart();
  const add = (companyName: string) => people.createFavourite({ phoneNumber: '+4989', nickname: 'Ann', companyName });
  add('ACME');
  await seconds(1);
  const deletion = session.answerOf('delete_buddy');
  // The deletion is sent but not confirmed. After 30 seconds the request has ended, and the
  // details must still be there.
  session.answer('delete_buddy', '');
  people.deleteFavourite({ phoneNumber: '+4989' });
  await seconds(30);
  expect(await restart()).toBe('ACME');
  session.answer('delete_buddy', deletion);
  // Another device of his moves the favourite to another group.
  session.act('al', 'delete_buddy', { buddyid: '+4989', group: '~' });
  // Between the two commands the favourite is in no group for a moment, which must not cost him
  // his details.
  session.act('al', 'add_buddy', { buddyid: '+4989', alias: 'Ann', group: 'Team', type: 'phone' });
  await seconds(1);
  expect(await restart()).toBe('ACME');
  // Adds him again at the very moment his deletion is announced. Clearing up after the deletion
  // must not take the new row with it, so Lab has to survive the restart.
  people.subscribe(al, 'onParticipantMgr_participantUpdate', ({ from }) => from !== 'deletedFavourite' || add('Lab'));
  people.deleteFavourite({ phoneNumber: '+4989' });
  await seconds(1);
  expect(await restart()).toBe('Lab');
});

test('whoever asks to have the user among his contacts is answered', async () => {
  // The flags are `block` and then `add`: this call accepts and adds, the next one blocks without
  // adding.
  people.acceptOrBlockFavourite({ userid: 'Ann@x.org' }, false, true);
  people.acceptOrBlockFavourite({ userid: 'Bo@example.com' }, true, false);
  people.acceptOrBlockFavourite({}, true, false, 'r');
  await seconds(1);
  expect(sent('accept_buddy')).toMatchObject([
    { buddyid: 'ann@x.org', visibility: 'accept', add: 'true', type: 'external' },
    { buddyid: 'bo@example.com', visibility: 'block', add: 'false', type: '' },
  ]);
  expect(errors()).toMatchObject([{ labelKey: 'GLOBAL_PARAMETER_ERROR', requestId: 'r' }]);
  // The connection is checked before anything else. Therefore removing 0891, which is no
  // favourite, reports the lost connection and not an unknown favourite.
  vi.spyOn(al.root.connectManager, 'isQadConnected').mockReturnValue(false);
  people.createFavourite({ phoneNumber: '0891' }, 'c');
  people.deleteFavourite({ phoneNumber: '0891' }, 'd');
  people.acceptOrBlockFavourite({ userid: 'a' }, true, true, 'a');
  const labelKey = 'GLOBAL_QAD_DISCONNECT_ERROR';
  expect(errors()).toMatchObject(['c', 'd', 'a'].map((requestId) => ({ labelKey, requestId })));
});
