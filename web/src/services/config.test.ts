import { beforeEach, expect, test, vi } from 'vitest';

beforeEach(() => vi.resetModules());

async function configure(query: string, userAgent?: string) {
  const { startPlatform } = await import('../../../dev/testing/platform');
  startPlatform({ address: `file:///index.html${query}`, userAgent });
  return import('./config');
}

test.each([
  ['', { zuk: true, qad: true }],
  ['?zukOnly=1', { zuk: true, qad: false }],
  ['?zukOnly=true', { zuk: true, qad: true }],
  ['?zukOnly=1&qadOnly=1', { zuk: false, qad: true }],
])('%s chooses the channels', async (query, mode) => {
  const { getParam } = await configure(query);
  expect(getParam('connectionMode')).toEqual(mode);
});

test('addresses, log outputs and the purge flag come from the start address', async () => {
  const plain = await configure('');
  expect(plain.getParam('logger')).toEqual({ console: true, popup: false, ajax: false, browser: false });
  expect([plain.getParam('serverUrl'), plain.getParam('purgeStorage'), plain.getParam('never')]).toEqual([
    '',
    undefined,
    undefined,
  ]);
  expect(plain.getParam('ajaxLoggerUrl')).toBe('http://127.0.0.1:5000/');

  vi.resetModules();
  const set = await configure('?domain=uc.example.com&delStorage=false&ajaxLogger=true&consoleLogger=false&bad=%zz');
  expect(set.getParam('logger')).toMatchObject({ console: false, ajax: true });
  expect([set.getParam('serverUrl'), set.getParam('purgeStorage')]).toEqual(['https://uc.example.com', 'false']);
  expect(set.getParam('ajaxLoggerUrl')).toBe('http://127.0.0.1:5000/');

  vi.resetModules();
  const tablet = await configure('?ajaxLogger=loghost', 'x iPad y');
  expect(tablet.getParam('logger').console).toBe(false);
  expect(tablet.getParam('ajaxLoggerUrl')).toBe('http://loghost:5000/');
});

test('setting one channel also sets the connection mode', async () => {
  const { getParam, setParam } = await configure('');
  setParam('qadOnly', true);
  expect(getParam('connectionMode')).toEqual({ zuk: false, qad: true });
});
