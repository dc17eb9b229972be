import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { HttpAnswer, HttpCall, HttpClient, HttpRequest } from '../../web/src/platform';
import { failed } from '../../web/src/platform/http';
import { People } from './people';

export interface ServerRequest {
  readonly method: string;
  readonly host: string;
  readonly path: string;
  /** The query's text, without the question mark. */
  readonly query: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string;
}

/** How a part of the server answers: at once with `send`, or piece by piece with `open`, `write` and `end`. */
export interface Reply {
  send(status: number, body?: string, headers?: Record<string, string>): void;
  open(): void;
  write(piece: string | Uint8Array): void;
  end(): void;
  /** Breaks the connection off. */
  cut(): void;
  /** Runs the step once the client has gone. */
  onGone(step: () => void): void;
}

export type Route = (request: ServerRequest, reply: Reply) => void;

type Meant = (request: ServerRequest) => boolean;

/** A way to a server. It may be down, or lead only to some of the server's addresses. */
export class Network {
  /** The host names that can't be reached: the company's own, for a phone that has left its network. */
  readonly unreachable = new Set<string>();
  /** The host names that swallow what they are sent, as the company's own mostly do outside. Open connections fall silent. */
  readonly swallowing = new Set<string>();
  /** False while the network is down: nothing answers, and open answers break off. */
  #reachable = true;
  readonly #open = new Set<() => void>();
  /** The newest one first. */
  #hindrances: { readonly isMeant: Meant; readonly pass: Route }[] = [];
  /** What has arrived, and the server hasn't come to yet. */
  readonly #arrived: (() => void)[] = [];
  #limit: { readonly requestsPerSecond: number } | undefined;
  #worker: ReturnType<typeof setTimeout> | undefined;
  readonly #answer: Route;

  constructor(answer: Route) {
    this.#answer = answer;
  }

  get reachable(): boolean {
    return this.#reachable;
  }

  set reachable(reachable: boolean) {
    this.#reachable = reachable;
    if (!reachable) for (const cut of [...this.#open]) cut();
  }

  /**
   * Requests take so many seconds to get here. This and the next two hold for all requests or for those that are meant, take
   * the place of an earlier hindrance for the same requests, and return what ends them.
   */
  delayRequests(seconds: number, isMeant?: Meant): () => void {
    return this.#hinder(isMeant, (...request) => void setTimeout(() => this.#pass(...request), seconds * 1000));
  }

  /** Answers take so many seconds: they tell how things stood when the request arrived. */
  delayAnswers(seconds: number, isMeant?: Meant): () => void {
    return this.#hinder(isMeant, (request, reply) =>
      this.#pass(request, {
        ...reply,
        send: (...answer) => void setTimeout(() => reply.send(...answer), seconds * 1000),
      }),
    );
  }

  /** Answers get lost: what was asked for is done all the same. */
  loseAnswers(isMeant?: Meant): () => void {
    return this.#hinder(isMeant, (request, reply) => this.#pass(request, { ...reply, send: reply.cut }));
  }

  /**
   * The server is busy: it works through all that arrives one after the other, so many requests a second, those whose clients
   * have gone, too. An answer that stays open holds up no other. With 0 the server stands still: what arrives meanwhile waits
   * for the next limit, which takes the place of this one, or for its end. Returns what ends it.
   */
  limit(requestsPerSecond: number): () => void {
    const added = { requestsPerSecond };
    this.#workAt(added);
    return () => {
      if (this.#limit === added) this.#workAt(undefined);
    };
  }

  /** Whether something that has arrived still waits. */
  get isBusy(): boolean {
    return this.#arrived.length > 0;
  }

  #workAt(limit: { readonly requestsPerSecond: number } | undefined): void {
    this.#limit = limit;
    clearTimeout(this.#worker);
    this.#worker = undefined;
    this.#workOn();
  }

  #workOn(): void {
    if (!this.#limit) {
      while (this.#arrived.length) this.#arrived.shift()?.();
      return;
    }
    const { requestsPerSecond } = this.#limit;
    if (this.#worker || !this.#arrived.length || !requestsPerSecond) return;
    this.#worker = setTimeout(() => {
      this.#worker = undefined;
      this.#arrived.shift()?.();
      this.#workOn();
    }, 1000 / requestsPerSecond);
  }

  #hinder(isMeant: Meant = () => true, pass: Route): () => void {
    const added = { isMeant, pass };
    this.#hindrances.unshift(added);
    return () => {
      this.#hindrances = this.#hindrances.filter((hindrance) => hindrance !== added);
    };
  }

  handle(request: ServerRequest, reply: Reply): void {
    const hindrance = this.#hindrances.find(({ isMeant }) => isMeant(request));
    if (hindrance) hindrance.pass(request, reply);
    else this.#pass(request, reply);
  }

  #pass(request: ServerRequest, reply: Reply): void {
    if (!this.#reachable || this.unreachable.has(request.host)) {
      reply.cut();
      return;
    }
    this.#open.add(reply.cut);
    reply.onGone(() => this.#open.delete(reply.cut));
    let isSwallowed = false;
    const unlessSwallowed = (step: () => void) => {
      isSwallowed ||= this.swallowing.has(request.host);
      if (!isSwallowed) step();
    };
    const heard: Reply = {
      ...reply,
      send: (...answer) => unlessSwallowed(() => reply.send(...answer)),
      write: (piece) => unlessSwallowed(() => reply.write(piece)),
      end: () => unlessSwallowed(() => reply.end()),
    };
    unlessSwallowed(() => {
      this.#arrived.push(() => this.#answer(request, heard));
      this.#workOn();
    });
  }

  /** The HTTP client of a phone on this network, in memory: each way takes 1 ms of the clock that the test drives. */
  client(): HttpClient {
    return new MemoryClient(this);
  }
}

/**
 * A small company server for tests and for trying the middleware out. Its parts add their routes; it is reached over
 * real HTTP (`listen`) or in memory (`client`), where a fake clock can drive it.
 */
export class CompanyServer extends Network {
  readonly people = new People();
  /** Every request that arrived, in order. */
  readonly requests: ServerRequest[] = [];
  readonly #routes: { prefix: string; route: Route }[] = [];
  #server: Server | undefined;

  constructor() {
    super((request, reply) => {
      this.requests.push(request);
      const found = this.#routes.find(({ prefix }) => request.path.startsWith(prefix));
      if (found) found.route(request, reply);
      else reply.send(404, 'Not found');
    });
  }

  /**
   * The longest matching prefix answers; of equal ones the one added last, so that a test can put its own in front.
   * Returns what takes the route away.
   */
  route(prefix: string, route: Route): () => void {
    const added = { prefix, route };
    this.#routes.unshift(added);
    this.#routes.sort((a, b) => b.prefix.length - a.prefix.length);
    return () => void this.#routes.splice(this.#routes.indexOf(added), 1);
  }

  /** A network of its own for one phone. */
  network(): Network {
    return new Network((request, reply) => this.handle(request, reply));
  }

  /** Answers real HTTP on this machine; gives the origin to reach it at. */
  async listen(): Promise<string> {
    const server = createServer((incoming, response) => {
      const pieces: Buffer[] = [];
      incoming.on('data', (piece: Buffer) => pieces.push(piece));
      incoming.on('end', () => {
        const [path = '/', ...query] = (incoming.url ?? '/').split('?');
        const headers = Object.fromEntries(
          Object.entries(incoming.headers).map(([name, value]) => [name, String(value)]),
        );
        const open = (status: number, extra: Record<string, string> = {}) => {
          response.writeHead(status, { 'Content-Type': 'text/plain;charset=utf-8', ...extra });
        };
        this.handle(
          {
            method: incoming.method ?? 'GET',
            host: headers['host'] ?? '',
            path,
            query: query.join('?'),
            headers,
            body: Buffer.concat(pieces).toString('utf8'),
          },
          {
            send(status, body = '', extra) {
              open(status, extra);
              response.end(body);
            },
            open: () => {
              open(200);
              response.flushHeaders();
            },
            write: (piece) => response.write(piece),
            end: () => response.end(),
            cut: () => response.destroy(),
            onGone: (step) => (response.destroyed ? step() : response.on('close', step)),
          },
        );
      });
    });
    this.#server = server;
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  async close(): Promise<void> {
    const server = this.#server;
    this.#server = undefined;
    if (!server) return;
    server.closeAllConnections();
    await new Promise((resolve) => server.close(resolve));
  }
}

class MemoryClient implements HttpClient {
  readonly #network: Network;
  readonly #cookies = new Map<string, string>();

  constructor(network: Network) {
    this.#network = network;
  }

  send(request: HttpRequest, done: (answer: HttpAnswer) => void): HttpCall {
    const url = URL.canParse(request.url) ? new URL(request.url) : undefined;
    const gone: (() => void)[] = [];
    let open = true;
    let text = '';
    let head: { status: number; headers: Record<string, string> } = { status: 200, headers: {} };
    const leave = () => {
      open = false;
      clearTimeout(timer);
      for (const step of gone) step();
    };
    const finish = (answer: HttpAnswer) => {
      if (!open) return;
      leave();
      done(answer);
    };
    const timer =
      request.timeout === undefined
        ? undefined
        : setTimeout(() => finish(failed('timeout', 'timeout')), request.timeout);
    const later = (step: () => void) => setTimeout(() => open && step(), 1);
    const decoder = new TextDecoder();
    const write = (piece: string | Uint8Array) => {
      const received = typeof piece === 'string' ? piece : decoder.decode(piece, { stream: true });
      if (!received) return;
      later(() => {
        if (request.onText) request.onText(received);
        else text += received;
      });
    };
    const end = () =>
      later(() => {
        const { status } = head;
        const headers = new Headers(head.headers);
        const cookie = headers.get('Set-Cookie')?.split(';')[0];
        if (cookie && request.cookies) this.#cookies.set(cookie.split('=')[0] as string, cookie);
        const data = request.binary ? new Blob([text]) : undefined;
        finish({
          status,
          statusText: status === 200 ? 'OK' : `Status ${status}`,
          text,
          data,
          header: (name) => headers.get(name) ?? undefined,
        });
      });
    const headers: Record<string, string> = {};
    for (const [name, value] of Object.entries(request.headers ?? {})) headers[name.toLowerCase()] = value;
    if (request.cookies && this.#cookies.size) headers['cookie'] = [...this.#cookies.values()].join('; ');
    later(() => {
      if (!url) return finish(failed('error', 'The address is no address'));
      this.#network.handle(
        {
          method: request.method,
          host: url.host,
          path: url.pathname,
          query: url.search.slice(1),
          headers,
          body: typeof request.body === 'object' ? formText(request.body) : (request.body ?? ''),
        },
        {
          send(status, body = '', extra = {}) {
            head = { status, headers: extra };
            if (body) write(body);
            end();
          },
          open() {},
          write,
          end,
          cut: () => finish(failed('error', 'The connection was cut')),
          onGone: (step) => (open ? gone.push(step) : step()),
        },
      );
    });
    return {
      abort() {
        if (open) leave();
      },
    };
  }
}

/** A form as a network would carry it, but for the contents of its files. */
function formText(form: FormData): string {
  return Array.from(form, ([name, value]) => {
    const [file, text] = typeof value === 'string' ? ['', value] : [`; filename="${value.name}"`, ''];
    return `--form\r\nContent-Disposition: form-data; name="${name}"${file}\r\n\r\n${text}\r\n`;
  }).join('');
}
