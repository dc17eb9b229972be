import { clear, isObject, type KeyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { logger } from '../../logging';
import { type CQORServer, hear, type Value } from '../../server';
import { withSettings } from '../../settings';
import { decodeAmpersand } from '../../utils/string';

const EVENTS = {
  onSettingsChange: event<[CUserPreferences]>(),
  /** Never comes: no server keeps application settings. */
  onAppSettingsChange: event<[object]>(),
};

/**
 * What the signed-in user prefers and may do, as the session server keeps it. The server adds settings of its own, and
 * what it has sent is a text, true, false or null. The order is that in which the settings are saved.
 */
export class CUserPreferences extends withSettings(CEventDispatcher<typeof EVENTS>) {
  readonly appSettings = {};
  accept_contacts = true;
  screen_name = '';
  play_sound = false;
  away_timeout: Value = 15;
  unavailable_timeout: Value = 30;
  privacy_on_busy = false;
  contact_filter = 'none';
  sort_order = '';
  emoticons = true;
  default_status = 'online';
  disable_im = false;
  pop_window = false;
  im_send_on_enter = true;
  add_on_allow = true;
  broadcast_allowed = false;
  temporary_user = false;
  dial_out_allowed = true;
  expand_im_session = true;
  two_party_call_window = true;
  appshare_in_front = false;
  allow_directory_search = true;
  server_audio = true;
  recording_allowed = true;
  presentations_allowed = true;
  allow_attachments = true;
  allow_polls = true;
  scheduling_allowed = true;
  calendar_presence = false;
  custom_access_codes = true;
  readonly video_profiles = {};
  use_audio_endpoint = false;
  current_video_endpoint = '';
  video_enabled = false;
  video_client_auto_config = false;
  date_short: string | null = null;
  date_long: string | null = null;
  time_short: string | null = null;
  time_long: string | null = null;
  time_with_seconds: string | null = null;
  datetime_long: string | null = null;
  datetime_short: string | null = null;
  video_mcu_lock = false;
  video_client_lock = false;
  lock_zero_config = false;
  lock_video_profile = false;
  /** Seconds. */
  max_recurring_conf_duration: Value | null = null;
  max_res_conf_duration: Value | null = null;
  max_sched_conf_duration: Value | null = null;
  /** Absent until the server tells it. */
  declare basic_presentations_allowed?: boolean;

  readonly #server: CQORServer;
  readonly #defaults = this.exportAsObj();

  constructor(server: CQORServer) {
    super(EVENTS);
    this.#server = server;
    server.user.onReplaced(this, () => {
      clear(this as unknown as KeyedRecord<unknown>);
      this.loadFromObj(this.#defaults);
      // The next change is compared with the defaults, and not with what the former user had.
      this.updateSettings([]);
    });
    hear(this, server, {
      SetUserPreferences: (...pairs) => {
        this.updateSettings(pairs);
        if (this.settingsChanged('screen_name')) this.screen_name = decodeAmpersand(String(this.screen_name ?? ''));
        if (this.settingsChanged()) this.dispatch('onSettingsChange', [this]);
      },
    });
  }

  get logCategory(): string {
    return logger.Category.localUser;
  }

  save(): void {
    const settings = Object.entries(this.exportAsObj()).filter(([, value]) => !isObject(value));
    const texts = Object.fromEntries(settings.map(([name, value]) => [name, String(value ?? null)]));
    this.#server.send(undefined, undefined, 'set_user_preferences', texts);
  }

  /** Does nothing: no server keeps application settings. */
  loadAppSettings(_username: string): void {}
}
