import { EventEmitter } from 'node:events';
import { CEventDispatcher } from '../web/src/infrastructure/events';
import { logger } from '../web/src/infrastructure/logging';
import { usePlatform } from '../web/src/platform';
import { nodePlatform } from '../web/src/platform/node';

/** Prints what costs the middleware's hot paths beside something well known, measured in the same run. */
const COUNT = 1_000_000;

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
  nanoseconds(otherStep);
  const there = nanoseconds(otherStep);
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

usePlatform(nodePlatform({ host: { notify() {}, call() {}, whenReady() {}, register() {}, lookup: () => undefined } }));
logger.init('', { console: false, browser: false, popup: false, ajax: false }, 'ui_android');

let sum = 0;
const add = (value: number) => {
  sum += value;
  return true;
};
const bus = new CEventDispatcher<{ tick: [number] }>(['tick']);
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
if (sum === 0) console.log(sum);
