import { build } from 'rolldown';

// The host name that the names of the servers' XML schemas contain. Without the variable the source's default holds.
const { NAMESPACE_AUTHORITY } = process.env;

/** Puts a program of this folder, or the middleware, into one file. */
export function bundle({ output, ...options }) {
  return build({
    // For Node.js, packages stay outside the file, but for the build's own helpers.
    external: options.platform === 'node' ? /^(?!@oxc-project)[\w@]/ : [],
    tsconfig: 'tsconfig.json',
    logLevel: 'warn',
    // The oldest web view that the middleware works in has all of ES2022 (README.md). tsconfig.json refuses what is newer.
    transform: {
      target: 'es2022',
      define: NAMESPACE_AUTHORITY ? { NAMESPACE_AUTHORITY: JSON.stringify(NAMESPACE_AUTHORITY) } : {},
    },
    ...options,
    output: { codeSplitting: false, strict: true, ...output },
  });
}

/** Makes middleware.js in a folder: one classic script, so that the start document also loads from the app's own files. */
export function buildWeb(folder) {
  return bundle({
    input: 'web/src/ui_android/main.ts',
    platform: 'browser',
    output: {
      file: `${folder}/middleware.js`,
      format: 'iife',
      comments: { annotation: false },
      // Classes keep their names, since log lines show them.
      minify: {
        compress: { target: 'es2022' },
        mangle: { toplevel: true, keepNames: { class: true, function: false } },
      },
      // For reading the stacks in error logs. The script doesn't name the source map, and the app doesn't carry it.
      sourcemap: 'hidden',
    },
  });
}
