import { digits } from '../dates';
import { MASK } from '../secrets';

/** The bare texts among a message's arguments that the log may not show as they are, by position. */
const HIDDEN: Record<string, { readonly position: number; readonly show: (text: string) => string }> = {
  AddIM: { position: 5, show: beginning },
  AddDeferredEvent: { position: 8, show: beginning },
  SetVideoProfile: { position: 3, show: () => `password=${MASK}` },
};

/** A message's arguments as a log line may show them. */
export function describeArguments(name: string, args: readonly unknown[]): string {
  const hidden = Object.hasOwn(HIDDEN, name) ? HIDDEN[name] : undefined;
  return args
    .map((arg, position) => {
      const text = typeof arg === 'object' ? JSON.stringify(arg) : String(arg);
      return position === hidden?.position ? hidden.show(text) : text;
    })
    .join(',');
}

/** The first characters of a message's text, up to the first one that takes two code units. */
function beginning(text: string): string {
  const plain = text.split(/[\ud800-\udbff]/, 1)[0];
  return plain ? `${plain.slice(0, 5)},...` : '';
}

const MESSAGE = /message=([^&]+)/;

/** Cuts the message texts in a command's form to their first five characters. */
export function cutMessages(text: string): string {
  if (!/[& ]message=/.test(text)) return text;
  const start = MESSAGE.exec(text)?.[1]?.slice(0, 5);
  return start === undefined ? text : text.replace(/message=[^&]*/g, () => `message=${start}...`);
}

/** Writes a time such as "3/7 09:05:02.045". */
export function localTime(date: Date): string {
  const time = `${digits(date.getHours())}:${digits(date.getMinutes())}:${digits(date.getSeconds())}`;
  return `${date.getMonth() + 1}/${date.getDate()} ${time}.${digits(date.getMilliseconds(), 3)}`;
}

type Output = Pick<Console, 'log' | 'warn' | 'error' | 'info' | 'debug'>;

/** Where the platform has no console, or one that swallows everything, what is written there goes through `log`. */
export function lendConsole(log: (line: string) => void): void {
  const platform = globalThis as { console?: Output & { isNullLog?: boolean } };
  if (platform.console && !platform.console.isNullLog) return;
  let writing = false;
  const write = (...values: unknown[]) => {
    // `log` may itself write to the console, which would never end.
    if (writing) return;
    writing = true;
    log(values.join(' '));
    writing = false;
  };
  platform.console = { log: write, warn: write, error: write, info: write, debug: write };
}
