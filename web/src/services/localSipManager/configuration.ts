import { asWritten, type XmlReader } from '../../infrastructure/formats/xmlReader';
import { logger } from '../../infrastructure/logging';
import { keepPassword } from '../../infrastructure/secrets';
import type { CLocalSipManager } from '.';

/*
 * The file that the server publishes for a softphone's device, as a record of the file's own texts. The phone's form and
 * the desktop's differ. What the values mean is the softphone's affair.
 */

const { firstText, text } = asWritten;

/** What the middleware itself reads of a configuration; the host gets the whole of it. */
export interface SipConfig {
  /** The softphone's account: while it is missing the softphone has no configuration. */
  sipUser: {
    user_name?: string;
    user_domain?: string;
    /** How many calls the softphone can carry at once. */
    sip_max_call?: string | number;
  };
  /** "true" where the device carries video. */
  videoCapability?: string;
  /** Set when the configuration comes from the store, and not from the server. */
  sourceConfig?: 'LOCAL_STORAGE';
}

const PASSWORD = /password$/i;

/** A configuration as the log may have it: without the passwords. */
export function shown(config: SipConfig, indent?: string): string {
  return JSON.stringify(config, (name, value) => (PASSWORD.test(name) ? undefined : value), indent);
}

/** Hands a configuration to the host, whole. */
export function publish(
  manager: CLocalSipManager,
  event: 'onLocalSipMgr_SIPConfigurationLoaded' | 'onLocalSipMgr_SIPConfigurationLoadedMobileAndroid',
  config: SipConfig,
): void {
  for (const section of Object.values(config)) {
    for (const [name, value] of Object.entries(section ?? {})) if (PASSWORD.test(name)) keepPassword(value);
  }
  const place = `localSipMgr_EVENT::${logger.getFunctionName()}()`;
  manager.announce(event, [config], () => `${place} : Publish event ${event} with data=${shown(config)}`);
}

/** Hears of what a file lacks. */
export type OnMissing = (path: string) => void;

type Readers<N extends string, T> = { [K in N]: XmlReader<T> };

/** Members with the texts of the elements whose names they bear. */
export function same<N extends string>(...names: N[]): Readers<N, string> {
  return Object.fromEntries(names.map((name) => [name, text(name)])) as Readers<N, string>;
}

/** Members with the first texts of their elements: from the member's name to the element's. */
export function firstTexts<N extends string>(elements: Readonly<Record<N, string>>): Readers<N, string | undefined> {
  const members = Object.entries<string>(elements).map(([member, element]) => [member, firstText(element)]);
  return Object.fromEntries(members);
}

/** The text, or nothing when it is empty. */
export const textIfAny =
  (name: string): XmlReader<string | undefined> =>
  (scope) =>
    text(name)(scope) || undefined;

/** A reader for each name of the record: the element's text, or nothing when it is empty. */
export function textsIfAny<N extends string>(names: Readonly<Record<N, unknown>>): Readers<N, string | undefined> {
  const members = Object.keys(names).map((name) => [name, textIfAny(name)]);
  return Object.fromEntries(members);
}

/** The element's text, or "DEFAULT" without one: the softphone then uses its own value. */
export const orDefault =
  (name: string): XmlReader<string> =>
  (scope) =>
    firstText(name)(scope) ?? 'DEFAULT';

/** Lets `missing` hear of each wanted member that a record lacks: from the member's name to the path in the file. */
export function check<T extends object>(
  read: T,
  wanted: { readonly [K in keyof T]?: string },
  missing: OnMissing,
): void {
  for (const [member, path] of Object.entries(wanted)) {
    if (read[member as keyof T] === undefined) missing(`${path} value`);
  }
}

/** Checks each entry of a list like `check`, and that it has any. `pathOf` gives the path of an element in an entry. */
export function checkList<T extends object>(
  entries: readonly T[],
  path: string,
  wanted: { readonly [K in keyof T]?: string },
  missing: OnMissing,
  pathOf = (element: string, index: number) => `${path}[${index}].${element}`,
): void {
  if (!entries.length) missing(`${path} values`);
  for (const [index, entry] of entries.entries()) {
    const paths = Object.entries(wanted).map(([member, element]) => [member, pathOf(element as string, index)]);
    check(entry, Object.fromEntries(paths), missing);
  }
}
