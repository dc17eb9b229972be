import { type LogText, logger } from '../logging';
import { maskData } from '../secrets';

const DEEPEST = 5;

/** The log of the web-service modules. It works from the start and never fails towards its caller. */
export const XAB = {
  logNbCall: 0,

  /** One line for each value, up to the first empty one. A record is written member by member, a function makes its line. */
  log(...values: unknown[]): void {
    if (XAB.logNbCall > DEEPEST) return;
    XAB.logNbCall++;
    try {
      for (const value of values) {
        if (!value) return;
        if (typeof value === 'object') logRecord(value);
        else if (typeof value === 'function') write(() => String(value()));
        else write(String(value));
      }
    } catch {
      // A log line must not stop the work that it tells of.
    } finally {
      XAB.logNbCall--;
    }
  },

  getFunctionName(): string {
    return logger.getFunctionName();
  },
};

function logRecord(record: object): void {
  write(`OBJECT: ${record.constructor?.name ?? 'Object'}`);
  for (const [key, value] of Object.entries(record)) {
    if (!value) return;
    if (typeof value === 'function') write(`key: ${key} ,function()`);
    else if (typeof value === 'object') XAB.log(value);
    else write(`key: ${key} ,value: ${(maskData({ [key]: value }, true) as Record<string, unknown>)[key]}`);
  }
}

function write(line: LogText): void {
  logger.debug(logger.Category.zukProtocol, line);
}
