import type { LogOptions } from '../infrastructure/logging';
import { browser } from '../infrastructure/utils';
import { capitalizeWords } from '../infrastructure/utils/string';
import { platform } from '../platform';

export interface ConnectionMode {
  zuk: boolean;
  qad: boolean;
}

/** The configuration parameters that have a known type; components may set others. */
export interface Parameters {
  connectionMode: ConnectionMode;
  lang: string;
  /** Set, with any text, when the stored tables are to be purged instead of read. */
  purgeStorage: string | undefined;
  serverUrl: string;
  ajaxLoggerUrl: string;
  logger: LogOptions;
  [other: string]: unknown;
}

interface Configuration {
  readonly start: Record<string, string>;
  readonly parameters: Parameters;
}

let configuration: Configuration | undefined;

/** Reads the parameters in the start address. This happens once, when the first one is asked for. */
function read(): Configuration {
  configuration ??= readStartParameters(browser.getUrlParams());
  return configuration;
}

export function getUrlVars(): Record<string, string> {
  return read().start;
}

export function getParam<K extends string>(name: K): K extends keyof Parameters ? Parameters[K] : unknown;
export function getParam(name: string): unknown {
  const { parameters } = read();
  return Object.hasOwn(parameters, name) ? parameters[name] : undefined;
}

export function setParam(name: string, value: unknown): void {
  const { parameters } = read();
  parameters[name] = value;
  if (name === 'zukOnly' && value) parameters.connectionMode = { zuk: true, qad: false };
  else if (name === 'qadOnly' && value) parameters.connectionMode = { zuk: false, qad: true };
}

export const capitalizeString = capitalizeWords;

export function isQtNavigator(): boolean {
  return platform().page.userAgent.includes(' Qt');
}

function readStartParameters(start: Record<string, string>): Configuration {
  const qadOnly = Number(start['qadOnly']) === 1;
  const zukOnly = Number(start['zukOnly']) === 1 && !qadOnly;
  const { lang = '', domain, delStorage, ajaxLogger } = start;
  const ajax = ajaxLogger === 'true';
  // The parameter is the collector's host name. "true" stands for one on this machine.
  const collector = ajaxLogger && !ajax ? ajaxLogger : '127.0.0.1';
  return {
    start,
    parameters: {
      connectionMode: { zuk: !qadOnly, qad: !zukOnly },
      lang,
      purgeStorage: delStorage || undefined,
      serverUrl: domain ? `https://${domain}` : '',
      ajaxLoggerUrl: `http://${collector}:5000/`,
      logger: {
        console: platform().page.userAgent.includes('iPad') ? ajax : start['consoleLogger'] !== 'false',
        popup: start['popupLogger'] === 'true',
        ajax,
        browser: start['browserLogger'] === 'true',
      },
    },
  };
}
