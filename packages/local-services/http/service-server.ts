import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import type { ScriptedAnswer } from '../service-script.js';
import { BrokenConnection, breakOff } from './broken-connection.js';
import { matchPath, type ServiceAnswer, type ServiceRequest, type ServiceRoute } from './service-route.js';
import type { Traffic } from './traffic.js';

export interface ServerOptions {
  /** 0 for any free one. */
  port: number;
  /** What stands before the paths of the routes, such as `/api`. */
  basePath?: string;
  /** Makes it HTTPS. */
  identity?: { key: string; cert: string };
  /** Gets what comes below `controlPath`, unrecorded. */
  control?: RequestListener;
}

export const controlPath = '/_control/';

/** One address on this machine with its routes. Every request is recorded, and a scripted answer comes before the route's. */
export class ServiceServer {
  readonly baseUrl: string;
  readonly #server: Server;
  readonly #traffic: Traffic;
  /** Requests wait until the services behind all addresses stand. */
  readonly #routes: Promise<readonly ServiceRoute[]>;
  serve: (routes: readonly ServiceRoute[]) => void = () => {};

  private constructor(server: Server, traffic: Traffic, { basePath = '', identity, control }: ServerOptions) {
    const { port } = server.address() as AddressInfo;
    this.baseUrl = `${identity ? 'https' : 'http'}://127.0.0.1:${port}${basePath}`;
    this.#server = server;
    this.#traffic = traffic;
    this.#routes = new Promise((resolve) => {
      this.serve = resolve;
    });
    server.on('request', (incoming, response) => {
      if (!isForThisMachine(incoming)) response.writeHead(421).end();
      else if (control && incoming.url?.startsWith(controlPath)) control(incoming, response);
      else this.#respond(incoming, response);
    });
  }

  static async listen(traffic: Traffic, options: ServerOptions): Promise<ServiceServer> {
    const server = options.identity ? createSecureServer(options.identity) : createServer();
    server.listen(options.port, '127.0.0.1');
    await once(server, 'listening');
    return new ServiceServer(server, traffic, options);
  }

  async close(): Promise<void> {
    const closed = once(this.#server, 'close');
    this.#server.close();
    this.#server.closeAllConnections();
    await closed;
  }

  async #respond(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const gone = new AbortController();
    response.once('close', () => gone.abort());
    try {
      const answer = await this.#answer(incoming, gone.signal);
      await send(response, answer, gone.signal);
    } catch (error) {
      if (!(error instanceof BrokenConnection) && !gone.signal.aborted) {
        console.error(`The local services failed at ${incoming.method} ${incoming.url}:`, error);
        if (!response.headersSent) return void response.writeHead(500).end(String(error));
      }
      response.destroy();
    }
  }

  async #answer(incoming: IncomingMessage, gone: AbortSignal): Promise<ServiceAnswer> {
    const { method = 'GET' } = incoming;
    const url = new URL(new URL(this.baseUrl).origin + incoming.url);
    const headers = Object.fromEntries(Object.entries(incoming.headers).map(([name, value]) => [name, String(value)]));
    const { body, bytes } = await readBody(incoming);
    const { route, names } = this.#find(await this.#routes, method, url);
    const service = route?.service ?? 'unknown';
    this.#traffic.record({ service, method, url: url.href, headers, body, receivedAt: Date.now() }, bytes);

    const scripted = this.#traffic.take(service);
    const request = { method, url, names, headers, body, gone };
    const isDone = scripted && route?.actsFirst && !isRefusal(scripted);
    const done = isDone ? await route.answer(request) : undefined;
    if (scripted?.delayMs) await pause(scripted.delayMs, undefined, { signal: gone });
    const answer =
      (scripted && ((await route?.play?.(request, scripted)) ?? (await playAnswer(scripted, gone)))) ??
      done ??
      (await route?.answer(request)) ??
      notFound;
    return { ...answer, headers: { ...answer.headers, ...scripted?.headers } };
  }

  #find(
    routes: readonly ServiceRoute[],
    method: string,
    url: URL,
  ): { route?: ServiceRoute; names: ServiceRequest['names'] } {
    const basePath = new URL(this.baseUrl).pathname.replace(/\/$/, '');
    if (!url.pathname.startsWith(`${basePath}/`)) return { names: {} };
    for (const route of routes) {
      const names = route.method === method && matchPath(route, url.pathname.slice(basePath.length));
      if (names) return { route, names };
    }
    return { names: {} };
  }
}

/**
 * A web page can have its own name lead here, and the browser of the user would then take us for its server. Nobody can have a name
 * that ends in `.invalid`; a proxy may know us by one.
 */
function isForThisMachine({ headers: { host = '' } }: IncomingMessage): boolean {
  return /^(?:127\.0\.0\.1|localhost|[\w.-]+\.invalid)(?::\d+)?$/i.test(host);
}

/** Tells an answer after which the service has done nothing. */
const isRefusal = ({ status = 200 }: ScriptedAnswer) => status >= 400 && status < 500;

const notFound: ServiceAnswer = { status: 404, body: { error: 'not_found' } };

/** What any service can be told to answer; `undefined` when the ordinary answer is to come. */
async function playAnswer(scripted: ScriptedAnswer, gone: AbortSignal): Promise<ServiceAnswer | undefined> {
  const { status, body, fault } = scripted;
  if (fault && body === undefined) return breakOff(fault, gone);
  if (fault) return { status, body: halfOf(encode(body).bytes, fault, gone) };
  return status === undefined && body === undefined ? undefined : { status, body };
}

async function* halfOf(bytes: Uint8Array, fault: 'hang' | 'disconnect', gone: AbortSignal): AsyncGenerator<Uint8Array> {
  yield bytes.subarray(0, Math.ceil(bytes.length / 2));
  await breakOff(fault, gone);
}

async function send(response: ServerResponse, answer: ServiceAnswer, gone: AbortSignal): Promise<void> {
  const { status = 200, headers, body } = answer;
  if (!isStream(body)) {
    const { type, bytes } = encode(body);
    response.writeHead(status, { 'content-length': bytes.length, ...(type && { 'content-type': type }), ...headers });
    response.end(bytes);
    return;
  }
  response.writeHead(status, headers);
  response.flushHeaders();
  for await (const chunk of body) {
    // The next chunk waits until this one has left, or a connection that breaks off would take it along.
    await new Promise((resolve) => response.write(chunk, resolve));
    if (gone.aborted) return;
  }
  response.end();
}

const isStream = (body: unknown): body is AsyncIterable<string | Uint8Array> =>
  typeof body === 'object' && body !== null && Symbol.asyncIterator in body;

function encode(body: unknown): { type?: string; bytes: Uint8Array } {
  if (body === undefined) return { bytes: new Uint8Array() };
  if (body instanceof Uint8Array) return { type: 'application/octet-stream', bytes: body };
  if (typeof body === 'string') return { type: 'text/plain; charset=utf-8', bytes: Buffer.from(body) };
  return { type: 'application/json', bytes: Buffer.from(JSON.stringify(body)) };
}

/** The body as a value, by its content type, and how long it was. */
async function readBody(incoming: IncomingMessage): Promise<{ body: unknown; bytes: number }> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  const content = Buffer.concat(chunks);
  return {
    body: content.length ? decode(content, incoming.headers['content-type'] ?? '') : undefined,
    bytes: content.length,
  };
}

function decode(content: Buffer, type: string): unknown {
  if (type.startsWith('application/x-www-form-urlencoded')) {
    return Object.fromEntries(new URLSearchParams(content.toString()));
  }
  if (/^application\/([\w.-]+\+)?json/.test(type)) {
    try {
      return JSON.parse(content.toString());
    } catch {
      return content.toString(); // recorded as it came; the route misses its members
    }
  }
  return type.startsWith('text/') ? content.toString() : new Uint8Array(content);
}
