/*
 * Runs `CQORi18n` against a fake HTTP service whose answers wait in a queue, so that a test
 * decides when files arrive and in which order. `setLang` only queues the first request. `arrive`
 * then delivers the answers, and each test checks the texts and the announced languages.
 */
import { beforeEach, expect, test } from 'vitest';
import { startLog } from '../../../../dev/testing/platform';
import type { HttpAnswer } from '../../platform';
import { failed } from '../../platform/http';
import { CQORi18n } from '.';

/**
 * Keyed by the path of the URL. "de" is named here but has no file, so loading it fails halfway.
 */
const FILES: Record<string, unknown> = {
  '/nls/dictionary.json': {
    root: {
      hello: 'Hello',
      bye: 'Bye',
      call: '*caller* calls[ from *number*]\n[*first*|*last*|Someone] joined',
      open: 'a [*x*',
    },
    fr: true,
    'fr-ca': true,
    de: true,
  },
  '/nls/fr/dictionary.json': { hello: 'Bonjour', bye: 'Au revoir' },
  '/nls/fr-ca/dictionary.json': { hello: 'Allô' },
};

let i18n: CQORi18n;
let changes: string[];
let waiting: (() => void)[];

/** Lets the files arrive, with those that are asked for meanwhile. */
const arrive = () => {
  // An answer can queue the next request, as "fr" does after the general file, so the queue is
  // read anew each time round.
  for (let next = waiting.shift(); next; next = waiting.shift()) next();
};
const load = (lang?: string, noDispatch?: boolean) => {
  i18n.setLang(lang, noDispatch);
  arrive();
};

beforeEach(async () => {
  waiting = [];
  const http = {
    send({ url }: { url: string }, done: (answer: HttpAnswer) => void) {
      const file = FILES[new URL(url).pathname];
      const answer = { status: 200, statusText: 'OK', text: JSON.stringify(file), header: () => undefined };
      waiting.push(() => done(file ? answer : failed('error', 'gone')));
      return { abort() {} };
    },
  };
  await startLog({ http });
  i18n = new CQORi18n();
  changes = [];
  i18n.subscribe(null, 'onI18NLangChanged', (lang) => changes.push(lang));
});

// The silent load leaves the first announcement owing. The second call makes up for it without
// loading, and the third does nothing.
test('a language has its own texts over the more general ones, and is announced once', () => {
  expect([i18n.getString('hello'), i18n.getDico()]).toEqual(['', {}]);
  load('fr-CA', true);
  expect(['hello', 'bye', 'open', 'toString'].map((key) => i18n.getString(key))).toEqual([
    ...['Allô', 'Au revoir', 'a [*x*', undefined],
  ]);
  expect(changes).toEqual([]);
  load('fr-CA');
  load('fr-CA');
  expect(changes).toEqual(['fr-CA']);
});

test('the texts before stay until the new ones have come, and for good when these are missing', () => {
  load('fr');
  i18n.setLang('en');
  expect([i18n.isAlreadyCurrentLang('en'), i18n.getString('hello')]).toEqual([true, 'Bonjour']);
  arrive();
  expect(i18n.getString('hello')).toBe('Hello');
  load('de');
  expect([i18n.isAlreadyCurrentLang('de'), i18n.getString('hello')]).toEqual([true, 'Hello']);
  expect(changes).toEqual(['fr', 'en']);
});

// Both wait for the general file. Reversed, "en" completes first; "fr" then still fetches its own
// file, but its texts are dropped.
test('of two languages the one asked for last counts, whichever comes first', () => {
  i18n.setLang('fr');
  i18n.setLang('en');
  waiting.reverse();
  arrive();
  expect([changes, i18n.getString('hello')]).toEqual([['en'], 'Hello']);
});

// "test" is kept as "en", so it never equals the current language and loads each time.
test('the test language marks whole texts, and loads whenever it is asked for', () => {
  load('test');
  load('test');
  expect([i18n.isAlreadyCurrentLang('en'), changes]).toEqual([true, ['en', 'en']]);
  expect([i18n.getString('hello'), i18n.getDico()['hello']]).toEqual(['Hello', '**Hello**']);
  load('fr');
  expect(i18n.getDico()['hello']).toBe('Bonjour');
});

// A missing code is kept as "" but doesn't equal it, so `load()` loads and announces again.
test('no language has the general texts, and no code at all loads them again', () => {
  load('');
  load('');
  expect(changes).toEqual(['']);
  load();
  expect(changes).toEqual(['', '']);
});

// The number 0 counts as missing, while "0" is filled in. Brackets in a value take part in the
// choice: "[ from [1|2]" ends at the first "]" and gives " from [1", and the "]" left over
// follows.
test.each([
  ['call', undefined, false, '*caller* calls[ from *number*]\n[*first*|*last*|Someone] joined'],
  ['call', {}, false, '*caller* calls from *number*<br>*first* joined'],
  ['call', { caller: 'A\nB', number: 0, first: '', last: undefined }, false, 'A\nB calls<br>Someone joined'],
  ['call', { caller: '$&', number: '0', first: false, last: 'Li' }, true, '$& calls from 0\nLi joined'],
  ['call', { caller: null, number: '[1|2]', first: 'Bo' }, true, ' calls from [1]\nBo joined'],
  ['open', { x: '' }, true, 'a ['],
])('%s is filled with %j', (key, values, plain, text) => {
  load('en');
  expect(i18n.getString(key, values, plain)).toBe(text);
});
