import type { HttpAnswer } from '../../platform';
import { type Done, outcomeOf } from '../outcome';
import { HTTPProxy, type Method } from './HTTPProxy';
import { XAB } from './XAB';
import type { ZUKCore } from './ZUKCore';

export interface RestOptions {
  /** Sent as JSON; absent members are left out. */
  readonly body?: object;
  /** Where the operation has another base address than the client's. */
  readonly base?: string;
  /** A cache may answer. */
  readonly cache?: boolean;
}

/**
 * The client of one REST service. Its operations ask with `call` and put the outcome into the order of arguments that
 * their own callers know. While the base address isn't known nothing is sent and nobody is called back.
 */
export abstract class RestClient {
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
    { body, base = this.url, cache }: RestOptions = {},
  ): void {
    if (!base) return;
    const place = `${this.constructor.name}::${method} ${path}`;
    HTTPProxy.sendRESTRequest(
      base + path,
      method,
      (data, _status, answer) => done?.(outcomeOf(place, () => read(data, answer))),
      (error) => {
        XAB.log(`${place} failed : ${JSON.stringify(error)}`);
        done?.({ ok: false, error: error.mdwError });
      },
      body,
      cache,
    );
  }
}

/** An address made of a template: no value can add a segment or a parameter to it. */
export function address(texts: TemplateStringsArray, ...values: (string | number)[]): string {
  return String.raw({ raw: texts }, ...values.map(encode));
}

function encode(value: string | number): string {
  const text = String(value);
  // No encoding keeps these from being taken for steps through the address.
  if (text === '.' || text === '..') throw new Error(`${text} can't stand in an address`);
  return encodeURIComponent(text).replace(/%3A/g, ':').replace(/%2C/g, ',');
}
