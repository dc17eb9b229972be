/*
 * Checks how the user's preferences follow what the session server pushes, what a listener hears
 * of it and what a save sends back. Each test has a fresh session with one listener, subscribed
 * before the login. Pushes and saves take effect only after a short wait, which the helpers
 * include.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { CUserPreferences } from './preferences';

let session: Session['session'];
let server: Session['server'];
let prefs: CUserPreferences;
const onChange = vi.fn(() => true);

beforeEach(async () => {
  ({ session, server } = await startSession());
  prefs = new CUserPreferences(server);
  onChange.mockClear();
  prefs.subscribe(undefined, 'onSettingsChange', onChange);
  server.logIn();
  wait(1);
});
afterEach(() => vi.useRealTimers());

const push = (...pairs: string[]) => {
  session.push('SetUserPreferences', ...pairs);
  wait(1);
};

test('a change is told with what it has changed, and what the server repeats is none', () => {
  // These values equal the defaults once written as texts, so 15 against "15" and null against
  // "null" count as no change.
  push('accept_contacts=true', 'away_timeout=15', 'date_short=null');
  expect(onChange).not.toHaveBeenCalled();
  push('away_timeout=20', 'screen_name=Ann O&#39;Hara &lt;x&gt;', 'appSettings=x', 'save=x');
  expect(onChange.mock.calls).toEqual([[prefs]]);
  expect(prefs).toMatchObject({ screen_name: "Ann O'Hara <x>", appSettings: {} });
  expect(['away_timeout', 'screen_name', 'play_sound'].map((name) => prefs.settingsChanged(name))).toEqual([
    true,
    true,
    false,
  ]);
  // The former value is the text "15", because the first push had already replaced the number 15.
  expect(prefs.previousValue('away_timeout')).toBe('15');
});

test('everything is saved that is no map, the server’s own settings too', () => {
  const saved = () => {
    prefs.save();
    wait(1);
    // The command adds these two fields itself; the rest are the settings.
    const { display, action, ...fields } = session.commands.at(-1)?.fields ?? {};
    expect(action).toBe('set_user_preferences');
    return fields;
  };
  const defaults = saved();
  expect(defaults).toMatchObject({ accept_contacts: 'true', screen_name: '', away_timeout: '15', date_short: 'null' });
  expect([Object.keys(defaults)[0], Object.keys(defaults).at(-1)]).toEqual([
    'accept_contacts',
    'max_sched_conf_duration',
  ]);
  // Of 49 exported settings the two maps, appSettings and video_profiles, are left out.
  expect(Object.keys(defaults)).toHaveLength(49 - 2);

  push('basic_presentations_allowed=false', 'screen_name=true');
  const changed = { ...defaults, screen_name: 'true', basic_presentations_allowed: 'false' };
  // Comparing entries checks the order too: screen_name keeps its place, and the server's own
  // setting comes last.
  expect(Object.entries(saved())).toEqual(Object.entries(changed));

  // Another user has the defaults again, and hears of his own changes only.
  server.user.replace();
  expect(saved()).toEqual(defaults);
  expect([prefs.settingsChanged(), prefs.settingsChanged('screen_name')]).toEqual([false, false]);
  expect(onChange).toHaveBeenCalledTimes(1);
});
