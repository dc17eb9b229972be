interface Entry {
  readonly type: string;
  readonly value: string;
}

/** A contact of the phone's address book. */
export interface PhoneContact {
  readonly rawId: string;
  readonly displayName?: string;
  readonly name?: { readonly givenName?: string; readonly familyName?: string; readonly formatted?: string };
  readonly phoneNumbers?: readonly Entry[];
  readonly emails?: readonly Entry[];
  readonly organizations?: readonly { readonly name: string; readonly title?: string }[];
}

const SEARCHES = ['searchByNumber', 'searchReducedContactByPhoneNumber', 'searchByUserid'];

/** What a phone answers when it is asked for contacts: whoever has the text in a name, a number or an address. */
export function searched(contacts: readonly PhoneContact[], action: string, [payload]: readonly unknown[]) {
  if (!SEARCHES.includes(action)) return undefined;
  const [text = ''] = Object.values(payload as Record<string, string>);
  return { contacts: contacts.filter((contact) => textsOf(contact).some((own) => isMeant(own, text))) };
}

function textsOf({ displayName = '', name, phoneNumbers = [], emails = [] }: PhoneContact): string[] {
  return [displayName, ...Object.values(name ?? {}), ...[...phoneNumbers, ...emails].map(({ value }) => value)];
}

/** Two numbers are the same when their last seven digits are, however they begin. */
function isMeant(own: string, text: string): boolean {
  const [ownEnd, end] = [own, text].map((number) => /^\+?\d*(\d{7})$/.exec(number.replaceAll(' ', ''))?.[1]);
  return (!!end && end === ownEnd) || plain(own).includes(plain(text));
}

function plain(text: string): string {
  return text.replaceAll(' ', '').toLowerCase();
}
