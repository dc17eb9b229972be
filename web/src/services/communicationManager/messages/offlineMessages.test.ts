/*
 * Follows messages that the server keeps for a user, from their sending to what his host is told.
 * Bo is a second signed-in middleware in the same company and writes to al, whose middleware
 * fetches the messages with `get_deferred_events` and announces them along with their counts.
 * Reading `events` empties it, so the tests call it beforehand to leave out what came earlier.
 */
import { expect, test, vi } from 'vitest';
import { logIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';

const BO = 'bo@example.com';

test('whoever signs in gets the messages that have waited for him', async () => {
  const { root, company, host, events } = await startSignedIn('communicationManager');
  const bo = await startSignedIn({ company, login: 'bo' });
  const heard = () => events().map(([name, info]) => [name.replace('onComMg_offlineIm', ''), info]);
  expect(heard()).toEqual([['Count', { nbOfflineIMs: 0, nbNewOfflineIMs: 0, nbOldOfflineIMs: 0 }]]);
  // A count of zero is passed on to the host without asking the server for messages.
  expect(company.session.count('get_deferred_events')).toBe(0);
  root.connectManager.logout();
  await seconds(5);
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
  for (let count = 0; count < 12; count++) bo.root.messages?.send('Call me', 'al@example.com');
  await seconds(1);
  events();

  await logIn(root);
  const counts = { nbOfflineIMs: 12, nbNewOfflineIMs: 12, nbOldOfflineIMs: 0 };
  const imDatas = {
    id: 'm1',
    callid: '0',
    senderParticipant: expect.objectContaining({ userid: BO }),
    displayName: 'Bo',
    message: 'Call me',
    time: expect.any(String),
    msSinceFirstOf1970: expect.any(Number),
  };
  // The count comes first, then one event for each of the 12 messages, so 11 remain after these
  // two.
  const [told, first, ...others] = heard();
  expect([told, first]).toEqual([
    ['Count', counts],
    ['Added', { imDatas }],
  ]);
  expect(others).toHaveLength(11);
  const manager = root.communicationManager as CCommunicationManager;
  manager.setOfflineImRead('m1');
  manager.deleteOfflineIm('m1');
  await seconds(1);
  // The total goes with the new messages: reading m1 gives 11 in all, 11 new and 1 old. Deleting
  // it then changes only the old ones, from 1 to 0.
  expect(heard()).toEqual([
    ['Updated', { imDatas }],
    ['Count', { nbOfflineIMs: 11, nbNewOfflineIMs: 11, nbOldOfflineIMs: 1 }],
    ['Deleted', { imDatas }],
    ['Count', { nbOfflineIMs: 11, nbNewOfflineIMs: 11, nbOldOfflineIMs: 0 }],
  ]);
  // The text of a message must not get into the host's log.
  expect(host.log.filter((line) => line.includes('Call me'))).toEqual([]);
});

test('whoever comes back gets what has waited for him, though an older message is still there', async () => {
  const { company, events } = await startSignedIn('communicationManager');
  const bo = await startSignedIn({ company, login: 'bo' });
  const send = async (text: string) => {
    bo.root.messages?.send(text, 'al@example.com');
    await seconds(1);
  };
  await send('One');
  company.session.pipesOf('al')[0]?.cut();
  await send('Two');
  // Drops what was told before the connection is back, so the list below shows that the return
  // brings both messages, the older one included.
  events();
  await seconds(60);
  const texts = events().flatMap(([name, info]) => (name.endsWith('Added') ? Object(info).imDatas.message : []));
  expect(texts).toEqual(['One', 'Two']);
});

test('whoever shows himself as offline gets each message, and a server that keeps them back is asked once for each number', async () => {
  const { company, events } = await startSignedIn('communicationManager');
  const bo = await startSignedIn({ company, login: 'bo' });
  const send = async (...texts: string[]) => {
    for (const text of texts) {
      bo.root.messages?.send(text, 'al@example.com');
      await seconds(1);
    }
    return events().flatMap(([name, info]) => (name.endsWith('Added') ? Object(info).imDatas.message : []));
  };
  expect(await send('One', 'Two', 'Three')).toEqual(['One', 'Two', 'Three']);
  const asked = company.session.count('get_deferred_events');
  // This server replies without any message and then pushes a count again. If the same number led
  // to another request, the two would go on asking and answering without end; one more request is
  // all that is allowed.
  company.session.answer('get_deferred_events', (_command, reply) => {
    reply.send(200);
    company.session.pushTo('al', 'UpdateDeferredEventCount', 'im', 0, 4);
  });
  expect(await send('Four')).toEqual([]);
  expect(company.session.count('get_deferred_events')).toBe(asked + 1);
});

test('what is no message, or belongs to no conversation, is not shown', async () => {
  const { company, events } = await startSignedIn('communicationManager');
  const push = (type: string, callid: string, state = 'new') =>
    company.session.pushTo('al', 'AddDeferredEvent', `${type}${callid}`, type, 7, callid, '', state, BO, 'Bo', 'Hi');
  events();
  push('fax', 'c1');
  push('im', 'c1', 'lost');
  push('im', '');
  push('im', '.c1');
  await seconds(1);
  // Lengths are compared as well: four pushes bring one error and one message. The leading dot in
  // the conversation's id is kept, and the time of 7 seconds becomes 7000 milliseconds.
  expect(events()).toMatchObject([
    ['onComMg_ErrorOccurred', { labelKey: 'GLOBAL_QAD_ERROR' }],
    ['onComMg_offlineImAdded', { imDatas: { callid: '.c1', msSinceFirstOf1970: 7000 } }],
  ]);
});
