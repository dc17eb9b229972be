import { vi } from 'vitest';
import type { CIDroidMain } from '../web/src/ui_android/start';
import { Company } from './server/company';
import type { RecordingHost } from './testing';

export interface HostEvent {
  readonly id: number;
  readonly name: string;
  readonly data: unknown[];
}

export interface Middleware {
  readonly company: Company;
  readonly host: RecordingHost;
  readonly root: CIDroidMain['qor'];
  /** Lets the host follow events, named by the path of their object. */
  follow(path: string, ...events: string[]): void;
  /** Runs the step for each event as the host hears it. */
  onEvent(step: (event: HostEvent) => void): void;
}

export const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

/** Starts the phone's middleware beside a company server, under a fake clock. Each start is a new process to it. */
export async function startMiddleware(
  options: { company?: ConstructorParameters<typeof Company>[0]; address?: string; host?: RecordingHost } = {},
): Promise<Middleware> {
  vi.useFakeTimers();
  vi.resetModules();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { startPlatform } = await import('./testing');
  const { start } = await import('../web/src/ui_android/start');
  const company = new Company(options.company);
  const address = `file:///index.html?consoleLogger=false&qor_user=al${options.address ?? ''}`;
  const { host } = startPlatform({ http: company.client(), address, host: options.host });
  const steps: ((event: HostEvent) => void)[] = [];
  const { notify } = host;
  vi.spyOn(host, 'notify').mockImplementation((action, payload) => {
    notify.call(host, action, payload);
    if (action !== 'QORGap.dispatcherEvent') return;
    const { id, name, data } = payload as { id: number; name: string; data: string };
    for (const step of steps) step({ id, name, data: JSON.parse(data) });
  });
  const { qor: root } = start();
  await seconds(0);
  const gap = () => host.lookup('QORGap') as { subscribe(path: string, event: string): boolean };
  return {
    company,
    host,
    root,
    follow: (path, ...events) => events.forEach((event) => void gap().subscribe(path, event)),
    onEvent: (step) => steps.push(step),
  };
}
