import { mkdirSync, renameSync } from 'node:fs';
import { bundle } from '../bundle.js';

export const SCRIPT = '.build/middlewareForTests.cjs';

/** Before all tests: puts the middleware into one script, which a test can run as often as it starts a phone. */
export default async function setup(): Promise<void> {
  mkdirSync('.build', { recursive: true });
  const file = `${SCRIPT}.${process.pid}`;
  await bundle({
    input: 'dev/fresh/modules.ts',
    platform: 'node',
    output: { file, format: 'cjs', sourcemap: 'inline' },
  });
  // Another test run may be reading the script.
  renameSync(file, SCRIPT);
}
