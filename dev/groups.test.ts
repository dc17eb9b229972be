import { expect, test } from 'vitest';
import type { CHuntingGroupManager } from '../web/src/services/huntingGroupManager';
import type { SupervisedUserJson } from '../web/src/services/supervisionManager/records';
import { type SignedIn, seconds, startSignedIn } from './middlewareTesting';
import { Company } from './server/company';

interface Told {
  supervisionUsers?: SupervisedUserJson[];
  membersModified?: { participant?: { login?: string }; roles?: string }[];
}

/** What the host has heard of colleagues since the last look. */
function news({ events }: SignedIn): string[] {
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
  expect(await hear(call)).toEqual(['bo is BUSY,cy is RINGING', '', '']);
  await hear(() => setPresence('busy'));
  expect(presences).toContain('bo@example.com 1|busy');

  company.reachable = false;
  await seconds(30);
  company.reachable = true;
  await seconds(60);
  presences.length = 0;
  await hear(() => setPresence('away'));
  expect(presences).toEqual(['bo@example.com 1|away']);
  expect(await hear(() => company.calls.act('cy', 'answer'))).toEqual(['cy is BUSY', '', '']);
  const logOut = () => agent.logoutGroup({ groupId: 'g2' });
  expect(await hear(logOut)).toEqual(['bo takes none', 'bo takes none', 'bo takes none']);
});
