import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';

/** The browser asks at once, unless the page has given its request up meanwhile. */
const WAIT_LIMIT_MS = 30_000;

/**
 * Hands large answers to the browser over a port of this machine: the debugging pipe, on which every message of the pages
 * waits for its turn, would be held up by them. Any program of this machine can reach the port, but none can guess an
 * address, and each works once.
 */
export class LargeAnswers {
  readonly #waiting = new Map<string, { answer: Response; timer: NodeJS.Timeout }>();
  #server: Promise<Server> | undefined;
  #closed = false;

  /** Gives the address at which the answer now waits. */
  async offer(answer: Response): Promise<string> {
    this.#server ??= this.#listen();
    const { port } = (await this.#server).address() as AddressInfo;
    const path = `/${randomBytes(32).toString('base64url')}`;
    const timer = setTimeout(() => void this.#take(path)?.body?.cancel(), WAIT_LIMIT_MS).unref();
    this.#waiting.set(path, { answer, timer });
    return `http://127.0.0.1:${port}${path}`;
  }

  async close(): Promise<void> {
    this.#closed = true;
    for (const path of [...this.#waiting.keys()]) void this.#take(path)?.body?.cancel();
    const server = await this.#server?.catch(() => undefined);
    server?.close();
    server?.closeAllConnections();
  }

  async #listen(): Promise<Server> {
    const server = createServer((request, response) => void this.#hand(request, response));
    server.listen(0, '127.0.0.1').unref();
    try {
      await once(server, 'listening');
    } catch (error) {
      this.#server = undefined; // the next answer tries again
      throw error;
    }
    if (this.#closed) server.close();
    return server;
  }

  async #hand({ url = '' }: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = this.#take(url);
    if (!answer?.body) {
      response.writeHead(404).end();
      return;
    }
    response.writeHead(answer.status, Object.fromEntries(answer.headers));
    try {
      await pipeline(Readable.fromWeb(answer.body as ReadableStream), response);
    } catch {
      // The page has gone on, or the content cannot be read to its end. The broken connection says so to the page.
    }
  }

  #take(path: string): Response | undefined {
    const found = this.#waiting.get(path);
    this.#waiting.delete(path);
    clearTimeout(found?.timer);
    return found?.answer;
  }
}
