/** The host name under which the server's schemas are named: a setting of the build. */
declare const NAMESPACE_AUTHORITY: string | undefined;

const authority = typeof NAMESPACE_AUTHORITY === 'string' ? NAMESPACE_AUTHORITY : 'uc.example.com';

/** The server compares the whole URI. */
export function namespaceUri(path: string): string {
  return `http://${authority}${path}`;
}
