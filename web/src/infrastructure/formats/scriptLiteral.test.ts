/*
 * Checks which texts are read as a value, which give undefined, and that member names and long
 * input do no harm.
 */
import { expect, test } from 'vitest';
import { slowdown } from '../../../../dev/testing/times';
import { readScriptLiteral } from './scriptLiteral';

test.each([
  [
    `{id: 5, 'at': "10:30", b_$: 'it\\'s "so"', 7: [true, null, -1.5e2,], é: '',}`,
    { id: 5, at: '10:30', b_$: 'it\'s "so"', 7: [true, null, -150], é: '' },
  ],
  ['"tab\\t\\u00e9\\x41\\/\\\nand\tmore"', 'tab\té' + 'A/and\tmore'],
  [' [ ] ', []],
  ['{"a":{"b":[{}]}}', { a: { b: [{}] } }],
])('reads what a script writes: %s', (text, value) => {
  expect(readScriptLiteral(text)).toEqual(value);
});

// In most of these the reader throws inside and catches it; "{} {}" is a full value, refused for
// the token left after it.
test.each([
  '',
  '{',
  '{a}',
  '{a:}',
  '{:1}',
  '{a:1 b:2}',
  '[,]',
  '[1 2]',
  '"a',
  "'a\\'",
  'alert(1)',
  '{a:b}',
  '{} {}',
  '}',
  '[}',
])('reads nothing in %s', (text) => expect(readScriptLiteral(text)).toBeUndefined());

test('hostile texts neither reach a prototype nor take long', () => {
  // With plain assignment, __proto__ would replace the record's prototype: "admin" would read as
  // true and the key wouldn't be listed.
  const record = readScriptLiteral('{__proto__: {admin: true}, constructor: 1}') as Record<string, unknown>;
  expect([record['admin'], Object.keys(record)]).toEqual([undefined, ['__proto__', 'constructor']]);
  for (const piece of ['[', '{a:', '"', "'\\", ' ', '"a"', 'a', '{a:"\\u00']) {
    expect(slowdown(readScriptLiteral, piece, 30_000)).toBeLessThan(30);
  }
});
