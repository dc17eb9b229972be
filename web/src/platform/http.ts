import type { HttpAnswer, HttpCall, HttpClient, HttpRequest } from './types';

type Fetch = (url: string, init: RequestInit) => Promise<Response>;

/** HTTP over the standard `fetch`, which the web view has and Node.js too. */
export class FetchHttpClient implements HttpClient {
  readonly #fetch: Fetch;
  readonly #sendAndWait: (request: HttpRequest) => HttpAnswer;

  constructor(fetch: Fetch, sendAndWait: (request: HttpRequest) => HttpAnswer) {
    this.#fetch = fetch;
    this.#sendAndWait = sendAndWait;
  }

  send(request: HttpRequest, done: (answer: HttpAnswer) => void): HttpCall {
    if (request.synchronous) {
      done(this.#sendAndWait(request));
      return { abort() {} };
    }
    const controller = new AbortController();
    let open = true;
    const finish = (answer: HttpAnswer) => {
      if (!open) return;
      open = false;
      clearTimeout(timer);
      done(answer);
    };
    const timer =
      request.timeout === undefined
        ? undefined
        : setTimeout(() => {
            controller.abort();
            finish(failed('timeout', 'timeout'));
          }, request.timeout);
    const onText = (piece: string) => {
      if (open) request.onText?.(piece);
    };
    this.#exchange(request, controller.signal, onText).then(
      // The caller's steps run outside the promise, so that what they throw isn't taken for a failed request.
      (answer) => queueMicrotask(() => finish(answer)),
      (error) => queueMicrotask(() => finish(failed('error', error instanceof Error ? error.message : String(error)))),
    );
    return {
      abort() {
        if (!open) return;
        open = false;
        clearTimeout(timer);
        controller.abort();
      },
    };
  }

  async #exchange(request: HttpRequest, signal: AbortSignal, onText: (piece: string) => void): Promise<HttpAnswer> {
    const response = await this.#fetch(request.url, {
      method: request.method,
      headers: request.headers,
      body: request.body,
      credentials: request.cookies ? 'include' : request.apart ? 'omit' : 'same-origin',
      cache: request.cache ? 'default' : 'no-store',
      signal,
    });
    let text = '';
    let data: Blob | undefined;
    if (request.onText) {
      if (response.body) await readWhileItGrows(response.body, onText);
    } else if (request.binary) {
      data = await response.blob();
    } else {
      text = decode(await response.arrayBuffer(), response.headers.get('Content-Type'));
    }
    const { status, statusText } = response;
    return { status, statusText, text, data, header: (name) => response.headers.get(name) ?? undefined };
  }
}

/** How many bytes are passed on in one task: an engine may have megabytes ready, and the page would stand still. */
const SLICE = 32_768;

async function readWhileItGrows(body: ReadableStream<Uint8Array>, onText: (piece: string) => void): Promise<void> {
  const reader = body.getReader();
  // A character may be cut between two pieces: the decoder keeps its first bytes for the next one.
  const decoder = new TextDecoder();
  const pass = (bytes?: Uint8Array) => {
    const piece = decoder.decode(bytes, { stream: !!bytes });
    if (piece) onText(piece);
  };
  let room = SLICE;
  for (;;) {
    const { done, value } = await reader.read();
    if (done) {
      pass();
      return;
    }
    for (let start = 0; start < value.length; ) {
      if (!room) {
        await nextTask();
        room = SLICE;
      }
      const slice = value.subarray(start, start + room);
      start += slice.length;
      room -= slice.length;
      pass(slice);
    }
  }
}

/** Lets all else have its turn. A timer would take a second each time while the page isn't shown. */
function nextTask(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  return new Promise((resolve) => {
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(undefined);
  });
}

/** Where the header names no character set, XML may do so itself, in characters that every set has. */
function decode(bytes: ArrayBuffer, contentType: string | null): string {
  const start = String.fromCharCode(...new Uint8Array(bytes.slice(0, 100)));
  const charset =
    /charset\s*=\s*"?([\w-]+)/i.exec(contentType ?? '') ?? /^<\?xml[^>]*\sencoding\s*=\s*["']([\w-]+)/.exec(start);
  try {
    return new TextDecoder(charset?.[1]).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

export function failed(failure: 'error' | 'timeout', statusText: string): HttpAnswer {
  return { status: 0, statusText, text: '', failure, header: () => undefined };
}
