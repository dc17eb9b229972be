import { isSameId } from '../../ids';
import type { CIM } from './message';

/**
 * After a break of the connection the server may keep messages that haven't come: puts them in their places among the others,
 * and gives them. `before` is how many there were as it broke. What is missing stands in the server's text behind the last of
 * these that somebody else had written. His own prove nothing: he may have written them when nothing came any more. A text
 * without that last message isn't whole, and nothing is given.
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
  /** Those that are known, each by the server's copy. */
  const known = new Map<CIM, CIM>();
  const pair = (copies: readonly CIM[], ims: CIM[]) => {
    for (const copy of copies) {
      const im = known.has(copy) ? undefined : take(ims, copy);
      if (im) known.set(copy, im);
    }
  };
  // People write the same again. What had come before the break is the first of it, and what has come since is the last.
  pair(later, messages.slice(begin, before));
  pair([...later].reverse(), messages.slice(before).reverse());
  // One of his own may have crossed that last message on the way: the server has them the other way round.
  const crossing = messages.slice(0, begin).filter(isOwn);
  for (const im of kept.slice(0, end)) take(crossing, im);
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
 * Adds what the server hasn't got to messages in its order. Until the break that got lost: it stays behind the one before it.
 * Since then it may also have come after the server was asked: it stays in front of the next one.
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

/** Finds the last message heard among those that the server keeps. Where there are several like it, those before it tell which. */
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

/** Takes the first one out that is the same. */
function take(messages: CIM[], im: CIM): CIM | undefined {
  const at = messages.findIndex((one) => isSame(one, im));
  return at < 0 ? undefined : messages.splice(at, 1)[0];
}

/** Some servers keep no more than the first line. */
function isSame(one: CIM | undefined, other: CIM | undefined): boolean {
  return isSameId(one?.from, other?.from) && firstLineOf(one) === firstLineOf(other);
}

function firstLineOf(im: CIM | undefined): string | undefined {
  return im?.message.split('\n', 1)[0];
}
