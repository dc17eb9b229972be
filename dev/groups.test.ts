/*
 * Plays supervisors and agents against a simulated company, and checks that what their phones know
 * of groups, calls and presences stays right. Several tests slow down the server's answers and
 * change a group meanwhile, since a phone that relied on the answer alone could miss the change;
 * others make the answer fail through a refusal, a break, a logout or a lost session. Most prepare
 * the company, sign in, cause a change, let some seconds pass and then read the events or the
 * managers' own records. The last test checks that a call needn't wait for 150 colleagues to be
 * looked up.
 */
import { expect, test, vi } from 'vitest';
import type { CHuntingGroupManager } from '../web/src/services/huntingGroupManager';
import type { CSupervisionManager } from '../web/src/services/supervisionManager';
import type { GroupJson, SupervisedUserJson } from '../web/src/services/supervisionManager/records';
import type { Route } from './server';
import { Company } from './server/company';
import type { CompanyGroup } from './server/services/groups';
import { Refusal } from './server/webServices';
import { logIn, type SignedIn, seconds, startSignedIn } from './testing/middleware';

/**
 * The two parts of an event's data that `news` reads. Either may be missing, and then counts as an
 * empty list.
 */
interface Told {
  supervisionUsers?: SupervisedUserJson[];
  membersModified?: { participant?: { login?: string }; roles?: string }[];
}

/** What the host has heard of colleagues since the last look. */
function news({ events }: SignedIn): string[] {
  // Reading the events also uses them up, so each call tells what is new. A member `bo` with the
  // state `BUSY` becomes "bo is BUSY"; a modified member with blank or missing roles "takes none".
  return events().flatMap(([, data]) => {
    const { supervisionUsers = [], membersModified = [] } = data as Told;
    return [
      ...supervisionUsers.map(({ member, dynState }) => `${member?.login} is ${dynState.telState}`),
      ...membersModified.map(({ participant, roles }) => `${participant?.login} takes ${roles ? 'calls' : 'none'}`),
    ];
  });
}

test('a supervisor and two agents see what concerns them, after a break too', async () => {
  const company = new Company();
  // Both are supervised in `g1` and agents of `g2`, where they start without a role. The calls are
  // therefore news for the supervisor, and the logins to `g2` for its members.
  for (const login of ['bo', 'cy']) {
    company.groups.set('g1', login, { rights: ['SUPERVISED'], roles: ['SUPERVISED'] });
    company.groups.set('g2', login, { rights: ['AGENT'], roles: [] });
  }
  const phones: SignedIn[] = [];
  for (const login of ['al', 'bo', 'cy']) {
    phones.push(await startSignedIn('supervisionManager', 'huntingGroupManager', { company, login }));
  }
  const [al, bo] = phones as [SignedIn, SignedIn];
  const presences: string[] = [];
  al.root.server?.subscribe(undefined, 'UpdateBuddy', (userid, presence) => presences.push(`${userid} ${presence}`));
  // Throws away what the phones heard before, takes the step, and gives one string for each phone
  // in the order al, bo, cy. An empty string means that this phone heard nothing of colleagues.
  const hear = async (step: () => void) => {
    for (const phone of phones) phone.events();
    step();
    await seconds(1);
    return phones.map((phone) => news(phone).join());
  };
  const setPresence = (presence: string) =>
    bo.root.server?.send(undefined, undefined, 'set_presence', { presence: [`_user:any:${presence}`] });
  const agent = bo.root.huntingGroupManager as CHuntingGroupManager;

  const logIn = () => agent.loginGroup({ groupId: 'g2' });
  expect(await hear(logIn)).toEqual(['bo takes calls', 'bo takes calls', 'bo takes calls']);
  const call = () => company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
  // One call changes two colleagues: the caller is busy and the called one rings. Just the
  // supervisor is told, so the agents' strings stay empty.
  expect(await hear(call)).toEqual(['bo is BUSY,cy is RINGING', '', '']);
  await hear(() => setPresence('busy'));
  expect(presences).toContain('bo@example.com 1|busy');

  // The company is gone for 30 seconds, and the phones get 60 more to find their way back by
  // themselves. Nobody signs in again here, so the steps that follow depend on what the phones
  // have renewed.
  company.reachable = false;
  await seconds(30);
  company.reachable = true;
  await seconds(60);
  // Emptied so that the next check can be exact: a subscription lost in the break would leave the
  // list empty, and one made twice would show the presence twice.
  presences.length = 0;
  await hear(() => setPresence('away'));
  expect(presences).toEqual(['bo@example.com 1|away']);
  // This is still the call from before the break. The supervisor's phone must have kept or
  // regained it to tell that the ringing one is now busy.
  expect(await hear(() => company.calls.act('cy', 'answer'))).toEqual(['cy is BUSY', '', '']);
  const logOut = () => agent.logoutGroup({ groupId: 'g2' });
  expect(await hear(logOut)).toEqual(['bo takes none', 'bo takes none', 'bo takes none']);
});

test('what changes in a group while it is being read is known afterwards', async () => {
  const { company, root, events } = await startSignedIn('supervisionManager', 'huntingGroupManager');
  company.delayAnswers(0.2);
  const supervision = root.supervisionManager as CSupervisionManager;
  supervision.getGroup({ groupId: 'g1' });
  (root.huntingGroupManager as CHuntingGroupManager).getHuntingGroups();
  // Answers take 0.2 seconds, so after 0.1 both questions are under way, and the new members come
  // between question and answer.
  await seconds(0.1);
  company.groups.set('g1', 'bo', { rights: ['SUPERVISOR'] });
  company.groups.set('g2', 'bo', { rights: ['AGENT'] });
  await seconds(1);
  // Of several events with the same name the last one stays, because later entries overwrite
  // earlier ones. What counts is the final state, not how many steps led to it.
  const last = Object.fromEntries(events()) as Record<string, { group?: { members: object[] }; members?: object[] }>;
  expect(last['onSupervisionMgr_getGroupResponse']?.group?.members).toHaveLength(2);
  expect(last['onHuntingGroupMgr_groupCreated']?.members).toHaveLength(2);
  // The first of these changes has the group read again, and the second one comes meanwhile.
  for (const role of ['SUPERVISED', 'SUPERVISOR']) company.groups.set('g1', 'al', { roles: [role] });
  await seconds(1);
  expect(supervision.myGroups['g1']).toMatchObject({ myRole: 'SUPERVISOR', myRights: 'SUPERVISOR' });
});

test('so is what changes while an older server is asked for the modes of the groups', async () => {
  const company = new Company({ product: '10' });
  const { root, events } = await startSignedIn('supervisionManager', { company });
  company.delayAnswers(0.2);
  (root.supervisionManager as CSupervisionManager).getMyGroups('r1');
  // The answer to the first question is there after 0.2 seconds, so at 0.3 the phone is waiting
  // for the next one, which is when the new member arrives.
  await seconds(0.3);
  company.groups.set('g1', 'bo', { rights: ['SUPERVISED'] });
  await seconds(1);
  const answers = events().flatMap(([, data]) => (data as { groups?: { members: object[] }[] }).groups ?? []);
  expect(answers.at(-1)?.members).toHaveLength(2);
});

test('a supervisor sees his group at once, though all its members sign in as he does', async () => {
  const company = new Company();
  // Twenty agents, `p0` to `p19`. The pattern below matches `p1` and `p2` but not `p11` or `p12`,
  // as it wants a single digit after the letter.
  const agents = Array.from({ length: 20 }, (_, index) => `p${index}`);
  for (const login of agents) {
    // Two of them share a desk phone.
    company.people.hire(login, /p[12]$/.test(login) ? { officePhone: '5100' } : {});
    company.groups.set('g1', login, { rights: ['SUPERVISED'] });
    company.groups.set('g2', login, { rights: ['AGENT'] });
  }
  // The supervisor starts without a role, so that his own login below is a change like those of
  // his agents.
  company.groups.set('g1', 'al', { roles: [] });
  const { root, events } = await startSignedIn('supervisionManager', 'huntingGroupManager', { company });
  events();
  company.requests.length = 0;
  company.delayAnswers(1.5);
  const supervision = root.supervisionManager as CSupervisionManager;
  supervision.loginGroup({ groupId: 'g1', role: 'SUPERVISOR' });
  supervision.getGroup({ groupId: 'g1' }, 'r1');
  (root.huntingGroupManager as CHuntingGroupManager).getHuntingGroups();
  // The sign-ins are spread over 20 × 0.2 = 4 seconds, while an answer takes 1.5. Eight agents
  // have signed in when the first answers are due, at 0, 0.2 and so on up to 1.4, and the others
  // follow later.
  for (const login of agents) {
    company.groups.set('g1', login, { roles: ['SUPERVISED'] });
    company.groups.set('g2', login, { roles: ['AGENT'] });
    await seconds(0.2);
  }
  const heard = new Map(
    events() as [string, { group?: GroupJson; members?: { roles: string }[]; requestId?: string }][],
  );
  const { group, requestId } = heard.get('onSupervisionMgr_getGroupResponse') ?? {};
  // The server has answered before the last of them signed in.
  expect(group?.members.filter(({ role }) => role === 'SUPERVISED').length).toBeGreaterThan(5);
  // The members are the twenty agents and the supervisor himself. The last response bears an id
  // with `QOR_MDW_` in it, not the `r1` that was given with the question.
  expect([group?.members.length, requestId]).toEqual([21, expect.stringContaining('QOR_MDW_')]);
  expect(heard.get('onHuntingGroupMgr_groupCreated')?.members?.filter(({ roles }) => roles).length).toBeGreaterThan(5);
  // His own question, that of the host, and the hunting groups are read once each.
  const reads = company.requests.filter(({ method, path }) => method === 'GET' && path.includes('/supervision'));
  // The sign-ins of the agents must not cause further reads: a read for each change would add many
  // more paths to this list.
  expect(reads.map(({ path }) => path.split('/').at(-1)).sort()).toEqual(['g1', 'g1', 'supervision']);
  await seconds(5);
  expect(Object.keys(supervision.supervisedUsers)).toEqual(
    expect.arrayContaining(agents.map((login) => `${login}@example.com`)),
  );
});

test.each(['a refusal', 'a break', 'a logout', 'a lost session'])(
  'a group that %s has kept from him is read with its next change',
  async (what) => {
    const company = new Company();
    company.groups.set('g1', 'bo', { rights: ['SUPERVISED'] });
    company.groups.set('g1', 'al', { roles: [] });
    const { root } = await startSignedIn('supervisionManager', { company });
    const supervision = root.supervisionManager as CSupervisionManager;
    // This refusal stays in force until the same route gets its normal answer back near the end of
    // the test.
    if (what === 'a refusal') company.web.rest('GET', '/1.0/supervision/*', new Refusal('ERROR_BUSY'));
    company.delayAnswers(1);
    if (what === 'a lost session') {
      company.web.loseSessions();
      company.loseAnswers(({ headers }) => headers['soapaction'] === 'login');
      // This change finds out, and for the next one there is no session.
      company.groups.set('g1', 'bo', { rights: ['SUPERVISOR'] });
      await seconds(5);
    }
    // This change has the group read, and the answer takes a second. The break or the logout comes
    // 0.2 seconds later, and so hits the reading midway.
    company.groups.set('g1', 'al', { roles: ['SUPERVISOR'] });
    await seconds(0.2);
    if (what === 'a break') company.reachable = false;
    if (what === 'a logout') root.connectManager.logout();
    await seconds(10);
    company.delayAnswers(0);
    company.reachable = true;
    // After a logout the user has to sign in himself; in the other cases the phone must recover
    // without help.
    if (what === 'a logout') await logIn(root);
    await seconds(60);
    // A function, so that each read gets the group as it is at that moment. A fixed record would
    // hide the changes made below.
    const answer = () => company.groups.toJson(company.groups.all.get('g1') as CompanyGroup);
    company.web.rest('GET', '/1.0/supervision/*', answer);
    company.groups.set('g1', 'al', { roles: [] });
    company.groups.set('g1', 'al', { roles: ['SUPERVISOR'] });
    await seconds(5);
    // `reading` must be undefined again as well: a mark left over from the failed read would mean
    // that the phone still waits for it.
    expect(supervision.myGroups['g1']).toMatchObject({ supervised: true, reading: undefined });
  },
);

test.each<[what: string, answer: Route]>([
  ['refuses that', (_request, reply) => reply.send(503)],
  ["doesn't answer", (_request, reply) => void setTimeout(reply.cut, 1000)],
])('what changes while a group is read is known although the server %s', async (_what, answer) => {
  const company = new Company();
  company.groups.set('g1', 'bo', { rights: ['SUPERVISED'] });
  company.groups.set('g1', 'al', { roles: [] });
  const { root } = await startSignedIn('supervisionManager', { company });
  // The route fails the first read alone. `answerAgain` removes it half a second later, before the
  // second change, so that a further read can succeed.
  const answerAgain = company.route('/api/rest/1.0/supervision/g1', answer);
  company.delayAnswers(1);
  company.groups.set('g1', 'al', { roles: ['SUPERVISOR'] });
  await seconds(0.5);
  answerAgain();
  company.groups.set('g1', 'bo', { rights: ['SUPERVISOR'] });
  await seconds(5);
  const { myGroups, supervisedUsers } = root.supervisionManager as CSupervisionManager;
  // Both members must be known: the one whose change started the failed read, and the one who
  // changed while it was going on.
  expect([myGroups['g1']?.supervised, Object.keys(supervisedUsers)]).toEqual([
    true,
    ['al@example.com', 'bo@example.com'],
  ]);
});

const colleagues = Array.from({ length: 150 }, (_, index) => `p${index}`);
/**
 * Gives a function that adds the group to a company later, because the table below is built before
 * any company exists. All 151 members have the same right and no role.
 */
const groupOf = (type: 'SUPERVISION' | 'HUNTING_GROUP', right: string) => (company: Company) => {
  const members = new Map(['al', ...colleagues].map((login) => [login, { rights: [right], roles: [] }]));
  company.groups.add({ identifier: 'g3', name: 'All', type, members });
};

test.each<[what: string, prepare: (company: Company) => void]>([
  ['a large group', groupOf('SUPERVISION', 'SUPERVISED')],
  ['a large hunting group', groupOf('HUNTING_GROUP', 'AGENT')],
  [
    'a large meeting',
    ({ conferences }) => {
      const roster = colleagues.map((login) => `${login}@example.com`).join(';');
      conferences.add({ owner: 'al@example.com', roster });
    },
  ],
])('%s keeps no call waiting after the first sign-in', async (_what, prepare) => {
  const company = new Company();
  for (const login of colleagues) company.people.hire(login);
  prepare(company);
  company.delayRequests(0.1);
  const { root } = await startSignedIn({ company });
  const { participantManager } = root;
  const dialable = vi.fn();
  participantManager.library.zukProtocol.makeDialable('+4930', dialable);
  // Somebody of the group calls.
  const caller = () => participantManager.party('p149@example.com')?.type;
  expect(caller()).toBe('PENDING');
  // Requests are delayed by 0.1 seconds. If the caller and the number had to wait for 150
  // colleagues one after the other, that would take 15 seconds instead of at most 0.3.
  await seconds(0.3);
  expect([caller(), dialable.mock.lastCall?.[1]]).toEqual(['USER', '0004930']);
  await seconds(30);
  expect(participantManager.party('p148')?.type).toBe('USER');
});
