import { keyedRecord } from '../../infrastructure/data';
import { splitList } from '../../infrastructure/formats/texts';

/*
 * The invitees of a conference as the conferencing server keeps them: "bo@uc:leader:accept;cy@uc".
 */

const ANSWERS = ['accept', 'decline', 'tentative'] as const;
type InvitationAnswer = (typeof ANSWERS)[number];

export interface RosterEntry {
  readonly isLeader?: boolean;
  readonly answer?: InvitationAnswer;
}

const SEPARATOR = /[;:]/;

/** A name with a separator in it would be read as something else. */
export function fitsRoster(userid: string): boolean {
  return !!userid && !SEPARATOR.test(userid);
}

export function writeRosterEntry(userid: string, { isLeader, answer }: RosterEntry): string {
  return [userid, ...(isLeader ? ['leader'] : []), ...(answer ? [answer] : [])].join(':');
}

/** The invitees by user id. The last entry of each counts. */
export function readRoster(roster: string | undefined): Record<string, RosterEntry> {
  const invitees = keyedRecord<RosterEntry>();
  for (const elements of entriesOf(roster)) {
    const [userid = ''] = elements;
    const flags = elements.length > 1 ? elements : [];
    // Whoever has been dropped in one entry may still be invited by another.
    if (!userid || flags.includes('drop')) continue;
    invitees[userid] = { isLeader: flags.includes('leader') || undefined, answer: flags.filter(isAnswer).at(-1) };
  }
  return invitees;
}

/** Everybody who has an entry, those who have been dropped too. */
export function rosterIds(roster: string | undefined): Set<string> {
  return new Set(entriesOf(roster).flatMap(([userid]) => userid || []));
}

function entriesOf(roster: string | undefined): string[][] {
  return splitList(roster).map((entry) => entry.split(':'));
}

function isAnswer(flag: string): flag is InvitationAnswer {
  return (ANSWERS as readonly string[]).includes(flag);
}
