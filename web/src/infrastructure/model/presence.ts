import { isRecord } from '../data';
import { statusIn } from '../formats/texts';
import { logger } from '../logging';
import { guard } from '../operation';
import type { CQORServer } from '../server';
import { CSettingsObj } from '../settings';

/** The presence of one user, as the session server tells it. */
export class CPresence {
  /** The presence of old: one text. */
  simple: string | undefined;
  /** What his calendar says, as the server writes it. */
  calendar: Record<string, unknown> | undefined;
  source = '';
  /** From entry name to "show" or "hide". */
  readonly filters = new CSettingsObj();
  /** The entries of the rich presence, such as `_user`, `_user_note`, `_avatar` and `_calendar`. */
  readonly presence = new CSettingsObj();
  readonly #userid: string | undefined;
  readonly #source: string;

  constructor(userid: string | undefined, source: string) {
    this.#userid = userid;
    this.#source = source;
  }

  /** A front end's cache keeps all that stands here. */
  get _sSerialize(): object {
    return {};
  }

  get logCategory(): string {
    return logger.Category.contacts;
  }

  /** Chooses which entries the user may see of the signed-in one. With a server it is told. */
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

  /** Nothing for an entry without a filter of its own. */
  getFilter(type: string): boolean | undefined {
    return Object.hasOwn(this.filters, type) ? this.filters[type] === 'show' : undefined;
  }

  /** The filters as a command names them. */
  shownEntries(): Record<string, string> {
    return Object.fromEntries(Object.entries(this.filters).map(([type, filter]) => [type, String(filter)]));
  }

  /** With a server the signed-in user's presence is sent there, and comes back from it; else the entries are kept here. */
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

  /** The entry of that name; without one the simple presence. */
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

  /** The filters and the rich presence only. */
  copy(): CPresence {
    const copy = new CPresence(this.#userid, this.#source);
    copy.filters.loadFromObj(this.filters.exportAsObj());
    copy.presence.loadFromObj(this.presence.exportAsObj());
    return copy;
  }
}
