/*
 * Checks the searches on the server, among the favourites and in the phone's address book, each by
 * what the host hears. The server tests replace the answers of the directory service to hold a
 * search open, end it or make it fail, and then let time pass in steps that fall before or after
 * its requests. `heard` and `asked` empty what they read, so each expectation covers only the time
 * since the last reading.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Refusal } from '../../../../dev/server/webServices';
import { logIn, type SignedIn, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import { text } from '../../infrastructure/formats/xmlReader';
import { el } from '../../infrastructure/formats/xmlWriter';
import type { CNativeUser } from '../nativeUser';
import type { CDirectorySearchManager, SearchResult } from '.';

let al: SignedIn;
let manager: CDirectorySearchManager;

// Drops the events and requests of the sign-in, so that the tests see only what their own searches
// cause.
beforeEach(async () => {
  al = await startSignedIn('directorySearchManager');
  manager = al.root.directorySearchManager as CDirectorySearchManager;
  al.events();
  al.company.requests.length = 0;
});

const search = (name: string, requestId?: string, level?: number) =>
  manager.searchOnServer({ searchCriteria: { name } }, requestId, level);

/** What the host has heard: each event's occurrence, whom it names, and the request. */
const heard = () =>
  al.events().map(([name, data]) => {
    const { participants = [], requestId, labelKey } = data as SearchResult & { labelKey?: string };
    const names = participants.map(({ firstName }) => firstName).join('+');
    // No names leave two spaces in a row, as in "SearchOnServerResult  r4"; an error shows its
    // label in place of the names.
    return [name.replace('onDirectorySearchMgr_', ''), labelKey ?? names, requestId].join(' ');
  });

/** The texts that the server has been asked for. */
const asked = () =>
  al.company.requests.splice(0).flatMap(({ body }) => /<(?:fullName|value)>(.*?)</.exec(body)?.slice(1) ?? []);

/** The server answers each question for results like this. */
const answerPages = (answer: Parameters<typeof al.company.web.soap>[2]) =>
  al.company.web.soap('ZukFep', 'getNextResults', answer);

/**
 * The numbering starts at P0 on each page, which shows in the expected names where one page ends
 * and the next begins.
 */
const people = (count: number) =>
  Array.from({ length: count }, (_, index) =>
    el('results', [el('values', [el('attribute', 'GIVENNAME'), el('values', `P${index}`)])]),
  );

test('the directory is searched by name or by address, and only for the latest wish', async () => {
  search('Al', 'r1');
  // The first search already counts as running but has sent nothing: of the two names, only "Bo"
  // reaches the server.
  await seconds(0.2);
  expect(manager.isThereARunningSearchOnServer()).toBe(true);
  search('Bo', 'r2');
  await seconds(1);
  expect([heard(), asked()]).toEqual([['SearchOnServerResult Bo+Boris r2'], ['Bo']]);
  manager.searchOnServer({ searchCriteria: { email: 'bo@example.com' } }, 'r3');
  await seconds(1);
  expect([heard(), asked()]).toEqual([['SearchOnServerResult Bo r3'], ['bo@example.com']]);
  // A single letter is answered at once with nobody, and no search is left running.
  search('B', 'r4');
  expect(heard()).toEqual(['SearchOnServerResult  r4']);
  expect(manager.isThereARunningSearchOnServer()).toBe(false);
});

test.each([
  ['r1', 'r2'],
  ['r', 'r'],
])("what comes of a replaced search doesn't end the one that took its place : %s, %s", async (first, second) => {
  // WAIT keeps the first search open until it is replaced. After that the server would finish
  // either search, so a late answer for "Al" could be mistaken for one for "Bo", above all where
  // both have the same request id.
  let isHeld = true;
  answerPages(() => [el('status', isHeld ? 'WAIT' : 'FINISH'), ...people(1)]);
  search('Al', first);
  await seconds(0.7);
  search('Bo', second);
  isHeld = false;
  await seconds(0.4);
  expect([heard(), manager.getNameofCurrentSearchOnServer()]).toEqual([[], 'Bo']);
  await seconds(1);
  expect([heard(), asked()]).toEqual([[`SearchOnServerResult P0 ${second}`], ['Al', 'Bo']]);
});

test("the late failure of a replaced search doesn't end the current one, where the host uses one id for all", async () => {
  al.company.reachable = false;
  search('Al', 'r');
  await seconds(1);
  al.company.reachable = true;
  search('Bo', 'r');
  let isOver = false;
  // Refuses only "Al", whose request was held up while the server was unreachable. "Bo" is kept
  // open by WAIT meanwhile, so that the failure meets a running search.
  al.company.web.soap('ZukFep', 'searchByFullName', ({ body }) =>
    text('fullName')(body) === 'Al' ? new Refusal('ERROR_NOT_READY') : {},
  );
  answerPages(() => [el('status', isOver ? 'FINISH' : 'WAIT'), ...people(1)]);
  await seconds(6);
  isOver = true;
  await seconds(1);
  expect(heard()).toEqual(['SearchOnServerResult P0 r']);
});

test('the host gets fifty people at most, and the search ends with the next one', async () => {
  // Exactly fifty people in a finished search are an ordinary result, not too many.
  answerPages(() => [el('status', 'FINISH'), ...people(50)]);
  search('P', 'r0');
  search('Pa', 'r1');
  await seconds(1);
  const fifty = people(50)
    .map((_, index) => `P${index}`)
    .join('+');
  expect(heard()).toEqual(['SearchOnServerResult  r0', `SearchOnServerResult ${fifty} r1`]);
  // With OK the search goes on to the next page: 30 people from the first and 20 from the second
  // make fifty, so the names end with P19.
  answerPages([el('status', 'OK'), ...people(30)]);
  // With level 1 the second search doesn't replace the first; both get their results.
  search('Pa', 'r2', 1);
  search('Pb', 'r3', 1);
  await seconds(3);
  const [first, second, ...others] = heard();
  expect([first, second].map((event) => event?.split(' '))).toMatchObject([
    ['SearchOnServerTooManyResults', expect.stringMatching(/^P0.*\+P29\+P0.*\+P19$/), 'r2'],
    ['SearchOnServerTooManyResults', expect.stringMatching(/^P0.*\+P29\+P0.*\+P19$/), 'r3'],
  ]);
  expect(others).toEqual([]);
  // Empties the list of requests, so that the next second shows whether a search that is over
  // still asks for pages.
  asked();
  await seconds(1);
  expect(al.company.requests).toEqual([]);
});

test('a search that fails is told as its own, and the next one follows', async () => {
  manager.searchOnServer({} as never, 'r1');
  manager.searchOnServer({ searchCriteria: {} }, 'r2');
  // The level -1 leaves no trace: neither a result nor an error for "r3" is heard in this test.
  search('Al', 'r3', -1);
  expect(heard()).toEqual(['ErrorOccurred SEARCH_MISSING_PARAMETER r1', 'ErrorOccurred SEARCH_UNKNOWN_PARAMETER r2']);
  // The refusal of the result pages isn't told under its own code; the host hears of a timeout
  // instead. A refusal of the search itself, as for "r5", is told within a second.
  answerPages(new Refusal('ERROR_ODD'));
  search('Al', 'r4');
  await seconds(31);
  expect(heard()).toEqual(['ErrorOccurred GLOBAL_TIMEOUT_ERROR r4']);
  al.company.web.soap('ZukFep', 'searchByFullName', new Refusal('ERROR_NOT_READY'));
  search('Al', 'r5');
  await seconds(1);
  expect(heard()).toEqual(['ErrorOccurred SEARCH_ZUK_DISCONNECTED r5']);
  search('Al', 'r6');
  al.root.connectManager.logout();
  await seconds(1);
  expect(heard()).toEqual(['ErrorOccurred SEARCH_ZUK_DISCONNECTED r6']);
  expect(manager.isThereARunningSearchOnServer()).toBe(false);
});

test('a search that begins without a connection waits for the next one', async () => {
  search('Al', 'r1');
  await seconds(1);
  al.root.connectManager.logout();
  await seconds(1);
  al.events();
  // Unlike "r6" above, which was under way at the logout and failed, this search begins afterwards
  // and is kept until the next login.
  search('Bo', 'r2');
  await seconds(1);
  await logIn(al.root);
  expect(heard()).toEqual(['SearchOnServerResult Bo+Boris r2']);
});

test("the phone's user finds his favourites, and a search for somebody else begins anew", async () => {
  const { library } = al.root.participantManager;
  library.buddies.addUsers([{ userid: 'bo@example.com', alias: '', type: 'user' }]);
  search('Al', 'r1');
  // Long enough for the server search for "Al" to be under way when the local ones begin.
  await seconds(0.55);
  al.events();
  // The last name may come first, in small letters and with a space in front. As the text isn't
  // "Al", this also stops the server search.
  manager.searchOnLocal({ searchCriteria: { name: ' ek b' } }, 'r2');
  manager.searchOnLocal({ searchCriteria: { email: 'bo@example.com' } }, 'r3');
  // An address given as a name still finds the favourite, because his address is compared with the
  // text in either case.
  manager.searchOnLocal({ searchCriteria: { name: 'bo@example.com' } }, 'r4');
  manager.searchOnLocal({ searchCriteria: { name: 'Al' } });
  manager.searchOnLocal({ searchCriteria: {} }, 'r5');
  expect(heard()).toEqual([
    ...['r2', 'r3', 'r4'].flatMap((id) => [`SearchOnNativeResult  ${id}`, `SearchOnLocalResult Bo ${id}`]),
    expect.stringMatching(/^SearchOnNativeResult {2}QOR_MDW_searchOnLocal_\d+$/),
    expect.stringMatching(/^SearchOnLocalResult {2}QOR_MDW_searchOnLocal_\d+$/),
    'ErrorOccurred SEARCH_UNKNOWN_PARAMETER r5',
  ]);
  // The stopped server search isn't lost: it starts again and still answers "r1".
  await seconds(1);
  expect(heard()).toEqual(['SearchOnServerResult Al r1']);
});

test("the phone's address book is searched, with a note of the numbers that several contacts have", async () => {
  const { host } = al;
  const contact = (rawId: string, ...numbers: string[]) => ({
    rawId,
    phoneNumbers: numbers.map((value) => ({ type: 'work', value })),
  });
  const found = vi.fn();
  /** Searches, and answers the host's searches in turn. */
  const find = (max_result: number | undefined, ...answers: unknown[][]) => {
    // The first call that this search adds asks for the contacts by text; the calls after it look
    // up their numbers one by one, so the answers have to be listed in that order.
    const first = host.calls.length;
    manager.searchNativeContactsByNumberOrByEmail({ nameOrNumberOrEmail: 'Bo', max_result }, 'ref', found);
    for (const [index, contacts] of answers.entries()) {
      // An empty first answer is a success that finds nobody, while an empty later one stands for
      // a failed lookup.
      const failed = !contacts.length && index > 0;
      host.answer(first + index, !failed, { contacts });
    }
    return found.mock.calls.splice(0).map(([users, id]) => {
      const numbers = ({ phoneNumberList }: CNativeUser) =>
        phoneNumberList.map(({ number, isShared }) => number + (isShared ? ' shared' : ''));
      return [...users.map(numbers), id];
    });
  };
  const [one, two, three] = [contact('1', '11', '12'), contact('2', '11'), contact('3')];
  // The lookup of 11 finds two contacts and marks the number as shared; the lookup of 12 finds
  // only its owner.
  expect(find(1, [one], [one, two], [one])).toEqual([[['11 shared', '12'], 'ref']]);
  // Contact 3 has no number to look up and comes first. The failed lookup of 12 leaves that number
  // unmarked but doesn't hold up the result.
  expect(find(undefined, [one, three, two], [one, two], [], [one, two])).toEqual([
    [[], ['11 shared', '12'], ['11 shared'], 'ref'],
  ]);
  // Two contacts are more than the one allowed, and the callback gets no users, just as when
  // nobody is found.
  expect([find(1, [one, two]), find(1, [])]).toEqual([[['ref']], [['ref']]]);
  // The host doesn't say who else has a number.
  expect(find(1, [one], [one, two])).toEqual([]);
  // The lookup of 12 stays unanswered, yet the callback is called once in the end.
  await seconds(10);
  expect(found).toHaveBeenCalledOnce();
  found.mockClear();
  const before = host.calls.length;
  // The text "null" isn't searched for: the host gets no call.
  manager.searchNativeContactsByNumberOrByEmail({ nameOrNumberOrEmail: 'null' }, 'ref', found);
  expect(host.calls).toHaveLength(before);
  manager.searchNativeContactsByNumberOrByEmail({ nameOrNumberOrEmail: 'Bo' }, 'ref', found);
  // A failure of the first search, unlike an empty answer, doesn't reach the callback.
  host.answer(before, false, 'no permission');
  expect(found).not.toHaveBeenCalled();
});
