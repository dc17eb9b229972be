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

/** From the name of the element that tells what happened to what is announced of it. */
export type Family = Readonly<Record<string, Decoder<XmlElement>>>;

/** The same for JSON, by `eventName`. */
export type JsonFamily = Readonly<Record<string, Decoder<unknown>>>;

type WithOneArgument = { [K in keyof JebEvents]: JebEvents[K] extends [unknown] ? K : never }[keyof JebEvents];

/** One event, whose argument is what the reader gives. */
export function announces<K extends WithOneArgument>(event: K, read: XmlReader<JebEvents[K][0]>): Decoder<XmlElement> {
  return (element) => [[event, read(element)] as Announcement];
}

/** The usual case: events that are announced under the names that the server gives them. */
export function asNamed(readers: { readonly [K in WithOneArgument]?: XmlReader<JebEvents[K][0]> }): Family {
  const rows = Object.entries(readers) as [WithOneArgument, XmlReader<never>][];
  return Object.fromEntries(rows.map(([event, read]) => [event, announces(event, read)]));
}
