/*
 * Checks one user's presence record in its two modes: with a server, where changes go out as
 * commands, and without one, where they stay in the record. The command bodies show what was sent,
 * and the host's log shows what was refused. The calendar entry is tested apart from both.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import { CPresence } from './presence';

let session: Session['session'];
let server: Session['server'];
let host: Session['host'];

beforeEach(async () => {
  ({ session, server, host } = await startSession());
  server.logIn();
  wait(1);
  // Drops the commands of the login, so that bodies() returns just those of the test.
  session.commands.length = 0;
});
afterEach(() => vi.useRealTimers());

const bodies = () => {
  wait(1);
  return session.commands.map(({ request }) => request.body);
};

// Four calls give two commands. The other two throw inside guard(), which logs the error instead
// of passing it on to the caller.
test('the signed-in user sets his presence on the server, and his filters for others', () => {
  const own = new CPresence('AL@example.com', 'qad');
  const other = new CPresence('bo@uc', 'qad');
  own.setPresence({ _user_note: 'at 10:30', _user: 'busy', _availability: 'x' }, server);
  other.setFilters({ _user: true, _calendar: false }, server);
  other.setPresence({ _user: 'busy' }, server);
  own.setFilters({ _user: true }, server);
  expect(bodies()).toEqual([
    'action=set_presence&presence=_user_note%3Anone%3Aat%2010%3A30&presence=_user%3Aany%3Abusy&presence=_availability%3Aany%3Ax&display=none',
    'action=modify_buddy&buddyid=bo%40uc&mode=rich_presence&_user=show&_calendar=hide&display=none',
  ]);
  // What was sent isn't kept here, as it comes back as a push. The refused filters are empty
  // because the check comes before they are stored.
  expect([own.getPresence('_user'), own.filters, other.getPresence('_user')]).toEqual([undefined, {}, undefined]);
  const refusals = host.log.filter((line) => line.includes('CATCH ERROR in CPresence::'));
  expect(refusals).toHaveLength(2);
  expect(refusals[0]).toContain("setPresence() : Can't set presence for a contact");
  expect(refusals[1]).toContain("setFilters() : Can't set filters for logged-in user");
});

test('without a server it keeps what it is given, and copies it', () => {
  const presence = new CPresence('bo@uc', 'qad');
  presence.setPresence({ _user: 'busy' });
  presence.setFilters({ _user: true, _calendar: false });
  presence.simple = 'online';
  const copy = presence.copy();
  // A filter that was never set gives undefined, which differs from false for a hidden entry.
  expect(['_user', '_calendar', 'copy'].map((type) => copy.getFilter(type))).toEqual([true, false, undefined]);
  // The copy has the rich presence but not the basic one, so getPresence() without a name finds
  // nothing there.
  expect([copy.getPresence('_user'), copy.getPresence(), presence.getPresence()]).toEqual([
    'busy',
    undefined,
    'online',
  ]);
});

// All the reads share one record, so their order matters: the entry without a status must come
// first, while there is no calendar yet.
test('the calendar entry is read where it says something', () => {
  const presence = new CPresence('bo@uc', 'qad');
  const read = (entry: string) => {
    presence.presence.updateSettings([`_calendar=${entry}`]);
    presence.updateCalendarPresence();
    return presence.getCalendarPresence();
  };
  const calendar = { state: 'busy' };
  expect(read('{"state":"free"}')).toBeUndefined();
  expect(read('<status>{"state":"busy"}</status>')).toEqual(calendar);
  // Each of these leaves the earlier calendar in place: no status, an empty one, an object without
  // keys, broken JSON that guard() catches, and a value that is no object.
  for (const entry of ['', '<status></status>', '<status>{}</status>', '<status>{</status>', '<status>1</status>']) {
    expect(read(entry)).toEqual(calendar);
  }
});
