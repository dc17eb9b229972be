import { isObject, looselyEqual, setNamedMember } from './data';
import { parseSpecial } from './utils/string';

type Values = Record<string, unknown>;

// biome-ignore lint/suspicious/noExplicitAny: what a class needs to be extended, whatever it is built with
type Class = new (...args: any[]) => object;

/**
 * Makes an object of any class a record filled from the server's texts of the form name=value, which tells what an update
 * changed: `class Preferences extends withSettings(CEventDispatcher<Events>)` announces things too.
 * The settings are the object's own members. The server can replace neither an operation nor a record or list that the
 * object keeps itself, nor a field named in `kept`, such as its id. Whatever else it keeps belongs into #private fields.
 */
export function withSettings<B extends Class>(Base: B, ...kept: readonly string[]) {
  return class extends Base {
    #previous: Values | undefined;
    #changed = false;

    get _sSerialize(): { autoSave(data: unknown): { data: unknown } } {
      return { autoSave: (data) => ({ data }) };
    }

    updateSettings(args: readonly string[], startIdx = 0): void {
      const values = this as unknown as Values;
      this.#previous = this.exportAsObj();
      this.#changed = false;
      for (const [name, value] of readPairs(args.slice(startIdx))) {
        const before = Object.hasOwn(this, name) ? values[name] : undefined;
        if (isObject(before) || kept.includes(name)) continue;
        if (setNamedMember(this, name, value) && !looselyEqual(value, before)) this.#changed = true;
      }
    }

    settingsChanged(key?: string): boolean {
      if (key === undefined) return this.#changed;
      return !looselyEqual((this as unknown as Values)[key], this.previousValue(key));
    }

    previousValue(key: string): unknown {
      return this.#previous?.[key];
    }

    copy(): CSettingsObj {
      const copy = new CSettingsObj();
      copy.loadFromObj(this.exportAsObj());
      return copy;
    }

    each(thisObj: object | undefined, func: (name: string, value: unknown) => void): void {
      for (const [name, value] of Object.entries(this.exportAsObj())) func.call(thisObj, name, value);
    }

    exportAsObj(): Values {
      return Object.fromEntries(Object.entries(this).filter(([, value]) => typeof value !== 'function'));
    }

    loadFromObj(o: object): void {
      for (const [name, value] of Object.entries(o)) setNamedMember(this, name, value);
    }
  };
}

export class CSettingsObj extends withSettings(Object) {
  [name: string]: unknown;
}

/** Settings that people write themselves. The text "true" isn't turned into a flag there: it may be a name. */
const WRITTEN: readonly string[] = ['displayname', 'subject'];

/**
 * Splits each name=value at its first "=". A text without one is the value of the empty name, and an empty place among
 * the texts tells nothing.
 */
export function readPairs(texts: readonly string[]): [name: string, value: string | boolean | null][] {
  return texts.filter(Boolean).map((text) => {
    const at = text.indexOf('=');
    const [name, value] = at < 0 ? ['', text] : [text.slice(0, at), text.slice(at + 1)];
    const special = parseSpecial(value);
    return [name, special !== null && WRITTEN.includes(name) ? value : special];
  });
}
