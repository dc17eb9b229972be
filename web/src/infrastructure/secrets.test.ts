import { expect, test } from 'vitest';
import { keepSecret, maskData, maskText } from './secrets';

test.each([
  ['action=signin&password=se%20cret&x=1', 'action=signin&password=XXXXXX&x=1'],
  ['web_password=a;b', 'web_password=XXXXXX;b'],
  ['index.html?qor_user=al&qor_pass=pw', 'index.html?qor_user=al&qor_pass=XXXXXX'],
  ['{"password":"a \\"b\\" c","n":1}', '{"password":"XXXXXX","n":1}'],
  ['{\\"pwd\\": \\"a b\\", \\"n\\": 1}', '{\\"pwd\\": \\"XXXXXX\\", \\"n\\": 1}'],
  ['<z:oldPassword a="1">x</z:oldPassword>', '<z:oldPassword a="1">XXXXXX</z:oldPassword>'],
  ['Authorization: Basic YWxpY2U6cHc=', 'Authorization: XXXXXX XXXXXX'],
  ['external_auth_cookie=KVUCSSO%3Dabc&a=1', 'external_auth_cookie=XXXXXX&a=1'],
  ['{"password":null,"access_code":1234}', '{"password":null,"access_code":XXXXXX}'],
  ['the password is wrong', 'the password is wrong'],
])('%s is logged without its secret', (text, masked) => {
  expect(maskText(text)).toBe(masked);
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
