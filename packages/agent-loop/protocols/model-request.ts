import { createParser } from 'eventsource-parser';
import type { StreamOptions } from '../model.js';
import { settleWithin } from '../settle-within.js';

const longestFailureText = 4_000;
const failureTextLimitMs = 5_000;

export interface ModelRequest {
  url: string;
  headers: Record<string, string>;
  body: unknown;
  options: StreamOptions;
  /** How long the service may stay silent from now on. */
  silenceLimitMs(): number | undefined;
}

/** Sends one request and gives the events of its answer. On every way out the connection is released. */
export async function* requestModelEvents(request: ModelRequest): AsyncGenerator<unknown, void> {
  const { options } = request;
  const connection = new AbortController();
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;

  /** A replaced `fetch` or body may ignore its signal, so every wait listens for itself. */
  const answered = <T>(step: Promise<T>): Promise<T> => {
    const timeoutMs = request.silenceLimitMs();
    const timeoutMessage = `The model request timed out: no data for ${timeoutMs}ms`;
    return settleWithin(step, { signal: options.signal, timeoutMs, timeoutMessage });
  };
  async function* chunks(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array, void> {
    reader = body.getReader();
    for (;;) {
      const { done, value } = await answered(reader.read());
      if (done) return;
      yield value;
    }
  }

  try {
    options.signal?.throwIfAborted();
    const response = await answered(
      (options.fetch ?? fetch)(request.url, {
        method: 'POST',
        headers: mergeHeaders(request.headers, options.headers),
        body: wellFormedJson(request.body),
        signal: connection.signal,
      }),
    );
    if (!response.ok) throw new Error(await failureText(response, options.signal));
    if (response.body) yield* readServerSentEvents(chunks(response.body));
  } finally {
    connection.abort();
    // Fails only when the body has failed already, which the reader was told.
    reader?.cancel().catch(() => {});
  }
}

function mergeHeaders(protocol: Record<string, string>, own: Record<string, string> = {}): Record<string, string> {
  const headers = new Headers({ 'content-type': 'application/json', accept: 'text/event-stream', ...protocol });
  for (const [name, value] of Object.entries(own)) headers.set(name, value);
  return Object.fromEntries(headers);
}

/**
 * Signs that nobody sees, and that models read as letters: a page or file could give them orders behind the back of the user.
 * Some flags are written with them.
 */
const unseenLetters =
  /(\u{1f3f4}[\u{e0030}-\u{e007a}]{1,6}\u{e007f})|[\u{e0000}-\u{e007f}]+|[\ufe00-\ufe0f\u{e0100}-\u{e01ef}]{2,}/gu;

/**
 * A text that was cut inside a character leaves half of it behind. Services refuse such a request, and with it every later
 * one of the conversation. JSON writes the half as an escape of its own, unless an escaped backslash stands before it.
 */
function wellFormedJson(value: unknown): string {
  return JSON.stringify(value)
    .replace(/(?<!\\)((?:\\\\)*)\\ud[89a-f][0-9a-f]{2}/g, '$1\\ufffd')
    .replace(unseenLetters, (_letters, flag?: string) => flag ?? '');
}

/** Status, waiting time and body: callers tell failures apart by this text, so nothing of it may be lost. */
async function failureText(response: Response, signal?: AbortSignal): Promise<string> {
  const retryAfter = response.headers.get('retry-after');
  const status =
    `${response.status} ${response.statusText}`.trim() + (retryAfter ? ` (retry-after: ${retryAfter})` : '');
  // A body that cannot be read must not hide the status, which is the failure.
  const body = await settleWithin(response.text(), { signal, timeoutMs: failureTextLimitMs }).catch(() => '');
  return body.trim() ? `${status}: ${body.trim().slice(0, longestFailureText)}` : status;
}

/** The data of each event of a model service's answer: a JSON value, or the text `[DONE]` that ends some streams. */
async function* readServerSentEvents(body: AsyncIterable<Uint8Array>): AsyncGenerator<unknown, void> {
  let values: unknown[] = [];
  const parser = createParser({ onEvent: ({ data }) => values.push(...eventValue(data)) });
  const decoder = new TextDecoder();
  const take = () => {
    const taken = values;
    values = [];
    return taken;
  };
  for await (const chunk of body) {
    parser.feed(decoder.decode(chunk, { stream: true }));
    yield* take();
  }
  // The last event may lack the empty line that ends it.
  parser.feed('\n\n');
  yield* take();
}

/**
 * Other data is left out: services send it to keep a connection alive, and a line that was cut off shows in the answer's
 * missing end.
 */
function eventValue(data: string): unknown[] {
  if (data.trim() === '[DONE]') return ['[DONE]'];
  try {
    return [JSON.parse(data)];
  } catch {
    return [];
  }
}
