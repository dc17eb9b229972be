import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { ManagerSlot } from '../../web/src/services/managers';
import type { StartParameters } from '../../web/src/services/qor';
import type { CIDroidMain } from '../../web/src/ui_android/start';
import { freshModules, type Modules } from '../fresh';
import type { Network } from '../server';
import { Company } from '../server/company';
import { PRIVATE } from '../server/webServices';
import type { PhoneClock } from './phoneClock';
import { RecordingHost, seconds } from './platform';

export { seconds };

export interface HostEvent {
  readonly id: number;
  readonly name: string;
  readonly data: unknown[];
}

type Root = CIDroidMain['qor'];

export interface Middleware {
  readonly company: Company;
  readonly host: RecordingHost;
  readonly root: Root;
  /** The phone's own modules: what a test imports by itself belongs to no phone. */
  readonly modules: Modules;
  /** Lets the host follow events, named by the path of their object. */
  follow(path: string, ...events: string[]): void;
  /** Runs the step for each event as the host hears it. */
  onEvent(step: (event: HostEvent) => void): void;
}

export interface StartOptions {
  /** A company that exists, where another user's middleware may run already. */
  readonly company?: Company;
  /** The phone's own way to the company. */
  readonly network?: Network;
  /** Whose phone it is; "al"'s unless said. */
  readonly login?: string;
  readonly address?: string;
  readonly host?: RecordingHost;
  /** Where the phone keeps its store, for a test that starts it again: a `newFolder()`. */
  readonly folder?: string;
  /** For a phone that is to sleep, or to be switched off. */
  readonly clock?: PhoneClock;
  /** Another front end than the phone's, with managers that the phone doesn't start. */
  readonly frontEnd?: StartParameters;
}

/** When each test begins. */
export const MONDAY = new Date(2026, 2, 2, 9);

/** Makes an empty folder, which is removed after the test. */
export function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'phone-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

/** Stands alone since the test runner keeps the steps that it is given, with all that their function knows. */
function prepareTest(): void {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  if (vi.isFakeTimers()) return;
  vi.useFakeTimers({ now: MONDAY });
  onTestFinished(() => void vi.useRealTimers());
}

/** Starts a phone's middleware beside a company server, in a process of its own. One fake clock drives all of a test's. */
export async function startMiddleware(options: StartOptions = {}): Promise<Middleware> {
  prepareTest();
  const { login = 'al', clock } = options;
  const modules = freshModules(clock?.timers);
  const company = options.company ?? new Company();
  const { network = company } = options;
  const address = `file:///index.html?consoleLogger=false&qor_user=${login}${options.address ?? ''}`;
  const { host = new RecordingHost(), folder } = options;
  const http = clock?.client(network.client()) ?? network.client();
  modules.usePlatform(modules.nodePlatform({ http, address, host, folder }));
  const steps: ((event: HostEvent) => void)[] = [];
  const notify = host.notify.bind(host);
  host.notify = (action, payload) => {
    notify(action, payload);
    if (action !== 'QORGap.dispatcherEvent') return;
    const { id, name, data } = payload as { id: number; name: string; data: string };
    for (const step of steps) step({ id, name, data: JSON.parse(data) });
  };
  const root = options.frontEnd ? await startFrontEnd(modules, options.frontEnd) : modules.start().qor;
  await seconds(0);
  const gap = () => host.lookup('QORGap') as { subscribe(path: string, event: string): boolean };
  return {
    company,
    host,
    root,
    modules,
    follow: (path, ...events) => events.forEach((event) => void gap().subscribe(path, event)),
    onEvent: (step) => steps.push(step),
  };
}

async function startFrontEnd({ CQOR, CDispatcherGap }: Modules, parameters: StartParameters): Promise<Root> {
  const root = new CQOR(parameters);
  new CDispatcherGap({}, root, 'QORGap');
  root.init();
  // Some front ends build their managers a little later.
  await seconds(0.2);
  return root;
}

/** Goes on with each login at once, as a user does who accepts the servers' certificates. Returns what ends that. */
export function acceptServers({ connectManager }: Root): () => void {
  const event = 'onConnectionMgr_ServersInfosLoaded';
  const goOn = () => {
    if (connectManager.getLoginParams().kerberosSessionId) connectManager.loginWithSessionID_After_GetServers();
    else connectManager.login_After_GetServers();
  };
  const id = connectManager.subscribe(null, event, () => {
    queueMicrotask(goOn);
    return true;
  });
  return () => connectManager.unsubscribe(event, id);
}

/** Signs in, and waits until everything has loaded. */
export async function logIn({ connectManager }: Root, user = 'al', password = 'pw'): Promise<void> {
  connectManager.login(user, password, false, undefined, PRIVATE);
  await seconds(3);
}

export interface SignedIn extends Middleware {
  /** What the host has heard of the named managers since the last look: each event's name, and its arguments. */
  events(): [name: string, ...data: unknown[]][];
}

/**
 * Starts the middleware of a user and signs him in. The host hears every event of the named managers, from the sign-in
 * on. Another user joins with the first one's company:
 *
 *     const al = await startSignedIn('messagingManager');
 *     const bo = await startSignedIn('messagingManager', { company: al.company, login: 'bo' });
 */
export async function startSignedIn(...given: ManagerSlot[] | [...ManagerSlot[], StartOptions]): Promise<SignedIn> {
  const items: (ManagerSlot | StartOptions)[] = given;
  const managers = items.filter((item) => typeof item === 'string');
  const options = items.find((item) => typeof item === 'object');
  const middleware = await startMiddleware(options);
  const { root, company, follow, onEvent } = middleware;
  const heard: ReturnType<SignedIn['events']> = [];
  onEvent(({ name, data }) => heard.push([name, ...data]));
  for (const manager of managers) {
    const bus = root[manager];
    if (!(bus instanceof Object && 'eventNames' in bus)) throw new Error(`There is no ${manager} yet`);
    follow(manager, ...bus.eventNames());
  }
  acceptServers(root);
  const login = options?.login ?? 'al';
  await logIn(root, login, company.people.get(login)?.password);
  if (!root.connectManager.isQadConnected()) throw new Error(`${login} can't sign in`);
  return { ...middleware, events: () => heard.splice(0) };
}
