import { bool } from '../../utils';

type Options = Record<string, unknown>;

/** The options that make up a kind of conference, each on (1) or off (0). */
export type ProfileFlags = Readonly<Record<string, 0 | 1>>;

const PROFILES: Readonly<Record<string, ProfileFlags>> = {
  meeting: {
    video_allowed: 1,
    announce_callers: 1,
    record_callers: 1,
    continuous_chat: 1,
    disable_join_tones: 0,
    create_callback: 1,
  },
  webinar: {
    webinar_mode: 1,
    drop_with_leader: 1,
    lecture_mode: 1,
    leader_req: 1,
    disable_participant_mute: 1,
    disable_join_tones: 1,
    continuous_chat: 1,
    suppress_system_im: 1,
  },
  training: {
    video_allowed: 1,
    announce_callers: 1,
    announce_callers_on_exit: 1,
    drop_with_leader: 1,
    lecture_mode: 1,
    disable_join_tones: 1,
    record_callers: 1,
    continuous_chat: 1,
    owner_starts_presentation: 1,
    suppress_system_im: 1,
  },
  conference_call: {
    announce_callers: 1,
    announce_callers_on_exit: 1,
    drop_with_leader: 1,
    disable_join_tones: 1,
    record_callers: 1,
    audio_only: 1,
    continuous_chat: 1,
    create_callback: 1,
    suppress_system_im: 1,
  },
};

/** The flags that a conference is created with, but shows under another name. */
const SHOWN_AS: Readonly<Record<string, string>> = { create_callback: 'has_web_link' };

/** A profile must have more than this share of its flags in common with a conference. */
const ENOUGH = 0.6;

/** The kinds of conference that a user can choose from. */
export class Profiles {
  readonly #flags = new Map(Object.entries(PROFILES));

  register(name: string, flags: ProfileFlags): void {
    this.#flags.delete(name);
    this.#flags.set(name, flags);
  }

  /** The profile that a conference matches best; of equal ones the last. */
  match(conference: object): string | undefined {
    let best: string | undefined;
    let most = 0;
    for (const [name, flags] of this.#flags) {
      const entries = Object.entries(flags);
      const common = entries.filter(([flag, value]) => {
        const shown = (conference as Options)[SHOWN_AS[flag] ?? flag];
        return bool.parseBool(shown) === bool.parseBool(value);
      });
      const share = common.length / entries.length;
      if (share <= ENOUGH || share < most) continue;
      best = name;
      most = share;
    }
    return best;
  }

  /** Gives a conference the options of a profile. An existing conference loses those of its earlier profile. */
  apply(name: string, conference: { vanity?: string }): void {
    const flags = this.#flags.get(name);
    if (!flags) return;
    const current = conference.vanity ? this.match(conference) : undefined;
    for (const flag in this.#flags.get(current ?? '')) delete (conference as Options)[flag];
    Object.assign(conference, flags);
  }
}
