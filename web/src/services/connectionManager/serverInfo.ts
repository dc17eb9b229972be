import type { Topics } from '../../infrastructure/ZUK/hub';
import { platform } from '../../platform';
import type { LocatedService } from '../connectionEvents';

type Location = Topics['ZUK.locators_loaded']['final_urlsTab'][number];

/** A located service as the host is told of it. */
export function serverInfo({ final_url: url, serviceName }: Location): LocatedService {
  const { protocol = '', hostname = '', port = '' } = parse(url);
  return { url, serviceName, protocol, hostname, port: port === '0' ? '' : port };
}

/** A service may lie below the page's own address, or have none from where the user is. */
function parse(url: string): Partial<URL> {
  try {
    return url ? new URL(url, platform().page.address) : {};
  } catch {
    return {};
  }
}
