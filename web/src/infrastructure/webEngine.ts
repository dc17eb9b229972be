import { platform } from '../platform';

/** Whether the web view's engine is like Chrome's, in which an answer that the page mayn't read looks like a failure. */
export function isBlink(userAgent: string = platform().page.userAgent): boolean {
  return /\bChrom(?:e|ium)\//.test(userAgent) && !/\bEdge\//.test(userAgent);
}

/** Flags for the engine that runs the page. All are false under Node.js. */
export function browserInfos(userAgent: string = platform().page.userAgent) {
  const isOpera = /\b(?:OPR|Opera)\//.test(userAgent);
  return {
    isOpera,
    isFirefox: /\bFirefox\//.test(userAgent),
    isSafari: /\bSafari\//.test(userAgent) && !/\bChrom(?:e|ium)\//.test(userAgent),
    isIE: /\b(?:MSIE|Trident)\b/.test(userAgent),
    isEdge: /\bEdge\//.test(userAgent),
    isChrome: isBlink(userAgent) && !isOpera,
    isBlink: isBlink(userAgent),
  };
}
