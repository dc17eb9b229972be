/*
 * Measures what mustn't take long. Only the processor's time counts, which other programs on the machine don't change, and
 * only beside another time of the same run: machines differ.
 */

const PARTS = 100;
/** Microseconds below which a time says nothing. */
const SHORTEST = 1000;

/**
 * How many times as long it takes to read a text of so many equal pieces as to read a hundred texts of a hundredth: a few times
 * where each piece is looked at once, a hundred times where each is compared with all others.
 */
export function slowdown(read: (text: string) => void, piece: string, count: number): number {
  const [part, whole] = [flat(piece.repeat(count / PARTS)), flat(piece.repeat(count))];
  const parts = timeOf(() => {
    for (let index = 0; index < PARTS; index++) read(part);
  });
  return timeOf(() => read(whole)) / Math.max(parts, SHORTEST);
}

/** The engine puts a repeated text together when its characters are first read. */
function flat(text: string): string {
  text.charCodeAt(0);
  return text;
}

/** The processor's time for a step, in microseconds. */
export function timeOf(step: () => void): number {
  const begin = process.cpuUsage();
  step();
  const { user, system } = process.cpuUsage(begin);
  return user + system;
}
