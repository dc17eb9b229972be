/** When a field takes the other record's value. */
const RULES = {
  /** In every case, also when the other record has none. */
  always: () => true,
  /** When the other record has one, also an empty one. */
  given: (value: unknown) => value !== undefined,
  /** When it isn't empty. */
  filled: (value: unknown) => !!value,
  /** When it isn't empty, and nothing stands here yet. */
  missing: (value: unknown, own: unknown) => !!value && !own,
  /** When the other record has one, and something stands here already. */
  held: (value: unknown, own: unknown) => value !== undefined && !!own,
};

export type FillRule = keyof typeof RULES;

/**
 * Fills a record from another one, by a table of its fields with their rule: `{ firstName: 'filled', login: 'missing' }`.
 * Gives the names of the fields that changed.
 */
export function fill<T extends object>(
  record: T,
  from: { readonly [K in keyof T]?: unknown },
  rules: { readonly [K in keyof T]?: FillRule },
): (keyof T)[] {
  const fields = Object.entries(rules) as [keyof T, FillRule][];
  return fields
    .filter(([name, rule]) => from[name] !== record[name] && RULES[rule](from[name], record[name]))
    .map(([name]) => {
      record[name] = from[name] as T[keyof T];
      return name;
    });
}
