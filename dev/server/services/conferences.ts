/*
 * Keeps conferences in one list and answers the requests that list, plan, change, delete and enter
 * them. Requests arrive as flat text fields, which `changesOf` and `timeOf` turn into conference
 * data, while `describe` turns a conference into XML for replies and pushes alike. A change runs
 * through `schedule`, which alters the stored conference in place and then pushes it to its
 * members. On entering, the conference's id becomes the `callid` of a conversation that gets a
 * message or audio leg. The `bix` answer wraps an earlier one, which has to be registered first.
 */
import { el, encodeXml, type SOAPObject, serialize } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { PipeMessages } from '../../../web/src/infrastructure/server';
import { bool } from '../../../web/src/infrastructure/utils';
import type { Company } from '../company';
import type { Command } from '../sessionServer';

/** A conference of the company. Times are in seconds since 1970 UTC. */
export interface CompanyConference {
  /**
   * Serves as the `callid` of the conversation when somebody enters the conference.
   */
  readonly id: string;
  /**
   * Names the conference in requests to change or delete it, and is the code that participants
   * enter.
   */
  readonly vanity: string;
  /** Opens the conference for leaders. */
  readonly leaderCode: string;
  /**
   * The value `recording` keeps it out of a user's list unless `all_recordings` is asked for or
   * its vanity is named.
   */
  type: string;
  /** A user id. */
  owner: string;
  subject: string;
  /** Invited user ids with their flags, ";" between. */
  roster: string;
  start: number;
  end: number;
  /** Without a time zone the conference's times aren't told. */
  timezone: string;
  /** The rule's pattern, type and length of an occurrence, where it recurs. */
  recurrence?: { pattern: string; type: string; duration: string };
  /** Its settings, such as `lecture_mode`. */
  options: Record<string, string>;
  /** `audio_password` and `web_password`. */
  passwords: Record<string, string>;
  documents?: string;
}

type Fields = Command['fields'];

const PASSWORDS = ['audio_password', 'web_password'];
/** The parts of a date in a schedule request. */
const CALENDAR = /^(?:start|end)_(?:year|month|day|hour|min|second)$/;

/** What a schedule request says beside the options. */
const NO_OPTIONS = `settings conf_type type documents num_occurrences show_video_links show_conf_passwords mod_vanity
  vanity partial_update timezone start_utc end_utc recur_type duration_secs recurrence subject owner roster avatar
  send_roster_email join_url_part isRecording isInvitation action`.split(/\s+/);

/** Keeps the users' conferences, answers the conferencing interface, and tells owner and invitees of every change. */
export class Conferences {
  readonly all: CompanyConference[] = [];
  readonly #company: Company;
  /**
   * Counts on after deletions, so generated ids and codes aren't used twice.
   */
  #last = 0;

  constructor(company: Company) {
    this.#company = company;
  }

  /** Adds a conference, which begins in an hour and lasts an hour unless `details` say otherwise. */
  add(details: Partial<CompanyConference>): CompanyConference {
    const number = ++this.#last;
    const start = Math.floor(Date.now() / 1000) + 3600;
    // The first conference gets `conf1`, vanity 900001 and leader code 800001. `details` is spread
    // last, so what it contains wins.
    const conference = {
      id: `conf${number}`,
      vanity: String(900_000 + number),
      leaderCode: String(800_000 + number),
      type: 'scheduled',
      owner: '',
      subject: `Conference ${number}`,
      roster: '',
      start,
      end: start + 3600,
      timezone: 'Europe/Berlin',
      options: {},
      passwords: {},
      ...details,
    };
    this.all.push(conference);
    return conference;
  }

  /** The user ids of all who have the conference in their list. */
  membersOf({ owner, roster }: CompanyConference): string[] {
    // Owner `5` with roster `7:1;8:0` gives 5, 7 and 8. The filter drops the empty string that
    // splitting an empty roster leaves. Somebody named twice stays in twice.
    return [owner, ...roster.split(';').map((entry) => entry.split(':')[0] as string)].filter(Boolean);
  }

  /** The conference as the user sees it. */
  describe(conference: CompanyConference, userId: string, source?: string): SOAPObject {
    const { id, type, subject, owner, roster, vanity, leaderCode, documents, recurrence } = conference;
    const { timezone, options, passwords } = conference;
    // The leader's code goes to the owner alone, so a description made for one user can't be
    // reused for another.
    const isOwner = userId === owner;
    const element = el('conference', [
      el('subject', subject),
      el('owner', owner),
      el('roster', roster),
      el('options', options),
      ...Object.entries(passwords).map(([name, password]) => el(name, password)),
      el('access', { vanity }),
      access('participant', vanity),
      ...(isOwner ? [access('leader', leaderCode)] : []),
      ...(timezone ? [time('start', conference.start, timezone), time('end', conference.end, timezone)] : []),
      ...(recurrence ? [rule(conference, recurrence)] : []),
      ...(documents ? [el('documents').attr('id', documents)] : []),
    ]);
    element.attr('id', id).attr('type', type);
    return source ? element.attr('source', source) : element;
  }

  /** Pushes the conference to the users' phones; to invitees as an invitation. */
  announce(conference: CompanyConference, userIds: readonly string[]): void {
    for (const userId of userIds) {
      const source = userId === conference.owner ? 'own' : 'invitation';
      this.push(userId, 'UpdateConference', conference.type, serialize(this.describe(conference, userId, source)));
    }
  }

  push<K extends keyof PipeMessages>(userId: string, name: K, ...args: PipeMessages[K]): void {
    const { session, people } = this.#company;
    // The session is addressed by login name, while conferences hold user ids. An id that no
    // person has is used as the login name itself.
    session.pushTo(people.find(userId)?.loginName ?? userId, name, ...args);
  }

  /** Adds or changes a conference as the user asks. Gives nothing when it belongs to somebody else. */
  schedule({ login, fields }: Command): CompanyConference | undefined {
    const owner = this.#company.people.userIdOf(login);
    const known = this.all.find(({ vanity }) => vanity === fields['mod_vanity']);
    // A vanity that no conference has is refused too, since `known?.owner` is then undefined and
    // differs from the user's id.
    if (fields['mod_vanity'] && known?.owner !== owner) return undefined;
    const conference = known ?? this.add({ owner });
    // Taken before the change, because the roster is overwritten in the same object and those
    // dropped from it could no longer be found.
    const before = known ? this.membersOf(known) : [];
    Object.assign(conference, changesOf(fields));
    // Whatever isn't a password, a calendar part or listed in `NO_OPTIONS` is stored as an option.
    // A new request field that is no option has to be added to that list. Options absent from the
    // request keep their values.
    for (const [name, value] of Object.entries(fields)) {
      if (PASSWORDS.includes(name)) conference.passwords[name] = value;
      else if (!NO_OPTIONS.includes(name) && !CALENDAR.test(name)) conference.options[name] = value;
    }
    const members = this.membersOf(conference);
    this.announce(conference, members);
    for (const userId of before)
      if (!members.includes(userId)) this.push(userId, 'DeleteConference', conference.vanity);
    return conference;
  }

  delete(vanities: readonly string[]): void {
    for (const vanity of vanities) {
      // Vanities that no conference has are skipped. Ownership isn't looked at here; the
      // `bix_conf_delete` answer does that first.
      const at = this.all.findIndex((conference) => conference.vanity === vanity);
      const [deleted] = at < 0 ? [] : this.all.splice(at, 1);
      for (const userId of deleted ? this.membersOf(deleted) : []) this.push(userId, 'DeleteConference', vanity);
    }
  }
}

export function serveConferences(company: Company): void {
  const { session, people, conferences, conversations, calls } = company;
  const answer = (elements: SOAPObject[]) => serialize(el('ulvar_bix', elements));
  // Sent with status 200 like an answer, so a client has to read the body to notice the refusal.
  const refusal = (code: number, vanity: string) =>
    answer([el('message', { text: 'Not your conference', vanity }).attr('type', 'error').attr('code', String(code))]);
  const isPast = ({ end }: CompanyConference) => end * 1000 < Date.now();

  // Fetched before the same name is registered again below, so that requests about settings still
  // reach the earlier answer.
  const askSettings = session.answerOf('bix');
  session.answer('bix', (command, reply) => {
    const { login, fields } = command;
    if (fields['settings'] !== 'none') {
      askSettings(command, reply);
      return;
    }
    const userId = people.userIdOf(login);
    const asked = (fields['vanity'] ?? '').split(';');
    // A conference named by its vanity is found whoever asks. The others need the user as owner or
    // invitee, and then type and end time choose the field that lets them in: one that ended an
    // hour ago needs `expired_vanities` or `all_vanities`.
    const found = conferences.all.filter((conference) => {
      if (asked.includes(conference.vanity)) return true;
      if (!conferences.membersOf(conference).includes(userId)) return false;
      if (conference.type === 'recording') return !!fields['all_recordings'];
      return !!(fields['all_vanities'] || fields[isPast(conference) ? 'expired_vanities' : 'current_vanities']);
    });
    reply.send(200, answer(found.map((conference) => conferences.describe(conference, userId))));
  });
  session.answer('conference', ({ fields }, reply) => {
    const found = conferences.all.filter(({ vanity }) => vanity === fields['access_code']);
    // The empty user id matches no owner who has an id, so the leader's code is left out.
    reply.send(200, answer(found.map((conference) => conferences.describe(conference, ''))));
  });
  session.answer('bix_conf_schedule', (command, reply) => {
    const { login, fields } = command;
    const conference = conferences.schedule(command);
    if (conference) reply.send(200, answer([conferences.describe(conference, people.userIdOf(login))]));
    else reply.send(200, refusal(2001, fields['mod_vanity'] ?? ''));
  });
  session.answer('bix_conf_delete', ({ login, fields }, reply) => {
    const vanities = (fields['delete_vanity'] ?? '').split(';');
    // One vanity of somebody else's conference refuses the whole request, so nothing is deleted by
    // halves. Unknown vanities don't count as foreign.
    const foreign = conferences.all.find(
      ({ vanity, owner }) => vanities.includes(vanity) && owner !== people.userIdOf(login),
    );
    if (!foreign) conferences.delete(vanities);
    reply.send(200, foreign ? refusal(2001, foreign.vanity) : answer([]));
  });
  // Turns a conference into the conversation with the same id. An unknown `callid` gives an empty
  // owner and subject.
  const meetingOf = (callid: string) => {
    const { owner = '', subject = '', options } = conferences.all.find(({ id }) => id === callid) ?? {};
    const meeting = conversations.begin(owner, callid);
    // Once the meeting has begun its leaders decide whether it is a lecture.
    meeting.pairs['lecture_mode'] ??= String(bool.parseBool(options?.['lecture_mode']));
    Object.assign(meeting.pairs, { subject, bix_conference: 'true' });
    return meeting;
  };
  session.answer('open_conference_window', ({ login, fields }, reply) => {
    reply.send(200);
    const { callid = '', privs } = fields;
    const userid = people.userIdOf(login);
    conversations.change(() => {
      const meeting = meetingOf(callid);
      const leg = { type: 'im', userid, creator: userid, state: 'ACTIVE', isLeader: privs === 'leader' } as const;
      if (!meeting.legOf(userid, 'im')) conversations.addLeg(meeting, leg);
    });
    // Whoever comes in is greeted with a message that has no text.
    session.pushTo(login, 'AddIM', callid, '', userid, login, userid, '', false, conversations.nextId());
  });
  session.answer('join_bix_conference', ({ login, fields }, reply) => {
    reply.send(200);
    const { callid = '', phone, privs } = fields;
    const me = people.userIdOf(login);
    conversations.change(() => {
      const meeting = meetingOf(callid);
      // The first to join by phone opens the call; while an audio leg exists, others are just
      // invited.
      if (!meeting.of('audio').length) calls.open(meeting);
      // The conference calls a user once, however often he asks.
      if (!meeting.legOf(me, 'audio')) calls.invite(meeting, me, me, phone).isLeader = privs === 'leader';
    });
  });
  session.answer('get_roster_invites', ({ login }, reply) => {
    reply.send(200);
    const userId = people.userIdOf(login);
    for (const conference of conferences.all) {
      // `membersOf` includes the owner, who is no invitee of his own conference.
      const isInvited = conference.owner !== userId && conferences.membersOf(conference).includes(userId);
      if (isInvited) conferences.announce(conference, [userId]);
    }
  });
}

/**
 * Gives just the fields that the request has, so that `Object.assign` in `schedule` leaves the
 * others as they were. An empty subject or roster counts as a change and clears it, while an empty
 * timezone, type or recurrence is ignored.
 */
function changesOf(fields: Fields): Partial<CompanyConference> {
  const { subject, roster, timezone, conf_type: type, recurrence: pattern } = fields;
  return {
    ...(subject !== undefined && { subject }),
    ...(roster !== undefined && { roster }),
    ...(timezone && { timezone }),
    ...(type && { type }),
    ...timeOf('start', fields),
    ...timeOf('end', fields),
    ...(pattern && {
      recurrence: { pattern, type: fields['recur_type'] ?? '', duration: fields['duration_secs'] ?? '' },
    }),
  };
}

/** The company and its phones are in one time zone. */
function timeOf(name: 'start' | 'end', fields: Fields): Partial<CompanyConference> {
  const utc = fields[`${name}_utc`];
  if (utc) return { [name]: Number(utc) };
  // A missing part becomes NaN: without a year the time is left unchanged, and with one all six
  // parts are needed. `Date` counts months from 0, so a 3 for March is passed as 2. The parts are
  // read in the process's local time zone.
  const [year, month, ...rest] = ['year', 'month', 'day', 'hour', 'min', 'second'].map((part) =>
    Number(fields[`${name}_${part}`]),
  ) as [number, number, number, number, number, number];
  return year ? { [name]: new Date(year, month - 1, ...rest).getTime() / 1000 } : {};
}

function access(type: string, code: string): SOAPObject {
  return el('access', { code }).attr('type', type).attr('active', 'true');
}

/**
 * NTP counts seconds from 1900 and Unix time from 1970, with 2,208,988,800 seconds between them.
 */
function time(name: 'start' | 'end', seconds: number, timezone: string): SOAPObject {
  return el('time', { timezone })
    .attr('name', name)
    .attr('utc', String(seconds))
    .attr('ntp', String(seconds + 2_208_988_800));
}

const DAYS = ['SUN', 'MON', 'TUE', 'WED', 'THU', 'FRI', 'SAT'];

/** The first occurrence is as much as a phone needs to show. */
function rule({ start }: CompanyConference, recurrence: NonNullable<CompanyConference['recurrence']>): SOAPObject {
  const { pattern, type, duration } = recurrence;
  // `N-1-2-TUE` splits into kind N, interval 1 and the rest, which gives week 2 and day 3, as days
  // count from SUN as 1. `M-1-15` gives date 15 and no day.
  const [kind, interval, ...rest] = pattern.split('-');
  // With a start of 1000 and a duration of `1800` it ends at 2800. An empty duration counts as 0.
  const occurrence = el('occurrence')
    .attr('start_utc', String(start))
    .attr('end_utc', String(start + Number(duration)));
  const days = rest.filter((day) => DAYS.includes(day)).map((day) => el('day', DAYS.indexOf(day) + 1));
  const element = el('recurrence', [
    el('interval', interval),
    el('duration', duration),
    ...days,
    kind === 'M' ? el('date', rest[0]) : undefined,
    kind === 'N' ? el('week', rest[0]) : undefined,
    occurrence,
  ]);
  return element.attr('type', encodeXml(type)).attr('pattern', encodeXml(pattern));
}
