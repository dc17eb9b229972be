import { platform, type XmlDocument } from '../../platform';
import { logger } from '../logging';
import { messageOf } from '../operation';
import type { WebServices } from './family';

type Payload = { readonly xml: XmlDocument } | { readonly json: unknown };
type Form = 'json' | 'xml';

interface Kind {
  /** Any of them in a payload's text makes it one of this kind; the first kind that matches decides. */
  readonly names: RegExp;
  readonly form: Form;
  /** Tells the servers that send this kind of event as JSON, the others as XML. None do without it. */
  readonly asJson?: keyof WebServices & `is${string}`;
  /** The log's name for the events whose XML form newer servers go on sending. */
  readonly repeated?: string;
}

const KINDS: readonly Kind[] = [
  {
    names: /OnRouting(StateChanged|ProfilesChanged|ManagementFailed)/,
    form: 'json',
    asJson: 'isVersionIsSuperiorOrEqualsToVersion8_1',
  },
  {
    names: /OnComRecord(Created|Modified|sDeleted|sAck|sUnAck)/,
    form: 'json',
    asJson: 'isVersionIsSuperiorOrEqualsToVersion8',
  },
  {
    names: /OnGroup(Created|Removed|Modified)/,
    form: 'json',
    asJson: 'isKVserverVersionSuperiorOrEqualToVersion11',
  },
  { names: /OnSupervisedUpdated/, form: 'json' },
  {
    names: /onRouting(StateChanged|ProfilesChanged|ManagementFailed)/,
    form: 'xml',
    asJson: 'isVersionIsSuperiorOrEqualsToVersion8_1',
    repeated: 'Routing',
  },
  {
    names: /onCallRecord(sDeleted|Created|sAck|sUnAck)/,
    form: 'xml',
    asJson: 'isVersionIsSuperiorOrEqualsToVersion8',
    repeated: 'Call Log',
  },
];

/** Parses a pushed text in the form that this server's events have, or gives nothing when it isn't to be read. */
export function parsePayload(text: string, services: WebServices | undefined): Payload | undefined {
  const category = logger.Category.jebEvents;
  try {
    const form = formOf(text, services);
    if (form === 'json') return { json: JSON.parse(text) };
    return form && { xml: parseXml(text) };
  } catch (error) {
    logger.warn(category, `JebEvent parse error: ${messageOf(error)}`);
  }
  const repaired = xmlDocpreParsingAmpersand(text);
  if (repaired === text) return undefined;
  logger.info(category, 'JebEvent xml corrected to avoid parsing error of character Ampersand');
  try {
    return { xml: parseXml(repaired) };
  } catch (error) {
    logger.error(category, `!!! CATCH Error : JebEvent parse error BIS (STOP PARSING): ${messageOf(error)}`);
    return undefined;
  }
}

function formOf(text: string, services: WebServices | undefined): Form | undefined {
  const kind = KINDS.find(({ names }) => names.test(text));
  if (!kind) return 'xml';
  const asJson = !!kind.asJson && services?.[kind.asJson]() === true;
  if (asJson === (kind.form === 'json')) return kind.form;
  if (kind.repeated) {
    logger.info(
      logger.Category.jebEvents,
      `Subscribe of JebEvent (${kind.repeated} part) : This event has been already treated with JSON format ! => Do nothing !`,
    );
  }
  return undefined;
}

function parseXml(text: string): XmlDocument {
  const { document, error } = platform().parseXml(text);
  if (error !== undefined) throw new Error(error);
  return document;
}

/** Escapes every "&" but those that a ";" follows as the fourth character, as in "&amp;". */
export function xmlDocpreParsingAmpersand(text: string): string {
  const pieces = text.split('&');
  // From the end, since an escape changes what an earlier "&" is followed by.
  let next = '';
  for (let index = pieces.length - 1; index > 0; index--) {
    const piece = pieces[index] as string;
    next = (piece.slice(0, 4) + next).slice(0, 4);
    if (/^.{3}[^;]/.test(next)) {
      pieces[index] = `amp;${piece}`;
      next = 'amp;';
    }
    next = `&${next}`;
  }
  return pieces.join('&');
}
