/*
 * Measures the hot paths of the middleware in two ways: small operations against a well-known
 * counterpart, and larger ones against themselves with more data, to show whether the cost grows
 * with the amount. The first part works on single objects and a server of its own, the second on
 * the whole middleware once start has run. Both share the fake HTTP client, whose latest pipe
 * request decides where writePipe leads, so the sections depend on their order. Several sections
 * throw when the expected effect is missing, so that a path which does nothing can't pass for a
 * fast one.
 */
import { EventEmitter } from 'node:events';
import { CEventDispatcher, event } from '../../web/src/infrastructure/events';
import type { CCoreLibrary } from '../../web/src/infrastructure/library';
import { logger } from '../../web/src/infrastructure/logging';
import { CUserList } from '../../web/src/infrastructure/model/contacts';
import { CQORServer } from '../../web/src/infrastructure/server';
import { CStorage } from '../../web/src/infrastructure/storage';
import { type HttpClient, usePlatform } from '../../web/src/platform';
import { nodePlatform } from '../../web/src/platform/node';
import type { CCommunicationManager } from '../../web/src/services/communicationManager';
import { start } from '../../web/src/ui_android/start';
import { line } from '../server/sessionServer';

/** Prints what the middleware's hot paths cost beside something well known, measured in the same run. */
const COUNT = 1_000_000;

/**
 * Splits count into five rounds and gives the average nanoseconds of the fastest. The index starts
 * at 0 again in each round, so steps that alternate by index % 2 begin each round with the same
 * variant.
 */
function nanoseconds(step: (index: number) => void, count = COUNT): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 5; round++) {
    const start = process.hrtime.bigint();
    for (let index = 0; index < count / 5; index++) step(index);
    best = Math.min(best, Number(process.hrtime.bigint() - start) / (count / 5));
  }
  return best;
}

function compare(name: string, other: string, step: (index: number) => void, otherStep: (index: number) => void): void {
  // The first run of the reference only warms it up, and the second one counts.
  nanoseconds(otherStep);
  const there = nanoseconds(otherStep);
  // Collecting before both heap readings leaves only what the step really retains, provided
  // Node.js runs with --expose-gc. Otherwise the call is skipped.
  globalThis.gc?.();
  const before = process.memoryUsage().heapUsed;
  const here = nanoseconds(step);
  globalThis.gc?.();
  const growth = (process.memoryUsage().heapUsed - before) / 1e6;
  const ratio = (here / there).toFixed(2);
  console.log(
    `${name}: ${ratio} times ${other} (${here.toFixed(0)} ns to ${there.toFixed(0)} ns), memory ${growth.toFixed(1)} MB`,
  );
}

/** The server lets everybody in and answers nothing else. The bench itself writes into the event pipe. */
let writePipe = (_piece: string) => {};
const http: HttpClient = {
  send(request, done) {
    // Each new pipe request redirects writePipe, so after a second login the text goes to that
    // later pipe.
    if (request.onText) writePipe = (piece) => request.onText?.(piece);
    else done({ status: 200, statusText: 'OK', text: '', header: () => undefined });
    return { abort() {} };
  },
};
/**
 * Counts what reaches the host from subscribed events. The conversations section checks its
 * updates against it.
 */
let notified = 0;
/**
 * Keeps what the middleware registers at the host, so that the bench can fetch QORGap from it
 * later.
 */
const objects = new Map<string, object>();
const host = {
  notify(action: string) {
    if (action === 'QORGap.dispatcherEvent') notified++;
  },
  call() {},
  whenReady: (step: () => void) => step(),
  register: (name: string, object: object) => void objects.set(name, object),
  lookup: (name: string) => objects.get(name),
};
usePlatform(nodePlatform({ host, http }));
logger.init('', { console: false, browser: false, popup: false, ajax: false }, 'ui_android');

let sum = 0;
const add = (value: number) => {
  sum += value;
  return true;
};
const bus = new CEventDispatcher({ tick: event<[number]>() });
const emitter = new EventEmitter();
for (let subscriber = 0; subscriber < 3; subscriber++) {
  bus.subscribe(null, 'tick', add);
  emitter.on('tick', add);
}
compare(
  'an event with three subscribers',
  "Node.js's EventEmitter",
  (index) => bus.dispatch('tick', [index]),
  (index) => emitter.emit('tick', index),
);

const payload = {
  callId: 'a1b2c3',
  mediaState: 'Conversation',
  participant: { userId: 'al', phone: '+33123456789', mails: ['al@example.com'] },
  capabilities: ['hold', 'transfer'],
};
// The same line twice in a row costs less.
const texts = [JSON.stringify(payload), JSON.stringify({ ...payload, callId: 'b2c3d4' })] as const;
compare(
  'a written log line',
  'JSON.stringify of its payload',
  (index) => logger.info('CommMgr', texts[index % 2 ? 1 : 0]),
  () => {
    sum += JSON.stringify(payload).length;
  },
);

const server = new CQORServer();
server.logIn();
const messages = ['UpdateCallLeg', 'AddBuddy', 'UpdateBuddy', 'UpdatePresence', 'UpdateBuddyData'];
// Text written before a pipe request has come is lost, since writePipe does nothing until then. So
// this has to follow logIn.
writePipe(`Server.SetAllowedMessages(${JSON.stringify(messages).slice(1, -1)});\nServer.LoginSucceeded();\n`);
server.subscribe(null, 'UpdateCallLeg', (_callId, _participant, _leg, _type, ...pairs) => add(pairs.length));
const leg = ['c-17', 'al', 3, 'audio', 'userid=al', 'statustype=connected', 'statuscode=2', 'wuz_callid=5e1f@pbx'];
const bytes = new TextEncoder().encode(`Server.UpdateCallLeg(${JSON.stringify(leg).slice(1, -1)});\n`);
const decoder = new TextDecoder();
const args = JSON.stringify(leg);
compare(
  'a line of the event pipe, from its bytes to a subscriber',
  'JSON.parse of its arguments',
  () => writePipe(decoder.decode(bytes, { stream: true })),
  () => {
    sum += JSON.parse(args).length;
  },
);

/** Lets the server announce that many contacts, each with his presence and data, and gives what one change then costs. */
async function contacts(count: number): Promise<number> {
  const list = new CUserList(server, { isFromServer: true, store: new CStorage() });
  // The count is passed along, so the runs with 10 and 10,000 contacts don't name the same table.
  list.setStorageTableNameOfFavourites('bench', String(count));
  // The lines are built before the clock and the first heap reading, so neither their making nor
  // their memory is counted.
  const lines = Array.from({ length: count }, (_, index) => {
    const id = `user${index}@example.com`;
    const data = [`loginName=user${index}`, `firstName=First${index}`, 'name=Last', `officePhone=${50_000 + index}`];
    return [
      line('AddBuddy', id, '', '~', 'contact'),
      line('UpdateBuddy', id, '1|online', '', ''),
      line('UpdatePresence', id, '_user=online', `_avatar=<status>/photos/${index}</status>`),
      line('UpdateBuddyData', id, 'wuz', ...data),
    ].join('');
  });
  globalThis.gc?.();
  const before = process.memoryUsage().heapUsed;
  const start = performance.now();
  for (const text of lines) writePipe(text);
  const announced = performance.now() - start;
  // What the store keeps of the contacts is added a little later.
  await new Promise((resolve) => setTimeout(resolve));
  const completed = performance.now() - start;
  globalThis.gc?.();
  const memory = (process.memoryUsage().heapUsed - before) / 1e6;
  // user7 exists in both runs, as the smaller one has user0 to user9. Taking turns between busy
  // and online makes each write a real change, because the contacts were announced as online.
  const change = ['busy', 'online'].map((presence) => line('UpdatePresence', 'user7@example.com', `_user=${presence}`));
  const cost = nanoseconds((index) => writePipe(change[index % 2] as string));
  if (Object.keys(list.users).length !== count) throw new Error('Contacts are missing');
  // Both runs use the same server. A list that stayed subscribed would go on handling the messages
  // of the next run and add to its cost.
  list.unsubscribeAll();
  console.log(
    `${count} contacts: announced in ${announced.toFixed(0)} ms, with their stored details after ${completed.toFixed(0)} ms, ${memory.toFixed(1)} MB`,
  );
  return cost;
}

const [few, many] = [await contacts(10), await contacts(10_000)];
console.log(
  `a presence change among ten thousand contacts: ${(many / few).toFixed(2)} times one among ten (${many.toFixed(0)} ns to ${few.toFixed(0)} ns)`,
);

const { qor } = start();
await new Promise((resolve) => setTimeout(resolve));
/** Lets so many people be known, and gives what it costs to find one of them. */
function people(count: number): number {
  const { participantManager } = qor;
  for (let index = 0; index < count; index++) {
    const userid = `user${index}@example.com`;
    const details = { type: 'USER', phoneNumber: `${50_000 + index}`, userid, login: `user${index}` };
    participantManager.storeLocalInformationInMemoryCache(participantManager.newParticipant(userid, details));
  }
  // Looks up only 50000 to 50009, which are known in both runs, so the two results differ by the
  // number of people and not by whether somebody is found.
  return nanoseconds((index) =>
    add(participantManager.getParticipant({ phoneNumber: `${50_000 + (index % 10)}` }) ? 1 : 0),
  );
}

const [fewPeople, manyPeople] = [people(10), people(10_000)];
console.log(
  `a known number among ten thousand people: ${(manyPeople / fewPeople).toFixed(2)} times one among ten (${manyPeople.toFixed(0)} ns to ${fewPeople.toFixed(0)} ns)`,
);

const OWN = 'al@example.com';
const core = qor.getProtectedObject('core') as CCoreLibrary;
// The pipe request of this login takes over writePipe, which from then on feeds the started
// middleware instead of the server above.
core.server.logIn();
writePipe(line('SetAllowedMessages', 'Initialize', 'LoginSucceeded', 'UpdateCall', 'UpdateCallLeg', 'UpdateCallEnd'));
writePipe(line('Initialize', '11.1', OWN) + line('LoginSucceeded'));
const gap = objects.get('QORGap') as { subscribe(path: string, event: string): boolean };
// Without these subscriptions the host would hear nothing of the calls, and the check in
// conversations would throw.
for (const name of (qor.communicationManager as CCommunicationManager).eventNames()) {
  gap.subscribe('communicationManager', name);
}
/** Opens so many conversations, and gives what an update of a call with two legs costs until the host has heard all of it. */
function conversations(count: number): number {
  // Builds one complete update as a single piece of text: the call, its two legs and the closing
  // message. Only the status of the second leg varies.
  const update = (callId: string, status: string) => {
    const leg = (userid: string, statustype: string) => {
      const pairs = [`userid=${userid}`, 'creator=user1@example.com', 'statuscode=203', `statustype=${statustype}`];
      return line('UpdateCallLeg', callId, userid, `${callId}-${userid}`, 'audio', ...pairs);
    };
    const legs = leg(OWN, 'answered') + leg('user1@example.com', status);
    return line('UpdateCall', callId, 'owner=user1@example.com') + legs + line('UpdateCallEnd', callId);
  };
  // The call ids start at c0 each time, so the run with 100 meets c0 from the first run again and
  // ends with c0 to c99.
  for (let index = 0; index < count; index++) writePipe(update(`c${index}`, 'answered'));
  // The call stands at answered, so beginning with the muted status makes even the first update a
  // change.
  const change = ['answered,mute', 'answered'].map((status) => update('c0', status));
  // An update costs far more than a dispatch, so 5000 of them, in rounds of 1000, have to do.
  const [updates, before] = [5000, notified];
  const cost = nanoseconds((index) => writePipe(change[index % 2] as string), updates);
  // Demands at least one notice for each update on average. Fewer would mean that the measured
  // time leaves out the way to the host.
  if (notified - before < updates) throw new Error('The host has not heard of the updates');
  // Turns nanoseconds into microseconds: 85,000 ns become 85.
  return cost / 1000;
}

const [alone, amongMany] = [conversations(1), conversations(100)];
console.log(
  `an update of a call among a hundred conversations: ${(amongMany / alone).toFixed(2)} times one alone (${amongMany.toFixed(0)} µs to ${alone.toFixed(0)} µs)`,
);

// Without a rule the directory is asked for each number.
qor.systemManager.setDialingRule({ externalPrefixRule: { minNumberLength: '6' } });
/**
 * Runs on across all histories, so no call id comes twice and each history brings parties that
 * earlier ones didn't have.
 */
let calls = 0;
/** Lets the server tell of so many calls, five with each party, and gives the milliseconds until the host has all. */
function history(count: number): number {
  const { historyManager } = qor;
  if (!('historyLog' in historyManager)) throw new Error('There is no history');
  const records = Array.from({ length: count }, () => {
    // Dividing by five gives neighbouring calls the same number: calls 5 to 9 all get 1000001.
    const party = { phoneNumber: String(1_000_000 + Math.floor(++calls / 5)), userType: 'USER', anonymous: 'false' };
    const flags = { answered: 'false', acknowledged: 'false', outgoing: 'false' };
    return { id: String(calls), mediaType: 'AUDIO', remoteParties: [{ ...party, gsmCanonicalNumber: '' }], ...flags };
  });
  // Empties the log, so that each run is a first history and doesn't add to the one before.
  for (const id of Object.keys(historyManager.historyLog)) delete historyManager.historyLog[id];
  const start = performance.now();
  historyManager.library.communicationsLog.dispatch('onCommunicationsLogComplete', [records]);
  historyManager.sendAllHistoryItems();
  return performance.now() - start;
}
const best = (count: number) => Math.min(...Array.from({ length: 10 }, () => history(count)));
/**
 * Ten times the calls should take about ten times as long if the cost grows evenly. A ratio far
 * above 10 shows that single calls get dearer in a long history.
 */
const [shortHistory, longHistory] = [best(200), best(2000)];
console.log(
  `a first history of 2000 calls: ${(longHistory / shortHistory).toFixed(1)} times one of 200 (${longHistory.toFixed(0)} ms to ${shortHistory.toFixed(0)} ms)`,
);
// Using the sum at the end keeps the engine from dropping the measured steps as work without
// effect.
if (sum === 0) console.log(sum);
// The middleware's connections would keep the program running.
process.exit();
