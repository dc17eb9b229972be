import { afterEach, expect, test, vi } from 'vitest';
import { startSession, wait } from '../../../../dev/testing/session';
import { CDirectory } from './directory';

afterEach(() => vi.useRealTimers());

test('a search gathers the users that the server finds for its text', async () => {
  const { server, session } = await startSession();
  server.logIn();
  wait(1);
  const told: unknown[][] = [];
  const directoryOf = (source: string) => {
    const directory = new CDirectory(server, source);
    directory.subscribe(undefined, 'onSearchComplete', (...found) => told.push(found));
    return directory;
  };
  directoryOf('other').search('ann');
  expect([told.splice(0), session.count('search_users')]).toEqual([[['ann', []]], 0]);

  const directory = directoryOf('qad');
  const find = (text: string, ...userIds: string[]) => {
    session.push('UserSearchStart', text, userIds.length);
    for (const userId of userIds) session.push('UserSearchResult', userId);
    session.push('UserSearchEnd');
    wait(1);
  };
  directory.search('ann');
  wait(1);
  expect(session.commands.at(-1)?.fields).toMatchObject({ action: 'search_users', max_results: '50', match: 'ann' });
  find('bo', 'bo@uc');
  find('ann', 'ann@uc', 'joann@uc');
  find('ann', 'ann@uc');
  directory.search('1', 2);
  find('1');
  expect(told).toEqual([
    ['qad', 'ann', ['ann@uc', 'joann@uc']],
    ['qad', '1', []],
  ]);
});
