import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { resolve } from 'node:path';
import { Script } from 'node:vm';
import { SCRIPT } from './build';

export type Modules = typeof import('./modules');

const TIMERS = ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] as const;
/** What the modules run later with. */
export type Timers = Pick<typeof globalThis, (typeof TIMERS)[number]>;

type Run = (exports: object, module: { exports: Modules }, require: NodeJS.Require, ...timers: unknown[]) => void;

let run: Run | undefined;

/** The middleware's modules as a new process has them: nothing is shared with the test or with another phone. */
export function freshModules(timers: Timers = globalThis): Modules {
  const filename = resolve(SCRIPT);
  run ??= new Script(`(function (exports, module, require, ${TIMERS}) {${readFileSync(filename, 'utf8')}\n})`, {
    filename,
  }).runInThisContext() as Run;
  const module = { exports: {} as Modules };
  run(module.exports, module, createRequire(filename), ...TIMERS.map((name) => timers[name]));
  return module.exports;
}
