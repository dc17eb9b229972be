import { expect, test, vi } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';

test('all who look for somebody wait for one record, which keeps what was told of him meanwhile', async () => {
  const { root, company } = await startSignedIn();
  const people = root.participantManager;
  await seconds(1);
  for (const text of ['5001', 'who@example.net', '0891234567']) {
    const asked = company.requests.length;
    Object.assign(people.party(text) ?? {}, { nickname: 'Nick' });
    const found = vi.fn();
    for (let count = 0; count < 2; count++) people.getParticipant({ userid: text }, undefined, found);
    await seconds(1);
    const party = people.party(text);
    expect(party).toMatchObject({ nickname: 'Nick' });
    expect(found.mock.calls).toEqual([[party], [party]]);
    const profiles = company.requests.slice(asked).filter(({ body }) => body.includes('getContactProfile'));
    expect(profiles).toHaveLength(text === '0891234567' ? 0 : 1);
  }
});

test('whoever is looked for by his address and his number at once is one record', async () => {
  const { root } = await startSignedIn();
  const people = root.participantManager;
  await seconds(1);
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
  await seconds(30);
  expect(isFound()).toBe(false);
  company.reachable = true;
  await seconds(60);
  expect(isFound()).toBe(true);
});
