import { defineConfig } from 'vitest/config';

export default defineConfig({
  esbuild: { target: 'es2022', keepNames: true },
  test: {
    include: ['web/src/**/*.test.ts', 'dev/**/*.test.ts'],
    testTimeout: 20_000,
  },
});
