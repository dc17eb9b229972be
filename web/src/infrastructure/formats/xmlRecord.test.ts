/*
 * Checks how a parsed document turns into nested records, how a child is looked up by attribute,
 * and what a malformed text leaves in the log and in the result.
 */
import { expect, test } from 'vitest';
import { startLog } from '../../../../dev/testing/platform';
import { CBIXParser } from './xmlRecord';

const parser = new CBIXParser();

test('elements become nested records, and repeated ones lists at the place of the first', async () => {
  await startLog();
  // Text beside elements is dropped, white space alone gives no `$text`, and a CDATA section
  // doesn't count as text, so `f` is empty.
  const record = parser.parse(
    '<r a="1" x:b="2" xmlns:x="u">text<x:c> v </x:c><d/><x:c><e>\n </e></x:c><f><![CDATA[z]]></f><__proto__/></r>',
  );
  // `$attr` comes last because attributes are read after the children, and `__proto__` must be an
  // ordinary key.
  expect(Object.keys(record?.['r'])).toEqual(['x:c', 'd', 'f', '__proto__', '$attr']);
  expect(record?.['r']).toMatchObject({
    'x:c': [{ $text: ' v ' }, { e: {} }],
    d: {},
    f: {},
    $attr: { a: '1', 'x:b': '2', 'xmlns:x': 'u' },
  });
  expect(parser.parse(undefined)).toBeUndefined();
});

test('a child is found by an attribute, whatever its name', () => {
  const record = parser.parse('<t><a name="start"/><b/><b name="end">9</b></t>')?.['t'];
  // The match lies in the list made by the repeated `b`, which is flattened before the search.
  expect(parser.getChildWithAttr(record, 'x', 'name', 'end')?.$text).toBe('9');
  expect(parser.getChildWithAttr(record, 'a', 'name', 'none')).toBeUndefined();
});

test('a bad document is logged and read as the report on it', async () => {
  const { host } = await startLog();
  expect(Object.keys(parser.parse('<a><b></a>') ?? {})).toEqual(['parsererror']);
  expect(host.log.at(-1)).toContain('BixParser - XML parse error in parseToDOM : ');
});
