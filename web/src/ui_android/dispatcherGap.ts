import { isObject, serialize } from '../infrastructure/data';
import type { EventFilter } from '../infrastructure/events';
import { logger } from '../infrastructure/logging';
import { platform } from '../platform';
import { MockManager } from '../services/mockManager';
import { resolvePath } from './objectPath';

/** A further subscription that each occurrence of an event makes, on an object that the event may name. */
interface ChainElement {
  obj: object | string;
  /** "none": the path starts at the event's arguments; else at the root. */
  scope?: string;
  eventName: string;
  paramSearch?: EventFilter;
  chain?: Chain;
}

/** The host may pass null for no chain. */
type Chain = readonly ChainElement[] | null;

interface Bus {
  subscribe(
    thisObj: object,
    eventId: string,
    callback: (...args: unknown[]) => unknown,
    paramSearch?: EventFilter,
  ): number | undefined;
}

/** The event bridge: forwards every event that the host subscribed to. */
export class CDispatcherGap {
  readonly #start: { readonly i18n?: object };
  readonly #root: object;
  readonly #component: string;
  #lastId = 1;

  constructor(start: { readonly i18n?: object }, root: object, component: string) {
    this.#start = start;
    this.#root = root;
    this.#component = component;
    const { init } = logger.Category;
    logger.info(init, `CDispatcherGap creation is running .....${component}`);
    const { host } = platform();
    if (host) {
      host.whenReady(() => {
        host.register(component, this);
        logger.info(init, `${component} is now declared`);
      });
    } else logger.warn(init, `DispatcherGap: the host bridge is not available for ${component}`);
  }

  /** True when the subscription was made. */
  subscribe(obj: object | string, eventName: string, paramSearch?: EventFilter, chain?: Chain): boolean {
    let target: unknown = obj;
    if (typeof obj === 'string') {
      logger.info(logger.Category.init, `CDispatcherGap::subscribe(${obj}, ${eventName})`);
      target = resolvePath(obj, this.#root);
      if (!isObject(target)) return refuse(obj);
    }
    const bus = target as Bus | undefined;
    if (typeof bus?.subscribe !== 'function' || !platform().host) {
      warn(`CDispatcherGap::subscribe() object doesn't support subscribe for event ${eventName}`);
      return false;
    }
    const forward = (...args: unknown[]) => this.#forward(eventName, args, chain);
    // A mock takes the call with a warning of its own, and nothing ever comes of it.
    return bus.subscribe(this, eventName, forward, paramSearch) !== undefined || bus instanceof MockManager;
  }

  getRoot(): object {
    return this.#root;
  }

  getI18n(): object | undefined {
    return this.#start.i18n;
  }

  #forward(name: string, args: unknown[], chain: Chain | undefined): boolean {
    this.#lastId++;
    const data = JSON.stringify(serialize(args));
    platform().host?.notify(`${this.#component}.dispatcherEvent`, { id: this.#lastId, name, data });
    for (const { obj, scope, eventName, paramSearch, chain: further } of chain ?? []) {
      const found = typeof obj === 'string' ? resolvePath(obj, this.#root, args, scope === 'none') : obj;
      if (isObject(found)) this.subscribe(found, eventName, paramSearch, further);
      else {
        warn(`CDispatcherGap::subscribe() Chain event failed - ${obj}`);
        refuse(obj);
      }
    }
    return true;
  }
}

function refuse(path: unknown): false {
  warn(`CDispatcherGap::subscribe() unknown object - ${path}`);
  return false;
}

function warn(text: string): void {
  logger.warn(logger.Category.init, text);
}
