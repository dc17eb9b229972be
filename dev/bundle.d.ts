/*
 * Gives TypeScript callers the types of bundle.js.
 */
import type { BuildOptions } from 'rolldown';

export function bundle(options: BuildOptions): Promise<unknown>;
export function buildWeb(folder: string): Promise<unknown>;
