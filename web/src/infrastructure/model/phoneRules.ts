import type { XmlDocument } from '../../platform';
import { find, textOf } from '../formats/xmlReader';
import { logger } from '../logging';
import { messageOf } from '../operation';
import { type CQORServer, hear } from '../server';
import { askConferencing } from './conferencing';

interface Rule {
  readonly pattern: RegExp;
  readonly replacement: string;
}

interface DialPrefix {
  intl?: string;
  natl?: string;
  country?: string;
}

/** How the session server wants numbers to be dialled from the user's site. */
export class CPhoneRules {
  dialPrefix: DialPrefix = {};
  #rules: readonly Rule[] = [];
  readonly #server: CQORServer | undefined;

  constructor(server?: CQORServer) {
    this.#server = server;
    hear(this, server, {
      InitPhoneParams: (intl, natl, country, ...rules) => {
        this.dialPrefix = { intl, natl, country };
        this.#rules = readRules(everyOther(rules, 0), everyOther(rules, 1));
      },
    });
    server?.user.onReplaced(this, () => {
      this.dialPrefix = {};
      this.#rules = [];
    });
  }

  get logCategory(): string {
    return logger.Category.localUser;
  }

  /** The number to dial. Without rules it is the number as given; with rules it is undefined when none accepts the number. */
  apply(phone: string | undefined): string | undefined {
    if (!phone) return undefined;
    if (!this.isLoaded()) return phone;
    const rule = this.#rules.find(({ pattern }) => pattern.test(phone));
    return rule && phone.replace(rule.pattern, rule.replacement);
  }

  isLoaded(): boolean {
    return this.#rules.length > 0;
  }

  /** Calls back once the rules are there, or once it is clear that none come. */
  load(callback: (rules: CPhoneRules) => void): void {
    if (this.isLoaded() || !this.#server) {
      callback(this);
      return;
    }
    askConferencing(this.#server, 'bix', { settings: 'global;phone' }, rulesIn, (answer) => {
      // The pipe may have brought newer rules meanwhile.
      if ('data' in answer && answer.data && !this.isLoaded()) this.#rules = answer.data;
      callback(this);
    });
  }
}

/** The rules in an answer. Each pattern there stands between two delimiters, as in "/^0/". */
function rulesIn(answer: XmlDocument): readonly Rule[] {
  const patterns = find('match', answer).map((match) => textOf(match).slice(1, -1));
  return readRules(patterns, find('replace', answer).map(textOf));
}

/** A pattern that can't be read is left out with its replacement. */
function readRules(patterns: readonly string[], replacements: readonly string[]): readonly Rule[] {
  return patterns.flatMap((text, index) => {
    try {
      return [{ pattern: new RegExp(text), replacement: replacements[index] ?? '' }];
    } catch (error) {
      logger.warn(logger.Category.localUser, `A dial rule is left out: ${messageOf(error)}`);
      return [];
    }
  });
}

function everyOther(texts: readonly string[], from: 0 | 1): string[] {
  return texts.filter((_text, index) => index % 2 === from);
}

/** A phone, a location or a device of the signed-in user. */
export class CPhoneNumber {
  /** The kind of a device. */
  subtype: string | undefined;

  constructor(
    readonly id: string | undefined,
    readonly phone: string | undefined,
    readonly label: string | undefined,
    /** "QAD" for a phone of the session server, "ZUK_location" and "ZUK_device" for those of the web services. */
    readonly type: 'QAD' | 'ZUK_location' | 'ZUK_device',
    /** Whether the user may not change the phone. */
    readonly locked: number | boolean,
  ) {}

  isEqual(other: CPhoneNumber): boolean {
    return this.id === other.id && this.phone === other.phone;
  }
}
