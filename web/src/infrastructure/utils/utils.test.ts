import { beforeEach, describe, expect, test, vi } from 'vitest';
import { startPlatform } from '../../../../dev/testing/platform';
import { array, bool, browser, CLRUCache, CSettingsObj, object, string, strToJSON, timerObj } from '.';

describe('timerObj', () => {
  let lines: string[];
  let timer: timerObj;
  beforeEach(() => {
    vi.useFakeTimers();
    lines = [];
    timer = new timerObj('t');
    timer.setLogger({ debug: (category, line) => lines.push(`${category} ${line.replace(/\(\d+\)/, '(id)')}`) }, 'cat');
    return () => vi.useRealTimers();
  });

  test('a delay of 0 keeps the one before, and a new start replaces the running timer', () => {
    const fired: string[] = [];
    timer._setTimeout(() => fired.push('first'), 0.5);
    vi.advanceTimersByTime(499);
    timer._setTimeout(() => fired.push('second'), 0);
    vi.advanceTimersByTime(499);
    expect([fired, typeof timer.get_timeoutId()]).toEqual([[], 'number']);
    vi.advanceTimersByTime(1);
    expect([fired, timer.get_timeoutId()]).toEqual([['second'], undefined]);
    expect(lines).toEqual([
      'cat ::t::_setTimeout(id) - will start in 0.5s',
      'cat ::t::_clearTimeout(id) - stop at 0.4s before the 0.5s - clear existing timeout before new  _setTimeout',
      'cat ::t::_setTimeout(id) - will start in 0.5s',
      'cat ::t::_setTimeout(id) - treatment start - 0.5s elapsed',
      'cat ::t::_clearTimeout(id) - stop at 0.5s before the 0.5s - treatment start, so clear current timer and do the callback',
    ]);
  });

  test('both timers wait 12 s at first; the periodic one goes on until it is cleared', () => {
    let ticks = 0;
    let fired = false;
    timer._setTimeout(() => {
      fired = true;
    });
    timer._setInterval(() => {
      ticks++;
      throw new Error('a failing step ends no timer');
    });
    vi.advanceTimersByTime(11_999);
    expect([ticks, fired]).toEqual([0, false]);
    vi.advanceTimersByTime(12_001 + 3000);
    timer._clearInterval('enough');
    timer._clearInterval('again');
    vi.advanceTimersByTime(60_000);
    expect([ticks, fired]).toEqual([2, true]);
    expect(lines.slice(-2)).toEqual([
      'cat ::t::_clearInterval(id) - stop at 3.0s before the 12s - enough',
      'cat ::t::_clearInterval() - no intervalId, nothing to stop - again',
    ]);
  });
});

describe('CSettingsObj', () => {
  test('tells what an update changed, comparing loosely', () => {
    const settings = new CSettingsObj();
    settings.loadFromObj({ n: 1 });
    settings.updateSettings(['id1', 'a=1', 'b=true', '', 'url=x=y', 'n=1'], 1);
    expect(settings.exportAsObj()).toEqual({ n: '1', a: '1', b: true, url: 'x=y' });
    expect([settings.settingsChanged(), settings.settingsChanged('a'), settings.settingsChanged('n')]).toEqual([
      true,
      true,
      false,
    ]);
    const copy = settings.copy();
    settings.updateSettings(['a=1', 'b=true']);
    expect([settings.settingsChanged(), settings.previousValue('b')]).toEqual([false, true]);
    copy.updateSettings(['a=2']);
    expect([copy.settingsChanged(), settings.settingsChanged('a')]).toEqual([true, false]);
    const seen: string[] = [];
    settings.each(undefined, (name) => seen.push(name));
    expect(seen).toEqual(['n', 'a', 'b', 'url']);
  });

  test('no name that the server sends replaces an operation', () => {
    const settings = new CSettingsObj();
    settings.updateSettings(['updateSettings=x', '__proto__=x', 'constructor=x', 'toString=x', 'plain']);
    settings.updateSettings(['a=1']);
    expect(settings.exportAsObj()).toEqual({ '': 'plain', a: '1' });
  });
});

test('sorted lists are searched and filled by halving', () => {
  const list = [1, 5, 9];
  expect([array.findSorted(list, 5), array.findSorted(list, 4), array.findSorted(list, 10)]).toEqual([1, -1, -1]);
  expect([array.insertSorted(list, 5), list]).toEqual([1, [1, 5, 5, 9]]);
  const records = [
    { id: 'a', n: 1 },
    { id: 'b', n: 2 },
  ];
  expect(array.findSorted(records, { id: 'b', n: 2, x: 1 } as never, (a, b) => a.n - b.n)).toBe(1);
  array.mergeAt(1, list, [2], [3, 4]);
  expect(list).toEqual([1, 2, 3, 4, 5, 5, 9]);
  expect([array.compare([1, '2'], ['1', 2]), array.compare(undefined, []), array.compare([1], [2])]).toEqual([
    true,
    true,
    false,
  ]);
});

test('names that the server sends are decoded, and nothing in them is taken for markup', () => {
  startPlatform();
  expect(string.decodeAmpersand('a &amp; b &#233; &eacute; <i>x</i> &lt;b&gt;')).toBe('a & b é é <i>x</i> <b>');
});

test.each([
  [string.capitalizeWords('hello WORLD'), 'Hello World '],
  [string.htmlUnescape('&amp;lt;a&#62;<BR/>b'), '<a>\nb'],
  [string.downgradeUTF8('\u2018a\u201d\u2013é'), '\'a"-é'],
  [string.downgradeUTF8('€'), null],
  [string.jsEscape('a/"\\\n'), 'a\\/\\"\\\\\\n'],
  [['0', 0, 'false', '', null, 'yes', 1].map(bool.parseBool), [false, false, false, false, false, true, true]],
])('text and truth value helpers %#', (actual, expected) => {
  expect(actual).toEqual(expected);
});

test('start parameters are decoded, and a broken code keeps its text', () => {
  const url = 'file:///a.html?device_name=My%20Phone&qor_user=a=b&lang=%E0%A4%A&__proto__=x';
  expect(browser.getUrlParams(url)).toEqual({ device_name: 'My Phone', qor_user: 'a', lang: '%E0%A4%A' });
});

test('strToJSON reads script literals as data', () => {
  expect(strToJSON(`{id: 5, url: 'http://x:80/a "b"', "at": "10:30", name: 'it\\'s', list: [{a: true}]}`)).toEqual({
    id: 5,
    url: 'http://x:80/a "b"',
    at: '10:30',
    name: "it\\'s",
    list: [{ a: true }],
  });
  for (const text of ["{a: ''}", '"a', 'null', '']) {
    expect(strToJSON(text)).toEqual({ error: `error during parse of str : ${text}` });
  }
});

test('records are compared, copied and written at every depth', () => {
  const node = { nodeType: 1, nodeName: 'a' };
  const data = { a: [1, { f: () => 1, b: 2 }], node, hidden: 1, _serializeOmit: ['hidden'], _preSerialize() {} };
  expect(object.serialize(data)).toEqual({ a: [1, { b: 2 }], node: null });
  expect(object.deepCopy(data)).toEqual(data);
  expect(object.deepCopy(data).node).toBe(node);
  for (const [a, b, same] of [
    [{ a: { b: 1 }, c: 0, d: undefined }, { a: { b: '1' }, c: false }, true],
    [{ a: 1 }, { a: 1, b: 2 }, false],
    [{ a: {} }, { a: 1 }, false],
    [{ at: new Date(1) }, { at: new Date(1) }, true],
    [{ at: new Date(1) }, { at: new Date(2) }, false],
    [{ at: new Date(1) }, { at: {} }, false],
  ]) {
    expect([object.equals(a, b), object.equals(b, a)]).toEqual([same, same]);
  }
});

test('instances with private state, collections and rings are data too', () => {
  class Party {
    readonly #secret = 'secret';
    readonly phones = new Map([['home', { number: 1 }]]);
    readonly tags = new Set(['x']);
    readonly parties: Party[] = [this];
    constructor(readonly name: string) {}
    get label(): string {
      return `${this.name}!`;
    }
    reveal(): string {
      return this.#secret;
    }
  }
  const party = new Party('al');
  const copy = object.deepCopy(party);
  expect(object.serialize([party, party])).toEqual(
    [1, 2].map(() => ({ name: 'al', phones: { home: { number: 1 } }, tags: ['x'], parties: [null] })),
  );
  expect([copy.label, copy.parties[0] === copy, object.equals(copy, party)]).toEqual(['al!', true, true]);
  copy.phones.set('home', { number: 2 });
  expect([party.phones.get('home')?.number, object.equals(copy, party)]).toEqual([1, false]);
});

test('the cache drops what was used longest ago', () => {
  const cache = new CLRUCache<number>(2);
  cache.set('a', 1);
  cache.set('b', 2);
  cache.get('a');
  cache.set('c', 3);
  expect(['a', 'b', 'c'].map((key) => cache.get(key))).toEqual([1, undefined, 3]);
  expect(() => new CLRUCache('5' as never)).toThrow('LRU cache requires a length');
});
