// Runs a TypeScript program of this folder under Node.js: node dev/run.js dev/start.ts [arguments]
import { basename, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { bundle } from './bundle.js';

const [, , source, ...rest] = process.argv;
const file = resolve('.build', `${basename(source, '.ts')}.js`);
await bundle({ input: source, platform: 'node', output: { file, format: 'esm' } });
process.argv = [process.argv[0], file, ...rest];
await import(pathToFileURL(file).href);
