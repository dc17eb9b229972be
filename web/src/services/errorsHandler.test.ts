/*
 * Checks what becomes of errors in a manager: some reach subscribers as its error event, others
 * are only written to the host's log. A small manager with two throwing operations stands for the
 * real ones, and errors are also dispatched directly through its handler. Events are gathered in
 * `sent`, log lines are read from the host, and both are emptied before each test.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { type RecordingHost, startLog } from '../../../dev/testing/platform';
import { event } from '../infrastructure/events';
import type { CCoreLibrary } from '../infrastructure/library';
import { operation } from '../infrastructure/operation';
import { SignedInUser } from '../infrastructure/signedInUser';
import {
  CCATCHError,
  CErrorEventHandler,
  CErrorInterface,
  CManagerCustomError,
  CZUKDisconnectedError,
  type ErrorPayload,
} from './errorsHandler';
import { CManager } from './manager';
import type { CQOR } from './qor';

const EVENTS = { onMessagingMgr_ErrorOccurred: event<[ErrorPayload]>() };

class Messaging extends CManager<typeof EVENTS> {
  protected start(): void {}
  /**
   * Gives the tests the manager's own handler, so that they can dispatch an error without a
   * failing operation.
   */
  get errors(): CErrorEventHandler {
    return this.geterrorEventHandler() as CErrorEventHandler;
  }
  /**
   * The names go with the arguments by position, so in `play('12', 'secret', 'r1')` the password
   * is "secret".
   */
  @operation('callId', 'password', 'requestId')
  play(..._args: unknown[]): void {
    throw new Error('no such call');
  }
  /**
   * With `report: 'record'` the thrown error ends in the log and no event is sent.
   */
  @operation({ names: ['a'], called: true, report: 'record' })
  stop(_a: unknown): void {
    throw new Error('never');
  }
}

let host: RecordingHost;
let manager: Messaging;
let sent: ErrorPayload[];

beforeAll(async () => {
  ({ host } = await startLog());
});
beforeEach(() => {
  manager = new Messaging({} as CQOR, { user: new SignedInUser() } as CCoreLibrary, 'messagingManager', EVENTS);
  manager.init();
  sent = [];
  // The host is started once for all tests, and some of them count its log lines or read the first
  // one.
  host.notices.length = 0;
  // The copy through JSON keeps the payload as it was when sent and drops undefined fields. It
  // would throw on circular data.
  manager.subscribe(null, 'onMessagingMgr_ErrorOccurred', (payload) => sent.push(JSON.parse(JSON.stringify(payload))));
});

test("an operation that throws goes out as its manager's error event", () => {
  manager.play('12', 'secret', 'r1');
  expect(sent).toHaveLength(1);
  const { middleWareInfo, ...rest } = sent[0] as ErrorPayload;
  expect(middleWareInfo).toMatchObject({ className: 'Messaging', functionName: 'play' });
  expect(middleWareInfo.comment).toMatch(/^!!! CATCH .* Exception occured with Error Message=no such call$/);
  expect(JSON.parse(middleWareInfo.call_stack ?? '').calculated_stack).toEqual(['play(...)']);
  // Comparing entries checks the order of the fields too, and that the password isn't among them.
  expect(Object.entries(rest)).toEqual([
    ['callId', '12'],
    ['labelKey', 'GLOBAL_CATCH_ERROR'],
    ['category_errorKey', 'COMMON_INTERNAL_MIDDLEWARE_ERROR'],
    ['requestId', 'r1'],
  ]);
  expect(host.log[0]).toContain('messagingManager_EVENT::play() : Send event onMessagingMgr_ErrorOccurred : {');
});

test('circular data among the parameters of a failed call does not keep the error from the host', () => {
  const circular: Record<string, unknown> = { n: 1, password: 'secret' };
  // The object now contains itself, which plain `JSON.stringify` refuses with an exception.
  circular['self'] = circular;
  const error = CCATCHError.getNewInstance('x');
  error.setCalledApiParameters({ circular });
  manager.errors.dispatchError(error);
  manager.stop(circular);
  // The reference back becomes null and the password is masked, while the other values stay.
  const expected = { n: 1, password: 'XXXXXX', self: null };
  expect(sent[0]?.['calledApiParameters']).toEqual({ circular: expected });
  // The last line comes from `stop`, so the parameters stand under its declared name `a`. What
  // follows the separator must be valid JSON.
  expect(JSON.parse(host.log.at(-1)?.split(' :  : ')[1] ?? '').calledApiParameters).toEqual({ a: expected });
});

test('a record is only logged, and names the called operation where that is asked for', () => {
  // The operation throws, but the exception doesn't reach this call, or the test would end here.
  manager.stop({ password: 'secret' });
  expect(sent).toEqual([]);
  expect(host.log).toHaveLength(1);
  expect(host.log[0]).toContain('WARN. - MessagingMgr - stop(...) - CCATCHError in Messaging::stop() :  : {');
  expect(host.log[0]).toMatch(/"calledApi": "stop",\s+"calledApiParameters": \{\s+"a": \{\s+"password": "XXXXXX"/);
});

test('the label is the last one set, and the category comes from the class', () => {
  const error = CZUKDisconnectedError.getNewInstance('x');
  error.errorsLabels.ZUK_DISCONNECTED();
  error.errorsLabels.SERVERS_GET_FAILED();
  manager.errors.dispatchError(error);
  manager.errors.dispatchError(CManagerCustomError.getNewInstance('1001'));
  manager.errors.dispatchError(new (class Odd extends CErrorInterface {})());
  // The first error keeps the category of its class although its label was replaced. The second
  // one's category begins with the manager's name in capitals, and a class without a category gets
  // the general one.
  expect(sent.map(({ labelKey, category_errorKey }) => [labelKey, category_errorKey])).toEqual([
    ['Error while retrieving collaboration servers!', 'COMMON_ERROR_ZUKDisconnected'],
    [undefined, 'MESSAGINGMANAGER_CUSTOM_ERROR'],
    [undefined, 'COMMON_ERROR'],
  ]);
});

test('a code that the manager did not register sends nothing', () => {
  const plain = new CErrorEventHandler(manager, 'm', 'c', 'onMessagingMgr_ErrorOccurred');
  plain.dispatchError(CManagerCustomError.getNewInstance('1001'));
  expect(sent).toEqual([]);
  expect(host.log.at(-1)).toContain('!!! CATCH ERROR in CErrorEventManager::displayErrorAndDispatch() : ');
  // Without a manager the handler writes a log line and doesn't throw.
  new CErrorEventHandler(undefined, 'm', 'c', 'e').dispatchError(CCATCHError.getNewInstance('x'));
  expect(host.log.at(-1)).toContain('No manager is defined, we can not dispatch error event!');
});
