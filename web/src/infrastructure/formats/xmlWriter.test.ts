/*
 * Compares written requests with their exact text, and checks that escaping and decoding undo each
 * other.
 */
import { expect, test } from 'vitest';
import { decodeXml, el, encodeXml, given, SOAPObject, serialize } from './xmlWriter';

test('elements are written without white space, the value after the children', () => {
  const element = new SOAPObject('a').attr('x', '1');
  element.ns = { name: 'p', uri: 'u' };
  element.append_child(new SOAPObject('b')).val('<raw> & "text"');
  element.append_child(new SOAPObject('c')).val(0);
  element.val('v');
  // The prefix goes to the element and its attribute but not to its children, and the 0 in `c` is
  // written as no text.
  expect(serialize(element)).toBe('<p:a xmlns:p="u" p:x="1"><b><raw> & "text"</b><c></c>v</p:a>');
});

test('content is escaped once, and what is not given is left out', () => {
  const element = el('a', [
    el('b', '<&">\''),
    given('c', ''),
    given('d', 0),
    given('e', 'x'),
    el('f', { g: true, h: false }),
  ]);
  // `given` drops "" and 0 altogether, whereas a false member of a record still gives an empty
  // element.
  expect(serialize(element)).toBe('<a><b>&lt;&amp;&quot;&gt;&#039;</b><e>x</e><f><g>true</g><h></h></f></a>');
});

test('what XML cannot hold is left out', () => {
  // The lone surrogate goes, but the emoji's pair counts as one character and stays.
  expect(encodeXml('a\u000bb\0\ud800c\uffff\t\r\n é\u007f😀')).toBe('abc\t\r\n é\u007f😀');
});

test('entities are decoded in one pass', () => {
  expect(decodeXml('&amp;lt;&#039;&copy;')).toBe("&lt;'&copy;");
  expect(decodeXml(encodeXml('a&lt;<b'))).toBe('a&lt;<b');
  expect([encodeXml(undefined), decodeXml('')]).toEqual(['', '']);
});
