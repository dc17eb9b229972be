import { isSameId } from '../../ids';
import type { CIM } from './message';

/**
 * Adds the messages that the server keeps (`kept`) but that haven't come, since the connection was broken: each in its place.
 * Returns those that it has added. `before` is how many messages there were when the connection broke. Missing ones stand in
 * `kept` behind the last of these that somebody else had written. The user's own don't show what had come: he may have written
 * them when nothing came any more. If `kept` lacks that last message it isn't whole: nothing is added then, and the result is
 * undefined.
 */
export function addMissed(
  messages: CIM[],
  before: number,
  kept: readonly CIM[],
  isOwn: (im: CIM) => boolean,
): CIM[] | undefined {
  const isOthers = (im: CIM) => !!im.message && !isOwn(im);
  const heard = messages.slice(0, before).filter(isOthers);
  const last = findLast(heard, kept.filter(isOthers));
  if (!last && heard.length) return undefined;
  const begin = messages.indexOf(heard.at(-1) as CIM) + 1;
  const end = last ? kept.indexOf(last) + 1 : 0;
  const later = kept.slice(end).filter(({ message }) => message);
  /** The messages that have come, each by the server's copy of it. */
  const known = new Map<CIM, CIM>();
  const pair = (copies: readonly CIM[], ims: CIM[]) => {
    for (const copy of copies) {
      const im = known.has(copy) ? undefined : take(ims, copy);
      if (im) known.set(copy, im);
    }
  };
  // People write the same text again. Of such copies the first are those from before the break, and the last those since.
  pair(later, messages.slice(begin, before));
  pair([...later].reverse(), messages.slice(before).reverse());
  // A message of the user's own may have crossed that last message on the way: the server then keeps them in the other order.
  const crossing = messages.slice(0, begin).filter(isOwn);
  for (const im of kept.slice(0, end).filter(isOwn)) take(crossing, im);
  pair(later, crossing);
  const missed = later.filter((im) => !known.has(im));
  if (missed.length) {
    const since = messages.splice(before);
    const until = messages.splice(begin);
    const ordered = later.map((im) => known.get(im) ?? im).filter((im) => !messages.includes(im));
    addUnknown(ordered, until, since);
    messages.push(...ordered);
  }
  return missed;
}

/**
 * Adds to `ordered`, the messages that the server keeps, those that it lacks. Those from before the break (`until`) got lost
 * in it: each goes behind the message that came before it. Those that have come since may be newer than the server's answer:
 * each goes in front of the message that came after it.
 */
function addUnknown(ordered: CIM[], until: readonly CIM[], since: readonly CIM[]): void {
  const add = (im: CIM, place: number) => {
    if (!ordered.includes(im)) ordered.splice(place, 0, im);
  };
  until.forEach((im, at) => void add(im, ordered.indexOf(until[at - 1] as CIM) + 1));
  for (const [at, im] of [...since.entries()].reverse()) {
    const next = ordered.indexOf(since[at + 1] as CIM);
    add(im, next < 0 ? ordered.length : next);
  }
}

/** Finds the last message heard among those that the server keeps. If several are like it, the messages before it tell which. */
function findLast(heard: readonly CIM[], kept: readonly CIM[]): CIM | undefined {
  let found: CIM | undefined;
  let most = 0;
  kept.forEach((im, at) => {
    let count = 0;
    while (isSame(kept[at - count], heard.at(-1 - count))) count++;
    if (count > most) found = im;
    most = Math.max(most, count);
  });
  return found;
}

/** Takes the first message that is the same as `im` out of the list, and returns it. */
function take(messages: CIM[], im: CIM): CIM | undefined {
  const at = messages.findIndex((one) => isSame(one, im));
  return at < 0 ? undefined : messages.splice(at, 1)[0];
}

/** Compares senders and first lines: some servers keep no more than the first line of a message. */
function isSame(one: CIM | undefined, other: CIM | undefined): boolean {
  return isSameId(one?.from, other?.from) && firstLineOf(one) === firstLineOf(other);
}

function firstLineOf(im: CIM | undefined): string | undefined {
  return im?.message.split('\n', 1)[0];
}
