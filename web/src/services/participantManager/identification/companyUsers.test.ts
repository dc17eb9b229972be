/*
 * Runs the search for a colleague from the host's call down to the event that ends it, against a
 * simulated company. Before each test a signed-in session is started and its start-up events are
 * read away. A test then calls the manager, lets time pass with `seconds`, and reads what was
 * announced. Reading the events also empties them, so each expectation covers what has happened
 * since the previous reading, and the order of the readings matters.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { ParticipantInfo } from '../participant';

let al: SignedIn;
let people: SignedIn['root']['participantManager'];

beforeEach(async () => {
  al = await startSignedIn('participantManager');
  people = al.root.participantManager;
  await seconds(1);
  al.events();
});

const COMPLETED = 'onParticipantMgr_participantCompletingWithKVuser';
const ERROR = 'onParticipantMgr_ErrorOccurred';

/** What has come of the searches, and the errors. */
const ends = () => al.events().flatMap(([name, data]) => (name === COMPLETED || name === ERROR ? [data] : []));
/**
 * The default id 'r' lets a test tell which request an event belongs to; an empty one makes the
 * manager create its own.
 */
const complete = (info: ParticipantInfo, requestId = 'r') => people.completingParticipantWithKVuser(info, requestId);

test('a colleague who is known is found at once, and completed from what the host knows', async () => {
  people.party('5001');
  await seconds(1);
  const asked = vi.spyOn(people.library.zukProtocol, 'asyncRetrieveContactProfile');
  // The lookup above has stored Bo, and the spy was set after it, so that question isn't counted.
  // Emptying the photo and the mobile number makes gaps that the description may fill.
  const bo = people.getInfoParticipant('5001');
  if (bo) Object.assign(bo, { imgSrc: '', companyMobile: undefined });
  const described = { firstName: 'Robert', imgSrc: '/bo.png', jobTitle: 'Clerk', companyMobile: '+491709' };
  // 0891 leads to no colleague, so the match comes from the entry in `mobileNumberList`. Bo keeps
  // his first name, since "Robert" may only fill a gap, while the photo, the job title and the
  // mobile number are taken over.
  complete({ phoneNumber: '0891', mobileNumberList: [{ number: '000491701', type: '' }], ...described });
  const participant = { login: 'bo', firstName: 'Bo', imgSrc: 'https://uc.example.com/bo.png', jobTitle: 'Clerk' };
  expect(ends()).toMatchObject([{ requestId: 'r', isCompleted: true, participant }]);
  expect(asked).not.toHaveBeenCalled();
  await seconds(1);
  // The new mobile number +491709 is findable in its dialled form, and the former one no longer
  // leads to him.
  expect(['000491709', '000491701'].map((number) => people.getInfoParticipant(number))).toEqual([bo, undefined]);
  // Nobody completes the user himself.
  complete({ login: 'al', jobTitle: 'Clerk' });
  expect(ends()).toMatchObject([{ isCompleted: true }]);
  expect(people.localParticipant.participant?.jobTitle).toBeUndefined();
});

test('the directory is asked for everything that may be known, and the same search is made once', async () => {
  const asked = vi.spyOn(people.library.zukProtocol, 'asyncRetrieveContactProfile');
  // A new object for each call: the running search is recognised by equal contents, not by
  // identity. The presence is dropped before the comparison.
  const info = () => ({ login: 'x', phoneNumber: '5001', nickname: 'Bobby', isFavourite: true, presence: 'busy' });
  complete(info());
  complete(info(), 'r2');
  expect(ends()).toMatchObject([{ labelKey: 'COMPLETING_USER_IN_PROGRESS', requestId: 'r2' }]);
  await seconds(1);
  expect(asked.mock.calls.map(([value, type]) => [value, type])).toEqual([
    ['x', 'LOGIN_NAME'],
    ['5001', 'PHONE_NUMBER'],
  ]);
  // Login "x" is unknown, so the number is asked for next and finds Bo. The nickname survives from
  // the description, but the host can't make him a favourite or set his presence.
  const participant = { userid: 'bo@example.com', nickname: 'Bobby', isFavourite: false, type: 'USER' };
  const [told] = ends() as { participant: object }[];
  expect(told).toMatchObject({ requestId: 'r', isCompleted: true, participant });
  expect(told?.participant).not.toHaveProperty('presence');
  expect(people.getInfoParticipant('bo')).toMatchObject({ id: '5001', nickname: 'Bobby' });
  complete({ phoneNumber: '0891234567' });
  complete({ userid: 'who@x' }, '');
  await seconds(10);
  const requestId = expect.stringMatching(/^QOR_MDW_completingUser_\d+$/);
  expect(ends()).toEqual([
    { requestId: 'r', isCompleted: false },
    { requestId, isCompleted: false },
  ]);
});

test('a directory that takes its time ends the search with an error', async () => {
  vi.spyOn(people.library.zukProtocol, 'asyncRetrieveContactProfile').mockImplementation((_value, _type, answer) => {
    // Six seconds exceed the 5000 ms that a search may last. The late answer finds its request
    // gone and adds no second event.
    setTimeout(() => answer?.({ loginName: 'bo' } as never), 6000);
  });
  complete({ login: 'bo' });
  await seconds(10);
  const middleWareInfo = { comment: 'Timeout on called API completingParticipantWithKVuser' };
  expect(ends()).toMatchObject([{ labelKey: 'GLOBAL_TIMEOUT_ERROR', requestId: 'r', middleWareInfo }]);
});

test('without the session server only a presence query is served', async () => {
  vi.spyOn(al.root.connectManager, 'isQadConnected').mockReturnValue(false);
  complete({ login: 'x' });
  expect(ends()).toMatchObject([{ labelKey: 'GLOBAL_QAD_DISCONNECT_ERROR', requestId: 'r' }]);
  const answer = vi.fn();
  const info = { login: 'x' };
  people.getCollaborationPresence(info, 'QOR_ComMgr_onMemberAdd_1', answer);
  await seconds(10);
  // A query with this kind of id passes the session check, finds nobody, and gets back the info as
  // it was given.
  const told = { requestId: 'QOR_ComMgr_onMemberAdd_1', participant: info, presence: 'notdefined' };
  expect(answer.mock.calls).toEqual([[told]]);
  people.completingParticipantWithKVuser(undefined, 'r');
  // The first entry is the end of the search behind the presence query. The second shows that the
  // connection is checked before the missing participant.
  expect(ends()).toMatchObject([{ isCompleted: false }, { labelKey: 'GLOBAL_QAD_DISCONNECT_ERROR' }]);
});

test('the presence of a favourite whom only the directory recognises is that of his contact', async () => {
  people.library.buddies.addUsers([{ userid: 'bo@example.com', type: 'user' }]);
  const profile = { loginName: 'bo', officePhone: '5001', email: 'bo@example.com' };
  al.company.web.soap('ZukContactProfile', 'getContactProfile', profile);
  await seconds(1);
  const answer = vi.fn();
  // Nobody is known as "robert", but the profile names Bo, whose favourite record is kept when the
  // result is stored. His presence is read from that record, without asking the session server.
  people.getCollaborationPresence({ login: 'robert' }, 'p', answer);
  await seconds(1);
  const participant = { userid: 'bo@example.com', isFavourite: true };
  expect(answer.mock.calls).toMatchObject([[{ requestId: 'p', presence: 'online', participant }]]);
});

test("a colleague's record is brought up to date with the directory", async () => {
  people.party('5001');
  people.library.buddies.addUsers([{ userid: 'cy@example.com', type: 'user' }]);
  await seconds(1);
  al.company.people.hire('bo', { firstName: 'Bob', companyMobile: '+491709' });
  al.company.people.hire('cy', { companyMobile: '+491708' });
  // Bo is stored as an ordinary record and Cy as a favourite, so both ways of saving are covered.
  for (const text of ['5001', 'cy']) {
    const colleague = people.getInfoParticipant(text);
    if (colleague) people.completingKorvaneParticipantFromZukContactProfile(colleague);
  }
  await seconds(1);
  expect(people.party('000491709')).toMatchObject({ firstName: 'Bob', companyMobile: '+491709' });
  expect(people.party('000491708')).toMatchObject({ login: 'cy', isFavourite: true, companyMobile: '+491708' });
});
