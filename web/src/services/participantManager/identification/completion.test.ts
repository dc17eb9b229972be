/*
 * Follows the records of people through lookups, lost connections, moves to other numbers and
 * changes of user. A test usually looks somebody up, lets the answer arrive with `seconds`,
 * changes what the simulated directory says, and then checks both the record in memory and what
 * comes back from the store. Changes at the company stay unknown to the phone until something asks
 * the directory again, so the order of lookup, wait and change decides what each test shows.
 */
import { expect, test, vi } from 'vitest';
import { serveContacts } from '../../../../../dev/server/services/contacts';
import { Refusal } from '../../../../../dev/server/webServices';
import { logIn, type Middleware, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CNativeInterface } from '../../nativeInterface';

type Root = Middleware['root'];
type People = Root['participantManager'];

const [BO, DEE] = ['bo@example.com', 'dee@example.com'];

async function signInAs(root: Root, user: string): Promise<void> {
  root.connectManager.logout();
  await seconds(1);
  await logIn(root, user);
}

/** The phone knows "bo" by his desk number, and he gets another one. */
async function startWithFormerNumber() {
  const { root, company } = await startSignedIn();
  const people = root.participantManager;
  await seconds(1);
  // This lookup has to be answered before the directory changes; otherwise the phone would learn
  // 4001 at once and have no former number.
  people.party('5001');
  await seconds(1);
  company.people.hire('bo', { officePhone: '4001' });
  return { root, company, people };
}

/** Another user has had the phone: he starts with what the store has of people. */
async function comeBack(root: Root): Promise<void> {
  await signInAs(root, 'cy');
  await signInAs(root, 'al');
}

test('all who look for somebody wait for one record, which keeps what was told of him meanwhile', async () => {
  const { root, company } = await startSignedIn();
  const people = root.participantManager;
  await seconds(1);
  for (const text of ['5001', 'who@example.net', '0891234567']) {
    const asked = company.requests.length;
    // The question is still under way here, so the nickname is put on the pending record and has
    // to survive the answer.
    Object.assign(people.party(text) ?? {}, { nickname: 'Nick' });
    const found = vi.fn();
    // Together with the call of `party` above, three callers want the same person. Both callbacks
    // get the record, although one question was sent.
    for (let count = 0; count < 2; count++) people.getParticipant({ userid: text }, undefined, found);
    await seconds(1);
    const party = people.party(text);
    expect(party).toMatchObject({ nickname: 'Nick' });
    expect(found.mock.calls).toEqual([[party], [party]]);
    const profiles = company.requests.slice(asked).filter(({ body }) => body.includes('getContactProfile'));
    // 0891234567 lies outside the company, so the directory isn't asked for it at all.
    expect(profiles).toHaveLength(text === '0891234567' ? 0 : 1);
  }
});

test('whoever is looked for by his address and his number at once is one record', async () => {
  const { root } = await startSignedIn();
  const people = root.participantManager;
  await seconds(1);
  // The nickname goes on the record that was started by the address. The number starts a second
  // lookup before the first is answered, and both must end in the very same object, nickname
  // included.
  Object.assign(people.party('bo@example.com') ?? {}, { nickname: 'Nick' });
  people.party('5001');
  await seconds(1);
  expect(people.party('5001')).toMatchObject({ userid: 'bo@example.com', nickname: 'Nick' });
  expect(people.party('5001')).toBe(people.party('bo@example.com'));
});

test('who the servers could not name while they were away is found when they are back', async () => {
  const { root, company, events } = await startSignedIn('participantManager');
  company.reachable = false;
  company.session.pipe?.cut();
  const isFound = () => JSON.stringify(events()).includes('"login":"cy"');
  expect(root.participantManager.party('5002')?.type).toBe('PENDING');
  // Thirty seconds without servers must bring no result. The minute further down leaves time to
  // connect again and repeat the question.
  await seconds(30);
  expect(isFound()).toBe(false);
  company.reachable = true;
  await seconds(60);
  expect(isFound()).toBe(true);
});

/**
 * A definite answer that there is no such contact. ERROR_UNEXPECTED, used below, leaves open
 * whether there is one.
 */
const nobody = new Refusal('ERROR_UNKNOWN_CONTACT', 'nobody');
const bo = { loginName: 'bo', firstName: 'Bo', officePhone: '5001', email: 'bo@example.com' };

test.each([
  ['a colleague after all', bo, { type: 'USER', login: 'bo', firstName: 'Bo', userid: 'bo@example.com' }],
  ['a stranger', nobody, { type: 'UNKNOWN', userid: '5001', nickname: 'Bobby' }],
])('whom the directory could not tell is asked for again at the next connection: %s', async (_name, answer, known) => {
  const { root, company, events } = await startSignedIn('participantManager');
  const people = root.participantManager;
  await seconds(1);
  const directory = vi.fn((): Refusal | typeof bo => new Refusal('ERROR_UNEXPECTED', 'Oops'));
  company.web.soap('ZukContactProfile', 'getContactProfile', directory);
  // Looks directly into the table of non-favourites, since a record in memory doesn't show whether
  // it would survive a restart.
  const isStored = () =>
    new Promise((done) => {
      const table = people.getStorageTableNameOfNonFavourites() ?? '';
      people.library.localStorage.getAll(table, (rows) => done('5001' in rows));
    });
  const callAgain = async () => {
    // Two calls in a row, so that a count which rises by one shows that the question isn't
    // repeated within a connection.
    for (let count = 0; count < 2; count++) people.party('5001');
    await seconds(1);
    return [people.party('5001')?.nickname, directory.mock.calls.length, await isStored()];
  };
  people.party('5001');
  await seconds(1);
  people.updateParticipant({ phoneNumber: '5001', displayName: 'Bobby' }, 'phoneNumber');
  // The failed question counts once and isn't repeated yet. The record with the name from the
  // update stays in memory but isn't stored, as nobody has confirmed who it is.
  expect(await callAgain()).toEqual(['Bobby', 1, false]);
  company.session.pipe?.cut();
  await seconds(60);
  expect(await callAgain()).toEqual(['Bobby', 2, false]);
  // Empties the events, so that the check for Bo's login below sees what the definite answer has
  // caused.
  events();
  directory.mockReturnValue(answer);
  root.connectManager.logout();
  await seconds(1);
  await logIn(root);
  expect(await callAgain()).toEqual(['Bobby', 3, true]);
  expect(people.party('5001')).toMatchObject(known);
  expect(JSON.stringify(events()).includes('"login":"bo"')).toBe(answer === bo);
  company.session.pipe?.cut();
  await seconds(60);
  // Once the directory has given a definite answer, be it a colleague or nobody, another
  // connection doesn't lead to a fourth question.
  expect(await callAgain()).toEqual(['Bobby', 3, true]);
});

test('whoever calls before the dialing rule has come is a colleague all the same', async () => {
  const { root, company } = await startSignedIn();
  const people = root.participantManager;
  await seconds(1);
  // The rule never arrives from here on. Al signed in before this, so a rule from that time can
  // still be used for him, but not for Cy.
  vi.spyOn(people.library.zukProtocol, 'getDialingRule').mockImplementation(() => {});
  const namesAsked = async () => {
    const asked = company.requests.length;
    const numbers = ['5001', '0891234567'];
    for (const number of numbers) people.party(number);
    await seconds(1);
    expect(numbers.map((number) => people.party(number))).toMatchObject([
      { login: 'bo' },
      { canonicalNumber: '+0891234567' },
    ]);
    const profiles = company.requests.slice(asked).filter(({ body }) => body.includes('getContactProfile'));
    // Gives the numbers for which a profile was requested in this round, not those that were
    // found.
    return numbers.filter((number) => profiles.some(({ body }) => body.includes(number)));
  };
  // Cy has never had a dialing rule on this phone: the directory may know any number.
  await signInAs(root, 'cy');
  expect(await namesAsked()).toEqual(['5001', '0891234567']);
  await signInAs(root, 'al');
  // With Al's earlier rule 0891234567 is recognised as an outside number, so the directory is
  // asked for 5001 alone.
  expect(await namesAsked()).toEqual(['5001']);
});

test.each<[string, (people: People) => void, string[]]>([
  ['himself', (people) => people.getZUKParticipant(BO, 'userid'), ['bo']],
  [
    'after its new holder',
    (people) => void [DEE, BO].map((id) => people.getZUKParticipant(id, 'userid')),
    ['bo', 'dee'],
  ],
  ['by his new number', (people) => void people.party('4001'), ['bo']],
  ['for the host', (people) => people.completingParticipantWithKVuser({ phoneNumber: '4001' }), ['bo']],
])("a colleague's former number leads to its new holder once he is found %s", async (_name, find, found) => {
  const { root, company, people } = await startWithFormerNumber();
  company.people.hire('dee', { officePhone: '5001' });
  // A text that leads to nobody adds nothing to the list, so it has three entries while 5001 has
  // no holder.
  const holders = () =>
    ['4001', '000491701', BO, '5001'].flatMap((text) => people.getInfoParticipant(text)?.login ?? []);
  // Bo has his new number, his mobile and his address in each case. 5001 belongs to Dee where she
  // was looked up first: Bo's move, learnt after hers, must not take it from her.
  const known = ['bo', 'bo', 'bo', ...found.slice(1)];
  find(people);
  await seconds(1);
  expect(holders()).toEqual(known);
  // The same result from the store shows that the former number was given up there, too.
  await comeBack(root);
  expect(holders()).toEqual(known);
  people.party('5001');
  await seconds(1);
  expect(holders()).toEqual(['bo', 'bo', 'bo', 'dee']);
});

test('whoever moves while the dialled form of his mobile is asked leaves his number, too', async () => {
  const { root, company } = await startSignedIn();
  const people = root.participantManager;
  await seconds(1);
  vi.spyOn(root.nativeInterface as CNativeInterface, 'makeDialable').mockImplementation((_number, answer) => {
    // The dialled form arrives five seconds late, after Bo's move has been learnt. Filing him
    // under his mobile then must not bring back 5001.
    setTimeout(answer as () => void, 5000, 'success', '000491701');
  });
  people.party('5001');
  await seconds(1);
  company.people.hire('bo', { officePhone: '4001' });
  people.getZUKParticipant(BO, 'userid');
  await seconds(10);
  expect(['5001', '4001', '000491701'].map((number) => people.getInfoParticipant(number)?.login)).toEqual([
    undefined,
    'bo',
    'bo',
  ]);
});

test('a colleague who has been given his first number, or none, is known so after a restart', async () => {
  const { root, company } = await startSignedIn();
  const people = root.participantManager;
  company.people.hire('dee', { officePhone: '' });
  const find = async () => {
    for (const userid of [BO, DEE]) people.getZUKParticipant(userid, 'userid');
    await seconds(1);
  };
  // The first round stores Bo with 5001 and Dee without a number; the second has to replace both
  // in the store.
  await find();
  company.people.hire('bo', { officePhone: '' });
  company.people.hire('dee', { officePhone: '5003' });
  await find();
  await comeBack(root);
  // Bo's record is there with an empty number, whereas 5001 has no record, hence '' for the one
  // and undefined for the other.
  expect([BO, DEE, '5003', '5001'].map((text) => people.getInfoParticipant(text)?.phoneNumber)).toEqual([
    '',
    '5003',
    '5003',
    undefined,
  ]);
});

test('a call by his user id lets the phone learn his new number, once after each start', async () => {
  const { root, company, people } = await startWithFormerNumber();
  await comeBack(root);
  await seconds(10);
  const asked = vi.spyOn(people.library.zukProtocol, 'asyncRetrieveContactProfile');
  const call = async () => {
    const callee = people.getParticipantToPassA_Call({ userid: BO, phoneNumbers: ['5001'] });
    // Read before the wait, because the call uses the number known at that moment and the
    // directory's answer may change the record afterwards.
    const number = callee?.phoneNumber;
    await seconds(1);
    return number;
  };
  company.web.soap('ZukContactProfile', 'getContactProfile', new Refusal('ERROR_UNEXPECTED', 'Oops'));
  expect([await call(), await call()]).toEqual(['5001', '5001']);
  serveContacts(company.web, company.session, company.assistants);
  // The directory couldn't tell: it is asked again after the next connection.
  company.session.pipe?.cut();
  await seconds(60);
  // The entry still lists 5001, but the user id finds Bo's record first, and its number is now
  // 4001.
  expect([await call(), await call()]).toEqual(['4001', '4001']);
  // One question came from the first call and one after the new connection; the other three calls
  // asked nothing.
  expect(asked).toHaveBeenCalledTimes(2);
});
