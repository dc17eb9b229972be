/** Texts in which the session server keeps several things. */

/** What stands between "<status>" and "</status>"; nothing in a text without them. */
export function statusIn(text: string): string | undefined {
  return /<status>(.*?)(?:<\/status>|$)/s.exec(text)?.[1];
}

/** The address of a picture, which a presence may wrap as a status. */
export function avatarIn(text: unknown): string {
  const written = typeof text === 'string' ? text : '';
  return statusIn(written) ?? written;
}

/** An external contact's number travels in his alias, as in "Bob [tel:+33 1]". */
export const PHONE_MARK = ' [tel:';

export function aliasWithPhone(nickname: string | undefined, phone: string | undefined): string {
  return (nickname ?? '') + (phone ? `${PHONE_MARK}${phone}]` : '');
}

/** Parts an alias from the number in it. A number without its closing bracket isn't taken for one. */
export function splitAlias(text: string): { alias: string; phone: string } {
  const mark = text.indexOf(PHONE_MARK);
  if (mark < 0) return { alias: text, phone: '' };
  const start = mark + PHONE_MARK.length;
  return { alias: text.slice(0, mark), phone: text.slice(start, Math.max(start, text.indexOf(']', start))) };
}

/** The server's lists are read position by position: an absent entry keeps its place. */
export function joinList(entries: readonly (string | number | undefined)[]): string {
  return entries.map((entry) => entry ?? '').join(';');
}

/** Joins names, in which a ";" would end the list's entry. */
export function joinAliases(aliases: readonly (string | undefined)[]): string {
  return joinList(aliases.map((alias) => alias?.replaceAll(';', ',')));
}

export function splitList(text: string | undefined): string[] {
  return (text ?? '').split(';').filter(Boolean);
}

/** The whole number that a text begins with; 0 when it begins otherwise. */
export function wholeNumber(text: string | undefined): number {
  return Number.parseInt(text ?? '', 10) || 0;
}
