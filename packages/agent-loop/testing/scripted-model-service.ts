/*
 * Starts an HTTP server on the loopback address that records requests and replays queued answers
 * as server-sent events. A request is read whole, recorded and paired with the next answer, which
 * is either a plain refusal or a stream. For a stream, the end of the URL picks one of two
 * generators that turn the same parts into events of that protocol, and these go out one after
 * another. Answers must be queued before their request comes in: a request that finds none has its
 * connection destroyed.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { WireProtocol } from '../model.js';

export type ScriptedPart =
  | { text: string; pieces?: number }
  | { thinking: string; signature?: string }
  | { call: string; id?: string; args?: unknown; rawArgs?: string };

/** What the service does with one request. */
export interface ScriptedAnswer {
  parts?: ScriptedPart[];
  /**
   * Becomes `max_tokens` in the Anthropic stream and stays `length` in the OpenAI one; it wins
   * over the reason that calls would give.
   */
  stopped?: 'length';
  /**
   * Both counts are 0 when left out. The output count comes at the end, so an answer with a stream
   * error or an ending never reports it.
   */
  usage?: { input: number; output: number };
  /** A refusal in place of an answer. */
  refusal?: { status: number; headers?: Record<string, string>; body?: string };
  /** An error that the stream reports after the parts. */
  streamError?: Record<string, string>;
  /** What happens after the parts: the connection breaks, or stays open in silence. */
  ending?: 'cut' | 'silence';
  /** Called when the request has arrived, before anything is answered. */
  before?: () => unknown;
}

export interface RecordedRequest {
  url: string;
  headers: IncomingMessage['headers'];
  // biome-ignore lint/suspicious/noExplicitAny: tests look into requests of both protocols.
  body: any;
}

/** A model service on this machine that speaks both protocols and answers by script. */
export class ScriptedModelService {
  readonly requests: RecordedRequest[] = [];
  readonly #answers: ScriptedAnswer[] = [];
  readonly #server = createServer((request, response) => {
    // A failure while answering, such as an empty script or a body that is no JSON, reaches the
    // client as a broken connection and not as an error status.
    this.#respond(request, response).catch((error: unknown) => response.destroy(error as Error));
  });

  static async start(): Promise<ScriptedModelService> {
    const service = new ScriptedModelService();
    // Port 0 lets the system pick a free port, so several services can run side by side. `baseUrl`
    // has a port to read only once the server listens, hence the wait.
    service.#server.listen(0, '127.0.0.1');
    await once(service.#server, 'listening');
    return service;
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/llm`;
  }

  /** Used up in order, one for each request. */
  script(...answers: ScriptedAnswer[]): void {
    this.#answers.push(...answers);
  }

  async close(): Promise<void> {
    // Connections go first: a stream left open in silence would otherwise hold back the `close`
    // event awaited below.
    this.#server.closeAllConnections();
    this.#server.close();
    await once(this.#server, 'close');
  }

  async #respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const url = request.url ?? '';
    // Recorded before an answer is taken, so `before` already finds its own request in the list,
    // and so does a test whose script ran out.
    this.requests.push({ url, headers: request.headers, body: JSON.parse(Buffer.concat(chunks).toString()) });
    const answer = this.#answers.shift();
    if (!answer) throw new Error('The script has no further answer');
    // A promise returned here holds back even the status line until it settles, which lets a test
    // act while the request is pending.
    await answer.before?.();
    if (answer.refusal) {
      response.writeHead(answer.refusal.status, answer.refusal.headers).end(answer.refusal.body);
      return;
    }
    response.writeHead(200, { 'content-type': 'text/event-stream' });
    const protocol: WireProtocol = url.endsWith('/messages') ? 'anthropic-messages' : 'openai-completions';
    const events = protocol === 'anthropic-messages' ? anthropicEvents(answer) : openAIEvents(answer);
    for (const event of events) await send(response, event);
    // Destroying without `end` breaks the response off midway. In silence neither happens, and the
    // connection stays open until the client or `close` ends it.
    if (answer.ending === 'cut') response.destroy();
    else if (answer.ending !== 'silence') response.end();
  }
}

/** Sends an event in two writes that part the line in the middle, and with it characters of several bytes. */
async function send(response: ServerResponse, event: unknown): Promise<void> {
  // A string goes out bare and anything else as JSON; the blank line ends the event. `[DONE]`
  // makes 14 bytes, written as 7 and 7.
  const line = Buffer.from(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`);
  const middle = Math.floor(line.length / 2);
  response.write(line.subarray(0, middle));
  await new Promise((resolve) => response.write(line.subarray(middle), resolve));
}

function* anthropicEvents(answer: ScriptedAnswer): Generator<unknown> {
  const { parts = [], usage = { input: 0, output: 0 } } = answer;
  yield { type: 'message_start', message: { usage: { input_tokens: usage.input, output_tokens: 0 } } };
  yield { type: 'ping' };
  for (const [index, part] of parts.entries()) {
    const delta = (members: Record<string, unknown>) => ({ type: 'content_block_delta', index, delta: members });
    if ('text' in part) {
      yield { type: 'content_block_start', index, content_block: { type: 'text', text: '' } };
      for (const text of piecesOf(part.text, part.pieces)) yield delta({ type: 'text_delta', text });
    } else if ('thinking' in part) {
      yield { type: 'content_block_start', index, content_block: { type: 'thinking', thinking: '', signature: '' } };
      for (const thinking of piecesOf(part.thinking)) yield delta({ type: 'thinking_delta', thinking });
      if (part.signature) yield delta({ type: 'signature_delta', signature: part.signature });
    } else {
      // The default id counts all parts, not just calls: a call after one text is `call-1`. Later
      // answers start over, so set ids where they must differ across turns.
      const id = part.id ?? `call-${index}`;
      yield { type: 'content_block_start', index, content_block: { type: 'tool_use', id, name: part.call, input: {} } };
      for (const partial_json of piecesOf(argumentText(part))) yield delta({ type: 'input_json_delta', partial_json });
    }
    // With an ending the blocks stay open, as in a stream that was broken off.
    if (!answer.ending) yield { type: 'content_block_stop', index };
  }
  if (answer.streamError) yield { type: 'error', error: answer.streamError };
  // No stop reason and no `message_stop` follow an error or an ending, so the client can't take
  // the answer for complete.
  if (answer.streamError || answer.ending) return;
  const calls = parts.some((part) => 'call' in part);
  const stop_reason = answer.stopped ? 'max_tokens' : calls ? 'tool_use' : 'end_turn';
  yield { type: 'message_delta', delta: { stop_reason }, usage: { output_tokens: usage.output } };
  yield { type: 'message_stop' };
}

function* openAIEvents(answer: ScriptedAnswer): Generator<unknown> {
  const { parts = [], usage = { input: 0, output: 0 } } = answer;
  const chunk = (delta: Record<string, unknown>, finish_reason: string | null = null) => ({
    choices: [{ index: 0, delta, finish_reason }],
  });
  yield chunk({ role: 'assistant', content: '' });
  for (const [index, part] of parts.entries()) {
    if ('text' in part) {
      for (const content of piecesOf(part.text, part.pieces)) yield chunk({ content });
    } else if ('thinking' in part) {
      for (const reasoning_content of piecesOf(part.thinking)) yield chunk({ reasoning_content });
    } else {
      const id = part.id ?? `call-${index}`;
      // Id and name come once with empty arguments; the chunks after it carry only argument text
      // and are matched by `index`, which is the position among all parts.
      yield chunk({ tool_calls: [{ index, id, type: 'function', function: { name: part.call, arguments: '' } }] });
      for (const text of piecesOf(argumentText(part))) {
        yield chunk({ tool_calls: [{ index, function: { arguments: text } }] });
      }
    }
  }
  if (answer.streamError) yield { error: answer.streamError };
  if (answer.streamError || answer.ending) return;
  const calls = parts.some((part) => 'call' in part);
  yield chunk({}, answer.stopped ?? (calls ? 'tool_calls' : 'stop'));
  // Usage has a chunk of its own without choices, after the one with the finish reason.
  yield { choices: [], usage: { prompt_tokens: usage.input, completion_tokens: usage.output } };
  yield '[DONE]';
}

/**
 * `rawArgs` goes out unchecked, so a script can send broken JSON; without either member the text
 * is `{}`.
 */
const argumentText = (part: { args?: unknown; rawArgs?: string }): string =>
  part.rawArgs ?? JSON.stringify(part.args ?? {});

/**
 * `count` is an upper bound: 5 characters in 2 pieces give 3 and 2, but 4 characters in 3 pieces
 * give two of 2. An empty text gives no piece, and so no delta.
 */
function piecesOf(text: string, count = 2): string[] {
  const size = Math.max(1, Math.ceil(text.length / count));
  return Array.from({ length: Math.ceil(text.length / size) }, (_, index) =>
    text.slice(index * size, (index + 1) * size),
  );
}
