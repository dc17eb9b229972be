import { el, type XmlContent } from '../formats/xmlWriter';
import { below, PAGE } from './addresses';
import { namespaceUri } from './namespace';
import { type Credentials, SOAPProxy, SOAPRequest, type SoapCallback } from './SOAPProxy';
import { ZUKPROTOCOL_API_DIR } from './soapClient';

/** For whom the services are looked up. */
export interface Requester {
  readonly type: 'LOGIN_NAME' | 'SESSION_ID';
  readonly value: string | undefined;
}

const PATHS = [`${ZUKPROTOCOL_API_DIR}/ZukLocator`];

/** Asks the server where its services live. Each question goes to every place where the locator may be. */
export class ZUKLocator {
  #urls: string[] = [];

  setUp(url: string): void {
    this.#urls = [];
    this.setPrivateUrl(url);
  }

  setPrivateUrl(url = PAGE): void {
    this.#urls.push(...PATHS.map((path) => below(url, path)));
  }

  setPublicUrl(publicUrl?: string): void {
    if (publicUrl) this.#urls = PATHS.map((path) => publicUrl + path);
  }

  getNbrOfAsk(): number {
    return this.#urls.length;
  }

  getServicesTags(cb: SoapCallback, credentialInfo?: Credentials): void {
    this.#ask('getServicesTags', undefined, cb, 'getServicesTags', credentialInfo);
  }

  getServicesLocations({ type, value }: Requester, tags: readonly string[], cb: SoapCallback): void {
    const id = el('locator:requesterId', { 'locator:value': value, 'locator:type': type, 'locator:role': 'USER' });
    const question = [
      value ? el('locatorSchema:requester', [id]) : undefined,
      el('locatorSchema:requesterDeviceType', 'WEB'),
      el('locatorSchema:version', 'ALL_VERSIONS'),
      el(
        'locatorSchema:tags',
        tags.map((tag) => el('locator:tags', tag)),
      ),
    ];
    // The server wants the header of the question for the tags here, too.
    this.#ask('getServicesLocation', question, cb, 'getServicesTags');
  }

  getServerInfo(cb: SoapCallback): void {
    this.#ask('getServerInfo', undefined, cb);
  }

  #ask(name: string, content: XmlContent, cb: SoapCallback, action = name, credentialInfo?: Credentials): void {
    const request = new SOAPRequest(action, el(`locatorSchema:${name}Request`, content));
    request.add_namespace('locatorSchema', namespaceUri('/ruv/ns/2009/10/01/zuk/locatorServiceSchema'));
    request.add_namespace('locator', namespaceUri('/ruv/ns/2009/10/01/zuk/locator'));
    for (const url of this.#urls) SOAPProxy.sendRequest(url, request, cb, { credentialInfo });
  }
}
