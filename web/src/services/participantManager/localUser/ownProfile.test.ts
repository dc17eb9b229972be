/*
 * Runs profile updates and role changes of a signed-in user against a simulated company and
 * compares the events that come out. Each test starts from a fresh sign-in in beforeEach; change()
 * sends one update under the request id r, waits, and turns the new events into short texts.
 * Events are taken out as they are read, so al.events() shows what has come since it was last
 * called. Refusals and late answers are scripted on al.company before the update that should meet
 * them.
 */
import { beforeEach, expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';

let al: SignedIn;
let people: SignedIn['root']['participantManager'];

beforeEach(async () => {
  al = await startSignedIn('participantManager');
  people = al.root.participantManager;
  await seconds(1);
  // Drops what the sign-in has told, so that a test's first reading holds its own events.
  al.events();
});

/** What becomes of a change: the errors' comments and the other events, and what the server has of it afterwards. */
async function change(profile: Record<string, string>): Promise<string[]> {
  people.updateProfileForLocalParticipant(profile, 'r');
  // Four seconds outlast the two that profileUpdated waits before it reads the profile again and
  // tells of the success.
  await seconds(4);
  return al.events().map(([name, data]) => {
    const { middleWareInfo, requestId } = data as { middleWareInfo?: { comment: string }; requestId?: string };
    // An error's comment wins over the event's name. An event without a request id ends in
    // "undefined", as the second entry of CHANGED does.
    return `${middleWareInfo?.comment ?? name.replace('onParticipantMgr_', '')} ${requestId}`;
  });
}

const CHANGED = ['RequestSuccess r', 'localParticipantChange undefined'];
const NOTHING_NEW = 'Error no new attribute to change r';

test('only what is new is sent, with canonical numbers, and read again', async () => {
  const user = people.localParticipant;
  expect(await change({ home_number: '0891', nickname: 'Al', fax_number: '' })).toEqual(CHANGED);
  expect(user.home_number).toBe('+0891');
  // '+0891' is what '0891' has become, so nothing is left to send after the conversion.
  expect(await change({ home_number: '+0891' })).toEqual([NOTHING_NEW]);
  // An empty number skips the conversion and counts as a removal, while '0170' is converted first.
  // The language is given as gui_language and read back as language.
  expect(await change({ home_number: '', companyMobile: '0170', gui_language: 'fr' })).toEqual(CHANGED);
  expect(user).toMatchObject({ home_number: '', language: 'fr', participant: { companyMobile: '+0170' } });
  // The refusal comes before anything is sent, so the nickname of the same update is lost with it.
  expect(await change({ companyMobile: '', nickname: 'Ally' })).toEqual([
    expect.stringContaining('forbidden by server'),
  ]);
  expect(user.participant?.nickname).toBe('Al');
});

test('a number that is none cancels the whole change, and a refusal is told', async () => {
  const failed = 'Error processing makeCanonical : fax_number = x r';
  expect(await change({ home_number: '0891', fax_number: 'x' })).toEqual([
    failed,
    'Error occured during makecanonical, update canceled r',
  ]);
  // With the bad number taken out nothing remains, so the second error is the one for an empty
  // update and not the cancellation.
  expect(await change({ fax_number: 'x' })).toEqual([failed, NOTHING_NEW]);
  // An empty answer counts as a failed conversion, even though the service has not refused.
  al.company.web.soap('ZukNumbering', 'makeCanonicalPhoneNumber', { canonicalPhoneNumber: '' });
  expect(await change({ fax_number: '0892', nickname: 'Ally' })).toEqual([
    'Error processing makeCanonical : fax_number = 0892 r',
    'Error occured during makecanonical, update canceled r',
  ]);
  al.company.web.soap('ZukNumbering', 'makeCanonicalPhoneNumber', new Refusal('ERROR_N', 'why not'));
  people.updateProfileForLocalParticipant({ fax_number: '0893' }, 'r');
  await seconds(4);
  // Index 1 of an event is its data, which carries the refusal's own code and comment.
  expect(al.events()[0]).toMatchObject({ 1: { resultCode: 'ERROR_N', comment: 'why not', requestId: 'r' } });
  al.company.web.soap('ZukUserProfile', 'updateProfile', new Refusal('ERROR_X', 'why'));
  people.updateProfileForLocalParticipant({ nickname: 'Ally' }, 'r');
  await seconds(4);
  const profileForLocalParticipant = { nickname: 'Ally' };
  const calledApiParameters = { profileForLocalParticipant, requestId: 'r' };
  const error = { resultCode: 'ERROR_X', calledApi: 'updateProfileForLocalParticipant', calledApiParameters };
  expect(al.events()).toMatchObject([['onParticipantMgr_ErrorOccurred', { ...error, requestId: 'r' }]]);
});

test('a number that takes long to convert leaves alone what he has changed since', async () => {
  const numbers = async (...changes: Record<string, string>[]) => {
    // The numbering service answers the first question late.
    const delayNoMore = al.company.delayAnswers(2);
    for (const [index, profile] of changes.entries()) {
      people.updateProfileForLocalParticipant(profile, `r${index + 1}`);
      await seconds(0.5);
      delayNoMore();
    }
    await seconds(10);
    const outcomes = al.events().flatMap(([name, data]) => {
      const { requestId, resultCode = '' } = data as { requestId?: string; resultCode?: string };
      return requestId ? [requestId, name.replace(/.*_/, ''), resultCode].join(' ').trim() : [];
    });
    const { home_number, fax_number = '' } = people.localParticipant;
    return [outcomes, home_number, fax_number];
  };
  // r2 needs no conversion and goes out while '01' is still being converted. r1 then has nothing
  // left to send and ends as CANCELED.
  expect(await numbers({ home_number: '01' }, { home_number: '' })).toEqual([
    ['r1 ErrorOccurred CANCELED', 'r2 RequestSuccess'],
    '',
    '',
  ]);
  // r1 loses home_number to r2 but still sends fax_number, so both requests succeed.
  expect(await numbers({ home_number: '02', fax_number: '03' }, { home_number: '01' })).toEqual([
    ['r2 RequestSuccess', 'r1 RequestSuccess'],
    '+01',
    '+03',
  ]);
});

test('what the server has refused is sent when he chooses it again, though it has not told the change before', async () => {
  await change({ nickname: 'Al' });
  // One answer for each update that is sent: an empty list at the end proves that all three went
  // out.
  const answers = [undefined, new Refusal('ERROR_X', 'why'), undefined];
  al.company.web.soap('ZukUserProfile', 'updateProfile', () => answers.shift());
  for (const nickname of ['Ally', 'Al', 'Al']) {
    people.updateProfileForLocalParticipant({ nickname });
    // Half a second is less than the delay before the profile is read again, so the known nickname
    // is still 'Al' at each step.
    await seconds(0.5);
  }
  expect(answers).toEqual([]);
});

test('a new role is told once, and what others have changed whenever they say so', () => {
  const roles = ['ASSISTANT', 'ASSISTANT', 'NONE'];
  // The second 'ASSISTANT' equals the current role and gives no event.
  for (const role of roles) people.updateManagerAssistantRoleForLocalParticipant(role);
  people.forceSendEventLocalParticipantChange('r');
  expect(al.events().map(([, data]) => data)).toMatchObject([
    { localParticipant: { managerAssistantRole: 'ASSISTANT' } },
    { localParticipant: { managerAssistantRole: 'NONE' } },
    { requestId: 'r' },
  ]);
});
