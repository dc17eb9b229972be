import { type HttpAnswer, platform, type XmlDocument } from '../../platform';
import { basicAuthorization } from '../authorization';
import { Changes } from '../changes';
import type { CDebug } from '../debug';
import { documentOf, text, type XmlScope } from '../formats/xmlReader';
import { el, encodeXml, SOAPObject, serialize } from '../formats/xmlWriter';
import { messageOf } from '../operation';
import type { ServiceError } from '../outcome';
import { elapsedSince } from '../timers';
import { CWebRequestQueue, exchange, type WebFailure, type WebRequest } from './requestQueue';
import { XAB } from './XAB';

/** A server's answer, or the document that the transport makes of a failure: that one has the HTTP status. */
export type SoapDocument = XmlDocument & { readonly status?: WebFailure['status'] };

/**
 * Gets the answer and `SOAPProxy.OK`, the answer and its result code, or an error document and the transport's word for
 * the failure. The last argument is the HTTP answer, or the failure's text. An empty answer brings no document.
 */
export type SoapCallback = (document: SoapDocument | undefined, status: string, detail: HttpAnswer | string) => void;

export interface Credentials {
  readonly username: string;
  readonly pwd: string;
}

export interface SoapOptions {
  /** Any HTTP success reaches the callback as it is, and the session core doesn't hear of it. */
  readonly raw?: boolean;
  /** `sendRequest` returns after the callback has run. */
  readonly synchronous?: boolean;
  /** In place of the public address's credentials. */
  readonly credentialInfo?: Credentials;
  /** The request holds the session open: it goes past the queue, and without an answer the connection counts as broken. */
  readonly keepAlive?: boolean;
  /** `clearAll` leaves the request alone: it ends the session for which all others are cancelled. */
  readonly lasting?: boolean;
  /** The request isn't sent again when its answer is missing: it may have arrived, and done twice it would do harm. */
  readonly once?: boolean;
  /** What the request changes: the name of one thing, or several things by their names. */
  readonly changes?: string | Changed;
}

/**
 * What a request changes: each thing with its element in the body, or with `true` where the request is all about it. When its
 * answer is lost it is sent again, but without what a newer request has changed since. Where nothing is left of it, the
 * callback gets the status `OVERTAKEN`.
 */
export type Changed = Readonly<Record<string, SOAPObject | true | undefined>>;

const ENVELOPE = 'http://schemas.xmlsoap.org/soap/envelope/';
const SECRETS = new Set(['password', 'oldPassword', 'newPassword']);

export class SOAPRequest {
  readonly action: string;
  readonly _nss: { readonly name: string; readonly uri: string }[] = [];
  readonly _headers: SOAPObject[] = [];
  readonly _bodies: SOAPObject[] = [];

  constructor(action: string, body?: SOAPObject) {
    this.action = action;
    if (body) this.add_body(body);
  }

  add_namespace(name: string, uri: string): void {
    this._nss.push({ name, uri });
  }

  add_header(element: SOAPObject): void {
    this._headers.push(element);
  }

  add_body(element: SOAPObject): void {
    this._bodies.push(element);
  }

  /** Whether the request is made in the name of that session. */
  isOfSession(id: string): boolean {
    const value = encodeXml(id);
    return this._bodies.some(({ children }) =>
      children.some((child) => child.name === 'fwSessionId' && child.value === value),
    );
  }

  /** The request's text, without these elements of its body. */
  serialize(without: readonly unknown[] = []): string {
    const bodies = this._bodies.map((body) => {
      const children = body.children.filter((child) => !without.includes(child));
      return Object.assign(new SOAPObject(body.name), body, { children });
    });
    const envelope = el('soapenv:Envelope', [
      this._headers.length ? el('soapenv:Header', this._headers) : undefined,
      bodies.length ? el('soapenv:Body', bodies) : undefined,
    ]).attr('xmlns:soapenv', ENVELOPE);
    for (const { name, uri } of this._nss) envelope.attr(`xmlns:${name}`, uri);
    return serialize(envelope);
  }
}

/** The texts of an answer, or of an error document, that tell why a request failed. */
export function serviceError(document: XmlScope, more: readonly ('cause' | 'destinationType')[] = []): ServiceError {
  const error: ServiceError = { resultCode: text('resultCode')(document), comment: text('comment')(document) };
  for (const name of more) error[name] = text(name)(document);
  return error;
}

class SoapTransport {
  readonly OK = 'success';
  readonly FAILURE = 'error';
  readonly UNSENT = 'UNSENT';
  readonly CANCELED = 'CANCELED';
  readonly OVERTAKEN = 'overtaken';
  /** Set by the core library; the statistics are kept while it is there. */
  m_debug: CDebug | undefined;
  m_debugData: Statistics | undefined;

  /** The session core hears through these of every answer, and of every failure that got no HTTP status. */
  coreFrameworkSuccessHandler: (code: string) => void = () => {};
  coreFrameworkErrorHandler: (
    code: string,
    errorText: string,
    answer: HttpAnswer | undefined,
    request: SOAPRequest,
  ) => void = () => {};
  /** The credentials of the public address while it is in use. */
  coreget_PUBLIC_ADDRESS_INFOS: () => Credentials | undefined = () => undefined;

  readonly #queue = new CWebRequestQueue({ prefix: 'SOAPProxy', retryAfter: 5, cancelledStatus: this.CANCELED });
  #timeout = 120_000;
  readonly #changes = new Changes();

  sendRequest(url: string, request: SOAPRequest | undefined, callback?: SoapCallback, options: SoapOptions = {}): void {
    if (!request) {
      XAB.log(`SOAPProxy::sendRequest() : Error => No request for URL ${url}`);
      return;
    }
    const { raw, synchronous, keepAlive, lasting, once, changes = {} } = options;
    const changed: Changed = typeof changes === 'string' ? { [changes]: true } : changes;
    const goOut = this.#changes.begin();
    goOut(changed);
    /** The body without what newer requests have changed since. None where the request is all about that. */
    const bodyLeft = (): string | undefined => {
      const left = goOut(changed);
      const overtaken = Object.entries(changed).flatMap(([name, element]) => (left?.[name] ? [] : (element ?? [])));
      return left && !overtaken.includes(true) ? request.serialize(overtaken) : undefined;
    };
    const credentials = options.credentialInfo ?? this.coreget_PUBLIC_ADDRESS_INFOS();
    const body = request.serialize();
    this.#statistics()?.sent(body.length);
    const web: WebRequest<XmlDocument | undefined> = {
      http: {
        method: 'POST',
        url,
        headers: {
          'Content-Type': 'text/xml;charset="utf-8"',
          Method: 'POST',
          SOAPAction: request.action,
          ...commonHeaders(credentials),
        },
        body,
        timeout: this.#timeout,
        synchronous,
      },
      lasting,
      repeated: () => {
        const left = once ? undefined : bodyLeft();
        return left ? { ...web.http, body: left } : undefined;
      },
      read: readXml,
      onSuccess: (document, answer) => this.#handleAnswer(document, answer, request, callback, raw),
      onFailure: (failure) => {
        const told = bodyLeft() ? failure : { ...failure, textStatus: this.OVERTAKEN };
        this.#handleFailure(told, request, url, callback, keepAlive);
      },
    };
    if (!keepAlive) {
      this.#queue.send(web);
      return;
    }
    const start = Date.now();
    XAB.log(`SOAPProxy::sendRequest() keepAlive : ${url} ${body}`);
    exchange(web, (word) => XAB.log(`SOAPProxy::sendRequest() keepAlive : ${word} after ${elapsedSince(start)}s`));
  }

  /** `sendRequest` for callers that name their request. */
  sendRequestOrTest(url: string, request: SOAPRequest | undefined, callback?: SoapCallback, _name?: string): void {
    this.sendRequest(url, request, callback);
  }

  /** Milliseconds that a request may take. */
  setAjaxRequestsTimeout(t: number): void {
    this.#timeout = t + 20_000;
    this.#queue.setREQ_TIMEOUT(t / 1000);
    XAB.log(`SoapProxy::setAjaxRequestsTimeout() is called with ${this.#timeout / 1000}s`);
  }

  clearAll(): void {
    XAB.log('SOAPProxy::clearAll');
    this.#queue.clearAll();
    this.#changes.clear();
  }

  #handleAnswer(
    document: XmlDocument | undefined,
    answer: HttpAnswer,
    request: SOAPRequest,
    callback: SoapCallback | undefined,
    raw = false,
  ): void {
    this.m_debugData?.answered(answer.text.length);
    if (raw && callback) {
      run('getOkResponseHandler', () => callback(document, this.OK, answer));
      return;
    }
    const code = text('resultCode')(document);
    this.coreFrameworkSuccessHandler(code);
    const succeeded = code === 'SUCCESS';
    if (!succeeded) XAB.log(`SOAPProxy::getOkResponseHandler() resultCode : ${code}`);
    run('getOkResponseHandler', () => callback?.(document, succeeded ? this.OK : code, answer));
    if (!code || succeeded) return;
    this.coreFrameworkErrorHandler(code, text('comment')(document) || answer.text, answer, request);
  }

  #handleFailure(
    failure: WebFailure,
    request: SOAPRequest,
    url: string,
    callback: SoapCallback | undefined,
    keepAlive = false,
  ): void {
    this.m_debugData?.failed();
    const { status, textStatus, errorThrown } = failure;
    const line = describe(failure, request, url);
    XAB.log(line);
    if (callback) run('getErrorResponseHandler', () => callback(errorDocument(failure), textStatus, errorThrown));
    else XAB.log('SOAPProxy::getErrorResponseHandler : Error handler trigger with no callback ');
    if (status !== 0) return;
    this.coreFrameworkErrorHandler(
      keepAlive ? 'ERROR_BROKEN_CONNECTION' : 'ERROR_CALLING_WEBSERVICE',
      line,
      undefined,
      request,
    );
  }

  #statistics(): Statistics | undefined {
    if (!this.m_debug) return undefined;
    if (!this.m_debugData) {
      const statistics = new Statistics();
      this.m_debugData = statistics;
      this.m_debug.register('Communication', 'SOAPProxy', statistics, () => statistics.prepare());
    }
    return this.m_debugData;
  }
}

/** What the requests of both transports carry. */
export function commonHeaders(credentials?: Credentials): Record<string, string> {
  return {
    'Cache-Control': 'no-cache',
    ...(credentials && { Authorization: basicAuthorization(credentials.username, credentials.pwd) }),
  };
}

/** The one SOAP transport of the process. */
export const SOAPProxy = new SoapTransport();

class Statistics {
  receivedBytes = 0;
  sentBytes = 0;
  readonly requests = { count: 0, lastRequest: 'never' as string | Date, reqDuration: 0, avgDuration: 0 };
  errors = 0;
  readonly start = new Date();
  bps = 0;

  sent(length: number): void {
    this.sentBytes += length;
    this.requests.count++;
    this.requests.lastRequest = new Date();
  }

  answered(length: number): void {
    this.receivedBytes += length;
    this.requests.reqDuration += secondsSince(this.requests.lastRequest);
  }

  failed(): void {
    this.errors++;
    this.requests.reqDuration += secondsSince(this.requests.lastRequest);
  }

  /** Brings the rates up to date before they are printed. */
  prepare(): void {
    this.bps = (this.receivedBytes + this.sentBytes) / secondsSince(this.start);
    this.requests.avgDuration = this.requests.reqDuration / this.requests.count;
  }
}

function secondsSince(time: Date | string): number {
  return typeof time === 'string' ? 0 : (Date.now() - time.getTime()) / 1000;
}

function readXml({ text: body }: HttpAnswer): XmlDocument | undefined {
  return body.trim() ? documentOf(body) : undefined;
}

function errorDocument({ status, statusText }: WebFailure): SoapDocument {
  const error = el('error', { resultCode: status === 0 ? SOAPProxy.UNSENT : String(status), comment: statusText });
  return Object.assign(platform().parseXml(serialize(error)).document, { status });
}

function describe({ status, textStatus, errorThrown, responseText }: WebFailure, request: SOAPRequest, url: string) {
  const emptied = JSON.stringify(request, (_key, value) =>
    value instanceof SOAPObject && SECRETS.has(value.name) ? { ...value, value: '' } : value,
  );
  return [
    'SOAPProxy::getErrorResponseHandler() Error handler trigger : ',
    textStatus && ` -*- textStatus: ${textStatus}`,
    errorThrown && ` -*- errorThrown: ${errorThrown}`,
    status && ` -*- xhr status: ${status}`,
    status && responseText && ` / responseText: ${responseText}`,
    ` -*- url requested : ${url}`,
    ` -*- soap_req : ${emptied}`,
  ]
    .filter(Boolean)
    .join('');
}

/** What fails in a caller's callback is the caller's: the transport still tells the session core. */
function run(handler: string, callback: () => void): void {
  try {
    callback();
  } catch (error) {
    XAB.log(`SOAPProxy::${handler} error calling cb : ${messageOf(error)}`);
  }
}
