import { expect, test } from 'vitest';
import { keepSecret, maskData, maskText } from './secrets';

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
  const start = performance.now();
  maskText(piece.repeat(1_000_000));
  maskText(piece + 'a'.repeat(10_000_000));
  expect(performance.now() - start).toBeLessThan(10_000);
});

test('a live secret is masked by its value, wherever it stands and however it is written', () => {
  keepSecret('sid/4711=abc');
  expect(maskText('fwSessionId sid/4711=abc, url ?s=sid%2F4711%3Dabc')).toBe('fwSessionId XXXXXX, url ?s=XXXXXX');
  expect(maskData({ sessionId: 'sid/4711=abc', list: [{ sipSessionId: 'sip1' }] })).toEqual({
    sessionId: 'XXXXXX',
    list: [{ sipSessionId: 'sip1' }],
  });
});

test('message texts and key tones are cut in the log only', () => {
  const parameters = { password: 'pw', im: 'hello world', dtmfInfo: '1' };
  expect(maskData(parameters)).toEqual({ password: 'XXXXXX', im: 'hello world', dtmfInfo: '1' });
  expect(maskData(parameters, true)).toEqual({ password: 'XXXXXX', im: 'hello...', dtmfInfo: 'XXXXXX' });
});
