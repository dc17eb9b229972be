import type { XmlDocument, XmlNode } from '../../../platform';
import { clear, deepCopy, type KeyedRecord, keyedRecord } from '../../data';
import { find } from '../../formats/xmlReader';
import { CBIXParser, listOf, type XmlRecord } from '../../formats/xmlRecord';
import { logger } from '../../logging';
import { continued, operation } from '../../operation';
import type { CommandArguments, CQORServer } from '../../server';
import type { SerializeRecord } from '../../storage/serialize';
import { bool } from '../../utils';
import { parseSpecial, splitToSet } from '../../utils/string';
import { askConferencing } from '../conferencing';
import { CDocumentList } from '../documents';
import { integer } from './recurrence';
import { CConferenceTime } from './time';

interface AccessCode {
  code: string;
  /** Lets its user lead the conference. */
  leader: boolean;
  active: boolean;
}

interface VideoLink {
  id: string;
  type: string;
  title: string;
  url: string;
  furl: string;
  source: string;
  thumbnail: string;
  duration: string;
  date: string;
}

/** What the server tells a guest before he joins. */
interface GuestSettings {
  allow_login_on_join?: boolean;
  /** From language id to name. */
  languages?: KeyedRecord<string>;
  videoProfiles?: KeyedRecord<string>;
  is_client_request_proxied?: boolean;
  webrtc_enabled?: boolean;
  username?: string;
  reg_phone?: string;
  featureset?: Record<string, number>;
}

type Values = KeyedRecord<unknown>;
type Option = string | boolean | null;

/** Gives the live documents of a conference. */
type DocumentsOf = (id: string) => CDocumentList | undefined;

const parser = new CBIXParser();

/**
 * A conference or a recording, as the conferencing interface describes it. The options that the server names become members
 * under their own names, as `video_mode` does.
 */
export class CConference {
  /** The call id of its calls, too. */
  id?: string;
  /** The participants' access code, by which the conference is known. */
  vanity?: string;
  type = 'scheduled';
  isRecording?: boolean;
  isInvitation?: boolean;
  /** "delete" announces its deletion. */
  action?: string;
  subject?: string;
  owner?: string;
  avatar?: string;
  /** The invitees with ";" between them: each a user id, then his flags, each behind a ":". */
  roster?: string;
  access: AccessCode[] = [];
  /** The kinds of access code that the user holds or has held. */
  hasAccess = keyedRecord<true>();
  /** The links by id. In a request it is a text, which tells the server what to do with the links. */
  video_links: KeyedRecord<VideoLink> | string = keyedRecord();
  /** Stands between the server's address and an access code in the address at which people join. */
  join_url_part = '/call/';
  audio_password?: string;
  web_password?: string;
  special?: Values;
  exchange_data?: KeyedRecord<string>;
  time: CConferenceTime;
  /** They follow the server. A record of a conference list shares them with the record that it replaces. */
  documents?: CDocumentList;
  readonly lastUpdate = new Date();
  /** Why a guest has got no conference: 1 for a web page in place of the answer, else the server's code. */
  error?: number;
  serverSettings?: GuestSettings;
  /** The options that other files look at. */
  declare has_call_link?: Option;
  declare schedule_context?: Option;
  declare video_mode?: Option;
  declare owner_starts_presentation?: Option;
  declare anon_sip_endpoint_allowed?: boolean;
  declare anon_video_allowed?: boolean;
  declare send_roster_email?: string;
  declare rss_id?: string;
  readonly #server: CQORServer | undefined;
  readonly #documentsOf: DocumentsOf;

  constructor(server?: CQORServer, documentsOf: DocumentsOf = (id) => server && new CDocumentList(id, server)) {
    this.#server = server;
    this.#documentsOf = documentsOf;
    this.time = new CConferenceTime(server);
  }

  get logCategory(): string {
    return logger.Category.conferences;
  }

  get _sSerialize(): SerializeRecord {
    const { vanity = '', subject = '' } = this;
    return {
      getId: () => vanity,
      skipItems: ['lastUpdate'],
      constructors: { documents: () => this.#documentsOf(this.id ?? '') },
      autoSave: (data) => ({ id: vanity, search1: subject, search2: vanity, data }),
    };
  }

  /** The copy shares the live documents. */
  copy(): CConference {
    const { time, documents, ...data } = this;
    const copy = create(this.#server, this.#documentsOf);
    return Object.assign(copy, deepCopy(data), { time: time.copy(), documents });
  }

  /**
   * Loads the conference of an access code. The callback gets the record, or nothing when there is no such conference. With
   * `anonymous` the server is asked as by a guest, who knows nothing but the code.
   */
  @operation()
  get(
    vanity: string,
    callback: (conference: CConference | undefined) => void,
    { anonymous, ...params }: CommandArguments = {},
  ): void {
    if (!this.#server) throw new Error('The conference has no server');
    this.vanity = vanity;
    const [action, parameters]: [string, CommandArguments] = anonymous
      ? ['conference', { access_code: vanity, lang: 'ENG-US', output: 'xml' }]
      : ['bix', { ...params, vanity, ...DETAILS, show_conf_time: true }];
    const read = (document: XmlDocument) => {
      if (anonymous) this.#readForGuest(document);
      return find('conference', document)[0];
    };
    askConferencing(
      this.#server,
      action,
      parameters,
      read,
      continued(this, (answer) => {
        const found = 'data' in answer ? answer.data : undefined;
        if (found) this.loadFromXML(found);
        callback(found && this);
      }),
    );
  }

  /**
   * Lets the server call the user into the conference, on the phone given. Without a call type it opens the conference's window
   * instead. `lost` runs when the server may not have got the command.
   */
  @operation()
  join(callType?: string, overridePhone = '', lost?: () => void): void {
    const { id: callid = '', owner = '', subject = '', vanity = '' } = this;
    const privs = this.hasAccess['leader'] ? 'leader' : 'participant';
    const answered = (_text: string, success: boolean) => {
      if (!success) lost?.();
    };
    if (callType) {
      const args = { callid, subject, vanity, call_type: callType, phone: overridePhone, privs };
      this.#server?.send(undefined, answered, 'join_bix_conference', args);
    } else {
      this.#server?.send(undefined, answered, 'open_conference_window', { callid, owner, subject, vanity, privs });
    }
  }

  /** Takes over what a conference element tells. False when something needed is missing: what was read before that stays. */
  @operation({ answer: false })
  loadFromXML(source: XmlNode | string): boolean {
    const parsed = parser.parse(source);
    const conference = listOf(parsed?.conference)[0] ?? parsed;
    if (!conference?.$attr) throw new Error('There is no conference');
    const { id, type = '', source: origin, action } = conference.$attr;
    this.id = id;
    this.type = type;
    this.isRecording = type.includes('recording');
    // Not every description says where the conference comes from.
    if (origin !== undefined || this.isInvitation === undefined) this.isInvitation = origin === 'invitation';
    if (action !== undefined) this.action = action;
    if (action === 'delete') return true;

    this.subject = textIn(conference.subject);
    this.owner = textIn(conference.owner) || this.#server?.settings.username;
    this.avatar = textIn(conference.avatar);
    const { exchange_data, join_url_root, audio_password, web_password } = conference;
    if (exchange_data?.$attr) this.exchange_data = { ...exchange_data.$attr };
    this.#readOptions(conference.options);
    this.roster ||= conference.roster && textIn(conference.roster);
    this.#readAccess(listOf(conference.access));
    this.#readVideoLinks(listOf(conference.video_links?.link));
    if (join_url_root) this.join_url_part = textIn(join_url_root);
    if (audio_password) this.audio_password = textIn(audio_password);
    if (web_password) this.web_password = textIn(web_password);
    this.special = keyedRecord();
    for (const [name, { $text }] of childrenOf(conference.special_data)) this.special[name] = readValue($text);
    this.time.loadFromXml(conference);
    this.documents = this.#documentsOf(id ?? '');
    // A pushed conference comes without its documents.
    if (this.documents && conference.documents) {
      clear(this.documents.docs);
      this.documents.loadFromXml(conference.documents);
    }
    return true;
  }

  #readOptions(options: XmlRecord | undefined): void {
    for (const [name, { $text, $attr }] of childrenOf(options)) {
      if (name === 'rss') this.rss_id = $attr?.['id'];
      else if (!(name in BLANK)) (this as unknown as Values)[name] = readValue($text);
    }
  }

  #readAccess(children: readonly XmlRecord[]): void {
    this.access = [];
    for (const { vanity, code, $attr } of children) {
      if (vanity) {
        this.vanity = textIn(vanity);
        continue;
      }
      if (!code) throw new Error('An access has no code');
      const { type = '', active } = $attr ?? {};
      this.access.push({ code: textIn(code), leader: type === 'leader', active: active === 'true' });
      this.hasAccess[type] = true;
    }
  }

  /** Links that aren't listed again stay. */
  #readVideoLinks(links: readonly XmlRecord[]): void {
    if (typeof this.video_links === 'string') this.video_links = keyedRecord();
    for (const link of links) {
      const { id = '', type = '', title = '' } = link.$attr ?? {};
      const [url, furl, source] = [textIn(link.vurl), textIn(link.furl), textIn(link.source)];
      const [thumbnail, duration, date] = [textIn(link.turl), textIn(link.duration), textIn(link.date)];
      this.video_links[id] = { id, type, title, url, furl, source, thumbnail, duration, date };
    }
  }

  /** Reads what stands beside the conference in the answer to a guest. */
  #readForGuest(document: XmlDocument): void {
    // A web page has come in place of the answer. What is no XML counts as one, too.
    if (find('div', document).length || find('parsererror', document).length) {
      this.error = 1;
      return;
    }
    const message = find('message', document)[0];
    this.error = message && integer(message.getAttribute('code') ?? '');
    const { video_auto_config, anon_video_needs_profiles } = this as unknown as Values;
    if (video_auto_config === true || anon_video_needs_profiles !== true) this.#allowGuestVideo();

    const settings: XmlRecord = parser.parse(find('settings', document)[0]) ?? {};
    const told: GuestSettings = {};
    const { global, user } = settings;
    if (global) {
      told.allow_login_on_join = bool.parseBool(textIn(global.allow_login_on_join));
      told.languages = namesById(global.languages?.language);
      const profiles = global.video_profiles?.video_profile;
      if (profiles) {
        this.#allowGuestVideo();
        told.videoProfiles = namesById(profiles);
        for (const name of ['is_client_request_proxied', 'webrtc_enabled'] as const) {
          if (global[name]) told[name] = bool.parseBool(textIn(global[name]));
        }
      }
    }
    if (user) {
      told.username = textIn(user.username);
      if (user.registered_phone) told.reg_phone = textIn(user.registered_phone);
    }
    told.featureset = splitToSet(document.documentElement.getAttribute('feature_set'), '|') ?? {};
    this.serverSettings = told;
  }

  #allowGuestVideo(): void {
    const { video_allowed, special } = this as unknown as { video_allowed: unknown; special?: Values };
    if (video_allowed !== true || !special) return;
    const { anonymous_video, allow_anonymous_sip_endpoint, allow_anonymous_video } = special;
    if (anonymous_video !== true && allow_anonymous_sip_endpoint !== true) return;
    this.anon_sip_endpoint_allowed = true;
    if (anonymous_video === true || allow_anonymous_video === true) this.anon_video_allowed = true;
  }
}

/** In place of `new` inside the class: the build takes the name from a class that names itself, and log lines need it. */
function create(...parameters: ConstructorParameters<typeof CConference>): CConference {
  return new CConference(...parameters);
}

/** An empty conference. No option may replace one of its members. */
const BLANK = new CConference();

/** How much a conference's description is to hold. */
export const DETAILS = { documents: 'presentation_brief', num_occurrences: 10, show_conf_passwords: true } as const;

function textIn(record: XmlRecord | undefined): string {
  return record?.$text ?? '';
}

function readValue(text: string | undefined): unknown {
  return text === undefined ? undefined : parseSpecial(text);
}

function childrenOf(record: XmlRecord | undefined): [name: string, child: XmlRecord][] {
  return Object.entries(record ?? {}).flatMap(([name, child]) =>
    name.startsWith('$') ? [] : listOf(child).map((one): [string, XmlRecord] => [name, one]),
  );
}

function namesById(children: XmlRecord | XmlRecord[] | undefined): KeyedRecord<string> {
  const names = keyedRecord<string>();
  for (const { $attr, $text = '' } of listOf(children)) names[$attr?.['id'] ?? ''] = $attr?.['name'] ?? $text;
  return names;
}
