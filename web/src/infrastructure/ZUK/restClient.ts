import type { HttpAnswer } from '../../platform';
import { logger } from '../logging';
import { guard } from '../operation';
import { type Done, outcomeOf } from '../outcome';
import { HTTPProxy, type Method, NO_SESSION, type RestError } from './HTTPProxy';
import { XAB } from './XAB';
import type { ZUKCore } from './ZUKCore';

/** What the log tells of an operation. */
export interface RestLog {
  /** The lines before the request leaves. */
  readonly request: readonly string[];
  /** The name for the handler of a success; without one a success isn't logged. */
  readonly success?: string;
  /** The name for a success's answer; without one the answer isn't shown. */
  readonly answer?: string;
  /** The name for the handler of a failure. */
  readonly failure: string;
}

/** The log of an operation whose answer is shown. */
export function shown(name: string, ...request: string[]): RestLog {
  return { request, success: `${name}ResultCb`, answer: 'result', failure: `${name}ErrorCb` };
}

interface RestOptions {
  /** Sent as JSON, without the members that are absent or null. */
  readonly body?: object;
  /** Where the operation has another base address than the client's. */
  readonly base?: string;
  /** A cache may answer. */
  readonly cache?: boolean;
  readonly log?: RestLog;
}

/**
 * The client of one REST service. Its operations ask with `call` and put the outcome into the order of arguments that
 * their own callers know. While the base address isn't known nothing is sent and nobody is called back. A former user isn't
 * called back either.
 */
export abstract class RestClient {
  readonly logCategory = logger.Category.zukProtocol;
  protected core: ZUKCore | undefined;
  protected url = '';

  init(core: ZUKCore): void {
    this.core = core;
  }

  setUp(url: string): void {
    this.url = url;
  }

  /** The reader gets the successful answer's JSON, which is absent when the answer is empty, and the answer itself. */
  protected call<T>(
    method: Method,
    path: string,
    read: (data: unknown, answer?: HttpAnswer) => T,
    done?: Done<T>,
    { body, base = this.url, cache, log }: RestOptions = {},
  ): void {
    const { core } = this;
    if (!base || !core) return;
    const { name } = this.constructor;
    const place = `${method} ${path}`;
    const answered = <A extends unknown[]>(handler: string | undefined, step: (...args: A) => void) => {
      return core.user.whileCurrent(guard(this, handler ?? place, step));
    };
    if (log) XAB.log(...log.request);
    const onSuccess = answered(log?.success, (data: unknown, _status: string, answer?: HttpAnswer) => {
      if (log?.success) {
        XAB.log(() => `${name}::${log.success}()${log.answer ? ` : ${log.answer} : ${JSON.stringify(data)}` : ''}`);
      }
      done?.(outcomeOf(`${name}::${place}`, () => read(data, answer)));
    });
    const onError = answered(log?.failure, (error: RestError) => {
      XAB.log(`${name}::${log ? `${log.failure}()` : place} : Web Error : ${JSON.stringify(error)}`);
      done?.({ ok: false, error: error.mdwError });
      if (error.webError.xhr.status !== NO_SESSION) return;
      // Perhaps the web-service session is lost: a keep-alive finds out, and has it replaced. If not, the REST session may be.
      core.doKeepAliveNow((lost) => lost || core.getApiFwk().renewRestSession());
    });
    const json = body && Object.fromEntries(Object.entries(body).filter(([, value]) => value !== null));
    const send = () => HTTPProxy.sendRESTRequest(base + path, method, onSuccess, onError, json, cache);
    core.getApiFwk().sendInRestSession(core.user.whileCurrent(send));
  }
}

/** An address made of a template: no value can add a segment or a parameter to it, or take a segment away. */
export function address(texts: TemplateStringsArray, ...values: (string | number)[]): string {
  const made = String.raw({ raw: texts }, ...values.map(encode));
  // With an empty segment the address names all things in place of one, and dots lead elsewhere even when they are encoded.
  if (/\/\.{0,2}(?=[/?]|$)/.test(made)) throw new Error(`${made} is no address`);
  return made;
}

function encode(value: string | number): string {
  return encodeURIComponent(value).replace(/%3A/g, ':').replace(/%2C/g, ',');
}
