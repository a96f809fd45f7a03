import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { type AddressInfo, connect, type Server } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, it, onTestFinished } from 'vitest';
import { BrowserNetworkProxy, type BrowserNetworkProxyOptions } from './browser-network-proxy.js';
import { authorizationFor, exchange, serveSocks, serveUpstream, serveWeb } from './network-fixture.js';

/** Reaches this machine under the name of a shop, which is what a public site looks like to it. */
const shopHere: BrowserNetworkProxyOptions = { allowPrivateNetwork: true, resolveHost: async () => ['127.0.0.1'] };

async function startProxy(options?: BrowserNetworkProxyOptions) {
  const proxy = new BrowserNetworkProxy(options);
  onTestFinished(() => proxy.close());
  const endpoint = await proxy.start();
  const port = Number(new URL(endpoint.server).port);
  const ask = (line: string, headers: readonly string[] = [], body?: string) =>
    exchange(port, [`${line} HTTP/1.1`, 'Host: x', authorizationFor(endpoint), ...headers], body);
  return { proxy, endpoint, port, ask };
}

const close = 'Connection: close';
const insideTunnel = `GET /inside HTTP/1.1\r\nHost: shop.example\r\n${close}\r\n\r\n`;

it('passes on a request and its answer, without the headers that were meant for itself', async () => {
  let received: IncomingMessage | undefined;
  let body = '';
  const site = await serveWeb(async (request, response) => {
    received = request;
    body = await text(request);
    response.writeHead(201, { 'set-cookie': ['a=1', 'b=2'], 'proxy-connection': 'x' }).end('made');
  });
  const { ask } = await startProxy(shopHere);
  const chunked = [close, 'Transfer-Encoding: chunked', 'TE: trailers', 'X-Own: 1'];
  const answer = await ask(`GET http://shop.example:${site}/a?b#c`, chunked, '5\r\nhello\r\n0\r\n\r\n');
  expect(answer).toMatch(/^HTTP\/1.1 201 Created\r\nset-cookie: a=1\r\nset-cookie: b=2\r\n/);
  expect(answer).not.toContain('proxy-connection');
  expect(answer).toContain('made');
  expect(received).toMatchObject({ url: '/a?b', headers: { host: `shop.example:${site}`, 'x-own': '1' } });
  expect(Object.keys(received!.headers)).not.toContain('proxy-authorization');
  expect(Object.keys(received!.headers)).not.toContain('te');
  expect(body).toBe('hello');
});

it('tunnels to the port that is named, with what the client sent at once', async () => {
  const site = await serveWeb((request, response) => response.end(`page ${request.url}`));
  const { ask } = await startProxy(shopHere);
  const answer = await ask(`CONNECT shop.example:${site}`, [], insideTunnel);
  expect(answer).toMatch(/^HTTP\/1.1 200 Connection Established\r\n\r\nHTTP\/1.1 200 OK/);
  expect(answer).toContain('page /inside');
});

it('passes every byte of a large file to a client that reads slowly', async () => {
  const file = randomBytes(24 * 1024 ** 2);
  const site = await serveWeb((_request, response) => response.end(file));
  const { port, endpoint } = await startProxy(shopHere);
  const client = connect(port, '127.0.0.1');
  const target = `CONNECT shop.example:${site} HTTP/1.1\r\nHost: x\r\n${authorizationFor(endpoint)}\r\n\r\n`;
  client.write(target + insideTunnel);
  const pieces: Buffer[] = [];
  for await (const piece of client) {
    pieces.push(piece);
    if (pieces.length % 16 === 0) await new Promise((resolve) => setTimeout(resolve, 1));
  }
  expect(Buffer.concat(pieces).subarray(-file.length).equals(file)).toBe(true);
});

it('admits nobody without its credentials', async () => {
  const { port, endpoint } = await startProxy(shopHere);
  const almost = authorizationFor(endpoint).replace('Basic', 'basic');
  for (const line of ['GET http://shop.example/', 'CONNECT shop.example:443']) {
    for (const header of ['X: y', almost]) {
      const answer = await exchange(port, [`${line} HTTP/1.1`, 'Host: x', header]);
      expect(answer).toMatch(/^HTTP\/1.1 407 Proxy Authentication Required\r\n/);
      expect(answer.toLowerCase()).toContain('proxy-authenticate: basic realm="ambrel browser"');
    }
  }
});

it('refuses this machine, private networks and whatever is no web address', async () => {
  const site = await serveWeb((_request, response) => response.end('secret'));
  const privateName = { resolveHost: async () => ['93.184.216.34', '127.0.0.1'] };
  const explanations = { refused: 'Not public', unreachable: 'Out of reach' };
  const { ask } = await startProxy({ ...privateName, explanations });
  const hosts = [`127.0.0.1:${site}`, `localhost:${site}`, `shop.example:${site}`, `[::ffff:127.0.0.1]:${site}`];
  for (const host of hosts) {
    expect(await ask(`GET http://${host}/`), host).toMatch(/^HTTP\/1.1 403 Forbidden\r\n.*Not public\n/s);
    expect(await ask(`CONNECT ${host}`), host).toMatch(/^HTTP\/1.1 403 Forbidden\r\n/);
  }
  for (const line of ['GET ftp://shop.example/', 'GET /', 'GET http://a:b@shop.example/']) {
    expect(await ask(line), line).toMatch(/^HTTP\/1.1 502 Bad Gateway\r\n.*Out of reach\n/s);
  }
  for (const target of ['8.8.8.8:0', 'a:b@8.8.8.8:80', '8.8.8.8:80/path']) {
    expect(await ask(`CONNECT ${target}`), target).toMatch(/^HTTP\/1.1 502 Bad Gateway\r\n/);
  }
  expect(await ask('GET http://shop.example/', ['Connection: upgrade', 'Upgrade: websocket'])).toMatch(
    /^HTTP\/1.1 403 /,
  );
});

it('reaches the one local service that it was told of', async () => {
  const service = await serveWeb((_request, response) => response.end('service'));
  const other = await serveWeb((_request, response) => response.end('other'));
  const admittedOrigins = [`http://127.0.0.1:${service}`, `http://localhost:${other}`, 'http://10.0.0.1:80'];
  const { ask } = await startProxy({ admittedOrigins, upstreamProxy: { http: 'http://127.0.0.1:1' } });
  expect(await ask(`GET http://127.0.0.1:${service}/`, [close])).toContain('service');
  expect(await ask(`CONNECT 127.0.0.1:${service}`, [], insideTunnel)).toContain('service');
  for (const origin of [`127.0.0.1:${other}`, `localhost:${other}`, '10.0.0.1']) {
    expect(await ask(`GET http://${origin}/`)).toMatch(/^HTTP\/1.1 403 /);
  }
});

it('goes through the proxy that the user has set up, which finds encrypted sites alone by their names', async () => {
  const site = await serveWeb((_request, response) => response.end('page'));
  const upstream = await serveUpstream(site);
  const socks = await serveSocks(site);
  const here = { resolveHost: async () => ['93.184.216.34'] };
  const web = await startProxy({
    ...here,
    upstreamProxy: { http: `http://me:p%40ss@127.0.0.1:${upstream.port}`, https: `http://127.0.0.1:${upstream.port}` },
  });
  expect(await web.ask('GET http://shop.example/a?b', [close])).toContain('through the proxy');
  expect(await web.ask('CONNECT shop.example', [], insideTunnel)).toContain('page');
  const credentials = Buffer.from('me:p@ss').toString('base64');
  expect(upstream.asked).toEqual([
    `GET http://93.184.216.34:80/a?b Basic ${credentials}`,
    'CONNECT shop.example:443 undefined',
  ]);

  const tunnels = await startProxy({ ...here, upstreamProxy: { socks: `socks5h://127.0.0.1:${socks.port}` } });
  expect(await tunnels.ask('GET http://shop.example/', [close])).toContain('page');
  expect(await tunnels.ask('CONNECT shop.example:80', [], insideTunnel)).toContain('page');
  expect(await tunnels.ask('CONNECT shop.example:443', [], insideTunnel)).toContain('page');
  expect(socks.asked).toEqual(['93.184.216.34:80', '93.184.216.34:80', 'shop.example:443']);

  const madeUp = await startProxy({
    resolveHost: async () => ['198.18.0.7'],
    upstreamProxy: { socks: `socks5h://127.0.0.1:${socks.port}` },
  });
  await madeUp.ask('GET http://shop.example/', [close]);
  expect(socks.asked.at(-1)).toBe('shop.example:80');
});

it('leaves the name of the online services, and no other, to the proxy of the user', async () => {
  const upstream = await serveUpstream(await serveWeb((_request, response) => response.end('page')));
  const unknown = async (name: string) => Promise.reject(new Error(`Nobody knows ${name}`));
  const upstreamProxy = { https: `http://127.0.0.1:${upstream.port}` };
  const { ask } = await startProxy({ resolveHost: unknown, upstreamProxy, trustedHost: 'models.example' });
  expect(await ask('CONNECT models.example', [], insideTunnel)).toContain('page');
  expect(await ask('CONNECT shop.example')).toMatch(/^HTTP\/1.1 502 /);
  expect(upstream.asked).toEqual(['CONNECT models.example:443 undefined']);
});

it('does not pass half an answer for a whole one', async () => {
  const site = await serveWeb((_request, response) => {
    response.write('half');
    setImmediate(() => response.destroy());
  });
  const { port, endpoint } = await startProxy(shopHere);
  const lines = [`GET http://shop.example:${site}/ HTTP/1.1`, 'Host: x', authorizationFor(endpoint)];
  const answer = await exchange(port, lines).catch(() => 'broken off');
  expect(answer).not.toMatch(/\r\n0\r\n\r\n$/); // the mark of a complete body
});

it('closes what hangs, and starts again with the same credentials', async () => {
  const requests = new EventEmitter();
  const site = await serveWeb(() => requests.emit('request'));
  const { proxy, endpoint, ask } = await startProxy(shopHere);
  expect(await proxy.start()).toEqual(endpoint);
  const requested = once(requests, 'request');
  const hanging = ask(`GET http://shop.example:${site}/`).catch(() => 'broken off');
  await requested;
  await Promise.all([proxy.close(), proxy.close()]);
  expect(['', 'broken off']).toContain(await hanging);
  await expect(fetch(endpoint.server)).rejects.toThrow();
  const { username, password } = await proxy.start();
  expect({ username, password }).toEqual({ username: endpoint.username, password: endpoint.password });
});

it.each(['close', 'forceClose'] as const)('does not listen when %s overtakes the start', async (end) => {
  const proxy = new BrowserNetworkProxy({ discoverUpstreamProxy: true });
  const start = proxy.start();
  await Promise.resolve();
  const ended = proxy[end]();
  await expect(start).rejects.toThrow('Browser proxy is closed');
  await ended;
  const { server } = await proxy.start();
  const lines = ['GET http://shop.example/ HTTP/1.1', 'Host: x'];
  const { port } = new URL(server);
  expect(await exchange(Number(port), lines)).toContain('407');
  proxy.forceClose();
  await expect(exchange(Number(port), lines)).rejects.toThrow('ECONNREFUSED');
});

it('answers on a socket that another process has opened and handed over', async () => {
  const site = await serveWeb((_request, response) => response.end('page'));
  const { proxy, endpoint } = await startProxy(shopHere);
  const handOver = `const server = require('node:net').createServer();
    server.listen(0, '127.0.0.1', () => process.send('socket', server, () => server.close()));`;
  const child = spawn(process.execPath, ['-e', handOver], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  onTestFinished(() => void child.kill());
  const [, socket] = (await once(child, 'message')) as [string, Server];
  const { port } = socket.address() as AddressInfo;
  await proxy.serve(socket);
  const lines = [`GET http://shop.example:${site}/ HTTP/1.1`, 'Host: x', authorizationFor(endpoint), close];
  expect(await exchange(port, lines)).toContain('page');
  await proxy.close();
  await expect(exchange(port, lines)).rejects.toThrow(/ECONN(REFUSED|RESET)/);
  await expect(proxy.serve(socket)).rejects.toThrow('Browser proxy is closed');
});
