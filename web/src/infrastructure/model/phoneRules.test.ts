/*
 * Checks how numbers are rewritten by dial rules, which reach the same object in two ways: pushed
 * by the session server, or asked for with load(). Each test starts with a new rules object that
 * has no rules yet. Replacing the user must empty it, whichever way the rules came.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import { CPhoneNumber, CPhoneRules } from './phoneRules';

let session: Session['session'];
let server: Session['server'];
let rules: CPhoneRules;

beforeEach(async () => {
  ({ session, server } = await startSession());
  rules = new CPhoneRules(server);
  server.logIn();
  wait(1);
});
afterEach(() => vi.useRealTimers());

/**
 * The first three texts are the dial prefixes; after them patterns and replacements alternate.
 */
const push = (...texts: string[]) => {
  session.push('InitPhoneParams', ...texts);
  wait(1);
};

test('the first rule that accepts a number rewrites it', () => {
  expect([rules.apply('12'), rules.apply(''), rules.apply(undefined)]).toEqual(['12', undefined, undefined]);
  // The pattern "(" can't be compiled, so it is dropped together with "never", and the later pairs
  // stay matched.
  push('00', '0', '33', '^\\+', '00', '(', 'never', '([2-9])1', '<$1>', '^2', 'x');
  expect(rules.dialPrefix).toEqual({ intl: '00', natl: '0', country: '33' });
  // "2131" also fits "^2", but the earlier rule wins and rewrites just its first match, "21", to
  // "<2>". No rule accepts "1".
  expect(['+33', '2131', '22', '1'].map((number) => rules.apply(number))).toEqual(['0033', '<2>31', 'x2', undefined]);
  // A new push replaces the whole list, so "+33" is no longer accepted.
  push('1', '2', '3', '^9', '');
  expect(['91', '+33'].map((number) => rules.apply(number))).toEqual(['1', undefined]);
});

/**
 * The rules are read although an error stands beside them. The slashes are cut off, the unreadable
 * "/(/" is skipped, and an empty replacement deletes the match.
 */
const ANSWER = `<r><message type="error" code="1600"/><rules><match>/^a/</match><replace>b</replace><match>/(/</match><replace>x</replace>
  <match>/^c&amp;/</match><replace/></rules></r>`;

test('rules are asked for until some are there, and whoever waits always hears', () => {
  const heard: unknown[] = [];
  const load = () => {
    rules.load((loaded) => heard.push([loaded.apply('a1'), loaded.apply('c&1')]));
    wait(1);
    return heard.pop();
  };
  expect(load()).toEqual(['a1', 'c&1']);
  session.answer('bix', ANSWER);
  expect(load()).toEqual(['b1', '1']);
  expect(load()).toEqual(['b1', '1']);
  // Three loads send two commands: the first brought no rules, and the third found them already
  // there.
  expect(session.commands.filter(({ action }) => action === 'bix').map(({ fields }) => fields)).toEqual([
    { settings: 'global;phone' },
    { settings: 'global;phone' },
  ]);
});

test('another user gets none of the rules, not even late ones', () => {
  push('1', '2', '3', '^9', '');
  server.user.replace();
  expect([rules.isLoaded(), rules.dialPrefix]).toEqual([false, {}]);
  session.answer('bix', ANSWER);
  const onLoad = vi.fn();
  rules.load(onLoad);
  // The user is replaced while the question is still open, so its answer must neither fill the
  // rules nor call back.
  server.user.replace();
  wait(1);
  expect([rules.isLoaded(), onLoad.mock.calls.length]).toEqual([false, 0]);
});

test('phones are the same by id and number', () => {
  const phone = new CPhoneNumber('1', '5000', 'Desk', 'QAD', 0);
  expect(phone.isEqual(new CPhoneNumber('1', '5000', 'Home', 'ZUK_device', true))).toBe(true);
  expect(phone.isEqual(new CPhoneNumber('1', '5001', 'Desk', 'QAD', 0))).toBe(false);
});
