import { logger } from '../../infrastructure/logging';
import { messageOf } from '../../infrastructure/operation';
import { platform } from '../../platform';

/** The REST session's cookie: its closing request still needs it. */
const KEPT = 'VopUserID';
/** With the blank that parts the cookies of a document. */
const CLIENT_ID = ' ed_client_guid';
const ONE_DAY = 86_400_000;

/** Erases the document's cookies, all but one. */
export function deleteAllCookies(domain?: string): void {
  const { page } = platform();
  const expires = new Date(Date.now() - ONE_DAY).toUTCString();
  for (const entry of page.cookie.split(';')) {
    const name = (entry.split('=')[0] as string).trimStart();
    if (!name) continue;
    const isKept = name === KEPT;
    if (!isKept) page.cookie = `${name}=; expires=${expires}; path=/${domain ? `; domain=${domain}` : ''}`;
    logger.info(logger.Category.connectMgr, `cookie ${name} has been ${isKept ? 'kept' : 'erased'}`);
  }
}

/** The domain that stands in the name of the client-id cookie. */
export function getDomainOfCookies(): string | undefined {
  const entries = platform().page.cookie.split(';');
  return /^[^.=]*\.([^=]*)=/.exec(entries.find((entry) => entry.includes(CLIENT_ID)) ?? '')?.[1];
}

/** Removes the server's cookies, and those of its parent domain, from the whole browser. */
export function deleteBrowserCookies(server: string | undefined): void {
  const { browserCookies } = platform().page;
  if (!browserCookies || !server) return;
  const domains = [server, `.${server.slice(server.indexOf('.') + 1)}`];
  browserCookies.getAll({}, (cookies) => {
    try {
      for (const { name, domain, path, secure } of cookies) {
        if (!domains.includes(domain)) continue;
        const url = `http${secure ? 's' : ''}://${domain.startsWith('.') ? 'www' : ''}${domain}${path}`;
        browserCookies.remove({ name, url });
        logger.info(logger.Category.connectMgr, `cookie ${name} has been removed`);
      }
    } catch (error) {
      const text = 'Error when trying to delete cookie on chrome : ';
      logger.warn(logger.Category.connectMgr, text + messageOf(error));
    }
  });
}
