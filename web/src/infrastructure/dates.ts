/** Date texts. All take the phone's local time. */

export const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'] as const;

export function digits(value: number, count = 2): string {
  return String(value).padStart(count, '0');
}

/** Writes a date such as 2016/09/13 14:02:03. */
export function toSeconds(date: Date): string {
  const day = `${digits(date.getFullYear(), 4)}/${digits(date.getMonth() + 1)}/${digits(date.getDate())}`;
  return `${day} ${digits(date.getHours())}:${digits(date.getMinutes())}:${digits(date.getSeconds())}`;
}

let lastSecond = 0;
let lastText = '';

/** Writes a time such as 2016/09/13 14:02:03.045. Log lines come in bursts: the text of a second is kept for the next one. */
export function toMilliseconds(time: number): string {
  const second = Math.floor(time / 1000);
  if (second !== lastSecond) {
    lastSecond = second;
    lastText = toSeconds(new Date(time));
  }
  return `${lastText}.${digits(time - second * 1000, 3)}`;
}

/** Milliseconds since 1970 of an ISO 8601 or RFC 822 text; 0 when it tells no time. */
export function readTime(text: string | undefined): number {
  return Date.parse(text ?? '') || 0;
}

/** The time from which the history is asked for: on 13 September 2016-09-12T00:00:00.000Z, whatever the phone's time zone. */
export function yesterdayAtMidnight(): string {
  const day = new Date();
  day.setDate(day.getDate() - 1);
  return `${digits(day.getFullYear(), 4)}-${digits(day.getMonth() + 1)}-${digits(day.getDate())}T00:00:00.000Z`;
}
