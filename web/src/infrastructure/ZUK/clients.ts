import type { Hub } from './hub';
import { ZUKApiFwk } from './ZUKApiFwk';
import { ZUKCallBackRequest } from './ZUKCallBackRequest';
import { ZUKComLogs } from './ZUKComLogs';
import { ZUKContactList } from './ZUKContactList';
import { ZUKContactProfile } from './ZUKContactProfile';
import type { ZUKCore } from './ZUKCore';
import { ZUKEventSummary } from './ZUKEventSummary';
import { ZUKFep } from './ZUKFep';
import { ZUKInstantMessaging } from './ZUKInstantMessaging';
import { ZUKManagerAssistant } from './ZUKManagerAssistant';
import { ZUKMessaging } from './ZUKMessaging';
import { ZUKNumbering } from './ZUKNumbering';
import { ZUKPresence } from './ZUKPresence';
import { ZUKRestGroups } from './ZUKRestGroups';
import { ZUKRestRouting } from './ZUKRestRouting';
import { ZUKRestServers } from './ZUKRestServers';
import { ZUKRestTelephony } from './ZUKRestTelephony';
import { ZUKRestUserInfo } from './ZUKRestUserInfo';
import { ZUKRoutingManagement } from './ZUKRoutingManagement';
import { ZUKSupervision } from './ZUKSupervision';
import { ZUKTelephony } from './ZUKTelephony';
import { ZUKUnifiedComLogs } from './ZUKUnifiedComLogs';
import { ZUKUserProfile } from './ZUKUserProfile';

/**
 * The clients of the web services, in the order in which the core builds them. Each key makes an accessor of the core:
 * `ApiFwk` is reached with `getApiFwk()`. The tables below tell how each client's service is found.
 */
const CLIENTS = {
  ApiFwk: ZUKApiFwk,
  ComLogs: ZUKComLogs,
  UnifiedComLogs: ZUKUnifiedComLogs,
  Fep: ZUKFep,
  EventSummary: ZUKEventSummary,
  Telephony: ZUKTelephony,
  RestTelephony: ZUKRestTelephony,
  Messaging: ZUKMessaging,
  Numbering: ZUKNumbering,
  InstantMessaging: ZUKInstantMessaging,
  Presence: ZUKPresence,
  ContactProfile: ZUKContactProfile,
  RoutingManagement: ZUKRoutingManagement,
  RoutingRest: ZUKRestRouting,
  GroupsRest: ZUKRestGroups,
  CallBackRequest: ZUKCallBackRequest,
  RestUserInfo: ZUKRestUserInfo,
  RestServers: ZUKRestServers,
  UserProfile: ZUKUserProfile,
  Supervision: ZUKSupervision,
  ManagetAssistant: ZUKManagerAssistant,
  ContactList: ZUKContactList,
};

/** What a client may offer the core, beside its operations. */
interface ServiceClient {
  /** Declares the topics on which it announces something. */
  addEvents?(hub: Hub): void;
  /** Comes once, before anything else. */
  init?(core: ZUKCore): void;
  /** Discovery has found the service. */
  setUp?(url: string, core: ZUKCore, version: string): void;
  /** Another server is in use: the client sends nothing more to the former one. */
  tearDown?(): void;
  /** False until discovery has found the service; the core doesn't hand the client out before. */
  isSetup?(): boolean;
  /** The session has ended. */
  stop?(): void;
  /** Somebody else signs in. Answers for the former user no longer come. */
  forgetUser?(): void;
}

type Clients = typeof CLIENTS;
type Accessors = {
  readonly [K in keyof Clients as `get${K}`]: () => InstanceType<Clients[K]> extends { isSetup(): boolean }
    ? InstanceType<Clients[K]> | undefined
    : InstanceType<Clients[K]>;
};

class Registry {
  #clients = new Map<string, ServiceClient>();

  constructor() {
    for (const name of Object.keys(CLIENTS)) {
      const accessor = () => {
        const client = this.client(name);
        return client?.isSetup?.() === false ? undefined : client;
      };
      Object.defineProperty(this, `get${name}`, { value: accessor });
    }
  }

  client(name: string | undefined): ServiceClient | undefined {
    return name === undefined ? undefined : this.#clients.get(name);
  }

  allClients(): Iterable<ServiceClient> {
    return this.#clients.values();
  }

  /** New clients know nothing of the former server, and the old ones send it nothing more. */
  rebuildClients(this: ZUKCore): void {
    for (const client of this.#clients.values()) {
      client.stop?.();
      client.tearDown?.();
    }
    this.#clients = new Map(Object.entries(CLIENTS).map(([name, Client]) => [name, new Client()]));
    for (const client of this.#clients.values()) client.init?.(this);
  }
}

/** Holds one client of each kind, each with its accessor. */
export const ClientRegistry = Registry as new () => Registry & Accessors;

interface Service {
  /** The service as the locator names it. */
  readonly tag: string;
  readonly client?: keyof Clients;
  /** The version of the service that the client speaks. A list tells from which version of the server's API on it speaks each. */
  readonly version?: string | readonly (readonly [api: string, version: string])[];
}

export const SESSION_SERVER = 'Crewdeck QAD';

/** The services that are looked for. */
export const listQorServices: readonly Service[] = [
  { tag: 'DeviceManagement', version: '7.0' },
  { tag: 'ZukApiFramework', client: 'ApiFwk', version: '7.1' },
  { tag: 'ZukTelephony', client: 'Telephony', version: '7.1' },
  { tag: 'ZukCommunicationLog', client: 'ComLogs', version: '7.0' },
  { tag: 'ZukFep', client: 'Fep', version: '7.0' },
  { tag: 'ZukEventSummary', client: 'EventSummary', version: '7.0' },
  { tag: 'ZukMessaging', client: 'Messaging', version: '7.0' },
  { tag: 'ZukNumbering', client: 'Numbering', version: '7.0' },
  { tag: 'ZukInstantMessaging', client: 'InstantMessaging', version: '7.0' },
  { tag: 'ZukPresence', client: 'Presence', version: '7.0' },
  {
    tag: 'ZukContactProfile',
    client: 'ContactProfile',
    version: [
      ['7.0', '7.0'],
      ['8.0', '7.3'],
    ],
  },
  { tag: 'ZukRoutingManagement', client: 'RoutingManagement', version: '7.1' },
  {
    tag: 'ZukUserProfile',
    client: 'UserProfile',
    version: [
      ['7.3', '7.3'],
      ['8.1', '8.1'],
    ],
  },
  { tag: 'ZukSupervision', client: 'Supervision', version: '7.3' },
  { tag: 'ZukManagerAssistant', client: 'ManagetAssistant', version: '7.3' },
  { tag: 'ZukContactList', client: 'ContactList', version: '7.1' },
  { tag: 'ZukCallBackRequest', client: 'CallBackRequest', version: '7.3' },
  { tag: SESSION_SERVER },
];

interface RestService {
  /** The service as the REST locator names it. */
  readonly name?: string;
  setUp(core: ZUKCore, url: string): void;
}

/** The REST services, in the order in which their clients are set up. */
export const REST_SERVICES: readonly RestService[] = [
  { name: 'Comlog', setUp: (core, url) => core.getUnifiedComLogs().setUp(url) },
  { name: 'Routing', setUp: (core, url) => core.getRoutingRest().setUp(url) },
  { name: 'Telephony', setUp: (core, url) => core.getRestTelephony().setUpTelephony(url) },
  { name: 'State', setUp: (core, url) => core.getRestTelephony().setUpTelephonyState(url) },
  { name: 'Devices', setUp: (core, url) => core.getRestTelephony().setUpTelephonyDevices(url) },
  { name: 'Supervision', setUp: (core, url) => core.getGroupsRest().setUp(url) },
  { name: 'Users', setUp: (core, url) => core.getRestUserInfo().setUp(url) },
  // The REST locator doesn't name this service: its address is always the same.
  { setUp: (core, url) => core.getRestServers().setUp(url) },
];
