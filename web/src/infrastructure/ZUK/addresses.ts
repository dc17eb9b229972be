import { platform } from '../../platform';
import type { PublicInfo } from '../network';
import type { Credentials } from './SOAPProxy';

/** How far the way over the public address has got. */
type PublicStage =
  | ''
  | 'PublicAddressLocator'
  | 'PublicAddressLocatorWithCredential'
  | 'PublicAddressLogin'
  | 'PublicAddressAccountInfo';

/** An address inside the company, and the one for users outside. */
interface Pair {
  privateURL?: string;
  publicURL?: string;
}

/** The base address where the page itself comes from the server. */
export const PAGE = './';

/** The servers' addresses, as the login gave them and as discovery found them. */
export class Addresses {
  /** The company's own address, as the login names it. Empty where the server itself has delivered the page. */
  server = '';
  /** The gate with its credentials, and how far the way through it has got. */
  public = { server: '', username: '', pwd: '', request: '' as PublicStage };
  /** Where discovery starts. */
  baseUrl = PAGE;
  /** The base of the web services, SOAP and REST, on the connection in use. */
  serverURL = '';
  /** The roots of the web services, each the first of its kind that was found. */
  webServices: Pair = {};
  sessionServer: Pair = {};
  isRemoteWorker = false;
  /** The host names that discovery found. */
  readonly hosts = new Set<string>();
  /** All names under which the server has been looked for, inside and outside the company. */
  readonly #names = new Set<string>();

  /** Takes the addresses that a new search names. True when they are another server's: what was found before is forgotten. */
  startWith(address?: string, gate?: Partial<PublicInfo>): boolean {
    const server = nameOf(address);
    const isOther = this.#names.size > 0 && !this.#names.has(server);
    if (isOther) this.#forget();
    this.#names.add(server);
    this.server = server;
    if (gate) {
      // What its user hasn't filled in the host leaves out.
      const { username, password } = gate;
      this.public = { server: nameOf(gate.server), username: username ?? '', pwd: password ?? '', request: '' };
      this.#names.add(this.public.server);
    }
    this.public.request = '';
    this.baseUrl = server ? secure(server) : PAGE;
    this.serverURL = this.baseUrl;
    return isOther;
  }

  /** Whether two names are one server's, as its inside and its outside name are. */
  areOne(...servers: [string, string]): boolean {
    const [one, other] = servers.map(nameOf) as [string, string];
    return one === other || (this.#names.has(one) && this.#names.has(other));
  }

  /** The gate's credentials belong to one user: the next one brings his own. */
  forgetGate(): void {
    this.public = { server: '', username: '', pwd: '', request: '' };
  }

  #forget(): void {
    this.#names.clear();
    this.forgetGate();
    this.webServices = {};
    this.sessionServer = {};
    this.isRemoteWorker = false;
    this.hosts.clear();
  }

  hasPublicAdressInfos(): boolean {
    const { server, username, pwd } = this.public;
    return !!(server && username && pwd);
  }

  /** Whether the server has an address of its own and another one at the gate. */
  hasTwoAddresses(): boolean {
    return this.hasPublicAdressInfos() && this.server !== '' && this.server !== this.public.server;
  }

  isPublicAdressUsed(): boolean {
    if (!this.hasPublicAdressInfos()) return false;
    const { server, request } = this.public;
    return request !== '' || (this.serverURL === secure(server) && server !== this.server);
  }

  get_PUBLIC_ADDRESS_INFOS(): Credentials | undefined {
    return this.isPublicAdressUsed() ? this.public : undefined;
  }

  /** Whether a request to the address leads to the company, and nobody on its way can read it. */
  isOwn(url: string): boolean {
    const page = platform().page.address;
    const target = resolve(url, page);
    if (!target) return false;
    // A page that the server has delivered asks the server the same way, also without https.
    if (this.baseUrl === PAGE && target.origin === new URL(page).origin) return true;
    const { protocol, hostname } = target;
    const servers = [this.server, this.public.server].map((server) => hostOf(secure(server)));
    return protocol === 'https:' && (servers.includes(hostname) || this.hosts.has(hostname));
  }
}

/** The server's name as it stands in URLs, however the user has typed it: names are compared. */
function nameOf(address: string | null | undefined): string {
  return (address ?? '')
    .trim()
    .replace(/^https?:\/\/|(:443)?\/*$/gi, '')
    .toLowerCase();
}

export function secure(server: string): string {
  return `https://${server}`;
}

/** An address below a server's base. */
export function below(base: string, path: string): string {
  return base === PAGE ? path : base + path;
}

/** The host that a request to the address goes to; none when it is relative to the page. */
export function hostOf(url: string): string | undefined {
  const host = resolve(url, 'https://page.invalid')?.hostname;
  return host === 'page.invalid' ? undefined : host;
}

/** The whole address that a request goes to; none when there is no such address. */
function resolve(url: string, page: string): URL | undefined {
  try {
    return new URL(url, page);
  } catch {
    return undefined;
  }
}
