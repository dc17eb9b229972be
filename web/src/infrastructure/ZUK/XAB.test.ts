/*
 * Checks which lines reach the log: their order, where writing stops, how secrets are masked and
 * how deep nesting may go. Each test starts a fresh log and reads the lines back from its host.
 */
import { expect, test } from 'vitest';
import { startLog } from '../../../../dev/testing/platform';
import { guard } from '../operation';
import { XAB } from './XAB';

class Device {
  id = 7;
  password = 'pw';
  ring() {}
  readonly leg = { state: 'ACTIVE' };
  readonly act = () => {};
  /**
   * An empty member ends the record, so the member after it gets no line.
   */
  readonly none = '';
  readonly after = 1;
}

test('texts are written as they are, records member by member up to the first empty one, without secrets', async () => {
  const { host } = await startLog();
  XAB.log('a', new Device(), 0, 'b');
  expect(host.log.map((line) => line.slice(26))).toEqual([
    'DEBUG. - ZUKProtocol - a',
    'DEBUG. - ZUKProtocol - OBJECT: Device',
    'DEBUG. - ZUKProtocol - key: id ,value: 7',
    'DEBUG. - ZUKProtocol - key: password ,value: XXXXXX',
    'DEBUG. - ZUKProtocol - OBJECT: Object',
    'DEBUG. - ZUKProtocol - key: state ,value: ACTIVE',
    'DEBUG. - ZUKProtocol - key: act ,function()',
  ]);
  expect(guard({}, 'getBuddies', () => XAB.getFunctionName())()).toBe('getBuddies');
});

test('a record that holds itself ends, and one that fails stops nobody', async () => {
  const { host } = await startLog();
  const before = host.log.length;
  const record: Record<string, unknown> = {};
  record['self'] = record;
  XAB.log(record);
  // Calls pass while the counter reads 0 to 5, which gives six OBJECT lines; the seventh call sees
  // 6 and returns.
  expect(host.log.length - before).toBe(6);
  const failing = Object.defineProperty({}, 'x', {
    enumerable: true,
    get() {
      throw new Error('no');
    },
  });
  XAB.log(failing);
  // The getter threw halfway, yet the counter must be back at 0, or repeated failures would use up
  // the allowed depth and silence the log.
  expect(XAB.logNbCall).toBe(0);
});
