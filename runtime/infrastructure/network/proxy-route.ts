import { once } from 'node:events';
import { request } from 'node:http';
import { connect, isIP, isIPv6, type OnReadOpts, type Socket } from 'node:net';
import { connect as connectSecurely } from 'node:tls';
import { isClashFakeIpAddress, normalizedHostname, resolveBrowserHost } from './browser-address-policy.js';
import type { BrowserUpstreamProxies } from './browser-upstream-proxy.js';
import type { ResolveHost } from './network-functions.js';
import type { ProxyConnections } from './proxy-connections.js';

export interface ProxyRouteOptions {
  allowPrivateNetwork?: boolean;
  resolveHost?: ResolveHost;
  /** Origins of local services that are reached although they are private: `http://127.0.0.1:<port>` and nothing else. */
  admittedOrigins?: readonly string[];
  /** The host of the online services. In some offices only the user's own proxy can find its address. */
  trustedHost?: string;
}

/** Where a request goes: to the address that passed the check, or to the user's own proxy, which is given `hostname`. */
export type ProxyRoute = { hostname: string; port: number } & ({ address: string } | { upstream: URL });

/** Finds the way to a target, and connects to it. Every request is resolved and checked anew. */
export class ProxyRoutes {
  readonly #admitted: ReadonlySet<string>;

  readonly #options: ProxyRouteOptions;
  readonly #upstream: BrowserUpstreamProxies;
  readonly #connections: ProxyConnections;

  constructor(options: ProxyRouteOptions, upstream: BrowserUpstreamProxies, connections: ProxyConnections) {
    this.#options = options;
    this.#upstream = upstream;
    this.#connections = connections;
    this.#admitted = new Set(options.admittedOrigins?.filter((origin) => /^http:\/\/127\.0\.0\.1:\d+$/.test(origin)));
  }

  async find(hostname: string, port: number, kind: 'http' | 'https'): Promise<ProxyRoute> {
    if (this.#admitted.has(`http://${hostname}:${port}`)) return { hostname, port, address: hostname };
    const { allowPrivateNetwork, resolveHost, trustedHost } = this.#options;
    const { signal } = this.#connections;
    const upstream = this.#upstream[kind] ?? this.#upstream.socks;
    const throughUpstream = upstream ? { hostname, port, upstream: new URL(upstream) } : undefined;
    if (throughUpstream && hostname === trustedHost) return throughUpstream;
    // Also asked when the user's proxy carries the request: a private name stays refused.
    const address = await resolveBrowserHost(hostname, { allowPrivateNetwork, resolveHost, signal });
    if (!throughUpstream) return { hostname, port, address };
    return needsName(address, port)
      ? throughUpstream
      : { ...throughUpstream, hostname: isIPv6(address) ? `[${address}]` : address };
  }

  /** A connection over which bytes reach the target unchanged. `onread` serves only where no further proxy is on the way. */
  async connect(route: ProxyRoute, onread?: OnReadOpts): Promise<Socket> {
    if ('address' in route) {
      return this.#open(connect({ host: route.address, port: route.port, noDelay: true, onread }));
    }
    const proxy = await this.connectToProxy(route.upstream);
    try {
      return await (route.upstream.protocol.startsWith('socks')
        ? connectThroughSocks(proxy, route)
        : connectThroughHttpProxy(proxy, route));
    } catch (failure) {
      proxy.destroy();
      throw failure;
    }
  }

  connectToProxy(proxy: URL): Promise<Socket> {
    const [host, port] = [normalizedHostname(proxy.hostname), Number(proxy.port)];
    if (proxy.protocol !== 'https:') return this.#open(connect({ host, port, noDelay: true }));
    return this.#open(connectSecurely({ host, port, servername: serverName(host) }), 'secureConnect');
  }

  async #open(socket: Socket, connected = 'connect'): Promise<Socket> {
    await once(this.#connections.track(socket), connected);
    return socket;
  }
}

/**
 * Whoever owns a name can give the user's proxy another answer than us, such as this machine or a router, so that it gets the address
 * that was checked. Two need the name: who made up the address, and whatever is encrypted. Many users have their proxy because
 * the addresses that they are told of sites are false, and others go to none without a name.
 */
const needsName = (address: string, port: number) => port === 443 || isClashFakeIpAddress(address);

/** Addresses have no name that a certificate could be asked for by. */
export const serverName = (hostname: string): string => (isIP(hostname) ? '' : hostname);

/** The header with which the user's proxy lets us in. */
export function proxyAuthorization({ username, password }: URL): Record<string, string> {
  if (!username && !password) return {};
  return { 'proxy-authorization': basicAuthorization(decodeURIComponent(username), decodeURIComponent(password)) };
}

export const basicAuthorization = (username: string, password: string): string =>
  `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;

async function connectThroughSocks(proxy: Socket, route: ProxyRoute & { upstream: URL }): Promise<Socket> {
  const { hostname, port, upstream } = route;
  const { SocksClient } = await import('socks');
  const { socket } = await SocksClient.createConnection({
    command: 'connect',
    destination: { host: normalizedHostname(hostname), port },
    proxy: {
      host: upstream.hostname,
      port: Number(upstream.port),
      type: 5,
      userId: decodeURIComponent(upstream.username) || undefined,
      password: decodeURIComponent(upstream.password) || undefined,
    },
    existing_socket: proxy,
  });
  return socket;
}

function connectThroughHttpProxy(
  proxy: Socket,
  { hostname, port, upstream }: ProxyRoute & { upstream: URL },
): Promise<Socket> {
  const target = `${hostname}:${port}`;
  return new Promise((resolve, reject) => {
    request({
      method: 'CONNECT',
      path: target,
      headers: { host: target, ...proxyAuthorization(upstream) },
      createConnection: () => proxy,
    })
      .once('connect', ({ statusCode }, socket, head) => {
        if (statusCode !== 200) return reject(new Error('Browser upstream proxy refused CONNECT'));
        if (head.length > 0) socket.unshift(head);
        resolve(socket as Socket);
      })
      .once('error', reject)
      .end();
  });
}
