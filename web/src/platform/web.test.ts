/*
 * Runs the web platform on stubbed globals, so that no browser is needed. The module takes hold of
 * `window` as it loads, which is why open() stubs first and imports afterwards, and why the module
 * registry is reset before each test. One page object serves as the window throughout and is
 * emptied between tests.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { nodePlatform } from './node';
import type { Platform } from './types';

/** The globals that the module finds in its page. */
const page: Record<string, unknown> = {};

async function open(globals: Record<string, unknown> = {}) {
  vi.stubGlobal('window', Object.assign(page, globals));
  vi.stubGlobal('location', { href: 'file:///index.html' });
  vi.stubGlobal('navigator', { userAgent: 'phone' });
  // With null here, the storage test meets a page whose storage can't be used.
  vi.stubGlobal('localStorage', null);
  const { webPlatform } = await import('./web');
  return webPlatform();
}

beforeEach(() => {
  vi.resetModules();
  for (const name of Object.keys(page)) delete page[name];
  // Vitest runs a function returned from beforeEach as the cleanup after that test.
  return () => vi.unstubAllGlobals();
});

test('a host answers each call once, and an answer that no one can read is a failure', async () => {
  const asked: unknown[][] = [];
  const QORHost = { notify() {}, call: (...call: unknown[]) => asked.push(call) };
  const { host } = await open({ QORHost });
  const heard: unknown[] = [];
  for (const action of ['first', 'second']) {
    const hear = (outcome: string) => (value: unknown) => heard.push([action, outcome, value]);
    host?.call(hear('yes'), hear('no'), 'GSMPlugin', action, [{ n: 1 }]);
  }
  expect(asked[0]).toEqual([1, 'GSMPlugin', 'first', '[{"n":1}]']);
  const answer = page['QORHostAnswer'] as (id: number, succeeded: boolean, json?: string) => void;
  answer(1, true, '{"a":1}');
  // The first answer has used up id 1, so this one reaches nobody.
  answer(1, false);
  // The host reports success, yet the text can't be parsed: the failure step gets the raw text.
  answer(2, true, 'no JSON');
  // No call has been given this id, and the answer is dropped without an error.
  answer(99, true);
  expect(heard).toEqual([
    ['first', 'yes', { a: 1 }],
    ['second', 'no', 'no JSON'],
  ]);
});

test('a page without a database or a storage says so, and does not fail', async () => {
  const platform = await open();
  expect(platform.openDatabase('QORStorage', '1.0', '', 1)).toBeUndefined();
  const store = platform.keyValueStore('HTML5');
  const failed = vi.fn();
  store.write('key', 'text', failed);
  expect(failed).toHaveBeenCalledOnce();
  store.remove('key');
  expect(await new Promise((resolve) => store.read('key', resolve))).toBeUndefined();
});

test('a database that the engine has closed reports the transaction as failed', async () => {
  const closed = {
    transaction() {
      throw new Error('closed');
    },
  };
  const database = (await open({ openDatabase: () => closed })).openDatabase('QORStorage', '1.0', '', 1);
  // The exception comes straight out of transaction(), before any callback, and must still end in
  // `done`.
  const result = await new Promise((resolve) => database?.transaction([], resolve));
  expect(result).toMatchObject({ ok: false, error: { message: 'Error: closed' } });
});

test('the page signs as Node.js does', async () => {
  const sign = ({ sign }: Platform) => new Promise((resolve) => sign('GET&é', 'secret&', resolve));
  // The é takes two bytes in UTF-8, so the signatures would differ if the platforms encoded text
  // differently.
  expect(await sign(await open())).toBe(await sign(nodePlatform()));
});
