/*
 * Checks which event an error report raises and which details go with it. Reports come in two
 * ways: pushed through the event pipe, where a missing call is filled in from recent commands, or
 * inside the answer to a conferencing request. Every event that the setup subscribes to is
 * collected in one list, which the tests read after a short wait.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import { type ErrorEvents, getErrorHandler } from './serverErrors';
import { getWarningHandler } from './serverWarnings';

let session: Session['session'];
let server: Session['server'];
let raised: unknown[][];

beforeEach(async () => {
  ({ session, server } = await startSession());
  raised = [];
  const errors = getErrorHandler(server);
  // Without an argument the function returns the instance made for the latest server, so the order
  // of these two calls matters.
  expect(getErrorHandler()).toBe(errors);
  const events = ['onCallError', 'onIMError', 'onLoginError', 'onConfError', 'onGeneralError', 'onLocalUserError'];
  for (const event of [...events, 'onRecordingError', 'onContactError'] as (keyof ErrorEvents)[]) {
    errors.subscribe(undefined, event, (...args) => raised.push([event, ...args]));
  }
  server.logIn();
  wait(1);
});
afterEach(() => vi.useRealTimers());

test('an error names the call that the latest commands were about', () => {
  // Returns the event raised last, or undefined when the report raised none. The type takes the
  // parameters of push() without the first, the event's name.
  const report = (
    ...args: Parameters<typeof session.push<'HandleError'>> extends [unknown, ...infer A] ? A : never
  ) => {
    session.push('HandleError', ...args);
    wait(1);
    return raised.pop();
  };
  server.send(undefined, undefined, 'send_im', { callid: 'im' });
  expect(report('im_no_recips')).toEqual(['onIMError', 'im_no_recips', { callid: 'im' }]);
  // A call error never falls back on the call of an instant message, so it names none here.
  expect(report('user_not_in_call', '')).toEqual(['onCallError', 'user_not_in_call', {}]);
  server.send(undefined, undefined, 'control_call', { callid: 'c' });
  // For an instant message error the call of a control command comes before that of the last
  // message.
  expect(report('im_no_recips')).toEqual(['onIMError', 'im_no_recips', { callid: 'c' }]);
  // A call named in the report is kept, the empty pair is ignored, and "true" becomes a boolean.
  expect(report(404, 'control_call', 'callid=x', '', 'ok=true')).toEqual([
    'onCallError',
    404,
    { callid: 'x', ok: true, source: 'control_call' },
  ]);
  wait(100);
  // Any command restarts the 120 seconds of memory, even one without a call. The next report comes
  // 119 seconds later and still finds "c"; the one after it is too late.
  server.send(undefined, undefined, 'display');
  wait(118);
  expect(report('call_max')?.[2]).toEqual({ callid: 'c' });
  wait(2);
  expect(report('call_max')?.[2]).toEqual({});
  // The call of changed preferences has the lowest rank and is used here because the others are
  // forgotten.
  session.push('SetConversationPreferences', 'p');
  expect(report('call_max')?.[2]).toEqual({ callid: 'p' });
  expect(report('1500')?.[0]).toBe('onLoginError');
  // An id that the table lacks raises nothing.
  expect(report(490)).toBeUndefined();
});

test('an instant message that failed names the user where the server does', () => {
  session.push('AddIMError', 'c', 'participant_busy', 'bob');
  // An unknown id still raises the event, but without the user.
  session.push('AddIMError', 'c', 'whatever', 'bob');
  wait(1);
  expect(raised).toEqual([
    ['onIMError', 'participant_busy', { callid: 'c', user: 'bob' }],
    ['onIMError', 'whatever', { callid: 'c' }],
  ]);
});

// The action decides before the code does, so 1501 raises three different events. Among the codes
// the first fitting range wins: 4012 has its own row ahead of 4000 to 4100, and 7 fits none.
test.each([
  ['bix_conf_schedule', 1501, 'onConfError'],
  ['bix_call', 1501, 'onCallError'],
  ['bix', 1501, 'onLoginError'],
  ['bix', 4012, 'onConfError'],
  ['bix', 4013, 'onGeneralError'],
  ['bix', 1905, 'onLocalUserError'],
  ['bix', 1850, 'onRecordingError'],
  ['bix', 7, 'onGeneralError'],
])('the answer to %s with the error %i raises %s', (action, code, event) => {
  session.answer(action, `<r><message type="info"/><message type="error" code="${code}"><text>t</text></message></r>`);
  server.sendBIX(undefined, () => {}, action, { a: 1 });
  wait(1);
  // The settings field is added on sending, and the error reports the arguments as sent.
  const apiArguments = { a: 1, settings: 'none' };
  expect(raised).toEqual([[event, code, { text: 't', api: 'bix', apiAction: action, apiArguments }]]);
});

test('an error about avatars names them', () => {
  const message = (data: string) => `<message type="error" code="1"><data>${data}</data></message>`;
  // Each message raises its own error. The data "b" occurs in "a;b" and names one avatar; empty
  // data leaves the whole list.
  session.answer('bix', `<r>${message('b')}${message('')}</r>`);
  server.sendBIX(undefined, () => {}, 'bix', { avatar_id: 'a;b' });
  wait(1);
  expect(raised.map(([, , params]) => params)).toMatchObject([{ avatar: 'b' }, { avatars: ['a', 'b'] }]);
});

test('warnings are mapped too', () => {
  const onWarning = vi.fn();
  getWarningHandler(server).subscribe(undefined, 'onCallWarning', onWarning);
  session.push('HandleInfo', 'pending_awaiting_second_leg', 'c', 'a=1');
  session.push('HandleInfo', 'other', 'c');
  wait(1);
  // The second report raises no call warning, and the first passes on its pairs without the call
  // "c".
  expect(onWarning.mock.calls).toEqual([['pending_awaiting_second_leg', { a: '1' }]]);
});
