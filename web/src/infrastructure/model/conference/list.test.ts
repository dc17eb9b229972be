/*
 * Plays the server to a `CConferenceList` and checks what the list holds, sends and reports. A
 * test sets or holds back the answers to commands, pushes server events, lets time pass with
 * `wait`, and then compares. The three events that the list is subscribed to land as short texts
 * in `heard`, which `told` empties, so an expectation on them covers just what has come since the
 * last look. The session, the list and `heard` are made anew before each test, while some tests
 * build further lists on the same server. One table of cases needs no server: it checks how
 * `FetchedConferences` cuts a request down to what is still missing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Reply } from '../../../../../dev/server';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { timeOf } from '../../../../../dev/testing/times';
import { CStorage, CStorageSerialize } from '../../storage';
import { CConference, CConferenceList } from '.';
import { FetchedConferences } from './fetched';

let session: Session['session'];
let server: Session['server'];
let list: CConferenceList;
let heard: string[];

/**
 * Seconds, as in the `utc` attributes of the answers. The system clock takes milliseconds, hence
 * the factor of 1000 below.
 */
const NOW = 1_700_000_000;

// The list is made before the login, so that it is there for whatever the login brings. `heard`
// starts empty only after that, just before the subscriptions.
beforeEach(async () => {
  ({ session, server } = await startSession());
  vi.setSystemTime(NOW * 1000);
  list = new CConferenceList(server, ['conference', 'scheduled']);
  server.logIn();
  wait(1);
  heard = [];
  list.subscribe(undefined, 'onConfChanged', ({ subject }) => heard.push(`${subject} changed`));
  list.subscribe(undefined, 'onConfDeleted', (gone) => heard.push(`${gone.map(({ subject }) => subject)} deleted`));
  list.subscribe(undefined, 'onConfActiveChanged', (state, { subject }) => heard.push(`${subject} ${state}`));
});
// The clock is set for each test, so it has to be given back, or the false time would last beyond
// it.
afterEach(() => vi.useRealTimers());

/**
 * Takes the texts out as it returns them. A second call in a row gives an empty list, and a test
 * that skips a call finds the older events in its next one.
 */
const told = () => heard.splice(0);
const answer = (...elements: string[]) => `<ulvar_bix>${elements.join('')}</ulvar_bix>`;
const REFUSAL = answer('<message type="error" code="2024"><text>Too many</text></message>');
/** Answers of which none says that a conference has been deleted. */
const WORTHLESS = [REFUSAL, '', '<html><body>Log in</body></html>', '<ulvar_bix><conference id="c1"'];

/** The conference "c1" has the access code "1". */
function element(
  id: string,
  { subject = id, vanity = id.slice(1), attributes = '', more = '', length = 3600 } = {},
): string {
  // By default the conference starts a minute from now and lasts an hour. A negative `length`
  // makes one that is over: with -90 it ends at NOW + 60 - 90, which is 30 seconds ago. `more`
  // goes in as raw XML after the times, for rosters, documents or a second `<access>`.
  return `<conference id="${id}" type="scheduled" ${attributes}><subject>${subject}</subject>
    <owner>bo@uc</owner><access><vanity>${vanity}</vanity></access>
    <time name="start" utc="${NOW + 60}"><timezone>Europe/Paris</timezone></time>
    <time name="end" utc="${NOW + 60 + length}"/>${more}</conference>`;
}

/**
 * The fields of all commands with this action since the session began, oldest first. Tests
 * therefore pick them by position, such as `[1]` for the second load.
 */
const sent = (action: string) =>
  session.commands
    .filter((command) => command.action === action)
    .map(({ fields }) => fields)
    .splice(0);

/** Holds back the answers to an action. The returned function sends the next one. */
function hold(action: string) {
  // First in, first out: a test answers requests in the order in which they were sent. If none is
  // waiting, the returned function sends nothing and just lets a moment pass.
  const replies: Reply[] = [];
  session.answer(action, (_command, reply) => replies.push(reply));
  return (text: string) => {
    replies.shift()?.send(200, text);
    wait(0.01);
  };
}

// The columns are the title, the requests remembered before, the new request, and what should
// still be sent, where undefined means nothing. In the second case `n` is 10 for the whole list
// and '5' is asked for: 10 > 5, so the whole list covers it, and "7" is dropped along with the
// flag. In the fourth case one half is known, so `all_vanities` shrinks to `expired_vanities`.
test.each<[string, object[], object, object | undefined]>([
  ['all that is there', [{ all_vanities: 1, n: 10 }], { all_vanities: 1, n: 10 }, undefined],
  ['fewer of its occurrences', [{ all_vanities: 1, n: 10 }], { current_vanities: 1, n: '5', vanity: '7' }, undefined],
  ['more of them', [{ all_vanities: 1, n: 10 }], { all_vanities: 1, n: 20 }, { all_vanities: 1, n: 20 }],
  ['the other half', [{ current_vanities: 1, n: 1 }], { all_vanities: 1, n: 1 }, { expired_vanities: 1, n: 1 }],
  [
    'both halves',
    [
      { current_vanities: 1, n: 1 },
      { expired_vanities: 1, n: 1 },
    ],
    { all_vanities: 1, n: 1 },
    undefined,
  ],
  ['one more conference', [{ vanity: '1;2', n: 1 }], { vanity: '2;3', n: 1 }, { vanity: '3', n: 1 }],
  ['recordings, always', [{ rec_type: 'x', n: 1 }], { rec_type: 'x', n: 1 }, { rec_type: 'x', n: 1 }],
])('asks for %s', (_title, before, parameters, expected) => {
  // All earlier requests go into one instance, as the two halves only together make up the whole
  // list.
  const fetched = new FetchedConferences();
  for (const earlier of before) fetched.add(earlier as Record<string, number>);
  expect(fetched.reduce(parameters as Record<string, number>)).toEqual(expected);
});

// The three loads lead to two requests. The second is sent when the first has been refused, since
// a refusal leaves nothing to remember. The third is content with the second's answer and sends
// none of its own.
test('loads wait for each other, and only an answer without errors counts', () => {
  const reply = hold('bix');
  const answers: unknown[] = [];
  const load = (name: string, params?: Record<string, number>) =>
    list.get((result) => answers.push([name, result === list ? 'list' : result]), params);
  const all = { all_vanities: 1, num_occurrences: 10, show_video_links: 1 };
  load('first', all);
  load('second', all);
  load('third');
  wait(1);
  expect([answers, session.count('bix')]).toEqual([[], 1]);
  reply(REFUSAL);
  expect([answers.splice(0), session.count('bix')]).toEqual([[['first', [{ code: 2024, text: 'Too many' }]]], 2]);
  // "c2" has a second, empty `<access>` here, and the events below show that it isn't reported as
  // a conference.
  reply(answer(element('c1'), element('c2', { more: '<access/>' })));
  expect(answers.splice(0)).toEqual([
    ['second', 'list'],
    ['third', 'list'],
  ]);
  expect([told(), session.count('bix'), session.count('get_roster_invites')]).toEqual([
    ['c1 changed', 'c1 inactive'],
    2,
    3,
  ]);
  expect(sent('bix')[1]).toEqual({
    ...{ all_vanities: '1', num_occurrences: '10', show_video_links: '1', documents: 'presentation_brief' },
    ...{ hide_temp_confs: '1', show_conf_passwords: 'true', settings: 'none' },
  });
  // A new session makes the earlier answers void, so that the same parameters lead to a request
  // again.
  session.push('Initialize', '11.1.2b003', 'al@example.com');
  wait(1);
  load('fourth', all);
  wait(1);
  reply(answer());
  // `more` hasn't been part of an earlier request, so this isn't covered by the whole list just
  // loaded and has to be sent. Without it there would be no request that could fail.
  load('fifth', { current_vanities: 1, more: 1 });
  wait(1);
  session.pipe?.end();
  reply('');
  expect(answers).toEqual([
    ['fourth', undefined],
    ['fifth', [{ text: 'No response from BIX' }]],
  ]);
});

test('a web page or half an answer is no list without conferences: the next load asks again', () => {
  const answers: unknown[] = [];
  // The two unreadable answers come first and must leave nothing remembered. Then the empty but
  // well-formed one counts as a list, so the refusal set last isn't reached.
  for (const text of [...WORTHLESS.slice(2), answer(), REFUSAL]) {
    session.answer('bix', text);
    list.get((result) => answers.push(result));
    wait(1);
  }
  // A load that finds no conferences calls back with undefined, and one that needs no request with
  // the list itself.
  const unanswered = [{ text: 'No response from BIX' }];
  // The third answer is the list, and the fourth isn't asked for.
  expect(answers).toEqual([unanswered, unanswered, undefined, list]);
});

test('a conference that goes while it is asked for stays away, and nobody follows its documents', () => {
  const followed: (number | undefined)[] = [];
  // Taken before the spies replace them, so that the mocks reach the real methods and don't call
  // themselves. They are then called with `server` as `this`, which they would otherwise lose.
  const { subscribe, unsubscribe } = server;
  vi.spyOn(server, 'subscribe').mockImplementation((...args) => {
    const id = subscribe.apply(server, args);
    // Holds the ids of the document subscriptions that are still open. At the end it must be
    // empty, also for conferences that came and went during the load.
    if (args[1] === 'AddDocument') followed.push(id);
    return id;
  });
  vi.spyOn(server, 'unsubscribe').mockImplementation((event, id) => {
    unsubscribe.call(server, event, id);
    if (event === 'AddDocument') followed.splice(followed.indexOf(id), 1);
  });
  const reply = hold('bix');
  list.get(() => {});
  session.push('UpdateConference', 'scheduled', element('c3'));
  wait(1);
  // "2" is yet to come with the held answer and "3" has just been pushed. Neither may be in the
  // list once the older answer arrives.
  session.push('DeleteConference', '2;3');
  wait(1);
  reply(answer(element('c1'), element('c2')));
  reply(answer());
  expect([Object.keys(list.conference), Object.keys(list.conferenceById)]).toEqual([['1'], ['c1']]);
  session.push('UpdateConference', 'scheduled', '<conference id="c1" type="scheduled" action="delete"/>');
  // "c9" isn't held, so its deletion must not be reported.
  session.push('UpdateConference', 'scheduled', '<conference id="c9" type="scheduled" action="delete"/>');
  wait(1);
  expect([told(), list.conference]).toEqual([['c1 changed', 'c1 inactive', 'c1 deleted'], {}]);
  expect(followed).toEqual([]);
});

test('what a list has named and a later one no longer does has been deleted meanwhile', () => {
  const all = { all_vanities: 1, num_occurrences: 10 };
  const current = { current_vanities: 1, num_occurrences: 10 };
  /** What is heard, and what is left, after a new session's first load. */
  const reload = (reply: string, params: Record<string, number> = all) => {
    // Without a new session a second load with the same parameters would be covered already, and
    // the new answer wouldn't be asked for.
    session.push('Initialize', '11.1.2b003', 'al@example.com');
    wait(1);
    session.answer('bix', reply);
    list.get(() => {}, params);
    wait(1);
    return [told().filter((event) => event.endsWith('deleted')), Object.keys(list.conference).join()];
  };
  // Already over, by 30 seconds. It stays through later lists that leave it out, whereas "c2" and
  // "c3" go.
  const over = element('c4', { length: -90 });
  expect(reload(answer(element('c1'), element('c2'), element('c3'), over))).toEqual([[], '1,2,3,4']);
  // None of these is a list, so the absence of the four conferences in them proves nothing.
  for (const nothing of WORTHLESS) expect(reload(nothing)).toEqual([[], '1,2,3,4']);
  // A list of the expired ones says nothing about those still to come, so "c2" and "c3" stay
  // although it doesn't name them.
  expect(reload(answer(element('c1')), { expired_vanities: 1 })).toEqual([[], '1,2,3,4']);
  // Another conference has got the code of one that has gone.
  expect(reload(answer(element('c1'), element('c6', { vanity: '2' })), current)).toEqual([['c2,c3 deleted'], '1,2,4']);
  expect(reload(answer())).toEqual([['c1,c6 deleted'], '4']);
  // Two whose access codes the server doesn't tell
  expect(reload(answer(...['c7', 'c8'].map((id) => element(id, { vanity: 'null' }))))[0]).toEqual([]);
  // Both have the access code "null", so they can't be told apart by code. They must be kept apart
  // by id, or one would push out the other.
  expect(Object.keys(list.conferenceById)).toEqual(['c4', 'c7', 'c8']);
});

test('one question tells what has become of those that no list names', () => {
  const invited = 'bo@uc;al@example.com:accept';
  const withRoster = (id: string, roster?: string) => element(id, { more: roster ? `<roster>${roster}</roster>` : '' });
  const push = (text: string) => session.push('UpdateConference', 'scheduled', text);
  // Here the user is the owner instead of an invited guest. Later his name goes from the roster,
  // and the conference must stay because it is his own.
  const own = withRoster('c7', invited).replace('bo@uc</owner>', 'al@example.com</owner>');
  session.answer('bix', answer());
  for (const id of ['c1', 'c2', 'c3', 'c4', 'c5', 'c8']) push(withRoster(id, invited));
  for (const text of [withRoster('c6', 'cy@uc'), own, element('c9', { length: -90 })]) push(text);
  wait(1);
  const asked: (string | undefined)[] = [];
  /** Returns what is deleted after a new session's first load. `reply` answers the one question; `pushed` comes before it. */
  const reload = (reply: string, pushed = '') => {
    session.push('Initialize', '11.1.2b003', 'al@example.com');
    // Pushed after the new session has begun, so "c5" is known to exist and isn't part of the
    // question.
    push(withRoster('c5', invited));
    wait(1);
    session.answer('bix', ({ fields: { vanity } }, to) => {
      asked.push(vanity);
      // The load of the list has no `vanity`, while the question names several codes joined by
      // semicolons. That tells the two requests apart.
      const isQuestion = vanity?.includes(';');
      if (isQuestion && pushed) push(pushed);
      to.send(200, isQuestion ? reply : answer());
    });
    list.get(() => {}, { all_vanities: 1 });
    wait(1);
    session.answer('bix', answer());
    return told().filter((event) => event.endsWith('deleted'));
  };
  for (const nothing of WORTHLESS) expect(reload(nothing)).toEqual([]);
  // Two requests for each worthless answer: the list, then the question. It leaves out "5", which
  // has just been pushed, and "9", which is over.
  expect(asked.splice(0)).toEqual(WORTHLESS.flatMap(() => [undefined, '1;2;3;4;6;7;8']));
  // He has dropped out of "c2", and the roster of "c8" no longer names him. "c1" isn't in the
  // answer at all. Of these three "c8" still stays, because an invitation is pushed before the
  // answer arrives and is newer than it.
  const uninvited = [withRoster('c2', 'bo@uc;al@example.com:drop'), withRoster('c8', 'bo@uc')];
  const others = [
    withRoster('c3', invited),
    withRoster('c4'),
    withRoster('c6', 'cy@uc'),
    own.replace(invited, 'bo@uc'),
  ];
  // Somebody has invited him to "c8" again.
  expect(reload(answer(...uninvited, ...others), withRoster('c8', invited))).toEqual(['c1,c2 deleted']);
  expect(Object.keys(list.conference).join()).toBe('3,4,5,6,7,8,9');
  // The next user has other conferences.
  server.user.replace();
  // What is left is "c5", which `reload` pushes itself. The conferences of the former user vanish
  // without being reported as deleted.
  expect([reload(answer()), Object.keys(list.conference)]).toEqual([[], ['5']]);
});

test('a conference moves to another access code, and takes the documents with it', () => {
  session.answer('bix', answer(element('c1')));
  list.get(() => {});
  wait(1);
  // Kept to compare by identity: whoever holds this object must still have the right one after the
  // move.
  const { documents } = list.conference['1'] as CConference;
  session.answer('bix', answer(element('c1', { vanity: '7', more: '<documents id="d1"/>' })));
  list.getConf('7', () => {});
  wait(1);
  // A move is heard as a deletion followed by a change, so that a listener which goes by access
  // code can let go of the old one.
  expect(told()).toEqual(['c1 changed', 'c1 inactive', 'c1 deleted', 'c1 changed', 'c1 inactive']);
  expect([Object.keys(list.conference), list.conferenceById['c1']?.documents === documents]).toEqual([['7'], true]);
  // Another conference gets the code.
  session.answer('bix', answer(element('c2', { vanity: '7' })));
  // With the last argument "7" is asked for again, although a conference is held under it. The
  // answer names another id, so "c1" has to go from both indexes.
  list.getConf('7', () => {}, undefined, true);
  wait(1);
  expect(Object.keys(list.conferenceById)).toEqual(['c2']);
});

test('conferences that the server makes for presentations are left out', () => {
  const made = (length: number) => {
    const subject = 'Presentation on 1 March Europe/Paris';
    session.answer('bix', answer(element('c1', { subject, length, more: '<documents id="d1"/>' })));
    const callback = vi.fn();
    list.getConf('1', callback, undefined, true);
    wait(1);
    return callback.mock.calls[0]?.[0]?.id;
  };
  // Subject and documents are the same in both, and the length decides: one of 21,600 seconds (6
  // hours) is left out, one of 18,000 (5 hours) is a conference like others.
  expect([made(21_600), made(18_000)]).toEqual([undefined, 'c1']);
});

test('what others change meanwhile is heard, whatever becomes of the own change', () => {
  const reply = hold('bix_conf_schedule');
  // A question about one access code gets the conference with that number, such as "c2" for "2".
  session.answer('bix', ({ fields }, to) => to.send(200, answer(element(`c${fields['vanity']}`))));
  const answers: unknown[] = [];
  const plan = Object.assign(new CConference(), { subject: 'Plan', audio_password: '1234' });
  // The profile is unknown and `conf_type` is overridden: "scheduled" is sent instead of "x",
  // while `lang` goes through as given.
  list.schedule(plan, (result) => answers.push(result), 'unknown', { conf_type: 'x', lang: 'en' });
  const push = (id: string, attributes = '') => {
    session.push('UpdateConference', 'scheduled', element(id, { attributes }));
    // A slow command holds the next one up for 5 s.
    wait(6);
    return told();
  };
  // "c1" may be the new conference, which the answer will tell of. An invitation, such as "c2", is never that.
  expect(push('c1')).toEqual([]);
  expect(push('c2', 'source="invitation"')).toEqual(['c2 changed', 'c2 changed', 'c2 inactive']);
  expect(push('c2')).toEqual(['c2 changed', 'c2 changed']);
  reply(REFUSAL);
  wait(6);
  // After a refusal "c1" was somebody else's conference, and is taken as it was pushed.
  expect(told()).toEqual(['c1 changed', 'c1 changed', 'c1 inactive']);

  const held = list.conference['1'] as CConference;
  list.modify(held, (result) => answers.push(result), { subject: 'New', audio_password: undefined });
  wait(1);
  // The change concerns "c1" alone, so a push about it waits for the answer and one about "c2" is
  // heard at once.
  expect([push('c1'), push('c2').length]).toEqual([[], 2]);
  reply(answer());
  wait(6);
  // The change has failed, so the push that was kept back is heard after all, and the next one is
  // no longer held up.
  expect([told().length, push('c1').length]).toEqual([2, 2]);
  list.modify(held, (result) => answers.push(result), {});
  wait(1);
  reply(answer('<conference/>'));
  // The refusal belongs to the new conference, the empty response to the first change. The third
  // answer, a bare `<conference/>`, is enough for success, which is 0.
  expect(answers).toEqual([[{ code: 2024, text: 'Too many' }], [{ text: 'Empty response from BIX' }], 0]);
  // The first push during a change tells of that change itself, another one is news.
  for (const pushes of [1, 2]) {
    list.modify(held, () => {}, {});
    // Nothing about "c1" may be heard before the answer, however many pushes there are. With one
    // push a single change is heard afterwards, with two there are three.
    for (let count = 0; count < pushes; count++) expect(push('c1')).not.toContain('c1 changed');
    reply(answer(element('c1')));
    wait(6);
    expect(told().filter((event) => event === 'c1 changed').length).toBe(pushes === 1 ? 1 : 3);
  }
  // A conference that is deleted before the answer comes doesn't come back with it.
  list.modify(held, (result) => answers.push(result), {});
  session.push('DeleteConference', '1');
  wait(1);
  reply(answer(element('c1')));
  expect([told(), answers.at(-1), Object.keys(list.conference)]).toEqual([['c1 deleted'], undefined, ['2']]);
  const [created, changed] = sent('bix_conf_schedule');
  expect(created).toMatchObject({ conf_type: 'scheduled', lang: 'en', subject: 'Plan', audio_password: '1234' });
  // Just the changed fields go out with `partial_update`. The password set to undefined is left
  // out and not sent as text.
  expect(changed).toEqual({
    ...{ subject: 'New', mod_vanity: '1', partial_update: 'true', documents: 'presentation_brief' },
    ...{ num_occurrences: '10', show_conf_passwords: 'true', settings: 'none' },
  });
});

test('a new conference is held even if nobody could be invited', () => {
  const reply = hold('bix_conf_schedule');
  const callback = vi.fn();
  const plan = Object.assign(new CConference(), { roster: 'cy@uc;al@example.com', send_roster_email: 'true' });
  list.schedule(plan, callback, 'meeting');
  wait(1);
  reply(answer(element('c1')));
  reply(REFUSAL);
  expect(callback.mock.calls).toEqual([[[{ code: 2024, text: 'Too many' }]]]);
  expect([told(), list.conference['1']?.roster]).toEqual([['c1 changed', 'c1 inactive'], undefined]);
  // Two requests: the first creates the conference with an empty roster and without an access
  // code, and the second invites with the code that the first answer told. The second can
  // therefore fail while the conference exists, which is why it is held without a roster.
  const [created, invited] = sent('bix_conf_schedule');
  expect([created?.['roster'], created?.['vanity']]).toEqual(['', undefined]);
  expect(invited).toMatchObject({ vanity: '1', mod_vanity: '1', roster: 'cy@uc', send_roster_email: 'true' });
  expect(invited).toMatchObject({ create_callback: '1', disable_join_tones: '0' });
  // A new conference that is deleted meanwhile isn't held.
  list.schedule(plan, callback);
  wait(1);
  // Comes before the answer that names "c2", so the list has to remember the deletion of a
  // conference that it doesn't hold yet.
  session.push('DeleteConference', '2');
  wait(1);
  reply(answer(element('c2')));
  reply(REFUSAL);
  expect([told(), Object.keys(list.conference)]).toEqual([[], ['1']]);
});

test('a conference has been deleted only if the server says so', () => {
  const errors = ['<html><body>Log in</body></html>', REFUSAL, answer()].map((text) => {
    const callback = vi.fn();
    session.answer('bix_conf_delete', text);
    list.remove('1', callback);
    wait(1);
    return callback.mock.calls;
  });
  // The callback gets a list of errors, and an empty one means deleted. A well-formed answer
  // without content is success here, unlike in a change, where it is an error.
  expect(errors).toEqual([[[[{ text: 'Empty XML' }]]], [[[{ code: 2024, text: 'Too many' }]]], [[[]]]]);
});

test('who is invited anew is what the answer tells, or else what was sent', () => {
  const invite = (more: string) => {
    session.answer('bix_conf_schedule', answer(element('c1', { more })));
    list.modify(Object.assign(new CConference(server), { vanity: '1', roster: 'old@uc' }), () => {}, {
      roster: 'cy@uc',
    });
    wait(1);
    return list.conference['1']?.roster;
  };
  // A missing `<roster>` says nothing, so what was sent counts. An empty one is an answer too, and
  // means that nobody is invited.
  expect([invite(''), invite('<roster>bo@uc</roster>'), invite('<roster/>')]).toEqual(['cy@uc', 'bo@uc', '']);
});

test('a recording can get another name', () => {
  const recordings = new CConferenceList(server, ['recording']);
  const recording = (subject: string) => element('c1', { subject }).replace('type="scheduled"', 'type="recording"');
  session.push('UpdateConference', 'recording', recording('Old'));
  wait(1);
  const held = recordings.conference['1'] as CConference;
  session.answer('bix_recording', answer(recording('New')));
  // The new name is set on the held object itself and `modify` gets no separate changes, so it has
  // to take the subject from there.
  held.subject = 'New';
  recordings.modify(held, () => {});
  wait(1);
  // The answer brings a new object in place of the held one, so a reference from before the change
  // is out of date.
  expect(recordings.conference['1']).not.toBe(held);
  expect(sent('bix_recording')[0]).toMatchObject({ action: 'rename', action_vanity: '1', subject: 'New' });
  // Each list drops only conferences of its own types.
  session.push('DeleteConference', '1');
  wait(1);
  expect([recordings.conference, told()]).toEqual([{}, []]);
});

test('the profile of a conference is the one that it has most options of', () => {
  const profileOf = (...options: string[]) =>
    list.getProfile(Object.assign(new CConference(), Object.fromEntries(options.map((option) => [option, 'true']))));
  const training = ['video_allowed', 'announce_callers', 'announce_callers_on_exit', 'drop_with_leader'];
  // The second and third cases differ in one option, `suppress_system_im`, which is what makes the
  // conference a training. Without options there is no profile.
  expect([
    profileOf('video_allowed', 'announce_callers', 'record_callers', 'continuous_chat', 'has_web_link'),
    profileOf(...training, 'lecture_mode', 'disable_join_tones'),
    profileOf(...training, 'lecture_mode', 'disable_join_tones', 'suppress_system_im'),
    profileOf(),
  ]).toEqual(['meeting', undefined, 'training', undefined]);
  // An option with 0 is met by a conference that doesn't have it. So the new profile fits one with
  // just `video_allowed`.
  list.registerProfile('silent', { announce_callers: 0 });
  expect(profileOf('video_allowed')).toBe('silent');
});

test('a front end can keep the conferences for its next start', async () => {
  const cache = new CStorageSerialize(new CStorage(), 'cache_');
  const make = (...types: string[]) => new CConferenceList(server, types, cache);
  const first = make('scheduled');
  const rule = `<recurrence type="weekly"><interval>2</interval><day>3</day></recurrence>`;
  session.answer('bix', answer(element('c1', { more: `<documents id="d1"><document id="x"/></documents>${rule}` })));
  first.get(() => {}, { current_vanities: 1 });
  wait(1);
  const restore = (restored: CConferenceList) =>
    new Promise((resolve) => expect(restored.restoreFromCache(resolve, true)).toBe(true));
  // Both lists share the cache with the first one, but the second has another type and must stay
  // empty after the restore.
  const [next, recordings] = [make('scheduled'), make('recording')];
  const changed = vi.fn();
  next.subscribe(undefined, 'onConfChanged', changed);
  await restore(next);
  await restore(recordings);
  const { time, documents, subject } = next.conferenceById['c1'] as CConference;
  // The pattern is put together from the rule above: weekly, interval 2, and day 3, which is
  // Tuesday when Sunday is 1.
  expect([subject, time.timezone, time.recurrence?.getPattern(), documents?.docsId]).toEqual([
    ...['c1', 'Europe/Paris', 'W-2-TUE', 'd1'],
  ]);
  // A real `Date` and working methods show that the restored values are objects of their classes
  // again and not plain data.
  expect([time.recurrence?.getDate(), documents?.docs['x']?.getBaseUrl()]).toEqual([expect.any(Date), '/slides/d1/x/']);
  expect([changed.mock.calls.length, recordings.conference, list.restoreFromCache()]).toEqual([1, {}, false]);
});

test('ten thousand conferences are loaded at once, and forgotten with their user', () => {
  // The codes run from "0" to "9999". The extra conference has an id that is special as a key of a
  // plain object, and must be counted like the others.
  const many = Array.from({ length: 10_000 }, (_, index) => element(`c${index}`));
  session.answer('bix', answer(...many, element('__proto__')));
  const loading = timeOf(() => {
    list.get(() => {});
    wait(1);
  });
  // 10,001 conferences with two events each, a change and a state, make 20,002.
  expect([Object.keys(list.conference).length, told().length]).toEqual([10_001, 20_002]);
  // Measured against the loading and not in milliseconds, so that the speed of the machine matters
  // little. Forgetting must take less than a fifth of that time, and no event may be heard for it.
  expect(timeOf(() => server.user.replace())).toBeLessThan(loading / 5);
  expect([list.conference, list.conferenceById, told()]).toEqual([{}, {}, []]);
});
