/*
 * Starts the manager with a server that offers a single bundle of texts, and checks what is
 * announced to the host and whether the manager still counts as ready after a logout.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import { seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CDicoManager } from '.';

test('the host gets all texts after each change of the language, and whenever it asks', async () => {
  const company = new Company();
  company.route('/nls/', (_request, reply) => reply.send(200, '{"root":{"hello":"Hello"}}'));
  const { root, events } = await startSignedIn('dicoManager', {
    company,
    frontEnd: { zukAccess: 'ui_desktop', managersToStart: ['dicoManager'] },
  });
  const manager = root.dicoManager as CDicoManager;
  // No language is loaded yet, so this is answered with an empty record instead of an error.
  manager.askDico();
  manager.i18n.setLang('en');
  await seconds(1);
  manager.askDico();
  expect(events()).toEqual([
    ['onDicoLoaded', {}],
    ['onDicoLoaded', { hello: 'Hello' }],
    ['onDicoLoaded', { hello: 'Hello' }],
  ]);
  const isReady = () => root.systemManager.managers_status['dicoManager']?.startCompleted;
  expect(isReady()).toBe(true);
  root.connectManager.logout();
  await seconds(1);
  expect(isReady()).toBe(false);
});
