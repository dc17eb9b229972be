/*
 * Drives the meeting manager of one or more signed-in phones against a simulated company server,
 * and compares what each host hears with what the server was sent. A test typically calls the
 * manager through `hear`, which lets simulated seconds pass and gives the events back as short
 * lines. Reading the events also empties them, so the order of the calls matters, and a `hear`
 * without a step clears what the preparation has caused. Phones started with the same `Company`
 * act on the same meetings.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import type { CompanyConference } from '../../../../dev/server/services/conferences';
import {
  logIn,
  MONDAY,
  type SignedIn,
  type StartOptions,
  seconds,
  startSignedIn,
} from '../../../../dev/testing/middleware';
import type { CCoreLibrary } from '../../infrastructure/library';
import type { CConference } from '../../infrastructure/model/conference';
import type { CMeetingManager, MeetingInfo, MeetingJson } from '.';

/**
 * `getTime` gives milliseconds, while meeting times are in seconds. The simulated clock starts
 * here and runs on with each wait, so `NOW` is where a test begins and not its present moment.
 */
const NOW = MONDAY.getTime() / 1000;
const HOUR = 3600;
const DAY = 24 * HOUR;
const AL = 'al@example.com';
const BO = 'bo@example.com';

const start = (options: StartOptions = {}) => startSignedIn('meetingManager', options);
const managerOf = ({ root }: SignedIn) => root.meetingManager as CMeetingManager;
const core = ({ root }: SignedIn) => root.getProtectedObject('core') as CCoreLibrary;

/**
 * One shape stands for the data of different events. Each field is optional because an event
 * brings only some of them, and `hear` leaves out those that are missing.
 */
interface Payload {
  readonly meeting?: MeetingJson;
  readonly document?: { id: string; status?: string };
  readonly error?: { resultCode: string; comment: string };
  readonly labelKey?: string;
  readonly callId?: string;
  readonly state?: string;
  readonly requestId?: string;
}

/** What the host hears after the step, in short. */
async function hear(phone: SignedIn, step?: (manager: CMeetingManager) => unknown, wait = 1): Promise<string[]> {
  // The result of the step is dropped, so a test that needs it collects it inside the step. What
  // the step throws isn't caught and fails the test.
  step?.(managerOf(phone));
  // Answers arrive only while simulated time passes. A second is enough for a plain command; tests
  // with a break wait longer, for the phone to connect again.
  await seconds(wait);
  return phone.events().map(([event, data]) => {
    // Some events have no data, hence the empty object.
    const { meeting, document, error, labelKey, callId, state, requestId } = (data ?? {}) as Payload;
    // This order fixes how the expected lines read: subject, document, status, error code, label,
    // call id, state. A refused change thus reads `ErrorOccurred MEETING.MODIFICATION_FAILED conf1
    // r2`.
    const told = [meeting?.subject, document?.id, document?.status, error?.resultCode, labelKey, callId, state];
    // Request ids with this prefix are made by the middleware and can't be foretold, so they are
    // left out. An id that the test itself gave stays and shows that the event belongs to its
    // request.
    const isMade = requestId?.startsWith('QOR_MDW_');
    return [event.replace(/onMeetingMgr_/, ''), ...told, isMade ? '' : requestId].filter(Boolean).join(' ');
  });
}

/** The fields of the latest command of that name. */
const sent = ({ company }: SignedIn, name: string) =>
  company.session.commands.filter(({ action }) => action === name).at(-1)?.fields;

const invitees = ({ listInvited }: MeetingJson) =>
  listInvited.map(({ userid, isLeader, answer }) => [userid, isLeader && 'leader', answer].filter(Boolean).join(' '));

/**
 * Month 1 is January here, as in `CalendarDate`, while `Date` counts from 0. So `date(3, 3)` and
 * `utc(3, 3)` both mean 3 March 2026 at 10:30, the latter read in the time zone of the process.
 */
const date = (month: number, day: number, hour = 10) => ({ year: 2026, month, day, hour, minute: 30 });
const utc = (month: number, day: number, hour = 10) => new Date(2026, month - 1, day, hour, 30).getTime() / 1000;

test('a recurring meeting is made, joined, changed and deleted', async () => {
  const al = await start();
  const bo = await start({ company: al.company, login: 'bo' });
  await hear(al);
  await hear(bo);
  // 3 and 31 March 2026 are both Tuesdays, which the third flag of `daylist` stands for, as Sunday
  // comes first. Each occurrence takes 1800 seconds, so `end_date` bounds the series and not one
  // meeting.
  const plan: MeetingInfo = {
    subject: 'Plan',
    type: 'scheduled',
    profileId: 'webinar',
    audioPassword: '47-11',
    timeInfo: {
      start_date: date(3, 3),
      end_date: date(3, 31),
      timezone: 'Europe/Berlin',
      recurrence: { type: 'weekly', duration: 1800, daylist: [0, 0, 1, 0, 0, 0, 0] },
    },
    listInvited: [{ userid: BO, isLeader: true, answer: 'accept' }],
  };
  // True only says that the request was taken. The meeting itself comes with the event, after the
  // server has answered.
  expect(managerOf(al).createMeeting(plan, 'r1')).toBe(true);
  await seconds(1);
  // Takes the data of the first event. The defaults keep the destructuring from throwing when none
  // has come, so the expectations below fail instead.
  const [[, { meeting } = {}] = []] = al.events() as [string, { meeting: MeetingJson }][];
  const { timeInfo, ownerParticipant, ...rest } = meeting as MeetingJson;
  expect(rest).toMatchObject({
    ...{ callId: 'conf1', vanity: '900001', type: 'scheduled', subject: 'Plan', profileId: 'webinar' },
    accessCodes: { participant: '900001', leader: '800001' },
    joinUrls: { leader: 'https://uc.example.com/call/800001' },
    audioPassword: '47-11',
    listDocuments: [],
  });
  expect([ownerParticipant?.login, invitees(meeting as MeetingJson)]).toEqual(['al', [`${BO} leader accept`]]);
  // The missing interval has become 1 and the flags of the days are booleans. The end of the
  // occurrence is its start plus the 1800 seconds of `duration`, not the end of the series.
  expect(timeInfo).toEqual({
    ...{ start_utc: utc(3, 3), end_utc: utc(3, 31), timezone: 'Europe/Berlin' },
    recurrence: {
      ...{ type: 'weekly', interval: 1, duration: 1800, daylist: [false, false, true, false, false, false, false] },
      occurrences: [{ start: utc(3, 3), end: utc(3, 3) + 1800 }],
    },
  });
  // The password reaches the host with the meeting, but must not be written to the log.
  expect(al.host.log.join()).not.toContain('47-11');
  expect((await hear(bo)).at(-1)).toBe('meetingStatusChanged conf1 inactive');

  const query = { callId: 'conf1', utcTime: utc(3, 3) };
  const manager = managerOf(bo);
  expect([manager.isExpiredMeeting(query), manager.isActiveMeeting(query)]).toEqual([false, false]);
  // From 3 March the next Tuesday is the 10th. Nothing comes before the first occurrence, so the
  // other direction gives null. Both results are returned and also announced under the request id.
  expect([manager.nextRecurringMeeting(query, 'r2'), manager.previousRecurringMeeting(query, 'r3')]).toEqual([
    utc(3, 10),
    null,
  ]);
  expect(bo.events()).toEqual([
    ['onMeetingMgr_recurringMeetingTime', { 'nextRecurringTime ': utc(3, 10), requestId: 'r2' }],
    ['onMeetingMgr_recurringMeetingTime', { previousRecurringTime: null, requestId: 'r3' }],
  ]);
  const isActive = (utcTime: number) => manager.isActiveRecurringMeetingOnTime({ callId: 'conf1', utcTime });
  // The last second still counts: 1800 seconds after the start the occurrence is active, one
  // second later it isn't.
  expect([isActive(utc(3, 10) + 1800), isActive(utc(3, 10) + 1801)]).toEqual([true, false]);

  await hear(bo, () => manager.joinMeeting({ callId: 'conf1' }));
  expect(sent(bo, 'open_conference_window')).toMatchObject({ callid: 'conf1', vanity: '900001', privs: 'participant' });

  // The new list replaces the old one. Bo isn't on it any more, so for him the meeting is deleted,
  // still under the subject that he knew.
  const change = { callId: 'conf1', subject: 'New plan', listInvited: [{ userid: 'cy@example.com' }] };
  expect(await hear(al, (of) => of.modifyMeeting(change, 'r4'))).toEqual([
    'modifyMeetingDone New plan r4',
    'meetingUpdated New plan',
  ]);
  const partial = sent(al, 'bix_conf_schedule');
  expect(partial).toMatchObject({ partial_update: 'true', roster: 'cy@example.com', send_roster_email: 'true' });
  // A partial update carries no password field at all, not even an empty one, since the change
  // doesn't speak of passwords.
  expect(Object.keys(partial ?? {}).filter((name) => name.endsWith('password'))).toEqual([]);
  expect((await hear(bo)).at(-1)).toBe('meetingDeleted Plan');

  // The fraction checks that only whole seconds are sent: `NOW + DAY + 0.9` goes out as `NOW +
  // DAY`.
  const short = { start_utc: NOW + DAY + 0.9, end_utc: NOW + DAY + HOUR };
  const anew = { ...change, timeInfo: short, listInvited: [{ userid: BO }] };
  expect(await hear(al, (of) => of.modifyMeetingWithAll(anew, 'r5'))).toEqual([
    'modifyMeetingDone New plan r5',
    'meetingUpdated New plan',
  ]);
  expect(sent(al, 'bix_conf_schedule')).toMatchObject({ start_utc: `${NOW + DAY}`, mod_vanity: '900001', roster: BO });
  // The new times name no recurrence, so the meeting is no longer a series. `modifyMeetingWithAll`
  // describes the whole meeting anew, where `modifyMeeting` sends a part.
  expect(sent(al, 'bix_conf_schedule')).not.toHaveProperty('recurrence');

  // The meeting is found by its access code alone. `no_email` is turned round on the way to the
  // server, where it becomes `send_roster_email: '0'`.
  expect(await hear(al, (of) => of.deleteMeeting({ vanity: '900001', no_email: 'true' }, 'r6'))).toEqual([
    'meetingDeleted New plan',
    'deleteMeetingDone r6',
  ]);
  expect(sent(al, 'bix_conf_delete')).toMatchObject({ delete_vanity: '900001', send_roster_email: '0' });
  // Bo was invited again by the second change, so he hears of the deletion, now with the new
  // subject.
  expect((await hear(bo)).at(-1)).toBe('meetingDeleted New plan');
});

test('a meeting takes no longer than the server allows', async () => {
  const al = await start();
  const { systemManager } = al.root;
  // As the results below show, the limits are 30 days for a recurring meeting, 3 days for a
  // reservationless one and 1 day for others. Each differs from the next so that a mix-up would
  // show.
  systemManager.setMaximumConferenceDuration(30 * DAY, 3 * DAY, DAY);
  const manager = managerOf(al);
  /** What is sent of the times, or why nothing is. */
  const schedule = async (timeInfo: MeetingInfo['timeInfo'], type?: string) => {
    // Drops the events of the schedule before this one; otherwise its refusal could be read as the
    // answer to this one.
    al.events();
    // A refusal is known at once and nothing goes to the server, so there is nothing to wait for
    // and `sent` would show an earlier command.
    if (!manager.createMeeting({ subject: 'x', type, timeInfo })) {
      return al
        .events()
        .map(([, data]) => [(data as Payload).labelKey, (data as Payload & { calledApi: string }).calledApi]);
    }
    await seconds(1);
    const { start_utc, end_utc, recurrence, start_day, end_day, end_hour } = sent(al, 'bix_conf_schedule') ?? {};
    // Times go out either as seconds or as calendar fields. For seconds the span is given in whole
    // hours, so a day and one second also reads 24. Without `start_utc` the days and the hour of
    // the end are shown instead.
    const hours = start_utc && Math.floor((Number(end_utc) - Number(start_utc)) / HOUR);
    return [hours ?? `${start_day}-${end_day} ${end_hour}`, recurrence].filter(Boolean).join(' ');
  };
  // Besides the reason it names the step that refused, so a refusal by some other part doesn't
  // pass for the expected one.
  const refused = (reason: string) => [[`MEETING.${reason}`, 'initConferenceWithMeetingInfo']];
  const start_utc = NOW + DAY;
  const day = { start_utc, end_utc: start_utc + DAY };
  // One second over the limit of a plain meeting, and well within the other two limits. It is
  // therefore refused or taken according to the kind of meeting alone.
  const long = { start_utc, end_utc: start_utc + DAY + 1 };
  const weekly = { type: 'weekly' };
  // The clocks may change within the four weeks.
  const fourWeeks = (utc(3, 31) - utc(3, 3)) / HOUR;
  // Without an end a meeting gets the longest span of its kind: 24, 72 or 720 hours. Three daily
  // occurrences span two days, hence 48. The series begins on a Tuesday: 21 weekdays end on the
  // Tuesday four weeks later, while the 24th falls on a Friday 31 days after the start, beyond the
  // 30 days allowed. A recurrence without the type `scheduled` gets the limit of one day.
  expect([
    await schedule({ start_utc }, 'scheduled'),
    await schedule({}, 'reservationless'),
    await schedule(day),
    await schedule(long),
    await schedule(long, 'reservationless'),
    await schedule({ ...long, recurrence: weekly }, 'scheduled'),
    await schedule({ ...long, recurrence: weekly }),
    await schedule({ start_date: date(3, 3) }),
    await schedule({ start_date: date(3, 3), end_date: date(3, 5) }),
    await schedule({ start_date: { ...date(3, 3), minute: undefined as never } }),
    await schedule(
      { start_utc, recurrence: { type: 'weekly', daylist: [0, 0, 0, 0, 0, 0, 0], interval: 2 } },
      'scheduled',
    ),
    // MONDAY is the day before.
    await schedule({ start_utc, recurrence: { type: 'daily', numberOccurrences: 3 } }, 'scheduled'),
    await schedule({ start_utc, recurrence: { type: 'monthly' } }, 'scheduled'),
    await schedule({ start_utc, recurrence: { type: 'monthly_by_week' } }, 'scheduled'),
    await schedule({ start_utc, recurrence: { type: 'weekdays', numberOccurrences: 21 } }, 'scheduled'),
    await schedule({ start_utc, recurrence: { type: 'weekdays', numberOccurrences: 24 } }, 'scheduled'),
  ]).toEqual([
    '24',
    '72',
    '24',
    refused('MAX_DURATION_EXCEEDED'),
    '24',
    '24 W-1-MON-TUE-WED-THU-FRI',
    refused('MAX_DURATION_EXCEEDED'),
    '3-4 10',
    refused('MAX_DURATION_EXCEEDED'),
    [['GLOBAL_PARAMETER_ERROR', 'initConferenceWithMeetingInfo']],
    '720 W-2-MON',
    '48 D-1',
    '720 M-1-3',
    '720 N-1-1-MON',
    `${fourWeeks} W-1-MON-TUE-WED-THU-FRI`,
    refused('OCCURRENCES_NUMBER_EXCEEDED'),
  ]);
});

test('whoever can be invited is, and the host hears of the others', async () => {
  const al = await start();
  al.company.session.pushTo('al', 'AddBuddy', '0891', 'Zed', '~', 'speed_dial');
  await hear(al);
  // The contact is known by the number 0891, and a roster needs a mail address. With this one he
  // can be invited, and the roster names the address instead of the number. Had he not arrived
  // yet, the address would go to a throwaway object and the test would fail below.
  Object.assign(core(al).buddies.users['0891'] ?? {}, { email: 'zed@home.example' });
  await hear(al);
  // The first id contains `:` and `;`, which separate the parts of a roster, so it would be read
  // as several entries. The third has no contact behind it and the fourth is no id at all. The
  // other two can be invited.
  const listInvited = [
    { userid: 'zed:leader;x@home.example' },
    { userid: '0891' },
    { userid: '0892' },
    { userid: null as never },
    { userid: BO, isLeader: true },
  ];
  const failure = 'ErrorOccurred MEETING.CONTACT.CONTACT_CAN_NOT_BE_INVITED r1';
  // One error comes for each invitee left out, all under the id of the request. They don't stop
  // the meeting, which is made with the remaining two.
  expect(await hear(al, (of) => of.createMeeting({ subject: 'Plan', listInvited }, 'r1'))).toEqual([
    ...[failure, failure, failure],
    'createMeetingDone Plan r1',
    'meetingUpdated Plan',
    'meetingStatusChanged conf1 inactive',
  ]);
  expect(sent(al, 'bix_conf_schedule')?.['roster']).toBe(`zed@home.example;${BO}:leader`);
});

test('whoever is invited from outside keeps the name that the host gives him, from the first meeting on', async () => {
  const al = await start();
  // The host writes `nickName`, while participants carry `nickname`; the expectation below checks
  // that one becomes the other. A null picture must not get in the way.
  const zoe = { userid: 'Zoe@home.example', firstName: 'Zoe', lastName: 'Lee', nickName: 'Zo', imgSrc: null as never };
  // Bo belongs to the company, so his own first name wins over the one given here.
  const bo = { userid: BO, firstName: 'Bobby' };
  const met = { userid: 'ann@home.example', firstName: 'Ann' };
  // Makes Ann known before she is invited and without a name. The name from the invitation must
  // still reach her, though her participant isn't new.
  al.root.participantManager.party(met.userid);
  await seconds(10);
  managerOf(al).createMeeting({ subject: 'Plan', listInvited: [zoe, bo, met] });
  await seconds(1);
  const made = al.events().find(([name]) => name === 'onMeetingMgr_createMeetingDone')?.[1] as { meeting: MeetingJson };
  const named = { firstName: 'Zoe', lastName: 'Lee', nickname: 'Zo' };
  // The event of the creation must already have the names, as the host shows the meeting from it.
  expect(made.meeting.listInvited).toMatchObject([named, { firstName: 'Bo' }, { firstName: 'Ann' }]);
  expect(al.root.participantManager.party(zoe.userid)).toMatchObject({ ...named, type: 'UNKNOWN' });
});

test('who is invited stands in the roster', async () => {
  const company = new Company();
  // Mixes good entries with broken ones: empty, without an id, with an unknown word, repeated, and
  // with two answers. The last entry, `drop`, stands alone and is thus an id and not a mark.
  const roster =
    'u9@uc:leader:accept;u2@uc:drop;;:leader;5:x;u9@uc:drop;u3@uc;u4@uc:accept:decline;u3@uc:tentative;drop';
  company.conferences.add({ owner: AL, roster });
  const al = await start({ company });
  const updated = al.events().find(([name]) => name === 'onMeetingMgr_meetingUpdated')?.[1] as { meeting: MeetingJson };
  const named = updated.meeting.listInvited.map(({ isLeader, answer }) => [isLeader, answer]);
  // The id `5` comes first because an object lists integer keys before others. A later entry
  // overrides the answer of u3, and the last of two answers counts for u4. An entry with the mark
  // `drop` is passed over: u2 is missing, but u9 keeps what his earlier entry said.
  expect(named).toEqual([
    [undefined, undefined],
    [true, 'accept'],
    [undefined, 'tentative'],
    [undefined, 'decline'],
    [undefined, undefined],
  ]);
  // `toEqual` takes an undefined field for a missing one. A meeting without recurrence or calendar
  // times must therefore show none of these.
  expect(updated.meeting.timeInfo).toEqual({
    start_utc: expect.any(Number),
    end_utc: expect.any(Number),
    timezone: 'Europe/Berlin',
  });
  const held = core(al).conferences.conferenceById['conf1'] as CConference;
  // The 59 seconds must vanish without rounding the minute up to 31, and month 2 of `Date` must
  // come out as 3.
  held.time.start_time = new Date(2026, 2, 3, 10, 30, 59);
  Object.assign(held, { has_call_link: 'x', schedule_context: 'y', exchange_data: { exchange_connector_status: '1' } });
  // `meetingOf` describes the conference as it stands at the call, so fields set by hand on the
  // held one show. Only the text `1` as connector status counts as synchronised.
  expect(managerOf(al).meetingOf(held)).toMatchObject({
    timeInfo: { start_date: date(3, 3) },
    options: { audio_callback_allowed: 'x', creation_context: 'y' },
    isActiveExchangeSynchro: true,
  });
});

test('what the server refuses reaches the host by its reason', async () => {
  const company = new Company();
  company.conferences.add({ owner: AL, subject: 'Plan' });
  const al = await start({ company });
  await hear(al);
  // Both commands that change meetings get the same refusal, so the differing labels below come
  // from the request and not from the server.
  const refuse = (code: number) => {
    const refusal = `<ulvar_bix><message type="error" code="${code}"><text>No</text></message></ulvar_bix>`;
    for (const action of ['bix_conf_schedule', 'bix_conf_delete']) company.session.answer(action, refusal);
  };
  const held = core(al).conferences.conferenceById['conf1'];
  const change = { callId: 'conf1', subject: 'New' };
  // This code has a reason of its own, whatever was asked. Code 1 has none, so the label then
  // tells which request failed.
  refuse(2024);
  expect(await hear(al, (of) => of.createMeeting({}, 'r1'))).toEqual([
    'ErrorOccurred MEETING.MAX_NUMBER_CONF_REACHED r1',
  ]);
  refuse(1);
  expect([
    ...(await hear(al, (of) => of.createMeeting({}, 'r1'))),
    ...(await hear(al, (of) => of.modifyMeeting(change, 'r2'))),
    ...(await hear(al, (of) => of.modifyMeetingWithAll({ ...change, timeInfo: {} }, 'r3'))),
    ...(await hear(al, (of) => of.deleteMeeting(change, 'r4'))),
  ]).toEqual([
    'ErrorOccurred MEETING.SCHEDULE_FAILED r1',
    'ErrorOccurred MEETING.MODIFICATION_FAILED conf1 r2',
    'ErrorOccurred MEETING.SCHEDULE_FAILED conf1 r3',
    'ErrorOccurred MEETING.DELETE_FAILED conf1 r4',
  ]);
  // A refused change leaves the held conference as it was: still the same object, with its old
  // subject.
  expect([held?.subject, core(al).conferences.conferenceById['conf1'] === held]).toEqual(['Plan', true]);
  const commands = company.session.commands.length;
  // The access code exists but the call id doesn't. The call id decides, so the meeting isn't
  // found by its code.
  const unknown = { callId: 'who', vanity: '900001' };
  const results: unknown[] = [];
  const heard = await hear(al, (of) => {
    // The methods are taken off the manager and called without it, so they must work without a
    // `this` from the caller.
    const requests = [of.modifyMeeting, of.modifyMeetingWithAll, of.deleteMeeting, of.joinMeeting, of.isExpiredMeeting];
    for (const request of requests) results.push(request({}), request(unknown));
    // `nextRecurringMeeting` treats an unknown meeting as having no next time: null and its usual
    // event, but no error.
    results.push(of.modifyMeeting({ ...change, timeInfo: { start_utc: NOW } }), of.nextRecurringMeeting(unknown));
  });
  const wrong = 'ErrorOccurred GLOBAL_PARAMETER_ERROR';
  expect(heard).toEqual([
    ...Array(5)
      .fill([wrong, `${wrong} who`])
      .flat(),
    `${wrong} conf1`,
    'recurringMeetingTime',
  ]);
  // Five requests made twice and one change of times give 11 times false; the null comes from the
  // recurring one.
  expect(results).toEqual([...Array(11).fill(false), null]);
  // Wrong parameters are caught on the phone, so the server isn't asked.
  expect(company.session.commands.length).toBe(commands);
});

test('the meetings are loaded with each connection, and the history after them', async () => {
  const company = new Company();
  // Both meetings ended a minute before `NOW` and differ in who owns them. The owner keeps his as
  // expired; the invitee's is taken away. Both follow only after `meetingsLoaded`.
  company.conferences.add({ owner: AL, subject: 'Own', start: NOW - HOUR, end: NOW - 60 });
  company.conferences.add({ owner: BO, subject: 'Over', roster: AL, start: NOW - HOUR, end: NOW - 60 });
  const al = await start({ company });
  // Each invitation comes twice: the server also pushes it.
  const heard = (await hear(al)).filter((event, at, all) => all.indexOf(event) === at);
  expect(heard).toEqual([
    'meetingUpdated Own',
    'meetingUpdated Over',
    'meetingsLoaded',
    'meetingStatusChanged conf1 expired',
    'meetingDeleted Over',
  ]);
  // Cutting the pipe makes the phone connect anew, which loads the meetings again with the answer
  // set here. The other events of the new connection don't matter and are filtered out.
  const again = async (answer: string) => {
    company.session.answer('bix', answer);
    company.session.pipe?.cut();
    return (await hear(al, undefined, 10)).filter((event) => /Loaded|Error/i.test(event));
  };
  expect(await again('<ulvar_bix/>')).toEqual(['meetingsLoaded']);
  const refusal = '<ulvar_bix><message type="error" code="1500"/></ulvar_bix>';
  // The refusal is reported and the load still ends with `meetingsLoaded`, so a host that waits
  // for it goes on.
  expect(await again(refusal)).toEqual(['ErrorOccurred MEETING.INVALID_SIGNIN_COOKIES', 'meetingsLoaded']);
  managerOf(al).isMeetingsAutomaticallyLoaded = false;
  // The server would still refuse, so even an error would show that the phone had asked.
  expect(await again(refusal)).toEqual([]);
});

test('pages of the server load no meetings, and one of them hides its meetings while that is away', async () => {
  const company = new Company();
  company.conferences.add({ owner: AL, subject: 'Plan', start: NOW + 120, end: NOW + HOUR });
  const al = await start({ company });
  await hear(al);
  for (const applicationType of ['ui_web_mw', 'ui_web']) {
    // The type is changed on a running phone, so it must be looked at with each connection and not
    // just at the start.
    Object.assign(al.root, { applicationType });
    company.session.pipe?.cut();
    expect(await hear(al, undefined, 10)).toEqual([]);
  }
  // Puts a fixed value over the state, while the events of the server still come in.
  Object.defineProperty(al.root.connectManager, 'qadConnectionState', { value: 'disconnected' });
  company.conferences.announce(company.conferences.all[0] as CompanyConference, [AL]);
  // The meeting starts 120 seconds after `NOW`. The wait of 180 goes past that, so a change to
  // active would be heard as well.
  expect(await hear(al, undefined, 180)).toEqual([]);
});

test('a load that a break cuts short is left to the next connection', async () => {
  const company = new Company();
  const al = await start({ company });
  await hear(al);
  const answer = company.session.answerOf('bix');
  // Takes the request and never answers, so the load hangs until the next cut ends it.
  company.session.answer('bix', () => {});
  company.session.pipe?.cut();
  await seconds(10);
  company.session.answer('bix', answer);
  company.session.pipe?.cut();
  // Of the two loads only the second may speak. The long wait gives the first one time to come up
  // late, as an error or as a second `meetingsLoaded`.
  expect(await hear(al, undefined, 200)).toEqual(['meetingsLoaded']);
});

test('what others do to their meetings during a break shows after it', async () => {
  const company = new Company();
  // Al gets a network of his own, so he can be cut off while Bo goes on changing meetings.
  const network = company.network();
  const al = await start({ company, network });
  const bo = await start({ company, login: 'bo' });
  const listInvited = [{ userid: AL }, { userid: 'cy@example.com' }];
  for (const subject of ['Cancelled', 'Without him', 'Plan']) managerOf(bo).createMeeting({ subject, listInvited });
  // Al isn't invited to this one and gets it by its access code. Like his own meeting, it must
  // outlast the break, though no invitation names him.
  managerOf(bo).createMeeting({ subject: 'Found', listInvited: listInvited.slice(1) });
  await seconds(1);
  managerOf(al).createMeeting({ subject: 'Own' });
  managerOf(al).loadMeetingUsingAccessCode({ vanity: '900004' });
  managerOf(bo).addDocument({ callId: 'conf3', listFiles: [file('a'), file('b')] });
  await seconds(1);
  managerOf(al).addDocument({ callId: 'conf5', listFiles: [file('c')] });
  await hear(al, undefined, 5);

  // From here Al can't hear of Bo's changes. After the break they have to be found by comparing
  // what he holds with what the server has.
  network.reachable = false;
  await seconds(5);
  managerOf(bo).deleteMeeting({ callId: 'conf1' });
  managerOf(bo).modifyMeeting({ callId: 'conf2', listInvited: listInvited.slice(1) });
  managerOf(bo).deleteDocument({ callId: 'conf3', docId: '1' });
  await seconds(5);
  expect(await hear(al)).toEqual([]);
  network.reachable = true;
  al.root.connectManager.checkNetworkConnection();
  const gone = (await hear(al, undefined, 60)).filter((event) => /Deleted/.test(event));
  // Only the changed things go: the cancelled meeting, the one without him and the deleted
  // document. `Found`, `Own` and the other documents are missing from this list because they stay.
  expect(gone).toEqual(['meetingDeleted Cancelled', 'meetingDeleted Without him', 'documentDeleted 1 ready']);
});

test('documents stay though the connection breaks again while the server is asked for them, and is slow to come back', async () => {
  const company = new Company();
  const bo = await start({ company, login: 'bo' });
  for (const subject of ['One', 'Two', 'Three'])
    managerOf(bo).createMeeting({ subject, listInvited: [{ userid: AL }] });
  await seconds(1);
  for (const { id } of company.conferences.all) managerOf(bo).addDocument({ callId: id, listFiles: [file('a')] });
  const al = await start({ company });
  await seconds(10);
  // Holds back the document lists, so that the next cut falls while they are still asked for.
  company.delayAnswers(4, ({ body }) => body.includes('get_document_list'));
  company.session.pipe?.cut();
  await hear(al, undefined, 8);
  company.delayRequests(40, ({ body }) => body.includes('signin'));
  company.session.pipe?.cut();
  // A list that never came must not be taken for an empty one, or the documents would be announced
  // as deleted.
  expect((await hear(al, undefined, 100)).filter((event) => /Deleted/.test(event))).toEqual([]);
});

test('whoever joins a meeting during a break hears when the server does not', async () => {
  const company = new Company();
  company.conferences.add({ owner: BO, subject: 'Plan', roster: AL });
  const al = await start({ company });
  const join = (of: CMeetingManager) => expect(of.joinMeeting({ vanity: '900001' }, 'r1')).toBe(true);
  const errors = async (step?: typeof join, wait = 30) =>
    (await hear(al, step, wait)).filter((event) => event.startsWith('Error'));
  const lost = ['ErrorOccurred GLOBAL_QAD_DISCONNECT_ERROR conf1 r1'];
  company.reachable = false;
  await seconds(1);
  // The loss is told within a second. The check that follows 20 seconds after it falls into the
  // second wait and must not tell it again.
  expect([await errors(join, 1), await errors()]).toEqual([lost, []]);
  company.reachable = true;
  al.root.connectManager.checkNetworkConnection();
  await seconds(30);

  // Only the event pipe breaks: the server lets him in, though the answer comes too late.
  company.delayAnswers(2, ({ body }) => body.includes('open_conference_window'));
  company.session.pipe?.cut();
  // The 30 seconds cover the 20 that `LETTING_IN` leaves a connection to come back, so a late
  // false alarm would be heard here.
  expect(await errors(join)).toEqual([]);
  // Shows why there was no error: Al has a leg in the meeting, which the check takes as being in.
  expect(core(al).conversations.getCall('conf1')?.getMyLeg('im')).toBeDefined();
});

test('a meeting without times is none, unless the user looks for it', async () => {
  const company = new Company();
  // Zero for both times is what makes a meeting one without times, as `isScheduled` sees it.
  const add = (subject: string, details: object) =>
    company.conferences.add({ owner: AL, subject, start: 0, end: 0, ...details });
  add('Broken', {});
  add('Bridge', { type: 'reservationless' });
  add('Untold', { timezone: '' });
  add('Open', { owner: BO });
  const al = await start({ company });
  const bo = await start({ company, login: 'bo' });
  // Each phone hears only of the meeting that its own user owns.
  expect([await hear(al), await hear(bo)]).toEqual([
    ['meetingsLoaded', 'meetingDeleted Broken'],
    ['meetingsLoaded', 'meetingDeleted Open'],
  ]);
  // The deletion isn't only local: `Broken` and `Open` are gone from the server too.
  expect(company.conferences.all.map(({ subject }) => subject)).toEqual(['Bridge', 'Untold']);

  const [bridge] = company.conferences.all;
  const { vanity = '', id = '' } = bridge ?? {};
  // Bo isn't invited to the bridge, so it reaches him only because he asks for it by its code.
  expect(await hear(bo, (of) => of.loadMeetingUsingAccessCode({ vanity }))).toEqual([
    'meetingUpdated Bridge',
    `meetingStatusChanged ${id} active`,
  ]);
  const { time } = core(bo).conferences.conferenceById[id] ?? {};
  // The look-up gave the meeting the time of the answer, eight simulated seconds after the start
  // of the test, and an end `SHOWN`, that is 600 seconds, later.
  expect([time?.start_utc, (time?.end_utc ?? 0) - (time?.start_utc ?? 0)]).toEqual([NOW + 8, 600]);
});

const file = (name: string) => new File(['x'], name);

test('the documents of a meeting reach its owner and its invitees', async () => {
  const company = new Company();
  company.conferences.add({ owner: AL, subject: 'Plan', roster: `${BO};cy@example.com:drop;who@example.com` });
  const al = await start({ company });
  const bo = await start({ company, login: 'bo' });
  await hear(al);
  await hear(bo);
  // A presentation is converted first, so it is told twice after the upload. A file such as `b`
  // further down is ready at once.
  expect(await hear(al, (of) => of.addDocument({ callId: 'conf1', listFiles: [file('a.ppt')] }, 'r1'), 3)).toEqual([
    'documentUpdated Plan',
    'documentUpdated 1.ppt converting',
    'documentUpdated 1.ppt ready',
  ]);
  // The one dropped from the roster and the unknown address get no message; only Bo is told to
  // refresh his list.
  expect(sent(al, 'send_client_message')).toMatchObject({
    recips: BO,
    message: JSON.stringify({ header: 'INTERNAL_MDW', action: 'refreshMeetingDocList', meetingCallId: 'conf1' }),
  });
  // Bo asks for the list after the message, when the document has been converted, so he doesn't
  // hear of the stages before.
  expect(await hear(bo)).toEqual(['documentUpdated 1.ppt ready']);
  // The server tells the owner of documents by itself, and the others when they ask.
  company.session.commands.length = 0;
  await hear(al, (of) => of.modifyMeeting({ callId: 'conf1', subject: 'Plan' }));
  const asked = company.session.commands.filter(({ action }) => action === 'get_document_list');
  expect(asked.map(({ login }) => login)).toEqual(['bo']);
  expect((await hear(bo)).at(-1)).toBe('documentUpdated 1.ppt ready');

  // Only the owner can say that a document has gone.
  const deceive = (phone: SignedIn, meetingCallId: string) => {
    // The meeting that counts is the one inside `dataToForward`; the outer id is set to `x` to
    // show that it isn't used.
    const dataToForward = { meetingCallId, document: { id: 'fake' } };
    const data = { header: 'INTERNAL_MDW', action: 'OneRemovedDocIntoMeeting', meetingCallId: 'x', dataToForward };
    core(phone).clientMessage.send({ data, recips: [AL, BO] });
  };
  const cy = await start({ company, login: 'cy' });
  expect([await hear(al, () => deceive(cy, 'conf1')), await hear(bo)]).toEqual([[], []]);
  expect([await hear(al, () => deceive(cy, 'conf7')), await hear(bo)]).toEqual([
    ['documentDeleted fake'],
    ['documentDeleted fake'],
  ]);

  const gone = ['documentDeleted 1.ppt ready'];
  expect(await hear(al, (of) => of.deleteDocument({ callId: 'conf1', docId: '1.ppt' }))).toEqual(gone);
  expect(await hear(bo)).toEqual(gone);
  // By now it is known who has been dropped from the meeting.
  expect(sent(al, 'send_client_message')?.['recips']).toBe(`${BO};cy@example.com`);

  // The meeting comes back, and each document is told once.
  const [conference] = company.conferences.all;
  company.conferences.delete(['900001']);
  await seconds(1);
  if (conference) company.conferences.all.push(conference);
  await hear(al, (of) => of.loadMeetingUsingAccessCode({ vanity: '900001' }));
  // After the meeting was lost and found again, a second listener left over from before would
  // double these lines.
  expect(await hear(al, (of) => of.addDocument({ vanity: '900001', listFiles: [file('b'), file('c')] }), 3)).toEqual([
    'documentUpdated 2 ready',
    'documentUpdated Plan',
    'documentUpdated 3 ready',
  ]);
});

test('a document that fails is a matter of the owner', async () => {
  const company = new Company();
  company.conferences.add({ owner: AL, roster: BO });
  const al = await start({ company });
  const bo = await start({ company, login: 'bo' });
  await hear(bo);
  const fail = async (code: string) => {
    for (const login of ['al', 'bo']) {
      company.session.pushTo(login, 'AddDocument', 'conf1', 'document', 'set', 'docs', 'x.ppt', 'X', 0, 'error', code);
    }
    // Keeps the label alone, from a line such as `ErrorOccurred GLOBAL_CONVERSION_ERROR conf1`.
    // The error follows the update of the document, so the last line is taken.
    return (await hear(al)).map((event) => event.replace(/.* (\S+) conf1$/, '$1')).at(-1);
  };
  expect([await fail('0'), await fail('5'), await fail('12'), await fail('x')]).toEqual([
    ...['GLOBAL_CONVERSION_ERROR', 'FILE_CONVERSION_PROCESS_FAILED', 'DOCUMENT_PASSWORD_PROTECTED'],
    'UNKNOWN_DOCUMENTUPLOAD_ERROR',
  ]);
  // Bo got the same four messages from the server, but hears only of the status and of no error.
  expect(await hear(bo)).toEqual(Array(4).fill('documentUpdated x.ppt error'));
});

test('a request about documents is refused by an event of theirs, and by an error', async () => {
  const company = new Company();
  company.conferences.add({ owner: AL, subject: 'Plan' });
  const al = await start({ company });
  await hear(al);
  const listFiles = [file('a')];
  const results: unknown[] = [];
  const heard = await hear(al, (of) => {
    results.push(of.addDocument({ listFiles }), of.addDocument({ callId: 'who', vanity: '900001', listFiles }));
    results.push(
      of.addDocument({ callId: 'conf1' }, 'r1'),
      of.deleteDocument({}),
      of.deleteDocument({ callId: 'who' }),
    );
  });
  const wrong = 'ErrorOccurred GLOBAL_PARAMETER_ERROR';
  // A missing or unknown meeting brings two events, one of the documents and one error. A missing
  // file brings only the first.
  expect(heard).toEqual([
    ...['documentUpdated NO_MEETING_CALLID', wrong, 'documentUpdated UNKNOWN_MEETING', `${wrong} who`],
    'documentUpdated NO_FILE',
    ...['documentDeleted NO_MEETING_CALLID', wrong, 'documentDeleted UNKNOWN_MEETING', `${wrong} who`],
  ]);
  expect(results).toEqual(Array(5).fill(false));

  const { session } = company;
  // The upload fails just for the file named `b`, so one request has both outcomes.
  session.answer('buddies_attach', ({ request }, reply) =>
    reply.send(200, request.body.includes('"b"') ? '{error:2}' : "{error:0,fileId:'1',type:'attach'}"),
  );
  managerOf(al).addDocument({ callId: 'conf1', listFiles: [file('a'), file('b')] });
  await seconds(1);
  const error = { resultCode: 'FILE_UPLOAD_FAILED', comment: 'upload error for b:quota_full' };
  // One event covers both files. It carries the meeting, and an error that names the file that
  // failed.
  expect(al.events()).toMatchObject([['onMeetingMgr_documentUpdated', { meeting: { subject: 'Plan' }, error }]]);

  // A plain conversation also takes uploads, but without the type `present`, which marks the
  // document of a meeting.
  const chat = core(al).conversations.add();
  const manager = managerOf(al);
  const params = (callId: string, fileName: string) => manager.getUploadParams({ callId, fileName }, 'r1')?.params;
  expect([params('conf1', 'a.ppt'), params(chat.id, 'a'), params('who', 'a')]).toMatchObject([
    { callid: 'conf1', owner: AL, uploadType: 'present' },
    { callid: chat.id, uploadType: undefined },
    undefined,
  ]);
  // For an unknown call the event still comes, without parameters, so the host isn't left waiting.
  expect(al.events().map(([, data]) => Object.keys(data as object))).toEqual([
    ...[
      ['requestId', 'uploadParams'],
      ['requestId', 'uploadParams'],
    ],
    ['requestId'],
  ]);
});

test('the next user of the phone hears of the documents of the same meeting', async () => {
  const company = new Company();
  company.conferences.add({ owner: BO, subject: 'Plan', roster: AL });
  const al = await start({ company });
  al.root.connectManager.logout();
  await seconds(20);
  await logIn(al.root, 'bo');
  await hear(al);
  // One line for the upload and one for the finished document. Fewer would mean that the second
  // user isn't listening, more that the listener of the first is still there.
  expect((await hear(al, (of) => of.addDocument({ callId: 'conf1', listFiles: [file('a')] }))).length).toBe(2);
});

test('what is asked by an access code is told without joining', async () => {
  const company = new Company();
  company.conferences.add({ owner: BO, subject: 'Plan', options: { video_mode: 'x' }, documents: 'd1' });
  const al = await start({ company });
  al.events();
  const manager = managerOf(al);
  manager.getAnonymousConfInfo({ vanity: '900001' });
  await seconds(1);
  const meeting = { id: 'conf1', owner: BO, subject: 'Plan', type: 'scheduled', vanity: '900001', video_mode: 'x' };
  const live = { time: { start_utc: expect.any(Number), validMode: 'utc' }, documents: { docsId: 'd1', docs: {} } };
  expect(al.events()[0]).toMatchObject(['onMeetingMgr_meetingInformationsLoaded', { ...meeting, ...live }]);
  const requests = company.session.count('conference');
  const wrong = 'ErrorOccurred GLOBAL_PARAMETER_ERROR';
  expect(
    await hear(al, () => {
      manager.getAnonymousConfInfo({ vanity: '900001' });
      manager.getAnonymousConfInfo({});
      manager.getAnonymousConfInfo({ vanity: 'who' }, 'r1');
      manager.loadMeetingUsingAccessCode({ vanity: 'who' }, 'r2');
    }),
  ).toEqual([
    'meetingInformationsLoaded',
    wrong,
    `${wrong} r1`,
    'ErrorOccurred MEETING.NO_MEETING_FOR_GIVEN_VANITY r2',
  ]);
  // The four calls cost one request between them. The call without an access code is refused
  // before the library is asked, and the repeated question is answered ahead of that refusal.
  expect(company.session.count('conference')).toBe(requests + 1);
});
