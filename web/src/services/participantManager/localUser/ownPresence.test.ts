import { beforeEach, expect, test, vi } from 'vitest';
import { type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';

let al: SignedIn;
let people: SignedIn['root']['participantManager'];

beforeEach(async () => {
  al = await startSignedIn('participantManager');
  people = al.root.participantManager;
  await seconds(1);
  al.events();
});

/** What the host hears of a step: each event with what it is about, and the request that it answers. */
async function heard(step: () => void, wait = 1): Promise<unknown[][]> {
  step();
  await seconds(wait);
  return al.events().map(([name, data]) => {
    const { requestId, ...rest } = data as Record<string, unknown>;
    const about = rest['labelKey'] ?? rest['addedAvatar'] ?? rest['deletedAvatar'];
    return [name.replace(/.*_(localParticipant)?/, ''), about, requestId].filter((value) => value !== undefined);
  });
}

test('a picture is chosen from those that there are', async () => {
  const me = 'https://example.org/me.png';
  expect(await heard(() => people.uploadAvatar(me))).toEqual([['AvatarAdded', 'me.png']]);
  expect(await heard(() => people.setAvatar({ id: 'me.png' }, 'r1'))).toEqual([['Change', 'r1']]);
  expect(people.localParticipant.participant?.imgSrc).toBe(me);
  const unknown = await heard(() => {
    people.setAvatar({ id: 'x' }, 'r2');
    people.setAvatar({ id: 'x' }, 'r3');
  });
  expect(unknown).toEqual([
    ['ErrorOccurred', 'SET_AVATAR_IN_PROGRESS', 'r3'],
    ['ErrorOccurred', 'AVATAR_NOT_UPLOADED', 'r2'],
  ]);
  expect(await heard(() => people.setAvatar({ id: 'me.png' }, 'r4'), 10)).toEqual([
    ['ErrorOccurred', 'GLOBAL_TIMEOUT_ERROR', 'r4'],
  ]);
});

test('several pictures are deleted with one request, which ends with the last answer', async () => {
  await heard(() => people.uploadAvatar('https://example.org/me.png'));
  const avatars = ['me.png', 'x', 'photo'].map((id) => ({ id }));
  expect(await heard(() => people.deleteAvatar({ avatars }, 'r'), 60)).toEqual([
    ['AvatarDeleted', 'me.png', 'r'],
    ['AvatarDeleted', 'photo', 'r'],
    ['ErrorOccurred', 'AVATAR_CANNOT_BE_DELETED', 'r'],
  ]);
  expect(people.localParticipant.avatars).toEqual([]);
  al.company.session.answer('bix_user_settings', (_command, reply) => reply.send(200, '<ulvar_bix/>'));
  const unanswered = () => people.deleteAvatar({ avatars: avatars.slice(1) }, 'r');
  expect([await heard(unanswered, 19), await heard(() => {}, 2)]).toEqual([
    [],
    [['ErrorOccurred', 'GLOBAL_TIMEOUT_ERROR', 'r']],
  ]);
});

test('presence and note are sent where they are new, and come back as a change', async () => {
  const own = () => {
    const { presence, userNote } = people.localParticipant.participant ?? {};
    return [presence, userNote];
  };
  const change = [['Change']];
  expect(await heard(() => people.setPresence('busy', 'r'))).toEqual(change);
  expect(await heard(() => people.setUserNote('x'.repeat(129), 'r'))).toEqual(change);
  expect(own()).toEqual(['busy', 'x'.repeat(128)]);
  const again = () => {
    people.setPresence('busy');
    people.setUserNote('x'.repeat(130));
  };
  expect(await heard(again)).toEqual([]);
  people.setUserNote(`${'x'.repeat(127)}😀`);
  await heard(() => {});
  expect(own()).toEqual(['busy', 'x'.repeat(127)]);
  people.setUserNote(`${'x'.repeat(126)}😀😀`);
  await heard(() => {});
  expect(own()).toEqual(['busy', `${'x'.repeat(126)}😀`]);
  expect(await heard(() => people.setUserNote(''))).toEqual(change);
  expect(own()).toEqual(['busy', '']);
});

test('his last choice counts, though the server has not told the one before', async () => {
  const { session } = al.company;
  const pipesOf = session.pipesOf.bind(session);
  session.pipesOf = (login) =>
    pipesOf(login).map((pipe) => ({ ...pipe, write: (news) => void setTimeout(() => pipe.write(news), 2000) }));
  const sent = () => session.commands.filter(({ action }) => action === 'set_presence').length;
  const before = sent();
  people.setPresence('busy');
  people.setUserNote('out');
  await seconds(1);
  people.setPresence('online');
  people.setUserNote('');
  await seconds(5);
  const { presence, userNote } = people.localParticipant.participant ?? {};
  expect([presence, userNote]).toEqual(['online', '']);
  // What the server has confirmed isn't sent again.
  people.setPresence('online');
  people.setUserNote('');
  await seconds(5);
  expect(sent() - before).toBe(4);
  // A choice that gets lost on its way is sent when he makes it again.
  people.setPresence('busy');
  await seconds(0.5);
  vi.spyOn(al.company, 'handle').mockImplementationOnce((_request, reply) => reply.cut());
  people.setPresence('online');
  await seconds(0.5);
  people.setPresence('online');
  await seconds(5);
  expect(people.localParticipant.participant?.presence).toBe('online');
  // Of the first choice only the answer gets lost.
  people.setPresence('berightback');
  await seconds(5);
  const loseNoMore = al.company.loseAnswers();
  people.setPresence('online');
  await seconds(0.5);
  loseNoMore();
  people.setPresence('berightback');
  await seconds(5);
  expect(people.localParticipant.participant?.presence).toBe('berightback');
});

test('what makes no sense is refused, and everything during a break', async () => {
  const steps = [
    () => people.setAvatar(undefined),
    () => people.deleteAvatar({ avatars: [] }),
    () => people.deleteAvatar({ avatars: [{ id: 'photo' }, { id: 'a^Directory' }] }),
    () => people.setPresence('away'),
  ];
  const labels = async () => (await heard(() => steps.forEach((step) => void step()))).map(([, label]) => label);
  expect(await labels()).toEqual([
    'MISSING_AVATAR_PARAMETER',
    'MISSING_AVATAR_PARAMETER',
    'DELETE_AVATAR_FORBIDDEN',
    'INVALID_PRESENCE_PARAMETER',
  ]);
  expect(people.localParticipant.avatars).toHaveLength(1);
  al.root.connectManager.logout();
  await heard(() => {});
  expect(await labels()).toEqual(Array(4).fill('GLOBAL_QAD_DISCONNECT_ERROR'));
});
