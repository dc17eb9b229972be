import type { HostBridge } from '../web/src/platform';

export interface PhoneEvent {
  readonly name: string;
  readonly data: unknown[];
}

/** What a host follows to know whether its user is connected. */
export const CONNECTION_EVENTS = [
  'onConnectionMgr_ConnectSuccess',
  'onConnectionMgr_Disconnect',
  'onConnectionMgr_ConnectError',
  'onConnectionMgr_ServersInfosLoaded',
  'onConnectionMgr_ServerReachable',
  'onConnectionMgr_ServerUnreachable',
  'onConnectionMgr_ErrorOccurred',
];

/** The phone's native part, as far as the middleware needs one: it takes registrations and hands events on. */
export class Phone implements HostBridge {
  readonly #objects = new Map<string, object>();
  readonly #onEvent: (event: PhoneEvent) => void;
  readonly #onReady: () => void;

  constructor(onReady: () => void, onEvent: (event: PhoneEvent) => void) {
    this.#onReady = onReady;
    this.#onEvent = onEvent;
  }

  notify(action: string, payload: object = {}): void {
    if (action === 'QORGap.onCordovaInit') this.#onReady();
    if (action !== 'QORGap.dispatcherEvent') return;
    const { name, data } = payload as { name: string; data: string };
    this.#onEvent({ name, data: JSON.parse(data) });
  }

  /** There is no softphone and no address book behind it. */
  call(_onSuccess: unknown, onFailure: ((failure: unknown) => void) | undefined): void {
    onFailure?.('This phone can do nothing');
  }

  whenReady(step: () => void): void {
    step();
  }

  register(name: string, object: object): void {
    this.#objects.set(name, object);
  }

  lookup(name: string): object | undefined {
    return this.#objects.get(name);
  }
}
