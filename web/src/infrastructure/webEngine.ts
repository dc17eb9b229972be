import { platform } from '../platform';

/** Whether the web view's engine answers as Chrome does: an answer that the page may not read looks like a failure there. */
export function isChrome(userAgent: string = platform().page.userAgent): boolean {
  return /\bChrom(?:e|ium)\//.test(userAgent) && !/\bEdge\//.test(userAgent);
}

/** The engine that hosts the middleware, as flags. All are false where there is none. */
export function browserInfos(userAgent: string = platform().page.userAgent) {
  const isOpera = /\b(?:OPR|Opera)\//.test(userAgent);
  const isBlink = isChrome(userAgent);
  return {
    isOpera,
    isFirefox: /\bFirefox\//.test(userAgent),
    isSafari: /\bSafari\//.test(userAgent) && !/\bChrom(?:e|ium)\//.test(userAgent),
    isIE: /\b(?:MSIE|Trident)\b/.test(userAgent),
    isEdge: /\bEdge\//.test(userAgent),
    isChrome: isBlink && !isOpera,
    isBlink,
  };
}
