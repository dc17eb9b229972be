/*
 * Runs the hunting-group manager against a simulated company and checks the events that the host
 * receives. A test signs a user in, then changes the company's groups or calls the manager, and
 * compares what `hear` returns. `hear` discards earlier events, runs the step and waits; `shown`
 * shortens the events to logins, so that expectations stay readable. Time and the company's state
 * carry over from step to step within a test, so the order of the steps matters.
 */
import { expect, test } from 'vitest';
import { line } from '../../../../dev/server/sessionServer';
import { Refusal } from '../../../../dev/server/webServices';
import { logIn, type SignedIn, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CHuntingGroupManager } from '.';

/**
 * A member who may act as agent but isn't logged in as one: he is shown without "*" until
 * `loginGroup` succeeds.
 */
const AGENT = { rights: ['AGENT'], roles: [] };

type Told = [event: string, ...about: unknown[]][];

/** What the host hears of the user's groups after the step: each event, and its logins with a "*" for agents. */
async function hear({ root, events }: SignedIn, step: (manager: CHuntingGroupManager) => void): Promise<Told> {
  // Reading the events also empties the list, so what happened before the step doesn't show up in
  // the result.
  events();
  step(root.huntingGroupManager as CHuntingGroupManager);
  await seconds(1);
  return shown(events());
}

type Members = { participant: { userid: string }; roles: string }[] | undefined;

function shown(events: ReturnType<SignedIn['events']>): Told {
  // `roles` is 'AGENT' or an empty text, so the mail domain is replaced by "*" or by nothing: "al"
  // or "al*". A missing list stays undefined, unlike an empty one, which gives ''.
  const names = (members: Members) =>
    members?.map(({ participant, roles }) => participant.userid.replace(/@.*/, roles && '*')).join(' ');
  return events.map(([name, data]) => {
    const { group, members, membersAdded, membersModified, membersRemoved, ...rest } = data as Record<
      string,
      Members
    > & {
      group?: { members: Members };
    };
    const changes = { added: names(membersAdded), modified: names(membersModified), removed: names(membersRemoved) };
    const about = { ...rest, ...changes, group: names(group?.members), members: names(members) };
    // The round trip through JSON drops undefined members, so an event shows only the lists that
    // it carried.
    return [name.replace('onHuntingGroupMgr_', ''), JSON.parse(JSON.stringify(about))];
  });
}

test('agents log in and out, and each hears of it, after a break too', async () => {
  const al = await startSignedIn('huntingGroupManager');
  const { company } = al;
  expect(shown(al.events())).toEqual([
    ['groupCreated', { identifier: 'g2', name: 'Hotline', groupType: 'HUNTING_GROUP', members: 'al' }],
  ]);
  expect(await hear(al, () => company.groups.set('g2', 'bo', AGENT))).toEqual([
    ['groupModified', { identifier: 'g2', name: 'Hotline', type: 'HUNTING_GROUP', added: 'bo' }],
  ]);
  // Bo joins the same company in a session of his own, so one change can be checked from both
  // sides.
  const bo = await startSignedIn('huntingGroupManager', { company, login: 'bo' });
  const modified = (modified: string) => [
    ['groupModified', { identifier: 'g2', name: 'Hotline', type: 'HUNTING_GROUP', modified }],
  ];
  expect(await hear(al, (manager) => manager.loginGroup({ groupId: 'g2' }, 'r1'))).toEqual(modified('al*'));
  // Only the last event counts here, since bo's list still holds those from his own sign-in.
  expect(shown(bo.events()).slice(-1)).toEqual(modified('al*'));
  company.reachable = false;
  await seconds(10);
  // Cy is added while nobody can be reached, so no single event tells of him; only loading the
  // groups anew after the break can.
  company.groups.set('g2', 'cy', AGENT);
  company.reachable = true;
  await seconds(60);
  const loaded = { identifier: 'g2', name: 'Hotline' };
  // The reload first removes the known group, then creates it with its present members. Al is
  // still an agent, and cy has appeared.
  expect(shown(bo.events())).toEqual([
    ['groupRemoved', loaded],
    ['groupCreated', { ...loaded, groupType: 'HUNTING_GROUP', members: 'al* bo cy' }],
  ]);
  expect(await hear(al, (manager) => manager.logoutGroup({ groupId: 'g2' }))).toEqual(modified('al'));
  // Setting a member without rights takes him out of the group.
  expect(await hear(bo, () => company.groups.set('g2', 'cy'))).toMatchObject([['groupModified', { removed: 'cy' }]]);
  // The name is missing here, whereas a removal during a reload takes it from the manager's own
  // record.
  const removed = [['groupRemoved', { identifier: 'g2' }]];
  expect(await hear(bo, () => company.groups.remove('g2'))).toEqual(removed);
});

test('another user hears of his own groups only, and a PYX user of none', async () => {
  const { root, company, events } = await startSignedIn('huntingGroupManager', 'systemManager');
  company.groups.add({ identifier: '7', name: 'Seven', type: 'HUNTING_GROUP', members: new Map([['bo', AGENT]]) });
  // Cy's session begins with a line that makes him a PYX user; the others get no extra line.
  company.session.welcome((login) =>
    login === 'cy' ? [line('UpdateBuddyData', 'cy@example.com', 'zuk', 'userType=PYX')] : [],
  );
  const next = async (login: string) => {
    root.connectManager.logout();
    await seconds(1);
    events();
    await logIn(root, login);
    const told = events().filter(([name]) => /HuntingGroup|initApplication/.test(name));
    // The first value of an event's data is enough: the identifier for a group, the state for the
    // application. Values that begin with "LO" are left out.
    return told.map(([, data]) => Object.values(data as object)[0]).filter((key) => !/^LO/.test(key));
  };
  // Al's group g2 must not show up: had the manager kept it over the logout, its removal would be
  // told before group 7.
  expect(await next('bo')).toEqual(['7', 'APPLICATION_READY']);
  // Cy is put into a group first, so that the silence comes from his user type and not from having
  // no groups.
  company.groups.set('g2', 'cy', AGENT);
  expect(await next('cy')).toEqual(['APPLICATION_READY']);
});

test('one group is read, and what is wrong is told with the request id', async () => {
  const al = await startSignedIn('huntingGroupManager');
  const { company } = al;
  const asked = (groupId?: string) =>
    hear(al, (manager) => manager.getHuntingGroup(groupId ? { groupId } : undefined, 'r1'));
  const [response] = await asked('g2');
  expect(response).toEqual(['getGroupResponse', { requestId: 'r1', group: 'al' }]);
  // The server knows g1, but it is no hunting group: the answer comes without `group` and isn't an
  // error, unlike that for g7 below.
  expect(await asked('g1')).toEqual([['getGroupResponse', { requestId: 'r1' }]]);

  // The name in `calledApi` is spelled as the operation declares it, and the host receives it so.
  const refused = { labelKey: 'MISSING_GROUP_ID_PARAMETER', calledApi: 'getHuntinGroup', requestId: 'r1' };
  expect(await asked()).toMatchObject([['ErrorOccurred', refused]]);
  const failed = { webService: 'ZUKRestGroups', webServiceOperation: 'getRestGroup', calledApi: 'getRestGroup' };
  const [error] = await asked('g7');
  expect(error).toMatchObject(['ErrorOccurred', { resultCode: 'ERROR_UNKNOWN_GROUP', ...failed }]);
  // The request for one group sets an empty request id of its own, so 'r1' doesn't reach this
  // error. The failed logout below does carry its id.
  expect(error?.[1]).not.toHaveProperty('requestId');
  expect(await hear(al, (manager) => manager.logoutGroup({ groupId: 'g7' }, 'r2'))).toMatchObject([
    ['ErrorOccurred', { webServiceOperation: 'logoffGroup', calledApi: 'logoutGroup', requestId: 'r2' }],
  ]);

  // A list that can't be loaded leaves the known groups.
  company.web.rest('GET', '/1.0/supervision', new Refusal('ERROR_BUSY'));
  expect(await hear(al, (manager) => manager.getHuntingGroups())).toMatchObject([
    ['ErrorOccurred', { resultCode: 'ERROR_BUSY', calledApi: 'getHuntingGroups' }],
  ]);
  // An answer without a list must not be taken for an empty one, so no group is reported as gone.
  company.web.rest('GET', '/1.0/supervision', {});
  expect(await hear(al, (manager) => manager.getHuntingGroups())).toEqual([]);
  // This shows that g2 is still kept: for a group it had forgotten, the manager would tell
  // `groupCreated` instead.
  expect(await hear(al, () => company.groups.set('g2', 'bo', AGENT))).toMatchObject([['groupModified', {}]]);
});
