import { isRecord } from '../data';
import { statusIn } from '../formats/texts';
import { logger } from '../logging';
import { guard } from '../operation';
import type { CQORServer } from '../server';
import { CSettingsObj } from '../settings';

/** The presence of one user, as the session server tells it. */
export class CPresence {
  /** The basic presence: one text, such as "1|online". */
  simple: string | undefined;
  /** What this user's calendar says, under the server's names. */
  calendar: Record<string, unknown> | undefined;
  source = '';
  /** Which entries of the signed-in user's presence this user may see: "show" or "hide" for an entry's name. */
  readonly filters = new CSettingsObj();
  /** The entries of the rich presence, such as `_user`, `_user_note`, `_avatar` and `_calendar`. */
  readonly presence = new CSettingsObj();
  readonly #userid: string | undefined;
  readonly #source: string;

  constructor(userid: string | undefined, source: string) {
    this.#userid = userid;
    this.#source = source;
  }

  /** A front end's cache keeps every field of this record. */
  get _sSerialize(): object {
    return {};
  }

  get logCategory(): string {
    return logger.Category.contacts;
  }

  /** Chooses which entries of the signed-in user's presence this user may see. With `server` the choice is sent there, too. */
  setFilters(filters: Readonly<Record<string, boolean>>, server?: CQORServer): void {
    const set = () => {
      if (server?.settings.isOwnUser(this.#userid)) throw new Error("Can't set filters for logged-in user");
      const entries = Object.entries(filters).map(([type, isShown]) => [type, isShown ? 'show' : 'hide']);
      this.filters.loadFromObj(Object.fromEntries(entries));
      if (!server || this.#source !== 'qad') return;
      const fields = { buddyid: this.#userid ?? '', mode: 'rich_presence', ...this.shownEntries() };
      server.send(undefined, undefined, 'modify_buddy', fields);
    };
    guard(this, 'setFilters', set)();
  }

  /** Whether this user may see an entry; undefined for an entry without a filter. */
  getFilter(type: string): boolean | undefined {
    return Object.hasOwn(this.filters, type) ? this.filters[type] === 'show' : undefined;
  }

  /** The filters as the fields of a command. */
  shownEntries(): Record<string, string> {
    return Object.fromEntries(Object.entries(this.filters).map(([type, filter]) => [type, String(filter)]));
  }

  /** With `server` the entries are sent there, and come back as a pushed change. Without it they are only kept in this record. */
  setPresence(presence: Readonly<Record<string, string>>, server?: CQORServer, failed?: () => void): void {
    const set = () => {
      if (server && !server.settings.isOwnUser(this.#userid)) throw new Error("Can't set presence for a contact");
      if (!server || this.#source !== 'qad') {
        this.presence.loadFromObj(presence);
        return;
      }
      const entries = Object.entries(presence).map(
        ([name, value]) => `${name}:${name === '_user_note' ? 'none' : 'any'}:${value}`,
      );
      server.send(undefined, (_text, success) => success || failed?.(), 'set_presence', { presence: entries });
    };
    guard(this, 'setPresence', set)();
  }

  /** The entry of that name; without a name the basic presence. */
  getPresence(type?: string): unknown {
    if (!type) return this.simple;
    return Object.hasOwn(this.presence, type) ? this.presence[type] : undefined;
  }

  getPresenceObj(): CSettingsObj {
    return this.presence;
  }

  /** Reads what the calendar entry says. An entry without a status, or an empty one, changes nothing. */
  updateCalendarPresence(): void {
    const entry = this.presence['_calendar'];
    const status = typeof entry === 'string' && statusIn(entry);
    if (!status) return;
    const update = () => {
      const [calendar] = JSON.parse(`[${status}]`) as unknown[];
      if (isRecord(calendar) && Object.keys(calendar).length) this.calendar = calendar;
    };
    guard(this, 'updateCalendarPresence', update)();
  }

  getCalendarPresence(): Record<string, unknown> | undefined {
    return this.calendar;
  }

  /** Copies only the filters and the rich presence. */
  copy(): CPresence {
    const copy = new CPresence(this.#userid, this.#source);
    copy.filters.loadFromObj(this.filters.exportAsObj());
    copy.presence.loadFromObj(this.presence.exportAsObj());
    return copy;
  }
}
