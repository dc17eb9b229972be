/** The web services as they are reached from inside the company and from outside, and the domain that both name. */
interface Places {
  readonly inside: string;
  readonly outside: string;
  readonly domain: string;
}

/**
 * Turns an address inside the company into one that can be reached from outside. The service may name its port where the
 * web services' own address doesn't, and the other way round.
 */
export function outsideUrl(url: string, { inside, outside, domain }: Places): string {
  if (inside === outside) return url;
  const [port, usualPort] = [portBehind(domain, url), portBehind(domain, inside)];
  const isAlike = !port === !usualPort;
  const usual = isAlike ? url : url.replace(domain + port, () => domain + usualPort);
  return usual.replace(inside, () => outside);
}

/** The port behind the domain in an address, with its colon. Empty where the address names none. */
function portBehind(domain: string, url: string): string {
  const at = url.indexOf(`${domain}:`);
  return at > 0 ? url.slice(at + domain.length).replace(/\/.*/s, '') : '';
}
