/*
 * Parses small documents with the Node parser and runs the readers on the result. The tests fix
 * how deep each look-up goes, that nested matches aren't counted twice, and that prefixes matter
 * only to `asWritten`. Several tests share one parsed document, which the readers leave unchanged.
 */
import { expect, test } from 'vitest';
import { parseXml } from '../../platform/node';
import {
  asWritten,
  find,
  first,
  flag,
  has,
  list,
  optional,
  outline,
  own,
  record,
  text,
  textOf,
  within,
} from './xmlReader';

const { document } = parseXml(`<s:answer xmlns:s="u"><!-- no -->
  <s:device><id>7</id><s:label>A &amp; B</s:label><leg><id>8</id></leg></s:device>
  <device><id>9</id><hidden>TRUE</hidden></device><hidden>true</hidden><name>1</name><name><![CDATA[<2>]]></name>
</s:answer>`);

test('records are read from a table of their members', () => {
  // `own` stops at direct children while `text` goes to any depth, so the first device gives "7"
  // for one and "78" for the other, the 8 coming from its leg.
  const device = record({ id: own('id'), ids: text('id'), label: text('label'), hidden: flag('hidden') });
  const answer = record({
    devices: list('device', device),
    legs: within('device', list('leg', textOf)),
    names: text('name'),
    firstName: first('name'),
    leg: optional('leg', text('id')),
    none: optional('none', device),
    isThere: has('hidden'),
  });
  // The second device's "TRUE" isn't exactly "true", and the top-level `hidden` stands outside
  // both devices, so neither is hidden.
  expect(answer(document)).toEqual({
    devices: [
      { id: '7', ids: '78', label: 'A & B', hidden: false },
      { id: '9', ids: '9', label: '', hidden: false },
    ],
    legs: ['8'],
    names: '1<2>',
    firstName: '1',
    leg: '8',
    none: undefined,
    isThere: true,
  });
  expect(answer(undefined)).toMatchObject({ devices: [], names: '', isThere: false });
});

test('a look-up inside elements that hold each other finds each match once, in order', () => {
  const nested = parseXml('<a><b n="1"><b n="2"><c>x</c></b></b><c>y</c></a>').document;
  // Both `b` elements lead to the same `c`; if it were counted for each, the text would be "xx".
  expect(textOf(find('c', find('b', nested)))).toBe('x');
  expect(find('b', nested).map((element) => element.getAttribute('n'))).toEqual(['1', '2']);
});

test('elements of one name inside each other give their text once', () => {
  const depth = 10_000;
  const nested = parseXml(`<a>${'<b>'.repeat(depth)}${'x'.repeat(depth)}${'</b>'.repeat(depth)}<b>y</b></a>`).document;
  for (const read of [text('b'), within('b', textOf), optional('b', textOf), within('b', text('b'))]) {
    // The bound is 10,000 times "x" plus the one "y". If each nested `b` gave its own text, the
    // result would have about 100 million characters.
    expect(read(nested)?.length).toBeLessThanOrEqual(depth + 1);
  }
});

test('names as written keep their prefix', () => {
  expect(asWritten.find('device', document)).toHaveLength(1);
  expect(asWritten.text('s:label')(document)).toBe('A & B');
});

test('the outline of an answer leaves out attributes and comments', () => {
  // The outline is for reading, not for parsing again: the decoded "<" comes out unescaped.
  expect(outline(parseXml('<a x="1">t<!-- c --><p:b xmlns:p="u">&lt;</p:b></a>').document)).toBe(
    '<a>t<p:b><</p:b></a>',
  );
});
