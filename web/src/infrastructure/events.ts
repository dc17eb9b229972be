import { equals, looselyEqual, serialize } from './data';
import { logger } from './logging';
import { messageOf } from './operation';

/** From event name to the tuple of its arguments. */
export type EventTuples<E> = { [K in keyof E]: unknown[] };

/**
 * Declares an event in a component's table, with the tuple of its arguments: `const EVENTS = { onGone: event<[id: string]>() }`.
 * The table is given to the bus, and its type says what can be dispatched: `class Groups extends CEventDispatcher<typeof EVENTS>`.
 */
export function event<A extends unknown[] = []>(): A {
  // Only the type of this value is used.
  return [] as unknown as A;
}

export type AnyEvents = Record<string, unknown[]>;
/** Argument positions and the values that must stand there; a bare value means the first argument. */
export type EventFilter = Record<number, unknown> | string | number | boolean | undefined | null;

interface DelayOptions {
  key?: string;
  minDelay?: number;
  maxDelay?: number;
  onlyChanges?: boolean;
}

/** The bus on which a subscription was made, as whoever ends it needs it. */
interface Unsubscriber {
  unsubscribe(eventId: string, id: number): void;
}

interface Subscription {
  readonly id: number;
  readonly level: Level;
  readonly thisObj: object | null | undefined;
  // biome-ignore lint/suspicious/noExplicitAny: the bus's own signature has checked the callback
  readonly callback: (...args: any[]) => unknown;
  readonly filter: [number, unknown][] | undefined;
  active: boolean;
}

/** The subscriptions to an event at one priority. */
interface Level {
  /** New subscriptions are added to this list. A removal makes a new list, so that a dispatch can go on with the old one. */
  subscriptions: Subscription[];
  /** How many of the subscriptions have ended. They are removed together, which is quick even for many. */
  ended: number;
}

/** What an ended subscription is filled with until it is removed from its level. */
const ENDED: Partial<Subscription> = { thisObj: undefined, callback: () => true, filter: undefined, active: false };

const HIGHEST = 1;
const USUAL = 5;
const LOWEST = 9;

/** A setting of all buses. With `hide_exceptions` a failing subscriber is logged, and the others still run. */
export const events_config = { hide_exceptions: false };

/** Remembers the subscriptions made on an object's behalf, so that it can drop them all. */
export class CUnsubscribeAll {
  #made: { bus: Unsubscriber; eventId: string; id: number }[] = [];

  __AddSubscribe(bus: Unsubscriber, eventId: string, id: number): void {
    this.#made.push({ bus, eventId, id });
  }

  __Unsubscribe(bus: Unsubscriber, id: number): void {
    const index = this.#made.findIndex((entry) => entry.bus === bus && entry.id === id);
    if (index >= 0) this.#made.splice(index, 1);
  }

  unsubscribeAll(includeChildren?: boolean, visited = new Set<unknown>()): void {
    visited.add(this);
    for (const { bus, eventId, id } of [...this.#made]) bus.unsubscribe(eventId, id);
    this.#made = [];
    if (!includeChildren) return;
    for (const child of Object.values(this)) {
      if (typeof child?.unsubscribeAll === 'function' && !visited.has(child)) child.unsubscribeAll(true, visited);
    }
  }
}

/**
 * The event bus. A component that announces something extends it, with the table of its events:
 * subscribers are called by priority, 1 first, and within one in the order in which they subscribed.
 */
export class CEventDispatcher<E extends EventTuples<E> = AnyEvents> extends CUnsubscribeAll {
  /** For the compiler only: from this type a function that takes any bus knows the events of the one that it is given. */
  declare readonly __events?: E;
  readonly #declared: Set<string>;
  readonly #allowBadSubscribe: boolean;
  /** The subscriptions by event, and then by priority. */
  readonly #levels = new Map<string, (Level | undefined)[]>();
  readonly #subscriptions = new Map<number, Subscription>();
  readonly #bursts = new Map<string, CDelayedAction>();
  #lastId = 0;

  constructor(events: Partial<E>, allowBadSubscribe = false) {
    super();
    this.#declared = new Set(Object.keys(events));
    this.#allowBadSubscribe = allowBadSubscribe;
  }

  addEvent(eventId: string): void {
    this.#declared.add(eventId);
  }

  hasEvent(eventId: string): 0 | 1 {
    return this.#declared.has(eventId) ? 1 : 0;
  }

  eventNames(): string[] {
    return [...this.#declared];
  }

  /** Returns the subscription's id, or undefined when it is refused. The callback returns true when it has succeeded. */
  subscribe<T extends object | null | undefined, K extends keyof E & string>(
    thisObj: T,
    eventId: K,
    callback: (this: T, ...args: E[K]) => unknown,
    paramSearch?: EventFilter,
    priority?: number,
  ): number | undefined {
    if (!this.#declared.has(eventId) && !this.#allowBadSubscribe) {
      const reason = `CEventDispatcher: Invalid subscription to event ${eventId}`;
      log('error', `!! CATCH ERROR in events::subscribe for event ${eventId}, error=${reason}`);
      return undefined;
    }
    const id = ++this.#lastId;
    const levels = this.#levels.get(eventId) ?? [];
    this.#levels.set(eventId, levels);
    const level = levels[priority || USUAL] ?? { subscriptions: [], ended: 0 };
    levels[priority || USUAL] = level;
    const subscription = { id, level, thisObj, callback, filter: readFilter(paramSearch), active: true };
    level.subscriptions.push(subscription);
    this.#subscriptions.set(id, subscription);
    if (hasBookkeeping(thisObj)) thisObj.__AddSubscribe(this, eventId, id);
    return id;
  }

  unsubscribe(eventId: string, id: number | undefined): void {
    const levels = this.#levels.get(eventId);
    if (!levels) {
      log('warn', `??!! unsubscribe is requested ; but for a non existing event , eventId=${eventId}`);
      return;
    }
    const subscription = this.#subscriptions.get(id ?? 0);
    if (!subscription || !levels.includes(subscription.level)) return;
    const { level, thisObj } = subscription;
    this.#subscriptions.delete(subscription.id);
    Object.assign(subscription, ENDED);
    level.ended++;
    if (level.ended * 2 > level.subscriptions.length) {
      level.subscriptions = level.subscriptions.filter(({ active }) => active);
      level.ended = 0;
    }
    if (hasBookkeeping(thisObj)) thisObj.__Unsubscribe(this, subscription.id);
  }

  /** True when every subscriber that was called has returned true; undefined when the event couldn't be dispatched to all. */
  dispatch<K extends keyof E & string>(eventId: K, args?: E[K], delayOptions?: DelayOptions): boolean | undefined {
    if (!this.#declared.has(eventId)) {
      log(
        'warn',
        `The dispatcher object does not have a defined method called : ${eventId}, so it can not be dispatch as an event, no callback will be eval !!! `,
      );
      logFailedDispatch(eventId, `CEventDispatcher: Invalid dispatch for event ${eventId}`);
      return undefined;
    }
    if (delayOptions) {
      this.#coalesce(eventId, args, delayOptions);
      return true;
    }
    const levels = this.#levels.get(eventId);
    if (!levels) return true;
    let succeeded = true;
    for (let level = HIGHEST; level <= LOWEST; level++) {
      const subscriptions = levels[level]?.subscriptions;
      if (!subscriptions) continue;
      // Subscriptions that are added to this level meanwhile don't hear this event.
      const count = subscriptions.length;
      for (let index = 0; index < count; index++) {
        const subscription = subscriptions[index] as Subscription;
        if (!subscription.active || !matches(subscription.filter, args)) continue;
        // The callback is read first, since it may end its own subscription, which empties the record.
        const { callback, thisObj } = subscription;
        try {
          if (!callback.apply(thisObj, args ?? [])) succeeded = false;
        } catch (error) {
          if (!events_config.hide_exceptions) {
            logFailedDispatch(eventId, messageOf(error));
            return undefined;
          }
          const name = typeof callback === 'function' ? callback.name : 'EMPTY';
          log(
            'error',
            `!! CATCH ERROR in events::dispatch - there is an exception into the treatment of a listener of event=${eventId} , exception originator name=${name} , error message=${messageOf(error)}`,
          );
        }
      }
    }
    return succeeded;
  }

  #coalesce<K extends keyof E & string>(eventId: K, args: E[K] | undefined, options: DelayOptions): void {
    const key = eventId + (options.key ?? '');
    let burst = this.#bursts.get(key);
    if (!burst) {
      burst = new CDelayedAction(options, this, (...last) => {
        this.#bursts.delete(key);
        return this.dispatch(eventId, last as E[K]);
      });
      this.#bursts.set(key, burst);
    }
    burst.dispatch(args ?? []);
  }
}

/** Delivers a burst of calls once, with the last arguments. */
export class CDelayedAction {
  readonly _type = 'CDelayedAction';
  readonly #options: DelayOptions;
  readonly #thisObj: object;
  readonly #callback: (...args: unknown[]) => unknown;
  #accepted: unknown;
  #pending: unknown[] | undefined;
  #minTimer: ReturnType<typeof setTimeout> | undefined;
  #maxTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: DelayOptions, thisObj: object, callback: (...args: unknown[]) => unknown) {
    this.#options = options;
    this.#thisObj = thisObj;
    this.#callback = callback;
  }

  dispatch(params: unknown[]): unknown {
    const { minDelay, maxDelay, onlyChanges } = this.#options;
    if (onlyChanges) {
      const data = serialize(params);
      if (this.#accepted !== undefined && equals(data, this.#accepted)) return undefined;
      this.#accepted = data;
    }
    if (!minDelay && !maxDelay) return this.#callback.apply(this.#thisObj, params);
    if (!this.#pending && maxDelay) this.#maxTimer = setTimeout(() => this.#deliver(), maxDelay);
    this.#pending = params;
    if (minDelay) {
      clearTimeout(this.#minTimer);
      this.#minTimer = setTimeout(() => this.#deliver(), minDelay);
    }
    return undefined;
  }

  #deliver(): void {
    clearTimeout(this.#minTimer);
    clearTimeout(this.#maxTimer);
    const params = this.#pending ?? [];
    this.#pending = undefined;
    this.#callback.apply(this.#thisObj, params);
  }
}

/** Copies every member of an object onto another. The operations go on working for the object they were built with. */
export function inherrit(subObj: object, superObj: object): void {
  for (const name of memberNames(superObj)) {
    const member = (superObj as Record<string, unknown>)[name];
    const value = typeof member === 'function' ? member.bind(superObj) : member;
    Object.defineProperty(subObj, name, { value, enumerable: true, configurable: true, writable: true });
  }
}

/** The names of an object's own members and of those that its classes give it. */
export function memberNames(object: object): Set<string> {
  const names = new Set<string>();
  for (let level = object; level && level !== Object.prototype; level = Object.getPrototypeOf(level)) {
    for (const name of Object.getOwnPropertyNames(level)) names.add(name);
  }
  names.delete('constructor');
  return names;
}

function readFilter(paramSearch: EventFilter): [number, unknown][] | undefined {
  if (!paramSearch) return undefined;
  if (typeof paramSearch !== 'object') return [[0, paramSearch]];
  return Object.entries(paramSearch).map(([position, value]) => [Number(position), value]);
}

function matches(filter: [number, unknown][] | undefined, args: unknown[] | undefined): boolean {
  return !filter || (args !== undefined && filter.every(([position, value]) => looselyEqual(args[position], value)));
}

function hasBookkeeping(object: object | null | undefined): object is CUnsubscribeAll {
  return !!object && '__AddSubscribe' in object && '__Unsubscribe' in object;
}

function log(level: 'warn' | 'error', text: string): void {
  logger[level](logger.Category.dispatcher, text);
}

function logFailedDispatch(eventId: string, reason: string): void {
  log('error', `!! CATCH ERROR in events::dispatch for event ${eventId}, error=${reason}`);
  log(
    'error',
    `!! CATCH ERROR in events::dispatch for event ${eventId}, call_stack=${JSON.stringify(logger.getstack())}`,
  );
}
