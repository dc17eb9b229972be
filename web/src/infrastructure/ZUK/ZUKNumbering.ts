import { text } from '../formats/xmlReader';
import { el, given, type XmlContent } from '../formats/xmlWriter';
import type { ServiceError } from '../outcome';
import { type DialingRule, readDialingRule } from '../records/dialingRule';
import { SOAPProxy } from './SOAPProxy';
import { SoapClient, type SoapDone } from './soapClient';
import { XAB } from './XAB';

type NumberCallback = (status: string, number: string, error?: ServiceError) => void;
type Numbers = Map<string, string>;

/** What each action answers. */
const ANSWERS = {
  makeDialablePhoneNumber: 'dialablePhoneNumber',
  makeCanonicalPhoneNumber: 'canonicalPhoneNumber',
};

/** Stands for a caller whose number isn't known. */
const UNKNOWN_NUMBER = 'OrigPart';

/**
 * Turns numbers into the form that the user's call server dials, or into the one that directories keep. What is known
 * already comes before the operation returns.
 */
export class ZUKNumbering extends SoapClient {
  /** What the user has asked for, by the number asked. */
  readonly #dialable: Numbers = new Map();
  readonly #canonical: Numbers = new Map();
  readonly #canonicalWithPrefix: Numbers = new Map();

  constructor() {
    super({
      name: 'ZukNumbering',
      namespace: '/ruv/ns/2010/01/29/zuk/numberingServiceSchema',
      errorTexts: ['cause', 'destinationType'],
    });
  }

  forgetUser(): void {
    for (const numbers of [this.#dialable, this.#canonical, this.#canonicalWithPrefix]) numbers.clear();
  }

  makeDialable(callee: string | undefined, cb?: NumberCallback): void {
    this.#ask('makeDialablePhoneNumber', callee, { phoneNumber: callee }, cb, this.#dialable);
  }

  makeCanonical(callee: string | undefined, prefix: boolean, cb?: NumberCallback): void {
    const known = prefix ? this.#canonicalWithPrefix : this.#canonical;
    const content = { prefixPresent: String(!!prefix), phoneNumber: callee };
    this.#ask('makeCanonicalPhoneNumber', callee, content, cb, known);
  }

  makeCanonicalWithPattern(
    callee: string | undefined,
    prefix: boolean,
    pattern: string | undefined,
    cb?: NumberCallback,
  ): void {
    const content = [el('prefixPresent', String(!!prefix)), el('phoneNumber', callee), given('pattern', pattern)];
    this.#ask('makeCanonicalPhoneNumber', callee, content, cb);
  }

  getDialingRule(
    cb?: (dialingRule?: DialingRule, error?: ServiceError, requestId?: string) => void,
    requestId?: string,
  ): void {
    this.call('getDialingRule', undefined, readDialingRule, (outcome) => {
      if (outcome.ok) {
        XAB.log(`ZUKNumbering::getDialingRule : ${JSON.stringify(outcome.value)}`);
        cb?.(outcome.value, undefined, requestId);
        return;
      }
      const { resultCode, comment } = outcome.error;
      cb?.(undefined, { resultCode, comment }, requestId);
    });
  }

  #ask(
    action: keyof typeof ANSWERS,
    callee: string | undefined,
    content: XmlContent,
    cb: NumberCallback | undefined,
    known?: Numbers,
  ): void {
    // The callback comes even where there is no such service: somebody waits to place a call.
    if (!callee || callee === UNKNOWN_NUMBER || !this.core) {
      cb?.(SOAPProxy.FAILURE, '');
      return;
    }
    const number = known?.get(callee);
    if (number) {
      cb?.(SOAPProxy.OK, number);
      return;
    }
    const answered: SoapDone<string> = (outcome, status) => {
      if (outcome.ok) {
        known?.set(callee, outcome.value);
        cb?.(status, outcome.value);
        return;
      }
      const comment = outcome.error.comment.replace('strPhoneNumber', () => callee);
      cb?.(status, '', { ...outcome.error, comment });
    };
    // The service knows both questions by the same header.
    this.call(action, content, text(ANSWERS[action]), answered, { soapAction: 'makeDialablePhoneNumber' });
  }
}
