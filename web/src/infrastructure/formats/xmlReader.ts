import { platform, type XmlDocument, type XmlElement, type XmlNode } from '../../platform';
import { type Members, type Reader, recordOf } from './reader';

/** What a reader looks inside of: a document, an element, or several. Inside nothing it finds nothing. */
export type XmlScope = XmlNode | readonly XmlNode[] | undefined;
export type XmlReader<T> = Reader<XmlScope, T>;

const ELEMENT = 1;
const TEXT = 3;
const CDATA = 4;

/** Reads a text as XML. Throws the parser's words when it can't be read. */
export function documentOf(text: string): XmlDocument {
  const { document, error } = platform().parseXml(text);
  if (error !== undefined) throw new Error(error);
  return document;
}

/** The texts joined, in order. */
export function textOf(scope: XmlScope): string {
  return nodesOf(scope)
    .map((node) => node.textContent ?? '')
    .join('');
}

/** A record described by a table of its members; its type comes from the table. What reads as undefined is left out. */
export function record<T extends object>(members: Members<XmlScope, T>): XmlReader<T> {
  return recordOf(members);
}

/** The readers that look elements up by name. A name means every such element inside the scope, however deep. */
function readersBy(nameOf: (element: XmlElement) => string) {
  function search(name: string, scope: XmlScope, inMatches: boolean): XmlElement[] {
    const found = new Set<XmlElement>();
    for (const root of nodesOf(scope)) {
      // Without recursion, since the depth is the sender's choice.
      const later: XmlNode[] = [];
      let node = root.firstChild ?? undefined;
      while (node) {
        const matches = node.nodeType === ELEMENT && nameOf(node as XmlElement) === name;
        if (matches) found.add(node as XmlElement);
        if (node.firstChild && (inMatches || !matches)) {
          if (node.nextSibling) later.push(node.nextSibling);
          node = node.firstChild;
        } else node = node.nextSibling ?? later.pop();
      }
    }
    return [...found];
  }

  const find = (name: string, scope: XmlScope) => search(name, scope, true);
  /** Leaves out matches that stand inside another match, whose text holds theirs already. */
  const outermost = (name: string, scope: XmlScope) => search(name, scope, false);

  /** The elements that stand directly in the scope. */
  function children(name: string, scope: XmlScope): XmlElement[] {
    const found: XmlElement[] = [];
    for (const root of nodesOf(scope)) {
      for (let node = root.firstChild; node; node = node.nextSibling) {
        if (node.nodeType === ELEMENT && nameOf(node as XmlElement) === name) found.push(node as XmlElement);
      }
    }
    return found;
  }

  return {
    find,
    /** All texts of that name joined; "" when there is none. */
    text:
      (name: string): XmlReader<string> =>
      (scope) =>
        textOf(outermost(name, scope)),
    /** True when that text is exactly "true". */
    flag:
      (name: string): XmlReader<boolean> =>
      (scope) =>
        textOf(outermost(name, scope)) === 'true',
    /** One entry for each element, in order. */
    list:
      <T>(name: string, item: XmlReader<T>): XmlReader<T[]> =>
      (scope) =>
        find(name, scope).map(item),
    /** Reads inside the elements of that name. */
    within:
      <T>(name: string, read: XmlReader<T>): XmlReader<T> =>
      (scope) =>
        read(outermost(name, scope)),
    /** Reads inside the elements of that name, or gives nothing when there are none. */
    optional:
      <T>(name: string, read: XmlReader<T>): XmlReader<T | undefined> =>
      (scope) => {
        const found = outermost(name, scope);
        return found.length ? read(found) : undefined;
      },
    /** The text of the first element of that name. */
    first:
      (name: string): XmlReader<string> =>
      (scope) =>
        textOf(find(name, scope)[0]),
    /** The text of the first node in that element; nothing where there is none. */
    firstText:
      (name: string): XmlReader<string | undefined> =>
      (scope) =>
        find(name, scope)[0]?.firstChild?.textContent ?? undefined,
    /** An attribute of the first element of that name. */
    attribute:
      (name: string, attribute: string): XmlReader<string | undefined> =>
      (scope) =>
        find(name, scope)[0]?.getAttribute(attribute) ?? undefined,
    /** The text of the scope's own children of that name. */
    own:
      (name: string): XmlReader<string> =>
      (scope) =>
        textOf(children(name, scope)),
    has:
      (name: string): XmlReader<boolean> =>
      (scope) =>
        find(name, scope).length > 0,
  };
}

/** Names without their prefix, as the web services are read. */
export const { find, text, flag, list, within, optional, first, firstText, attribute, own, has } = readersBy(
  (element) => element.localName,
);

/** The readers above for names as they are written, with their prefix: pushed events are read so. */
export const asWritten = readersBy((element) => element.tagName);

/** The one element that stands directly in the node; none when there are several. */
export function onlyChild(node: XmlNode): XmlElement | undefined {
  let only: XmlNode | undefined;
  for (let child = node.firstChild; child; child = child.nextSibling) {
    if (child.nodeType !== ELEMENT) continue;
    if (only) return undefined;
    only = child;
  }
  return only as XmlElement | undefined;
}

/** An answer as a log line shows it: elements and texts, without attributes and comments. */
export function outline(node: XmlNode): string {
  if (node.nodeType === TEXT || node.nodeType === CDATA) return node.nodeValue ?? '';
  let inside = '';
  for (let child = node.firstChild; child; child = child.nextSibling) inside += outline(child);
  if (node.nodeType !== ELEMENT) return node.firstChild ? inside : '';
  return `<${node.nodeName}>${inside}</${node.nodeName}>`;
}

function nodesOf(scope: XmlScope): readonly XmlNode[] {
  if (!scope) return [];
  return 'nodeType' in scope ? [scope] : scope;
}
