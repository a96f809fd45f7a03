import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo, ListenOptions, Server as SocketServer } from 'node:net';
import { handleHttp, type ProxyExplanations } from './browser-proxy-forwarding.js';
import { endWithStatus, handleConnect } from './browser-proxy-tunnel.js';
import { type BrowserUpstreamProxies, discoverBrowserUpstreamProxy } from './browser-upstream-proxy.js';
import { ProxyConnections } from './proxy-connections.js';
import { type ProxyRouteOptions, ProxyRoutes } from './proxy-route.js';

export interface BrowserNetworkProxyOptions extends ProxyRouteOptions {
  /** The proxies to go through. Nothing is looked for then. */
  upstreamProxy?: BrowserUpstreamProxies;
  /** Looks at each start for the proxies that the user has set up. */
  discoverUpstreamProxy?: boolean;
  explanations?: ProxyExplanations;
}

const challenge = 'Basic realm="Ambrel Browser"';

/** One start of the proxy. Once closed, it does not start again. */
export class RunningProxy {
  /**
   * The whole value of the header, scheme included, since requests are compared with it as they
   * are.
   */
  readonly #authorization: string;
  readonly #explanations?: ProxyExplanations;
  readonly #connections = new ProxyConnections();
  readonly #listeners: Server[] = [];
  /**
   * Kept as a promise, so that one search serves every listener. If it fails, `listen` rejects
   * with that failure.
   */
  readonly #routes: Promise<ProxyRoutes>;
  /** The port on 127.0.0.1, chosen by the system. */
  readonly port: Promise<number>;

  constructor(options: BrowserNetworkProxyOptions, authorization: string) {
    this.#authorization = authorization;
    this.#explanations = options.explanations;
    // Must come before `listen`, which reads this field at once.
    this.#routes = findRoutes(options, this.#connections);
    this.port = this.listen({ host: '127.0.0.1', port: 0 });
  }

  get bytes(): number {
    return this.#connections.bytes;
  }

  async listen(where: ListenOptions | SocketServer): Promise<number> {
    const listener = this.#createListener(await this.#routes);
    const { signal } = this.#connections;
    if (!signal.aborted) {
      listener.listen(where);
      // Rejects if the listener emits `error` first, for instance because a port is taken.
      await once(listener, 'listening');
      this.#listeners.push(listener);
      // The signal may have fired during the wait, when `forceClose` could not find this listener
      // in the list yet. It is then closed here.
      if (!signal.aborted) return (listener.address() as AddressInfo).port;
      listener.close();
    }
    throw new Error('Browser proxy is closed');
  }

  /**
   * Connections go first, because a listener stops only when its last connection has ended.
   * Waiting for `port` makes sure that the first listener is in the list or has failed.
   */
  async close(): Promise<void> {
    this.#connections.destroyAll();
    await this.port.catch(() => {}); // whoever started it hears of that failure
    await this.#connections.settled();
    await Promise.all(this.#listeners.map(closeListener));
  }

  /**
   * Waits for nothing. A listener that is still starting closes itself in `listen`.
   */
  forceClose(): void {
    this.#connections.destroyAll();
    for (const listener of this.#listeners) listener.close();
  }

  #createListener(routes: ProxyRoutes): Server {
    const connections = this.#connections;
    const isAuthorized = (request: IncomingMessage) => request.headers['proxy-authorization'] === this.#authorization;
    // A request may take as long as its body does.
    return createServer({ requestTimeout: 0 }, (request, response) => {
      connections.trackHandler(request.socket, async () => {
        if (isAuthorized(request)) await handleHttp(request, response, routes, this.#explanations);
        else response.writeHead(407, { connection: 'close', 'proxy-authenticate': challenge }).end();
      });
    })
      .on('connect', (request, client, firstBytes) => {
        // Node.js gives a bare socket here and no response, so the refusal is written to it
        // directly.
        connections.trackHandler(client, async () => {
          if (isAuthorized(request)) await handleConnect(request, client, firstBytes, routes);
          else endWithStatus(client, '407 Proxy Authentication Required', `Proxy-Authenticate: ${challenge}`);
        });
      })
      .on('upgrade', (_request, client) => endWithStatus(client, '403 Forbidden')) // web sockets come through tunnels
      .on('clientError', (_error, client) => client.destroy())
      .on('connection', (client) => connections.track(client));
  }
}

async function findRoutes(options: BrowserNetworkProxyOptions, connections: ProxyConnections): Promise<ProxyRoutes> {
  // A given `upstreamProxy` wins even if it is `{}`, which means no further proxy and no search.
  const upstream = options.upstreamProxy ?? (options.discoverUpstreamProxy ? await discoverBrowserUpstreamProxy() : {});
  return new ProxyRoutes(options, upstream, connections);
}

const closeListener = (listener: Server): Promise<void> =>
  new Promise((resolve) => {
    // A listener that was closed before reports an error here. It is ignored, so closing twice
    // still resolves.
    listener.close(() => resolve());
  });
