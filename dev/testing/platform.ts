import { vi } from 'vitest';
import { type HostBridge, type Platform, usePlatform } from '../../web/src/platform';
import { type NodeOptions, nodePlatform } from '../../web/src/platform/node';
import { type PhoneContact, searched } from '../addressBook';

/** Lets the fake clock run for so many seconds, and the steps of promises, too. */
export const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000);

/** A phone host that remembers what it was told. */
export class RecordingHost implements HostBridge {
  readonly notices: { action: string; payload: Record<string, unknown> }[] = [];
  readonly calls: { component: string; action: string; args: readonly unknown[] }[] = [];
  readonly objects = new Map<string, object>();
  /** The phone's address book. Without one the test itself answers the searches. */
  contacts: readonly PhoneContact[] | undefined;
  /** The callbacks of each call, for as long as the call is remembered. */
  readonly #answers = new WeakMap<object, Parameters<HostBridge['call']>[0][]>();
  readonly #steps: (() => void)[] = [];
  #ready: boolean;

  constructor(ready = true) {
    this.#ready = ready;
  }

  notify(action: string, payload: object = {}): void {
    this.notices.push({ action, payload: JSON.parse(JSON.stringify(payload)) });
  }

  call(...[onSuccess, onFailure, component, action, args]: Parameters<HostBridge['call']>): void {
    const call = { component, action, args };
    this.calls.push(call);
    const found = this.contacts && searched(this.contacts, action, args);
    if (!found) this.#answers.set(call, [onSuccess, onFailure]);
    if (found) setTimeout(() => onSuccess?.(found));
  }

  /** Answers one of `calls`, by its place there. */
  answer(index: number, succeeded: boolean, value: unknown): void {
    this.#answers.get(this.calls[index] ?? {})?.[succeeded ? 0 : 1]?.(value);
  }

  whenReady(step: () => void): void {
    if (this.#ready) step();
    else this.#steps.push(step);
  }

  becomeReady(): void {
    this.#ready = true;
    for (const step of this.#steps.splice(0)) step();
  }

  register(name: string, object: object): void {
    this.objects.set(name, object);
  }

  lookup(name: string): object | undefined {
    return this.objects.get(name);
  }

  /** The lines of the host's own log. */
  get log(): string[] {
    return this.notices
      .filter(({ action }) => action === 'QORGap.log')
      .map(({ payload }) => String(payload['message']));
  }
}

/** Runs the test on Node.js, with the store in memory unless `options` says otherwise. */
export function startPlatform(options: NodeOptions = {}): Platform & { host: RecordingHost } {
  const host = options.host ?? new RecordingHost();
  const platform = nodePlatform({ ...options, host });
  usePlatform(platform);
  return platform as Platform & { host: RecordingHost };
}

/** Sends the logger's lines to the recording host only. */
export async function startLog(options: NodeOptions = {}, uiType = 'ui_android') {
  const platform = startPlatform(options);
  const { logger } = await import('../../web/src/infrastructure/logging');
  vi.spyOn(console, 'log').mockImplementation(() => {});
  logger.init('http://127.0.0.1:5000/', { console: false, browser: false, popup: false, ajax: false }, uiType);
  return { platform, host: platform.host, logger };
}
