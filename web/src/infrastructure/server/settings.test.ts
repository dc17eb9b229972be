/*
 * Drives the settings through a test session: pushed pipe messages fill them, while conferencing
 * values come from answers to "bix" commands, which the tests prepare and count. A new session
 * signs in before each test, and short waits let messages and answers arrive before the
 * expectations. The tests also pin what is cleared when another user takes over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';
import { CQORServer } from './server';
import type { CQORSettings } from './settings';

let session: Session['session'];
let server: Session['server'];
let settings: CQORSettings;

beforeEach(async () => {
  ({ session, server } = await startSession());
  settings = server.settings;
  server.logIn();
  wait(1);
});
afterEach(() => vi.useRealTimers());

test('the server tells its build, its clock and its preferences', () => {
  expect([settings.qadBuild, settings.username]).toEqual([[11, 1, 2, 3], 'al@example.com']);
  session.push('SetSystemTime', 1_000_000, 'Europe/Paris');
  session.push('SetUserLanguage', 'Français', 7);
  session.push('AddPresenceFilterDefaults', 'phone=show');
  // Without arguments this sets the build back to four zeros, but leaves the clock and the time
  // zone alone.
  session.push('Initialize');
  wait(10);
  // A precision of -0.5 allows a difference of 10^0.5 / 2, about 1.58 seconds. That covers the
  // fraction lost when the local clock is rounded down at SetSystemTime.
  expect(settings.getServerTime()).toBeCloseTo(1_000_010, -0.5);
  expect(settings).toMatchObject({
    systemTimezone: 'Europe/Paris',
    languages: { 7: 'Français' },
    presenceFilters: { phone: 'show' },
    qadBuild: [0, 0, 0, 0],
  });
});

test('changes are announced once, federated servers are kept once', () => {
  const onChange = vi.fn();
  const onProfile = vi.fn();
  settings.subscribe(undefined, 'onSettingsChange', onChange);
  settings.subscribe(undefined, 'onSetVideoProfile', onProfile);
  const changes = () => {
    wait(1);
    return onChange.mock.calls.length;
  };
  session.push('SetSystemPreferences', 'max_im_length=500', 'temporary_user=true');
  expect([changes(), settings.max_im_length, settings.temporary_user]).toEqual([1, '500', true]);
  session.push('SetFederatedServer', 'server_name=s', 'domain_name=d', 'multi_party_im=true');
  expect(changes()).toBe(2);
  // The same length again changes nothing and clears the change flag, so the federated server
  // pushed next isn't announced either and the count stays at 2.
  session.push('SetFeatureset', 'max_im_length=500');
  session.push('SetFederatedServer', 'server_name=s', 'domain_name=d', 'x=1=2');
  expect(changes()).toBe(2);
  // The second message replaced the whole record, so multi_party_im is back at false. The pair
  // "x=1=2" is split at its first "=" only.
  expect(settings.federatedServers).toEqual([
    { server_name: 's', domain_name: 'd', multi_party_im: false, limit_im_to_buddy: false, x: '1=2' },
  ]);
  session.push('SetVideoProfile', 'e', 1, 'c', 'password=p', 'x', 'r', 'g', 'u');
  wait(1);
  // These arguments go by position and not as name=value pairs, so "password=p" stays whole. The
  // pushed number 1 arrives as text.
  const profile = { endpoint: 'e', id: '1', config: 'c', password: 'password=p', proxy: 'x', realm: 'r' };
  expect(onProfile.mock.calls).toEqual([[{ ...profile, registrar: 'g', username: 'u' }]]);
});

/**
 * One phone and one time zone only, so that a single element must still come out as a list.
 */
const GLOBAL = `<r><global feature_set="a|b"><access_code_definition length="6" prefix="9"/>
  <reserve_ports>true</reserve_ports><email_delimiter>;</email_delimiter><webrtc_enabled>1</webrtc_enabled>
  <conf_audio_password_rules><min_length>4</min_length></conf_audio_password_rules>
  <phones><phone type="int" toll_free="true" in_invitations="false" promptset="en" sip="true">12</phone></phones>
  <timezones><timezone><name>Paris</name></timezone></timezones></global></r>`;

test('conferencing settings are fetched once for each user', () => {
  const got: unknown[] = [];
  const get = (name: keyof CQORSettings) => {
    settings.get(name, (value) => got.push(value));
    wait(1);
  };
  // No answer is prepared yet: the callback still runs, with undefined, and the next call asks
  // again.
  get('timezones');
  session.answer('bix', GLOBAL);
  get('timezones');
  get('phones');
  get('username');
  const phone = { phone: '12', type: 'int', tollFree: true, inInvitations: false, promptset: 'en', sip: true };
  expect(got).toEqual([undefined, ['Paris'], [phone], 'al@example.com']);
  expect(settings).toMatchObject({
    accessCodeDef: { length: 6, prefix: '9' },
    reservePorts: true,
    emailDelim: ';',
    webrtc_enabled: true,
    conf_audio_password_rules: { min_length: '4' },
    featureSet: ['a', 'b'],
  });
  expect(session.commands.filter(({ action }) => action === 'bix').map(({ request }) => request.body)).toEqual(
    Array(2).fill('settings=global%3Bphone%3Bpassword&show_timezones=true'),
  );
  const { languages } = settings;
  server.user.replace();
  expect({ ...settings }).toEqual({ ...new CQORServer().settings });
  // The record is emptied in place, so whoever holds it keeps seeing the current one.
  expect(settings.languages).toBe(languages);
  get('phones');
  expect(session.count('bix')).toBe(3);
});

test("the user's conferencing limits are kept until another user signs in", () => {
  const limits = {
    max_sched_conf_duration: 86400,
    max_recurring_conf_duration: 16070400,
    max_res_conf_duration: 16070400,
    require_audio_password: false,
    require_web_password: false,
  };
  const ask = () => {
    const got: unknown[] = [];
    settings.getLocalUser((given) => got.push(given));
    wait(1);
    return got[0];
  };
  expect(ask()).toBeUndefined();
  session.answer('bix', '<r><user><username>bob</username></user></r>');
  // The answer names only bob, so al gets the defaults. These aren't kept, which is why the next
  // call sends a third command.
  expect(ask()).toEqual(limits);
  const al =
    '<username>al@example.com</username><max_sched_conf_duration>60</max_sched_conf_duration><require_web_password>true</require_web_password>';
  session.answer('bix', `<r><user><username>bob</username></user><user>${al}</user></r>`);
  expect(ask()).toEqual({ ...limits, max_sched_conf_duration: 60, require_web_password: true });
  ask();
  expect(session.count('bix')).toBe(3);
  server.user.replace();
  session.push('Initialize', '11.1', 'bob');
  wait(1);
  // Al's 60 seconds are gone, and bob's element names no limits, so the defaults apply.
  expect(ask()).toEqual(limits);
});
