/*
 * Two tests start a signed-in user's middleware on a fake clock and use it as its host would. The
 * first calls the listed operations with malformed arguments, then checks that the user's own
 * record is unchanged and that a lookup still gets through. The second fills the host's address
 * book and reads back the names found for three numbers.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from './testing/middleware';

/** What a host calls to find people, to change what is known of them, and to supervise them. */
const OPERATIONS = {
  participantManager: [
    'getParticipant',
    'getParticipantToPassA_Call',
    'getFavourite',
    'getFavouriteParticipants',
    'serializeParticipant',
    'completingParticipantWithKVuser',
    'createFavourite',
    'deleteFavourite',
    'acceptOrBlockFavourite',
    'getParticipantPresence',
    'getParticipantsPresence',
    'getCollaborationPresence',
    'subscribePresence',
    'unSubscribePresence',
    'setPresence',
    'setUserNote',
    'setAvatar',
    'deleteAvatar',
    'uploadAvatar',
    'uploadAvatarForAnonymous',
    'updateAvatarList',
    'updateProfileForLocalParticipant',
  ],
  directorySearchManager: ['searchOnServer', 'searchOnLocal', 'searchOnNative', 'stopServerCurrentSearch'],
  supervisionManager: ['getGroup', 'loginGroup', 'logoutGroup', 'loadThisGroup', 'unloadThisGroup'],
} as const;

/** A record that refers to itself. */
const ring: Record<string, unknown> = { userid: '', phoneNumber: 7, searchCriteria: { name: 7 } };
ring['participant'] = ring;

/**
 * Each entry is one whole argument list, spread into the call, so the first calls with no
 * arguments at all. JSON.stringify throws on the ring, which catches an operation that serializes
 * its input unchecked.
 */
const NONSENSE = [[], [null, null, null], ['', ''], [{}], [[null]], [7, 7, 7], [ring, ring, ring]];

test('a host that sends nonsense breaks nothing', async () => {
  const { root, events } = await startSignedIn('participantManager');
  const people = root.participantManager;
  // Some of the nonsense sets an empty note, so there is one from the start.
  people.setUserNote('');
  await seconds(1);
  // Gives text rather than the live object, so later changes can't alter what was kept as the
  // state before.
  const described = () => JSON.stringify(people.localParticipant.serializeLocalParticipant());
  const before = described();
  for (const [slot, names] of Object.entries(OPERATIONS)) {
    const manager: unknown = root[slot as keyof typeof OPERATIONS];
    for (const name of names) {
      const operation = (manager as Record<string, (...args: unknown[]) => void>)[name];
      for (const args of NONSENSE) expect(() => operation?.(...args), name).not.toThrow();
    }
  }
  // Timers and answers that the calls have set off get a minute of fake time to do their damage
  // before the comparison.
  await seconds(60);
  expect(described()).toBe(before);
  events();
  people.getParticipant({ phoneNumber: '5001' });
  await seconds(1);
  // The list was emptied before the lookup, so no event from the nonsense can satisfy this.
  expect(events().at(-1)).toMatchObject(['onParticipantMgr_participantUpdate', { participant: { firstName: 'Bo' } }]);
});

test('a caller is found among ten thousand contacts', async () => {
  const { root, host } = await startSignedIn();
  // Index 4711 is padded to 004711 and becomes +49 170 9004711, which the test dials as
  // 000491709004711.
  host.contacts = Array.from({ length: 10_000 }, (_, index) => ({
    rawId: String(index),
    name: { givenName: `Nr. ${index}` },
    phoneNumbers: [{ type: 'mobile', value: `+49 170 9${String(index).padStart(6, '0')}` }],
  }));
  const people = root.participantManager;
  // The last one is nobody's number, and everybody's begins with it.
  const numbers = ['000491709004711', '5001', '00049170'];
  // The first call for each number only sets the search going; its result is read after the wait.
  for (const number of numbers) people.party(number);
  await seconds(2);
  const names = numbers.map((number) => people.serializeParticipant(people.party(number), true)?.firstName);
  expect(names).toEqual(['Nr. 4711', 'Bo', undefined]);
});
