/*
 * Runs the manager-assistant service against a simulated company, with one or two people signed in
 * to it, and compares what each host hears with exact lists of events. A step is either a request
 * made through the manager or a change made directly in the company's table of pairs. Reading the
 * events also empties them, so each expectation covers just what came since the last reading, and
 * a reading whose result is dropped clears the ground for the next. Time passes through explicit
 * waits, which the expectations on reconnecting and on slow searches depend on.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import { logIn, type SignedIn, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CManagerAssistantManager } from '.';

type Party = { userid: string; login?: string } | null;

/** What the host has heard: each event with the user ids of the people in it. */
function told({ events }: SignedIn): [string, unknown][] {
  const shown = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(shown);
    return (value as Party)?.userid?.replace('@example.com', '') ?? value;
  };
  return events().map(([name, data]) => [
    name.replace('onManagerAssistantMgr_', ''),
    Object.fromEntries(Object.entries(data as object).map(([member, value]) => [member, shown(value)])),
  ]);
}

/**
 * Gives just the events that a step causes: the first reading drops older ones, then two seconds
 * let the server's answers and events arrive. Anything later than that turns up in the next
 * reading.
 */
async function hear(phone: SignedIn, step: (manager: CManagerAssistantManager) => void): Promise<[string, unknown][]> {
  told(phone);
  step(phone.root.managerAssistantManager as CManagerAssistantManager);
  await seconds(2);
  return told(phone);
}

/** A company where "bo" works for "al". */
function withPair(): Company {
  const company = new Company();
  company.assistants.set('al', 'bo');
  return company;
}

/**
 * One party is named by user id and the other by number, so the requests below go through both
 * ways of finding somebody.
 */
const al = { userid: 'al@example.com' };
const bo = { phoneNumber: '5001' };
/**
 * A change of level names both people of the pair. A level that was read, as in `loaded`, names
 * just the manager, which lets the tests tell the two apart.
 */
const level = (manager: string, assistant: string, filteringLevel: string) => [
  'filteringLevelUpdated',
  { manager, assistant, filteringLevel },
];
const loaded = (filteringLevel: string) => ['filteringLevelUpdated', { manager: 'al', filteringLevel }];
const roleOf = ({ root }: SignedIn) => root.participantManager.localParticipant.managerAssistantRole;

test('an assistant sets how calls are filtered, his manager hears it, and both have it again after a break', async () => {
  const company = withPair();
  // Without a login the phone belongs to "al", the manager of the pair.
  const manager = await startSignedIn('managerAssistantManager', { company });
  const assistant = await startSignedIn('managerAssistantManager', { company, login: 'bo' });
  const lists = [
    ['assistantsListUpdated', { assistants: ['bo'], manager: 'al' }],
    ['managersListUpdated', { managers: ['al'], assistant: 'bo' }],
  ];
  expect(told(manager)).toEqual([lists[0], loaded('NO_FILTER')]);
  expect(told(assistant)).toEqual([lists[1], loaded('NO_FILTER')]);
  expect([roleOf(manager), roleOf(assistant)]).toEqual(['MANAGER', 'ASSISTANT']);

  // The method is taken off the manager and called without it. That works because each part's
  // methods are bound to the part when the manager is built.
  const setLevel = ({ setFilteringLevel }: CManagerAssistantManager) =>
    setFilteringLevel({ manager: al, assistant: bo, filteringLevel: 'ALL' }, 'r1');
  const changed = level('al', 'bo', 'ALL');
  // The level itself comes before the success that carries the request id. The manager, who asked
  // for nothing, hears the level alone.
  expect(await hear(assistant, setLevel)).toEqual([changed, ['setFilteringLevelSuccess', { requestId: 'r1' }]]);
  expect(told(manager)).toEqual([changed]);
  company.reachable = false;
  await seconds(10);
  company.reachable = true;
  // Long enough for both phones to connect again. Each then hears its list and the level once
  // more, now "ALL" as the server kept it, in the form of a level that was read.
  await seconds(60);
  expect(told(manager)).toEqual([lists[0], loaded('ALL')]);
  expect(told(assistant)).toEqual([lists[1], loaded('ALL')]);
  expect(await hear(assistant, ({ getFilteringLevel }) => getFilteringLevel({ manager: al }, 'r2'))).toEqual([
    ['filteringLevelUpdated', { manager: 'al', filteringLevel: 'ALL', requestId: 'r2' }],
  ]);
  expect(await hear(assistant, ({ getManagers }) => getManagers({ assistant: bo }, 'r3'))).toEqual([
    ['managersListUpdated', { managers: ['al'], assistant: 'bo', requestId: 'r3' }],
  ]);
});

test('pairs come and go by what the server tells of their levels', async () => {
  const company = withPair();
  const manager = await startSignedIn('managerAssistantManager', { company });
  const { assistants } = company;
  const assistant = await startSignedIn('managerAssistantManager', { company, login: 'bo' });
  expect(await hear(assistant, () => assistants.set('cy', 'bo', 'ALL'))).toEqual([
    ['managerAdded', { manager: 'cy' }],
    ['managersListUpdated', { managers: ['al', 'cy'], assistant: 'bo' }],
    level('cy', 'bo', 'ALL'),
  ]);
  // Drops what "al" heard so far, so that the later expectation on him holds just the end of his
  // pair.
  told(manager);
  // No filter, but a pair still.
  expect(await hear(assistant, () => assistants.set('cy', 'bo', 'NO_FILTER'))).toEqual([
    level('cy', 'bo', 'NO_FILTER'),
  ]);
  // With "al" gone, "cy" is the manager who is left, and his level is read afresh: the last event
  // names no assistant. When "cy" goes as well, nobody is left whose level could be read, and the
  // list ends the events.
  expect(await hear(assistant, () => assistants.part('al', 'bo'))).toEqual([
    ['managerDeleted', { manager: 'al' }],
    ['managersListUpdated', { managers: ['cy'], assistant: 'bo' }],
    ['filteringLevelUpdated', { manager: 'cy', filteringLevel: 'NO_FILTER' }],
  ]);
  expect(await hear(assistant, () => assistants.part('cy', 'bo'))).toEqual([
    ['managerDeleted', { manager: 'cy' }],
    ['managersListUpdated', { managers: [], assistant: 'bo' }],
  ]);
  expect(told(manager)).toEqual([
    ['assistantDeleted', { assistant: 'bo' }],
    ['assistantsListUpdated', { assistants: [], manager: 'al' }],
  ]);
  expect([roleOf(manager), roleOf(assistant)]).toEqual(['NONE', 'NONE']);
  // They change sides.
  expect(await hear(manager, () => assistants.set('bo', 'al', 'ALL'))).toEqual([
    ['managerAdded', { manager: 'bo' }],
    ['managersListUpdated', { managers: ['bo'], assistant: 'al' }],
    level('bo', 'al', 'ALL'),
  ]);
  // The roles follow the pairs that exist now: both were "NONE" after the last pair ended, and the
  // new pair gives them the other way round.
  expect([roleOf(manager), roleOf(assistant)]).toEqual(['ASSISTANT', 'MANAGER']);
  // Of several assistants a manager has the newest.
  expect(await hear(assistant, () => assistants.set('bo', 'cy', 'ALL'))).toEqual([
    ['assistantAdded', { assistants: 'cy' }],
    ['assistantsListUpdated', { assistants: ['cy'], manager: 'bo' }],
    level('bo', 'cy', 'ALL'),
  ]);
});

test('whoever has an assistant and works for somebody, too, keeps his role and hears the level of the other pair', async () => {
  const company = withPair();
  const manager = await startSignedIn('managerAssistantManager', { company });
  const assistant = await startSignedIn('managerAssistantManager', { company, login: 'bo' });
  const set = (phone: SignedIn, boss: string, other: string, filteringLevel: string) =>
    hear(phone, () => company.assistants.set(boss, other, filteringLevel));
  // "NO_FILTER" is tried as well as "ALL", since a pair without a filter is still a pair. In both
  // rounds the level is the only event: no manager or assistant is added, and no list is told.
  for (const filteringLevel of ['ALL', 'NO_FILTER']) {
    expect(await set(manager, 'cy', 'al', filteringLevel)).toEqual([level('cy', 'al', filteringLevel)]);
    expect(await set(assistant, 'bo', 'cy', filteringLevel)).toEqual([level('bo', 'cy', filteringLevel)]);
  }
  expect([roleOf(manager), roleOf(assistant)]).toEqual(['MANAGER', 'ASSISTANT']);
});

test('whoever sets two levels at once ends with the second one, whatever the first has to wait for', async () => {
  const company = withPair();
  company.assistants.set('cy', 'bo');
  const manager = await startSignedIn('managerAssistantManager', { company });
  const assistant = await startSignedIn('managerAssistantManager', { company, login: 'bo' });
  const levels = (phone: SignedIn) => told(phone).filter(([event]) => event === 'filteringLevelUpdated');
  levels(manager);
  // The level of another pair is told all the same.
  const changed = await hear(assistant, ({ setFilteringLevel }) => {
    // Three changes in one go, two of them for "al". His "NO_FILTER" is overtaken by "ALL" and
    // isn't told, while the change for "cy" in between must not get lost.
    for (const [login, filteringLevel] of [
      ['al', 'NO_FILTER'],
      ['cy', 'NO_FILTER'],
      ['al', 'ALL'],
    ] as const) {
      setFilteringLevel({ manager: { userid: `${login}@example.com` }, assistant: bo, filteringLevel });
    }
  });
  expect(changed.filter(([event]) => event === 'filteringLevelUpdated')).toEqual([
    level('al', 'bo', 'ALL'),
    level('cy', 'bo', 'NO_FILTER'),
  ]);
  expect(levels(manager)).toEqual([level('al', 'bo', 'ALL')]);

  // A manager who is still looked for, and found between two changes
  company.delayRequests(0.5);
  company.people.hire('dee');
  const set = (filteringLevel: string) => company.assistants.set('dee', 'bo', filteringLevel);
  // The second change follows 700 ms after the first, well within the two seconds that `hear`
  // waits. The first two events are skipped below; after them a single level may remain, the later
  // one.
  const found = await hear(assistant, () => {
    set('NO_FILTER');
    setTimeout(() => set('ALL'), 700);
  });
  expect(found.slice(2)).toEqual([level('dee', 'bo', 'ALL')]);
});

test('a login may have a domain, which the service never sees and the shared record keeps', async () => {
  const company = withPair();
  const phone = await startSignedIn('managerAssistantManager', { company });
  const { root } = phone;
  const { participant } = root.participantManager.localParticipant;
  // Writes the domain straight into the record that the participant manager shares. The server
  // goes on speaking of "al", so both its event and the answer to a request must still match this
  // person.
  Object.assign(participant as object, { login: 'al@corp.example' });
  expect(await hear(phone, () => company.assistants.set('al', 'bo', 'ALL'))).toEqual([level('al', 'bo', 'ALL')]);
  expect(await hear(phone, ({ getFilteringLevel }) => getFilteringLevel({ manager: al }))).toEqual([loaded('ALL')]);
  // The answer was told with the bare login "al", but on a copy. If the shared record were changed
  // instead, this would find "al" without its domain.
  expect([roleOf(phone), participant?.login]).toEqual(['MANAGER', 'al@corp.example']);
});

test('somebody who is looked for without end is waited for half a minute, and not over a logout', async () => {
  const company = withPair();
  const assistant = await startSignedIn('managerAssistantManager', { company, login: 'bo' });
  const { root } = assistant;
  // The handler never answers, so a search for somebody unknown stays open until the service gives
  // up waiting.
  company.route('/api/services/ZukContactProfile', () => {});
  const add = () => company.assistants.set('ghost', 'bo', 'ALL');
  expect(await hear(assistant, add)).toEqual([]);
  // With the two seconds in `hear` this makes 29, just short of the half minute. Three more pass
  // the limit, and the events held back until then come together.
  await seconds(27);
  expect(told(assistant)).toEqual([]);
  await seconds(3);
  expect(told(assistant).map(([event]) => event)).toEqual([
    'managerAdded',
    'managersListUpdated',
    'filteringLevelUpdated',
  ]);
  root.connectManager.logout();
  await seconds(1);
  await logIn(root, 'bo');
  // After the new login the wait starts again from its beginning: 25 seconds bring nothing, and
  // five more bring the list, with "ghost" still pending in it.
  await seconds(25);
  expect(told(assistant)).toEqual([]);
  await seconds(5);
  // The level of a manager who isn't found isn't asked for.
  const managers = ['al', { type: 'PENDING', login: 'ghost' }];
  expect(told(assistant)).toMatchObject([['managersListUpdated', { managers }], loaded('NO_FILTER')]);
  // The logout falls into the wait for "wraith". A minute of silence shows that the wait ended
  // with the session and reports nothing afterwards.
  await hear(assistant, () => company.assistants.set('wraith', 'bo', 'ALL'));
  root.connectManager.logout();
  await seconds(60);
  expect(told(assistant)).toEqual([]);
});

test('the host hears what is missing in its requests, and what the server refuses', async () => {
  const phone = await startSignedIn('managerAssistantManager');
  // Each request breaks one rule, and a refused one doesn't keep the next from running. The errors
  // come in the order of the calls.
  const refusals = await hear(phone, (manager) => {
    manager.getFilteringLevel(undefined, 'r1');
    manager.getFilteringLevel({ manager: {} }, 'r2');
    // A number is enough to name somebody but not to ask the server, which needs a login.
    manager.getFilteringLevel({ manager: { phoneNumber: '0891234567' } }, 'r3');
    manager.setFilteringLevel({ manager: al, assistant: {}, filteringLevel: 'ALL' }, 'r4');
    manager.getManagers({}, 'r5');
    manager.getAssistants({ manager: {} }, 'r6');
    // Nothing is missing here, so the request gets as far as the server, which refuses it because
    // "al" isn't his own assistant.
    manager.setFilteringLevel({ manager: al, assistant: al, filteringLevel: 'ALL' }, 'r7');
  });
  expect(refusals.map(([, error]) => error)).toMatchObject([
    { requestId: 'r1', labelKey: 'MISSING_PARAMETER_MANAGER_ASSISTANT' },
    {
      requestId: 'r2',
      labelKey: 'MISSING_USERID_OR_PHONENUMBER_PARAMETER_IN_MANAGER',
      middleWareInfo: { comment: "getFilteringLevel() : JSON manager doesn't contain userid or phoneNumber keys !" },
    },
    { requestId: 'r3', labelKey: 'MISSING_LOGIN_KEY_IN_MANAGER_OR_ASSISTANT' },
    { requestId: 'r4', labelKey: 'MISSING_USERID_OR_PHONENUMBER_PARAMETER_IN_ASSISTANT' },
    { requestId: 'r5', labelKey: 'MISSING_PARAMETER_MANAGER_ASSISTANT' },
    { requestId: 'r6', calledApi: 'getAssistants' },
    { requestId: 'r7', resultCode: 'ERROR_NOT_ASSISTANT', webService: 'ZUKManagerAssistant' },
  ]);
  await hear(phone, (manager) => {
    phone.company.reachable = false;
    manager.getFilteringLevel({ manager: al });
  });
  // The result of `hear` is dropped, so the error has to come after its two seconds. Exactly one
  // event may be there in the end.
  await seconds(10);
  expect(told(phone)).toMatchObject([['ErrorOccurred', { calledApi: 'getFilteringLevel' }]]);
});
