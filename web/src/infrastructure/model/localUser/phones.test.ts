/*
 * Checks the user's phones and locations against a simulated session server: requests go out, the
 * server's messages come back, and the collected events and the current phone are compared. Unlike
 * a plain setter, a change counts once the server has told of it, so a wait follows a request.
 * Signing in is left to the tests, since the phones that it brings raise events of their own,
 * which one test compares and the others discard.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { servePersonal } from '../../../../../dev/server/services/personal';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import type { PipeMessages } from '../../server';
import { CPhoneNumber } from '../phoneRules';
import { CUserPhones } from './phones';

let session: Session['session'];
let server: Session['server'];
let phones: CUserPhones;
let heard: unknown[][] = [];

beforeEach(async () => {
  const started = await startSession();
  ({ session, server } = started);
  servePersonal({ session, people: started.company.people });
  phones = new CUserPhones(server);
  heard = [];
  for (const event of ['onPhoneAdd', 'onPhoneChange', 'onPhoneDelete', 'onLocationChange'] as const) {
    // A change of location may come without a phone, hence the optional access.
    phones.subscribe(undefined, event, (phone) => heard.push([event, phone?.id, phone?.phone]));
  }
});
afterEach(() => vi.useRealTimers());

const signIn = () => {
  server.logIn();
  wait(1);
};

/** What is heard of a message. */
function push<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): unknown[][] {
  session.push(name, ...args);
  wait(1);
  return heard.splice(0);
}

test('the user adds, changes, registers and removes phones on the server', () => {
  signIn();
  const office = phones.getCurrent() as CPhoneNumber;
  expect({ ...office }).toEqual({
    id: '1',
    phone: '5000',
    label: 'Office',
    type: 'QAD',
    subtype: undefined,
    locked: 1,
  });
  // The phone is first added and then becomes the current one, which is reported as a change.
  expect(heard.splice(0)).toEqual([
    ['onPhoneAdd', '1', '5000'],
    ['onPhoneChange', '1', '5000'],
  ]);
  // Puts the name of the last request sent before the events that came back, so one comparison
  // covers both directions.
  const does = (step: () => void) => {
    step();
    wait(1);
    return [session.commands.at(-1)?.fields['request'], ...heard.splice(0)];
  };
  // A new phone has no id yet. The server gives it "2", and it is then found by its number.
  const home = new CPhoneNumber(undefined, '0891', 'Home', 'QAD', 0);
  expect(does(() => phones.add(home))).toEqual(['add', ['onPhoneAdd', '2', '0891']]);
  expect(phones.getByNumber('0891')?.id).toBe('2');
  const moved = new CPhoneNumber('2', '0892', 'Home', 'QAD', 0);
  expect(does(() => phones.modify(moved))).toEqual(['modify', ['onPhoneChange', '2', '0892']]);
  // Changing a phone doesn't make it the current one; registering it does.
  expect(phones.isCurrent(moved)).toBe(false);
  expect(does(() => phones.register(moved))).toEqual(['register', ['onPhoneChange', '2', '0892']]);
  expect([phones.isCurrent(moved), phones.isCurrent(office)]).toEqual([true, false]);
  expect(does(() => phones.remove(moved))).toEqual(['delete', ['onPhoneDelete', '2', '0892']]);
  // After the current phone is removed no other takes its place: phone "1" is still there, but
  // nothing is current.
  expect([phones.getCurrent(), phones.isCurrent(home), Object.keys(phones.phones)]).toEqual([undefined, false, ['1']]);
});

test('locations and their devices come from the server alone', () => {
  signIn();
  heard = [];
  // Of the two device ids the second, "d2", appears as the location's phone number.
  expect(push('AddLocation', 'l1', 'Paris', 'd1', 'd2', '33')).toEqual([['onPhoneAdd', 'l1', 'd2']]);
  expect(push('AddLocationDevice', 'd2', 'MOBILE', 'Mobile', 1)).toEqual([
    ['onPhoneAdd', 'd2', 'd2'],
    ['onPhoneChange', 'd2', 'd2'],
  ]);
  expect(phones.getCurrent()).toMatchObject({ type: 'ZUK_device', subtype: 'MOBILE', locked: true });
  // An unknown location is still taken as the current one. The event then carries no phone, and
  // `locationId` is "l2".
  expect([push('SetLocation', 'l1'), push('SetLocation', 'l2')]).toEqual([
    [['onLocationChange', 'l1', 'd2']],
    [['onLocationChange', undefined, undefined]],
  ]);
  expect(phones.locationId).toBe('l2');
  // Only the id of a device is news. The id or the number of one of his phones isn't.
  expect([push('SetPhoneNumber', 'd2'), push('SetPhoneNumber', 1), push('SetPhoneNumber', '5000')]).toEqual([
    [['onPhoneChange', 'd2', 'd2']],
    [],
    [],
  ]);
  // Plain objects inherit a member called "constructor". Looking up this id must not mistake it
  // for a phone and announce a deletion.
  expect(push('DeletePhoneNumber', 'constructor')).toEqual([]);

  // Replacing the user empties phones and location silently, without a deletion for each phone.
  server.user.replace();
  expect([phones.phones, phones.regPhoneId, phones.locationId, heard]).toEqual([{}, undefined, undefined, []]);
});

test('a guest has the one phone that he is called on', () => {
  signIn();
  heard = [];
  push('SetSystemPreferences', 'temporary_user=true');
  const id = 'anonymous_phone_id';
  // The number arrives as a number and is kept as text, under a fixed id.
  expect(push('SetPhoneNumber', 5000)).toEqual([
    ['onPhoneAdd', id, '5000'],
    ['onPhoneChange', id, '5000'],
  ]);
  // A second number changes the same phone instead of adding one, so the id remains and no
  // `onPhoneAdd` is heard.
  expect(push('SetPhoneNumber', 5001)).toEqual([
    ['onPhoneChange', id, '5001'],
    ['onPhoneChange', id, '5001'],
  ]);
});
