import type { PublicInfo } from '../web/src/infrastructure/network';
import type { HostBridge } from '../web/src/platform';
import type { CQOR } from '../web/src/services/qor';
import { type PhoneContact, searched } from './addressBook';
import { PRIVATE } from './server/webServices';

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

/** Whom the demonstration's user has in his address book. */
const CONTACTS: readonly PhoneContact[] = [
  {
    rawId: '1',
    name: { givenName: 'Zoe', familyName: 'Day', formatted: 'Zoe Day' },
    phoneNumbers: [{ type: 'mobile', value: '+49 170 9009' }],
    organizations: [{ name: 'ACME', title: 'Buyer' }],
  },
  { rawId: '2', name: { givenName: 'Bobby' }, emails: [{ type: 'work', value: 'bo@example.com' }] },
];

/** The phone's native part, as far as the middleware needs one: it takes registrations, hands events on and has contacts. */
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

  /** Answers only when the address book is asked: this phone has no softphone. */
  call(...[onSuccess, onFailure, _component, action, args]: Parameters<HostBridge['call']>): void {
    const found = searched(CONTACTS, action, args);
    if (found) setImmediate(() => onSuccess?.(found));
    else onFailure?.('This phone has nothing but its address book');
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

/** Signs a user of the small company in, who trusts its servers and may know its gate, and waits until all has loaded. */
export function signIn({ connectManager, systemManager }: CQOR, login: string, gate?: PublicInfo): Promise<void> {
  connectManager.subscribe(null, 'onConnectionMgr_ServersInfosLoaded', () =>
    setImmediate(() => connectManager.login_After_GetServers()),
  );
  return new Promise((ready) => {
    systemManager.subscribe(null, 'onSystemMgr_initApplication', ({ key }) => {
      if (key === 'APPLICATION_READY') ready();
    });
    connectManager.login(login, 'pw', false, gate, PRIVATE);
  });
}
