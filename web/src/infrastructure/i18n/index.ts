import { platform } from '../../platform';
import { keyedRecord } from '../data';
import { CEventDispatcher, event } from '../events';
import { logger } from '../logging';
import { operation } from '../operation';
import { Undertaking } from '../undertaking';
import { loadBundle, type Texts } from './bundles';

export type { Texts };

const EVENTS = { onI18NLangChanged: event<[lang: string]>() };

/** English whose texts are marked, so that a tester sees which ones come from the dictionary. */
const TEST_LANGUAGE = 'test';

/** Stands in a text for a value that is missing. No text has this character. */
const MISSING = '\uffff';

/** The texts of a front end, in its user's language. */
export class CQORi18n extends CEventDispatcher<typeof EVENTS> {
  /** The language asked for last. Until its texts have come, those of the language before stay in use. */
  #currentlang = '';
  #currentDico: Texts | undefined;
  #modeTestLanguage = false;
  #didFirstDispatch = false;
  readonly #load = new Undertaking();

  constructor() {
    super(EVENTS);
    logger.info(this.logCategory, 'Starting of CQORi18n');
  }

  get logCategory(): string {
    return logger.Category.i18n;
  }

  /** Loads the texts of a language, and says when they have come. Of several the language asked for last counts. */
  @operation('lang', 'noDispatch')
  setLang(lang?: string, noDispatch = false): void {
    logger.info(this.logCategory, `set lang ${lang}`);
    if (this.#currentDico && this.isAlreadyCurrentLang(lang)) {
      if (!noDispatch && !this.#didFirstDispatch) this.#announce();
      return;
    }
    this.#modeTestLanguage = lang === TEST_LANGUAGE;
    this.#currentlang = this.#modeTestLanguage ? 'en' : (lang ?? '');
    this.#load.begin();
    const loaded = this.#load.whileCurrent((texts: Texts) => {
      this.#currentDico = texts;
      if (!noDispatch) this.#announce();
    });
    loadBundle('dictionary', this.#currentlang, loaded);
  }

  isAlreadyCurrentLang(lang: string | undefined): boolean {
    return lang === this.#currentlang;
  }

  /**
   * The text of a key; "" before there are any texts. With values it is filled in: "*caller* calls[ from *number*]" has
   * a part that goes when its value is missing, and "[*name*|Somebody]" another one to take then. Line feeds become
   * "<br>", unless the text is to stay plain.
   */
  getString(key: string, replace_map?: Readonly<Record<string, unknown>>, plain = false): string | undefined {
    if (!this.#currentDico) return '';
    const text = this.#currentDico[key];
    if (!text || !replace_map) return text;
    let filled = plain ? text : text.replaceAll('\n', '<br>');
    for (const [name, value] of Object.entries(replace_map)) {
      filled = filled.replaceAll(`*${name}*`, () => (value ? String(value) : MISSING));
    }
    return filled.replace(/\[([^\]]*)(\]?)/g, chooseAlternative).replaceAll(MISSING, '');
  }

  /** All texts. */
  getDico(): Texts {
    const texts = this.#currentDico ?? keyedRecord();
    if (!this.#modeTestLanguage) return texts;
    const marked: Texts = keyedRecord();
    for (const [key, text] of Object.entries(texts)) marked[key] = `**${text}**`;
    return marked;
  }

  /** Translates the page's elements of the class "_I18N_", whose text is a key: all, or those inside what the selector names. */
  @operation('selector')
  modifyStrings(selector?: string): void {
    const texts = this.getDico();
    for (const element of platform().page.elements(selector ? `:is(${selector}) ._I18N_` : '._I18N_')) {
      const text = texts[element.textContent ?? ''];
      if (text !== undefined) element.textContent = text;
    }
  }

  #announce(): void {
    this.#didFirstDispatch = true;
    this.dispatch('onI18NLangChanged', [this.#currentlang]);
  }
}

/** The first of a group's alternatives that is there and lacks no value. A bracket that is never closed is none. */
function chooseAlternative(group: string, alternatives: string, end: string): string {
  if (!end) return group;
  return alternatives.split('|').find((alternative) => alternative && !alternative.includes(MISSING)) ?? '';
}
