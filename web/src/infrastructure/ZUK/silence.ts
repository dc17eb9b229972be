import { type HttpAnswer, platform } from '../../platform';
import { basicAuthorization } from '../authorization';
import { isRecord } from '../data';
import { logger } from '../logging';
import { timerObj } from '../timers';
import { Undertaking } from '../undertaking';
import { type Addresses, secure } from './addresses';
import type { Session } from './session';

/** Milliseconds for a ping, as many as a question has: a busy server works through each ping, even one that was given up. */
const PING_TIMEOUT = 170_000;
/** Seconds that the silent address has left once the other one has answered. */
const GRACE = 1;

/** The server's own address, or the one for users outside. */
export type Address = 'company' | 'gate';
const BOTH: readonly Address[] = ['company', 'gate'];

/**
 * Watches a question that gets no answer, where the server has two addresses: outside the company its own one mostly
 * swallows what it is sent, and a server that is only busy is waited for. Where it is busy the whole company waits, so that
 * each phone asks little.
 */
export class Silence extends Undertaking {
  readonly #session: Session;
  readonly #addresses: Addresses;
  readonly #repeatsAll: boolean;
  readonly #timer = new timerObj('silenceTimer');
  /** The pings that this silence has brought. */
  readonly #asking = new Undertaking();
  /** When the silence began; none while there is none. */
  #start: number | undefined;
  /** How many seconds the last silence lasted. */
  #lasted = 0;

  /** A ping is repeated once it has failed. With `repeatsAll` one that still waits is, too: a lost one would cost minutes. */
  constructor(session: Session, addresses: Addresses, repeatsAll = false) {
    super();
    this.#session = session;
    this.#addresses = addresses;
    this.#repeatsAll = repeatsAll;
    this.#timer.setLogger(logger, logger.Category.zukCore);
  }

  /**
   * A question has gone to an address that may stay silent. It is pinged after `patience` seconds, but not before the silence has
   * lasted twice as long as the last one; when it answers it is waited for. After twice that time the other address is pinged
   * too, and taken if the silent one, which is pinged once more, doesn't answer either.
   * Returns what ends the silence. It may have begun with an earlier question.
   */
  watch(silent: Address, patience: number, take: () => void): () => void {
    if (this.#start === undefined && this.#addresses.hasTwoAddresses()) {
      this.begin();
      this.#start = Date.now();
      this.#askFrom(Math.max(patience, 2 * this.#lasted), silent, take);
    }
    return this.whileCurrent(() => this.end());
  }

  end(): void {
    if (this.#start === undefined) return;
    this.#lasted = (Date.now() - this.#start) / 1000;
    this.#start = undefined;
    this.#stopAsking();
  }

  /** Something new begins, of which the last silence says nothing. */
  forget(): void {
    this.end();
    this.#lasted = 0;
  }

  /** Pings after so many seconds, and again whenever the silence has lasted twice as long. */
  #askFrom(first: number, silent: Address, take: () => void): void {
    let due = new Set([silent]);
    const takeOther = () => {
      this.end();
      take();
    };
    const ask = (elapsed: number) => {
      const asked = due;
      due = new Set(elapsed === first || this.#repeatsAll ? BOTH : []);
      for (const address of asked) {
        const answered = (isThere: boolean) => {
          if (!isThere) due.add(address);
          else if (address === silent) this.#stopAsking();
          else this.#later(GRACE, takeOther);
        };
        ping(this.#addresses, address, PING_TIMEOUT, this.#whileAsking(answered));
      }
      this.#later(elapsed, () => ask(2 * elapsed));
    };
    this.#later(first, () => ask(first));
  }

  #stopAsking(): void {
    this.#asking.begin();
    this.#timer._clearTimeout();
  }

  /** Plans the step in place of what was planned before. */
  #later(seconds: number, step: () => void): void {
    this.#timer._setTimeout(this.#whileAsking(step), seconds);
  }

  #whileAsking<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    return this.#asking.whileCurrent(this.#session.whileCurrent(step));
  }
}

/**
 * Asks whether the server is there, for so many milliseconds. Nobody but the gate gets its credentials. A ping goes without
 * cookies: a web view opens other connections for such requests, so that six requests that hang don't hold it up.
 */
export function ping(
  { server, public: gate }: Addresses,
  address: Address,
  timeout: number,
  answered: (isThere: boolean) => void,
): void {
  const isGate = address === 'gate';
  const url = `${secure(isGate ? gate.server : server)}/api/rest`;
  const headers = isGate ? { Authorization: basicAuthorization(gate.username, gate.pwd) } : undefined;
  const send = (apart: boolean) => {
    platform().http.send({ method: 'GET', url, headers, apart, timeout }, ({ status, text, failure }: HttpAnswer) => {
      logger.debug(logger.Category.zukCore, `The ping of ${url} has got the status ${status} : ${text}`);
      const isThere = status >= 200 && status < 300 && holdsServerInfo(text);
      // The server may want a cookie or a certificate, which don't go with such a request.
      if (!isThere && apart && failure !== 'timeout') send(false);
      else answered(isThere);
    });
  };
  send(true);
}

function holdsServerInfo(body: string): boolean {
  try {
    const answer: unknown = JSON.parse(body);
    return isRecord(answer) && 'serverInfo' in answer;
  } catch {
    return false;
  }
}
