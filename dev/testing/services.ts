import { vi } from 'vitest';
import { find, outline } from '../../web/src/infrastructure/formats/xmlReader';
import { SOAPProxy } from '../../web/src/infrastructure/ZUK/SOAPProxy';
import { ZUKCore } from '../../web/src/infrastructure/ZUK/ZUKCore';
import { parseXml } from '../../web/src/platform/node';
import { CompanyServer } from '../server';
import { PRIVATE, WebServices } from '../server/webServices';
import { seconds, startLog } from './platform';

export { seconds };

/** Signs "al" in to the web services of a company server, in memory and under a fake clock. */
export async function startServices(options?: ConstructorParameters<typeof WebServices>[1]) {
  vi.useFakeTimers();
  SOAPProxy.clearAll();
  const server = new CompanyServer();
  const services = new WebServices(server, options);
  const { host } = await startLog({ http: server.client() });
  const core = new ZUKCore('ui_android');
  core.startLocators(PRIVATE);
  await seconds(1);
  core.start({ server: PRIVATE, username: 'al', password: 'pw' });
  await seconds(1);
  server.requests.length = 0;
  /** The SOAP bodies that have reached the server since the last look, without their namespaces. */
  function asked(): string[] {
    return server.requests.splice(0).map(({ body }) => {
      const question = find('Body', parseXml(body).document)[0]?.firstChild;
      return question ? outline(question).replace(String(core.getSID()), 'SID') : '';
    });
  }
  /** Opens the REST session and finds its services. */
  async function openRest(): Promise<void> {
    core.getApiFwk().openRestSession(false);
    await seconds(1);
    core.getRESTLocators();
    await seconds(1);
    server.requests.length = 0;
  }
  return { server, services, core, host, asked, openRest };
}

export type Services = Awaited<ReturnType<typeof startServices>>;
