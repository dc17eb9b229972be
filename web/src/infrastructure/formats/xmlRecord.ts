import { platform, type XmlDocument, type XmlElement, type XmlNode } from '../../platform';
import { keyedRecord, looselyEqual } from '../data';
import { logger } from '../logging';
import { messageOf } from '../operation';

const ELEMENT = 1;
const TEXT = 3;

/** An element as a nested record: a member for each child element name (a list when it repeats), `$text` and `$attr`. */
export interface XmlRecord {
  $text?: string;
  $attr?: Record<string, string>;
  // biome-ignore lint/suspicious/noExplicitAny: callers know the shape of the answer that they read
  [child: string]: any;
}

/** The children of a name, which may be absent, stand alone or repeat. */
export function listOf(children: XmlRecord | XmlRecord[] | undefined): XmlRecord[] {
  return children ? [children].flat() : [];
}

/** Reads the conferencing interface's answers into plain records, so that no caller walks a document. */
export class CBIXParser {
  parse(source: XmlNode | string | null | undefined): XmlRecord | undefined {
    const node = typeof source === 'string' ? this.parseToDOM(source) : source;
    return node ? readNode(node) : undefined;
  }

  /** A text that can't be read is logged and gives the document of the parser's report. */
  parseToDOM(text: string): XmlDocument | undefined {
    try {
      const { document, error } = platform().parseXml(text);
      if (error !== undefined) logger.error(logger.Category.BixParser, `XML parse error in parseToDOM : ${error}`);
      return document;
    } catch (error) {
      logger.error(logger.Category.BixParser, `!!! CATCH ERROR in CBIXParser::parseToDOM : ${messageOf(error)}`);
      return undefined;
    }
  }

  /** The first child record with that attribute value. The element name doesn't narrow the search. */
  getChildWithAttr(
    record: XmlRecord | undefined,
    _name: string,
    attribute: string,
    value: unknown,
  ): XmlRecord | undefined {
    return Object.values(record ?? {})
      .flat()
      .find((child: XmlRecord) => child?.$attr && looselyEqual(child.$attr[attribute], value));
  }
}

function readNode(node: XmlNode): XmlRecord {
  const record: XmlRecord = keyedRecord();
  const first = node.firstChild;
  if (first?.nodeType === TEXT && !first.nextSibling) {
    if (first.nodeValue?.trim()) record.$text = first.nodeValue;
  } else {
    for (let child = first; child; child = child.nextSibling) {
      if (child.nodeType !== ELEMENT) continue;
      const known = Object.hasOwn(record, child.nodeName) ? record[child.nodeName] : undefined;
      if (Array.isArray(known)) known.push(readNode(child));
      else record[child.nodeName] = known ? [known, readNode(child)] : readNode(child);
    }
  }
  const { attributes } = node as XmlElement;
  if (attributes?.length) {
    record.$attr = Object.fromEntries(Array.from(attributes, ({ name, value }) => [name, value]));
  }
  return record;
}
