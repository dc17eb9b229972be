/**
 * Collects counter records under a parent and an id, and prints them as JSON-like text indented
 * with tabs. Records are held by reference, so the text shows their values at the time of
 * printing. The steps registered with them run first, on every print.
 */
type Values = Record<string, unknown>;

/** A named collection of live counter records, each owned and updated by whoever registered it. */
export class CDebug {
  readonly data: Record<string, Values> = {};
  readonly #preProcess = new Map<string, Map<string, () => void>>();

  register(parentId: string, id: string, record: object, preProcess?: () => void): void {
    this.data[parentId] ??= {};
    this.data[parentId][id] = record;
    // Registering an id again without a step replaces its record but keeps the earlier step.
    if (!preProcess) return;
    const steps = this.#preProcess.get(parentId) ?? new Map<string, () => void>();
    this.#preProcess.set(parentId, steps.set(id, preProcess));
  }

  toString(): string {
    for (const steps of this.#preProcess.values()) for (const step of steps.values()) step();
    return dump(this.data, '');
  }
}

function dump(value: unknown, indent: string): string {
  if (typeof value === 'number') return String(value);
  if (typeof value !== 'object' || value === null || value instanceof Date) return `"${value}"`;
  const inner = `${indent}\t`;
  if (Array.isArray(value)) {
    const items = value.map((item) => (item === 0 ? '"0"' : dump(item, inner)));
    // The first entry decides the layout: [1, 0] puts each entry on its own line, the zero as "0"
    // in quotes.
    return value.length && typeof value[0] === 'object'
      ? `[${items.join(',')}]`
      : `[\n${inner}${items.join(`,\n${inner}`)}\n${indent}]`;
  }
  const members = Object.entries(value).map(([key, member]) => `${inner}"${key}": ${dump(member, inner)}`);
  return `{\n${members.join(',\n')}\n${indent}}`;
}
