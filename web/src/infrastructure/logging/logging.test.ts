/*
 * These tests follow log lines to a mocked console and a test host. Each starts with a new logger
 * on a frozen clock, so neither the queue before init nor the level carries over. Example and
 * guard supply running operations whose names, arguments and callers the logger should find.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { startPlatform } from '../../../../dev/testing/platform';
import { guard, operation } from '../operation';
import { keepSecret } from '../secrets';
import { CQORLogger } from '.';

/**
 * With everything off the host still gets the lines, so most tests look there.
 */
const QUIET = { console: false, browser: false, popup: false, ajax: false };
/**
 * Months count from 0, so 8 is September and the lines start with 2016/09/13 14:02:03.045.
 */
const TIME = new Date(2016, 8, 13, 14, 2, 3, 45);
let host: ReturnType<typeof startPlatform>['host'];
let logger: CQORLogger;
const printed: string[] = [];

beforeEach(() => {
  vi.useFakeTimers({ now: TIME });
  host = startPlatform().host;
  logger = new CQORLogger();
  printed.length = 0;
  // Only the first console argument is kept, with its channel in front.
  for (const channel of ['log', 'info', 'error'] as const) {
    vi.spyOn(console, channel).mockImplementation((line) => printed.push(`${channel}: ${line}`));
  }
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => vi.useRealTimers();
});

class Example {
  logCategory = 'CommMgr';

  /**
   * The names match the arguments by position.
   */
  @operation('callId', 'requestId', 'options')
  createAudioCall(..._args: unknown[]) {
    logger.info('CommMgr', 'hello');
    return [logger.getFunctionName(), logger.getFunctionParameters(), logger.getstack().calculated_stack];
  }

  /**
   * The error is logged and the caller gets false instead of the exception.
   */
  @operation({ report: 'log', answer: false })
  isBroken(): boolean {
    throw new Error('no');
  }
}

test('lines carry date, level, category and operation, and reach console and host', () => {
  logger.init('', { ...QUIET, console: true });
  new Example().createAudioCall();
  logger.fatal('CommMgr', 'plain');
  const line = '2016/09/13 14:02:03.045 - INFO. - CommMgr - createAudioCall(...) - hello';
  // The first printed line is skipped: it's the one init writes about its options.
  expect(printed.slice(1)).toEqual([`info: ${line}`, 'log: 2016/09/13 14:02:03.045 - FATAL. - CommMgr - plain']);
  expect(host.notices[0]).toEqual({ action: 'QORGap.log', payload: { message: line } });
});

test('what is written before init follows it, in order and without an operation name', () => {
  // Logged within 'early' and replayed within 'starter', the line must show neither name.
  guard({}, 'early', () => logger.info('QOR', 'first'))();
  logger.setSessionId('me');
  logger.info('QOR', 'second');
  guard({}, 'starter', () => logger.init('', QUIET))();
  // A second init changes nothing: the console stays off, so only the first options line is
  // printed.
  logger.init('', { ...QUIET, console: true }, 'ui_qt');
  logger.info('QOR', 'third');
  expect(printed).toEqual([`log: CQORLogger::init options : ${JSON.stringify(QUIET)}`]);
  // The date takes 23 characters and the separator after it 3, which makes the 26 cut off.
  expect(host.log.map((text) => text.slice(26))).toEqual([
    'INFO. - QOR - first',
    'INFO. - QOR - second',
    'INFO. - QOR - third',
  ]);
  expect(logger.getSessionId()).toBe('me');
});

test('the threshold stops every line but analytics, and unknown levels let all through', () => {
  logger.init('', QUIET, 'ui_ipad');
  // Level 0 means threshold 7, which stops even FATAL with its rank of 6.
  logger.setLevel(0);
  logger.fatal('c', 'x');
  logger.analytics('c', 'y');
  logger.setLevel(2);
  logger.warn('c', 'x');
  logger.error('c', 'z');
  logger.setLevel(99);
  logger.trace('c', 't');
  // The tablet's host takes the answer form, and no date.
  expect(host.calls.map(({ args }) => args[0])).toEqual([
    { message: 'ANAL. - c - y' },
    { message: 'ERROR. - c - z' },
    { message: 'TRACE. - c - t' },
  ]);
});

test('the running operation is known by name, parameters and callers', () => {
  const step = guard({}, 'step', () => {});
  const [name, parameters, stack] = guard({}, 'outer', () =>
    new Example().createAudioCall('12', null, step),
  )() as unknown[];
  expect(name).toBe('createAudioCall');
  // Null shows as the text 'undefined' and the function as its name.
  expect(parameters).toEqual({ callId: '12', requestId: 'undefined', options: 'step' });
  expect(stack).toEqual(['createAudioCall(...)', 'outer(...)']);
});

test('an operation that fails is logged and gives its answer', async () => {
  const { logger: shared } = await import('.');
  // The operation wrapper logs through the shared logger, not the new one made for each test, so
  // that one has to be initialised.
  shared.init('', QUIET);
  expect(new Example().isBroken()).toBe(false);
  expect(host.log.at(-1)).toContain('ERROR. - CommMgr - isBroken(...) - !!! CATCH ERROR in Example::isBroken : no');
});

test('a live session id shows in no line, not even as the id of the log', () => {
  keepSecret('0123456789abcdef');
  logger.init('', { ...QUIET, browser: true });
  logger.setSessionId('0123456789abcdef');
  logger.info('c', 'sid=0123456789abcdef');
  expect(host.log[0]).toMatch(/sid=XXXXXX$/);
  // The browser output's layout has no milliseconds and pads the level to five characters. The
  // first XXXXXX is the masked session id, the second the one in the text.
  expect(printed.at(-1)).toBe('log: 2016/09/13 14:02:03 INFO  - c - XXXXXX - sid=XXXXXX');
});

test('a host that takes no line stops nobody', () => {
  logger.init('', QUIET);
  vi.spyOn(host, 'notify').mockImplementation(() => {
    throw new Error('gone');
  });
  expect(() => logger.info('c', 'x')).not.toThrow();
});
