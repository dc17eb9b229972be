/** How a person is shown, made of a first and a last name. */
export function makeDisplayName(firstName: string | undefined, lastName: string | undefined): string {
  return [firstName, lastName].filter(Boolean).join(' ');
}

/** The name; without one, the number. */
export function makeAsPossibleDisplayName(displayName: string | undefined, number: string | undefined): string {
  return displayName || number || '';
}
