/**
 * One program serves several front ends. What differs between them is data: code asks for a trait, never for a name.
 * A new difference is a new trait here, with a line on what it means.
 */
export interface FrontEnd {
  /** The date stands in front of a log line. */
  readonly datedLog: boolean;
  /** Log lines go to the console in styled segments: always, or in the logger's debug mode only. */
  readonly styledLog?: 'always' | 'debug';
  /** The host's log takes the bridge's answer form. */
  readonly logByCall?: boolean;
  /** A failing event subscriber is logged and the others still run. */
  readonly hidesSubscriberFailures: boolean;
  /** Seconds between two requests that hold the web-service session open. */
  readonly keepAlivePeriod: number;
}

const COMMON: FrontEnd = { datedLog: true, hidesSubscriberFailures: true, keepAlivePeriod: 120 };

const FRONT_ENDS: Record<string, FrontEnd> = {
  ui_android: COMMON,
  ui_qt: { ...COMMON, datedLog: false, styledLog: 'debug' },
  ui_ipad: { ...COMMON, datedLog: false, logByCall: true },
  ui_desktop: { ...COMMON, styledLog: 'always' },
  ui_web: { ...COMMON, hidesSubscriberFailures: false },
  ui_web_mw: COMMON,
  ui_qort: { ...COMMON, keepAlivePeriod: 900 },
  ui_entry: COMMON,
  ui_TEMPLATE: COMMON,
  ui_test: { ...COMMON, hidesSubscriberFailures: false },
  ui_test_web: { ...COMMON, hidesSubscriberFailures: false },
};

export function frontEnd(applicationType: string | undefined): FrontEnd {
  return (applicationType !== undefined && FRONT_ENDS[applicationType]) || COMMON;
}
