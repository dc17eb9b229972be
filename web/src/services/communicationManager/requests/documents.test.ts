import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';

const [AL, BO] = ['al@example.com', 'bo@example.com'];

/** "al" writes in "c1", which he owns, and in "c2", which "bo" owns. */
async function startWriting() {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  const { conversations } = company;
  conversations.change(() => {
    for (const [id, owner] of Object.entries({ c1: AL, c2: BO })) {
      const messages = conversations.begin(owner, id);
      for (const userid of [AL, BO]) {
        const isLeader = userid === owner;
        conversations.addLeg(messages, { type: 'im', userid, creator: owner, state: 'ACTIVE', isLeader });
      }
    }
  });
  await seconds(1);
  /** What the operation answers, what the host hears of it, and what the session server is asked. */
  const told = async (step: () => unknown) => {
    events();
    company.session.commands.length = 0;
    const answer = step();
    await seconds(1);
    const heard = events().map(([name, info]) => {
      const { callId, error, labelKey, requestId, document } = info as Record<string, never>;
      const { resultCode, comment }: Record<string, string> = error ?? {};
      const about = { callId, resultCode, comment, labelKey, requestId, name: document?.['name'] };
      return [name.replace('onComMg_', ''), ...Object.values(about).filter((value) => value !== undefined)].join(' ');
    });
    return [answer, ...heard, ...company.session.commands.map(({ action, fields }) => fields['request'] ?? action)];
  };
  return { ...phone, manager, told };
}

test('leaders add documents and take them away', async () => {
  const { manager, told } = await startWriting();
  const files = (...names: string[]) => names.map((name) => new File(['x'], name));
  const add = (callId: string | undefined, listFiles?: ArrayLike<File>, types?: string) =>
    told(() => manager.addDocument({ callId, listFiles, types }));
  // As a browser's field gives them.
  expect(await add('c1', { ...files('Plan.zip'), length: 1 })).toEqual([
    true,
    'documentAdded c1',
    'documentUpdated c1 Plan.zip',
    'buddies_attach',
  ]);
  const failed = (name: string) => `Upload failed for ${name}, error=invalid_presentation`;
  expect(await add('c1', files('a.zip', 'b.zip'), 'document')).toEqual([
    true,
    `documentAdded c1 FILE_UPLOAD_FAILED ${failed('a.zip')}${failed('b.zip')}`,
  ]);
  const [id = ''] = Object.keys(manager.library.conversations.getConversation('c1')?.documents.docs ?? {});
  expect(await told(() => manager.deleteDocument({ callId: 'c1', listFiles: [id] }))).toEqual([
    true,
    'documentDeleted c1 Plan.zip',
    'delete_document',
  ]);
  expect(await told(() => manager.deleteDocument({ callId: 'c1' }))).toEqual([true]);

  const addition = "Can't add document";
  expect(await add(undefined)).toEqual([
    false,
    `documentAdded NO_COMMUNICATION_CALLID ${addition} in a communication without call identifier`,
  ]);
  expect(await add('c1', [])).toEqual([false, `documentAdded c1 NO_FILE ${addition} without file`]);
  expect(await told(() => manager.deleteDocument({}))).toEqual([
    false,
    "documentDeleted NO_MEETING_CALLID Can't delete document in a conversation without call identifier",
  ]);
  for (const callId of ['c2', 'c7']) {
    expect(await add(callId)).toEqual([undefined, 'ErrorOccurred ADD_DOCUMENT_NOT_ALLOWED']);
    const deletion = await told(() => manager.deleteDocument({ callId }));
    expect(deletion).toEqual([undefined, 'ErrorOccurred DELETE_DOCUMENT_NOT_ALLOWED']);
  }
  expect(await told(() => manager.addDocument(undefined as never))).toEqual([
    undefined,
    'ErrorOccurred GLOBAL_CATCH_ERROR',
    expect.stringMatching(/^documentAdded INTERNAL_MIDDLEWARE_ERROR CCommunicationManager::addDocument\(\) : ./),
  ]);
});

test('leaders record a conference', async () => {
  const { manager, told, company } = await startWriting();
  const refused = (label: string) => [undefined, `ErrorOccurred ${label} r1`];
  for (const name of ['startMeetingRecording', 'stopMeetingRecording'] as const) {
    const record = (callId?: string) => told(() => manager[name]({ callId }, 'r1'));
    expect(await record()).toEqual(refused('MISSING_CALLID_PARAMETER'));
    expect(await record('c7')).toEqual(refused('WRONG_CALLID_PARAMETER'));
    expect(await record('c1')).toEqual(refused('GLOBAL_PARAMETER_ERROR'));
  }
  company.conversations.change(() => {
    for (const conversation of company.conversations.all.values()) conversation.pairs['bix_conference'] = 'true';
  });
  await seconds(1);
  const start = (callId: string) => told(() => manager.startMeetingRecording({ callId }, 'r1'));
  const stop = () => told(() => manager.stopMeetingRecording({ callId: 'c1' }, 'r1'));
  expect(await start('c2')).toEqual(refused('GLOBAL_PARAMETER_ERROR'));
  expect(await start('c1')).toEqual([undefined, 'communicationInformations c1', 'record_start']);
  expect(await stop()).toEqual([undefined, 'communicationInformations c1', 'record_stop']);
});
