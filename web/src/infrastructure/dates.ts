/** Date texts. All take the phone's local time. */

export const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'] as const;

export function digits(value: number, count = 2): string {
  return String(value).padStart(count, '0');
}

/** 2016/09/13 14:02:03 */
export function toSeconds(date: Date): string {
  const day = `${digits(date.getFullYear(), 4)}/${digits(date.getMonth() + 1)}/${digits(date.getDate())}`;
  return `${day} ${digits(date.getHours())}:${digits(date.getMinutes())}:${digits(date.getSeconds())}`;
}

let lastSecond = 0;
let lastText = '';

/** 2016/09/13 14:02:03.045 for a time in milliseconds. Log lines come in bursts: a second's text is made once. */
export function toMilliseconds(time: number): string {
  const second = Math.floor(time / 1000);
  if (second !== lastSecond) {
    lastSecond = second;
    lastText = toSeconds(new Date(time));
  }
  return `${lastText}.${digits(time - second * 1000, 3)}`;
}
