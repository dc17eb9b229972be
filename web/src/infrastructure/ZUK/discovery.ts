import type { HttpAnswer } from '../../platform';
import { flag, list, record, text, textOf, within } from '../formats/xmlReader';
import { logger } from '../logging';
import type { PublicInfo } from '../network';
import { guard, operation } from '../operation';
import { BAD_SESSION, isSessionUnknown } from '../outcome';
import { keepPassword } from '../secrets';
import { timerObj } from '../timers';
import { newAccount } from './account';
import { type Addresses, hostOf, PAGE, secure } from './addresses';
import { listQorServices, SESSION_SERVER } from './clients';
import type { Topics } from './hub';
import type { KeepAlive } from './keepAlive';
import type { Reachability } from './reachability';
import { RestDiscovery } from './restDiscovery';
import { type Credentials, SOAPProxy, type SoapCallback, type SoapDocument, serviceError } from './SOAPProxy';
import type { Session } from './session';
import { Silence } from './silence';
import { ZUKPROTOCOL_API_DIR } from './soapClient';
import { ranksAbove } from './versions';
import type { ZUKCore } from './ZUKCore';
import { type Requester, ZUKLocator } from './ZUKLocator';

export interface ServerInfo {
  productName: string;
  productType: string;
  productVersion: { majorVersion: string; minorVersion: string };
  productAPIVersion: string;
  inHAMode: boolean;
}

export interface PyxServers {
  main?: string;
  standBy?: string;
  tftp?: string;
}

const LOWEST_API = '7.0';
const FOUND_TIMEOUT = 90_000;
/** Seconds until a question of the signed-in user's that has failed is asked again; then each time twice as many. */
const FIRST_DELAY = 20;
/** Seconds without an answer to the first question after which the company's own address is pinged. */
const PATIENCE = 4;
const UNREACHABLE = 'The server is not responding or is not reachable. For help, contact your network administrator.';
const PYX_SERVERS = { PYX_MAIN_1: 'main', PYX_MAIN_2: 'standBy', PYX_TFTP: 'tftp' } as const;

const readTags = list('tags', textOf);
const readLocation = record({
  serviceName: text('serviceName'),
  serviceVersion: text('serviceVersion'),
  rights: flag('rights'),
  publicUrl: text('publicUrl'),
  privateUrl: text('privateUrl'),
});
const readLocations = list('locations', readLocation);
const readServerInfo = record<ServerInfo>({
  productName: text('productName'),
  productType: text('productType'),
  productVersion: within(
    'productVersion',
    record({ majorVersion: text('majorVersion'), minorVersion: text('minorVersion') }),
  ),
  productAPIVersion: text('productAPIVersion'),
  inHAMode: flag('inHAMode'),
});

/** Finds out where the server's SOAP services live, in which versions, and sets their clients up. */
export class Discovery {
  readonly logCategory = logger.Category.zukCore;
  readonly logName = 'ZUKCore';
  /** The highest version of a service that the server has announced. */
  apiVersion = LOWEST_API;
  /** The service that was announced in the version `apiVersion`. */
  #newestService = '';
  /** Known from API 8.1 on. */
  serverInfo: ServerInfo | undefined;
  pyxServers: PyxServers = {};
  readonly rest: RestDiscovery;
  readonly #core: ZUKCore;
  readonly #session: Session;
  readonly #addresses: Addresses;
  readonly #keepAlive: KeepAlive;
  readonly #reachability: Reachability;
  readonly #locator = new ZUKLocator();
  readonly #silence: Silence;
  /** How many answers of the locator may still come. Only the last one's failure is reported. */
  #awaited = 0;
  /** Ask again where the softphone's device management is, and where a PYX user's call servers are. */
  readonly #deviceManagementTimer = new timerObj('deviceManagementTimer');
  readonly #pyxTimer = new timerObj('pyxTimer');

  constructor(core: ZUKCore, session: Session, addresses: Addresses, keepAlive: KeepAlive, reachability: Reachability) {
    this.rest = new RestDiscovery(core, session, addresses);
    this.#core = core;
    this.#session = session;
    this.#addresses = addresses;
    this.#keepAlive = keepAlive;
    this.#reachability = reachability;
    this.#silence = new Silence(session, addresses, true);
  }

  /** Ends with "ZUK.locators_loaded" or "ZUK.login_error". */
  @operation()
  startLocators(serverDomain?: string, publicInfo?: PublicInfo, isReconnect = false): void {
    keepPassword(publicInfo?.password);
    this.#debug(`startLocators : ${serverDomain}, public : ${publicInfo?.server}, isReconnect : ${isReconnect}`);
    this.#session.begin();
    this.#keepAlive.allow();
    this.#reachability.stopReachabilityTest();
    if (!isReconnect) {
      const { username: former } = this.#session.account;
      if (former) this.#debug(`Set empty USER_INFOS to reinitialize previous login parameter ${former}`);
      this.#session.account = newAccount();
    }
    if (this.#addresses.startWith(serverDomain, publicInfo)) this.#forgetServer();
    this.rest.restart();
    this.#session.isFindingServices = true;
    this.#session.restart(isReconnect ? 'due' : 'none', () => {
      this.#locator.setUp(this.#addresses.baseUrl);
      this.#awaited = this.#locator.getNbrOfAsk();
      this.#askTags();
      this.#silence.forget();
      this.#silence.watch('company', PATIENCE, () => this.#askGate());
    });
  }

  #forgetServer(): void {
    this.#core.rebuildClients();
    this.apiVersion = LOWEST_API;
    this.serverInfo = undefined;
  }

  #askTags(credentials?: Credentials): void {
    const { request } = this.#addresses.public;
    const take: SoapCallback = (...answer) => {
      // The company's own address may still answer after the gate has been taken.
      if (request !== this.#addresses.public.request) return;
      this.#silence.end();
      this.#onServicesTagsResult(...answer);
    };
    this.#locator.getServicesTags(this.#answered('onServicesTagsResult', take), credentials);
  }

  #askGate(): void {
    const { public: gate } = this.#addresses;
    gate.request = 'PublicAddressLocator';
    const url = secure(gate.server);
    this.#addresses.serverURL = url;
    this.#locator.setPublicUrl(url);
    this.#askTags();
  }

  #onServicesTagsResult(document: SoapDocument | undefined, status: string, detail: HttpAnswer | string): void {
    const tags = readTags(document);
    if (status === SOAPProxy.OK && tags.includes('ZukLocator')) {
      SOAPProxy.setAjaxRequestsTimeout(FOUND_TIMEOUT);
      this.#awaited = this.#locator.getNbrOfAsk();
      const { kerberosSessionId, username } = this.#session.account;
      const requester: Requester = kerberosSessionId
        ? { type: 'SESSION_ID', value: kerberosSessionId }
        : { type: 'LOGIN_NAME', value: username };
      const answered = this.#answered('onServicesLocationsResult', this.#onServicesLocationsResult);
      this.#locator.getServicesLocations(requester, tags.filter(isTagInQorServices), answered);
    } else if (!document) {
      const code = 'SERVER_FAILURE_LOCATOR_SERVICE_TAGS';
      this.#end('ZUK.login_error', { code, comment: 'The answer carried no document' });
    } else if (this.#addresses.hasPublicAdressInfos()) this.#tryPublicAddress(document, detail);
    else if (document.status === 0) this.processServicesError('UNREACHABLE', document, UNREACHABLE);
    else this.processServicesError('LOCATOR_SERVICE_TAGS', document, detail);
  }

  /** The next step on the way over the public address, after a question that failed. */
  #tryPublicAddress(document: SoapDocument, detail: HttpAnswer | string): void {
    const { public: gate } = this.#addresses;
    const { status } = document;
    const locked = status === 401 || status === 407;
    if (gate.request === '' && (!status || locked || status === 405)) this.#askGate();
    else if (gate.request === 'PublicAddressLocator' && status === 0) {
      this.processServicesError('UNREACHABLE', document, UNREACHABLE);
    } else if (gate.request === 'PublicAddressLocator' && locked) {
      gate.request = 'PublicAddressLocatorWithCredential';
      this.#askTags(gate);
    } else if (gate.request === 'PublicAddressLocatorWithCredential' && locked) {
      this.#debug('getServicesTags: Your remote credentials could not be authenticated');
      // The document's code would take the place of this name, by which hosts know that the gate's credentials are wrong.
      this.processServicesError('PUBLIC_LOCATOR_SERVICE_TAGS', undefined, detail);
    } else this.processServicesError('REMOTE_LOCATOR_SERVICE_TAGS', document, detail);
  }

  #onServicesLocationsResult(document: SoapDocument | undefined, status: string, detail: HttpAnswer | string): void {
    this.#reachability.stopReachabilityTest();
    if (status !== SOAPProxy.OK) {
      this.processServicesError('LOCATOR_SERVICE_LOCATIONS', document, detail);
      return;
    }
    const locations = readLocations(document).filter(({ serviceName }) => isTagInQorServices(serviceName));
    if (this.#isUpdateTakenBack(locations)) this.#forgetServer();
    for (const { serviceName, serviceVersion } of locations) {
      if (!serviceVersion) this.#debug(`${serviceName} has no version`);
      else if (ranksAbove(serviceVersion, this.apiVersion)) {
        this.apiVersion = serviceVersion;
        this.#newestService = serviceName;
      }
    }
    this.#debug(`Last ZUK Web Services version: ${this.apiVersion}`);
    const final_urlsTab = locations.flatMap((location) => this.#takeLocation(location));
    if (this.#addresses.isRemoteWorker) this.#addresses.public.request = 'PublicAddressLogin';
    const found = () => {
      this.#debug(`final_urls : ${JSON.stringify({ final_urlsTab })}`);
      this.#end('ZUK.locators_loaded', { final_urlsTab });
    };
    if (this.#core.isVersionIsSuperiorOrEqualsToVersion8_1()) this.#askServerInfo(found);
    else found();
  }

  /** Whether the server offers lower versions than before. An incomplete answer, without the newest service, proves nothing. */
  #isUpdateTakenBack(locations: readonly ReturnType<typeof readLocation>[]): boolean {
    const isNamed = locations.some(
      ({ serviceName, serviceVersion }) => serviceName === this.#newestService && serviceVersion,
    );
    return isNamed && locations.every(({ serviceVersion }) => ranksAbove(this.apiVersion, serviceVersion));
  }

  /** Sets the service's client up, when the user may use the service and the client speaks this version of it. */
  #takeLocation(location: ReturnType<typeof readLocation>): { final_url: string; serviceName: string }[] {
    const { serviceName, serviceVersion } = location;
    const isSessionServer = serviceName === SESSION_SERVER;
    if (!isSessionServer && serviceVersion !== this.#getQorServicesVersionOfTag(serviceName)) return [];
    if (!location.rights) {
      this.#reportRefusal(serviceName);
      return [];
    }
    const addresses = this.#addresses;
    const { privateUrl, publicUrl } = this.#readUrls(location);
    addresses.isRemoteWorker = addresses.isPublicAdressUsed();
    const final_url = addresses.isRemoteWorker ? publicUrl : privateUrl;
    const host = hostOf(final_url);
    if (serviceName === 'ZukApiFramework' && host) addresses.serverURL = secure(host);
    const client = this.#core.client(serviceOf(serviceName)?.client);
    if (client) client.setUp?.(final_url, this.#core, serviceVersion);
    else if (isSessionServer) addresses.sessionServer = { privateURL: privateUrl, publicURL: publicUrl };
    else this.#debug(`${serviceName} has no client to set up`);
    return [{ final_url, serviceName }];
  }

  /** The two addresses of a location. The first ones found tell the roots of the web services. */
  #readUrls(location: { privateUrl: string; publicUrl: string }): { privateUrl: string; publicUrl: string } {
    const { baseUrl, webServices, hosts } = this.#addresses;
    const [privateUrl, publicUrl] = [location.privateUrl, location.publicUrl].map((url) => {
      const host = hostOf(url);
      if (host) hosts.add(host);
      return baseUrl === PAGE ? url.replace(/https?:\/\/[^/]*\//i, '/') : url;
    }) as [string, string];
    webServices.privateURL ??= rootOf(privateUrl);
    webServices.publicURL ??= rootOf(publicUrl);
    return { privateUrl, publicUrl };
  }

  #reportRefusal(service: string): void {
    const { username = '' } = this.#session.account;
    logger.error(this.logCategory, `ERROR ZUKCore: ${username}is NOT allowed to use the service ${service}`);
  }

  /** The version that the service's client speaks with this server; none where it speaks none. */
  #getQorServicesVersionOfTag(name: string): string | undefined {
    const version = serviceOf(name)?.version;
    if (typeof version !== 'object') return version;
    return version.filter(([api]) => !ranksAbove(api, this.apiVersion)).at(-1)?.[1];
  }

  #askServerInfo(done: () => void): void {
    const answered = this.#answered('onServerInfoResult', (document: SoapDocument | undefined, status: string) => {
      if (status === SOAPProxy.OK) {
        this.serverInfo = readServerInfo(document);
        this.#debug(`KV Server information : ${JSON.stringify(this.serverInfo)}`);
      } else logger.error(this.logCategory, `KV Server information error: ${status}`);
      done();
    });
    this.#locator.getServerInfo(answered);
  }

  /** Reports a question that failed, unless another answer to it may still come. */
  processServicesError(name: string, document: SoapDocument | undefined, detail: HttpAnswer | string): void {
    const { serverURL } = this.#addresses;
    const error = serviceError(document);
    const { resultCode, comment } = error;
    if (resultCode && resultCode !== SOAPProxy.UNSENT) {
      this.#debug(`ERROR ${name}, docError : ${JSON.stringify(error)}`);
      const code = isSessionUnknown(error) ? BAD_SESSION : resultCode;
      this.#end('ZUK.login_error', { code, comment, serverURL });
      return;
    }
    if (name.includes('LOCATOR_SERVICE') && --this.#awaited > 0) {
      this.#debug(`ERROR ${name} ignored. No error sent.`);
      return;
    }
    const reason = typeof detail === 'string' ? detail : 'The answer carried no result code';
    this.#debug(`ERROR ${name} : ${reason}`);
    if (name === 'UNREACHABLE') this.#reachability.startReachabilityTest();
    this.#end('ZUK.login_error', { code: `SERVER_FAILURE_${name}`, comment: reason, serverURL });
  }

  /** The step that takes an answer, unless something else has begun by then. */
  #answered<A extends unknown[]>(name: string, step: (...answer: A) => void): (...answer: A) => void {
    return this.#session.whileCurrent(guard(this, name, step));
  }

  #end<K extends 'ZUK.locators_loaded' | 'ZUK.login_error'>(topic: K, data: Topics[K]): void {
    this.#session.isFindingServices = false;
    this.#session.hub.send(topic, data);
  }

  /**
   * Finds the addresses of the softphone's device management. A user who may not use it gets no answer. When the servers
   * can't be asked the callback first comes without addresses: the softphone may have an earlier configuration.
   */
  @operation()
  getServicesLocationsforDeviceManagement(cb: (urls?: { publicUrl: string; privateUrl: string }) => void): void {
    const found = (document: SoapDocument | undefined) => {
      const location = within('locations', readLocation)(document);
      const { serviceName } = location;
      if (!isTagInQorServices(serviceName)) {
        const { username } = this.#session.account;
        logger.error(
          this.logCategory,
          `ERROR ZUKCore: ${username} !isTagInQorServices in servicesLocationsDeviceManagementResult for service ${serviceName}`,
        );
      } else if (!location.rights) this.#reportRefusal(serviceName);
      else {
        const urls = this.#readUrls(location);
        this.#debug(`DeviceManagement : ${JSON.stringify(urls)}`);
        cb(urls);
      }
    };
    this.#askLocations(this.#deviceManagementTimer, ['DeviceManagement'], found, () => cb());
  }

  /** Finds the call servers of a PYX user. */
  @operation()
  getServicesLocationsPyx(): void {
    this.pyxServers = {};
    this.#askLocations(this.#pyxTimer, Object.keys(PYX_SERVERS), (document) => {
      for (const { serviceName, rights, privateUrl } of readLocations(document)) {
        const member = Object.hasOwn(PYX_SERVERS, serviceName) && PYX_SERVERS[serviceName as keyof typeof PYX_SERVERS];
        if (!serviceName) this.#debug('PYX server information : Empty service name');
        else if (member && !rights) this.#reportRefusal(serviceName);
        else if (member && privateUrl) this.pyxServers[member] = privateUrl;
      }
      this.#debug(`PYX server information : ${JSON.stringify(this.pyxServers)}`);
    });
  }

  /** Somebody else signs in. */
  forgetUser(): void {
    this.pyxServers = {};
    for (const timer of [this.#deviceManagementTimer, this.#pyxTimer]) timer._clearTimeout('another user');
  }

  /**
   * Asks for services that the signed-in user needs later, until there is an answer. He is signed in without them, too. The
   * timer is that question's own: a newer one takes its place.
   */
  #askLocations(
    timer: timerObj,
    tags: string[],
    found: (document: SoapDocument | undefined) => void,
    failed?: () => void,
  ): void {
    const requester: Requester = { type: 'LOGIN_NAME', value: this.#session.account.loginName };
    const ask = (delay: number) => {
      const take: SoapCallback = (document, status) => {
        if (status === SOAPProxy.OK) {
          found(document);
          return;
        }
        this.#debug(`The locations of ${tags} are asked for again in ${delay} s : ${status}`);
        timer._setTimeout(
          this.#session.whileCurrent(() => ask(2 * delay)),
          delay,
        );
        if (delay === FIRST_DELAY) failed?.();
      };
      this.#locator.getServicesLocations(requester, tags, this.#answered('servicesLocationsResult', take));
    };
    timer._clearTimeout('asked anew');
    ask(FIRST_DELAY);
  }

  #debug(line: string): void {
    logger.debug(this.logCategory, line);
  }
}

function serviceOf(name: string) {
  return listQorServices.find(({ tag }) => tag === name);
}

function isTagInQorServices(name: string): boolean {
  return serviceOf(name) !== undefined;
}

function rootOf(url: string): string | undefined {
  const end = url.indexOf(ZUKPROTOCOL_API_DIR);
  return end < 0 ? undefined : url.slice(0, end);
}
