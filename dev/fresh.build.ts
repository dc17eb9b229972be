import { mkdirSync, renameSync } from 'node:fs';
import { build } from 'esbuild';
import { COMMON } from './build.js';

export const SCRIPT = '.build/middlewareForTests.cjs';

/** Before all tests: puts the middleware into one script, which a test can run as often as it starts a phone. */
export default async function setup(): Promise<void> {
  mkdirSync('.build', { recursive: true });
  const outfile = `${SCRIPT}.${process.pid}`;
  await build({
    ...COMMON,
    entryPoints: ['dev/fresh.modules.ts'],
    outfile,
    format: 'cjs',
    platform: 'node',
    external: ['undici', 'node-sqlite3-wasm', '@xmldom/xmldom', 'tough-cookie', 'fetch-cookie', 'entities', 'parse5'],
    sourcemap: 'inline',
    sourcesContent: false,
  });
  // Other runs may be reading it.
  renameSync(outfile, SCRIPT);
}
