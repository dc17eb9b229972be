import { looselyEqual } from '../../data';
import { splitList } from '../../formats/texts';
import type { CommandArguments } from '../../server';

const LIST_FLAGS = ['all_vanities', 'expired_vanities', 'current_vanities'] as const;

/** A request with one of these parameters is always sent. */
const UNREMEMBERED = ['all_recordings', 'rec_conf_vanity', 'rec_type'];

type Parameters = Readonly<CommandArguments>;

export function asksForList(parameters: Parameters): boolean {
  return LIST_FLAGS.some((flag) => parameters[flag]);
}

/** What the answers of this session have told already, so that nothing is asked twice. */
export class FetchedConferences {
  /** The parameters with which each list or conference has been asked for, by list flag or access code. */
  readonly #told = new Map<string, Map<string, unknown>>();

  clear(): void {
    this.#told.clear();
  }

  /** The parameters that ask for what is missing, or nothing when all is there. */
  reduce(parameters: Parameters): CommandArguments | undefined {
    const { all_vanities, expired_vanities, current_vanities, vanity, ...rest } = parameters;
    const isMissing = (key: string) => Object.entries(rest).some(([name, value]) => !this.#covers(key, name, value));
    const flags = new Set<string>(LIST_FLAGS.filter((flag) => parameters[flag] && isMissing(flag)));
    let vanities = vanitiesOf(parameters).filter(isMissing);
    if (!isMissing('all_vanities')) {
      flags.clear();
      vanities = [];
    } else if (flags.has('all_vanities')) {
      const halves = ['expired_vanities', 'current_vanities'].filter(isMissing);
      if (halves.length < 2) {
        flags.delete('all_vanities');
        for (const half of halves) flags.add(half);
      }
    }
    if (!flags.size && !vanities.length && !UNREMEMBERED.some((name) => name in rest)) return undefined;
    return {
      ...Object.fromEntries([...flags].map((flag) => [flag, 1])),
      ...rest,
      ...(vanities.length && { vanity: vanities.join(';') }),
    };
  }

  /** Remembers what was asked and answered. */
  add(parameters: Parameters): void {
    for (const key of [...LIST_FLAGS.filter((flag) => parameters[flag]), ...vanitiesOf(parameters)]) {
      const told = this.#told.get(key) ?? new Map<string, unknown>();
      this.#told.set(key, told);
      for (const [name, value] of Object.entries(parameters))
        if (!this.#covers(key, name, value)) told.set(name, value);
    }
  }

  /** Whether an answer to this parameter value is there. One for a greater number, such as of occurrences, will do. */
  #covers(key: string, name: string, value: unknown): boolean {
    const told = this.#told.get(key)?.get(name);
    if (told === undefined) return false;
    return looselyEqual(told, value) || (Number(value) > 0 && Number(told) > Number(value));
  }
}

function vanitiesOf({ vanity, rec_vanity }: Parameters): string[] {
  return [vanity, rec_vanity].flatMap((list) => splitList(list === undefined ? '' : String(list)));
}
