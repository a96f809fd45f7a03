import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { PrivateNetworkError } from './browser-address-policy.js';
import { LargeReads } from './large-reads.js';
import type { ProxyRoutes } from './proxy-route.js';

/** Answers a `CONNECT`: bytes pass in both directions until one side ends. */
export async function handleConnect(
  request: IncomingMessage,
  client: Duplex,
  firstBytes: Buffer,
  routes: ProxyRoutes,
): Promise<void> {
  let target: Socket;
  let reads: LargeReads | undefined;
  try {
    const { hostname, port } = tunnelTarget(request.url ?? '');
    const route = await routes.find(hostname, port, 'https');
    if ('address' in route) reads = new LargeReads(client);
    target = await routes.connect(route, reads?.onread);
  } catch (failure) {
    // More would tell the client about the network behind the proxy.
    endWithStatus(client, failure instanceof PrivateNetworkError ? '403 Forbidden' : '502 Bad Gateway');
    return;
  }
  const ended = new Promise<void>((resolve) => target.once('close', resolve));
  target.once('close', () => client.end());
  client.once('close', () => target.destroy());
  if (client.destroyed) target.destroy();
  else {
    client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
    if (firstBytes.length > 0) target.write(firstBytes);
    client.pipe(target);
    if (reads) reads.start(target);
    else target.pipe(client);
  }
  await ended;
}

/** Ends a client that has no response object: its connection ends with the status. */
export function endWithStatus(client: Duplex, status: string, ...headers: string[]): void {
  client.end([`HTTP/1.1 ${status}`, ...headers, 'Connection: close', '', ''].join('\r\n'));
}

function tunnelTarget(authority: string): { hostname: string; port: number } {
  const address = `http://${authority}`;
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || url.username || url.password || !/^[^/?#\\]+$/.test(authority)) {
    throw new Error('Browser CONNECT target is invalid');
  }
  // Parsing drops port 80, the scheme's default.
  const port = Number(url.port || (/:0*80$/.test(authority) ? 80 : 443));
  if (port === 0) throw new Error('Browser target port is invalid');
  return { hostname: url.hostname, port };
}
