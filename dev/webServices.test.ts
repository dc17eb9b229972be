import { beforeEach, expect, test, vi } from 'vitest';
import type { Topics } from '../web/src/infrastructure/ZUK/hub';
import { SOAPProxy } from '../web/src/infrastructure/ZUK/SOAPProxy';
import { ZUKCore } from '../web/src/infrastructure/ZUK/ZUKCore';
import { CompanyServer } from './server';
import { GATE, PRIVATE, PUBLIC, WebServices } from './server/webServices';
import { startLog } from './testing';

let server: CompanyServer;
let services: WebServices;
let core: ZUKCore;
let host: Awaited<ReturnType<typeof startLog>>['host'];
/** What the core has announced: the topic with its code. */
let told: string[];

beforeEach(async () => {
  vi.useFakeTimers();
  await startCore();
  return () => vi.useRealTimers();
});

async function startCore(options?: ConstructorParameters<typeof WebServices>[1], applicationType = 'ui_android') {
  SOAPProxy.clearAll();
  server = new CompanyServer();
  services = new WebServices(server, options);
  ({ host } = await startLog({ http: server.client() }));
  core = new ZUKCore(applicationType);
  told = [];
  const hub = core.getHub();
  for (const topic of Object.values(core).filter((member) => String(member).startsWith('ZUK.')) as (keyof Topics)[]) {
    hub.listen(topic, (data) => told.push([topic.slice(4), (data as { code?: string })?.code].filter(Boolean).join(' ')));
  }
}

const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

async function signIn(publicInfo?: typeof GATE) {
  core.startLocators(PRIVATE, publicInfo);
  await wait(1);
  core.start({ server: PRIVATE, username: 'al', password: 'pw' });
  await wait(1);
}

/** The SOAP actions and REST paths that have reached the server since the last look. */
function asked(): string[] {
  return server.requests.splice(0).map(({ headers, method, path }) => headers['soapaction'] ?? `${method} ${path}`);
}

test('signing in finds the services, reads the account and holds the session open', async () => {
  core.startLocators(PRIVATE);
  await wait(1);
  expect(told.splice(0)).toEqual(['locators_loaded']);
  expect(core.getSID()).toBeUndefined();
  core.start({ username: 'al', password: 'pw' });
  await wait(1);
  expect(told).toEqual(['login_in_progress LOGIN_IN_PROGRESS', 'ready']);
  expect(asked()).toEqual([
    'getServicesTags',
    'getServicesTags',
    'getServerInfo',
    'login',
    'getFrameworkAccountInfo',
    'setSessionTimerValue',
    'restartSessionTimer',
  ]);
  expect(core.getSID()).toBe(services.sessions[0]);
  expect(host.log.join()).not.toContain(services.sessions[0]);
  await wait(3 * 24 * 3600);
  expect(services.sessions).toHaveLength(1);
  expect(new Set(asked())).toEqual(new Set(['restartSessionTimer']));
  expect(told).toHaveLength(2);
});
