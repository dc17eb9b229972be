/*
 * Times three hot paths of the middleware, namely event dispatch, a log line and a line of the
 * event pipe, each against a well-known operation with comparable work. A fake HTTP client and an
 * inert host are installed first, then the logger is set up, and only then do the measurements
 * run. The pipe needs no network, because the client hands its text callback to writePipe, through
 * which the bench plays the server.
 */
import { EventEmitter } from 'node:events';
import { CEventDispatcher, event } from '../web/src/infrastructure/events';
import { logger } from '../web/src/infrastructure/logging';
import { CQORServer } from '../web/src/infrastructure/server';
import { type HttpClient, usePlatform } from '../web/src/platform';
import { nodePlatform } from '../web/src/platform/node';

/** Prints what costs the middleware's hot paths beside something well known, measured in the same run. */
const COUNT = 1_000_000;

/**
 * Runs five rounds of COUNT / 5 = 200,000 steps and gives the average of the fastest round, since
 * pauses and warm-up can only make a round slower. A best round of 24 ms gives 120 ns a step.
 */
function nanoseconds(step: (index: number) => void): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 5; round++) {
    const start = process.hrtime.bigint();
    for (let index = 0; index < COUNT / 5; index++) step(index);
    best = Math.min(best, Number(process.hrtime.bigint() - start) / (COUNT / 5));
  }
  return best;
}

function compare(name: string, other: string, step: (index: number) => void, otherStep: (index: number) => void): void {
  // This result is thrown away: the run only lets the engine optimise the reference before it is
  // timed.
  nanoseconds(otherStep);
  const there = nanoseconds(otherStep);
  // Node.js has gc only when started with --expose-gc. Without it the growth also contains garbage
  // that is not collected yet.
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

/** Signs everybody in, and leaves it to the bench to write into the event pipe. */
let writePipe = (_piece: string) => {};
const http: HttpClient = {
  send(request, done) {
    // A request with onText is the event pipe, so it stays open and done is never called for it.
    if (request.onText) writePipe = (piece) => request.onText?.(piece);
    else done({ status: 200, statusText: 'OK', text: '', header: () => undefined });
    return { abort() {} };
  },
};
const host = { notify() {}, call() {}, whenReady() {}, register() {}, lookup: () => undefined };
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
const text = JSON.stringify(payload);
compare(
  'a written log line',
  'JSON.stringify of its payload',
  () => logger.info('CommMgr', text),
  () => {
    sum += JSON.stringify(payload).length;
  },
);

const server = new CQORServer();
server.logIn();
writePipe('Server.SetAllowedMessages("UpdateCallLeg");\nServer.LoginSucceeded();\n');
// Four arguments are named and four pairs are left, so each line adds 4 to the sum.
server.subscribe(null, 'UpdateCallLeg', (_callId, _participant, _leg, _type, ...pairs) => add(pairs.length));
const leg = ['c-17', 'al', 3, 'audio', 'userid=al', 'statustype=connected', 'statuscode=2', 'wuz_callid=5e1f@pbx'];
/**
 * Cutting the brackets off the JSON array turns it into an argument list:
 * Server.UpdateCallLeg("c-17","al",3, and so on.
 */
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
server.getNetwork().breakAndDoNotRepairEventPipe();
if (sum === 0) console.log(sum);
