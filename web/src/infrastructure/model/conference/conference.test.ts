import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { CConference, CConferenceTime } from '.';

vi.stubEnv('TZ', 'America/New_York');
afterAll(() => void vi.unstubAllEnvs());

let session: Session['session'];
let server: Session['server'];

beforeEach(async () => {
  ({ session, server } = await startSession());
  server.logIn();
  wait(1);
});
afterEach(() => vi.useRealTimers());

const WINDOW = `<time name="start" utc="1000" ntp="2208989800"><timezone>Europe/Paris</timezone></time>
  <time name="end" utc="4600" ntp="2208993400"/>`;
const conference = (attributes: string, children = '') =>
  `<conference id="c1" type="scheduled" ${attributes}>${WINDOW}${children}</conference>`;

const FULL = conference(
  'source="invitation"',
  `<subject>Plan &amp; work</subject><avatar/><roster>bo@uc:accept;cy@uc</roster>
  <options><video_allowed>true</video_allowed><video_mode>null</video_mode><lecture_mode>x</lecture_mode>
    <rss id="r1"/><join>x</join><time>x</time><id>x</id><constructor>x</constructor></options>
  <access><vanity>900001</vanity></access>
  <access type="participant" active="true"><code>900001</code></access>
  <access type="leader" active="false"><code>800001</code></access>
  <video_links><link id="v1" type="a" title="T"><vurl>u</vurl><turl>t</turl><duration>3</duration></link></video_links>
  <join_url_root>/join/</join_url_root><audio_password>1234</audio_password>
  <special_data><anonymous_video>true</anonymous_video><note>n</note></special_data>
  <exchange_data exchange_connector_status="1"/>
  <documents id="d1"><document id="x.ppt"><name>X</name></document></documents>`,
);

describe('a conference', () => {
  test('is what its element tells', () => {
    const loaded = new CConference(server);
    expect(loaded.loadFromXML(FULL)).toBe(true);
    expect(loaded).toMatchObject({
      id: 'c1',
      vanity: '900001',
      type: 'scheduled',
      isRecording: false,
      isInvitation: true,
      subject: 'Plan & work',
      owner: 'al@example.com',
      avatar: '',
      roster: 'bo@uc:accept;cy@uc',
      access: [
        { code: '900001', leader: false, active: true },
        { code: '800001', leader: true, active: false },
      ],
      hasAccess: { participant: true, leader: true },
      video_links: { v1: { id: 'v1', type: 'a', title: 'T', url: 'u', furl: '', thumbnail: 't', duration: '3' } },
      join_url_part: '/join/',
      audio_password: '1234',
      special: { anonymous_video: true, note: 'n' },
      exchange_data: { exchange_connector_status: '1' },
      video_allowed: true,
      video_mode: null,
      lecture_mode: 'x',
      rss_id: 'r1',
      documents: { docsId: 'd1', docs: { 'x.ppt': { name: 'X' } } },
      time: { start_utc: 1000, end_utc: 4600, end_ntp: 2_208_993_400, timezone: 'Europe/Paris', validMode: 'utc' },
    });
    // No option has taken the place of an operation.
    expect([typeof loaded.join, loaded.constructor]).toEqual(['function', CConference]);
  });

  test('keeps invitees and invitation until it is told otherwise, and its links', () => {
    const loaded = new CConference(server);
    loaded.loadFromXML(FULL);
    const link = '<video_links><link id="v2"/></video_links><roster>dee@uc</roster>';
    loaded.loadFromXML(conference('', link));
    expect([loaded.isInvitation, loaded.roster, Object.keys(loaded.video_links)]).toEqual([
      true,
      'bo@uc:accept;cy@uc',
      ['v1', 'v2'],
    ]);
    loaded.loadFromXML(conference('source="own"'));
    expect(loaded.isInvitation).toBe(false);
  });

  test.each([
    ['nothing', ''],
    ['no element', 'x < y'],
    ['an access without a code', conference('', '<access type="leader"/>')],
    ['a start without a time zone', '<conference id="c1"><time name="start"/><time name="end"/></conference>'],
  ])('is not loaded from %s', (_title, text) => {
    expect(new CConference(server).loadFromXML(text)).toBe(false);
  });

  test('is loaded without documents that belong to no set', () => {
    const loaded = new CConference(server);
    expect(loaded.loadFromXML(conference('', '<documents><document id="x"/></documents>'))).toBe(true);
    expect(loaded.documents?.docs).toEqual({});
  });

  test('that is deleted tells nothing else', () => {
    const deleted = new CConference(server);
    expect(deleted.loadFromXML('<conference id="c1" type="recording" action="delete"/>')).toBe(true);
    expect(deleted).toMatchObject({ id: 'c1', isRecording: true, isInvitation: false, action: 'delete' });
    expect([deleted.subject, deleted.documents]).toEqual([undefined, undefined]);
  });

  test('is copied with the server that it asks', () => {
    const loaded = new CConference(server);
    loaded.loadFromXML(FULL);
    const copy = loaded.copy();
    copy.access.pop();
    copy.time.setTime(1, 2, 'utc');
    expect([loaded.access.length, loaded.time.start_utc, copy.documents === loaded.documents]).toEqual([2, 1000, true]);
    copy.join();
    copy.join('audio', '5001');
    loaded.hasAccess = {};
    loaded.join('video');
    wait(1);
    const common = { callid: 'c1', subject: 'Plan & work', vanity: '900001', privs: 'leader', display: 'none' };
    expect(session.commands.slice(-3).map(({ fields }) => fields)).toEqual([
      { action: 'open_conference_window', ...common, owner: 'al@example.com' },
      { action: 'join_bix_conference', ...common, call_type: 'audio', phone: '5001' },
      { action: 'join_bix_conference', ...common, call_type: 'video', phone: '', privs: 'participant' },
    ]);
  });
});

describe('a guest', () => {
  const ask = (answer: string, before = '') => {
    session.answer('conference', answer);
    const asked = new CConference(server);
    if (before) asked.loadFromXML(before);
    const callback = vi.fn();
    asked.get('900001', callback, { anonymous: true });
    wait(1);
    return { asked, found: callback.mock.calls[0]?.[0] };
  };

  test('learns what he can do', () => {
    const settings = `<settings><global><allow_login_on_join>1</allow_login_on_join>
        <languages><language id="en" name="English"/></languages>
        <video_profiles><video_profile id="p" name="Room"/></video_profiles><webrtc_enabled>true</webrtc_enabled></global>
      <user><username>guest</username></user></settings>`;
    const { asked, found } = ask(`<ulvar_bix feature_set="a|b">${settings}${FULL}</ulvar_bix>`, FULL);
    expect(found).toBe(asked);
    expect(asked).toMatchObject({
      subject: 'Plan & work',
      anon_sip_endpoint_allowed: true,
      anon_video_allowed: true,
      serverSettings: {
        allow_login_on_join: true,
        languages: { en: 'English' },
        videoProfiles: { p: 'Room' },
        webrtc_enabled: true,
        username: 'guest',
        featureset: { a: 1, b: 1 },
      },
    });
    const { action: _action, ...fields } = session.commands.at(-1)?.fields ?? {};
    expect(fields).toEqual({ access_code: '900001', lang: 'ENG-US', output: 'xml', settings: 'none' });
  });

  test.each([
    ['<html><body><div>Sorry</div></body></html>', 1],
    ['<html><br></html>', 1],
    ['<ulvar_bix><message type="error" code="4009"/></ulvar_bix>', 4009],
    ['', undefined],
  ])('hears of no conference from %s', (answer, error) => {
    const { asked, found } = ask(answer);
    expect([found, asked.error]).toEqual([undefined, error]);
  });
});

describe('the time of a conference', () => {
  const NOW = 1_700_000_000;
  const time = (mode: 'utc' | 'ntp' | 'date', from: number, to: number) => {
    const made = new CConferenceTime(server);
    const [start, end] = [NOW + from, NOW + to];
    if (mode === 'date') made.setTime(new Date(start * 1000), new Date(end * 1000), mode);
    else if (mode === 'ntp') made.setTime(start + 2_208_988_800, end + 2_208_988_800, mode);
    else made.setTime(start, end, mode);
    return made;
  };

  // The phone's clock is an hour slow: the server's counts.
  beforeEach(() => {
    vi.setSystemTime((NOW - 3600) * 1000);
    session.push('SetSystemTime', NOW, 'Europe/Paris');
    vi.advanceTimersByTime(1);
    vi.setSystemTime((NOW - 3600) * 1000);
  });

  const windows: [from: number, to: number, state: [isExpired: boolean, isActive: boolean]][] = [
    [-20, -1, [true, false]],
    [-20, 0, [false, false]],
    [-20, 20, [false, true]],
    [0, 20, [false, false]],
    [10, 20, [false, false]],
  ];
  test.each(windows)('from %i to %i seconds from now, in all three forms', (from, to, state) => {
    for (const mode of ['utc', 'ntp', 'date'] as const) {
      const window = time(mode, from, to);
      expect([mode, window.isExpired(), window.isActive()]).toEqual([mode, ...state]);
      expect(window.getDeltaTime()).toBe((to - from) * (mode === 'date' ? 1000 : 1));
    }
  });

  test('is its occurrences, when it recurs', () => {
    const recurring = (occurrences: string) => {
      const loaded = new CConference(server);
      const rule = `<recurrence type="monthly_by_week" pattern="N-2-5-FRI"><interval>2</interval><duration>600</duration>
        <day>6</day><week>5</week>${occurrences}</recurrence>`;
      loaded.loadFromXML(conference('', rule));
      return loaded.time;
    };
    const at = (from: number, to: number) => `<occurrence start_utc="${NOW + from}" end_utc="${NOW + to}"/>`;
    const states = [at(-20, 20), at(-20, -10) + at(10, 20), at(-20, -10), ''].map((occurrences) => {
      const loaded = recurring(occurrences);
      return [loaded.isExpired(), loaded.isActive()];
    });
    expect(states).toEqual([
      [false, true],
      [false, false],
      [true, false],
      [true, false],
    ]);
    const { recurrence, recur_pattern } = recurring('');
    expect([recurrence?.getPattern(), recurrence?.duration, recur_pattern]).toEqual(['N-2-5-FRI', 600, 'N-2-5-FRI']);
  });

  test('goes into a request in the form in which it was set', () => {
    const parameters = (made: CConferenceTime) => {
      const request = {};
      made.getSchedParams(request);
      return request;
    };
    const dated = new CConferenceTime();
    dated.setTime(new Date(2024, 2, 9, 14, 5), new Date(2024, 2, 10, 3), 'date');
    expect(parameters(dated)).toEqual({
      timezone: '',
      ...{ start_year: 2024, start_month: 3, start_day: 9, start_hour: 14, start_min: 5, start_second: 0 },
      ...{ end_year: 2024, end_month: 3, end_day: 10, end_hour: 3, end_min: 0, end_second: 0 },
    });
    expect(parameters(new CConferenceTime())).toEqual({ timezone: '', start_utc: '', end_utc: '' });
    expect(parameters(time('ntp', 0, 1))).toMatchObject({ start_ntp: NOW + 2_208_988_800 });
  });

  test('is read as a calendar date, too', () => {
    const date = '<year>2024</year><month>3</month><day>9</day><hour>14</hour><minute>5</minute><second>7</second>';
    const loaded = new CConferenceTime();
    const start = { $attr: { name: 'start', utc: '5' }, timezone: { $text: 'x' } };
    loaded.loadFromXml({ time: [start, { $attr: { name: 'end' } }] });
    expect([loaded.start_utc, loaded.end_utc, loaded.start_time]).toEqual([5, 0, undefined]);
    const whole = new CConference(server);
    const window = `<time name="start"><timezone/>${date}</time><time name="end">${date}</time>`;
    whole.loadFromXML(`<conference id="c1">${window}</conference>`);
    expect(whole.time.start_time).toEqual(new Date(2024, 2, 9, 14, 5, 7));
  });
});
