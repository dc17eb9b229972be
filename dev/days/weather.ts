import { afterEach, expect, test, vi } from 'vitest';
import type { Network, Reply, ServerRequest } from '../server';
import type { RecordingHost } from '../testing/platform';

/** Something that can happen on a day: the heavier, the likelier. */
export type Deed = readonly [weight: number, name: string, act: () => unknown];

/** Numbers that look random and are the same for a seed, and what is decided with them. */
export function dice(seed: number) {
  let state = seed * 2654435761;
  const random = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  const pick = <T>(...choices: T[]) => choices[Math.floor(random() * choices.length)] as T;
  const upTo = (...most: number[]) => random() * pick(...most);
  return {
    random,
    pick,
    upTo,
    chance: (share: number) => random() < share,
    /** Lets one of the deeds happen, and gives what it does: a deed may take its time. */
    happen(deeds: readonly Deed[], note: (text: string) => void): unknown {
      let rest = upTo(deeds.reduce((sum, [weight]) => sum + weight, 0));
      for (const [weight, name, act] of deeds) {
        rest -= weight;
        if (rest >= 0) continue;
        note(name);
        return act();
      }
      return undefined;
    },
  };
}

export type Dice = ReturnType<typeof dice>;

/** Writes down what happens, each line with the seconds since the first. */
export function diary() {
  const lines: string[] = [];
  let begin: number | undefined;
  return {
    note(text: string): void {
      begin ??= Date.now();
      lines.push(`${((Date.now() - begin) / 1000).toFixed(3).padStart(10)} ${text}`);
    },
    story: () => lines.join('\n'),
  };
}

/** Passwords, the gate's too, and the ids of the web services' sessions. */
const SECRET = /geheim|sip-secret|fws-\d|["=:>]in!|b3V0c2lkZTppbiE/;
/** Faults of the middleware itself. The three functions named here log answers that the servers have spoilt in such words. */
const FAULT =
  /error calling cb|CATCH(?! ERROR in (?:CNetwork::openSI|CQORSettings::refreshStatic|ZUKCore::onFwkInfos))/;

/** Finds what no log line and no event may hold. Nothing that the host hears is kept. */
export function readAll(host: RecordingHost, found: (problem: string) => void): void {
  const notify = host.notify.bind(host);
  host.notify = (action, payload = {}) => {
    const text = JSON.stringify(payload);
    for (const pattern of [SECRET, FAULT]) {
      const place = text.search(pattern);
      if (place >= 0) found(`${action} says ${text.slice(Math.max(place - 200, 0), place + 100)}`);
    }
    notify(action, payload);
    host.notices.length = 0;
  };
}

/** How a day went: what was wrong at its end, and its story. */
export interface Day {
  readonly problems: readonly string[];
  readonly story: string;
}

/** Lives through the known days, each from its seed, or through those that CHAOS names, such as 1000-1400. */
export function testDays(title: string, known: readonly number[], live: (seed: number) => Promise<Day>): void {
  const [first, last = first] = process.env['CHAOS']?.split('-').map(Number) ?? [];
  const days = first && last ? Array.from({ length: last - first + 1 }, (_, index) => first + index) : known;
  afterEach(() => {
    vi.restoreAllMocks();
    // Otherwise the mocks keep all that they have been called with.
    vi.clearAllMocks();
  });
  test.each(days)(title, { timeout: 120_000 }, async (seed) => {
    const { problems, story } = await live(seed);
    expect(problems, `${story}\n`).toEqual([]);
  });
}

/** A request that gets as far as the server, at once or later, and what its answer goes through. */
interface Passed {
  readonly reply: Reply;
  readonly delay?: number;
}

/** Bad networks and servers: what passes between phones and the company gets lost, late or spoilt, at random. */
export class Weather {
  /** The share of the requests that go wrong. */
  faults = 0;
  /** How many seconds an answer, or a piece of news, takes at most: on a train nothing gets lost, but all is late. */
  slowness = 0;
  requests = 0;
  /** The open pipes, each with the user whom the server takes it for. */
  readonly pipes = new Map<Reply, { user: string; isSilent: boolean }>();
  readonly #network: Network;
  readonly #dice: Dice;
  readonly #note: (line: string) => void;
  #isBlackHole = false;
  readonly #ends: ReturnType<typeof setTimeout>[] = [];

  constructor(network: Network, dice: Dice, note: (line: string) => void) {
    this.#network = network;
    this.#dice = dice;
    this.#note = note;
    const handle = network.handle.bind(network);
    network.handle = (request, reply) => {
      this.requests++;
      if (this.#isBlackHole) return;
      const isPipe = nameOf(request) === 'open_server_interface';
      const slow = this.#slowDown(reply);
      const spoilt = isPipe ? this.#spoilPipe(slow) : this.#spoilAnswer(request, slow);
      if (spoilt) setTimeout(() => handle(request, spoilt.reply), spoilt.delay);
    };
  }

  breakPipes(): void {
    for (const pipe of [...this.pipes.keys()]) pipe.cut();
  }

  /** The open pipes say nothing more. */
  silencePipes(): void {
    for (const pipe of this.pipes.values()) pipe.isSilent = true;
  }

  /** The network is away for a while, or for so many seconds: open connections break, and new ones fail. */
  breakOff(time?: number): void {
    this.#network.reachable = false;
    this.#later(() => {
      this.#network.reachable = true;
    }, time);
  }

  /** For a while nothing arrives any more, and nobody notices. */
  swallow(): void {
    this.#isBlackHole = true;
    this.#later(() => {
      this.#isBlackHole = false;
    });
  }

  #later(step: () => void, time = this.#dice.upTo(5, 60, 600, 3600, 20_000)): void {
    this.#note(`  for ${time.toFixed(1)} s`);
    this.#ends.push(setTimeout(step, time * 1000));
  }

  /** All is well again. */
  clear(): void {
    for (const timer of this.#ends.splice(0)) clearTimeout(timer);
    this.faults = 0;
    this.slowness = 0;
    this.#isBlackHole = false;
    this.#network.reachable = true;
    this.#network.unreachable.clear();
    this.#network.swallowing.clear();
  }

  /** Delays what a connection brings, and keeps its order. */
  #slowDown(reply: Reply): Reply {
    let last = 0;
    const late = (step: () => void) => {
      const now = Date.now();
      const delay = this.slowness && this.#dice.upTo(this.slowness) * 1000;
      last = Math.max(last, now + delay);
      if (last > now) setTimeout(step, last - now);
      else step();
    };
    return {
      ...reply,
      send: (...answer) => late(() => reply.send(...answer)),
      write: (piece) => late(() => reply.write(piece)),
    };
  }

  #spoilAnswer(request: ServerRequest, reply: Reply): Passed | undefined {
    const { chance, pick, upTo } = this.#dice;
    if (!chance(this.faults)) return { reply };
    const name = nameOf(request);
    const delay = upTo(1, 6, 20, 60, 130, 300) * 1000;
    const { send } = reply;
    const fault = pick('late', 'lost', 'answered late', 'unanswered', 'truncated', 'an error', 'a page', 'cut');
    this.#note(`  ${name}: ${fault}`);
    switch (fault) {
      case 'late':
        return { reply, delay };
      case 'answered late':
        return { reply: { ...reply, send: (...answer) => void setTimeout(() => send(...answer), delay) } };
      case 'unanswered':
        return { reply: { ...reply, send() {} } };
      case 'truncated':
        return { reply: { ...reply, send: (status, body = '', headers) => send(status, half(body), headers) } };
      case 'an error':
        send(500, 'Oops');
        break;
      case 'a page':
        // Nothing would tell such a page from the server's true answer to a sign-in.
        if (name !== 'signin') send(200, '<html><head><meta></head><body>Please <b>log in</body></html>');
        break;
      case 'cut':
        reply.cut();
    }
    return undefined;
  }

  #spoilPipe(reply: Reply): Passed | undefined {
    const { chance, pick } = this.#dice;
    const isSpoilt = chance(this.faults);
    if (isSpoilt && chance(0.5)) {
      reply.send(pick(200, 500), '<html>Please\nlog in</html>\n');
      return undefined;
    }
    const pipe = { user: '', isSilent: false };
    const watched: Reply = {
      ...reply,
      open: () => {
        this.pipes.set(watched, pipe);
        reply.open();
        reply.onGone(() => this.pipes.delete(watched));
      },
      write: (piece) => {
        const text = String(piece);
        pipe.isSilent ||= this.#isBlackHole;
        if (pipe.isSilent) return;
        pipe.user = /^Server\.Initialize\("[^"]*","([^"@]*)/.exec(text)?.[1] ?? pipe.user;
        pipe.isSilent = isSpoilt && chance(0.3);
        reply.write(pipe.isSilent ? half(text) : text);
        if (pipe.isSilent && chance(0.5)) reply.cut();
      },
    };
    return { reply: watched };
  }
}

function half(text: string): string {
  return text.slice(0, text.length / 2);
}

/** The command that a request carries, or its address. */
export function nameOf({ method, path, query, body, headers }: ServerRequest): string {
  return headers['soapaction'] ?? /&action=(\w+)/.exec(`&${query}&${body}`)?.[1] ?? `${method} ${path}`;
}
