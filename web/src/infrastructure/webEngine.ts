import { platform } from '../platform';

/** Whether the engine is Chrome's, a web view of it included. An old Edge only says so. */
export function isChrome(userAgent: string = platform().page.userAgent): boolean {
  return /\bChrom(?:e|ium)\//.test(userAgent) && !/\bEdge\//.test(userAgent);
}
