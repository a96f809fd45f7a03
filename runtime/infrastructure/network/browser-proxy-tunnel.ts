import type { IncomingMessage } from 'node:http';
import type { OnReadOpts, Socket } from 'node:net';
import type { Duplex, Writable } from 'node:stream';
import { PrivateNetworkError } from './browser-address-policy.js';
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

const bufferBytes = 256 * 1024;
const bufferCount = 4;

/**
 * Passes on what a connection gives. A pipe takes a new small buffer for each read; a few large ones, used again and again,
 * make long downloads several times as fast.
 */
class LargeReads {
  /** The reader that the connection gets. */
  readonly onread: OnReadOpts;
  #source?: Socket;

  constructor(target: Writable) {
    const free = Array.from({ length: bufferCount }, (): Buffer => Buffer.allocUnsafeSlow(bufferBytes));
    this.onread = {
      // Asked for right after each call of `callback`, also when that has stopped the source. So there must always be one:
      // the next read would otherwise go into a buffer that is still being written.
      buffer: () => free.pop()!,
      callback: (length, buffer) => {
        target.write((buffer as Buffer).subarray(0, length), () => {
          free.push(buffer as Buffer);
          // The source has stopped when the last one was taken.
          if (free.length === 1) this.#source?.resume();
        });
        return free.length > 1;
      },
    };
  }

  start(source: Socket): void {
    this.#source = source;
    source.resume();
  }
}
