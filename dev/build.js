// Makes web/middleware.js: one classic script, so that the start document also loads from the app's own files.
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';

// The host name under which the company's servers name their XML schemas; without it the source's own holds.
const { NAMESPACE_AUTHORITY } = process.env;

export const COMMON = {
  bundle: true,
  target: 'es2022',
  keepNames: true,
  logLevel: 'warning',
  define: NAMESPACE_AUTHORITY ? { NAMESPACE_AUTHORITY: JSON.stringify(NAMESPACE_AUTHORITY) } : {},
};

export function buildWeb() {
  return build({
    ...COMMON,
    entryPoints: ['web/src/ui_android/main.ts'],
    outfile: 'web/middleware.js',
    format: 'iife',
    minify: true,
    // The oldest web view that the middleware works in. tsconfig.json refuses what the language got later.
    target: 'chrome94',
    // Beside the build, for reading the stacks in error logs; the script doesn't name it, and the app doesn't carry it.
    sourcemap: 'external',
  });
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await buildWeb();
