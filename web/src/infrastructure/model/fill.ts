/** When a field takes the other record's value. */
const RULES = {
  /** In every case, also when the other record has no value. */
  always: () => true,
  /** When the other record has a value, also an empty one. */
  given: (value: unknown) => value !== undefined,
  /** When the other record's value isn't empty. */
  filled: (value: unknown) => !!value,
  /** When the other record's value isn't empty, and this record's own is. */
  missing: (value: unknown, own: unknown) => !!value && !own,
  /** When the other record has a value, also an empty one, and this record's own isn't empty. */
  held: (value: unknown, own: unknown) => value !== undefined && !!own,
};

/** The fields that follow each rule. */
export type FillRules<T> = { readonly [rule in keyof typeof RULES]?: readonly (keyof T)[] };

/**
 * Fills a record from another one: `fill(user, account, { filled: ['firstName', 'lastName'], missing: ['login'] })`.
 * Returns the names of the fields that changed.
 */
export function fill<T extends object>(
  record: T,
  from: { readonly [K in keyof T]?: unknown },
  rules: FillRules<NoInfer<T>>,
): (keyof T)[] {
  const groups = Object.entries(rules) as [keyof typeof RULES, readonly (keyof T)[]][];
  return groups.flatMap(([rule, names]) =>
    names.filter((name) => {
      const value = from[name];
      const isTaken = value !== record[name] && RULES[rule](value, record[name]);
      if (isTaken) record[name] = value as T[keyof T];
      return isTaken;
    }),
  );
}
