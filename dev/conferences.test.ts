/*
 * Checks meetings against a simulated company, both as entries in the users' conference lists and
 * as talks that people join, leave and lose the connection to. `follow` records what a list
 * announces, `meetGuest` puts a guest and bo into a running meeting, and `startMeeting` gives
 * several people a phone and a common conference. Their functions for what was heard also empty
 * the record, so each look shows only what came since the last one. Time moves on through
 * `seconds`, and the meetings become active and expire by it.
 */
import { expect, test, vi } from 'vitest';
import { CConference, type CConferenceList, CRecurrence } from '../web/src/infrastructure/model/conference';
import { Company } from './server/company';
import { PRIVATE } from './server/webServices';
import { startCalling } from './testing/calling';
import { logIn, MONDAY, type SignedIn, seconds, startMiddleware, startSignedIn } from './testing/middleware';

/**
 * Seconds since the epoch, the unit of all start and end times here; `getTime` gives milliseconds.
 */
const NOW = MONDAY.getTime() / 1000;

/** A user's conferences, and what they have told in short since the last look. */
function follow({ root }: SignedIn) {
  // The list is fetched once and stays the same object when users change, which the test with the
  // logout relies on.
  const list = root.getProtectedObject('conferences') as CConferenceList;
  const heard: string[] = [];
  list.subscribe(null, 'onConfChanged', ({ subject, roster }) => heard.push(`${subject} [${roster}]`));
  // The state comes as the first argument and the conference as the second, giving lines such as
  // "Plan inactive".
  list.subscribe(null, 'onConfActiveChanged', (state, { subject }) => heard.push(`${subject} ${state}`));
  list.subscribe(null, 'onConfDeleted', (gone) => heard.push(`${gone.map(({ subject }) => subject)} deleted`));
  // `splice(0)` hands out the lines and empties the very array that the subscriptions push to.
  // Assigning a new array would not do that.
  return { list, heard: () => heard.splice(0) };
}

/**
 * Builds a conference that the server doesn't know yet, so it has no `vanity`. Start and end are
 * in seconds, as `NOW` is.
 */
function meeting(details: Partial<CConference>, start: number, end: number): CConference {
  const conference = Object.assign(new CConference(), details);
  conference.time.setTime(start, end, 'utc');
  return conference;
}

test('a meeting lives on the phones of its owner and of its invitees', async () => {
  const company = new Company();
  company.conferences.add({ owner: 'al@example.com', subject: 'Old', start: NOW + 60, end: NOW + 120 });
  const al = await startSignedIn({ company });
  const bo = await startSignedIn({ company, login: 'bo' });
  const [als, bos] = [follow(al), follow(bo)];
  const answers: unknown[] = [];
  // The conferences were loaded with the sign-in: the answer comes at once.
  als.list.get((answer) => answers.push(answer === als.list));
  // The list is keyed by `vanity`. The callback has already run here, with no time passed, and got
  // the list itself.
  expect([Object.keys(als.list.conference), answers]).toEqual([['900001'], [true]]);

  // Al is in the roster in other letter case and with a role, next to somebody whose address
  // merely ends like his. Only al's own entry may be dropped from the invitees, so the comparison
  // can't be a plain search for his address.
  const roster = 'AL@example.com:leader;bo@example.com;albert.al@example.com';
  const plan = meeting({ subject: 'Plan', roster }, NOW + 600, NOW + 1200);
  als.list.schedule(plan, (answer) => answers.push(answer), 'webinar');
  await seconds(1);
  const created = answers.pop() as CConference;
  // The plan handed in stays as it was: the new number and the owner are found on the conference
  // in the answer, not on it.
  expect([plan.vanity, plan.roster]).toEqual([undefined, roster]);
  expect([created.vanity, als.list.getProfile(created), created.owner]).toEqual([
    '900002',
    'webinar',
    'al@example.com',
  ]);
  const invitees = '[bo@example.com;albert.al@example.com]';
  expect(als.heard()).toEqual([`Plan ${invitees}`, 'Plan inactive']);
  // An invitee's list asks for a meeting that the server tells of, and announces it twice.
  expect(bos.heard()).toEqual([`Plan ${invitees}`, `Plan ${invitees}`, 'Plan inactive']);

  await seconds(660);
  // About 661 seconds have passed: "Old" ran from 60 to 120 and is over, "Plan" runs from 600 to
  // 1200 and is on. Bo hears nothing of "Old", to which he isn't invited.
  expect([als.heard(), bos.heard()]).toEqual([['Old active', 'Old expired', 'Plan active'], ['Plan active']]);
  als.list.modify(created, (answer) => answers.push(answer), {
    subject: 'New plan',
    roster: 'bo@example.com',
    time: {},
  });
  await seconds(1);
  // A change updates the known conference in place, so references to `created` stay valid. The
  // meeting is already active, and its state isn't announced again.
  expect([answers.pop() === created, created.roster]).toEqual([true, 'bo@example.com']);
  expect(als.heard()).toEqual(['New plan [bo@example.com]']);
  expect(bos.heard()).toEqual(['New plan [bo@example.com]', 'New plan [bo@example.com]']);

  // An invitee can't delete the meeting.
  bos.list.remove('900002', (errors) => answers.push(errors));
  await seconds(1);
  expect([answers.pop(), bos.heard()]).toEqual([[{ code: 2001, text: 'Not your conference', vanity: '900002' }], []]);
  // Takes conferences and numbers mixed. A number that nobody knows causes no error: the answer is
  // an empty list.
  als.list.remove([created, 'unknown'], (errors) => answers.push(errors));
  await seconds(1);
  expect([answers.pop(), als.heard(), bos.heard()]).toEqual([[], ['New plan deleted'], ['New plan deleted']]);
  // One index goes by `vanity`, the other by id; the deleted meeting must be gone from them.
  expect([Object.keys(als.list.conference), Object.keys(bos.list.conferenceById)]).toEqual([['900001'], []]);
});

test('a recurring meeting is what the server makes of its rule', async () => {
  const al = await startSignedIn();
  const { list, heard } = follow(al);
  // The request that adds the invitees sends the rule again, as the server has told it.
  const series = meeting({ subject: 'Series', roster: 'bo@example.com' }, NOW + 60, NOW + 30 * 86_400);
  // The rule begins and ends on the same day, so it yields a single occurrence although the
  // meeting's own end is thirty days off. The duration is in seconds: from NOW + 60 to NOW + 660.
  series.time.recurrence = new CRecurrence({ type: 'weekdays', start: MONDAY, end: MONDAY, duration: 600 });
  let created: CConference | undefined;
  list.schedule(series, (answer) => {
    created = answer as CConference;
  });
  await seconds(120);
  const { recurrence, recur_pattern } = created?.time ?? {};
  expect([recur_pattern, recurrence?.duration, recurrence?.occurrences]).toEqual([
    'W-1-MON-TUE-WED-THU-FRI',
    600,
    [{ start: NOW + 60, end: NOW + 660 }],
  ]);
  // Together with the 120 seconds above that makes 780, past the end of the occurrence at 660, so
  // the series has been active and has expired.
  await seconds(660);
  expect(heard()).toEqual(['Series [bo@example.com]', 'Series inactive', 'Series active', 'Series expired']);
});

test('the conferences of a user are his alone, and outlive a logout of his', async () => {
  const company = new Company();
  const { conferences } = company;
  conferences.add({ owner: 'al@example.com', subject: 'Secret' });
  const al = await startSignedIn({ company });
  const { list, heard } = follow(al);
  al.root.connectManager.logout();
  await seconds(20);
  await logIn(al.root);
  expect(Object.keys(list.conference)).toEqual(['900001']);
  // Throws away what the second sign-in announced, so that the last expectation holds only lines
  // of bo's time.
  heard();

  al.root.connectManager.logout();
  await seconds(20);
  // The answer to this question is for a user who has left.
  list.get(() => heard(), { all_vanities: 1 });
  // Added while nobody is signed in. It is the company's second conference, hence 900002 and conf2
  // below.
  conferences.add({ owner: 'bo@example.com', subject: 'Own' });
  await logIn(al.root, 'bo');
  // Both indexes must be free of "Secret", since the same list object now serves bo.
  expect([Object.keys(list.conference), Object.keys(list.conferenceById)]).toEqual([['900002'], ['conf2']]);
  expect(heard()).toEqual(['Own []', 'Own inactive']);
});

/** "bo" and a guest talk and write in a meeting. */
async function meetGuest() {
  const { company, root, follow, onEvent } = await startMiddleware({ address: `&domain=${PRIVATE}` });
  const bo = await startSignedIn({ company, login: 'bo' });
  const events = ['participantStatus', 'documentUpdated', 'closeCommunication'];
  follow('communicationManager', ...events.map((name) => `onComMg_${name}`));
  follow('participantManager', 'onParticipantMgr_participantUpdate');
  const heard: string[] = [];
  // Makes one line of each event that matters. A document is looked for first, because whatever
  // has neither a document nor a status counts as the end of the meeting. A status without
  // `audioMuted` leaves no line.
  onEvent(({ name, data: [info] }) => {
    const { participant, statusInformation, document } = Object(info);
    if (name === 'onParticipantMgr_participantUpdate') {
      // No test expects this line, so a list compared as a whole also proves that no participant
      // was still pending.
      if (participant.type === 'PENDING') heard.push('somebody is looked for');
    } else if (document) heard.push(`${document.name} ${document.status}`);
    else if (!statusInformation) heard.push('over');
    else if (statusInformation.audioMuted) heard.push(`${participant?.nickname ?? participant?.userid} is muted`);
  });
  root.connectManager.joinConfUsingAccessCode('Guest', { accessCode: company.accessCode });
  await seconds(3);
  const { conversations, calls, session } = company;
  const [callId, owner] = ['conf1', 'bo@example.com'];
  const meeting = conversations.begin(owner, callId);
  // Sets up the running meeting on the server's side: the conference mark, the call, and one audio
  // and one message leg each for bo and the guest.
  conversations.change(() => {
    meeting.pairs['bix_conference'] = 'true';
    calls.open(meeting);
    for (const userid of [owner, 'Guest']) {
      for (const type of ['audio', 'im']) {
        conversations.addLeg(meeting, { type, userid, creator: owner, state: 'ACTIVE' });
      }
    }
  });
  await seconds(1);
  // Drops the lines of the setup but keeps the array, to which the event handler goes on pushing.
  heard.length = 0;
  return {
    /** Changes everybody's part in the meeting. */
    change: (details: object) =>
      conversations.change(() => {
        // Applies to all four legs, the message legs included.
        for (const leg of meeting.legs) Object.assign(leg, details);
      }),
    upload: (name: string) =>
      bo.root.startedManager('communicationManager')?.addDocument({ callId, listFiles: [new File(['x'], name)] }),
    // Cuts the guest's connection only; the company stays reachable, so the guest can come back by
    // himself.
    breakOff: () => session.pipesOf('Guest')[0]?.cut(),
    root,
    /** What the guest's host hears within so many seconds. */
    hear: async (duration: number) => {
      await seconds(duration);
      return heard.splice(0);
    },
  };
}

test('a guest sees who is muted in a meeting', async () => {
  const { change, hear } = await meetGuest();
  change({ isMuted: true });
  // Two legs each were changed, but each person is told of once, the owner first as his legs were
  // added first.
  expect(await hear(1)).toEqual(['Bo Ek is muted', 'Guest is muted']);
});

test.each(['ui_android', 'ui_web'])(
  'a guest sees after a break which documents there are: %s',
  async (applicationType) => {
    const { upload, breakOff, hear, root } = await meetGuest();
    Object.assign(root, { applicationType });
    upload('Old.ppt');
    // The wait must stay shorter than the conversion, or the document would be "ready" before the
    // break.
    expect(await hear(0.5)).toEqual(['Old.ppt converting']);
    breakOff();
    upload('New.ppt');
    // The guest missed the end of one conversion and the whole of the other. After the break he
    // gets the present state of each, with no "converting" for the new document.
    expect(await hear(60)).toEqual(['Old.ppt ready', 'New.ppt ready']);
  },
);

test('a meeting that ends during a break is over for a guest, too', async () => {
  const { change, breakOff, hear } = await meetGuest();
  breakOff();
  change({ state: 'GONE' });
  // Only the end itself is asked for; other lines may come with it.
  expect(await hear(60)).toContain('over');
});

/** People with a phone each, and a conference of the first one's, "conf1", to which the others are invited. */
async function startMeeting(...logins: string[]) {
  const company = new Company();
  const phones = [];
  // The phones start one after the other, each signed in before the next begins. The first login
  // becomes the owner of the conference below.
  for (const login of logins) phones.push(await startCalling({ company, login }));
  const [owner = '', ...guests] = logins.map((login) => company.people.userIdOf(login));
  const conference = company.conferences.add({ owner, subject: 'Plan', roster: guests.join(';') });
  // The conference was added after everybody had signed in, so the phones have to be told of it.
  company.conferences.announce(conference, [owner, ...guests]);
  await seconds(1);
  const people = phones.map(({ manager, softphone, events }) => ({
    manager,
    join: () => manager.joinMeetingWithAudio('conf1', 'r1'),
    hangUp() {
      // Read before the release, which unlinks the session from the conversation; afterwards the
      // softphone couldn't be told which session to end.
      const session = manager.getConversationContext('conf1')?.SIPSessionId ?? '';
      manager.releaseCall('conf1', session);
      // The softphone needs no server to end its session.
      softphone.end(session);
    },
    audio: () => manager.getConversationContext('conf1')?.audioFsm.current,
    /** What the host has heard of one kind since the last look. */
    heard: (kind: string) => events().flatMap(([name, info]) => (name === `onComMg_${kind}` ? [Object(info)] : [])),
  }));
  return { company, people: people as [(typeof people)[0], ...typeof people] };
}

test('all who join a conference at the same moment are in it', async () => {
  const { people } = await startMeeting('al', 'bo', 'cy');
  // No waiting between the joins, so that they overlap. Each phone must still end up in
  // "Conversation".
  for (const { join } of people) join();
  await seconds(3);
  expect(people.map(({ audio }) => audio())).toEqual(Array(3).fill('Conversation'));
});

test('the owner leaves his conference and comes back: he sees how it is held', async () => {
  const { company, people } = await startMeeting('al', 'bo');
  const [al] = people;
  for (const { join } of people) join();
  await seconds(3);
  // If the conversation were missing, the loop would change nothing and the expectation at the end
  // would fail.
  const { call } = al.manager.library.conversations.getConversation('conf1') ?? {};
  for (const operation of ['record_start', 'lecture_mode_on']) call?.modifyCall(operation);
  await seconds(1);
  al.hangUp();
  await seconds(3);
  // Makes sure that al is really out, messages included, before he comes back. Otherwise his
  // return would prove nothing.
  expect(company.conversations.all.get('conf1')?.legOf('al@example.com', 'im')).toBeUndefined();
  // No event has this empty kind, so the call merely empties the record. `heard` discards events
  // of other kinds as well.
  al.heard('');
  al.join();
  await seconds(3);
  const held = { subject: 'Plan', lecture_mode: true, meetingRecordingOnGoing: true };
  // The lengths must match too: exactly one such event, and it already knows of the recording and
  // the lecture mode that al turned on before he left.
  expect(al.heard('communicationInformations')).toMatchObject([held]);
});

const addedTo = (heard: readonly { newParticipantInfo?: { userid?: string } }[]) =>
  heard.map(({ newParticipantInfo }) => newParticipantInfo?.userid?.replace('@example.com', ''));

test('the owner hangs up during a break, and joins his conference again: he sees who is there', async () => {
  const { company, people } = await startMeeting('al', 'bo');
  const [al, bo] = people;
  for (const { join } of people) join();
  await seconds(3);
  /** He leaves the messages and talks on, the connection breaks, and he hangs up at his desk. The step follows in that break. */
  const breakOff = async (step: () => unknown) => {
    al.manager.closeIMSession('conf1');
    await seconds(1);
    company.session.pipesOf('al')[0]?.cut();
    company.calls.act('al', 'dropMe');
    // Runs after the cut and before any time passes, so al's phone learns of it only once it is
    // connected again.
    step();
    await seconds(60);
    al.heard('');
  };
  await breakOff(() => {});
  al.join();
  await seconds(3);
  // Both are announced anew, al himself included: the phone must not take the participants from
  // before the break as already told.
  expect(addedTo(al.heard('addParticipant'))).toEqual(['bo', 'al']);
  // Nothing is left of a conference that ends during the break.
  await breakOff(() => {
    bo?.manager.closeIMSession('conf1');
    bo?.hangUp();
  });
  expect(company.conversations.all.size).toBe(0);
  // With bo gone as well, neither the manager nor the library underneath may keep an entry for
  // conf1.
  expect([al.manager.conversationContexts, al.manager.library.conversations.conversations]).toEqual([{}, {}]);
});

test('whoever hangs up, and joins again at his computer within the same break, sees the conference', async () => {
  const { company, people } = await startMeeting('al', 'bo');
  const { calls, conversations, session } = company;
  const [al, bo = al] = people;
  for (const { join } of people) join();
  await seconds(3);
  al.manager.sendIM({ sessionId: 'conf1', message: 'Hello' });
  bo.manager.closeIMSession('conf1');
  await seconds(1);
  company.reachable = false;
  session.pipesOf('bo')[0]?.cut();
  // The exchange doesn't hear that Bo hangs up.
  vi.spyOn(calls, 'act').mockReturnValueOnce({});
  // Swallows the one mocked answer; later calls of `act` reach the exchange again.
  bo.hangUp();
  await seconds(1);
  // The host hears at once, and only once, that the meeting is closed, although the company can't
  // be reached.
  expect(bo.heard('closeCommunication')).toHaveLength(1);
  // Stands for bo joining at his computer: the server gives him a message leg while his phone is
  // still cut off.
  conversations.change(() => {
    const [userid, conference] = ['bo@example.com', conversations.begin('al@example.com', 'conf1')];
    conversations.addLeg(conference, { type: 'im', userid, creator: userid, state: 'ACTIVE' });
  });
  company.reachable = true;
  await seconds(60);
  // The phone had closed the conference, yet the server has bo in it when the connection returns,
  // so both participants are announced again.
  expect(addedTo(bo.heard('addParticipant'))).toEqual(['al', 'bo']);
});
