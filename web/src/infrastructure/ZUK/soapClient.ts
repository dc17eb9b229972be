import type { HttpAnswer } from '../../platform';
import { addContent, type XmlContent } from '../formats/xmlWriter';
import { logger } from '../logging';
import { type Done, type Outcome, outcomeOf } from '../outcome';
import { namespaceUri } from './namespace';
import {
  type Changed,
  SOAPProxy,
  SOAPRequest,
  type SoapCallback,
  type SoapDocument,
  type SoapOptions,
  serviceError,
} from './SOAPProxy';
import { XAB } from './XAB';
import type { ZUKCore } from './ZUKCore';

/** Where every SOAP service lives, below the root of the web services. */
export const ZUKPROTOCOL_API_DIR = '/api/services';

interface SoapService {
  /** The service's own part of its address. */
  readonly name: string;
  /** The path of the namespace; a function chooses it anew at each set-up. */
  readonly namespace: string | ((version?: string, core?: ZUKCore) => string);
  /** The requests name the user too. */
  readonly loginName?: boolean;
  /** Answers come even when another user has signed in meanwhile: the session core decides which of them count. */
  readonly answersAnybody?: boolean;
  /** What stands behind the action in the body's name: "Request" unless given. */
  readonly ending?: string;
  /** What errors tell beside code and comment. */
  readonly errorTexts?: readonly ('cause' | 'destinationType')[];
  /** The actions that aren't repeated when their answer is missing. */
  readonly once?: readonly string[];
  /**
   * What each of these actions changes. When its answer is lost, the request isn't sent again if the user has changed the
   * same thing since. Where an action changes one of several things, the operation names it among its options.
   */
  readonly changes?: Readonly<Partial<Record<string, string | Changed>>>;
}

export interface ActionOptions extends SoapOptions {
  /** Where the action differs from its service. */
  readonly loginName?: boolean;
  /** Where the header differs from the action. */
  readonly soapAction?: string;
  /** Prefixes to declare on the envelope, with the paths of their namespaces. */
  readonly prefixes?: Readonly<Record<string, string>>;
}

/** Takes the outcome. What the transport said of it follows, for the callers that get it. */
export type SoapDone<T> = (outcome: Outcome<T>, status: string, detail: HttpAnswer | string) => void;

/** For changes whose success is told without a value: it is no failure either when the user has made a newer one instead. */
export function unlessOvertaken<T>(done: Done<T | undefined>): SoapDone<T> {
  return (outcome, status) => done(status === SOAPProxy.OVERTAKEN ? { ok: true, value: undefined } : outcome);
}

/**
 * The client of one SOAP service. Its operations ask with `call` and put the outcome into the order of arguments that
 * their own callers know. Before the first set-up nothing is sent and nobody is called back.
 */
export abstract class SoapClient {
  readonly logCategory: string = logger.Category.zukProtocol;
  protected core: ZUKCore | undefined;
  protected url: string;
  protected namespace: string;
  readonly #service: SoapService;

  constructor(service: SoapService) {
    this.#service = service;
    this.url = `${ZUKPROTOCOL_API_DIR}/${service.name}`;
    this.namespace = this.#chooseNamespace();
  }

  /** Discovery has found the service. It may find it again elsewhere. */
  setUp(url: string, core: ZUKCore, version: string): void {
    this.url = url;
    this.core = core;
    this.namespace = this.#chooseNamespace(version, core);
  }

  /** The client sends nothing more, not even what it has planned. */
  tearDown(): void {
    this.core = undefined;
  }

  /** Asks for an action. The content follows session and user in the request; the reader gets the successful answer. */
  protected call<T>(
    action: string,
    content: XmlContent,
    read: (document: SoapDocument | undefined) => T,
    done?: SoapDone<T>,
    options?: ActionOptions,
  ): void {
    const place = `${this.constructor.name}::${action}`;
    const callback: SoapCallback = (document, status, detail) => {
      const outcome: Outcome<T> =
        status === SOAPProxy.OK
          ? outcomeOf(place, () => read(document))
          : { ok: false, error: serviceError(document, this.#service.errorTexts) };
      if (!outcome.ok) XAB.log(`${place} failed : ${JSON.stringify(outcome.error)}`);
      done?.(outcome, status, detail);
    };
    this.send(action, content, done && callback, options);
  }

  /** Like `call`, but the callback gets what the transport gives. */
  protected send(action: string, content: XmlContent, callback?: SoapCallback, options?: ActionOptions): void {
    const { answersAnybody, once, changes } = this.#service;
    const answered = callback && !answersAnybody ? this.core?.user.whileCurrent(callback) : callback;
    const repeating = { once: once?.includes(action), changes: changes?.[action] };
    SOAPProxy.sendRequest(this.url, this.request(action, content, options), answered, { ...repeating, ...options });
  }

  /** Makes a request without sending it; none before the first set-up. */
  protected request(action: string, content: XmlContent, options: ActionOptions = {}): SOAPRequest | undefined {
    const { loginName = this.#service.loginName, soapAction = action, prefixes = {} } = options;
    const { ending = 'Request' } = this.#service;
    const body = this.core?.getABodyRequest(this.namespace, action + ending, loginName);
    const request = body && new SOAPRequest(soapAction, addContent(body, content));
    for (const [prefix, path] of Object.entries(prefixes)) request?.add_namespace(prefix, namespaceUri(path));
    return request;
  }

  #chooseNamespace(version?: string, core?: ZUKCore): string {
    const { namespace } = this.#service;
    return namespaceUri(typeof namespace === 'string' ? namespace : namespace(version, core));
  }
}
