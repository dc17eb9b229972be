import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { startLog, startPlatform } from '../../../../dev/testing/platform';
import { CStorage, CStorageSerialize, CStorageTable, type Row, type Rows } from '.';

const folder = () => mkdtempSync(join(tmpdir(), 'store-'));
const all = (store: CStorage, table: string) => new Promise<Rows>((resolve) => store.getAll(table, resolve));
const item = (store: CStorage, table: string, id: string) =>
  new Promise<Row | undefined>((resolve) => store.getItem(table, id, resolve));

afterEach(() => {
  vi.useRealTimers();
});

describe.each([
  ['SQL', true],
  ['key-value', false],
])('the %s form', (_form, sql) => {
  test('keeps rows over a restart, by id, in exactly the table that was named', async () => {
    const options = { folder: folder(), sql };
    const platform = startPlatform(options);
    const hide: (() => void)[] = [];
    vi.spyOn(platform.page, 'onHidden').mockImplementation((step) => hide.push(step));
    const store = new CStorage('HTML5');
    store.add('QOR_"a;--', [
      { id: 'x', data: { n: 1 } },
      { id: '__proto__', search1: 's' },
    ]);
    store.add('QOR_"a;--', [{ id: 'x', data: { n: 2 } }]);
    store.add('QOR_', [{ id: 'y' }]);
    await all(store, 'QOR_');
    for (const step of hide) step();

    startPlatform(options);
    const restarted = new CStorage();
    const rows = await all(restarted, 'QOR_"a;--');
    expect(Object.keys(rows).sort()).toEqual(['__proto__', 'x']);
    expect(rows['x']).toEqual({ id: 'x', search1: '', search2: '', data: { n: 2 } });
    expect(await item(restarted, 'QOR_"a;--', 'X')).toBeUndefined();

    restarted.remove('QOR_"a;--', []);
    expect(Object.keys(await all(restarted, 'QOR_"a;--'))).toHaveLength(2);
    restarted.remove('QOR_"a;--', ['x']);
    expect(Object.keys(await all(restarted, 'QOR_"a;--'))).toEqual(['__proto__']);
    restarted.remove('QOR_"a;--');
    expect(Object.keys(await all(restarted, 'QOR_"a;--'))).toEqual([]);
  });

  test('has a view of one table', async () => {
    startPlatform({ sql });
    const store = new CStorage();
    const table = new CStorageTable(store, 't');
    table.add([{ id: '1' }, { id: '2', search1: 'Alice' }]);
    store.add('other', [{ id: '3' }]);
    expect(await new Promise((resolve) => table.getItem('1', resolve))).toMatchObject({ id: '1' });
    const found = await new Promise<Rows>((resolve) => table.search('alice', resolve));
    expect(Object.keys(found)).toEqual(['2']);
    table.remove(['1']);
    expect(Object.keys(await new Promise<Rows>((resolve) => table.getAll(resolve)))).toEqual(['2']);
  });

  test('searches both texts, whatever the letter case', async () => {
    startPlatform({ sql });
    const store = new CStorage();
    store.add('t', [
      { id: '1', search1: 'Alice' },
      { id: '2', search2: 'MALICE' },
      { id: '3', search1: 'Hélène' },
    ]);
    for (const [text, ids] of [
      ['aLi', ['1', '2']],
      ['él', ['3']],
    ] as const) {
      const found = await new Promise<Rows>((resolve) => store.search('t', text, resolve));
      expect(Object.keys(found)).toEqual(ids);
    }
  });

  test('takes rows as they are when they are added, and reports data that no text can hold', async () => {
    startPlatform({ sql });
    const store = new CStorage();
    const data: Record<string, unknown> = { n: 1 };
    store.add('t', [{ id: '1', data }]);
    data['n'] = data;
    const failure = await new Promise((resolve) => store.add('t', [{ id: '2', data }], (_, error) => resolve(error)));
    expect(failure).toMatchObject({ message: expect.stringContaining('circular') });
    expect(await all(store, 't')).toEqual({ '1': { id: '1', search1: '', search2: '', data: { n: 1 } } });
  });
});

test('a table changed three times within a burst is written once, 2 s after the last change', () => {
  vi.useFakeTimers();
  const platform = startPlatform({ sql: false });
  const entries = new Map<string, string>();
  const write = vi.fn((key: string, text: string) => entries.set(key, text));
  vi.spyOn(platform, 'keyValueStore').mockReturnValue({
    read: (key, done) => done(entries.get(key)),
    write,
    remove: (key) => entries.delete(key),
  });
  const store = new CStorage();
  for (const id of ['1', '2', '3']) {
    store.add('t', [{ id }]);
    vi.advanceTimersByTime(500);
  }
  vi.advanceTimersByTime(1499);
  expect(write).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(Object.keys(JSON.parse(write.mock.calls[0]?.[1] ?? ''))).toEqual(['1', '2', '3']);

  store.add('t', [{ id: '4' }]);
  store.remove('t');
  vi.advanceTimersByTime(5000);
  expect([write.mock.calls.length, entries.size]).toEqual([1, 0]);
});

test('a process killed within a transaction leaves no lock that lasts, and nothing of the transaction', async () => {
  const options = { folder: folder() };
  const file = join(options.folder, 'QORStorage.sqlite');
  startPlatform(options);
  const store = new CStorage();
  store.add('t', [{ id: 'before' }]);
  await all(store, 't');
  const killed = `
    const database = new (require('node-sqlite3-wasm').Database)(process.argv[1]);
    database.exec('BEGIN');
    database.exec('DELETE FROM t');
    process.kill(process.pid, 'SIGKILL');`;
  for (const id of ['running', 'restarted']) {
    spawnSync(process.execPath, ['-e', killed, file]);
    const since = Date.now() / 1000 - 4.8;
    utimesSync(`${file}.lock`, since, since);
    if (id === 'restarted') startPlatform(options);
    const used = id === 'restarted' ? new CStorage() : store;
    used.add('t', [{ id }]);
    await all(used, 't');
  }
  startPlatform(options);
  expect(Object.keys(await all(new CStorage(), 't'))).toEqual(['before', 'running', 'restarted']);
  expect(readdirSync(options.folder)).toEqual(['QORStorage.sqlite']);
});

test('a stored row that is null is left out', async () => {
  const platform = startPlatform({ sql: false });
  vi.spyOn(platform, 'keyValueStore').mockReturnValue({
    read: (_key, done) => done('{"1":null,"2":{"id":"2"}}'),
    write() {},
    remove() {},
  });
  expect(await all(new CStorage(), 't')).toEqual({ '2': { id: '2' } });
});

test('a table that does not fit is reported in the log', async () => {
  vi.useFakeTimers();
  const { host, platform } = await startLog({ sql: false });
  vi.spyOn(platform, 'keyValueStore').mockReturnValue({
    read: (_key, done) => done(undefined),
    write: (_key, _text, onError) => onError(new Error('The quota has been exceeded')),
    remove() {},
  });
  new CStorage().add('t', [{ id: '1' }]);
  vi.advanceTimersByTime(2000);
  expect(host.log.at(-1)).toContain('QORDB.t has not been saved: The quota has been exceeded');
});

test('a file that is no database gives way to key-value tables, which outlive their folder', async () => {
  const broken = folder();
  writeFileSync(join(broken, 'QORStorage.sqlite'), 'no database, '.repeat(100));
  startPlatform({ folder: broken });
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const store = new CStorage();
  store.add('t', [{ id: '1' }]);
  rmSync(broken, { recursive: true });
  vi.useFakeTimers();
  store.add('t', [{ id: '2' }]);
  vi.advanceTimersByTime(2000);
  store.remove('u');
  expect(Object.keys(await all(store, 't'))).toEqual(['1', '2']);
});

test('a failing transaction leaves nothing behind and is reported once', async () => {
  startPlatform();
  const store = new CStorage();
  const failure = await new Promise<unknown[]>((resolve) => {
    store.add('t', [{ id: 'good' }, { id: { not: 'a text' } as never }], (...report) => resolve(report));
  });
  expect(failure).toHaveLength(2);
  expect(Object.keys(await all(store, 't'))).toEqual([]);
});

test('whole objects are saved and restored, dates and inner objects too', async () => {
  startPlatform();
  const serializer = new CStorageSerialize(new CStorage(), 'p_');
  const make = (at?: Date) => ({
    at,
    skipped: 'own',
    parts: {} as Record<string, { n: number }>,
    run() {},
    _sSerialize: {
      getId: () => 'me',
      skipItems: ['skipped'],
      listConstructors: { parts: () => ({ n: 0 }) },
      autoSave: (data: object) => ({ id: 'me', data }),
    },
  });
  const saved = make(new Date(1234567));
  saved.parts['a'] = { n: 7 };
  expect([serializer.save('s', saved), serializer.save('s', {})]).toEqual([true, false]);
  const restored = make();
  expect(serializer.restore('s', restored)).toBe(true);
  await vi.waitFor(() => expect(restored.at).toEqual(new Date(1234567)));
  expect([restored.parts['a'], restored.skipped]).toEqual([{ n: 7 }, 'own']);
});
