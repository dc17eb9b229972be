/*
 * Tests the event bridge and the fallback command object against a recording host, which keeps
 * notices, calls, registered objects and log lines for the expectations. Small dispatchers stand
 * in for the managers: a test subscribes through the bridge by path or by object, dispatches an
 * event and reads what was forwarded. The last test takes the host away.
 */
import { beforeEach, expect, test } from 'vitest';
import { type RecordingHost, startLog, startPlatform } from '../../../dev/testing/platform';
import { CEventDispatcher, event } from '../infrastructure/events';
import { installMock, MockManager } from '../services/mockManager';
import { CDispatcherGap } from './dispatcherGap';
import { CNativeApplication } from './nativeApplication';

let host: RecordingHost;
// Each test gets a fresh host, so that records and registered objects don't carry over.
beforeEach(async () => {
  ({ host } = await startLog());
});

const CALL_EVENTS = { ended: event<[string]>() };
class Call extends CEventDispatcher<typeof CALL_EVENTS> {
  constructor(readonly id: string) {
    super(CALL_EVENTS);
  }
}
const EVENTS = { created: event<[Call, string?]>(), plain: event<[object]>() };
class Manager extends CEventDispatcher<typeof EVENTS> {
  readonly calls: Record<string, Call> = {};
  constructor() {
    super(EVENTS);
  }
}

const forwarded = () =>
  host.notices.filter(({ action }) => action === 'QORGap.dispatcherEvent').map(({ payload }) => payload);
/**
 * Keeps the part after the method's name, so that the expectations needn't repeat the log's
 * prefix.
 */
const warnings = () => host.log.filter((line) => line.includes('WARN.')).map((line) => line.split('::subscribe() ')[1]);

test('events are forwarded with a running id and their arguments as data', () => {
  const root = { manager: new Manager() };
  const gap = new CDispatcherGap({}, root, 'QORGap');
  expect([host.lookup('QORGap'), gap.getRoot(), gap.getI18n()]).toEqual([gap, root, undefined]);
  // The host says null for what it leaves out.
  expect(gap.subscribe('manager', 'plain', null, null)).toBe(true);
  // A second subscription to the same event, by object instead of path, isn't merged with the
  // first: one dispatch gives two notices.
  expect(gap.subscribe(root.manager, 'plain')).toBe(true);
  // The function is dropped from the data. The ids begin at 2 because the counter starts at 1 and
  // is raised before each notice.
  root.manager.dispatch('plain', [{ requestId: 'r1', run() {} }]);
  const event = { name: 'plain', data: '[{"requestId":"r1"}]' };
  expect(forwarded()).toEqual([
    { id: 2, ...event },
    { id: 3, ...event },
  ]);
});

test('what leads nowhere, or to no bus, is refused', () => {
  const root = { manager: new Manager(), plain: {}, mocked: undefined, systemManager: { setManagerReady() {} } };
  installMock(root, 'mocked', new MockManager('mocked', root));
  const gap = new CDispatcherGap({}, root, 'QORGap');
  // One unknown name, three that only the prototype chain would answer, and two malformed paths.
  const paths = ['nobody', 'constructor', 'manager.__proto__', 'manager.calls.toString', 'manager..calls', 'manager]'];
  expect(paths.map((path) => gap.subscribe(path, 'plain'))).toEqual(paths.map(() => false));
  expect(warnings()).toEqual(paths.map((path) => `unknown object - ${path}`));
  // The path is found, but the object has no `subscribe`.
  expect(gap.subscribe('plain', 'x')).toBe(false);
  // A real dispatcher gives no subscription id for an event that it doesn't declare, which the
  // bridge turns into false.
  expect(gap.subscribe('manager', 'undeclared')).toBe(false);
  // A mock counts as subscribed, although no event will come from it.
  expect(gap.subscribe('mocked', 'x')).toBe(true);
});

test('a chain follows the objects that an event names', () => {
  const root = { manager: new Manager() };
  const gap = new CDispatcherGap({}, root, 'QORGap');
  // The first two elements reach the same call by different ways: as the event's first argument,
  // and through the root with the second argument as key. The third names a fourth argument, which
  // the event doesn't have.
  gap.subscribe('manager', 'created', undefined, [
    { obj: '*p0*', scope: 'none', eventName: 'ended' },
    { obj: 'manager.calls[*p1*]', eventName: 'ended' },
    { obj: '*p3*', scope: 'none', eventName: 'ended' },
  ]);
  for (const id of ['a', 'b']) {
    const call = new Call(id);
    // The call must be in the table before the dispatch, because the chain looks it up while the
    // event is forwarded. Its key holds a dot, so it has to be taken as one key and not as two
    // steps of a path.
    root.manager.calls[`${id}.1`] = call;
    root.manager.dispatch('created', [call, `${id}.1`]);
    call.dispatch('ended', [id]);
  }
  // Each `ended` appears twice, once for each element of the chain that found the call.
  expect(forwarded().map(({ name, data }) => (name === 'ended' ? data : name))).toEqual([
    'created',
    '["a"]',
    '["a"]',
    'created',
    '["b"]',
    '["b"]',
  ]);
  // Both events fail on the third element; the first pair of warnings is enough.
  expect(warnings().slice(0, 2)).toEqual(['Chain event failed - *p3*', 'unknown object - *p3*']);
});

test('the fallback command object turns commands into bridge actions', () => {
  const phone = new CNativeApplication('QORGap', {});
  expect(host.lookup('nativeApplication')).toBe(phone);
  // Drops what the construction left, so that only the commands below are seen.
  host.notices.length = 0;
  phone.SendDTMF('s1', '5');
  phone.UnMuteVideoCall('s1');
  phone.answerCallGSM('7');
  phone.stopSharing('c', 's');
  const answers: unknown[][] = [];
  phone.makeCanonical('12', false, (...answer) => answers.push(answer));
  phone.searchByUserid('al');
  expect(host.notices.filter(({ action }) => action !== 'QORGap.log')).toEqual([
    { action: 'QORGap.SendDTMF', payload: { sessionId: 's1', digit: '5' } },
    { action: 'QORGap.UnMuteVideoCall', payload: { sessionId: 's1' } },
    { action: 'GSMPlugin.answerCallGSM', payload: {} },
  ]);
  // The digit goes to the host but is masked in the log.
  expect(host.log.join()).not.toContain('"5"');
  // Of these commands only `SendDTMF` takes the path that warns; `UnMuteVideoCall` notifies
  // directly.
  expect(host.log.filter((line) => line.includes("It's not normal"))).toHaveLength(1);
  expect(host.calls.map(({ action, args }) => [action, args])).toEqual([
    ['stopSharing', [{ callId: 'c', sessionId: 's' }]],
    ['makeCanonical', [{ number: '12', prefix: false }]],
    ['searchByUserid', [{ userid: 'al' }]],
  ]);
  // The numbers are positions in `host.calls`: 1 is `makeCanonical` and 2 is `searchByUserid`,
  // which was given no callback and must bear an answer all the same.
  host.answer(1, true, '+3312');
  host.answer(1, false, 'busy');
  host.answer(2, true, {});
  expect(answers).toEqual([
    ['success', '+3312'],
    ['error', '', 'busy'],
  ]);
});

test('without a bridge nothing is registered, and subscriptions are refused', () => {
  const platform = startPlatform({ host });
  // Replaces the host on the running platform; the recording host itself stays, to show that
  // nothing was registered with it.
  Object.defineProperty(platform, 'host', { value: undefined });
  const root = { manager: new Manager() };
  expect(new CDispatcherGap({}, root, 'QORGap').subscribe('manager', 'plain')).toBe(false);
  new CNativeApplication('QORGap');
  expect(host.objects.size).toBe(0);
});
