import { type AnyEvents, CEventDispatcher } from '../events';

export interface Notice {
  code: string;
  comment: string;
}

/** The payload of each topic. A client adds its own: declare module './hub' { interface Topics { ... } } */
export interface Topics {
  /** Nothing after a login, a notice after a lost session has been replaced. */
  'ZUK.ready': Notice | undefined;
  'ZUK.locators_loaded': { final_urlsTab: { final_url: string; serviceName: string }[] };
  'ZUK.login_in_progress': Notice;
  'ZUK.login_error': Notice & { serverURL?: string };
  'ZUK.login_pwd_change': { code: string };
  'ZUK.service_unavailable': Notice;
  'ZUK.disconnect': Notice;
  /** `cb` is the callback of whoever has logged out: the listener calls it. */
  'ZUK.logout': Partial<Notice> & { cb?: () => void };
  'ZUK.rest_locators_load_failed': { resultCode?: string; comment?: string };
}

/** Where the session with the web services and the client of each service announce their results. */
export class Hub {
  readonly #bus = new CEventDispatcher<AnyEvents>({});

  /** Declares a topic, before its first use. */
  add(topic: keyof Topics): void {
    this.#bus.addEvent(topic);
  }

  /** Returns the handle that ends the listening. */
  listen<K extends keyof Topics>(topic: K, callback: (data: Topics[K]) => void): number | undefined {
    return this.#bus.subscribe(undefined, topic, (data) => {
      callback(data as Topics[K]);
      return true;
    });
  }

  stopListening(topic: keyof Topics, handle: number | undefined): void {
    this.#bus.unsubscribe(topic, handle);
  }

  send<K extends keyof Topics>(topic: K, ...data: undefined extends Topics[K] ? [Topics[K]?] : [Topics[K]]): void {
    this.#bus.dispatch(topic, data);
  }
}
