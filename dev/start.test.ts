import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';

/** When the app's own script was built, if it has been. */
const built = () => statSync('web/middleware.js', { throwIfNoEntry: false })?.mtimeMs;

test('npm start shows a call where nobody is at a terminal, logs out at a signal, and leaves the app its build', async () => {
  const before = built();
  const npm = spawn('npm', ['start'], { stdio: ['ignore', 'pipe', 'inherit'], detached: true });
  let output = '';
  npm.stdout.on('data', (piece) => {
    output += piece;
  });
  const ended = once(npm, 'close');
  onTestFinished(() => {
    try {
      process.kill(-(npm.pid as number), 'SIGKILL');
    } catch {
      // All processes have ended, as they should.
    }
  });
  await expect.poll(() => output, { timeout: 60_000 }).toContain('onComMg_newCommunication');
  npm.kill('SIGTERM');
  // The output ends with the last process that holds it.
  expect(await ended).toEqual([0, null]);
  const lines = output.trimEnd().split('\n');
  expect(lines.at(-1)).toContain('onConnectionMgr_Disconnect {"cause":"LOGOUT"');
  // Only for a terminal are lines cut.
  expect(lines.find((line) => line.includes('onConnectionMgr_ServersInfosLoaded'))).toMatch(/]}$/);
  expect(built()).toBe(before);
}, 120_000);
