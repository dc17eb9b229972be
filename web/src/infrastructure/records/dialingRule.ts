import { unlessEmpty } from '../formats/reader';
import { list, record, text, within, type XmlReader } from '../formats/xmlReader';

/** How the user's call server tells inside numbers from outside ones. Every value is the server's text. */
export interface DialingRule {
  countryCode?: string;
  areaCode?: string;
  /** The digits that open an outside line. */
  externalPrefix?: string;
  /** The web services don't tell this one: the participants manager adds the session server's. */
  internationalPrefix?: string;
  externalPrefixRule: {
    /** Shorter numbers are inside numbers. */
    minNumberLength?: string;
    /** Numbers that begin with one of these are inside numbers, too. `length` has no effect. */
    exceptions?: { begin: string; length: string }[];
  };
}

const filled =
  (name: string): XmlReader<string | undefined> =>
  (scope) =>
    text(name)(scope) || undefined;

export const readDialingRule = record<DialingRule>({
  countryCode: within('dialingRule', filled('countryCode')),
  areaCode: within('dialingRule', filled('areaCode')),
  externalPrefix: within('dialingRule', filled('externalPrefix')),
  externalPrefixRule: record<DialingRule['externalPrefixRule']>({
    minNumberLength: within('externalPrefixRule', filled('minNumberLength')),
    exceptions: unlessEmpty(list('exceptions', record({ begin: text('begin'), length: text('length') }))),
  }),
});
