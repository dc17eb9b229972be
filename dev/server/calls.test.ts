/*
 * Tests the company's telephone calls without any phone: actions go straight to company.calls, and
 * the outcome is read as one short text for each of three parties. Al, bo and cy answer to 5000,
 * 5001 and 5002. A fake clock stands behind it all, and one second passes after each action so
 * that ringing and state changes take place before the next one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { startLog } from '../testing/platform';
import { Company } from './company';
import type { CallArguments } from './services/telephony';
import { Refusal } from './webServices';

let company: Company;

// The fake clock comes before the company, so that timers set by it run on that clock. Vitest
// calls the returned function after each test, which brings the real timers back.
beforeEach(async () => {
  vi.useFakeTimers();
  await startLog();
  company = new Company();
  return () => vi.useRealTimers();
});

/** Each party's calls: whom he speaks with, and how. */
const calls = () =>
  Object.fromEntries(
    ['al', 'bo', 'cy'].map((login) => [
      login,
      company.calls
        .callsOf(login)
        .map(({ participants, leg }) => `${leg.state} ${participants.map(({ phoneNumber }) => phoneNumber)}`)
        .join('; '),
    ]),
  );

/**
 * Gives the code of a refusal, or undefined for any other answer. The answer is taken before the
 * clock moves on.
 */
function act(login: string, action: string, args?: CallArguments): unknown {
  const answer = company.calls.act(login, action, args);
  vi.advanceTimersByTime(1000);
  return answer instanceof Refusal ? answer.code : undefined;
}

/** The reference of somebody's call, counted from the first. */
const ref = (login: string, index: number) => company.calls.callsOf(login)[index]?.callRef;

/**
 * Callee and answerer must belong together, as 5001 with bo or 5002 with cy. The second inside act
 * lets the call ring before it is answered.
 */
function talk(callee = '5001', answerer = 'bo'): void {
  act('al', 'makeCall', { deviceId: 'desk1', callee });
  act(answerer, 'answer');
}

test.each<[string, () => void, Partial<ReturnType<typeof calls>>]>([
  [
    'a refused call',
    () => {
      act('al', 'makeCall', { deviceId: 'desk1', callee: '5001' });
      act('bo', 'reject');
    },
    {},
  ],
  [
    'a blind transfer that rings',
    () => {
      talk();
      // Al is out at once, and bo, who had answered, now stands as the caller of cy.
      act('al', 'blindTransfer', { transferTo: '5002' });
    },
    { bo: 'RINGING_OUTGOING 5002', cy: 'RINGING_INCOMING 5001' },
  ],
  [
    'a conference made of two calls',
    () => {
      talk();
      talk('5002', 'cy');
      // Al's second call is the active one at index 1, and the first is held at index 0. The
      // participants of the active call come first in the result, hence 5002,5001.
      act('al', 'merge', { activeCallRef: ref('al', 1), heldCallRef: ref('al', 0) });
    },
    { al: 'ACTIVE 5002,5001', bo: 'ACTIVE 5000,5002', cy: 'ACTIVE 5000,5001' },
  ],
  [
    'a conference of which one is on hold',
    () => {
      talk();
      act('al', 'addParticipant', { callee: '5002' });
      act('cy', 'answer');
      // In a conference only the one who holds is HELD. In a call of two, as further below, both
      // sides are.
      act('al', 'hold');
    },
    { al: 'HELD 5001,5002', bo: 'ACTIVE 5000,5002', cy: 'ACTIVE 5000,5001' },
  ],
  [
    'a party who was dropped',
    () => {
      talk();
      act('al', 'addParticipant', { callee: '5002' });
      act('cy', 'answer');
      act('al', 'dropParticipant', { participantId: '5001' });
    },
    { al: 'ACTIVE 5002', cy: 'ACTIVE 5000' },
  ],
  [
    'a change between two calls',
    () => {
      talk();
      talk('5002', 'cy');
      // The reference names the call that is active now: it becomes held, and the other one is
      // taken up.
      act('al', 'alternate', { callRef: ref('al', 1) });
    },
    { al: 'ACTIVE 5001; HELD 5002', bo: 'ACTIVE 5000', cy: 'HELD 5000' },
  ],
  [
    'a call that a colleague picks up',
    () => {
      act('al', 'makeCall', { deviceId: 'desk1', callee: '5001' });
      // The reference is that of bo's ringing leg, not of al's. With autoAnswer cy is ACTIVE
      // without an answer of his own.
      act('cy', 'pickup', {
        otherCallRef: ref('bo', 0),
        otherPhoneNumber: '5001',
        deviceId: 'desk3',
        autoAnswer: 'true',
      });
    },
    { al: 'ACTIVE 5002', cy: 'ACTIVE 5000' },
  ],
  [
    'a call ended for all',
    () => {
      talk();
      act('bo', 'terminate');
    },
    {},
  ],
  [
    'a call given up before it rings',
    () => {
      // Bypasses act so that no second passes between making the call and giving it up.
      company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5001' });
      act('al', 'dropMe');
    },
    {},
  ],
])('%s', (_name, run, expected) => {
  run();
  // A party that a row doesn't name must have no call at all.
  expect(calls()).toEqual({ al: '', bo: '', cy: '', ...expected });
});

test('what makes no sense is refused', () => {
  talk();
  // The entries run in this order on one call. 'constructor' is a name every object inherits, and
  // must not pass for an action. Only bo's hold is accepted, and al can't retrieve what bo has put
  // on hold.
  expect([
    act('al', 'makeCall', { deviceId: 'desk9', callee: '5001' }),
    act('al', 'makeCall', { deviceId: 'desk1', callee: '77' }),
    act('al', 'hold', { callRef: 'x' }),
    act('al', 'retrieve'),
    act('al', 'switchDevice', { deviceId: 'desk7', otherDeviceId: 'desk1' }),
    act('al', 'constructor'),
    act('bo', 'hold'),
    act('al', 'retrieve'),
  ]).toEqual([
    'ERROR_UNKNOWN_DEVICE',
    'ERROR_INVALID_NUMBER',
    'ERROR_CALL_NOT_FOUND',
    'ERROR_SERVICE',
    'ERROR_SERVICE',
    'ERROR_UNEXPECTED',
    undefined,
    'ERROR_SERVICE',
  ]);
  // The refused actions have left no trace: only bo's hold shows, on both sides.
  expect(calls()).toEqual({ al: 'HELD 5001', bo: 'HELD 5000', cy: '' });
});
