type Members = Record<string, unknown>;

interface ElementDefinition extends Members {
  tag: string;
  style?: Members;
  custom?: Record<string, string>;
  children?: ElementDefinition[];
  onCreateElt?(element: HTMLElement): void;
}

const OWN_MEMBERS = new Set(['style', 'custom', 'children', 'tag', 'onCreateElt']);

/** Builds document elements from their definitions, for front ends that show a document. */
export class CDomGenerator {
  /** The position -1 puts the elements before the parent's first child, a node before that node. Returns the last element. */
  generate(
    parent: HTMLElement,
    defaults: Record<string, Partial<ElementDefinition>> | undefined,
    definitions: readonly ElementDefinition[],
    position?: Node | number,
  ): HTMLElement | undefined {
    const before = position === -1 ? parent.firstChild : typeof position === 'object' ? position : null;
    let element: HTMLElement | undefined;
    for (const definition of definitions) {
      element = parent.ownerDocument.createElement(definition.tag);
      const usual = defaults?.[definition.tag] ?? {};
      const handlers: Members = {};
      for (const [name, value] of Object.entries({ ...usual, ...definition })) {
        if (OWN_MEMBERS.has(name)) continue;
        if (typeof value === 'function') handlers[name] = value;
        else (element as unknown as Members)[name] = value;
      }
      Object.assign(element.style, usual.style, definition.style);
      for (const [name, value] of Object.entries({ ...usual.custom, ...definition.custom })) {
        element.setAttribute(name, value);
      }
      parent.insertBefore(element, before);
      // Handlers come last, so that nothing above sets one off.
      Object.assign(element, handlers);
      if (definition.children) this.generate(element, defaults, definition.children);
      definition.onCreateElt?.(element);
    }
    return element;
  }
}
