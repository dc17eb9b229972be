import { type HttpAnswer, platform } from '../../platform';
import { basicAuthorization } from '../authorization';
import { isRecord } from '../data';
import { logger } from '../logging';
import { timerObj } from '../timers';
import { Undertaking } from '../undertaking';
import { type Addresses, secure } from './addresses';
import type { Session } from './session';

/** Milliseconds. */
const PING_TIMEOUT = 20_000;
/** Seconds that the silent address has left once the other one has answered. */
const GRACE = 1;

/** The server's own address, or the one for users outside. */
type Address = 'company' | 'gate';

/**
 * Watches a question that gets no answer, where the server has two addresses: outside the company its own one mostly
 * swallows what it is sent, and a server that is only busy is waited for.
 */
export class Silence extends Undertaking {
  readonly #session: Session;
  readonly #addresses: Addresses;
  readonly #timer = new timerObj('silenceTimer');
  #isWatching = false;

  constructor(session: Session, addresses: Addresses) {
    super();
    this.#session = session;
    this.#addresses = addresses;
    this.#timer.setLogger(logger, logger.Category.zukCore);
  }

  /** Runs the step every so many seconds, until the silence ends. It may have begun with an earlier question. */
  watch(seconds: number, step: () => void): void {
    if (this.#isWatching || !this.#addresses.hasTwoAddresses()) return;
    this.#isWatching = true;
    const goOn = this.#session.whileCurrent(step, () => this.end());
    this.#timer._setInterval(goOn, seconds);
  }

  end(): void {
    if (!this.#isWatching) return;
    this.#isWatching = false;
    this.#timer._clearInterval();
    this.interrupt();
  }

  /** The silent address has answered a ping: what was begun because of its silence counts no more. */
  interrupt(): void {
    this.begin();
    this.#timer._clearTimeout();
  }

  /** Asks one of the addresses whether the server is there, until the silence ends or is interrupted. */
  ping(address: Address, answered: (isThere: boolean) => void): void {
    ping(this.#addresses, address, this.#whileSilent(answered));
  }

  /** The other address has answered: the step takes it, unless the silent one answers within a second. */
  take(step: () => void): void {
    const end = () => {
      this.end();
      step();
    };
    this.#timer._setTimeout(this.#whileSilent(end), GRACE);
  }

  #whileSilent<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    return this.whileCurrent(this.#session.whileCurrent(step));
  }
}

/** Asks whether the server is there. Nobody but the gate gets its credentials. */
export function ping(
  { server, public: gate }: Addresses,
  address: Address,
  answered: (isThere: boolean) => void,
): void {
  const isGate = address === 'gate';
  const url = `${secure(isGate ? gate.server : server)}/api/rest`;
  const headers = isGate ? { Authorization: basicAuthorization(gate.username, gate.pwd) } : undefined;
  platform().http.send({ method: 'GET', url, headers, timeout: PING_TIMEOUT }, ({ status, text }: HttpAnswer) => {
    logger.debug(logger.Category.zukCore, `The ping of ${url} has got the status ${status} : ${text}`);
    answered(status >= 200 && status < 300 && holdsServerInfo(text));
  });
}

function holdsServerInfo(body: string): boolean {
  try {
    const answer: unknown = JSON.parse(body);
    return isRecord(answer) && 'serverInfo' in answer;
  } catch {
    return false;
  }
}
