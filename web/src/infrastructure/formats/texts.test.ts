/*
 * Runs the session server's text helpers on literal inputs, then `fill` once for each of its
 * rules. The calls in the first table run while the table is built, so one that throws stops the
 * file from loading instead of failing a single row.
 */
import { expect, test } from 'vitest';
import { fill } from '../model/fill';
import { aliasWithPhone, avatarIn, joinAliases, joinList, splitAlias, splitList, statusIn } from './texts';

test.each([
  [statusIn('a<status>b</status>c'), 'b'],
  [statusIn('<status>b<status>c</status>'), 'b<status>c'],
  [statusIn('a'), undefined],
  [avatarIn('<status>/a.png</status>'), '/a.png'],
  [avatarIn('/a.png'), '/a.png'],
  [avatarIn(null), ''],
  [aliasWithPhone('Bob', '+33 1'), 'Bob [tel:+33 1]'],
  [aliasWithPhone(undefined, ''), ''],
  [splitAlias('Bob [tel:+33 1] x'), { alias: 'Bob', phone: '+33 1' }],
  [splitAlias('Bob [tel:+33 1'), { alias: 'Bob', phone: '' }],
  [splitAlias('] Bob'), { alias: '] Bob', phone: '' }],
  [joinList(['a', undefined, 3]), 'a;;3'],
  [joinAliases(['Al; B', undefined]), 'Al, B;'],
  [splitList('a;;b'), ['a', 'b']],
  [splitList(undefined), []],
])('texts of the session server %#', (actual, expected) => {
  expect(actual).toEqual(expected);
});

test.each([
  ['always', { a: undefined, b: '', c: 'new' }, ['a', 'b', 'c']],
  ['given', { a: 'old', b: '', c: 'new' }, ['b', 'c']],
  ['filled', { a: 'old', b: 'old', c: 'new' }, ['c']],
  ['missing', { a: 'old', b: 'old', c: 'new' }, ['c']],
  ['held', { a: 'old', b: '', c: '' }, ['b']],
] as const)('a field with the rule "%s" is filled when it should be', (rule, filled, changed) => {
  // `fill` changes the record in place, so each row needs a fresh one. Only `c` starts empty:
  // under "missing" it alone is filled, while under "held" it alone is left as it was.
  const record: Record<string, unknown> = { a: 'old', b: 'old', c: '' };
  // The source has no `a`, which "always" still counts as a change, to undefined.
  expect(fill(record, { b: '', c: 'new' }, { [rule]: ['a', 'b', 'c'] })).toEqual(changed);
  expect(record).toEqual(filled);
});
