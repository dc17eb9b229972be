/*
 * Runs a table of names through `isInUserName`, each with texts that must find it and texts that
 * mustn't.
 */
import { expect, test } from 'vitest';
import { isInUserName } from './nameMatch';

test('a name is found by its beginnings', () => {
  // "cruz" begins a word of "de la Cruz" yet finds nobody: last names are split only when the
  // first name is empty.
  const cases: [last: string, first: string, matches: string[], others: string[]][] = [
    ['Moreau', 'Lucie', ['mor', 'LUC', 'moreau l', 'lucie m', 'l mor', 'mo lu'], ['oreau', 'lucie x', '']],
    ['Anne Marie Moreau', '', ['anne marie', 'marie moreau', 'moreau a'], ['nne', 'moreau x']],
    ['de la Cruz', 'Juan Carlos', ['juan carlos de', 'de la cruz juan', 'de la c j'], ['cruz']],
    ['', '', [], ['a', '']],
  ];
  for (const [last, first, matches, others] of cases) {
    for (const text of matches) expect(isInUserName(last, first, text), text).toBe(true);
    for (const text of others) expect(isInUserName(last, first, text), text).toBe(false);
  }
});
