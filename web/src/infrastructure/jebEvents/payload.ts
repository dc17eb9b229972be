import type { XmlDocument } from '../../platform';
import { documentOf } from '../formats/xmlReader';
import { logger } from '../logging';
import { messageOf } from '../operation';
import type { WebServices } from './family';

type Payload = { readonly xml: XmlDocument } | { readonly json: unknown };
type Form = 'json' | 'xml';

/** Tells the servers that send a kind of event as JSON. */
type SendsJson = (services: WebServices) => boolean | undefined;

const fromApi8: SendsJson = (services) => services.isVersionIsSuperiorOrEqualsToVersion8();
const fromApi8_1: SendsJson = (services) => services.isVersionIsSuperiorOrEqualsToVersion8_1();
const fromProduct11: SendsJson = (services) => services.isKVserverVersionSuperiorOrEqualToVersion11();

/**
 * The kinds of event that not every server sends in the same form, by the names that their texts hold: the first match
 * decides. One that comes in the other form is dropped, since the server sends it in both.
 */
const KINDS: readonly {
  readonly names: RegExp;
  readonly form: Form;
  /** Without it no server sends this kind as JSON. */
  readonly sendsJson?: SendsJson;
  /** The log's word for XML events that the server sends as JSON too. */
  readonly part?: string;
}[] = [
  { names: /OnRouting(StateChanged|ProfilesChanged|ManagementFailed)/, form: 'json', sendsJson: fromApi8_1 },
  { names: /OnComRecord(Created|Modified|sDeleted|sAck|sUnAck)/, form: 'json', sendsJson: fromApi8 },
  { names: /OnGroup(Created|Removed|Modified)/, form: 'json', sendsJson: fromProduct11 },
  { names: /OnSupervisedUpdated/, form: 'json' },
  {
    names: /onRouting(StateChanged|ProfilesChanged|ManagementFailed)/,
    form: 'xml',
    sendsJson: fromApi8_1,
    part: 'Routing',
  },
  { names: /onCallRecord(Created|sDeleted|sAck|sUnAck)/, form: 'xml', sendsJson: fromApi8, part: 'Call Log' },
];

/** Parses a pushed text in the form that this server's events have, or gives nothing when it isn't to be read. */
export function parsePayload(text: string, services: WebServices | undefined): Payload | undefined {
  const category = logger.Category.jebEvents;
  try {
    const form = formOf(text, services);
    if (form === 'json') return { json: JSON.parse(text) };
    return form && { xml: documentOf(text) };
  } catch (error) {
    logger.warn(category, `JebEvent parse error: ${messageOf(error)}`);
  }
  const repaired = xmlDocpreParsingAmpersand(text);
  if (repaired === text) return undefined;
  logger.info(category, 'JebEvent xml corrected to avoid parsing error of character Ampersand');
  try {
    return { xml: documentOf(repaired) };
  } catch (error) {
    logger.error(category, `!!! CATCH Error : JebEvent parse error BIS (STOP PARSING): ${messageOf(error)}`);
    return undefined;
  }
}

function formOf(text: string, services: WebServices | undefined): Form | undefined {
  const kind = KINDS.find(({ names }) => names.test(text));
  if (!kind) return 'xml';
  const { form, sendsJson, part } = kind;
  const expected = services && sendsJson?.(services) ? 'json' : 'xml';
  if (form === expected) return form;
  if (part) {
    logger.info(
      logger.Category.jebEvents,
      `Subscribe of JebEvent (${part} part) : This event has been already treated with JSON format ! => Do nothing !`,
    );
  }
  return undefined;
}

/** Escapes every "&" but those that a ";" follows as the fourth character, as in "&amp;". */
export function xmlDocpreParsingAmpersand(text: string): string {
  const pieces = text.split('&');
  // From the end, since escaping an "&" changes the characters that follow the one before it.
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
