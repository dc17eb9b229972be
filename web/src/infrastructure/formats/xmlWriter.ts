type XmlValue = string | number | boolean | null | undefined;
/** A text, the child elements (a missing one is left out), or a record that gives a child for each member, in order. */
export type XmlContent = XmlValue | (SOAPObject | undefined)[] | { readonly [name: string]: XmlValue };

/** One element to be written. Its value isn't escaped: `el` makes elements with escaped texts. */
export class SOAPObject {
  readonly name: string;
  /** A URI becomes the element's default namespace; with a prefix, the element and its attributes carry it. */
  ns: string | { readonly name: string; readonly uri: string } | undefined;
  readonly attributes: { readonly name: string; readonly value: string }[] = [];
  readonly children: SOAPObject[] = [];
  value: XmlValue;

  constructor(name: string) {
    this.name = name;
  }

  attr(name: string, value: string): this {
    this.attributes.push({ name, value });
    return this;
  }

  /** Returns the child, whose value is mostly set next. */
  append_child(child: SOAPObject): SOAPObject {
    this.children.push(child);
    return child;
  }

  val(value: XmlValue): void {
    this.value = value;
  }

  getVal(): XmlValue {
    return this.value;
  }
}

/** The element's text: no declaration, no line breaks. A value of 0, false or "" is written as no text. */
export function serialize({ name, ns, attributes, children, value }: SOAPObject): string {
  const prefix = typeof ns === 'object' ? `${ns.name}:` : '';
  let text = `<${prefix}${name}`;
  if (typeof ns === 'object') text += ` xmlns:${ns.name}="${ns.uri}"`;
  else if (ns) text += ` xmlns="${ns}"`;
  for (const attribute of attributes) text += ` ${prefix}${attribute.name}="${attribute.value}"`;
  return `${text}>${children.map(serialize).join('')}${value || ''}</${prefix}${name}>`;
}

/** The one place where texts are escaped on their way into a request. */
export function el(name: string, content?: XmlContent): SOAPObject {
  return addContent(new SOAPObject(name), content);
}

/** The element, unless its value is absent, "" or 0. */
export function given(name: string, value: XmlValue): SOAPObject | undefined {
  return value ? el(name, value) : undefined;
}

/** Adds the content to an element that has been begun elsewhere. */
export function addContent(element: SOAPObject, content: XmlContent): SOAPObject {
  if (typeof content === 'string') element.val(encodeXml(content));
  else if (typeof content !== 'object' || content === null) element.val(content);
  else if (Array.isArray(content)) for (const child of content) child && element.append_child(child);
  else for (const [name, value] of Object.entries(content)) element.append_child(el(name, value));
  return element;
}

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '"': '&quot;',
  "'": '&#039;',
  '<': '&lt;',
  '>': '&gt;',
};
const CHARACTERS = Object.fromEntries(Object.entries(ENTITIES).map(([character, entity]) => [entity, character]));

/** What XML escapes, and the characters that it can't hold in any form: those are left out. */
const SPECIAL = /[&"'<>]|[^\t\n\r -\u{d7ff}\u{e000}-\u{fffd}\u{10000}-\u{10ffff}]/gu;

export function encodeXml(text: string | null | undefined): string {
  return text?.replace(SPECIAL, (character) => ENTITIES[character] ?? '') ?? '';
}

/** Decodes the five entities once: the "&" of an "&amp;" begins no new one. */
export function decodeXml(text: string | null | undefined): string {
  return text?.replace(/&(?:amp|quot|#039|lt|gt);/g, (entity) => CHARACTERS[entity] as string) ?? '';
}
