import type { XmlElement } from '../../platform';
import type { XmlReader } from '../formats/xmlReader';
import type { JebEvents } from './events';

/**
 * What has to be known of server and user to read the events that the web services push. Until it is known, the server
 * counts as an old one.
 */
export interface WebServices {
  isVersionIsSuperiorOrEqualsToVersion8(): boolean | undefined;
  isVersionIsSuperiorOrEqualsToVersion8_1(): boolean | undefined;
  isKVserverVersionSuperiorOrEqualToVersion11(): boolean | undefined;
  isPyxUser(): boolean;
  getZUKUserInfos(): { readonly loginName?: string } | undefined;
}

/** An event to dispatch, with its arguments. */
export type Announcement = { [K in keyof JebEvents]: [event: K, ...args: JebEvents[K]] }[keyof JebEvents];

type Decoder<S> = (event: S, services?: WebServices) => Announcement[];

/** For each element that tells what has happened, by its name, the reader that gives what is announced. */
export type Family = Readonly<Record<string, Decoder<XmlElement>>>;

/** For events in JSON: the readers by `eventName`. */
export type JsonFamily = Readonly<Record<string, Decoder<unknown>>>;

type WithOneArgument = { [K in keyof JebEvents]: JebEvents[K] extends [unknown] ? K : never }[keyof JebEvents];

/** Announces one event, whose argument is what the reader gives. */
export function announces<K extends WithOneArgument>(event: K, read: XmlReader<JebEvents[K][0]>): Decoder<XmlElement> {
  return (element) => [[event, read(element)] as Announcement];
}

/** A family whose events are announced under the names that the server gives them. */
export function asNamed(readers: { readonly [K in WithOneArgument]?: XmlReader<JebEvents[K][0]> }): Family {
  const rows = Object.entries(readers) as [WithOneArgument, XmlReader<never>][];
  return Object.fromEntries(rows.map(([event, read]) => [event, announces(event, read)]));
}
