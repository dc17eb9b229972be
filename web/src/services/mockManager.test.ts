/*
 * Checks that a mock extended with a manager's methods logs a warning when one is called, in place
 * of running the real method.
 */
import { expect, test } from 'vitest';
import { startLog } from '../../../dev/testing/platform';
import { MockManagers } from './mockManager';

class Manager {
  createCall(): void {
    throw new Error('This is the real one');
  }
}

test('a mock can answer for the operations of a manager', async () => {
  const { host } = await startLog();
  // The root needs `setManagerReady`, because the mock's constructor calls it.
  const mock = MockManagers.extend('calls', { systemManager: { setManagerReady() {} } }, new Manager());
  (mock as unknown as Manager).createCall();
  expect(host.log).toEqual([expect.stringContaining('Manager  calls is a MOCK, can not call the method : createCall')]);
});
