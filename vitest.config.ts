/*
 * Runs the tests of two folders after one setup; polls end before tests do.
 */
import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['web/src/**/*.test.ts', 'dev/**/*.test.ts'],
    globalSetup: 'dev/fresh/build.ts',
    testTimeout: 60_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 30_000 } },
  },
});
