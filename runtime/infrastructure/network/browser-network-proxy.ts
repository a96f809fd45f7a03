import { randomBytes } from 'node:crypto';
import type { Server } from 'node:net';
import { basicAuthorization } from './proxy-route.js';
import { type BrowserNetworkProxyOptions, RunningProxy } from './running-proxy.js';

export type { BrowserNetworkProxyOptions } from './running-proxy.js';

export interface NetworkProxyEndpoint {
  /** `http://127.0.0.1:<port>` */
  server: string;
  username: string;
  password: string;
}

/**
 * A proxy on this machine that reaches public addresses only, for programs and pages that are not trusted. It goes through
 * the user's own proxy where there is one, and refuses whoever does not know its credentials.
 */
export class BrowserNetworkProxy {
  readonly #options: BrowserNetworkProxyOptions;
  readonly #username = `ambrel-${randomBytes(12).toString('hex')}`;
  readonly #password = randomBytes(24).toString('hex');
  #running?: RunningProxy;
  #closing?: Promise<void>;

  constructor(options: BrowserNetworkProxyOptions = {}) {
    this.#options = options;
  }

  /** How much has passed since its start. */
  get bytes(): number {
    return this.#running?.bytes ?? 0;
  }

  /** Gives the same endpoint until the proxy is closed; after that a new port with the same credentials. */
  async start(): Promise<NetworkProxyEndpoint> {
    await this.#closing;
    const [username, password] = [this.#username, this.#password];
    this.#running ??= new RunningProxy(this.#options, basicAuthorization(username, password));
    const running = this.#running;
    try {
      return { server: `http://127.0.0.1:${await running.port}`, username, password };
    } catch (failure) {
      if (this.#running === running) this.#running = undefined;
      throw failure;
    }
  }

  /**
   * Answers on a listening socket, too, that somebody else has opened: a sandbox with a network of its own, for instance,
   * which hands it over as the channel between two processes can. Works while the proxy runs, and ends with it.
   */
  async serve(socket: Server): Promise<void> {
    if (!this.#running) throw new Error('Browser proxy is closed');
    await this.#running.listen(socket);
  }

  /** Settles when nothing is open any longer. */
  close(): Promise<void> {
    this.#closing ??= this.#close().finally(() => {
      this.#closing = undefined;
    });
    return this.#closing;
  }

  /** Lets go of everything at once, without waiting for a start or a close that hangs. */
  forceClose(): void {
    this.#running?.forceClose();
    this.#running = undefined;
  }

  async #close(): Promise<void> {
    const running = this.#running;
    await running?.close();
    if (this.#running === running) this.#running = undefined;
  }
}
