import { type HttpAnswer, platform } from '../../platform';
import { isRecord, present } from '../data';
import { messageOf } from '../operation';
import type { ServiceError } from '../outcome';
import { isBlink } from '../webEngine';
import { CWebRequestQueue, type WebFailure } from './requestQueue';
import { type Credentials, commonHeaders, SOAPProxy } from './SOAPProxy';
import { XAB } from './XAB';

export type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

/** What every failure of this transport gives. */
export interface RestError {
  readonly mdwError: ServiceError;
  readonly webError: {
    readonly xhr: Pick<WebFailure, 'responseText' | 'status' | 'statusText'>;
    readonly textStatus: string;
    readonly htmlError: string;
    readonly urlRequested: string;
  };
}

/** The data are the answer read as JSON, or its text where a call is addressed. Some successes have neither data nor answer. */
export type OnRestSuccess = (data: unknown, status: string, answer?: HttpAnswer) => void;
export type OnRestError = (error: RestError) => void;

interface Exchange {
  /** The address as the caller gave it. */
  readonly url: string;
  readonly method: Method;
  readonly onSuccess?: OnRestSuccess;
  readonly onError?: OnRestError;
}

interface Content {
  readonly query?: string;
  /** The formats that the server may answer in. */
  readonly accept?: string;
  readonly contentType?: string;
  readonly body?: string;
  readonly cache?: boolean;
  readonly binary?: boolean;
  readonly timeout?: number;
  read(answer: HttpAnswer): unknown;
}

/** The status for whoever has no REST session, or not the right. */
export const NO_SESSION = 403;

const TIMEOUT = 100_000;
/** Opens the REST session. Its answer sets the session's cookie and isn't JSON. */
const HELLO = '/UnifiedLogin/hello?VopUserId=';

class RestTransport {
  /** The credentials of the public address while it is in use. */
  coreget_PUBLIC_ADDRESS_INFOS: () => Credentials | undefined = () => undefined;
  /** Whether an address is one of the company's. Cookies and credentials go nowhere else. */
  coreIsOwnAddress: (url: string) => boolean = () => false;

  readonly #queue = new CWebRequestQueue({ prefix: 'HTTPProxy', cancelledStatus: 0 });
  #lastNumber = Date.now();

  sendRESTRequest(
    url: string,
    method: Method,
    onSuccess?: OnRestSuccess,
    onError?: OnRestError,
    jsonData?: unknown,
    cache = false,
  ): void {
    const json = jsonData === undefined ? undefined : JSON.stringify(jsonData);
    const isCall = url.includes('/calls');
    this.#send(
      { url, method, onSuccess, onError },
      {
        accept: isCall ? undefined : 'application/json, */*;q=0.1',
        contentType: json !== undefined || isCall ? 'application/json' : undefined,
        // Only what would end the query or be decoded in it is escaped.
        ...(method === 'GET' ? { query: json?.replace(/[&#+%]/g, encodeURIComponent) } : { body: json }),
        cache,
        read: ({ text }) => (text.trim() ? (isCall ? text : JSON.parse(text)) : undefined),
      },
    );
  }

  /** `sendRESTRequest` for callers that name their request. */
  sendRESTRequestOrTest(
    url: string,
    method: Method,
    onSuccess?: OnRestSuccess,
    onError?: OnRestError,
    jsonData?: unknown,
    _name?: string,
    cache?: boolean,
  ): void {
    this.sendRESTRequest(url, method, onSuccess, onError, jsonData, cache);
  }

  /** Downloads raw data, or a text. */
  sendHTTPRequest(
    url: string,
    method: Method,
    contentType: string | undefined,
    dataType: 'binary' | 'text',
    onSuccess?: OnRestSuccess,
    onError?: OnRestError,
    timeout?: number,
  ): void {
    const binary = dataType === 'binary';
    const read = ({ data, text }: HttpAnswer) => (binary ? data : text);
    this.#send({ url, method, onSuccess, onError }, { contentType, binary, timeout, read });
  }

  clearAll(): void {
    XAB.log('HTTPProxy::clearAll');
    this.#queue.clearAll();
  }

  /** The service error of the server's own error record; what the record lacks is left out. */
  serializeRestErrorInMdwError(body: Readonly<Record<string, unknown>>): Partial<ServiceError> {
    // "ErrorCause: ... Message: ..."
    const [before, message] = cut(textOf(body['innerMessage']) ?? '', ' Message: ');
    const cause = message === undefined ? undefined : cut(before, 'ErrorCause: ')[1];
    const routing = isRecord(body['routing']) ? body['routing'] : undefined;
    const error = {
      resultCode: textOf(routing?.['errorType']) ?? textOf(body['type']),
      comment: textOf(routing?.['message']) ?? message ?? textOf(body['helpMessage']),
      cause: textOf(routing?.['errorCause']) ?? cause,
      destinationType: textOf(routing?.['destinationType']),
    };
    const { resultCode } = error;
    if (routing && resultCode && resultCode !== 'SUCCESS' && !resultCode.includes('ERROR_')) {
      error.resultCode = `ERROR_${resultCode}`;
    }
    return present(error);
  }

  getBase64FromImageUrl(
    url: string,
    callback: (status: number, statusText: string, base64: string, error: undefined) => void,
  ): void {
    caught('getBase64FromImageUrl', () => {
      platform().pictureAsPng(url, (base64) => callback(200, 'OK', base64, undefined));
    });
  }

  base64toBlob(base64: string, contentType = ''): Blob {
    const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
    return new Blob([bytes], { type: contentType });
  }

  #send(
    exchange: Exchange,
    { query, accept, contentType, body, cache = false, binary, timeout = TIMEOUT, read }: Content,
  ): void {
    const { url, method, onSuccess } = exchange;
    const own = this.coreIsOwnAddress(url);
    this.#queue.send({
      http: {
        method,
        url: withQuery(url, query, cache || method !== 'GET' ? undefined : `_=${++this.#lastNumber}`),
        headers: {
          ...(accept !== undefined && { Accept: accept }),
          ...(contentType !== undefined && { 'Content-Type': contentType }),
          ...commonHeaders(own ? this.coreget_PUBLIC_ADDRESS_INFOS() : undefined),
        },
        body,
        cookies: own,
        cache,
        timeout,
        binary,
      },
      read,
      onSuccess(data, answer) {
        XAB.log(`HTTPProxy::successCallback() : ${method} ${url}`);
        caught('successCallback', () => onSuccess?.(data, SOAPProxy.OK, answer));
      },
      onFailure: (failure) => caught('errorCallbackTreatment', () => this.#treatError(exchange, failure)),
    });
  }

  #treatError({ url, method, onSuccess, onError }: Exchange, failure: WebFailure): void {
    const { status, textStatus } = failure;
    if (method === 'DELETE' && url.includes('/sessions') && (status === 0 || status === NO_SESSION)) {
      XAB.log(`HTTPProxy::errorCallback() : REST DELETE with ${status} status code. It is ok, call success callback.`);
      onSuccess?.(undefined, SOAPProxy.OK);
      return;
    }
    // Chrome keeps the answer of another origin from the page, but takes its cookie.
    const unreadable = status === 0 && textStatus === 'error' && isBlink();
    if (url.includes(HELLO) && (status === 200 || unreadable)) {
      XAB.log('HTTPProxy::errorCallback() : a request HELLO to set cookie succeed, call success callback');
      onSuccess?.(undefined, SOAPProxy.OK);
      return;
    }
    const error: RestError = {
      mdwError: this.#mdwErrorOf(failure),
      webError: {
        xhr: { responseText: failure.responseText, status, statusText: failure.statusText },
        textStatus,
        htmlError: failure.errorThrown,
        urlRequested: url,
      },
    };
    const place = status === 200 ? 'BUT with 200 Ok !' : '! Finally, all information about the error are :';
    XAB.log(
      `HTTPProxy::errorCallback() : An error occured during a request to the server ${place} ${JSON.stringify(error)}`,
    );
    onError?.(error);
  }

  #mdwErrorOf({ status, statusText, responseText, textStatus, errorThrown }: WebFailure): ServiceError {
    const comment = errorThrown || textStatus;
    if (!responseText) return { resultCode: status === 0 ? SOAPProxy.UNSENT : '-1', comment };
    const unread = { resultCode: String(status), comment: statusText || comment };
    try {
      const body: unknown = JSON.parse(responseText);
      return isRecord(body) ? { ...unread, ...this.serializeRestErrorInMdwError(body) } : unread;
    } catch {
      return unread;
    }
  }
}

/** The one REST and HTTP transport of the process. */
export const HTTPProxy = new RestTransport();

function withQuery(url: string, ...parts: (string | undefined)[]): string {
  return parts.reduce<string>(
    (whole, part) => (part ? `${whole}${whole.includes('?') ? '&' : '?'}${part}` : whole),
    url,
  );
}

/** What stands before the first such mark, and after it. */
function cut(text: string, mark: string): [before: string, after?: string] {
  const index = text.indexOf(mark);
  return index < 0 ? [text] : [text.slice(0, index), text.slice(index + mark.length)];
}

function textOf(value: unknown): string | undefined {
  return value === undefined || value === null || value === '' ? undefined : String(value);
}

function caught(place: string, step: () => void): void {
  try {
    step();
  } catch (error) {
    XAB.log(`!!! CATCH ERROR in HTTPProxy::${place} : ${messageOf(error)}`);
  }
}
