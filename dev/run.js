// Runs a TypeScript program of this folder under Node.js: node dev/run.js dev/start.ts [arguments]
import { basename, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import { COMMON } from './build.js';

const [, , source, ...rest] = process.argv;
const outfile = resolve('.build', `${basename(source, '.ts')}.js`);
await build({ ...COMMON, entryPoints: [source], outfile, format: 'esm', platform: 'node', packages: 'external' });
process.argv = [process.argv[0], outfile, ...rest];
await import(pathToFileURL(outfile).href);
