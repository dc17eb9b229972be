import { logger } from '../logging';
import type { ServiceError } from '../outcome';
import type { Topics } from '../ZUK/hub';
import type { ZUKCore } from '../ZUK/ZUKCore';
import type { Frame } from './frame';

/**
 * An operation of the web services' facade (`CZUKProtocol`) is a row: what it does, and whether it needs a session.
 * Each kind below turns a row into a member of the facade, which it gets with the member's name.
 */
export type Member<A extends unknown[], R> = (facade: Frame, name: string) => (...args: A) => R;

/** How an operation is carried out, mostly by one call of a client. */
export type Road<A extends unknown[], R = unknown> = (core: ZUKCore, ...args: A) => R;

/** Keeps the compiler from inferring arguments here: only the road tells them. `NoInfer` doesn't work for a parameter list. */
type Later<A> = [A][A extends unknown ? 0 : never];

interface Options<A extends unknown[], E extends unknown[]> {
  /** What the caller's callback gets when the operation is refused. Without it the refusal is only logged. */
  readonly refused?: (error: ServiceError, ...args: A) => E;
  /** The operation's name in the log lines about its session, if it isn't its own. */
  readonly callee?: string;
  /** The operation's name in the text of a refusal; false leaves the text out. */
  readonly step?: string | false;
}

export const asFirst = (error: ServiceError): [ServiceError] => [error];
export const asSecond = (error: ServiceError): [undefined, ServiceError] => [undefined, error];

/** The arguments of an operation whose callback gets the refusal `E` where it expects an answer. */
type Refusable<A extends unknown[], E extends unknown[]> = [E] extends [never]
  ? A
  : { [I in keyof A]: A[I] extends infer F ? (F extends (...answer: infer P) => void ? Callback<P, E> : F) : never };
type Callback<P extends unknown[], E extends unknown[]> = (
  ...answer: { [I in keyof P]: P[I] | (I extends keyof E ? E[I] : undefined) }
) => void;

/** Needs a session: a lost one is replaced first, and without one the operation is refused. */
export function gated<A extends unknown[], E extends [] | unknown[] = never>(
  road: Road<A>,
  { refused, callee, step }: Options<Later<A>, E> = {},
): Member<Refusable<A, E>, void> {
  return (facade, name) =>
    (...given) => {
      const args = given as unknown[] as A;
      facade.callZukMethod(callee ?? name, () => {
        const core = connectedCore(facade, callee ?? name);
        if (core) {
          road(core, ...args);
          return;
        }
        const error = step === false ? undefined : refuse(step ?? `${name}_callback`);
        const callback = args.find((arg) => typeof arg === 'function');
        if (error && refused) callback?.(...refused(error, ...args));
      });
    };
}

/** Checks the arguments before the session. If `look` returns false the operation does nothing. */
export function preceded<A extends unknown[]>(
  member: Member<A, void>,
  look: (...args: Later<A>) => unknown,
): Member<A, void> {
  return (facade, name) => {
    const operation = member(facade, name);
    return (...args) => {
      if (look(...args) !== false) operation(...args);
    };
  };
}

/** Returns its result at once; without a session it returns undefined. */
export function connected<A extends unknown[], R>(road: Road<A, R>): Member<A, R | undefined> {
  return (facade, name) =>
    (...args) => {
      const core = connectedCore(facade, name);
      if (core) return road(core, ...args);
      refuse(name);
      return undefined;
    };
}

/** Works without a session, too. Before the web services have been started it does nothing. */
export function withCore<A extends unknown[], R>(road: Road<A, R>): Member<A, R | undefined> {
  return (facade) =>
    (...args) => {
      const core = facade.getCore();
      return core && road(core, ...args);
    };
}

/** Works without a session, too. Before the web services have been started it logs an error. */
export function needingCore<A extends unknown[], R>(road: Road<A, R>): Member<A, R | undefined> {
  return (facade, name) => {
    const member = withCore(road)(facade, name);
    return (...args) => {
      if (!facade.getCore()) logError(`ERROR in CZUKProtocol::${name} : zukCore null!`);
      return member(...args);
    };
  };
}

/** For each operation of a client the `Road` that calls it. */
type Roads<C> = { readonly [M in keyof C]: C[M] extends (...args: infer A) => infer R ? Road<A, R> : never };

/** Gives a `Road` for each operation of a client. The client is looked up at each call, since it may be replaced. */
export function client<C extends object>(clientOf: (core: ZUKCore) => C): Roads<C> {
  const road =
    (operation: string): Road<never[]> =>
    (core, ...args) =>
      (clientOf(core) as Record<string, (...args: never[]) => unknown>)[operation]!(...args);
  return new Proxy({}, { get: (_, operation) => road(String(operation)) }) as Roads<C>;
}

/** Chooses between two roads by the server's version, at each call. Without an older road older servers aren't asked. */
function since(isNewer: (core: ZUKCore) => boolean) {
  return <A extends unknown[], N, O>(newer: Road<A, N>, older?: Road<Later<A>, O>): Road<A, N | O | undefined> =>
    (core, ...args) =>
      (isNewer(core) ? newer : older)?.(core, ...args);
}

export const sinceApi8 = since((core) => core.isVersionIsSuperiorOrEqualsToVersion8());
export const sinceApi8_02 = since((core) => core.isVersionIsSuperiorOrEqualsToVersion8_02());
export const sinceApi8_1 = since((core) => core.isVersionIsSuperiorOrEqualsToVersion8_1());
export const sinceProduct11 = since((core) => core.isKVserverVersionSuperiorOrEqualToVersion(11));

/** Calls back for the owner whenever the topic is announced. Returns the id that ends the subscription. */
export function listenTo<K extends keyof Topics>(topic: K) {
  return (core: ZUKCore, owner: unknown, callback: (data: Topics[K]) => void) =>
    core.getHub().listen(topic, (data) => callback.call(owner, data));
}

/** Listens to several topics, with a callback for each. These subscriptions are never ended. */
export function listenForGood<T extends (keyof Topics)[]>(...topics: T) {
  return (core: ZUKCore, owner: unknown, ...callbacks: { [I in keyof T]: (data: Topics[T[I]]) => void }): void => {
    for (const [index, topic] of topics.entries())
      listenTo(topic)(core, owner, (data) => callbacks[index]?.call(owner, data));
  };
}

/** Logs why an operation can't be carried out; gives what its caller is told. */
export function refuse(step: string, reason = ' : ZUK Not Connected!'): ServiceError {
  const comment = `ERROR in CZUKProtocol::${step}${reason}`;
  logError(comment);
  return { resultCode: 'ZukMdwError', comment };
}

function connectedCore(facade: Frame, callee: string): ZUKCore | undefined {
  return facade.isZukConnected(callee) ? facade.getCore() : undefined;
}

function logError(line: string): void {
  logger.error(logger.Category.zukProtocol, line);
}
