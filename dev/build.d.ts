import type { BuildOptions } from 'esbuild';

export const COMMON: BuildOptions;
export function buildWeb(): Promise<unknown>;
