/*
 * Collects what the server tells about itself and the signed-in user, and hands it out as plain
 * members. Part of it arrives unasked as pipe messages, whose handlers the constructor registers;
 * the conferencing part and the user's limits are fetched by command when first wanted and then
 * kept. Preference updates are compared with the former values, and a change is dispatched to
 * subscribers. When the user is replaced, the server object calls `forgetUser`, which puts back
 * the state recorded at construction.
 */
import type { XmlDocument } from '../../platform';
import { clear, keyedRecord } from '../data';
import { CEventDispatcher, event } from '../events';
import { CFederatedServer } from '../federation';
import { find } from '../formats/xmlReader';
import { CBIXParser, listOf, type XmlRecord } from '../formats/xmlRecord';
import { isSameId } from '../ids';
import { logger } from '../logging';
import { guard } from '../operation';
import { CSettingsObj, withSettings } from '../settings';
import { bool } from '../utils';
import { hear } from './hear';
import type { CQORServer } from './server';

const EVENTS = {
  onSettingsChange: event<[settings: CQORSettings]>(),
  onSetVideoProfile: event<[profile: VideoProfile]>(),
};

/**
 * Passed on to the subscribers of onSetVideoProfile as it arrives; the settings keep no copy.
 */
export interface VideoProfile {
  endpoint?: string;
  id?: string;
  config?: string;
  password?: string;
  proxy?: string;
  realm?: string;
  registrar?: string;
  username?: string;
}

interface ConferencePhone {
  phone: string;
  type: string;
  tollFree: boolean;
  inInvitations: boolean;
  promptset: string;
  sip: boolean;
}

/** What the signed-in user may do with conferences. Durations are in seconds. */
export interface LocalUserSettings {
  max_sched_conf_duration: number;
  max_recurring_conf_duration: number;
  max_res_conf_duration: number;
  require_audio_password: boolean;
  require_web_password: boolean;
}

/**
 * One day is 86400 seconds, and 16070400 seconds are 186 days. Both readers of this object copy it
 * first, so that a user's own limits never alter the defaults.
 */
const DEFAULT_LIMITS: LocalUserSettings = {
  max_sched_conf_duration: 86400,
  max_recurring_conf_duration: 16070400,
  max_res_conf_duration: 16070400,
  require_audio_password: false,
  require_web_password: false,
};

/** The settings that only the conferencing interface tells, with their values before it has been asked. */
const UNASKED = {
  phones: undefined,
  accessCodeDef: undefined,
  reservePorts: undefined,
  emailDelim: undefined,
  featureSet: undefined,
  timezones: undefined,
  conf_audio_password_rules: {},
  conf_web_password_rules: {},
  is_client_request_proxied: undefined,
  webrtc_enabled: undefined,
} satisfies Partial<CQORSettings>;

const parser = new CBIXParser();

/**
 * The values stay texts as in the XML, such as "4" for min_length.
 */
type Rules<K extends string> = Partial<Record<K, string>>;

/**
 * What the server tells of itself and of the user's surroundings. The pairs of its preferences become members under their
 * own names, as `max_im_length` does.
 */
export class CQORSettings extends withSettings(CEventDispatcher<typeof EVENTS>) {
  username: string | undefined;
  qadBuild = [0, 0, 0, 0];
  /** The server's time at the sign-in, in whole seconds since 1970 UTC. */
  systemLoginTime = 0;
  systemTimezone = '';
  /**
   * Emptied in place at a change of user and never replaced, so references to it stay valid.
   */
  readonly languages = keyedRecord<string>();
  readonly themes = keyedRecord<string>();
  readonly presenceFilters = new CSettingsObj();
  /** The longest message that can be sent, as a number or as its text. */
  max_im_length: number | string = 0;
  jeb_version?: string;
  temporary_user?: boolean;
  conf_audio_password_rules: Rules<'min_length'> = {};
  conf_web_password_rules: Rules<'min_length' | 'digit' | 'lowercase' | 'special' | 'uppercase'> = {};
  federatedServers: CFederatedServer[] = [];
  is_client_request_proxied?: boolean;
  webrtc_enabled?: boolean;
  accessCodeDef?: { length: number; prefix: string };
  reservePorts?: boolean;
  emailDelim?: string;
  phones?: ConferencePhone[];
  timezones?: string[];
  featureSet?: string[];

  readonly #server: CQORServer;
  /**
   * A shallow snapshot of the members, taken in the constructor. Lists in it are the very objects
   * of that moment, so handlers must assign new lists instead of changing the old ones, or
   * `forgetUser` would bring back a former user's entries.
   */
  readonly #first: object;
  #hasConferencing = false;
  /** The user's limits; undefined until the server has told them. */
  #limits: LocalUserSettings | undefined;
  /**
   * The local clock, in whole seconds, when the server told its time. NaN carries through the sum
   * in `getServerTime` until then.
   */
  #clockAtLogin = Number.NaN;

  constructor(server: CQORServer) {
    super(EVENTS);
    this.#server = server;
    // Must come after the field initializers and before any message is handled, since this is the
    // state that a new user starts from.
    this.#first = this.exportAsObj();
    const onPreferences = (...pairs: string[]) => {
      this.updateSettings(pairs);
      this.#announceChange();
    };
    hear(this, server, {
      Initialize: (build, username) => {
        // Splits at dots and at the letter "b": "11.1.2b3" gives [11, 1, 2, 3]. A missing or empty
        // build gives zeros.
        this.qadBuild = build ? build.split(/[.b]/).map((part) => Number.parseInt(part, 10)) : [0, 0, 0, 0];
        this.username = username;
      },
      SetSystemTime: (time, timezone = '') => {
        this.systemLoginTime = Number.parseInt(time, 10);
        this.#clockAtLogin = Math.floor(Date.now() / 1000);
        this.systemTimezone = timezone;
      },
      SetSystemPreferences: onPreferences,
      SetFeatureset: onPreferences,
      SetUserLanguage: (name, id) => {
        this.languages[id] = name;
      },
      SetUserTheme: (name, id) => {
        this.themes[id] = name;
      },
      AddPresenceFilterDefaults: (...pairs) => this.presenceFilters.updateSettings(pairs),
      SetFederatedServer: (...pairs) => {
        const added = new CFederatedServer(pairs);
        // The server names these at each sign-in: the record of an earlier one is replaced.
        const others = this.federatedServers.filter(
          ({ server_name, domain_name }) => server_name !== added.server_name || domain_name !== added.domain_name,
        );
        // Builds a new list, because the old one may be the empty list that the snapshot holds.
        this.federatedServers = [...others, added];
        this.#announceChange();
      },
      SetVideoProfile: (endpoint, id, config, password, proxy, realm, registrar, username) => {
        this.dispatch('onSetVideoProfile', [{ endpoint, id, config, password, proxy, realm, registrar, username }]);
      },
    });
  }

  get logCategory(): string {
    return logger.Category.serverInterface;
  }

  /** Gives a setting. One that only the conferencing interface tells is asked for first. */
  get<K extends keyof CQORSettings>(name: K, callback: (value: CQORSettings[K]) => void): void {
    // Answers at once, before `get` returns, for a name outside UNASKED, such as "username", or
    // once the conferencing settings have been read. Otherwise the callback runs later.
    if (this.#hasConferencing || !Object.hasOwn(UNASKED, name)) {
      callback(this[name]);
      return;
    }
    const read = guard(this, 'refreshStatic', (document?: XmlDocument) => this.#readConferencing(document));
    // The guard keeps a failure to read from stopping the callback, which then gets the value the
    // member has so far. If another user has signed in meanwhile, `sendBIX` drops the answer and
    // the callback never runs.
    const onAnswer = (document?: XmlDocument) => {
      read(document);
      callback(this[name]);
    };
    this.#server.sendBIX(this, onAnswer, 'bix', { settings: 'global;phone;password', show_timezones: 'true' });
  }

  /** Whether the id is the signed-in user's. */
  isOwnUser(userid: string | undefined): boolean {
    return isSameId(userid, this.username);
  }

  /** The server's time in seconds, with a fraction; NaN before the server has told it. */
  getServerTime(): number {
    // With a server time of 1000000 told at local second 500.7, the stored clock is 500. At 510.7
    // the result is 1000010.7, so rounding down puts it less than a second ahead.
    return this.systemLoginTime + Date.now() / 1000 - this.#clockAtLogin;
  }

  /** Gives the signed-in user's limits; undefined when the answer can't be read. */
  getLocalUser(callback: (limits: LocalUserSettings | undefined) => void): void {
    if (this.#limits) {
      callback(this.#limits);
      return;
    }
    const read = guard(this, 'eventHandler_sendBIXLocalUserSettings', (document?: XmlDocument) => {
      // Only limits that the server told for this user are kept. The defaults below are handed out
      // as a fresh copy without being stored, so the next call asks again.
      this.#limits = this.#readLimits(document);
      if (this.#limits) return this.#limits;
      logger.info(
        this.logCategory,
        'eventHandler_sendBIXLocalUserSettings: No local user in user settings => Send default value',
      );
      return { ...DEFAULT_LIMITS };
    });
    this.#server.sendBIX(this, (document) => callback(read(document)), 'bix', { settings: 'user' });
  }

  /** Sets all settings back to what they were before the first sign-in. */
  forgetUser(): void {
    // Clearing the object itself removes members that preferences added under their own names; the
    // snapshot doesn't know them, so assigning it alone would leave them behind.
    for (const record of [this.languages, this.themes, this.presenceFilters, this]) clear(record);
    Object.assign(this, this.#first);
    // An empty update, so that the former user's last changes aren't announced with the next one.
    this.updateSettings([]);
    // Private fields are neither cleared nor part of the snapshot, so they are reset by hand.
    // Otherwise the next user would get the former one's answers.
    this.#hasConferencing = false;
    this.#limits = undefined;
    this.#clockAtLogin = Number.NaN;
  }

  /**
   * The flag tells whether the last `updateSettings` changed a value. Dispatching doesn't reset
   * it; only the next update does.
   */
  #announceChange(): void {
    if (this.settingsChanged()) this.dispatch('onSettingsChange', [this]);
  }

  #readConferencing(document: XmlDocument | undefined): void {
    const global = parser.parse(find('global', document)[0]);
    if (!global) throw new Error('The answer holds no global settings');
    this.#hasConferencing = true;
    // The access code, ports and delimiter are read without a check, so the answer is expected to
    // hold them. The elements further down are optional, and a missing one leaves its member as it
    // was.
    const { length, prefix } = global.access_code_definition.$attr;
    this.accessCodeDef = { length: Number.parseInt(length, 10), prefix };
    this.reservePorts = global.reserve_ports.$text === 'true';
    this.emailDelim = global.email_delimiter.$text;
    for (const name of ['is_client_request_proxied', 'webrtc_enabled'] as const) {
      // Takes "1" as true as well, whereas reserve_ports above counts only the exact text "true".
      if (global[name]) this[name] = bool.parseBool(global[name].$text ?? '');
    }
    const { conf_audio_password_rules: audio, conf_web_password_rules: web, phones, timezones } = global;
    if (audio) this.conf_audio_password_rules = texts(audio, ['min_length']);
    if (web) {
      this.conf_web_password_rules = texts(web, ['min_length', 'digit', 'lowercase', 'special', 'uppercase']);
    }
    // A single element isn't a list in the parsed record, so `listOf` evens out both forms.
    if (phones) this.phones = listOf(phones.phone).map(readPhone);
    if (timezones?.timezone) this.timezones = listOf(timezones.timezone).map(({ name }) => name.$text);
    const features = global.$attr?.['feature_set'];
    if (features !== undefined) this.featureSet = features.split('|');
  }

  /**
   * Tells two cases apart: an empty answer throws, so the caller gets undefined, while an answer
   * without the user returns undefined here, so the caller gets the defaults.
   */
  #readLimits(document: XmlDocument | undefined): LocalUserSettings | undefined {
    if (!document) throw new Error('The answer is empty');
    const user = find('user', document)
      .map((element) => parser.parse(element))
      .find((candidate) => candidate?.username?.$text === this.username);
    if (!user) return undefined;
    const limits = { ...DEFAULT_LIMITS };
    for (const name of ['max_sched_conf_duration', 'max_recurring_conf_duration', 'max_res_conf_duration'] as const) {
      // Overrides just what the user's element names: with only max_sched_conf_duration at "60",
      // that becomes 60 and the others keep their defaults.
      if (user[name]) limits[name] = Number(user[name].$text);
    }
    for (const name of ['require_audio_password', 'require_web_password'] as const) {
      if (user[name]) limits[name] = bool.parseBool(user[name].$text ?? '');
    }
    return limits;
  }
}

/**
 * The result has every requested name, with undefined for an element that the record lacks.
 */
function texts<K extends string>(record: XmlRecord, names: readonly K[]): Rules<K> {
  return Object.fromEntries(names.map((name) => [name, record[name]?.$text])) as Rules<K>;
}

/**
 * Missing attributes become empty texts or false; a flag is true only for the exact text "true".
 */
function readPhone({ $text = '', $attr = {} }: XmlRecord): ConferencePhone {
  const { type = '', toll_free, in_invitations, promptset = '', sip } = $attr;
  return {
    phone: $text,
    type,
    tollFree: toll_free === 'true',
    inInvitations: in_invitations === 'true',
    promptset,
    sip: sip === 'true',
  };
}
