/*
 * Small servers and clients for the network tests, all on this machine. The web server and both
 * proxies open through `listen`, which picks a free port and ties their end to the running test,
 * so they can only be started inside one. The proxies note each request in `asked` and lead every
 * tunnel to one fixed port, so tests can ask for public names without leaving the machine.
 */
import { once } from 'node:events';
import { createServer as createWebServer, type RequestListener } from 'node:http';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import type { NetworkProxyEndpoint } from './browser-network-proxy.js';

/** The port of a server on this machine that ends with the test. */
export async function listen(server: Server): Promise<number> {
  // `close` only stops new connections, so open ones are destroyed by hand. The empty listener
  // keeps a broken connection from ending the test process with an unhandled error.
  const open = new Set<Socket>();
  server.on('connection', (socket) => open.add(socket.on('error', () => {})));
  onTestFinished(() => {
    server.close();
    for (const socket of open) socket.destroy();
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

export const serveWeb = (answer: RequestListener): Promise<number> => listen(createWebServer(answer));

/** A proxy that connects to the given port, whatever is asked for, and remembers what that was. */
export async function serveUpstream(targetPort: number) {
  const asked: string[] = [];
  // Plain requests are answered here and never reach the target port; only tunnels do.
  const server = createWebServer((request, response) => {
    asked.push(`${request.method} ${request.url} ${request.headers['proxy-authorization']}`);
    response.end('through the proxy');
  });
  server.on('connect', (request, client: Socket) => {
    asked.push(`${request.method} ${request.url} ${request.headers['proxy-authorization']}`);
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    client.pipe(connect(targetPort, '127.0.0.1')).pipe(client);
  });
  return { asked, port: await listen(server) };
}

/** Serves SOCKS 5 without a sign-in. */
export async function serveSocks(targetPort: number) {
  const asked: string[] = [];
  const port = await listen(
    createServer((client) => {
      // Each message is taken to arrive in one piece. The first is the greeting, and the answer
      // picks version 5 without a sign-in.
      client.once('data', () => {
        client.write(Buffer.from([5, 0]));
        client.once('data', (question: Buffer) => {
          const isAddress = question[3] === 1;
          // An IPv4 address fills bytes 4 to 7. A name has its length in byte 4 and starts at byte
          // 5: with 11 letters, `end` is 16, where the two bytes of the port begin.
          const end = isAddress ? 8 : 5 + question[4]!;
          const host = isAddress ? question.subarray(4, end).join('.') : question.toString('latin1', 5, end);
          asked.push(`${host}:${question.readUInt16BE(end)}`);
          client.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
          client.pipe(connect(targetPort, '127.0.0.1')).pipe(client);
        });
      });
    }),
  );
  return { asked, port };
}

export const authorizationFor = ({ username, password }: NetworkProxyEndpoint): string =>
  `Proxy-Authorization: Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`;

/** Sends lines as they stand and gives all that comes back until the connection ends. */
export async function exchange(port: number, lines: readonly string[], body = ''): Promise<string> {
  const socket = connect(port, '127.0.0.1');
  // No header is added, so a caller that gives a body must also state its length in `lines`.
  socket.write(`${lines.join('\r\n')}\r\n\r\n${body}`);
  return text(socket);
}
