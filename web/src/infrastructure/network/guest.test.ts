/*
 * Plays a guest's way into a conference against a simulated session server. Each test prepares
 * answers by command name, lets the guest join, and then compares the order and fields of the
 * commands sent with the events told to the front end. Answers must be set before join, since join
 * itself lets three seconds pass.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Session, startSession, wait } from '../../../../dev/testing/session';

let session: Session['session'];
let server: Session['server'];
let told: Session['told'];

beforeEach(async () => {
  ({ session, server, told } = await startSession());
});
afterEach(() => vi.useRealTimers());

/**
 * With this answer to 'display' a guest goes straight to 'conference1'. Without it, the page tests
 * below go through 'conference' first.
 */
const withFix = () => session.answer('display', '{"fixes":{"31693":1}}');
const join = (more = {}) => {
  server.logIn('Bob B', null, { accessCode: 1234, ...more });
  wait(3);
};
const actions = () => session.commands.map(({ action }) => action);
/**
 * Two alerts, the first tag in mixed case. The code follows the first one: 'who knows' gives 1
 * although the second says 'has ended'.
 */
const page = (alert: string) => `<p><SPAN class="alert">Sorry: ${alert}</span><span class="alert">has ended</span>`;

test('a guest joins the conference, then signs in; a repair joins again without a call', async () => {
  withFix();
  session.answer('conference1', 'TEXT_OPENING_PRODUCT');
  const picture = new Blob(['x']);
  join({ phone: '+331', webPassword: 'w', webRTCFlag: true, LANisUsed: true });
  expect(actions()).toEqual(['display', 'conference1', 'signin', 'open_server_interface']);
  expect(session.commands[1]?.request.body).toBe(
    'output_mode=text%2Fxml&handler=confhandler&ui=zuk&lang=ENG-US&username=Bob%20B&password=&access_code=1234&dial=1' +
      '&phone=%2B331&web_password=w&video_client_enabled=true&output=xml&join_mode=0&use_computer_audio=true' +
      '&accept_pez=true&use_computer_video=true&enable_webrtc_compatibility=true',
  );
  expect(session.commands[2]?.request.body).toBe('action=signin&userid=Bob%20B&password=');
  expect(told).toEqual([['onLogin', false]]);

  session.pipe?.cut();
  // The first repair waits 5 s, so 7 s leaves room for its commands. The 'display' among them is
  // the probe for a living server.
  wait(7);
  expect(actions().slice(4)).toEqual(['display', 'conference1', 'signin', 'open_server_interface']);
  // The phone was dialled at the first join. A repair sends dial 0 and an empty phone, so that the
  // guest isn't called twice, but keeps the web password.
  expect(session.commands[5]?.fields).toMatchObject({ dial: '0', phone: '', web_password: 'w' });

  // The fixes are known by now, so command 8 is 'conference1' itself. With a file among the fields
  // the body has named parts instead of pairs joined by '&'.
  join({ avatarFile: picture, avatarLink: 'http://a' });
  expect(session.commands[8]?.request.body).toMatch(
    /name="video_client_enabled".*"output".*"avatar_file".*"avatar_link"/s,
  );
});

test("a guest's session that the server ends is not repaired, and a forced reconnection is a user's", () => {
  withFix();
  session.answer('conference1', 'TEXT_OPENING_PRODUCT');
  join();
  told.length = 0;
  session.push('EndSession', 'conference_over');
  // Far longer than the longest repair delay of 20 s, so a repair would have shown up as a second
  // 'signin'.
  wait(100);
  expect(told.map(([, reason]) => reason)).toEqual([
    'attempting_reconnect',
    'eventPipe_Manualy_Stopped',
    'no repair in anonymous mode when end session occured',
    'conference_over',
  ]);
  expect(session.count('signin')).toBe(1);
  server.forceReconnect();
  wait(1);
  // This sign-in carries a token and no userid, unlike the guest's own.
  expect(session.commands.at(-2)?.fields).toEqual({ action: 'signin', external_auth_cookie: 'KVUCSSO=sid-4711' });
});

// Each row gives a name, the answers to prepare, the commands expected after 'display', and the
// code told. A code from the server stays a text, while 1 and 0 are numbers.
test.each<[string, () => void, string[], unknown]>([
  ['an XML error', () => session.answer('conference1', '<message type="error" code="4009"/>'), ['conference1'], '4009'],
  ['an answer that says nothing', () => session.answer('conference1', '<x/>'), ['conference1'], 1],
  ['a failed request', () => session.answer('conference1', (_command, reply) => reply.send(500)), ['conference1'], 0],
  [
    'a failed session sign-in',
    () => {
      session.answer('conference1', 'TEXT_OPENING_PRODUCT');
      // The refusal comes as an ordinary answer. Commands.send knows it by its opening words and
      // reports a failure with an empty text.
      session.answer('signin', 'SIP/2.0 400 Bad SIP');
    },
    ['conference1', 'signin'],
    0,
  ],
])('%s ends the sign-in with a code', (_name, prepare, expected, code) => {
  withFix();
  prepare();
  join();
  expect([actions().slice(1), told]).toEqual([expected, [['onLoginError', 'anon_login_failed', code]]]);
});

// The question how to join leads on to 'conference1', whereas an alert page ends the attempt at
// 'conference'.
test.each<[string, string, unknown]>([
  ['How do you want to join the conference?', 'conference1', 1],
  [page('the conference has ended'), 'conference', '1007'],
  [page('your conference is locked and has not yet begun'), 'conference', '1006'],
  [page('who knows'), 'conference', 1],
])('a server without the fix answers in pages: %s', (answer, last, code) => {
  session.answer('display', 'no JSON');
  session.answer('conference', answer);
  join();
  expect([actions().at(-1), told]).toEqual([last, [['onLoginError', 'anon_login_failed', code]]]);
});

test('the server is asked for its fixes once for each guest', () => {
  session.answer('display', '');
  join({ phone: '1' });
  join({ phone: '1' });
  expect(actions()).toEqual(['display', 'conference1', 'conference1']);
  // A new user forgets the fixes, so the next join asks again. The second join above did not.
  server.user.replace();
  join({ phone: '1' });
  expect(actions().slice(3)).toEqual(['display', 'conference1']);
});
