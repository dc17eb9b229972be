import type { Platform } from './types';

export type * from './types';

let current: Platform | undefined;

/** The way in chooses the platform, before anything else runs. */
export function usePlatform(platform: Platform): void {
  current = platform;
}

export function platform(): Platform {
  if (!current) throw new Error('No platform has been chosen: call usePlatform first');
  return current;
}
