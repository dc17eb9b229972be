import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import type { CompanyGroup } from '../../../../dev/server/services/groups';
import { Refusal } from '../../../../dev/server/webServices';
import { logIn, type StartOptions, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CCoreLibrary } from '../../infrastructure/library';
import type { GroupMember } from '../../infrastructure/records/groups';
import type { CSupervisionManager } from '.';
import type { GroupJson, MemberJson, SupervisedUserJson } from './records';

const SUPERVISOR = { rights: ['SUPERVISOR'], roles: ['SUPERVISOR'] };
const SUPERVISED = { rights: ['SUPERVISED'], roles: ['SUPERVISED'] };

const loginOf = (party: { userid?: string } | undefined) => party?.userid?.replace('@example.com', '');

/** The people in what the host was told, with what they are logged in as or do at the phone. */
function shown(value: unknown): string {
  if (Array.isArray(value)) return value.map(shown).join(' ');
  const { members, partyInfo, role, member, dynState } = value as GroupJson & MemberJson & SupervisedUserJson;
  if (members) return `(${shown(members)})`;
  return partyInfo ? `${loginOf(partyInfo.participant)}:${role}` : `${loginOf(member)}:${dynState?.telState}`;
}

async function start(options: StartOptions = {}) {
  const { login = 'al' } = options;
  const phone = await startSignedIn('supervisionManager', options);
  const { root, company, events } = phone;
  const manager = root.supervisionManager as CSupervisionManager;
  /** What the host has heard since the last look. */
  const told = () =>
    events().map(([name, data]) => {
      const event = name.replace('onSupervisionMgr_', '');
      const { members, labelKey, resultCode, ...about } = data as Record<string, unknown>;
      const lists = Object.entries(about).filter(([, value]) => typeof value === 'object');
      if (members || labelKey) return `${event} ${members ? shown(members) : (resultCode ?? labelKey)}`;
      return [event, ...lists.map(([list, people]) => `${list} ${shown(people)}`)].join(' ');
    });
  const hear = async (step: () => void) => {
    told();
    step();
    await seconds(2);
    return told();
  };
  /** Whose presence the server was asked for since the last look: 900 seconds long, or for a last time. */
  const followed = () => {
    const asked = company.session.commands.splice(0).filter(({ action }) => action === 'get_buddy_presence');
    return asked.flatMap(({ fields, ...command }) =>
      command.login === login ? `${loginOf({ userid: fields['buddyid'] })} ${fields['expires']}` : [],
    );
  };
  return { ...phone, manager, told, hear, followed };
}

/** A company with these members in its group for supervision. */
function companyOf(
  members: Record<string, typeof SUPERVISOR>,
  options?: ConstructorParameters<typeof Company>[0],
): Company {
  const company = new Company(options);
  for (const [login, membership] of Object.entries(members)) company.groups.set('g1', login, membership);
  return company;
}

test.each<[string, ConstructorParameters<typeof Company>[0]]>([
  ['a newer', {}],
  ['an older', { product: '10' }],
])('on %s server a supervisor sees calls, and presences while he is logged in', async (_name, options) => {
  const company = companyOf({ bo: SUPERVISED }, options);
  const { manager, told, hear, followed } = await start({ company });
  expect([told(), followed()]).toEqual([['getMyGroupsResponse groups (al:SUPERVISOR bo:SUPERVISED)'], ['bo 900']]);
  const call = () => company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
  expect(await hear(call)).toEqual(['supervisedUpdated supervisionUsers bo:BUSY']);
  expect(await hear(() => manager.refreshSupervised({ groupId: 'g1' }))).toEqual([
    'supervisedUpdated supervisionUsers bo:BUSY',
  ]);

  expect(await hear(() => manager.logoutGroup({ groupId: 'g1' }))).toEqual(['groupModified membersModified al:NONE']);
  expect(followed()).toEqual(['bo 0']);
  expect(await hear(() => manager.loginGroup({ groupId: 'g1', role: 'SUPERVISOR' }))).toEqual([
    'groupModified membersModified al:SUPERVISOR',
    'getGroupResponse group (al:SUPERVISOR bo:SUPERVISED)',
  ]);
  expect(followed()).toEqual(['bo 900']);

  company.reachable = false;
  await seconds(10);
  company.groups.set('g1', 'cy', SUPERVISED);
  company.reachable = true;
  await seconds(60);
  expect(told()).toEqual(['getGroupResponse group (al:SUPERVISOR bo:SUPERVISED cy:SUPERVISED)']);
  // No member's presence was given up in between.
  expect(followed().filter((presence) => !presence.endsWith('900'))).toEqual([]);
});

test('those who are only supervised see their supervisors, and the group anew when it changes who that is', async () => {
  const company = companyOf({ bo: SUPERVISED, cy: SUPERVISED });
  company.people.hire('dee');
  const { told, hear, followed } = await start({ company, login: 'bo' });
  expect([told(), followed()]).toEqual([['getMyGroupsResponse groups (al:SUPERVISOR bo:SUPERVISED)'], ['al 900']]);
  expect(await hear(() => company.groups.set('g1', 'dee', SUPERVISED))).toEqual([]);
  const { requests } = company;
  requests.length = 0;
  expect(await hear(() => company.groups.set('g1', 'cy', SUPERVISOR))).toEqual([
    'getGroupResponse group (al:SUPERVISOR bo:SUPERVISED cy:SUPERVISOR)',
    'groupModified membersModified cy:SUPERVISOR',
  ]);
  expect(requests.filter(({ path }) => path.endsWith('/supervision/g1'))).toHaveLength(1);
  expect(followed()).toContain('cy 900');
  // The server still tells the old state when it is asked.
  company.web.rest('GET', '/1.0/supervision/g1', company.groups.toJson(company.groups.all.get('g1') as CompanyGroup));
  requests.length = 0;
  expect(await hear(() => company.groups.set('g1', 'cy', SUPERVISED))).toEqual([
    'getGroupResponse group (al:SUPERVISOR bo:SUPERVISED cy:SUPERVISOR)',
  ]);
  expect(requests.filter(({ path }) => path.endsWith('/supervision/g1'))).toHaveLength(1);
  expect(followed()).toEqual(['cy 0']);
});

test('somebody in two groups is followed until both have let him go', async () => {
  const company = companyOf({ bo: SUPERVISED });
  const { manager, told, hear, followed } = await start({ company });
  followed();
  const members = new Map([
    ['al', SUPERVISOR],
    ['bo', SUPERVISED],
  ]);
  expect(await hear(() => company.groups.add({ identifier: 'g3', name: 'Support', members }))).toEqual([
    'groupMemberInserted al:SUPERVISOR bo:SUPERVISED',
  ]);
  expect(manager.supervisedUsers['bo@example.com']).toEqual({ g1: 'Sales', g3: 'Support' });
  expect(await hear(() => company.groups.set('g1', 'bo'))).toEqual(['groupModified membersRemoved bo:SUPERVISED']);
  expect(followed()).toEqual([]);
  expect(await hear(() => company.groups.remove('g3'))).toEqual(['groupMemberRemoved']);
  expect(followed()).toEqual(['bo 0']);
  expect([told(), Object.keys(manager.myGroups)]).toEqual([[], ['g1']]);
});

test.each(['12', '10'])('a new group is there as it is once the host hears of it (server %s)', async (product) => {
  const company = new Company({ product });
  const { manager, hear, followed } = await start({ company, login: 'bo' });
  company.delayRequests(0.2);
  const members = new Map([
    ['al', SUPERVISOR],
    ['bo', SUPERVISED],
    ['cy', SUPERVISED],
  ]);
  const add = (identifier: string, then: () => void = () => {}) =>
    hear(() => {
      company.groups.add({ identifier, name: identifier, members });
      setTimeout(then, 100);
    });
  followed();
  // Those who are only supervised don't see each other.
  expect(await add('g3')).toEqual(['groupMemberInserted al:SUPERVISOR bo:SUPERVISED']);
  expect([followed(), manager.myGroups['g3']?.groupMode]).toEqual([['al 900'], 'REGULAR']);
  company.people.hire('dee');
  expect(await add('g4', () => company.groups.set('g4', 'dee', SUPERVISOR))).toEqual([
    'groupMemberInserted al:SUPERVISOR bo:SUPERVISED dee:SUPERVISOR',
  ]);
  expect(await add('g5', () => company.groups.set('g5', 'bo'))).toEqual([]);
  expect(await add('g6', () => company.groups.remove('g6'))).toEqual(['groupMemberRemoved']);
  expect(Object.keys(manager.myGroups)).toEqual(['g3', 'g4']);
});

test('a new group that nobody can read is taken as the server has told of it', async () => {
  const { company, hear } = await start();
  company.web.rest('GET', '/1.0/supervision/*', new Refusal('ERROR_BUSY'));
  const members = new Map([
    ['al', SUPERVISED],
    ['bo', SUPERVISED],
  ]);
  expect(await hear(() => company.groups.add({ identifier: 'g3', name: 'Support', members }))).toEqual([
    'groupMemberInserted al:SUPERVISED bo:SUPERVISED',
  ]);
});

test('groups that could not be loaded come with the next connection, and another user has his own', async () => {
  const company = companyOf({ bo: SUPERVISED });
  const { root, manager, told, followed } = await start({ company });
  const { connectManager } = root;
  const next = async (login: string) => {
    connectManager.logout();
    await seconds(1);
    told();
    followed();
    await logIn(root, login);
    return told();
  };
  const answer = () => ({ groups: company.groups.of('bo').map((group) => company.groups.toJson(group)) });
  company.web.rest('GET', '/1.0/supervision', new Refusal('ERROR_BUSY'));
  expect(await next('bo')).toEqual(['ErrorOccurred ERROR_BUSY']);
  expect([Object.keys(manager.myGroups), manager.supervisedUsers]).toEqual([[], {}]);
  company.web.rest('GET', '/1.0/supervision', answer);
  company.session.pipe?.cut();
  await seconds(60);
  expect(told()).toEqual(['getMyGroupsResponse groups (al:SUPERVISOR bo:SUPERVISED)']);
  expect(Object.keys(manager.supervisedUsers)).toEqual(['bo@example.com', 'al@example.com']);

  // Groups of other kinds aren't kept.
  company.groups.remove('g1');
  company.groups.set('g2', 'bo', { rights: ['AGENT'], roles: [] });
  await seconds(1);
  company.session.pipe?.cut();
  await seconds(60);
  expect(told()).toEqual(['groupMemberRemoved', 'getMyGroupsResponse']);
});

test.each(['12', '10'])('groups that come and go during a break do so at the host (server %s)', async (product) => {
  const company = companyOf({ bo: SUPERVISED }, { product });
  company.people.hire('dee');
  const add = (identifier: string, other: string) => {
    const members = new Map([
      ['al', SUPERVISOR],
      [other, SUPERVISED],
    ]);
    company.groups.add({ identifier, name: identifier, members });
  };
  add('g3', 'bo');
  add('g4', 'cy');
  const { manager, told, followed } = await start({ company });
  company.reachable = false;
  await seconds(10);
  company.groups.remove('g3');
  company.groups.set('g4', 'al');
  add('g5', 'bo');
  add('g6', 'dee');
  told();
  followed();
  company.reachable = true;
  await seconds(60);
  expect(told()).toEqual([
    'groupMemberRemoved',
    'groupMemberRemoved',
    'getGroupResponse group (al:SUPERVISOR bo:SUPERVISED)',
    'getGroupResponse group (al:SUPERVISOR bo:SUPERVISED)',
    'getGroupResponse group (al:SUPERVISOR dee:SUPERVISED)',
  ]);
  expect(Object.keys(manager.myGroups)).toEqual(['g1', 'g5', 'g6']);
  expect(followed()).toEqual(expect.arrayContaining(['cy 0', 'dee 900']));
});

test('an answer that holds no list of groups takes none away', async () => {
  const { company, manager, told } = await start();
  for (const answer of [null, {}, new Refusal('ERROR_BUSY')]) {
    company.web.rest('GET', '/1.0/supervision', answer);
    told();
    company.session.pipe?.cut();
    await seconds(60);
    expect(told()).toEqual(answer instanceof Refusal ? ['ErrorOccurred ERROR_BUSY'] : []);
    expect(Object.keys(manager.myGroups)).toEqual(['g1']);
  }
  company.web.rest('GET', '/1.0/supervision', { groups: [] });
  company.session.pipe?.cut();
  await seconds(60);
  expect([told(), manager.myGroups]).toEqual([['groupMemberRemoved'], {}]);
});

test('the host hears when a break keeps from it what it asked for, also without a request id', async () => {
  const { company, manager, hear } = await start();
  const refused = await hear(() => {
    company.reachable = false;
    manager.getGroup({ groupId: 'g1' });
    manager.getMyGroups();
    // Hosts write null for what they don't know.
    manager.getMyGroups(null as never);
  });
  expect(refused).toEqual(Array(3).fill('ErrorOccurred UNSENT'));
});

test('the host hears of what it asked for, and what is wrong with that', async () => {
  const { manager, hear } = await start();
  const answers = await hear(() => {
    manager.getGroup({ groupId: 'g1' });
    manager.getGroup({ groupId: 'g2' });
  });
  expect(answers).toEqual(['getGroupResponse group (al:SUPERVISOR)', 'getGroupResponse']);
  const refused = await hear(() => {
    manager.getGroup(undefined);
    manager.loginGroup({ groupId: 'g1' });
    manager.loginGroup({ groupId: 'g1', role: 'NONE' });
    manager.logoutGroup({});
    manager.getStateOfSupervisedMembers({});
    manager.getCapabilities();
    manager.getGroup({ groupId: 'g7' });
  });
  expect(refused.map((error) => error.replace('ErrorOccurred ', ''))).toEqual([
    'MISSING_GROUP_ID_PARAMETER',
    'MISSING_GROUP_ID_OR_ROLE_PARAMETER',
    'BAD_VALUE_FOR_ROLE_PARAMETER',
    'MISSING_GROUP_ID_PARAMETER',
    'MISSING_GROUP_ID_PARAMETER',
    'ERROR_INVALID_OPERATION',
    'ERROR_UNKNOWN_GROUP',
  ]);
  const older = await start({ company: new Company({ product: '10' }) });
  older.events();
  older.manager.getCapabilities('r1');
  await seconds(1);
  expect(older.events()).toEqual([
    ['onSupervisionMgr_capabilitiesResponse', { capabilities: { getRight: true, logRight: true }, requestId: 'r1' }],
  ]);
});

test('what a member is written as, and whom a supervised user sees', async () => {
  const { root, events } = await start();
  events();
  const { jebEvents } = root.getProtectedObject('core') as CCoreLibrary;
  const members: GroupMember[] = [
    { identity: { email: 'bo@example.com', tags: [{ name: 'room', value: '7' }] }, masked: false },
    { identity: { phones: { number: '5002' }, firstName: 'Cy' }, right: 'BOTH', logRole: 'SUPERVISED' },
    { identity: { email: 'dee@example.com' }, right: 'SUPERVISED', logRole: 'SUPERVISOR' },
    { identity: { firstName: 'Nobody' } },
    { identity: { email: 'bo@example.com', anonymous: true } },
    { identity: { email: 'al@example.com' }, right: 'SUPERVISED' },
  ];
  const told = (groupMode: string) => {
    jebEvents.dispatch('onGroupCreated', [{ identifier: 'g3', groupType: 'SUPERVISION', groupMode, members }]);
    const group = events().at(-1)?.[1] as GroupJson;
    return group.members.map(({ partyInfo, ...member }) => {
      const { userid, phoneNumber, firstName } = partyInfo?.participant ?? {};
      return { ...member, who: userid ?? phoneNumber, firstName, tags: partyInfo?.tagValuePairs };
    });
  };
  const [bo, cy, dee, anonymous, al] = [
    { who: 'bo@example.com', tags: [{ name: 'room', value: '7' }], right: 'BOTH', role: 'NONE', membermasked: false },
    { who: '5002', firstName: 'Cy', right: 'BOTH', role: 'SUPERVISED' },
    { who: 'dee@example.com', right: 'SUPERVISED', role: 'SUPERVISOR' },
    { who: 'anonymous', right: 'BOTH', role: 'NONE' },
    { who: 'al@example.com', firstName: 'Al', right: 'SUPERVISED', role: 'NONE' },
  ];
  expect(told('COLLABORATION')).toEqual([bo, cy, dee, anonymous, al]);
  expect(told('REGULAR')).toEqual([bo, cy, anonymous, al]);
});
