// Makes web/middleware.js: one classic script, so that the start document also loads from the app's own files.
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';

// The host name under which the company's servers name their XML schemas.
const authority = process.env.NAMESPACE_AUTHORITY ?? 'uc.example.com';

export const COMMON = {
  bundle: true,
  target: 'es2022',
  keepNames: true,
  logLevel: 'warning',
  define: { NAMESPACE_AUTHORITY: JSON.stringify(authority) },
};

export function buildWeb(outfile = 'web/middleware.js') {
  return build({ ...COMMON, entryPoints: ['web/src/ui_android/main.ts'], outfile, format: 'iife', minify: true });
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await buildWeb();
