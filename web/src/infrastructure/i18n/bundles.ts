import { type HttpAnswer, platform } from '../../platform';
import { isRecord, keyedRecord } from '../data';
import { logger } from '../logging';
import { messageOf } from '../operation';

/** From a text's key to the text. */
export type Texts = Record<string, string>;

const TIMEOUT = 30_000;

/**
 * Loads a table of texts in a language. Nothing comes of it when a file can't be read: that is only logged.
 *
 * The files are the front end's and lie beside its start document. `nls/dictionary.json` has the texts that hold
 * wherever a language has none of its own, and names the languages that have some. These lie in `nls/fr/dictionary.json`:
 *
 *     { "root": { "hello": "Hello" }, "fr": true, "fr-ca": true }
 */
export function loadBundle(name: string, language: string, loaded: (texts: Texts) => void): void {
  readFile(`nls/${name}.json`, ({ root, ...languages }) => {
    const texts: Texts = Object.assign(keyedRecord<string>(), root);
    const more = fromGeneral(language).filter((code) => languages[code] === true);
    const addNext = () => {
      const code = more.shift();
      if (code === undefined) {
        loaded(texts);
        return;
      }
      readFile(`nls/${code}/${name}.json`, (own) => {
        Object.assign(texts, own);
        addNext();
      });
    };
    addNext();
  });
}

/** "fr-ca" stands for the texts of "fr", and then for those of its own. */
function fromGeneral(language: string): string[] {
  const parts = language.toLowerCase().split('-');
  return parts.map((_part, index) => parts.slice(0, index + 1).join('-'));
}

function readFile(path: string, done: (content: Record<string, unknown>) => void): void {
  const url = new URL(path, platform().page.address).href;
  platform().http.send({ method: 'GET', url, cache: true, timeout: TIMEOUT }, (answer) => {
    const content = contentOf(answer);
    if (isRecord(content)) done(content);
    else logger.error(logger.Category.i18n, `${path} can't be read : ${content}`);
  });
}

/** The file's record, or why there is none. */
function contentOf({ status, statusText, text }: HttpAnswer): unknown {
  if (status !== 200) return statusText || status;
  try {
    return JSON.parse(text);
  } catch (error) {
    return messageOf(error);
  }
}
