import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';

const closing = () => new Error('Browser proxy is closing');

/** Everything that a running proxy holds open, so that closing it leaves nothing behind. */
export class ProxyConnections {
  readonly #closing = new AbortController();
  readonly #open = new Set<Socket>();
  readonly #handlers = new Set<Promise<void>>();
  #bytesOfClosed = 0;

  /** Fires when the proxy closes. */
  readonly signal = this.#closing.signal;

  /** All that has arrived so far, from clients and for them. */
  get bytes(): number {
    return [...this.#open].reduce((bytes, { bytesRead }) => bytes + bytesRead, this.#bytesOfClosed);
  }

  /** Destroys it with the proxy, or at once if that has closed meanwhile. */
  track(connection: Socket): Socket {
    connection.on('error', () => {}); // it closes next, which is what its users wait for
    if (this.signal.aborted) connection.destroy(closing());
    else {
      this.#open.add(connection);
      connection.once('close', () => {
        this.#open.delete(connection);
        this.#bytesOfClosed += connection.bytesRead;
      });
    }
    return connection;
  }

  /** Runs the answer to one client. It reports its failures to the client itself. */
  trackHandler(client: Duplex, answer: () => Promise<void>): void {
    if (this.signal.aborted) {
      client.destroy();
      return;
    }
    const handler = answer().catch(() => void client.destroy());
    this.#handlers.add(handler);
    void handler.then(() => this.#handlers.delete(handler));
  }

  destroyAll(): void {
    this.#closing.abort();
    for (const connection of this.#open) connection.destroy(closing());
  }

  async settled(): Promise<void> {
    await Promise.all(this.#handlers);
  }
}
