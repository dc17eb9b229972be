/*
 * Brings the user into meetings with audio or video, and checks that he stays out when he thinks
 * better of it. A join has up to three steps: the server opens the meeting's messages, the bridge
 * is asked to call, and the softphone answers that call. `startMeeting` sets up two meetings, and
 * `startSlowMeeting` stretches the first step. The tests interfere between the steps by slowing or
 * replacing single server commands, breaking the network or letting colleagues call. What counts
 * is the server's conversations, the manager's audio state and what the host hears.
 */
import { expect, test } from 'vitest';
import { PRIVATE } from '../../../../../dev/server/webServices';
import { type Calling, startAtComputer, startAtDeskPhone, startCalling } from '../../../../../dev/testing/calling';
import { logIn, seconds } from '../../../../../dev/testing/middleware';
import { pyxCompany, pyxSoftphoneCompany } from '../../../../../dev/testing/routing';

const [AL, BO] = ['al@example.com', 'bo@example.com'];
/** The softphone's device. */
const PHONE = '65000';

/** "al" has a meeting of his own, "conf1". "bo" has another one, "conf2", in whose messages he is without an invitation. */
async function startMeeting(starting: Promise<Calling> = startCalling()) {
  const phone = await starting;
  const { company, manager } = phone;
  const { conferences, conversations, calls, session } = company;
  // The order decides the ids: the meeting of "al" is added first and so becomes "conf1".
  for (const owner of [AL, BO]) conferences.announce(conferences.add({ owner }), [owner]);
  conversations.change(() => {
    const messages = conversations.begin(BO, 'conf2');
    // "al" is active in these messages from the start, so joining "conf2" skips
    // `open_conference_window`, which "conf1" needs.
    for (const userid of [AL, BO]) conversations.addLeg(messages, { type: 'im', userid, creator: BO, state: 'ACTIVE' });
  });
  await seconds(1);
  return {
    ...phone,
    write: (text: string) => session.pushTo('al', 'AddIM', 'conf1', '', BO, 'Bo', AL, text, false, `of ${text}`),
    audio: (id: string) => manager.getConversationContext(id)?.audioFsm.current,
    /** "bo" talks in a meeting, and calls "al" into it. */
    async callIn(id: string) {
      // Only the leg of "bo" is made active. That of "al" keeps ringing until he answers.
      conversations.change(() => {
        const meeting = conversations.begin(BO, id);
        calls.open(meeting);
        calls.invite(meeting, BO, BO).state = 'ACTIVE';
        calls.invite(meeting, AL, BO);
      });
      await seconds(1);
    },
    /** The session server needs so many seconds for a command. */
    slowDown(action: string, duration: number) {
      // The present answer has to be fetched before it is replaced, or the new one would call
      // itself. Slowing the same command twice adds up the delays.
      const act = session.answerOf(action);
      session.answer(action, (...command) => void setTimeout(act, duration * 1000, ...command));
    },
  };
}
type Meeting = Awaited<ReturnType<typeof startMeeting>>;

const OPEN = 'server open_conference_window conf1 leader';
/**
 * Without a phone its space goes too: `called('030')` ends in "audio 030 leader", `called()` in
 * "audio leader".
 */
const called = (phone = '') => `server join_bix_conference conf1 900001 audio ${phone}${phone && ' '}leader`;

test('the bridge calls the user once he is in the messages', async () => {
  const { manager, told, audio, company, softphone } = await startMeeting();
  // The list isn't in order of time: the softphone's line stands first, though it answers the call
  // that the last line brings about.
  expect(await told(() => manager.joinMeetingWithAudio('conf1', 'r1'), 2)).toEqual([
    'softphone AcceptCall sip1',
    OPEN,
    called(PHONE),
  ]);
  expect([audio('conf1'), manager.getConversationContext('conf1')?.SIPSessionId]).toEqual(['Conversation', 'sip1']);
  // He is in the call already, so a second join sends nothing, and the server still has a single
  // audio leg of his.
  expect(await told(() => manager.joinMeetingWithAudio('conf1', 'r2'))).toEqual([]);
  expect(company.conversations.all.get('conf1')?.of('audio')).toHaveLength(1);

  // He is in the messages of "conf2" already, and comes with video. He asks twice.
  const video = () => {
    // Both requests come before the bridge has called. They must lead to one call and one
    // `AddVideoCall`.
    for (const requestId of ['r3', 'r4']) manager.joinMeetingWithVideo('conf2', 'own', 'other', requestId);
  };
  // No window is opened, because he is in the messages, and "leader" is missing, because the
  // meeting belongs to "bo".
  expect(await told(video, 3)).toEqual([
    'softphone AcceptCall sip2',
    'softphone AddVideoCall sip2 own other',
    `server join_bix_conference conf2 audio ${PHONE}`,
  ]);
  expect([audio('conf1'), audio('conf2')]).toEqual(['OnHold', 'Conversation']);
  softphone.end('sip2');
});

test('the phone of a PYX user who joins a meeting does not ring, though the server is late to tell why it calls', async () => {
  const phone = await startMeeting(startCalling({ company: pyxSoftphoneCompany() }));
  const { manager, audio, delayNews, events, softphone } = phone;
  const rings = () => events().some(([name]) => name === 'onComMg_audioMediaInvitation');
  // The softphone gets the call two seconds before the news that it belongs to the meeting. The
  // manager has to recognise the bridge's call without that news.
  delayNews(2);
  manager.joinMeetingWithAudio('conf2', 'r1');
  await seconds(5);
  expect([rings(), audio('conf2')]).toEqual([false, 'Conversation']);
  // Other people's calls come from his own number, too.
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5000' });
  expect(rings()).toBe(true);
});

test('whoever hangs up before the bridge has called, and joins again, is in the meeting', async () => {
  const { manager, told, events, audio, company } = await startMeeting();
  const callUser = company.session.answerOf('join_bix_conference');
  // With this answer the bridge doesn't call. The usual one has been kept, to be put back before
  // the second join.
  company.session.answer('join_bix_conference', '');
  const join = () => manager.joinMeetingWithAudio('conf2', 'r1');
  await told(join);
  manager.releaseCall('conf2');
  // Reading the events also drops them, so that the list below starts with the second join.
  events();
  company.session.answer('join_bix_conference', callUser);
  join();
  const names = events().map(([name]) => name.replace('onComMg_', ''));
  const end = ['updateMedia', 'updateCallMediaState'];
  // Read without waiting: the new join first ends the media of the old attempt and then opens its
  // own. Nothing may close after that.
  expect(names).toEqual([...end, 'callMediaOpened', 'updateMedia']);
  await seconds(1);
  expect(audio('conf2')).toBe('Conversation');
});

test('whoever could not join with video is not shown when a colleague calls from there later, and can join again', async () => {
  const { manager, told, audio, company, softphone, callIn } = await startMeeting();
  company.session.pushTo('al', 'AddIM', 'conf2', '', BO, 'Bo', AL, 'Hello', false, 'm1');
  const callUser = company.session.answerOf('join_bix_conference');
  company.session.answer('join_bix_conference', '');
  const join = () => manager.joinMeetingWithVideo('conf2', 'own', 'other', 'r1');
  // The bridge doesn't call within these 21 seconds, so the wish for video has to lapse.
  await told(join, 21);
  await callIn('conf2');
  // He accepts the colleague's call by hand. An `AddVideoCall` here would be left over from the
  // join that failed.
  expect(await told(() => softphone.onCommand('AcceptCall', 'sip1'), 2)).toEqual([]);
  expect(audio('conf2')).toBe('Conversation');

  company.calls.act('al', 'dropMe');
  await seconds(1);
  // The lapsed attempt must not stand in the way of a new one, which gets its video again.
  company.session.answer('join_bix_conference', callUser);
  expect(await told(join, 2)).toContain('softphone AddVideoCall sip2 own other');
});

test('whoever joins again while he is leaving on a slow network is in the meeting', async () => {
  const { manager, audio, company } = await startMeeting();
  manager.joinMeetingWithAudio('conf1', 'r1');
  await seconds(2);
  // Each request now takes 0.7 seconds, so the hanging up is still being worked off when he joins
  // again a second later.
  company.delayRequests(0.7);
  manager.releaseCall('conf1');
  await seconds(1);
  manager.joinMeetingWithAudio('conf1', 'r2');
  await seconds(8);
  expect(audio('conf1')).toBe('Conversation');
});

test('whoever could not leave the messages, as the network went, joins the meeting from there', async () => {
  const { manager, audio, company } = await startMeeting();
  const control = company.session.answerOf('control_call');
  // The server doesn't act on the closing, and the pipe breaks. So it still has the user in the
  // messages after the break, though he has closed them here.
  company.session.answer('control_call', '');
  manager.closeIMSession('conf2');
  company.session.pipe?.cut();
  await seconds(30);
  company.session.answer('control_call', control);
  manager.joinMeetingWithAudio('conf2', 'r1');
  await seconds(3);
  expect(audio('conf2')).toBe('Conversation');
});

test('whoever comes back at once into a meeting that has gone on without him stays in it', async () => {
  const { manager, audio, company } = await startMeeting();
  const { calls, conversations } = company;
  // "bo" is in the call too, so the meeting doesn't end when "al" hangs up. His second join meets
  // a call that is still running.
  conversations.change(() => {
    const meeting = conversations.begin(AL, 'conf1');
    meeting.pairs['bix_conference'] = 'true';
    calls.open(meeting);
    calls.invite(meeting, BO, BO);
  });
  calls.act('bo', 'answer');
  manager.joinMeetingWithAudio('conf1', 'r1');
  await seconds(2);
  manager.releaseCall('conf1');
  await seconds(0.3);
  manager.joinMeetingWithAudio('conf1', 'r2');
  await seconds(3);
  expect(audio('conf1')).toBe('Conversation');
});

test('the bridge calls the device that he has chosen, or any number', async () => {
  const { manager, told, company } = await startMeeting();
  const { local } = manager.me;
  local.dialFrom = 'desk1';
  manager.setDialFromMode(true);
  // The device he dials from takes the place of the softphone's. The bridge then rings at the
  // desk, and the context gets no session.
  expect(await told(() => manager.joinMeetingWithAudio('conf1', 'r1'))).toEqual([OPEN, called('desk1')]);
  expect(manager.getConversationContext('conf1')?.SIPSessionId).toBeUndefined();
  // He has to be out first, since a join by somebody who is in the call already sends nothing.
  company.calls.act('al', 'dropMe');
  await seconds(1);
  // A number given with the join goes before the device that he has chosen, which is still desk1.
  expect(await told(() => manager.joinMeetingWithAudio('conf1', 'r2', '030'))).toContain(called('030'));
});

// The first two columns are a name and what happens between the join and the message. The third
// says whether the bridge is then asked to call, and is false when left out. The limit is 900
// seconds: 890 is within it, 910 is not.
test.each<[string, (phone: Meeting) => unknown, boolean?]>([
  ['within a quarter of an hour', () => seconds(890), true],
  [
    'also when the web services have forgotten him meanwhile',
    async ({ company }) => {
      await seconds(100);
      // The session is lost after 100 seconds and the message comes 300 seconds later: 400 in all,
      // still within the quarter of an hour.
      company.web.loseSessions();
      await seconds(300);
    },
    true,
  ],
  ['but not later', () => seconds(910)],
  ['nor when he has hung up', ({ manager }) => manager.releaseCall('conf1')],
  ['nor when he has closed it', ({ manager }) => manager.closeIMSession('conf1')],
  [
    'nor when he has logged out',
    async ({ root }) => {
      // He is back after some 15 seconds, far within the limit. So it is the logout that ends the
      // wait, not the time.
      root.connectManager.logout();
      await seconds(15);
      await logIn(root);
    },
  ],
])('the first message brings the user into the meeting %s', async (_name, meanwhile, isCalled = false) => {
  const phone = await startMeeting();
  const { manager, told, company, write } = phone;
  // Without the usual answer he doesn't get into the messages, and the join stays waiting for a
  // first message.
  company.session.answer('open_conference_window', '');
  expect(await told(() => manager.joinMeetingWithAudio('conf1', 'r1'))).toEqual([OPEN]);
  await meanwhile(phone);
  expect((await told(() => write('Hello'))).includes(called(PHONE))).toBe(isCalled);
});

const TIMED_OUT = 'dialingFailure r1 TIMEOUT_DUE_NO_RESPONSE_FROM_KORVANE';

// The last column holds the server commands and failures expected once the network is back. A
// break of 20 seconds is bridged, one of 70 is not.
test.each<[string, (phone: Meeting) => unknown, string[]]>([
  ['is in it as soon as it is back', () => seconds(20), [OPEN, called(PHONE)]],
  ['hears that it has failed when that takes long', () => seconds(70), [TIMED_OUT]],
  [
    'hears that it has failed when he talks to somebody by then',
    async ({ company, softphone }) => {
      // This break is much shorter than the 70 seconds above: the join fails because he is
      // talking, not because of the time.
      company.calls.act('cy', 'makeCall', { deviceId: 'desk3', callee: '5000' });
      await seconds(1);
      softphone.onCommand('AcceptCall', 'sip1');
    },
    [TIMED_OUT],
  ],
  ['hears nothing more when he has hung up', ({ manager }) => manager.releaseCall('conf1'), []],
])('whoever joins a meeting as the network goes %s', async (_name, meanwhile, expected) => {
  const phone = await startMeeting();
  const { manager, told, company, audio, root } = phone;
  const join = () => {
    manager.joinMeetingWithAudio('conf1', 'r1');
    company.reachable = false;
  };
  expect(await told(join)).toEqual([]);
  // Meanwhile the exchange can reach him, and the session server can't.
  await meanwhile(phone);
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  // The empty step just lets 30 seconds pass. Commands of the softphone and other lines are left
  // out, so the order of what remains counts.
  expect((await told(() => {}, 30)).filter((line) => /^server|Failure/.test(line))).toEqual(expected);
  expect(audio('conf1') === 'Conversation').toBe(expected.includes(OPEN));
  // However it has ended, the join must not be remembered, or a later event could call him into
  // the meeting.
  expect(manager.isJoining('conf1')).toBe(false);
});

test('whoever has come into the messages as the network goes is called when it is back', async () => {
  const { manager, company, audio, told, root } = await startMeeting();
  const join = () => {
    manager.joinMeetingWithAudio('conf2', 'r1');
    company.reachable = false;
  };
  // He is in the messages, so only the request to the bridge is outstanding. It can't get through
  // and has to be kept until the network is back.
  expect(await told(join, 10)).toEqual([]);
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  expect(await told(() => {}, 30)).toContain(`server join_bix_conference conf2 audio ${PHONE}`);
  expect(audio('conf2')).toBe('Conversation');
});

// The columns are the length of the break in seconds, the failures that are told and the state of
// the audio afterwards. The failure names no request id any more, hence "undefined".
test.each([
  ['for a second gets in, though the break is noticed late', 1, [], 'Conversation'],
  ['for long hears that it has failed', 70, ['dialingFailure undefined TIMEOUT_DUE_NO_RESPONSE_FROM_KORVANE'], 'Idle'],
])('whoever is to be called into a meeting as the network goes %s', async (_name, duration, failures, state) => {
  const { company, audio, told, manager } = await startMeeting();
  const join = () => {
    manager.joinMeetingWithAudio('conf2', 'r1');
    // The event pipe stays open: it counts as broken once it hasn't answered.
    company.unreachable.add(PRIVATE);
  };
  const during = await told(join, duration);
  company.unreachable.clear();
  // Both stretches are put together, so a failure counts whether it is told during the break or
  // after it.
  const heard = [...during, ...(await told(() => {}, 30))];
  expect(heard.filter((line) => line.includes('Failure'))).toEqual(failures);
  expect(audio('conf2')).toBe(state);
});

test.each([
  ['the bridge has heard that he comes', 0.1],
  ['the bridge has heard nothing', 0],
])('whoever hangs up during a break before the bridge has called stays out, when %s', async (_name, before) => {
  const { manager, company, told, root, slowDown } = await startMeeting();
  // The bridge would call after one second. By 0.1 seconds it has the request but hasn't called,
  // which is the gap that the first row needs.
  slowDown('join_bix_conference', 1);
  manager.joinMeetingWithAudio('conf2', 'r1');
  await seconds(before);
  company.reachable = false;
  company.session.pipe?.cut();
  await seconds(5);
  // Hung up while nothing gets through. The manager has to remember this and neither ask the
  // bridge again nor answer it once the network is back.
  manager.releaseCall('conf2');
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  const asked = await told(() => {}, 40);
  expect(asked.filter((line) => /AcceptCall|join_bix/.test(line))).toEqual([]);
  expect(company.conversations.all.get('conf2')?.of('audio')).toEqual([]);
});

const LEAVINGS: [string, (phone: Meeting) => void][] = [
  ['hangs up', ({ manager }) => manager.releaseCall('conf1')],
  ['closes it', ({ manager }) => manager.closeIMSession('conf1')],
  [
    'does both',
    ({ manager }) => {
      manager.releaseCall('conf1');
      manager.closeIMSession('conf1');
    },
  ],
];

/** The server takes two seconds to let the user into a meeting. */
async function startSlowMeeting(starting?: Promise<Calling>) {
  const phone = await startMeeting(starting);
  const { company, events, slowDown } = phone;
  const { conversations } = company;
  // Leaves a gap of two seconds between the join and the user's being in, in which the tests below
  // let him change his mind.
  slowDown('open_conference_window', 2);
  conversations.change(() => {
    const meeting = conversations.begin(AL, 'conf1');
    conversations.addLeg(meeting, { type: 'im', userid: BO, creator: BO, state: 'ACTIVE' });
  });
  return {
    ...phone,
    // Looks at the server's own record. The manager may already show him as gone while the server
    // still has him in.
    isThere: () =>
      !!conversations.all
        .get('conf1')
        ?.of('im')
        .some(({ userid }) => userid === AL),
    // `slice(8)` cuts off "onComMg_". The events are used up by reading, so a bare `shown()`
    // serves to forget what has happened so far.
    shown: () => events().flatMap(([name]) => (/newCommunication|closeCommunication/.test(name) ? name.slice(8) : [])),
  };
}

test.each(LEAVINGS)('whoever %s before the server has let him into a meeting stays out', async (_name, leave) => {
  const phone = await startSlowMeeting();
  const { manager, root, isThere, shown } = phone;
  // Both ways in are tried one after the other on the same phone: with audio, and into the
  // messages only.
  for (const join of [
    () => manager.joinMeetingWithAudio('conf1', 'r1'),
    () => root.startedManager('meetingManager')?.joinMeeting({ callId: 'conf1' }, 'r1'),
  ]) {
    join();
    await seconds(1);
    shown();
    leave(phone);
    // A set, since the closing may be told more than once.
    expect(new Set(shown())).toEqual(new Set(['closeCommunication']));
    await seconds(5);
    // The server lets him in one second after he has left, so he has to be taken out again. The
    // host must hear nothing of that.
    expect([isThere(), shown()]).toEqual([false, []]);
    // He wants to come after all.
    join();
    await seconds(1);
    // Leaves and joins again without a pause: the last wish counts, though the first join is still
    // being worked off.
    leave(phone);
    join();
    await seconds(5);
    expect([isThere(), shown().at(-1)]).toEqual([true, 'newCommunication']);
    // Takes him out for good, so that the second way in starts from outside as well.
    manager.releaseCall('conf1');
    manager.closeIMSession('conf1');
    await seconds(5);
    expect(isThere()).toBe(false);
  }
});

test('whoever has closed the messages of a meeting that never opened can join it later', async () => {
  const { manager, company, root } = await startMeeting();
  const open = company.session.answerOf('open_conference_window');
  company.session.answer('open_conference_window', '');
  manager.openIMSessionMultipleUsers([], 'conf1', 'r1');
  await seconds(1);
  // He closes what never opened. If the manager kept this as something still to be done, it would
  // throw him out after the later join.
  manager.closeIMSession('conf1');
  company.session.answer('open_conference_window', open);
  root.startedManager('meetingManager')?.joinMeeting({ callId: 'conf1' }, 'r2');
  await seconds(1);
  expect(manager.getConversationContext('conf1')?.mediasStatus.im).toBe(true);
});

test('whoever opens the messages of a meeting and hangs up before he is in stays out', async () => {
  const { manager, isThere, shown } = await startSlowMeeting();
  manager.openIMSessionMultipleUsers([], 'conf1', 'r1');
  // Nothing but the messages was asked for, yet hanging up counts as leaving, because he isn't in
  // them yet.
  manager.releaseCall('conf1');
  await seconds(5);
  expect([isThere(), shown().at(-1)]).toEqual([false, 'closeCommunication']);
});

test('whoever opens the messages of a meeting as its call ends is in them: others can come', async () => {
  const { manager, company, callIn, softphone } = await startMeeting();
  await callIn('conf1');
  softphone.onCommand('AcceptCall', 'sip1');
  await seconds(1);
  manager.openIMSessionMultipleUsers([], 'conf1', 'r1');
  // The call ends right after the request for the messages. Unlike hanging up by himself, this
  // must not be taken as a wish to leave them.
  for (const login of ['al', 'bo']) company.calls.act(login, 'dropMe');
  await seconds(3);
  expect(manager.getConversationContext('conf1')?.mediasStatus.im).toBe(true);
});

test('whoever thinks better of a meeting stays out, though the network goes as the server lets him in', async () => {
  const { manager, company, root, isThere, events } = await startSlowMeeting();
  manager.joinMeetingWithAudio('conf1', 'r1');
  manager.closeIMSession('conf1');
  const control = company.session.answerOf('control_call');
  // He is let in after two seconds, but taking him out has no effect. Then the network breaks, so
  // it has to be done again after the break.
  company.session.answer('control_call', '');
  await seconds(3);
  company.session.answer('control_call', control);
  events();
  company.reachable = false;
  company.session.pipe?.cut();
  await seconds(5);
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  await seconds(30);
  // The repeated removal must stay hidden: neither a new communication nor an error may reach the
  // host.
  const heard = events().filter(([name]) => /newCommunication|Error/.test(name));
  expect([isThere(), heard]).toEqual([false, []]);
});

test('whoever comes back while he is leaving, and thinks better of it, stays out', async () => {
  const { manager, root, isThere, shown } = await startSlowMeeting();
  const join = () => root.startedManager('meetingManager')?.joinMeeting({ callId: 'conf1' }, 'r1');
  join();
  await seconds(3);
  // The first pass just closes the meeting. The second joins and closes again while that is still
  // under way, so the last closing has to win.
  for (const step of [() => {}, join]) {
    step();
    manager.closeIMSession('conf1');
  }
  await seconds(5);
  expect([isThere(), shown().at(-1)]).toEqual([false, 'closeCommunication']);
});

test('whoever leaves a meeting and joins it again at once stays in it', async () => {
  const { manager, root } = await startMeeting();
  manager.joinMeetingWithAudio('conf1', 'r1');
  await seconds(3);
  manager.releaseCall('conf1');
  manager.closeIMSession('conf1');
  // Short enough for the leaving to be still in progress. It must not catch up with the new join.
  await seconds(0.2);
  root.startedManager('meetingManager')?.joinMeeting({ callId: 'conf1' }, 'r2');
  await seconds(5);
  expect(manager.getConversationContext('conf1')?.mediasStatus.im).toBe(true);
});

/** A front end whose host hears of a communication before it has heard of anybody in it. */
const PAGE = { zukAccess: 'ui_web_mw', managersToStart: ['nativeInterface', 'localSipManager'] };

// The last column is the number of seconds between his leaving and the colleague's call.
test.each([
  ['on his phone', undefined, 5],
  ['on a page', PAGE, 5],
  ['while the server is still taking him out again', undefined, 2.5],
])('a colleague who calls him into a meeting that he has left so reaches him %s', async (_name, frontEnd, after) => {
  const { manager, audio, shown, isThere, callIn, slowDown } = await startSlowMeeting(startCalling({ frontEnd }));
  // He is let in after 2 seconds, and taking him out needs 0.9 more. A call after 2.5 seconds
  // falls into that gap, one after 5 seconds comes when all is done.
  slowDown('control_call', 0.9);
  manager.joinMeetingWithAudio('conf1', 'r1');
  manager.releaseCall('conf1');
  await seconds(after);
  shown();
  await callIn('conf1');
  // The colleague's call must ring, and the host must hear of it, while the user still doesn't
  // return to the messages.
  expect([audio('conf1'), shown(), isThere()]).toEqual(['IncomingRing', ['newCommunication'], false]);
});

test('a colleague reaches whoever has hung up before the bridge of the meeting has called', async () => {
  const { manager, company, audio, callIn } = await startMeeting();
  company.session.answer('join_bix_conference', '');
  manager.joinMeetingWithAudio('conf2', 'r1');
  manager.releaseCall('conf2');
  // This call comes from "bo" and not from the user's own join, so hanging up before must not keep
  // it away.
  await callIn('conf2');
  expect(audio('conf2')).toBe('IncomingRing');
});

test('a colleague reaches whoever has hung up during a break, at his desk phone too', async () => {
  const { manager, company, audio, callIn, root } = await startMeeting(startAtDeskPhone());
  company.session.answer('join_bix_conference', '');
  manager.joinMeetingWithAudio('conf2', 'r1');
  await seconds(1);
  company.reachable = false;
  company.session.pipe?.cut();
  await seconds(5);
  manager.releaseCall('conf2');
  // The call begins while he is cut off, so he learns of it and of its caller only after the
  // break.
  await callIn('conf2');
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  await seconds(10);
  expect(audio('conf2')).toBe('IncomingRing');
});

test('whoever hangs up before the bridge has called is not called, though the server names him by his number', async () => {
  const { manager, company } = await startMeeting();
  company.session.answer('join_bix_conference', '');
  manager.joinMeetingWithAudio('conf2', 'r1');
  manager.releaseCall('conf2');
  const { calls, conversations } = company;
  conversations.change(() => {
    const meeting = conversations.begin(BO, 'conf2');
    calls.open(meeting);
    // The leg names his phone number as its creator instead of his user id. It still has to be
    // recognised as the result of his own join and be dropped.
    calls.invite(meeting, AL, manager.me.phoneNumber ?? '');
  });
  await seconds(1);
  expect(conversations.all.get('conf2')?.of('audio')).toEqual([]);
});

test('the softphone does not answer the bridge for whoever has hung up before it calls', async () => {
  const { manager, company, told, slowDown } = await startMeeting();
  slowDown('join_bix_conference', 1);
  manager.joinMeetingWithAudio('conf2', 'r1');
  await seconds(0.2);
  manager.releaseCall('conf2');
  // Slower requests widen the gap between the bridge's call, which comes after about a second, and
  // its removal. The softphone must not answer in that gap.
  company.delayRequests(0.3);
  const asked = await told(() => {}, 5);
  expect(asked.filter((line) => line.startsWith('softphone'))).not.toContain('softphone AcceptCall sip1');
  expect(company.conversations.all.get('conf2')?.of('audio')).toEqual([]);
});

test.each([BO, AL])(
  'whoever hangs up before the bridge has called, and only reads on, is not called until %s calls him',
  async (creator) => {
    const { manager, company, root, told, slowDown } = await startMeeting();
    const { conversations } = company;
    slowDown('join_bix_conference', 2);
    manager.joinMeetingWithAudio('conf1', 'r1');
    await seconds(0.2);
    manager.releaseCall('conf1');
    await seconds(1);
    // He joins for the messages before the bridge's late call, which is due after two seconds.
    // This must not revive the audio that he has given up.
    root.startedManager('meetingManager')?.joinMeeting({ callId: 'conf1' }, 'r2');
    await told(() => {}, 5);
    const meeting = conversations.all.get('conf1');
    expect([meeting?.of('audio'), meeting?.of('im').length]).toEqual([[], 1]);
    // Somebody else reaches him, or he comes from another device.
    conversations.change(() => void (meeting && company.calls.invite(meeting, AL, creator)));
    await seconds(1);
    expect(meeting?.of('audio')).toHaveLength(1);
  },
);

test('a colleague writes to whoever has closed messages that never opened', async () => {
  const { manager, company, isThere, shown } = await startSlowMeeting();
  company.session.answer('open_conference_window', '');
  manager.openIMSessionMultipleUsers([], 'conf1', 'r1');
  await seconds(1);
  manager.closeIMSession('conf1');
  await seconds(60);
  shown();
  const { conversations } = company;
  conversations.change(() => {
    const messages = conversations.begin(AL, 'conf1');
    // "bo" is the creator of this leg, so it isn't the late result of the user's own request, and
    // he has to be left in.
    conversations.addLeg(messages, { type: 'im', userid: AL, creator: BO, state: 'ACTIVE' });
  });
  await seconds(5);
  expect([isThere(), shown()]).toEqual([true, ['newCommunication']]);
});

test('what is in the way of a meeting is told', async () => {
  const { manager, told, talkTo, company } = await startMeeting();
  const callId = await talkTo('cy');
  const leg = manager.myAudio(callId);
  Object.assign(leg ?? {}, { wuz_type: ' SERVICE' });
  // Collects what the join returns to the host, one entry for each of the four attempts below.
  const answers: unknown[] = [];
  const join = (callId = 'conf1') => told(() => answers.push(manager.joinMeetingWithAudio(callId, 'r1')));
  expect(await join()).toEqual(['dialingFailure r1 OPERATION_IMPOSSIBLE_WITH_A_SERVICE']);
  expect(await join('')).toEqual(['ErrorOccurred r1 MISSING_CALLID_PARAMETER']);
  Object.assign(leg ?? {}, { wuz_type: ' USER' });
  // A meeting that isn't known leads to neither a command nor an error.
  expect(await join('conf7')).toEqual([]);
  company.reachable = false;
  await seconds(200);
  expect(await join()).toEqual(['ErrorOccurred r1 GLOBAL_QAD_DISCONNECT_ERROR']);
  // Of these four only the join without a network returns false. The refusals before it are told
  // by events and return nothing.
  expect(answers).toEqual([undefined, undefined, undefined, false]);
});

/**
 * The failure of a video device is told twice for the same request: as a failed dialling and as a
 * general error.
 */
const FAILED = (requestId: string) => [
  `dialingFailure ${requestId} FAILED_TO_ALLOCATED_VIDEO_SIP_DEVICE`,
  `ErrorOccurred ${requestId} GLOBAL_SERVICES_ERROR`,
];

test('the softphone of a PYX user becomes a device that shows the meeting', async () => {
  const { manager, told, softphone, company, root } = await startMeeting(startCalling({ company: pyxCompany() }));
  // The softphone isn't registered, so the device for the meeting can't be used yet, and a join
  // has to wait for it.
  softphone.register('disconnect');
  const number = () => root.startedManager('localSipManager')?.localDeviceNumber;
  const join = (requestId: string) => told(() => manager.joinMeetingWithVideo('conf1', 'own', 'other', requestId));
  // The device already has its new number, but nothing goes to the server before it has
  // registered.
  expect([await join('r1'), number()]).toEqual([[], 'VIDEO_5000']);
  // A new join takes the place of the one that waits, whose failure is told at once. The new one
  // fails by itself within the ten seconds that follow.
  expect(await join('r2')).toEqual(FAILED('r1'));
  expect([await told(() => {}, 10), number()]).toEqual([FAILED('r2'), '']);

  await join('r3');
  // Hanging up ends the wait without a failure. When the softphone registers afterwards, nobody
  // joins.
  manager.releaseCall('conf1');
  expect([await told(() => softphone.register()), number()]).toEqual([[], '']);
  softphone.register('disconnect');

  await join('r4');
  // The capability is a text, not a boolean. It is set before registering, so that the device
  // counts as able to show video when the join goes on.
  Object.assign(root.localSipManager, { sipConfig: { videoCapability: 'true' } });
  expect(await told(() => softphone.register())).toEqual([OPEN, called('VIDEO_5000')]);
  expect(manager.getConversationContext('conf1')?.joinConfWithVideoCapabilityForPyxUser).toBe(true);
  company.calls.act('al', 'dropMe');
  // The device is kept for a moment after the call: still there after 0.4 seconds, gone after 0.6.
  await seconds(0.4);
  expect(number()).toBe('VIDEO_5000');
  await seconds(0.2);
  expect(number()).toBe('');
});

test("a PYX user's softphone goes on with his other call after a meeting, and comes back where another device was lent", async () => {
  const phone = await startMeeting(startCalling({ company: pyxSoftphoneCompany() }));
  const { manager, told, softphone, root, talkTo, audio } = phone;
  const number = () => root.startedManager('localSipManager')?.localDeviceNumber;
  const join = () => told(() => manager.joinMeetingWithVideo('conf1', 'own', 'other', 'r1'), 3);
  const leave = () => told(() => manager.releaseCall('conf1'), 3);
  const callId = await talkTo('bo');
  // His softphone is registered under 5000, so the meeting comes to it directly and no other
  // device is lent.
  expect(await join()).toContain(called('5000'));
  // Only the meeting's session is hung up. The call with "bo" stays on hold and the softphone
  // keeps its number.
  expect((await leave()).filter((line) => line.startsWith('softphone'))).toEqual(['softphone HangupCall sip2']);
  expect([audio(callId), number()]).toEqual(['OnHold', '5000']);

  softphone.register('disconnect');
  await join();
  // Now that the softphone isn't registered, the device is lent. Both a failure and the end of the
  // meeting have to give 5000 back, not an empty number.
  expect(number()).toBe('VIDEO_5000');
  expect([await told(() => {}, 10), number()]).toEqual([FAILED('r1'), '5000']);
  await join();
  expect(await told(() => softphone.register())).toContain(called('VIDEO_5000'));
  await leave();
  expect(number()).toBe('5000');
});

test('whoever logs out while his softphone waits for the device of a meeting is no longer called on it', async () => {
  const { manager, softphone, root } = await startMeeting(startCalling({ company: pyxSoftphoneCompany() }));
  softphone.register('disconnect');
  manager.joinMeetingWithVideo('conf1', 'own', 'other', 'r1');
  await seconds(1);
  root.connectManager.logout();
  await seconds(1);
  // After a failed wait such a softphone would go back to 5000. After a logout it must have no
  // number at all.
  expect(root.startedManager('localSipManager')?.localDeviceNumber).toBe('');
});

test("a host that ends a call's messages without naming them ends nothing else", async () => {
  const { manager, told, talkTo, root } = await startCalling();
  await talkTo('bo');
  // During a break his calls on the softphone have no id.
  expect(await told(() => manager.closeIMSession(undefined as never))).toEqual([]);
  // Had the missing id matched a call without one, the softphone's device could have been given up
  // along with it.
  expect(root.startedManager('localSipManager')?.localDeviceNumber).toBe(PHONE);
});

test('at the computer a meeting is shown beside the softphone of his calls, when that is free', async () => {
  const { manager, told, softphone, root, talkTo, company } = await startMeeting(startAtComputer());
  const number = () => root.startedManager('localSipManager')?.localDeviceNumber;
  const join = () => told(() => manager.joinMeetingWithAudio('conf1', 'r1'));
  // The meeting gets a device of its own here even for audio, and the join waits until that has
  // registered.
  expect([await join(), number()]).toEqual([[], 'VIDEO_5000']);
  Object.assign(root.localSipManager, { sipConfig: { videoCapability: 'true' } });
  expect(await told(() => softphone.register())).toEqual([OPEN, called('VIDEO_5000')]);
  company.calls.act('al', 'dropMe');
  await seconds(1);
  // The number of his calls is back before the next step, which needs the softphone for a call
  // with "bo".
  expect(number()).toBe('5000');
  await talkTo('bo');
  // While that call runs the softphone can't be changed over, so the join is refused at once and
  // nothing goes to the server.
  expect(await join()).toEqual(['dialingFailure r1 UNABLE_TO_JOIN_CONF_SIP_DEVICE_IS_BUSY']);
});

test('a meeting is shown on the device that the server has lent the computer', async () => {
  const { manager, told, root } = await startMeeting(startAtComputer('NOMADIC_SIP'));
  const sipConfig = { ...root.startedManager('localSipManager')?.sipConfig, videoCapability: 'true' };
  // The lent device is ready and able to show video, so the join goes out at once under its number
  // instead of waiting for another device to register.
  Object.assign(root.localSipManager, { localDeviceNumber: PHONE, sipConfig });
  expect(await told(() => manager.joinMeetingWithVideo('conf1', 'own', 'other', 'r1'), 3)).toEqual([
    'softphone AcceptCall sip1',
    'softphone AddVideoCall sip1 own other',
    OPEN,
    called(PHONE),
  ]);
});
