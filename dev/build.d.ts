/*
 * Types the bundling functions for callers written in TypeScript.
 */
import type { BuildOptions } from 'rolldown';

export function bundle(options: BuildOptions): Promise<unknown>;
export function buildWeb(): Promise<unknown>;
