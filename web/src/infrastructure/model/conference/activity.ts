import { timerObj } from '../../timers';
import type { CConference } from './conference';

export type ConferenceState = 'active' | 'inactive' | 'expired';

/** Seconds. */
const CHECK_INTERVAL = 60;

/** Tells which conferences have begun or ended since the last look. Each minute it looks at all, while there are any. */
export class Activity {
  readonly #all: () => CConference[];
  readonly #tell: (state: ConferenceState, conference: CConference) => void;
  /** The states that were told last, by access code. */
  readonly #states = new Map<string, ConferenceState>();
  readonly #timer = new timerObj('checkActive', 'CConferenceList');

  constructor(all: () => CConference[], tell: (state: ConferenceState, conference: CConference) => void) {
    this.#all = all;
    this.#tell = tell;
  }

  check(conferences = this.#all()): void {
    const isPlanned = this.#timer.get_timeoutId() !== undefined;
    if (conferences.length && !isPlanned) this.#timer._setTimeout(() => this.check(), CHECK_INTERVAL);
    for (const conference of conferences) {
      const { vanity = '', isRecording, time } = conference;
      if (!hasAccessCode(conference) || isRecording) continue;
      const state = time.isExpired() ? 'expired' : time.isActive() ? 'active' : 'inactive';
      if (this.#states.get(vanity) === state) continue;
      this.#states.set(vanity, state);
      this.#tell(state, conference);
    }
  }

  forget(vanity: string): void {
    this.#states.delete(vanity);
  }

  clear(): void {
    this.#states.clear();
  }
}

/** The server may write "null" for an access code that it doesn't tell. */
export function hasAccessCode({ vanity }: CConference): boolean {
  return !!vanity && vanity !== 'null';
}
