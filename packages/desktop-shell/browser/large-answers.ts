import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { setTimeout as delay } from 'node:timers/promises';

/** The browser asks at once, unless the page has given its request up meanwhile. */
const WAIT_LIMIT_MS = 30_000;

/**
 * Answers above this size are sent one after the other. A page does nothing else while such content arrives; between two of
 * them it hears its messages. Together they would take just as long.
 */
const TURN_SIZE = 4 * 1024 ** 2;
/** A page that takes its content slowly must not keep the others waiting. */
const TURN_LIMIT_MS = 3_000;
/** The page still takes in what was sent last. How long that takes shows in the time that the sending took. */
const PAUSE_SHARE = 0.4;

/**
 * Hands large answers to the browser over a port of this machine: the debugging pipe, on which every message of the pages
 * waits for its turn, would be held up by them. Any program of this machine can reach the port, but none can guess an
 * address, and each works once.
 */
export class LargeAnswers {
  readonly #waiting = new Map<string, { answer: Response; timer: NodeJS.Timeout }>();
  #server: Promise<Server> | undefined;
  #closed = false;
  #lastTurn: Promise<unknown> = Promise.resolve();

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
    // With an import it would be loaded before the browser starts.
    const { createServer } = process.getBuiltinModule('node:http');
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
    const { status, headers, body } = answer;
    const send = () => {
      response.writeHead(status, Object.fromEntries(headers));
      return pipeline(Readable.fromWeb(body as ReadableStream), response);
    };
    try {
      await (Number(headers.get('content-length')) > TURN_SIZE ? this.#inTurn(send) : send());
    } catch {
      // The page has gone on, or the content cannot be read to its end. The broken connection says so to the page.
    }
  }

  #inTurn(send: () => Promise<void>): Promise<void> {
    const wait = (ms: number) => delay(ms, undefined, { ref: false });
    const sending = this.#lastTurn.then(send);
    this.#lastTurn = this.#lastTurn.then(async () => {
      const start = performance.now();
      const ended = sending.catch(() => {}); // whoever waits for the answer hears of it
      await Promise.race([ended, wait(TURN_LIMIT_MS)]);
      await wait((performance.now() - start) * PAUSE_SHARE);
    });
    return sending;
  }

  #take(path: string): Response | undefined {
    const found = this.#waiting.get(path);
    this.#waiting.delete(path);
    clearTimeout(found?.timer);
    return found?.answer;
  }
}
