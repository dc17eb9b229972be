// Makes web/middleware.js: one classic script, so that the start document also loads from the app's own files.
import { build } from 'esbuild';

export const COMMON = { bundle: true, target: 'es2022', keepNames: true, logLevel: 'warning' };

export function buildWeb(outfile = 'web/middleware.js') {
  return build({ ...COMMON, entryPoints: ['web/src/ui_android/main.ts'], outfile, format: 'iife', minify: true });
}

if (import.meta.url === `file://${process.argv[1]}`) await buildWeb();
