/** Whether somebody's name begins with the text, first or last name first. The text may hold the beginnings of both names. */
export function isInUserName(lastname: string, firstname: string, text: string): boolean {
  if (isNamed(lastname, firstname, text)) return true;
  if (firstname) return false;
  // Without a first name the last name may hold the whole name.
  return blanksOf(lastname).some(
    (blank) => blank > 0 && isNamed(lastname.slice(blank + 1), lastname.slice(0, blank), text),
  );
}

function isNamed(last: string, first: string, text: string): boolean {
  if ([last, first, `${last} ${first}`, `${first} ${last}`].some((name) => isBeginWith(name, text))) return true;
  const blanks = blanksOf(text);
  return [blanks[0], blanks.at(-1)].some((blank) => {
    if (blank === undefined) return false;
    const [one, other] = [text.slice(0, blank).trim(), text.slice(blank).trim()];
    return (
      (isBeginWith(last, one) && isBeginWith(first, other)) || (isBeginWith(first, one) && isBeginWith(last, other))
    );
  });
}

function isBeginWith(value: string, prefix: string): boolean {
  return !!prefix && value.toLowerCase().startsWith(prefix.toLowerCase());
}

function blanksOf(text: string): number[] {
  return Array.from(text.matchAll(/ /g), ({ index }) => index);
}
