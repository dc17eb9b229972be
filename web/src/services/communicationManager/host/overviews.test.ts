/*
 * Checks the host's two questions about a communication: who is in it, and which media are open
 * there.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';

const [AL, BO] = ['al@example.com', 'bo@example.com'];

test('the host asks who and what there is in a communication', async () => {
  const { company, root, events } = await startSignedIn('communicationManager');
  const { conversations } = company;
  const manager = root.communicationManager as CCommunicationManager;
  const conversation = conversations.begin(AL, 'c1');
  const add = (userid: string, type: string) =>
    conversations.addLeg(conversation, { type, userid, creator: AL, state: 'ACTIVE' });
  conversations.change(() => [add(AL, 'im'), add(BO, 'audio')]);
  await seconds(1);
  // Reading the events empties the list, so the check below sees only the answers.
  events();
  // No conversation has the id "c7", so neither question about it brings an event, and the two
  // expected ones are both of "c1".
  for (const callId of ['c1', 'c7']) {
    manager.getAllParticipants(callId);
    manager.getActiveMediaList(callId);
  }
  const allParticipantsInfo = [AL, BO].map((userid) => expect.objectContaining({ userid }));
  // The audio comes from bo's leg alone: a medium counts as open whoever has it.
  const mediasStatus = { audio: true, video: false, im: true, presentation: false };
  expect(events()).toEqual([
    ['onComMg_AllParticipants', { callId: 'c1', allParticipantsInfo }],
    ['onComMg_MediaStatus', { callId: 'c1', mediasStatus }],
  ]);
});
