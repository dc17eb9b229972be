/*
 * Asks for the list of REST services after a short delay, derives one address for each entry of
 * `REST_SERVICES` and hands it to that entry's `setUp`. A failed look-up goes back through
 * `getRESTLocators`, so it waits again before it asks. The caller's callback runs only after a
 * success; when the attempts are used up, a message on the session's hub tells of the failure
 * instead.
 */
import { isRecord } from '../data';
import { logger } from '../logging';
import { guard, operation } from '../operation';
import { type Addresses, below } from './addresses';
import { REST_SERVICES } from './clients';
import type { RestError } from './HTTPProxy';
import type { Session } from './session';
import type { ZUKCore } from './ZUKCore';

/**
 * Milliseconds before each look-up, the first one included.
 */
const REST_DELAY = 300;
const MOST_REST_ATTEMPTS = 4;

/** Finds out where the server's REST services live, once there is a session for them, and sets their clients up. */
export class RestDiscovery {
  readonly logCategory = logger.Category.zukCore;
  readonly logName = 'ZUKCore';
  readonly #core: ZUKCore;
  readonly #session: Session;
  readonly #addresses: Addresses;
  /** Shared by look-ups that overlap. */
  #attempts = 0;

  constructor(core: ZUKCore, session: Session, addresses: Addresses) {
    this.#core = core;
    this.#session = session;
    this.#addresses = addresses;
  }

  /** Everything is looked for anew: earlier attempts no longer count. */
  restart(): void {
    this.#attempts = 0;
  }

  @operation()
  getRESTLocators(onResultSuccess?: () => void): void {
    const ask = () => {
      // Counted when the request leaves, not when it is scheduled.
      this.#attempts++;
      const found = this.#answered('onRESTServicesLocationsResultSuccess', (answer: unknown) =>
        this.#onRestServices(answer, onResultSuccess),
      );
      const failed = this.#answered('onRESTServicesLocationsResultError', (error: RestError) =>
        this.#onRestFailure(error, onResultSuccess),
      );
      this.#core.getApiFwk().getRestSessionLocator(found, failed);
    };
    setTimeout(this.#answered('getRESTLocators', ask), REST_DELAY);
  }

  #onRestServices(answer: unknown, onResultSuccess?: () => void): void {
    // An answer of another shape counts as an empty list, so the set-up still goes through.
    const listed = isRecord(answer) && Array.isArray(answer['services']) ? answer['services'].filter(isRecord) : [];
    const base = below(this.#addresses.serverURL, '/api/rest/');
    // The addresses keep the order of `REST_SERVICES`, as the set-up below pairs them by index. An
    // entry without a name gets a fixed address, and a service that isn't listed gets the bare
    // base.
    const urls = REST_SERVICES.map(({ name }) => {
      if (!name) return `${base}locator/servers`;
      const service = listed.find(({ serviceName }) => serviceName === name);
      return service ? `${base}${service['serviceVersion']}${service['relativeUrl']}` : base;
    });
    // Relies on comLog being the first entry of `REST_SERVICES`. Its absence is only logged.
    if (!urls[0]?.includes('comlog')) {
      logger.warn(
        this.logCategory,
        "onRESTServicesLocationsResultSuccess : /sessions request is success but service name of comLog has not been found !!! Maybe you don't have rights with the provided Application name !",
      );
    }
    logger.debug(this.logCategory, `The REST services have been found after ${this.#attempts} attempts`);
    this.#attempts = 0;
    REST_SERVICES.forEach(({ setUp }, index) => {
      setUp(this.#core, urls[index] as string);
    });
    onResultSuccess?.();
  }

  #onRestFailure({ mdwError }: RestError, onResultSuccess?: () => void): void {
    // With a limit of 4, failures at counts 1 to 3 ask again and the one at 4 gives up.
    if (this.#attempts < MOST_REST_ATTEMPTS) {
      this.getRESTLocators(onResultSuccess);
      return;
    }
    // Lets a later look-up start with all its attempts.
    this.#attempts = 0;
    const { resultCode, comment } = mdwError;
    this.#session.hub.send('ZUK.rest_locators_load_failed', { resultCode, comment });
  }

  /** The step that takes an answer, unless something else has begun by then. */
  #answered<A extends unknown[]>(name: string, step: (...answer: A) => void): (...answer: A) => void {
    return this.#session.whileCurrent(guard(this, name, step));
  }
}
