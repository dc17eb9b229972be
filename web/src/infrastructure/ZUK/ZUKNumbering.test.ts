import { beforeEach, expect, test, vi } from 'vitest';
import { serveContacts } from '../../../../dev/server/services/contacts';
import { PRIVATE, Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import { ZUKNumbering } from './ZUKNumbering';

let { services, core, asked } = {} as Services;
let numbering: ZUKNumbering;
let told: unknown[][];
const tell = (...args: unknown[]) => told.push(args);

beforeEach(async () => {
  ({ services, core, asked } = await startServices());
  serveContacts(services);
  numbering = core.getNumbering();
  told = [];
  return () => vi.useRealTimers();
});

test('a number is asked for once in each form, and a known one comes at once', async () => {
  const ask = () => {
    numbering.makeDialable('+4989', tell);
    numbering.makeCanonical('4989', true, tell);
    numbering.makeCanonical('4989', false, tell);
  };
  ask();
  await seconds(1);
  const numbers = [
    ['success', '0004989'],
    ['success', '+4989'],
    ['success', '+4989'],
  ];
  expect(told.splice(0)).toEqual(numbers);
  expect(asked()).toEqual([
    '<makeDialablePhoneNumberRequest><fwSessionId>SID</fwSessionId><phoneNumber>+4989</phoneNumber></makeDialablePhoneNumberRequest>',
    ...['true', 'false'].map(
      (prefix) =>
        `<makeCanonicalPhoneNumberRequest><fwSessionId>SID</fwSessionId><prefixPresent>${prefix}</prefixPresent><phoneNumber>4989</phoneNumber></makeCanonicalPhoneNumberRequest>`,
    ),
  ]);
  ask();
  expect(told.splice(0)).toEqual(numbers);
  numbering.makeCanonicalWithPattern('4989', true, 'E.164', tell);
  numbering.makeCanonicalWithPattern('4989', true, '', tell);
  await seconds(1);
  expect(told).toHaveLength(2);
  expect(asked().map((body) => /<prefixPresent>.*(?=<.makeC)/.exec(body)?.[0])).toEqual([
    '<prefixPresent>true</prefixPresent><phoneNumber>4989</phoneNumber><pattern>E.164</pattern>',
    '<prefixPresent>true</prefixPresent><phoneNumber>4989</phoneNumber>',
  ]);
});

test.each([undefined, '', 'OrigPart'])('%o is refused at once', (callee) => {
  numbering.makeDialable(callee, tell);
  numbering.makeCanonical(callee, true, tell);
  numbering.makeCanonicalWithPattern(callee, true, 'p', tell);
  // Where there is no numbering service every number is refused.
  new ZUKNumbering().makeDialable('+4989', tell);
  expect(told).toEqual(Array(4).fill(['error', '']));
});

test('failures and empty answers are asked again', async () => {
  numbering.makeDialable('$&x', tell);
  await seconds(1);
  expect(told.splice(0)).toEqual([
    [
      'ERROR_INVALID_NUMBER',
      '',
      {
        resultCode: 'ERROR_INVALID_NUMBER',
        cause: '',
        destinationType: '',
        comment: '$&x is no number: strPhoneNumber',
      },
    ],
  ]);
  services.soap('ZukNumbering', 'makeDialablePhoneNumber', undefined);
  for (let count = 0; count < 2; count++) {
    numbering.makeDialable('$&x', tell);
    await seconds(1);
  }
  expect(told).toEqual(Array(2).fill(['success', '']));
  expect(asked()).toHaveLength(3);
});

test('another user or another server begins anew', async () => {
  const ask = async () => {
    core.getNumbering().makeDialable('5001', tell);
    await seconds(1);
    return asked().filter((body) => body.includes('<phoneNumber>')).length;
  };
  expect([await ask(), await ask()]).toEqual([1, 0]);
  core.user.replace();
  expect([await ask(), await ask()]).toEqual([1, 0]);
  core.startLocators(PRIVATE, undefined, true);
  await seconds(1);
  expect(await ask()).toBe(0);
  core.startLocators('other.example.com');
  await seconds(1);
  expect(core.getNumbering()).not.toBe(numbering);
});

test('the dialing rule has what the server gives', async () => {
  numbering.getDialingRule(tell, 'r1');
  await seconds(1);
  services.soap('ZukNumbering', 'getDialingRule', undefined);
  numbering.getDialingRule(tell, 'r2');
  await seconds(1);
  services.soap('ZukNumbering', 'getDialingRule', new Refusal('ERROR_X', 'why'));
  numbering.getDialingRule(tell, 'r3');
  await seconds(1);
  expect(told).toStrictEqual([
    [
      {
        countryCode: '49',
        externalPrefix: '0',
        externalPrefixRule: {
          minNumberLength: '5',
          exceptions: [
            { begin: '89', length: '6' },
            { begin: '', length: '7' },
          ],
        },
      },
      undefined,
      'r1',
    ],
    [{ externalPrefixRule: {} }, undefined, 'r2'],
    [undefined, { resultCode: 'ERROR_X', comment: 'why' }, 'r3'],
  ]);
});
