/*
 * Turns calls for the user's profile and rights into SOAP requests and their answers into records
 * of texts by name. The two reads share one path, which differs by the action and the element that
 * is read from the answer. An update first translates the caller's keys into the server's names,
 * leaving out the rest, and then sends what remains in one request.
 */
import { type KeyedRecord, keyedRecord } from '../data';
import { nothing } from '../formats/reader';
import { list, record, text, type XmlReader } from '../formats/xmlReader';
import { el, type SOAPObject } from '../formats/xmlWriter';
import { logger } from '../logging';
import type { Outcome, ServiceError } from '../outcome';
import { SoapClient } from './soapClient';
import { ranksAbove } from './versions';
import { XAB } from './XAB';

/** What can be changed of a profile, with the server's names. */
const CHANGEABLE = new Map([
  ['colleague_number', 'COLLEAGUE_NUMBER'],
  ['fax_number', 'FAX_NUMBER'],
  ['home_number', 'HOME_NUMBER'],
  ['private_mobile_number', 'PRIVATE_MOBILE_NUMBER'],
  ['companyMobile', 'PROFESSIONAL_MOBILE_NUMBER'],
  ['gui_language', 'GUI_LANGUAGE'],
  ['tui_language', 'TUI_LANGUAGE'],
  ['nickname', 'NICKNAME'],
  ['clir_mode', 'CLIR_MODE'],
]);
/**
 * Known keys that an update refuses with a warning, whereas other keys are merely logged as
 * unknown.
 */
const READ_ONLY = new Set(['private_photo_url', 'public_photo_url']);

/** Gets the texts by the server's names for them. */
type TextsCallback = (texts: KeyedRecord<string>, error?: ServiceError) => void;

/** Reads and changes the signed-in user's profile, and reads his rights. Not every server offers this. */
export class ZUKUserProfile extends SoapClient {
  constructor() {
    super({
      name: 'ZukUserProfile',
      // Versions below 8.1 get the older namespace, 8.1 itself the newer one. A missing version is
      // compared as an empty text.
      namespace: (version = '') =>
        `/ruv/ns/${ranksAbove('8.1', version) ? '2012/09/29' : '2013/02/04'}/zuk/userProfileServiceSchema`,
    });
  }

  /**
   * Tells that the client is attached to a core, not that a session is open.
   */
  isSetup(): boolean {
    return !!this.core;
  }

  getRights(callback?: TextsCallback): void {
    this.#read('getRights', 'right', callback);
  }

  getProfile(callback?: TextsCallback): void {
    this.#read('getProfile', 'attribute', callback);
  }

  /** What can't be changed isn't sent. */
  updateProfile(
    profile: Readonly<Record<string, string>>,
    callback?: (error: ServiceError | undefined, requestId: string | undefined) => void,
    requestId?: string,
  ): void {
    // Keyed by the caller's names: the values form the request, and the whole record goes to
    // `call` as an option.
    const changes: Record<string, SOAPObject> = {};
    for (const [key, value] of Object.entries(profile)) {
      // A Map finds its own entries alone, so a key such as `constructor` gives nothing. Testing
      // the name and not the value lets an empty text through, which empties the attribute.
      const name = CHANGEABLE.get(key);
      if (name) {
        XAB.log(`ZUKUserProfile::updateProfile : ${key} (${name}) = ${value}`);
        changes[`profile ${key}`] = el('attribute', { name, value });
        continue;
      }
      const place = `ZUKUserProfile::updateProfile : ${key}`;
      if (READ_ONLY.has(key)) logger.warn(logger.Category.zukProtocol, `${place} can't be changed`);
      else XAB.log(`${place} is unknown`);
    }
    // The request id comes back unchanged on success and on failure, so the caller can match the
    // answer to its update.
    const done = (outcome: Outcome<unknown>) => callback?.(outcome.ok ? undefined : outcome.error, requestId);
    // Sent even when no change is left, so the callback gets the server's outcome in that case
    // too.
    this.call('updateProfile', Object.values(changes), nothing, done, { changes });
  }

  /**
   * A failure gives an empty record ahead of the error, so a callback can look up texts without
   * testing for a missing record.
   */
  #read(action: string, element: string, callback?: TextsCallback): void {
    this.call(action, undefined, textsByName(element), (outcome) => {
      if (outcome.ok) callback?.(outcome.value);
      else callback?.(keyedRecord(), outcome.error);
    });
  }
}

/** Of texts with one name the last one counts; those without a name don't. */
function textsByName(element: string): XmlReader<KeyedRecord<string>> {
  const read = list(element, record({ name: text('name'), value: text('value') }));
  return (answer) => {
    const texts = keyedRecord<string>();
    // Runs in the order of the answer: A with 1 and later A with 4 leaves 4.
    for (const { name, value } of read(answer)) if (name) texts[name] = value;
    return texts;
  };
}
