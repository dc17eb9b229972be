import { type HttpAnswer, platform } from '../../platform';
import { logger } from '../logging';
import { operation } from '../operation';
import { timerObj } from '../timers';
import { type Addresses, below, secure } from './addresses';
import { type Credentials, commonHeaders } from './SOAPProxy';
import type { Session } from './session';
import { ping, Silence } from './silence';
import { ZUKPROTOCOL_API_DIR } from './soapClient';

const REACHABLE_TIMEOUT = 20_000;
/** Milliseconds for the ping of the other address after a keep-alive that has failed. */
const PING_TIMEOUT = 20_000;
/** Milliseconds that the address in use has to answer a ping, once the other one has answered. */
const GRACE = 5000;
/** As many keep-alives may have been on their way as the phone changed its network: that they fail says little. */
const MOST_LOST = 2;
/** Seconds without an answer to a keep-alive after which the address in use is pinged. */
const PATIENCE = 10;

/** Looks for the server at its other address while a session is held open, and at each one where it couldn't be reached. */
export class Reachability {
  readonly logCategory = logger.Category.zukCore;
  readonly logName = 'ZUKCore';
  readonly #session: Session;
  readonly #addresses: Addresses;
  readonly #period: number;
  readonly #silence: Silence;
  readonly #timer = new timerObj('reachableTimer');
  /** How many keep-alives in a row have failed though the address in use answered a ping. */
  #lost = 0;

  constructor(session: Session, addresses: Addresses, period: number) {
    this.#session = session;
    this.#addresses = addresses;
    this.#period = period;
    this.#silence = new Silence(session, addresses);
    this.#timer.setLogger(logger, this.logCategory);
  }

  /** A keep-alive waits for its answer: a phone that changes its network may hear nothing for minutes. Returns what ends this. */
  watchSilence(): () => void {
    return this.#silence.watch(this.#addresses.isRemoteWorker ? 'gate' : 'company', PATIENCE, () =>
      this.#leaveAddress(),
    );
  }

  endSilence(): void {
    this.#silence.end();
  }

  forgetSilence(): void {
    this.#silence.forget();
  }

  /** The web services have answered something. */
  onAnswer(): void {
    this.#lost = 0;
  }

  /**
   * A keep-alive has failed. One address for both is asked only when many have. Where the keep-alive may only have got lost,
   * an address that answers is left only when that goes on.
   */
  connectToAvailableServer(hasFailedLong: boolean, mayBeLost: boolean): void {
    const { server, public: gate } = this.#addresses;
    this.#debug(`connectToAvailableServer() : private server : ${server}, public server : ${gate.server}`);
    if (!server || !gate.server) {
      this.#debug('One of the servers address is empty, so do not try to connect to this one.');
    } else if (server === gate.server && !hasFailedLong) {
      this.#debug(`Do not try to connect public server : ${gate.server}`);
    } else this.#switchBetweenServers(mayBeLost);
  }

  #switchBetweenServers(mayBeLost: boolean): void {
    const { server, public: gate, serverURL, isRemoteWorker } = this.#addresses;
    this.#debug(`switchBetweenServers() : isRemoteWorker : ${isRemoteWorker}, serverURL : ${serverURL}`);
    // The address in use may be called otherwise than the user has typed it. Where both are one, it is asked with and
    // without the gate's credentials.
    const isOne = server === gate.server;
    const leaveUnless = this.#session.whileCurrent((isInUseThere: boolean) => {
      if (isInUseThere) this.#lost++;
      else this.#leaveAddress();
    });
    const mayStay = mayBeLost && !isOne && this.#lost < MOST_LOST;
    const answered = this.#session.whileCurrent((isThere: boolean) => {
      if (!isThere) return;
      if (mayStay) ping(this.#addresses, isRemoteWorker ? 'gate' : 'company', GRACE, leaveUnless);
      else this.#leaveAddress();
    });
    if (!isRemoteWorker || isOne) ping(this.#addresses, 'gate', PING_TIMEOUT, answered);
    if (isRemoteWorker || isOne) ping(this.#addresses, 'company', PING_TIMEOUT, answered);
  }

  /** The server is there at the other address: a fresh start is due. */
  #leaveAddress(): void {
    this.#silence.forget();
    this.#session.hub.send('ZUK.disconnect', {
      code: 'KEEPALIVE_ERROR_PRIVATE_SERVER_AND_PUBLIC_SERVER_REACHABLE',
      comment: `Broken connection sessionId: ${this.#session.sid}`,
    });
  }

  startReachabilityTest(): void {
    this.#timer._setInterval(() => this.doTestReachableServerApi(), this.#period);
  }

  stopReachabilityTest(): void {
    this.#timer._clearInterval();
  }

  /** Asks at the gate, too: the user may be outside the company. */
  @operation()
  doTestReachableServerApi(): void {
    const { baseUrl, public: gate } = this.#addresses;
    let isFound = false;
    const found = () => {
      if (isFound) return;
      isFound = true;
      this.stopReachabilityTest();
      this.#debug('Send msg E_LOGIN_ERROR with code SERVER_REACHABLE');
      const comment = 'The services api server is now reachable';
      this.#session.hub.send('ZUK.login_error', { code: 'SERVER_REACHABLE', comment });
    };
    this.#testApi(baseUrl, found);
    if (this.#addresses.hasPublicAdressInfos()) this.#testApi(secure(gate.server), found, gate);
  }

  #testApi(base: string, found: () => void, credentials?: Credentials): void {
    const url = below(base, `${ZUKPROTOCOL_API_DIR}?_=${Date.now()}`);
    const answered = this.#session.whileCurrent(({ status }: HttpAnswer) => {
      this.#debug(`doTestReachableServerApi() : ${url} has got the status ${status}`);
      if (status >= 200 && status < 300) found();
    });
    const headers = commonHeaders(credentials);
    platform().http.send({ method: 'GET', url, headers, timeout: REACHABLE_TIMEOUT }, answered);
  }

  #debug(line: string): void {
    logger.debug(this.logCategory, line);
  }
}
