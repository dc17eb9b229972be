import { defineConfig } from 'vitest/config';

export default defineConfig({
  // As the app's script is built: class names stay.
  esbuild: { target: 'es2022', keepNames: true },
  test: {
    include: ['web/src/**/*.test.ts', 'dev/**/*.test.ts'],
    globalSetup: 'dev/fresh.build.ts',
    testTimeout: 20_000,
    hookTimeout: 60_000,
  },
});
