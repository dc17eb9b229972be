/*
 * Checks how the event pipe's text becomes messages and which waiting times apply to the pipe.
 * Cutting and reading are tried apart, so a line handed to the parser is written out whole, while
 * the cutter gets pieces that split lines anywhere. The delay functions are called directly with
 * plain seconds, so no clock is involved.
 */
import { expect, test } from 'vitest';
import { nextWish, retryDelay, watchdogDelay } from './delays';
import { LineCutter, parsePipeLine } from './pipe';

// The arguments are undefined when they can't be read, but the name survives as long as a dot
// comes before the first parenthesis. A trailing carriage return already spoils a line, since it
// must end with ");".
test.each<[string, string, unknown[] | undefined]>([
  ['S.KeepAlive(120);', 'KeepAlive', [120]],
  ['S.UserSearchEnd( );', 'UserSearchEnd', []],
  [
    'S.A("a.b(c);","1=2", -1.5 ,true,null,[1,"]"],{"k":"/"});',
    'A',
    ['a.b(c);', '1=2', -1.5, true, null, [1, ']'], { k: '/' }],
  ],
  ['S.InitPhoneParams("00",/^0[1-9]\\d*/,"/",/"a,/);', 'InitPhoneParams', ['00', '^0[1-9]\\d*', '/', '"a,']],
  ['S.A("a\tb\\t\\"c\\\\","it\\\'s /x/");', 'A', ['a\tb\t"c\\', "it's /x/"]],
  ['S.A("a");\r', 'A', undefined],
  ['S.A("a")', 'A', undefined],
  ['A("a.b");', '', undefined],
  ['S.A("a);', 'A', undefined],
  ['S.A("a"),("b");', 'A', undefined],
  ['S.A("a"],["b");', 'A', undefined],
  ['S.A(//,"a");', 'A', undefined],
  ['S.A(/a,"b");', 'A', undefined],
  ['S.A(alert(1));', 'A', undefined],
  ['S.A("\u0001");', 'A', undefined],
])('%j is read as data', (line, name, args) => {
  expect(parsePipeLine(line)).toEqual({ name, args });
});

// `push` returns the new length, so the handler says stop at the fourth line: "d" is still
// delivered, and the "e" behind it in the same piece is dropped.
test('lines are cut as they arrive, and no further than the reader wants', () => {
  const lines: string[] = [];
  const cutter = new LineCutter((line) => lines.push(line) < 4);
  for (const piece of ['a\nb', '', 'c', '\n\n', 'd\ne\n']) cutter.take(piece);
  expect(lines).toEqual(['a', 'bc', '', 'd']);
});

// The last row shows a huge interval cut to 2,000,000 s, which as milliseconds still fits a
// timer's 32-bit delay.
test.each([
  [120, undefined, false, 180, 30],
  [300, undefined, false, 400, 30],
  [30, 30, false, 42, 5],
  [30, 30, true, 40, 5],
  [2 ** 31, undefined, false, 2_000_000, 30],
])(
  'an interval of %i s with the wish %s counts as silent after the waits',
  (interval, wish, anonymous, first, second) => {
    expect([watchdogDelay(interval, wish, anonymous), retryDelay(wish)]).toEqual([first, second]);
  },
);

// The first seven wishes count as none. The others are cut to whole seconds and kept in range:
// "10" gives 15, 45.7 gives 45 and 900 gives 500.
test('a front end may wish for 15 to 500 s', () => {
  const wishes = [undefined, null, '', 0, 'abc', '0', false, '10', 15, '45', 45.7, 900];
  expect(wishes.map(nextWish)).toEqual([...Array(7).fill(undefined), 15, 15, 45, 45, 500]);
});
