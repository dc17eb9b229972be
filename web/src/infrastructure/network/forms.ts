/** How names and values travel to the session server. */

export type FormValue = string | number | boolean;

/** Percent-encodes the text form of a value. Half of a surrogate pair can't be encoded: it becomes U+FFFD. */
export function encodeValue(value: FormValue): string {
  return encodeURIComponent(String(value).replace(/\p{Surrogate}/gu, '\ufffd'));
}

export function encodeForm(fields: readonly (readonly [name: string, value: FormValue])[]): string {
  return fields.map(([name, value]) => `${name}=${encodeValue(value)}`).join('&');
}

/** The credentials that open the server's public address to a remote worker. */
export interface PublicInfo {
  readonly server: string;
  readonly username: string;
  readonly password: string;
}
