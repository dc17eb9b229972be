/*
 * Runs the history manager on signed-in phones against a simulated company and checks what the
 * host hears. A test prepares the server's history, starts one or more phones, takes a step such
 * as a call, a deletion or a broken connection, lets time pass, and compares the events as short
 * texts. Reading the events also uses them up, so many tests call hear once just to drop what the
 * start has brought. Record ids are counted per company from 1001, which is why the expected ids
 * depend on the order of the calls. Delays of the server's answers decide what happens while a
 * load is on its way.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import { Refusal } from '../../../../dev/server/webServices';
import { startCalling } from '../../../../dev/testing/calling';
import { logIn, type SignedIn, type StartOptions, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CCoreLibrary } from '../../infrastructure/library';
import { CIM } from '../../infrastructure/model/im';
import type { CHistoryManager } from '.';
import type { HistoryItemJson } from './item';

/**
 * Starts the history manager alone. Tests that watch the progress of the whole application name
 * the systemManager as well.
 */
const start = (options: StartOptions = {}) => startSignedIn('historyManager', options);

/** What the host hears after the step: for an item its event, id, state and people. */
async function hear(phone: SignedIn, step?: (manager: CHistoryManager) => unknown, wait = 1): Promise<unknown[]> {
  // The step is taken first and the events are read after the wait, so the result also holds what
  // had gathered since the last reading.
  step?.(phone.root.historyManager as CHistoryManager);
  await seconds(wait);
  return phone.events().flatMap(([event, data]): unknown[] => {
    // The lazy pattern stops at the first underscore: onHistoryMgr_newItem becomes newItem.
    const name = event.replace(/on\w+?_/, '');
    // Events are told under an older and a newer name. Dropping the older ones keeps each from
    // being counted twice; the summaries have tests of their own.
    if (event.startsWith('onHistoryManager') || name === 'SummaryComplete') return [];
    // The pair is wrapped in a further array because flatMap removes one level: it stays a single
    // entry of the result.
    if (!name.endsWith('Item')) return data ? [[name, data]] : [name];
    const { id, type, isMissed, acknowledged, participants } = data as HistoryItemJson;
    // Falls back from name to number to address to login, so an expected address instead of a name
    // means that nothing better was known at that moment.
    const people = participants.map((party) => party.lastName || party.phoneNumber || party.userid || party.login);
    // Being missed wins over being new, and acknowledged is a text here, not a boolean. A call
    // that was missed and then seen is shown by its type: "missed" turns into "audio".
    const state = isMissed ? 'missed' : acknowledged === 'false' ? 'new' : type;
    return [`${name} ${id} ${state} ${people.join('+')}`];
  });
}

/** The user looks at one item, and deletes another. */
const clearUp = (seen: string, deleted: string) => (manager: CHistoryManager) => {
  manager.acknowledgeHistoryItems([seen]);
  manager.deleteElementsInHistory({ recordIdArray: [deleted] });
};

const core = ({ root }: SignedIn) => root.getProtectedObject('core') as CCoreLibrary;

test('whoever comes back finds the calls that he has missed, and hears of each later one at once', async () => {
  const company = new Company();
  const bo = await start({ company, login: 'bo' });
  await hear(bo);
  // Bo rings the other's desk for five seconds and gives up. The server keeps one record for each
  // side, so the first call makes 1001 for the caller and 1002 for the one called, and the second
  // call makes 1003 and 1004.
  const call = async () => {
    company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
    await seconds(5);
    company.calls.act('bo', 'dropMe');
  };
  await call();
  expect(await hear(bo)).toEqual(['newItem 1001 audio Bundy']);
  const al = await start({ company });
  expect(await hear(al)).toEqual(['newItem 1002 missed Ek', 'loadComplete']);
  await call();
  expect(await hear(al)).toEqual(['newItem 1004 missed Ek']);
  // Ids may be given as numbers or as texts.
  expect(await hear(al, (manager) => manager.acknowledgeHistoryItems([1002, '1004']))).toEqual([
    'updateItem 1002 audio Ek',
    'updateItem 1004 audio Ek',
  ]);
  // A shown item stays where it is until the server says that it has gone.
  expect(await hear(al, (manager) => manager.deleteElementsInHistory({ recordIdArray: ['im_1002'] }))).toEqual([
    'deleteItem 1002 audio Ek',
  ]);
  // Sending the history again shows what is left: 1002 is gone although the deletion named its
  // messages, im_1002.
  expect(await hear(al, (manager) => manager.sendHistory())).toEqual(['newItem 1004 audio Ek', 'loadComplete']);
  expect(await hear(al, (manager) => manager.deleteElementsInHistory({ deleteAll: true }))).toEqual([
    'deleteItem 1004 audio Ek',
  ]);
});

test('a pipe that no longer speaks is found out, though the history is shown meanwhile', async () => {
  const al = await start();
  const { session } = al.company;
  // The session server still answers this command, but that alone must not count as a connection
  // that works.
  session.answer('prepare_for_relogin', (_command, reply) => reply.send(200));
  al.root.connectManager.checkNetworkConnection();
  await seconds(10);
  await hear(al, (manager) => manager.sendHistory());
  await seconds(20);
  // The count includes the first sign-in, so 2 means that the phone has connected anew, and that
  // showing the history did not hold that up.
  expect(session.count('signin')).toBe(2);
});

test('the host gets each counter in its place', async () => {
  const al = await start();
  // Drops the events of the start, among which there may be other summaries.
  al.events();
  // Four different numbers, so that two counters which are mixed up would show. The server sends
  // texts; the host is to get numbers and a boolean.
  const texts = { missedCallsNb: '1', voiceMessagesNb: '2', callBackRquestsNb: '3', faxNb: '4', eventWaiting: 'true' };
  al.company.web.soap('ZukEventSummary', 'getEventSummary', texts);
  (al.root.historyManager as CHistoryManager).getSummary();
  await seconds(1);
  const counts = { nbMissedCalls: 1, nbVoiceMessages: 2, nbCallBackRequests: 3, nbFax: 4 };
  const counters = { ...counts, eventWaiting: true, forResynchronization: false };
  expect(al.events()).toEqual([
    ['onHistoryManager_SummaryComplete', counters],
    ['onHistoryMgr_SummaryComplete', counters],
  ]);
});

test('a count that the server has pushed since it was asked stays, whatever the answer says', async () => {
  const al = await start();
  const { company, root } = al;
  company.web.soap('ZukEventSummary', 'getEventSummary', { missedCallsNb: '1', voiceMessagesNb: '2' });
  const ask = () => (root.historyManager as CHistoryManager).getSummary();
  // The server pushes a summary that names missed calls only. The count it leaves out is told as
  // -1.
  const see = () => {
    const summary = '<eventSummary><missedCallsNb>0</missedCallsNb></eventSummary>';
    const event = `<eventSummary><onEventSummaryUpdated>${summary}</onEventSummaryUpdated></eventSummary>`;
    company.session.pushTo('al', 'JebEvent', '', `<jebEvent>${event}</jebEvent>`);
  };
  /** Takes the steps, a second after each other, and gives the counts of missed calls and voice messages that are told. */
  const told = async (...steps: (() => void)[]) => {
    for (const step of steps) {
      step();
      await seconds(1);
    }
    await seconds(3);
    return al.events().flatMap(([name, info]) => {
      // Object() lets events without data be taken apart, too.
      const { nbMissedCalls, nbVoiceMessages } = Object(info);
      return name === 'onHistoryMgr_SummaryComplete' ? `${nbMissedCalls} ${nbVoiceMessages}` : [];
    });
  };
  // Each answer takes 2.5 seconds and the steps are a second apart. The push at 1 s gives "0 -1".
  // The answer to the first question, at 2.5 s, brings 1 and 2, but the push is newer than the
  // question, so its 0 stays: "0 2". The second question was asked at 2 s, after the push, so its
  // answer at 4.5 s counts in full: "1 2".
  const delayNoMore = company.delayAnswers(2.5, ({ body }) => body.includes('getEventSummary'));
  expect(await told(ask, see, ask)).toEqual(['0 -1', '0 2', '1 2']);
  delayNoMore();
  // With quick answers nothing overlaps: the push is told as it came, and the later answer
  // replaces it.
  expect(await told(see, ask)).toEqual(['0 -1', '1 2']);
});

test('two thousand missed calls are shown, keep nobody waiting, and are gone with their user', async () => {
  const company = new Company();
  // The remainder gives 400 different callers with five calls each, so there are many numbers to
  // look up.
  for (let call = 0; call < 2000; call++) company.history.add('al', { others: [String(70_000 + (call % 400))] });
  const delayNoMore = company.delayRequests(0.03);
  const al = await start({ company });
  const told = await hear(al, undefined, 0.1);
  // All items and the closing event have come within a tenth of a second, so showing them doesn't
  // wait for the lookups, which take 0.03 seconds each.
  expect([told.length, told.at(-1)]).toEqual([2001, 'loadComplete']);
  // The callers' numbers are still being looked up.
  const asked = company.requests.length;
  let dialable = '';
  // A question of the user in the midst of the lookups. It has to be answered within 0.05 seconds,
  // which would fail if it had to queue behind hundreds of them.
  core(al).zukProtocol.makeDialable('+4930', (_result, number) => {
    dialable = number;
  });
  await seconds(0.05);
  expect(dialable).toBe('0004930');
  await seconds(1);
  // The lookups go on in the background: more than fifty further requests in about a second.
  expect(company.requests.length).toBeGreaterThan(asked + 50);
  delayNoMore();
  al.root.connectManager.logout();
  await seconds(1);
  // The next user has no calls, so any item here would be left over from the one before.
  await logIn(al.root, 'bo');
  expect(await hear(al)).toEqual(['loadComplete']);
});

test('what was written is read again after a restart', async () => {
  const al = await start();
  const { company } = al;
  const bo = await start({ company, login: 'bo' });
  await hear(al);
  const chat = core(al).conversations.add();
  for (const message of ['Lunch?', 'At noon?']) {
    chat.IMs.send(Object.assign(new CIM(), { message, to: 'bo@example.com' }));
    await seconds(1);
  }
  // Both sides leave, and then the conversation turns up as an item whose id is that of its record
  // with im_ in front.
  chat.IMs.exit_im();
  core(bo).conversations.getConversation(chat.id)?.IMs.exit_im();
  expect(await hear(al)).toEqual(['newItem im_1001 im Ek']);
  // A second start with the same company and the same user stands for the restart. This phone has
  // not met the other one yet, so the item shows an address where the first phone showed a name.
  const again = await start({ company });
  expect(await hear(again)).toEqual(['newItem im_1001 im bo@example.com', 'loadComplete']);
  const senderParticipant = { userid: 'al@example.com' };
  const messages = ['Lunch?', 'At noon?'].map((message) => ({ senderParticipant, message }));
  expect(await hear(again, (manager) => manager.loadInstantMessagesFromHistory('im_1001'))).toMatchObject([
    ['loadIMsHistoryComplete', { historyItemId: 'im_1001', messages }],
  ]);
});

/** Lets the server's answers about the history take so many seconds. */
function delayHistory(company: Company, count: number): void {
  // Covers the REST list and the call of older servers. Path and body are joined before the match,
  // so the first pattern fits only requests with an empty body.
  company.delayAnswers(count, ({ path, body }) => /\/comlog$|getCallRecords/.test(path + body));
}

/** The names of what the host hears, without the counters. */
const progress = (phone: SignedIn) =>
  phone.events().flatMap(([name, data]) => {
    const { id, key } = (data ?? {}) as { id?: string; key?: string };
    // Items give their id and a completed load gives "all". Other events give their progress key,
    // or nothing if they have none.
    return /Complete$|newItem/.test(name) && !name.includes('Summary') ? (id ?? 'all') : (key ?? []);
  });

test('the application waits for the history, but not for ever', async () => {
  const company = new Company();
  company.history.add('al', {});
  delayHistory(company, 30);
  const al = await startSignedIn('historyManager', 'systemManager', { company });
  await seconds(27);
  // The history needs 30 seconds. After 27 the application still waits for it, and one second
  // later it reports that it is ready without it.
  expect(progress(al).slice(-1)).toEqual(['LOAD_COMMUNICATIONS_LOGS']);
  await seconds(1);
  expect(progress(al)).toEqual(['APPLICATION_READY']);
  await seconds(60);
  // The late answer is not lost: the call is shown as soon as it comes, and the application
  // reports once more that it is ready.
  expect(progress(al)).toEqual(['1001', 'all', 'APPLICATION_READY']);
});

test('the history does not wait for ever for meetings that do not come, and is shown once', async () => {
  const company = new Company();
  company.history.add('al', {});
  // Has to be fetched before the answer is replaced below, since the replacement hands the other
  // commands on to it.
  const answer = company.session.answerOf('bix');
  const held: (() => void)[] = [];
  company.session.answer('bix', (command, reply) => {
    // Only the question for all meetings is held back; other commands of this name are answered as
    // usual.
    if (command.fields['all_vanities']) held.push(() => answer(command, reply));
    else answer(command, reply);
  });
  const al = await startSignedIn('historyManager', 'systemManager', { company });
  await seconds(26);
  expect(progress(al).slice(-1)).toEqual(['LOADING_CONFERENCES_IN_PROGRESS']);
  await seconds(5);
  const loaded = ['LOAD_COMMUNICATIONS_LOGS', '1001', 'all', 'APPLICATION_READY'];
  // The application gives up waiting for the meetings and is ready; only then does the history
  // load, which ends in a second report.
  expect(progress(al)).toEqual(['APPLICATION_READY', ...loaded]);
  for (const go of held) go();
  await seconds(60);
  // The answers that were held back have come by now, and they must not show the history a second
  // time.
  expect(progress(al)).toEqual([]);
  // The next connection waits for the meetings again.
  company.session.pipe?.cut();
  await seconds(20);
  expect(held).toHaveLength(1);
  expect(progress(al).slice(-4)).toEqual(loaded);
});

test('a front end that opens no REST session finds the history in the one of its page, and stays connected without', async () => {
  const company = new Company();
  company.history.add('al', {});
  const al = await start({ company, frontEnd: { zukAccess: 'ui_qort', managersToStart: ['historyManager'] } });
  const { zukProtocol } = core(al);
  const session = zukProtocol.getSessionID();
  await seconds(3);
  // The same id after three seconds shows that the phone has not connected anew for want of a REST
  // session.
  expect(zukProtocol.getSessionID()).toBe(session);
  zukProtocol.openRestSession(true);
  // Once the session is open the history can be asked for and comes in full.
  expect(await hear(al, (manager) => manager.sendHistory(), 2)).toEqual(['newItem 1001 missed Ek', 'loadComplete']);
});

test('each connection shows what its own load has brought', async () => {
  const company = new Company();
  company.history.add('al', {});
  delayHistory(company, 6);
  const al = await startSignedIn('historyManager', 'systemManager', { company });
  // The second load takes longer than the first, which leaves room for a late answer to the first
  // one. That answer must not end the second load.
  delayHistory(company, 12);
  company.session.pipe?.cut();
  company.history.add('al', { answered: true });
  await seconds(60);
  // 1002 came into the history only after the cut, so a list that holds both calls is that of the
  // second connection.
  expect(progress(al).slice(-4)).toEqual(['1001', '1002', 'all', 'APPLICATION_READY']);
});

test('a call that was seen or deleted while the history was on its way stays so', async () => {
  const company = new Company();
  const [seen, deleted] = [company.history.add('al', {}), company.history.add('al', {})];
  const al = await start({ company });
  await hear(al);
  delayHistory(company, 2);
  company.session.pipe?.cut();
  // Long enough for the phone to be connected again, with its question about the history still
  // unanswered.
  await seconds(8);
  // The first two lines are the user's own changes. The load then shows 1001 as seen and leaves
  // out 1002, though its answer may still have the old state.
  expect(await hear(al, clearUp(seen, deleted), 10)).toEqual([
    'updateItem 1001 audio Ek',
    'deleteItem 1002 missed Ek',
    'newItem 1001 audio Ek',
    'loadComplete',
  ]);
});

test('the first history shows a call as seen that was seen on another phone meanwhile, and none that was deleted', async () => {
  const company = new Company();
  const seen = company.history.add('al', {});
  delayHistory(company, 2);
  const al = await start({ company });
  // The phone is told of this before it knows the item. The state is remembered for the id and put
  // in when the answer comes.
  company.history.acknowledge('al', [seen]);
  expect(await hear(al, undefined, 5)).toEqual(['newItem 1001 audio Ek', 'loadComplete']);
});

test.each([{}, { api: '7.3', product: '7' }])(
  'no call comes back that was deleted with all others meanwhile %o',
  async (server) => {
    const company = new Company(server);
    company.history.add('al', {});
    delayHistory(company, 2);
    const al = await start({ company });
    // Without ids the server deletes everything. The answer on its way was made before that and
    // must not bring the call back.
    company.history.delete('al');
    expect(await hear(al, undefined, 10)).toEqual(['loadComplete']);
  },
);

test('after a break only what is new is asked for, unless the last load is too old', async () => {
  const company = new Company();
  const call = company.history.add('al', {});
  const al = await start({ company });
  const asked = async (step?: (manager: CHistoryManager) => void) => {
    // Empties the list, so that only the questions after this break are counted.
    company.requests.length = 0;
    company.session.pipe?.cut();
    await seconds(8);
    await hear(al, step, 5);
    // The first part of the query tells the kinds of question apart: from a date on, the last 200,
    // or those not yet acknowledged.
    return company.requests.filter(({ path }) => path.endsWith('/comlog')).map(({ query }) => query.split('&')[0]);
  };
  const missed = 'unacknowledged=true';
  // A load asks two questions. The second finds missed calls of any age, which a question limited
  // by date would leave out.
  expect(await asked()).toEqual(['afterDate=2026-03-01T00:00:00.000Z', missed]);
  // Forty hours make the last load too old to build on, so the next one asks for the last 200
  // again. After that the date is used again, now two days later than before.
  await seconds(40 * 3600);
  expect(await asked()).toEqual(['limit=200', missed]);
  const recent = ['afterDate=2026-03-03T00:00:00.000Z', missed];
  expect(await asked()).toEqual(recent);
  // A load that is on its way may not show what the user changes.
  delayHistory(company, 1);
  // The change falls into a load that is already running. That load still asks by date, but the
  // following one starts from scratch, and the one after it is short again.
  expect(await asked((manager) => manager.acknowledgeHistoryItems([call]))).toEqual(recent);
  expect(await asked()).toEqual(['limit=200', missed]);
  expect(await asked()).toEqual(recent);
});

/** Lets the pipe break, runs the step, and gives what the host hears until everything has loaded again. */
async function breakPipe(phone: SignedIn, step: (manager: CHistoryManager) => unknown): Promise<unknown[]> {
  // Drops what was told before, so that the result starts with the break.
  await hear(phone);
  phone.company.session.pipe?.cut();
  // The step runs right after the cut, while the phone has no connection.
  return hear(phone, step, 10);
}

/**
 * Lies before the date from which a load after a short break asks, so the answer lacks such calls
 * even if they still exist.
 */
const LONG_AGO = { date: '2026-02-20T08:00:00Z' };

test('what was deleted on the computer during a break is gone from the phone', async () => {
  const company = new Company();
  const { history } = company;
  const [first, second] = [history.add('al', LONG_AGO), history.add('al', LONG_AGO)];
  // A record with both media makes two items, 1003 and im_1003.
  const recent = history.add('al', { medias: ['AUDIO', 'IM'] });
  history.add('al', {});
  // Missing from a recent answer says nothing about an old call. The six lines are the five items,
  // 1001 among them, and loadComplete.
  const al = await start({ company });
  // The phone asks for recent calls only: the answer says nothing of older ones.
  expect(await breakPipe(al, () => history.delete('al', [first]))).toHaveLength(6);
  // This time a recent call is missing, which shows that something was deleted. The old calls then
  // go as well, including 1001 from the break before.
  expect(await breakPipe(al, () => history.delete('al', [recent, second]))).toEqual([
    'deleteItem 1003 missed Ek',
    'deleteItem im_1003 im Ek',
    'deleteItem 1001 missed Ek',
    'deleteItem 1002 missed Ek',
    'newItem 1004 missed Ek',
    'loadComplete',
  ]);
});

test('what the user deletes and looks at during a break is so on his phone, however old it is', async () => {
  const company = new Company();
  const [seen, deleted] = [1, 2].map(() => company.history.add('al', LONG_AGO)) as [string, string];
  const al = await start({ company });
  // Both calls are too old for the recent answer, so the result must come from what the user did
  // and not from the server's list.
  expect(await breakPipe(al, clearUp(seen, deleted))).toEqual([
    'deleteItem 1002 missed Ek',
    'newItem 1001 audio Ek',
    'loadComplete',
  ]);
});

test.each([
  ['fails', new Refusal('BUSY')],
  ['has no list', {}],
  ['has a record that nobody can read', { comHistoryRecords: [null] }],
])('nothing is gone when the answer %s', async (_name, answer) => {
  const company = new Company();
  company.history.add('al', {});
  const al = await start({ company });
  company.history.add('al', {});
  // The answer is replaced after the first load, so the phone knows both calls and could wrongly
  // take them for deleted.
  const told = await breakPipe(al, () => company.web.rest('GET', '/1.0/comlog', answer));
  // An answer that can't be used proves nothing: both calls are shown again and none is deleted.
  expect(told).toEqual(['newItem 1001 missed Ek', 'newItem 1002 missed Ek', 'loadComplete']);
});

test('a call that was missed during a break shows though the answer about it gets lost', async () => {
  const al = await start();
  const { company } = al;
  let asked = 0;
  // Only the first question for the list loses its answer. The counter is not touched by other
  // paths, because && stops before it.
  company.loseAnswers(({ path }) => path.endsWith('/comlog') && !asked++);
  const told = await breakPipe(al, () => company.history.add('al', {}));
  // The load ends without the call at first. The phone asks again by itself within the next minute
  // and then shows it.
  expect([...told, ...(await hear(al, undefined, 60))]).toEqual([
    'loadComplete',
    'newItem 1001 missed Ek',
    'loadComplete',
  ]);
});

test('an older server tells too little for anything to be gone', async () => {
  const company = new Company({ api: '7.3', product: '7' });
  company.history.add('al', {});
  const al = await start({ company });
  // The call was deleted on the server, but this server's answer isn't enough to conclude that, so
  // the item stays.
  expect(await breakPipe(al, () => company.history.delete('al', ['1001']))).toEqual([
    'newItem 1001 missed Ek',
    'loadComplete',
  ]);
});

test('a call that comes while the history is on its way stays', async () => {
  const al = await start();
  await hear(al);
  delayHistory(al.company, 2);
  al.company.session.pipe?.cut();
  await seconds(8);
  // Told twice: when the server reports it, and again with the load. No deletion may come in
  // between, though the answer may have been made before the call.
  expect(await hear(al, () => al.company.history.add('al', {}), 10)).toEqual([
    'newItem 1001 missed Ek',
    'newItem 1001 missed Ek',
    'loadComplete',
  ]);
});

/**
 * One party as a test describes it. What belongs to the part played in the call is separated from
 * the identity by record().
 */
interface Told {
  readonly id?: object;
  readonly [detail: string]: unknown;
}

/** Lets the server record a call of "al" with these parties. */
function record({ company }: SignedIn, recordId: number, parties: readonly Told[], details: object = {}): void {
  // The user himself is the first party, called and without having answered, which is what makes
  // these calls missed.
  const participants = [
    { identity: { id: { loginName: 'al' } }, role: 'CALLEE', answered: false },
    ...parties.map(({ anonymous = false, reason, initialCalled, role, ...identity }) => {
      return { identity, anonymous, reason, initialCalled, role };
    }),
  ];
  const times = { beginDate: '2026-03-02T08:00:00Z', endDate: '2026-03-02T08:01:00Z' };
  // The details come last, so a test can replace times or media, or add attachments.
  const call = { recordId, medias: ['AUDIO'], acknowledged: false, participants, ...times, ...details };
  company.session.pushTo('al', 'JebEvent', '', JSON.stringify({ eventName: 'OnComRecordCreated', record: call }));
}

test('the host sees who was in a call, and no call that was none', async () => {
  const al = await start();
  await hear(al);
  // The same record id is used again and again: a record that is told anew replaces its item and
  // is told as a new one.
  const of = (...parties: Told[]) => hear(al, () => record(al, 7, parties));
  const doe = { id: { phoneNumber: '+49301' }, lastName: 'Doe', type: { main: 'EXTERNAL', subType: 'PUBLIC' } };
  expect(await of({ id: { phoneNumber: '5001' }, type: { main: 'USER' } })).toEqual(['newItem 7 missed 5001']);
  expect(await of(doe)).toEqual(['newItem 7 missed Doe']);
  // A last name that only repeats the number is no name, so the plain number is shown.
  expect(await of({ ...doe, id: { phoneNumber: '+49302' }, lastName: '+49 302' })).toEqual(['newItem 7 missed +49302']);
  expect(await of({ ...doe, anonymous: true })).toEqual(['newItem 7 missed anonymous']);
  // A party without a number, a conference that the middleware has opened itself, and a bridge
  const session = { id: { phoneNumber: 'session_7' } };
  expect(await of({ id: { loginName: 'x' } })).toEqual([]);
  expect(await of(session)).toEqual([]);
  expect(await of(session, doe)).toEqual(['newItem 7 missed session_7+Doe']);
  // Cleared so that the first request afterwards is the one caused by the bridge's record.
  al.company.requests.length = 0;
  expect(await of({ id: { phoneNumber: 'x3314000' } })).toEqual([]);
  // The call is not shown, so the user could never look at it. The phone acknowledges it in his
  // place.
  expect(al.company.requests[0]?.body).toContain('<recordId>7</recordId></acknowledgeCallRecordsRequest>');
});

test('a call to a meeting is shown by its subject', async () => {
  const company = new Company();
  const { id, subject } = company.conferences.add({ owner: 'al@example.com' });
  const al = await start({ company });
  await hear(al);
  const call = (conference: string) => {
    // The id of the meeting is found in the value of the replay attachment, behind "replay.".
    const attachments = [{ description: 'IM replay', value: `replay.${conference}` }];
    const extensions = [{ name: 'conferenceTitle', value: 'Then' }];
    record(al, 7, [{ id: { phoneNumber: '5900' }, type: { main: 'SERVICE' } }], { attachments, extensions });
  };
  // The first meeting is known to the server, the second is not. Both records carry a title of
  // their own, "Then".
  call(id);
  call('gone');
  await seconds(1);
  const items = al.events().flatMap(([name, item]) => (name === 'onHistoryMgr_newItem' ? [item] : []));
  const participants = [expect.objectContaining({ phoneNumber: '5900' })];
  // Months count from zero in Date.UTC, so 2 is March, as in the times that record() sends.
  const times = { beginDateInMs: Date.UTC(2026, 2, 2, 8), endDateInMs: Date.UTC(2026, 2, 2, 8, 1) };
  // The known meeting is shown with its present subject, not with the title in the record. The
  // unknown one remains an ordinary missed call.
  expect(items).toEqual([
    { id: '7', type: 'meeting', ...times, participants, meetingCallId: id, subject },
    expect.objectContaining({ type: 'audio', isMissed: true }),
  ]);
});

test('a call that somebody else took waits two seconds for him whom nobody knows yet', async () => {
  const al = await start();
  await hear(al);
  const { company } = al;
  const delay = (time: number) => company.delayRequests(time, ({ path }) => path.includes('ContactProfile'));
  delay(0.7);
  let sent: [time: number, party?: string][] = [];
  al.onEvent(({ name, data: [item] }) => {
    if (name === 'onHistoryMgr_newItem') sent.push([Date.now(), (item as HistoryItemJson).initialCalled?.lastName]);
  });
  const take = async (recordId: number, loginName: string, removed = false) => {
    // The server names only the login, so the person's name has to be looked up before the item is
    // complete.
    const initialCalled = { id: { loginName } };
    record(al, recordId, [{ id: { phoneNumber: '+49301' }, initialCalled, role: 'CALLER' }]);
    // Follows the record at once, while the item is still being held back for the lookup.
    if (removed) company.session.pushTo('al', 'JebEvent', '', JSON.stringify({ eventName: 'OnComRecordsDeleted' }));
    const since = Date.now();
    sent = [];
    await seconds(3);
    // Gives seconds with one decimal: 1000 ms become 10 and then 1.
    return sent.map(([time, party]) => [Math.round((time - since) / 100) / 10, party]);
  };
  // With a profile that takes 0.7 seconds the item goes out after one second, complete. With ten
  // seconds the wait ends after two and the item goes without the name. A call deleted during the
  // wait is never told.
  expect(await take(7, 'cy')).toEqual([[1, 'Oz']]);
  delay(10);
  expect(await take(8, 'dee')).toEqual([[2, undefined]]);
  expect(await take(9, 'eve', true)).toEqual([]);
});

test('an older server keeps no messages: they stay here until the next connection', async () => {
  const company = new Company({ api: '7.3', product: '7' });
  const bo = await start({ company, login: 'bo' });
  const al = await start({ company });
  expect(await hear(al)).toEqual(['loadComplete']);
  const chat = core(al).conversations.add();
  chat.IMs.send(Object.assign(new CIM(), { message: 'Lunch?', to: 'bo@example.com' }));
  await seconds(1);
  chat.IMs.exit_im();
  core(bo).conversations.getConversation(chat.id)?.IMs.exit_im();
  // An id that the phone has made itself, since this server has no record that could give one.
  const id = `im_0.${chat.id}`;
  expect(await hear(al)).toEqual([`newItem ${id} im Ek`]);
  const load = (manager: CHistoryManager) => manager.loadInstantMessagesFromHistory(id);
  expect(await hear(al, load)).toMatchObject([
    ['loadIMsHistoryComplete', { historyItemId: id, messages: [{ message: 'Lunch?' }] }],
  ]);
  company.session.pipe?.cut();
  // From the next connection on the session server keeps the conversation.
  expect(await hear(al, undefined, 10)).toEqual([
    `deleteItem ${id} im Ek`,
    `newItem im_${chat.id} im Ek`,
    'loadComplete',
  ]);
  expect(await hear(al, load)).toEqual([]);
});

test('messages that have waited go with the history, unseen', async () => {
  const al = await start();
  const { session } = al.company;
  const bo = await start({ company: al.company, login: 'bo' });
  core(bo).messages.send('Call me', 'al@example.com');
  core(bo).messages.send('Now!', 'al@example.com');
  await seconds(1);
  core(al).messages.getMore();
  await hear(al);
  /** What the host hears, and what the server is to do with the messages. */
  const use = async (step: (manager: CHistoryManager) => void) => {
    // Emptied so that only the commands caused by this step are looked at.
    session.commands.length = 0;
    const told = await hear(al, step);
    const changes = session.commands.filter(({ action }) => action === 'modify_deferred_event');
    return [...told, ...changes.map(({ fields }) => fields['read'] ?? `delete ${fields['delete']}`)];
  };
  const show = (manager: CHistoryManager) => {
    // The second message is handed over twice, but must be kept once: the last step of this test
    // sends a single deletion for it.
    for (const id of ['m1', 'm2', 'm2']) manager.storeOfflineImAsHistoryItem(id);
    manager.sendHistory();
  };
  // The host gets no item for these messages; the history keeps them without telling.
  expect(await use(show)).toEqual(['loadComplete']);
  // One command covers all of them, instead of one for each message.
  expect(await use((manager) => manager.setOfflineImRead('ALL'))).toEqual(['all']);
  expect(await use((manager) => manager.setOfflineImRead('m2'))).toEqual(['m2']);
  expect(await use((manager) => manager.deleteOfflineIm('m1'))).toEqual(['delete m1']);
  // Only m2 is left to delete, as m1 went in the step before.
  expect(await use((manager) => manager.deleteElementsInHistory({ deleteAll: true }))).toEqual(['delete m2']);
});

test('what the host asks for in vain is told on both events', async () => {
  const al = await start();
  await hear(al);
  const { history, web } = al.company;
  const [seen, missed] = [history.add('al', { answered: true, acknowledged: true }), history.add('al', {})];
  await hear(al);
  const errors = async (step: (manager: CHistoryManager) => void) => {
    step(al.root.historyManager as CHistoryManager);
    await seconds(1);
    const told = al.events().map(([name, data]): [string, unknown] => [name, data]);
    // Sorts the errors by the two event names, whose lists must be equal.
    const [older, newer] = ['onHistoryManager_', 'onHistoryMgr_'].map((name) =>
      told.flatMap(([event, error]) => (event === `${name}ErrorOccurred` ? [error] : [])),
    );
    expect(newer).toEqual(older);
    return newer;
  };
  // One request, two errors: one for the id that nobody knows, and one for the call that had been
  // acknowledged before.
  expect(await errors((manager) => manager.acknowledgeHistoryItems([seen, missed, 'x'], 'r'))).toMatchObject([
    { unknownHistoryItem: ['x'], labelKey: 'GLOBAL_PARAMETER_ERROR', requestId: 'r' },
    { acknowledgedHistoryItem: [seen], calledApi: 'acknowledgeHistoryItems' },
  ]);
  expect(await errors((manager) => manager.deleteElementsInHistory({ recordIdArray: [] }, 'r'))).toMatchObject([
    { labelKey: 'INVALID_RECORDID', requestId: 'r' },
  ]);
  expect(await errors((manager) => manager.loadInstantMessagesFromHistory(undefined))).toMatchObject([
    { labelKey: 'INVALID_HISTORY_ITEM_ID', calledApi: 'loadInstantMessagesFromHistory' },
  ]);
  web.soap('ZukCommunicationLog', 'acknowledgeCallRecords', new Refusal('ERROR_BUSY', 'later'));
  web.rest('DELETE', '/1.0/comlog', new Refusal('ERROR_BUSY', 'later'));
  const error = { resultCode: 'ERROR_BUSY', comment: 'later' };
  // The server's refusal is handed on with its code and comment, together with the operation that
  // was refused and the arguments of the call.
  expect(await errors((manager) => manager.acknowledgeHistoryItems([missed], 'r'))).toMatchObject([
    { ...error, webServiceOperation: 'acknowledgeCallRecords', calledApiParameters: { error } },
  ]);
  expect(await errors((manager) => manager.deleteElementsInHistory({ recordIdArray: [missed] }, 'r'))).toMatchObject([
    { ...error, webService: 'ZukUnifiedComLogs', calledApiParameters: { jsonObj: { recordIdArray: [missed] } } },
  ]);
});

test('somebody with another number is somebody else in the history', async () => {
  const al = await start();
  await hear(al);
  const external = { type: { main: 'EXTERNAL' } };
  record(al, 7, [{ id: { phoneNumber: '+49301' }, lastName: 'Doe', ...external }]);
  record(al, 8, [{ id: { phoneNumber: '+49302' }, lastName: 'Roe', ...external }]);
  await hear(al);
  // Doe's number becomes the one that is already known as Roe's.
  const participant = { phoneNumber: '+49302', oldPhoneNumber: '+49301' };
  const change = () =>
    al.root.participantManager.dispatch('onParticipantMgr_participantKeysChanged', [{ participant }]);
  // For the host the item of call 7 is removed and comes back under the other name. Call 8 had the
  // right party all along and is not told again.
  expect(await hear(al, change)).toEqual(['deleteItem 7 missed Doe', 'newItem 7 missed Roe']);
});

test('a number that has passed to another colleague is his, whatever older calls say', async () => {
  const al = await start();
  const { people, web } = al.company;
  const { participantManager } = al.root;
  await hear(al);
  const who = (text: string) => {
    const { login, userid, phoneNumber, nickname, imgSrc } = participantManager.party(text) ?? {};
    // Missing values leave gaps: an empty nickname gives two spaces in a row. Of the picture only
    // the last part of its path counts.
    return [login, userid, phoneNumber, nickname, imgSrc?.split('/').at(-1)].join(' ').trim();
  };
  const caller = (loginName: string, lastName: string): Told => {
    const card = { displayName: lastName, vcardUrl: `photo:/history/${loginName}` };
    return { id: { loginName, phoneNumber: '5001' }, lastName, type: { main: 'USER' }, ...card };
  };
  // Two calls from the same desk phone by different people, a day apart. The later one tells whose
  // phone it is now.
  const calls: [number, Told, object][] = [
    [7, caller('bo', 'Ek'), { beginDate: '2026-03-01T08:00:00Z' }],
    [8, caller('cy', 'Oz'), { beginDate: '2026-03-02T08:00:00Z' }],
  ];
  const tell = async (index: 0 | 1) => {
    const [id, party, times] = calls[index] as (typeof calls)[0];
    record(al, id, [party], times);
    await seconds(2);
  };
  // Makes the phone look the number up before any call, while it still belongs to the first
  // colleague.
  participantManager.party('5001');
  await tell(0);
  expect(who('5001')).toBe('bo bo@example.com 5001 Ek bo');
  people.hire('bo', { officePhone: '5007' });
  people.hire('cy', { officePhone: '5001' });
  const { additionalNumbers } = participantManager;
  // An additional number that leads to the desk phone. It must not go on leading there when the
  // desk changes hands.
  additionalNumbers['4711'] = '5001';
  await tell(1);
  // What has led to the desk is looked up anew, and his mobile stays his.
  expect(additionalNumbers).toEqual({ '000491701': 'bo@example.com' });
  const CY = 'cy cy@example.com 5001 Oz cy';
  expect(who('5001')).toBe(CY);
  participantManager.party('bo@example.com');
  await seconds(1);
  expect([who('bo@example.com'), who('000491701')]).toEqual(Array(2).fill('bo bo@example.com 5007  bo'));
  // An older call that changes, and the whole history after a restart, take the number from nobody.
  const isAsked = () => al.company.requests.some(({ body }) => body.includes('<value>5001</value>'));
  al.company.requests.length = 0;
  // The old call is told once more. Its date is earlier than that of call 8, so it neither takes
  // the number back nor starts a new lookup.
  await tell(0);
  expect([who('5001'), isAsked()]).toEqual([CY, false]);
  const participants = ([, { id, ...identity }]: (typeof calls)[0]) => [
    { identity: { id, ...identity }, anonymous: false },
  ];
  const records = calls.map((call) => ({
    recordId: call[0],
    medias: ['AUDIO'],
    participants: participants(call),
    ...call[2],
  }));
  // reverse() turns the list itself round, so the order changes from one answer to the next. The
  // result must depend on the dates of the calls, not on their order.
  web.rest('GET', '/1.0/comlog', () => ({ comHistoryRecords: records.reverse() }));
  // Another user signs in between, so the second sign-in has to load everything anew. Clearing the
  // requests each time leaves only those of the last sign-in to be checked.
  for (const user of ['bo', 'al']) {
    al.root.connectManager.logout();
    await seconds(1);
    al.company.requests.length = 0;
    await logIn(al.root, user);
  }
  expect(await hear(al)).toContain('newItem 8 audio Oz');
  expect([who('5001'), isAsked()]).toEqual([CY, false]);
});

test.each([
  ['a stranger', {}],
  ['without his address', { type: 'USER', login: 'bo', lastName: 'Ek' }],
])('a colleague who was once kept as %s is found again with the next call', async (_name, details) => {
  const al = await start();
  await hear(al);
  const { participantManager } = al.root;
  // The number stands in the place of the address, which is how an entry looks that was kept
  // without knowing the person.
  const kept = { phoneNumber: '5001', userid: '5001', canonicalNumber: '5001', ...details };
  participantManager.storeLocalInformation(participantManager.newParticipant('5001', kept));
  al.company.history.add('al', {});
  await hear(al);
  // The call names a login and a number that the company knows, so the poor entry is replaced by
  // the full one.
  expect(participantManager.party('5001')).toMatchObject({ type: 'USER', userid: 'bo@example.com', login: 'bo' });
});

test('a colleague who has left the company is shown at once as he was known', async () => {
  const al = await start();
  await hear(al);
  const { participantManager } = al.root;
  // Nobody in the company has this login or number, so a lookup could add nothing to what is kept.
  const gone = { phoneNumber: '5044', userid: '5044', login: 'ex', lastName: 'Gone', type: 'USER' } as const;
  participantManager.storeLocalInformation(participantManager.newParticipant('5044', gone));
  record(al, 7, [{ id: { loginName: 'ex', phoneNumber: '5044' }, lastName: 'Gone', type: { main: 'USER' } }]);
  // One second is less than the longest wait for an unknown person, so the item has come without
  // waiting for a lookup to give up.
  await seconds(1);
  const shown = al.events().flatMap(([, data]) => (data as HistoryItemJson).participants ?? []);
  expect(shown).toMatchObject([gone]);
  expect(participantManager.party('5044')).toMatchObject(gone);
});

test('a favourite keeps his number, and takes nothing from whoever has it now', async () => {
  const al = await start();
  const { buddies } = core(al);
  al.company.people.hire('bo', { photoUrl: '' });
  buddies.addUsers([{ userid: 'bo@example.com', type: 'user' }]);
  await hear(al);
  const bo = () => al.root.participantManager.getFavourite('bo@example.com');
  const before = bo();
  // Another colleague calls with the number that the favourite has.
  const identity = { id: { loginName: 'cy', phoneNumber: before?.phoneNumber }, type: { main: 'USER' } };
  record(al, 7, [{ ...identity, lastName: 'Oz', vcardUrl: 'photo:/history/cy' } as Told]);
  await hear(al);
  // Comparing with the earlier state shows that neither number nor name nor picture has changed.
  expect([before?.phoneNumber, bo()]).toEqual(['5001', before]);
});

/** The server tells of a missed call from the desk phone 5001, or another one, and whose call it was. Gives what the host hears. */
function callFromDesk(al: SignedIn, id: number, login: 'bo' | 'cy', phoneNumber = '5001') {
  const name = { bo: 'Ek', cy: 'Oz' }[login];
  const party = {
    id: { loginName: login, phoneNumber },
    displayName: name,
    lastName: name,
    type: { main: 'USER' },
  };
  // The id is also the minute of the call, so higher ids are later calls. It must have a single
  // digit for the date to be valid.
  return hear(al, () => record(al, id, [party], { beginDate: `2026-03-02T08:0${id}:00Z` }));
}

test('a call is shown as that of whoever has made it, whoever has got his desk since', async () => {
  const al = await start();
  const { company } = al;
  await hear(al);
  const call = (id: number, login: 'bo' | 'cy') => callFromDesk(al, id, login);
  expect(await call(1, 'bo')).toEqual(['newItem 1 missed Ek']);
  company.people.hire('bo', { officePhone: '5007' });
  company.people.hire('cy', { officePhone: '5001' });
  // Makes the phone learn the new desks before the next call comes.
  for (const login of ['bo', 'cy']) al.root.participantManager.getZUKParticipant(`${login}@example.com`, 'userid');
  expect(await call(2, 'cy')).toEqual(['newItem 2 missed Oz']);
  // The server tells of the first call anew, and once more when he has called from his private mobile.
  expect(await call(1, 'bo')).toEqual(['newItem 1 missed Ek']);
  // Two calls from the same private number, after which that number could pass for his usual one.
  // Call 1 must still be shown as his.
  for (const id of [3, 4]) await callFromDesk(al, id, 'bo', '+49301');
  expect(await call(1, 'bo')).toEqual(['newItem 1 missed Ek']);
});

test('a call from a desk phone that a colleague has given up stays his, though its new owner is looked for first now', async () => {
  const company = new Company();
  company.people.hire('bo', { officePhone: '' });
  company.people.hire('cy', { officePhone: '5001' });
  const al = await start({ company });
  // The phone knows him without a desk phone before the call comes, so the number in the call
  // contradicts what was looked up.
  al.root.participantManager.party('bo@example.com');
  await hear(al);
  await callFromDesk(al, 1, 'bo');
  expect(await hear(al, (manager) => manager.sendHistory())).toEqual(['newItem 1 missed Ek', 'loadComplete']);
});

test.each([
  ['at his desk, who has called from his private mobile before', '5001', [], ['+49301', '+49301', '5001'], '5001'],
  ['at his desk, who had another one before', '5001', [], ['5044', '5044', '5001'], '5001'],
  ['on his private mobile, who has written and has no desk phone', '', [], ['+49301'], '+49301'],
  ['on his company mobile, who has written and has no desk phone', '', [], ['+49 1701'], '000491701'],
  ['on his company mobile, who is a favourite without a desk phone', '', ['bo'], ['+49301', '+49301'], '000491701'],
])('a tap on a missed call reaches a colleague %s', async (_who, officePhone, contacts, numbers, called) => {
  const company = new Company();
  company.people.hire('bo', { officePhone });
  company.people.hire('al', { contacts });
  const al = await startCalling({ company }, 'historyManager');
  // Stands for a colleague who has written before: he is known by his address before he calls.
  if (!officePhone) al.root.participantManager.party('bo@example.com');
  await hear(al);
  let participant: HistoryItemJson['participants'][0] | undefined;
  al.onEvent(({ name, data: [item] }) => {
    // Each new item replaces the one before, so the last call is the one that is tapped.
    if (name === 'onHistoryMgr_newItem') [participant] = (item as HistoryItemJson).participants;
  });
  for (const [id, number] of numbers.entries()) await callFromDesk(al, id + 1, 'bo', number);
  // A participant without a number of his own can only be reached on his company mobile, so the
  // host has to choose another target.
  const target = participant?.phoneNumber ? 'PART_MAIN_PHONE' : 'PART_COMPANY_MOBILE';
  const callBack = () => al.manager.createAudioCall({ target, participant }, 'r');
  expect(await al.told(callBack)).toEqual([`softphone MakeAudioCall sip:${called} r`]);
  // When he calls from there again his name shows.
  expect(al.root.participantManager.party(numbers.at(-1))?.lastName).toBe('Ek');
});

test('a colleague stays one, and at his desk, when he calls from his mobile', async () => {
  const al = await start();
  const { participantManager } = al.root;
  participantManager.party('5001');
  await hear(al);
  // The server may call the owner of a company mobile external or a user. Either way he must
  // remain the colleague whose main number is that of his desk.
  for (const main of ['EXTERNAL', 'USER']) {
    const mobile = { id: { loginName: 'bo', phoneNumber: '000491701' }, lastName: 'Ek', type: { main } };
    expect(await hear(al, () => record(al, 7, [mobile]))).toEqual(['newItem 7 missed Ek']);
    expect(participantManager.party('000491701')).toMatchObject({ type: 'USER', canonicalNumber: '5001' });
  }
});

test.each([
  ['a favourite', ['bo']],
  ['somebody else', []],
])('whoever calls from a desk phone that %s has, too, is named in the history', async (_who, contacts) => {
  const company = new Company();
  company.people.hire('cy', { officePhone: '5001' });
  company.people.hire('al', { contacts });
  const al = await start({ company });
  const { participantManager } = al.root;
  // Both are known before the calls, and both with the number 5001, so the number alone can't tell
  // who is calling.
  for (const login of ['cy', 'bo']) participantManager.party(`${login}@example.com`);
  await hear(al);
  const call = (id: number, login: 'bo' | 'cy') => callFromDesk(al, id, login);
  // Two rounds, so that each of them also calls after the other has: a name taken from the latest
  // caller would be wrong.
  for (const id of [1, 3]) {
    expect(await call(id, 'cy')).toEqual([`newItem ${id} missed Oz`]);
    expect(await call(id + 1, 'bo')).toEqual([`newItem ${id + 1} missed Ek`]);
  }
  // Odd ids are the calls of the first colleague and even ones those of the second, also when the
  // whole history is sent again.
  const all = [1, 2, 3, 4].map((id) => `newItem ${id} missed ${id % 2 ? 'Oz' : 'Ek'}`);
  expect(await hear(al, (manager) => manager.sendHistory())).toEqual([...all, 'loadComplete']);
  // The shared number must not have merged the two entries or swapped their names.
  const known = ['cy', 'bo'].map((login) => participantManager.getInfoParticipant(`${login}@example.com`));
  expect(known).toMatchObject([
    { login: 'cy', lastName: 'Oz' },
    { login: 'bo', lastName: 'Ek' },
  ]);
});

test('a call that was passed on names whom it was for and who took it, though they have swapped desks since', async () => {
  const company = new Company();
  company.people.hire('bo', { officePhone: '5007' });
  company.people.hire('cy', { officePhone: '5001' });
  const al = await start({ company });
  for (const login of ['bo', 'cy']) al.root.participantManager.party(`${login}@example.com`);
  await hear(al);
  // The record has the numbers from before the swap: each login stands beside the number that the
  // other one has now. Going by the number would exchange the two.
  const initialCalled = { id: { loginName: 'bo', phoneNumber: '5001' } };
  const taker = { id: { loginName: 'cy', phoneNumber: '5007' }, initialCalled, role: 'CALLEE' };
  record(al, 7, [{ id: { phoneNumber: '+49301' }, role: 'CALLER' }, taker]);
  // An item with somebody who was first called may be held back for up to two seconds.
  await seconds(3);
  const [, item] = al.events().find(([name]) => name === 'onHistoryMgr_newItem') ?? [];
  expect(item).toMatchObject({ initialCalled: { login: 'bo' }, participantWhoFinallyAnswered: { login: 'cy' } });
});
