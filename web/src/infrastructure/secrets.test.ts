/*
 * Checks what `maskText` leaves of a log line and `maskData` of an event's data, first for secrets
 * known by name, then for values handed over with `keepSecret` or `keepPassword`. Those two fill
 * maps that live as long as the module, and nothing here empties them. A value kept in one test is
 * therefore still masked in the tests after it, unless newer ones push it out.
 */
import { expect, test } from 'vitest';
import { slowdown } from '../../../dev/testing/times';
import { keepPassword, keepSecret, maskData, maskText } from './secrets';

// Each row holds a text and what is to be left of it. Some parts must stay: `pwd=` without a
// value, `sid=0`, `null`, and names that merely contain "sid", as in `callSid` and `inside`.
test.each([
  ['action=signin&password=se%20cret&x=1', 'action=signin&password=XXXXXX&x=1'],
  ["web_password=a;(b)%20'c&access_code=1;2&x=1&pwd=&y", 'web_password=XXXXXX&access_code=XXXXXX&x=1&pwd=&y'],
  ['index.html?qor_user=al&qor_pass=pw', 'index.html?qor_user=al&qor_pass=XXXXXX'],
  ['{"password":"a \\"b\\" c","n":1}', '{"password":"XXXXXX","n":1}'],
  ['{\\"pwd\\": \\"a b\\", \\"n\\": 1}', '{\\"pwd\\": \\"XXXXXX\\", \\"n\\": 1}'],
  [
    '{\\\\\\"pwd\\\\\\":\\\\\\"a\\\\\\",\\\\\\"n\\\\\\":1}',
    '{\\\\\\"pwd\\\\\\":\\\\\\"XXXXXX\\\\\\",\\\\\\"n\\\\\\":1}',
  ],
  [
    'u=https%3A%2F%2Fx%3Fpassword%3Da%26b&n=%22pwd%22%3A%22a',
    'u=https%3A%2F%2Fx%3Fpassword%3DXXXXXX&n=%22pwd%22%3AXXXXXX',
  ],
  ['<z:oldPassword a="1">x</z:oldPassword><b>1</b>', '<z:oldPassword a="1">XXXXXX</z:oldPassword><b>1</b>'],
  [
    '<pwd><![CDATA[a<b]]></pwd>&lt;pwd&gt;x&lt;/pwd&gt;<pwd></pwd>',
    '<pwd>XXXXXX</pwd>&lt;pwd&gt;XXXXXX&lt;/pwd&gt;<pwd></pwd>',
  ],
  [
    '<x:pwd>a</b</x:pwd>&lt;pwd&gt;a&amp;lt;/b</pwd>&lt;/pwd&gt;<pwd>a&lt;/pwd&gt;<\\/pwd>',
    '<x:pwd>XXXXXX</x:pwd>&lt;pwd&gt;XXXXXX&lt;/pwd&gt;<pwd>XXXXXX<\\/pwd>',
  ],
  [
    '<fwSessionId>a1</fwSessionId>{"fwSessionId":"a1","sid":"a1"} USER_INFOS.sid : a1, sid=0&sid=a1 %22sid%22%3A%22a1',
    '<fwSessionId>XXXXXX</fwSessionId>{"fwSessionId":"XXXXXX","sid":"XXXXXX"} USER_INFOS.sid : XXXXXX, sid=0&sid=XXXXXX %22sid%22%3AXXXXXX',
  ],
  ['{"callSid":"c1"} inside: 1', '{"callSid":"c1"} inside: 1'],
  ['Authorization: Basic YWxpY2U6cHc=', 'Authorization: XXXXXX'],
  ['Cookie: a=b; sid=c\nX: 1', 'Cookie: XXXXXX\nX: 1'],
  ['{"set-cookie":["sid=a; Path=/"],"n":1}', '{"set-cookie":[XXXXXX],"n":1}'],
  ['external_auth_cookie=KVUCSSO%3Dabc&a=1', 'external_auth_cookie=XXXXXX&a=1'],
  ['{"password":null,"access_code":1234}', '{"password":null,"access_code":XXXXXX}'],
  [
    '<sendDtmfRequest><callRef>1</callRef><number>12#</number>',
    '<sendDtmfRequest><callRef>1</callRef><number>XXXXXX</number>',
  ],
  ['/c1/sendDtmf {"deviceId":"d1","number":"*1"}', '/c1/sendDtmf {"deviceId":"d1","number":"XXXXXX"}'],
  ['the password is wrong', 'the password is wrong'],
])('%s is logged without its secret', (text, masked) => {
  expect(maskText(text)).toBe(masked);
});

// Each piece holds a beginning that the patterns look for. A pattern that read on to the end of
// the text from every such beginning would need time that grows with the square of the length.
test.each([
  'password ',
  '<password>',
  '&lt;pwd ',
  'password="',
  'password\\\\',
  'cookie:\n',
  'pwd%22',
  'basic a',
  'sendDtmf number ',
])('a huge text of %j is read in no time', (piece) => {
  const mask = (text: string) => {
    // `maskText` remembers the latest text, and would only give its answer again.
    maskText('');
    maskText(text);
  };
  expect(slowdown(mask, piece, 100_000)).toBeLessThan(30);
  // Here the piece stands once in front, so a secret that has begun may run on through one long
  // row of letters.
  expect(slowdown((text) => mask(piece + text), 'a', 1_000_000)).toBeLessThan(30);
});

test('a live secret is masked by its value, wherever it stands and however it is written', () => {
  keepSecret('sid/4711=abc');
  expect(maskText('fwSessionId sid/4711=abc, url ?s=sid%2F4711%3Dabc')).toBe('fwSessionId XXXXXX, url ?s=XXXXXX');
  expect(maskData({ sessionId: 'sid/4711=abc', list: [{ sipSessionId: 'sip1' }] })).toEqual({
    sessionId: 'XXXXXX',
    list: [{ sipSessionId: 'sip1' }],
  });
  // A session id that becomes known only after the line was masked for the first time.
  const line = maskText('the id sid-4712');
  // Keeping a value also clears the remembered text; otherwise `maskText` would take the line for
  // one already masked and return it unchanged.
  keepSecret('sid-4712');
  expect(maskText(line)).toBe('the id XXXXXX');
});

test('a session id with special characters is masked in its escaped forms too', () => {
  const id = 'a"b&c<d\\e';
  keepSecret(id);
  const forms = [id, 'a"b&amp;c&lt;d\\e', 'a&quot;b&amp;c&lt;d\\e', JSON.stringify(id), encodeURIComponent(id)];
  // Ten texts: five writings of the id, and each again as a JSON string. The pattern below allows
  // quotes and backslashes at the ends, since `JSON.stringify` puts them there.
  for (const text of [...forms, ...forms.map((form) => JSON.stringify(form))]) {
    expect(maskText(text)).toMatch(/^[\\"]*XXXXXX[\\"]*$/);
  }
});

// `Tulip77` and `xTulip7` stay, since only whole words count, but the "n" before the last `Tulip7`
// belongs to an escape. The last row needs the order in `maskText`: were the word `password`
// masked first, the tag would lose its name and `another` would stay readable.
test.each([
  ['Tulip7', 'the password Tulip7 is wrong', 'the password XXXXXX is wrong'],
  ['Tulip7', 'Tulip7, Tulip77, xTulip7 and\\nTulip7', 'XXXXXX, Tulip77, xTulip7 and\\nXXXXXX'],
  ['my "big" tulip', 'password: my "big" tulip!', 'password: XXXXXX!'],
  ['a&b(c)', JSON.stringify({ text: 'no a&b(c)', xml: 'no a&amp;b(c)' }), '{"text":"no XXXXXX","xml":"no XXXXXX"}'],
  ['password', '<password>another</password>', '<XXXXXX>XXXXXX</XXXXXX>'],
])('the password %j is masked by its value in log lines', (password, text, masked) => {
  keepPassword(password);
  expect(maskText(text)).toBe(masked);
});

test('a password stays in the data of an event, but for the comment, and outlasts many sessions', () => {
  keepPassword('berta');
  // No more than 16 session ids are kept, here `session 84` to `session 99`. Passwords are counted
  // apart, so `berta` is not pushed out.
  for (let count = 0; count < 100; count++) keepSecret(`session ${count}`);
  const error = { comment: 'berta is wrong', name: 'berta', server: 'berta.example.com' };
  expect(maskData(error)).toEqual({ ...error, comment: 'XXXXXX is wrong' });
  expect(maskText(JSON.stringify(error))).not.toContain('berta');
});

test('message texts and key tones are cut in the log only', () => {
  const parameters = { password: 'pw', im: 'hello world', dtmfInfo: '1' };
  expect(maskData(parameters)).toEqual({ password: 'XXXXXX', im: 'hello world', dtmfInfo: '1' });
  expect(maskData(parameters, true)).toEqual({ password: 'XXXXXX', im: 'hello...', dtmfInfo: 'XXXXXX' });
});
