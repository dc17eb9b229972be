/*
 * One user logs out, another writes to him meanwhile, and the message reaches him once he is
 * signed in again. The test then follows it through 'new', 'old' and 'deleted', together with the
 * counts that go with each state.
 */
import { expect, test } from 'vitest';
import { logIn, seconds, startSignedIn } from './testing/middleware';

test('a message waits for whoever is away, until he has read and deleted it', async () => {
  const al = await startSignedIn();
  const bo = await startSignedIn({ company: al.company, login: 'bo' });
  const { messages } = bo.root;
  const heard: unknown[] = [];
  messages?.subscribe(null, 'onAddMessage', ({ message, fromAlias, state }) => heard.push([fromAlias, message, state]));
  messages?.subscribe(null, 'onUpdateCount', (counts) => heard.push({ ...counts }));
  bo.root.connectManager.logout();
  await seconds(20);
  al.root.messages?.send('Call me', 'bo@example.com');
  await seconds(1);
  // splice(0) hands over what was heard and empties the array, so the next check sees newer events
  // only.
  expect(heard.splice(0)).toEqual([]);
  await logIn(bo.root, 'bo');
  messages?.getMore();
  await seconds(1);
  expect(heard.splice(0)).toEqual([{ old: 0, new: 1 }, ['Al', 'Call me', 'new']]);
  messages?.changeState(['m1'], 'old');
  messages?.remove('all');
  await seconds(1);
  expect(heard).toEqual([
    ['Al', 'Call me', 'old'],
    { old: 1, new: 0 },
    ['Al', 'Call me', 'deleted'],
    { old: 0, new: 0 },
  ]);
});
