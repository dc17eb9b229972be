/*
 * Opens messages for a signed-in user of a simulated company and compares what the host hears. A
 * test runs its step through `told`, which lets a second pass and gives each event as a short
 * string, such as "IMSessionCreated r2". The first test covers who is invited and under which
 * address, and what is refused. The second closes a meeting and opens it again within one step,
 * before any answer can come.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';

const [AL, BO, CY, DEE] = ['al@example.com', 'bo@example.com', 'cy@example.com', 'dee@example.com'];

async function start() {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  await seconds(1);
  /** What the host hears of a step: the events' names, with a request id or a label. */
  const told = async (step: () => void) => {
    // What earlier steps have caused is thrown away, so a test compares its own step alone.
    events();
    step();
    await seconds(1);
    return events().map(([name, info]) => {
      // A label goes before a user id, and that before a request id. An event with none of them is
      // left as its bare name, such as "documentUpdated".
      const { labelKey, requestId, newParticipantInfo } = info as Record<string, { userid?: string }>;
      return [name.replace('onComMg_', ''), labelKey ?? newParticipantInfo?.userid ?? requestId].join(' ').trim();
    });
  };
  return { ...phone, manager, told };
}

test('messages are opened with whom they reach', async () => {
  const { manager, told, root, company } = await start();
  const open = (userid: string) => told(() => manager.openIMSession(userid, 'c1', 'r1'));
  expect(await open('0301234567')).toEqual(['ErrorOccurred PARTICIPANT_NO_IM_CAPABILITIES']);
  // The capability is checked before `openIMSessionMultipleUsers` is reached, so the session
  // server is asked nothing.
  expect(company.session.count('display')).toBe(0);

  // "cy" has a further address, where no messages arrive.
  root.participantManager.getParticipant({ userid: CY });
  await seconds(1);
  root.participantManager.additionalFederatedIM['cy@im.example.com'] = CY;
  // "dee" is still being looked up.
  company.people.hire('dee');
  // No time passes between this lookup and the opening, so the entry is still PENDING there and is
  // invited by the address as given.
  root.participantManager.party(DEE);
  const invited = ['BO@Example.com', 'cy@im.example.com', AL, 'fred@x.org', '0301234567', DEE];
  const heard = await told(() => manager.openIMSessionMultipleUsers(invited, 'c1', 'r2'));
  const added = heard.filter((event) => event.startsWith('addParticipant') || event.startsWith('IMSession'));
  // The list passes over the phone number, and BO's address has become lower case. AL is skipped
  // as an invited person, yet heard of after the others.
  expect(added).toEqual(
    [BO, CY, 'fred@x.org', DEE, AL].map((id) => `addParticipant ${id}`).concat('IMSessionCreated r2'),
  );
  const { members } = manager.library.conversations.getConversation('c1') ?? {};
  const types = Object.values(members?.users ?? {}).map(({ userid, type }) => [userid, type]);
  expect(types.slice(0, 3)).toEqual([
    [BO, 'contact'],
    [CY, 'contact'],
    ['fred@x.org', 'external'],
  ]);
  // The further address isn't reached, so `#invite` falls back to the main one.
  expect(manager.getConversationContext('c1')?.participantsStatus[CY]?.imAddressUsed).toBe(CY);

  root.connectManager.logout();
  await seconds(5);
  expect(await told(() => manager.openIMSessionMultipleUsers([BO], 'c2', 'r3'))).toEqual([
    'ErrorOccurred NO_QAD_CONNECTION',
  ]);
  // The refusal comes before the conversation is added, so no context is left behind.
  expect(manager.getConversationContext('c2')).toBeUndefined();
});

test('whoever opens a meeting again that he has closed too early is in it', async () => {
  const { manager, told, company } = await start();
  const meeting = company.conferences.add({ owner: AL, roster: `${BO}:` });
  company.conferences.announce(meeting, [AL]);
  await seconds(1);
  const { id } = meeting;
  const heard = await told(() => {
    manager.openIMSessionMultipleUsers([BO], id, 'r1');
    manager.closeIMSession(id);
    expect(manager.isClosing(id)).toBe(true);
    manager.openIMSessionMultipleUsers([BO], id, 'r2');
    company.session.pushTo(
      'al',
      'AddDocument',
      id,
      'document',
      's1',
      'srv',
      'd1',
      'Plan.ppt',
      3,
      'ready',
      '0',
      'o.ppt',
    );
  });
  expect(heard).toEqual(expect.arrayContaining(['documentUpdated', 'IMSessionCreated r2']));
  expect(heard.filter((event) => event.startsWith('Error'))).toEqual([]);
  expect(manager.getConversationContext(id)?.mediasStatus.im).toBe(true);
  const { session } = company;
  // Each opening joins the meeting, hence two. Messages of a meeting aren't opened by "display",
  // and the early closing has dropped no leg.
  expect([session.count('open_conference_window'), session.count('display'), session.count('control_call')]).toEqual([
    2, 0, 0,
  ]);
});
